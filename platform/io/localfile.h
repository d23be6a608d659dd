// Files of this machine, for the rest of this library.
#pragma once
#include "platform/io/file.h"
#include <sys/stat.h>

// "http://..." and the like.
bool isURLName(const char *name);
inline FileStamp stampOf(const struct stat &info)
{
    return {info.st_dev, info.st_ino, int64_t(info.st_mtim.tv_sec) * 1000000000 + info.st_mtim.tv_nsec,
            offset_t(info.st_size)};
}
// Null with errno.
IMappedFile *mapLocalFile(const char *name);
// A file that must not exist yet; null with errno.
IFileIO *createExclusiveFile(const char *name, unsigned mode);
// Advice to drop the file's clean pages from the page cache; nothing for files that are not local.
void dropCachedPages(IFileIO *file);
// A name that nobody else uses, in the directory of `path`.
StringBuffer &getTemporaryName(const char *path, StringBuffer &out);
// IFileIO::appendFile for files that have no faster way.
offset_t appendByCopy(IFileIO &to, IFile *from, offset_t pos, offset_t len);
