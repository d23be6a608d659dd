#include "platform/loader/publish.h"
#include "platform/core/hash.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/store/storepath.h"
#include "platform/store/storeplace.h"
#include "platform/store/update.h"
#include "platform/tree/path.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <filesystem>
#include <set>

namespace fs = std::filesystem;

/// Returns what is added to the name of an installed library.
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

std::string getInstalledName(const fs::path &library)
{
    if (!findOriginalName(library).empty())
        return library.filename();
    StringBuffer bytes;
    if (!readWholeFile(library.c_str(), bytes))
        throwErrorf(MSGAUD_user, errno, "Cannot open query library %s", library.c_str());
    return library.stem().string() + suffixFor(bytes) + library.extension().string();
}

/// Installs by renaming, so that a process that has mapped an existing file keeps its pages.
static fs::path install(const fs::path &library)
{
    fs::path installed = library.parent_path() / getInstalledName(library);
    if (!fs::exists(installed)) {
        Owned<IFile> from(createFileObject(library.c_str())), to(createFileObject(installed.c_str()));
        copyFile(to.get(), from.get());
    }
    return installed;
}

namespace {

/// A query, and the library that was installed for it.
struct Installed
{
    explicit Installed(QueryToPublish &order) : order(order), file(install(fs::absolute(order.library)))
    {
        order.installed = file.filename();
        if (!readWholeFile(file.c_str(), bytes))
            throwErrorf(MSGAUD_user, errno, "Cannot open query library %s", file.c_str());
    }
    /// This is only necessary if the library is new.
    Owned<IWorkUnit> createWorkUnit() const
    {
        Owned<IWorkUnit> query;
        if (order.workunit)
            query.take(createLocalWorkUnit(copyPTree(order.workunit.get())));
        else
            query.take(createLocalWorkUnit(Owned<ILoadedDllEntry>(createDllEntry(file.c_str())).get()));
        if (!query)
            throwErrorf(MSGAUD_user, DllErrCannotLoad, "%s contains no query", order.library.c_str());
        query->queryTree()->setAttribute("@library", order.installed.c_str());
        return query;
    }

    QueryToPublish &order;
    fs::path file;
    StringBuffer bytes;
};

uint64_t publishTogether(const std::vector<Installed> &queries, const char *querySet, const char *user)
{
    std::vector<std::string> entries{registryEntry(querySet)};
    for (const Installed &one : queries)
        entries.push_back(entryOfDll(one.order.installed.c_str()));
    return updateStore(entries,
                       [&](StoreTrees &trees, StoreWrites &more) {
                           for (size_t i = 0; i < queries.size(); ++i) {
                               const QueryToPublish &order = queries[i].order;
                               const char *name = order.installed.c_str(), *id = order.id.c_str();
                               setDll(*trees[i + 1], more, name, "query", queries[i].file.c_str(), queries[i].bytes);
                               // Checks of packages read which files the query names.
                               if (!isPublished(*trees.front(), id, name))
                                   setPublished(*trees.front(), id, name,
                                                addQueryWorkUnit(more, *queries[i].createWorkUnit(), user).text());
                           }
                       })
        .front();
}

} // namespace

uint64_t publishLibraries(std::vector<QueryToPublish> &queries, const char *querySet, const char *user)
{
    constexpr size_t largestTogether = 100000000; // in bytes; other writers have to wait while these are written
    uint64_t last = 0;
    std::vector<Installed> together;
    std::set<std::string> names;
    size_t size = 0;
    auto publish = [&] {
        last = std::max(last, publishTogether(together, querySet, user));
        together.clear();
        names.clear();
        size = 0;
    };
    for (QueryToPublish &query : queries) {
        Installed next(query);
        if (!together.empty() && (size + next.bytes.length() > largestTogether || names.count(query.installed)))
            publish();
        size += next.bytes.length();
        names.insert(query.installed);
        together.push_back(std::move(next));
    }
    if (!together.empty())
        publish();
    return last;
}

/// `seen` is the "@unusedSince" on which the decision was based.
static void noteLibraryUse(const char *name, bool isUsed, int64_t seen)
{
    std::string removed;
    updateStore({entryOfDll(name)}, [&](StoreTrees &trees, StoreWrites &more) {
        removed.clear();
        IPropertyTree &entry = *trees.front();
        const char *path = entry.queryAttribute("@path");
        if (!path || entry.readInt64("@unusedSince") != seen)
            return; // another process has changed it
        if (isUsed) {
            entry.writeText("@unusedSince", nullptr);
        } else if (!seen) {
            entry.writeInt64("@unusedSince", time(nullptr));
        } else {
            removed = path;
            more.remove(entryOfDll(name, "DllFiles"));
            trees.front().clear();
        }
    });
    std::error_code failure;
    if (!removed.empty() && isInOwnFolder(removed.c_str()) && !findOriginalName(removed).empty())
        fs::remove(removed, failure);
}

/// Libraries that were just replaced are kept, because a starting node or a waiting workunit may still need them.
void removeUnusedLibraries()
{
    constexpr int64_t keptSeconds = 24 * 3600;
    std::vector<StoreEntry> entries;
    getStoreBackend()->readAll({"QuerySets", "Dlls"}, entries);
    std::set<std::string> used;
    IArrayOf<IPropertyTree> libraries;
    for (StoreEntry &entry : entries) {
        Owned<IPropertyTree> tree(entry.tree.length() ? deserializePTree(entry.tree) : nullptr);
        if (tree && !strcmp(tree->queryName(), "Dll"))
            libraries.append(tree.getLink());
        else if (tree)
            for (const IPropertyTree &query : eachMatch(*tree, "Query"))
                if (const char *library = query.queryAttribute("@dll"))
                    used.insert(library);
    }
    for (const IPropertyTree *each : libraries) {
        const IPropertyTree &library = *each;
        const char *name = library.queryAttribute("@name");
        const int64_t unusedSince = library.readInt64("@unusedSince");
        const bool isUsed = name && used.count(name);
        const bool isOver = unusedSince && time(nullptr) - unusedSince > keptSeconds;
        if (name && (isUsed ? unusedSince != 0 : !unusedSince || isOver))
            noteLibraryUse(name, isUsed, unusedSince);
    }
}

IPropertyTree *readPackageMap(const char *file)
{
    StringBuffer text;
    if (!readWholeFile(file, text))
        throwErrorf(MSGAUD_user, errno, "Cannot open package map %s", file);
    Owned<IPropertyTree> map;
    try {
        map.take(createPTreeFromXMLString(text.text()));
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer reason;
        throwErrorf(MSGAUD_user, -1, "%s is not a package map: %s", file, failure->errorMessage(reason).text());
    }
    if (strcmp(map->queryName(), "PackageMap") != 0)
        throwErrorf(MSGAUD_user, -1, "%s is not a package map: its outermost element has to be PackageMap", file);
    return map.detach();
}

/// Creates the package set if it does not exist.
static IPropertyTree &ensurePackageSet(IPropertyTree &all, const char *id)
{
    if (IPropertyTree *known = all.findChild("PackageSet", "@id", id))
        return *known;
    IPropertyTree &made = *all.addChild("PackageSet", createPTree("PackageSet"));
    made.setAttribute("@id", id);
    return made;
}

uint64_t publishPackageMap(const IPropertyTree &map, const char *querySet, const char *id)
{
    const std::vector<uint64_t> changes = updateStore(
        {collectionEntry("PackageMaps/PackageMap", id), "PackageSets"}, [&](StoreTrees &trees, StoreWrites &) {
            IPropertyTree &stored = *trees.front();
            for (IPropertyTree &old : eachMatch(stored, "*"))
                stored.removeChild(&old);
            for (IPropertyTree &child : eachMatch(map, "*"))
                stored.addChild(nullptr, copyPTree(&child));
            IPropertyTree &users = ensurePackageSet(*trees.back(), querySet);
            if (users.findChild("PackageMap", "@id", id))
                return;
            IPropertyTree *user = users.addChild("PackageMap", createPTree("PackageMap"));
            user->setAttribute("@id", id);
            user->setAttribute("@querySet", querySet);
        });
    return std::max(changes.front(), changes.back());
}

/// Nodes load everything again after a change of the package sets.
uint64_t requestReload()
{
    return updateStore({"PackageSets"},
                       [](StoreTrees &trees, StoreWrites &) {
                           IPropertyTree &sets = *trees.front();
                           sets.writeInt64("@numReloads", sets.readInt64("@numReloads") + 1);
                       })
        .front();
}
