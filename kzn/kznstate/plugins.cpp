#include "kzn/kznstate/plugins.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "platform/loader/plugins.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"

#include <cstring>

namespace {

/// Gives plug-ins access to the configuration.
class CQuirnPluginCtx final : public SimplePluginCtx
{
public:
    int ctxGetPropInt(const char *name, int dft) const override { return topology->readInt(name, dft); }
    const char *ctxQueryProp(const char *name) const override { return topology->queryText(name); }
};

const CQuirnPluginCtx pluginCtx;
Owned<SafePluginMap> plugins;

} // namespace

void loadPlugins()
{
    DBGLOG("Preloading plugins from %s", pluginDirectory.text());
    if (pluginDirectory.isEmpty())
        return;
    plugins.take(new SafePluginMap(&pluginCtx, traceLevel != 0));
    if (!topology->exists("preload")) {
        plugins->loadFromList(pluginDirectory.text());
        return;
    }
    for (const IPropertyTree &preload : eachMatch(topology.get(), "preload")) {
        const char *name = preload.queryText(nullptr);
        if (!name || !*name || !strcmp(name, "none"))
            continue;
        StringBuffer library("lib");
        library.append(name).append(".so");
        if (!plugins->loadNamed(pluginDirectory.text(), library.text()))
            DBGLOG("Could not preload plugin %s at any of the following locations: %s", library.text(),
                   pluginDirectory.text());
    }
}

void cleanupPlugins() { plugins.clear(); }
