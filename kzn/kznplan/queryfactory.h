#pragma once

#include "platform/core/containers.h"
#include "platform/core/types.h"
#include "platform/tree/tree.h"

#include <ctime>
#include <functional>
#include <optional>
#include <set>
#include <string>

class ActivityArray;
class AgentContextLogger;
class CQuirnWorkflowMachine;
class CRuntimeStatisticCollection;
class ContextLogger;
class IActivityGraph;
class IAgentActivityFactory;
class IConstWorkUnit;
class IDeserializedResultStore;
class ILoadedDllEntry;
class IProbeManager;
class IQueryDll;
class IQuirnAgentContext;
class IQuirnContextLogger;
class IQuirnPackage;
class IQuirnQueryPacket;
class IQuirnServerActivity;
class IQuirnServerActivityFactory;
class IQuirnServerContext;
class IResolvedFile;
class ISharedOnceContext;
class IZorvProtocolResponse;
class SentNames;
class TerminationCallbackInfo;
struct IOxtProcess;
struct QueryOptions;
enum StatisticKind : uint16_t;

/// Why a query lacks the values that all of its runs share.
struct MissingValues
{
    std::string reason;     // empty: nothing is missing
    bool hasFailed = false; // whether an attempt to compute them has failed
    bool isGivenUp = false; // whether there is no other attempt at present
};

/// One loaded query, on the server or on one channel of the agents. All of its runs share it. An operation that its
/// side does not offer raises an internal error.
class IQueryFactory : public IInterface
{
public:
    virtual IQuirnAgentContext *createAgentContext(const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                                   bool hasChildren) const = 0;
    /// Returns a new graph. The caller has to call onCreate. For an unknown name, an assertion fails.
    virtual IActivityGraph *lookupGraph(IQuirnAgentContext *ctx, const char *name, IProbeManager *probeManager,
                                        IQuirnServerActivity *parentActivity) const = 0;
    // Returns a new reference, or null if this side has no activity of that id.
    [[nodiscard]] virtual IAgentActivityFactory *getAgentActivityFactory(unsigned id) const = 0;
    virtual IQuirnServerActivityFactory *getQuirnServerActivityFactory(unsigned id) const = 0;
    virtual hash64_t queryHash() const = 0; // identifies the query on every node; packets name it
    /// Returns the same, or another hash that also depends on the libraries that only the server's side calls.
    virtual hash64_t queryVersion() const { return queryHash(); }
    virtual void countUsers(int /*change*/) const {} // see QueryUse
    /// Adds the hashes of all queries for which agents are asked: of this one, and of the libraries that it calls.
    virtual void addHashes(std::set<hash64_t> &out) const { out.insert(queryHash()); }
    virtual const char *queryQueryName() const = 0;
    virtual const char *queryErrorMessage() const = 0;      // why the query is suspended; valid as long as the factory
    virtual void setLoadFailed(const char *text) const = 0; // suspends the query for good
    virtual bool loadFailed() const = 0;
    virtual bool suspended() const = 0;
    virtual void resetQueryTimings() = 0;
    virtual const QueryOptions &queryOptions() const = 0;
    virtual ActivityArray *lookupGraphActivities(const char *name) const = 0; // borrowed or null
    virtual bool isQueryLibrary() const = 0;
    virtual unsigned getQueryLibraryInterfaceHash() const = 0; // 0: it is not a library
    virtual unsigned queryChannel() const = 0;                 // 0 on the server
    virtual ILoadedDllEntry *queryDll() const = 0;
    virtual IOxtProcess *createProcess() const = 0; // new: the query's code, for one run
    virtual IConstWorkUnit *queryWorkUnit() const = 0;
    virtual ISharedOnceContext *querySharedOnceContext() const = 0; // null if the query has no such values
    virtual IDeserializedResultStore &queryOnceResultStore() const = 0;
    virtual IPropertyTree &queryOnceContext(const IQuirnContextLogger &logctx) const = 0;
    virtual const IQuirnPackage &queryPackage() const = 0;
    virtual void getActivityMetrics(StringBuffer &reply) const = 0;
    /// If `graphName` is null, gathers the statistics of all graphs and of the query itself. Channel -1 is the server.
    virtual void gatherStats(IConstWorkUnit *statsWu, const char *graphName, int channel, bool reset) const = 0;
    // these two add to the statistics of all runs
    virtual void mergeStats(const CRuntimeStatisticCollection &from) const = 0;
    virtual void noteStatistic(StatisticKind kind, uint64_t value) const = 0;
    virtual IPropertyTree *cloneQueryXGMML() const = 0;
    virtual CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *wu, bool isOnce,
                                                         const IQuirnContextLogger &logctx,
                                                         // null: the query has no workflow
                                                         const QueryOptions &options) const = 0;
    // the caller has to free the result
    virtual char *getEnv(const char *name, const char *defaultValue) const = 0;
    virtual IQuirnServerContext *createContext(IPropertyTree *request, IZorvProtocolResponse *protocol, unsigned flags,
                                               const ContextLogger &logctx, PTreeReaderOptions xmlReadFlags,
                                               const char *querySetName) const = 0;
    virtual IQuirnServerContext *createContext(IConstWorkUnit *wu, const ContextLogger &logctx) const = 0;
    virtual void noteQuery(time_t startTime, bool failed, unsigned elapsedMs, unsigned memused, unsigned agentsReplyLen,
                           unsigned bytesOut) const = 0;
    virtual IPropertyTree *getQueryStats(time_t from, time_t to) const = 0;
    virtual void getGraphNames(StringArray &ret) const = 0;
    /// Returns a new reference to a library that this query calls, as it was when this version was loaded. Throws 1456
    /// if there was none.
    [[nodiscard]] virtual IQueryFactory *lookupLibrary(const char *libraryName,
                                                       unsigned expectedInterfaceHash) const = 0;
    virtual void getQueryInfo(StringBuffer &reply, bool full, const IArrayOf<IQueryFactory> *agentQueries,
                              const IQuirnContextLogger &logctx) const = 0;
    virtual bool isDynamic() const = 0;                          // it belongs to one workunit
    virtual bool areFilesDynamic() const { return isDynamic(); } // each run finds its files itself
    // When a run was last allowed to log errors of starts and stops, as an msTick.
    virtual unsigned getTimeActResetLastLogged() const = 0;
    virtual void setTimeActResetLastLogged(unsigned tick) const = 0;
    virtual SentNames *querySentNames() const { return nullptr; } // null: nobody looks at them
    virtual bool changesAnything() const = 0;  // has effects besides its reply, so it must not run twice
    virtual bool hasReplacedFiles() const = 0; // it still has them open, but could not load them again
    virtual void checkSuspended() const = 0;   // throws 1402 if the query is suspended
    /// Returns the version of a file of the catalogue or of this machine that this query, or a library that it calls,
    /// reads by a fixed name: a new reference, or null.
    [[nodiscard]] virtual const IResolvedFile *findFile(const char * /*name*/) const { return nullptr; }
    virtual std::string findFault() const = 0; // that of one of its files: see IResolvedFile
    /// Opens the files of the catalogue that the query reads by fixed names. Returns why one of them cannot be opened,
    /// an empty text if all can, or nothing if it reads none.
    virtual std::optional<std::string> tryFiles() const { return {}; }
    virtual void onTermination(TerminationCallbackInfo *taken) const = 0;
    /// Has the values computed that all runs share, if the query has any, and waits for them for that time. Does
    /// nothing if the first run is to do that. A failure suspends the query.
    virtual void preloadOnce(unsigned patienceMs) const = 0;
    virtual MissingValues findMissingValues() const = 0;
    /// If two versions of a query have the same code, and a graph has the same inputs in both, it also has the same
    /// results. 0: this is not known.
    virtual hash64_t hashCode() const { return 0; }
    virtual hash64_t hashInputs(const char * /*graph*/) const { return 0; }
    virtual bool isShared() const = 0; // whether anyone besides the caller has a reference
};

/// Finds the libraries that a query calls while the query is loaded. Returns a new reference. Throws if there is none
/// that fits.
using LibraryFinder = std::function<IQueryFactory *(const char *name, unsigned interfaceHash)>;

/// These return new references. If a query of the same hash is loaded already, they return it. `dll` is taken over and
/// may be null. If its library fails to load, the error is thrown, while a graph that fails suspends the query. Without
/// `findLibrary`, a query is only checked, and cannot call libraries.
IQueryFactory *createServerQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                        const IPropertyTree *stateInfo, bool isDynamic, bool forceRetry,
                                        const LibraryFinder &findLibrary = {});
IQueryFactory *createAgentQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                       unsigned channel, const IPropertyTree *stateInfo, bool isDynamic,
                                       bool forceRetry, const LibraryFinder &findLibrary = {});
/// Makes the query of a workunit that runs ad hoc. `dll` is borrowed; null: the library that the workunit names.
/// Returns null if there is none.
IQueryFactory *createServerQueryFactoryFromWu(IConstWorkUnit *wu, const IQueryDll *dll);
IQueryFactory *createAgentQueryFactoryFromWu(IConstWorkUnit *wu, unsigned channel);
/// Returns the hashes for which agents may be asked: by what is served now, and by runs that began earlier.
std::set<hash64_t> getHashesInUse();
/// Returns null if the query is not loaded.
IQueryFactory *getQueryFactory(hash64_t hashValue, unsigned channel);
/// Waits until no run computes shared values any more. When the node stops, these runs end early.
void awaitOnceRuns();
