#pragma once

// The logical files that a query's graphs name, as a package or a map of packages lets it see them.

#include "platform/core/refcount.h"

class IConstWorkUnit;
class IZorvPackage;
class IZorvPackageMap;

enum ReferencedFileFlags : unsigned
{
    RefFileSuper = 0x80,
    RefFileInPackage = 0x800,   // the package or one of its bases defines it
    RefFileCompulsory = 0x4000, // the query fails without it
};

class IReferencedFile : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual unsigned getFlags() const = 0;
    virtual const char *queryPackageId() const = 0; // that defines a superfile, or null
};

/// Each name once, without its "foreign::..." prefix, in the order in which the graphs meet them.
class IReferencedFileList : public IInterface
{
public:
    /// True when the query's package is compulsory.
    virtual bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackageMap &map, const char *queryId) = 0;
    virtual bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackage *package) = 0; // null: none
    virtual unsigned count() const = 0;
    virtual const IReferencedFile &item(unsigned idx) const = 0;
};
IReferencedFileList *createReferencedFileList();
