// The loaded queries of one query set. A manager is filled once and then only read, by any number of threads; a change
// of the query set makes new managers.
#pragma once

#include "kzn/kznstate/packagenode.h"
#include "kzn/kznstate/sharedquery.h"
#include "platform/store/noderecord.h"

#include <functional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class CQuirnQuerySetManager;

/// What a query set is loaded from. All borrowed.
struct QuerySetSource
{
    const IPropertyTree &tree; // "Query" elements with "@id", "@dll", "@package", and "Alias" with "@name", "@id"
    const CQuirnPackageMap &packages;
    bool forceRetry;                               // queries that failed to load are tried again
    const char *withheld = nullptr;                // why none of the queries may run: then all are suspended
    const CQuirnQuerySetManager *server = nullptr; // loaded just before: what lacks a file there is not tried again
};

/// Either the server's side of the queries or that of one channel.
class CQuirnQuerySetManager : public CInterface
{
public:
    CQuirnQuerySetManager(const char *querySetName, unsigned channel) : querySetName(querySetName), channel(channel) {}

    /// Folds what was loaded into `hash`. A query that fails to load is there, but suspended. `previous` (may be null)
    /// was loaded with the same packages and files: it has the queries whose entries have not changed.
    void load(const QuerySetSource &source, hash64_t &hash, const CQuirnQuerySetManager *previous);

    /// The queries of `latest`, each as `pick` gives it: borrowed, or null for none.
    using Pick = std::function<const SharedQuery *(const char *id, const SharedQuery &latest)>;
    void mix(const CQuirnQuerySetManager &latest, const Pick &pick);

    const SharedQuery *findById(const char *id) const { return queries.getValue(id); } // borrowed, or null
    /// Borrowed, or null: finds an alias before an id, both in any case. `querySet` (may be null) limits the search
    /// when it is not empty, and is told the name of the query set that answered.
    const SharedQuery *findQuery(const char *id, StringBuffer *querySet) const;
    IQueryFactory *getQuery(const char *id) const // new reference, or null
    {
        const SharedQuery *found = findQuery(id, nullptr);
        return found ? found->query.getLink() : nullptr;
    }
    bool isActive() const { return active; }
    bool hasFailedQueries() const; // that did not load, or whose values made once could not be
    const char *queryId() const { return querySetName.get(); }
    void preloadOnce() const;
    template <class F> void forEachQuery(F visit) const // visit(id, query)
    {
        queries.forEach([&](const char *id, const SharedQuery *shared) { visit(id, shared->query.get()); });
    }
    template <class F> void forEachShared(F visit) const { queries.forEach(visit); } // visit(id, const SharedQuery *)
    template <class F> void forEachAlias(F visit) const                              // visit(alias, query)
    {
        aliases.forEach([&](const char *alias, const SharedQuery *shared) { visit(alias, shared->query.get()); });
    }

protected:
    virtual IQueryFactory *loadQueryFromDll(const char *id, const IQueryDll *taken, const IQuirnPackage &package,
                                            const IPropertyTree *stateInfo, bool forceRetry) const = 0;

    const StringAttr querySetName;
    const unsigned channel; // 0: the server

private:
    struct Entry
    {
        Linked<const IPropertyTree> element;
        hash64_t key;                  // of the element
        Linked<IQueryFactory> factory; // null: not loaded yet, or without an id
        bool lacksFile = false;        // that nobody knows
    };
    IQueryFactory *findLoaded(hash64_t key) const;            // borrowed; null: no such element, or it failed
    const IQueryFactory *findLackingFile(hash64_t key) const; // the same
    IQueryFactory *tryLoad(Entry &entry, const QuerySetSource &source) const;
    IQueryFactory *createSuspended(const char *id, const char *reason) const;
    hash64_t addAlias(const char *alias, const char *id);

    MapStringToMyClass<const SharedQuery> queries{true}, aliases{true}; // in any case
    std::unordered_map<hash64_t, Linked<IQueryFactory>> sources;        // by their element; several may have one id
    std::unordered_set<hash64_t> lackingFiles;                          // of these elements
    bool active = false;
};

class CQuirnServerQuerySetManager final : public CQuirnQuerySetManager
{
public:
    explicit CQuirnServerQuerySetManager(const char *querySetName) : CQuirnQuerySetManager(querySetName, 0) {}

protected:
    IQueryFactory *loadQueryFromDll(const char *id, const IQueryDll *taken, const IQuirnPackage &package,
                                    const IPropertyTree *stateInfo, bool forceRetry) const override;
};

class CQuirnAgentQuerySetManager final : public CQuirnQuerySetManager
{
public:
    using CQuirnQuerySetManager::CQuirnQuerySetManager;

protected:
    IQueryFactory *loadQueryFromDll(const char *id, const IQueryDll *taken, const IQuirnPackage &package,
                                    const IPropertyTree *stateInfo, bool forceRetry) const override;
};

/// The agents' side, for each channel that this node serves.
class CQuirnAgentQuerySetManagerSet final : public CInterfaceOf<IInterface>
{
public:
    /// `origin`: what they are loaded from, to be saved by savedversions.
    CQuirnAgentQuerySetManagerSet(unsigned numChannels, const char *querySetName, IPropertyTree *origin);

    IPropertyTree *queryOrigin() const { return origin.get(); }
    void load(const QuerySetSource &source, hash64_t &hash, const CQuirnAgentQuerySetManagerSet *previous);
    void getQueries(const char *id, IArrayOf<IQueryFactory> &out) const; // appends what the channels have
    void addVersions(QueryVersions &out) const;                          // that all channels have loaded
    /// Why a query is not among them; empty: it is, or this node has no agents.
    std::string findFailure(const char *id, hash64_t version) const;
    bool hasFailedQueries() const;
    void preloadOnce() const;
    const CQuirnAgentQuerySetManager *queryChannel(unsigned channel) const // null: another node's
    {
        return channel && channel <= managers.size() ? managers[channel - 1].get() : nullptr;
    }

private:
    const Linked<IPropertyTree> origin;
    std::vector<Owned<CQuirnAgentQuerySetManager>> managers; // at channel - 1
};
