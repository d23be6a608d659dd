// The live configuration of queries: which package sets, packages and query sets this node serves.
#pragma once

#include "platform/core/refcount.h"

class IQueryDll;

class IQuirnQueryPackageManagerSet : public IInterface
{
public:
    /// Posts a reload. `waitUntilComplete` returns after a reload that includes this request.
    virtual void requestReload(bool waitUntilComplete, bool forceRetry, bool incremental) = 0;
    virtual void load() = 0; ///< once, right after creation; throws when there is no usable configuration
    virtual unsigned getActivePackageCount() const = 0;
};

/// Takes `standAloneDll` over: the library of the one query that the process serves, or null for the query sets.
IQuirnQueryPackageManagerSet *createQuirnPackageSetManager(IQueryDll *standAloneDll);

/// The process's manager, from start-up until the listeners have stopped.
extern Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;
