#include "platform/core/error.h"
#include "platform/threads/lock.h"
#include "platform/tree/config.h"

#include <cerrno>
#include <cstdlib>
#include <deque>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

// The directories and single values that come from the configuration.

namespace {

constexpr unsigned replicationLevels = 4;

struct BaseDirectories
{
    Mutex lock;
    const char *present[replicationLevels] GUARDED_BY(lock) = {};
    std::deque<std::string> all GUARDED_BY(lock); // includes earlier values, because callers may still use their texts

    void set(unsigned level, std::string directory) NEEDS_LOCK(lock)
    {
        present[level] = all.emplace_back(std::move(directory)).c_str();
    }
};
BaseDirectories &baseDirectories()
{
    static BaseDirectories directories;
    return directories;
}

void replaceAll(std::string &text, std::string_view what, const char *with)
{
    std::string_view value = with ? with : "";
    for (size_t at = text.find(what); at != std::string::npos; at = text.find(what, at + value.size()))
        text.replace(at, what.size(), value);
}

// Other users may write to the parent directory. So an existing directory must belong to this user, and must not be a
// link.
void makePrivateDirectory(const char *path)
{
    if (mkdir(path, 0700) != 0 && errno != EEXIST) {
        int code = errno;
        throwErrorf(code, "Cannot make directory %s: %s", path, strerror(code));
    }
    struct stat found;
    if (lstat(path, &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != geteuid())
        throwErrorf(MSGAUD_operator, EPERM, "%s is not a directory of this user", path);
}

void makeDirectories(std::string path)
{
    for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1))
        mkdir(path.substr(0, end).c_str(), 0700);
    struct stat found;
    if (mkdir(path.c_str(), 0700) == 0 ||
        (errno == EEXIST && stat(path.c_str(), &found) == 0 && S_ISDIR(found.st_mode)))
        return;
    int code = errno == EEXIST ? ENOTDIR : errno;
    throwErrorf(code, "Cannot make directory %s: %s", path.c_str(), strerror(code));
}

StringBuffer &getWorkDirectory(StringBuffer &out, const char *category, const char *component)
{
    Owned<IPropertyTree> config(getComponentConfig());
    StringBuffer configured;
    if (getConfigurationDirectory(config->queryChildNamed("Directories"), category, component,
                                  config->queryAttribute("@name"), configured)) {
        std::string path = configured.text();
        while (path.size() > 1 && path.back() == '/')
            path.pop_back();
        makeDirectories(path);
        return out.append(path.size(), path.data());
    }

    const char *temporary = getenv("TMPDIR");
    std::string path = temporary && *temporary ? temporary : "/tmp";
    while (path.size() > 1 && path.back() == '/')
        path.pop_back();
    path.append("/").append(component).append("-").append(std::to_string(geteuid()));
    makePrivateDirectory(path.c_str());
    path.append("/").append(category);
    makePrivateDirectory(path.c_str());
    return out.append(path.size(), path.data());
}

} // namespace

bool getConfigurationDirectory(const IPropertyTree *directories, const char *category, const char *component,
                               const char *instance, StringBuffer &out)
{
    std::string name = std::string("@") + category;
    const char *configured = directories ? directories->queryAttribute(name.c_str()) : nullptr;
    if (!configured || !*configured)
        return false;
    std::string path = configured;
    replaceAll(path, "{component}", component);
    replaceAll(path, "{instance}", instance);
    out.append(path.size(), path.data());
    return true;
}

void setBaseDirectory(const char *directory, unsigned replicationLevel)
{
    REQUIRE(directory && replicationLevel < replicationLevels);
    BaseDirectories &base = baseDirectories();
    LockScope lock(base.lock);
    base.set(replicationLevel, directory);
}

const char *queryBaseDirectory(unsigned replicationLevel)
{
    REQUIRE(replicationLevel < replicationLevels);
    BaseDirectories &base = baseDirectories();
    LockScope lock(base.lock);
    if (!base.present[replicationLevel]) {
        char *working = getcwd(nullptr, 0);
        std::string path = working ? working : "";
        free(working);
        path += path.ends_with('/') ? "data" : "/data";
        if (replicationLevel)
            path += std::to_string(replicationLevel + 1);
        base.set(replicationLevel, std::move(path));
    }
    return base.present[replicationLevel];
}

StringBuffer &getSpillFilePath(StringBuffer &out, const char *component)
{
    return getWorkDirectory(out, "spill", component);
}

StringBuffer &getTempFilePath(StringBuffer &out, const char *component)
{
    return getWorkDirectory(out, "temp", component);
}

bool getPackageFolder(StringBuffer &out)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const char *folder = config->queryAttribute("@packageFolder");
    if (!folder || !*folder)
        return false;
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
    return value ? strdup(value) : nullptr;
}

int getExpertOptionInt(const char *name, int defaultValue)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *expert = config->queryChildNamed("expert");
    return expert ? expert->readInt((std::string("@") + name).c_str(), defaultValue) : defaultValue;
}
