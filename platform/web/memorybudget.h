#pragma once

#include "platform/core/types.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <unordered_map>
#include <utility>

/// Room that texts share, in memory or on the disk. Whatever a client takes, it leaves at least as much for others as
/// it has itself. So nobody keeps others out, and no text has to end to make room.
class SharedRoom
{
public:
    /// Returns false, and changes nothing, if more than `most` would be in use then, or less left than this client has.
    /// `client`: as keyOfClient, or 0 for what belongs to none.
    bool take(uint64_t client, uint64_t bytes, uint64_t most);
    void giveBack(uint64_t client, uint64_t bytes);
    uint64_t queryUsed() const { return used; }
    uint64_t queryHeldBy(uint64_t client) const;

private:
    std::atomic<uint64_t> used{0};
    mutable Mutex lock;
    std::unordered_map<uint64_t, uint64_t> ofClients GUARDED_BY(lock);
};

/// What one text holds of a room. It gives this back at its end.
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
    ~TextRoom() { shrink(0); }

    uint64_t queryHeld() const { return held; }
    /// Reserves what the text needs in all. Returns false if there is no more for it.
    bool reserve(uint64_t bytes, uint64_t most = UINT64_MAX)
    {
        return bytes <= held || (shared->take(client, bytes - held, most) && (held = bytes));
    }
    void shrink(uint64_t bytes) ///< gives back what it holds beyond that
    {
        if (bytes < held)
            shared->giveBack(client, std::exchange(held, bytes) - bytes);
    }

private:
    SharedRoom *shared;
    uint64_t client, held = 0;
};

/// The memory that all requests, or all replies, of a node may have together.
class MemoryBudget
{
public:
    /// The first text is for a request, or reply, that needs most of the memory itself. The second one is for all
    /// others that get no more: these may come again.
    MemoryBudget(int error, const char *isTooLarge, const char *areTooMany)
        : error(error), isTooLarge(isTooLarge), areTooMany(areTooMany)
    {
    }
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    uint64_t queryLimit() const { return limit; }
    uint64_t queryUsed() const { return room.queryUsed(); }
    /// Adds what runs hold that wait for their clients. Others get as much in addition meanwhile. Returns the sum.
    uint64_t lend(uint64_t difference) { return lent += difference; }
    uint64_t queryLimitOfRuns() const { return limit + lent; }
    /// Returns whether there is always memory for so much, so long requests and replies cannot make short ones fail.
    bool isLittle(uint64_t held) const { return held <= limit / 64; }
    [[noreturn]] void refuse(uint64_t held) const; ///< `held`: by the request or reply

    SharedRoom room;

private:
    std::atomic<uint64_t> limit{1 << 30}, lent{0};
    const int error;
    const char *const isTooLarge, *const areTooMany;
};
extern MemoryBudget &requestMemory, &replyMemory;

/// The memory of one request, or of one text of a reply. Small amounts are not counted, because all threads share the
/// sum.
class MemoryRoom
{
public:
    explicit MemoryRoom(MemoryBudget &budget) : budget(&budget), room(budget.room) {}

    uint64_t queryHeld() const { return room.queryHeld(); }
    bool reserve(uint64_t bytes, uint64_t most) { return room.reserve(bytes, most); } ///< as in TextRoom
    void add(uint64_t bytes) { set(size + bytes); }
    /// Throws if there is no more. `others`: what the same reply holds elsewhere.
    void set(uint64_t bytes, uint64_t others = 0)
    {
        constexpr uint64_t step = 0x10000;
        size = bytes;
        if (size >= queryHeld() + step)
            grow(others);
        else if (!size)
            fit();
    }
    void fit() { room.shrink(size); } ///< gives back what it has reserved and does not use

private:
    void grow(uint64_t others);

    MemoryBudget *budget;
    TextRoom room;
    uint64_t size = 0;
};
