#include "kzn/kznstate/packageset.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kznstate/published.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/savedversions.h"
#include "kzn/kznstate/servedversions.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/health.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/store/backend.h"
#include "platform/store/catalogue.h"
#include "platform/threads/thread.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include "platform/udp/transport.h"

#include <algorithm>

Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;

namespace {

/// Subscribes to the package sets and the package maps. Any change may concern every binding.
class PackageSubscriber final : public CInterfaceOf<ISafeSDSSubscription, FindableRefCount>
{
public:
    ISafeSDSSubscription *linkIfAlive() override { return isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override
    {
        queryReloadQueue().request(false, false, false);
    }
};

/// Requests read the published configuration. In parallel, the thread that reloads makes the next one.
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
    void preloadOnce() override;
    IQueryFactory *getQuery(const char *id, StringBuffer *querySet, IArrayOf<IQueryFactory> *agentQueries,
                            const IQuirnContextLogger &logctx) const override;
    QueryUse *getQueryUse(const char *id, StringBuffer &querySet) const override;
    QueryUse *getOtherVersion(const char *querySet, const IQueryFactory &gone) const override;
    IQueryFactory *lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash) const override;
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
        static void report(const IException &failure) noexcept;

        CQuirnPackageSetManager &owner;
    };
    using Snapshot = Published<const CQuirnPackageSetWatcher>;

    /// Returns take(query, its query set) for the query of that name, or null if there is none.
    template <class F>
    auto findQuery(const char *id, StringBuffer *querySet, F take) const
        -> decltype(take(std::declval<const SharedQuery &>(), std::declval<const CLoadedQueries &>()));
    void addLoaded(CQuirnPackageSetWatcher *taken, SeenChange change);
    void serveLoaded();
    void publish(const CQuirnPackageSetWatcher *taken);
    void serveWhatCanBe();
    void choose();
    bool preloadPublished();
    void loadSaved();
    void saveState();
    void loadMissed();
    void reload(Retry retry, SeenChange change);
    CQuirnPackageSetWatcher *settleFiles(CQuirnPackageSetWatcher *taken) const;
    void reloadIncremental(SeenChange change);
    void finishReload();
    static void removeOldFiles();
    void removeOldLibraries();
    void awaitWork();
    static SeenChange queryLastChange(bool isExact = false);
    Owned<IException> serve(const ReloadQueue::Batch &batch);

    const Owned<IQueryDll> standAloneDll; // null: the query sets of the cluster store
    const Owned<IQuirnPilkHelper> pilkHelper;
    const Owned<PackageSubscriber> subscriber{new PackageSubscriber};
    const Owned<IPilkPackageWatcher> pSetsNotifier, pMapsNotifier;
    ServedVersions versions;           // only for the reload thread, once load() has ended
    bool isPublishedPreloaded = false; // whether it has begun to compute the values that runs share
    std::atomic<bool> canRun{false};   // set once runs can ask agents
    static constexpr unsigned shortestMissedPauseMs = 1000;
    ElapsedTimer sinceMissed; // since other queries missed something here, and loading them was tried
    unsigned missedPauseMs = shortestMissedPauseMs;
    hash64_t savedVersions = 0; // the hash of their description; 0: the published versions have to be saved, too
    Snapshot allQueryPackages;  // changed by the reload thread, too
    Owned<AutoReloadThread> autoReloadThread;
};

/// Waits for the next full second, so that nodes look at the same time. Otherwise they would hardly ever load the same
/// versions while things are published without a pause.
void awaitCommonMoment()
{
    constexpr unsigned everyMs = 1000;
    sleepMs(everyMs - unsigned(getTimeStampNowValue() / 1000 % everyMs));
}

/// Returns false while the store is away.
bool canLookUp() { return PilkLink::hasAnsweredSince(querySessionManager().queryOwnSession()); }

bool hasOtherNodes() { return Owned<const ITopologyServer>(getTopology())->isShared(); }

// ---- Life -----------------------------------------------------------------------------------------------------------

CQuirnPackageSetManager::CQuirnPackageSetManager(IQueryDll *taken)
    : standAloneDll(taken), pilkHelper(connectToPilk(topology->readBool("@lockPilk") ? 0 : 30000)),
      pSetsNotifier(pilkHelper->getPackageSetsSubscription(subscriber.get())),
      pMapsNotifier(pilkHelper->getPackageMapsSubscription(subscriber.get()))
{
    if (standAloneDll && !allQuerySetNames.contains(standAloneQuerySet))
        allQuerySetNames.append(standAloneQuerySet);
    queryReloadQueue().open();
}

void CQuirnPackageSetManager::load()
{
    try {
        const bool isRestart = !standAloneDll && !oneShotQuirn && hasSavedStateCache();
        for (;;) {
            if (isRestart)
                loadSaved();
            reload(Retry::none, queryLastChange());
            if (allQueryPackages.isSet())
                break;
            awaitCommonMoment(); // something newer was published already
        }
    } catch (IException *e) {
        logException(e, "No configuration could be loaded");
        throw;
    }
    if (runOnce) // the run keeps the versions with which it began, whatever is published meanwhile
        return;
    autoReloadThread.take(new AutoReloadThread(*this));
    autoReloadThread->start();
}

/// Loads what the node served when it stopped. Runs of other nodes may still need it, and it is served until the
/// published versions can be.
void CQuirnPackageSetManager::loadSaved()
{
    try {
        pilkHelper->useSavedState(true);
        const AtEnd end([this] { pilkHelper->useSavedState(false); });
        versions.startFrom(loadSavedVersions(*pilkHelper).get());
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "Could not load what the node served before it stopped");
    }
}

void CQuirnPackageSetManager::beforeDispose()
{
    queryReloadQueue().close();
    if (autoReloadThread)
        autoReloadThread->join();
    versions.noteEnded();
}

// ---- Reloading ------------------------------------------------------------------------------------------------------

void CQuirnPackageSetManager::reload(Retry retry, SeenChange change)
{
    refreshResolvedFiles();
    addLoaded(standAloneDll ? loadStandAlone(standAloneDll->queryDll()->queryName(), retry != Retry::none)
                            : settleFiles(loadPackageSets(*pilkHelper, versions.queryPublished(), retry)),
              change);
    serveLoaded();
    if (allQueryPackages.isSet()) // otherwise there is something newer to load first
        finishReload();
}

/// Files that belong together are replaced as one. If they are looked up one after another at that moment, some are old
/// and some are new, or removed ones are missing. This is also so if a new query reads some files that other queries
/// have in use. Then all of them are looked up again, unless the store is away.
CQuirnPackageSetWatcher *CQuirnPackageSetManager::settleFiles(CQuirnPackageSetWatcher *taken) const
{
    constexpr unsigned maxTries = 5;
    const unsigned failedBefore = versions.queryPublished() ? versions.queryPublished()->countFailedQueries() : 0;
    Owned<CQuirnPackageSetWatcher> next(taken);
    for (unsigned tries = 0; tries < maxTries && canLookUp(); ++tries) {
        const bool mayHaveMissed = !tries && next->countFailedQueries() > failedBefore;
        dropReplacedFiles();
        if (!next->hasReplacedFiles() && !mayHaveMissed)
            break;
        next.take(loadPackageSets(*pilkHelper, next.get(), Retry::failed));
    }
    return next.detach();
}

void CQuirnPackageSetManager::reloadIncremental(SeenChange change)
{
    addLoaded(settleFiles(loadChangedQuerySets(*versions.queryPublished())), change);
    serveLoaded();
    finishReload();
}

void CQuirnPackageSetManager::addLoaded(CQuirnPackageSetWatcher *taken, SeenChange change)
{
    versions.setPublished(Owned<const CQuirnPackageSetWatcher>(taken).get(), change);
    isPublishedPreloaded = false;
    savedVersions = 0;
}

void CQuirnPackageSetManager::publish(const CQuirnPackageSetWatcher *taken)
{
    // If this is so on all nodes, there is nothing that they could answer.
    static HealthReason noQuery("No query is served");
    const bool canServe = taken->canServe();
    allQueryPackages.publish(taken);
    noQuery.set(!canServe);
}

/// Waits until the latest configuration is served, or there is something newer to load. It does not wait for a node
/// that does not follow any longer than it takes to continue without that node. A node that is starting does not wait,
/// because it has to serve what it can.
void CQuirnPackageSetManager::serveLoaded()
{
    constexpr unsigned shortestPauseMs = 10, longestPauseMs = 200, patienceMs = 65000;
    const ElapsedTimer timer;
    for (unsigned pauseMs = shortestPauseMs;; pauseMs = std::min(2 * pauseMs, longestPauseMs)) {
        serveWhatCanBe();
        if (allQueryPackages.isSet() && (!autoReloadThread || timer.elapsedMs() > patienceMs))
            return;
        if (!versions.isWaiting() || queryReloadQueue().awaitRequest(pauseMs))
            return;
    }
}

/// Saves before it serves, because other nodes rely on this node to come back with everything that it has reported.
void CQuirnPackageSetManager::serveWhatCanBe()
{
    choose();
    if (preloadPublished())
        choose();
    loadMissed();
}

void CQuirnPackageSetManager::choose()
{
    saveState();
    if (Owned<const CQuirnPackageSetWatcher> next = versions.choose())
        publish(next.detach());
    saveState();
    versions.tellServed();
}

/// A new version of a query is not served before its runs have the values that they share. Other queries do not wait
/// for that, and the values may need new libraries. If they cannot be computed, the next reload tries it again. Returns
/// true if there was anything to compute.
bool CQuirnPackageSetManager::preloadPublished()
{
    if (!canRun || isPublishedPreloaded)
        return false;
    const bool any = versions.queryPublished()->preloadOnce();
    isPublishedPreloaded = true;
    return any;
}

void CQuirnPackageSetManager::loadMissed()
{
    constexpr unsigned longestPauseMs = 60000;
    if (!versions.hasMissedVersions())
        missedPauseMs = shortestMissedPauseMs;
    else if (sinceMissed.elapsedMs() >= missedPauseMs && pilkHelper->connected()) {
        loadMissedVersions(*versions.queryPublished());
        sinceMissed = ElapsedTimer();
        missedPauseMs = std::min(2 * missedPauseMs, longestPauseMs);
    }
}

/// Saves the state if it has changed. The copy on disk is used when the node starts, and while the store is away. The
/// node can serve without the copy, too.
void CQuirnPackageSetManager::saveState()
{
    Owned<IPropertyTree> described(versions.describe());
    StringBuffer text;
    toXML(described.get(), text, 0, ptw_oneLine);
    const hash64_t hash = rtlHash64Data(text.length(), text.text(), 1);
    if (hash == savedVersions)
        return;
    setStateCacheEntry(StateSection::Versions, nullptr, described.detach());
    if (pilkHelper->connected()) // otherwise queries may lack files only for the moment
        forgetFilesExcept(listResolvedFiles());
    try {
        pilkHelper->commitCache();
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "The node's local state cannot be saved");
    }
    savedVersions = hash;
}

/// A slow step does not keep the node from serving its other queries. But if other nodes serve meanwhile, this one
/// waits longer, because the next of them may only be restarted when it has the values.
void CQuirnPackageSetManager::preloadOnce()
{
    constexpr unsigned besideOthersMs = 60000, pauseMs = 200;
    canRun = true;
    const Owned<const CQuirnPackageSetWatcher> served(getConfiguration());
    served->preloadOnce();
    for (const ElapsedTimer timer; hasOtherNodes() && served->isPreloading() && timer.elapsedMs() < besideOthersMs &&
                                   ServedVersions::doOthersAnswer();)
        sleepMs(pauseMs);
    versions.noteStarted();
}

void CQuirnPackageSetManager::finishReload()
{
    if (queryReloadQueue().isPending()) // the next reload does it
        return;
    clearKeyStoreCache(false);
    queryFileCache()->removeOldCopies();
    removeOldFiles();
    removeOldLibraries();
}

/// Removes results that queries have written here and that other nodes have written again since.
void CQuirnPackageSetManager::removeOldFiles()
{
    if (oneShotQuirn || !querySessionManager().queryOwnSession())
        return;
    try {
        removeOldParts();
    } catch (IException *e) { // the next look tries again
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "Files that other nodes have replaced cannot be removed");
    }
}

/// Other processes may share the query directory with a node, but they do not clean it up.
void CQuirnPackageSetManager::removeOldLibraries()
{
    if (standAloneDll || oneShotQuirn || queryDirectory.isEmpty())
        return;
    try {
        initDllServer(queryDirectory.text()); // a node that has restarted may not have fetched any
        removeFetchedDlls(isQueryDllInUse);
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "Old query libraries cannot be removed");
    }
}

/// Returns the last change of the cluster store, or none without the store. Unless `isExact` is set, this is the last
/// change that the node has been notified of: newer ones cause a reload of their own.
SeenChange CQuirnPackageSetManager::queryLastChange(bool isExact)
{
    try {
        const SessionId session = querySessionManager().queryOwnSession();
        if (!session)
            return {};
        return {session, (isExact ? getStoreBackend()->lastChange() : getToldChange()).seq};
    } catch (IException *e) {
        e->Release();
        return {};
    }
}

int CQuirnPackageSetManager::AutoReloadThread::run()
{
    if (traceLevel)
        DBGLOG("AutoReloadThread %p starting", static_cast<void *>(this));
    ReloadQueue &queue = queryReloadQueue();
    queue.endReload(); // that of the node's start
    for (ReloadQueue::Batch batch; owner.awaitWork(), queue.take(batch); queue.endReload(owner.versions.isWaiting())) {
        const Owned<IException> failure = owner.serve(batch);
        if (failure) {
            report(*failure);
            queue.noteFailure();
        }
        if (failure || !owner.versions.isWaiting() || !queue.postpone(batch))
            queue.finish(batch, failure.get());
    }
    if (traceLevel)
        DBGLOG("AutoReloadThread %p exiting", static_cast<void *>(this));
    return 0;
}

/// Waits for requests, and looks at the other nodes now and then: they may follow, need less, come with another
/// configuration, or leave.
void CQuirnPackageSetManager::awaitWork()
{
    constexpr unsigned whileWaitingMs = 1000, otherwiseMs = 5000;
    const bool hasOthers = hasOtherNodes();
    while (!queryReloadQueue().awaitWork(versions.isWaiting()                ? whileWaitingMs
                                         : versions.mayChange() || hasOthers ? otherwiseMs
                                                                             : WAIT_FOREVER)) {
        try {
            removeOldFiles();
            if (!versions.mayChange() && !versions.lookAtOthers())
                continue;
            serveWhatCanBe();
            clearKeyStoreCache(false);
            removeOldLibraries();
        } catch (...) {
            logCaught("While comparing with what other nodes serve");
        }
    }
}

void CQuirnPackageSetManager::AutoReloadThread::report(const IException &failure) noexcept
{
    try {
        logException(MCoperatorError, &failure, "AutoReloadThread");
    } catch (...) { // there is no memory for the log line
        dropCaught();
    }
}

/// Returns the reason if it failed.
Owned<IException> CQuirnPackageSetManager::serve(const ReloadQueue::Batch &batch)
{
    const bool isTraced = queryReloadQueue().isTraced();
    const unsigned failedBefore = versions.queryPublished()->countFailedQueries();
    if (isTraced)
        DBGLOG("AutoReload: [%s] %u changes (%u waits) delayed %ums",
               batch.retry == Retry::outdated ? "force"
               : batch.incremental            ? "incremental"
                                              : "reload",
               batch.changes, batch.waits, batch.delayedMs);
    ElapsedTimer timer;
    try {
        const bool isBehind = versions.isWaiting();
        if (isBehind)
            awaitCommonMoment();
        // the waiting threads compare it with the store
        const SeenChange change = queryLastChange(!batch.waiters.empty());
        if (batch.incremental && !isBehind)
            reloadIncremental(change);
        else
            reload(batch.retry, change);
    } catch (...) {
        return Owned<IException>(takeCaught());
    }
    if (isTraced)
        DBGLOG("AutoReload: took %ums (signal %u threads)", timer.elapsedMs(), unsigned(batch.waiters.size()));
    else if (traceLevel && versions.queryPublished()->countFailedQueries() < failedBefore)
        DBGLOG("AutoReload: queries that had failed to load are served now");
    return {};
}

// ---- Looking up -----------------------------------------------------------------------------------------------------

template <class F>
auto CQuirnPackageSetManager::findQuery(const char *id, StringBuffer *querySet, F take) const
    -> decltype(take(std::declval<const SharedQuery &>(), std::declval<const CLoadedQueries &>()))
{
    Snapshot::Reader present(allQueryPackages);
    if (present)
        for (const CQuirnPackageSetWatcher::Binding &binding : present->queryBindings())
            if (binding.isActive())
                if (const SharedQuery *query = binding.queries->server->findQuery(id, querySet))
                    return take(*query, *binding.queries);
    return nullptr;
}

static void checkTarget(const StringBuffer &querySet)
{
    if (querySet.isEmpty() || allQuerySetNames.contains(querySet.text()))
        return;
    StringBuffer served;
    for (unsigned i = 0; i < allQuerySetNames.length(); ++i)
        served.append(i ? ", " : "").append(allQuerySetNames.item(i));
    DBGLOG("A URL has the form /QUERYSET/QUERY. This node serves the query sets: %s", served.text());
    throwErrorf(MSGAUD_user, errorNoTarget, "Target %s not found", querySet.text());
}

IQueryFactory *CQuirnPackageSetManager::getQuery(const char *id, StringBuffer *querySet,
                                                 IArrayOf<IQueryFactory> *agentQueries,
                                                 const IQuirnContextLogger &) const
{
    if (querySet)
        checkTarget(*querySet);
    return findQuery(id, querySet, [&](const SharedQuery &found, const CLoadedQueries &queries) {
        if (agentQueries)
            queries.agents->getQueries(id, *agentQueries);
        return found.query.getLink();
    });
}

QueryUse *CQuirnPackageSetManager::getQueryUse(const char *id, StringBuffer &querySet) const
{
    checkTarget(querySet);
    return findQuery(id, &querySet, [](const SharedQuery &found, const CLoadedQueries &) { return found.getUse(); });
}

QueryUse *CQuirnPackageSetManager::getOtherVersion(const char *querySet, const IQueryFactory &gone) const
{
    Snapshot::Reader present(allQueryPackages);
    const SharedQuery *other = present ? present->findWorking(querySet, gone.queryQueryName()) : nullptr;
    if (other && other->query->queryVersion() == gone.queryVersion())
        other = present->findFallback(querySet, gone.queryQueryName());
    return other ? other->getUse() : nullptr;
}

IQueryFactory *CQuirnPackageSetManager::lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash) const
{
    Snapshot::Reader present(allQueryPackages);
    if (!present)
        throwErrorf(errorLibrary, "No library available for %s", libraryName);
    return present->findLibrary(libraryName, expectedInterfaceHash);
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
