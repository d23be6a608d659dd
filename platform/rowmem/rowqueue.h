#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/threads/lock.h"

namespace quirnmem {

/// A first-in, first-out queue of rows. Null is a valid entry. The queue takes over the reference of each row, even if
/// it has no memory for the entry: then it releases the row.
template <class Queue> class RowQueueOf : public Queue
{
public:
    ~RowQueueOf() { clear(); }

    void enqueue(const void *taken)
    {
        OwnedRow row(taken);
        Queue::enqueue(taken);
        (void)row.detach();
    }
    void enqueue(const ConstPointerArray &taken)
    {
        unsigned next = 0;
        try {
            while (next < taken.length())
                enqueue(taken.item(next++));
        } catch (...) {
            releaseRows(taken.length() - next, taken.begin() + next);
            throw;
        }
    }
    void clear()
    {
        while (Queue::ordinality())
            releaseRow(Queue::dequeue());
    }
};

using RowQueue = RowQueueOf<QueueOf<const void>>;
using SharedRowQueue = RowQueueOf<SafeQueueOf<const void>>; // any thread may use it

} // namespace quirnmem
