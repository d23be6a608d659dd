#include "platform/loader/dllserver.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/core/hash.h"
#include "platform/io/file.h"
#include "platform/loader/dllentry.h"
#include "platform/loader/publish.h"
#include "platform/store/storepath.h"
#include "platform/store/update.h"
#include "platform/threads/lock.h"

#include <cerrno>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace {
[[noreturn]] void throwNotFound(const char *name)
{
    throwErrorf(MSGAUD_operator, DllErrNotFound, "Query library %s not found", name);
}

void checkName(const char *name)
{
    if (!isPlainDllName(name))
        throwErrorf(MSGAUD_operator, DllErrInvalidName, "Invalid query library name %s", name ? name : "");
}

StringBuffer readLibrary(const char *path)
{
    StringBuffer bytes;
    if (!readWholeFile(path, bytes)) {
        int code = errno;
        throwErrorf(MSGAUD_operator, code, "Cannot open query library %s: %s", path, strerror(code));
    }
    return bytes;
}

/// The store's entry for a library, and the library file in the store.
struct StoredDll
{
    explicit StoredDll(const char *name, bool withFile = false)
    {
        std::vector<StoreEntry> found;
        found.push_back({entryOfDll(name)});
        if (withFile)
            found.push_back({entryOfDll(name, "DllFiles")});
        if (!usesClusterStore())
            return;
        getStoreBackend()->readEach(found);
        if (found.front().tree.length())
            entry.take(deserializePTree(found.front().tree));
        if (found.back().tree.length() && withFile)
            file.take(deserializePTree(found.back().tree));
    }
    const char *queryPath() const { return entry ? entry->queryAttribute("@path") : nullptr; }

    Owned<IPropertyTree> entry, file; // null: not in the store
};

/// The names come from outside, and the files are opened as code. So all of them have to pass through loadDll.
class DllServer final : public IDllServer // lives as long as the process
{
public:
    void Link() const override {}
    bool Release() const override { return false; }

    IIterator *createDllIterator() override { throwUnimplemented("createDllIterator"); }
    void ensureAvailable(const char *name, DllLocationType location) override { findFile(name); }
    void getDll(const char *name, MemoryBuffer &dllText) override
    {
        StringBuffer bytes;
        if (!readWholeFile(findFile(name).text(), bytes))
            throwNotFound(name);
        dllText.append(bytes.length(), static_cast<const void *>(bytes.text()));
    }
    IDllEntry *getEntry(const char *) override { throwUnimplemented("getEntry"); }
    bool isAvailable(const char *name) override
    {
        {
            LockScope block(lock);
            StringBuffer path;
            if (builtins.getValue(name) || allowedPaths.contains(name))
                return true;
            if (!isPlainDllName(name))
                return false;
            if (findLocal(name, path))
                return true;
        }
        return bool(StoredDll(name).entry);
    }
    ILoadedDllEntry *loadDll(const char *name, DllLocationType) override
    {
        {
            LockScope block(lock);
            if (ILoadedDllEntry *builtin = builtins.getValue(name))
                return linked(builtin);
        }
        return openDllEntry(findFile(name).text(), name);
    }
    ILoadedDllEntry *loadDllResources(const char *, DllLocationType) override
    {
        throwUnimplemented("loadDllResources");
    }
    void removeDll(const char *name, bool removeDlls, bool removeDirectory) override;
    void registerDll(const char *name, const char *kind, const char *dllPath) override;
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
    bool refetch(const char *name)
    {
        LockScope block(lock);
        checkName(name);
        if (localDirectory.isEmpty() || !StoredDll(name).entry)
            return false;
        StringBuffer path(localDirectory);
        fetch(name, path.append(name).text());
        return true;
    }
    void removeFetched(bool (*isInUse)(const char *name));
    void registerBuiltin(const char *name, ILoadedDllEntry *entry)
    {
        LockScope block(lock);
        if (entry)
            builtins.setValue(name, entry);
        else
            builtins.remove(name);
    }

private:
    StringBuffer findFile(const char *name);
    // Needs the lock, so that two threads do not write the same file.
    void fetch(const char *name, const char *path) NEEDS_LOCK(lock);
    bool findLocal(const char *name, StringBuffer &path) const NEEDS_LOCK(lock)
    {
        path.append(localDirectory).append(name);
        struct stat found;
        return !localDirectory.isEmpty() && stat(path.text(), &found) == 0;
    }

    Mutex lock;
    MapStringToMyClass<ILoadedDllEntry> builtins GUARDED_BY(lock);
    StringArray allowedPaths GUARDED_BY(lock);
    StringBuffer localDirectory GUARDED_BY(lock); // ends with a separator; empty before initDllServer
};

/// Returns the path of the local file of this name. Fetches the file if it is elsewhere.
StringBuffer DllServer::findFile(const char *name)
{
    StringBuffer path;
    {
        LockScope block(lock);
        if (allowedPaths.contains(name))
            return path.append(name);
        checkName(name);
        if (!findLocal(name, path))
            fetch(name, path.text());
    }
    return path;
}

void DllServer::fetch(const char *name, const char *path)
{
    const StoredDll stored(name, true);
    const char *source = stored.queryPath();
    if (!source || !strchr(path, '/'))
        throwNotFound(name);
    const char *hash = stored.entry->queryAttribute("@hash");
    StringBuffer unfinished(path);
    unfinished.append(".fetch-").append(int(getpid()));
    Owned<IFile> from(createFileObject(source)), to(createFileObject(unfinished.text()));
    if (stored.file) {
        MemoryBuffer bytes;
        stored.file->readBinary(nullptr, bytes);
        Owned<IFileIO> out(to->open(IFOcreate));
        if (!out) // the directory was removed
            throwSystemError(errno, "Could not write file", unfinished.text());
        out->write(0, bytes.length(), bytes.toByteArray());
        out->close();
    } else {
        copyFile(to.get(), from.get());
    }
    if (strcmp(hashOfDll(readLibrary(unfinished.text())).text(), hash ? hash : "") != 0) {
        to->remove();
        throwErrorf(MSGAUD_operator, DllErrDamaged,
                    "Query library %s is damaged: %s is not the file that was published", name, source);
    }
    to->moveTo(path);
}

void DllServer::registerDll(const char *name, const char *kind, const char *dllPath)
{
    const StringBuffer bytes = readLibrary(dllPath);
    updateStore({entryOfDll(name)}, [&](StoreTrees &trees, StoreWrites &more) {
        setDll(*trees.front(), more, name, kind, dllPath, bytes);
    });
}

/// With `removeDlls`, the local copy is removed, too.
void DllServer::removeDll(const char *name, bool removeDlls, bool)
{
    checkName(name);
    StoreWrites writes;
    writes.remove(entryOfDll(name));
    writes.remove(entryOfDll(name, "DllFiles"));
    writes.run();
    LockScope block(lock);
    StringBuffer path;
    if (removeDlls && findLocal(name, path))
        unlink(path.text());
}

/// Users of a library register before they ask for its file, and then have to wait for this lock.
void DllServer::removeFetched(bool (*isInUse)(const char *name))
{
    LockScope block(lock);
    if (localDirectory.isEmpty() || !querySessionManager().queryOwnSession())
        return;
    StringArray files; // not a standard container, because it would end the process if there is no memory for an entry
    Owned<IFile>(createFileObject(localDirectory.text()))->getEntries(files);
    removeLeftTemporaries(files);
    for (unsigned i = 0; i < files.length(); i++) {
        const std::string file = files.item(i), name = file.substr(file.rfind('/') + 1);
        if (isInUse(name.c_str()) || findOriginalName(file).empty())
            continue;
        const StoredDll stored(name.c_str());
        std::error_code failure; // if the published file is out of reach, it may be this one
        const bool isPublished = stored.queryPath() && std::filesystem::equivalent(stored.queryPath(), file, failure);
        if (!isPublished && (!failure || isMissingFile(failure.value())))
            unlink(file.c_str());
    }
}

DllServer &server()
{
    static DllServer &instance = *new DllServer; // libraries must not be unloaded by static destructors
    return instance;
}
} // namespace

std::string entryOfDll(const char *name, const char *collection)
{
    return collectionEntry((std::string(collection) + "/Dll").c_str(), name);
}

StringBuffer hashOfDll(const StringBuffer &bytes)
{
    StringBuffer hash;
    hash.appendFormat("%016llx", static_cast<unsigned long long>(hashBytes64(bytes.length(), bytes.text(), 0)));
    return hash;
}

void setDll(IPropertyTree &entry, StoreWrites &more, const char *name, const char *kind, const char *path,
            const StringBuffer &bytes)
{
    checkName(name);
    if (getStoreBackend()->isForManyMachines()) {
        Owned<IPropertyTree> file(createPTree("Dll"));
        file->setAttribute("@name", name);
        file->writeBinary(nullptr, bytes.length(), bytes.text());
        more.add(entryOfDll(name, "DllFiles"), *file);
    }
    entry.writeText("@unusedSince", nullptr);
    entry.setAttribute("@kind", kind);
    entry.setAttribute("@path", path);
    entry.setAttribute("@hash", hashOfDll(bytes).text());
}

void initDllServer(const char *localRootDir) { server().setDirectory(localRootDir); }
IDllServer &queryDllServer() { return server(); }
bool refetchDll(const char *name) { return server().refetch(name); }
void removeFetchedDlls(bool (*isInUse)(const char *name)) { server().removeFetched(isInUse); }

bool isPlainDllName(const char *name)
{
    return name && *name && *name != '.' && !strchr(name, '/') && !strchr(name, '\\') && !strstr(name, "..");
}
void allowDllPath(const char *path) { server().allow(path); }
void registerBuiltinDll(const char *name, ILoadedDllEntry *entry) { server().registerBuiltin(name, entry); }
