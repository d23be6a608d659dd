#include "platform/remotefile/remotefile.h"
#include "platform/core/refcount.h"
#include "platform/io/file.h"
#include "platform/io/socket.h"
#include "platform/tree/tree.h"
#include <filesystem>
#include <string>
#include <vector>

namespace {

struct MappedHost
{
    std::string name, address; // as configured, and in numbers
    std::filesystem::path directory;
};

// Written by start-up alone, before any file is looked for.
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

bool isBelow(const std::filesystem::path &path, const std::filesystem::path &directory)
{
    std::filesystem::path relative = path.lexically_relative(directory);
    return !relative.empty() && *relative.begin() != "..";
}

IFile *openInDirectory(const std::filesystem::path &directory, const std::string &path)
{
    std::error_code failed;
    std::filesystem::path root = std::filesystem::canonical(directory, failed);
    if (failed)
        return nullptr;
    // Resolves links, so that neither ".." nor a link leads out of the directory.
    std::filesystem::path target = std::filesystem::weakly_canonical(root / path, failed);
    return !failed && isBelow(target, root) ? createFileObject(target.c_str()) : nullptr;
}

IFile *findRemoteFile(const char *name)
{
    StringBuffer local;
    if (translateName && translateName(name, local))
        return createFileObject(local.text());
    std::string_view text = name;
    size_t slash = text.find('/', 2);
    if (!text.starts_with("//") || slash == text.npos)
        return nullptr;
    std::string host(text.substr(2, slash - 2));
    size_t relative = text.find_first_not_of('/', slash);
    const MappedHost *mapped = findHost(host.c_str());
    if (!mapped || relative == text.npos)
        return nullptr;
    return openInDirectory(mapped->directory, std::string(text.substr(relative)));
}

} // namespace

void installDefaultFileHooks(const IPropertyTree *config)
{
    mappedHosts.clear();
    Owned<IPTreeIterator> hosts(config->getMatches("RemoteFiles/Host"));
    for (bool more = hosts->first(); more; more = hosts->next()) {
        const char *address = hosts->query().queryText("@address");
        const char *directory = hosts->query().queryText("@directory");
        if (!address || !directory)
            continue;
        StringBuffer numeric;
        IpAddress(address).getText(numeric);
        mappedHosts.push_back({address, numeric.text(), directory});
    }
    setRemoteFileProvider(findRemoteFile);
}

void setRemoteNameTranslator(RemoteNameTranslator translator) { translateName = translator; }

void setRemoteFileTimeouts(unsigned, unsigned) {}
void setRemoteSocketCaching(bool) {}
void enableForceRemoteReads() {}
void disconnectRemoteFile(IFile *) {}
void disconnectRemoteIoOnExit(IFileIO *, bool) {}
