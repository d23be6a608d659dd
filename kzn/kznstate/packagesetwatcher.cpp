#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <utility>

void CQuirnPackageSetWatcher::append(CQuirnQueryPackageManager *manager) { append(manager, manager->queryLoaded()); }

void CQuirnPackageSetWatcher::append(CQuirnQueryPackageManager *manager, const CLoadedQueries *queries)
{
    bindings.push_back({Linked(manager), Linked(queries)});
}

hash64_t CQuirnPackageSetWatcher::queryHash() const
{
    hash64_t hash = 0;
    for (const Binding &binding : bindings)
        hash = rtlHash64Data(sizeof(hash), &hash, binding.queries->hash);
    return hash;
}

void CQuirnPackageSetWatcher::noteFailure(const char *querySet, const char *packageMap, const IException &reason)
{
    failures.push_back({querySet, packageMap, messageOf(reason)});
}

void CQuirnPackageSetWatcher::addAgentsVersions(QueryVersions &out) const
{
    for (const Binding &binding : bindings)
        if (binding.isActive())
            binding.queries->agents->addVersions(out);
}

CQuirnPackageSetWatcher *CQuirnPackageSetWatcher::createMixed(const std::vector<const SharedQuery *> &picked,
                                                              const std::vector<NodeRecord::Behind> &behind,
                                                              const std::vector<Fallback> &fallbacks) const
{
    Owned<CQuirnPackageSetWatcher> mixed(new CQuirnPackageSetWatcher);
    auto next = picked.begin();
    for (const Binding &binding : bindings) {
        Owned<const CLoadedQueries> queries(
            new CLoadedQueries(*binding.queries, [&next](const char *, const SharedQuery &) { return *next++; }));
        mixed->append(binding.manager.get(), queries.get());
    }
    mixed->failures = failures;
    mixed->behind = behind;
    mixed->fallbacks = fallbacks;
    return mixed.detach();
}

const SharedQuery *CQuirnPackageSetWatcher::findFallback(const char *querySet, const char *id) const
{
    for (const Fallback &fallback : fallbacks)
        if (fallback.querySet == querySet && !strcmp(fallback.query->query->queryQueryName(), id))
            return fallback.query.get();
    return nullptr;
}

const SharedQuery *CQuirnPackageSetWatcher::find(const char *querySet, const char *id) const
{
    const SharedQuery *failed = nullptr;
    for (const Binding &binding : bindings)
        if (binding.isActive() && !strcmp(binding.queries->server->queryId(), querySet))
            if (const SharedQuery *found = binding.queries->server->findById(id)) {
                if (!found->query->loadFailed())
                    return found;
                failed = found;
            }
    return failed;
}

const SharedQuery *CQuirnPackageSetWatcher::findWorking(const char *querySet, const char *id) const
{
    const SharedQuery *found = find(querySet, id);
    return found && !found->query->loadFailed() ? found : nullptr;
}

bool CQuirnPackageSetWatcher::preloadOnce() const
{
    constexpr unsigned patienceMs = 1000;
    const ElapsedTimer timer;
    bool any = false;
    forEachActive([&](const IQueryFactory &query) {
        any |= !query.findMissingValues().reason.empty();
        query.preloadOnce(patienceMs - std::min(timer.elapsedMs(), patienceMs));
    });
    return any;
}

bool CQuirnPackageSetWatcher::isPreloading() const
{
    bool any = false;
    forEachActive([&](const IQueryFactory &query) {
        const MissingValues lack = query.findMissingValues();
        any |= !lack.reason.empty() && !lack.isGivenUp;
    });
    return any;
}

bool CQuirnPackageSetWatcher::hasReplacedFiles() const
{
    bool any = false;
    forEachActive([&](const IQueryFactory &query) { any = any || query.hasReplacedFiles(); });
    return any;
}

unsigned CQuirnPackageSetWatcher::countFailedQueries() const
{
    unsigned count = 0;
    forEachActive([&](const IQueryFactory &query) { count += query.loadFailed(); });
    return count;
}

bool CQuirnPackageSetWatcher::canServe() const
{
    bool can = false;
    forEachActive([&](const IQueryFactory &query) { can |= !query.suspended(); });
    return can;
}

// ---- Libraries -----------------------------------------------------------------------------------------------------

// A query and the libraries that it calls are one version: they are loaded, chosen and replaced together. When a
// library changes, its callers are loaded again. If that fails, they stay in service with the library that they had.

size_t CQuirnPackageSetWatcher::countWaiting() const
{
    size_t count = 0;
    for (const Binding &binding : bindings)
        count += binding.queries->server->countWaiting();
    return count;
}

/// Libraries may call libraries, too, so each round loads the queries whose libraries were loaded in the rounds before.
/// If a round loads nothing, the queries that are left call each other, and the last round refuses them.
void CQuirnPackageSetWatcher::loadCallers(bool forceRetry)
{
    for (size_t waiting = countWaiting(), before = 0; waiting; before = std::exchange(waiting, countWaiting())) {
        const bool mayWait = waiting != before;
        for (Binding &binding : bindings) {
            if (!binding.queries->server->countWaiting())
                continue;
            const auto find = [&](const char *name, unsigned interfaceHash) {
                return findLibrary(&binding, name, interfaceHash, mayWait);
            };
            binding.queries.set(binding.manager->loadCallers(*binding.queries, forceRetry, find).get());
        }
    }
}

static void checkLibrary(const IQueryFactory &library, const CQuirnAgentQuerySetManagerSet &agents, const char *name,
                         unsigned expectedInterfaceHash)
{
    const std::string failure = library.loadFailed()
                                    ? library.queryErrorMessage()
                                    : agents.findFailure(library.queryQueryName(), library.queryHash());
    if (library.loadFailed() || !failure.empty())
        throwErrorf(errorLibrary, "The library %s cannot be loaded: %s", name, failure.c_str());
    if (!library.isQueryLibrary())
        throwErrorf(errorLibrary, "The query resolved by %s is not a library", name);
    const unsigned interfaceHash = library.getQueryLibraryInterfaceHash();
    if (interfaceHash && interfaceHash != expectedInterfaceHash)
        throwErrorf(errorLibrary, "The library interface found in %s is not compatible (found %d, expected %d)", name,
                    int(interfaceHash), int(expectedInterfaceHash));
}

IQueryFactory *CQuirnPackageSetWatcher::findLibrary(const char *name, unsigned interfaceHash) const
{
    constexpr bool mayWait = false;
    return findLibrary(nullptr, name, interfaceHash, mayWait);
}

/// Looks in the query set of the caller first, then in the others in their order.
IQueryFactory *CQuirnPackageSetWatcher::findLibrary(const Binding *caller, const char *name, unsigned interfaceHash,
                                                    bool mayWait) const
{
    const Binding *owner = caller;
    const SharedQuery *found = caller ? caller->queries->server->findQuery(name, nullptr) : nullptr;
    for (auto binding = bindings.begin(); !found && binding != bindings.end(); ++binding)
        if (binding->isActive()) {
            owner = &*binding;
            found = binding->queries->server->findQuery(name, nullptr);
        }
    if (!found)
        throwErrorf(errorLibrary, "No library available for %s%s", name,
                    oneShotQuirn && allQuerySetNames.contains(standAloneQuerySet)
                        ? ": only published queries can call libraries, and this one runs by itself"
                        : "");
    if (owner->queries->server->isWaiting(*found)) {
        if (mayWait)
            throwNotLoaded(name);
        throwErrorf(errorLibrary, "The library %s calls itself, or a library that does", name);
    }
    checkLibrary(*found->query, *owner->queries->agents, name, interfaceHash);
    return found->query.getLink();
}

namespace {

/// Without a pattern, everything matches.
bool matches(const char *text, const char *pattern) { return !pattern || WildMatch(text, pattern); }

const char *shown(bool active) { return active ? "true" : "false"; }

class PackageSetLoader
{
public:
    PackageSetLoader(IQuirnPilkHelper &pilkHelper, const CQuirnPackageSetWatcher *old, Retry retry)
        : pilkHelper(pilkHelper), old(old), retry(retry), packageSets(pilkHelper.getPackageSets())
    {
    }

    CQuirnPackageSetWatcher *load()
    {
        for (unsigned i = 0; i < allQuerySetNames.length(); ++i)
            bindQuerySet(allQuerySetNames.item(i));
        if (old && !isOfOneMoment())
            throwStoreAway();
        made->loadCallers(retry != Retry::none);
        return made.detach();
    }

private:
    /// While the store is away, what was loaded before can go on, but new bindings may lack something. If the store
    /// comes or goes during a load, some answers are older than others.
    bool isOfOneMoment() const
    {
        return madeAny ? PilkLink::hasAnsweredSince(session) : session == querySessionManager().queryOwnSession();
    }
    void bindQuerySet(const char *querySet);
    void bindPackageSet(const char *querySet, const IPropertyTree &packageSet);
    void bindPackageMap(const char *querySet, const char *id, bool isActive);
    void loadPackageMap(const char *querySet, const char *id, bool isActive, IPropertyTree &tree, hash64_t xmlHash);
    void replaceFailedMap(const char *querySet, const char *id, bool isActive, const IException &failure);
    bool loadLastWorkingMap(const char *querySet, const char *id, bool isActive);
    CQuirnQueryPackageManager *findOld(const char *querySet, const char *id) const; // borrowed, or null
    bool reuse(const char *querySet, const char *id, hash64_t xmlHash, bool isActive);
    void carryOver(CQuirnQueryPackageManager &manager);
    void countPackage(bool isActive)
    {
        ++loadedPackages;
        activePackages += isActive;
    }
    void loadBinding(const char *querySet, CQuirnPackageMap *packages,
                     const CQuirnQueryPackageManager::MapSource &source);

    IQuirnPilkHelper &pilkHelper;
    const CQuirnPackageSetWatcher *const old;
    const Retry retry;
    const SessionId session = querySessionManager().queryOwnSession();
    const Owned<IPropertyTree> packageSets;
    Owned<CQuirnPackageSetWatcher> made{new CQuirnPackageSetWatcher};
    unsigned loadedPackages = 0, activePackages = 0; // of the present query set
    bool madeAny = false;                            // there are new bindings, and not only those of before
};

void PackageSetLoader::bindQuerySet(const char *querySet)
{
    loadedPackages = activePackages = 0;
    for (const IPropertyTree &packageSet : eachMatch(*packageSets, "PackageSet"))
        bindPackageSet(querySet, packageSet);
    if (loadedPackages) {
        if (queryReloadQueue().isTraced())
            DBGLOG("Loaded %u packages (%u active)", loadedPackages, activePackages);
        return;
    }
    if (queryReloadQueue().isTraced())
        DBGLOG("Loading empty package for QuerySet %s", querySet);
    CQuirnPackageMap &none = queryEmptyQuirnPackageMap();
    if (!reuse(querySet, none.queryPackageId(), 0, none.isActive()))
        loadBinding(querySet, &none, {});
}

void PackageSetLoader::bindPackageSet(const char *querySet, const IPropertyTree &packageSet)
{
    const char *process = packageSet.queryAttribute("@process");
    if (!matches(quirnName.text(), process))
        return;
    if (queryReloadQueue().isTraced()) {
        const char *id = packageSet.queryAttribute("@id");
        DBGLOG("Loading package set %s, process spec %s", id ? id : "<no-id>", process ? process : "<*>");
    }
    for (const IPropertyTree &entry : eachMatch(packageSet, "PackageMap")) {
        const char *id = entry.queryAttribute("@id");
        const char *filter = entry.queryAttribute("@querySet");
        if (!id || !*id || !matches(querySet, filter))
            continue;
        const bool isActive = entry.readBool("@active", true);
        try {
            bindPackageMap(querySet, id, isActive);
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (mayPass(*e))
                throw failure.detach();
            logException(e, "Failed to load package map %s", id);
            made->noteFailure(querySet, id, *e);
            replaceFailedMap(querySet, id, isActive, *e);
        }
    }
}

void PackageSetLoader::bindPackageMap(const char *querySet, const char *id, bool isActive)
{
    constexpr hash64_t seed = 877029;
    Owned<IPropertyTree> tree(pilkHelper.getPackageMap(id));
    StringBuffer xml;
    toXML(tree.get(), xml, 0, 1);
    hash64_t xmlHash = rtlHash64Data(xml.length(), xml.text(), seed);
    if (reuse(querySet, id, xmlHash, isActive)) {
        if (queryReloadQueue().isTraced())
            DBGLOG("Package map %s, active %s already loaded", id, shown(isActive));
    } else {
        if (queryReloadQueue().isTraced())
            DBGLOG("Loading package map %s, active %s", id, shown(isActive));
        loadPackageMap(querySet, id, isActive, *tree, xmlHash);
    }
    countPackage(isActive);
}

void PackageSetLoader::loadPackageMap(const char *querySet, const char *id, bool isActive, IPropertyTree &tree,
                                      hash64_t xmlHash)
{
    Owned<CQuirnPackageMap> packages(new CQuirnPackageMap(id, querySet, isActive));
    packages->load(&tree);
    loadBinding(querySet, packages.get(), {&tree, xmlHash});
}

/// All nodes continue with the previous map, including nodes that are starting. Without it, a query would see other
/// files than on other nodes.
void PackageSetLoader::replaceFailedMap(const char *querySet, const char *id, bool isActive, const IException &failure)
{
    CQuirnQueryPackageManager *before = findOld(querySet, id);
    if (before && before->queryMapTree()) {
        setStateCacheEntry(StateSection::PackageMaps, id, linked(before->queryMapTree()));
        carryOver(*before);
        return countPackage(before->queryPackages().isActive());
    }
    if (!loadLastWorkingMap(querySet, id, isActive)) {
        StringBuffer reason;
        reason.appendFormat("the package map %s cannot be loaded: ", id);
        failure.errorMessage(reason);
        Owned<CQuirnPackageMap> none(new CQuirnPackageMap(id, querySet, isActive));
        loadBinding(querySet, none.get(), {nullptr, 0, reason.text()});
    }
    countPackage(isActive);
}

bool PackageSetLoader::loadLastWorkingMap(const char *querySet, const char *id, bool isActive)
{
    try {
        Owned<IPropertyTree> tree(readSavedPackageMap(id));
        if (!tree)
            return false;
        loadPackageMap(querySet, id, isActive, *tree, 0);
        setStateCacheEntry(StateSection::PackageMaps, id, tree.detach());
        return true;
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "Failed to load the saved package map %s", id);
        return false;
    }
}

CQuirnQueryPackageManager *PackageSetLoader::findOld(const char *querySet, const char *id) const
{
    if (old)
        for (const CQuirnPackageSetWatcher::Binding &binding : old->queryBindings())
            if (!strcmp(binding.manager->queryPackageId(), id) &&
                !strcmp(binding.manager->queryQuerySetName(), querySet))
                return binding.manager.get();
    return nullptr;
}

/// Returns true if the old configuration has that binding. The binding is then brought up to date.
bool PackageSetLoader::reuse(const char *querySet, const char *id, hash64_t xmlHash, bool isActive)
{
    CQuirnQueryPackageManager *manager = findOld(querySet, id);
    if (!manager || !manager->matches(xmlHash, isActive))
        return false;
    carryOver(*manager);
    return true;
}

void PackageSetLoader::carryOver(CQuirnQueryPackageManager &manager)
{
    const bool retriesFailed = reloadRetriesFailed && manager.queryLoaded()->server->hasFailedQueries();
    manager.reloadIncremental(std::max(retry, retriesFailed ? Retry::failed : Retry::none));
    made->append(&manager);
}

void PackageSetLoader::loadBinding(const char *querySet, CQuirnPackageMap *packages,
                                   const CQuirnQueryPackageManager::MapSource &source)
{
    Owned<CQuirnPilkQueryPackageManager> manager(new CQuirnPilkQueryPackageManager(querySet, packages, source));
    manager->load(retry != Retry::none);
    madeAny = true;
    made->append(manager.get());
}

} // namespace

CQuirnPackageSetWatcher *loadPackageSets(IQuirnPilkHelper &pilkHelper, const CQuirnPackageSetWatcher *old, Retry retry)
{
    return PackageSetLoader(pilkHelper, old, retry).load();
}

CQuirnPackageSetWatcher *loadChangedQuerySets(const CQuirnPackageSetWatcher &old)
{
    Owned<CQuirnPackageSetWatcher> made(new CQuirnPackageSetWatcher);
    for (const CQuirnPackageSetWatcher::Binding &binding : old.queryBindings()) {
        binding.manager->reloadIncremental(Retry::none);
        made->append(binding.manager.get());
    }
    constexpr bool forceRetry = false;
    made->loadCallers(forceRetry);
    return made.detach();
}

CQuirnPackageSetWatcher *loadStandAlone(const char *library, bool forceReload)
{
    Owned<CQuirnPackageSetWatcher> made(new CQuirnPackageSetWatcher);
    Owned<IPropertyTree> tree(createPTree("QuerySet"));
    tree->setAttribute("@name", "_standalone");
    IPropertyTree *query = tree->addChild(nullptr, createPTree("Query"));
    query->setAttribute("@id", "quirn");
    query->setAttribute("@dll", library);
    Owned<CFixedQueryPackageManager> manager(
        new CFixedQueryPackageManager(&queryEmptyQuirnPackageMap(), {}, standAloneQuerySet, tree.get()));
    manager->load(forceReload);
    made->append(manager.get());
    made->loadCallers(forceReload);
    return made.detach();
}
