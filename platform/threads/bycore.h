#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

#include <sched.h>

// Variables that all threads write to are kept once per processor core, so that no core waits for the caches of others.
// A thread may move to another core at any time, and there may be more cores than parts. So each part still needs a
// lock or atomic operations.

inline unsigned currentCore() { return unsigned(sched_getcpu()); }

/// Has `n` parts, of which each core uses one. A loop over the object visits all parts.
template <class T, unsigned n = 64> class ByCore
{
public:
    T &own() { return parts[currentCore() % n].value; }
    const T &own() const { return parts[currentCore() % n].value; }
    auto begin() { return Place<Part>{parts}; }
    auto end() { return Place<Part>{parts + n}; }
    auto begin() const { return Place<const Part>{parts}; }
    auto end() const { return Place<const Part>{parts + n}; }

private:
    struct alignas(coreSpacing) Part
    {
        T value{};
    };
    template <class P> struct Place
    {
        P *part;
        auto &operator*() const { return part->value; }
        void operator++() { ++part; }
        bool operator!=(const Place &other) const { return part != other.part; }
    };
    Part parts[n];
};

/// Keeps a shared object alive for the users that began on one core. Their reference count is here, where no other core
/// writes.
template <class T> class alignas(coreSpacing) CoreUse final : public CInterface
{
public:
    explicit CoreUse(T *used) : object(used) {}

    const Linked<T> object;
};
