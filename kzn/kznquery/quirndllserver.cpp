// Finds query libraries in the engine's query directory. The platform's server copies missing ones there.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznplan/querydll.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

namespace {

class CQuirnDllServer final : public CInterfaceOf<IDllServer>
{
public:
    IIterator *createDllIterator() override { throwInternalError(); }
    void ensureAvailable(const char *, DllLocationType) override { throwInternalError(); }
    void getDll(const char *, MemoryBuffer &) override { throwInternalError(); }
    IDllEntry *getEntry(const char *) override { throwInternalError(); }
    bool isAvailable(const char *) override { throwInternalError(); }
    ILoadedDllEntry *loadDll(const char *name, DllLocationType location) override
    {
        if (!isPlainDllName(name)) // a path, which is only opened for the user who started the process
            return queryDllServer().loadDll(name, location);
        bool isDamaged = false;
        if (ILoadedDllEntry *found = location == DllLocationDirectory ? findLocal(name, isDamaged) : nullptr)
            return found;
        LockScope block(crit);
        Owned<IQuirnPilkHelper> session(connectToPilk(0)); // needed to fetch the library
        prepareDirectory();
        if (isDamaged)
            refetchDll(name);
        return queryDllServer().loadDll(name, location);
    }
    ILoadedDllEntry *loadDllResources(const char *, DllLocationType) override { throwInternalError(); }
    void removeDll(const char *, bool, bool) override { throwInternalError(); }
    void registerDll(const char *, const char *, const char *) override { throwInternalError(); }
    IDllEntry *createEntry(IPropertyTree *, IPropertyTree *) override { throwInternalError(); }
    void getLibrary(const char *, MemoryBuffer &) override { throwInternalError(); }
    void getLocalLibraryName(const char *, StringBuffer &) override { throwInternalError(); }

private:
    /// Returns null if there is no such library, or only a damaged one. The file may belong to others, so it is never
    /// removed.
    static ILoadedDllEntry *findLocal(const char *name, bool &isDamaged)
    {
        StringBuffer path;
        path.append(queryDirectory).append(name);
        Owned<IFile> file(createFileObject(path.text()));
        if (!file->exists())
            return nullptr;
        try {
            return createDllEntry(path.text());
        } catch (ICorruptDllException *e) {
            Owned<ICorruptDllException> damage(e);
            logException(e, "Cannot use the query library %s", path.text());
            isDamaged = true;
            return nullptr;
        }
    }
    void prepareDirectory() NEEDS_LOCK(crit)
    {
        // A library that is named on the command line is loaded before the query directory exists.
        if (queryDirectory.isEmpty())
            return;
        if (!makeDirectoryPath(queryDirectory.text()))
            throwErrorf(MSGAUD_operator, errorFile, "Unable to create directory %s (%s)", queryDirectory.text(),
                        strerrordesc_np(errno));
        initDllServer(queryDirectory.text());
    }

    Mutex crit; // held by each fetch, as only one runs at a time
};

} // namespace

IDllServer &queryQuirnDllServer()
{
    static CQuirnDllServer &server = *new CQuirnDllServer;
    return server;
}
