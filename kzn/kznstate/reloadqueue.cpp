#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/clock.h"

#include <algorithm>

using std::chrono::milliseconds;

static IException *makeClosedError()
{
    return makeError(MSGAUD_operator, errorInternal, "The node is closing down: nothing is reloaded any more");
}

ReloadQueue &queryReloadQueue()
{
    static ReloadQueue &queue = *new ReloadQueue;
    return queue;
}

void ReloadQueue::request(bool waitUntilComplete, bool forceRetry, bool incremental)
{
    REQUIRE(!(forceRetry && incremental));
    Waiter waiter;
    Lock block(lock);
    if (closed) {
        if (waitUntilComplete)
            throw makeClosedError();
        return;
    }
    pending.changes++;
    pending.incremental &= incremental;
    pending.forceRetry |= forceRetry;
    if (waitUntilComplete)
        pending.waiters.push_back(&waiter);
    requested.notify_all();
    if (!waitUntilComplete)
        return;
    finished.wait(block, [&] { return waiter.done; });
    if (waiter.failure)
        throw waiter.failure.detach();
}

bool ReloadQueue::isPending() const
{
    Lock block(lock);
    return pending.changes != 0;
}

void ReloadQueue::open()
{
    Lock block(lock);
    closed = false;
}

bool ReloadQueue::take(Batch &batch)
{
    Lock block(lock);
    auto isRequested = [&] { return closed || pending.changes; };
    if (retryAt) {
        requested.wait_until(block, *retryAt, isRequested);
        pending.changes++;
        pending.incremental = false;
        pending.forceRetry = true;
    }
    requested.wait(block, isRequested);
    mergeBurst(block, batch);
    return !closed;
}

void ReloadQueue::noteFailedLoad(const IException &reason)
{
    if (dynamic_cast<const IOutOfMemoryException *>(&reason))
        hasLackedMemory = true;
}

void ReloadQueue::planRetry()
{
    Lock block(lock);
    retryAt.reset();
    if (!hasLackedMemory.exchange(false)) {
        retryPauseMs = shortestPauseMs;
        return;
    }
    retryAt = std::chrono::steady_clock::now() + milliseconds(retryPauseMs);
    retryPauseMs = std::min(2 * retryPauseMs, longestPauseMs);
}

/// Half a second for others to come, unless somebody waits; then as long as they come at least every 50 ms.
void ReloadQueue::mergeBurst(Lock &block, Batch &batch)
{
    constexpr milliseconds window(500), settled(50);
    ElapsedTimer timer;
    requested.wait_for(block, window, [&] { return closed || !pending.waiters.empty(); });
    unsigned seen, waits = 0;
    do {
        seen = pending.changes;
        ++waits;
        requested.wait_for(block, settled, [&] { return closed; });
    } while (!closed && pending.changes != seen);
    if (closed)
        return;
    batch = std::move(pending);
    batch.waits = waits;
    batch.delayedMs = timer.elapsedMs();
    pending = Batch();
}

void ReloadQueue::finish(Batch &batch, IException *failure)
{
    Lock block(lock);
    for (Waiter *waiter : batch.waiters) {
        waiter->failure.link(failure);
        waiter->done = true;
    }
    batch.waiters.clear();
    finished.notify_all();
}

bool ReloadQueue::postpone(Batch &batch)
{
    Lock block(lock);
    if (closed || !pending.changes)
        return false;
    pending.waiters.insert(pending.waiters.end(), batch.waiters.begin(), batch.waiters.end());
    batch.waiters.clear();
    return true;
}

bool ReloadQueue::awaitRequest(unsigned ms)
{
    Lock block(lock);
    return requested.wait_for(block, milliseconds(ms), [&] { return closed || pending.changes; });
}

void ReloadQueue::close()
{
    Batch left;
    {
        Lock block(lock);
        closed = true;
        left = std::move(pending);
        pending = Batch();
        requested.notify_all();
    }
    Owned<IException> closing(makeClosedError());
    finish(left, closing.get());
}
