/*
 * Keeps threads in a process-wide reserve after their work, so that later work need not create new
 * ones. A caller gets a thread from the reserve or from `make`, and then calls either `run` or
 * `putBack`. `run` stores the work under the thread's own lock and wakes `live`, which does the
 * work, returns the thread to the reserve and only then calls `afterwards`.
 */
#include "platform/threads/keptthread.h"
#include "platform/threads/carry.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

namespace {
/// The idle threads of the process. There is no upper limit, because threads may wait for each other, and then each
/// needs its own.
class Reserve
{
public:
    // Takes from the end, where `putBack` adds. With a, b and c idle and 2 wanted, b and c go and
    // a stays, so surplus threads can reach their time-out.
    std::vector<KeptThread *> take(unsigned wanted)
    {
        LockScope block(lock);
        auto from = idle.end() - std::min<size_t>(wanted, idle.size());
        std::vector<KeptThread *> taken(from, idle.end());
        idle.erase(from, idle.end());
        return taken;
    }
    /// Makes room for one more thread, so that a thread needs no memory to come back.
    void expect()
    {
        LockScope block(lock);
        // Reserving comes before counting, so that a failed allocation leaves the count right. The
        // capacity covers busy threads too, so `putBack` can be noexcept.
        idle.reserve(numThreads + 1);
        numThreads++;
    }
    void dontExpect()
    {
        LockScope block(lock);
        numThreads--;
    }
    void putBack(KeptThread *thread) noexcept
    {
        LockScope block(lock);
        idle.push_back(thread);
    }
    /// Returns false if another thread has taken it.
    bool forget(KeptThread *thread)
    {
        LockScope block(lock);
        const bool isIdle = std::erase(idle, thread) != 0;
        numThreads -= isIdle;
        return isIdle;
    }

private:
    Mutex lock;
    std::vector<KeptThread *> idle GUARDED_BY(lock);
    size_t numThreads GUARDED_BY(lock) = 0; // includes busy ones
};
} // namespace

// It is never destroyed, because idle threads use it until the process ends.
static Reserve &reserve()
{
    static Reserve &instance = *new Reserve;
    return instance;
}

std::vector<KeptThread *> KeptThread::takeIdle(unsigned wanted) { return reserve().take(wanted); }

KeptThread *KeptThread::make()
{
    std::unique_ptr<KeptThread> thread(new KeptThread);
    reserve().expect();
    try {
        pthread_detach(startSystemThread("kept", 0, [made = thread.get()] { made->live(); }));
    } catch (...) {
        reserve().dontExpect();
        throw;
    }
    return thread.release();
}

KeptThread *KeptThread::take()
{
    std::vector<KeptThread *> idle = takeIdle(1);
    return idle.empty() ? make() : idle.front();
}

void KeptThread::putBack() { reserve().putBack(this); }

void KeptThread::run(const char *newName, std::function<void()> &&newWork,
                     std::function<void()> &&newAfterwards) noexcept
{
    LockScope block(lock);
    name = {};
    strncpy(name.data(), newName, name.size() - 1);
    sched_getaffinity(0, sizeof(processors), &processors);
    work = std::move(newWork);
    afterwards = std::move(newAfterwards);
    given.notify_one();
}

void KeptThread::adapt()
{
    if (name != shownName)
        pthread_setname_np(pthread_self(), name.data());
    shownName = name;
    if (!CPU_EQUAL(&processors, &ownProcessors))
        sched_setaffinity(0, sizeof(processors), &processors);
    ownProcessors = processors;
}

void KeptThread::live()
{
    constexpr unsigned idleMs = 10000;
    sched_getaffinity(0, sizeof(ownProcessors), &ownProcessors);
    LockScope block(lock);
    for (;;) {
        if (!given.wait(lock, idleMs, [this]() NEEDS_LOCK(lock) { return bool(work); })) {
            block.leave();
            // Another thread may have taken this one just as the wait timed out. Then it is no
            // longer listed and has to wait for its work. A new thread is not listed yet either.
            if (reserve().forget(this))
                break;
            block.enter();
            continue;
        }
        adapt();
        // Empties the members before unlocking, because after `putBack` the next `run` may fill
        // them while `last` still runs.
        std::function<void()> mine = std::exchange(work, nullptr), last = std::exchange(afterwards, nullptr);
        block.leave();
        mine();
        mine = nullptr;
        reserve().putBack(this);
        last();
        last = nullptr;
        block.enter();
    }
    callThreadTerminationHooks(false);
    // `block` is still in scope, but it was left before the loop ended, so its destructor does not
    // touch the deleted lock.
    delete this;
}
