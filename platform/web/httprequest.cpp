#include "platform/web/httprequest.h"
#include "platform/core/plainbytes.h"
#include "platform/runtime/conversions.h"
#include "platform/web/socketinput.h"

#include <algorithm>
#include <array>
#include <string_view>

static constexpr HttpRefusal badRequest{"400 Bad Request"},
    methodNotAllowed{"405 Method Not Allowed", "Allow: GET, HEAD, POST\r\n"}, contentTooLarge{"413 Content Too Large"},
    unsupportedMedia{"415 Unsupported Media Type"}, expectationFailed{"417 Expectation Failed"},
    headTooLarge{"431 Request Header Fields Too Large"}, notImplemented{"501 Not Implemented"},
    versionNotSupported{"505 HTTP Version Not Supported"};

static constexpr unsigned maxFields = 200;

// Proxies read a request before the node does. If two readers could disagree about where a line, a name, the path or
// the body ends, the proxy would check one request and the node would run another. Such requests are refused.

// ---- Characters ------------------------------------------------------------------------------------------------

static constexpr std::array<bool, 256> inFieldName = [] {
    std::array<bool, 256> allowed{};
    for (unsigned c = 0; c < 256; ++c)
        allowed[c] = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                     std::string_view("!#$%&'*+-.^_`|~").find(char(c)) != std::string_view::npos;
    return allowed;
}();
static constexpr char notInHost[] = "/?#@\\, \t";

/// True if the text has no control characters and none of the special ones. Letters beyond ASCII are allowed.
template <char... special> static bool isPrintable(std::string_view text, bool mayHaveTabs = false)
{
    const char *end = text.data() + text.size();
    for (const char *at = text.data(); (at = skipPlain<'\x7F', special...>(at, end)) != end; ++at)
        if (byte(*at) < 0x80 && !(mayHaveTabs && *at == '\t'))
            return false;
    return true;
}

// ---- The head --------------------------------------------------------------------------------------------------

/// Returns the next line without its end. It is valid until the next read.
std::string_view HttpRequestReader::readLine()
{
    std::string_view line;
    gathered.clear();
    do {
        if (!headLeft)
            throw headTooLarge;
        line = input.readUntil('\n', headLeft);
        headLeft -= unsigned(line.size());
        if (!line.ends_with('\n') || !gathered.isEmpty()) {
            gathered.append(line.size(), line.data());
            line = {gathered.text(), gathered.length()};
        }
    } while (!line.ends_with('\n'));
    if (!line.ends_with("\r\n"))
        throw badRequest;
    return line.substr(0, line.size() - 2);
}

void HttpRequestReader::readHead()
{
    request.method = HttpMethod::GET; // if there is no memory for the rest, the refusal has to be in HTTP, too
    readRequestLine(readLine());
    const std::string_view latest(known.text.text(), known.text.length());
    if (known.values && latest.size() <= headLeft && input.skipSame(latest))
        request.headers = known.values;
    else
        readFields();
    request.contentType.set(request.headers->get("Content-Type"));
}

/// Removes and returns the text up to the next separator.
static std::string_view cut(std::string_view &text, char separator)
{
    const std::string_view before = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(before.size() + 1, text.size()));
    return before;
}

void HttpRequestReader::readRequestLine(std::string_view line)
{
    const std::string_view method = cut(line, ' '), target = cut(line, ' '), version = line;
    if (method != "GET" && method != "HEAD" && method != "POST")
        throw methodNotAllowed;
    const bool isKnown = version.size() == 8 && version.starts_with("HTTP/1.") && isdigit(byte(version.back()));
    if (!isKnown)
        throw version.starts_with("HTTP/") && version.find(' ') == version.npos ? versionNotSupported : badRequest;
    request.version = version.ends_with('0') ? "1.0" : "1.1"; // later versions of HTTP/1 are compatible
    readTarget(target);
    request.method = method == "POST" ? HttpMethod::POST : HttpMethod::GET;
    if (request.method == HttpMethod::GET)
        text.append(target.size(), target.data());
    request.headAlone = method == "HEAD";
}

static std::string_view trimmed(std::string_view text)
{
    auto isBlank = [](char c) { return c == ' ' || c == '\t'; };
    while (!text.empty() && isBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back()))
        text.remove_suffix(1);
    return text;
}

/// Decodes a part of a URL or form. Zero characters are refused, because the text would end there.
static std::string_view decode(std::string_view text, StringBuffer &room, bool plusIsBlank)
{
    room.clear();
    decodeURL(text, room, plusIsBlank);
    if (memchr(room.text(), 0, room.length()))
        throw badRequest;
    return {room.text(), room.length()};
}

/// Returns the decoded text as UTF-8. As in replies, bytes that are not valid UTF-8 are read as Windows-1252. Most
/// texts need no decoding and are not copied.
static std::string_view decodeText(std::string_view text, StringBuffer &room)
{
    const char *end = text.data() + text.size();
    if (skipPlain<'%', '+'>(text.data(), end) == end)
        return text;
    text = decode(text, room, true);
    if (rtlIsUtf8(size32_t(text.size()), text.data()))
        return text;
    StringBuffer utf8;
    rtlToUtf8(utf8, size32_t(text.size()), text.data());
    room = std::move(utf8);
    return {room.text(), room.length()};
}

/// Reads "name=value&name=value".
static void readParameters(std::string_view text, NameValueSet &out)
{
    StringBuffer nameRoom, valueRoom;
    while (!text.empty()) {
        std::string_view value = cut(text, '&');
        const std::string_view name = decodeText(cut(value, '='), nameRoom);
        value = decodeText(value, valueRoom);
        if (!name.empty())
            out.add(name, value);
    }
}

/// Refuses paths that a proxy would normalise before it checks them, because it passes them on unchanged. This node
/// would then read a different path.
static void refuseUntidy(std::string_view node, bool wasEncoded)
{
    for (;;) {
        const size_t end = wasEncoded ? std::min(node.find('/'), node.size()) : node.size(); // it was sent as %2F
        const std::string_view name = node.substr(0, end);
        if (name.empty() || name == "." || name == "..")
            throw badRequest;
        if (end == node.size())
            return;
        node.remove_prefix(end + 1);
    }
}

void HttpRequestReader::readTarget(std::string_view target)
{
    if (!isPrintable<'#'>(target))
        throw badRequest;
    if (!target.starts_with('/')) {
        const std::string start(target.substr(0, 8));
        const size_t scheme = equalNoCase(start.c_str(), "https://")       ? 8
                              : beginsWithNoCase(start.c_str(), "http://") ? 7
                                                                           : 0;
        const size_t path = std::min(target.find('/', scheme), target.size());
        if (!scheme || path == scheme || target.substr(scheme, path - scheme).find_first_of(notInHost) != target.npos)
            throw badRequest;
        target.remove_prefix(path);
    }
    const size_t question = std::min(target.find('?'), target.size());
    readParameters(target.substr(std::min(question + 1, target.size())), request.parameters);

    std::string_view path = target.substr(0, question);
    request.path.ensureCapacity(path.size()); // the nodes point into this text, so it must not move
    request.pathNodes.reserve(4);
    const bool isEncoded = path.find('%') != path.npos;
    StringBuffer decoded;
    while (path.size() > 1) {
        path.remove_prefix(1);
        std::string_view node = path.substr(0, path.find('/'));
        path.remove_prefix(node.size());
        if (isEncoded)
            node = decode(node, decoded, false);
        refuseUntidy(node, isEncoded);
        request.pathNodes.push_back(request.path.text() + request.path.length());
        request.path.append(node.size(), node.data()).append('\0');
    }
}

/// Returns the name of a field, which ends before the colon.
static std::string_view checkField(std::string_view line)
{
    size_t length = 0;
    while (length < line.size() && inFieldName[byte(line[length])])
        ++length;
    if (!length || length == line.size() || line[length] != ':' || !isPrintable(line.substr(length), true))
        throw badRequest;
    return line.substr(0, length);
}

static void addField(std::string_view line, NameValueSet &headers)
{
    const std::string_view name = checkField(line), value = trimmed(line.substr(name.size() + 1));
    if (const char *before = headers.get(name))
        headers.set(std::string(name).c_str(), std::string(before).append(", ").append(value).c_str());
    else
        headers.add(name, value);
}

void HttpRequestReader::readFields()
{
    Owned<NameValueSet> headers(new NameValueSet(true));
    const bool mayRepeat = request.method == HttpMethod::GET && strcmp(request.queryVersion(), "1.1") == 0;
    known.values.clear();
    known.text.clear();
    unsigned count = 0;
    for (std::string_view line = readLine(); !line.empty(); line = readLine()) {
        if (count++ == maxFields)
            throw headTooLarge;
        addField(line, *headers);
        if (mayRepeat)
            known.text.append(line.size(), line.data()).append(2, "\r\n");
    }
    known.text.append(2, "\r\n");
    const char *host = headers->get("Host"); // if there were two, they are joined by a comma, which is refused
    if (host ? strpbrk(host, notInHost) != nullptr : strcmp(request.queryVersion(), "1.0") != 0)
        throw badRequest;
    readFraming(*headers);
    request.headers.take(headers.detach());
    if (mayRepeat && !isChunked && !contentLength && !isContinueExpected) // nothing else follows from these fields
        known.values = request.headers;
}

void HttpRequestReader::readFraming(const NameValueSet &headers)
{
    const char *length = headers.get("Content-Length"), *coding = headers.get("Transfer-Encoding");
    if (coding) {
        if (length || strcmp(request.queryVersion(), "1.1") != 0)
            throw badRequest;
        if (!equalNoCase(coding, "chunked"))
            throw notImplemented;
        isChunked = true;
    }
    if (length) {
        const char *at = length;
        for (; *at >= '0' && *at <= '9'; ++at)
            contentLength = std::min<uint64_t>(contentLength * 10 + unsigned(*at - '0'), UINT32_MAX);
        if (at == length || *at)
            throw badRequest;
    }
    const char *encoding = headers.get("Content-Encoding");
    if (encoding && *encoding && !equalNoCase(encoding, "identity"))
        throw unsupportedMedia;
    if (contentLength > maxBody)
        throw contentTooLarge;
    const char *expected = headers.get("Expect");
    if (expected && strcmp(request.queryVersion(), "1.0") != 0) { // HTTP/1.0 does not know "Expect"
        if (!equalNoCase(expected, "100-continue"))
            throw expectationFailed;
        isContinueExpected = true;
    }
}

// ---- The body --------------------------------------------------------------------------------------------------

void readRequestBody(SocketInput &input, UnfinishedRequest &body)
{
    input.readPieces(body.left, [&](size_t piece, const byte *bytes) { body.append(piece, bytes); });
}

bool HttpRequestReader::beginBody()
{
    input.pass();
    return body.begin(contentLength);
}

void HttpRequestReader::readBody()
{
    if (isChunked)
        readChunks();
    else
        readRequestBody(input, body);
    body.complete();
    if (request.method == HttpMethod::POST) // for a GET, `text` stays the target, even if there is a body
        std::swap(text, body.text);
    const StringBuffer &content = request.method == HttpMethod::POST ? text : body.text;
    request.findMarkup(!content.isEmpty());
    if (request.isForm()) {
        const std::string_view fields(content.text(), content.length());
        constexpr uint64_t fieldSize = 128; // including the unused room of a growing set
        body.room.add(uint64_t(std::count(fields.begin(), fields.end(), '&')) * fieldSize);
        readParameters(fields, request.formFields);
    }
}

static bool isChunkExtension(std::string_view text)
{
    if (!text.starts_with(';') || !isPrintable(text, true))
        return false;
    const std::string_view name = trimmed(text.substr(1));
    return !name.empty() && inFieldName[byte(name[0])];
}

/// Returns 0 for the last chunk.
uint64_t HttpRequestReader::readChunkSize()
{
    headLeft = 4096;
    const std::string_view line = readLine();
    uint64_t length = 0;
    size_t digits = 0;
    for (; digits < line.size() && isxdigit(byte(line[digits])) && length <= maxBody; ++digits) {
        const char digit = line[digits];
        length = length * 16 + unsigned(digit <= '9' ? digit - '0' : (digit | 32) - 'a' + 10);
    }
    if (body.length() + length > maxBody)
        throw contentTooLarge;
    const std::string_view rest = line.substr(digits);
    if (!digits || !(rest.empty() || isChunkExtension(trimmed(rest))))
        throw badRequest;
    return length;
}

void HttpRequestReader::readChunks()
{
    for (;;) {
        if (!body.isInChunk) {
            const uint64_t length = readChunkSize();
            if (!length)
                break;
            body.expect(length);
            body.isInChunk = true;
            input.pass();
        }
        readRequestBody(input, body);
        headLeft = 4096;
        if (!readLine().empty())
            throw badRequest;
        body.isInChunk = false;
        input.pass();
    }
    headLeft = 4096;
    for (std::string_view trailer = readLine(); !trailer.empty(); trailer = readLine())
        checkField(trailer);
}
