#pragma once

// Queues of workunits that wait for an engine, kept in the cluster store.

#include "platform/core/refcount.h"
#include "platform/threads/semaphore.h"

/// A taken item stays in the store, marked with the session, until it is released. If the process dies before that, or
/// if the workunit has not ended by then, another process takes the item.
class IJobQueueItem : public IInterface
{
public:
    virtual const char *queryWorkunitId() const = 0;
    virtual int getPriority() const = 0;
    virtual unsigned getTimesTaken() const = 0; // including this time; above 1: earlier runs did not end
};

class IJobQueue : public IInterface // any thread can use it
{
public:
    virtual void connect() = 0;
    /// Returns null after the timeout, or if the wait was cancelled. Throws if the connection to the store is lost.
    virtual IJobQueueItem *dequeue(unsigned timeoutMs = WAIT_FOREVER) = 0;
    virtual void cancelWait() = 0; // ends the current wait, or otherwise the next one
    virtual void enqueue(const char *wuid, int priority) = 0;
    virtual void requeue(IJobQueueItem *item) = 0; // puts the item back to the front
    virtual void disconnect() = 0;
};
/// Returns true if the workunit is in a queue, even if its item is taken. `after`: only newer items than this one
/// count.
bool isInJobQueue(const char *wuid, int64_t after = -1);
/// Call it whenever the process has a new session with the store. Marks the jobs that the process still has with this
/// session, because others would take them. After the store was away, this process gives others the time to do the
/// same.
void keepJobs();
/// Returns whether this process runs the workunit for a job that another process has taken since. This happens if this
/// process was away from the store for longer than others.
bool isJobLost(const char *wuid);
/// Takes names separated by commas. Earlier names are served first, then higher priorities, then older items.
IJobQueue *createJobQueue(const char *names);
