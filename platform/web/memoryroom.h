#pragma once

#include "platform/core/types.h"
#include "platform/threads/lock.h"
#include "platform/web/disktext.h"

#include <atomic>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

class IException;

/// What one request or reply holds of the memory that all of them share.
struct MemoryUse
{
    enum Stage
    {
        arriving, // a request that may need more memory before it is complete
        letIn,    // a request that still arrives, and has memory for all of it
        running,  // a complete request, or a reply that is still being made
        leaving   // a reply of which the client has received a part
    };
    uint64_t client = 0; // as keyOfClient
    Stage stage = running;
    uint64_t bytes = 0;
    bool standsStill = false; // the client has to send or read more, and does not
    bool isSlow = false;      // at the client's speed, what the memory holds takes longer than a minute
};

/// Finds the request, or reply, that has to end if they need more memory than there is. Whoever gets on is to finish.
/// So the first to end is one
///
/// 1. whose client stands still, or is slow and holds a sixteenth of the memory in others
/// 2. that holds a quarter of the memory, or more
/// 3. that is at the earliest stage, in the order of `Stage`
/// 4. whose client holds most in others
/// 5. that holds all that is missing, so that a long request does not end many short ones
/// 6. that began last.
///
/// "Others" are those that the client began earlier, so it loses its latest ones first. Only by 1 can a reply end of
/// which the client has received a part. Whoever holds little ends after all others, and not at all if it runs.
///
/// `all` are in the order in which they began. Returns a place in it, or its size if nobody has to end.
size_t findNextToEnd(const std::vector<MemoryUse> &all, uint64_t limit, uint64_t missing);

class MemoryShare;

/// The memory that all requests, or all replies, of a node share.
class CommonMemory
{
public:
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    uint64_t queryLimit() const { return limit; }
    bool isExceeded() const { return inUse > limit; }

private:
    friend class MemoryShare;
    void keepLimit() NEEDS_LOCK(lock);

    Mutex lock;
    std::vector<MemoryShare *> shares GUARDED_BY(lock); // in the order in which they began
    std::atomic<uint64_t> limit{1 << 30}, inUse{0};     // `inUse` is only changed under the lock
};
extern CommonMemory &replyMemory;

/// The part that one request or reply has of this memory. If others need it, it has to end, and no longer counts,
/// because it is about to end. Any thread may use it.
class MemoryShare
{
public:
    MemoryShare(CommonMemory &memory, MemoryUse::Stage stage, uint64_t client = 0) : memory(memory), use{client, stage}
    {
    }
    MemoryShare(const MemoryShare &) = delete;
    MemoryShare &operator=(const MemoryShare &) = delete;
    ~MemoryShare()
    {
        if (isListed)
            leave();
    }

    void setClient(uint64_t key) { use.client = key; } // call it first
    /// Adds the difference to what it has held, which may be negative.
    void add(uint64_t difference);
    /// The same, but if the memory is exceeded then, some have to end. Returns false if this one does.
    bool grow(uint64_t difference);
    uint64_t size();
    void letIn(); ///< the request has memory for all of it
    /// Call this when the client has to send, or take, more. `newlyMoved` is how much it has since the last call. If
    /// the share has to end meanwhile, any thread may call `newEnd`, which has to be brief.
    void wait(int itsSocket, uint64_t newlyMoved, std::function<void()> newEnd);
    void run(std::function<void()> newEnd); ///< the same, when its query runs; null: a thread reads it, and will notice
    bool hasToEnd() const { return isEnding; }

private:
    friend class CommonMemory;
    void leave();
    void change(uint64_t difference) NEEDS_LOCK(memory.lock);
    // The memory calls these while it holds its lock.
    MemoryUse look(uint64_t now) const;
    bool isReady(uint64_t now);
    void endNow();
    void setEnd(std::function<void()> newEnd);

    CommonMemory &memory;
    bool isListed = false; // only changed under the lock of the memory, which also guards what follows
    MemoryUse use;
    std::function<void()> end;
    int socket = -1;          // on which the client is waited for
    uint64_t since = 0;       // when its client was first waited for; as nsTick
    uint64_t moved = 0;       // how much the client has sent, or taken, since then
    uint64_t patienceEnd = 0; // when the client stands still unless something moves; as nsTick
    std::atomic<bool> isEnding{false};
};

/// The memory of one part of a reply, such as a result. Small amounts are not counted, because all threads share the
/// sum.
class ReplyRoom
{
public:
    /// `reply` is what all parts of the same reply hold together. It has to exist as long as this object.
    explicit ReplyRoom(MemoryShare *reply) : reply(reply) {}
    ReplyRoom(const ReplyRoom &) = delete;
    ReplyRoom &operator=(const ReplyRoom &) = delete;
    ~ReplyRoom() { release(); }

    void add(uint64_t bytes)
    {
        size += bytes;
        if (size - counted >= step)
            reply->add(takeDifference());
    }
    /// Sets the total. Throws error 3212 if the reply has to end. It is an error for operators unless the reply alone
    /// holds most of the memory.
    void holdWithinLimit(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step && reply && !reply->grow(takeDifference()))
            refuse();
    }
    /// Call it before the data moves to the reply, which then counts it.
    void release()
    {
        size = 0;
        if (counted)
            reply->add(takeDifference());
    }

private:
    static constexpr uint64_t step = 0x10000;

    uint64_t takeDifference() { return size - std::exchange(counted, size); }
    [[noreturn]] void refuse() const;

    MemoryShare *const reply; // null: there is no client, and nothing is counted
    uint64_t size = 0, counted = 0;
};
