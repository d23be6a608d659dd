// Requests to reload the published queries, and how they are merged: a burst of changes causes only one reload.
#pragma once

#include "platform/core/error.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <list>
#include <optional>

/// What to load again although it has not changed. Each value includes the ones before it.
enum class Retry
{
    none,
    failed,
    outdated // also everything that is older than a changed option
};

class ReloadQueue
{
public:
    /// A thread that waits for a reload.
    struct Waiter
    {
        bool done = false;
        Owned<IException> failure;
    };
    /// What one reload has to serve.
    struct Batch
    {
        unsigned changes = 0;
        bool incremental = true; // each request concerns only a query set
        Retry retry = Retry::none;
        std::list<Waiter *> waiters;
        unsigned waits = 0;     // how often it waited for more requests
        unsigned delayedMs = 0; // time since the first request was seen
    };

    /// Any thread. With `waitUntilComplete`, returns after a reload that began later than this call, or throws the
    /// failure of that reload.
    void request(bool waitUntilComplete, bool forceRetry, bool incremental);
    bool isPending() const;

    /// Any thread, also between reloads. Call this if something could not be loaded. It is tried again after a while,
    /// because what was missing may be there later, such as a file, memory or disk space.
    void noteFailure();
    /// Any thread. Returns whether the log is to have the steps of the present load. If nothing has changed, and only
    /// what failed is tried again, nobody wants to read them every minute.
    bool isTraced() const;

    // The following functions are for the one thread that reloads.
    void open();
    bool awaitWork(unsigned ms); // like awaitRequest, but also returns true when a retry is due
    bool take(Batch &batch);     // waits for requests; returns false once the queue is closed
    void finish(Batch &batch, IException *failure);
    /// Leaves the waiting threads to the next reload. Returns false if none is requested.
    bool postpone(Batch &batch);
    /// Returns true if there is something to do or the queue is closed, and false after that time.
    bool awaitRequest(unsigned ms);
    /// The pause before a retry begins now. `mayFail` means that something may still fail later.
    void endReload(bool mayFail = false);
    void close(); // any thread. Threads that wait get the error that there will be no reload

private:
    static constexpr unsigned shortestPauseMs = 1000, longestPauseMs = 60000;

    bool awaitChange(unsigned ms) NEEDS_LOCK(lock);
    void mergeBurst(Batch &batch) NEEDS_LOCK(lock);

    mutable Mutex lock;
    Condition requested, finished;
    Batch pending GUARDED_BY(lock);
    std::atomic<bool> isOnlyRetry{false};
    unsigned retryPauseMs GUARDED_BY(lock) = shortestPauseMs; // before the next retry
    /// Set as long as something has failed and was not tried again: when that is due, as msTick. An earlier request
    /// includes it.
    std::optional<unsigned> retryAt GUARDED_BY(lock);
    bool closed GUARDED_BY(lock) = false;
};

/// Returns the process's queue. It is never destroyed, because changes are reported until the very end.
ReloadQueue &queryReloadQueue();
