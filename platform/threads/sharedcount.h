#pragma once

#include "platform/threads/bycore.h"

#include <atomic>

/// A count that many threads increase and few read.
class SharedCount
{
public:
    void operator+=(uint64_t more) { parts.own().fetch_add(more, std::memory_order_relaxed); }
    uint64_t load() const
    {
        uint64_t sum = 0;
        for (const auto &part : parts)
            sum += part.load(std::memory_order_relaxed);
        return sum;
    }
    void clear()
    {
        for (auto &part : parts)
            part.store(0, std::memory_order_relaxed);
    }

private:
    ByCore<std::atomic<uint64_t>> parts;
};

/// A number that only one thread at a time changes. Any thread may read it at the same time.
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

/// A value that any thread may set and read. A thread that reads the new value also sees everything that was written
/// before it was set. There are no further guarantees, so setting the value costs no more than a plain write.
template <class T> class SharedState
{
public:
    SharedState(T first) : value(first) {}
    operator T() const { return value.load(std::memory_order_acquire); }
    SharedState &operator=(T now)
    {
        value.store(now, std::memory_order_release);
        return *this;
    }

private:
    std::atomic<T> value;
};
