/*
 * Maps the names of remote files to local paths with a table of prefixes that all callers share.
 * useNASTranslation replaces the table from the configuration, and translateNASName searches it,
 * so a name is only translated once the table is filled.
 */
#include "platform/environment/nas.h"
#include "platform/core/refcount.h"
#include "platform/io/file.h"
#include "platform/tree/tree.h"
#include <string>
#include <vector>

namespace {

struct Mount
{
    std::string prefix, local; // without a separator at the end
};

// Only written during start-up, before any names are translated.
std::vector<Mount> mounts;

std::string withoutSeparator(const char *path)
{
    std::string text = path;
    // "//nas/data/" becomes "//nas/data", so that the character after a matched prefix is either a
    // separator or the end of the name.
    while (text.size() > 1 && text.back() == '/')
        text.pop_back();
    return text;
}

} // namespace

void useNASTranslation(const IPropertyTree *config)
{
    mounts.clear();
    for (const IPropertyTree &mount : eachMatch(config, "NAS/Mount")) {
        const char *prefix = mount.queryText("@prefix"), *local = mount.queryText("@local");
        if (prefix && *prefix && local && *local)
            mounts.push_back({withoutSeparator(prefix), withoutSeparator(local)});
    }
}

bool translateNASName(const char *name, StringBuffer &localPath)
{
    std::string_view wanted = name;
    // The first match in the order of the configuration decides, even if a later prefix is longer.
    for (const Mount &mount : mounts) {
        if (!wanted.starts_with(mount.prefix))
            continue;
        const char *rest = name + mount.prefix.size();
        if (*rest && *rest != '/')
            continue; // "//nas/data2" is not below "//nas/data"
        return findBelow(mount.local.c_str(), rest, localPath);
    }
    return false;
}
