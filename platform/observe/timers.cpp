/*
 * Adds the cycles of one accumulator to the figures of a run, and hands out section timers that
 * write into a nested statistics collection. A timer is shared: asking again for the same section
 * returns the one already listed.
 */
#include "platform/observe/timers.h"
#include "platform/observe/statistics.h"

constinit thread_local const ActivityTimeAccumulator *observe::innermostTimes = nullptr;

void ActivityTimeAccumulator::addTo(ActivityFigures &run) const
{
    const uint64_t firstExit = firstExitCycles;
    // Until a row call has ended, endCycles is not set and the subtraction below would wrap.
    if (!firstExit)
        return;
    run.firstRow = run.firstRow ? std::min(run.firstRow, firstExit) : firstExit;
    run.elapsed += endCycles - startCycles;
    run.total += totalCycles;
    run.untilFirstRow += firstExit - startCycles;
}

VundSectionTimer *VundSectionTimer::createTimer(CRuntimeStatisticCollection &stats, const char *name, unsigned)
{
    return new VundSectionTimer(stats.queryNested(name));
}

void VundSectionTimer::endSection(uint64_t begun)
{
    section.add(StTimeElapsed, nsTick() - begun);
    section.add(StNumSectionRuns, 1);
}

ISectionTimer *SectionTimers::query(CRuntimeStatisticCollection &stats, const char *name, unsigned statsOption)
{
    Owned<VundSectionTimer> made(VundSectionTimer::createTimer(stats, name, statsOption));
    LockScope block(lock);
    for (VundSectionTimer *timer : timers)
        if (&timer->section == &made->section)
            return timer;
    // The list takes its own reference, which keeps the returned pointer valid after made is
    // released.
    timers.append(made.getLink());
    return made.get();
}
