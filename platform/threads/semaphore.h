#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

/// A count that threads take from and wait for. The woken thread may destroy it at once.
class Semaphore
{
public:
    explicit Semaphore(unsigned initial = 0) : count(initial) {}
    Semaphore(const Semaphore &) = delete;
    Semaphore &operator=(const Semaphore &) = delete;

    void signal(unsigned n = 1);
    void wait() { wait(WAIT_FOREVER); }
    bool wait(unsigned ms); // false = timed out

private:
    Mutex lock;
    Condition changed;
    unsigned count GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0;
};

/// Tells a waiter that it is no longer needed. Receivers know it by its type and do not report it.
class InterruptedSemaphoreException : public IException
{
};
IException *createInterruptedSemaphoreException();

/// What a wait does with a stored exception.
enum class OnInterrupt
{
    keep,   // every present and later wait throws it, until the semaphore is re-initialised
    consume // the interrupt counts as one signal; the one wait that finds it takes both
};

/// A semaphore whose waiters can be stopped by an exception. The exception goes before the count and before a time-out.
class InterruptableSemaphore
{
public:
    explicit InterruptableSemaphore(unsigned initial = 0, OnInterrupt onInterrupt = OnInterrupt::keep)
        : count(initial), mode(onInterrupt)
    {
    }
    InterruptableSemaphore(const InterruptableSemaphore &) = delete;
    InterruptableSemaphore &operator=(const InterruptableSemaphore &) = delete;

    void signal(unsigned n = 1);
    void wait() { wait(WAIT_FOREVER); } // ends with the run of the calling thread, too
    bool wait(unsigned ms);             // false = timed out

    /// Takes over one reference; null stands for an InterruptedSemaphoreException. The first one stored stays.
    void interrupt(IException *e = nullptr);
    /// Sets the count and drops a stored exception. For a semaphore at rest: a waiter just goes on waiting.
    void reinitialise(unsigned newCount);
    bool isInterrupted() const;

private:
    mutable Mutex lock;
    Condition changed;
    Owned<IException> interruption GUARDED_BY(lock);
    unsigned count GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0;
    const OnInterrupt mode;
};
