#pragma once

#include <utility>

/// What may end the work of a thread before it is done: a time limit, a client that has left, the end of the process,
/// or somebody who no longer wants the rows.
class IRunCheck
{
public:
    virtual void checkAbort() = 0; // throws when the work is to end. Any thread; cheap

protected:
    ~IRunCheck() = default;
};

// One for each thread. Null: it works for nobody that could end it
extern constinit thread_local IRunCheck *currentRun __attribute__((tls_model("initial-exec")));

/// The calling thread works for a run. Threads that take over its context do so, too, and must end before `check` does.
/// Who works for a part of a run sets a check of its own that also asks the one before, `outer`.
class RunScope
{
public:
    explicit RunScope(IRunCheck *check) : outer(std::exchange(currentRun, check)) {}
    ~RunScope() { currentRun = outer; }
    RunScope(const RunScope &) = delete;
    RunScope &operator=(const RunScope &) = delete;

    IRunCheck *const outer;
};

/// Throws when the calling thread's run is to end. For steps that take long.
inline void checkRun()
{
    if (currentRun)
        currentRun->checkAbort();
}

/// For a loop that may pass over any number of rows, candidates or bytes without giving one out: called with each. Who
/// gives out something now and then keeps it between the calls.
class LoopCheck
{
public:
    void operator()()
    {
        if (!--left)
            look();
    }

private:
    static constexpr unsigned between = 256; // steps; each may take up to a millisecond or two
    void look()
    {
        left = between;
        checkRun();
    }
    unsigned left = between;
};
