// Requests to load the published queries anew, and how they are merged: a burst of changes costs one reload.
#pragma once

#include "platform/core/error.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <optional>
#include <vector>

/// What is loaded anew although it has not changed. Each one goes further than the one before it.
enum class Retry
{
    none,
    failed,
    outdated // also what is older than a changed option
};

class ReloadQueue
{
public:
    /// Who waits for a reload.
    struct Waiter
    {
        bool done = false;
        Owned<IException> failure;
    };
    /// What one reload has to serve.
    struct Batch
    {
        unsigned changes = 0;
        bool incremental = true; // every one of them concerns a query set alone
        Retry retry = Retry::none;
        std::vector<Waiter *> waiters;
        unsigned waits = 0;     // until no more requests came
        unsigned delayedMs = 0; // since the first one was seen
    };

    /// Any thread. `waitUntilComplete`: returns after a reload that began later than this call, or throws its failure.
    void request(bool waitUntilComplete, bool forceRetry, bool incremental);
    bool isPending() const;

    /// Any thread. What failed may be there later, such as a file, memory or room on a disk: it is loaded again after a
    /// while.
    void noteFailedLoad();

    // For the one thread that reloads
    void open();
    bool awaitWork(unsigned ms); // the same as awaitRequest, also for a retry that is due
    bool take(Batch &batch);     // waits for requests; false once closed
    void finish(Batch &batch, IException *failure);
    /// Those who wait are served by the next reload; false when none is requested.
    bool postpone(Batch &batch);
    /// True when there is something to do, or the queue is closed; false after that time.
    bool awaitRequest(unsigned ms);
    void planRetry(); // of what failed
    void close();     // any thread. Who waits is told that there will be no reload

private:
    static constexpr unsigned shortestPauseMs = 1000, longestPauseMs = 60000;

    bool awaitChange(unsigned ms) NEEDS_LOCK(lock);
    void mergeBurst(Batch &batch) NEEDS_LOCK(lock);

    mutable Mutex lock;
    Condition requested, finished;
    Batch pending GUARDED_BY(lock);
    std::atomic<bool> hasFailed{false};
    unsigned retryPauseMs GUARDED_BY(lock) = shortestPauseMs;
    std::optional<unsigned> retryAt GUARDED_BY(lock); // msTick; with the next request, or without one
    bool closed GUARDED_BY(lock) = false;
};

/// The process's. It is never destroyed: changes are reported until the very end.
ReloadQueue &queryReloadQueue();
