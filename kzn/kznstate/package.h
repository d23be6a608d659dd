#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/translationmode.h"

class IConstWorkUnit;
class IPTreeIterator;
class IPropertyTree;
class IQuirnWriteHandler;
class IResolvedFile;
class ISimpleSuperFileEnquiry;
class StringArray;

/// Where the queries of a package find their files and settings. Any thread.
class IZorvPackage : public IInterface
{
public:
    virtual ISimpleSuperFileEnquiry *resolveSuperFile(const char *superFileName) const = 0; // new or null
    virtual bool hasSuperFile(const char *superFileName) const = 0;
    virtual const char *locateSuperFile(const char *superFileName) const = 0; // id of the package that has it
    virtual const char *queryEnv(const char *name) const = 0;                 // null when not set
    virtual RecordTranslationMode getEnableFieldTranslation() const = 0;
    virtual bool isCompulsory() const = 0; // files outside of the package do not exist
    virtual bool isPreload() const = 0;
    virtual const IPropertyTree *queryTree() const = 0;
    virtual hash64_t queryHash() const = 0;
    virtual const char *queryId() const = 0;
};

class IQuirnPackage : public IZorvPackage
{
public:
    /// New reference. Null when an optional file is missing, 1410 when another is.
    virtual const IResolvedFile *lookupFileName(const char *fileName, bool opt, bool useCache, bool cacheResult,
                                                IConstWorkUnit *wu, bool ignoreForeignPrefix,
                                                bool isPrivilegedUser) const = 0;
    virtual IQuirnWriteHandler *createWriteHandler(const char *fileName, bool overwrite, bool extend,
                                                   const StringArray &clusters, IConstWorkUnit *wu,
                                                   bool isPrivilegedUser) const = 0;        // new reference
    virtual IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &graphNode) const = 0; // new or null
    virtual void setHash(hash64_t newHash) = 0;
};

/// The package of queries that belong to none, made from the configuration on first use.
const IQuirnPackage &queryRootQuirnPackage();
