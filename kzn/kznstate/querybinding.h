// One query set with the packages that it sees. The node's configuration is a list of such bindings.
#pragma once

#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznstate/queryset.h"
#include "kzn/kznstate/reloadqueue.h"

#include <atomic>

/// The queries that a binding serves at one moment. Never changes.
class CLoadedQueries final : public CInterface
{
public:
    CLoadedQueries(const char *querySetName, IPropertyTree *origin);
    /// Takes the server's queries as `pick` returns them, and the latest queries of the agents.
    CLoadedQueries(const CLoadedQueries &latest, const CQuirnQuerySetManager::Pick &pick);
    /// Takes over what `before` has loaded, and loads queries that call libraries, too, as far as these are loaded.
    CLoadedQueries(const CLoadedQueries &before, QuerySetSource source);
    ~CLoadedQueries() override; // servers may continue to ask this node's agents for a while

    const Owned<CQuirnServerQuerySetManager> server;
    Linked<CQuirnAgentQuerySetManagerSet> agents;
    hash64_t hash = 0;
};

/// Only the thread that reloads the node may change it. Requests read the published CLoadedQueries.
class CQuirnQueryPackageManager : public CFindable
{
public:
    struct MapSource
    {
        IPropertyTree *tree = nullptr;  // null: there is no package map that can be loaded
        hash64_t xmlHash = 0;           // of the package map's text
        const char *withheld = nullptr; // why the queries may not run without a package map
    };
    CQuirnQueryPackageManager(const char *querySet, CQuirnPackageMap *packages, const MapSource &source)
        : packages(packages), querySet(querySet), mapTree(source.tree), xmlHash(source.xmlHash),
          withheld(source.withheld)
    {
    }

    virtual void load(bool forceRetry) = 0;
    /// Returns true if there was anything to do. After a failure the binding stays as it was, and loading is tried
    /// again later.
    virtual bool reloadIncremental(Retry) { return false; }
    Owned<const CLoadedQueries> loadCallers(const CLoadedQueries &before, bool forceRetry,
                                            const LibraryFinder &findLibrary) const;

    /// Returns null before the first load. Queries that call libraries are still waiting, because these may change
    /// while the query set does not.
    const CLoadedQueries *queryLoaded() const { return loaded.get(); }
    const CQuirnPackageMap &queryPackages() const { return *packages; }
    const char *queryPackageId() const { return packages->queryPackageId(); }
    const char *queryQuerySetName() const { return querySet.get(); }
    IPropertyTree *queryMapTree() const { return mapTree.get(); }
    bool matches(hash64_t hash, bool isActive) const { return hash == xmlHash && isActive == packages->isActive(); }

protected:
    /// With `reuse`, queries whose entries have not changed are taken over without a check.
    Owned<const CLoadedQueries> loadFrom(IPropertyTree &tree, bool forceRetry, bool reuse) const;

    Owned<const CLoadedQueries> loaded;

private:
    const Linked<CQuirnPackageMap> packages;
    const StringAttr querySet;
    const Linked<IPropertyTree> mapTree;
    const hash64_t xmlHash;
    const StringAttr withheld;
};

[[noreturn]] void throwStoreAway();

/// A query set of the cluster store. It watches the store for changes.
class CQuirnPilkQueryPackageManager final : public CQuirnQueryPackageManager, public ISafeSDSSubscription
{
public:
    using CQuirnQueryPackageManager::CQuirnQueryPackageManager;
    COUNT_THROUGH(CQuirnQueryPackageManager)

    void load(bool forceRetry) override;
    bool reloadIncremental(Retry retry) override;

    ISafeSDSSubscription *linkIfAlive() override { return isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override;

private:
    void reload(Retry retry, bool reuse);

    const Owned<IQuirnPilkHelper> pilkHelper{connectToPilk(0)};
    Owned<IPilkPackageWatcher> notifier;
    std::atomic<bool> dirty{false};
    unsigned fileChanges = 0;   // countResolvedFileChanges() before the last load
    unsigned optionChanges = 0; // countOptionChanges() before the last load that was forced
};

/// A query set that never changes: that of a process which was started for one query, or one that a node had before.
class CFixedQueryPackageManager final : public CQuirnQueryPackageManager
{
public:
    CFixedQueryPackageManager(CQuirnPackageMap *packages, const MapSource &source, const char *querySet,
                              IPropertyTree *tree)
        : CQuirnQueryPackageManager(querySet, packages, source), tree(linked(tree))
    {
    }
    void load(bool forceRetry) override { loaded = loadFrom(*tree, forceRetry, false); }

private:
    const Owned<IPropertyTree> tree;
};
