#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "platform/core/containers.h"
#include "platform/tree/tree.h"

/// Returns the request as a tree whose root is the query's element. The tree is made from the parameters of the URL or
/// a form, or from the text, according to its content type. Throws if the request is malformed.
Owned<IPropertyTree> createQueryPTree(HttpHelper &http, const StringBuffer &text, unsigned flags,
                                      PTreeReaderOptions options, const char *queryName);

[[noreturn]] void throwNoQuery(const HttpHelper &http); ///< for a URL that has to name a query, and does not
/// Refuses a body whose content type is wrongly that of a form. Tools send that type by default, and the body would be
/// read as a form without parameters.
void checkContentType(const HttpHelper &http, const StringBuffer &text);

/// The options with which a query request describes itself.
struct RequestIdentity
{
    RequestIdentity(const IPropertyTree &request, bool isArray);

    const char *uid = nullptr; // borrowed from the tree; null if the request gives no id
    // An array has these options, too, if any of its members has them.
    bool hasOptions = false; // false: it has only the query's parameters
    bool isBlind = false;    // its values must not be logged
    bool isDebug = false;
    bool wantsStats = false; // in a workunit
    NameValueSet traceHeaders{true};
};

/// Gets the members of an array of requests, as they were sent.
void splitRequest(const IPropertyTree &request, const char *queryName, IArrayOf<IPropertyTree> &members);
/// Returns the request of one member. It shares the elements of the member, and has the attributes of the array, too.
/// Make it when the member runs, and not before, because an array can have very many.
Owned<IPropertyTree> createMember(const IPropertyTree &request, const char *queryName,
                                  const IArrayOf<IPropertyTree> &members, unsigned index);

/// Returns as much of a client's text as may be logged or sent back. Any client may send very long texts.
constexpr size32_t longestExcerpt = 10000;
std::string excerpt(std::string_view text, size32_t longest = longestExcerpt);

/// The request's tree for logs and access rules.
class SanitizedText final : public IRequestText
{
public:
    const char *text() const override;
    const char *fullText() const { return write(written, logFlags()); } ///< the same, but not cut
    void forEachPiece(Values values, size_t overlap, const std::function<bool(std::string_view)> &take) const override;
    void set(const IPropertyTree *tree, bool hideValues); // linked

private:
    unsigned logFlags() const { return hidden ? ptw_oneLine | ptw_hideValues : ptw_oneLine; }
    const char *write(StringBuffer &out, unsigned flags, size_t enough = SIZE_MAX) const;

    Linked<const IPropertyTree> tree; // null: no text
    bool hidden = false;
    // These are written when they are first asked for.
    mutable StringBuffer beginning, written;
};
