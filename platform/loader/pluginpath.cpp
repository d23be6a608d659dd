#include "platform/loader/pluginpath.h"
#include "platform/core/containers.h"
#include <filesystem>

void getAdditionalPluginsPath(StringBuffer &path, const char *packageFolder)
{
    if (!packageFolder || !*packageFolder)
        return;
    std::filesystem::path plugins = std::filesystem::path(packageFolder) / "plugins";
    std::error_code unreadable;
    if (!std::filesystem::exists(plugins, unreadable) && !unreadable)
        return; // otherwise the loader reports what is wrong
    StringArray present;
    splitList(path.text(), ':', present);
    if (!present.contains(plugins.c_str())) // a plug-in must not be loaded twice
        path.append(path.isEmpty() ? "" : ":").append(plugins.c_str());
}
