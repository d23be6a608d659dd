/*
 * Gathers reload requests in one pending batch, which a reloading thread takes, works off and
 * finishes. A requester may wait for the end and then gets the failure, if there is one. Failed
 * loads plan a retry, which joins the next batch, and the pause grows as long as batches hold
 * nothing but retries. Closing wakes both sides and fails the requests still pending.
 */
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/clock.h"
#include "platform/observe/traceflags.h"

#include <algorithm>

static IException *makeClosedError()
{
    return makeError(MSGAUD_operator, errorInternal, "The node is shutting down, so it does not reload anything");
}

ReloadQueue &queryReloadQueue()
{
    static ReloadQueue &queue = *new ReloadQueue;
    return queue;
}

void ReloadQueue::request(bool waitUntilComplete, bool forceRetry, bool incremental)
{
    REQUIRE(!(forceRetry && incremental));
    // Lives on this stack while the batch points to it, so a waiting call must not return before
    // finish has marked it done.
    Waiter waiter;
    LockScope block(lock);
    if (closed) {
        if (waitUntilComplete)
            throw makeClosedError();
        return;
    }
    if (waitUntilComplete)
        pending.waiters.push_back(&waiter);
    pending.changes++;
    // One request that is not incremental makes the whole batch so.
    pending.incremental &= incremental;
    if (forceRetry)
        pending.retry = Retry::outdated;
    requested.notify_all();
    if (!waitUntilComplete)
        return;
    // finish wakes the waiters of all batches, so each checks its own mark.
    while (!waiter.done)
        finished.wait(lock);
    if (waiter.failure)
        throw waiter.failure.detach();
}

bool ReloadQueue::isPending() const
{
    LockScope block(lock);
    return pending.changes != 0;
}

void ReloadQueue::open()
{
    LockScope block(lock);
    closed = false;
}

bool ReloadQueue::awaitWork(unsigned ms)
{
    LockScope block(lock);
    const std::optional<unsigned> planned = retryAt;
    // The signed difference survives a wrap of the tick counter: 5 - 4294967290 gives 11 ms to go.
    // A time already past gives 0.
    const unsigned untilRetryMs = retryAt ? unsigned(std::max(int(*retryAt - msTick()), 0)) : WAIT_FOREVER;
    auto hasWork = [this]() NEEDS_LOCK(lock) { return closed || pending.changes; };
    const bool isWoken = requested.wait(lock, std::min(ms, untilRetryMs),
                                        [&]() NEEDS_LOCK(lock) { return hasWork() || retryAt != planned; });
    // If another thread changes the planned retry, this returns early, usually with false, and the
    // caller can ask again. On a timeout, true means that the retry is due: with `ms` 1000, a
    // retry in 300 ms gives true, one in 5000 false.
    return isWoken ? hasWork() : untilRetryMs <= ms;
}

bool ReloadQueue::take(Batch &batch)
{
    LockScope block(lock);
    bool isRetry = false;
    if (retryAt) {
        // A request that comes before the planned time takes the retry along at once.
        isRetry = !awaitChange(unsigned(std::max(int(*retryAt - msTick()), 0)));
        // The retry counts as a change, so the wait below returns immediately, and a count of 1
        // shows that nothing else was asked for.
        pending.changes++;
        pending.incremental = false;
        pending.retry = std::max(pending.retry, Retry::failed);
    }
    awaitChange(WAIT_FOREVER);
    mergeBurst(batch);
    // A retry planned during the wait stays planned if this batch does not retry anything.
    if (batch.retry != Retry::none)
        retryAt.reset();
    isOnlyRetry = isRetry && batch.changes == 1;
    retryPauseMs = isOnlyRetry ? std::min(2 * retryPauseMs, longestPauseMs) : shortestPauseMs; // for what is new
    return !closed;
}

void ReloadQueue::noteFailure()
{
    LockScope block(lock);
    // The first failure sets the time, and further ones do not move it.
    if (retryAt)
        return;
    retryAt = msTick() + retryPauseMs;
    requested.notify_all();
}

bool ReloadQueue::isTraced() const { return traceLevel && !isOnlyRetry; }

void ReloadQueue::endReload(bool mayFail)
{
    isOnlyRetry = false;
    LockScope block(lock);
    // Counts the pause from the end of the reload, which may itself have taken longer than the
    // pause.
    if (retryAt)
        retryAt = msTick() + retryPauseMs;
    else if (!mayFail)
        retryPauseMs = shortestPauseMs;
}

/// Waits half a second for more requests, unless a thread waits for the reload. Then continues to wait as long as a
/// request comes at least every 50 ms.
void ReloadQueue::mergeBurst(Batch &batch)
{
    constexpr unsigned windowMs = 500, settledMs = 50;
    ElapsedTimer timer;
    requested.wait(lock, windowMs, [this]() NEEDS_LOCK(lock) { return closed || !pending.waiters.empty(); });
    unsigned seen, waits = 0;
    do {
        seen = pending.changes;
        ++waits;
        // New requests do not end this wait. With requests at 0, 520 and 560 ms and nobody
        // waiting, it is checked at 550, 600 and 650 ms, and the batch is taken after three waits.
        requested.wait(lock, settledMs, [this]() NEEDS_LOCK(lock) { return closed; });
    } while (!closed && pending.changes != seen);
    // Leaves `batch` untouched, as close deals with what was pending.
    if (closed)
        return;
    batch = std::move(pending);
    batch.waits = waits;
    batch.delayedMs = timer.elapsedMs();
    pending = Batch();
}

void ReloadQueue::finish(Batch &batch, IException *failure)
{
    LockScope block(lock);
    for (Waiter *waiter : batch.waiters) {
        // Each waiter gets its own reference, and null means success.
        waiter->failure.link(failure);
        waiter->done = true;
    }
    // Cleared under the lock, because the waiters vanish as soon as their threads go on.
    batch.waiters.clear();
    finished.notify_all();
}

bool ReloadQueue::postpone(Batch &batch)
{
    LockScope block(lock);
    if (closed || !pending.changes)
        return false;
    // The waiters move to the next batch and are answered with it. If false is returned, they are
    // still the caller's to finish.
    pending.waiters.splice(pending.waiters.end(), batch.waiters);
    return true;
}

bool ReloadQueue::awaitRequest(unsigned ms)
{
    LockScope block(lock);
    return awaitChange(ms);
}

// Needs the lock held. It is also true when the queue is closed, so callers must tell the two
// apart.
bool ReloadQueue::awaitChange(unsigned ms)
{
    return requested.wait(lock, ms, [this]() NEEDS_LOCK(lock) { return closed || pending.changes; });
}

void ReloadQueue::close()
{
    Batch left;
    {
        LockScope block(lock);
        closed = true;
        left = std::move(pending);
        pending = Batch();
        requested.notify_all();
    }
    Owned<IException> closing(makeClosedError());
    // Called after the block above, because finish takes the lock itself. Batches already taken
    // are left to their taker.
    finish(left, closing.get());
}
