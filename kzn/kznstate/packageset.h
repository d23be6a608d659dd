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
    /// Posts a reload. With `waitUntilComplete`, returns after a reload that includes this request, or throws the
    /// failure of that reload.
    virtual void requestReload(bool waitUntilComplete, bool forceRetry, bool incremental) = 0;
    virtual void load() = 0; ///< call it once, right after creation; throws if there is no usable configuration
    /// Has the loaded queries compute the values that all of their runs share. `load` does not do this, because agents
    /// cannot be asked yet. Call it once they can.
    virtual void preloadOnce() {}
    /// Returns a new reference, or null. `querySet` (may be null) names the query set to search; 1465 if that one is
    /// not served. If it is empty, all are searched, and it gets the name of the one that has the query. `agentQueries`
    /// (may be null) gets the same query of each channel that this node serves.
    virtual IQueryFactory *getQuery(const char *id, StringBuffer *querySet, IArrayOf<IQueryFactory> *agentQueries,
                                    const IQuirnContextLogger &logctx) const = 0;
    /// Returns the same query for the run of a request.
    [[nodiscard]] virtual QueryUse *getQueryUse(const char *id, StringBuffer &querySet) const = 0;
    /// Returns another version of the query, for a request whose agents no longer have the version `gone`. The agents
    /// may have the returned version. Null if there is no other.
    [[nodiscard]] virtual QueryUse *getOtherVersion(const char * /*querySet*/, const IQueryFactory & /*gone*/) const
    {
        return nullptr;
    }
    /// Returns a new reference to a loaded query library, for a workunit that is about to run. Throws 1456 if none has
    /// that name and interface. Published queries have their own (see IQueryFactory).
    [[nodiscard]] virtual IQueryFactory *lookupLibrary(const char *libraryName,
                                                       unsigned expectedInterfaceHash) const = 0;
    virtual unsigned getActivePackageCount() const = 0;
    /// Returns the configuration from which requests are served now, for reports: a new reference, or null.
    virtual const CQuirnPackageSetWatcher *getConfiguration() const { return nullptr; }
};

/// Takes over `standAloneDll`, which is the library of the only query that the process serves. Null: the process serves
/// the query sets.
IQuirnQueryPackageManagerSet *createQuirnPackageSetManager(IQueryDll *standAloneDll);

/// The process's manager. It exists from start-up until the listeners have stopped.
extern Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;
