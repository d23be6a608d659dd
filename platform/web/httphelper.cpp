#include "platform/web/httphelper.h"

#include <cstring>
#include <string_view>

static constexpr char formType[] = "application/x-www-form-urlencoded";
static constexpr char jsonType[] = "application/json";

bool HttpHelper::readParameter(const char *name, bool dft) const
{
    const char *value = parameters.get(name);
    if (!value || !*value)
        return dft;
    return equalNoCase(value, "true") || equalNoCase(value, "yes") || equalNoCase(value, "on") || atoi(value) != 0;
}

const char *HttpHelper::queryTarget() const
{
    const char *target = pathNodes.length() ? pathNodes.item(0) : "";
    return equalNoCase(target, "any") ? "" : target;
}

const char *HttpHelper::queryQueryName() const { return pathNodes.length() > 1 ? pathNodes.item(1) : ""; }

bool HttpHelper::isKnownTarget() const
{
    return pathNodes.length() && (allTargets.contains(pathNodes.item(0)) || targetAliases.has(pathNodes.item(0)));
}

bool HttpHelper::isForm() const { return beginsWithNoCase(queryContentType(), formType); }

bool HttpHelper::mayComeFromPage() const
{
    if (const char *site = headers.get("Sec-Fetch-Site"))
        return !equalNoCase(site, "none");
    const char *program = headers.get("User-Agent");
    return headers.has("Origin") || (program && beginsWithNoCase(program, "Mozilla/"));
}

bool HttpHelper::pathAsksForJson() const { return pathNodes.length() > 2 && equalNoCase(pathNodes.item(2), "json"); }

void HttpHelper::settleContentType()
{
    if (contentType.isEmpty())
        contentType.set(pathAsksForJson() ? jsonType : "text/xml");
}

/// With or without parameters, such as the character set.
static bool isJsonType(std::string_view type)
{
    type = type.substr(0, type.find_first_of("; \t"));
    return type.size() == strlen(jsonType) && beginsWithNoCase(type.data(), jsonType);
}

TextMarkupFormat HttpHelper::responseMarkup() const
{
    bool isJson = contentType.isEmpty() || isForm() ? pathAsksForJson() : isJsonType(queryContentType());
    return isJson ? MarkupFmt_JSON : MarkupFmt_XML;
}

TextMarkupFormat HttpHelper::requestMarkup() const
{
    return method == HttpMethod::GET || isForm() || !hasBody ? MarkupFmt_URL : responseMarkup();
}
