#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "platform/core/containers.h"
#include "platform/tree/tree.h"

/// The request as a tree whose root is the query's element: from the parameters of the URL or a form, or from the text
/// as its content type says. Throws when it is malformed.
Owned<IPropertyTree> createQueryPTree(HttpHelper &http, const StringBuffer &text, unsigned flags,
                                      PTreeReaderOptions options, const char *queryName);

[[noreturn]] void throwNoQuery(const HttpHelper &http); ///< the URL, which has to name it, does not
/// Tools say that a body is a form unless they are told otherwise: it would be read as one without parameters.
void checkContentType(const HttpHelper &http, const StringBuffer &text);

/// Whether it has attributes or elements that begin with "_", as all options do. Few requests have.
bool mayHoldOptions(const IPropertyTree &request);

/// What a query request says about itself.
struct RequestIdentity
{
    RequestIdentity(const IPropertyTree &request, bool isArray);

    bool hasOptions;           // else there is nothing but the query's parameters
    const char *uid = nullptr; // borrowed from the tree; null when it gives none
    // Of an array also when a member wants it:
    bool isBlind = false; // its values are not to be logged
    bool isDebug = false;
    bool wantsStats = false; // in a workunit
    NameValueSet traceHeaders{true};
};

/// The requests that an HTTP request runs: one, or those of an array. Their elements are shared with the request.
void splitRequest(IPropertyTree &request, const char *queryName, bool isArray, IArrayOf<IPropertyTree> &members);

/// The request's tree for logs and access rules.
class SanitizedText final : public IRequestText
{
public:
    const char *text() const override { return write(written, hidden); }
    const char *whole() const override { return hidden ? write(writtenWhole, false) : text(); }
    const char *withPlainValues() const override;
    void set(const IPropertyTree *tree, bool hideValues); // linked

private:
    const char *write(StringBuffer &out, bool hidesValues) const;

    Linked<const IPropertyTree> tree; // null: no text
    bool hidden = false;
    mutable StringBuffer written, writtenWhole, plain; // when first asked for
};
