#include "kzn/kznstate/plugins.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "platform/core/process.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"

static IArrayOf<SharedObject> plugins;

static bool loadPlugin(const char *path)
{
    Owned<SharedObject> library(new SharedObject);
    StringBuffer reason;
    if (!library->load(path, &reason)) {
        logOperatorWarning("Plugin %s: %s", path, reason.text());
        return false;
    }
    plugins.append(library.detach());
    return true;
}

static bool loadNamedPlugin(const char *name, const StringArray &directories)
{
    for (unsigned i = 0; i < directories.length(); i++) {
        StringBuffer path(directories.item(i));
        addPathSeparator(path);
        path.append(name);
        if (Owned<IFile>(createFileObject(path.text()))->exists())
            return loadPlugin(path.text());
    }
    return false;
}

static void loadDirectory(const char *directory)
{
    StringArray files;
    Owned<IFile> folder(createFileObject(directory));
    if (folder->isDirectory())
        folder->getEntries(files);
    for (unsigned i = 0; i < files.length(); i++)
        if (endsWith(files.item(i), ".so"))
            loadPlugin(files.item(i));
}

void loadPlugins()
{
    DBGLOG("Preloading plugins from %s", pluginDirectory.text());
    StringArray directories;
    splitList(pluginDirectory.text(), ':', directories);
    if (!directories.length())
        return;
    if (!topology->exists("preload")) {
        for (unsigned i = 0; i < directories.length(); i++)
            loadDirectory(directories.item(i));
        return;
    }
    for (IPropertyTree &preload : eachMatch(topology.get(), "preload")) {
        const char *name = preload.queryText(nullptr);
        if (!name || !strcmp(name, "none"))
            continue;
        StringBuffer library("lib");
        library.append(name).append(".so");
        if (!loadNamedPlugin(library.text(), directories))
            DBGLOG("Could not preload plugin %s at any of the following locations: %s", library.text(),
                   pluginDirectory.text());
    }
}

void cleanupPlugins() { plugins.clear(); }
