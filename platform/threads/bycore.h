#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

#include <sched.h>

// What all threads write to is kept by processor core, so that none waits for the caches of others. A thread may move
// at any time, and there may be more cores than parts: what is kept still needs a lock or atomic operations.

inline unsigned currentCore() { return unsigned(sched_getcpu()); }

/// `n` parts, of which each core uses one.
template <class T, unsigned n = 64> class ByCore
{
public:
    T &own() { return parts[currentCore() % n].value; }
    const T &own() const { return parts[currentCore() % n].value; }
    template <class Call> void forEach(Call call)
    {
        for (Part &part : parts)
            call(part.value);
    }
    template <class Call> void forEach(Call call) const
    {
        for (const Part &part : parts)
            call(part.value);
    }

private:
    struct alignas(coreSpacing) Part
    {
        T value{};
    };
    Part parts[n];
};

/// Keeps a shared object for those who began on one core. They count themselves here, where no other core writes.
template <class T> class alignas(coreSpacing) CoreUse final : public CInterface
{
public:
    explicit CoreUse(T *used) : object(used) {}

    const Linked<T> object;
};
