#pragma once

#include "platform/core/types.h"
#include "platform/threads/semaphore.h" // WAIT_FOREVER
#include "platform/threads/sharedcount.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

class ISocket;
class UnfinishedRequest;

/// Reads what a peer sends, with a time limit for each message.
///
/// A server reads ahead, and keeps data that arrived together with a request for the next one. A client must not do
/// this, because another object may continue reading.
class SocketInput
{
public:
    static constexpr uint64_t nsPerByte = 100 * 1000000 / 1024; // the time that a slow peer may take
    static constexpr uint64_t graceNsPerByte = 10000;           // the same if others are waiting for it

    explicit SocketInput(ISocket &socket, bool readsAhead = true);

    /// Since when a run has waited for an answer, as nsTick. It moves on with the data that arrives. 0: none waits.
    OwnCount waitingSince;

    void setReadsAhead(bool on) { readsAhead = on; }
    /// From the next message on, the reader waits at most `ms`, and then gets SocketTimeout. Another object can
    /// continue with the data that has arrived. It reads the message from the start, without the parts that were
    /// passed.
    void keepBeginning(unsigned ms) { patienceMs = ms; }
    /// Marks what was read so far. The data before the first call is the head, which the next object reads again. Data
    /// between two calls is not read again, because the reader has it and hands it over. The same applies to each piece
    /// of readPieces.
    void pass()
    {
        if (!headLength)
            headLength = used - start;
        kept = used;
    }
    bool takeUnfinished(UnfinishedRequest &out) const; ///< after that time-out; false: there is none
    void goOnWith(UnfinishedRequest &begun);           // call it first
    /// Returns false if the connection was closed before the first byte. The rest of the message has to arrive within
    /// `restMs`, plus 100 ms for each KiB that has arrived. A silent peer never gets more than `restMs`, whatever
    /// length it announced.
    bool waitForMessage(unsigned waitMs, unsigned restMs);

    /// Returns the next bytes without consuming them. They are valid until the next call.
    const char *peek(size_t length)
    {
        while (filled - used < length)
            fill(length);
        return reinterpret_cast<const char *>(buffer.get()) + used;
    }
    void skip(size_t length) { used += length; } ///< of what was seen
    /// Skips this text. Returns false if other bytes come next, or if not all of it has arrived.
    bool skipSame(std::string_view text)
    {
        const bool isSame = text.size() <= filled - used && memcmp(buffer.get() + used, text.data(), text.size()) == 0;
        used += isSame ? text.size() : 0;
        return isSame;
    }
    byte readByte()
    {
        if (used == filled)
            fill(1);
        return buffer[used++];
    }
    /// Returns the bytes that have arrived, up to and including `last`, and at most `limit`. They are valid until the
    /// next call.
    std::string_view readUntil(char last, size_t limit)
    {
        if (used == filled)
            fill(1);
        const char *from = reinterpret_cast<const char *>(buffer.get()) + used;
        size_t length = std::min(limit, filled - used);
        if (const void *found = memchr(from, last, length))
            length = size_t(static_cast<const char *>(found) - from) + 1;
        used += length;
        return {from, length};
    }
    /// Passes the next bytes to `take(length, bytes)` in pieces, as they arrive. So memory grows only with data that
    /// has arrived.
    template <class F> void readPieces(uint64_t length, F take)
    {
        while (length) {
            if (used == filled)
                fill(length);
            size_t piece = size_t(std::min<uint64_t>(length, filled - used));
            take(piece, buffer.get() + used);
            used += piece;
            length -= piece;
            pass();
        }
    }

    bool hasRest() const { return used != filled; } // returns whether there are bytes that nobody has read
    std::string takeRest()
    {
        const size_t from = std::exchange(used, filled);
        return {reinterpret_cast<const char *>(buffer.get()) + from, filled - from};
    }
    void resetStatistics();
    uint64_t readNs() const { return ns; }
    uint64_t bytesRead() const { return bytes; }
    uint64_t numReads() const { return reads; }

private:
    static constexpr size_t room = 0x14000; // for the longest head, and the lines between two chunks
    static constexpr size_t headSize = 4;   // the minimum size of every message to a native server

    /// Receives more data after the unread bytes. `wanted` is the total that is needed.
    void fill(uint64_t wanted);

    ISocket &socket;
    const std::unique_ptr<byte[]> buffer;
    size_t used = 0, filled = 0;
    // These describe a message that another object may have to continue.
    size_t start = 0, headLength = 0;   // the head in the buffer; the length is 0 until `pass` is called
    size_t kept = 0;                    // start of the bytes that the next object has to read after the head
    unsigned patienceMs = WAIT_FOREVER; // by default, nothing is kept
    uint64_t patienceEnd = 0;           // as nsTick; 0 until this reader has to wait
    bool isKept = false;
    uint64_t begunBytes = 0; // number of bytes of this message that another object had received
    uint64_t deadline = 0;   // as nsTick; 0 until the message has to be waited for
    uint64_t restNs = 0;
    uint64_t firstWait = 0; // as nsTick; when the message had to be waited for
    bool readsAhead;
    OwnCount ns, bytes, reads;
};
