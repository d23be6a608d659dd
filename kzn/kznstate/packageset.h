// The live configuration of queries: which package sets, packages and query sets this node serves.
#pragma once

#include "kzn/kznstate/sharedquery.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"

class CQuirnPackageSetWatcher;
class IQueryDll;
class IQuirnContextLogger;

class IQuirnQueryPackageManagerSet : public IInterface
{
public:
    /// Posts a reload. `waitUntilComplete` returns after a reload that includes this request, or throws its failure.
    virtual void requestReload(bool waitUntilComplete, bool forceRetry, bool incremental) = 0;
    virtual void load() = 0; ///< once, right after creation; throws when there is no usable configuration
    /// Has the loaded queries compute the values that all of their runs share. `load` leaves that until agents can be
    /// asked.
    virtual void preloadOnce() const {}
    /// New reference, or null. `querySet` (may be null) names the query set that is meant, 1465 for one that is not
    /// served; empty: any, and afterwards it names the one that answered. `agentQueries` (may be null) gets the same
    /// query of each channel that this node serves.
    virtual IQueryFactory *getQuery(const char *id, StringBuffer *querySet, IArrayOf<IQueryFactory> *agentQueries,
                                    const IQuirnContextLogger &logctx) const = 0;
    /// The same query for the run of a request.
    [[nodiscard]] virtual QueryUse *getQueryUse(const char *id, StringBuffer &querySet) const = 0;
    /// For a request whose agents have not got the version `gone`: one that they may have, of the same query. Null when
    /// there is none.
    [[nodiscard]] virtual QueryUse *getOtherVersion(const char * /*querySet*/, const IQueryFactory & /*gone*/) const
    {
        return nullptr;
    }
    /// A loaded query library, new reference; 1456 when there is none of that name and interface.
    [[nodiscard]] virtual IQueryFactory *lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash,
                                                       const IQuirnContextLogger &logctx) const = 0;
    virtual unsigned getActivePackageCount() const = 0;
    /// What requests are served from now, for reports: new reference, or null.
    virtual const CQuirnPackageSetWatcher *getConfiguration() const { return nullptr; }
};

/// Takes `standAloneDll` over: the library of the one query that the process serves, or null for the query sets.
IQuirnQueryPackageManagerSet *createQuirnPackageSetManager(IQueryDll *standAloneDll);

/// The process's manager, from start-up until the listeners have stopped.
extern Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;
