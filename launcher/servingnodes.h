#pragma once

// Nodes tell in the cluster store up to which of its changes they have loaded what they serve.

#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/headerstamp.h"
#include "platform/store/backend.h"

#include <cstdio>
#include <cstring>

class ServingNodes
{
public:
    explicit ServingNodes(const char *querySet) : querySet(querySet), before(getStoreBackend()->lastChange()) {}

    /// Libraries that no node could load would only take the place of those that work.
    void checkHeaders() const
    {
        unsigned numFitting = 0, numOthers = 0;
        forEachNode([&](const IPropertyTree &node) {
            const char *stamp = node.queryAttribute("@headerStamp");
            ++(stamp && !strcmp(stamp, headerStamp) ? numFitting : numOthers);
        });
        if (numOthers && !numFitting)
            throwErrorf(MSGAUD_user, DllErrOtherHeaders,
                        "Nothing is published: what serves %s runs another version of Quirn. Start it again first",
                        querySet);
    }
    /// Until the nodes that serve the query set have loaded what was published since this object was made.
    void waitForLoad() const
    {
        constexpr unsigned patienceMs = 30000, pauseMs = 50;
        const uint64_t published = findLastPublished();
        if (!published)
            return;
        for (ElapsedTimer timer; countBehind(published); sleepMs(pauseMs))
            if (timer.elapsedMs() > patienceMs) {
                fprintf(stderr, "Note: published, but %u nodes have not loaded it yet\n", countBehind(published));
                return;
            }
    }

private:
    uint64_t findLastPublished() const
    {
        uint64_t last = 0;
        StoreMoment seen = before;
        StoreChanges changes;
        getStoreBackend()->changesSince(seen, changes);
        for (const StoreChangeRow &change : changes)
            for (const char *place : {"QuerySets", "PackageSets", "PackageMaps"})
                if (!strncmp(change.path.get(), place, strlen(place)))
                    last = change.seq;
        return last;
    }
    unsigned countBehind(uint64_t published) const
    {
        unsigned behind = 0;
        forEachNode(
            [&](const IPropertyTree &node) { behind += uint64_t(node.readInt64("@loadedChange")) < published; });
        return behind;
    }
    template <class F> void forEachNode(F visit) const // that serves the query set
    {
        constexpr unsigned timeoutMs = 5000;
        Owned<IRemoteConnection> servers(querySDS().connect("Servers", 0, StoreModeNone, timeoutMs));
        if (servers)
            for (const IPropertyTree &node : eachMatch(*servers->queryTree(), "Server"))
                if (node.findChild("Serves", "@querySet", querySet) && isAlive(node))
                    visit(node);
    }
    static bool isAlive(const IPropertyTree &node)
    {
        return bool(Owned<IPropertyTree>(querySessionManager().getSession(node.readInt64("@session"))));
    }

    const char *const querySet;
    const StoreMoment before;
};
