#pragma once

#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <vector>

enum class HttpMethod
{
    NONE = 0, // not HTTP
    GET = 1,
    POST = 2
};

enum TextMarkupFormat
{
    MarkupFmt_Unknown = 0,
    MarkupFmt_XML = 1,
    MarkupFmt_JSON = 2,
    MarkupFmt_URL = 3, // parameters of a GET or a form; only for requests
    MarkupFmt_CSV = 4  // only for replies
};

/// The fields of the latest GET request on a connection. Most clients send the same ones with each request, and they
/// are only read once.
struct KnownFields
{
    StringBuffer text;                 // as received, up to the empty line
    Linked<const NameValueSet> values; // null: there are none
};

/// One HTTP request. The thread that reads it from the connection fills it. The worker makes its changes before members
/// of the request run, because many threads read it after that. For a native request everything is empty.
class HttpHelper
{
public:
    HttpHelper() = default;

    HttpMethod queryMethod() const { return method; }
    bool isHttp() const { return method != HttpMethod::NONE; }
    bool wantsHeadAlone() const { return headAlone; }    // a HEAD request, which is otherwise treated like a GET
    const char *queryVersion() const { return version; } // "1.0", "1.1"
    /// Names ignore the case; repeated fields are joined by ", ".
    const NameValueSet &queryHeaders() const { return headers ? *headers : noHeaders; }
    const std::vector<const char *> &queryPathNodes() const { return pathNodes; }
    const NameValueSet &queryParameters() const { return parameters; } // decoded; repeated parameters are kept in order
    const NameValueSet &queryFormFields() const { return formFields; }
    bool readParameter(const char *name, bool dft) const;

    const char *queryTarget() const;    // returns node 0, or "" if it is missing or "any"
    const char *queryQueryName() const; // returns node 1, or "" if it is missing
    const char *queryContentType() const { return contentType.get() ? contentType.get() : ""; }
    bool isForm() const { return form; }
    TextMarkupFormat requestMarkup() const { return markupOfRequest; }
    TextMarkupFormat responseMarkup() const { return markupOfResponse; }
    /// Returns true if a browser may have sent this request by itself, because of any page or link. The browser's
    /// information about the origin of the URL does not help: after a redirect it says that the user has typed the URL.
    bool isFromBrowser() const;
    void setUseEnvelope(bool on) { envelope = on; }
    bool usesEnvelope() const { return envelope; } // the request was SOAP

    HttpHelper(const HttpHelper &) = delete;
    HttpHelper &operator=(const HttpHelper &) = delete;

private:
    friend class HttpRequestReader;
    bool pathAsksForJson() const;
    void findMarkup(bool hasBody); ///< without a body, the URL has all parameters

    HttpMethod method = HttpMethod::NONE;
    const char *version = "";
    StringAttr contentType;
    static const NameValueSet &noHeaders;
    Linked<const NameValueSet> headers; // null: there are none. Requests of one connection may share them
    NameValueSet parameters, formFields;
    StringBuffer path; // the nodes of the path, each decoded separately and followed by a zero byte
    std::vector<const char *> pathNodes;
    bool envelope = false, headAlone = false, form = false;
    TextMarkupFormat markupOfRequest = MarkupFmt_XML, markupOfResponse = MarkupFmt_XML;
};
