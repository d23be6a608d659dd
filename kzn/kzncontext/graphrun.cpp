// Runs the graphs of the context's query, one after another.

#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/querycontext.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/core/caught.h"
#include "platform/core/keptfailure.h"
#include "platform/observe/monitor.h"
#include "platform/observe/span.h"
#include "platform/tree/config.h"
#include "platform/workunit/workunit.h"

#include <optional>

constexpr unsigned allReadings = 0xffff;

// ---- One graph -----------------------------------------------------------------------------------------------------

void CQuirnContextBase::executeGraph(const char *name, bool realVund, unsigned parentExtractSize, const void *)
{
    REQUIRE(parentExtractSize == 0);
    // Such a graph is handed over whole. It returns before the lock, the measurements and the
    // cleanup below, which concern only graphs that run in this context.
    if (realVund) {
        if (!workUnit)
            throwInternalError();
        Owned<IPropertyTree> config(getComponentConfig());
        executeVundGraph(name, *workUnit, config.get());
        return;
    }

    // With parallel workflow, several threads may get here, but `graph`, `probeManager` and
    // `graphStats` exist once per context. The lock is held until the function returns, cleanup
    // included, so these graphs take turns.
    std::optional<LockScope<BriefMutex>> turn;
    if (options.parallelWorkflow)
        turn.emplace(graphTurn);
    Owned<ISpan> span;
    if (ISpan *ofRequest = queryActiveSpan(); ofRequest->isRecording())
        span.take(ofRequest->createChild(name));
    // Without a workunit to write to, nothing is measured.
    const bool isMeasured = workUnit || statsWu;
    const ProcessInfo startProcessInfo(isMeasured ? allReadings : 0);
    const uint64_t graphStartCycles = isMeasured ? cycleCount() : 0;
    const uint64_t startTimeStamp = isMeasured ? getTimeStampNowValue() : 0;

    // Becomes true only when startGraph has returned. If it fails earlier, for instance in
    // lookupGraph, the graph has not executed, and releasing it is enough.
    bool started = false;
    auto cleanUp = [&] {
        try {
            if (started)
                endGraph(startProcessInfo, startTimeStamp, graphStartCycles, true);
            else
                releaseGraph();
        } catch (...) {
            // A failure during the cleanup is only logged, so that the caller learns of the one
            // that ended the graph.
            const Owned<IException> second(takeCaught());
            logOperatorException(second.get(), nullptr, 0, "While cleaning up");
        }
        forgetFailure();
        CTXLOG("Done cleaning up");
    };
    try {
        beginGraph();
        startGraph(name);
        started = true;
        graph->execute();
    } catch (IException *e) {
        if (e->errorAudience() == MSGAUD_operator) {
            logException(e, "Exception thrown in query - cleaning up");
        } else {
            CTXLOG("Exception thrown in query - cleaning up: %d: %s", e->errorCode(), messageOf(*e).c_str());
        }
        // Whatever cleanUp caught is finished when it returns, so `throw` passes on the graph's
        // own exception.
        cleanUp();
        throw;
    } catch (const std::exception &e) { // the query's own code may throw it
        // Callers get an IException in this case too, as takeCaught converts the standard
        // exception.
        Owned<IException> failure(takeCaught());
        CTXLOG("Exception thrown in query - cleaning up: %d: %s", failure->errorCode(), e.what());
        cleanUp();
        throw failure.detach();
    } catch (...) {
        CTXLOG("Exception thrown in query - cleaning up");
        cleanUp();
        throw;
    }
    // This is outside the try block, so a failure here does not start cleanUp as well. endGraph
    // has tried each of its steps by the time it throws.
    endGraph(startProcessInfo, startTimeStamp, graphStartCycles, false);
}

void CQuirnContextBase::startGraph(const char *name)
{
    if (debugContext)
        probeManager.take(createDebugManager(debugContext.get(), name));
    noteDebugState(DebugStateGraphCreate, name);
    graph.take(factory->lookupGraph(this, name, probeManager.get(), nullptr));
    // Publishes the graph to other threads, which read it in getWorkflowId without a lock.
    runningGraph.store(graph.get(), std::memory_order_release);
    graph->onCreate(nullptr);
    noteDebugState(DebugStateGraphStart, name);

    // The run's own workunit is preferred to `statsWu`. If there is neither, `graphStats` stays
    // null, and releaseGraph passes on a null gatherer.
    if (const IConstWorkUnit *target = workUnit ? workUnit.get() : statsWu.get()) {
        bool merge = !workUnit; // the statistics of many runs are merged
        graphStats.take(target->createGraphStats(graph->queryName(), queryStatisticsComponentType(),
                                                 queryStatisticsComponentName(), graph->queryWorkflowId(), 0, merge));
    }
}

void CQuirnContextBase::endGraph(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp,
                                 uint64_t graphStartCycles, bool aborting)
{
    if (!graph)
        return;
    // A graph must not be released while it runs, so each step is carried out, even if earlier ones have failed.
    KeptFailure failure;
    // Runs one step and keeps its exception for throwIfAny. If abort throws, for example, the
    // statistics are still written and the graph is still reset and released.
    auto step = [&failure](auto work) {
        try {
            work();
        } catch (...) {
            failure.keepCurrent();
        }
    };
    step([&] { noteDebugState(aborting ? DebugStateGraphAbort : DebugStateGraphEnd, graph->queryName()); });
    if (aborting)
        step([&] { graph->abort(); });
    // The statistics need the graph's name and workflow id, so they are written before
    // releaseGraph empties `graph`.
    step([&] { writeGraphStatistics(startProcessInfo, startTimeStamp, graphStartCycles); });
    step([&] { graph->reset(); });
    step([&] { releaseGraph(); });
    // releaseGraph still gathers into this object, so it is cleared only now.
    graphStats.clear();
    failure.throwIfAny();
}

void CQuirnContextBase::releaseGraph()
{
    // Moving the reference out empties the member at once, even if a later line throws.
    Owned<IActivityGraph> ended(std::move(graph));
    runningGraph.store(nullptr, std::memory_order_release);
    childGraphs.clear();
    if (!ended)
        return;
    // Another thread may have loaded the pointer in getWorkflowId just before it was cleared. The
    // extra reference keeps the graph alive for it.
    if (options.parallelWorkflow)
        endedGraphs.append(ended.getLink());
    ended->gatherStatistics(graphStats ? graphStats->queryGatherer() : nullptr);
}

void CQuirnContextBase::writeGraphStatistics(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp,
                                             uint64_t graphStartCycles)
{
    Owned<IWorkUnit> wu(lockStatsTarget());
    if (!wu)
        return;
    const uint64_t elapsedNs = cyclesToNs(cycleCount() - graphStartCycles);
    const ProcessInfo used = ProcessInfo(allReadings) - startProcessInfo;
    const char *name = graph->queryName();
    StringBuffer scope, label;
    // Graph "graph1" of workflow item 2 gets the scope "w2:graph1".
    scope.appendFormat("w%u:%s", graph->queryWorkflowId(), name);
    formatGraphTimerLabel(label, name);

    wu->setStatistic(queryStatisticsComponentType(), queryStatisticsComponentName(), ScopeGraph, scope.text(),
                     StWhenStarted, nullptr, startTimeStamp, 1, 0, StatsMergeAppend);
    addTimeStamp(wu.get(), ScopeGraph, name, StWhenFinished, graph->queryWorkflowId());
    const std::pair<StatisticKind, uint64_t> figures[] = {
        {StTimeElapsed, elapsedNs},         {StTimeUser, used.userNs},
        {StTimeSystem, used.systemNs},      {StNumContextSwitches, used.contextSwitches},
        {StSizeMemory, used.residentBytes}, {StSizePeakMemory, used.peakResidentBytes}};
    for (auto [kind, value] : figures)
        updateWorkunitStat(wu.get(), ScopeGraph, scope.text(), kind, label.text(), value);
}

void CQuirnContextBase::noteDebugState(DebugState state, const void *extra)
{
    if (debugContext)
        debugContext->checkBreakpoint(state, nullptr, extra);
}

unsigned CQuirnContextBase::getWorkflowId() const
{
    // The pointer is loaded once, so the test and the call see the same graph even if it ends in
    // between. 0 means that no graph is running.
    IActivityGraph *running = runningGraph.load(std::memory_order_acquire);
    return running ? running->queryWorkflowId() : 0;
}

unsigned CQuirnContextBase::getGraphLoopCounter() const { return 0; }

// ---- Graphs of its activities --------------------------------------------------------------------------------------

void CQuirnContextBase::noteChildGraph(unsigned id, IActivityGraph *childGraph)
{
    childGraphs.setValue(id, childGraph);
}

IActivityGraph *CQuirnContextBase::queryChildGraph(unsigned id)
{
    IActivityGraph *childGraph = id ? childGraphs.getValue(id) : graph.get();
    REQUIRE(childGraph);
    return childGraph;
}

IOxtGraphResults *CQuirnContextBase::resolveLocalQuery(int64_t id)
{
    return queryChildGraph(unsigned(id))->queryLocalGraph();
}

IVundChildGraph *CQuirnContextBase::resolveChildQuery(int64_t activityId, IHVundArg *)
{
    // Tested here so that a wrong id gives the query's author a readable error instead of a failed
    // REQUIRE in queryChildGraph.
    if (!childGraphs.getValue(unsigned(activityId))) // nor can a graph wait for itself
        throwErrorf(errorEdge, "There is no child query %lld: resolveChildQuery takes the id of a ChildQuery",
                    (long long)activityId);
    return linked(queryChildGraph(unsigned(activityId))->queryChildGraph());
}

IActivityGraph *CQuirnContextBase::getLibraryGraph(const LibraryCallFactoryExtra &extra,
                                                   IQuirnServerActivity *parentActivity)
{
    Linked<IQueryFactory> query(&parentActivity->queryFactory()->queryQueryFactory()); // may be a library itself
    const char *name = extra.embeddedGraphName.get();
    // An embedded library is a graph of the calling activity's own query. Any other has to be
    // looked up by name and interface hash, and must not be suspended.
    if (!extra.embedded) {
        query.take(query->lookupLibrary(extra.libraryName.get(), extra.interfaceHash));
        query->checkSuspended();
        parentActivity->noteLibrary(query.get());
        name = libraryGraphName;
    }
    Owned<IActivityGraph> made(query->lookupGraph(this, name, probeManager.get(), parentActivity));
    // Only graphs from a query other than the context's get a sequence of their own.
    // findOnceSequence relies on the library being in `loadedLibraries` by now.
    if (query.get() != factory)
        made->setLibrary(query->queryQueryName(), findOnceSequence(*query));
    return made.detach();
}

void CQuirnContextBase::noteLibrary(IQueryFactory *library)
{
    LockScope block(contextCrit);
    // Each library is entered once, and entries are only appended here, so its place, and the
    // sequence derived from it, stays the same.
    if (!loadedLibraries.contains(library))
        loadedLibraries.append(linked(library));
}

/// The libraries of a run have the sequences below ResultSequenceOnce.
unsigned CQuirnContextBase::findOnceSequence(IQueryFactory &library)
{
    LockScope block(contextCrit);
    // The first library, at place 0, gets ResultSequenceOnce - 1, and the third, at place 2, gets
    // ResultSequenceOnce - 3.
    return unsigned(ResultSequenceOnce) - 1 - loadedLibraries.find(&library);
}

const IQueryFactory *CQuirnContextBase::queryLibrary(unsigned onceSequence) const
{
    // Reverses findOnceSequence. ResultSequenceOnce itself wraps around to the largest unsigned
    // value, which is no valid place, so the result is null.
    const unsigned place = unsigned(ResultSequenceOnce) - 1 - onceSequence;
    return place < loadedLibraries.ordinality() ? loadedLibraries.item(place) : nullptr;
}
