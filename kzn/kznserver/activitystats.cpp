// The statistics of an activity.

#include "kzn/kznserver/activity.h"

ISectionTimer *CQuirnServerActivity::registerStatsTimer(unsigned, const char *name, unsigned statsOption)
{
    // The timer is looked up by name for this instance's own stats, with statsOption passed along.
    return functionTimers.query(stats, name, statsOption);
}

void CQuirnServerActivity::mergeStats(unsigned, const CRuntimeStatisticCollection &from) const { stats.merge(from); }

StringBuffer &CQuirnServerActivity::getStats(StringBuffer &out) const { return stats.getText(out); }

void CQuirnServerActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    if (rowAllocator)
        rowAllocator->gatherStats(merged);
}

ActivityFigures CQuirnServerActivity::getFigures() const
{
    ActivityFigures run;
    addTimes(run);
    run.total = queryTotalCycles();
    uint64_t ofOthers = queryInputCycles(); // they have figures of their own
    if (!dependencies.empty())
        ofOthers += stats.get(StCycleDependenciesCycles);
    // The subtraction stops at zero, because unsigned numbers would wrap if inputs and
    // dependencies together took longer than the total. With a total of 100 cycles, 70 in inputs
    // and 40 in dependencies, local is 0; with 20 in dependencies it is 10.
    run.local = run.total - std::min(run.total, ofOthers);
    run.started = firstStart;
    run.starting = startCycles;
    run.rows = getTotalRowsProcessed();
    run.starts = numStarts;
    if (sourceCharacteristicsCalculated)
        run.characteristics = byte(cachedSourceCharacteristics.load());
    return run;
}

/// Returns whether the activity was never started. Many graphs have inputs that most requests do not use.
static bool isNothing(const ActivityFigures &run)
{
    // The OR is zero only if each of these is zero. The local time needs no test, as it is at most
    // the total.
    return !(run.starts | run.started | run.rows | run.total | run.characteristics);
}

void CQuirnServerActivity::gatherStatistics(IStatisticGatherer *statsBuilder) const
{
    if (!factory)
        return;
    stats.leaveToOneThread(); // the graph has ended
    // Otherwise, only the totals of all runs are seen.
    const bool isSeen = statsBuilder || collectRunStatistics;
    // Puts the allocator's counts into stats itself, so that recordRun and the logger below
    // include them.
    if (isSeen)
        gatherStats(stats);
    const ActivityFigures run = getFigures();
    if (statsBuilder)
        recordRun(*statsBuilder, run);
    else
        updateEdgeStats(nullptr);
    // An activity that did nothing is left out of the factory's totals and the log, though
    // recordRun above has still reported it to a builder.
    if (!isNothing(run) || !stats.isEmpty()) {
        if (collectFactoryStatistics)
            factory->addRun(run, [&](CRuntimeStatisticCollection &total) {
                // If isSeen, stats already holds the allocator's counts and the merge below brings
                // them along. Otherwise they go straight into the total, so that either way they
                // are counted once.
                if (!isSeen)
                    gatherStats(total);
                total.merge(stats);
            });
        if (collectRunStatistics)
            ctx->queryCodeContext()->queryContextLogger().addRun(activityId, run, stats);
    }
    for (const IActivityGraph *graph : childGraphs)
        graph->gatherStatistics(statsBuilder);
}

void CQuirnServerActivity::recordRun(IStatisticGatherer &gatherer, const ActivityFigures &run) const
{
    SharedStatistics all(stats.queryMapping());
    all.addRun(run, [this](CRuntimeStatisticCollection &total) { total.merge(stats); });
    // Edges are written inside the subgraph scope but before the activity scope begins. The two
    // endScope calls close the activity, then the subgraph.
    gatherer.beginSubGraphScope(factory->querySubgraphId());
    updateEdgeStats(&gatherer);
    gatherer.beginActivityScope(activityId);
    all.recordStatistics(gatherer);
    gatherer.endScope();
    gatherer.endScope();
}

void CQuirnServerActivity::updateEdgeStats(IStatisticGatherer *statsBuilder) const
{
    if (statsBuilder) // the factory counts the rows of a single output with the run
        addEdgeStats(statsBuilder, 0, numStarts, getTotalRowsProcessed(), 1);
}

void CQuirnServerActivity::addEdgeStats(IStatisticGatherer *statsBuilder, unsigned idx, unsigned starts, unsigned rows,
                                        unsigned numStrands) const
{
    if (statsBuilder) {
        statsBuilder->beginEdgeScope(activityId, idx);
        if (numStrands > 1)
            statsBuilder->addStatistic(StNumStrands, numStrands);
        // The same number is reported for starts and stops. An output that was never started gets
        // an edge scope without these figures.
        if (starts) {
            statsBuilder->addStatistic(StNumRowsProcessed, rows);
            statsBuilder->addStatistic(StNumStarts, starts);
            statsBuilder->addStatistic(StNumStops, starts);
            statsBuilder->addStatistic(StNumSlaves, 1);
        }
        statsBuilder->endScope();
    }
    // Reached with a null statsBuilder too, so the factory's counts do not depend on whether this
    // run is being gathered.
    if (collectFactoryStatistics && (starts || rows))
        factory->noteRuns(idx, starts, rows);
}

StringBuffer &CQuirnServerActivity::getLogPrefix(StringBuffer &out) const
{
    return target().getLogPrefix(out).append('@').append(activityId);
}
