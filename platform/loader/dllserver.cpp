#include "platform/loader/dllserver.h"
#include "platform/core/containers.h"
#include "platform/loader/dllentry.h"
#include "platform/threads/lock.h"

#include <sys/stat.h>

namespace {
/// Names from outside are opened as code, so all of them come through loadDll.
class DllServer final : public IDllServer // lives as long as the process
{
public:
    void Link() const override {}
    bool Release() const override { return false; }

    IIterator *createDllIterator() override { throwUnimplemented("createDllIterator"); }
    void ensureAvailable(const char *name, DllLocationType location) override
    {
        Owned<ILoadedDllEntry> loaded(loadDll(name, location));
    }
    void getDll(const char *name, MemoryBuffer &) override { throwNotFound(name); }
    IDllEntry *getEntry(const char *) override { throwUnimplemented("getEntry"); }
    bool isAvailable(const char *name) override
    {
        LockScope block(lock);
        StringBuffer path;
        return builtins.getValue(name) || allowedPaths.contains(name) ||
               (isPlainDllName(name) && findLocal(name, path));
    }
    ILoadedDllEntry *loadDll(const char *name, DllLocationType) override
    {
        StringBuffer path;
        {
            LockScope block(lock);
            if (ILoadedDllEntry *builtin = builtins.getValue(name))
                return linked(builtin);
            if (allowedPaths.contains(name))
                path.append(name);
            else if (!isPlainDllName(name))
                throwErrorf(MSGAUD_operator, DllErrInvalidName, "Invalid query library name %s", name ? name : "");
            else if (!findLocal(name, path))
                throwNotFound(name);
        }
        return openDllEntry(path.text(), name);
    }
    ILoadedDllEntry *loadDllResources(const char *, DllLocationType) override
    {
        throwUnimplemented("loadDllResources");
    }
    void removeDll(const char *, bool, bool) override { throwUnimplemented("removeDll"); }
    void registerDll(const char *, const char *, const char *) override { throwUnimplemented("registerDll"); }
    IDllEntry *createEntry(IPropertyTree *, IPropertyTree *) override { throwUnimplemented("createEntry"); }
    void getLibrary(const char *, MemoryBuffer &) override { throwUnimplemented("getLibrary"); }
    void getLocalLibraryName(const char *, StringBuffer &) override { throwUnimplemented("getLocalLibraryName"); }

    void setDirectory(const char *directory)
    {
        LockScope block(lock);
        localDirectory.clear();
        localDirectory.append(directory);
        addPathSeparator(localDirectory);
    }
    void allow(const char *path)
    {
        LockScope block(lock);
        allowedPaths.appendUnique(path);
    }
    void registerBuiltin(const char *name, ILoadedDllEntry *entry)
    {
        LockScope block(lock);
        if (entry)
            builtins.setValue(name, entry);
        else
            builtins.remove(name);
    }

private:
    [[noreturn]] static void throwNotFound(const char *name)
    {
        throwErrorf(MSGAUD_operator, DllErrNotFound, "Query library %s not found", name);
    }
    bool findLocal(const char *name, StringBuffer &path) const
    {
        path.append(localDirectory).append(name);
        struct stat found;
        return !localDirectory.isEmpty() && stat(path.text(), &found) == 0;
    }

    CriticalSection lock;
    MapStringToMyClass<ILoadedDllEntry> builtins;
    StringArray allowedPaths;
    StringBuffer localDirectory; // ends in a separator; empty before initDllServer
};

DllServer &server()
{
    static DllServer &instance = *new DllServer; // libraries must not be unloaded by static destructors
    return instance;
}
} // namespace

void initDllServer(const char *localRootDir) { server().setDirectory(localRootDir); }
IDllServer &queryDllServer() { return server(); }
void closeDllServer() {}

bool isPlainDllName(const char *name)
{
    return name && *name && *name != '.' && !strchr(name, '/') && !strchr(name, '\\') && !strstr(name, "..");
}
void allowDllPath(const char *path) { server().allow(path); }
void registerBuiltinDll(const char *name, ILoadedDllEntry *entry) { server().registerBuiltin(name, entry); }
