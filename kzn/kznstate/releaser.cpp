/*
 * Holds references that were handed over with a delay, and drops them on one background thread.
 * Each new item wakes the thread, which takes out what is due, releases it without the lock, and
 * sleeps until the next item is due. While the store is away, the delays start over, so nothing
 * falls due. Stopping makes all items due at once and waits for the thread to end. One lock guards
 * the queue, and another the choice of the current thread object.
 */
#include "kzn/kznstate/releaser.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"
#include "platform/threads/thread.h"
#include <algorithm>
#include <vector>

namespace {

class DelayedReleaserThread final : public Thread
{
public:
    DelayedReleaserThread() : Thread("DelayedReleaserThread") {}
    void delayedRelease(IInterface *goer, unsigned delaySeconds);
    void stop(); ///< releases all that is left, due or not: nobody can ask for it any more
    int run() override;

private:
    struct Item
    {
        Owned<IInterface> goer;
        // The delay is kept beside the due time, so that takeDue can start it over.
        uint64_t delayNs, dueNs;
    };
    std::vector<Item> takeDue(unsigned &msUntilNext);

    CriticalSection lock; // free while objects are released
    std::vector<Item> queue GUARDED_BY(lock);
    // `started` is set only after the start has succeeded, and `closing` is never reset: a new
    // releaser needs a new object.
    bool started GUARDED_BY(lock) = false, closing GUARDED_BY(lock) = false;
    Semaphore changed;
};

void DelayedReleaserThread::delayedRelease(IInterface *goer, unsigned delaySeconds)
{
    Owned<IInterface> taken(goer); // released here, without the lock, once the thread has been told to end
    LockScope block(lock);
    if (closing)
        return;
    // Widened before multiplying, because 5 seconds are already 5000000000 ns, more than 32 bits
    // hold.
    const uint64_t delayNs = delaySeconds * uint64_t(1000000000);
    queue.push_back({std::move(taken), delayNs, nsTick() + delayNs});
    try {
        if (!started)
            start();
        started = true;
    } catch (...) {
        // Takes the item back, so that it is released after the lock is freed, and not left in a
        // queue that no thread serves.
        taken = std::move(queue.back().goer);
        queue.pop_back();
        throw;
    }
    changed.signal();
}

void DelayedReleaserThread::stop()
{
    {
        LockScope block(lock);
        closing = true;
        // Without a thread the queue is empty, since a failed start removes its item. There is
        // nothing to release or to join.
        if (!started)
            return;
    }
    changed.signal();
    // Joins without the lock, which the thread needs to take the last items.
    join();
}

/// Then nodes that have not loaded the latest queries go on with those before, for as long as it takes.
static bool isStoreAway()
{
    return !fileNameServicePilk.isEmpty() && !isPilkLocked() && !queryPilkLink().isConnected();
}

std::vector<DelayedReleaserThread::Item> DelayedReleaserThread::takeDue(unsigned &msUntilNext)
{
    // Asked before locking, so that callers who hand something over do not wait for this check.
    const bool areKept = isStoreAway();
    LockScope block(lock);
    uint64_t now = nsTick();
    // The full delay starts over at each pass. An item with 60 seconds, of which 50 are over, gets
    // 60 again.
    if (areKept)
        for (Item &item : queue)
            item.dueNs = now + item.delayNs;
    // Closing overrides all due times, even those just moved on because the store is away.
    auto isKept = [&](const Item &item) NEEDS_LOCK(lock) { return !closing && item.dueNs > now; };
    auto due = std::partition(queue.begin(), queue.end(), isKept);
    std::vector<Item> taken(std::make_move_iterator(due), std::make_move_iterator(queue.end()));
    queue.erase(due, queue.end());
    msUntilNext = closing ? 0 : WAIT_FOREVER;
    // Rounded up, so 1500000 ns give 2 ms and less than 1 ms gives 1. It must not become 0, which
    // ends the loop in run.
    for (auto &item : queue)
        msUntilNext = unsigned(std::min<uint64_t>(msUntilNext, (item.dueNs - now) / 1000000 + 1));
    return taken;
}

int DelayedReleaserThread::run()
{
    constexpr unsigned pauseAfterErrorMs = 1000;
    if (traceLevel)
        DBGLOG("DelayedReleaserThread %p starting", static_cast<void *>(this));
    unsigned msUntilNext;
    do {
        // Stays in force if takeDue throws, so that a lasting error does not make the loop spin.
        msUntilNext = pauseAfterErrorMs;
        try {
            takeDue(msUntilNext); // released here
            clearKeyStoreCache(false);
        } catch (...) {
            logCaught("Releasing old queries");
        }
        // A signal sent since takeDue is remembered by the semaphore, so a new item is not
        // overlooked.
        if (msUntilNext)
            changed.wait(msUntilNext);
    } while (msUntilNext);
    if (traceLevel)
        DBGLOG("DelayedReleaserThread %p exiting", static_cast<void *>(this));
    return 0;
}

struct Releaser
{
    CriticalSection lock;
    Owned<DelayedReleaserThread> thread GUARDED_BY(lock);
};
Releaser &delayedReleaser = *new Releaser; // queries may still be released when the process ends

} // namespace

void createDelayedReleaser()
{
    // Ends the former thread first, so that what it holds is released. The new one starts with the
    // first item.
    stopDelayedReleaser();
    LockScope block(delayedReleaser.lock);
    delayedReleaser.thread.take(new DelayedReleaserThread);
}

void delayedRelease(IInterface *goer, unsigned delaySeconds) noexcept
{
    Owned<IInterface> taken(goer);
    // A link of its own keeps the object alive if stopDelayedReleaser removes it meanwhile.
    // Without a thread, `taken` releases the object on return.
    Linked<DelayedReleaserThread> thread;
    {
        LockScope block(delayedReleaser.lock);
        thread.set(delayedReleaser.thread.get());
    }
    try {
        if (thread)
            thread->delayedRelease(taken.detach(), delaySeconds);
    } catch (...) {
        logCaught("An old query set is released at once");
    }
}

void stopDelayedReleaser()
{
    Owned<DelayedReleaserThread> thread;
    {
        LockScope block(delayedReleaser.lock);
        // Only moved out under the lock. Stopping under it would block calls of delayedRelease
        // until the thread has ended.
        thread = std::move(delayedReleaser.thread);
    }
    if (thread)
        thread->stop();
}
