#pragma once

#include <utility>

/// What may end the work of a thread before it is done: a time limit, a client that has left, the end of the process,
/// or somebody who no longer wants the rows.
class IRunCheck
{
public:
    virtual void checkAbort() = 0; // throws when the work is to end, each time. Any thread; cheap

protected:
    ~IRunCheck() = default;
};

// One of each for every thread
extern constinit thread_local IRunCheck *currentRun // null: it works for nobody that could end it
    __attribute__((tls_model("initial-exec")));
extern constinit thread_local unsigned stepsUntilCheck // of all loops together
    __attribute__((tls_model("initial-exec")));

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

void checkRunAfterSteps();

/// The same for a step that is short, but one of any number: each row, candidate or byte that a loop may pass over
/// without giving one out. The run is asked every 256 steps, of which each may take up to a millisecond or two. Calls
/// of an activity for a row are steps, too, so that a loop around them needs none of its own.
inline void checkStep()
{
    if (!--stepsUntilCheck)
        checkRunAfterSteps();
}
