/*
 * Keeps one object for each library name, so that all users share the open library, its workunit
 * and a failure to load it. An object is found or created under a lock, then opened once outside
 * of it, and its workunit is read once when somebody asks for the whole. The cache does not keep
 * objects alive: the last user's release removes the entry, and the next request loads the library
 * anew.
 */
#include "kzn/kznplan/querydll.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/threads/lock.h"
#include "platform/workunit/workunit.h"

#include <mutex>

namespace {

class CQueryDll final : public CInterfaceOf<IQueryDll, FindableRefCount>
{
public:
    using Opener = ILoadedDllEntry *(const char *name);

    /// Returns a new reference to the only object of that name.
    static CQueryDll *find(const char *name);
    /// Also reads its workunit. Throws the reason if the library cannot be loaded.
    static IQueryDll *obtain(const char *name, Opener *open);
    static bool isInUse(const char *name)
    {
        LockScope block(queryCache().crit);
        // Only a hint, since the last reference may go as soon as the lock is released.
        return queryCache().libraries.getValue(name) != nullptr;
    }
    void ensureOpen(Opener *open);

    HelperFactory getFactory(const char *helperName) const override
    {
        // Needs a loaded library: `dll` is null until ensureOpen() has succeeded.
        return reinterpret_cast<HelperFactory>(dll->getEntry(helperName));
    }
    ProcessFactory getProcessFactory() const override
    {
        return reinterpret_cast<ProcessFactory>(dll->getEntry("createProcess"));
    }
    ILoadedDllEntry *queryDll() const override { return dll.get(); }
    IConstWorkUnit *queryWorkUnit() const override { return workunit.get(); }
    void beforeDispose() override;

private:
    /// All libraries in use, by name. The cache holds no references.
    struct Cache
    {
        Mutex crit;
        CopyMapStringToMyClass<CQueryDll> libraries GUARDED_BY(crit);
    };
    static Cache &queryCache()
    {
        static Cache &cache = *new Cache; // never destroyed, because libraries may still be released when the process
                                          // ends
        return cache;
    }

    explicit CQueryDll(const char *name) : dllName(name) {}
    template <class F> void attempt(F step);

    const StringAttr dllName;
    // Declared before `workunit`, which is made from it and is therefore released first.
    Owned<ILoadedDllEntry> dll;
    Owned<IConstWorkUnit> workunit; // null if the library contains none
    // Two flags, because openQueryDlls() opens libraries without reading their workunits.
    std::once_flag opened, read;
    // Set only inside call_once and never cleared, so a new attempt needs a new object.
    Owned<IException> failure;
};

CQueryDll *CQueryDll::find(const char *name)
{
    Owned<CQueryDll> library; // declared before the lock, which its release takes
    LockScope block(queryCache().crit);
    // An object whose last reference is gone may still be in the map. It must not be handed out,
    // so a new one takes its entry.
    if (CQueryDll *known = queryCache().libraries.getAlive(name))
        return known;
    library.take(new CQueryDll(name));
    queryCache().libraries.setValue(name, library.get());
    return library.detach();
}

IQueryDll *CQueryDll::obtain(const char *name, Opener *open)
{
    Owned<CQueryDll> library(find(name));
    library->ensureOpen(open);
    std::call_once(library->read, [&] {
        if (!library->failure && !selfTestMode)
            library->attempt([&] { library->workunit.take(createLocalWorkUnit(library->dll.get())); });
    });
    // Each caller gets a reference of its own, because whoever catches the exception releases it.
    if (library->failure)
        throw library->failure.getLink();
    return library.detach();
}

void CQueryDll::ensureOpen(Opener *open)
{
    // Callers with the same name wait for the first one, and their own `open` is not used.
    std::call_once(opened, [&] {
        ElapsedTimer timer;
        attempt([&] { dll.take(open(dllName.get())); });
        if (!failure && queryReloadQueue().isTraced())
            DBGLOG("Loading dll %s took %lluus", dllName.get(), (unsigned long long)(timer.elapsedNs() / 1000));
    });
}

template <class F> void CQueryDll::attempt(F step)
{
    // Nothing may escape, or call_once would count the step as not done and run it again.
    try {
        step();
        return;
    } catch (...) {
        failure.take(takeCaught());
    }
    StringBuffer text(dllName.get());
    if (isDueAgain(failure->errorMessage(text).text()))
        logException(failure.get(), "Loading dll %s", dllName.get());
}

void CQueryDll::beforeDispose()
{
    LockScope block(queryCache().crit);
    // Removes the entry only if it is still this object's, since find() may have replaced it
    // already.
    queryCache().libraries.removeIfValue(dllName.get(), this);
}

ILoadedDllEntry *openPublished(const char *name) { return queryQuirnDllServer().loadDll(name, DllLocationDirectory); }

} // namespace

IQueryDll *createQueryDll(const char *name) { return CQueryDll::obtain(name, openPublished); }

IArrayOf<const IQueryDll> openQueryDlls(const StringArray &names)
{
    IArrayOf<const IQueryDll> libraries;
    for (unsigned i = 0; i < names.length(); ++i) {
        Owned<CQueryDll> library(CQueryDll::find(names.item(i)));
        // Does not throw if loading fails. The failure stays in the object until createQueryDll()
        // asks for it.
        library->ensureOpen(openPublished);
        libraries.append(library.detach());
    }
    return libraries;
}

bool isQueryDllInUse(const char *name) { return CQueryDll::isInUse(name); }

IQueryDll *createExeQueryDll(const char *exeName) { return CQueryDll::obtain(exeName, createExeDllEntry); }

IQueryDll *getEmbeddedQueryDll(const char *path)
{
    // Opened only to look for a workunit. The object that is returned opens the program itself.
    Owned<ILoadedDllEntry> program(createExeDllEntry(path));
    return containsEmbeddedWorkUnit(program.get()) ? createExeQueryDll(path) : nullptr;
}

IQueryDll *createWuQueryDll(IConstWorkUnit *wu)
{
    const char *library = wu->queryLibraryName();
    if (library && *library)
        return createQueryDll(library);
    // Both cases throw. The code version only decides whether the message says that the library is
    // missing or that nothing was compiled.
    if (wu->getCodeVersion())
        throwErrorf(errorNoLibrary, "Attempting to load workunit %s with no associated dll", wu->queryId());
    throwErrorf(errorNoLibrary, "Attempting to load workunit %s that hasn't been compiled", wu->queryId());
}
