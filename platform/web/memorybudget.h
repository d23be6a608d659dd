#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <utility>

/// The memory that all requests of a node may have together. Text that waits for its client, or for its turn, goes to
/// the disk if others need the memory (see RequestBody).
class MemoryBudget
{
public:
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    uint64_t queryLimit() const { return limit; }
    uint64_t queryUsed() const { return used; }
    void add(uint64_t difference) { used += difference; }
    /// Adds `bytes` unless more than `most` would be in use then.
    bool reserve(uint64_t bytes, uint64_t most);
    /// Throws error 3213. It is an error for operators if a request that holds so much could have had it.
    [[noreturn]] void refuse(uint64_t held) const;

private:
    std::atomic<uint64_t> limit{1 << 30}, used{0};
};
extern MemoryBudget &requestMemory;

/// What one request holds of it. Small amounts are not counted, because all threads share the sum.
class MemoryRoom
{
public:
    explicit MemoryRoom(MemoryBudget &budget) : budget(budget) {}
    MemoryRoom(const MemoryRoom &) = delete;
    MemoryRoom &operator=(const MemoryRoom &) = delete;
    ~MemoryRoom() { set(0); }

    void add(uint64_t bytes) { set(size + bytes); }
    void set(uint64_t bytes) ///< throws if there is no more
    {
        constexpr uint64_t step = 0x10000;
        size = bytes;
        if (size >= held + step || (held && !size))
            count();
    }
    /// Reserves what it will need in all. Returns false if more than `most` would be in use then.
    bool reserve(uint64_t bytes, uint64_t most);
    void swap(MemoryRoom &other) ///< of the same budget
    {
        std::swap(size, other.size);
        std::swap(held, other.held);
    }

private:
    void count();

    MemoryBudget &budget;
    uint64_t size = 0, held = 0;
};
