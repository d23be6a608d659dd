#include "platform/threads/semaphore.h"
#include "platform/core/atend.h"
#include "platform/core/text.h"
#include "platform/threads/readingrun.h"

#include <utility>

// Both kinds notify while they hold the lock. So a woken thread cannot continue, and destroy the semaphore, before the
// signalling thread has released the lock.

/// Waits until `ready` returns true, on the monotonic clock. Returns false if it timed out. `ready` needs the lock
/// `held`, but clang does not know that both are the same lock.
template <class F>
static bool waitUntil(Condition &changed, Mutex &held, unsigned &waiting, unsigned ms, F ready)
    NEEDS_LOCK(held) UNCHECKED_LOCKS
{
    if (ready())
        return true;
    if (!ms)
        return false;
    waiting++;
    const AtEnd end([&waiting] { waiting--; });
    return changed.wait(held, ms, ready);
}

static void wake(Condition &changed, unsigned waiting, unsigned n)
{
    if (waiting && n == 1)
        changed.notify_one();
    else if (waiting)
        changed.notify_all();
}

void Semaphore::signal(unsigned n)
{
    LockScope block(lock);
    count += n;
    wake(changed, waiting, n);
}

bool Semaphore::wait(unsigned ms)
{
    LockScope block(lock);
    if (!waitUntil(changed, lock, waiting, ms, [this]() NEEDS_LOCK(lock) { return count != 0; }))
        return false;
    count--;
    return true;
}

namespace {
class SemaphoreInterrupted : public CInterfaceOf<InterruptedSemaphoreException>
{
public:
    int errorCode() const override { return 0; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append("Semaphore interrupted"); }
    MessageAudience errorAudience() const override { return MSGAUD_none; }
};
/// This one object serves all callers, because there may be no memory for another.
SemaphoreInterrupted semaphoreInterrupted;
} // namespace

IException *createInterruptedSemaphoreException() { return linked(&semaphoreInterrupted); }

void InterruptableSemaphore::signal(unsigned n)
{
    LockScope block(lock);
    count += n;
    wake(changed, waiting, n);
}

void InterruptableSemaphore::signalOneOfMany()
{
    constexpr unsigned many = 32;
    LockScope block(lock);
    if (++count >= many || !isPatient)
        wake(changed, waiting, 1);
}

unsigned InterruptableSemaphore::takeMany()
{
    {
        LockScope block(lock);
        if (!count && !interruption) {
            isPatient = true;
            ++waiting;
            changed.wait(lock, std::chrono::microseconds(100));
            --waiting;
            isPatient = false;
        }
    }
    wait();
    LockScope block(lock);
    return 1 + std::exchange(count, 0u);
}

bool InterruptableSemaphore::wait(unsigned ms)
{
    if (ms == WAIT_FOREVER && currentRun) {
        while (!wait(runCheckMs))
            checkRun();
        return true;
    }
    LockScope block(lock);
    bool ready =
        waitUntil(changed, lock, waiting, ms, [this]() NEEDS_LOCK(lock) { return interruption || count != 0; });
    if (interruption) {
        if (mode == OnInterrupt::keep)
            throw interruption.getLink();
        count--;
        throw interruption.detach();
    }
    if (ready)
        count--;
    return ready;
}

void InterruptableSemaphore::interrupt(IException *e)
{
    Owned<IException> reason(e ? e : createInterruptedSemaphoreException());
    LockScope block(lock);
    if (interruption)
        return;
    interruption = std::move(reason);
    if (mode == OnInterrupt::keep) {
        changed.notify_all();
    } else {
        count++;
        changed.notify_one();
    }
}

void InterruptableSemaphore::reinitialise(unsigned newCount)
{
    Owned<IException> dropped;
    LockScope block(lock);
    dropped = std::move(interruption);
    count = newCount;
    changed.notify_all();
}
