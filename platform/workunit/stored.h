#pragma once

// Workunits in the cluster store. Used inside this library alone.
//
//   WorkUnits/WorkUnit[@id='...']       all but what follows
//     .../Results/Result[@key='...']    one for each result: "5", or below 0 "-1:name"
//     .../Statistics/Graph[@name='...']
//   WorkUnits/Abort[@id='...']          there when someone wants it to end
//   Persists/Persist[@name='...']       results of sequence -2: shared by all workunits
//
// So a setter writes one result, not the workunit, and who looks at the state never loads rows.

#include "platform/store/update.h"
#include "platform/workunit/state.h"

#include <atomic>
#include <map>

/// In bytes: what SQLite takes in one row, and somewhat less. Only tests change it.
extern size_t largestStoredResult;

class StoredWorkUnit final : public WorkUnitState
{
public:
    /// The one object of that id in this process; null when the store has no such workunit.
    static Owned<StoredWorkUnit> open(const char *wuid);
    /// Takes the tree over. False: the id is taken.
    static bool create(const char *wuid, IPropertyTree *taken);
    /// The same, to be written with other things.
    static void addNew(StoreWrites &writes, const char *wuid, IPropertyTree *taken);
    static bool remove(const char *wuid);
    /// As the store has it. True also when it has no such workunit.
    static bool hasEnded(const char *wuid);
    static void endSubscriptions();

    StoredWorkUnit(const char *wuid, IPropertyTree *taken, std::string bytes);
    ~StoredWorkUnit() override;
    void beforeDispose() override;

    IWorkUnitResult *getResult(const char *name, int sequence) override;
    void changeResult(const char *name, int sequence, const Change &change) override;
    IPropertyTree *getResults() override;
    void changeGraphStatistics(const char *graph, const Change &change) override;
    IPropertyTree *getGraphStatistics(const char *graph) override;
    IPropertyTree *getWholeTree() override;
    void commit(bool endsUpdate) override;
    SessionId queryRunningSession() const override;
    bool isAbortRequested() override;
    void subscribeToAbort() override;
    void endAbort() override { abortEnded = true; }

protected:
    void refresh() override;
    void lockInStore() override;
    void unlockInStore() noexcept override;

private:
    class AbortWatch;

    std::string resultEntry(const char *name, int sequence) const;
    IPropertyTree *findChanged(const std::string &entry) const;
    void install(std::string &&bytes) NEEDS_LOCK(content);
    void noteDeadRun() NEEDS_LOCK(content);
    void endSubscription();
    void forgetAbort();

    const std::string id;
    const std::string entry;
    std::string storedBytes;                                     // of the tree, as the store has it
    std::map<std::string, Linked<IPropertyTree>> changedResults; // by entry; not written yet
    std::atomic<bool> isUpdating{false};                         // nobody else changes it then
    std::atomic<unsigned> commits{0};
    std::atomic<uint64_t> nextLook{0}; // ns; when a reader asks the store again
    std::atomic<uint64_t> nextAbortLook{0};
    std::atomic<bool> isAborted{false};
    std::atomic<bool> abortEnded{false}; // its request goes with the next commit
    Owned<IRemoteConnection> storeLock;

    Mutex watchLock;
    Owned<AbortWatch> watch GUARDED_BY(watchLock);
    SubscriptionId subscription GUARDED_BY(watchLock) = 0;
};
