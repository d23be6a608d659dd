#include "kzn/kznstate/packageset.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kznstate/published.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/threads/thread.h"
#include "platform/udp/topology.h"

#include <algorithm>

Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;

namespace {

/// Of the package sets and the package maps: any change may concern every binding.
class PackageSubscriber final : public CInterfaceOf<ISafeSDSSubscription>
{
public:
    ISafeSDSSubscription *linkIfAlive() override { return isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override
    {
        queryReloadQueue().request(false, false, false);
    }
};

/// Requests read what is published; the thread that reloads makes the next configuration beside them.
class CQuirnPackageSetManager final : public CInterfaceOf<IQuirnQueryPackageManagerSet>
{
public:
    explicit CQuirnPackageSetManager(IQueryDll *taken);
    void beforeDispose() override;

    void requestReload(bool waitUntilComplete, bool forceRetry, bool incremental) override
    {
        queryReloadQueue().request(waitUntilComplete, forceRetry, incremental);
    }
    void load() override;
    IQueryFactory *getQuery(const char *id, StringBuffer *querySet, IArrayOf<IQueryFactory> *agentQueries,
                            const IQuirnContextLogger &logctx) const override;
    IQueryFactory *lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash,
                                 const IQuirnContextLogger &logctx) const override;
    unsigned getActivePackageCount() const override;
    const CQuirnPackageSetWatcher *getConfiguration() const override
    {
        return Snapshot::Reader(allQueryPackages).getLink();
    }

private:
    class AutoReloadThread final : public Thread
    {
    public:
        explicit AutoReloadThread(CQuirnPackageSetManager &owner) : Thread("AutoReloadThread"), owner(owner) {}
        int run() override;

    private:
        CQuirnPackageSetManager &owner;
    };
    using Snapshot = Published<const CQuirnPackageSetWatcher>;

    void reload(bool forceRetry);
    void reloadIncremental();
    void finishReload();
    void serve(ReloadQueue::Batch &batch);

    const Owned<IQueryDll> standAloneDll; // null: the query sets of the cluster store
    const Owned<IQuirnPilkHelper> pilkHelper;
    const Owned<PackageSubscriber> subscriber{new PackageSubscriber};
    Owned<IPilkPackageWatcher> pSetsNotifier, pMapsNotifier;
    Snapshot allQueryPackages; // changed by the reload thread alone, once load() has ended
    Owned<AutoReloadThread> autoReloadThread;
};

// ---- Life -----------------------------------------------------------------------------------------------------------

CQuirnPackageSetManager::CQuirnPackageSetManager(IQueryDll *taken)
    : standAloneDll(taken), pilkHelper(connectToPilk(topology->readBool("@lockPilk") ? 0 : 30000)),
      pSetsNotifier(pilkHelper->getPackageSetsSubscription(subscriber.get())),
      pMapsNotifier(pilkHelper->getPackageMapsSubscription(subscriber.get()))
{
    queryReloadQueue().open();
}

void CQuirnPackageSetManager::load()
{
    try {
        reload(false);
        pilkHelper->commitCache();
    } catch (IException *e) {
        logException(e, "No configuration could be loaded");
        throw;
    }
    autoReloadThread.take(new AutoReloadThread(*this));
    autoReloadThread->start();
}

void CQuirnPackageSetManager::beforeDispose()
{
    queryReloadQueue().close();
    if (autoReloadThread)
        autoReloadThread->join();
    pilkHelper->releaseSubscription(pSetsNotifier.detach());
    pilkHelper->releaseSubscription(pMapsNotifier.detach());
}

// ---- Reloading ------------------------------------------------------------------------------------------------------

void CQuirnPackageSetManager::reload(bool forceRetry)
{
    clearPilkMisses();
    if (standAloneDll) {
        allQueryPackages.publish(loadStandAlone(standAloneDll->queryDll()->queryName(), numChannels, forceRetry));
    } else {
        Owned<const CQuirnPackageSetWatcher> old(Snapshot::Reader(allQueryPackages).getLink());
        allQueryPackages.publish(loadPackageSets(*pilkHelper, numChannels, old.get(), forceRetry));
    }
    finishReload();
}

void CQuirnPackageSetManager::reloadIncremental()
{
    Owned<const CQuirnPackageSetWatcher> old(Snapshot::Reader(allQueryPackages).getLink());
    allQueryPackages.publish(loadChangedQuerySets(*old));
    finishReload();
}

void CQuirnPackageSetManager::finishReload()
{
    if (preloadOnceData)
        Owned<const CQuirnPackageSetWatcher>(Snapshot::Reader(allQueryPackages).getLink())->preloadOnce();
    if (queryReloadQueue().isPending()) // the next one does it
        return;
    clearKeyStoreCache(false);
    pilkHelper->commitCache();
}

int CQuirnPackageSetManager::AutoReloadThread::run()
{
    if (traceLevel)
        DBGLOG("AutoReloadThread %p starting", static_cast<void *>(this));
    for (ReloadQueue::Batch batch; queryReloadQueue().take(batch);)
        owner.serve(batch);
    if (traceLevel)
        DBGLOG("AutoReloadThread %p exiting", static_cast<void *>(this));
    return 0;
}

void CQuirnPackageSetManager::serve(ReloadQueue::Batch &batch)
{
    if (traceLevel)
        DBGLOG("AutoReload: [%s] %u changes (%u waits) delayed %ums",
               batch.forceRetry    ? "force"
               : batch.incremental ? "incremental"
                                   : "reload",
               batch.changes, batch.waits, batch.delayedMs);
    ElapsedTimer timer;
    Owned<IException> failure;
    try {
        if (batch.incremental)
            reloadIncremental();
        else
            reload(batch.forceRetry);
    } catch (IException *e) {
        failure.take(e);
        logException(MCoperatorError, e, "AutoReloadThread");
    } catch (const std::exception &e) {
        failure.take(makeError(errorInternal, e.what()));
        logOperatorError("Unknown exception in AutoReloadThread: %s", e.what());
    }
    if (traceLevel && !failure)
        DBGLOG("AutoReload: took %ums (signal %u threads)", timer.elapsedMs(), unsigned(batch.waiters.size()));
    queryReloadQueue().finish(batch, failure.get());
}

// ---- Looking up -----------------------------------------------------------------------------------------------------

IQueryFactory *CQuirnPackageSetManager::getQuery(const char *id, StringBuffer *querySet,
                                                 IArrayOf<IQueryFactory> *agentQueries,
                                                 const IQuirnContextLogger &) const
{
    if (querySet && !querySet->isEmpty() && !allQuerySetNames.contains(querySet->text()))
        throwErrorf(MSGAUD_user, errorNoTarget, "Target %s not found", querySet->text());
    Snapshot::Reader present(allQueryPackages);
    if (!present)
        return nullptr;
    for (const CQuirnPackageSetWatcher::Binding &binding : present->queryBindings()) {
        IQueryFactory *query = binding.isActive() ? binding.queries->server->getQuery(id, querySet) : nullptr;
        if (!query)
            continue;
        if (agentQueries)
            binding.queries->agents->getQueries(id, *agentQueries);
        return query;
    }
    return nullptr;
}

IQueryFactory *CQuirnPackageSetManager::lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash,
                                                      const IQuirnContextLogger &logctx) const
{
    Owned<IQueryFactory> library(getQuery(libraryName, nullptr, nullptr, logctx));
    if (!library)
        throwErrorf(errorLibrary, "No library available for %s", libraryName);
    if (!library->isQueryLibrary())
        throwErrorf(errorLibrary, "The query resolved by %s is not a library", libraryName);
    unsigned interfaceHash = library->getQueryLibraryInterfaceHash();
    if (interfaceHash && interfaceHash != expectedInterfaceHash)
        throwErrorf(errorLibrary, "The library interface found in %s is not compatible (found %d, expected %d)",
                    libraryName, int(interfaceHash), int(expectedInterfaceHash));
    return library.detach();
}

unsigned CQuirnPackageSetManager::getActivePackageCount() const
{
    Snapshot::Reader present(allQueryPackages);
    if (!present)
        return 0;
    const auto &bindings = present->queryBindings();
    return unsigned(std::count_if(bindings.begin(), bindings.end(), [](auto &binding) { return binding.isActive(); }));
}

} // namespace

IQuirnQueryPackageManagerSet *createQuirnPackageSetManager(IQueryDll *standAloneDll)
{
    return new CQuirnPackageSetManager(standAloneDll);
}
