#pragma once

#include "platform/core/onfailure.h"
#include "platform/threads/thread.h"

#include <atomic>

/// A thread that works when it is woken. Its owner has to stop it before destroying what the thread uses.
class CacheThread : private IThreaded
{
public:
    explicit CacheThread(const char *name) : thread(name, this) {}

    void start()
    {
        if (started.exchange(true))
            return;
        const OnFailure undo([this] { started = false; });
        thread.start();
    }
    /// Waits until the thread has finished its current work, and ends it. It cannot start again, even if it has never
    /// been started.
    void stop()
    {
        stopping = true;
        wakeUp.signal();
        thread.join();
    }

protected:
    ~CacheThread() { stop(); }

    virtual void run() = 0; ///< runs until isStopping; must not throw
    void wake() { wakeUp.signal(); }
    bool sleep(unsigned ms = WAIT_FOREVER) { return wakeUp.wait(ms); } ///< returns true if it was woken
    bool isStopping() const { return stopping; }

private:
    void threadmain() final { run(); }

    Semaphore wakeUp;
    std::atomic<bool> started{false}, stopping{false};
    CThreadedPersistent thread;
};
