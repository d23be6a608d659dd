#pragma once

#include "platform/core/types.h"

#include <atomic>

/// A count that many threads add to and few read: each thread writes to one of several places, so that they seldom
/// meet.
class SharedCount
{
public:
    void operator+=(uint64_t more) { parts[place()].value.fetch_add(more, std::memory_order_relaxed); }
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
    struct alignas(64) Part
    {
        std::atomic<uint64_t> value{0};
    };
    static unsigned place()
    {
        static std::atomic<unsigned> threads{0};
        static constinit thread_local unsigned own = 0; // from 1
        if (!own)
            own = threads.fetch_add(1, std::memory_order_relaxed) % numParts + 1;
        return own - 1;
    }

    Part parts[numParts];
};
