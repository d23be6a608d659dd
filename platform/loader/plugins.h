#pragma once

// Plug-ins are shared objects that offer functions to queries.

#include "platform/core/refcount.h"
#include "platform/loader/pluginpath.h"

#include <memory>

/// The settings that a plug-in can read when it starts.
class SimplePluginCtx
{
public:
    virtual ~SimplePluginCtx() = default;
    virtual int ctxGetPropInt(const char *name, int dft) const; // always returns `dft`
    virtual const char *ctxQueryProp(const char *name) const;   // always returns null
};

/// A plug-in may export this function. If it returns false or throws, the plug-in could not start.
extern "C" typedef bool (*PluginStartFunction)(const SimplePluginCtx *ctx);
constexpr const char *PluginStartName = "quirnPluginStart";

/// One thread loads the plug-ins. They stay loaded until the map is released.
class SafePluginMap : public CInterface
{
public:
    SafePluginMap(const SimplePluginCtx *ctx, bool trace); // the context is borrowed and may be null
    ~SafePluginMap() override;

    /// Loads each "*.so" in a list of directories separated by ":". If one fails, the failure is logged and the next
    /// one is loaded.
    void loadFromList(const char *directories);
    /// Loads the first plug-in of this name that can be loaded. Returns false if there is none.
    bool loadNamed(const char *directories, const char *fileName);

private:
    struct Loaded;
    bool load(const char *path);

    const SimplePluginCtx *ctx;
    const bool trace;
    std::unique_ptr<Loaded> loaded;
};
