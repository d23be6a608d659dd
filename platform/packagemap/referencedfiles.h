#pragma once

// Lists the logical files that the graphs of a query name, as a package or a package map defines them.

#include "platform/core/refcount.h"

class IConstWorkUnit;
class IZorvPackage;
class IZorvPackageMap;

enum ReferencedFileFlags : unsigned
{
    RefFileSuper = 0x80,
    RefFileInPackage = 0x800,   // the package or one of its bases defines the file
    RefFileCompulsory = 0x4000, // the query fails without it
};

class IReferencedFile : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual unsigned getFlags() const = 0;
    virtual const char *queryPackageId() const = 0; // the package that defines a superfile, or null
};

/// Has each name once, without its prefix "foreign::...", in the order in which the graphs name them.
class IReferencedFileList : public IInterface
{
public:
    /// Returns true if the package of the query is compulsory.
    virtual bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackageMap &map, const char *queryId) = 0;
    virtual bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackage *package) = 0; // `package` may be null
    virtual unsigned count() const = 0;
    virtual const IReferencedFile &item(unsigned idx) const = 0;
};
IReferencedFileList *createReferencedFileList();
