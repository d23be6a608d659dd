#include "platform/loader/manifest.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"

#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace {
std::mutex writing; // two runs of one query may ask at the same time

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

void writeAll(int file, size_t length, const void *data, const std::string &path)
{
    for (const char *at = static_cast<const char *>(data); length;) {
        ssize_t written = write(file, at, length);
        if (written < 0 && errno != EINTR)
            throwCannotWrite(path);
        if (written > 0) {
            at += written;
            length -= size_t(written);
        }
    }
}

/// Under a name of its own first, so that a file that is there is whole.
void writeFile(const std::string &path, size_t length, const void *data)
{
    std::string unfinished = path + ".part";
    unlink(unfinished.c_str());
    int file = open(unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0)
        throwCannotWrite(unfinished);
    struct Closer
    {
        int file;
        ~Closer() { close(file); }
    } closer{file};
    writeAll(file, length, data, unfinished);
    if (rename(unfinished.c_str(), path.c_str()) != 0)
        throwCannotWrite(path);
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
    std::lock_guard block(writing);
    struct stat found;
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        throwCannotWrite(path);
    if (lstat(path.c_str(), &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != geteuid()) {
        errno = EPERM; // others may write to the directory above
        throwCannotWrite(path);
    }
    std::string file = path + "/" + name;
    if (lstat(file.c_str(), &found) != 0)
        writeFile(file, length, data);
    out.append(file.c_str());
}
