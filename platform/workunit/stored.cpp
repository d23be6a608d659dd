#include "platform/workunit/stored.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/runtime/codecontext.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/results.h"

namespace {
constexpr uint64_t lookInterval = 1000000000;
} // namespace

size_t largestStoredResult = 999000000;

namespace {

/// All stored workunits that are in use. Objects are found, added and removed with its lock.
struct Registry
{
    Mutex lock;
    CopyMapStringToMyClass<StoredWorkUnit> workunits GUARDED_BY(lock);
};
Registry &registry()
{
    static Registry &instance = *new Registry; // never destroyed, because workunits may end after static objects
    return instance;
}

std::string entryOf(const char *collection, const char *key, const char *value)
{
    StringBuffer path(collection);
    appendPathValue(path.append('[').append(key).append('='), value).append(']');
    return path.text();
}
std::string workunitEntry(const char *wuid) { return entryOf("WorkUnits/WorkUnit", "@id", wuid); }
std::string abortEntry(const char *wuid) { return entryOf("WorkUnits/Abort", "@id", wuid); }

IPropertyTree *fromBytes(const std::string &bytes)
{
    MemoryBuffer buffer;
    buffer.wrap(bytes.size(), bytes.data());
    return deserializePTree(buffer);
}

bool readEntry(const std::string &entry, std::string &bytes)
{
    MemoryBuffer tree;
    uint64_t version;
    if (!getStoreBackend()->read(entry.c_str(), tree, version) || !tree.length())
        return false;
    bytes.assign(reinterpret_cast<const char *>(tree.toByteArray()), tree.length());
    return true;
}
IPropertyTree *readTree(const std::string &entry)
{
    std::string bytes;
    return readEntry(entry, bytes) ? fromBytes(bytes) : nullptr;
}
bool hasEntry(const std::string &entry)
{
    std::string bytes;
    return readEntry(entry, bytes);
}

/// Returns false if the store has no room for an entry of this size.
bool tryAdd(StoreWrites &writes, const std::string &entry, const IPropertyTree &tree)
{
    writes.add(entry, tree);
    if (writes.queryLastSize() <= largestStoredResult)
        return true;
    writes.dropLast();
    return false;
}

std::string resultKey(const char *name, int sequence)
{
    return std::to_string(sequence) + (sequence < 0 ? ":" + std::string(name ? name : "") : "");
}
std::string resultEntryOf(const std::string &workunit, const char *name, int sequence)
{
    return entryOf((workunit + "/Results/Result").c_str(), "@key", resultKey(name, sequence).c_str());
}

/// Returns true for states in which the process that runs the workunit may have died unnoticed.
bool isRunState(int state)
{
    return state == WUStateRunning || state == WUStateBlocked || state == WUStateDebugPaused ||
           state == WUStateDebugRunning;
}

/// Returns true if a power failure would also end the run itself. Then only the end of the run has to be written
/// durably. This is not so for a database on another machine, which may fail alone.
bool endsWithThisMachine(const IPropertyTree &workunit)
{
    return isRunState(workunit.readInt("@state")) &&
           workunit.readInt64("@session") == querySessionManager().queryOwnSession() &&
           !getStoreBackend()->isForManyMachines();
}
} // namespace

// ---- Finding, making, removing

Owned<StoredWorkUnit> StoredWorkUnit::open(const char *wuid)
{
    checkWorkUnitId(wuid);
    Registry &known = registry();
    Owned<StoredWorkUnit> workunit; // declared before the lock, which its release takes
    {
        LockScope block(known.lock);
        workunit.take(known.workunits.getAlive(wuid));
    }
    if (workunit)
        return hasEntry(workunit->entry) ? std::move(workunit) : Owned<StoredWorkUnit>();
    std::string bytes;
    if (!readEntry(workunitEntry(wuid), bytes))
        return {};
    LockScope block(known.lock);
    if (StoredWorkUnit *found = known.workunits.getAlive(wuid)) // another thread has opened it in the meantime
        return Owned<StoredWorkUnit>(found);
    Owned<IPropertyTree> tree(fromBytes(bytes));
    workunit.take(new StoredWorkUnit(wuid, tree.detach(), bytes));
    known.workunits.setValue(wuid, workunit.get());
    return workunit;
}

StoredWorkUnit::StoredWorkUnit(const char *wuid, IPropertyTree *taken, std::string bytes)
    : WorkUnitState(taken), id(wuid), entry(workunitEntry(wuid)), storedBytes(std::move(bytes))
{
    noteDeadRun();
    nextLook = nsTick() + lookInterval;
}
StoredWorkUnit::~StoredWorkUnit() = default;

void StoredWorkUnit::beforeDispose()
{
    {
        LockScope block(registry().lock);
        registry().workunits.removeIfValue(id.c_str(), this);
    }
    endSubscription();
}

bool StoredWorkUnit::create(const char *wuid, IPropertyTree *taken)
{
    StoreWrites writes;
    addNew(writes, wuid, taken);
    return writes.run();
}

void StoredWorkUnit::addNew(StoreWrites &writes, const char *wuid, IPropertyTree *taken)
{
    checkWorkUnitId(wuid);
    Owned<IPropertyTree> tree(taken);
    std::string entry = workunitEntry(wuid);
    if (const IPropertyTree *results = tree->queryChildNamed("Results")) {
        for (IPropertyTree &result : eachMatch(results, "Result")) {
            int sequence = result.readInt("@seq");
            result.setAttribute("@key", resultKey(result.queryAttribute("@name"), sequence).c_str());
            writes.add(resultEntryOf(entry, result.queryAttribute("@name"), sequence), result);
        }
        tree->removeChild(results);
    }
    writes.add(entry, *tree, 0);
}

bool StoredWorkUnit::remove(const char *wuid)
{
    Owned<StoredWorkUnit> workunit = open(wuid);
    if (!workunit)
        return false;
    Owned<WorkUnitHandle> update(workunit->lockForUpdate());
    StringArray entries;
    Owned<IStoreBackend> backend = getStoreBackend();
    backend->list(workunit->entry.c_str(), entries);
    entries.append(abortEntry(wuid).c_str());
    std::vector<StoreWrite> writes;
    for (unsigned i = 0; i < entries.length(); i++)
        writes.push_back({entries.item(i), -1, nullptr});
    backend->write(writes.data(), unsigned(writes.size()));
    workunit->isUpdating = false; // so that nothing is written when this update ends
    return true;
}

bool StoredWorkUnit::hasEnded(const char *wuid)
{
    const Owned<IPropertyTree> workunit(readTree(workunitEntry(wuid)));
    const int state = workunit ? workunit->readInt("@state") : WUStateCompleted;
    return state == WUStateCompleted || state == WUStateFailed || state == WUStateAborted || state == WUStateWait;
}

// ---- The tree

/// Reads look at the store at most once per second. If it does not answer, they use the last known state.
void StoredWorkUnit::refresh()
{
    uint64_t now = nsTick();
    if (isUpdating || now < nextLook)
        return;
    nextLook = now + lookInterval;
    try {
        unsigned commitsBefore = commits;
        std::string bytes;
        if (!readEntry(entry, bytes))
            return;
        WriteLockScope block(content);
        if (!isUpdating && commits == commitsBefore) // otherwise this process has newer data
            install(std::move(bytes));
    } catch (IException *e) {
        e->Release();
    }
}

void StoredWorkUnit::install(std::string &&bytes)
{
    if (bytes != storedBytes) {
        Owned<IPropertyTree> next(fromBytes(bytes));
        keepWorkflow();
        tree = std::move(next);
        storedBytes = std::move(bytes);
    }
    noteDeadRun();
}

/// If a process dies, the state of its workunit still says that it is running. If the workunit came from a queue, its
/// job is still there and will run again, so its state becomes queued. A process that changes the workunit in the
/// meantime writes this state, with the session of the dead run.
void StoredWorkUnit::noteDeadRun()
{
    const int state = tree->readInt("@state");
    SessionId session = tree->readInt64("@session");
    if (!(isRunState(state) || state == WUStateQueued) || !session ||
        session == querySessionManager().queryOwnSession() ||
        Owned<IPropertyTree>(querySessionManager().getSession(session)))
        return;
    if (isInJobQueue(id.c_str())) {
        tree->writeInt("@state", WUStateQueued);
        return;
    }
    // The job is removed from its queue after the end of the run was written. This may have happened since the tree was
    // read.
    if (std::string now; readEntry(entry, now) && now != storedBytes)
        return install(std::move(now));
    tree->writeInt("@state", WUStateFailed);
    IPropertyTree *reason = tree->ensureChild("Exceptions")->addChild(nullptr, createPTree("Exception"));
    reason->writeText(nullptr, "The process that ran this workunit has died");
    reason->writeInt("@severity", SeverityError);
    reason->setAttribute("@source", "Quirn");
}

SessionId StoredWorkUnit::queryRunningSession() const { return querySessionManager().queryOwnSession(); }

IPropertyTree *StoredWorkUnit::getWholeTree()
{
    refresh();
    std::vector<StoreEntry> entries;
    getStoreBackend()->readAll({(entry + "/Statistics").c_str()}, entries);
    Owned<IPropertyTree> results(getResults());
    ReadLockScope block(content);
    Owned<IPropertyTree> whole(copyPTree(tree.get()));
    if (results)
        whole->addChild(nullptr, results.detach());
    for (StoreEntry &graph : entries)
        if (graph.tree.length())
            whole->ensureChild("Statistics")->addChild(nullptr, deserializePTree(graph.tree));
    return whole.detach();
}

// ---- Updating

void StoredWorkUnit::lockInStore()
{
    storeLock.take(querySDS().connect(entry.c_str(), 0, StoreModeWrite, lockTimeoutMs));
    std::string bytes;
    if (!storeLock || !readEntry(entry, bytes))
        throwErrorf(MSGAUD_user, WUErrInvalidId, "Workunit %s does not exist any more", id.c_str());
    // The other process has taken the job before it changes the workunit, for which it needs this lock, too.
    if (isJobLost(id.c_str()))
        throwErrorf(
            MSGAUD_operator, WUErrTakenOver,
            "Workunit %s was taken over by another node, because this one was too long without the cluster store",
            id.c_str());
    WriteLockScope block(content);
    isUpdating = true;
    install(std::move(bytes));
}

void StoredWorkUnit::unlockInStore() noexcept
{
    isUpdating = false;
    storeLock.clear();
}

/// What cannot be written is tried again with the next commit, except for a result that is too large.
void StoredWorkUnit::commit(bool endsUpdate)
{
    if (!isUpdating)
        return;
    WriteLockScope block(content);
    StoreWrites writes;
    std::string bytes = serializePTree(tree.get());
    if (bytes != storedBytes)
        writes.add(entry, *tree);
    bool isShared = false; // whether there are persists, which all workunits share
    std::string tooLarge;
    for (auto next = changedResults.begin(); next != changedResults.end();) {
        auto result = next++;
        isShared = isShared || !result->first.starts_with(entry);
        if (tryAdd(writes, result->first, *result->second))
            continue;
        const char *name = result->second->queryAttribute("@name");
        tooLarge = name ? name : result->second->queryAttribute("@seq");
        changedResults.erase(result);
    }
    const bool endsAbort = abortEnded;
    if (endsAbort)
        writes.remove(abortEntry(id.c_str()));
    writes.run(isShared || !endsWithThisMachine(*tree), endsUpdate ? storeLock.get() : nullptr);
    commits++;
    storedBytes = std::move(bytes);
    changedResults.clear();
    if (endsAbort)
        forgetAbort();
    if (!tooLarge.empty())
        throwErrorf(MSGAUD_user, WUErrResultTooLarge, "Result %s is too large for the cluster store: %zu MB at most",
                    tooLarge.c_str(), largestStoredResult / 1000000);
}

// ---- Results

std::string StoredWorkUnit::resultEntry(const char *name, int sequence) const
{
    if (sequence == ResultSequencePersist)
        return entryOf("Persists/Persist", "@name", name ? name : "");
    return resultEntryOf(entry, name, sequence);
}

IPropertyTree *StoredWorkUnit::findChanged(const std::string &name) const
{
    auto found = changedResults.find(name);
    return found == changedResults.end() ? nullptr : found->second.get();
}

IWorkUnitResult *StoredWorkUnit::getResult(const char *name, int sequence)
{
    std::string wanted = resultEntry(name, sequence);
    {
        ReadLockScope block(content);
        if (IPropertyTree *changed = findChanged(wanted))
            return createWorkUnitResult(*this, *changed);
    }
    Owned<IPropertyTree> result(readTree(wanted));
    return result ? createWorkUnitResult(*this, *result) : nullptr;
}

void StoredWorkUnit::changeResult(const char *name, int sequence, const Change &change)
{
    std::string wanted = resultEntry(name, sequence);
    WriteLockScope block(content);
    Linked<IPropertyTree> result(findChanged(wanted));
    if (!result)
        result.take(readTree(wanted));
    if (!result) {
        result.take(createResult(sequence == ResultSequencePersist ? "Persist" : "Result", name, sequence));
        if (sequence != ResultSequencePersist)
            result->setAttribute("@key", resultKey(name, sequence).c_str());
    }
    change(*result);
    changedResults[wanted] = result;
}

IPropertyTree *StoredWorkUnit::getResults()
{
    std::vector<StoreEntry> entries;
    getStoreBackend()->readAll({(entry + "/Results").c_str()}, entries);
    Owned<IPropertyTree> results(createPTree("Results"));
    ReadLockScope block(content);
    for (StoreEntry &stored : entries)
        if (stored.tree.length() && !findChanged(stored.path))
            results->addChild(nullptr, deserializePTree(stored.tree));
    for (const auto &[name, result] : changedResults)
        if (name.starts_with(entry))
            results->addChild(nullptr, copyPTree(result.get()));
    return results.detach();
}

// ---- Statistics

/// Several processes may run parts of a graph. The second one merges its statistics with those of the first.
void StoredWorkUnit::changeGraphStatistics(const char *graph, const Change &change)
{
    std::string place = entryOf((entry + "/Statistics/Graph").c_str(), "@name", graph);
    Owned<IStoreBackend> backend = getStoreBackend();
    const bool durable = !endsWithThisMachine(*WorkUnitReading(*this));
    for (;;) {
        MemoryBuffer bytes;
        uint64_t version = 0;
        Owned<IPropertyTree> statistics;
        if (backend->read(place.c_str(), bytes, version) && bytes.length())
            statistics.take(deserializePTree(bytes));
        if (!statistics) {
            statistics.take(createPTree("Graph"));
            statistics->setAttribute("@name", graph);
        }
        change(*statistics);
        StoreWrites writes;
        writes.add(place, *statistics, int64_t(version));
        if (writes.run(durable))
            return;
    }
}

IPropertyTree *StoredWorkUnit::getGraphStatistics(const char *graph)
{
    return readTree(entryOf((entry + "/Statistics/Graph").c_str(), "@name", graph));
}

// ---- Aborts

/// May live longer than the workunit, if the store is calling it at that moment.
class StoredWorkUnit::AbortWatch final : public CInterfaceOf<ISDSNodeSubscription>
{
public:
    void notify(SubscriptionId, int flags, unsigned, const void *) override { wasTold = !(flags & StoreDeleted); }
    std::atomic<bool> wasTold{false};
};

bool StoredWorkUnit::isAbortRequested()
{
    if (isAborted)
        return true;
    {
        LockScope block(watchLock);
        if (watch && watch->wasTold.exchange(false))
            nextAbortLook = 0;
    }
    uint64_t now = nsTick();
    if (now >= nextAbortLook) {
        nextAbortLook = now + lookInterval;
        try {
            isAborted = hasEntry(abortEntry(id.c_str()));
        } catch (IException *e) { // a query is not aborted because the store does not answer
            e->Release();
        }
    }
    return isAborted;
}

void StoredWorkUnit::forgetAbort()
{
    LockScope block(watchLock);
    if (watch)
        watch->wasTold = false;
    abortEnded = isAborted = false;
}

void StoredWorkUnit::subscribeToAbort()
{
    LockScope block(watchLock);
    if (subscription)
        return;
    watch.take(new AbortWatch);
    subscription = querySDS().subscribeExact(abortEntry(id.c_str()).c_str(), watch.get(), false);
}

void StoredWorkUnit::endSubscription()
{
    LockScope block(watchLock);
    if (SubscriptionId old = std::exchange(subscription, 0))
        try {
            querySDS().unsubscribeExact(old);
        } catch (...) { // removed with the session
            dropCaught();
        }
}

void StoredWorkUnit::endSubscriptions()
{
    IArrayOf<StoredWorkUnit> all;
    {
        LockScope block(registry().lock);
        registry().workunits.forEach([&](const char *, StoredWorkUnit *workunit) {
            if (workunit->isAliveAndLink())
                all.append(workunit);
        });
    }
    for (StoredWorkUnit *workunit : all)
        workunit->endSubscription();
}

void requestAbort(const char *wuid)
{
    checkWorkUnitId(wuid);
    Owned<IPropertyTree> request(createPTree("Abort"));
    request->setAttribute("@id", wuid);
    StoreWrites writes;
    writes.add(abortEntry(wuid), *request);
    writes.run();
}

void clientShutdownWorkUnit() { StoredWorkUnit::endSubscriptions(); }
