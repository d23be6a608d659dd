#pragma once

#include "platform/core/runscope.h"
#include "platform/threads/semaphore.h"

#include <atomic>

/// What the threads that read ahead for a consumer work for: the consumer's run, as long as it wants their rows. When
/// it gives up, their work ends with an InterruptedSemaphoreException. Then it joins them, and only then stops what
/// they read: nothing is stopped while it is being read.
class ReadingRun : public IRunCheck
{
public:
    /// On the consumer's thread. Who reads on for several consumers may ask at the same time.
    void begin()
    {
        outer.store(currentRun, std::memory_order_release);
        isUnwanted.store(false, std::memory_order_relaxed);
    }
    void giveUp() { isUnwanted.store(true, std::memory_order_relaxed); } // any thread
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

constexpr unsigned runCheckMs = 50; // between the looks of a thread that waits

/// Waits until `isReady` holds, as a Condition does. Throws when the run of the calling thread is to end.
template <class IsReady> void waitInRun(Condition &changed, Mutex &held, IsReady isReady) NEEDS_LOCK(held)
{
    while (!changed.wait(held, runCheckMs, isReady))
        checkRun();
}
