#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/threads/lock.h"

namespace quirnmem {

/// Rows, first in first out. Null entries are real ones. It has the reference of each row that it was given, also when
/// it has no memory for its place: then the row is released.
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
using SharedRowQueue = RowQueueOf<SafeQueueOf<const void>>; // any thread

} // namespace quirnmem
