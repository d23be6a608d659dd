#include "platform/web/httprequest.h"
#include "platform/web/httphelper.h"
#include "platform/web/socketinput.h"

#include <string_view>

static constexpr HttpRefusal badRequest{"400 Bad Request"}, methodNotAllowed{"405 Method Not Allowed"},
    contentTooLarge{"413 Content Too Large"}, unsupportedMedia{"415 Unsupported Media Type"},
    expectationFailed{"417 Expectation Failed"}, headTooLarge{"431 Request Header Fields Too Large"},
    notImplemented{"501 Not Implemented"}, versionNotSupported{"505 HTTP Version Not Supported"};

static constexpr unsigned maxFields = 200;

// ---- The head --------------------------------------------------------------------------------------------------

/// Replaces the line, without its end.
void HttpRequestReader::readLine(StringBuffer &line)
{
    for (bool isWhole = false; !isWhole;) {
        if (!headLeft)
            throw headTooLarge;
        const std::string_view piece = input.readUntil('\n', headLeft);
        headLeft -= decltype(headLeft)(piece.size());
        isWhole = piece.back() == '\n';
        line.append(piece.size() - isWhole, piece.data());
    }
    if (!line.isEmpty() && line[line.length() - 1] == '\r')
        line.setLength(line.length() - 1);
    // A carriage return alone ends a line for some and not for others.
    if (memchr(line.text(), '\r', line.length()) || memchr(line.text(), 0, line.length()))
        throw badRequest;
}

void HttpRequestReader::readHead(const char *firstBytes)
{
    StringBuffer line(4, firstBytes);
    readRequestLine(line);
    for (unsigned count = 0;; ++count) {
        line.clear();
        readLine(line);
        if (line.isEmpty())
            break;
        if (count == maxFields)
            throw headTooLarge;
        addField(line);
    }
    request.contentType.set(request.headers.get("Content-Type"));
    readFraming();
}

void HttpRequestReader::readRequestLine(StringBuffer &line)
{
    readLine(line);
    std::string_view text(line.text(), line.length());
    size_t first = text.find(' '), last = text.rfind(' ');
    std::string_view method = text.substr(0, first);
    if (method != "GET" && method != "POST")
        throw methodNotAllowed;
    if (last == first || text.find(' ', first + 1) != last)
        throw badRequest;
    std::string_view version = text.substr(last + 1);
    if (!version.starts_with("HTTP/"))
        throw badRequest;
    if (version != "HTTP/1.0" && version != "HTTP/1.1")
        throw versionNotSupported;
    request.version = version.ends_with('0') ? "1.0" : "1.1";
    request.target.append(last - first - 1, text.data() + first + 1);
    readTarget();
    request.method = method == "GET" ? HttpMethod::GET : HttpMethod::POST;
}

/// name=value&name=value
static void readParameters(std::string_view text, NameValueSet &out)
{
    while (!text.empty()) {
        size_t end = std::min(text.find('&'), text.size());
        std::string_view pair = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        size_t equals = std::min(pair.find('='), pair.size());
        StringBuffer name, value;
        decodeURL(std::string(pair.substr(0, equals)).c_str(), name, true);
        decodeURL(std::string(pair.substr(std::min(equals + 1, pair.size()))).c_str(), value, true);
        if (!name.isEmpty())
            out.add(name.text(), value.text());
    }
}

void HttpRequestReader::readTarget()
{
    const char *target = request.target.text();
    std::string_view text(target, request.target.length());
    for (const char *scheme : {"http://", "https://"}) {
        if (beginsWithNoCase(target, scheme)) {
            text.remove_prefix(std::min(text.find_first_of("/?", strlen(scheme)), text.size()));
            break;
        }
    }
    if (!text.empty() && text[0] != '/' && text[0] != '?')
        throw badRequest;
    size_t question = std::min(text.find('?'), text.size());
    readParameters(text.substr(std::min(question + 1, text.size())), request.parameters);

    std::string_view path = text.substr(0, question);
    while (path.size() > 1) {
        path.remove_prefix(1);
        size_t end = std::min(path.find('/'), path.size());
        StringBuffer node;
        decodeURL(std::string(path.substr(0, end)).c_str(), node, false);
        request.pathNodes.append(node.text());
        path.remove_prefix(end);
    }
}

void HttpRequestReader::addField(const StringBuffer &line)
{
    std::string_view text(line.text(), line.length());
    size_t colon = text.find(':');
    // A blank in the name, or in front of a line that goes on, is read in different ways elsewhere.
    if (colon == std::string_view::npos || colon == 0 || text.find_first_of(" \t") < colon)
        throw badRequest;
    std::string name(text.substr(0, colon)), value(text.substr(colon + 1));
    value.erase(0, value.find_first_not_of(" \t"));
    value.erase(value.find_last_not_of(" \t") + 1);
    if (const char *before = request.headers.get(name.c_str()))
        value = std::string(before) + ", " + value;
    request.headers.set(name.c_str(), value.c_str());
}

void HttpRequestReader::readFraming()
{
    const NameValueSet &headers = request.headers;
    const char *length = headers.get("Content-Length"), *coding = headers.get("Transfer-Encoding");
    if (coding) {
        if (length || strcmp(request.queryVersion(), "1.1") != 0)
            throw badRequest;
        if (!equalNoCase(coding, "chunked"))
            throw notImplemented;
        isChunked = true;
    }
    for (const char *at = length; at;) {
        uint64_t value = 0;
        const char *digits = at;
        for (; *at >= '0' && *at <= '9'; ++at)
            value = std::min<uint64_t>(value * 10 + unsigned(*at - '0'), UINT32_MAX);
        if (at == digits || (*at && *at != ',') || (digits != length && value != contentLength))
            throw badRequest;
        contentLength = value;
        at = *at ? at + 1 : nullptr;
        while (at && *at == ' ')
            ++at;
    }
    const char *encoding = headers.get("Content-Encoding");
    if (encoding && *encoding && !equalNoCase(encoding, "identity"))
        throw unsupportedMedia;
    if (contentLength > maxBody)
        throw contentTooLarge;
    const char *expected = headers.get("Expect");
    if (expected && strcmp(request.queryVersion(), "1.0") != 0) { // which does not know it
        if (!equalNoCase(expected, "100-continue"))
            throw expectationFailed;
        isContinueExpected = true;
    }
}

// ---- The body --------------------------------------------------------------------------------------------------

void HttpRequestReader::readBody(StringBuffer &body)
{
    if (isChunked)
        readChunks(body);
    else
        appendBody(contentLength, body);
    if (request.isForm())
        readParameters({body.text(), body.length()}, request.formFields);
    if (request.method == HttpMethod::GET) {
        body.clear();
        body.append(request.target);
    }
}

void HttpRequestReader::appendBody(uint64_t length, StringBuffer &body)
{
    input.readPieces(
        length, [&](size_t piece, const byte *bytes) { body.append(piece, reinterpret_cast<const char *>(bytes)); });
}

void HttpRequestReader::readChunks(StringBuffer &body)
{
    StringBuffer line;
    for (;;) {
        headLeft = 4096;
        line.clear();
        readLine(line);
        uint64_t length = 0;
        const char *at = line.text();
        for (; isxdigit(byte(*at)) && length <= maxBody; ++at)
            length = length * 16 + unsigned(*at <= '9' ? *at - '0' : (*at | 32) - 'a' + 10);
        if (body.length() + length > maxBody)
            throw contentTooLarge;
        if (at == line.text() || (*at && *at != ';' && *at != ' ' && *at != '\t'))
            throw badRequest;
        if (!length)
            break;
        appendBody(length, body);
        line.clear();
        readLine(line);
        if (!line.isEmpty())
            throw badRequest;
    }
    headLeft = 65536;
    do { // trailers
        line.clear();
        readLine(line);
    } while (!line.isEmpty());
}
