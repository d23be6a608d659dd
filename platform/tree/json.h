#pragma once

#include "platform/core/containers.h"
#include "platform/tree/reader.h"
#include "platform/tree/tree.h"

/// How JSON becomes a tree: an object is an element, and each of its members is a child. An array becomes one child for
/// each item, and all have the name of the member. A member "@x" is an attribute, and "#value" is the text of the
/// element. Null becomes an element without text. Elements without a member name are called "__object__", "__array__"
/// or "__item__".
///
/// ptr_keepEmptyArrays: a member with an empty array becomes one empty element, so that a parameter without rows
/// differs from a missing parameter. This does not apply to the lists that belong to the form of a request: "Row",
/// "Item", and names that end with "Request".
constexpr PTreeReaderOptions ptr_keepEmptyArrays = PTreeReaderOptions(0x400);
/// Values may contain zero bytes, for code that uses their length.
constexpr PTreeReaderOptions ptr_allowZeros = PTreeReaderOptions(0x1000);
bool isNamelessJSON(std::string_view name); // returns whether it is one of the three names above
/// Returns whether the element has members, and is not a single value. The readers turn [""] into an element with a
/// blank "Item".
bool isObject(const IPropertyTree &element);
IPropertyTree *createPTreeFromJSONString(const char *text, unsigned flags = ipt_none,
                                         PTreeReaderOptions options = ptr_ignoreWhiteSpace);
IPropertyTree *createPTreeFromJSONString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options);

/// Borrows the text and the receiver, and links the stream.
IPTreePullReader *createJSONPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to,
                                       PTreeReaderOptions options);
IPTreePullReader *createJSONPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options);

/// Appends the value of the root without its name. Children with the same name become an array at the place of the
/// first one.
StringBuffer &toJSON(const IPropertyTree *tree, StringBuffer &out, unsigned indent = 0, unsigned flags = 0);

// ---- Requests in a URL -------------------------------------------------------------------------------------------

/// Creates a tree in which each parameter is a child of the root. A parameter "@x" becomes an attribute. `skipSettings`
/// ignores names that begin with ".".
IPropertyTree *createPTreeFromHttpParameters(const char *rootName, const NameValueSet &parameters, bool skipSettings,
                                             unsigned flags);
/// Creates a tree from a URL path and the content of the request. `nodes` are the parts of the path from the query name
/// on, each decoded separately. The first one is the name of the root. The function takes over the content, which
/// becomes a child with the name in the part "input(name)". With "input()" the content keeps its name, and the members
/// of an anonymous object become children of the root.
IPropertyTree *createPTreeFromHttpPath(const StringArray &nodes, IPropertyTree *taken, unsigned flags);
