// Decides which version of each query this node serves, and how long its agents keep earlier versions.
#pragma once

#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kznstate/replacedagents.h"
#include "kzn/kznstate/versionchoice.h"
#include "platform/core/clock.h"
#include "platform/store/noderecord.h"

#include <atomic>
#include <map>
#include <string>

/// Returns the store's last change of what nodes serve, in all query sets or in one.
uint64_t findLastPublished(const char *querySet = nullptr);
/// Returns whether servers of other nodes ask the agents of this node.
bool isShared();
/// Returns the name of this node's record. Several nodes that answer by themselves may have the same address.
std::string ownAddress();
std::string addressOf(const SocketEndpoint &agent);

/// The number of a change of the cluster store means nothing in another session: a restored store uses numbers again.
struct SeenChange
{
    SessionId session = 0;
    uint64_t number = 0;
    uint64_t in(SessionId asked) const { return session == asked ? number : 0; }
};

/// A version of a query is its library, its entry and its package map, with the files that the map names, and the
/// versions of the libraries that it calls. A run asks agents for the version with which it began, so
///
/// - a server takes a version when the agents of all nodes have it, and its own runs have the values that they share
///   (see ISharedOnceContext). It does not wait for a node that cannot load the version, is gone or does not report, as
///   long as other nodes that are there serve each channel;
/// - until then, and if the version cannot be loaded here, the previous version of the query stays in use. Other nodes
///   do not take a version whose values are missing here, either;
/// - if something newer is published while the values of a version are being computed, this goes on, and the version is
///   served until a newer one can be. Otherwise a query would stay as it is while data comes faster than its values;
/// - agents keep a version as long as any server needs it;
/// - while some node lacks a version, servers also need the last version that all nodes had: requests start over with
///   that one if the nodes with the newer one are gone.
///
/// Each node has a record in the cluster store for this. A node that decides by the records of others writes its own in
/// the same step. While the store is away, no node decides, and everything stays as it is. Only the thread that reloads
/// uses this class.
///
/// A node that has stopped leaves its record, as it may come back. The others remove the record if the node is not in
/// their list of machines. A node that runs keeps its record, whatever the lists of others say.
class ServedVersions
{
public:
    /// Starts with what the node served when it stopped. That is served until something newer can be.
    void startFrom(const CQuirnPackageSetWatcher *saved) { online.set(saved); }
    // links; `change` is the store's last change before it was loaded
    void setPublished(const CQuirnPackageSetWatcher *loaded, SeenChange change);
    const CQuirnPackageSetWatcher *queryPublished() const { return published.get(); } // null before the first load

    /// Returns what to serve from now on. Null: what is served stays, or there is nothing to begin with yet.
    Owned<const CQuirnPackageSetWatcher> choose();
    void tellServed(); // call it after the chosen configuration is published
    /// Returns a new tree of what has to be saved for the next start, besides the published configuration.
    [[nodiscard]] IPropertyTree *describe() const;

    // These are for the thread that starts and ends the node.
    static bool doOthersAnswer(); // clients; false while the store is away
    void noteStarted();           // from now on, this node answers them
    void noteEnded();             // nobody who publishes has to wait for it

    /// Returns whether something is not served yet, because other nodes have not loaded it, or its values are missing.
    bool isWaiting() const { return !waitingSinceNs.empty(); }
    bool hasMissedVersions() const { return !missedVersions.empty(); }
    /// Returns whether there may be something to do although nothing was published: other nodes may follow, or need
    /// less.
    bool mayChange() const { return isWaiting() || !queryReplacedAgents().isEmpty(); }
    /// Compares this node with the others, and reports differences to load balancers and the log. Returns true if this
    /// node has to write records: its own is missing, or nodes that have left the cluster still have records.
    bool lookAtOthers();

private:
    struct Others;
    using Configuration = CQuirnPackageSetWatcher;

    std::vector<const SharedQuery *> pickAll(const Others &others);
    struct Progress;
    Progress examine(const IQueryFactory &query, const std::string &agentsFailure, const MissingValues &lack,
                     Online before, const Others &others);
    bool isAboutToBeServed(const SharedQuery &version) const;
    void keepOvertaken(const Configuration &next);
    const SharedQuery *findEarlier(const char *querySet, const char *id, const SharedQuery &loaded,
                                   const Others &others);
    const SharedQuery *pick(const CLoadedQueries &queries, const char *id, const SharedQuery &loaded,
                            const Others &others);
    std::string findHindrance(const IQueryFactory &query, const Others &others, uint64_t waitedMs, bool isFirst);
    void pickFallback(const char *querySet, const SharedQuery &taken, const SharedQuery *before, const Others &others);
    bool canGoOnWithout(const NodeRecord &node, const std::string &address, uint64_t waitedMs);
    Owned<const Configuration> serve(const std::vector<const SharedQuery *> &picked);
    Owned<const Configuration> goOnWithoutStore();
    void fillRecord(NodeRecord &own) const;
    void compare(const NodeRecords &records) const;
    void compareLayouts(const NodeRecords &records) const;
    void compareVersions(const NodeRecords &records) const;
    std::string findMissingData() const;

    Linked<const Configuration> published; // as this node has loaded it, though some queries may have failed
    Linked<const Configuration> online;    // what requests get
    /// Versions whose values were being computed when something newer was published, by query set and id.
    std::map<std::pair<std::string, std::string>, Linked<const SharedQuery>> overtaken;
    SeenChange loadedChange; // the last of the store's changes before `published` was loaded
    std::atomic<bool> isStarting{true};
    bool hasBegun = false; // false: `online` is what the node had when it stopped
    // What `online` was made from. It holds the pointers.
    Linked<const Configuration> onlineFrom;
    std::vector<const SharedQuery *> onlineQueries;

    // The following are from the last choice.
    std::vector<NodeRecord::Behind> behind;
    std::vector<Configuration::Fallback> fallbacks;
    QueryVersions needed;                        // by the servers of all nodes
    QueryVersions incomplete;                    // versions that are not served here because their values are missing
    std::set<hash64_t> lacking;                  // all versions whose values were missing
    QueryVersions missedVersions;                // other nodes need them, and this one has not loaded them
    std::map<hash64_t, uint64_t> waitingSinceNs; // when the wait for other nodes began, by version
    std::map<hash64_t, uint64_t> waitedBefore;   // the same at the choice before

    SessionId session = 0;
    uint64_t sessionSinceNs = 0;
    std::map<std::string, uint64_t> lastSeenNs; // when they last had a session, by address
};
