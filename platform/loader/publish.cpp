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
#include <filesystem>

namespace fs = std::filesystem;

/// By rename, so that a process that has the file mapped keeps its pages.
static fs::path install(const fs::path &library)
{
    StringBuffer bytes, hash;
    if (!readWholeFile(library.c_str(), bytes))
        throwErrorf(MSGAUD_user, errno, "Cannot open query library %s", library.c_str());
    hash.appendFormat("-%08x", unsigned(hashBytes64(bytes.length(), bytes.text(), 0)));
    fs::path installed = library.parent_path() / (library.stem().string() + hash.text() + library.extension().string());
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
        Owned<IWorkUnit> stored(createQueryWorkUnit(*query, user));
        if (const IPropertyTree *graphs = query->queryTree()->queryChildNamed("Graphs"))
            stored->queryTree()->addChild(nullptr, copyPTree(graphs)); // checks of packages read which files they name
        publishQuery(querySet, queryId, name.c_str(), stored->queryId());
    }
    return installed.append(name.c_str());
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
