#pragma once

// Where one result, section or control reply gathers its text on the way to the client.

#include "platform/core/buffer.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/web/httphelper.h"
#include "platform/web/replyroom.h"

#include <string>
#include <vector>

class IContextLogger;
class SafeSocket;

/// The ways out: native results stream as text (one at a time, the others gather) or, when blocked, as blocks of their
/// own. Over HTTP a response (isSoap) takes the payload, anything else becomes a member of the reply when closed.
/// Without a client all goes to standard output.
///
/// One thread at a time writes a buffer. The last release closes it.
class FlushingStringBuffer : public CInterface, public IXmlStreamFlusher
{
public:
    FlushingStringBuffer(SafeSocket *client, bool isBlocked, TextMarkupFormat mlFmt, bool isRaw, bool isHttp,
                         const IContextLogger &logger); // client borrowed, may be null
    ~FlushingStringBuffer() override;

    bool isSoap = false;
    unsigned number = 0; // of its result

    bool queryIsRaw() const { return isRaw; }
    TextMarkupFormat queryMarkup() const { return markup; }
    const char *queryResultName() const { return resultName.get(); }

    void setClosingText(const char *text) { closingText.set(text); } // written once, when the buffer is closed
    void startBlock() { isAppended = true; }                         // appended content: text also when blocked

    /// On an open dataset: goes on in it with `extend`, else ends it first.
    virtual void startDataset(const char *elementName, const char *resultName, unsigned sequence, bool extend = false,
                              const char *xmlns = nullptr, bool adaptive = false);
    /// Of a dataset that has just begun.
    void encloseRows(const char *start, const char *end);
    bool hasOpenDataset() const { return isOpen; }
    bool holdsRows() const { return isOpen && hasRows; }
    virtual void startScalar(const char *resultName, unsigned sequence, bool simpleTag = false,
                             const char *tag = nullptr);
    virtual void setScalarInt(const char *resultName, unsigned sequence, int64_t value, unsigned size,
                              const char *adaptiveTag = nullptr);
    virtual void setScalarUInt(const char *resultName, unsigned sequence, uint64_t value, unsigned size,
                               const char *adaptiveTag = nullptr);

    // As they are
    void append(unsigned length, const void *bytes);
    void append(const char *text);
    void appendFormat(const char *format, ...) __attribute__((format(printf, 2, 3)));
    // In the buffer's markup
    virtual void appendReal(double value);
    virtual void encodeString(unsigned length, const char *text, bool utf8);
    virtual void encodeData(unsigned length, const void *data);

    void incrementRowCount() // the bytes so far end a row
    {
        hasRows = true;
        wholeRows = text.length();
    }
    /// Not closing: sends whole rows once enough have gathered. Closing ends the dataset and sends the rest; a buffer
    /// may go on after it.
    void flush(bool closing)
    {
        if (closing)
            close();
        else if (wholeRows >= pieceSize)
            send(wholeRows, false);
    }
    /// HTTP, after closing: moves the next piece out. False at the end.
    bool takePayload(MemoryBuffer &piece);

    void takeText(StringBuffer &more, bool closing) override;
    StringBuffer *queryText() override;
    /// For a writer that puts the "," before its first row itself: whether one is due.
    bool takeDelimiter() { return std::exchange(delimiterDue, false); }

private:
    static constexpr unsigned pieceSize = 65536;

    void begin(const char *name, const char *newResultName, unsigned newSequence);
    void endDataset();
    void close();
    void send(unsigned length, bool last);
    StringBuffer &startText();

    ReplyRoom room; // over HTTP; goes last
    SafeSocket *const client;
    const IContextLogger &logger;
    const TextMarkupFormat markup;
    const bool isBlocked, isRaw, isHttp;
    bool isAppended = false;

    StringBuffer text;       // not sent yet
    unsigned wholeRows = 0;  // bytes of it that end with a row
    StringBuffer datasetEnd; // text that ends what is open
    bool isOpen = false;     // a dataset or scalar
    bool hasRows = false;    // of the open dataset
    bool delimiterDue = false;
    bool sentAny = false;     // of the open result
    bool isStreaming = false; // has the socket's stream of text
    StringAttr resultName, blockName, closingText;
    unsigned sequence = 0;
    std::vector<MemoryBuffer> payload; // whole rows in front of `text`, for a response
    size_t numTaken = 0;               // of its pieces
    uint64_t payloadSize = 0;
};

class FlushingJsonBuffer : public FlushingStringBuffer
{
public:
    FlushingJsonBuffer(SafeSocket *client, bool isBlocked, bool isHttp, bool extended, const IContextLogger &logger)
        : FlushingStringBuffer(client, isBlocked, MarkupFmt_JSON, false, isHttp, logger)
    {
    }
};
