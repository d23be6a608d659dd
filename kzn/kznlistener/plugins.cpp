// Finds protocol plug-ins by name. Libraries stay loaded, because their code may be on the stack of a thread until the
// process ends.
#include "kzn/kzn/errors.h"

#include "kzn/kznprotocol/listener.h"
#include "platform/core/containers.h"
#include "platform/core/process.h"

static MapStringToMyClass<IZorvProtocolPlugin> protocolPlugins; // only those from libraries

static Owned<IZorvProtocolPlugin> loadPluginLibrary(IZorvProtocolPluginContext &ctx, const char *libraryName)
{
    Owned<SharedObject> library(new SharedObject);
    library->keepLoaded();
    if (!library->load(libraryName))
        throwErrorf(MSGAUD_operator, errorNone, "Failed to load protocol library %s", libraryName);
    auto *load = reinterpret_cast<decltype(&loadZorvProtocolPlugin)>(library->find("loadZorvProtocolPlugin"));
    if (!load || load == &loadZorvProtocolPlugin) // the lookup found the engine's function, because the library depends
                                                  // on the engine
        throwErrorf(MSGAUD_operator, errorNone, "Failed to load protocol library %s loadZorvProtocolPlugin function",
                    libraryName);
    Owned<IZorvProtocolPlugin> plugin(load(&ctx, ensureLimiterFactory()));
    if (!plugin)
        throwErrorf(MSGAUD_operator, errorNone, "Protocol library %s loadZorvProtocolPlugin function failed",
                    libraryName);
    return plugin;
}

IZorvProtocolPlugin *ensureProtocolPlugin(IZorvProtocolPluginContext &ctx, const char *libraryName)
{
    if (!libraryName) {
        Owned<IZorvProtocolPlugin> builtIn(loadZorvProtocolPlugin(&ctx, ensureLimiterFactory()));
        return builtIn.get(); // the process keeps it until it is unloaded
    }
    if (!protocolPlugins.getValue(libraryName))
        protocolPlugins.takeValue(libraryName, loadPluginLibrary(ctx, libraryName).detach());
    return protocolPlugins.getValue(libraryName);
}
