#pragma once

// What all handles of a workunit share within this process. Only this library uses this header.

#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/threads/lock.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <functional>
#include <string>
#include <unordered_set>

class WorkUnitHandle;

/// Has the tree of the workunit and two locks. `content` protects single reads and writes. The update lock keeps others
/// from changing the workunit during several calls. It belongs to one handle and to the thread that made this handle,
/// and is released with the handle.
///
/// This class only keeps the workunit in memory. The derived class in stored.h overrides what has to be written to the
/// cluster store.
class WorkUnitState : public CFindable
{
public:
    using Change = std::function<void(IPropertyTree &)>;

    explicit WorkUnitState(IPropertyTree *taken) : tree(taken) {}

    [[nodiscard]] WorkUnitHandle *lockForUpdate(); // a new reference
    void unlock() noexcept;                        // called by the handle when it ends

    /// Returns a copy of the text that is valid as long as the workunit. Null becomes "".
    const char *keepText(const char *text);
    const char *queryId();
    IUserDescriptor *queryUserDescriptor();
    /// Replaces the workflow.
    void replaceWorkflow(IPropertyTree *taken) NEEDS_LOCK(content);

    virtual IWorkUnitResult *getResult(const char *name, int sequence);
    virtual void changeResult(const char *name, int sequence, const Change &change);
    virtual IPropertyTree *getResults(); // the element with all results; a new reference, or null
    /// Changes the element of one graph, which is created if necessary. The update lock is not needed.
    virtual void changeGraphStatistics(const char *graph, const Change &change);
    [[nodiscard]] virtual IPropertyTree *getGraphStatistics(const char *graph); // a new reference, or null
    virtual IPropertyTree *getWholeTree();
    virtual void commit(bool) {} // the argument tells whether this ends the update
    // Stored with a run, so that others notice if its process dies.
    virtual SessionId queryRunningSession() const { return 0; }
    virtual bool isAbortRequested() { return false; }
    virtual void subscribeToAbort() {}
    virtual void endAbort() {} // the run has ended because of the request, and the next run must not see it

protected:
    friend class WorkUnitReading;
    friend class WorkUnitChange;
    virtual void refresh() {} // called before reads
    virtual void lockInStore() {}
    virtual void unlockInStore() noexcept {}
    /// Keeps the old workflow as long as the workunit, because readers borrow it.
    void keepWorkflow() NEEDS_LOCK(content);

    Owned<IPropertyTree> tree GUARDED_BY(content);
    ReadWriteLock content;

private:
    Mutex updateLock;
    Condition unlocked;
    bool isTaken GUARDED_BY(updateLock) = false;
    WorkUnitHandle *updater GUARDED_BY(updateLock) = nullptr; // no reference; the handle resets it when it ends
    pthread_t updatingThread GUARDED_BY(updateLock) = 0;

    Mutex textLock;
    std::unordered_set<std::string> texts GUARDED_BY(textLock);
    Owned<IUserDescriptor> user GUARDED_BY(textLock);
    IArrayOf<IPropertyTree> oldWorkflows GUARDED_BY(content);
};

/// Gives access to the tree for one read.
class WorkUnitReading
{
public:
    explicit WorkUnitReading(WorkUnitState &state) : tree(fresh(state)), lock(state.content) {}
    const IPropertyTree *operator->() const { return tree.get(); }
    const IPropertyTree &operator*() const { return *tree; }

private:
    static const Owned<IPropertyTree> &fresh(WorkUnitState &state) UNCHECKED_LOCKS // only tells where the tree is
    {
        state.refresh();
        return state.tree;
    }
    const Owned<IPropertyTree> &tree; // may only be used with the lock
    ReadLockScope lock;
};

/// Gives access to the tree for one change.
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
