#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <utility>

/// The memory that all requests, or all replies, of a node may have together. Text that waits for its client, or for
/// its turn, goes to the disk if half of it is in use (see UnfinishedRequest and ReplyPart).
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
    uint64_t queryUsed() const { return used; }
    void add(uint64_t difference) { used += difference; }
    /// Adds `bytes` unless more than `most` would be in use then.
    bool reserve(uint64_t bytes, uint64_t most);
    bool isExceeded() const { return used > limit; }
    /// Throws the error. It is one for operators, unless the request or reply holds most of the memory.
    [[noreturn]] void refuse(uint64_t held) const;

private:
    std::atomic<uint64_t> limit{1 << 30}, used{0};
    const int error;
    const char *const tooLarge, *const tooMany;
};
extern MemoryBudget &requestMemory, &replyMemory;

/// What one request, or one text of a reply, holds of it. Small amounts are not counted, because all threads share the
/// sum.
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
    /// Reserves what it will need in all. Returns false if more than `most` would be in use then.
    bool reserve(uint64_t bytes, uint64_t most);

private:
    void count(uint64_t others);

    MemoryBudget &budget;
    uint64_t size = 0, held = 0;
};
