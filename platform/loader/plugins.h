#pragma once

// Plug-ins: shared objects that are loaded for what their functions offer to queries.

#include "platform/core/refcount.h"
#include "platform/loader/pluginpath.h"

#include <memory>

/// What a plug-in may ask when it starts.
class SimplePluginCtx
{
public:
    virtual ~SimplePluginCtx() = default;
    virtual int ctxGetPropInt(const char *name, int dft) const; // dft
    virtual const char *ctxQueryProp(const char *name) const;   // null
};

/// A plug-in may export it. False or an exception: it could not start.
extern "C" typedef bool (*PluginStartFunction)(const SimplePluginCtx *ctx);
constexpr const char *PluginStartName = "quirnPluginStart";

/// Loaded by one thread; the plug-ins stay until the map is released.
class SafePluginMap : public CInterface
{
public:
    SafePluginMap(const SimplePluginCtx *ctx, bool trace); // borrowed; may be null
    ~SafePluginMap() override;

    /// Every "*.so" of a list of directories separated by ":". One that fails is logged and skipped.
    void loadFromList(const char *directories);
    /// The first of that name that loads; false = none.
    bool loadNamed(const char *directories, const char *fileName);

private:
    struct Loaded;
    bool load(const char *path);

    const SimplePluginCtx *ctx;
    const bool trace;
    std::unique_ptr<Loaded> loaded;
};
