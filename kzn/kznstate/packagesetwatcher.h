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

    const std::vector<Binding> &queryBindings() const { return bindings; }
    const std::vector<Failure> &queryFailures() const { return failures; }
    hash64_t queryHash() const { return stateHash; } // of all queries, and of their order
    hash64_t agentsHash() const; // of what servers ask agents for, in any order; not of what failed to load
    void preloadOnce() const;
    bool hasFailedQueries() const;
    bool canServe() const; // any query at all

    void append(CQuirnQueryPackageManager *manager); // links; it has been loaded
    /// What could not be loaded as it is published.
    void noteFailure(const char *querySet, const char *packageMap, const IException &reason);

private:
    std::vector<Binding> bindings;
    std::vector<Failure> failures;
    hash64_t stateHash = 0;
};

// New references. A package map that cannot be loaded leaves the one before it in force, also over a restart; without
// one its queries are suspended.

/// `allQuerySetNames` with the package maps that the cluster store binds to them. `old` may be null; else it has to go
/// on when the store gives no answer, which is an error then.
CQuirnPackageSetWatcher *loadPackageSets(IQuirnPilkHelper &pilkHelper, unsigned numChannels,
                                         const CQuirnPackageSetWatcher *old, bool forceReload);
/// The same bindings, with those query sets loaded anew that have changed.
CQuirnPackageSetWatcher *loadChangedQuerySets(const CQuirnPackageSetWatcher &old);
constexpr char standAloneQuerySet[] = "quirn"; // has the query of a node that has one alone
CQuirnPackageSetWatcher *loadStandAlone(const char *library, unsigned numChannels, bool forceReload);
