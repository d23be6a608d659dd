#pragma once

#include <atomic>
#include <utility>

/// Can end the work of a thread early: because of a time limit, because the client has left, because the process ends,
/// or because nobody wants the rows any more.
class IRunCheck
{
public:
    virtual void checkAbort() = 0; // throws, each time, if the work has to end; any thread may call it, and it is cheap

protected:
    ~IRunCheck() = default;
};

// Each thread has its own.
extern constinit thread_local IRunCheck *currentRun // null: it works for nobody that could end it
    __attribute__((tls_model("initial-exec")));
extern constinit thread_local unsigned stepsUntilCheck // of all loops together
    __attribute__((tls_model("initial-exec")));
extern constinit thread_local unsigned checkedMoment // the currentMoment of the last check
    __attribute__((tls_model("initial-exec")));

/// Changes every 50 ms while there is work, so that steps need no clock to notice that they take long.
extern constinit std::atomic<unsigned> currentMoment;
void awaitNextMoment(); // has it change once more

/// Sets the run that the calling thread works for. Threads that take over its context work for the same run, and have
/// to end before `check` does. To be able to end only a part of a run, set a check of your own that also asks the
/// previous one, `outer`.
class RunScope
{
public:
    explicit RunScope(IRunCheck *check) : outer(std::exchange(currentRun, check))
    {
        if (!outer)
            awaitNextMoment();
    }
    ~RunScope() { currentRun = outer; }
    RunScope(const RunScope &) = delete;
    RunScope &operator=(const RunScope &) = delete;

    IRunCheck *const outer;
};

/// Throws if the run of the calling thread has to end. Call it in steps that take long.
inline void checkRun()
{
    if (currentRun)
        currentRun->checkAbort();
}

void checkRunAfterSteps();

/// Does the same for short steps that can be repeated any number of times: each row, candidate or byte that a loop may
/// skip without returning one. Only every 256th step asks the run, or the first one after 50 ms. Calls of an activity
/// for a row already count as steps, so a loop around them does not need its own.
inline void checkStep()
{
    if (!--stepsUntilCheck || checkedMoment != currentMoment.load(std::memory_order_relaxed))
        checkRunAfterSteps();
}
