/*
 * Turns configuration entries into directory paths and single values. The directory getters hand
 * candidates in order of precedence to chooseDirectory, which takes the first one that is not
 * empty and makes it absolute; a lookup that finds nothing yields an empty text, so the next
 * candidate gets its turn. Results are copied out of the configuration before the reference to it
 * is released.
 */
#include "platform/core/error.h"
#include "platform/tree/config.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

// The directories and single values that come from the configuration.

namespace {

// The search resumes behind the inserted value, so a value that contains `what` is not expanded
// again and the loop ends. A null `with` deletes the placeholder.
void replaceAll(std::string &text, std::string_view what, const char *with)
{
    std::string_view value = with ? with : "";
    for (size_t at = text.find(what); at != std::string::npos; at = text.find(what, at + value.size()))
        text.replace(at, what.size(), value);
}

// These return an empty text if the configuration does not say where the directory is.

std::string findConfigured(const char *category)
{
    const Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *directories = config->queryChild("Directories");
    // The second place counts only if the first does not exist at all, not if the first merely
    // lacks this category.
    if (!directories)
        directories = config->queryChild("Environment/Software/Directories");
    const char *configured = directories ? directories->queryAttribute((std::string("@") + category).c_str()) : nullptr;
    std::string path = configured ? configured : "";
    replaceAll(path, "{component}", config->queryName());
    replaceAll(path, "{instance}", config->queryAttribute("@name"));
    return path;
}

std::string findOption(const char *name)
{
    const Owned<IPropertyTree> config(getComponentConfig());
    const char *path = config->queryAttribute(name);
    return path ? path : "";
}

/// Returns the first path that is not empty. If it is relative, it begins in the directory where the process was
/// started, even if that has another name by now.
std::string chooseDirectory(std::initializer_list<std::string> paths)
{
    static const std::filesystem::path start = std::filesystem::current_path();
    // At least one path must not be empty, or the end iterator would be dereferenced. An absolute
    // path replaces `start` when the two are joined.
    std::string chosen = start / *std::find_if_not(paths.begin(), paths.end(), [](auto &path) { return path.empty(); });
    while (chosen.size() > 1 && chosen.back() == '/')
        chosen.pop_back();
    return chosen;
}

// Needs a directory without a trailing slash, as chooseDirectory returns it: "/srv/queries" gives
// "/srv/spill", but "/srv/queries/" would give "/srv/queries/spill".
std::string placeBeside(const std::string &directory, const char *name)
{
    return std::filesystem::path(directory).replace_filename(name);
}

} // namespace

std::string getDataDirectory(unsigned replicationLevel)
{
    // Level 0 gives "data" and level 1 gives "data2". The same word is the category and the
    // default directory.
    const std::string category = "data" + (replicationLevel ? std::to_string(replicationLevel + 1) : "");
    return chooseDirectory({findConfigured(category.c_str()), category});
}

std::string getStoreDirectory()
{
    // Here the option wins over the configured category; in getQueryDirectory it is the other way
    // round.
    return chooseDirectory({findOption("@storeDirectory"), findConfigured("store"), "store"});
}

std::string getQueryDirectory()
{
    return chooseDirectory({findConfigured("query"), findOption("@queryDir"), "queries"});
}

std::string getSpillDirectory()
{
    return chooseDirectory({findConfigured("spill"), placeBeside(getQueryDirectory(), "spill")});
}

std::string getTempDirectory()
{
    if (const std::string configured = findConfigured("temp"); !configured.empty())
        return chooseDirectory({configured});
    const char *temporary = getenv("TMPDIR");
    std::string path = temporary && *temporary ? temporary : "/tmp";
    path += "/quirn-" + std::to_string(geteuid());
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) {
        // Building the message may change errno, so it is saved first.
        int code = errno;
        throwErrorf(code, "Cannot make directory %s: %s", path.c_str(), strerror(code));
    }
    // Other users may write to the parent directory, too.
    struct stat found;
    // lstat looks at the entry itself, so a symbolic link fails the directory test even if it
    // leads to a directory.
    if (lstat(path.c_str(), &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != geteuid())
        throwErrorf(MSGAUD_operator, EPERM, "%s is not a directory of this user", path.c_str());
    return path;
}

bool getPackageFolder(StringBuffer &out)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const char *folder = config->queryAttribute("@packageFolder");
    if (!folder || !*folder)
        return false;
    // The folder is appended to what `out` already holds; if the result is false, `out` is
    // unchanged.
    out.append(folder);
    if (!endsWith(folder, "/"))
        out.append('/');
    return true;
}

char *getPlatformEnvironmentValue(const char *name)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *entry = config->findChild("EnvironmentValue", "@name", name);
    const char *value = entry ? entry->queryAttribute("@value") : nullptr;
    // The caller gets its own copy and has to free() it, because the configuration is released on
    // return.
    return value ? strdup(value) : nullptr;
}

int getExpertOptionInt(const char *name, int defaultValue)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *expert = config->queryChildNamed("expert");
    return expert ? expert->readInt((std::string("@") + name).c_str(), defaultValue) : defaultValue;
}
