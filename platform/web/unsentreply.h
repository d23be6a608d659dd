#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/threads/lock.h"
#include "platform/web/memoryroom.h"

#include <atomic>
#include <cstdint>
#include <deque>

class ISocket;

/// What a client has not taken yet of its replies, in their order. No thread has to wait for the client: whoever sees
/// that the socket takes more calls `send`.
///
/// The process knows all of them. If replies need more memory than there is, clients lose theirs: first the one that
/// has taken nothing for the longest time. Counted is what the client's side has confirmed, not what the system has
/// buffered.
class UnsentReply
{
public:
    explicit UnsentReply(ISocket &socket); // linked
    ~UnsentReply();
    UnsentReply(const UnsentReply &) = delete;
    UnsentReply &operator=(const UnsentReply &) = delete;

    void add(MemoryBuffer &&part);
    uint64_t size() const { return left.load(std::memory_order_relaxed); }
    /// Returns true if all has gone, and false if the client takes nothing for `ms`, or if about `most` bytes have
    /// gone. Throws if the connection is over.
    bool send(unsigned ms, uint64_t most = UINT64_MAX);
    uint64_t silentNs() const; // since the client has taken something

    /// Several times a second while there are any. Ends the connections of clients that have been silent for so long,
    /// and of those that take less than `leastPerSecond` bytes.
    static void lookAtClients(uint64_t longestSilenceNs, uint64_t leastPerSecond = 0);
    static bool makeRoom(uint64_t size); // see MemoryLimit

private:
    bool sendSome(uint64_t &most);
    void look(uint64_t now);
    bool end(const char *reason);

    const Linked<ISocket> socket;
    const uint64_t since; // ns tick
    std::atomic<uint64_t> left{0}, taken{0}, lastTaken;
    int queued = 0; // in the system's buffer at the latest look

    Mutex lock; // taken after that of all replies
    std::deque<MemoryBuffer> parts GUARDED_BY(lock);
    size32_t sentOfFirst GUARDED_BY(lock) = 0;
    ReplyRoom room GUARDED_BY(lock);
    bool hasEnded GUARDED_BY(lock) = false;
};
