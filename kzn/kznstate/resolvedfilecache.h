#pragma once

#include "kzn/kznfile/resolvedfilecache.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"

class CResolvedFileCache final : public CInterfaceOf<IResolvedFileCache>
{
public:
    CResolvedFileCache();
    ~CResolvedFileCache() override;

    void addCache(const char *name, bool isPrivilegedUser, const IResolvedFile *file) override;
    const IResolvedFile *lookupCache(const char *name, bool isPrivilegedUser) const override;
    void removeCache(const IResolvedFile *file) override;
    static IArrayOf<const IResolvedFile> getAllFiles(); // of all caches

private:
    void appendFiles(IArrayOf<const IResolvedFile> &all) const;

    using FileMap = CopyMapStringToMyClass<const IResolvedFile>;
    mutable ReadWriteLock lock;
    FileMap files[2] GUARDED_BY(lock); // [0]: for ordinary queries, [1]: for privileged ones
};
