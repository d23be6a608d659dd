#pragma once

#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/runscope.h"
#include "platform/observe/timing.h"
#include "platform/threads/lock.h"
#include "platform/threads/sharedcount.h"

class CRuntimeStatisticCollection;
struct ActivityFigures;

/// Tells how an activity or a strand spent its time, in cycles.
class ActivityTimeAccumulator
{
public:
    OwnCount startCycles;     // the time at which the first row call began
    OwnCount totalCycles;     // spent in row calls
    OwnCount endCycles;       // the time at which the latest row call ended
    OwnCount firstExitCycles; // the time at which the first row call ended; 0: none has ended

    void addTo(ActivityFigures &run) const;

    const void *owner = nullptr; // the activity, for crash reports that read innermostTimes
};

namespace observe {
/// The times of the row call that the thread is in, for crash reports. Null outside of row calls.
extern constinit thread_local const ActivityTimeAccumulator *innermostTimes __attribute__((tls_model("initial-exec")));
} // namespace observe

/// Measures one row call, which counts as a step of its run (see checkStep). Reads no clock if it is disabled.
class ActivityTimer
{
public:
    ActivityTimer(ActivityTimeAccumulator &times, bool enabled) : times(enabled ? &times : nullptr)
    {
        checkStep(); // this can throw, so it comes before anything that would have to be undone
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

/// Adds the cycles of the block to a counter, which is a uint64_t, an OwnCount or an atomic.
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

/// A named timer for generated code. It adds the time of each section to the collection that it was created from. The
/// collection may be destroyed before the timer, but not before the last section has ended.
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

/// The timers that generated code has requested, one for each section of a collection.
class SectionTimers
{
public:
    /// Returns a borrowed timer.
    ISectionTimer *query(CRuntimeStatisticCollection &stats, const char *name, unsigned statsOption);

private:
    BriefMutex lock;
    IArrayOf<VundSectionTimer> timers GUARDED_BY(lock);
};
