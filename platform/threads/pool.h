#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/threads/semaphore.h"

#include <cstdint>
#include <functional>
#include <memory>

constexpr int errorNoFreeThread = 3004;

/// The work that a thread of a pool does. The pool holds one reference.
class IPooledThread : public IInterface
{
public:
    virtual void init(void *param) = 0; // on the starter's thread
    virtual void threadmain() = 0;
    virtual bool stop() = 0;           // asked from another thread while threadmain runs
    virtual bool canReuse() const = 0; // false: this object is released after the run, its thread stays
};

class IThreadFactory : public IInterface
{
public:
    virtual IPooledThread *createNew() = 0;
};

struct ThreadPoolOptions
{
    unsigned maxThreads = 50;
    bool inheritThreadContext = false;
    IExceptionHandler *exceptionHandler = nullptr; // borrowed; gets what leaves threadmain
    unsigned freeThreadWait = WAIT_FOREVER;        // ms that a start waits for a free thread
    unsigned stackSize = 0;                        // bytes; 0 = the system's default
    unsigned releaseTimeout = WAIT_FOREVER;        // ms that the destructor waits for running workers
    /// Threads beyond maxThreads, for work that only waits for somebody. Asked when all are busy, under the pool's
    /// lock.
    std::function<unsigned()> extraThreads{};
};

/// Threads that are kept for the next piece of work, up to a number.
class ThreadPool : public CInterface
{
public:
    ThreadPool(const char *name, IThreadFactory *factory, const ThreadPoolOptions &options); // the factory is borrowed
    ~ThreadPool() override;

    /// Has initialised the worker when it returns. Error 3004 when no thread became free in time or after stopAll.
    /// When it throws, param still belongs to the caller.
    void start(void *param);
    /// Ends the taking of new work, and asks every running worker to stop. True when all of them agreed.
    bool stopAll();
    bool joinAll(unsigned ms = WAIT_FOREVER); // true when no worker is running any more
    unsigned running() const;                 // workers inside threadmain
    /// Visits those that run now, without holding a lock; each may have ended meanwhile. False ends the walk.
    void forEachRunning(const std::function<bool(IPooledThread &)> &visit);
    /// Reports the slowest start since the last report, at most once in that many seconds; 0 = never.
    void traceSlowStarts(unsigned seconds);
    void setNice(int level); // 0 to 19, for the threads there are and later ones

private:
    class Core;
    std::shared_ptr<Core> core; // outlives the pool when workers are still running after the release timeout
};

/// Limits how often something happens: a number of tokens is added each period, up to a full bucket, and each event
/// takes one or waits. Starts full.
class TokenBucket : public CInterface
{
public:
    TokenBucket(unsigned tokensPerPeriod, unsigned periodMs, unsigned maxBucketSize);
    void take(unsigned tokens = 1);

private:
    unsigned msToNextRefill(unsigned now) const NEEDS_LOCK(lock) { return periodMs - (now - lastRefill); }
    void refill(unsigned now) NEEDS_LOCK(lock);

    Mutex lock;
    const unsigned tokensPerPeriod, periodMs, maxBucketSize;
    unsigned available GUARDED_BY(lock);
    unsigned lastRefill GUARDED_BY(lock); // ms tick, always a period's boundary
};
