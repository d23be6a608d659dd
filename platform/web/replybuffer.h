#pragma once

// Collects the text of one result, section or control reply on its way to the client.

#include "platform/core/buffer.h"
#include "platform/runtime/textwriters.h"
#include "platform/web/httphelper.h"
#include "platform/web/replypart.h"

#include <algorithm>
#include <string>
#include <vector>

class IContextLogger;
class SafeSocket;

/// Native results are sent as a stream of text (one at a time, while the others collect) or, if blocked, as blocks of
/// their own. Over HTTP, they are kept until movePayload. Without a client, everything is written to standard output.
///
/// It holds one dataset or scalar, or plain text. One thread at a time writes it. The last release closes it.
class FlushingStringBuffer : public CInterface, public IXmlStreamFlusher
{
public:
    FlushingStringBuffer(SafeSocket *client, bool isBlocked, TextMarkupFormat mlFmt, bool isRaw, bool isHttp,
                         const IContextLogger &logger); // client borrowed, may be null
    ~FlushingStringBuffer() override;

    bool queryIsRaw() const { return isRaw; }
    TextMarkupFormat queryMarkup() const { return markup; }
    const char *queryResultName() const { return resultName.c_str(); }

    void setClosingText(const char *text) { closingText.set(text); } // written once, when the buffer is closed
    void startBlock() { isAppended = true; }                         // appended content: text also when blocked

    void startDataset(const char *elementName, const char *resultName, unsigned sequence, const char *xmlns = nullptr,
                      bool adaptive = false);
    /// Puts text around the rows of a dataset that has just been started.
    void encloseRows(const char *start, const char *end);
    void startScalar(const char *resultName, unsigned sequence, bool simpleTag = false, const char *tag = nullptr);

    /// Joins two datasets: the rows of `before` come first. Nobody may write to `before` any more. It is empty
    /// afterwards, and has to exist as long as this object. If `onlyFirstRow` is set and `before` has a row, that row
    /// is the only one.
    void goOnAfter(FlushingStringBuffer &before, bool onlyFirstRow);
    bool hasOpenDataset() const { return isOpen; }
    bool hasSent() const { return sentAny; }
    void discard(); // drops what was not sent
    void dropUnfinishedRow() { text.setLength(std::max(wholeRows, opening)); }

    // These append the bytes unchanged.
    void append(unsigned length, const void *bytes);
    void append(const char *text);
    void appendFormat(const char *format, ...) __attribute__((format(printf, 2, 3)));
    // These append values in the buffer's markup.
    void appendReal(double value);
    void encodeString(unsigned length, const char *text, bool utf8);
    void encodeData(unsigned length, const void *data);

    void incrementRowCount() // call it after each complete row
    {
        hasRows = true;
        wholeRows = text.length();
    }
    bool isPieceDue() const { return wholeRows >= pieceSize; }
    /// Sends complete rows if there are enough. If `closing` is set, ends the dataset and sends the rest.
    void flush(bool closing)
    {
        if (closing)
            close();
        else if (isPieceDue())
            send(wholeRows, false);
    }
    /// Call this instead of sending if it is not this buffer's turn yet.
    void hold() { hold(text.length()); }
    // These are for HTTP, after closing.
    bool hasPayload() const { return !payload.empty() || !text.isEmpty(); }
    void movePayload(SafeSocket &client); // to the client's reply

    void takeText(StringBuffer &more, bool closing) override;
    StringBuffer *queryText() override { return &text; }

private:
    static constexpr unsigned pieceSize = 65536;

    void begin(const char *name, const char *newResultName, unsigned newSequence);
    void endDataset();
    void close();
    void send(unsigned length, bool last);
    void hold(uint64_t length)
    {
        if (client)
            room.set(length, payloadSize);
    }

    MemoryRoom room{replyMemory}; // of text that is kept for HTTP or has to wait
    SafeSocket *const client;
    const IContextLogger &logger;
    const TextMarkupFormat markup;
    const bool isBlocked, isRaw, isHttp;
    bool isAppended = false;

    StringBuffer text;       // the text that was not sent yet
    unsigned opening = 0;    // number of bytes before the first row, until they are sent
    unsigned wholeRows = 0;  // number of bytes up to the end of the last complete row
    StringBuffer datasetEnd; // the text that closes the open elements
    bool isOpen = false;     // a dataset or scalar was started and not ended
    bool hasRows = false;
    bool sentAny = false;            // something was sent that cannot be taken back
    bool isStreaming = false;        // this buffer has the socket's stream of text
    const void *streamSource = this; // identifies this buffer to the socket
    std::string resultName;
    StringAttr blockName, closingText;
    unsigned sequence = 0;
    std::vector<ReplyPart> payload; // complete rows that come before `text`, over HTTP
    uint64_t payloadSize = 0;
};
