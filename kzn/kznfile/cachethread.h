#pragma once

#include "platform/threads/thread.h"

#include <atomic>

/// A thread that works when it is woken. Its owner stops it before it destroys what the thread uses.
class CacheThread : private IThreaded
{
public:
    explicit CacheThread(const char *name) : thread(name, this) {}

    void start()
    {
        if (!started.exchange(true))
            thread.start();
    }
    /// Lets it finish what it is at. Also when it was never started; it does not start again.
    void stop()
    {
        stopping = true;
        wakeUp.signal();
        thread.join();
    }

protected:
    ~CacheThread() { stop(); }

    virtual void run() = 0; ///< until isStopping; throws nothing
    void wake() { wakeUp.signal(); }
    bool sleep(unsigned ms = WAIT_FOREVER) { return wakeUp.wait(ms); } ///< true: woken
    bool isStopping() const { return stopping; }

private:
    void threadmain() final { run(); }

    Semaphore wakeUp;
    std::atomic<bool> started{false}, stopping{false};
    CThreadedPersistent thread;
};
