#pragma once

#include "platform/core/containers.h"
#include "platform/core/text.h"
#include "platform/web/memoryroom.h"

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
    MarkupFmt_URL = 3, // parameters of a GET or a form; requests alone
    MarkupFmt_CSV = 4  // replies alone
};

/// One HTTP request. Whoever reads it from the connection fills it, and changes of the worker come before members of
/// the request run; after that many threads read. Of a native request everything is empty.
class HttpHelper
{
public:
    HttpHelper() = default;

    HttpMethod queryMethod() const { return method; }
    bool isHttp() const { return method != HttpMethod::NONE; }
    bool wantsHeadAlone() const { return headAlone; }            // of the reply; else as a GET
    const char *queryVersion() const { return version; }         // "1.0", "1.1"
    const NameValueSet &queryHeaders() const { return headers; } // without regard to case; repeats joined by ", "
    const std::vector<const char *> &queryPathNodes() const { return pathNodes; }
    const NameValueSet &queryParameters() const { return parameters; } // decoded, repeats kept in order
    const NameValueSet &queryFormFields() const { return formFields; }
    bool readParameter(const char *name, bool dft) const;

    const char *queryTarget() const;    // node 0; "" when absent or "any"
    const char *queryQueryName() const; // node 1; "" when absent
    const char *queryContentType() const { return contentType.get() ? contentType.get() : ""; }
    bool isForm() const;
    TextMarkupFormat requestMarkup() const { return markupOfRequest; }
    TextMarkupFormat responseMarkup() const { return markupOfResponse; }
    /// True if a browser may have sent this by itself, for anybody's page or link. What it says of where the address
    /// came from does not help: after a redirection it says that its user has typed it.
    bool isFromBrowser() const;
    void setUseEnvelope(bool on) { envelope = on; }
    bool usesEnvelope() const { return envelope; } // the request was SOAP
    RequestRoom &memory() { return room; }         // of a native request, too

    HttpHelper(const HttpHelper &) = delete;
    HttpHelper &operator=(const HttpHelper &) = delete;

private:
    friend class HttpRequestReader;
    bool pathAsksForJson() const;
    void findMarkup(bool hasBody); ///< else the URL has all the parameters

    HttpMethod method = HttpMethod::NONE;
    const char *version = "";
    StringAttr contentType;
    NameValueSet headers{true}, parameters, formFields;
    StringBuffer path; // its nodes, each decoded on its own, with their zeros
    std::vector<const char *> pathNodes;
    bool envelope = false, headAlone = false;
    RequestRoom room;
    TextMarkupFormat markupOfRequest = MarkupFmt_XML, markupOfResponse = MarkupFmt_XML;
};
