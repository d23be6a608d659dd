/*
 * Runs workers on reused threads, and limits a rate with a token bucket. `start` takes an idle
 * slot, adds one or waits for one, prepares the worker on the caller's thread and then wakes the
 * slot's thread, which runs the worker and puts the slot back into `idle`. One lock guards the
 * slots, and `changed` tells waiting starters and `joinAll` about returned slots. The threads
 * share ownership of the core, so a busy one may outlive the pool. After `stopAll`, `start` throws
 * an error.
 */
#include "platform/threads/pool.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/core/text.h"
#include "platform/threads/carry.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <sys/resource.h>
#include <unistd.h>
#include <vector>

/// The part of a pool that its threads use.
///
/// A slot is a thread with its worker object. It is either in `idle` or busy: taken by a starter, and then running.
/// Workers, the factory and handlers are never called while the lock is held.
class ThreadPool::Core : public std::enable_shared_from_this<ThreadPool::Core>
{
public:
    Core(const char *name, IThreadFactory *factory, const ThreadPoolOptions &options)
        : name(name ? name : ""), factory(factory), options(options)
    {
    }

    void start(void *param);
    bool stopAll();
    bool joinAll(unsigned ms);
    void end();
    unsigned releaseTimeout() const { return options.releaseTimeout; }

    /// Ends if `visit` returns false. It needs no memory, because the destructor of the pool calls it.
    void forEachRunning(const std::function<bool(IPooledThread &)> &visit) const;
    unsigned numRunning() const;
    void traceSlowStarts(unsigned seconds);
    void setNice(int level);

private:
    struct Slot
    {
        pthread_t thread = 0;
        pid_t systemId = 0; // 0 until the thread has started
        bool running = false;
        Owned<IPooledThread> worker; // only the starter that took the slot, and the slot's thread, change it
        CarriedContext context;
        bool isCalled = false; // set to run the worker, or to end the thread
        Condition called;      // notified without the lock, because the woken thread has to take it first
    };

    bool mayGrow() const NEEDS_LOCK(lock);
    Slot *takeSlot();
    Slot *waitForSlot() NEEDS_LOCK(lock);
    Slot *addSlot() NEEDS_LOCK(lock);
    void giveBack(Slot *slot);
    void live(Slot *slot);
    void runWorker(Slot &slot);
    void reportWorker() const noexcept;
    void noteSlowStart(unsigned waitedMs) NEEDS_LOCK(lock);

    const StringAttr name;
    IThreadFactory *const factory; // borrowed
    const ThreadPoolOptions options;

    mutable Mutex lock;
    Condition changed;
    std::vector<std::unique_ptr<Slot>> slots GUARDED_BY(lock);
    std::vector<Slot *> idle GUARDED_BY(lock); // the last one was busy most recently
    bool stopping GUARDED_BY(lock) = false;
    bool ended GUARDED_BY(lock) = false;
    int nice GUARDED_BY(lock) = 0;
    unsigned traceMs GUARDED_BY(lock) = 0, lastTrace GUARDED_BY(lock) = 0, slowestMs GUARDED_BY(lock) = 0;
};

void ThreadPool::Core::start(void *param)
{
    Slot *slot = takeSlot();
    CarriedContext context;
    try {
        if (!slot->worker) {
            Owned<IPooledThread> created(factory->createNew());
            LockScope block(lock);
            slot->worker = std::move(created);
        }
        if (options.inheritThreadContext)
            context = CarriedContext::capture();
        slot->worker->init(param);
    } catch (...) {
        // The slot goes back with its worker, if it has one, and the next start on this slot uses
        // that worker again.
        giveBack(slot);
        throw;
    }
    // The link keeps the worker alive for the call of `stop`, because the worker may finish and be
    // dropped as soon as its thread is woken.
    Linked<IPooledThread> toStop;
    {
        LockScope block(lock);
        slot->context = std::move(context);
        slot->running = slot->isCalled = true;
        if (stopping) // stopAll has not seen this worker
            toStop.set(slot->worker.get());
    }
    slot->called.notify_one();
    if (toStop)
        toStop->stop();
}

// The subtraction cannot wrap, because it is reached only with at least `maxThreads` slots. With
// `maxThreads` 10 and `extraThreads` returning 3, the pool grows up to 13 slots. It does not
// shrink if that number falls later. `extraThreads` runs under the lock, so it must not call the
// pool.
bool ThreadPool::Core::mayGrow() const
{
    return slots.size() < options.maxThreads ||
           (options.extraThreads && slots.size() - options.maxThreads < options.extraThreads());
}

ThreadPool::Core::Slot *ThreadPool::Core::takeSlot()
{
    LockScope block(lock);
    if (!stopping && !idle.empty()) {
        Slot *slot = idle.back();
        idle.pop_back();
        return slot;
    }
    if (!stopping && mayGrow())
        return addSlot();
    return waitForSlot();
}

ThreadPool::Core::Slot *ThreadPool::Core::waitForSlot()
{
    constexpr unsigned growthCheckMs = 1000; // nothing notifies this thread when the pool may grow
    unsigned began = msTick();
    auto ready = [this]() NEEDS_LOCK(lock) { return stopping || !idle.empty() || mayGrow(); };
    if (options.freeThreadWait == WAIT_FOREVER)
        while (!changed.wait(lock, growthCheckMs, ready)) {
        }
    else
        changed.wait(lock, options.freeThreadWait, ready);
    if (!stopping && idle.empty() && mayGrow())
        return addSlot();
    if (stopping || idle.empty())
        throwErrorf(MSGAUD_operator, errorNoFreeThread, "No free thread in pool %s", name.get());
    // The slot has to leave `idle` before `noteSlowStart`, which may release the lock. Otherwise
    // another starter could take it too.
    Slot *slot = idle.back();
    idle.pop_back();
    noteSlowStart(msTick() - began);
    return slot;
}

/// Creates a slot, which then belongs to the caller.
ThreadPool::Core::Slot *ThreadPool::Core::addSlot()
{
    // Gets the memory before the thread exists, because a failing `push_back` would free a slot
    // that a running thread uses. The room in `idle` lets threads return without allocating.
    slots.reserve(slots.size() + 1);
    idle.reserve(slots.size() + 1);
    auto made = std::make_unique<Slot>();
    Slot *slot = made.get();
    // The caller's lock keeps `live` from going on until the slot is registered and its `thread`
    // is set.
    slot->thread = startSystemThread(name.get(), options.stackSize, [core = shared_from_this(), slot] {
        core->live(slot);
        callThreadTerminationHooks(false);
    });
    slots.push_back(std::move(made));
    return slot;
}

void ThreadPool::Core::giveBack(Slot *slot)
{
    LockScope block(lock);
    idle.push_back(slot);
    changed.notify_all();
}

void ThreadPool::Core::live(Slot *slot)
{
    LockScope block(lock);
    slot->systemId = gettid();
    // Otherwise the thread would keep the priority of the thread that created it.
    setpriority(PRIO_PROCESS, id_t(slot->systemId), nice ? nice : getpriority(PRIO_PROCESS, id_t(getpid())));
    for (;;) {
        while (!slot->isCalled)
            slot->called.wait(lock);
        slot->isCalled = false;
        if (!slot->running) // the pool ends
            return;
        {
            UnlockScope free(lock);
            runWorker(*slot);
        }
        if (ended)
            return;
        idle.push_back(slot);
        changed.notify_all();
    }
}

void ThreadPool::Core::runWorker(Slot &slot)
{
    slot.context.run([&] {
        try {
            slot.worker->threadmain();
        } catch (...) {
            reportWorker();
        }
        callThreadTerminationHooks(true);
        bool reuse = slot.worker->canReuse();
        // Declared before `block`, so that the worker is released after the lock.
        Owned<IPooledThread> finished;
        LockScope block(lock);
        slot.running = false;
        if (!reuse)
            finished = std::move(slot.worker);
    });
}

/// Reports the exception that is being handled.
void ThreadPool::Core::reportWorker() const noexcept
{
    try {
        throw;
    } catch (IException *e) {
        if (!options.exceptionHandler)
            return reportFailure(name.get());
        Owned<IException> caught(e);
        try {
            options.exceptionHandler->fireException(e);
        } catch (...) {
            reportFailure(name.get());
        }
    } catch (...) {
        reportFailure(name.get());
    }
}

bool ThreadPool::Core::stopAll()
{
    {
        LockScope block(lock);
        // Set before the walk, so that `start` itself stops a worker that begins to run later.
        // Starters that are waiting wake up and throw.
        stopping = true;
        changed.notify_all();
    }
    bool all = true;
    forEachRunning([&all](IPooledThread &worker) {
        // `stop` stands first, so that it is called even after another worker returned false.
        all = worker.stop() && all;
        return true;
    });
    return all;
}

// Counts idle slots rather than running workers, so a slot that a starter has taken, or whose
// thread is not back yet, still counts as busy. A pool without slots is finished at once.
bool ThreadPool::Core::joinAll(unsigned ms)
{
    LockScope block(lock);
    return changed.wait(lock, ms, [this]() NEEDS_LOCK(lock) { return idle.size() == slots.size(); });
}

/// Ends the idle threads. Threads that are still busy end after their run.
void ThreadPool::Core::end()
{
    std::vector<Slot *> toJoin;
    {
        LockScope block(lock);
        ended = true;
        toJoin.swap(idle);
        for (Slot *slot : toJoin)
            slot->isCalled = true;
        for (auto &slot : slots)
            if (std::find(toJoin.begin(), toJoin.end(), slot.get()) == toJoin.end())
                pthread_detach(slot->thread);
    }
    for (Slot *slot : toJoin)
        slot->called.notify_one();
    for (Slot *slot : toJoin)
        pthread_join(slot->thread, nullptr);
}

// Takes the lock for one slot at a time. The index stays valid in between, because slots are only
// added, at the end. The link keeps the worker alive while `visit` runs without the lock, though
// its run may have ended by then.
void ThreadPool::Core::forEachRunning(const std::function<bool(IPooledThread &)> &visit) const
{
    for (size_t i = 0;; i++) {
        Linked<IPooledThread> worker;
        {
            LockScope block(lock);
            if (i >= slots.size())
                return;
            if (slots[i]->running)
                worker.set(slots[i]->worker.get());
        }
        if (worker && !visit(*worker))
            return;
    }
}

unsigned ThreadPool::Core::numRunning() const
{
    LockScope block(lock);
    return unsigned(std::count_if(slots.begin(), slots.end(), [](auto &slot) { return slot->running; }));
}

void ThreadPool::Core::traceSlowStarts(unsigned seconds)
{
    LockScope block(lock);
    // 0 turns the log lines off. The product needs 64 bits: 3,000,000 seconds give 3,000,000,000
    // ms, which is cut to 2,147,483,647.
    traceMs = unsigned(std::min<uint64_t>(uint64_t(seconds) * 1000, INT32_MAX));
    lastTrace = msTick() - traceMs;
    slowestMs = 0;
}

/// Called for each start that had to wait. Releases the lock while it writes a log line.
void ThreadPool::Core::noteSlowStart(unsigned waitedMs)
{
    if (!traceMs)
        return;
    slowestMs = std::max(slowestMs, waitedMs);
    unsigned now = msTick();
    // Unsigned subtraction stays right when the tick count wraps: from 4294967000 to 200 it gives
    // 496.
    if (now - lastTrace < traceMs)
        return;
    lastTrace = now;
    unsigned slowest = std::exchange(slowestMs, 0);
    UnlockScope free(lock);
    baseMessage(baseWarning, "Thread pool %s had no free thread for %u ms", name.get(), slowest);
}

void ThreadPool::Core::setNice(int level)
{
    LockScope block(lock);
    // A thread that has no `systemId` yet reads `nice` in `live` under the same lock, so none is
    // missed.
    nice = level;
    for (auto &slot : slots)
        if (slot->systemId)
            setpriority(PRIO_PROCESS, id_t(slot->systemId), level);
}

ThreadPool::ThreadPool(const char *name, IThreadFactory *factory, const ThreadPoolOptions &options)
    : core(std::make_shared<Core>(name, factory, options))
{
}

ThreadPool::~ThreadPool()
{
    // The order matters: first new starts are refused, then running workers get up to
    // `releaseTimeout` ms, and finally `end` joins the idle threads and detaches the others.
    core->stopAll();
    core->joinAll(core->releaseTimeout());
    core->end();
}

void ThreadPool::start(void *param) { core->start(param); }
bool ThreadPool::stopAll() { return core->stopAll(); }
bool ThreadPool::joinAll(unsigned ms) { return core->joinAll(ms); }
unsigned ThreadPool::running() const { return core->numRunning(); }
void ThreadPool::traceSlowStarts(unsigned seconds) { core->traceSlowStarts(seconds); }
void ThreadPool::setNice(int level) { core->setNice(level); }

void ThreadPool::forEachRunning(const std::function<bool(IPooledThread &)> &visit) { core->forEachRunning(visit); }

TokenBucket::TokenBucket(unsigned tokensPerPeriod, unsigned periodMs, unsigned maxBucketSize)
    : tokensPerPeriod(tokensPerPeriod), periodMs(periodMs), maxBucketSize(maxBucketSize), available(maxBucketSize),
      lastRefill(msTick())
{
    // `refill` divides by `periodMs`. If one of the others were 0, `take` could wait for ever.
    REQUIRE(tokensPerPeriod && periodMs && maxBucketSize);
}

void TokenBucket::refill(unsigned now)
{
    unsigned periods = (now - lastRefill) / periodMs;
    available = unsigned(std::min<uint64_t>(available + uint64_t(periods) * tokensPerPeriod, maxBucketSize));
    // Moves on by whole periods only, so that the remainder counts towards the next refill. With 5
    // tokens per 100 ms and the last refill at 1000, a call at 1250 adds up to 10 tokens, sets
    // 1200 and keeps 50 ms.
    lastRefill += periods * periodMs;
}

// Takes what there is and waits for the rest, so a request may exceed the bucket: from a full
// bucket of 10, a request for 25 gets 10 at once. The lock is free during the sleep, so other
// callers may take tokens in between.
void TokenBucket::take(unsigned tokens)
{
    LockScope block(lock);
    while (tokens) {
        unsigned now = msTick();
        refill(now);
        if (!available) {
            unsigned ms = msToNextRefill(now);
            block.leave();
            sleepMs(ms);
            block.enter();
            continue;
        }
        unsigned taken = std::min(tokens, available);
        available -= taken;
        tokens -= taken;
    }
}
