#pragma once

#include "platform/core/containers.h"
#include "platform/core/types.h"
#include "platform/tree/tree.h"

#include <ctime>
#include <functional>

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
class ISharedOnceContext;
class IZorvProtocolResponse;
class TerminationCallbackInfo;
struct IOxtProcess;
struct QueryOptions;

/// One loaded query, on the server or on one channel of the agents, shared by all of its runs. An operation that its
/// side does not offer raises an internal error.
class IQueryFactory : public IInterface
{
public:
    virtual IQuirnAgentContext *createAgentContext(const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                                   bool hasChildren) const = 0;
    /// New; its onCreate is the caller's. An unknown name is an assertion failure.
    virtual IActivityGraph *lookupGraph(IQuirnAgentContext *ctx, const char *name, IProbeManager *probeManager,
                                        IQuirnServerActivity *parentActivity) const = 0;
    // New reference; null when there is none of that id on this side
    [[nodiscard]] virtual IAgentActivityFactory *getAgentActivityFactory(unsigned id) const = 0;
    virtual IQuirnServerActivityFactory *getQuirnServerActivityFactory(unsigned id) const = 0;
    virtual hash64_t queryHash() const = 0;
    virtual const char *queryQueryName() const = 0;
    virtual const char *queryErrorMessage() const = 0; // why it is suspended; valid as long as the factory
    virtual void setLoadFailed(const char *text) = 0;  // suspends it for good
    virtual bool loadFailed() const = 0;
    virtual bool suspended() const = 0;
    virtual void resetQueryTimings() = 0;
    virtual const QueryOptions &queryOptions() const = 0;
    virtual ActivityArray *lookupGraphActivities(const char *name) const = 0; // borrowed or null
    virtual bool isQueryLibrary() const = 0;
    virtual unsigned getQueryLibraryInterfaceHash() const = 0; // 0: it is none
    virtual unsigned queryChannel() const = 0;                 // 0 on the server
    virtual ILoadedDllEntry *queryDll() const = 0;
    virtual IOxtProcess *createProcess() const = 0; // new: the query's own code, for one run
    virtual IConstWorkUnit *queryWorkUnit() const = 0;
    virtual ISharedOnceContext *querySharedOnceContext() const = 0; // null without such values
    virtual IDeserializedResultStore &queryOnceResultStore() const = 0;
    virtual IPropertyTree &queryOnceContext(const IQuirnContextLogger &logctx) const = 0;
    virtual const IQuirnPackage &queryPackage() const = 0;
    virtual void getActivityMetrics(StringBuffer &reply) const = 0;
    /// Null name: all graphs, and the query's own. Channel -1: the server.
    virtual void gatherStats(IConstWorkUnit *statsWu, const char *graphName, int channel, bool reset) const = 0;
    virtual void mergeStats(const CRuntimeStatisticCollection &from) const = 0;
    virtual IPropertyTree *cloneQueryXGMML() const = 0;
    virtual CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *wu, bool isOnce,
                                                         const IQuirnContextLogger &logctx,
                                                         const QueryOptions &options) const = 0; // null: no workflow
    virtual char *getEnv(const char *name, const char *defaultValue) const = 0;                  // caller frees
    virtual IQuirnServerContext *createContext(IPropertyTree *request, IZorvProtocolResponse *protocol, unsigned flags,
                                               const ContextLogger &logctx, PTreeReaderOptions xmlReadFlags,
                                               const char *querySetName) const = 0;
    virtual IQuirnServerContext *createContext(IConstWorkUnit *wu, const ContextLogger &logctx) const = 0;
    virtual void noteQuery(time_t startTime, bool failed, unsigned elapsedMs, unsigned memused, unsigned agentsReplyLen,
                           unsigned bytesOut) const = 0;
    virtual IPropertyTree *getQueryStats(time_t from, time_t to) const = 0;
    virtual void getGraphNames(StringArray &ret) const = 0;
    [[nodiscard]] virtual IQueryFactory *
    lookupLibrary(const char *libraryName, unsigned expectedInterfaceHash,
                  const IQuirnContextLogger &logctx) const = 0; // new reference, 1456 when none
    virtual void getQueryInfo(StringBuffer &reply, bool full, const IArrayOf<IQueryFactory> *agentQueries,
                              const IQuirnContextLogger &logctx) const = 0;
    virtual bool isDynamic() const = 0; // files are resolved by each run
    // When a run last was allowed to log errors of starts and stops, by msTick
    virtual unsigned getTimeActResetLastLogged() const = 0;
    virtual void setTimeActResetLastLogged(unsigned tick) const = 0;
    virtual bool changesAnything() const = 0; // beside its reply, so that nobody may run it twice
    virtual void checkSuspended() const = 0;  // 1402
    virtual void onTermination(TerminationCallbackInfo *taken) const = 0;
    virtual void preloadOnce() = 0; // a failure suspends the query
};

/// New references. A query of the same hash that is loaded already is returned again. `dll` is taken over and may be
/// null; a failed load of its library is thrown, a failed graph suspends the query.
IQueryFactory *createServerQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                        const IPropertyTree *stateInfo, bool isDynamic, bool forceRetry);
IQueryFactory *createAgentQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                       unsigned channel, const IPropertyTree *stateInfo, bool isDynamic,
                                       bool forceRetry);
/// Of a workunit that is run ad hoc. `dll` is borrowed; null: the library that the workunit names. Null when none.
IQueryFactory *createServerQueryFactoryFromWu(IConstWorkUnit *wu, const IQueryDll *dll);
IQueryFactory *createAgentQueryFactoryFromWu(IConstWorkUnit *wu, unsigned channel);
/// Those that servers' queries have, while anybody holds them: configurations, and runs that began before. Not of
/// workunits.
void forEachVersionInUse(const std::function<void(hash64_t version)> &visit);
/// Null while it is not loaded.
IQueryFactory *getQueryFactory(hash64_t hashValue, unsigned channel);
