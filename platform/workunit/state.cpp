/*
 * Keeps one workunit tree in memory for all its handles. A change that spans several calls runs
 * between lockForUpdate and unlock: the first takes the lock of this process and then that of the
 * store, the second saves and gives them back in reverse order. Texts, the user descriptor and
 * replaced workflows are kept until the workunit ends, so borrowed pointers stay valid.
 */
#include "platform/workunit/state.h"
#include "platform/observe/keepgoing.h"
#include "platform/store/backend.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/results.h"

constexpr unsigned longestWaitForUpdateMs = 60000;

// ---- The update lock

WorkUnitHandle *WorkUnitState::lockForUpdate()
{
    LockScope block(updateLock);
    // A nested call in the updating thread gets the same handle with one more link. `updater`
    // holds no reference, so isAliveAndLink has to rule out a handle that is already ending.
    if (updater && updatingThread == pthread_self() && updater->isAliveAndLink())
        return updater;
    if (!unlocked.wait(updateLock, longestWaitForUpdateMs, [this]() NEEDS_LOCK(updateLock) { return !isTaken; }))
        throwLockTimeout(queryId());
    Owned<WorkUnitHandle> handle(new WorkUnitHandle(*this, true)); // releases the lock, even if the store fails
    isTaken = true;
    // The mutex is free while the store is asked; isTaken already makes other updaters wait. If
    // lockInStore throws, releasing the handle calls unlock, which takes this mutex itself.
    block.leave();
    lockInStore();
    block.enter();
    updatingThread = pthread_self();
    updater = handle.get();
    return handle.detach();
}

void WorkUnitState::unlock() noexcept
{
    // Saving comes first, while the store lock is still held. isTaken is reset last, so the next
    // updater in this process finds the store lock given back.
    try {
        commit(true);
    } catch (...) {
        logCaught("Could not save the changes of a workunit");
    }
    unlockInStore();
    {
        LockScope block(updateLock);
        updater = nullptr;
        isTaken = false;
    }
    unlocked.notify_one();
}

// ---- What readers borrow

const char *WorkUnitState::queryId()
{
    ReadLockScope block(content);
    return keepText(tree->queryAttribute("@id"));
}

const char *WorkUnitState::keepText(const char *text)
{
    if (!text || !*text)
        return "";
    LockScope block(textLock);
    return texts.emplace(text).first->c_str(); // the address of an element in the set does not change
}

IUserDescriptor *WorkUnitState::queryUserDescriptor()
{
    // The temporary reading holds `content` until keepText has copied the name. textLock is taken
    // afterwards, because keepText takes it too.
    const char *name = keepText(WorkUnitReading(*this)->queryAttribute("@user"));
    LockScope block(textLock);
    if (!user && *name) {
        user.take(createUserDescriptor());
        user->set(name, nullptr);
    }
    return user.get();
}

void WorkUnitState::keepWorkflow()
{
    if (IPropertyTree *old = tree->queryChildNamed("Workflow"))
        oldWorkflows.append(linked(old));
}

void WorkUnitState::replaceWorkflow(IPropertyTree *taken)
{
    Owned<IPropertyTree> next(taken);
    keepWorkflow();
    if (IPropertyTree *old = tree->queryChildNamed("Workflow"))
        tree->removeChild(old);
    tree->addChild(nullptr, next.detach());
}

// ---- Parts

IWorkUnitResult *WorkUnitState::getResult(const char *name, int sequence)
{
    ReadLockScope block(content);
    const IPropertyTree *results = tree->queryChildNamed("Results");
    IPropertyTree *result = results ? findResult(*results, name, sequence) : nullptr;
    return result ? createWorkUnitResult(*this, *result) : nullptr;
}

void WorkUnitState::changeResult(const char *name, int sequence, const Change &change)
{
    WriteLockScope block(content);
    IPropertyTree *results = tree->ensureChild("Results");
    IPropertyTree *result = findResult(*results, name, sequence);
    change(result ? *result : *results->addChild(nullptr, createResult("Result", name, sequence)));
}

IPropertyTree *WorkUnitState::getResults()
{
    ReadLockScope block(content);
    return linked(tree->queryChildNamed("Results"));
}

void WorkUnitState::changeGraphStatistics(const char *graph, const Change &change)
{
    WriteLockScope block(content);
    IPropertyTree *all = tree->ensureChild("Statistics");
    IPropertyTree *mine = all->findChild("Graph", "@name", graph);
    if (!mine) {
        mine = all->addChild(nullptr, createPTree("Graph"));
        mine->setAttribute("@name", graph);
    }
    change(*mine);
}

IPropertyTree *WorkUnitState::getGraphStatistics(const char *graph)
{
    ReadLockScope block(content);
    const IPropertyTree *all = tree->queryChildNamed("Statistics");
    const IPropertyTree *mine = all ? all->findChild("Graph", "@name", graph) : nullptr;
    // A copy, because the caller reads it after the lock is released, while others may change the
    // original.
    return mine ? copyPTree(mine) : nullptr;
}

IPropertyTree *WorkUnitState::getWholeTree()
{
    ReadLockScope block(content);
    return copyPTree(tree.get());
}
