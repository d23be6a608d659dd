/*
 * Keeps the queries of this process, and loads, checks and suspends them. A query is first
 * constructed and entered in the cache by obtain, and then loaded once by init, which makes it
 * visible to findLoaded. A fault in a graph suspends the query, with a reason that later requests
 * get to see, while other failures of loading are thrown again by each init. Both maps hold plain
 * pointers under separate locks, and beforeDispose takes the query out of them. Most questions
 * about files, effects and missing values are passed on to the libraries that a query uses.
 */
#include "kzn/kznquery/loadedquery.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznplan/statistics.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/caught.h"
#include "platform/environment/environment.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/steplines.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/steperror.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"
#include "platform/workunit/workunit.h"

#include <cstdlib>
#include <cstring>
#include <unordered_map>

namespace {

/// Queries by hash and channel, without references. Several may have the same key: those in service, and those that a
/// reload is making from them. The latest one that works counts. If the reload is given up, this is again the one
/// before.
class QueryMap
{
public:
    // Adds at the end, so that the order in the vector is the order of age. The map takes no
    // reference, and the query has to be removed before it is destroyed.
    void add(uint64_t key, CQueryFactory *query) { queries[key].push_back(query); }
    void remove(uint64_t key, const CQueryFactory *query)
    {
        auto found = queries.find(key);
        // A query whose loading failed was never added to the active ones, but is removed from
        // them all the same, so an unknown key is no error.
        if (found == queries.end())
            return;
        std::erase(found->second, query);
        if (found->second.empty())
            queries.erase(found);
    }
    CQueryFactory *getAlive(uint64_t key) const // new reference, or null
    {
        auto found = queries.find(key);
        if (found == queries.end())
            return nullptr;
        // The first pass takes only queries that loaded, newest first, and the second takes failed
        // ones, too. With an older one that works and a newer one that failed, the older is
        // returned; if both failed, the newer.
        for (const bool mayHaveFailed : {false, true})
            for (auto query = found->second.rbegin(); query != found->second.rend(); ++query)
                if ((mayHaveFailed || !(*query)->loadFailed()) && (*query)->isAliveAndLink())
                    return *query;
        return nullptr;
    }
    template <class F> void forEach(F visit) const // visit(const CQueryFactory &)
    {
        for (const auto &[_, sameKey] : queries)
            for (const CQueryFactory *query : sameKey)
                visit(*query);
    }

private:
    std::unordered_map<uint64_t, std::vector<CQueryFactory *>> queries;
};

/// All queries that exist, so that a reload finds those that have not changed.
struct QueryCache
{
    Mutex crit; // never held while a query loads
    QueryMap queries GUARDED_BY(crit);
};
/// All queries that have been loaded. Agents look here for each packet.
struct ActiveQueries
{
    ReadWriteLock lock;
    QueryMap queries GUARDED_BY(lock);
};
// These are never destroyed, because queries may still be released when the process ends.
QueryCache &queryCache = *new QueryCache;
ActiveQueries &activeQueries = *new ActiveQueries;

// The channel goes into the key, so the server's side of a query and its sides for the channels of
// agents are separate entries.
uint64_t queryKey(hash64_t hash, unsigned channel) { return rtlHash64Data(sizeof(channel), &channel, hash); }

} // namespace

// ---- Life ----------------------------------------------------------------------------------------------------------

CQueryFactory *CQueryFactory::findCached(hash64_t version, unsigned channel, bool retryFailed)
{
    // Declared outside the block, so that the query is tested, and perhaps released, without the
    // lock.
    Owned<CQueryFactory> found;
    {
        LockScope block(queryCache.crit);
        found.take(queryCache.queries.getAlive(queryKey(version, channel)));
    }
    return found && found->isUsable(retryFailed) ? found.detach() : nullptr;
}

// Whether a cached query may serve again instead of being made anew. Earlier failures and changed
// options only count if the caller wants to retry, but replaced files always do. A library that is
// not usable makes its callers unusable, too.
bool CQueryFactory::isUsable(bool retryFailed) const
{
    return !(retryFailed && (loadFailed() || optionChanges != countOptionChanges())) &&
           std::all_of(files.libraries.begin(), files.libraries.end(),
                       [&](const auto &used) { return used.second->isUsable(retryFailed); }) &&
           !hasReplacedFiles();
}

// Goes through libraries at any depth, as each asks its own.
bool CQueryFactory::hasReplacedFiles() const
{
    return std::any_of(files.libraries.begin(), files.libraries.end(),
                       [](const auto &used) { return used.second->hasReplacedFiles(); }) ||
           std::any_of(files.all.begin(), files.all.end(), [](const auto &file) { return !file->isCurrent(); });
}

CQueryFactory *CQueryFactory::obtain(hash64_t version, unsigned channel, bool retryFailed,
                                     const std::function<CQueryFactory *()> &make)
{
    // Unlike findCached, this looks and makes under one lock, so that two threads that need the
    // same query do not both make it. `make` therefore has to leave the loading to init.
    const uint64_t key = queryKey(version, channel);
    Owned<CQueryFactory> known, made; // declared first, to be released after the lock
    LockScope block(queryCache.crit);
    known.take(queryCache.queries.getAlive(key));
    if (known && known->isUsable(retryFailed))
        return known.detach();
    made.take(make());
    // An unusable older query stays in the map beside the new one until its last user releases it.
    queryCache.queries.add(key, made.get());
    return made.detach();
}

// Only finds queries whose init has completed without an exception. The caller gets a reference of
// its own, or null.
CQueryFactory *CQueryFactory::findLoaded(hash64_t hash, unsigned channel)
{
    ReadLockScope block(activeQueries.lock);
    return activeQueries.queries.getAlive(queryKey(hash, channel));
}

std::set<hash64_t> getHashesInUse()
{
    std::set<hash64_t> hashes;
    ReadLockScope block(activeQueries.lock);
    activeQueries.queries.forEach([&](const CQueryFactory &query) {
        // A dynamic query adds no hash of its own in addHashes, but it is let through here for the
        // hashes of its libraries.
        const bool isUsed = query.hasUsers() || query.isDynamic(); // a workunit's query only exists for its run
        // Only the server's side is asked, which is channel 0.
        if (!query.queryChannel() && isUsed && !query.loadFailed())
            query.addHashes(hashes);
    });
    return hashes;
}

// Only takes over what the source offers. Graphs are left to init, so that construction is quick
// enough to happen under the lock of the cache.
CQueryFactory::CQueryFactory(const QuerySource &source)
    : dll(source.dll), package(&source.package), stateInfo(source.stateInfo), sharedOnceContext(source.onceContext),
      id(source.id), hashValue(source.hash), channelNo(source.channel), dynamic(source.isDynamic),
      files(source.files ? *source.files : UsedFiles()),
      stats(source.channel ? accumulatedStatistics : requestOnlyStatistics)
{
    options.enableFieldTranslation = package->getEnableFieldTranslation();
    options.allSortsMaySpill = dynamic || runOnce; // data programs may sort more than fits into memory
}

CQueryFactory::~CQueryFactory() = default;

// Takes the query out of both maps before its members go. The first lock is released before the
// second is taken, so no order between the two locks has to be kept.
void CQueryFactory::beforeDispose()
{
    {
        LockScope block(queryCache.crit);
        queryCache.queries.remove(queryKey(queryVersion(), channelNo), this);
    }
    WriteLockScope block(activeQueries.lock);
    activeQueries.queries.remove(activeKey(), this);
}

/// Packets name agents by the hash of the query.
uint64_t CQueryFactory::activeKey() const { return queryKey(channelNo ? hashValue : queryVersion(), channelNo); }

void CQueryFactory::init()
{
    // Concurrent callers wait here until the first has loaded the query. The exception is caught
    // inside, because call_once would otherwise run the function again for the next caller.
    std::call_once(started, [&] {
        try {
            load();
            if (doTrace(traceQuirnPackets))
                DBGLOG("addToMap %s: hashvalue = %llx channel %u", id.isEmpty() ? "" : id.get(),
                       (unsigned long long)hashValue, channelNo);
            // Only after load, so that no packet finds a query with half of its graphs.
            WriteLockScope block(activeQueries.lock);
            activeQueries.queries.add(activeKey(), this);
        } catch (...) {
            loadException.take(takeCaught());
            logException(loadException.get(), "Loading query %s", id.get());
        }
    });
    // Later callers get the same exception as the first. Each throw needs a reference of its own,
    // because the catcher releases it.
    if (loadException)
        throw loadException.getLink();
}

void CQueryFactory::load()
{
    // Has to come before the graphs: a query that is already suspended loads placeholders, and
    // none of its helpers are called.
    if (stateInfo) {
        isSuspended = stateInfo->readBool("@suspended");
        if (const char *reason = stateInfo->queryAttribute("@loadFailedReason"))
            setLoadFailed(reason);
    }
    // Without a workunit there is nothing to load, and the query stays without graphs.
    IConstWorkUnit *workunit = dll ? dll->queryWorkUnit() : nullptr;
    if (!workunit)
        return;
    libraryInterfaceHash = unsigned(workunit->getApplicationInt("LibraryModule", "interfaceHash", 0));
    options.setFromWorkUnit(*workunit, stateInfo.get());
    if (isCompiledForQuirn(*workunit))
        loadGraphs(*workunit);
    allActivities.forEach([this](unsigned, const IActivityFactory *activity) {
        // Library calls are left out here, because changesAnything() asks the libraries
        // themselves. By kind alone, every call would count as an effect.
        hasEffects |= activity->getKind() != VAKlibrarycall && ::changesAnything(activity->getKind());
    });
    // Needs hasEffects, so it has to follow the loop.
    options.refusesBrokenFiles = runOnce && changesAnything();
}

bool CQueryFactory::isCompiledForQuirn(const IConstWorkUnit &workunit)
{
    StringBuffer target;
    workunit.getOption("targetClusterType", target);
    return getClusterType(target.text(), QuirnCluster) == QuirnCluster;
}

void CQueryFactory::loadGraphs(IConstWorkUnit &workunit)
{
    // A graph that fails suspends the query, but the loop goes on. The remaining graphs then load
    // as placeholders.
    for (unsigned i = 0; i < workunit.numGraphs(GraphTypeActivities); ++i) {
        Owned<IException> failure;
        try {
            Owned<IWorkUnitGraph> graph(workunit.getGraph(i, GraphTypeActivities));
            Owned<IPropertyTree> tree(graph->getTree(false));
            graphMap.takeValue(graph->queryName(), loadGraph(*tree));
        } catch (...) { // the library's own code may throw, too
            failure.take(takeCaught());
        }
        if (failure) {
            // This also forgets the activities of graphs that loaded before, so that no id leads
            // to an activity of a suspended query until placeholders are added.
            allActivities.clear(); // the activities of this graph no longer exist
            suspend(failure.get());
        }
    }
    if (suspended() || queryChannel()) // the server's side is loaded first, and decides what agents run
        return;
    // These checks compare graphs with each other and with the process, so they need the complete
    // map.
    try {
        checkCalls(graphMap, [this](const char *library) -> const ActivityArray * {
            const auto found = files.libraries.find(library);
            // Null makes checkCalls pass over the call, so a library that is not among the files
            // does not suspend the query here.
            return found == files.libraries.end() ? nullptr : found->second->lookupGraphActivities(libraryGraphName);
        });
        if (isQueryLibrary())
            checkLibrary(graphMap);
        if (ProcessFactory makeProcess = dll->getProcessFactory())
            checkProcess(graphMap, *Owned<IOxtProcess>(makeProcess()));
        // Queries made from a workunit are exempt, since they may use what needs a workunit from a
        // queue.
        if (!dynamic)
            checkIsServable(workunit);
    } catch (IException *e) {
        // Takes over the thrown reference, and keeps the exception alive while suspend reads it.
        Owned<IException> failure(e);
        suspend(e);
    }
}

// ---- Suspension ----------------------------------------------------------------------------------------------------

void CQueryFactory::suspend(const IException *reason)
{
    queryReloadQueue().noteFailure();
    std::string message = messageOf(*reason);
    // An error that belongs to an activity also gets the place in the source, if it can be found
    // from the path of the library.
    if (auto *ofStep = dynamic_cast<const IStepError *>(reason))
        message += findLineOfStep(dll->queryDll()->queryPath(), ofStep->queryStep());
    setLoadFailed(message.c_str());
    const std::string text = std::string("Query ") + id.get() + " suspended: " + message;
    // The query is suspended in any case; only the message to the operator depends on these
    // conditions. isDueAgain gets the whole text, so another reason is judged separately.
    if (!isOnlyChecked() && isDueAgain(text.c_str()))
        logOperatorError("%s", text.c_str());
}

void CQueryFactory::setLoadFailed(const char *text) const
{
    LockScope block(errorCrit);
    // Messages add up: if the text was A and B is reported, the new one is AB. The old string
    // stays in the list, because readers may still hold a pointer to it, and adding at the front
    // does not move it.
    allMessages.push_front(std::string(queryErrorMessage()) + text);
    // Release order ensures that a thread that reads the new pointer with acquire order also sees
    // the finished text.
    errorMessage.store(allMessages.front().c_str(), std::memory_order_release);
    isLoadFailed = true;
    isSuspended = true;
}

// Whether running an activity of this kind may leave traces outside the query. Programs and
// services count even when they only deliver rows, because what they do cannot be seen from here.
// A new kind with effects has to be added, as the default is false.
bool changesAnything(VundActivityKind kind)
{
    switch (kind) {
    case VAKdiskwrite:
    case VAKcsvwrite:
    case VAKxmlwrite:
    case VAKjsonwrite:
    case VAKindexwrite:
    case VAKpiperead:
    case VAKpipewrite:
    case VAKpipethrough:
    case VAKapply:
    case VAKsideeffect:
    case VAKsimpleaction:
    case VAKsoap_rowdataset:
    case VAKsoap_rowaction:
    case VAKsoap_datasetdataset:
    case VAKsoap_datasetaction:
    case VAKhttp_rowdataset:
    case VAKexternalsource:
    case VAKexternalsink:
    case VAKexternalprocess:
    case VAKlibrarycall: // the library may have any activities
        return true;
    default:
        return false;
    }
}

// Complete only after load, which sets hasEffects.
bool CQueryFactory::changesAnything() const
{
    return hasEffects || std::any_of(files.libraries.begin(), files.libraries.end(),
                                     [](const auto &library) { return library.second->changesAnything(); });
}

void CQueryFactory::checkSuspended() const
{
    if (!isSuspended)
        return;
    const char *reason = queryErrorMessage();
    const bool standsAlone = dll && !strcmp(id.get(), "quirn"); // this name says nothing
    // Without a reason the message ends after the word suspended, because both the word because
    // and the text are then empty.
    throwErrorf(errorSuspended, "Query %s is suspended%s%s", standsAlone ? dll->queryDll()->queryName() : id.get(),
                *reason ? " because " : "", reason);
}

const IResolvedFile *CQueryFactory::findFile(const char *name) const
{
    // The query's own files come before those of its libraries, and the first match wins. The
    // result is borrowed, not a new reference.
    for (const auto &file : files.all)
        if (const IResolvedFile *found = file->findVersion(name))
            return found;
    for (const auto &[_, library] : files.libraries)
        if (const IResolvedFile *file = library->findFile(name))
            return file;
    return nullptr;
}

std::string CQueryFactory::findFault() const
{
    std::string found;
    // Stops at the first fault. An empty string means that none of the query's own files has one;
    // files of libraries are not asked.
    for (size_t i = 0; i < files.all.size() && found.empty(); ++i)
        found = files.all[i]->findFault();
    return found;
}

std::optional<std::string> CQueryFactory::tryFiles() const
{
    // Three outcomes: no value if there was nothing to open, an empty string if everything opened,
    // and a message if something failed. Setting the empty string before the attempt is what keeps
    // the first two apart.
    std::optional<std::string> tried;
    try {
        for (const auto &file : files.all)
            for (unsigned channel : Owned<const ITopologyServer>(getTopology())->queryChannels()) {
                tried.emplace();
                openFileParts(*file, channel);
            }
    } catch (IException *e) {
        tried = messageOf(*Owned<IException>(e));
    }
    return tried;
}

// ---- Values that all runs share ------------------------------------------------------------------------------------

void CQueryFactory::preloadOnce(unsigned patienceMs) const
{
    // Does nothing if the query has no shared values, does not want them early, or failed to load.
    if (sharedOnceContext && preloadOnceData && !isLoadFailed)
        sharedOnceContext->preload(*this, StringContextLogger(id.get()), patienceMs);
}

MissingValues CQueryFactory::findMissingValues() const
{
    // The query's own lack comes first. Libraries are only asked while no reason has been found,
    // so the first one found is reported.
    MissingValues lack = sharedOnceContext && preloadOnceData ? sharedOnceContext->describeLack() : MissingValues();
    for (const auto &[_, library] : files.libraries)
        if (lack.reason.empty())
            lack = library->findMissingValues();
    return lack;
}

// The way to the shared values for the two methods below, so that a query without such values gets
// an error and not a null reference.
ISharedOnceContext &CQueryFactory::needOnceContext() const
{
    if (!sharedOnceContext)
        throwError(errorInternal,
                   "No values are computed once for all runs: an Item of the Workflow needs mode=\"once\"");
    return *sharedOnceContext;
}

IDeserializedResultStore &CQueryFactory::queryOnceResultStore() const
{
    return needOnceContext().queryOnceResultStore();
}

IPropertyTree &CQueryFactory::queryOnceContext(const IQuirnContextLogger &logctx) const
{
    return needOnceContext().queryOnceContext(*this, logctx);
}

// ---- What runs ask for ---------------------------------------------------------------------------------------------

IActivityGraph *CQueryFactory::lookupGraph(IQuirnAgentContext *ctx, const char *name, IProbeManager *probeManager,
                                           IQuirnServerActivity *parentActivity) const
{
    REQUIRE(name && *name);
    ActivityArray *graph = graphMap.getValue(name);
    if (!graph)
        throwErrorf(errorInternal, "The query runs the graph %s, which does not exist", name);
    constexpr unsigned noId = 0, oneInstance = 1;
    // Each call makes a new graph for one run from the shared activities, which stay in the map.
    return createActivityGraph(ctx, name, noId, *graph, parentActivity, probeManager, oneInstance);
}

// The caller gets a reference of its own. An unknown id is no error here, but leads to null, as
// does an activity without a side for agents.
IAgentActivityFactory *CQueryFactory::getAgentActivityFactory(unsigned activityId) const
{
    checkSuspended();
    IActivityFactory *activity = allActivities.getValue(activityId);
    return linked(activity ? activity->queryAgentFactory() : nullptr);
}

IQuirnServerActivityFactory *CQueryFactory::getQuirnServerActivityFactory(unsigned activityId) const
{
    checkSuspended();
    // The cast also gives null for an activity that belongs to an agent.
    return linked(dynamic_cast<IQuirnServerActivityFactory *>(allActivities.getValue(activityId)));
}

ILoadedDllEntry *CQueryFactory::queryDll() const
{
    REQUIRE(dll);
    return dll->queryDll();
}

IConstWorkUnit *CQueryFactory::queryWorkUnit() const
{
    REQUIRE(dll);
    return dll->queryWorkUnit();
}

const char *CQueryFactory::loadResource(unsigned resourceId) { return queryDll()->loadResource(resourceId); }

// Looks in the package first, then in the platform's settings, then in the environment of the
// process, and falls back to the default. The result is a copy that the caller has to free; it is
// an empty string if nothing is found and no default was given.
char *CQueryFactory::getEnv(const char *name, const char *defaultValue) const
{
    const char *value = nullptr;
    if (!defaultValue)
        defaultValue = "";
    if (!name)
        return strdup(defaultValue);
    // A leading @ selects a control setting of the package: @limit is looked up as control:limit.
    // The later sources get the name with its @.
    if (*name == '@')
        value = package->queryEnv(StringBuffer("control:").append(name + 1).text());
    else
        value = package->queryEnv(name);
    if (value)
        return strdup(value);
    if (char *ofPlatform = getPlatformEnvironmentValue(name))
        return ofPlatform;
    value = getenv(name);
    return strdup(value ? value : defaultValue);
}

void CQueryFactory::addHashes(std::set<hash64_t> &out) const
{
    if (!dynamic) // the agents load the query of a workunit when they are asked
        out.insert(hashValue);
    // Libraries of a dynamic query are still added, although its own hash is left out.
    for (const auto &[_, library] : files.libraries)
        library->addHashes(out);
}

IQueryFactory *CQueryFactory::lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash) const
{
    // Libraries that were fixed when the query was made come first, and here the interface hash is
    // not compared. It only goes into the search in the package set below.
    if (auto found = files.libraries.find(libraryName); found != files.libraries.end())
        return found->second.getLink();
    if (dynamic && queryChannel()) // agents of a workunit hardly ever call libraries
        return globalPackageSetManager->lookupLibrary(libraryName, expectedInterfaceHash);
    throwErrorf(errorLibrary, "No library available for %s", libraryName);
}

void CQueryFactory::onTermination(TerminationCallbackInfo *taken) const
{
    // Several runs may register at the same time. The list takes over the callback.
    LockScope block(callbacksCrit);
    callbacks.append(taken);
}

// ---- What only one side offers -------------------------------------------------------------------------------------

IQuirnAgentContext *CQueryFactory::createAgentContext(const AgentContextLogger &, IQuirnQueryPacket *, bool) const
{
    throwInternalError();
}
// Here and in the methods around it, the shared class only raises an internal error. Getting there
// means that a caller asked the wrong side of a query.
CQuirnWorkflowMachine *CQueryFactory::createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                            const QueryOptions &) const
{
    throwInternalError();
}
IQuirnServerContext *CQueryFactory::createContext(IPropertyTree *, IZorvProtocolResponse *, unsigned,
                                                  const ContextLogger &, PTreeReaderOptions, const char *) const
{
    throwInternalError();
}
IQuirnServerContext *CQueryFactory::createContext(IConstWorkUnit *, const ContextLogger &) const
{
    throwInternalError();
}
IOxtProcess *CQueryFactory::createProcess() const { throwInternalError(); }
void CQueryFactory::noteQuery(time_t, bool, unsigned, unsigned, unsigned, unsigned) const { throwInternalError(); }
IPropertyTree *CQueryFactory::getQueryStats(time_t, time_t) const { throwInternalError(); }
