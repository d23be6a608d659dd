#pragma once

#include "kzn/kznfile/resolvedfile.h"
#include "platform/packagemap/packagemap.h"

class IConstWorkUnit;
class IQuirnWriteHandler;

/// Where the queries of a package find their files and settings. Any thread.
class IQuirnPackage : public IZorvPackage
{
public:
    /// Returns a new reference. If the file does not exist, returns null for an optional file, and throws 1410
    /// otherwise. Throws other errors if that cannot be found out, also for an optional file. `known` may be null.
    virtual const IResolvedFile *lookupFileName(const char *fileName, bool opt, bool useCache, bool cacheResult,
                                                IConstWorkUnit *wu, bool ignoreForeignPrefix, bool isPrivilegedUser,
                                                const KnownVersions *known = nullptr) const = 0;
    [[nodiscard]] virtual IQuirnWriteHandler *createWriteHandler(const char *fileName, bool overwrite, bool extend,
                                                                 const StringArray &clusters, IConstWorkUnit *wu,
                                                                 bool isPrivilegedUser) const = 0; // new reference
    [[nodiscard]] virtual IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &graphNode) const = 0; // new or null
    virtual void setHash(hash64_t newHash) = 0;
};

/// Returns the package of queries that belong to no other package. It is made from the configuration on first use.
const IQuirnPackage &queryRootQuirnPackage();
