#pragma once

#include "platform/core/refcount.h"

class IResolvedFile;

/// Resolved files by name, without references: a file leaves its cache when it goes. Any thread.
class IResolvedFileCache : public IInterface
{
public:
    /// What was resolved for a privileged query is found by such queries alone.
    virtual void addCache(const char *name, bool isPrivilegedUser, const IResolvedFile *file) = 0;
    virtual const IResolvedFile *lookupCache(const char *name, bool isPrivilegedUser) const = 0; ///< new, or null
    virtual void removeCache(const IResolvedFile *file) = 0;
};
