/*
 * Runs one workunit on a worker thread, from opening it to writing its outcome back. The thread
 * enters through threadmain; run opens the workunit from the store or from a program, builds its
 * query and passes both to doMain. There the workunit is admitted, processed and counted, and a
 * failure is written to the workunit instead of being thrown further. A failure before doMain is
 * reported as well, but then thrown on. init must come first, because the later steps read the id
 * and the start time from the worker.
 */
#include "kzn/kznlistener/workunitworker.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznlistener/queryclass.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznqueue/ondemand.h"
#include "platform/index/keycache.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/blindlog.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/span.h"
#include "platform/threads/cpu.h"
#include "platform/threads/thread.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

namespace {

/// Lists the workunit among those that this process runs.
class RunningNote
{
public:
    RunningNote(IQuirnPilkHelper *pilk, const char *wuid) : pilk(pilk), wuid(wuid)
    {
        if (pilk)
            pilk->noteWorkunitRunning(wuid, true);
    }
    ~RunningNote()
    {
        if (!pilk)
            return;
        // An exception that leaves a destructor ends the process, so a failure to reach the store
        // is only logged.
        try {
            pilk->noteWorkunitRunning(wuid, false);
        } catch (...) {
            logCaught("Could not record that a workunit has ended");
        }
    }
    // A copy would report the end of the workunit a second time.
    RunningNote(const RunningNote &) = delete;
    RunningNote &operator=(const RunningNote &) = delete;

private:
    IQuirnPilkHelper *const pilk; // null: the query is not in the store
    // Borrowed: the text must outlive the note, because the destructor passes it on again.
    const char *const wuid;
};

// Accepts null for a workunit that could not be opened. The span then gets no headers, but the
// failure is still logged under a span that carries the id.
ISpan *createRunSpan(const IConstWorkUnit *workunit, const char *wuid)
{
    NameValueSet headers(true);
    Owned<IPropertyTree> options(workunit ? workunit->getTraceOptions() : nullptr);
    if (options) {
        Owned<IPTreeAttributeIterator> option(options->getAttributes());
        // Attribute names in a tree begin with "@", which is not part of the header name:
        // "@traceparent" becomes "traceparent".
        for (bool valid = option->first(); valid; valid = option->next())
            headers.set(option->queryName() + 1, option->queryValue());
    }
    ISpan *span = createServerSpan("run_workunit", &headers);
    span->setSpanAttribute("zorv.wuid", wuid);
    return span;
}

/// Tells all agents to release what they have loaded for the run.
void unloadOnAgents(hash64_t query, const char *wuid, const ContextLogger &logctx)
{
    // The outcome is settled by now, so a failure here must not keep run from cleaning up.
    try {
        sendUnloadMessage(query, wuid, logctx);
    } catch (...) {
        logCaught("Could not tell the agents that a workunit has ended");
    }
}

} // namespace

/// An item is only removed from its queue when its workunit reports the end of the run. If the process dies, the item
/// is found again.
void QuirnWorkUnitWorker::threadmain()
{
    // The reference moves into a local, so the item is released when this method ends, even by an
    // exception, and not only when the worker gets its next job.
    const Linked<IJobQueueItem> from = std::move(item);
    run(from.get());
}

/// Decides about a workunit whose earlier run never ended, usually because its process died. The workunit may have been
/// the reason.
bool QuirnWorkUnitWorker::mayRunAgain(IConstWorkUnit *workunit, unsigned timesTaken)
{
    // A workunit that has finished or is waiting stays as it is: run then returns without an
    // error.
    const WUState state = workunit->getState();
    if (state == WUStateCompleted || state == WUStateFailed || state == WUStateAborted || state == WUStateWait)
        return false;
    // The count includes the present attempt. At 2 and 3 the workunit starts again; at 4 it has
    // had its three runs, and the catch block in run writes this error to it.
    if (constexpr unsigned mostRuns = 3; timesTaken > mostRuns)
        throwErrorf(errorServerAborted,
                    "This workunit was started %u times and never finished. It is not started again", mostRuns);
    // The reset needs the writable form of the workunit, which is released at the end of this
    // statement, before the run begins.
    Owned<IWorkUnit>(workunit->lock())->resetWorkflow();
    return true;
}

void QuirnWorkUnitWorker::run(const IJobQueueItem *from)
{
    REQUIRE(!wuid.isEmpty());
    const char *id = wuid.get();
    Owned<IQuirnPilkHelper> pilk;
    Owned<IQueryDll> dll;
    Owned<IConstWorkUnit> workunit;
    // For "-sums" the program "sums" is opened and pilk stays null. For other ids the workunit
    // comes from the store and dll stays null.
    bool isProgram = *id == '-';
    if (isProgram) {
        dll.take(createExeQueryDll(id + 1));
        workunit.take(createLocalWorkUnit(dll->queryDll()));
    } else {
        pilk.take(connectToPilk(0));
        workunit.take(pilk->attachWorkunit(id));
    }

    JobNameScope jobName(id);
    StringContextLogger logctx(id);
    logctx.setActiveSpan(Owned<ISpan>(createRunSpan(workunit.get(), id)).get());
    Owned<IQueryFactory> query;
    {
        // Declared outside the try block, so that the note covers doMain too and is withdrawn on
        // return, on an exception and at the normal end. Nothing is noted if the workunit did not
        // open.
        RunningNote running(workunit ? pilk.get() : nullptr, id);
        try {
            // Tested inside the try block, so that a workunit that did not open is reported like
            // the other failures.
            if (!workunit)
                throwErrorf(errorPilk, "Failed to open workunit %s", id);
            if (from && from->getTimesTaken() > 1 && !mayRunAgain(workunit.get(), from->getTimesTaken()))
                return;
            checkWorkunitVersionConsistency(workunit.get());
            query.take(createServerQueryFactoryFromWu(workunit.get(), dll.get()));
            if (!query)
                throwErrorf(errorPilk, "Workunit %s has no query", id);
        } catch (...) {
            // Here doMain has not begun, so the failure must be reported before it leaves. detach
            // gives the reference to whoever catches it; otherwise failure would release the
            // exception while it is in flight.
            Owned<IException> failure(takeCaught());
            reportException(workunit.get(), failure.get(), logctx);
            throw failure.detach();
        }
        // A failed query does not throw out of this call, so the agents are told and the cache is
        // cleared after such a run too.
        doMain(workunit.get(), *query, logctx);
        unloadOnAgents(query->queryHash(), id, logctx);
        query.clear();
    }
    // The log gets a copy, which leaves the secrets out and the workunit's own tree unchanged.
    if (isProgram && traceLevel) {
        Owned<IPropertyTree> whole(workunit->getTree()), tree(copyPTreeWithoutSecrets(whole.get()));
        StringBuffer xml;
        DBGLOG("%s", toXML(tree.get(), xml).text());
    }
    clearKeyStoreCache(false);
}

void QuirnWorkUnitWorker::doMain(IConstWorkUnit *workunit, const IQueryFactory &query, ContextLogger &logctx)
{
    logctx.setBlind(workunit->getOptionBool("blindLogging", false) || blindLogging);
    int priority = query.queryOptions().priority;
    QuirnQueryStats &stats = queryStatsOf(priority);
    // Counted before admission, because noteQuery below also counts the end of a refused workunit.
    // An end without a beginning would make active() too low.
    stats.noteActive();
    combinedQueryStats.noteActive();
    QueryRunFigures figures;
    bool failed = true;
    try {
        admit(*workunit, logctx);
        process(workunit, query, logctx, figures);
        failed = false;
    } catch (...) {
        reportException(workunit, Owned<IException>(takeCaught()).get(), logctx);
    }
    // Milliseconds are rounded down: 2,700,000 ns count as 2 ms, and anything below 1,000,000 ns
    // as 0. The span gets the exact nanoseconds.
    uint64_t elapsedNs = nsTick() - startNs;
    unsigned elapsedMs = unsigned(elapsedNs / 1000000);
    stats.noteQuery(failed, elapsedMs);
    combinedQueryStats.noteQuery(failed, elapsedMs);
    query.noteQuery(startTime, failed, elapsedMs, figures.memused, figures.agentsReplyLen, 0);
    if (logctx.queryTraceLevel() && (logFullQueries || logctx.isIntercepted()))
        logCompletion(*workunit, priority, elapsedMs, figures, logctx);
    logctx.exportStatsToSpan(failed, elapsedNs, figures.memused, figures.agentsDuplicates, figures.agentsResends);
}

/// Refuses the workunit only if the listener is suspended. The number of active queries does not matter, because the
/// workunit has waited in a queue.
void QuirnWorkUnitWorker::admit(const IConstWorkUnit &workunit, const ContextLogger &logctx)
{
    if (listener.queryMsgSink()->getIsSuspended()) {
        Owned<IException> e(makeError(errorTooManyActiveQueries, "Too many active queries"));
        if (trapTooManyActiveQueries)
            logctx.logOperatorException(e.get(), __FILE__, __LINE__, nullptr);
        throw e.detach();
    }
    // The workunit's option replaces the default even when it is 0: with coresPerQuery 4 and
    // bindCores 0, the thread is left unbound.
    int bindCores = workunit.getOptionInt("bindCores", coresPerQuery);
    if (bindCores > 0)
        setThreadAffinity(bindCores, WorkerKind::workunit);
    else
        clearThreadAffinity(); // an earlier workunit may have bound the thread
    clearAffinityCpusCache();
}

void QuirnWorkUnitWorker::process(IConstWorkUnit *workunit, const IQueryFactory &query, const ContextLogger &logctx,
                                  QueryRunFigures &figures)
{
    Owned<IQuirnServerContext> run(query.createContext(workunit, logctx));
    run->watchHolding([sink = listener.queryMsgSink()](bool isHeld) {
        sink->noteHeld(isHeld);
        return true;
    });
    try {
        run->process();
        figures = figuresOf(*run);
    } catch (...) {
        // Both paths read the figures before done, so that a failed run still reports its memory
        // and its agents' replies.
        figures = figuresOf(*run);
        run->done(true);
        throw;
    }
    // Outside the try block, so that an exception from this call cannot lead to a second one with
    // true.
    run->done(false);
}

void QuirnWorkUnitWorker::reportException(IConstWorkUnit *workunit, IException *e, const ContextLogger &logctx)
{
    StringBuffer message;
    logOpenly(logctx, "FAILED: %s", wuid.get());
    logctx.CTXLOG("EXCEPTION: %s", e->errorMessage(message).text());
    if (!workunit || workunit->getState() == WUStateFailed || workunit->getState() == WUStateAborted)
        return; // the run has reported everything
    // A failed write is logged and not thrown, because doMain still has to count the query.
    try {
        addWuException(workunit, e);
        Owned<IWorkUnit> changed(workunit->lock());
        changed->setState(workunit->isAborting() ? WUStateAborted : WUStateFailed);
    } catch (IException *lost) { // the store is gone, and the log says so
        Owned<IException> failure(lost);
        StringBuffer reason;
        logctx.CTXLOG("Could not record the failure: %s", lost->errorMessage(reason).text());
    }
}

void QuirnWorkUnitWorker::logCompletion(const IConstWorkUnit &workunit, int priority, unsigned elapsedMs,
                                        const QueryRunFigures &figures, const ContextLogger &logctx) const
{
    StringBuffer ids, callerId, stats;
    const char *globalId = logctx.queryGlobalId(), *localId = logctx.queryLocalId();
    // The other ids only appear together with a global one. With g1, c1 and l1 the text is "
    // [GlobalId: g1, CallerId: c1, LocalId: l1]"; its leading space separates it from the wuid.
    if (globalId && *globalId) {
        ids.append(" [GlobalId: ").append(globalId);
        if (!workunit.getOption("CallerId", callerId).isEmpty())
            ids.append(", CallerId: ").append(callerId);
        if (localId && *localId)
            ids.append(", LocalId: ").append(localId);
        ids.append(']');
    }
    logOpenly(logctx, "COMPLETE: %s%s complete in %u msecs memory=%u Mb priority=%d %s%s", wuid.get(), ids.text(),
              elapsedMs, figures.memused, priority, figures.agentsText().text(), logctx.getStats(stats).text());
}
