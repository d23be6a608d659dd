#pragma once

// Checks what the nodes serve. Each node notes in the cluster store up to which change of the store it serves what is
// published.

#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/io/socket.h"
#include "platform/loader/dllentry.h"
#include "platform/loader/dllserver.h"
#include "platform/store/backend.h"
#include "platform/store/noderecord.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <set>
#include <string>
#include <tuple>
#include <utility>

class ServingNodes
{
public:
    ServingNodes(const IPropertyTree &options, const char *querySet) : querySet(querySet)
    {
        StringArray served;
        splitList(options.queryAttribute("@querySets"), ',', served, true);
        if (served.contains(querySet) && options.countMatches("QuirnServerProcess") > 1)
            for (const IPropertyTree &node : eachMatch(options, "QuirnServerProcess"))
                if (IpAddress address; address.set(node.queryAttribute("@netAddress")))
                    configured.push_back(address);
    }

    /// Call this before anything is published, because that is not to blame for what has failed already.
    void noteFailures()
    {
        forEachNode([&](const std::string &address, const NodeRecord &node) {
            for (const NodeRecord::Behind &behind : node.behind)
                if (behind.isFailure)
                    failedBefore.insert({address, behind.query, behind.reason});
        });
    }

    StringArray withoutPackage; ///< the queries that use nothing of the package map that is published

    /// Returns whether the agents of one node answer other nodes.
    bool shareAgents() const
    {
        bool any = false;
        forEachNode([&](const std::string &, const NodeRecord &node) { any |= node.isShared; });
        return any;
    }
    /// Returns whether a node has no version of the query that works.
    bool haveSuspended(const std::string &query) const
    {
        bool any = false;
        forEachNode([&](const std::string &, const NodeRecord &node) {
            for (const NodeRecord::Behind &behind : node.behind)
                any |= behind.isSuspended && behind.querySet == querySet && concerns({query}, behind.query);
        });
        return any;
    }
    /// Refuses libraries that no node could load, because they would only replace working ones.
    void checkInterface() const
    {
        unsigned numFitting = 0, numOthers = 0;
        forEachNode([&](const std::string &, const NodeRecord &node) {
            if (node.isConnected)
                ++(fitsInterface(ownInterface(), node.interface) ? numFitting : numOthers);
        });
        if (numOthers && !numFitting)
            throwErrorf(MSGAUD_user, DllErrOtherHeaders,
                        "Nothing was published: the nodes that serve %s run another version of Quirn. Restart them "
                        "with this version first",
                        querySet);
    }
    /// Waits until all nodes serve the store's content as of that change. Throws which nodes do not, and why.
    /// `queries` has those that were published. If it is empty, a package map was: nodes serve it even if a query is
    /// suspended, or fails without having a package. Returns a note for the user, or an empty text. Calls haveTried()
    /// once all nodes that are there have loaded the change, or have failed to: others may publish then.
    std::string waitUntilServed(
        uint64_t published, const std::vector<std::string> &queries, const std::function<void()> &haveTried = [] {},
        unsigned patienceMs = 60000) const
    {
        constexpr unsigned withFailuresMs = 15000, silentMs = 3000, pauseMs = 50;
        bool isTold = false;
        for (const ElapsedTimer timer;; sleepMs(pauseMs)) {
            const Missing missing = tryFindMissing(published, queries);
            if (!missing.isTrying)
                haveTried();
            if (missing.text.empty())
                return missing.note;
            if (timer.elapsedMs() > (missing.mayFollow ? patienceMs : withFailuresMs))
                throwError(MSGAUD_user, DllErrNotFound, ("Published, but " + missing.text).c_str());
            if (timer.elapsedMs() > silentMs && !std::exchange(isTold, true))
                fprintf(stderr, "Published. Still waiting, because %s\n", missing.text.c_str());
        }
    }

private:
    struct Missing
    {
        std::string text;       // empty: nothing is missing
        bool mayFollow = false; // false: the nodes have tried and failed
        bool isTrying = false;  // a node that is there has not loaded the change yet
        std::string note;
    };

    /// Everything is in the store by now. If the store goes away, it is enough to wait for it.
    Missing tryFindMissing(uint64_t published, const std::vector<std::string> &queries) const
    {
        try {
            Missing missing = findMissing(published, queries);
            if (!missing.text.empty())
                missing.text.insert(0, "some nodes do not serve the new version:");
            return missing;
        } catch (IPilkClient_Exception *e) {
            Owned<IException> failure(e);
            StringBuffer text("it is not known whether the nodes serve it: ");
            return {e->errorMessage(text).text(), true, true, {}};
        }
    }
    Missing findMissing(uint64_t published, const std::vector<std::string> &queries) const
    {
        Missing missing;
        std::string unconcerned, leftBehind;
        bool isAnyThere = false, isOwnClusterThere = false;
        std::vector<IpAddress> absent = configured;
        forEachNode([&](const std::string &address, const NodeRecord &node) {
            isAnyThere |= node.isConnected;
            SocketEndpoint place;
            place.set(address.c_str());
            isOwnClusterThere |= std::erase(absent, place.address) && node.isConnected;
            const std::string name = "\n  node " + address + ": ";
            if (node.servedChange < published) {
                missing.text += name + (node.isConnected ? "has not loaded it yet" : "is not connected to the store");
                missing.mayFollow = true;
                missing.isTrying |= node.isConnected;
            }
            for (const NodeRecord::Behind &behind : node.behind) {
                const bool isOwn = behind.querySet == querySet; // others may call its libraries
                const std::string what =
                    name + (isOwn ? "" : behind.querySet + "/") + behind.query + ": " + behind.reason;
                if (isOwn && concerns(queries, behind.query)) {
                    const bool isUnconcerned =
                        queries.empty() && (behind.isSuspended || withoutPackage.contains(behind.query.c_str()));
                    (isUnconcerned ? unconcerned : missing.text) += what;
                    missing.mayFollow |= !behind.isFailure;
                } else if (behind.isFailure && !behind.isSuspended &&
                           !failedBefore.count({address, behind.query, behind.reason})) {
                    leftBehind += what;
                }
            }
        });
        if (!isOwnClusterThere) // perhaps nobody has started it yet
            absent.clear();
        for (const IpAddress &address : absent) {
            StringBuffer name;
            missing.text += "\n  node " + std::string(address.getText(name).text()) +
                            ": is not connected to the store, or does not serve " + querySet;
            missing.mayFollow = true;
        }
        if (!isAnyThere)
            missing.note = std::string("no node that serves ") + querySet + " is connected to the cluster store";
        else if (!unconcerned.empty())
            missing.note = "the package map is served, but these queries cannot be loaded:" + unconcerned;
        else if (!leftBehind.empty())
            missing.note = "these queries cannot be loaded any more, and keep their earlier version:" + leftBehind;
        return missing;
    }
    static bool concerns(const std::vector<std::string> &queries, const std::string &query)
    {
        return queries.empty() || std::any_of(queries.begin(), queries.end(), [&](const std::string &one) {
                   return equalNoCase(one.c_str(), query.c_str());
               });
    }
    /// Visits each node that serves the query set. A node counts even while it is away, because it may come back and
    /// serve what was published before. If the store is in a database, the node may even serve that at this moment,
    /// without reaching the database. But if no node of a cluster is there, another cluster does not wait for it, and
    /// nobody waits for nodes that answer by themselves and have ended.
    template <class F> void forEachNode(F visit) const
    {
        const std::vector<NodeRecords> clusters = readAllNodeRecords();
        auto isThere = [this](const NodeRecords &cluster) {
            return std::any_of(cluster.begin(), cluster.end(), [this](const auto &node) {
                return node.second.isConnected && node.second.querySets.count(querySet);
            });
        };
        const bool isAnyThere = std::any_of(clusters.begin(), clusters.end(), isThere);
        const bool mayServeUnseen = getStoreBackend()->isForManyMachines();
        for (const NodeRecords &cluster : clusters) {
            if (isAnyThere && !isThere(cluster))
                continue;
            for (const auto &[address, node] : cluster)
                if (node.querySets.count(querySet) && (node.isShared || isAnyThere || (mayServeUnseen && node.session)))
                    visit(address, node);
        }
    }

    const char *const querySet;
    std::vector<IpAddress> configured; // the nodes that should serve it, if they are a cluster
    std::set<std::tuple<std::string, std::string, std::string>> failedBefore; // address, query and reason
};
