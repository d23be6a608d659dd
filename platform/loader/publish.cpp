#include "platform/loader/publish.h"
#include "platform/core/hash.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/store/store.h"
#include "platform/tree/path.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"

#include <cerrno>
#include <ctime>
#include <filesystem>
#include <set>

namespace fs = std::filesystem;

/// What stands behind the name of an installed library.
static std::string suffixFor(const StringBuffer &bytes)
{
    StringBuffer hash;
    return hash.appendFormat("-%08x", unsigned(hashBytes64(bytes.length(), bytes.text(), 0))).text();
}

std::string findOriginalName(const fs::path &file)
{
    constexpr size_t suffixLength = 9;
    const std::string stem = file.stem();
    StringBuffer bytes;
    if (stem.size() <= suffixLength || stem[stem.size() - suffixLength] != '-' || !readWholeFile(file.c_str(), bytes) ||
        !endsWith(stem.c_str(), suffixFor(bytes).c_str()))
        return {};
    return stem.substr(0, stem.size() - suffixLength) + file.extension().string();
}

/// By rename, so that a process that has the file mapped keeps its pages.
static fs::path install(const fs::path &library)
{
    if (!findOriginalName(library).empty())
        return library;
    StringBuffer bytes;
    if (!readWholeFile(library.c_str(), bytes))
        throwErrorf(MSGAUD_user, errno, "Cannot open query library %s", library.c_str());
    fs::path installed =
        library.parent_path() / (library.stem().string() + suffixFor(bytes) + library.extension().string());
    if (!fs::exists(installed)) {
        Owned<IFile> from(createFileObject(library.c_str())), to(createFileObject(installed.c_str()));
        copyFile(to.get(), from.get());
    }
    return installed;
}

StringBuffer &publishLibrary(StringBuffer &installed, const char *library, const char *querySet, const char *queryId,
                             const char *user)
{
    fs::path file = install(fs::absolute(library));
    std::string name = file.filename();
    Owned<ILoadedDllEntry> entry(createDllEntry(file.c_str(), false, nullptr, false));
    Owned<IWorkUnit> query(createLocalWorkUnit(entry.get()));
    if (!query)
        throwErrorf(MSGAUD_user, DllErrCannotLoad, "%s holds no query", library);
    query->queryTree()->setAttribute("@library", name.c_str());
    queryDllServer().registerDll(name.c_str(), "query", file.c_str());
    if (!isPublished(querySet, queryId, name.c_str())) {
        Owned<IWorkUnit> stored(
            createQueryWorkUnit(*query, user, true)); // checks of packages read which files it names
        publishQuery(querySet, queryId, name.c_str(), stored->queryId());
    }
    return installed.append(name.c_str());
}

/// `seen`: what was known of it before the lock was taken.
static void noteLibraryUse(const char *name, bool isUsed, int64_t seen)
{
    Owned<IRemoteConnection> entry = connectToDll(name, StoreModeWrite);
    if (!entry || entry->queryTree()->readInt64("@unusedSince") != seen)
        return; // somebody else has changed it
    if (isUsed || !seen) {
        if (isUsed)
            entry->queryTree()->writeText("@unusedSince", nullptr);
        else
            entry->queryTree()->writeInt64("@unusedSince", time(nullptr));
        entry->commit();
        return;
    }
    const char *path = entry->queryTree()->queryAttribute("@path");
    std::error_code failure;
    if (path && !findOriginalName(path).empty())
        fs::remove(path, failure);
    if (Owned<IRemoteConnection> file = connectToDll(name, StoreModeWrite, "DllFiles"))
        file->close(true);
    entry->close(true);
}

/// A node that starts, or a workunit that waits, may still ask for what has just been replaced.
void removeUnusedLibraries()
{
    constexpr int64_t keptSeconds = 24 * 3600;
    constexpr unsigned timeoutMs = 60000;
    std::set<std::string> used;
    Owned<IRemoteConnection> querySets(querySDS().connect("QuerySets", 0, StoreModeNone, timeoutMs));
    Owned<IRemoteConnection> libraries(querySDS().connect("Dlls", 0, StoreModeNone, timeoutMs));
    if (!querySets || !libraries)
        return;
    for (const IPropertyTree &query : eachMatch(*querySets->queryTree(), "*/Query"))
        if (const char *library = query.queryAttribute("@dll"))
            used.insert(library);
    for (const IPropertyTree &library : eachMatch(*libraries->queryTree(), "Dll")) {
        const char *name = library.queryAttribute("@name");
        const int64_t unusedSince = library.readInt64("@unusedSince");
        const bool isUsed = name && used.count(name);
        const bool isOver = unusedSince && time(nullptr) - unusedSince > keptSeconds;
        if (name && (isUsed ? unusedSince != 0 : !unusedSince || isOver))
            noteLibraryUse(name, isUsed, unusedSince);
    }
}

/// Made when it is missing.
static Owned<IRemoteConnection> connectForUpdate(const char *parent, const char *element, const char *id)
{
    constexpr unsigned lockTimeoutMs = 60000;
    StringBuffer path(parent);
    appendPathValue(path.append('/').append(element).append("[@id="), id).append(']');
    return Owned<IRemoteConnection>(
        querySDS().connect(path.text(), 0, StoreModeWrite | StoreModeCreate, lockTimeoutMs));
}

IPropertyTree *readPackageMap(const char *file)
{
    StringBuffer text;
    if (!readWholeFile(file, text))
        throwErrorf(MSGAUD_user, errno, "Cannot open package map %s", file);
    Owned<IPropertyTree> map(createPTreeFromXMLString(text.text()));
    if (strcmp(map->queryName(), "PackageMap") != 0)
        throwErrorf(MSGAUD_user, -1, "%s holds no PackageMap", file);
    return map.detach();
}

void publishPackageMap(const IPropertyTree &map, const char *querySet, const char *id)
{
    {
        Owned<IRemoteConnection> stored = connectForUpdate("PackageMaps", "PackageMap", id);
        IPropertyTree &root = *stored->queryTree();
        for (IPropertyTree &old : eachMatch(root, "*"))
            root.removeChild(&old);
        for (IPropertyTree &child : eachMatch(map, "*"))
            root.addChild(nullptr, copyPTree(&child));
        stored->commit();
    }
    Owned<IRemoteConnection> users = connectForUpdate("PackageSets", "PackageSet", querySet);
    IPropertyTree &root = *users->queryTree();
    for (const IPropertyTree &entry : eachMatch(root, "PackageMap"))
        if (const char *known = entry.queryAttribute("@id"); known && strcmp(known, id) == 0)
            return;
    IPropertyTree *entry = root.addChild("PackageMap", createPTree("PackageMap"));
    entry->setAttribute("@id", id);
    entry->setAttribute("@querySet", querySet);
    users->commit();
}
