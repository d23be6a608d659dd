#include "platform/loader/manifest.h"
#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"

#include <cerrno>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace {
Mutex writing; // two runs of a query may ask at the same time

[[noreturn]] void throwCannotWrite(const std::string &path)
{
    int code = errno;
    throwErrorf(MSGAUD_operator, code, "Cannot write %s: %s", path.c_str(), strerror(code));
}

void checkName(const char *name)
{
    if (!isPlainDllName(name))
        throwErrorf(MSGAUD_operator, DllErrManifestName, "Invalid name of a manifest file: %s", name);
}

} // namespace

ManifestDirectory::ManifestDirectory(const char *tempDir, const char *uniqueName)
    : path(std::string(tempDir) + "/" + uniqueName)
{
    checkName(uniqueName);
}

void ManifestDirectory::add(const char *name, size_t length, const void *data, StringArray &out)
{
    checkName(name);
    LockScope block(writing);
    struct stat found;
    makeDirectoryPath(std::filesystem::path(path).parent_path().c_str());
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        throwCannotWrite(path);
    if (lstat(path.c_str(), &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != geteuid()) {
        errno = EPERM; // other users may write to the directory above
        throwCannotWrite(path);
    }
    std::string file = path + "/" + name;
    if (lstat(file.c_str(), &found) != 0) {
        atomicWriteFile(file.c_str(), length, data);
        if (chmod(file.c_str(), 0600) != 0)
            throwCannotWrite(file);
    }
    out.append(file.c_str());
}
