#include "platform/workunit/workflow.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/helperbase.h"
#include "platform/threads/parallel.h"
#include "platform/threads/readingrun.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

// Threads wait for items that run on other threads. They cannot block each other:
// - Items do not depend on themselves, which is checked before the first one runs.
// - A thread only holds items that need the item for which it waits.
// - While it waits, it gives up its turn at the single slots.
// However, a clause runs while items are held that do not need it. If it might have to wait for these items, the
// workflow runs on a single thread. This thread detects that an item depends on itself.

constinit thread_local unsigned runningItem = 0;
constinit thread_local bool mayRunningItemRepeat = false;

struct WorkflowMachine::Run
{
    struct ItemRun
    {
        pthread_t runner = 0;
        bool ranHere = false; // whether this run has run the item, and not an earlier one
        Linked<IException> failure;
    };

    const char *keepText(const char *text) NEEDS_LOCK(lock)
    {
        if (!text || !*text)
            return "";
        return texts.emplace(text).first->c_str();
    }

    IGlobalCodeContext *ctx = nullptr;
    IOxtProcess *process = nullptr;
    bool inParallel = false;
    std::atomic<int> spareThreads{0};
    std::atomic<bool> condition{false};

    mutable Mutex lock;
    Condition changed;
    std::unordered_map<unsigned, ItemRun> items GUARDED_BY(lock);
    pthread_t singleHolder GUARDED_BY(lock) = 0; // the thread that may use the single slots
    unsigned singleDepth GUARDED_BY(lock) = 0;
    std::unordered_set<std::string> texts GUARDED_BY(lock); // generated code has borrowed these
    const char *eventName GUARDED_BY(lock) = "";
    const char *eventExtra GUARDED_BY(lock) = "";
    int failCode GUARDED_BY(lock) = 0;
    const char *failMessage GUARDED_BY(lock) = "";
};

/// The right of one thread to run an item. If the item is done already, or if another thread has completed it in the
/// meantime, there is nothing to run.
class WorkflowMachine::ItemClaim
{
public:
    ItemClaim(Run &run, CWorkflowItem &item) : run(run), item(item)
    {
        LockScope block(run.lock);
        Run::ItemRun &mine = run.items[item.wfid];
        if (item.state != ItemState::done && mine.runner == pthread_self())
            throwErrorf(WUErrItemLoop, "Workflow item %u depends on itself", item.wfid);
        if (item.state != ItemState::done && mine.runner) {
            waitFor(mine);
            if (item.state == ItemState::failed && mine.failure)
                throw mine.failure.getLink();
        }
        if (item.state == ItemState::done)
            return;
        mine.runner = pthread_self();
        mine.ranHere = true;
        mine.failure.clear();
        item.condition.reset();
        item.state = ItemState::running;
        isHeld = true;
    }
    ~ItemClaim()
    {
        if (isHeld)
            end(ItemState::failed, nullptr);
    }
    explicit operator bool() const { return isHeld; }
    void end(ItemState state, IException *failure)
    {
        {
            LockScope block(run.lock);
            Run::ItemRun &mine = run.items[item.wfid];
            mine.runner = 0;
            mine.failure.set(failure);
            item.state = state;
        }
        isHeld = false;
        run.changed.notify_all();
    }

private:
    void waitFor(const Run::ItemRun &other) NEEDS_LOCK(run.lock)
    {
        unsigned depth = run.singleHolder == pthread_self() ? std::exchange(run.singleDepth, 0) : 0;
        if (depth) {
            run.singleHolder = 0;
            run.changed.notify_all();
        }
        waitInRun(run.changed, run.lock,
                  [&]() NEEDS_LOCK(run.lock) { return !other.runner && (!depth || !run.singleHolder); });
        if (depth) {
            run.singleHolder = pthread_self();
            run.singleDepth = depth;
        }
    }

    Run &run;
    CWorkflowItem &item;
    bool isHeld = false;
};

/// A thread's turn to use the machine's single slots. It may take several turns at the same time.
class WorkflowMachine::SingleTurn
{
public:
    explicit SingleTurn(Run &run) : run(run)
    {
        LockScope block(run.lock);
        waitInRun(run.changed, run.lock,
                  [&run]() NEEDS_LOCK(run.lock) { return !run.singleHolder || run.singleHolder == pthread_self(); });
        run.singleHolder = pthread_self();
        run.singleDepth++;
    }
    ~SingleTurn()
    {
        {
            LockScope block(run.lock);
            if (run.singleHolder != pthread_self()) // the turn was given up during a wait that failed
                return;
            if (--run.singleDepth)
                return;
            run.singleHolder = 0;
        }
        run.changed.notify_all();
    }
    SingleTurn(const SingleTurn &) = delete;
    SingleTurn &operator=(const SingleTurn &) = delete;

    static bool isMine(const Run &run)
    {
        LockScope block(run.lock);
        return run.singleHolder == pthread_self();
    }

private:
    Run &run;
};

namespace {
/// Visits what an item needs before or while it runs. Clauses are not included: they run after it, and may use it.
template <class F> void forEachInput(const CWorkflowItem &item, F visit)
{
    for (unsigned wfid : item.dependencies)
        visit(wfid);
    for (unsigned wfid : item.children)
        if (wfid) // 0: a condition without an else branch
            visit(wfid);
    if (item.persistWfid)
        visit(item.persistWfid);
}

void checkLoops(const CWorkflowItems &items)
{
    std::unordered_map<unsigned, bool> isDone; // false while its inputs are checked
    auto check = [&](auto &self, unsigned wfid) -> void {
        auto [at, isNew] = isDone.try_emplace(wfid, false);
        if (!isNew && !at->second)
            throwErrorf(WUErrItemLoop, "Workflow item %u depends on itself", wfid);
        if (!isNew)
            return;
        forEachInput(items.item(wfid), [&](unsigned input) { self(self, input); });
        isDone[wfid] = true;
    };
    for (unsigned i = 0; i < items.ordinality(); i++)
        check(check, items.at(i).wfid);
}

/// Returns true if a clause may need an item that is held while the clause runs. For a clause of a failure, these are
/// its own item and the items that need it.
bool mayWaitInRing(const CWorkflowItems &items)
{
    enum class Seen
    {
        onTheWay,
        done
    };
    std::unordered_map<unsigned, Seen> seen;
    auto isInRing = [&](auto &self, unsigned wfid) -> bool {
        if (!wfid)
            return false;
        auto [at, isNew] = seen.try_emplace(wfid, Seen::onTheWay);
        if (!isNew)
            return at->second == Seen::onTheWay;
        const CWorkflowItem &item = items.item(wfid);
        bool found = self(self, item.onFailure) || self(self, item.recoveryItem);
        forEachInput(item, [&](unsigned input) {
            found = found || self(self, input) || self(self, items.item(input).onSuccess);
        });
        seen[wfid] = Seen::done;
        return found;
    };
    for (unsigned i = 0; i < items.ordinality(); i++)
        if (isInRing(isInRing, items.at(i).wfid))
            return true;
    return false;
}

/// Marks what retries may repeat: items with all that they need, and their recovery.
void markRepeatable(const CWorkflowItems &items)
{
    auto mark = [&](auto &self, unsigned wfid) -> void {
        CWorkflowItem &item = items.item(wfid);
        if (!std::exchange(item.mayRunAgain, true))
            forEachInput(item, [&](unsigned input) { self(self, input); });
    };
    for (unsigned i = 0; i < items.ordinality(); i++) {
        const CWorkflowItem &item = items.at(i);
        if (!item.maxRetries)
            continue;
        mark(mark, item.wfid);
        if (item.recoveryItem)
            mark(mark, item.recoveryItem);
    }
}

bool isOnce(const CWorkflowItems &items, unsigned wfid) { return items.item(wfid).mode == ItemMode::once; }

/// Returns the items that no other item names, and those of mode "once". A clause that uses its own item names it, too.
/// Such an item is found because no other item leads to it.
UnsignedArray findTopItems(const CWorkflowItems &items)
{
    std::unordered_set<unsigned> named, clauses, reached;
    for (unsigned i = 0; i < items.ordinality(); i++) {
        const CWorkflowItem &item = items.at(i);
        forEachInput(item, [&](unsigned wfid) { named.insert(wfid); });
        clauses.insert({item.onSuccess, item.onFailure, item.recoveryItem});
    }
    auto reach = [&](auto &self, unsigned wfid) -> void {
        if (!wfid || !reached.insert(wfid).second)
            return;
        const CWorkflowItem &item = items.item(wfid);
        forEachInput(item, [&](unsigned input) { self(self, input); });
        for (unsigned clause : {item.onSuccess, item.onFailure, item.recoveryItem})
            self(self, clause);
    };

    UnsignedArray top;
    auto add = [&](auto isWanted) {
        for (unsigned i = 0; i < items.ordinality(); i++) {
            const CWorkflowItem &item = items.at(i);
            if (clauses.count(item.wfid) || !isWanted(item.wfid))
                continue;
            if (!item.waitsForEvent())
                top.append(item.wfid);
            reach(reach, item.wfid);
        }
    };
    add([&](unsigned wfid) { return isOnce(items, wfid) || !named.count(wfid); });
    add([&](unsigned wfid) { return !reached.count(wfid); });
    std::sort(top.begin(), top.end());
    return top;
}

/// Returns true for exceptions of the machine itself, which are not failures of an item.
bool isOfRun(const IException *e)
{
    auto *failure = dynamic_cast<const WorkflowException *>(e);
    return failure && failure->type >= WorkflowException::ABORT;
}

bool givesWay(const IException *e)
{
    auto *failure = dynamic_cast<const WorkflowException *>(e);
    return failure && failure->type == WorkflowException::GIVE_WAY;
}

/// Returns true if this failure cannot be handled by a clause, so that the whole run ends.
bool endsRun(const IException *e)
{
    if (isOfRun(e))
        return true;
    try {
        checkRun();
        return false;
    } catch (IException *reason) {
        reason->Release();
        return true;
    }
}
} // namespace

WorkflowMachine::WorkflowMachine(const IContextLogger &logger) : logctx(logger), current(new Run) {}
WorkflowMachine::~WorkflowMachine() = default;

void WorkflowMachine::perform(IGlobalCodeContext *ctx, IOxtProcess *process)
{
    REQUIRE(!current->process);
    current->ctx = ctx;
    current->process = process;
    begin();
    try {
        checkLoops(*workflow);
        markRepeatable(*workflow);
        current->inParallel = getParallelFlag() && getThreadNumFlag() > 1 && !mayWaitInRing(*workflow);
        current->spareThreads = current->inParallel ? int(getThreadNumFlag()) - 1 : 0;
        for (bool isDone = false; !isDone;) {
            prepareVersions();
            try {
                if (mayContinue)
                    runMissedClauses();
                runTopItems();
                runEventItems();
                isDone = true;
            } catch (IException *e) {
                Owned<IException> failure(e);
                // An item may have run on another thread in the meantime.
                if (!givesWay(e) || !canStartOver())
                    throw failure.detach();
                startOver();
            }
        }
    } catch (...) {
        try {
            end();
        } catch (...) {
            logCaught("Could not clean up after a failed workflow");
        }
        throw;
    }
    end();
}

/// Returns whether the item is a persist, or reports the version of one.
bool WorkflowMachine::isOfPersist(const CWorkflowItem &item) const
{
    bool found = item.mode == ItemMode::persist;
    for (unsigned i = 0; i < workflow->ordinality(); i++)
        found |= workflow->at(i).persistWfid == item.wfid;
    return found;
}

/// Returns whether the item is complete, and stays valid if others build persists in the meantime.
bool WorkflowMachine::isSettled(const CWorkflowItem &item) const
{
    return item.state == ItemState::done &&
           (!item.onSuccess || workflow->item(item.onSuccess).state == ItemState::done) && !isOfPersist(item) &&
           listInputPersists(item).empty();
}

bool WorkflowMachine::canStartOver() const
{
    for (unsigned i = 0; i < workflow->ordinality(); i++) {
        const CWorkflowItem &item = workflow->at(i);
        const bool mayRepeat = isOfPersist(item) || (item.mayRunAgain && item.state != ItemState::done);
        if (item.hasRun && !mayRepeat && !isSettled(item))
            return false;
    }
    return true;
}

/// Keeps what is settled, and what earlier runs of the workunit have done.
void WorkflowMachine::startOver()
{
    std::vector<unsigned> repeated;
    {
        LockScope block(current->lock);
        for (auto &[wfid, run] : current->items) {
            if (!run.ranHere || isSettled(workflow->item(wfid)))
                continue;
            run = {};
            workflow->item(wfid).state = ItemState::ready;
            workflow->item(wfid).hasRun = false;
            repeated.push_back(wfid);
        }
    }
    if (noteRepeat)
        for (unsigned wfid : repeated)
            noteRepeat(wfid);
    letOthersGoFirst();
}

/// If an earlier run of the workunit ended during the success clause of an item, the clause is still due.
void WorkflowMachine::runMissedClauses()
{
    for (unsigned i = 0; i < workflow->ordinality(); i++) {
        const CWorkflowItem &item = workflow->at(i);
        if (item.state == ItemState::done && item.onSuccess && workflow->item(item.onSuccess).state == ItemState::ready)
            runClause("SUCCESS", item.onSuccess);
    }
}

/// Any item may use what the items of mode "once" compute, also without naming them.
void WorkflowMachine::runTopItems()
{
    UnsignedArray once, others;
    for (unsigned wfid : findTopItems(*workflow))
        (isOnce(*workflow, wfid) ? once : others).append(wfid);
    executeInParallel(once);
    executeInParallel(others);
}

// ---- Events

void WorkflowMachine::runEventItems()
{
    auto someoneWaits = [this] {
        for (unsigned i = 0; i < workflow->ordinality(); i++)
            if (workflow->at(i).waitsForEvent() && workflow->at(i).eventCount)
                return true;
        return false;
    };
    if (!someoneWaits())
        return;
    schedulingStart(); // may also bring events
    while (someoneWaits()) {
        checkForAbort(0, nullptr);
        if (!runArrivedItems() && !schedulingPull() && !schedulingPullStop()) {
            waiting = true;
            return;
        }
    }
    schedulingPullStop();
}

bool WorkflowMachine::runArrivedItems()
{
    bool any = false;
    for (unsigned i = 0; i < workflow->ordinality(); i++)
        if (workflow->at(i).hasEvent) {
            runEventItem(workflow->at(i));
            workflow->at(i).hasEvent = false; // if the item has given way, the event is still to come
            any = true;
        }
    return any;
}

void WorkflowMachine::runEventItem(CWorkflowItem &item)
{
    auto setEvent = [this](const char *name, const char *extra) {
        LockScope block(current->lock);
        current->eventName = current->keepText(name);
        current->eventExtra = current->keepText(extra);
    };
    prepareAgain(item, true);
    for (const unsigned clause : {item.onSuccess, item.onFailure})
        if (clause)
            prepareAgain(workflow->item(clause), true);
    setEvent(item.arrivedName.get(), item.arrivedText.get());
    execute(item);
    setEvent("", "");
    if (item.eventCount > 0)
        item.eventCount--;
}

// ---- Items

void WorkflowMachine::execute(CWorkflowItem &item)
{
    ItemClaim claim(*current, item);
    if (!claim)
        return;
    try {
        executeWithRetries(item);
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (item.onFailure && !endsRun(e))
            runClause("FAILURE", item.onFailure);
        claim.end(ItemState::failed, e);
        throw failure.detach();
    }
    claim.end(ItemState::done, nullptr);
    if (item.onSuccess)
        runClause("SUCCESS", item.onSuccess);
}

/// Throws the first failure.
void WorkflowMachine::executeWithRetries(CWorkflowItem &item)
{
    Owned<IException> first;
    for (unsigned retriesLeft = item.maxRetries;; retriesLeft--) {
        try {
            executeBody(item);
            return;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (!isOfRun(e))
                noteFailure(item.wfid, e); // if the workunit was aborted, this throws the reason
            if (endsRun(e))
                throw failure.detach();
            if (!first)
                first = std::move(failure);
        }
        if (!retriesLeft)
            throw first.detach();
        try {
            if (item.recoveryItem) {
                CWorkflowItem &recovery = workflow->item(item.recoveryItem);
                prepareAgain(recovery, true);
                execute(recovery);
            }
        } catch (IException *e) {
            Owned<IException> failure(e);
            throw endsRun(e) ? failure.detach() : first.detach();
        }
        if (noteRepeat)
            noteRepeat(item.wfid);
        prepareInputsAgain(item);
    }
}

void WorkflowMachine::executeBody(CWorkflowItem &item)
{
    checkForAbort(item.wfid, nullptr);
    bool isSingle = item.mode == ItemMode::persist || item.mode == ItemMode::critical;
    if (!isSingle)
        runDependencies(item);
    time_t startTime = time(nullptr);
    ElapsedTimer timer;
    switch (item.mode) {
    case ItemMode::persist: {
        SingleTurn turn(*current);
        doExecutePersistItem(item);
        break;
    }
    case ItemMode::critical: {
        SingleTurn turn(*current);
        doExecuteCriticalItem(item);
        break;
    }
    case ItemMode::condition:
        executeCondition(item);
        break;
    case ItemMode::sequential:
        executeAll(item.children);
        break;
    case ItemMode::parallel:
        executeInParallel(item.children);
        break;
    default:
        runItem(item);
        break;
    }
    noteTiming(item.wfid, startTime, timer.elapsedNs());
}

void WorkflowMachine::executeCondition(CWorkflowItem &item)
{
    CWorkflowItem &test = workflow->item(item.children.item(0));
    bool value;
    {
        SingleTurn turn(*current);
        execute(test);
        if (!test.condition) // the code of another item, which ran for this one, has set the condition
            test.condition = current->condition;
        value = *test.condition;
    }
    unsigned place = value ? 1 : 2;
    if (unsigned branch = place < item.children.length() ? item.children.item(place) : 0)
        execute(workflow->item(branch));
}

void WorkflowMachine::executeAll(const UnsignedArray &wfids)
{
    for (unsigned wfid : wfids)
        execute(workflow->item(wfid));
}

void WorkflowMachine::executeInParallel(const UnsignedArray &wfids)
{
    int wanted = int(wfids.length()) - 1;
    if (!current->inParallel || wanted <= 0 || SingleTurn::isMine(*current))
        return executeAll(wfids);

    std::atomic<int> &spare = current->spareThreads; // each loop takes some of them
    int helpers, now = spare;
    do
        helpers = std::min(now, wanted);
    while (!spare.compare_exchange_weak(now, now - helpers));
    const AtEnd giveBack([&] { spare += helpers; });
    constexpr bool stopAfterFailure = true;
    inParallel(
        wfids.length(), unsigned(helpers) + 1, [&](unsigned i) { execute(workflow->item(wfids.item(i))); },
        stopAfterFailure);
}

void WorkflowMachine::runDependencies(CWorkflowItem &item) { executeInParallel(item.dependencies); }
void WorkflowMachine::runDependency(CWorkflowItem &, unsigned wfid) { execute(workflow->item(wfid)); }

namespace {
class ItemContext final : public GlobalCodeContextExtra
{
public:
    ItemContext(IGlobalCodeContext *outer, CWorkflowItem &item)
        : GlobalCodeContextExtra(outer, item.wfid), item(item), outerItem(std::exchange(runningItem, item.wfid)),
          mayOuterItemRepeat(std::exchange(mayRunningItemRepeat, item.mayRunAgain))
    {
    }
    ~ItemContext()
    {
        runningItem = outerItem;
        mayRunningItemRepeat = mayOuterItemRepeat;
    }
    ItemContext(const ItemContext &) = delete;
    ItemContext &operator=(const ItemContext &) = delete;
    void setWorkflowCondition(bool value) override
    {
        item.condition = value;
        GlobalCodeContextExtra::setWorkflowCondition(value);
    }

private:
    CWorkflowItem &item;
    const unsigned outerItem;
    const bool mayOuterItemRepeat;
};
} // namespace

void WorkflowMachine::runItem(CWorkflowItem &item)
{
    item.hasRun.store(true, std::memory_order_relaxed);
    ItemContext itemContext(current->ctx, item);
    current->process->perform(&itemContext, item.wfid);
}

// ---- Failures

void WorkflowMachine::runClause(const char *type, unsigned wfid)
{
    try {
        execute(workflow->item(wfid));
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (endsRun(e)) {
            workflow->item(wfid).state = ItemState::ready; // it has not failed: see runMissedClauses
            throw failure.detach();
        }
        reportContingencyFailure(type, e);
    }
}

void WorkflowMachine::noteFailure(unsigned wfid, IException *e)
{
    e->Link(); // for the hook, which releases it if it throws
    checkForAbort(wfid, e);
    e->Release();
    StringBuffer message;
    e->errorMessage(message);
    LockScope block(current->lock);
    current->failCode = e->errorCode();
    current->failMessage = current->keepText(message.text());
}

/// Versions of persists have to be reported in each run that needs them. An earlier run may have left them as done, if
/// it failed before the persist was built.
void WorkflowMachine::prepareVersions()
{
    for (unsigned i = 0; i < workflow->ordinality(); i++) {
        const CWorkflowItem &item = workflow->at(i);
        if (item.persistWfid && item.state != ItemState::done)
            workflow->item(item.persistWfid).state = ItemState::ready;
    }
}

/// A retry only repeats what this run has done itself. But for events and recoveries, items are also repeated if an
/// earlier run of the workunit has done them.
void WorkflowMachine::prepareAgain(CWorkflowItem &item, bool alsoOfOtherRuns)
{
    {
        LockScope block(current->lock);
        Run::ItemRun &run = current->items[item.wfid];
        bool wasRun = run.ranHere || (alsoOfOtherRuns && item.state != ItemState::ready);
        if (!wasRun || run.runner)
            return;
        run.ranHere = false;
        item.state = ItemState::ready;
    }
    if (noteRepeat)
        noteRepeat(item.wfid);
    prepareInputsAgain(item, alsoOfOtherRuns);
}

void WorkflowMachine::prepareInputsAgain(CWorkflowItem &item, bool alsoOfOtherRuns)
{
    forEachInput(item, [&](unsigned wfid) { prepareAgain(workflow->item(wfid), alsoOfOtherRuns); });
}

// ---- Persists

std::vector<const CWorkflowItem *> WorkflowMachine::listInputPersists(const CWorkflowItem &item) const
{
    std::vector<const CWorkflowItem *> found;
    std::unordered_set<unsigned> seen;
    auto visit = [&](auto &self, const CWorkflowItem &from) -> void {
        forEachInput(from, [&](unsigned wfid) {
            if (!seen.insert(wfid).second)
                return;
            const CWorkflowItem &input = workflow->item(wfid);
            if (input.mode == ItemMode::persist)
                found.push_back(&input);
            self(self, input);
        });
    };
    visit(visit, item);
    return found;
}

// ---- What generated code asks and tells

void WorkflowMachine::setCondition(bool value) { current->condition = value; }

void WorkflowMachine::returnPersistVersion(PersistVersion *version)
{
    LockScope block(finishPersistCritSec);
    persist.take(version);
}

const char *WorkflowMachine::queryEventName() const
{
    LockScope block(current->lock);
    return current->eventName;
}
const char *WorkflowMachine::queryEventExtra() const
{
    LockScope block(current->lock);
    return current->eventExtra;
}
int WorkflowMachine::queryLastFailCode() const
{
    LockScope block(current->lock);
    return current->failCode;
}
const char *WorkflowMachine::queryLastFailMessage() const
{
    LockScope block(current->lock);
    return current->failMessage;
}
