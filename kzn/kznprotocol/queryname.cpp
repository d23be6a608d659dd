#include "kzn/kznprotocol/queryname.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"

#include <cstdlib>

namespace {

bool readsAsTrue(const char *value)
{
    return equalNoCase(value, "true") || equalNoCase(value, "yes") || equalNoCase(value, "on") || atoi(value) != 0;
}

/// Takes the events of a pull reader until it has seen the start of the query's element.
class QueryNameExtractor final : public CInterfaceOf<IPTreeNotifyEvent>
{
public:
    QueryNameExtractor(TextMarkupFormat mlFmt, RequestName &out) : mlFmt(mlFmt), out(out) {}
    bool wantsMore() const { return more; }

    void beginNode(const char *tag, offset_t) override;
    void newAttribute(const char *attr, const char *value) override
    {
        if (!isFound() || !equalNoCase(attr, "@stripWhitespaceFromStoredDataset"))
            return;
        out.whitespace = readsAsTrue(value) ? WhiteSpaceHandling::Strip : WhiteSpaceHandling::Preserve;
        more = false;
    }
    void beginNodeContent(const char *) override { more = !isFound(); }
    void endNode(const char *tag, size32_t, const void *, bool, offset_t) override
    {
        if (isFound())
            more = false;
        else if (headerDepth && strcmp(localName(tag), "Header") == 0)
            headerDepth--;
    }

private:
    static const char *localName(const char *tag)
    {
        const char *colon = strchr(tag, ':');
        return colon ? colon + 1 : tag;
    }
    bool isFound() const { return !out.name.isEmpty(); }
    bool passEnvelope(const char *name); // returns false if the element does not belong to an envelope

    const TextMarkupFormat mlFmt;
    RequestName &out;
    unsigned headerDepth = 0; // open SOAP headers
    bool more = true;
};

bool QueryNameExtractor::passEnvelope(const char *name)
{
    if (mlFmt != MarkupFmt_XML)
        return false;
    if (!out.isSoap)
        return out.isSoap = strcmp(name, "Envelope") == 0;
    if (strcmp(name, "Header") == 0)
        headerDepth++;
    return headerDepth || strcmp(name, "Body") == 0;
}

void QueryNameExtractor::beginNode(const char *tag, offset_t)
{
    const char *name = localName(tag);
    if (isFound() || strcmp(tag, "__object__") == 0 || passEnvelope(name))
        return;
    out.name.append(name);
    if (name != tag)
        out.prefix.append(size_t(name - tag - 1), tag);
}

/// Returns false if the text ends before it is clear what the request is for.
bool scanBeginning(size32_t length, const char *text, TextMarkupFormat markup, RequestName &out)
{
    QueryNameExtractor extractor(markup, out);
    Owned<IPTreePullReader> reader(markup == MarkupFmt_JSON
                                       ? createJSONPullReader(length, text, extractor, ptr_ignoreWhiteSpace)
                                       : createXMLPullReader(length, text, extractor, ptr_ignoreWhiteSpace));
    while (extractor.wantsMore() && reader->next()) {
    }
    return !extractor.wantsMore();
}

void scanName(const StringBuffer &text, TextMarkupFormat markup, RequestName &out)
{
    constexpr size32_t usuallyEnough = 0x10000; // the reader copies the first value, which may be very long
    if (text.length() > usuallyEnough) {
        RequestName found;
        try {
            if (scanBeginning(usuallyEnough, text.text(), markup, found)) {
                out = std::move(found);
                return;
            }
        } catch (IException *e) { // the text was cut, or it is malformed
            e->Release();
        }
    }
    scanBeginning(text.length(), text.text(), markup, out);
}

bool cutEnding(StringBuffer &name, const char *ending)
{
    if (!endsWith(name.text(), ending))
        return false;
    name.setLength(name.length() - unsigned(strlen(ending)));
    return true;
}

} // namespace

bool isControlPath(const HttpHelper &http)
{
    return *http.queryQueryName() && equalNoCase(http.queryTarget(), "control");
}

/// Returns whether the URL names a query, or all queries of a query set. A proxy can see from such a URL that the
/// request is no command.
static bool isQueryPath(const HttpHelper &http)
{
    return !http.queryPathNodes().empty() && !equalNoCase(http.queryTarget(), "control");
}

bool hasInputNode(const HttpHelper &http)
{
    for (size_t i = 2; i < http.queryPathNodes().size(); i++)
        if (strncmp(http.queryPathNodes()[i], "input(", 6) == 0)
            return true;
    return false;
}

void findQueryName(const StringBuffer &text, TextMarkupFormat markup, const HttpHelper &http, RequestName &out)
{
    const bool isCommand = isControlPath(http);
    if (isCommand)
        out.prefix.append("control");
    if (isCommand || markup == MarkupFmt_URL || hasInputNode(http)) {
        out.name.append(http.queryQueryName());
        return;
    }
    if (markup != MarkupFmt_XML && markup != MarkupFmt_JSON)
        return;
    scanName(text, markup, out);
    if (isQueryPath(http))
        out.prefix.clear();
    const char *named = http.queryQueryName();
    if (equalNoCase(out.name.text(), named))
        return;
    out.isRequestArray = cutEnding(out.name, "RequestArray");
    out.isRequest = !out.isRequestArray && cutEnding(out.name, "Request");
    if (!*named)
        return;
    if (!equalNoCase(out.name.text(), named)) {
        out.other.append(out.name);
        out.isRequestArray = out.isRequest = false;
    }
    out.name.clear();
    out.name.append(named);
}
