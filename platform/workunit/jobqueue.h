#pragma once

// Queues of workunits that wait for an engine, kept in the cluster store.

#include "platform/core/refcount.h"
#include "platform/threads/semaphore.h"

/// A taken item stays in the store, marked with the session, until it is released: when the process dies before, or the
/// workunit has not ended by then, another takes it.
class IJobQueueItem : public IInterface
{
public:
    virtual const char *queryWorkunitId() const = 0;
    virtual int getPriority() const = 0;
    virtual unsigned getTimesTaken() const = 0; // with this one; above 1 the runs before it came to no end
};

class IJobQueue : public IInterface // any thread
{
public:
    virtual void connect() = 0;
    /// Null: cancelled, or the time is over. Throws when the store is lost.
    virtual IJobQueueItem *dequeue(unsigned timeoutMs = WAIT_FOREVER) = 0;
    virtual void cancelWait() = 0; // ends the wait in progress, or else the next one at once
    virtual void enqueue(const char *wuid, int priority) = 0;
    virtual void requeue(IJobQueueItem *item) = 0; // back to the front
    virtual void disconnect() = 0;
};
/// Any, taken or not. `after`: as an item that is newer than that one.
bool isInJobQueue(const char *wuid, int64_t after = -1);
/// A comma list of names; earlier names are served first, then higher priorities, then older items.
IJobQueue *createJobQueue(const char *names);
