#pragma once

// What all handles of one workunit in this process share. Used inside this library alone.

#include "platform/threads/lock.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <condition_variable>
#include <mutex>
#include <string>
#include <unordered_set>

class WorkUnitHandle;

/// The tree with two locks. `content` guards single reads and writes. The update lock keeps others from changing the
/// workunit over several calls: it belongs to one handle and to the thread that made it, and ends with that handle.
class WorkUnitState : public CInterface
{
public:
    explicit WorkUnitState(IPropertyTree *taken) : tree(taken) {}

    WorkUnitHandle *lockForUpdate(); // new reference
    void unlock();

    /// The same text, valid as long as the workunit; null as "".
    const char *keepText(const char *text);
    /// Puts a new workflow in place; the old one is kept, because readers borrow it.
    void replaceWorkflow(IPropertyTree *taken);

    const Owned<IPropertyTree> tree;
    ReadWriteLock content;

private:
    std::mutex updateLock;
    std::condition_variable unlocked;
    WorkUnitHandle *updater = nullptr; // not counted; it says itself when it ends
    pthread_t updatingThread = 0;

    std::mutex textLock;
    std::unordered_set<std::string> texts;
    IArrayOf<IPropertyTree> oldWorkflows;
};
