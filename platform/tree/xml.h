#pragma once

#include "platform/tree/reader.h"
#include "platform/tree/tree.h"

#include <functional>

/// Reading XML. Undeclared prefixes are accepted. Entity declarations and external references are not accepted. Binary
/// content is base64 text in an element with the attribute __binary__="base64". This attribute never appears in a tree.
///
/// ptr_ignoreWhiteSpace removes texts that consist only of white space, and leading white space. Trailing white space
/// is removed from its first line end on. White space that is written as a character reference is part of the value and
/// is kept.
IPropertyTree *createPTreeFromXMLString(const char *text, unsigned flags = ipt_none,
                                        PTreeReaderOptions options = ptr_ignoreWhiteSpace);
IPropertyTree *createPTreeFromXMLString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options);
/// Returns null if the text is not XML.
IPropertyTree *tryPTreeFromXMLString(size32_t len, const char *text, unsigned flags = ipt_none);
IPropertyTree *createPTreeFromXMLFile(const char *path, unsigned flags = ipt_none,
                                      PTreeReaderOptions options = ptr_ignoreWhiteSpace);

/// Borrows the text and the receiver, and links the stream.
IPTreePullReader *createXMLPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to,
                                      PTreeReaderOptions options);
IPTreePullReader *createXMLPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options);

/// Appends the tree as XML. Equal trees result in equal bytes, because attributes are sorted by name. If the text gets
/// longer than `enough`, the rest of it may be missing.
StringBuffer &toXML(const IPropertyTree *tree, StringBuffer &out, unsigned indent = 0, unsigned flags = ptw_format,
                    size_t enough = SIZE_MAX);
/// Passes the text on in pieces to be searched. So bytes are not in base64, and little memory is needed. Each piece
/// begins with the last `overlap` bytes of the one before, and SIZE_MAX asks for a single piece. It ends when `take`
/// returns false. Beyond 64 MiB, the watch of the thread is told as if the text was kept.
void writeXMLPieces(const IPropertyTree *tree, unsigned flags, size_t overlap,
                    const std::function<bool(std::string_view)> &take);
