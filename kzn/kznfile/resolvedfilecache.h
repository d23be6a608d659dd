#pragma once

#include "platform/core/refcount.h"

class IResolvedFile;

/// Keeps resolved files by name, without references. A file leaves its cache when it is destroyed. Any thread may use
/// it.
class IResolvedFileCache : public IInterface
{
public:
    /// Adds a file. If it was resolved for a privileged query, only privileged queries can find it.
    virtual void addCache(const char *name, bool isPrivilegedUser, const IResolvedFile *file) = 0;
    /// New reference or null.
    virtual const IResolvedFile *lookupCache(const char *name, bool isPrivilegedUser) const = 0;
    virtual void removeCache(const IResolvedFile *file) = 0;
};
