// The cluster store, and what the node has loaded from it.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/configuration.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/store/nodegroup.h"
#include "platform/tree/xml.h"

#include <algorithm>

static void appendFailure(StringBuffer &reply, const char *querySet, const char *kind, const char *name,
                          const char *reason)
{
    encodeXML(querySet, reply.append("<Failed querySet='"));
    encodeXML(name, reply.appendFormat("' %s='", kind));
    encodeXML(reason, reply.append("' reason='")).append("'/>");
}

static void appendFailures(StringBuffer &reply)
{
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    if (!configuration)
        return;
    for (const CQuirnPackageSetWatcher::Failure &failure : configuration->queryFailures())
        appendFailure(reply, failure.querySet.c_str(), "packageMap", failure.packageMap.c_str(),
                      failure.reason.c_str());
    const std::vector<NodeRecord::Behind> &all = configuration->queryBehind();
    for (const NodeRecord::Behind &behind : all)
        appendFailure(reply, behind.querySet.c_str(), "query", behind.query.c_str(), behind.reason.c_str());
    for (const CQuirnPackageSetWatcher::Binding &binding : configuration->queryBindings()) {
        if (!binding.isActive())
            continue;
        const CQuirnServerQuerySetManager &queries = *binding.queries->server;
        queries.forEachQuery([&](const char *id, const IQueryFactory *query) {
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
    call.reply.appendFormat("<State hash='%llu' topologyHash='%llu' originalTopologyHash='%llu'/>",
                            (unsigned long long)(configuration ? configuration->queryHash() : 0),
                            (unsigned long long)currentTopologyHash, (unsigned long long)originalTopologyHash);
    appendFailures(call.reply);
}

static void noteLocked(bool isLocked)
{
    LockScope block(topologyCrit);
    topology->writeBool("@lockPilk", isLocked);
}

void lockPilk(const ControlCall &)
{
    if (adhocQuirn)
        throwError(errorStatsWorkUnit, "Cannot lock pilk when listening for workunits");
    noteLocked(true); // first: nobody connects again
    Owned<IQuirnPilkHelper>(connectToPilk(0))->disconnect();
    saveTopology(true);
}

void unlockPilk(const ControlCall &)
{
    noteLocked(false);
    saveTopology(false);
}

void reload(const ControlCall &call)
{
    globalPackageSetManager->requestReload(true, call.request.readBool("@forceRetry"), false);
    getState(call);
}

void waitForReload(const ControlCall &)
{
    if (queryReloadQueue().isPending())
        globalPackageSetManager->requestReload(true, false, true); // joins what is pending
}

void resetGroups(const ControlCall &) { queryNamedGroupStore().resetCache(); }
