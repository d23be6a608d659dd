#include "kzn/kznstate/querybinding.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznstate/releaser.h"
#include "kzn/kznstate/reloadqueue.h"

CLoadedQueries::~CLoadedQueries()
{
    if (agentQueryReleaseDelaySeconds)
        delayedRelease(agents.detach(), agentQueryReleaseDelaySeconds);
}

void CQuirnQueryPackageManager::loadFrom(const IPropertyTree &tree, bool forceRetry, bool reuse)
{
    Owned<CLoadedQueries> next(new CLoadedQueries(querySet.get(), numChannels));
    const CLoadedQueries *previous = reuse ? loaded.get() : nullptr;
    QuerySetSource source{tree, *packages, forceRetry};
    next->hash = numChannels;
    next->server->load(source, next->hash, previous ? previous->server.get() : nullptr);
    next->agents->load(source, next->hash, previous ? previous->agents.get() : nullptr);
    loaded = std::move(next);
}

// ---- From the cluster store -----------------------------------------------------------------------------------------

void CQuirnPilkQueryPackageManager::load(bool forceRetry)
{
    notifier.take(pilkHelper->getQuerySetSubscription(queryQuerySetName(), this)); // first: no change is missed
    reload(forceRetry, false);
}

void CQuirnPilkQueryPackageManager::reload(bool forceRetry, bool reuse)
{
    unsigned changes = countResolvedFileChanges();
    Owned<IPropertyTree> tree(pilkHelper->getQuerySet(queryQuerySetName()));
    loadFrom(*tree, forceRetry, reuse);
    fileChanges = changes;
}

bool CQuirnPilkQueryPackageManager::reloadIncremental(bool forceRetry)
{
    bool filesChanged = fileChanges != countResolvedFileChanges();
    bool wasDirty = dirty.exchange(false);
    if (!wasDirty && !filesChanged && !forceRetry)
        return false;
    try {
        reload(forceRetry, !filesChanged);
    } catch (IException *) {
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

void CQuirnPilkQueryPackageManager::beforeDispose() { pilkHelper->releaseSubscription(notifier.detach()); }

// ---- From the command line ------------------------------------------------------------------------------------------

CStandaloneQueryPackageManager::CStandaloneQueryPackageManager(unsigned numChannels, const char *querySet,
                                                               const char *library)
    : CQuirnQueryPackageManager(numChannels, querySet, &queryEmptyQuirnPackageMap(), 0), tree(createPTree("QuerySet"))
{
    tree->setAttribute("@name", "_standalone");
    IPropertyTree *query = tree->addChild(nullptr, createPTree("Query"));
    query->setAttribute("@id", "quirn");
    query->setAttribute("@dll", library);
}
