// One published configuration: the bindings in the order in which requests search them.
#pragma once

#include "kzn/kznstate/querybinding.h"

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

    const std::vector<Binding> &queryBindings() const { return bindings; }
    hash64_t queryHash() const { return stateHash; } // of all queries, and of their order
    void preloadOnce() const;
    bool hasFailedQueries() const;

    void append(CQuirnQueryPackageManager *manager); // links; it has been loaded

private:
    std::vector<Binding> bindings;
    hash64_t stateHash = 0;
};

// New references. Failures of single package maps are logged, and leave them out

/// `allQuerySetNames` with the package maps that the cluster store binds to them. `old` may be null.
CQuirnPackageSetWatcher *loadPackageSets(IQuirnPilkHelper &pilkHelper, unsigned numChannels,
                                         const CQuirnPackageSetWatcher *old, bool forceReload);
/// The same bindings, with those query sets loaded anew that have changed.
CQuirnPackageSetWatcher *loadChangedQuerySets(const CQuirnPackageSetWatcher &old);
CQuirnPackageSetWatcher *loadStandAlone(const char *library, unsigned numChannels, bool forceReload);
