#pragma once

#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/activitynode.h"
#include "kzn/kznplan/optionchanges.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznquery/oncecontext.h"
#include "kzn/kznstate/package.h"
#include "platform/observe/statistics.h"
#include "platform/observe/termination.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <forward_list>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class CQueryFactory;

/// The files that the graphs of a query read, and the libraries that they call.
struct UsedFiles
{
    std::vector<Linked<const IResolvedFile>> all;
    std::map<std::string, Linked<CQueryFactory>> libraries; // by the names in the calls
    bool areDynamic = false;                                // each run finds its files itself, and `all` is empty
    bool doAgentsNeedLibraries = false;
    /// The hash of their versions, if the hash of the query does not include them. Otherwise 0.
    hash64_t otherLibraries = 0;
    hash64_t code = 0;                      // see IQueryFactory::hashCode
    std::map<std::string, hash64_t> inputs; // by graph; see IQueryFactory::hashInputs
    hash64_t versionOf(hash64_t query) const { return query ^ otherLibraries; }
    UsedFiles ofAgents() const
    {
        UsedFiles own = *this;
        if (!doAgentsNeedLibraries) {
            own.libraries.clear();
            own.otherLibraries = 0;
        }
        return own;
    }
};

/// What a query is made from.
struct QuerySource
{
    const char *id;
    const IQueryDll *dll; // null: the query has no graphs
    const IQuirnPackage &package;
    hash64_t hash;
    unsigned channel; // 0: the server
    bool isDynamic;
    const IPropertyTree *stateInfo = nullptr; // its entry in the query set, if it has one
    const UsedFiles *files = nullptr;         // the files from which its hash was computed
    ISharedOnceContext *onceContext = nullptr;
};

/// The common part of the server's and the agents' side of a query. A query is loaded once, by the first thread that
/// asks for it. After that, all of its runs read it without locks. If something fails to load, the query is suspended,
/// and stays so for good.
class CQueryFactory : public CInterfaceOf<IQueryFactory, SharedRefCount>, public IResourceContext
{
public:
    ~CQueryFactory() override;

    // ---- Loading

    // These return the existing query of that version and channel. A query does not count if its files have changed,
    // though the hash may not show that. The same holds for its libraries. With `retryFailed`, a query that failed to
    // load, or is older than a change of the process's options, does not count either. They return new references. The
    // caller has to call `init`.
    static CQueryFactory *findCached(hash64_t version, unsigned channel, bool retryFailed); // may return null
    static CQueryFactory *obtain(hash64_t version, unsigned channel, bool retryFailed,
                                 const std::function<CQueryFactory *()> &make);
    /// Returns null if the query is not loaded. Agents are found by the hash of the query, and servers by its version.
    static CQueryFactory *findLoaded(hash64_t hash, unsigned channel);

    /// Returns the 64 bits that identify the query on every node. They depend on its library, its files, the versions
    /// of the libraries that it calls, its name and its entry in the query set. Appends the files that it resolved:
    /// while these references exist, the files are found again at once.
    static hash64_t getQueryHash(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                 const IPropertyTree *stateInfo, UsedFiles &files, bool isDynamic,
                                 const LibraryFinder &findLibrary);

    /// Loads the query, unless that was done. If another thread is loading it, waits for that thread, and throws its
    /// failure here, too.
    void init();
    bool hasUsers() const { return numUsers; }

    // ---- IQueryFactory

    IQuirnAgentContext *createAgentContext(const AgentContextLogger &, IQuirnQueryPacket *, bool) const override;
    IActivityGraph *lookupGraph(IQuirnAgentContext *ctx, const char *name, IProbeManager *probeManager,
                                IQuirnServerActivity *parentActivity) const override;
    IAgentActivityFactory *getAgentActivityFactory(unsigned activityId) const override;
    IQuirnServerActivityFactory *getQuirnServerActivityFactory(unsigned activityId) const override;
    hash64_t queryHash() const override { return hashValue; }
    hash64_t queryVersion() const override { return files.versionOf(hashValue); }
    void countUsers(int change) const override { numUsers += unsigned(change); }
    void addHashes(std::set<hash64_t> &out) const override;
    const char *queryQueryName() const override { return id.get(); }
    const char *queryErrorMessage() const override { return errorMessage.load(std::memory_order_acquire); }
    void setLoadFailed(const char *text) const override;
    bool loadFailed() const override { return isLoadFailed; }
    bool suspended() const override { return isSuspended; }
    void resetQueryTimings() override;
    const QueryOptions &queryOptions() const override { return options; }
    ActivityArray *lookupGraphActivities(const char *name) const override { return graphMap.getValue(name); }
    bool isQueryLibrary() const override { return libraryInterfaceHash != 0; }
    unsigned getQueryLibraryInterfaceHash() const override { return libraryInterfaceHash; }
    unsigned queryChannel() const override { return channelNo; }
    ILoadedDllEntry *queryDll() const override;
    IOxtProcess *createProcess() const override;
    IConstWorkUnit *queryWorkUnit() const override;
    ISharedOnceContext *querySharedOnceContext() const override { return sharedOnceContext.get(); }
    IDeserializedResultStore &queryOnceResultStore() const override;
    IPropertyTree &queryOnceContext(const IQuirnContextLogger &logctx) const override;
    const IQuirnPackage &queryPackage() const override { return *package; }
    void getActivityMetrics(StringBuffer &reply) const override;
    void gatherStats(IConstWorkUnit *statsWu, const char *graphName, int channel, bool reset) const override;
    void mergeStats(const CRuntimeStatisticCollection &from) const override { stats.merge(from); }
    void noteStatistic(StatisticKind kind, uint64_t value) const override
    {
        stats.change([=](CRuntimeStatisticCollection &all) { all.add(kind, value); });
    }
    IPropertyTree *cloneQueryXGMML() const override;
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                 const QueryOptions &) const override;
    char *getEnv(const char *name, const char *defaultValue) const override;
    IQuirnServerContext *createContext(IPropertyTree *, IZorvProtocolResponse *, unsigned, const ContextLogger &,
                                       PTreeReaderOptions, const char *) const override;
    IQuirnServerContext *createContext(IConstWorkUnit *, const ContextLogger &) const override;
    void noteQuery(time_t, bool, unsigned, unsigned, unsigned, unsigned) const override;
    IPropertyTree *getQueryStats(time_t, time_t) const override;
    void getGraphNames(StringArray &ret) const override;
    IQueryFactory *lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash) const override;
    void getQueryInfo(StringBuffer &reply, bool full, const IArrayOf<IQueryFactory> *agentQueries,
                      const IQuirnContextLogger &logctx) const override;
    bool isDynamic() const override { return dynamic; }
    bool areFilesDynamic() const override { return dynamic || files.areDynamic; }
    unsigned getTimeActResetLastLogged() const override { return timeActResetLastLogged; }
    void setTimeActResetLastLogged(unsigned tick) const override { timeActResetLastLogged = tick; }
    bool changesAnything() const override;
    bool hasReplacedFiles() const override;
    void checkSuspended() const override;
    const IResolvedFile *findFile(const char *name) const override;
    std::string findFault() const override;
    std::optional<std::string> tryFiles() const override;
    void onTermination(TerminationCallbackInfo *taken) const override;
    void preloadOnce(unsigned patienceMs) const override;
    MissingValues findMissingValues() const override;
    hash64_t hashCode() const override { return files.code ? files.code + 2 * optionChanges : 0; }
    hash64_t hashInputs(const char *graph) const override
    {
        auto found = files.inputs.find(graph);
        return found == files.inputs.end() ? 0 : found->second;
    }
    bool isShared() const override { return IsShared(); }

    const char *loadResource(unsigned resourceId) override;

protected:
    explicit CQueryFactory(const QuerySource &source);
    void beforeDispose() override;
    bool isOnlyChecked() const { return id.isEmpty(); } // nobody serves it, and the caller reports the result

    // ---- Activity factories from the graphs of the workunit

    [[nodiscard]] virtual ActivityArray *loadGraph(const IPropertyTree &graph) = 0; // new reference
    ActivityArray *createGraphArray(const IPropertyTree &graph) const;
    /// Loads a child query of a server or agent activity. Its activities always run where the parent does.
    ActivityArray *loadChildGraph(const IPropertyTree &graph);
    void loadSubgraph(const IPropertyTree &node, ActivityArray &activities);
    void loadNode(const IPropertyTree &node, unsigned subgraphId, ActivityArray &activities);
    /// Adds the edges between subgraphs, which are all dependencies.
    void addDependencies(const IPropertyTree &graph, ActivityArray &activities);

    /// Returns what the activity's factory is made from. While the query is suspended, only placeholders without a
    /// helper are made.
    ActivityNode describeNode(const IPropertyTree &tree, unsigned subgraphId, VundActivityKind kind);
    /// Has to be called before the activities of a child query are described.
    void noteChildQuery(unsigned parentId, unsigned childId);
    /// Returns the function that makes the activity's helpers. It was checked that this function makes helpers of that
    /// kind.
    HelperFactory findHelper(unsigned activityId, VundActivityKind kind) const;
    void addActivity(IActivityFactory *taken, ActivityArray &activities);

    const Linked<const IQueryDll> dll; // the first member, because all others may hold objects that the library
                                       // contains
    const Linked<const IQuirnPackage> package;
    const Linked<const IPropertyTree> stateInfo;        // may be null
    const Linked<ISharedOnceContext> sharedOnceContext; // of the server's side; null if the query has no such values
    MapStringToMyClass<ActivityArray> graphMap;
    CopyMapToMyClass<unsigned, IActivityFactory> allActivities; // of all graphs, including child queries

private:
    std::map<unsigned, Linked<IOutputMetaData>> extractFormats; // the format of the rows that each child query gets

    struct Dependency;

    ISharedOnceContext &needOnceContext() const; // throws if there is none
    bool isUsable(bool retryFailed) const;
    uint64_t activeKey() const;
    void load();
    static bool isCompiledForQuirn(const IConstWorkUnit &workunit);
    void loadGraphs(IConstWorkUnit &workunit);
    void suspend(const IException *reason); // also writes the reason to the log
    IActivityFactory *createActivityFactory(VundActivityKind kind, unsigned subgraphId, const IPropertyTree &node);
    /// Adds an edge within `activities` that leads to the activity at `targetIdx`.
    void addEdge(const IPropertyTree &edge, unsigned targetIdx, ActivityArray &activities) const;
    void addDependency(const Dependency &dependency, ActivityArray &activities) const;
    static bool doAddDependency(const Dependency &dependency, ActivityArray &activities);
    void gatherOneGraphStats(IConstWorkUnit &statsWu, const char *graphName, int channel, bool reset) const;

    const StringAttr id;
    const hash64_t hashValue;
    const unsigned channelNo;
    const bool dynamic;
    const UsedFiles files;
    const unsigned optionChanges = countOptionChanges(); // counted before the options are read
    QueryOptions options;
    unsigned libraryInterfaceHash = 0;
    bool hasEffects = false; // besides its reply, apart from those of the libraries that it calls

    mutable Mutex errorCrit; // guards changes of the members that say whether it is suspended
    mutable std::forward_list<std::string>
        allMessages GUARDED_BY(errorCrit); // latest first. Readers may still hold older ones
    mutable std::atomic<const char *> errorMessage{""};
    mutable std::atomic<bool> isSuspended{false};
    mutable std::atomic<bool> isLoadFailed{false};

    mutable std::atomic<unsigned> numUsers{0};
    mutable std::atomic<unsigned> timeActResetLastLogged{0};
    mutable SharedStatistics stats; // over all runs; on the server, without those of the activities
    std::once_flag started;
    Owned<IException> loadException;

    mutable BriefMutex callbacksCrit;
    mutable IArrayOf<TerminationCallbackInfo>
        callbacks GUARDED_BY(callbacksCrit); // released, and thereby called, before the library is unloaded
};

/// Returns whether the query has values that it computes once for all of its runs.
bool hasOnceSection(const IQueryDll &dll);

/// Returns whether activities of the kind can have effects besides the rows that they return. They may also get these
/// rows from somewhere else than the files of the query.
bool changesAnything(VundActivityKind kind);

/// Returns a new reference to the server's side of the query. The caller has to call `init`.
[[nodiscard]] CQueryFactory *obtainServerQuery(QuerySource source, bool retryFailed);
