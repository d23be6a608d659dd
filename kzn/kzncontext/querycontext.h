#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kzncontext/resultstore.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/queryfactory.h"
#include "platform/core/clock.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/timers.h"
#include "platform/runtime/allocator.h"
#include "platform/threads/lock.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <atomic>
#include <set>
#include <string>

class ProcessInfo;

/// One run of one query. The variants for clients, workunits and agents say where files and results are. Whatever an
/// operation cannot give here raises an internal error, and a variant may replace it.
///
/// Locks: contextCrit may be held when abortLock is taken, never the other way round.
class CQuirnContextBase : public CInterface,
                          public LogsThrough<IQuirnAgentContext>,
                          public ICodeContext,
                          public quirnmem::ITimeLimiter,
                          public IRowAllocatorMetaActIdCacheCallback
{
public:
    COUNT_THROUGH(CInterface)

    /// Both are borrowed and outlive the context.
    CQuirnContextBase(const IQueryFactory *factory, const IQuirnContextLogger &logctx);
    ~CQuirnContextBase() override;

    // IQuirnAgentContext. Not here: resolveLFN, createWriteHandler, onFileCallback, queryServerContext;
    // queryDebugContext, updateWorkUnit and getRowAllocatorEx are among the operations of ICodeContext below
    ICodeContext *queryCodeContext() override { return this; }
    void checkAbort() override;
    void notifyAbort(IException *e) override;
    void notifyException(IException *e) override;
    void throwPendingException() override;
    IException *getReasonToEnd() override;
    IActivityGraph *queryChildGraph(unsigned id) override;
    void noteChildGraph(unsigned id, IActivityGraph *childGraph) override;
    quirnmem::IRowManager &queryRowManager() override { return *rowManager; }
    const QueryOptions &queryOptions() const override { return options; }
    uint64_t queryElapsedCycles() const override;
    void addAgentsReplyLen(unsigned len, unsigned duplicates, unsigned resends) override;
    const char *queryAuthToken() const override { return authToken.text(); }
    IActivityGraph *getLibraryGraph(const LibraryCallFactoryExtra &extra,
                                    IQuirnServerActivity *parentActivity) override;
    IProbeManager *queryProbeManager() const override { return probeManager.get(); }
    void printResults(IXmlWriter *output, const char *name, unsigned sequence) override;
    void setWUState(WUState state) override;
    bool checkWuAborted() override;
    IConstWorkUnit *queryWorkUnit() const override { return workUnit.get(); }
    IWorkUnitRowReader *getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence,
                                             IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                             bool isGrouped) override;
    unsigned checkInterval() const override;
    void noteLibrary(IQueryFactory *library) override;

    // IQuirnContextLogger: the rest is the request's
    void CTXLOGva(const LogMsgCategory &cat, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0);
    StringBuffer &getLogPrefix(StringBuffer &out) const override; // with the query's name
    void recordStatistics(IStatisticGatherer &gatherer) const override
    {
        globalStats.recordStatistics(gatherer, false);
    }
    bool collectingDetailedStatistics() const override { return workUnit || statsWu; }

    // ICodeContext
#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result name parameters constness override;
#include "platform/runtime/codecontextops.h"

    IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *cache, IOutputMetaData *meta, unsigned activityId,
                                         unsigned cacheId, unsigned heapFlags) const override;

protected:
    const IQuirnContextLogger &target() const override { return logctx; }
    virtual void checkLimits();                               // throws when the time is up or the workunit is to end
    void noteDebugState(DebugState state, const void *extra); // see IDebuggableContext::checkBreakpoint
    /// Before a graph of the query starts.
    virtual void beginGraph();
    /// Ends the running graph: statistics, reset, release. The three values are those of its start.
    virtual void endGraph(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp, uint64_t startCycles,
                          bool aborting);
    /// A stored dataset that the client sends as it is read. New.
    [[nodiscard]] virtual IWorkUnitRowReader *createStreamedRawRowReader(IEngineRowAllocator *rowAllocator,
                                                                         bool isGrouped, const char *id);
    void cleanupGraphs();
    /// "Query was aborted", or why it was.
    [[noreturn]] void throwAborted();
    [[nodiscard]] IWorkUnit *lockStatsTarget() const; // new: what takes the statistics of the run, or null
    // All check for aborts
    IPropertyTree &useContext(unsigned sequence) NEEDS_LOCK(contextCrit);
    /// The tree for reading one value of it.
    IPropertyTree &useValue(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    struct ValuePlace
    {
        const IPropertyTree &tree;
        const char *path;
    };
    ValuePlace useScalar(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    /// Null when there is none.
    Owned<const IPropertyTree> getDataset(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    IDeserializedResultStore &useResultStore(unsigned sequence);

    // Of a stored value
    bool isClients(const char *name, unsigned sequence) const NEEDS_LOCK(contextCrit);
    int deserializedId(const IPropertyTree &element, const char *name, unsigned sequence) const NEEDS_LOCK(contextCrit);

    // What holds rows stands behind what owns their memory, so that it is released first
    const IQueryFactory *const factory;
    const IQuirnContextLogger &logctx;
    Owned<IRowAllocatorMetaActIdCache> allocatorMetaCache;
    Owned<quirnmem::IRowManager> rowManager;
    QueryOptions options; // changed by the variants before the run starts

    Owned<IDebuggableContext> debugContext; // null unless debugged
    Owned<IProbeManager> probeManager;      // of the running graph; null unless debugged
    Owned<IWUGraphStats> graphStats;        // of the running graph
    Owned<IConstWorkUnit> workUnit;         // null for requests
    Owned<IConstWorkUnit> statsWu;          // receives statistics alone
    IArrayOf<IQueryFactory> loadedLibraries;
    MapToMyClass<unsigned, IActivityGraph> childGraphs;  // of the running graph; filled before it runs
    IArrayOf<IActivityGraph> endedGraphs;                // of a parallel workflow, whose threads may still look at them
    Owned<IActivityGraph> graph;                         // the running one
    std::atomic<IActivityGraph *> runningGraph{nullptr}; // the same for other threads
    BriefMutex graphTurn;                                // the items of a parallel workflow run their graphs in turn
    StringBuffer authToken;

    const uint64_t startCycles;
    const uint64_t cyclesPerMs;
    std::atomic<uint64_t> lastLimitCheck;      // cycles
    std::atomic<unsigned> lastWuAbortCheck{0}; // ms since the start
    std::atomic<unsigned> totAgentsReplyLen{0}, totAgentsDuplicates{0}, totAgentsResends{0};

    CriticalSection abortLock; // changes of `aborted` and lastWuAbortCheck too
    bool exceptionLogged GUARDED_BY(abortLock) = false;
    std::atomic<bool> aborted{false};
    bool hasAborted = false;                            // the latest graph
    Linked<IException> exception GUARDED_BY(abortLock); // pending
    std::atomic<bool> hadException{false};              // there is or was one: the lock is left alone until then

    CriticalSection contextCrit;
    Owned<IPropertyTree> context GUARDED_BY(contextCrit), persists GUARDED_BY(contextCrit),
        temporaries GUARDED_BY(contextCrit), rereadResults GUARDED_BY(contextCrit);
    IPropertyTree *onceValues GUARDED_BY(contextCrit) = nullptr; // the query's; null until this run needs them
    /// Names in `context` whose value is this run's, not its client's.
    std::set<std::string> ownStoredValues GUARDED_BY(contextCrit);
    unsigned valueReads GUARDED_BY(contextCrit) = 0;
    PTreeReaderOptions xmlStoredDatasetReadFlags = ptr_none;
    Owned<IDeserializedResultStore> deserializedResultStore GUARDED_BY(contextCrit);

    mutable CRuntimeStatisticCollection globalStats; // of the run itself: the named sections of generated code
    SectionTimers functionTimers;

private:
    class StoredValue;
    void extractRaw(unsigned &len, void *&data, const IPropertyTree *element, const char *name, unsigned sequence,
                    IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, bool isDataset) NEEDS_LOCK(contextCrit);
    IWorkUnitRowReader *createReaderOfWorkUnit(const char *wuid, const char *name, unsigned sequence,
                                               IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                               bool isGrouped);
    IWorkUnitRowReader *createReaderOf(const IPropertyTree &element, const char *name, unsigned sequence,
                                       IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                       bool isGrouped) NEEDS_LOCK(contextCrit);
    void startGraph(const char *name);
    void writeGraphStatistics(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp, uint64_t startCycles);
    void releaseGraph();
    void forgetFailure();
    void setException(IException *e) NEEDS_LOCK(abortLock); // links; may be null
};
