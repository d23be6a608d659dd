#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/semaphore.h"

#include <functional>
#include <memory>

// ---- What a thread carries -------------------------------------------------------------------------------------

/// Takes what belongs to a request (its logging context) along to threads that inherit their starter's context.
/// Installed once, before the first such thread. When no thread could be made, enter and leave come on the starting
/// one: leave brings back what was there before enter.
class IThreadContextCarrier
{
public:
    virtual void *capture() = 0;            // in the starting thread; null = nothing to carry
    virtual void enter(void *captured) = 0; // in the new thread, before its body
    virtual void leave(void *captured) = 0; // after it; also frees what was captured
protected:
    ~IThreadContextCarrier() = default;
};
void setThreadContextCarrier(IThreadContextCarrier *carrier);

/// The job name stands in log lines. Threads without one of their own use the default.
void setDefaultJobName(const char *name);
const char *queryJobName(); // never null

/// Gives the calling thread a job name until the end of the block.
class JobNameScope
{
public:
    explicit JobNameScope(const char *name);
    ~JobNameScope();
    JobNameScope(const JobNameScope &) = delete;
    JobNameScope &operator=(const JobNameScope &) = delete;

private:
    StringAttr ownName;
    const char *previous;
};

/// Hooks of the calling thread. Each runs once, newest first, and is then forgotten; the library that holds it must
/// stay loaded. isPooled tells that the thread goes on with other work. Every thread made here calls them at its end.
void addThreadTerminationHook(void (*hook)(bool isPooled));
void callThreadTerminationHooks(bool isPooled);

// ---- Threads ---------------------------------------------------------------------------------------------------

/// A thread of its own for one body. It holds a reference to itself while it runs, so its owner may let go of it.
/// An exception that leaves run() is reported and released; the process goes on.
class Thread : public CInterface
{
public:
    explicit Thread(const char *name); // the system shows the first 15 bytes
    /// For short runs: takes a thread that has ended a run before, if there is one. Its body leaves the thread as it
    /// found it.
    enum Reused
    {
        reused
    };
    Thread(const char *name, Reused);
    ~Thread() override;

    virtual int run() = 0;

    /// May come again after a join; a thread that runs already is an assertion failure.
    void start(bool inheritThreadContext = false);
    /// True when it has ended, or never started. A thread cannot join itself.
    bool join(unsigned ms = WAIT_FOREVER);
    bool isRunning() const;
    const char *queryName() const { return name.get(); }

private:
    struct Life;

    pthread_t startSystems(std::shared_ptr<Life> mine, std::function<void()> body);

    StringAttr name;
    const bool isReused;
    std::shared_ptr<Life> life; // outlives this object when the thread's own reference is the last
};

class IThreaded
{
public:
    virtual void threadmain() = 0;

protected:
    ~IThreaded() = default;
};

/// One thread that runs the same body again and again. Starts and joins come from one thread at a time.
class CThreadedPersistent
{
public:
    CThreadedPersistent(const char *name,
                        IThreaded *body); // the body is borrowed; the thread is made at the first start
    ~CThreadedPersistent();               // waits for a run that is not joined yet
    CThreadedPersistent(const CThreadedPersistent &) = delete;
    CThreadedPersistent &operator=(const CThreadedPersistent &) = delete;

    /// Runs the body once. The run before must have been joined.
    void start(bool inheritThreadContext = false);
    /// False when it timed out; true also when nothing was started. Throws the run's failure, once, unless told not to.
    bool join(unsigned ms = WAIT_FOREVER, bool passFailureOn = true);

private:
    class Runner;
    Owned<Runner> runner;
};
