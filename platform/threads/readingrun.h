#pragma once

#include "platform/core/runscope.h"
#include "platform/threads/semaphore.h"

#include <atomic>

/// The run that threads work for when they read ahead for a consumer. It is the consumer's run, as long as the consumer
/// wants their rows. To stop them, the consumer calls giveUp, which ends their work with an
/// InterruptedSemaphoreException. Then the consumer joins them, and only after that it stops what they read. So nothing
/// is stopped while it is being read.
class ReadingRun : public IRunCheck
{
public:
    /// Call this on the thread of the consumer. If there are several consumers, they may call it at the same time.
    void begin()
    {
        outer.store(currentRun, std::memory_order_release);
        isUnwanted.store(false, std::memory_order_relaxed);
    }
    void giveUp() { isUnwanted.store(true, std::memory_order_relaxed); } // any thread may call it
    void checkAbort() override
    {
        if (isUnwanted.load(std::memory_order_relaxed))
            throw createInterruptedSemaphoreException();
        if (IRunCheck *run = outer.load(std::memory_order_acquire))
            run->checkAbort();
    }

private:
    std::atomic<IRunCheck *> outer{nullptr};
    std::atomic<bool> isUnwanted{false};
};

constexpr unsigned runCheckMs = 50; // how often a waiting thread checks its run

/// Waits until `isReady` returns true, like a Condition. Throws if the run of the calling thread has to end.
template <class IsReady> void waitInRun(Condition &changed, Mutex &held, IsReady isReady) NEEDS_LOCK(held)
{
    while (!changed.wait(held, runCheckMs, isReady))
        checkRun();
}
