#pragma once

#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/observe/timing.h"

class CRuntimeStatisticCollection;

/// A number that one thread writes and any thread may read.
class OwnThreadCounter
{
public:
    operator uint64_t() const { return value.load(std::memory_order_relaxed); }
    OwnThreadCounter &operator=(uint64_t set)
    {
        value.store(set, std::memory_order_relaxed);
        return *this;
    }
    OwnThreadCounter &operator+=(uint64_t more) { return *this = *this + more; }

private:
    std::atomic<uint64_t> value{0};
};

/// Where the time of one activity or strand went, in cycles.
class ActivityTimeAccumulator
{
public:
    OwnThreadCounter startCycles;     // when the first row call began
    OwnThreadCounter totalCycles;     // inside row calls
    OwnThreadCounter endCycles;       // when the latest row call ended
    OwnThreadCounter firstExitCycles; // when the first row call ended, 0 = none yet
    OwnThreadCounter blockedCycles;   // waiting for others
    OwnThreadCounter lookAheadCycles; // spent by a read-ahead thread

    void addStatistics(CRuntimeStatisticCollection &to) const; // kinds that it lacks are skipped
    void reset();

    const void *owner = nullptr; // the activity, for whoever looks at innermostTimes
};

namespace observe {
/// Of the row call that the thread is in, for the report of a crash; null outside of them.
extern constinit thread_local const ActivityTimeAccumulator *innermostTimes __attribute__((tls_model("initial-exec")));
} // namespace observe

/// Around one row call, which is a step of its run: see checkStep. Reads no clock when disabled.
class ActivityTimer
{
public:
    ActivityTimer(ActivityTimeAccumulator &times, bool enabled) : times(enabled ? &times : nullptr)
    {
        checkStep(); // before anything that would have to be taken back
        outer = std::exchange(observe::innermostTimes, &times);
        if (enabled) {
            begun = cycleCount();
            if (!times.firstExitCycles)
                times.startCycles = begun;
        }
    }
    ~ActivityTimer()
    {
        observe::innermostTimes = outer;
        if (times)
            noteEnd();
    }
    ActivityTimer(const ActivityTimer &) = delete;
    ActivityTimer &operator=(const ActivityTimer &) = delete;

private:
    void noteEnd()
    {
        uint64_t now = cycleCount();
        times->totalCycles += now - begun;
        times->endCycles = now;
        if (!times->firstExitCycles)
            times->firstExitCycles = now;
    }

    ActivityTimeAccumulator *times;
    const ActivityTimeAccumulator *outer;
    uint64_t begun = 0;
};

/// Adds the block's cycles to a counter: uint64_t, OwnThreadCounter or an atomic.
template <class Counter> class CycleScope
{
public:
    CycleScope(Counter &total, bool enabled) : total(enabled ? &total : nullptr), begun(enabled ? cycleCount() : 0) {}
    ~CycleScope()
    {
        if (total)
            *total += cycleCount() - begun;
    }
    CycleScope(const CycleScope &) = delete;
    CycleScope &operator=(const CycleScope &) = delete;

private:
    Counter *total;
    uint64_t begun;
};

/// A named timer for generated code. It adds each section at its end to the collection that it was made from, which may
/// go before it: sections end earlier than both.
class VundSectionTimer : public CInterfaceOf<ISectionTimer>
{
public:
    static VundSectionTimer *createTimer(CRuntimeStatisticCollection &stats, const char *name, unsigned statsOption);

    uint64_t beginSection() override { return nsTick(); }
    void endSection(uint64_t begun) override;

private:
    explicit VundSectionTimer(CRuntimeStatisticCollection &section) : section(section) {}

    CRuntimeStatisticCollection &section;
};
