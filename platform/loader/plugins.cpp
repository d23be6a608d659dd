#include "platform/loader/plugins.h"
#include "platform/core/containers.h"
#include "platform/core/process.h"
#include "platform/observe/log.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

int SimplePluginCtx::ctxGetPropInt(const char *, int dft) const { return dft; }
const char *SimplePluginCtx::ctxQueryProp(const char *) const { return nullptr; }

struct SafePluginMap::Loaded
{
    IArrayOf<SharedObject> objects;
};

SafePluginMap::SafePluginMap(const SimplePluginCtx *ctx, bool trace)
    : ctx(ctx), trace(trace), loaded(std::make_unique<Loaded>())
{
}
SafePluginMap::~SafePluginMap() = default;

bool SafePluginMap::load(const char *path)
{
    Owned<SharedObject> object(new SharedObject);
    StringBuffer reason;
    if (!object->load(path, &reason)) {
        logOperatorWarning("Plug-in %s cannot be loaded: %s", path, reason.text());
        return false;
    }
    try {
        auto start = reinterpret_cast<PluginStartFunction>(object->find(PluginStartName));
        static const SimplePluginCtx nothing;
        if (start && !start(ctx ? ctx : &nothing)) {
            logOperatorWarning("Plug-in %s did not start", path);
            return false;
        }
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorWarning, e, "Plug-in %s did not start", path);
        return false;
    }
    if (trace)
        DBGLOG("Loaded plug-in %s", path);
    loaded->objects.append(object.detach());
    return true;
}

void SafePluginMap::loadFromList(const char *directories)
{
    StringArray list;
    splitList(directories, ':', list, true);
    for (unsigned i = 0; i < list.length(); i++) {
        std::error_code unreadable;
        std::vector<std::string> files;
        for (const fs::directory_entry &file : fs::directory_iterator(list.item(i), unreadable))
            if (file.path().extension() == ".so")
                files.push_back(file.path());
        if (unreadable)
            logOperatorWarning("Plug-in directory %s cannot be read: %s", list.item(i), unreadable.message().c_str());
        std::sort(files.begin(), files.end()); // the same order everywhere
        for (const std::string &file : files)
            load(file.c_str());
    }
}

bool SafePluginMap::loadNamed(const char *directories, const char *fileName)
{
    StringArray list;
    splitList(directories, ':', list, true);
    for (unsigned i = 0; i < list.length(); i++) {
        fs::path file = fs::path(list.item(i)) / fileName;
        std::error_code unreadable;
        if ((fs::exists(file, unreadable) || unreadable) && load(file.c_str()))
            return true;
    }
    return false;
}
