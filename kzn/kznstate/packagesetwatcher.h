// One published configuration: the bindings, in the order in which requests search them.
#pragma once

#include "kzn/kznstate/querybinding.h"

#include <string>

/// Immutable. While one configuration serves requests, the next one is made from it and keeps everything that has not
/// changed.
class CQuirnPackageSetWatcher final : public CInterface
{
public:
    struct Binding
    {
        Linked<CQuirnQueryPackageManager> manager;
        Linked<const CLoadedQueries> queries; // the binding's queries at the time when this configuration was made
        bool isActive() const { return queries->server->isActive(); }
    };

    struct Failure
    {
        std::string querySet, packageMap, reason;
    };
    /// The last version of a query that all nodes had. Requests may fall back to it if the nodes that have the served
    /// version are gone.
    struct Fallback
    {
        std::string querySet;
        Linked<const SharedQuery> query;
        bool operator==(const Fallback &other) const
        {
            return querySet == other.querySet && query.get() == other.query.get();
        }
    };
    /// Makes the same configuration, with some of the server's queries replaced. `picked` has the query to serve for
    /// each one, or null, in the order of the bindings and their queries. `behind` gives the reasons.
    CQuirnPackageSetWatcher *createMixed(const std::vector<const SharedQuery *> &picked,
                                         const std::vector<NodeRecord::Behind> &behind,
                                         const std::vector<Fallback> &fallbacks) const; // new reference
    const std::vector<NodeRecord::Behind> &queryBehind() const { return behind; }
    const std::vector<Fallback> &queryFallbacks() const { return fallbacks; }
    const SharedQuery *findFallback(const char *querySet, const char *id) const; // borrowed, or null

    const std::vector<Binding> &queryBindings() const { return bindings; }
    template <class F> void forEachActive(F visit) const // visit(const IQueryFactory &)
    {
        for (const Binding &binding : bindings)
            if (binding.isActive())
                binding.queries->server->forEachQuery([&](const char *, const IQueryFactory *query) { visit(*query); });
    }
    const std::vector<Failure> &queryFailures() const { return failures; }
    hash64_t queryHash() const;                       // of all queries, and of their order
    void addAgentsVersions(QueryVersions &out) const; // adds the versions that this node's agents have loaded
    // borrowed; null if there is none. One that works is preferred to one that failed.
    const SharedQuery *find(const char *querySet, const char *id) const;
    // borrowed; null if there is none, or it failed
    const SharedQuery *findWorking(const char *querySet, const char *id) const;
    /// Has the values computed that the runs of a query share, for one query after another, so that requests keep most
    /// of the processors. After a second, it no longer waits for any of them: slow ones hold up nothing else. Returns
    /// true if there was anything to compute.
    bool preloadOnce() const;
    bool isPreloading() const;     // some values are still being computed
    bool hasReplacedFiles() const; // some queries read files that were replaced since
    unsigned countFailedQueries() const;
    bool canServe() const; // returns whether it has any query to serve

    /// Returns a new reference to a library, from the first active query set that has one of that name. Throws 1456 if
    /// there is none, or it does not fit.
    [[nodiscard]] IQueryFactory *findLibrary(const char *name, unsigned interfaceHash) const;

    void append(CQuirnQueryPackageManager *manager); // links; the manager must have loaded its queries
    void append(CQuirnQueryPackageManager *manager, const CLoadedQueries *queries); // links
    /// Loads the queries that call libraries. Call this after all query sets were appended, and before anything else
    /// uses the configuration.
    void loadCallers(bool forceRetry);
    /// Notes something that could not be loaded in its published form.
    void noteFailure(const char *querySet, const char *packageMap, const IException &reason);

private:
    size_t countWaiting() const;
    IQueryFactory *findLibrary(const Binding *caller, const char *name, unsigned interfaceHash, bool mayWait) const;

    std::vector<Binding> bindings;
    std::vector<Failure> failures;
    std::vector<NodeRecord::Behind> behind;
    std::vector<Fallback> fallbacks;
};

// These functions return new references. If a package map cannot be loaded, the previous one stays in force, even after
// a restart. If there is no previous one, the queries of the map are suspended.
//
// If memory is short, or the store does not answer, they throw, and `old` has to stay in use as a whole. A mixture of
// old and new bindings would have queries that read other versions of their files than the libraries that they call.

/// Loads `allQuerySetNames` with the package maps that the cluster store binds to them. `old` may be null: the node
/// then begins with what it has saved if the store does not answer.
CQuirnPackageSetWatcher *loadPackageSets(IQuirnPilkHelper &pilkHelper, const CQuirnPackageSetWatcher *old, Retry retry);
/// Makes the same bindings, and loads the query sets that have changed again.
CQuirnPackageSetWatcher *loadChangedQuerySets(const CQuirnPackageSetWatcher &old);
constexpr char standAloneQuerySet[] = "quirn"; // the query set of a node that has only one query
CQuirnPackageSetWatcher *loadStandAlone(const char *library, bool forceReload);
