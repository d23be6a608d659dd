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
struct UnfinishedRequest;

/// What a peer sends, with a time limit for each message.
///
/// A server reads ahead: what came together with a request stays here for the next one. A client must not, because
/// another object may read on.
class SocketInput
{
public:
    static constexpr uint64_t nsPerByte = 100 * 1000000 / 1024; // that a slow peer may take
    static constexpr uint64_t graceNsPerByte = 10000;           // and one that others wait for

    explicit SocketInput(ISocket &socket, bool readsAhead = true);

    void setReadsAhead(bool on) { readsAhead = on; }
    /// From the next message on: its reader waits for at most so many ms, then SocketTimeout. Another object can go on
    /// with what has come, and read it from the start, but for what was passed.
    void keepBeginning(unsigned ms) { patienceMs = ms; }
    /// What was read up to the first call, the head, will be read again by whoever goes on. What comes between two
    /// calls will not: its reader has it, and hands it over. So has each piece of readPieces.
    void pass()
    {
        if (!headLength)
            headLength = used - start;
        kept = used;
    }
    bool takeUnfinished(UnfinishedRequest &out) const; ///< after that time-out; false: there is none
    void goOnWith(const UnfinishedRequest &begun);     // first of all
    /// False: closed before the first byte. Afterwards the rest of the message has to come in `restMs`, and 100 ms more
    /// for each KiB that has come. A peer that falls silent has `restMs` at the most, whatever it announced.
    bool waitForMessage(unsigned waitMs, unsigned restMs);

    /// Exactly that many.
    void read(size_t length, void *to);
    /// The next bytes, which stay there. Valid until the next call.
    const char *peek(size_t length)
    {
        while (filled - used < length)
            fill(length);
        return reinterpret_cast<const char *>(buffer.get()) + used;
    }
    void skip(size_t length) { used += length; } ///< of what was seen
    byte readByte()
    {
        if (used == filled)
            fill(1);
        return buffer[used++];
    }
    /// The next bytes, at most `limit`, as far as they have come or until this one. Valid until the next call.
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
    /// Gives the next bytes to `take(length, bytes)`, piece by piece as they come: memory grows with what has arrived.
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

    bool hasRest() const { return used != filled; } // bytes that nobody has read
    std::string takeRest()
    {
        const size_t from = std::exchange(used, filled);
        return {reinterpret_cast<const char *>(buffer.get()) + from, filled - from};
    }
    /// Tells other threads that the peer is waited for, and since when (ns tick).
    class Waiting
    {
    public:
        Waiting(SocketInput &input, uint64_t since) : input(input) { input.waitingSince = since; }
        ~Waiting() { input.waitingSince = 0; }
        Waiting(const Waiting &) = delete;
        Waiting &operator=(const Waiting &) = delete;

    private:
        SocketInput &input;
    };
    bool isWaiting() const { return waitingSince != 0; }
    uint64_t waitedNs(uint64_t now) const // less the grace for what has come
    {
        const uint64_t since = waitingSince, grace = bytes * graceNsPerByte;
        return since && now > since + grace ? now - since - grace : 0;
    }
    void resetStatistics();
    uint64_t readNs() const { return ns; }
    uint64_t bytesRead() const { return bytes; }
    uint64_t numReads() const { return reads; }

private:
    static constexpr size_t room = 0x14000; // for the longest head, and the lines between two chunks
    static constexpr size_t headSize = 4;   // what every message of a native server has at least

    /// Receives more, behind what nobody has read yet. `wanted`: of all.
    void fill(uint64_t wanted);

    ISocket &socket;
    const std::unique_ptr<byte[]> buffer;
    size_t used = 0, filled = 0;
    // Of a message that another object may have to read
    size_t start = 0, headLength = 0;   // 0: nothing was passed
    size_t kept = 0;                    // from here on
    std::string head;                   // once the buffer has no place for it
    unsigned patienceMs = WAIT_FOREVER; // to keep nothing
    uint64_t patienceEnd = 0;           // ns tick; 0 as long as its present reader has not had to wait
    bool isKept = false;
    uint64_t begunBytes = 0; // of a message that this object goes on with
    uint64_t deadline = 0;   // ns tick; 0 as long as the message has not had to wait
    uint64_t restNs = 0;
    uint64_t firstWait = 0; // ns tick, of the message
    bool readsAhead;
    OwnCount ns, bytes, reads;
    OwnCount waitingSince; // 0: the peer is not waited for, or only for its next message
};
