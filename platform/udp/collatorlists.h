#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"
#include "platform/udp/messages.h"

#include <iterator>

/// Finds the collator of a request. There are many lists, linked through `next`, and each has its own lock, because
/// requests begin and end all the time. Uids are assigned in sequence, so all lists stay short.
template <class Collator> class CollatorLists
{
public:
    struct alignas(64) List
    {
        ~List()
        {
            while (first) // releases one at a time, because a recursion through a long list could overflow the stack
                first = std::move(Owned<Collator>(std::move(first))->next);
        }
        Collator *find(ruid_t ruid) NEEDS_LOCK(lock) // null: there is none
        {
            Collator *collator = first.get();
            while (collator && collator->queryRUID() != ruid)
                collator = collator->next.get();
            return collator;
        }

        Mutex lock;
        Owned<Collator> first GUARDED_BY(lock);
    };

    void add(Collator &collator)
    {
        List &list = listOf(collator.queryRUID());
        LockScope block(list.lock);
        collator.next = std::move(list.first);
        list.first.link(&collator);
    }
    /// Returns null if the collator is not in a list.
    Owned<Collator> remove(const IMessageCollator &collator)
    {
        List &list = listOf(collator.queryRUID());
        LockScope block(list.lock);
        Owned<Collator> *place = &list.first;
        while (*place && place->get() != &collator)
            place = &(*place)->next;
        Owned<Collator> removed = std::move(*place);
        if (removed)
            *place = std::move(removed->next);
        return removed;
    }
    List &listOf(ruid_t ruid) { return lists[ruid % std::size(lists)]; }
    List *begin() { return std::begin(lists); }
    List *end() { return std::end(lists); }

private:
    List lists[64];
};
