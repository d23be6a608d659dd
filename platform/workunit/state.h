#pragma once

// What all handles of one workunit in this process share. Used inside this library alone.

#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/threads/lock.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <functional>
#include <string>
#include <unordered_set>

class WorkUnitHandle;

/// The tree with two locks. `content` guards single reads and writes. The update lock keeps others from changing the
/// workunit over several calls: it belongs to one handle and to the thread that made it, and ends with that handle.
///
/// This one lives in memory alone; the stored one (stored.h) overrides what has to reach the cluster store.
class WorkUnitState : public CFindable
{
public:
    using Change = std::function<void(IPropertyTree &)>;

    explicit WorkUnitState(IPropertyTree *taken) : tree(taken) {}

    [[nodiscard]] WorkUnitHandle *lockForUpdate(); // new reference
    void unlock() noexcept;                        // by the handle, at its end

    /// The same text, valid as long as the workunit; null as "".
    const char *keepText(const char *text);
    const char *queryId();
    IUserDescriptor *queryUserDescriptor();
    /// Puts a new workflow in place.
    void replaceWorkflow(IPropertyTree *taken) NEEDS_LOCK(content);

    virtual IWorkUnitResult *getResult(const char *name, int sequence);
    virtual void changeResult(const char *name, int sequence, const Change &change);
    virtual IPropertyTree *getResults(); // the element of all results; new reference, or null
    /// The element of one graph, made when missing. Needs no update lock.
    virtual void changeGraphStatistics(const char *graph, const Change &change);
    [[nodiscard]] virtual IPropertyTree *getGraphStatistics(const char *graph); // new reference or null
    virtual IPropertyTree *getWholeTree();
    virtual void commit(bool) {}                                // whether the update ends with it
    virtual SessionId queryRunningSession() const { return 0; } // noted with a run, so that its death is seen
    virtual bool isAbortRequested() { return false; }
    virtual void subscribeToAbort() {}
    virtual void endAbort() {} // the request has done its work; the next run does not see it

protected:
    friend class WorkUnitReading;
    friend class WorkUnitChange;
    virtual void refresh() {} // before a read
    virtual void lockInStore() {}
    virtual void unlockInStore() noexcept {}
    /// Readers borrow it: it lives as long as the workunit.
    void keepWorkflow() NEEDS_LOCK(content);

    Owned<IPropertyTree> tree GUARDED_BY(content);
    ReadWriteLock content;

private:
    Mutex updateLock;
    Condition unlocked;
    bool isTaken GUARDED_BY(updateLock) = false;
    WorkUnitHandle *updater GUARDED_BY(updateLock) = nullptr; // not counted; it says itself when it ends
    pthread_t updatingThread GUARDED_BY(updateLock) = 0;

    Mutex textLock;
    std::unordered_set<std::string> texts GUARDED_BY(textLock);
    Owned<IUserDescriptor> user GUARDED_BY(textLock);
    IArrayOf<IPropertyTree> oldWorkflows GUARDED_BY(content);
};

/// The tree for one read.
class WorkUnitReading
{
public:
    explicit WorkUnitReading(WorkUnitState &state) : tree(fresh(state)), lock(state.content) {}
    const IPropertyTree *operator->() const { return tree.get(); }
    const IPropertyTree &operator*() const { return *tree; }

private:
    static const Owned<IPropertyTree> &fresh(WorkUnitState &state)
    {
        state.refresh();
        return state.tree;
    }
    const Owned<IPropertyTree> &tree; // looked at under the lock alone
    ReadLockScope lock;
};

/// The tree for one change.
class LOCK_ATTRIBUTE(scoped_lockable) WorkUnitChange
{
public:
    explicit WorkUnitChange(WorkUnitState &state) TAKES_LOCK(state.content) : lock(state.content), tree(*state.tree) {}
    ~WorkUnitChange() LEAVES_LOCK() {}
    IPropertyTree *operator->() const { return &tree; }
    IPropertyTree &operator*() const { return tree; }

private:
    WriteLockScope lock;
    IPropertyTree &tree;
};
