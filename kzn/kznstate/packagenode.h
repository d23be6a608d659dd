// The engine's packages: those of package maps, and the root package.
#pragma once

#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznstate/package.h"
#include "kzn/kznstate/resolvedfilecache.h"

struct FileLookup;

/// Nobody knows a file of that name. No side of a query can be loaded without it.
class IUnknownFile : public IException
{
};

/// Always a CResolvedPackage<CQuirnPackageNode>, which knows the bases.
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

private:
    /// What this package and its bases define: new, or null. `depth`: of the superfiles that it is looked up for.
    const IResolvedFile *lookupFile(const char *fileName, const FileLookup &how, unsigned depth = 0) const;
    const IResolvedFile *lookupInBases(const char *fileName, const FileLookup &how, unsigned depth) const;
    const IResolvedFile *createFile(const char *fileName, IPropertyTree &element) const;
    const IResolvedFile *createSuperFile(const char *name, const ISimpleNameList &subNames, const FileLookup &how,
                                         unsigned depth) const;
    void preload(const char *fileName, bool isPrivilegedUser);

    const Owned<CResolvedFileCache> fileCache{new CResolvedFileCache}; // of the files that this package defines
    IArrayOf<const IResolvedFile> preloaded;                           // with their open parts
};

using CQuirnPackage = CResolvedPackage<CQuirnPackageNode>;
using CQuirnPackageMap = CPackageMapOf<CQuirnPackageNode, IQuirnPackage>;

/// For query sets that no package map serves.
CQuirnPackageMap &queryEmptyQuirnPackageMap();
