#include "platform/web/replybuffer.h"
#include "platform/core/error.h"
#include "platform/formats/xmlname.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/web/httpreply.h"
#include "platform/web/safesocket.h"

#include <cmath>
#include <cstdio>

static constexpr unsigned firstRoom = 1000; // enough for most results

FlushingStringBuffer::FlushingStringBuffer(SafeSocket *client, bool isBlocked, TextMarkupFormat mlFmt, bool isRaw,
                                           bool isHttp, const IContextLogger &logger)
    : client(client), logger(logger), markup(mlFmt), isBlocked(isBlocked), isRaw(isRaw), isHttp(isHttp)
{
}

FlushingStringBuffer::~FlushingStringBuffer()
{
    try {
        close();
    } catch (...) {
        logCaught("Could not send the rest of a result");
    }
}

// ---- Datasets and scalars --------------------------------------------------------------------------------------

void FlushingStringBuffer::begin(const char *name, const char *newResultName, unsigned newSequence)
{
    if (isBlocked)
        blockName.set(name);
    resultName = newResultName ? newResultName : "";
    sequence = newSequence;
    text.ensureCapacity(firstRoom);
    isOpen = true;
}

void FlushingStringBuffer::endDataset()
{
    if (!std::exchange(isOpen, false))
        return;
    text.append(datasetEnd);
    datasetEnd.clear();
}

static std::string quoted(const char *name)
{
    StringBuffer text("\"");
    encodeJSON(strlen(name), name, text).append('"');
    return text.text();
}

void FlushingStringBuffer::startDataset(const char *elementName, const char *newResultName, unsigned newSequence,
                                        const char *xmlns, bool adaptive)
{
    bool isSection = !newResultName || !*newResultName;
    const char *name = isSection ? (elementName ? elementName : "") : newResultName;
    begin(name, newResultName, newSequence);
    if (isRaw)
        return;
    if (markup == MarkupFmt_JSON) {
        if (!adaptive) {
            encodeJSON(strlen(name), name, text.append('"')).append("\": {\"Row\": [");
            datasetEnd.append("]}");
        }
    } else if (markup != MarkupFmt_XML) {
        if (markup != MarkupFmt_CSV)
            appendFormat("[%s]\n", name);
    } else if (elementName && *elementName) {
        const char *tagEnd = adaptive ? ">" : ">\n";
        text.append('<').append(elementName);
        if (xmlns && *xmlns)
            encodeXML(xmlns, text.append(" xmlns=\"")).append('"');
        if (!adaptive && !isSection)
            encodeXML(newResultName, text.append(" name=\"")).append('"');
        text.append(tagEnd);
        datasetEnd.append("</").append(elementName).append(tagEnd);
    }
    opening = text.length();
    hasRows = false;
}

void FlushingStringBuffer::encloseRows(const char *start, const char *end)
{
    text.append(start);
    opening = text.length();
    datasetEnd.insert(0, end);
}

void FlushingStringBuffer::startScalar(const char *newResultName, unsigned newSequence, bool simpleTag, const char *tag)
{
    const char *name = newResultName ? newResultName : "";
    begin(name, newResultName, newSequence);
    if (isRaw)
        return;
    StringBuffer element;
    appendAsXmlName(element, simpleTag && tag && *tag ? tag : name);
    if (markup == MarkupFmt_JSON) {
        std::string member = "{" + quoted(element.text()) + ": ";
        append(simpleTag ? member.c_str() : (quoted(name) + ": {\"Row\": [" + member).c_str());
        datasetEnd.append(simpleTag ? "}" : "}]}");
    } else if (markup != MarkupFmt_XML) {
        if (markup != MarkupFmt_CSV)
            appendFormat("[%s]\n", name);
        datasetEnd.append('\n');
    } else if (simpleTag) {
        appendFormat("<%s>", element.text());
        datasetEnd.append("</").append(element).append('>');
    } else {
        StringBuffer start("<Dataset name=\"");
        encodeXML(name, start).append("\">\n <Row><").append(element).append('>');
        append(start.length(), start.text());
        datasetEnd.append("</").append(element).append("></Row>\n</Dataset>\n");
    }
}

void FlushingStringBuffer::goOnAfter(FlushingStringBuffer &before, bool onlyFirstRow)
{
    if (onlyFirstRow && before.hasRows) {
        payload.clear();
        text.clear();
        opening = wholeRows = 0;
        hasRows = false;
    }
    StringBuffer joined(std::move(before.text));
    if (markup == MarkupFmt_JSON && before.hasRows && hasRows)
        joined.append(',');
    const unsigned moved = joined.length();
    if (payload.empty()) {
        joined.append(text.length() - opening, text.text() + opening);
        text = std::move(joined);
        wholeRows = wholeRows ? wholeRows - opening + moved : moved;
    } else {
        payload.front().skip(opening);
        payload.emplace(payload.begin(), std::move(joined), client->queryClient());
    }
    payload.insert(payload.begin(), std::make_move_iterator(before.payload.begin()),
                   std::make_move_iterator(before.payload.end()));
    payloadSize = 0;
    for (const ReplyPart &piece : payload)
        payloadSize += piece.length();

    opening = before.opening;
    hasRows |= before.hasRows;
    sentAny |= before.sentAny;
    isStreaming = std::exchange(before.isStreaming, false);
    if (isStreaming)
        streamSource = before.streamSource;
    before.discard();
}

void FlushingStringBuffer::discard()
{
    text.clear();
    payload.clear();
    datasetEnd.clear();
    blockName.clear();
    opening = wholeRows = 0;
    isOpen = hasRows = false;
}

// ---- Contents --------------------------------------------------------------------------------------------------

void FlushingStringBuffer::append(unsigned length, const void *bytes)
{
    if (!length)
        return;
    if (isHttp)
        hold(text.length() + length);
    text.append(length, static_cast<const char *>(bytes));
    hasRows = true;
}

void FlushingStringBuffer::append(const char *more) { append(unsigned(strlen(more)), more); }

void FlushingStringBuffer::appendFormat(const char *format, ...)
{
    StringBuffer formatted;
    va_list args;
    va_start(args, format);
    formatted.appendFormatV(format, args);
    va_end(args);
    append(formatted.length(), formatted.text());
}

void FlushingStringBuffer::appendReal(double value)
{
    if (isRaw) {
        append(sizeof(value), &value);
        return;
    }
    StringBuffer number;
    if (std::isfinite(value))
        number.append(value);
    else if (markup == MarkupFmt_JSON)
        number.append("null");
    else
        number.append(std::isnan(value) ? "NaN" : value < 0 ? "-INF" : "INF");
    append(number.length(), number.text());
}

void FlushingStringBuffer::encodeString(unsigned length, const char *value, bool utf8)
{
    StringBuffer converted, encoded;
    if (!utf8 && !isRaw) {
        rtlToUtf8(converted, length, value);
        length = converted.length();
        value = converted.text();
    }
    if (isRaw || markup == MarkupFmt_Unknown) {
        append(length, value);
        return;
    }
    if (markup == MarkupFmt_CSV)
        appendCsvText(encoded, length, value);
    else if (markup == MarkupFmt_JSON)
        encodeJSON(length, value, encoded.append('"')).append('"');
    else
        encodeXML(length, value, encoded);
    append(encoded.length(), encoded.text());
}

void FlushingStringBuffer::encodeData(unsigned length, const void *data)
{
    if (isRaw) {
        append(length, data);
        return;
    }
    static const char digits[] = "0123456789ABCDEF";
    StringBuffer hex;
    const char *quote = markup == MarkupFmt_JSON ? "\"" : "";
    hex.append(quote);
    for (auto at = static_cast<const byte *>(data), end = at + length; at < end; ++at)
        hex.append(digits[*at >> 4]).append(digits[*at & 15]);
    hex.append(quote);
    append(hex.length(), hex.text());
}

void FlushingStringBuffer::takeText(StringBuffer &more, bool)
{
    append(more.length(), more.text());
    more.clear();
}

// ---- Ways out --------------------------------------------------------------------------------------------------

void FlushingStringBuffer::close()
{
    endDataset();
    if (!closingText.isEmpty()) {
        append(closingText.get());
        closingText.clear();
    }
    send(text.length(), true);
}

/// Sends the first `length` bytes of the text.
void FlushingStringBuffer::send(unsigned length, bool last)
{
    if (!client) {
        static Mutex output;
        LockScope block(output);
        if (length) {
            fwrite(text.text(), 1, length, stdout);
            fflush(stdout);
            sentAny = true;
        }
    } else if (isHttp) {
        hold();
        if (last)
            return; // movePayload will take the rest
        payload.emplace_back(StringBuffer(length, text.text()), client->queryClient());
        payloadSize += length;
        if (!ReplyPart::findRoom(payload, client->queryPlace()))
            replyMemory.refuse(payloadSize);
    } else if (isBlocked && !isAppended) {
        // A result without rows is sent, too.
        if (length || (last && blockName.get() && !sentAny))
            client->sendResult(sequence, blockName.get(), length, text.text());
        sentAny = true;
    } else {
        if (!length && !isStreaming)
            return;
        if (!client->sendText(streamSource, length, text.text(), last))
            return;
        isStreaming = !last;
        sentAny = true;
    }
    if (!isHttp)
        opening = 0;
    const StringBuffer rest(text.length() - length, text.text() + length);
    text.clear();
    text.append(rest);
    wholeRows = 0;
}

void FlushingStringBuffer::movePayload(SafeSocket &client)
{
    room.set(0);
    for (ReplyPart &piece : payload)
        client.queryReply().append(std::move(piece));
    if (constexpr unsigned worthTaking = 0x4000; text.length() < worthTaking)
        client.write(text.text(), text.length());
    else
        client.queryReply().append(ReplyPart(std::move(text), client.queryClient()));
    payload.clear();
    text.clear();
}
