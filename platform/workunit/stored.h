#pragma once

// Keeps workunits in the cluster store. Only this library uses this header.
//
//   WorkUnits/WorkUnit[@id='...']       all that is not in one of the following entries
//     .../Results/Result[@key='...']    one for each result: "5", or "-1:name" for negative sequences
//     .../Statistics/Graph[@name='...']
//   WorkUnits/Abort[@id='...']          exists if the workunit should be aborted
//   Persists/Persist[@name='...']       results with sequence -2, which all workunits share
//
// So a setter only writes one result and not the whole workunit, and a reader of the state does not load rows.

#include "platform/store/update.h"
#include "platform/workunit/state.h"

#include <atomic>
#include <map>

/// In bytes. This is a little less than SQLite can store in one row. Only tests change it.
extern size_t largestStoredResult;

class StoredWorkUnit final : public WorkUnitState
{
public:
    /// Returns the only object for this id in this process, or null if the store has no such workunit.
    static Owned<StoredWorkUnit> open(const char *wuid);
    /// Takes ownership of the tree. Returns false if the id is in use.
    static bool create(const char *wuid, IPropertyTree *taken);
    /// Does the same, but adds the workunit to other writes.
    static void addNew(StoreWrites &writes, const char *wuid, IPropertyTree *taken);
    static bool remove(const char *wuid);
    /// Reads the state in the store. Also returns true if there is no such workunit.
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
    std::string storedBytes;                                     // the tree as it is in the store
    std::map<std::string, Linked<IPropertyTree>> changedResults; // by entry; they are not written yet
    std::atomic<bool> isUpdating{false}; // while this is true, no other process can change the workunit
    std::atomic<unsigned> commits{0};
    std::atomic<uint64_t> nextLook{0}; // in ns; after this time, a read looks at the store again
    std::atomic<uint64_t> nextAbortLook{0};
    std::atomic<bool> isAborted{false};
    std::atomic<bool> abortEnded{false}; // the next commit removes the request
    Owned<IRemoteConnection> storeLock;

    Mutex watchLock;
    Owned<AbortWatch> watch GUARDED_BY(watchLock);
    SubscriptionId subscription GUARDED_BY(watchLock) = 0;
};
