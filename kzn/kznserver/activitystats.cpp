// The statistics of an activity, and the log of its code.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznserver/activity.h"
#include "platform/observe/blindlog.h"

// ---- Statistics --------------------------------------------------------------------------------------------------

uint64_t CQuirnServerActivity::queryLocalCycles() const
{
    uint64_t total = queryTotalCycles();
    uint64_t ofInput = input ? input->queryTotalCycles() : 0;
    return total > ofInput ? total - ofInput : 0;
}

ISectionTimer *CQuirnServerActivity::registerStatsTimer(unsigned, const char *name, unsigned statsOption)
{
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
    run.local = queryLocalCycles();
    if (!dependencies.empty()) // dependencies have figures of their own
        run.local -= std::min(run.local, stats.get(StCycleDependenciesCycles));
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
    return !(run.starts | run.started | run.rows | run.total | run.characteristics);
}

void CQuirnServerActivity::gatherStatistics(IStatisticGatherer *statsBuilder) const
{
    if (!factory)
        return;
    stats.leaveToOneThread(); // the graph has ended
    gatherStats(stats);
    const ActivityFigures run = getFigures();
    if (statsBuilder) {
        statsBuilder->beginSubGraphScope(factory->querySubgraphId());
        updateEdgeStats(statsBuilder);
        recordRun(*statsBuilder, run);
        statsBuilder->endScope();
    } else
        updateEdgeStats(nullptr);

    if (!isNothing(run) || !stats.isEmpty()) {
        if (collectFactoryStatistics)
            factory->addRun(run, stats);
        if (ctx)
            ctx->queryCodeContext()->queryContextLogger().addRun(activityId, run, stats);
    }
    for (const IActivityGraph *graph : childGraphs)
        graph->gatherStatistics(statsBuilder);
}

void CQuirnServerActivity::recordRun(IStatisticGatherer &gatherer, const ActivityFigures &run) const
{
    SharedStatistics all(stats.queryMapping());
    all.addRun(run, stats);
    gatherer.beginActivityScope(activityId);
    all.recordStatistics(gatherer, false);
    gatherer.endScope();
}

void CQuirnServerActivity::updateEdgeStats(IStatisticGatherer *statsBuilder) const
{
    addEdgeStats(statsBuilder, 0, numStarts, getTotalRowsProcessed(), 1);
}

void CQuirnServerActivity::addEdgeStats(IStatisticGatherer *statsBuilder, unsigned idx, unsigned starts, unsigned rows,
                                        unsigned numStrands) const
{
    if (statsBuilder) {
        statsBuilder->beginEdgeScope(activityId, idx);
        if (numStrands > 1)
            statsBuilder->addStatistic(StNumStrands, numStrands);
        if (starts) {
            statsBuilder->addStatistic(StNumRowsProcessed, rows);
            statsBuilder->addStatistic(StNumStarts, starts);
            statsBuilder->addStatistic(StNumStops, starts);
            statsBuilder->addStatistic(StNumSlaves, 1);
        }
        statsBuilder->endScope();
    }
    if (collectFactoryStatistics && (starts || rows))
        factory->noteRuns(idx, starts, rows);
}

// ---- The log -----------------------------------------------------------------------------------------------------

void CQuirnServerActivity::CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code,
                                   const char *prefix, const char *text) const
{
    if (ctx) {
        ctx->CTXLOGa(category, cat, code, prefix, text);
        return;
    }
    LogContextScope noContext(nullptr);
    logMessage(cat, code, "[%s] %s", prefix, text);
}

void CQuirnServerActivity::CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix,
                                      const char *format, va_list args) const
{
    if (ctx) {
        ctx->CTXLOGaeva(e, file, line, prefix, format, args);
        return;
    }
    StringBuffer text;
    text.appendFormat("[%s] ERROR", prefix);
    if (e)
        text.appendFormat(": %d", e->errorCode());
    if (file)
        text.appendFormat(": %s(%u) ", sanitizeSourceFile(file), line);
    if (e && !isBlind()) // the message may quote the request
        e->errorMessage(text.append(": "));
    if (format)
        appendLogText(*this, text.append(": "), format, args);
    LogContextScope noContext(nullptr);
    logMessage(MCoperatorProgress, 0, "%s", text.text());
}

void CQuirnServerActivity::CTXLOGl(LogItem *taken) const
{
    if (ctx)
        ctx->CTXLOGl(taken);
    else
        taken->Release();
}

StringBuffer &CQuirnServerActivity::getLogPrefix(StringBuffer &out) const
{
    if (ctx)
        ctx->getLogPrefix(out);
    return out.append('@').append(activityId);
}

bool CQuirnServerActivity::isIntercepted() const { return ctx && ctx->isIntercepted(); }

bool CQuirnServerActivity::isBlind() const { return ctx ? ctx->isBlind() : blindLogging.get(); }

unsigned CQuirnServerActivity::queryTraceLevel() const { return ctx ? ctx->queryTraceLevel() : unsigned(traceLevel); }

const char *CQuirnServerActivity::queryGlobalId() const { return ctx ? ctx->queryGlobalId() : nullptr; }

const char *CQuirnServerActivity::queryLocalId() const { return ctx ? ctx->queryLocalId() : nullptr; }

const char *CQuirnServerActivity::queryCallerId() const { return ctx ? ctx->queryCallerId() : nullptr; }

NameValueSet *CQuirnServerActivity::getClientHeaders() const { return ctx ? ctx->getClientHeaders() : nullptr; }

bool CQuirnServerActivity::collectingDetailedStatistics() const { return ctx && ctx->collectingDetailedStatistics(); }

void CQuirnServerActivity::setActiveSpan(ISpan *span) const
{
    if (ctx)
        ctx->setActiveSpan(span);
}

// Spans belong to a run, so these functions need its context

ISpan *CQuirnServerActivity::queryActiveSpan() const
{
    REQUIRE(ctx);
    return ctx->queryActiveSpan();
}

NameValueSet *CQuirnServerActivity::getSpanContext() const
{
    REQUIRE(ctx);
    return ctx->getSpanContext();
}

void CQuirnServerActivity::setSpanAttribute(const char *name, const char *value) const
{
    REQUIRE(ctx);
    ctx->setSpanAttribute(name, value);
}

void CQuirnServerActivity::setSpanAttribute(const char *name, uint64_t value) const
{
    REQUIRE(ctx);
    ctx->setSpanAttribute(name, value);
}
