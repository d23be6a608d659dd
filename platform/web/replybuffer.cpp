#include "platform/web/replybuffer.h"
#include "platform/core/error.h"
#include "platform/formats/xmlname.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/web/safesocket.h"

#include <cmath>
#include <cstdio>

static constexpr unsigned pieceSize = 65536;
static constexpr unsigned firstRoom = 4000; // enough for most results

FlushingStringBuffer::FlushingStringBuffer(SafeSocket *client, bool isBlocked, TextMarkupFormat mlFmt, bool isRaw,
                                           bool isHttp, const IContextLogger &logger)
    : client(client), logger(logger), markup(mlFmt), isBlocked(isBlocked), isRaw(isRaw), isHttp(isHttp)
{
}

FlushingStringBuffer::~FlushingStringBuffer()
{
    try {
        flush(true);
    } catch (...) {
        logCaught("Could not send the rest of a result");
    }
}

// ---- Datasets and scalars --------------------------------------------------------------------------------------

void FlushingStringBuffer::begin(const char *name, const char *newResultName, unsigned newSequence)
{
    endDataset();
    // A block has one name, so what belongs to the one before leaves first.
    if (isBlocked && text.length() && (newSequence != sequence || strcmp(name, blockName.get() ? blockName.get() : "")))
        send(text.length(), true);
    resultName.set(newResultName);
    blockName.set(name);
    sequence = newSequence;
    if (!text.length())
        text.ensureCapacity(firstRoom);
    isOpen = true;
    hasRows = sentAny = false;
    delimiterDue =
        isHttp && markup == MarkupFmt_JSON && (text.length() || numTaken < payload.size()); // two of one number
}

void FlushingStringBuffer::endDataset()
{
    if (!std::exchange(isOpen, false))
        return;
    delimiterDue = false; // no row came after the last
    append(unsigned(datasetEnd.size()), datasetEnd.data());
    datasetEnd.clear();
}

static std::string quoted(const char *name)
{
    StringBuffer text("\"");
    encodeJSON(strlen(name), name, text).append('"');
    return text.text();
}

void FlushingStringBuffer::startDataset(const char *elementName, const char *newResultName, unsigned newSequence,
                                        bool extend, const char *xmlns, bool adaptive)
{
    if (extend && isOpen) {
        delimiterDue = markup == MarkupFmt_JSON && hasRows;
        return;
    }
    bool isSection = !newResultName || !*newResultName;
    const char *name = isSection ? (elementName ? elementName : "") : newResultName;
    begin(name, newResultName, newSequence);
    if (isRaw)
        return;
    if (markup == MarkupFmt_JSON) {
        if (!adaptive) {
            StringBuffer start("\"");
            encodeJSON(strlen(name), name, start).append("\": {\"Row\": [");
            append(start.length(), start.text());
            datasetEnd = "]}";
        }
    } else if (markup != MarkupFmt_XML) {
        if (markup != MarkupFmt_CSV)
            appendFormat("[%s]\n", name);
    } else if (elementName && *elementName) {
        StringBuffer tag("<");
        tag.append(elementName);
        if (xmlns && *xmlns)
            encodeXML(xmlns, tag.append(" xmlns=\"")).append('"');
        if (!adaptive && !isSection)
            encodeXML(newResultName, tag.append(" name=\"")).append('"');
        tag.append(adaptive ? ">" : ">\n");
        append(tag.length(), tag.text());
        datasetEnd = std::string("</") + elementName + (adaptive ? ">" : ">\n");
    }
    hasRows = false;
}

void FlushingStringBuffer::encloseRows(const char *start, const char *end)
{
    append(start);
    datasetEnd = end + datasetEnd;
    hasRows = false;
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
        datasetEnd = simpleTag ? "}" : "}]}";
    } else if (markup != MarkupFmt_XML) {
        if (markup != MarkupFmt_CSV)
            appendFormat("[%s]\n", name);
        datasetEnd = "\n";
    } else if (simpleTag) {
        appendFormat("<%s>", element.text());
        datasetEnd = std::string("</") + element.text() + ">";
    } else {
        StringBuffer start("<Dataset name=\"");
        encodeXML(name, start).append("\">\n <Row><").append(element).append('>');
        append(start.length(), start.text());
        datasetEnd = std::string("</") + element.text() + "></Row>\n</Dataset>\n";
    }
}

void FlushingStringBuffer::setScalarInt(const char *name, unsigned newSequence, int64_t value, unsigned,
                                        const char *adaptiveTag)
{
    startScalar(name, newSequence, adaptiveTag != nullptr, adaptiveTag);
    appendFormat("%lld", (long long)value);
}

void FlushingStringBuffer::setScalarUInt(const char *name, unsigned newSequence, uint64_t value, unsigned,
                                         const char *adaptiveTag)
{
    startScalar(name, newSequence, adaptiveTag != nullptr, adaptiveTag);
    appendFormat("%llu", (unsigned long long)value);
}

// ---- Contents --------------------------------------------------------------------------------------------------

void FlushingStringBuffer::append(unsigned length, const void *bytes)
{
    if (isHttp)
        room.addWithinLimit(length);
    if (length && std::exchange(delimiterDue, false))
        text.append(',');
    text.append(length, bytes);
    hasRows |= length != 0;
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

void FlushingStringBuffer::flush(bool closing)
{
    if (!closing) {
        if (wholeRows >= pieceSize)
            send(wholeRows, false);
        return;
    }
    endDataset();
    if (!closingText.isEmpty()) {
        append(closingText.get());
        closingText.clear();
    }
    send(text.length(), true);
}

/// The first bytes of the text.
void FlushingStringBuffer::send(unsigned length, bool last)
{
    if (!client) {
        static CriticalSection output;
        LockScope block(output);
        if (length) {
            fwrite(text.toByteArray(), 1, length, stdout);
            fflush(stdout);
        }
    } else if (isHttp) {
        if (isSoap) {
            if (!last)
                keepPayload(length);
            return;
        }
        if (!last)
            return; // a member goes out whole
        if (length) {
            ReplyMemberScope member(*client, markup);
            client->write(text.toByteArray(), length);
        }
    } else if (isBlocked && !isAppended) {
        // A result without rows is a result, too.
        if (length || (last && blockName.get() && !sentAny))
            client->sendResult(sequence, blockName.get(), length, text.toByteArray());
        sentAny = true;
    } else {
        if (!length && !isStreaming)
            return;
        if (!client->sendText(this, length, text.toByteArray(), last))
            return;
        isStreaming = !last;
    }
    MemoryBuffer rest(text.length() - length, text.toByteArray() + length);
    text.swap(rest);
    wholeRows = 0;
}

void FlushingStringBuffer::keepPayload(unsigned length)
{
    MemoryBuffer rest(text.length() - length, text.toByteArray() + length);
    text.setLength(length);
    unsigned size;
    void *data = text.detach(&size); // without the room that it had to grow
    payload.emplace_back().takeOver(size, data);
    text.swap(rest);
    wholeRows = 0;
}

bool FlushingStringBuffer::takePayload(MemoryBuffer &piece)
{
    piece = std::move(numTaken < payload.size() ? payload[numTaken++] : text);
    return piece.length() != 0;
}
