#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"
#include "platform/udp/messages.h"

#include <iterator>

/// Finds the collator of each request, which its `next` links into one of many lists. Each has its own lock, as
/// requests come and go all the time; and as uids are given in turn, all stay short.
template <class Collator> class CollatorLists
{
public:
    struct alignas(64) List
    {
        ~List()
        {
            while (first) // one after another: a long list must not be released through its links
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
    /// Null: it is in none.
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
