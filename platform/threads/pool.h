#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/threads/semaphore.h"

#include <cstdint>
#include <functional>
#include <memory>

constexpr int errorNoFreeThread = 3004;

/// The work of a pool's thread. The pool holds one reference.
class IPooledThread : public IInterface
{
public:
    virtual void init(void *param) = 0; // called on the thread that starts the work
    virtual void threadmain() = 0;
    virtual bool stop() = 0;           // called on another thread while threadmain runs
    virtual bool canReuse() const = 0; // false: the pool releases this object after the run, but keeps the thread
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
    IExceptionHandler *exceptionHandler = nullptr; // borrowed; gets exceptions that leave threadmain
    unsigned freeThreadWait = WAIT_FOREVER;        // how many ms a start waits for a free thread
    unsigned stackSize = 0;                        // in bytes; 0: the system's default
    unsigned releaseTimeout = WAIT_FOREVER;        // how many ms the destructor waits for running workers
    /// Returns how many threads beyond `maxThreads` are allowed, for work that only waits for something. It is called
    /// while the pool's lock is held, when all threads are busy.
    std::function<unsigned()> extraThreads{};
};

/// Keeps up to a certain number of threads for further work.
class ThreadPool : public CInterface
{
public:
    ThreadPool(const char *name, IThreadFactory *factory, const ThreadPoolOptions &options); // borrows the factory
    ~ThreadPool() override;

    /// Starts a worker, which is initialised when this returns. Throws error 3004 if no thread becomes free in time, or
    /// after stopAll. If it throws, `param` still belongs to the caller.
    void start(void *param);
    /// Accepts no new work from now on, and asks all running workers to stop. Returns true if all of them agreed.
    bool stopAll();
    bool joinAll(unsigned ms = WAIT_FOREVER); // returns true if no worker is running any more
    unsigned running() const;                 // how many workers are in threadmain
    /// Calls `visit` for each running worker, without holding a lock. A worker may end in the meantime. If `visit`
    /// returns false, the loop ends.
    void forEachRunning(const std::function<bool(IPooledThread &)> &visit);
    /// Logs the slowest start since the last report, at most once in `seconds`. 0 turns this off.
    void traceSlowStarts(unsigned seconds);
    void setNice(int level); // from 0 to 19; affects existing and later threads

private:
    class Core;
    std::shared_ptr<Core> core; // exists longer than the pool if workers are still running after the release time-out
};

/// Limits how often something happens. Each period adds a number of tokens until the bucket is full. Each event takes a
/// token, or waits for one. The bucket is full at first.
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
    unsigned lastRefill GUARDED_BY(lock); // in ms, as msTick; always the start of a period
};
