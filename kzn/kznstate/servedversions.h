// Which version of each query this node serves, and how long its agents keep the ones before.
#pragma once

#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kznstate/replacedagents.h"
#include "platform/core/clock.h"
#include "platform/store/noderecord.h"

#include <map>
#include <string>

/// The store's last change of what nodes serve: from all query sets, or from one.
uint64_t findLastPublished(const char *querySet = nullptr);

/// A version of a query is its library, its entry and its package map, with the files that this names. A run asks
/// agents for the version that it began with, so
///
/// - a server takes a version when the agents of all nodes have it. It goes on without one that cannot load it, is gone
///   or says nothing, as long as others that are there have each channel;
/// - until then, and when it cannot be loaded here, the query goes on as it was;
/// - agents keep a version as long as any server needs it;
/// - while some node lacks a version, servers need the last one that all had, too: requests begin anew with that when
///   those are gone that have the newer one.
///
/// Each node has a record in the cluster store for that. Who decides by those of others writes his own in the same
/// step. While the store is away nobody decides, and everything stays. Used by the thread that reloads alone.
///
/// A node that has ended leaves its record, as it may come back. The others remove it when the node is not in their
/// list of machines, or when it answered by itself. A node that runs keeps its record, whatever the lists of others
/// say.
class ServedVersions
{
public:
    /// What the node had when it ended. It is served until something newer can be.
    void startFrom(const CQuirnPackageSetWatcher *saved) { served.set(saved); }
    void setLatest(const CQuirnPackageSetWatcher *loaded, uint64_t change); // links; `change`: the store's last before
    const CQuirnPackageSetWatcher *queryLatest() const { return latest.get(); } // null before the first load

    /// What to serve from now on; null: what is served stays, or there is nothing to begin with yet.
    Owned<const CQuirnPackageSetWatcher> choose();
    void tellServed(); // after that is published
    /// New: what has to be saved for a start beside the latest.
    [[nodiscard]] IPropertyTree *describe() const;

    bool isWaiting() const { return waits; } // for others to load what this node has loaded
    bool isMissed() const { return lacks; }  // by other nodes, which need versions that this one has not loaded
    /// Though nothing is published there may be something to do: others follow, or need less.
    bool mayChange() const { return waits || !queryReplacedAgents().isEmpty(); }
    /// Compares this node with the others, of which load balancers and the log are told. True when the records need
    /// this node's hand: its own is gone, or there are some of nodes that have left the cluster.
    bool lookAtOthers();

private:
    struct Others;
    using Configuration = CQuirnPackageSetWatcher;

    std::vector<const SharedQuery *> pickAll(const Others &others);
    const SharedQuery *pick(const CLoadedQueries &queries, const char *id, const SharedQuery &newest,
                            const Others &others, const std::map<hash64_t, uint64_t> &waitedBefore);
    std::string findHindrance(hash64_t version, const Others &others, uint64_t waitedMs, bool isFirst);
    void pickFallback(const char *querySet, const SharedQuery &newest, const SharedQuery *before, const Others &others);
    bool canGoOnWithout(const NodeRecord &node, const std::string &address, uint64_t waitedMs);
    Owned<const Configuration> serve(const std::vector<const SharedQuery *> &picked);
    Owned<const Configuration> goOnWithoutStore();
    void fillRecord(NodeRecord &own) const;
    void compare(const NodeRecords &records) const;
    void compareLayouts(const NodeRecords &records) const;
    void compareVersions(const NodeRecords &records) const;

    Linked<const Configuration> latest, served;
    uint64_t loadedChange = 0; // the last of the store's changes before `latest` was loaded
    bool hasBegun = false;     // else `served` is what the node had when it ended
    // What `served` was made from. The pointers are held by it.
    Linked<const Configuration> servedFrom;
    std::vector<const SharedQuery *> servedQueries;

    // As of the last choice
    std::vector<NodeRecord::Behind> behind;
    std::vector<Configuration::Fallback> fallbacks;
    QueryVersions needed; // by the servers of all nodes
    bool waits = false, lacks = false;
    std::map<hash64_t, uint64_t> waitingSinceNs; // for others, by version

    SessionId session = 0;
    uint64_t sessionSinceNs = 0;
    std::map<std::string, uint64_t> lastSeenNs; // with a session, by address
};
