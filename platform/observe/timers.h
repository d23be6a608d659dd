#pragma once

#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/runscope.h"
#include "platform/observe/timing.h"
#include "platform/threads/lock.h"
#include "platform/threads/sharedcount.h"

class CRuntimeStatisticCollection;
struct ActivityFigures;

/// Where the time of one activity or strand went, in cycles.
class ActivityTimeAccumulator
{
public:
    OwnCount startCycles;     // when the first row call began
    OwnCount totalCycles;     // inside row calls
    OwnCount endCycles;       // when the latest row call ended
    OwnCount firstExitCycles; // when the first row call ended, 0 = none yet
    OwnCount blockedCycles;   // waiting for others
    OwnCount lookAheadCycles; // spent by a read-ahead thread

    void addTo(ActivityFigures &run) const;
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

/// Adds the block's cycles to a counter: uint64_t, OwnCount or an atomic.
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
    friend class SectionTimers;
    explicit VundSectionTimer(CRuntimeStatisticCollection &section) : section(section) {}

    CRuntimeStatisticCollection &section;
};

/// The timers that generated code has asked for, one for each section of a collection.
class SectionTimers
{
public:
    ISectionTimer *query(CRuntimeStatisticCollection &stats, const char *name, unsigned statsOption); // borrowed

private:
    BriefMutex lock;
    IArrayOf<VundSectionTimer> timers GUARDED_BY(lock);
};
