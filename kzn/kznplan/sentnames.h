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
        const Name *known = latest.load(std::memory_order_acquire);
        if ((known && known->number == mostNames) || strlen(name) > longestName)
            return false;
        while (known && !equalNoCase(known->text.c_str(), name))
            known = known->earlier;
        return !known;
    }
    /// Returns false if another request was faster.
    bool add(const std::string &name)
    {
        LockScope block(lock);
        if (!isNew(name.c_str()))
            return false;
        const Name *known = latest.load(std::memory_order_relaxed);
        names.push_front({name, known, known ? known->number + 1 : 1});
        latest.store(&names.front(), std::memory_order_release);
        return true;
    }

private:
    struct Name
    {
        const std::string text;
        const Name *const earlier;
        const unsigned number; // counted from 1
    };
    BriefMutex lock;
    std::forward_list<Name> names GUARDED_BY(lock);
    std::atomic<const Name *> latest{nullptr};
};
