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
extern constinit thread_local unsigned checkedMoment // the currentMoment of the last check
    __attribute__((tls_model("initial-exec")));

/// A thread changes this every 10 ms while there is work. So steps need no clock, and do not have to count.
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

// Which of the functions that can end a run should I call?
//
//     checkStep      in each loop that can go on for long without returning a row. It takes a nanosecond. Calls of an
//                    activity for a row do it already, so a loop around them does not need its own
//     checkRun       before or in a single step that takes long, such as a wait. It asks the run at once
//     checkAbort     where you have the run itself, for example the context of an activity
//
// All of them throw if the run has to end. Others are parts of these: checkLimits is what the context of a run does in
// its checkAbort, and checkTime in platform/rowmem is the check of the allocations.

inline void checkRun()
{
    if (currentRun)
        currentRun->checkAbort();
}

void checkRunInNewMoment();

/// Asks the run in the first step after 10 ms.
inline void checkStep()
{
    if (__builtin_expect(checkedMoment != currentMoment.load(std::memory_order_relaxed), 0))
        checkRunInNewMoment();
}
