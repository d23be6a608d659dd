#pragma once

#include "platform/tree/reader.h"
#include "platform/tree/tree.h"

/// Reading. Undeclared prefixes are accepted; entity declarations and external references are not. Binary content is
/// base64 text under the attribute __binary__="base64", which never shows in a tree.
///
/// ptr_ignoreWhiteSpace: pieces of white space alone go, leading white space goes, trailing white space goes from its
/// first line end on. White space written as a character reference is part of the value and stays.
IPropertyTree *createPTreeFromXMLString(const char *text, unsigned flags = ipt_none,
                                        PTreeReaderOptions options = ptr_ignoreWhiteSpace);
IPropertyTree *createPTreeFromXMLString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options);
IPropertyTree *tryPTreeFromXMLString(size32_t len, const char *text, unsigned flags = ipt_none); // null: no XML
IPropertyTree *createPTreeFromXMLFile(const char *path, unsigned flags = ipt_none,
                                      PTreeReaderOptions options = ptr_ignoreWhiteSpace);

/// The text and the receiver are borrowed, the stream is linked.
IPTreePullReader *createXMLPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to,
                                      PTreeReaderOptions options);
IPTreePullReader *createXMLPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options);

/// Writing appends. Equal trees give equal bytes: attributes stand in order of name.
StringBuffer &toXML(const IPropertyTree *tree, StringBuffer &out, unsigned indent = 0, unsigned flags = ptw_format);
