#include "kzn/kznstate/releaser.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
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
    void stop();
    int run() override;

private:
    struct Item
    {
        Owned<IInterface> goer;
        uint64_t dueNs;
    };
    std::vector<Item> takeDue(unsigned &msUntilNext);

    CriticalSection lock; ///< guards what follows, and is free while objects are released
    std::vector<Item> queue;
    bool started = false, closing = false;
    Semaphore changed;
};

void DelayedReleaserThread::delayedRelease(IInterface *goer, unsigned delaySeconds)
{
    LockScope block(lock);
    queue.push_back({Owned<IInterface>(goer), nsTick() + delaySeconds * uint64_t(1000000000)});
    if (!started) {
        start();
        started = true;
    }
    changed.signal();
}

void DelayedReleaserThread::stop()
{
    {
        LockScope block(lock);
        if (!started)
            return;
        closing = true;
    }
    changed.signal();
    join();
}

std::vector<DelayedReleaserThread::Item> DelayedReleaserThread::takeDue(unsigned &msUntilNext)
{
    LockScope block(lock);
    uint64_t now = nsTick();
    auto due = std::partition(queue.begin(), queue.end(), [now](auto &item) { return item.dueNs > now; });
    std::vector<Item> taken(std::make_move_iterator(due), std::make_move_iterator(queue.end()));
    queue.erase(due, queue.end());
    msUntilNext = closing && queue.empty() ? 0 : WAIT_FOREVER;
    for (auto &item : queue)
        msUntilNext = unsigned(std::min<uint64_t>(msUntilNext, (item.dueNs - now) / 1000000 + 1));
    return taken;
}

int DelayedReleaserThread::run()
{
    if (traceLevel)
        DBGLOG("DelayedReleaserThread %p starting", static_cast<void *>(this));
    unsigned msUntilNext;
    do {
        takeDue(msUntilNext); // released here
        clearKeyStoreCache(false);
        if (msUntilNext)
            changed.wait(msUntilNext);
    } while (msUntilNext);
    if (traceLevel)
        DBGLOG("DelayedReleaserThread %p exiting", static_cast<void *>(this));
    return 0;
}

Owned<DelayedReleaserThread> delayedReleaser;

} // namespace

void createDelayedReleaser()
{
    stopDelayedReleaser();
    delayedReleaser.take(new DelayedReleaserThread);
}

void delayedRelease(IInterface *goer, unsigned delaySeconds) { delayedReleaser->delayedRelease(goer, delaySeconds); }

void stopDelayedReleaser()
{
    if (delayedReleaser)
        delayedReleaser->stop();
    delayedReleaser.clear();
}
