// The engine's packages: those of package maps, and the root package.
#pragma once

#include "kzn/kznstate/package.h"
#include "kzn/kznstate/resolvedfilecache.h"

#include <functional>

struct FileLookup;

class CQuirnPackageNode : public CPackageNodeOf<IQuirnPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;

    const IResolvedFile *lookupFileName(const char *fileName, bool opt, bool useCache, bool cacheResult,
                                        IConstWorkUnit *wu, bool ignoreForeignPrefix,
                                        bool isPrivilegedUser) const override;
    IQuirnWriteHandler *createWriteHandler(const char *fileName, bool overwrite, bool extend,
                                           const StringArray &clusters, IConstWorkUnit *wu,
                                           bool isPrivilegedUser) const override;
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &graphNode) const override;
    void setHash(hash64_t newHash) override { hash = newHash; }

    RecordTranslationMode getSysFieldTranslationEnabled() const override;
    void checkPreload() override;

protected:
    /// Asks the bases in order, until one answers.
    virtual const IResolvedFile *lookupInBases(const char *fileName, const FileLookup &how) const = 0;
    /// What this package and its bases define: new, or null.
    const IResolvedFile *lookupFile(const char *fileName, const FileLookup &how) const;

private:
    const IResolvedFile *createSuperFile(const char *name, const ISimpleNameList &subNames,
                                         const FileLookup &how) const;
    void preload(const char *fileName, bool isPrivilegedUser);

    const Owned<CResolvedFileCache> fileCache{new CResolvedFileCache}; // of the files that this package defines
    // Held so that queries find them ready
    IArrayOf<const IResolvedFile> files;
    IArrayOf<IInterface> partArrays;
};

class CQuirnPackage;
