#pragma once

// Nodes tell in the cluster store up to which of its changes they serve what is published.

#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/headerstamp.h"
#include "platform/store/backend.h"
#include "platform/store/noderecord.h"

#include <algorithm>
#include <cstring>

class ServingNodes
{
public:
    explicit ServingNodes(const char *querySet) : querySet(querySet) {}

    /// Whether the agents of one node answer others.
    bool shareAgents() const
    {
        bool any = false;
        forEachNode([&](const std::string &, const NodeRecord &node) { any |= node.isShared; });
        return any;
    }
    /// Libraries that no node could load would only take the place of those that work.
    void checkHeaders() const
    {
        unsigned numFitting = 0, numOthers = 0;
        forEachNode([&](const std::string &, const NodeRecord &node) {
            if (node.isConnected)
                ++(node.headerStamp == headerStamp ? numFitting : numOthers);
        });
        if (numOthers && !numFitting)
            throwErrorf(MSGAUD_user, DllErrOtherHeaders,
                        "Nothing is published: what serves %s runs another version of Quirn. Start it again first",
                        querySet);
    }
    /// Until all nodes serve what the store had with that change; throws which ones do not, and why. 0: nothing has
    /// changed. `queries`: those that were published; none: any may have changed.
    void waitUntilServed(uint64_t published, const std::vector<std::string> &queries) const
    {
        constexpr unsigned patienceMs = 60000, withFailuresMs = 15000, pauseMs = 50;
        if (!published)
            return;
        for (const ElapsedTimer timer;; sleepMs(pauseMs)) {
            const Missing missing = tryFindMissing(published, queries);
            if (missing.text.empty())
                return;
            if (timer.elapsedMs() > (missing.mayFollow ? patienceMs : withFailuresMs))
                throwError(MSGAUD_user, DllErrNotFound, missing.text.c_str());
        }
    }

private:
    struct Missing
    {
        std::string text;       // empty: nothing
        bool mayFollow = false; // else they have tried
    };

    /// All is in the store by now: when that goes away, it is only waited for.
    Missing tryFindMissing(uint64_t published, const std::vector<std::string> &queries) const
    {
        try {
            Missing missing = findMissing(published, queries);
            if (!missing.text.empty())
                missing.text.insert(0, "Published, but not loaded by all nodes, which go on as they were:");
            return missing;
        } catch (IPilkClient_Exception *e) {
            Owned<IException> failure(e);
            StringBuffer text("Published. Whether the nodes serve it is not known, as they cannot be asked: ");
            return {e->errorMessage(text).text(), true};
        }
    }
    Missing findMissing(uint64_t published, const std::vector<std::string> &queries) const
    {
        Missing missing;
        forEachNode([&](const std::string &address, const NodeRecord &node) {
            const std::string name = "\n  node " + address + ": ";
            if (node.servedChange < published) {
                missing.text += name + (node.isConnected ? "has not loaded it yet" : "is not connected to the store");
                missing.mayFollow = true;
            }
            for (const NodeRecord::Behind &behind : node.behind) {
                if (behind.querySet != querySet || !concerns(queries, behind.query))
                    continue;
                missing.text += name + behind.query + ": " + behind.reason;
                missing.mayFollow |= !behind.isFailure;
            }
        });
        return missing;
    }
    static bool concerns(const std::vector<std::string> &queries, const std::string &query)
    {
        return queries.empty() || std::any_of(queries.begin(), queries.end(), [&](const std::string &one) {
                   return equalNoCase(one.c_str(), query.c_str());
               });
    }
    /// That serves the query set. A node whose agents others ask counts also while it is away: it may come back and
    /// serve what was published before. But a cluster without any node that is there does not hold up another one.
    template <class F> void forEachNode(F visit) const
    {
        const std::vector<NodeRecords> clusters = readAllNodeRecords();
        auto isThere = [this](const NodeRecords &cluster) {
            return std::any_of(cluster.begin(), cluster.end(), [this](const auto &node) {
                return node.second.isConnected && node.second.querySets.count(querySet);
            });
        };
        const bool isAnyThere = std::any_of(clusters.begin(), clusters.end(), isThere);
        for (const NodeRecords &cluster : clusters) {
            if (isAnyThere && !isThere(cluster))
                continue;
            for (const auto &[address, node] : cluster)
                if (node.querySets.count(querySet) && (node.isShared || node.isConnected))
                    visit(address, node);
        }
    }

    const char *const querySet;
};
