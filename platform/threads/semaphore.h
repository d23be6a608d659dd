#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

/// A count that threads wait for and take from. A thread that was woken may destroy the semaphore immediately.
class Semaphore
{
public:
    explicit Semaphore(unsigned initial = 0) : count(initial) {}
    Semaphore(const Semaphore &) = delete;
    Semaphore &operator=(const Semaphore &) = delete;

    void signal(unsigned n = 1);
    void wait() { wait(WAIT_FOREVER); }
    bool wait(unsigned ms); // returns false if it timed out

private:
    Mutex lock;
    Condition changed;
    unsigned count GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0;
};

/// Tells a waiting thread that it is no longer needed. Code that catches it recognises it by its type and does not
/// report it.
class InterruptedSemaphoreException : public IException
{
};
IException *createInterruptedSemaphoreException();

/// Tells what a wait does with a stored exception.
enum class OnInterrupt
{
    keep,   // every current and later wait throws it, until the semaphore is re-initialised
    consume // the interrupt counts as one signal, and only one wait takes it and throws
};

/// A semaphore whose waiting threads can be stopped by an exception. The exception takes precedence over the count and
/// over a time-out.
class InterruptableSemaphore
{
public:
    explicit InterruptableSemaphore(unsigned initial = 0, OnInterrupt onInterrupt = OnInterrupt::keep)
        : count(initial), mode(onInterrupt)
    {
    }
    InterruptableSemaphore(const InterruptableSemaphore &) = delete;
    InterruptableSemaphore &operator=(const InterruptableSemaphore &) = delete;

    void signal(unsigned n = 1);        // 0 only wakes a thread that waits for many
    void wait() { wait(WAIT_FOREVER); } // also ends with the run of the calling thread
    bool wait(unsigned ms);             // returns false if it timed out

    /// These two are for threads that hand many small items to one consumer. Waking it takes longer than making an
    /// item, so it sleeps until there are several, or until `signal` is called. If there is none after 0.1 ms, the next
    /// one wakes it. Call `signal` when no item will follow soon.
    void signalOneOfMany();
    unsigned takeMany(); // returns the whole count, after waiting until it is at least 1

    /// Takes over one reference. Null stands for an InterruptedSemaphoreException. If an exception is stored already,
    /// that one stays.
    void interrupt(IException *e = nullptr);
    /// Sets the count and drops a stored exception. Use it when no thread is waiting, because a waiting thread would
    /// just continue to wait.
    void reinitialise(unsigned newCount);

private:
    mutable Mutex lock;
    Condition changed;
    Owned<IException> interruption GUARDED_BY(lock);
    unsigned count GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0;
    bool isPatient GUARDED_BY(lock) = false; // the consumer waits for many
    const OnInterrupt mode;
};
