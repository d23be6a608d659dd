// The init hooks of the libraries.

#include "platform/core/caught.h"
#include "platform/core/process.h"

#include <mutex>
#include <vector>

namespace {

/// Never destroyed, because hooks of other libraries deregister when their static objects are destroyed, in any order.
struct ModuleRegistry
{
    std::mutex lock; // not held while a hook runs, because the hook may load a library that registers more
    std::vector<ModuleHooks *> registered;
    std::vector<ModuleHooks *> started; // in the order in which they ran

    ModuleHooks *startNext()
    {
        std::lock_guard guard(lock);
        ModuleHooks *next = nullptr;
        for (ModuleHooks *hooks : registered)
            if (!hooks->running && (!next || hooks->order < next->order))
                next = hooks;
        if (next) {
            next->running = true;
            started.push_back(next);
        }
        return next;
    }
    /// Gets the exit hook of the module that was started last. This module then counts as stopped.
    bool stopLast(void (*&exit)())
    {
        std::lock_guard guard(lock);
        if (started.empty())
            return false;
        started.back()->running = false;
        exit = started.back()->exit;
        started.pop_back();
        return true;
    }
    /// Forgets a module whose init failed. There is nothing to undo, and the next start tries it again.
    void cancel(ModuleHooks *hooks)
    {
        std::lock_guard guard(lock);
        hooks->running = false;
        std::erase(started, hooks);
    }
    void forget(ModuleHooks *hooks)
    {
        std::lock_guard guard(lock);
        std::erase(registered, hooks);
        std::erase(started, hooks);
    }
};

ModuleRegistry &modules()
{
    static ModuleRegistry *const registry = new ModuleRegistry;
    return *registry;
}

} // namespace

ModuleHooks::ModuleHooks(unsigned order, bool (*init)(), void (*exit)()) : order(order), init(init), exit(exit)
{
    ModuleRegistry &registry = modules();
    std::lock_guard guard(registry.lock);
    registry.registered.push_back(this);
}

ModuleHooks::~ModuleHooks() { modules().forget(this); }

void InitModuleObjects()
{
    while (ModuleHooks *hooks = modules().startNext()) {
        if (!hooks->init)
            continue;
        Owned<IException> failure;
        try {
            if (!hooks->init())
                failure.take(makeErrorf(errorInternal, "Initialisation of module %u failed", hooks->order));
        } catch (...) {
            failure.take(takeCaught());
        }
        if (failure) {
            modules().cancel(hooks);
            ExitModuleObjects();
            throw failure.detach();
        }
    }
}

void ExitModuleObjects()
{
    void (*exit)();
    while (modules().stopLast(exit)) {
        if (!exit)
            continue;
        try {
            exit();
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            StringBuffer text;
            baseMessage(baseError, "A module's exit failed: %s", describeError(failure.get(), text).text());
        }
    }
}
