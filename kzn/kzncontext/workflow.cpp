#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/workflowmachine.h"
#include "platform/core/runscope.h"
#include "platform/observe/contextlogger.h"
#include "platform/workunit/workunit.h"
#include <mutex>

QuirnWorkflowMachine::QuirnWorkflowMachine(const CWorkflowItems *items, IConstWorkUnit *wu, bool doOnce,
                                           bool parallelWorkflow, unsigned numWorkflowThreads,
                                           const IQuirnContextLogger &logctx)
    : CQuirnWorkflowMachine(logctx), workunit(wu), items(items), doOnce(doOnce), parallelWorkflow(parallelWorkflow),
      numWorkflowThreads(numWorkflowThreads)
{
}

CQuirnWorkflowMachine *createQuirnWorkflowMachine(const CWorkflowItems *items, IConstWorkUnit *wu, bool doOnce,
                                                  bool parallelWorkflow, unsigned numWorkflowThreads,
                                                  const IQuirnContextLogger &logctx)
{
    return new QuirnWorkflowMachine(items, wu, doOnce, parallelWorkflow, numWorkflowThreads, logctx);
}

// ---- The items of a run ------------------------------------------------------------------------------------------

CWorkflowItems *selectWorkflowItems(const IPropertyTree *workflowInfo, bool doOnce)
{
    CWorkflowItems all(workflowInfo);
    Owned<CWorkflowItems> selected(new CWorkflowItems(all.ordinality()));
    for (unsigned i = 0; i < all.ordinality(); ++i) {
        const CWorkflowItem &item = all.at(i);
        if ((item.mode == ItemMode::once) == doOnce) {
            selected->addClone(item);
            continue;
        }
        // An item that other items name only runs for them. These items belong to a request and will not run here, so
        // they must name nothing.
        CWorkflowItem done = doOnce ? CWorkflowItem(item.wfid) : item;
        done.state = ItemState::done;
        selected->addClone(done);
    }
    return selected.detach();
}

void QuirnWorkflowMachine::begin()
{
    if (workunit) {
        workflow.take(getWorkflowItems(*workunit));
        return;
    }
    mayContinue = false;
    workflow.take(new CWorkflowItems(items->ordinality()));
    for (unsigned i = 0; i < items->ordinality(); ++i)
        workflow->addClone(items->at(i));
}

void QuirnWorkflowMachine::end()
{
    Owned<CWorkflowItems> items = std::move(workflow);
    if (workunit)
        Owned<IWorkUnit>(workunit->lock())->setWorkflow(*items);
}

void QuirnWorkflowMachine::noteTiming(unsigned wfid, time_t startTime, uint64_t elapsedNs)
{
    if (!workunit)
        return;
    StringBuffer scope("w");
    scope.append(wfid);
    Owned<IWorkUnit> wu(workunit->lock());
    updateWorkunitStat(wu.get(), ScopeWorkflow, scope.text(), StWhenStarted, nullptr, uint64_t(startTime) * 1000000);
    updateWorkunitStat(wu.get(), ScopeWorkflow, scope.text(), StTimeElapsed, nullptr, elapsedNs);
}

// ---- Failures and aborts -----------------------------------------------------------------------------------------

void QuirnWorkflowMachine::reportContingencyFailure(const char *type, IException *e)
{
    if (!workunit)
        return;
    unsigned severity = workunit->getExceptionSeverity(unsigned(e->errorCode()), SeverityWarning);
    if (severity == SeverityIgnore)
        return;
    StringBuffer text(type);
    text.append(" clause failed (execution will continue): ").append(e->errorCode()).append(": ");
    e->errorMessage(text);
    Owned<IWorkUnit> wu(workunit->lock());
    addExceptionToWorkunit(wu.get(), severity, "user", unsigned(e->errorCode()), text.text(), nullptr, 0, 0, 0);
}

void QuirnWorkflowMachine::checkForAbort(unsigned wfid, IException *e)
{
    if (!e)
        checkRun(); // its time may be over, also while it waits for others
    if (!workunit || !workunit->isAborting())
        return;
    if (Owned<IException> late{e}) {
        StringBuffer text("Abort takes precedence over error: ");
        e->errorMessage(text.append(e->errorCode()).append(": ")).append(" (in item ").append(wfid).append(')');
        Owned<IWorkUnit> wu(workunit->lock());
        addExceptionToWorkunit(wu.get(), SeverityWarning, "user", unsigned(e->errorCode()), text.text(), nullptr, 0, 0,
                               0);
    }
    throw new WorkflowException(0, "Workunit abort request received", wfid, WorkflowException::ABORT, MSGAUD_user);
}

// ---- Scheduling --------------------------------------------------------------------------------------------------

IWorkflowSchedule &QuirnWorkflowMachine::useSchedule()
{
    if (!workunit)
        throwError(errorUnimplemented, "Scheduling not supported when running predeployed queries");
    if (!wfconn)
        wfconn.take(createWorkflowSchedule(workunit->queryId()));
    return *wfconn;
}

void QuirnWorkflowMachine::schedulingStart()
{
    IWorkflowSchedule &schedule = useSchedule();
    const std::lock_guard block(schedule);
    schedule.start();
    schedule.pull(*workflow);
}

bool QuirnWorkflowMachine::schedulingPull()
{
    IWorkflowSchedule &schedule = useSchedule();
    const std::lock_guard block(schedule);
    return schedule.pull(*workflow);
}

bool QuirnWorkflowMachine::schedulingPullStop()
{
    IWorkflowSchedule &schedule = useSchedule();
    const std::lock_guard block(schedule);
    bool any = schedule.pull(*workflow);
    if (!any)
        schedule.stop();
    return any;
}

// ---- Locks -------------------------------------------------------------------------------------------------------

/// A lock of the cluster store that the run holds until its last user releases it. A part of the run that asks for the
/// same path again shares the lock, because a run must not wait for itself: critical sections may be nested, and
/// different persists may have the same lock path.
class RunLock final : public CInterfaceOf<IRemoteConnection>
{
public:
    RunLock(QuirnWorkflowMachine &machine, const char *path, unsigned mode, IRemoteConnection *taken)
        : machine(machine), path(path), connection(taken), isExclusive(mode & StoreModeWrite)
    {
        machine.runLocks.setValue(path, this);
    }
    void beforeDispose() override { machine.runLocks.removeIfValue(path.get(), this); }

    IPropertyTree *queryTree() override { return connection->queryTree(); }
    /// Keeps the write lock until all of its users have gone back to reading.
    void changeLock(unsigned mode, unsigned timeoutMs) override
    {
        if (mode == StoreModeWrite) {
            if (!writers)
                connection->changeLock(mode, timeoutMs);
            ++writers;
        } else if (writers > 1) {
            --writers;
        } else {
            connection->changeLock(mode, timeoutMs);
            writers = 0;
        }
    }
    void reload() override { connection->reload(); }
    void commit() override { connection->commit(); }
    void close(bool deletePath) override { connection->close(deletePath); }
    bool isWriting() const { return isExclusive || writers; }

private:
    QuirnWorkflowMachine &machine;
    const StringAttr path;
    const Owned<IRemoteConnection> connection;
    const bool isExclusive;
    unsigned writers = 0;
};

IRemoteConnection *QuirnWorkflowMachine::takeLock(const char *path, unsigned mode, unsigned wfid, const char *use,
                                                  const char *waitingText, bool forEver)
{
    if (RunLock *own = runLocks.getValue(path))
        return linked(own);
    Wait wait{.run = WaitingRun{.wanted = path, .wantsToWrite = (mode & StoreModeWrite) != 0}, .use = use};
    Owned<IRemoteConnection> connection;
    if (forEver) {
        connection.take(
            querySDS().connectPatiently(path, mode, lookEveryMs, [&] { lookAround(wait, waitingText, wfid); }));
    } else {
        try {
            connection.take(querySDS().connect(path, 0, mode, patienceMs));
        } catch (IStoreLockTimeout *e) {
            e->Release();
            checkForAbort(wfid, nullptr);
        }
    }
    return connection ? new RunLock(*this, path, mode, connection.detach()) : nullptr;
}

void QuirnWorkflowMachine::lookAround(Wait &wait, const char *waitingText, unsigned wfid)
{
    constexpr unsigned looksPerLine = 50;
    if (waitingText && wait.looks++ % looksPerLine == 0)
        logctx.CTXLOG("%s", waitingText);
    checkForAbort(wfid, nullptr);
    checkWaits(wait);
}

void QuirnWorkflowMachine::checkWaits(Wait &wait)
{
    WaitingRun &own = wait.run;
    own.name = workunit->queryId();
    own.canStartOver = canStartOver();
    own.held.clear();
    runLocks.forEach([&](const char *path, const RunLock *lock) {
        if (own.wanted != path)
            own.held[path] = lock->isWriting();
    });
    wait.notice.tell(own);

    std::vector<WaitingRun> waiting = listWaitingRuns();
    if (!findRunToGiveWay(waiting, own.name))
        return;
    // A run that found a persist to be stale may not have noticed yet that it has been built since.
    std::erase_if(waiting, [&](const WaitingRun &run) {
        return !run.stalePersist.empty() && describeBuild(run.stalePersist.c_str()) != run.staleBuild;
    });
    const WaitingRun *chosen = findRunToGiveWay(waiting, own.name);
    if (!chosen || chosen->name != own.name)
        return;
    const char *holder = findHolder(waiting, own)->name.c_str();
    StringBuffer text;
    text.appendFormat(
        "Cannot %s: workunit %s uses it, and is itself waiting for this workunit. Submit this workunit again",
        wait.use.c_str(), holder);
    if (!own.canStartOver)
        throwError(errorInternal, text.text());
    logctx.CTXLOG("This workunit releases its locks and starts over, because workunit %s is waiting for it", holder);
    gaveWayFor = own.wanted;
    gaveWayMode = (own.wantsToWrite ? StoreModeWrite : StoreModeRead) | StoreModeCreate | StoreModeEphemeral;
    throw new WorkflowException(errorInternal, text.text(), 0, WorkflowException::GIVE_WAY, MSGAUD_user);
}

/// Does not queue for the lock, because runs that come later and only read must not have to wait for this run.
void QuirnWorkflowMachine::letOthersGoFirst()
{
    constexpr unsigned longestPauseMs = 1000;
    persistReadLocks.clear();
    for (unsigned pauseMs = 10;; pauseMs = std::min(2 * pauseMs, longestPauseMs)) {
        sleepMs(pauseMs);
        checkForAbort(0, nullptr);
        try {
            Owned<IRemoteConnection>(querySDS().connect(gaveWayFor.c_str(), 0, gaveWayMode, 0));
            return;
        } catch (IStoreLockTimeout *e) {
            e->Release();
        }
    }
}

void QuirnWorkflowMachine::doExecuteCriticalItem(CWorkflowItem &item)
{
    constexpr unsigned criticalMode = StoreModeWrite | StoreModeCreate | StoreModeEphemeral;
    if (!workunit)
        throwError(0, "CRITICAL not supported when running predeployed queries");
    StringBuffer path("/WorkUnitCriticalLocks/");
    appendLockName(path, item.criticalName.get());
    StringBuffer use;
    use.appendFormat("enter the critical section '%s'", item.criticalName.get());
    Owned<IRemoteConnection> lock(takeLock(path.text(), criticalMode, item.wfid, use.text(), nullptr));
    if (!lock)
        throwError(0, "Cannot obtain Critical section lock");
    runDependencies(item);
    runItem(item);
}
