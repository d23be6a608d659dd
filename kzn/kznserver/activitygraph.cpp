/*
 * Builds a graph of activities from its definition, joins them by their edges and runs the sinks,
 * which are the activities that execution starts from. Sinks run one after another, in parallel,
 * or on threads kept between runs, depending on the mode and the number of sinks. Rows that a run
 * leaves in the graph's results are handed to the caller, or read by it, before a reset clears
 * them. The first failure is stored in shared state, where the other threads can see it, and stays
 * there until the next run is prepared. Creation must come before any run, and a loop body is
 * prepared, executed and finished in that order.
 */
#include "kzn/kznserver/activitygraph.h"
#include "kzn/kzn/errors.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/keepgoing.h"
#include "platform/threads/parallel.h"
#include "platform/threads/semaphore.h"

// ---- Cheap sinks, one after another ------------------------------------------------------------------------------

void CSequentialSinkSet::execute(unsigned parentExtractSize, const byte *parentExtract)
{
    for (IQuirnServerActivity *sink : subsinks)
        sink->execute(parentExtractSize, parentExtract);
}

void CSequentialSinkSet::connectInputStreams(bool consumerOrdered)
{
    for (IQuirnServerActivity *sink : subsinks)
        sink->connectInputStreams(consumerOrdered);
}

void CSequentialSinkSet::stop()
{
    for (IQuirnServerActivity *sink : subsinks)
        sink->stop();
}

void CSequentialSinkSet::abort()
{
    for (IQuirnServerActivity *sink : subsinks)
        sink->abort();
}

void CSequentialSinkSet::reset()
{
    for (IQuirnServerActivity *sink : subsinks)
        sink->reset();
}

IFinalQuirnInput *CSequentialSinkSet::querySelectOutput(unsigned id)
{
    // The first sink that knows the id wins, so the order of the sinks decides if two of them
    // would answer.
    for (IQuirnServerActivity *sink : subsinks)
        if (IFinalQuirnInput *output = sink->querySelectOutput(id))
            return output;
    return nullptr;
}

// ---- Making and wiring -------------------------------------------------------------------------------------------

CActivityGraph::CActivityGraph(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                               IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition,
                               IProbeManager *probeManager)
    : ctx(ctx), graphName(graphName ? graphName : ""), graphDefinition(graphDefinition), probeManager(probeManager),
      parentActivity(parentActivity),
      id(graphDefinition.getLibraryGraphId() ? graphDefinition.getLibraryGraphId() : id),
      sinkMode(parentActivity ? parentActivity->queryFactory()->getSinkMode() : ctx.queryOptions().sinkMode)
{
}

CActivityGraph::~CActivityGraph()
{
    if (!probeManager)
        return;
    // The list is filled while the activities and probes still exist, because members are
    // destroyed only after this body has ended.
    for (IQuirnServerActivity *activity : activities)
        debugged.append(activity);
    probeManager->deleteGraph(&debugged, &probes);
}

CActivityGraph::OwnContext::OwnContext(IQuirnAgentContext &ctx, CActivityGraph &graph)
    : forActivities(ctx, forCode), forCode(forActivities, graph)
{
    // The two contexts refer to each other: forActivities received a reference to forCode before
    // that was constructed. The code context of the query is therefore set here, when both exist.
    forCode.set(ctx.queryCodeContext());
}

CActivityGraph::OwnContext &CActivityGraph::useOwnContext()
{
    ownContext = std::make_unique<OwnContext>(ctx, *this);
    return *ownContext;
}

void CActivityGraph::createGraph()
{
    // With several instances, activities must reach the results of their own instance, so they get
    // a context that belongs to this graph instead of the shared one.
    IQuirnAgentContext &activityContext = graphDefinition.isMultiInstance() ? useOwnContext().forActivities : ctx;
    unsigned num = graphDefinition.ordinality();
    activities.reserve(num);
    if (probeManager)
        debugged.reserve(num);
    // Activity i is made from definition item i. Edges, sinks and dependencies are given as
    // positions and rely on this match.
    for (unsigned i = 0; i < num; ++i)
        activities.append(graphDefinition.serverItem(i).createActivity(&activityContext, probeManager.get()));
    const ActivityArray::Plan &plan = graphDefinition.queryPlan();
    for (const ActivityArray::Edge &edge : plan.edges) {
        // For a dependency, targetIdx counts the target's dependencies, while for other edges it
        // is the number of the target's input.
        if (edge.isDependency)
            connectDependency(edge);
        else
            connectInput(edge.target, edge.targetIdx, edge.source, edge.sourceIdx, 0);
    }
    for (unsigned position : plan.sinks)
        sinks.append(activities.item(position));
    // The probe manager is told of the sinks before cheap ones are joined, so it sees the real
    // activities and not the set that replaces them.
    if (probeManager)
        for (IQuirnServerActivity *sink : sinks)
            probeManager->noteSink(sink);
    // This relies on the order of the enumerators: Automatic and those after it join cheap sinks,
    // and those before it leave the sinks as they are.
    if (sinkMode >= SinkMode::Automatic)
        joinCheapSinks();
    // Streams are connected last, when each input has been set by the loop over the edges. A
    // joined set passes the call on to its own sinks.
    for (IQuirnServerActivity *sink : sinks)
        sink->connectInputStreams(true);
}

void CActivityGraph::joinCheapSinks()
{
    constexpr auto worthAThread = worthStartingEarly | QuirnSourceCharacteristics::isLongWork;
    UnownedArrayOf<IQuirnServerActivity> cheap;
    // Starts as true and is cleared by the first sink that is worth a thread. A sink that asks
    // agents does not clear it, although it is kept out of the joined set.
    areProbablyQuick = true;
    for (IQuirnServerActivity *sink : sinks) {
        const QuirnSourceCharacteristics kind = sink->getSourceCharacteristics();
        areProbablyQuick &= !hasAny(kind, worthAThread);
        if (!hasAny(kind, worthAThread | QuirnSourceCharacteristics::asksAgents))
            cheap.append(sink);
    }
    // Joining a single sink would gain nothing. areProbablyQuick has been worked out by now and
    // stays valid on this path.
    if (cheap.length() < 2)
        return;
    cheapSinks.take(new CSequentialSinkSet(cheap));
    // The set takes the place of its first member and the other members are removed, so the loop
    // below begins at 1. With sinks A, B, C, D, of which B and D are cheap, the list becomes A,
    // set, C.
    sinks.replace(cheapSinks.get(), sinks.find(cheap.item(0)));
    for (unsigned i = 1; i < cheap.length(); ++i)
        sinks.removeItem(cheap.item(i));
}

void CActivityGraph::connectDependency(const ActivityArray::Edge &edge)
{
    const auto &dependency = graphDefinition.serverItem(edge.target).queryDependencies()[edge.targetIdx];
    IQuirnServerActivity *source = activities.item(edge.source), *target = activities.item(edge.target);
    target->addDependency(*source, edge.sourceIdx, dependency.controlId);
    if (probeManager)
        probeManager->noteDependency(source, edge.sourceIdx, dependency.controlId, dependency.edgeId.get(), target);
}

void CActivityGraph::connectInput(unsigned target, unsigned targetIdx, unsigned source, unsigned sourceIdx,
                                  unsigned iteration)
{
    IQuirnServerActivity *from = activities.item(source);
    IQuirnServerActivity *to = activities.item(target);
    IFinalQuirnInput *output = from->queryOutput(sourceIdx);
    // The target reads through the probe instead of the output itself, so the probe has to be made
    // before setInput is called.
    if (probeManager)
        output = probeOutput(probeManager.get(), probes, output, from, to, sourceIdx, targetIdx, iteration);
    to->setInput(targetIdx, sourceIdx, output);
}

IFinalQuirnInput *probeOutput(IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes, IFinalQuirnInput *output,
                              IQuirnServerActivity *source, IQuirnServerActivity *target, unsigned sourceIdx,
                              unsigned targetIdx, unsigned iteration)
{
    if (!probeManager)
        return output;
    IQuirnProbe *probe = probeManager->createProbe(output, source, target, sourceIdx, targetIdx, iteration);
    // The array holds a reference of its own, which keeps the probe alive while the target reads
    // from it.
    probes.append(linked(probe));
    // A cast to a reference throws if the probe cannot serve as a final input, so a null pointer
    // never reaches the target.
    return &dynamic_cast<IFinalQuirnInput &>(probe->queryInput());
}

void CActivityGraph::onCreate(IHVundArg *colocalParent)
{
    for (IQuirnServerActivity *activity : activities)
        if (activity)
            activity->onCreate(colocalParent);
}

// ---- Running the sinks -------------------------------------------------------------------------------------------

void CActivityGraph::doExecute(unsigned parentExtractSize, const byte *parentExtract)
{
    // A probe manager forces one sink at a time, whatever the mode. The test for at most one sink
    // also covers an empty graph, for which runPersistent would compute 0 - 1 as the number of its
    // last sink.
    bool inOrder = sinks.length() <= 1 || probeManager || graphDefinition.isSequential();
    switch (inOrder ? SinkMode::Sequential : sinkMode) {
    case SinkMode::Sequential:
        for (IQuirnServerActivity *sink : sinks)
            sink->execute(parentExtractSize, parentExtract);
        break;
    case SinkMode::Parallel:
    case SinkMode::Automatic:
    case SinkMode::AutomaticParallel:
        runParallel(parentExtractSize, parentExtract);
        break;
    case SinkMode::ParallelPersistent:
    case SinkMode::AutomaticPersistent:
        runPersistent(parentExtractSize, parentExtract);
        break;
    default:
        throwInternalError();
    }
    // Reports a failure that the context has recorded without a sink having thrown it here.
    ctx.throwPendingException();
}

void CActivityGraph::executeSink(IQuirnServerActivity &sink, unsigned parentExtractSize, const byte *parentExtract)
{
    try {
        sink.execute(parentExtractSize, parentExtract);
    } catch (...) {
        // The failure is noted before it is thrown on, so that sinks on other threads can find it
        // through checkAbort. detach hands this reference to whoever catches the exception.
        Owned<IException> failure(takeCaught());
        noteException(failure.get());
        throw failure.detach();
    }
}

/// Runs sinks one after another until they have taken long, and returns how many it has run. Waking a thread for each
/// would cost more processor time than a usual lookup.
unsigned CActivityGraph::runQuick(unsigned parentExtractSize, const byte *parentExtract)
{
    constexpr uint64_t longNs = 1000000;
    const uint64_t begun = cycleCount();
    unsigned done = 0;
    // The time is checked only between sinks, so a slow one is not interrupted. If each takes 0.4
    // ms, sinks begin at 0, 0.4 and 0.8 ms, and the check at 1.2 ms ends the loop with 3 done.
    while (done < sinks.length() && cyclesToNs(cycleCount() - begun) < longNs)
        executeSink(*sinks.item(done++), parentExtractSize, parentExtract);
    return done;
}

void CActivityGraph::runParallel(unsigned parentExtractSize, const byte *parentExtract)
{
    // Only the Automatic mode tries sinks on the calling thread first; the other modes that come
    // here go parallel at once.
    const bool mayBeQuick = sinkMode == SinkMode::Automatic && areProbablyQuick;
    const unsigned done = mayBeQuick ? runQuick(parentExtractSize, parentExtract) : 0, left = sinks.length() - done;
    // Indexes are shifted past the sinks that have already run. With 8 sinks and 3 done, i goes
    // from 0 to 4 and selects sinks 3 to 7.
    inParallel(left, left, [&](unsigned i) { executeSink(*sinks.item(done + i), parentExtractSize, parentExtract); });
}

/// Runs the last sink on the calling thread, and each other sink on a thread of its own. All threads are joined before
/// this returns, even after a failure, because they use the caller's extract.
void CActivityGraph::runPersistent(unsigned parentExtractSize, const byte *parentExtract)
{
    unsigned last = sinks.length() - 1;
    // Thread i belongs to sink i. The threads are created in the first run and found again in
    // later ones, when this loop has nothing to do.
    while (threads.length() < last)
        threads.append(new SinkThread(*this, *sinks.item(threads.length())));

    std::exception_ptr foreign; // the first exception that is not an IException
    auto guarded = [&](auto step) {
        try {
            step();
        } catch (IException *e) {
            // Takes over the reference that came with the exception and releases it at the end of
            // this block. noteException keeps a link of its own if it stores the failure.
            Owned<IException> noted(e);
            noteException(e);
        } catch (...) {
            if (!foreign)
                foreign = std::current_exception();
            // A foreign exception is noted in its converted form too, because checkAbort can only
            // throw an IException to the other sinks.
            noteException(Owned<IException>(takeCaught()).get());
        }
    };
    guarded([&] {
        for (SinkThread *thread : threads)
            thread->start(parentExtractSize, parentExtract);
        // Calls the sink directly rather than through executeSink, since guarded already notes a
        // failure.
        sinks.item(last)->execute(parentExtractSize, parentExtract);
    });
    // Each join has its own guard, so one that throws does not keep the remaining threads from
    // being joined. Their failures were noted in executeSink, and noting them again changes
    // nothing.
    for (SinkThread *thread : threads)
        guarded([&] { thread->join(); });
    // A foreign exception goes to the caller with its original type. Otherwise checkAbort throws
    // the first failure noted, if there is one.
    if (foreign)
        std::rethrow_exception(foreign);
    checkAbort();
}

void CActivityGraph::abort()
{
    for (IQuirnServerActivity *sink : sinks)
        sink->abort();
}

void CActivityGraph::reset()
{
    // After a successful executeOutput with restartable activities, the sink has been left
    // started. It is the only sink, as findOutput demands, and the exchange makes sure that it is
    // stopped once.
    if (std::exchange(isReady, false))
        sinks.item(0)->stop();
    for (IQuirnServerActivity *sink : sinks)
        sink->reset();
    results.clear(); // readers may use them until they are reset
}

void CActivityGraph::noteException(IException *e)
{
    {
        // The lock covers only the storing. If it were still held while the debugger stops this
        // thread, other threads would block in checkAbort.
        LockScope block(eCrit);
        // Later failures are dropped, often being mere consequences of the first, and they do not
        // reach the debugger either.
        if (exception)
            return;
        exception.set(e);
        hasFailed.store(true, std::memory_order_release);
    }
    if (IDebuggableContext *debugger = ctx.queryDebugContext()) // may stop this thread at a breakpoint
        debugger->checkBreakpoint(DebugStateException, nullptr, nullptr);
}

void CActivityGraph::checkAbort()
{
    // Running sinks can call this often, so the usual case costs one atomic read and no lock.
    if (!hasFailed.load(std::memory_order_acquire))
        return;
    LockScope block(eCrit);
    if (exception)
        throw exception.getLink();
}

// ---- The kinds of runs -------------------------------------------------------------------------------------------

void CActivityGraph::execute()
{
    // A top-level run has no parent row, hence the empty extract. Nothing is reset afterwards, so
    // the results stay available.
    beforeExecute();
    doExecute(0, nullptr);
}

/// Call this in a catch block. Returns true if the consumer has enough rows, so that nothing has failed.
static bool isUnwanted()
{
    try {
        throw;
    } catch (IException *e) { // still owned by the caller
        return dynamic_cast<InterruptedSemaphoreException *>(e);
    } catch (...) {
        return false;
    }
}

IOxtGraphResults *CActivityGraph::evaluate(unsigned parentExtractSize, const byte *parentExtract)
{
    LockScope block(evaluateCrit);
    beforeExecute();
    Owned<CGraphResults> made;
    try {
        doExecute(parentExtractSize, parentExtract);
        made.take(results.takeAll());
    } catch (...) {
        if (!isUnwanted())
            DBGLOG("Exception thrown in child query - cleaning up");
        abort(); // sinks that did not run may share an input with the sink that failed
        try {
            reset();
        } catch (...) { // the first failure is the one to report
            logCaught("Cleaning up after a child query failed");
        }
        results.clear();
        throw;
    }
    reset();
    return made.detach();
}

void CActivityGraph::beforeExecute()
{
    if (ownContext)
        ownContext->forActivities.forgetAbort();
    if (hasFailed.load(std::memory_order_acquire)) { // an earlier run has failed, and its failure was caught
        LockScope block(eCrit);
        exception.clear();
        hasFailed.store(false, std::memory_order_release);
    }
}

CGraphResults &CActivityGraph::execute(unsigned parentExtractSize, const byte *parentExtract)
{
    doExecute(parentExtractSize, parentExtract);
    return results;
}

/// Iterations follow each other quickly, so the sink does not store a result of which the loop takes the rows at once.
/// Most iterations do not even stop, reset and start the activities again.
bool CActivityGraph::executeOutput(unsigned outputId, unsigned parentExtractSize, const byte *parentExtract,
                                   RowCollector &rows)
{
    if (!std::exchange(isOutputKnown, true))
        findOutput(outputId);
    if (!output)
        return false;
    if (std::exchange(isReady, false))
        for (IQuirnServerActivity *activity : restarted)
            activity->restart(parentExtract);
    else
        output->start(parentExtractSize, parentExtract, false);
    output->readInput(rows);
    ctx.throwPendingException();
    isReady = restarted.length();
    return true;
}

void CActivityGraph::findOutput(unsigned outputId)
{
    if (probeManager || sinks.length() != 1)
        return;
    IQuirnServerActivity *sink = sinks.item(0);
    if (!sink->canRestart() || !sink->querySelectOutput(outputId))
        return;
    output = sink;
    restarted.reserve(activities.length());
    if (!listRestarted(*sink))
        restarted.clear();
}

bool CActivityGraph::listRestarted(IQuirnServerActivity &activity)
{
    restarted.append(&activity);
    bool canAll = activity.canRestart();
    for (unsigned i = 0; IFinalQuirnInput *input = canAll ? activity.queryInput(i) : nullptr; ++i)
        canAll = listRestarted(*input->queryActivity());
    return canAll;
}

void CActivityGraph::executeGraphLoop(unsigned parentExtractSize, const byte *parentExtract)
{
    doExecute(parentExtractSize, parentExtract);
}

void CActivityGraph::afterExecute()
{
    if (isReady)
        return results.clear();
    for (IQuirnServerActivity *sink : sinks)
        sink->stop();
    if (IDebuggableContext *debugger = ctx.queryDebugContext()) {
        try {
            debugger->checkBreakpoint(DebugStateGraphFinished, nullptr, nullptr);
        } catch (...) {
            reset();
            throw;
        }
    }
    reset();
}

IFinalQuirnInput *CActivityGraph::selectOutput(unsigned outputId)
{
    for (IQuirnServerActivity *sink : sinks)
        if (IFinalQuirnInput *output = sink->querySelectOutput(outputId))
            return output;
    throwErrorf(errorGraphResult, "This library or loop has no GraphOutput(..., %u)", outputId);
}

/// Leaves out sinks that other activities of the graph depend on, because those activities run them.
void CActivityGraph::listUnusedSinks(const UnownedArrayOf<IFinalQuirnInput> &readOutputs,
                                     UnownedArrayOf<IEngineRowStream> &unused)
{
    std::vector<bool> isRunByOthers(activities.length());
    for (unsigned i = 0; i < activities.length(); ++i)
        for (const auto &dependency : graphDefinition.serverItem(i).queryDependencies())
            isRunByOthers[dependency.source] = true;
    for (unsigned i = 0; i < activities.length(); ++i) {
        IQuirnServerActivity *activity = activities.item(i);
        if (graphDefinition.serverItem(i).isSink() && !isRunByOthers[i] &&
            !readOutputs.contains(dynamic_cast<IFinalQuirnInput *>(activity)))
            unused.append(&dynamic_cast<IEngineRowStream &>(*activity));
    }
}

IFinalQuirnInput *CActivityGraph::startOutput(unsigned outputId, unsigned parentExtractSize, const byte *parentExtract,
                                              bool paused)
{
    IFinalQuirnInput *output = selectOutput(outputId);
    output->start(parentExtractSize, parentExtract, paused);
    return output;
}

bool CActivityGraph::querySetInputResult(unsigned resultId, unsigned sourceIdx, IFinalQuirnInput *borrowed)
{
    for (IQuirnServerActivity *activity : activities)
        if (activity->querySetStreamInput(resultId, sourceIdx, borrowed))
            return true;
    return false;
}

// ---- Results -----------------------------------------------------------------------------------------------------

void CActivityGraph::getLinkedResult(unsigned &count, const byte **&rows, unsigned resultId)
{
    results.getLinkedResult(count, rows, resultId);
}

void CActivityGraph::getDictionaryResult(unsigned &count, const byte **&rows, unsigned resultId)
{
    results.getDictionaryResult(count, rows, resultId);
}

const void *CActivityGraph::getLinkedRowResult(unsigned resultId) { return results.getLinkedRowResult(resultId); }

void CActivityGraph::setGraphLoopResult(unsigned resultId, std::unique_ptr<CGraphResult> result)
{
    graphLoopResults.setResult(resultId, std::move(result));
}

void CActivityGraph::clearGraphLoopResults() { graphLoopResults.clear(); }

// ---- Reports -----------------------------------------------------------------------------------------------------

void CActivityGraph::gatherStatistics(IStatisticGatherer *statsBuilder) const
{
    bool isNested = id && statsBuilder && parentActivity;
    if (isNested) {
        statsBuilder->beginSubGraphScope(parentActivity->querySubgraphId());
        statsBuilder->beginActivityScope(parentActivity->queryId());
        statsBuilder->beginChildGraphScope(id);
    }
    for (IQuirnServerActivity *activity : activities)
        activity->gatherStatistics(statsBuilder);
    if (isNested) {
        statsBuilder->endScope();
        statsBuilder->endScope();
        statsBuilder->endScope();
    }
}

void CActivityGraph::getProbeResponse(IPropertyTree *query)
{
    if (probeManager)
        probeManager->getProbeResponse(query);
}

// ---- What only iterations do -------------------------------------------------------------------------------------

IQuirnServerChildGraph *CActivityGraph::createGraphLoopInstance(IQuirnAgentContext *, unsigned, unsigned, const byte *)
{
    throwInternalError();
}

void CActivityGraph::gatherIterationUsage(IQuirnServerLoopResultProcessor &) { throwInternalError(); }

void CActivityGraph::associateIterationOutputs(IQuirnServerLoopResultProcessor &) { throwInternalError(); }
