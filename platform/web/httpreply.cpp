#include "platform/web/httpreply.h"
#include "platform/core/error.h"
#include "platform/formats/xmlname.h"

static constexpr char errorSource[] = "Quirn";

StringBuffer &appendExceptionElement(StringBuffer &out, const char *source, int code, const char *message)
{
    encodeXML(source, out.append("<Exception><Source>"));
    out.append("</Source><Code>").append(code).append("</Code><Message>");
    return encodeXML(message, out).append("</Message></Exception>");
}

/// A name in a URI.
static void appendToUri(std::string_view name, StringBuffer &out)
{
    for (char c : name)
        if (isalnum(byte(c)) || strchr("-_.", c))
            out.append(char(tolower(byte(c))));
        else
            out.appendFormat("%%%02X", byte(c));
}

StringBuffer &appendResponseTag(StringBuffer &out, const char *queryName, int sequence)
{
    out.append('<');
    if (*queryName)
        appendAsXmlName(out, queryName);
    appendToUri(queryName, out.append("Response xmlns=\"urn:zorvsystems:oxt:"));
    if (sequence >= 0)
        out.append("\" sequence=\"").append(sequence);
    return out.append("\">");
}

int queryClientErrorCode(const IException *e)
{
    if (dynamic_cast<const IFatalSignalException *>(e))
        return errorInternal;
    return dynamic_cast<const IOutOfMemoryException *>(e) ? int(errorOutOfMemory) : e->errorCode();
}

static const char *statusOf(int code)
{
    switch (code) {
    case -1:
    case 1409:
    case 1442:
    case 1449:
    case 5302:
    case 5310:
    case 5311:
    case 5312:
    case 5313:
        return "400 Bad Request";
    case 1418:
        return "403 Forbidden";
    case 1403:
    case 1450:
    case 1465:
        return "404 Not Found";
    case 1402:
    case 1419:
        return "503 Service Unavailable";
    default:
        return "500 Internal Server Error";
    }
}

// ---- Gathering -------------------------------------------------------------------------------------------------

void HttpReply::setMode(const char *newName, bool isRequestArray, const HttpHelper &http)
{
    modeSet = true;
    isArray = isRequestArray;
    markup = http.responseMarkup();
    queryName = newName;
    envelope = http.usesEnvelope();
    isSoap12 = envelope && beginsWithNoCase(http.queryContentType(), "application/soap+xml");
}

std::string HttpReply::encodedName() const
{
    StringBuffer encoded;
    if (markup == MarkupFmt_JSON)
        encodeJSON(queryName.size(), queryName.c_str(), encoded);
    else if (!queryName.empty())
        appendAsXmlName(encoded, queryName.c_str());
    return encoded.text();
}

void HttpReply::startMember(TextMarkupFormat memberMarkup)
{
    members.emplace_back();
    members.back().markup = memberMarkup;
    memberOpen = true;
}

void HttpReply::endMember(bool keep)
{
    if (std::exchange(memberOpen, false) && !keep)
        members.pop_back();
}

HttpReply::Member &HttpReply::ensureMember()
{
    if (!memberOpen)
        startMember(MarkupFmt_Unknown);
    return members.back();
}

void HttpReply::append(unsigned length, const void *data)
{
    static constexpr unsigned maxCopied = 0x10000;       // a part that is as long grows no more
    const unsigned firstRoom = isArray ? 0x200 : 0x1000; // enough for most; an array may have very many members
    room.add(length);
    Member &member = ensureMember();
    if (!member.isOwn || member.parts.back().length() >= maxCopied) {
        member.parts.emplace_back().ensureCapacity(firstRoom);
        member.isOwn = true;
    }
    member.parts.back().append(length, data);
}

void HttpReply::append(MemoryBuffer &&taken)
{
    static constexpr unsigned worthTaking = 0x1000;
    if (taken.length() < worthTaking) {
        append(taken.length(), taken.toByteArray());
        return;
    }
    room.add(taken.length());
    Member &member = ensureMember();
    unsigned length;
    void *data = taken.detach(&length); // without the room that it had to grow
    member.parts.emplace_back().takeOver(length, data);
    member.isOwn = false;
}

void HttpReply::fail(IException *e, bool isClientsFault, int member)
{
    StringBuffer text;
    endMember(true);
    if (!isArray) {
        members.clear();
        member = -1;
    }
    if (member < 0 && members.empty()) {
        status = isSoap()         ? "500 Internal Server Error"
                 : isClientsFault ? "400 Bad Request"
                                  : statusOf(queryClientErrorCode(e));
    }
    if (markup == MarkupFmt_JSON)
        writeJsonError(e, member, text);
    else if (isSoap() && !isArray)
        writeFault(e, text);
    else
        writeXmlError(e, member, text);
    startMember(MarkupFmt_Unknown);
    members.back().isError = true;
    append(text.length(), text.text());
    endMember(true);
}

static StringBuffer &appendException(StringBuffer &out, IException *e)
{
    StringBuffer message;
    e->errorMessage(message);
    return appendExceptionElement(out, errorSource, queryClientErrorCode(e), message.text());
}

void HttpReply::writeXmlError(IException *e, int member, StringBuffer &out) const
{
    appendResponseTag(out, queryName.c_str(), member).append("<Results><Result>");
    appendException(out, e).append("</Result></Results></").append(encodedName().c_str()).append("Response>");
}

void HttpReply::writeFault(IException *e, StringBuffer &out) const
{
    StringBuffer message;
    e->errorMessage(message);
    if (isSoap12) {
        out.append("<soap:Fault><soap:Code><soap:Value>soap:Receiver</soap:Value></soap:Code>"
                   "<soap:Reason><soap:Text xml:lang=\"en\">");
        encodeXML(message.text(), out).append("</soap:Text></soap:Reason><soap:Detail>");
        appendException(out, e).append("</soap:Detail></soap:Fault>");
    } else {
        out.append("<soap:Fault><faultcode>soap:Server</faultcode><faultstring>");
        encodeXML(message.text(), out).append("</faultstring><detail>");
        appendException(out, e).append("</detail></soap:Fault>");
    }
}

void HttpReply::writeJsonError(IException *e, int member, StringBuffer &out) const
{
    StringBuffer message;
    e->errorMessage(message);
    out.append('"').append(encodedName().c_str()).append("Response\": {");
    if (member >= 0)
        out.append("\"sequence\": ").append(member).append(", ");
    out.append("\"Results\": {\"Exception\": {\"Source\": \"");
    out.append(errorSource).append("\", \"Code\": ").append(queryClientErrorCode(e)).append(", \"Message\": \"");
    encodeJSON(message.length(), message.text(), out).append("\"}}}");
}

// ---- Sending ---------------------------------------------------------------------------------------------------

void HttpReply::addParts(const Member &member, std::vector<std::string_view> &out)
{
    for (const MemoryBuffer &part : member.parts)
        out.emplace_back(reinterpret_cast<const char *>(part.toByteArray()), part.length());
}

void HttpReply::composeJson(std::vector<std::string_view> &out)
{
    if (isArray) {
        before = adaptiveRoot ? "[" : "{\"" + encodedName() + "ResponseArray\": [";
        out.emplace_back(before);
    }
    for (const Member &member : members) {
        const bool isWrapped = !adaptiveRoot || member.isError || member.isEmpty();
        if (isArray && &member != &members.front())
            out.emplace_back(",");
        if (isWrapped)
            out.emplace_back("{");
        addParts(member, out);
        if (isWrapped)
            out.emplace_back("}");
    }
    if (isArray)
        out.emplace_back(adaptiveRoot ? "]" : "]}");
    else if (members.empty())
        out.emplace_back("{}");
}

std::vector<std::string_view> HttpReply::compose()
{
    endMember(true);
    active = false;
    TextMarkupFormat sent = markup;
    if (!isArray)
        for (const Member &member : members)
            if (member.markup != MarkupFmt_Unknown)
                sent = member.markup;

    std::vector<std::string_view> out;
    out.reserve(16); // enough for most
    contentType = "text/plain; charset=utf-8";
    if (modeSet && sent == MarkupFmt_JSON) {
        contentType = "application/json";
        composeJson(out);
    } else {
        if (modeSet)
            contentType = isSoap12 ? "application/soap+xml; charset=utf-8" : "text/xml; charset=utf-8";
        if (isSoap()) {
            before =
                std::string("<soap:Envelope xmlns:soap=\"") +
                (isSoap12 ? "http://www.w3.org/2003/05/soap-envelope" : "http://schemas.xmlsoap.org/soap/envelope/") +
                "\"><soap:Body>";
            after = "</soap:Body></soap:Envelope>";
        }
        if (isArray) {
            before += "<" + encodedName() + "ResponseArray>";
            after.insert(0, "</" + encodedName() + "ResponseArray>");
        }
        out.emplace_back(before);
        for (const Member &member : members)
            addParts(member, out);
        out.emplace_back(after);
    }
    return out;
}

void HttpReply::writeHead(uint64_t contentLength, std::string &out) const
{
    out.append("HTTP/1.1 ").append(status).append("\r\nContent-Type: ").append(contentType);
    out.append("\r\nContent-Length: ").append(std::to_string(contentLength));
    out.append("\r\nConnection: ").append(keepAlive ? "keep-alive" : "close").append("\r\n\r\n");
}
