#pragma once

#include "platform/core/types.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <atomic>
#include <unordered_map>
#include <utility>

/// Room for texts that wait for their clients, in memory or on the disk. A client gets no more than is left for others
/// then, so nobody keeps others out, and nobody has to end for others.
class SharedRoom
{
public:
    /// Returns false, and changes nothing, if `limit` does not leave as much to others.
    bool take(uint64_t client, uint64_t bytes, uint64_t limit);
    void giveBack(uint64_t client, uint64_t bytes) { take(client, -bytes, UINT64_MAX); }
    bool hasClient(uint64_t client) const;
    uint64_t queryUsed() const { return used; }

private:
    mutable Mutex lock;
    std::unordered_map<uint64_t, uint64_t> ofClients GUARDED_BY(lock);
    std::atomic<uint64_t> used{0}; // only changed under the lock
};

/// What one text holds of it.
class TextRoom
{
public:
    TextRoom() = default;
    TextRoom(SharedRoom &shared, uint64_t client) : shared(&shared), client(client) {}
    TextRoom(TextRoom &&other) noexcept { *this = std::move(other); }
    TextRoom &operator=(TextRoom &&other) noexcept
    {
        std::swap(shared, other.shared);
        std::swap(client, other.client);
        std::swap(held, other.held);
        return *this;
    }
    ~TextRoom()
    {
        if (held)
            shared->giveBack(client, held);
    }

    uint64_t queryHeld() const { return held; }
    /// Reserves what the text needs in all. Returns false if there is no more for this client.
    bool reserve(uint64_t bytes, uint64_t limit)
    {
        if (bytes > held) {
            if (!shared->take(client, bytes - held, limit))
                return false;
            held = bytes;
        }
        return true;
    }

private:
    SharedRoom *shared = nullptr;
    uint64_t client = 0, held = 0; // `client`: as keyOfClient
};

/// The memory that all requests, or all replies, of a node may have together.
class MemoryBudget
{
public:
    /// The texts are for whoever could not have had so much alone, and for others.
    MemoryBudget(int error, const char *tooLarge, const char *tooMany)
        : error(error), tooLarge(tooLarge), tooMany(tooMany)
    {
    }
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    uint64_t queryLimit() const { return limit; }
    uint64_t queryUsed() const { return ofRuns + waiting.queryUsed(); }
    bool isHalfUsed() const { return queryUsed() > limit / 2; } ///< then texts that wait go to the disk
    void add(uint64_t difference) { ofRuns += difference; }
    /// Adds `bytes` unless runs would have more than `most` then.
    bool reserve(uint64_t bytes, uint64_t most);
    /// Returns whether there is no memory for a run that holds so much. A small part is always there, so others cannot
    /// make short requests fail.
    bool isExceededBy(uint64_t held) const { return queryUsed() > limit && held > limit / 64; }
    /// Returns whether what waits for this client leaves as much memory to others.
    bool leavesRoom(uint64_t client) { return waiting.take(client, 0, limit - std::min<uint64_t>(limit, ofRuns)); }
    /// Throws the error. It is one for operators, unless the request or reply holds most of the memory.
    [[noreturn]] void refuse(uint64_t held) const;

    SharedRoom waiting; ///< what waits for clients, who may take their time

private:
    std::atomic<uint64_t> limit{1 << 30}, ofRuns{0};
    const int error;
    const char *const tooLarge, *const tooMany;
};
extern MemoryBudget &requestMemory, &replyMemory;

/// What one run holds of it for its request, or for a text of its reply. Small amounts are not counted, because all
/// threads share the sum.
class MemoryRoom
{
public:
    explicit MemoryRoom(MemoryBudget &budget) : budget(budget) {}
    MemoryRoom(MemoryRoom &&other) noexcept : budget(other.budget) { *this = std::move(other); }
    MemoryRoom &operator=(MemoryRoom &&other) noexcept // of the same budget
    {
        std::swap(size, other.size);
        std::swap(held, other.held);
        return *this;
    }
    ~MemoryRoom() { set(0); }

    void add(uint64_t bytes) { set(size + bytes); }
    /// Throws if there is no more. `others`: what the same reply holds elsewhere.
    void set(uint64_t bytes, uint64_t others = 0)
    {
        constexpr uint64_t step = 0x10000;
        size = bytes;
        if (size >= held + step || (held && !size))
            count(others);
    }
    uint64_t querySize() const { return size; }
    /// Reserves what it will need in all. Returns false if runs would have more than `most` then.
    bool reserve(uint64_t bytes, uint64_t most);

private:
    void count(uint64_t others);

    MemoryBudget &budget;
    uint64_t size = 0, held = 0;
};
