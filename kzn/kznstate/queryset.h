// The loaded queries of one query set. A manager is filled once and then only read, by any number of threads; a change
// of the query set makes new managers.
#pragma once

#include "kzn/kznplan/querydll.h"
#include "kzn/kznstate/packagenode.h"
#include "kzn/kznstate/sharedquery.h"
#include "platform/store/noderecord.h"

#include <functional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class CQuirnQuerySetManager;

/// The query cannot be loaded yet, because it calls a library that is not loaded either.
class ILibraryNotLoaded : public IException
{
};
[[noreturn]] void throwNotLoaded(const char *library);

/// What a query set is loaded from. All pointers and references are borrowed.
struct QuerySetSource
{
    const CQuirnPackageMap &packages;
    bool forceRetry;                               // queries that failed to load are tried again
    const char *withheld = nullptr;                // why none of the queries may run; all of them are then suspended
    const CQuirnQuerySetManager *server = nullptr; // loaded just before; a query that lacks a file there is not tried
                                                   // again
    LibraryFinder findLibrary = {};                // for the server's side. The agents use the same libraries
};

/// Either the server's side of the queries or that of one channel.
///
/// Queries that call libraries can only be loaded after these, which may be in another query set. So `load` leaves them
/// out. loadCallers makes a manager that has them, too, or as many as can be loaded yet.
class CQuirnQuerySetManager : public CInterface
{
public:
    CQuirnQuerySetManager(const char *querySetName, unsigned channel) : querySetName(querySetName), channel(channel) {}

    /// Loads the queries, and folds them into `hash`. A query that fails to load is present, but suspended. `previous`
    /// (may be null) was loaded with the same packages and files, so queries whose entries have not changed are taken
    /// from it. `tree` has "Query" elements with "@id", "@dll", "@package", and "Alias" with "@name", "@id".
    void load(const IPropertyTree &tree, const QuerySetSource &source, hash64_t &hash,
              const CQuirnQuerySetManager *previous);
    void loadCallers(const CQuirnQuerySetManager &before, const QuerySetSource &source, hash64_t &hash);
    size_t countWaiting() const { return waiting.size(); } // those that cannot be loaded yet
    bool isWaiting(const SharedQuery &own) const { return waiting.count(own.query.get()); }

    /// Takes the queries of `latest` as `pick` returns them: borrowed, or null to leave the query out.
    using Pick = std::function<const SharedQuery *(const char *id, const SharedQuery &latest)>;
    void mix(const CQuirnQuerySetManager &latest, const Pick &pick);

    const SharedQuery *findById(const char *id) const { return queries.getValue(id); } // borrowed, or null
    /// Returns a borrowed query, or null. It finds an alias before an id, and ignores case. `querySet` (may be null)
    /// limits the search if it is not empty, and gets the name of the query set that has the query.
    const SharedQuery *findQuery(const char *id, StringBuffer *querySet) const;
    IQueryFactory *getQuery(const char *id) const // new reference, or null
    {
        const SharedQuery *found = findQuery(id, nullptr);
        return found ? found->query.getLink() : nullptr;
    }
    bool isActive() const { return active; }
    bool hasFailedQueries() const; // queries that did not load, or whose shared values could not be computed
    const char *queryId() const { return querySetName.get(); }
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
                                            const IPropertyTree *stateInfo, bool forceRetry,
                                            const LibraryFinder &findLibrary) const = 0;

    const StringAttr querySetName;
    const unsigned channel; // 0: the server

private:
    struct Entry
    {
        Linked<const IPropertyTree> element;
        hash64_t key;                      // hash of the element
        Linked<IQueryFactory> factory{};   // null: not loaded yet, or without an id
        bool lacksSource = false;          // a file or library that does not exist
        bool waits = false;                // for a library that is not loaded yet
        Linked<const IQueryDll> library{}; // only if the query cannot be loaded from it
    };
    IQueryFactory *findLoaded(hash64_t key) const;              // borrowed; null: no such element, or it is not loaded
    const IQueryFactory *findLackingSource(hash64_t key) const; // borrowed; null if there is none
    void loadAll(std::vector<Entry> &entries, const QuerySetSource &source, hash64_t &hash);
    IQueryFactory *tryLoad(Entry &entry, const QuerySetSource &source) const;
    IQueryFactory *loadEntry(Entry &entry, const QuerySetSource &source) const;
    /// Without a reason, it only stands for a query that is not loaded yet.
    IQueryFactory *createSuspended(const char *id, const char *reason) const;
    hash64_t addAlias(const char *alias, const char *id);

    MapStringToMyClass<const SharedQuery> queries{true}, aliases{true}; // these ignore case
    // by the hash of their element; several may have the same id
    std::unordered_map<hash64_t, Linked<IQueryFactory>> sources;
    std::unordered_set<hash64_t> lackingSources; // the elements of queries that lack a file or library
    std::unordered_map<const IQueryFactory *, Linked<const IPropertyTree>> waiting; // by what stands for the query
    IArrayOf<const IQueryDll> failedLibraries;                                      // stay open for the next try
    bool active = false;
};

class CQuirnServerQuerySetManager final : public CQuirnQuerySetManager
{
public:
    explicit CQuirnServerQuerySetManager(const char *querySetName) : CQuirnQuerySetManager(querySetName, 0) {}

protected:
    IQueryFactory *loadQueryFromDll(const char *id, const IQueryDll *taken, const IQuirnPackage &package,
                                    const IPropertyTree *stateInfo, bool forceRetry,
                                    const LibraryFinder &findLibrary) const override;
};

class CQuirnAgentQuerySetManager final : public CQuirnQuerySetManager
{
public:
    using CQuirnQuerySetManager::CQuirnQuerySetManager;

protected:
    IQueryFactory *loadQueryFromDll(const char *id, const IQueryDll *taken, const IQuirnPackage &package,
                                    const IPropertyTree *stateInfo, bool forceRetry,
                                    const LibraryFinder &findLibrary) const override;
};

/// The agents' side of the queries, for each channel that this node serves.
class CQuirnAgentQuerySetManagerSet final : public CInterfaceOf<IInterface>
{
public:
    /// `origin` is what the queries are loaded from. savedversions saves it.
    CQuirnAgentQuerySetManagerSet(const char *querySetName, IPropertyTree *origin);

    /// Takes over what `before` has loaded, and loads queries that call libraries, too.
    CQuirnAgentQuerySetManagerSet(const CQuirnAgentQuerySetManagerSet &before, const QuerySetSource &source,
                                  hash64_t &hash);

    IPropertyTree *queryOrigin() const { return origin.get(); }
    void load(const IPropertyTree &tree, const QuerySetSource &source, hash64_t &hash,
              const CQuirnAgentQuerySetManagerSet *previous);
    void getQueries(const char *id, IArrayOf<IQueryFactory> &out) const; // appends the query of each channel
    // adds the versions that all channels have loaded
    void addVersions(QueryVersions &out) const;
    /// Returns why the agents do not have a query. Empty: they have it, or this node has no agents.
    std::string findFailure(const char *id, hash64_t version) const;
    bool hasFailedQueries() const;
    const CQuirnAgentQuerySetManager *queryChannel(unsigned channel) const // null: another node serves it
    {
        return channel && channel <= managers.size() ? managers[channel - 1].get() : nullptr;
    }

private:
    const Linked<IPropertyTree> origin;
    std::vector<Owned<CQuirnAgentQuerySetManager>> managers; // channel n is at n - 1
};
