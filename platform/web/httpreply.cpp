#include "platform/web/httpreply.h"
#include "platform/core/error.h"
#include "platform/formats/xmlname.h"

#include <ctime>

static constexpr char errorSource[] = "Quirn";

StringBuffer &appendExceptionElement(StringBuffer &out, int code, const char *message)
{
    out.append("<Exception><Source>").append(errorSource);
    out.append("</Source><Code>").append(code).append("</Code><Message>");
    return encodeXML(message, out).append("</Message></Exception>");
}

/// Encodes a name for a URI.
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

// ---- Gathering -------------------------------------------------------------------------------------------------

void HttpReply::setMode(const char *newName, bool isRequestArray, const HttpHelper &http)
{
    modeSet = true;
    isArray = isRequestArray;
    sent = markup = http.responseMarkup();
    queryName.clear();
    queryName.append(newName);
    isSoap = http.usesEnvelope();
    isSoap12 = isSoap && beginsWithNoCase(http.queryContentType(), "application/soap+xml");
}

StringBuffer HttpReply::encodedName() const
{
    StringBuffer encoded;
    if (markup == MarkupFmt_JSON)
        encodeJSON(queryName.length(), queryName.text(), encoded);
    else if (!queryName.isEmpty())
        appendAsXmlName(encoded, queryName.text());
    return encoded;
}

StringBuffer &HttpReply::startMember(TextMarkupFormat memberMarkup, bool isError)
{
    static constexpr unsigned longest = 0x10000; // a longer text is not extended, because that could copy it
    if (text.length() >= longest)
        full.emplace_back(std::move(text), client);
    text.ensureCapacity(firstRoom);
    text.append(std::exchange(closing, ""));
    if (!isArray && memberMarkup != MarkupFmt_Unknown)
        sent = memberMarkup;
    memberOpen = true;
    isWrapped = isJson() && (isError || !adaptiveRoot);
    fullBefore = full.size();
    textBefore = text.length();
    if (isArray && hasMembers && isJson())
        text.append(',');
    if (isWrapped)
        text.append('{');
    textStart = text.length();
    return text;
}

void HttpReply::endMember(bool keep)
{
    if (!std::exchange(memberOpen, false))
        return;
    const bool isInText = full.size() == fullBefore;
    if (keep) {
        const bool isEmpty = isInText && text.length() == textStart;
        closing = isWrapped ? "}" : isJson() && isEmpty ? "{}" : ""; // an empty member would not be valid JSON
        hasMembers = true;
    } else if (isInText) {
        text.setLength(textBefore);
    } else { // the text before the member was moved together with the beginning of the member
        text.clear();
        full[fullBefore].cut(textBefore);
        full.erase(full.begin() + long(fullBefore) + (textBefore ? 1 : 0), full.end());
    }
}

uint64_t HttpReply::length() const
{
    uint64_t sum = text.length();
    for (const ReplyPart &part : full)
        sum += part.length();
    return sum;
}

void HttpReply::prepareToAppend()
{
    constexpr size_t fewParts = 3; // have short replies
    if (full.size() > fewParts && !ReplyPart::findRoom(full, *place))
        replyMemory.refuse(length());
    if (!memberOpen)
        startMember(MarkupFmt_Unknown);
}

void HttpReply::append(unsigned length, const void *data)
{
    prepareToAppend();
    text.append(length, static_cast<const char *>(data));
}

void HttpReply::append(ReplyPart &&taken)
{
    prepareToAppend();
    if (!text.isEmpty())
        full.emplace_back(std::move(text), client);
    full.push_back(std::move(taken));
}

void HttpReply::clear()
{
    full.clear();
    text.clear();
    closing = "";
    hasMembers = false;
    sent = markup;
}

void HttpReply::fail(IException *e, const char *newStatus, int member)
{
    StringBuffer answer;
    endMember(true);
    if (!isArray) {
        clear();
        member = -1;
    }
    if (member < 0 && !hasMembers)
        status = isSoap ? "500 Internal Server Error" : newStatus;
    if (markup == MarkupFmt_JSON)
        writeJsonError(e, member, answer);
    else if (isSoap && !isArray)
        writeFault(e, answer);
    else
        writeXmlError(e, member, answer);
    startMember(MarkupFmt_Unknown, true).append(answer);
    endMember(true);
}

static StringBuffer &appendException(StringBuffer &out, IException *e)
{
    StringBuffer message;
    e->errorMessage(message);
    return appendExceptionElement(out, queryClientErrorCode(e), message.text());
}

void HttpReply::writeXmlError(IException *e, int member, StringBuffer &out) const
{
    appendResponseTag(out, queryName.text(), member).append("<Results><Result>");
    appendException(out, e).append("</Result></Results></").append(encodedName()).append("Response>");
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
    out.append('"').append(encodedName()).append("Response\": {");
    if (member >= 0)
        out.append("\"sequence\": ").append(member).append(", ");
    out.append("\"Results\": {\"Exception\": {\"Source\": \"");
    out.append(errorSource).append("\", \"Code\": ").append(queryClientErrorCode(e)).append(", \"Message\": \"");
    encodeJSON(message.length(), message.text(), out).append("\"}}}");
}

// ---- Sending ---------------------------------------------------------------------------------------------------

void appendDate(StringBuffer &out)
{
    static constexpr size_t length = 39;
    static constinit thread_local struct
    {
        time_t second = 0;
        char text[length + 1] = "";
    } last; // each thread formats the date once a second
    if (const time_t now = time(nullptr); now != last.second) {
        tm parts;
        strftime(last.text, sizeof(last.text), "\r\nDate: %a, %d %b %Y %H:%M:%S GMT\r\n", gmtime_r(&now, &parts));
        last.second = now;
    }
    out.append(length, last.text);
}

/// Writes the text before and after all members.
void HttpReply::enclose(StringBuffer &before)
{
    text.append(closing);
    if (isJson()) {
        if (isArray && adaptiveRoot) {
            before.append('[');
            text.append(']');
        } else if (isArray) {
            before.append("{\"").append(encodedName()).append("ResponseArray\": [");
            text.append("]}");
        } else if (!hasMembers) {
            text.append("{}");
        }
    } else {
        if (isSoap)
            before.append("<soap:Envelope xmlns:soap=\"")
                .append(isSoap12 ? "http://www.w3.org/2003/05/soap-envelope"
                                 : "http://schemas.xmlsoap.org/soap/envelope/")
                .append("\"><soap:Body>");
        if (isArray) {
            before.append('<').append(encodedName()).append("ResponseArray>");
            text.append("</").append(encodedName()).append("ResponseArray>");
        }
        if (isSoap)
            text.append("</soap:Body></soap:Envelope>");
    }
}

uint64_t HttpReply::end(StringBuffer &out)
{
    endMember(true);
    active = false;
    StringBuffer before;
    enclose(before);
    const uint64_t length = before.length() + this->length();
    const char *contentType = !modeSet   ? "text/plain; charset=utf-8"
                              : isJson() ? "application/json"
                              : isSoap12 ? "application/soap+xml; charset=utf-8"
                                         : "text/xml; charset=utf-8";

    constexpr unsigned roomForHead = 200;
    out.ensureCapacity(roomForHead + before.length() + text.length());
    appendDate(out.append("HTTP/1.1 ").append(status));
    out.append("Content-Type: ").append(contentType);
    out.append("\r\nContent-Length: ").append(length);
    out.append(keepAlive ? "\r\nConnection: keep-alive\r\n\r\n" : "\r\nConnection: close\r\n\r\n");
    if (headAlone)
        clear();
    else
        out.append(before);
    return out.length() + this->length();
}

std::vector<ReplyPart> HttpReply::takeParts(StringBuffer &&first)
{
    full.emplace(full.begin(), std::move(first), client);
    full.emplace_back(std::move(text), client);
    return std::move(full);
}

void HttpReply::appendTo(StringBuffer &out) const
{
    StringBuffer copy;
    for (const ReplyPart &part : full)
        out.append(part.length(), part.read(part.length(), copy));
    out.append(text);
}
