// A run on the server: its creation, the run itself, and its end.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/debugcontext.h"
#include "kzn/kzncontext/rowreaders.h"
#include "kzn/kzncontext/serverrun.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/sentnames.h"
#include "kzn/kznplan/statistics.h"
#include "kzn/kznprotocol/requesttree.h"
#include "kzn/kznprotocol/response.h"
#include "platform/core/atend.h"
#include "platform/core/caught.h"
#include "platform/core/misspelt.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/timing.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/record.h"
#include "platform/runtime/textwriters.h"
#include "platform/threads/thread.h"
#include "platform/tree/xml.h"
#include "platform/web/safesocket.h"
#include "platform/workunit/workunit.h"

// The beats are more than this far apart, because checkClient compares with "greater than".
constexpr unsigned heartBeatMs = 30000;

// ---- Creation ------------------------------------------------------------------------------------------------------

CQuirnServerContext::CQuirnServerContext(IPropertyTree *request, IZorvProtocolResponse *protocol,
                                         const IQueryFactory *factory, unsigned flags, const ContextLogger &logctx,
                                         PTreeReaderOptions xmlReadFlags, const char *querySetName)
    : CQuirnContextBase(factory, logctx), protocol(protocol), querySetName(querySetName), protocolFlags(flags)
{
    if (protocol)
        results = protocol->queryZorvResultsSection();
    context.link(request);
    // Has to come first: it tells whether there are options to read, and it collects the names
    // that decide whether reads are recorded.
    const bool hasOptions = findNames(*request);
    if (hasOptions)
        options.setFromContext(*request, flags & ProtocolFlag_XmlRequest);
    // Exists exactly when there are new names. tellUnreadNames relies on this when it follows the
    // pointer.
    if (!newNames.empty())
        namesRead = std::make_unique<std::set<std::string>>();
    xmlStoredDatasetReadFlags = xmlReadFlags;
    constexpr unsigned rawBlocks = ProtocolFlag_NativeRaw | ProtocolFlag_Blocked;
    // Both flags have to be set, not just one of them. The priority is known only after the
    // options have been read.
    sendHeartBeats = (flags & rawBlocks) == rawBlocks && enableHeartBeat && options.priority == 0;

    options.collectRunStatistics = !(flags & ProtocolFlag_UnseenStats);
    if (flags & ProtocolFlag_NoStats)
        options.statsToWorkunit = false;
    // Has to come before prepare, which creates the timer only if there is a workunit to write the
    // times to.
    if (options.statsToWorkunit)
        connectStatsWorkUnit(*request);
    // From here on, changes to the options may come too late: the warning limit has been copied
    // and the workflow machine has been created with them.
    prepare();
    if (!hasOptions)
        return;
    if (request->readBool("_TraceMemory"))
        useRowManager().setTracePeak(true);
    const char *uid = request->queryAttribute("@uid");
    // Debugging needs an id that is not empty, and it is not started for a run that sends its
    // statistics to a workunit. Without "@break", the run stops at its start.
    if (!options.statsToWorkunit && request->readBool("@debug") && uid && *uid)
        initDebugMode(request->readBool("@break", true), uid);
}

CQuirnServerContext::CQuirnServerContext(IConstWorkUnit *wu, const IQueryFactory *factory,
                                         const IQuirnContextLogger &logctx)
    : CQuirnContextBase(factory, logctx), protocolFlags(ProtocolFlag_Native), isOnce(!wu)
{
    workUnit.link(wu);
    // Starts empty. For a workunit, readParameters fills it with the stored values.
    context.take(createPTree("Query", ipt_caseInsensitive | ipt_fast));
    // Has to come before prepare, or the old warning limit would be copied.
    if (isOnce)
        options.liftTimeLimits();
    prepare();
    if (wu) {
        useRowManager().setTracePeak(wu->getOptionBool("traceQuirnPeakMemory", false));
        startWorkUnit();
    }
}

// Both constructors call this once their options and workunits are settled. Without a workunit for
// the run or its statistics, the timer stays null.
void CQuirnServerContext::prepare()
{
    warnLimit = options.warnTimeLimit;
    workflow.take(factory->createWorkflowMachine(workUnit.get(), isOnce, logctx, options));
    if (workUnit || statsWu)
        myTimer.take(createTimeReporter());
}

/// Removes the time limits if the run is being debugged. A constructor has to call this last, because it makes the run
/// known to other threads.
void CQuirnServerContext::initDebugMode(bool breakAtStart, const char *debugUID)
{
    // A workunit's run has the native flag too, but no protocol, so it can be debugged. A request
    // over the native protocol cannot.
    const bool isNative = protocol && (protocolFlags & ProtocolFlag_Native);
    if (!debugPermitted || !debugEndpoint.port || isNative)
        throwError(errorAccessDenied, "Debug query not permitted here");
    // The plain pointer is for calling the session's own methods; debugContext holds the
    // reference.
    debugSession = new CQuirnServerDebugContext(logctx, factory->cloneQueryXGMML(), *this);
    debugContext.take(debugSession);
    options.liftTimeLimits();
    // prepare has already copied this limit, so lifting the limits in the options does not reach
    // it.
    warnLimit = 0;
    if (workUnit) {
        StringBuffer host;
        Owned<IWorkUnit> wu(workUnit->lock());
        wu->setDebugListener(debugEndpoint.port, debugEndpoint.address.getText(host).text());
    }
    debugSession->debugInitialize(debugUID, factory->queryQueryName(), breakAtStart);
}

void CQuirnServerContext::connectStatsWorkUnit(const IPropertyTree &request)
{
    LockScope block(pilkUpdateCrit);
    pilkHelperLink.take(connectToPilk(0));
    // Statistics are optional. Without a connection, statsWu stays null and the run goes on
    // without them.
    if (!pilkHelperLink->connected())
        return;
    statsWu.take(
        pilkHelperLink->createStatsWorkUnit(request.queryAttribute("@wuid"), factory->queryDll()->queryName()));
    StringBuffer job;
    job.appendFormat("Stats for %s", factory->queryQueryName());
    const char *statsId = request.queryAttribute("@statsId");
    if (statsId && *statsId)
        job.appendFormat(" (%s)", statsId);
    Owned<IWorkUnit> wu(statsWu->lock());
    wu->setState(WUStateRunning);
    wu->setJobName(job.text());
    logctx.CTXLOG("Created wu %s for query statistics", statsWu->queryId());
}

void CQuirnServerContext::startWorkUnit()
{
    Owned<IWorkUnit> wu(workUnit->lock());
    wu->subscribe(SubscribeOptionAbort);
    addTimeStamp(wu.get(), ScopeGlobal, nullptr, StWhenStarted);
    wu->updateSuppliedXmlParams();
    // Reads the parameters after updateSuppliedXmlParams, so that its changes to the workunit are
    // taken into account.
    readParameters(*wu);
    StringBuffer cluster;
    clusterNames.push_back(wu->getClusterName(cluster).text());

    const bool isDebugged = wu->getOptionBool("Debug", false);
    wu->setState(isDebugged ? WUStateDebugRunning : WUStateRunning);
    // The last step, as initDebugMode requires. The workunit's own id identifies the debug
    // session.
    if (isDebugged)
        initDebugMode(wu->getOptionBool("BreakAtStart", true), wu->queryId());
}

/// Each element of the workunit's parameters is a stored value. If several have the same name, the first one counts.
void CQuirnServerContext::readParameters(IConstWorkUnit &wu)
{
    StringBuffer text;
    if (wu.getParameters(text).isEmpty())
        return;
    Owned<IPropertyTree> parameters(
        createPTreeFromXMLString(text.text(), ipt_caseInsensitive | ipt_fast, ptr_ignoreWhiteSpace));
    LockScope block(contextCrit);
    // The tree compares names without case, so a parameter "LIMIT" is left out if "limit" is there
    // already. A child that is added gets a reference of its own, because the parsed tree goes
    // away at the end.
    for (IPropertyTree &parameter : eachMatch(*parameters, "*"))
        if (!context->queryChildNamed(parameter.queryName()))
            context->addChild(nullptr, linked(&parameter));
}

/// Finds the new names, and returns whether the request may have options.
bool CQuirnServerContext::findNames(const IPropertyTree &request)
{
    bool hasOptions = false;
    // The callback returns false for each name, so that the walk does not stop early and both the
    // options and the new names are complete.
    anyName(request, [&](const char *name) {
        const bool mayBeOption = *name == '@' || *name == '_';
        hasOptions |= mayBeOption;
        const SentNames *known = mayBeOption ? nullptr : factory->querySentNames();
        // An ordinary name is new if the factory's record does not know it; without a record, it
        // is not collected. A name with '@' counts if it is not an option, and one with '_' does
        // not count. The limit keeps a request with very many names from filling the set.
        if (newNames.size() < SentNames::mostNames && (known ? known->isNew(name) : *name == '@' && isNoOption(name)))
            newNames.insert(name);
        return false;
    });
    return hasOptions;
}

CQuirnServerContext::~CQuirnServerContext()
{
    if (debugSession) // `done` was not called
        debugSession->debugTerminate();
    if (isOnce && rowManager)
        rowManager->detachRun(); // the rows of the shared values stay
}

IQuirnServerContext *createQuirnServerContext(IPropertyTree *request, IZorvProtocolResponse *protocol,
                                              const IQueryFactory *factory, unsigned flags, const ContextLogger &logctx,
                                              PTreeReaderOptions xmlReadFlags, const char *querySetName)
{
    return new CQuirnServerContext(request, protocol, factory, flags, logctx, xmlReadFlags, querySetName);
}

IQuirnServerContext *createWorkUnitServerContext(IConstWorkUnit *wu, const IQueryFactory *factory,
                                                 const ContextLogger &logctx)
{
    return new CQuirnServerContext(wu, factory, logctx);
}

IQuirnServerContext *createOnceServerContext(const IQueryFactory *factory, const IQuirnContextLogger &logctx)
{
    // The missing workunit is what marks the run as the one that computes the shared values.
    return new CQuirnServerContext(nullptr, factory, logctx);
}

// ---- The run -------------------------------------------------------------------------------------------------------

bool CQuirnServerContext::endForOtherVersion()
{
    if (!hasOtherVersion)
        return false;
    // Threads ask one at a time. Once the answer is yes it is kept, so the function is not called
    // again, and checkLimits can read the flag without this lock.
    LockScope block(versionLock);
    if (!isVersionGone)
        isVersionGone = hasOtherVersion();
    return isVersionGone;
}

// Pass 0 for the first attempt, which keeps its own start and returns it. Pass that value to the
// next attempt, whose elapsed time then counts from the first start, so starting over does not
// extend the time limits.
uint64_t CQuirnServerContext::allowToGiveWay(uint64_t firstBegun)
{
    canStartOver = true;
    hasStartedOver = firstBegun;
    return startCycles = hasStartedOver ? firstBegun : startCycles;
}

/// Returns false once a native client has some of its reply.
bool CQuirnServerContext::mayStartOver() const
{
    // Without a native client there is no count of sent bytes to look at, so only the permission
    // matters.
    const SafeSocket *client = queryNativeClient();
    return canStartOver && !(client && client->bytesOut());
}

/// The run waits for row memory that others have. Others may run in its place until it has ended, so it never takes one
/// from a short request when it goes on.
void CQuirnServerContext::leavePlace()
{
    SafeSocket *client = queryClient();
    // A run without a client has no place to leave. If the place cannot be left, the request fails
    // here instead of waiting.
    if (client && !client->queryPlace().leave())
        throwError(MSGAUD_operator, errorTooManyActiveQueries,
                   "Too many requests wait for row memory. The option totalMemoryLimit sets its size");
}

void CQuirnServerContext::process()
{
    // Declared first and so destroyed last, which makes the time include the cleanup of the other
    // locals.
    TimeSection whole(myTimer.get(), "Process");
    // The hooks of embedded languages may be in the query's library, so they have to run before it can be unloaded.
    const AtEnd callHooks([] { callThreadTerminationHooks(true); });
    RunScope run(this);
    Owned<IOxtProcess> query(factory->createProcess());
    if (isOnce) {
        // checkLimits also asks this run whether it was aborted, so that the computation of shared
        // values ends with the run that needs them.
        outerRun = run.outer;
        // This has to happen now, on the thread that computes the values, because the others have to wait until all is
        // done.
        LockScope block(contextCrit);
        useContext(unsigned(ResultSequenceOnce));
    }

    // If the client does not speak the native protocol, its listener handles the failure.
    if (!(protocolFlags & ProtocolFlag_Native)) {
        perform(*query);
    } else {
        try {
            perform(*query);
        } catch (IException *e) {
            // A run that gave way has not failed, because it starts over. So nothing is recorded
            // and no statistics are merged, and the caller just gets the exception.
            if (!gaveWay)
                finishFailedRun(e);
            throw;
        } catch (...) {
            Owned<IException> unknown(
                takeCaught(errorInternal, "Unknown exception caught in CQuirnServerContext::process"));
            // An unknown exception is recorded only in the run's own workunit. With null,
            // finishFailedRun skips the recording but still does the rest.
            finishFailedRun(workUnit ? unknown.get() : nullptr);
            throw;
        }
    }
    // Reached only by a run that succeeded. Failed native runs have done this in finishFailedRun.
    doPostProcess();
}

/// Agents cannot ask for shared values that are being computed, because they would wait for the end of this run.
void CQuirnServerContext::serializeValues(MemoryBuffer &out, bool stored)
{
    if (!isOnce && !stored)
        return;
    LockScope block(contextCrit);
    // The shared values come first and the stored ones second. If only the stored ones may be
    // sent, a null tree keeps the first position. The temporary copy lives until the end of the
    // statement.
    serializePTree(isOnce ? copyValues(ResultSequenceOnce).get() : nullptr, out);
    if (!stored)
        return;
    serializePTree(copyValues(ResultSequenceStored).get(), out);
    if (namesRead) // agents may read any of them
        namesRead->insert(newNames.begin(), newNames.end());
}

/// A client's rows in their stored form, of which only the agents that read them know the format.
class RowsForAgents final : public IRequestText
{
    const char *text() const override { return "rows in their stored form"; }
    bool isReadable() const override { return false; }
};

/// Copies the values. Rows that the run has kept are copied in their stored form.
Owned<IPropertyTree> CQuirnServerContext::copyValues(int sequence)
{
    Owned<IPropertyTree> copies(createPTree("Values", ipt_caseInsensitive | ipt_fast));
    for (IPropertyTree &value : eachMatch(useContext(unsigned(sequence)), "*")) {
        const char *format = value.queryAttribute("@format");
        const bool areClients = format && isClients(value.queryName(), unsigned(sequence));
        // Raw rows from the client are checked before they are copied for the agents.
        if (areClients && protocol && strcmp(format, "raw") == 0)
            protocol->checkRows(RowsForAgents());
        // Only a value that the run itself has kept has a number in the result store. A client's
        // element may carry the same attributes, so it is copied as it is and its "@id" is not
        // looked up.
        if (!format || strcmp(format, "deserialized") != 0 || areClients) {
            copies->addChild(nullptr, copyPTree(&value));
            continue;
        }
        unsigned length;
        void *rows;
        useResultStore(unsigned(sequence)).serialize(length, rows, value.readInt("@id"), this);
        // Frees the serialised bytes at the end of each pass, even if building the copy throws.
        RtlText owned(static_cast<char *>(rows));
        IPropertyTree *copy = copies->addChild(nullptr, createPTree(value.queryName()));
        // The number in "@id" refers to this run's store, so the copy carries the bytes themselves
        // and says so in its format.
        copy->setAttribute("@format", "raw");
        copy->writeBinary(nullptr, length, rows);
    }
    return copies;
}

void CQuirnServerContext::performDebugged(IOxtProcess &query)
{
    try {
        noteDebugState(DebugStateReady, nullptr);
        runWorkflow(query);
    } catch (IException *e) {
        Owned<IException> failure(e);
        noteDebugState(DebugStateException, e);
        throw failure.detach();
    } catch (...) {
        noteDebugState(DebugStateFailed, nullptr);
        throw;
    }
    // Outside the try block, so that a failure to note this state is not noted as a failure of the
    // query.
    noteDebugState(DebugStateFinished, nullptr);
}

void CQuirnServerContext::perform(IOxtProcess &query)
{
    // A run that has given way before waits here, before any step of the query takes row memory
    // again.
    if (hasStartedOver)
        useRowManager().waitForTurn();
    if (debugSession)
        performDebugged(query);
    else
        runWorkflow(query);
    // These steps are skipped if the query throws. The names come first: if one is refused, the
    // new files are not published.
    tellUnreadNames();
    if (newFiles)
        newFiles->publish();
}

/// Clients may send more than a query reads, so only the log tells that a parameter has no effect.
void CQuirnServerContext::tellUnreadNames()
{
    if (newNames.empty())
        return;
    LockScope block(contextCrit);
    // Names that were read are checked again here, because the exception from the first refusal
    // may not have reached the end of the run.
    for (const std::string &read : *namesRead) // some part of the run may have handled the failure
        refuseAttribute(*context, read);
    for (const std::string &written : newNames) {
        if (written[0] == '@')
            continue;
        MeantName name(written);
        // Compares the name with each one that was read, so that the message can suggest a similar
        // one. If the name itself was read, it exists and is not reported.
        for (const std::string &read : *namesRead)
            name.compare(read);
        // The factory has a record here, because findNames collects ordinary names only if there
        // is one. The call to add comes first, so that names that were read are recorded as well.
        if (factory->querySentNames()->add(written) && !name.exists())
            CTXLOG("No step has read the parameter %s", name.describe().c_str());
    }
}

void CQuirnServerContext::runWorkflow(IOxtProcess &query)
{
    if (workflow) {
        // Has to be set before the workflow starts. When an item runs again, what the run keeps
        // for it is forgotten first.
        workflow->watchRepeats([this](unsigned item) { forgetItem(item); });
        workflow->perform(this, &query);
    } else {
        // Without a workflow, the whole query runs as item 0.
        GlobalCodeContextExtra whole(this, 0);
        query.perform(&whole, 0);
    }
}

/// Must not throw, because the run's own failure is being reported.
void CQuirnServerContext::finishFailedRun(IException *e)
{
    // Each step has its own try block, so a failure to record the exception does not keep
    // doPostProcess from running.
    auto attempt = [this](auto step) {
        try {
            step();
        } catch (...) {
            const Owned<IException> second(takeCaught());
            logOperatorException(second.get(), nullptr, 0, "While cleaning up after a failed run");
        }
    };
    if (e)
        attempt([&] { recordException(e); });
    attempt([&] { doPostProcess(); });
}

void CQuirnServerContext::doPostProcess()
{
    // Has to come before the statistics are given to the factory below, which would otherwise miss
    // the nested ones.
    if (globalStats.hasNested())
        logctx.mergeStats(0, globalStats);
    // Widened before multiplying, because a limit of 5000 ms is already 5000000000 ns and does not
    // fit into 32 bits. The clock is read only if the limit or the statistics need it.
    const uint64_t minNs = uint64_t(options.minTimeLimit) * 1000000;
    const uint64_t elapsedNs = minNs || options.collectRunStatistics ? cyclesToNs(queryElapsedCycles()) : 0;
    if (elapsedNs < minNs) {
        holdBack(minNs);
        // The elapsed time was taken before the wait. A run of 30 ms with a minimum of 100 ms thus
        // reports about 70 ms of delay and 30 ms of execution.
        logctx.noteStatistic(StTimeDelayed, cyclesToNs(queryElapsedCycles()) - elapsedNs);
    }
    if (options.collectRunStatistics)
        logctx.setStatistic(StTimeTotalExecute, elapsedNs);
    if (!(protocolFlags & ProtocolFlag_Member) && !logctx.queryStats().isEmpty())
        factory->mergeStats(logctx.queryStats());
    globalStats.reset();
    if (protocol && !(protocolFlags & (ProtocolFlag_NativeRaw | ProtocolFlag_Blocked)))
        protocol->flush();
}

/// Waits until the run has taken that long, or its result is no longer wanted. Other requests run in its place. If
/// there is no place for this, the run only takes as long as the query asks for, and not its client.
void CQuirnServerContext::holdBack(uint64_t minNs)
{
    // Short slices let the wait notice an abort, a shutdown or a closed connection between them.
    constexpr uint64_t longestSliceMs = 100;
    const AtEnd end([this] { noteHeld(false); });
    // If the client asks for 500 ms and the query for 200 ms, a run that gets no place to wait is
    // held back until 200 ms.
    if (!noteHeld(true))
        minNs = std::min(minNs, uint64_t(factory->queryOptions().minTimeLimit) * 1000000);
    auto isWanted = [this] {
        if (aborted || shuttingDown || checkWuAborted())
            return false;
        try {
            if (protocol)
                checkClient(getElapsedMs());
            return true;
        } catch (IException *e) {
            // The query has already run, so a lost client only ends the wait here and does not
            // turn the run into a failure.
            e->Release();
            return false;
        }
    };
    // The remaining time is rounded up to whole milliseconds, so the last slice is at least 1 ms
    // and the loop does not spin. With 250 ms left, the slices are 100, 100 and 50 ms, or fewer if
    // a sleep takes longer.
    for (uint64_t elapsedNs; (elapsedNs = cyclesToNs(queryElapsedCycles())) < minNs && isWanted();)
        sleepMs(unsigned(std::min(longestSliceMs, (minNs - elapsedNs + 999999) / 1000000)));
}

void CQuirnServerContext::checkLimits()
{
    CQuirnContextBase::checkLimits();
    if (isVersionGone.load(std::memory_order_relaxed))
        throwError(errorNoReply, "No running agent has this version of the query");
    if (outerRun)
        outerRun->checkAbort();
    if (const auto *rows = usedRowManager.load(std::memory_order_acquire);
        rows && rows->mustGiveWay() && mayStartOver()) {
        // Set before throwing, because process tests it when it catches this exception.
        gaveWay = true;
        throwError(MSGAUD_operator, errorTooManyActiveQueries,
                   "Requests that came earlier need the row memory, so this one starts over");
    }
    const unsigned limit = warnLimit.load(std::memory_order_relaxed);
    // Without a warning limit and a client, there is nothing left that needs the clock.
    if (!limit && !protocol)
        return;
    const unsigned now = getElapsedMs();
    if (limit && now > limit)
        warnOfSlowRun(now);
    if (protocol)
        checkClient(now);
}

// Returns the reason as an exception that the caller owns, or null if the wait may go on. Unlike
// checkLimits, it asks for the state of the connection at once, without waiting for the interval,
// and it neither warns nor makes the run give way.
IException *CQuirnServerContext::getReasonToWake()
{
    try {
        if (shuttingDown)
            throwError(errorServerAborted, "The node is shutting down");
        if (aborted)
            throwAborted();
        CQuirnContextBase::checkLimits();
        LockScope block(abortLock);
        if (protocol && !protocol->checkConnection())
            throwError(errorClientClosed, "Client socket closed");
    } catch (...) {
        return takeCaught();
    }
    return nullptr;
}

void CQuirnServerContext::warnOfSlowRun(unsigned elapsedMs)
{
    LockScope block(abortLock);
    // Another thread may have warned and raised the limit while this one waited for the lock.
    if (elapsedMs <= warnLimit)
        return;
    logOperatorException(nullptr, nullptr, 0, "SLOW (%u ms): %s%s", elapsedMs, factory->queryQueryName(),
                         protocol ? protocol->getSender().c_str() : "");
    // With a limit of 5000 ms and a warning at 5100 ms, the next limit is 10100 ms. Steady
    // slowness therefore gives fewer and fewer messages.
    warnLimit += elapsedMs; // so the next warning comes after twice the time
}

/// `last` may be later than `now`, because another thread may have set it.
static bool isDue(unsigned now, const std::atomic<unsigned> &last, unsigned intervalMs)
{
    // The signed difference handles this: with now at 1000 and last at 1005 it is -5, which is not
    // due, while the unsigned one would be huge. It also stays right when the counter wraps.
    return int(now - last.load(std::memory_order_relaxed)) >= int(intervalMs);
}

[[noreturn]] static void throwClientClosed()
{
    DBGLOG("Client socket close detected");
    throwError(errorClientClosed, "Client socket closed");
}

void CQuirnServerContext::checkClient(unsigned now)
{
    // An interval of 0 turns off both checks of the connection, but not the heartbeats.
    const unsigned interval = socketCheckInterval;
    // This is asked on each call, while the connection itself is checked only once per interval.
    if (interval && protocol->isAbandoned())
        throwClientClosed();
    if (interval && isDue(now, lastSocketCheckTime, interval)) {
        LockScope block(abortLock);
        if (isDue(now, lastSocketCheckTime, interval)) { // otherwise another thread was faster
            if (!protocol->checkConnection())
                throwClientClosed();
            // Set only after the check has succeeded, and still under the lock, so that threads
            // waiting for it see that nothing is due.
            lastSocketCheckTime = now;
        }
    }
    if (sendHeartBeats) {
        unsigned last = lastHeartBeat.load(std::memory_order_relaxed);
        // Of several threads that find the beat due, only the one whose exchange succeeds sends
        // it. The others find that the time has changed.
        if (int(now - last) > int(heartBeatMs) && lastHeartBeat.compare_exchange_strong(last, now))
            protocol->sendHeartBeat();
    }
}

bool CQuirnServerContext::okToLogStartStopError()
{
    if (!actResetLogPeriod)
        return false;
    // The decision is made once for the run and then kept, so either all of its later calls may
    // log or none.
    LogActReset state = actResetLogState;
    if (state == LogResetInit) {
        const unsigned now = msTick();
        // The time is kept in the factory, so runs of the same query share the period. The
        // unsigned difference survives a wrap of the tick counter, and the wider type keeps the
        // product from overflowing.
        const bool isDue = now - factory->getTimeActResetLastLogged() > uint64_t(actResetLogPeriod) * 1000;
        if (isDue)
            factory->setTimeActResetLastLogged(now);
        actResetLogState = state = isDue ? LogResetOK : LogResetSkip;
    }
    return state == LogResetOK;
}

memsize_t CQuirnServerContext::getMemoryUsage()
{
    quirnmem::IRowManager *used = usedRowManager.load(std::memory_order_acquire);
    return used ? used->getMemoryUsage() : 0;
}

QueryRunFigures figuresOf(IQuirnServerContext &run)
{
    // The shift gives whole units of 1048576 bytes, rounded down, so 3500000 bytes are shown as 3.
    return {unsigned(run.getMemoryUsage() >> 20), run.getAgentsReplyLen(), run.getAgentsDuplicates(),
            run.getAgentsResends()};
}

void CQuirnServerContext::finalize(unsigned seqNo)
{
    if (!protocol)
        throwInternalError();
    protocol->finalize(seqNo);
}

namespace {

/// Rows in their stored form, as access rules read them: like rows that were sent as XML.
class StoredRowsText final : public IRequestText
{
public:
    StoredRowsText(IOutputMetaData &format, bool isGrouped, std::string_view rows)
        : format(*rtlDiskForm(&format)), groupEnd(isGrouped ? 1 : 0), rows(rows)
    {
    }

    const char *text() const override { return "rows in their stored form"; }
    void forEachPiece(Values values, size_t overlap, const std::function<bool(std::string_view)> &take) const override
    {
        // Becomes false as soon as the receiver wants no more pieces, which ends the walk after
        // the current row.
        bool wantsMore = true;
        for (std::string_view rest = rows; !rest.empty() && wantsMore;) {
            const size_t size = format.queryTypeInfo()->measure(rest.data(), size32_t(rest.size()));
            // The row and its group byte have to fit into what is left: with 10 bytes left, a
            // grouped row of 9 fits and one of 10 does not. A size of 0 has to stop the loop too,
            // because the rest would not get shorter.
            if (size + groupEnd > rest.size() || !(size + groupEnd))
                return; // the run refuses these bytes
            CommonXmlWriter xml(0);
            xml.outputBeginNested("Row", false);
            format.toXML(reinterpret_cast<const byte *>(rest.data()), xml);
            xml.outputEndNested("Row");
            SanitizedText row;
            row.set(Owned<IPropertyTree>(createPTreeFromXMLString(xml.str(), ipt_fast, ptr_none)).get(), false);
            row.forEachPiece(values, overlap, [&](std::string_view piece) { return wantsMore = take(piece); });
            rest.remove_prefix(size + groupEnd);
        }
    }

private:
    IOutputMetaData &format;
    // The number of bytes after each row: 1 for the group byte, or 0 in ungrouped data.
    const size_t groupEnd;
    const std::string_view rows;
};

} // namespace

void CQuirnServerContext::checkClientsRows(IOutputMetaData &format, bool isGrouped, std::string_view rows)
{
    if (protocol)
        protocol->checkRows(StoredRowsText(format, isGrouped, rows));
}

SafeSocket *CQuirnServerContext::queryClient() const
{
    // The cast gives null both for a missing protocol and for one that is not native, so callers
    // have to expect null.
    auto *response = dynamic_cast<IZorvNativeProtocolResponse *>(protocol);
    return response ? response->querySafeSocket() : nullptr;
}

SafeSocket *CQuirnServerContext::queryNativeClient() const
{
    return protocolFlags & ProtocolFlag_Native ? queryClient() : nullptr;
}

IWorkUnitRowReader *CQuirnServerContext::createStreamedRawRowReader(IEngineRowAllocator *rowAllocator, bool isGrouped,
                                                                    const char *id)
{
    SafeSocket *client = queryNativeClient();
    if (!client)
        throwInternalError();
    // The check holds plain pointers to this run and the allocator, so both have to live as long
    // as the reader. It receives each piece before its rows are built.
    return createStreamedRawReader(this, rowAllocator, isGrouped, logctx, client, id, [=, this](std::string_view rows) {
        checkClientsRows(*rowAllocator->queryOutputMeta(), isGrouped, rows);
    });
}

// ---- The end -------------------------------------------------------------------------------------------------------

void CQuirnServerContext::done(bool failed)
{
    if (debugSession)
        debugSession->debugTerminate();
    // Without a workunit of its own, the run has at most one for statistics. The steps below are
    // all for the run's own workunit.
    if (!workUnit) {
        if (statsWu) {
            Owned<IWorkUnit> wu(statsWu->lock());
            setWuStats(*wu, failed);
        }
        return;
    }
    // This has to come before setWuStats, so that the workunit ends as failed.
    if (lostUpdate) {
        recordException(lostUpdate.get());
        failed = true;
    }
    // The order of the conditions matters, because releaseRows drops what the run still holds. It
    // is called only if leaks are to be found and the run has not failed. Its true result also
    // means that there is a row manager.
    if (options.failOnLeaks && !failed && releaseRows()) {
        rowManager->reportLeaks();
        Owned<IException> leak(makeError(errorInternal, "Row leaks detected"));
        recordException(leak.get());
        failed = true;
    }

    Owned<IWorkUnit> wu(workUnit->lock());
    setWuStats(*wu, failed);
    // Tests the state that setWuStats has just set. A workunit that waits for events has to stay
    // scheduled.
    if (wu->getState() != WUStateWait && wu->isScheduled())
        deschedule(*wu);
    // Each call has to take one name off the list, or the loop would not end.
    while (!clusterNames.empty())
        restoreCluster();
}

void CQuirnServerContext::deschedule(IWorkUnit &wu)
{
    // A failure here does not change the outcome of the run. It is added to the workunit as an
    // error and logged for the operator.
    try {
        wu.deschedule();
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer text;
        e->errorMessage(text.appendFormat("Failed to deschedule workunit %s: ", wu.queryId()));
        addExceptionToWorkunit(&wu, SeverityError, "Quirn", unsigned(e->errorCode()), text.text(), nullptr, 0, 0, 0);
        logMessage(MCoperatorWarning, e->errorCode(), "%s (%d)", text.text(), e->errorCode());
    }
}

// Lets go of the graphs, the probes and the kept results through which the run holds rows. Rows
// that are still alive afterwards count as leaks. Without a row manager there are none.
bool CQuirnServerContext::releaseRows()
{
    releaseGraph();
    endedGraphs.clear();
    probeManager.clear();
    LockScope block(contextCrit);
    deserializedResultStore.clear();
    return rowManager && rowManager->hasLiveRows();
}

namespace {
// Passes each statistic straight on to the workunit, which it borrows, so it must not outlive the
// caller's reference.
class WorkUnitStatisticTarget : public IStatisticTarget
{
public:
    explicit WorkUnitStatisticTarget(IWorkUnit &wu) : wu(wu) {}
    void addStatistic(const StatisticScopeId &scope, StatisticKind kind, uint64_t value,
                      StatsMergeAction action) override
    {
        StringBuffer text;
        wu.setStatistic(queryStatisticsComponentType(), "quirn", scope.type, appendScope(text, scope).text(), kind,
                        nullptr, value, 1, 0, action);
    }

private:
    IWorkUnit &wu;
};
} // namespace

void CQuirnServerContext::setWuStats(IWorkUnit &wu, bool failed)
{
    const bool isWaiting = workflow && workflow->isWaitingForEvents();
    // Some signs of an abort count only if the run has failed. A run that reached its end although
    // its workunit was being aborted is not marked as aborted for that reason.
    const bool wasAborted = aborted || (failed && hasAborted) || (failed && workUnit && workUnit->isAborting());
    // The first match wins: an aborted run is not shown as failed, and a failed one is not shown
    // as waiting.
    wu.setState(wasAborted ? WUStateAborted : failed ? WUStateFailed : isWaiting ? WUStateWait : WUStateCompleted);
    addTimeStamp(&wu, ScopeGlobal, nullptr, StWhenFinished);
    updateWorkunitTimings(&wu, myTimer.get());

    Owned<IStatisticGatherer> gatherer(createGlobalStatisticGatherer(&wu));
    // Merges into a copy, so the run's own collection is not changed by the logger's figures.
    CRuntimeStatisticCollection merged(accumulatedStatistics);
    merged.merge(logctx.queryStats());
    merged.recordStatistics(*gatherer);
    gatherer->addStatistic(StTimeElapsed, cyclesToNs(queryElapsedCycles()));

    WorkUnitStatisticTarget target(wu);
    useRowManager().reportPeak(target);
}

void CQuirnServerContext::recordException(IException *e)
{
    // The run's own workunit comes before the one for statistics. If there is neither, the
    // exception is not recorded.
    if (IConstWorkUnit *unit = workUnit ? workUnit.get() : statsWu.get())
        ::addWuException(unit, e);
}
