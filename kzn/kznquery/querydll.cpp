#include "kzn/kznquery/querydll.h"
#include "kzn/kzn/settings.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"
#include "platform/workunit/workunit.h"

#include <mutex>

namespace {

class CQueryDll final : public CInterfaceOf<IQueryDll>
{
public:
    using Opener = ILoadedDllEntry *(const char *name);

    /// The one object of that name, loaded.
    static IQueryDll *obtain(const char *name, Opener *open);

    HelperFactory getFactory(const char *helperName) const override
    {
        return reinterpret_cast<HelperFactory>(dll->getEntry(helperName));
    }
    ILoadedDllEntry *queryDll() const override { return dll.get(); }
    IConstWorkUnit *queryWorkUnit() const override { return workunit.get(); }
    void beforeDispose() override;

private:
    /// Every library in use, by name. It holds no references.
    struct Cache
    {
        CriticalSection crit;
        CopyMapStringToMyClass<CQueryDll> libraries;
    };
    static Cache &queryCache()
    {
        static Cache &cache = *new Cache; // libraries may still be released when the process ends
        return cache;
    }

    explicit CQueryDll(const char *name) : dllName(name) {}
    void load(Opener *open);

    const StringAttr dllName;
    Owned<ILoadedDllEntry> dll;
    Owned<IConstWorkUnit> workunit; // null when none is embedded
    std::once_flag started;
    Owned<IException> failure;
};

IQueryDll *CQueryDll::obtain(const char *name, Opener *open)
{
    Owned<CQueryDll> library;
    {
        LockScope block(queryCache().crit);
        library.take(queryCache().libraries.getAlive(name));
        if (!library) {
            library.take(new CQueryDll(name));
            queryCache().libraries.setValue(name, library.get());
        }
    }
    std::call_once(library->started, [&] { library->load(open); });
    if (library->failure)
        throw library->failure.getLink();
    return library.detach();
}

void CQueryDll::load(Opener *open)
{
    try {
        ElapsedTimer timer;
        dll.take(open(dllName.get()));
        if (!selfTestMode)
            workunit.take(createLocalWorkUnit(dll.get()));
        if (traceLevel)
            DBGLOG("Loading dll %s took %lluus", dllName.get(), (unsigned long long)(timer.elapsedNs() / 1000));
    } catch (IException *e) {
        failure.take(e);
        logException(e, "Loading dll %s", dllName.get());
    }
}

void CQueryDll::beforeDispose()
{
    LockScope block(queryCache().crit);
    queryCache().libraries.removeIfValue(dllName.get(), this);
}

} // namespace

IQueryDll *createQueryDll(const char *name)
{
    return CQueryDll::obtain(
        name, [](const char *library) { return queryQuirnDllServer().loadDll(library, DllLocationDirectory); });
}

IQueryDll *createExeQueryDll(const char *exeName) { return CQueryDll::obtain(exeName, createExeDllEntry); }

IQueryDll *getEmbeddedQueryDll(const char *path)
{
    Owned<ILoadedDllEntry> program(createExeDllEntry(path));
    return containsEmbeddedWorkUnit(program.get()) ? createExeQueryDll(path) : nullptr;
}

IQueryDll *createWuQueryDll(IConstWorkUnit *wu)
{
    constexpr int errorNoLibrary = 1464;
    const char *library = wu->queryLibraryName();
    if (library && *library)
        return createQueryDll(library);
    if (wu->getCodeVersion())
        throwErrorf(errorNoLibrary, "Attempting to load workunit %s with no associated dll", wu->queryId());
    throwErrorf(errorNoLibrary, "Attempting to load workunit %s that hasn't been compiled", wu->queryId());
}
