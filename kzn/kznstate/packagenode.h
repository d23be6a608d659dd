// The engine's packages: the packages of package maps, and the root package.
#pragma once

#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznstate/package.h"
#include "kzn/kznstate/resolvedfilecache.h"

struct FileLookup;

/// There is no file of that name. Neither the server's nor the agents' side of a query can be loaded without it.
class IUnknownFile : public IException
{
};

/// Each object is a CResolvedPackage<CQuirnPackageNode>, which knows the bases.
class CQuirnPackageNode : public CPackageNodeOf<IQuirnPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;

    const IResolvedFile *lookupFileName(const char *fileName, bool opt, bool useCache, bool cacheResult,
                                        IConstWorkUnit *wu, bool ignoreForeignPrefix, bool isPrivilegedUser,
                                        const KnownVersions *known = nullptr) const override;
    IQuirnWriteHandler *createWriteHandler(const char *fileName, bool overwrite, bool extend,
                                           const StringArray &clusters, IConstWorkUnit *wu,
                                           bool isPrivilegedUser) const override;
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &graphNode) const override;
    void setHash(hash64_t newHash) override { hash = newHash; }

    RecordTranslationMode getSysFieldTranslationEnabled() const override;
    void checkPreload() override;

private:
    /// Looks the file up in this package and its bases. Returns a new reference, or null. `depth` counts the superfiles
    /// that the file is looked up for.
    const IResolvedFile *lookupFile(const char *fileName, const FileLookup &how, unsigned depth = 0) const;
    const IResolvedFile *lookupInBases(const char *fileName, const FileLookup &how, unsigned depth) const;
    const IResolvedFile *createFile(const char *fileName, IPropertyTree &element) const;
    const IResolvedFile *createSuperFile(const char *name, const ISimpleNameList &subNames, const FileLookup &how,
                                         unsigned depth) const;
    void preload(const char *fileName, bool isPrivilegedUser);

    const Owned<CResolvedFileCache> fileCache{new CResolvedFileCache}; // of the files that this package defines
    IArrayOf<const IResolvedFile> preloaded;                           // these keep their parts open
};

using CQuirnPackage = CResolvedPackage<CQuirnPackageNode>;
using CQuirnPackageMap = CPackageMapOf<CQuirnPackageNode, IQuirnPackage>;

/// Returns the package map for query sets without one of their own.
CQuirnPackageMap &queryEmptyQuirnPackageMap();
