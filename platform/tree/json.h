#pragma once

#include "platform/core/containers.h"
#include "platform/tree/reader.h"
#include "platform/tree/tree.h"

/// An object is an element and each of its members a child; an array gives one child of the member's name for each
/// item. Member "@x" is an attribute, "#value" the element's own text, null an element without text. What has no member
/// name is called "__object__", "__array__" or "__item__".
///
/// ptr_keepEmptyArrays: a member that is an empty array becomes one empty element, so that a parameter without rows can
/// be told from none. Not so the lists of a request's own form: "Row", "Item", and those named "...Request".
constexpr PTreeReaderOptions ptr_keepEmptyArrays = PTreeReaderOptions(0x400);
/// Values may hold zero characters, for readers that go by their length.
constexpr PTreeReaderOptions ptr_allowZeros = PTreeReaderOptions(0x1000);
bool isNamelessJSON(std::string_view name); // one of those three
/// Whether the element is no single value, but has members. The readers make [""] an element that holds a blank "Item".
bool isObject(const IPropertyTree &element);
IPropertyTree *createPTreeFromJSONString(const char *text, unsigned flags = ipt_none,
                                         PTreeReaderOptions options = ptr_ignoreWhiteSpace);
IPropertyTree *createPTreeFromJSONString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options);

/// The text and the receiver are borrowed, the stream is linked.
IPTreePullReader *createJSONPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to,
                                       PTreeReaderOptions options);
IPTreePullReader *createJSONPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options);

/// Appends the VALUE of the root, without its name. Children of one name become an array at the place of the first.
StringBuffer &toJSON(const IPropertyTree *tree, StringBuffer &out, unsigned indent = 0, unsigned flags = 0);

// ---- Requests in a URL -------------------------------------------------------------------------------------------

/// Each parameter becomes a child of the root with its value, "@x" an attribute. skipSettings leaves out names that
/// begin with ".".
IPropertyTree *createPTreeFromHttpParameters(const char *rootName, const NameValueSet &parameters, bool skipSettings,
                                             unsigned flags);
/// `nodes` are the path's nodes from the query name on, each decoded on its own; the first names the root. Takes the
/// content over: it becomes the child that a node "input(name)" names. With "input()" it keeps its name, and the
/// members of an anonymous object go directly below the root.
IPropertyTree *createPTreeFromHttpPath(const StringArray &nodes, IPropertyTree *taken, unsigned flags);
