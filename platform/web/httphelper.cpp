#include "platform/web/httphelper.h"

#include <cstring>
#include <string_view>

static constexpr char formType[] = "application/x-www-form-urlencoded";
static constexpr char jsonType[] = "application/json";

const NameValueSet &HttpHelper::noHeaders = *new NameValueSet(true);

bool HttpHelper::readParameter(const char *name, bool dft) const
{
    const char *value = parameters.get(name);
    if (!value || !*value)
        return dft;
    return equalNoCase(value, "true") || equalNoCase(value, "yes") || equalNoCase(value, "on") || atoi(value) != 0;
}

const char *HttpHelper::queryTarget() const
{
    const char *target = !pathNodes.empty() ? pathNodes[0] : "";
    return equalNoCase(target, "any") ? "" : target;
}

const char *HttpHelper::queryQueryName() const { return pathNodes.size() > 1 ? pathNodes[1] : ""; }

bool HttpHelper::isFromBrowser() const
{
    const NameValueSet &headers = queryHeaders();
    const char *program = headers.get("User-Agent");
    return headers.has("Sec-Fetch-Site") || headers.has("Origin") || (program && beginsWithNoCase(program, "Mozilla/"));
}

bool HttpHelper::pathAsksForJson() const { return pathNodes.size() > 2 && equalNoCase(pathNodes[2], "json"); }

/// Ignores parameters of the content type, such as the character set.
static bool isJsonType(std::string_view type)
{
    type = type.substr(0, type.find_first_of("; \t"));
    return type.size() == strlen(jsonType) && beginsWithNoCase(type.data(), jsonType);
}

void HttpHelper::findMarkup(bool hasBody)
{
    form = !contentType.isEmpty() && beginsWithNoCase(contentType.get(), formType);
    const bool isJson = contentType.isEmpty() || form ? pathAsksForJson() : isJsonType(queryContentType());
    markupOfResponse = isJson ? MarkupFmt_JSON : MarkupFmt_XML;
    markupOfRequest = method == HttpMethod::GET || form || !hasBody ? MarkupFmt_URL : markupOfResponse;
}
