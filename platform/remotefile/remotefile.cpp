/*
 * Serves names of the form "//host/path" from directories of this machine. Installation fills the
 * table of hosts and registers the lookup; a lookup asks the translator first and searches the
 * table only for names that it declines. Table and translator are plain globals without a lock, so
 * they have to be set before lookups begin.
 */
#include "platform/remotefile/remotefile.h"
#include "platform/core/refcount.h"
#include "platform/io/file.h"
#include "platform/io/socket.h"
#include "platform/tree/tree.h"
#include <string>
#include <vector>

namespace {

struct MappedHost
{
    std::string name, address; // as configured, and as a numeric address
    std::string directory;
};

// Only written during start-up, before any file is looked up.
std::vector<MappedHost> mappedHosts;
RemoteNameTranslator translateName = nullptr;

const MappedHost *findHost(const char *host)
{
    for (const MappedHost &mapped : mappedHosts) {
        if (equalNoCase(host, mapped.name.c_str()) || host == mapped.address)
            return &mapped;
    }
    return nullptr;
}

IFile *findRemoteFile(const char *name)
{
    StringBuffer local;
    if (translateName && translateName(name, local))
        return createFileObject(local.text());
    std::string_view text = name;
    // For "//node1//data/x", `slash` is 7 and `relative` is 9, so the host is "node1" and
    // findBelow gets "data/x". A name without a path, such as "//node1/", gives null.
    size_t slash = text.find('/', 2);
    if (!text.starts_with("//") || slash == text.npos)
        return nullptr;
    std::string host(text.substr(2, slash - 2));
    size_t relative = text.find_first_not_of('/', slash);
    const MappedHost *mapped = findHost(host.c_str());
    if (!mapped || relative == text.npos)
        return nullptr;
    StringBuffer path;
    return findBelow(mapped->directory.c_str(), name + relative, path) ? createFileObject(path.text()) : nullptr;
}

} // namespace

void installDefaultFileHooks(const IPropertyTree *config)
{
    mappedHosts.clear();
    // Elements that lack one of the attributes are skipped. If a host is listed twice, findHost
    // returns the first.
    for (const IPropertyTree &host : eachMatch(config, "RemoteFiles/Host")) {
        const char *address = host.queryText("@address"), *directory = host.queryText("@directory");
        if (!address || !directory)
            continue;
        StringBuffer numeric;
        IpAddress(address).getText(numeric);
        mappedHosts.push_back({address, numeric.text(), directory});
    }
    setRemoteFileProvider(findRemoteFile);
}

void setRemoteNameTranslator(RemoteNameTranslator translator) { translateName = translator; }
