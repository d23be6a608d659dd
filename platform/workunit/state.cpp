#include "platform/workunit/state.h"
#include "platform/workunit/handle.h"

#include <chrono>

constexpr std::chrono::seconds longestWaitForUpdate{60};

WorkUnitHandle *WorkUnitState::lockForUpdate()
{
    std::unique_lock block(updateLock);
    if (updater && updatingThread == pthread_self() && updater->isAliveAndLink())
        return updater;
    if (!unlocked.wait_for(block, longestWaitForUpdate, [this] { return !updater; }))
        throwErrorf(1, "Timeout waiting for lock on %s", keepText(tree->queryAttribute("@id")));
    updater = new WorkUnitHandle(*this, true);
    updatingThread = pthread_self();
    return updater;
}

void WorkUnitState::unlock()
{
    {
        std::lock_guard block(updateLock);
        updater = nullptr;
    }
    unlocked.notify_one();
}

const char *WorkUnitState::keepText(const char *text)
{
    if (!text || !*text)
        return "";
    std::lock_guard block(textLock);
    return texts.emplace(text).first->c_str(); // elements of a set stay where they are
}

void WorkUnitState::replaceWorkflow(IPropertyTree *taken)
{
    Owned<IPropertyTree> next(taken);
    if (IPropertyTree *old = tree->queryChildNamed("Workflow")) {
        oldWorkflows.append(linked(old));
        tree->removeChild(old);
    }
    if (next)
        tree->addChild(nullptr, next.detach());
}
