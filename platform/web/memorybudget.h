#pragma once

#include "platform/core/types.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <unordered_map>
#include <utility>

/// Room that texts share, in memory or on the disk. A client gets no more than is left for others then, so nobody keeps
/// others out, and nobody has to end for others.
class SharedRoom
{
public:
    /// Returns false, and changes nothing, if more than `most` would be in use then, or less left than this client has.
    /// `client`: as keyOfClient, or 0 for what belongs to none.
    bool take(uint64_t client, uint64_t bytes, uint64_t most);
    uint64_t queryUsed() const { return used; }
    uint64_t queryHeldBy(uint64_t client) const;

private:
    std::atomic<uint64_t> used{0};
    mutable Mutex lock;
    std::unordered_map<uint64_t, uint64_t> ofClients GUARDED_BY(lock);
};

/// What one text holds of it.
class TextRoom
{
public:
    explicit TextRoom(SharedRoom &shared, uint64_t client = 0) : shared(&shared), client(client) {}
    TextRoom(TextRoom &&other) noexcept : shared(other.shared) { *this = std::move(other); }
    TextRoom &operator=(TextRoom &&other) noexcept
    {
        std::swap(shared, other.shared);
        std::swap(client, other.client);
        std::swap(held, other.held);
        return *this;
    }
    ~TextRoom() { clear(); }

    uint64_t queryHeld() const { return held; }
    /// Reserves what the text needs in all. Returns false if there is no more for it.
    bool reserve(uint64_t bytes, uint64_t most)
    {
        return bytes <= held || (shared->take(client, bytes - held, most) && (held = bytes));
    }
    void clear()
    {
        if (held)
            shared->take(client, -std::exchange(held, 0), UINT64_MAX);
    }

protected:
    SharedRoom *shared;
    uint64_t client, held = 0;
};

/// The memory that all requests, or all replies, of a node may have together.
class MemoryBudget : public SharedRoom
{
public:
    /// The texts are for whoever could not have had so much alone, and for others.
    MemoryBudget(int error, const char *tooLarge, const char *tooMany)
        : error(error), tooLarge(tooLarge), tooMany(tooMany)
    {
    }
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    uint64_t queryLimit() const { return limit; }
    /// Adds what runs hold that wait for their clients. Others get as much in addition meanwhile. Returns the sum.
    uint64_t lend(uint64_t difference) { return lent += difference; }
    uint64_t queryLimitOfRuns() const { return limit + lent; }
    /// Returns whether there is always memory for so much, so long requests and replies cannot make short ones fail.
    bool isLittle(uint64_t held) const { return held <= limit / 64; }
    /// Throws the error. It is one for operators, unless the request or reply holds most of the memory.
    [[noreturn]] void refuse(uint64_t held) const;

private:
    std::atomic<uint64_t> limit{1 << 30}, lent{0};
    const int error;
    const char *const tooLarge, *const tooMany;
};
extern MemoryBudget &requestMemory, &replyMemory;

/// What one request, or one text of a reply, holds of it. Small amounts are not counted, because all threads share the
/// sum.
class MemoryRoom : public TextRoom
{
public:
    explicit MemoryRoom(MemoryBudget &budget) : TextRoom(budget) {}

    void add(uint64_t bytes) { set(size + bytes); }
    /// Throws if there is no more. `others`: what the same reply holds elsewhere.
    void set(uint64_t bytes, uint64_t others = 0)
    {
        constexpr uint64_t step = 0x10000;
        size = bytes;
        if (size >= held + step || (held && !size))
            count(others);
    }
    void fit() ///< gives back what it has reserved and does not use
    {
        if (size < held)
            count(0);
    }

private:
    void count(uint64_t others);

    uint64_t size = 0;
};
