#include "kzn/kznstate/querybinding.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznplan/optionchanges.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/replacedagents.h"
#include "platform/runtime/conversions.h"
#include "platform/store/storeplace.h"
#include "platform/udp/topology.h"

CLoadedQueries::CLoadedQueries(const char *querySetName, IPropertyTree *origin)
    : server(new CQuirnServerQuerySetManager(querySetName)),
      agents(Owned<CQuirnAgentQuerySetManagerSet>(new CQuirnAgentQuerySetManagerSet(querySetName, origin)).get())
{
}

CLoadedQueries::CLoadedQueries(const CLoadedQueries &latest, const CQuirnQuerySetManager::Pick &pick)
    : server(new CQuirnServerQuerySetManager(latest.server->queryId())), agents(latest.agents), hash(latest.hash)
{
    server->mix(*latest.server, [&](const char *id, const SharedQuery &query) {
        const SharedQuery *picked = pick(id, query);
        if (picked != &query) {
            const hash64_t version = picked ? picked->query->queryVersion() : 0;
            hash = rtlHash64Data(sizeof(version), &version, hash);
        }
        return picked;
    });
}

CLoadedQueries::CLoadedQueries(const CLoadedQueries &before, QuerySetSource source)
    : server(new CQuirnServerQuerySetManager(before.server->queryId())), hash(before.hash)
{
    server->loadCallers(*before.server, source, hash);
    source.server = server.get();
    agents.take(new CQuirnAgentQuerySetManagerSet(*before.agents, source, hash));
}

CLoadedQueries::~CLoadedQueries()
{
    if (!server->countWaiting()) // otherwise it was never served
        queryReplacedAgents().add(agents.get());
}

Owned<const CLoadedQueries> CQuirnQueryPackageManager::loadFrom(IPropertyTree &tree, bool forceRetry, bool reuse) const
{
    Owned<IPropertyTree> origin(createPTree("Queries"));
    origin->setAttribute("@querySet", querySet.get());
    origin->setAttribute("@packageMap", packages->queryPackageId());
    origin->writeBool("@active", packages->isActive());
    origin->addChild(nullptr, linked(&tree));
    if (mapTree)
        origin->addChild(nullptr, mapTree.getLink());
    Owned<CLoadedQueries> next(new CLoadedQueries(querySet.get(), origin.get()));
    const CLoadedQueries *previous = reuse ? loaded.get() : nullptr;
    QuerySetSource source{*packages, forceRetry, withheld.get()};
    source.findLibrary = [](const char *name, unsigned) -> IQueryFactory * { throwNotLoaded(name); };
    next->hash = numChannels;
    next->server->load(tree, source, next->hash, previous ? previous->server.get() : nullptr);
    source.server = next->server.get();
    next->agents->load(tree, source, next->hash, previous ? previous->agents.get() : nullptr);
    return Owned<const CLoadedQueries>(next.detach());
}

Owned<const CLoadedQueries> CQuirnQueryPackageManager::loadCallers(const CLoadedQueries &before, bool forceRetry,
                                                                   const LibraryFinder &findLibrary) const
{
    QuerySetSource source{*packages, forceRetry};
    source.findLibrary = findLibrary;
    return Owned<const CLoadedQueries>(new CLoadedQueries(before, source));
}

// ---- From the cluster store -----------------------------------------------------------------------------------------

void throwStoreAway()
{
    StringBuffer reason;
    if (!getStoreFailure(reason).isEmpty())
        reason.insert(0, " (").append(")");
    throwErrorf(MSGAUD_operator, errorPilk,
                "The cluster store does not answer%s. Until it does, the node keeps serving the queries that it has",
                reason.text());
}

void CQuirnPilkQueryPackageManager::load(bool forceRetry)
{
    // subscribe first, so that no change is missed
    notifier.take(pilkHelper->getQuerySetSubscription(queryQuerySetName(), this));
    reload(forceRetry ? Retry::outdated : Retry::none, false);
}

/// If the store was away, queries may be missing from what was loaded, so the running queries are kept. The next
/// session with the store causes the next try.
void CQuirnPilkQueryPackageManager::reload(Retry retry, bool reuse)
{
    const unsigned changes = countResolvedFileChanges(), options = countOptionChanges();
    const SessionId session = querySessionManager().queryOwnSession();
    Owned<IPropertyTree> tree(pilkHelper->getQuerySet(queryQuerySetName()));
    Owned<const CLoadedQueries> next = loadFrom(*tree, retry != Retry::none, reuse);
    if (loaded && !PilkLink::hasAnsweredSince(session))
        throwStoreAway();
    loaded = std::move(next);
    fileChanges = changes;
    if (retry == Retry::outdated)
        optionChanges = options;
}

bool CQuirnPilkQueryPackageManager::reloadIncremental(Retry retry)
{
    bool filesChanged = fileChanges != countResolvedFileChanges();
    bool optionsChanged = retry == Retry::outdated && optionChanges != countOptionChanges();
    bool wasDirty = dirty.exchange(false);
    if (!wasDirty && !filesChanged && retry == Retry::none)
        return false;
    try {
        reload(retry, !filesChanged && !optionsChanged);
    } catch (...) {
        dirty = true;
        throw;
    }
    return true;
}

void CQuirnPilkQueryPackageManager::notify(SubscriptionId, const char *, int, unsigned, const void *)
{
    dirty = true;
    queryReloadQueue().request(false, false, true);
}
