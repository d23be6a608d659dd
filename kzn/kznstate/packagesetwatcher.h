// One published configuration: the bindings in the order in which requests search them.
#pragma once

#include "kzn/kznstate/querybinding.h"

#include <string>

/// Immutable. While one serves requests the next one is made from it: what has not changed is carried over.
class CQuirnPackageSetWatcher final : public CInterface
{
public:
    struct Binding
    {
        Linked<CQuirnQueryPackageManager> manager;
        Linked<const CLoadedQueries> queries; // as of when this configuration was made
        bool isActive() const { return queries->server->isActive(); }
    };

    struct Failure
    {
        std::string querySet, packageMap, reason;
    };
    /// The last version of a query that all nodes had. Requests may go back to it when those are gone that have the one
    /// which is served.
    struct Fallback
    {
        std::string querySet;
        Linked<const SharedQuery> query;
        bool operator==(const Fallback &other) const
        {
            return querySet == other.querySet && query.get() == other.query.get();
        }
    };
    /// The same with other queries of the server in the place of some: `picked` has one for each, or null, in the order
    /// of the bindings and their queries. `behind` says why.
    CQuirnPackageSetWatcher *createMixed(const std::vector<const SharedQuery *> &picked,
                                         const std::vector<NodeRecord::Behind> &behind,
                                         const std::vector<Fallback> &fallbacks) const; // new reference
    const std::vector<NodeRecord::Behind> &queryBehind() const { return behind; }
    const std::vector<Fallback> &queryFallbacks() const { return fallbacks; }
    const SharedQuery *findFallback(const char *querySet, const char *id) const; // borrowed, or null

    const std::vector<Binding> &queryBindings() const { return bindings; }
    const std::vector<Failure> &queryFailures() const { return failures; }
    hash64_t queryHash() const { return stateHash; }  // of all queries, and of their order
    void addAgentsVersions(QueryVersions &out) const; // those that this node's agents have loaded
    const SharedQuery *findWorking(const char *querySet, const char *id) const; // borrowed; null: none, or it failed
    void preloadOnce() const;
    unsigned countFailedQueries() const;
    bool canServe() const; // any query at all

    void append(CQuirnQueryPackageManager *manager); // links; it has been loaded
    /// What could not be loaded as it is published.
    void noteFailure(const char *querySet, const char *packageMap, const IException &reason);

private:
    void append(CQuirnQueryPackageManager *manager, const CLoadedQueries *queries);

    std::vector<Binding> bindings;
    std::vector<Failure> failures;
    std::vector<NodeRecord::Behind> behind;
    std::vector<Fallback> fallbacks;
    hash64_t stateHash = 0;
};

// New references. A package map that cannot be loaded leaves the one before it in force, also over a restart; without
// one its queries are suspended.

/// `allQuerySetNames` with the package maps that the cluster store binds to them. `old` may be null; else it has to go
/// on when the store gives no answer, which is an error then.
CQuirnPackageSetWatcher *loadPackageSets(IQuirnPilkHelper &pilkHelper, unsigned numChannels,
                                         const CQuirnPackageSetWatcher *old, Retry retry);
/// The same bindings, with those query sets loaded anew that have changed.
CQuirnPackageSetWatcher *loadChangedQuerySets(const CQuirnPackageSetWatcher &old);
constexpr char standAloneQuerySet[] = "quirn"; // has the query of a node that has one alone
CQuirnPackageSetWatcher *loadStandAlone(const char *library, unsigned numChannels, bool forceReload);
