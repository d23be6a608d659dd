#include "kzn/kznstate/resolvedfilecache.h"
#include "kzn/kznfile/resolvedfile.h"
#include "platform/observe/log.h"

void CResolvedFileCache::addCache(const char *name, bool isPrivilegedUser, const IResolvedFile *file)
{
    const_cast<IResolvedFile *>(file)->setCache(this);
    WriteLockScope block(lock);
    files[isPrivilegedUser].setValue(name, file);
}

const IResolvedFile *CResolvedFileCache::lookupCache(const char *name, bool isPrivilegedUser) const
{
    {
        ReadLockScope block(lock);
        const IResolvedFile *found = files[isPrivilegedUser].getValue(name);
        if (!found || found->isAliveAndLink())
            return found;
    }
    if (traceLevel)
        DBGLOG("Not returning %s from cache as isAlive() returned false", name);
    return nullptr;
}

void CResolvedFileCache::removeCache(const IResolvedFile *file)
{
    if (doTrace(traceQuirnFiles, traceDetailed))
        DBGLOG("removeCache %s", file->queryFileName());
    WriteLockScope block(lock);
    for (FileMap &map : files)
        map.removeIfValue(file->queryFileName(), file);
}

IArrayOf<const IResolvedFile> CResolvedFileCache::getFiles() const
{
    IArrayOf<const IResolvedFile> all;
    ReadLockScope block(lock);
    for (const FileMap &map : files)
        map.forEach([&all](const char *, const IResolvedFile *file) {
            if (file->isAliveAndLink())
                all.append(file);
        });
    return all;
}
