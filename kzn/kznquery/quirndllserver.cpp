// Where the engine finds query libraries: in its query directory, into which the platform's server fetches the others.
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
        if (!isPlainDllName(name)) // a path, which is opened only for whoever started the process
            return queryDllServer().loadDll(name, location);
        bool isDamaged = false;
        if (ILoadedDllEntry *found = location == DllLocationDirectory ? findLocal(name, isDamaged) : nullptr)
            return found;
        LockScope block(crit);
        Owned<IQuirnPilkHelper> session(connectToPilk(0)); // through which it is fetched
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
    /// Null when there is none, or only a damaged one. The file may be anybody's: it is never removed.
    static ILoadedDllEntry *findLocal(const char *name, bool &isDamaged)
    {
        StringBuffer path;
        path.append(queryDirectory).append(name);
        Owned<IFile> file(createFileObject(path.text()));
        if (!file->exists())
            return nullptr;
        try {
            return createDllEntry(path.text(), false, nullptr, false);
        } catch (ICorruptDllException *e) {
            Owned<ICorruptDllException> damage(e);
            logException(e, "%s cannot be used", path.text());
            isDamaged = true;
            return nullptr;
        }
    }
    void prepareDirectory() NEEDS_LOCK(crit)
    {
        // A library named on the command line is loaded before there is a query directory.
        if (started || queryDirectory.isEmpty())
            return;
        if (!makeDirectoryPath(queryDirectory.text()))
            throwErrorf(MSGAUD_operator, errorFile, "Unable to create directory %s (%s)", queryDirectory.text(),
                        strerrordesc_np(errno));
        initDllServer(queryDirectory.text());
        started = true;
    }

    Mutex crit; // fetches, one at a time
    bool started GUARDED_BY(crit) = false;
};

} // namespace

IDllServer &queryQuirnDllServer()
{
    static CQuirnDllServer &server = *new CQuirnDllServer;
    return server;
}
