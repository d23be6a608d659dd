// Commands for the cluster store, and for what the node has loaded from it.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/configuration.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/servedversions.h"
#include "platform/core/clock.h"
#include "platform/store/backend.h"
#include "platform/store/nodegroup.h"
#include "platform/store/noderecord.h"
#include "platform/store/storeplace.h"

#include <algorithm>

// Writes one Failed element. The kind becomes the name of an attribute and is not escaped, so it
// has to be a valid attribute name, such as "query". The other texts are escaped.
static void appendFailure(StringBuffer &reply, const char *querySet, const char *kind, const char *name,
                          const char *reason, const IQueryFactory *served = nullptr)
{
    encodeXML(querySet, reply.append("<Failed querySet='"));
    encodeXML(name, reply.appendFormat("' %s='", kind));
    encodeXML(reason, reply.append("' reason='"));
    // Each piece closes the quote of the value before it and leaves its own open, so that the last
    // append fits whether or not these attributes were written.
    if (served)
        reply.append("' servedAsBefore='1").append(served->hasReplacedFiles() ? "' untilRestart='1" : "");
    reply.append("'/>");
}

// Reports package maps that failed, then queries that are behind, then queries of active bindings
// that failed to load.
static void appendFailures(StringBuffer &reply)
{
    // Holding the configuration keeps it alive during the report, as the lists and served queries
    // below are borrowed from it. Without a configuration there is nothing to report.
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    if (!configuration)
        return;
    for (const CQuirnPackageSetWatcher::Failure &failure : configuration->queryFailures())
        appendFailure(reply, failure.querySet.c_str(), "packageMap", failure.packageMap.c_str(),
                      failure.reason.c_str());
    const std::vector<NodeRecord::Behind> &all = configuration->queryBehind();
    for (const NodeRecord::Behind &behind : all) {
        const char *querySet = behind.querySet.c_str(), *id = behind.query.c_str();
        const SharedQuery *served = configuration->findWorking(querySet, id); // an earlier version
        appendFailure(reply, querySet, "query", id, behind.reason.c_str(), served ? served->query.get() : nullptr);
    }
    for (const CQuirnPackageSetWatcher::Binding &binding : configuration->queryBindings()) {
        if (!binding.isActive())
            continue;
        const CQuirnServerQuerySetManager &queries = *binding.queries->server;
        queries.forEachQuery([&](const char *id, const IQueryFactory *query) {
            // A query that is behind was already reported above, with its reason and any earlier
            // version that is served, so it is not listed again.
            const bool isTold = std::any_of(all.begin(), all.end(), [&](const NodeRecord::Behind &behind) {
                return behind.querySet == queries.queryId() && behind.query == id;
            });
            if (query->loadFailed() && !isTold)
                appendFailure(reply, queries.queryId(), "query", id, query->queryErrorMessage());
        });
    }
}

void getState(const ControlCall &call)
{
    bool connected = Owned<IQuirnPilkHelper>(connectToPilk(0))->connected();
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    call.reply.appendFormat("<Pilk connected='%d'/>", connected);
    // A hash of 0 is shown while there is no configuration. The text ends inside the store
    // attribute, which is filled and closed below.
    call.reply.appendFormat("<State hash='%llu' topologyHash='%llu' originalTopologyHash='%llu' store='",
                            (unsigned long long)(configuration ? configuration->queryHash() : 0),
                            (unsigned long long)currentTopologyHash, (unsigned long long)originalTopologyHash);
    StringBuffer place;
    encodeXML(fileNameServicePilk.isEmpty() ? "" : getStorePlace(place).text(), call.reply)
        .append(isLeaving ? "' leaving='1'/>" : "'/>");
    appendFailures(call.reply);
}

static void noteLocked(bool isLocked)
{
    LockScope block(topologyCrit);
    topology->writeBool("@lockPilk", isLocked);
}

void lockPilk(const ControlCall &)
{
    // This is checked before anything is changed, so a refused call leaves the lock flag and the
    // connection alone.
    if (adhocQuirn)
        throwError(errorStatsWorkUnit, "Cannot lock pilk when listening for workunits");
    noteLocked(true); // has to come first, so that no thread connects again
    Owned<IQuirnPilkHelper>(connectToPilk(0))->disconnect();
    // Comes after noteLocked, so that the flag is already in the topology when it is saved.
    saveTopology(true);
}

void unlockPilk(const ControlCall &)
{
    // Only clears the flag and saves the topology. No connection is made here.
    noteLocked(false);
    saveTopology(false);
}

/// Waits until all nodes that share their agents serve what is published, too.
static void awaitOtherNodes()
{
    constexpr unsigned patienceMs = 10000, pauseMs = 50;
    // Read once, so a version that is published during the wait does not prolong it.
    const uint64_t published = findLastPublished();
    // The timer belongs to the whole loop, not to one round. With a pause of 50 ms and a limit of
    // 10000 ms, there are at most about 200 rounds before the error.
    for (const ElapsedTimer timer;; sleepMs(pauseMs)) {
        std::string behind;
        // The list is built anew in each round, so the error names just the nodes that are still
        // behind. If change 12 is published, a sharing node that serves 11 is listed and one that
        // serves 12 is not.
        for (const auto &[address, node] : readNodeRecords(quirnName.text()))
            if (node.isShared && node.servedChange < published)
                behind += " " + address;
        if (behind.empty())
            return;
        if (timer.elapsedMs() > patienceMs)
            throwErrorf(MSGAUD_operator, errorPilk, "These nodes do not serve the published version yet:%s",
                        behind.c_str());
    }
}

void reload(const ControlCall &call)
{
    // The request has to come before the wait. Without a store, or while it is locked, there is no
    // wait and the state is returned directly.
    globalPackageSetManager->requestReload(true, call.request.readBool("@forceRetry"), false);
    if (!fileNameServicePilk.isEmpty() && !isPilkLocked()) {
        if (!Owned<IQuirnPilkHelper>(connectToPilk(0))->connected())
            throwStoreAway();
        awaitOtherNodes();
    }
    getState(call);
}

/// Returns whether this node does not yet serve what is published.
static bool isBehind()
{
    // Without a store in use, no published version can be ahead of this node.
    if (fileNameServicePilk.isEmpty() || isPilkLocked())
        return false;
    const SessionId session = querySessionManager().queryOwnSession();
    if (!session)
        throwStoreAway();
    const NodeRecords nodes = readNodeRecords(quirnName.text());
    // The node recognizes its own record by its session. If there is no such record, it counts as
    // behind.
    auto own = std::find_if(nodes.begin(), nodes.end(), [&](auto &node) { return node.second.session == session; });
    return own == nodes.end() || own->second.servedChange < findLastPublished();
}

void waitForReload(const ControlCall &)
{
    // If no reload is pending and the node is up to date, the call does nothing.
    if (queryReloadQueue().isPending() || isBehind())
        globalPackageSetManager->requestReload(true, false, false);
}

void resetGroups(const ControlCall &) { queryNamedGroupStore().resetCache(); }
