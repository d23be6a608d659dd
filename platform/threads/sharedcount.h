#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <sched.h>

/// The processor core that the thread runs on. What is kept by core is written without waiting for others' caches; it
/// still needs atomic operations, as the thread may move at any time.
inline unsigned currentCore() { return unsigned(sched_getcpu()); }

/// A count that many threads add to and few read.
class SharedCount
{
public:
    void operator+=(uint64_t more) { parts[currentCore() % numParts].value.fetch_add(more, std::memory_order_relaxed); }
    uint64_t load() const
    {
        uint64_t sum = 0;
        for (const Part &part : parts)
            sum += part.value.load(std::memory_order_relaxed);
        return sum;
    }
    void clear()
    {
        for (Part &part : parts)
            part.value.store(0, std::memory_order_relaxed);
    }

private:
    static constexpr unsigned numParts = 64;
    struct alignas(coreSpacing) Part
    {
        std::atomic<uint64_t> value{0};
    };
    Part parts[numParts];
};

/// A number that one thread at a time changes, and any may read meanwhile.
class OwnCount
{
public:
    operator uint64_t() const { return value.load(std::memory_order_relaxed); }
    OwnCount &operator=(uint64_t now)
    {
        value.store(now, std::memory_order_relaxed);
        return *this;
    }
    OwnCount &operator+=(uint64_t more) { return *this = *this + more; }

private:
    std::atomic<uint64_t> value{0};
};
