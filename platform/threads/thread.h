#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/semaphore.h"

#include <functional>
#include <memory>

// ---- What a thread carries -------------------------------------------------------------------------------------

/// Passes what belongs to a request, such as its logging context, to threads that inherit the context of their starter.
/// Install it once, before the first such thread. If no thread can be created, `enter` and `leave` are called on the
/// starting thread, so `leave` has to restore what was there before `enter`.
class IThreadContextCarrier
{
public:
    virtual void *capture() = 0;            // called on the starting thread; null: there is nothing to pass on
    virtual void enter(void *captured) = 0; // called on the new thread, before its body
    virtual void leave(void *captured) = 0; // called after the body; also frees what was captured
protected:
    ~IThreadContextCarrier() = default;
};
void setThreadContextCarrier(IThreadContextCarrier *carrier);

/// Log lines contain the job name. Threads without a job name of their own use the default.
void setDefaultJobName(const char *name);
const char *queryJobName(); // never returns null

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

struct TerminationHook
{
    void (*const call)(bool isPooled);
    TerminationHook *older = nullptr;
};
/// Hooks that run when the calling thread ends its work. Each runs once, the newest first, and is then forgotten. Until
/// then, the object and the library that contains the function have to stay, and the hook must not be added again.
/// `isPooled` tells that the thread continues with other work. Every thread that this library creates calls its hooks
/// at the end.
void addThreadTerminationHook(TerminationHook &hook);
void callThreadTerminationHooks(bool isPooled);

// ---- Threads ---------------------------------------------------------------------------------------------------

/// Runs one body on a thread of its own. The object holds a reference to itself while it runs, so its owner may release
/// it earlier. An exception that leaves run() is logged and released, and the process continues.
class Thread : public CInterface
{
public:
    explicit Thread(const char *name); // the system shows only the first 15 bytes
    /// For short runs: reuses a thread that has finished an earlier run, if there is one. The body has to leave the
    /// thread in the state in which it found it.
    enum Reused
    {
        reused
    };
    Thread(const char *name, Reused);
    ~Thread() override;

    virtual int run() = 0;

    /// May be called again after a join. Starting a thread that is running is an assertion failure.
    void start(bool inheritThreadContext = false);
    /// Returns true if the thread has ended or was never started. A thread cannot join itself.
    bool join(unsigned ms = WAIT_FOREVER);
    bool isRunning() const;
    const char *queryName() const { return name.get(); }

private:
    struct Life;

    pthread_t startSystems(std::shared_ptr<Life> mine, std::function<void()> body);

    StringAttr name;
    const bool isReused;
    std::shared_ptr<Life> life; // exists longer than this object if the thread holds the last reference
};

class IThreaded
{
public:
    virtual void threadmain() = 0;

protected:
    ~IThreaded() = default;
};

/// Runs the same body again and again on one thread. Only one thread at a time may call `start` and `join`.
class CThreadedPersistent
{
public:
    CThreadedPersistent(const char *name,
                        IThreaded *body); // borrows the body; the thread is created at the first start
    ~CThreadedPersistent();               // waits for a run that was not joined yet
    CThreadedPersistent(const CThreadedPersistent &) = delete;
    CThreadedPersistent &operator=(const CThreadedPersistent &) = delete;

    /// Runs the body once. The previous run must have been joined.
    void start(bool inheritThreadContext = false);
    /// Returns false if it timed out, and true if nothing was started. Throws the failure of the run, once, unless
    /// `passFailureOn` is false.
    bool join(unsigned ms = WAIT_FOREVER, bool passFailureOn = true);

private:
    class Runner;
    Owned<Runner> runner;
};
