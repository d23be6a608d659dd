#include "kzn/kznstate/resolvedfilecache.h"
#include "kzn/kznfile/resolvedfile.h"
#include "platform/observe/log.h"

#include <set>

namespace {

struct Caches
{
    Mutex lock;
    std::set<const CResolvedFileCache *> living GUARDED_BY(lock);
};
Caches &queryCaches() // packages are released until the very end of the process
{
    static Caches &caches = *new Caches;
    return caches;
}

} // namespace

CResolvedFileCache::CResolvedFileCache()
{
    Caches &caches = queryCaches();
    LockScope block(caches.lock);
    caches.living.insert(this);
}

CResolvedFileCache::~CResolvedFileCache()
{
    Caches &caches = queryCaches();
    LockScope block(caches.lock);
    caches.living.erase(this);
}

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

IArrayOf<const IResolvedFile> CResolvedFileCache::getAllFiles()
{
    IArrayOf<const IResolvedFile> all; // declared first, to be released after the lock
    Caches &caches = queryCaches();
    LockScope block(caches.lock);
    for (const CResolvedFileCache *cache : caches.living)
        cache->appendFiles(all);
    return all;
}

void CResolvedFileCache::appendFiles(IArrayOf<const IResolvedFile> &all) const
{
    ReadLockScope block(lock);
    for (const FileMap &map : files)
        map.forEach([&all](const char *, const IResolvedFile *file) {
            if (file->isAliveAndLink())
                all.append(file);
        });
}
