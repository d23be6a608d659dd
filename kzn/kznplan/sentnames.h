#pragma once

#include "platform/core/text.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <cstring>
#include <forward_list>
#include <string>

/// The names of parameters that requests have sent to one version of a query. The first request with a new name finds
/// out whether the query reads it, and adds it here. All others only look it up, without a lock.
class SentNames
{
public:
    static constexpr unsigned mostNames = 100, longestName = 100; // clients can send any names

    bool isNew(const char *name) const
    {
        const Name *known = chains[chainOf(name)].load(std::memory_order_acquire);
        while (known && !equalNoCase(known->text.c_str(), name))
            known = known->earlier;
        return !known && number.load(std::memory_order_relaxed) < mostNames && strlen(name) <= longestName;
    }
    /// Returns false if another request was faster.
    bool add(const std::string &name)
    {
        LockScope block(lock);
        if (!isNew(name.c_str()))
            return false;
        std::atomic<const Name *> &chain = chains[chainOf(name.c_str())];
        names.push_front({name, chain.load(std::memory_order_relaxed)});
        chain.store(&names.front(), std::memory_order_release);
        ++number;
        return true;
    }

private:
    struct Name
    {
        const std::string text;
        const Name *const earlier; // in the same chain
    };
    static constexpr unsigned numChains = 128;

    static unsigned chainOf(const char *name)
    {
        unsigned hash = 0;
        for (; *name; ++name)
            hash = hash * 31 + (*name | 0x20); // the same for capital letters
        return hash % numChains;
    }

    BriefMutex lock;
    std::forward_list<Name> names GUARDED_BY(lock);
    std::atomic<const Name *> chains[numChains]{}; // the latest name of each
    std::atomic<unsigned> number{0};
};
