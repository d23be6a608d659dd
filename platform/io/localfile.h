// Files on this machine, for the other sources of this library.
#pragma once
#include "platform/io/file.h"
#include <sys/stat.h>

// Returns whether the name is a URL, such as "http://...".
bool isURLName(const char *name);
inline FileStamp stampOf(const struct stat &info)
{
    return {info.st_dev, info.st_ino, int64_t(info.st_mtim.tv_sec) * 1000000000 + info.st_mtim.tv_nsec,
            offset_t(info.st_size)};
}
// Returns null and sets errno if it fails.
IMappedFile *mapLocalFile(const char *name);
// Creates a file that must not exist yet. Returns null and sets errno if it fails.
IFileIO *createExclusiveFile(const char *name, unsigned mode);
// Tells the system to remove unchanged pages of the file from its cache. Does nothing for files that are not local.
void dropCachedPages(IFileIO *file);
// Appends a unique name in the directory of `path`.
StringBuffer &getTemporaryName(const char *path, StringBuffer &out);
// Implements IFileIO::appendFile for files that have no faster way.
offset_t appendByCopy(IFileIO &to, IFile *from, offset_t pos, offset_t len);
