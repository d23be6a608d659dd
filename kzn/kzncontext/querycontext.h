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

/// One run of one query. The derived classes for clients, workunits and agents know where files and results are. An
/// operation that this class cannot offer raises an internal error, and a derived class may replace it.
///
/// Locks: contextCrit may be held when abortLock is taken, but never the other way round.
class CQuirnContextBase : public CInterface,
                          public LogsThrough<IQuirnAgentContext>,
                          public ICodeContext,
                          public quirnmem::ITimeLimiter,
                          public IRowAllocatorMetaActIdCacheCallback
{
public:
    COUNT_THROUGH(CInterface)

    /// Both are borrowed, and have to outlive the context.
    CQuirnContextBase(const IQueryFactory *factory, const IQuirnContextLogger &logctx);
    ~CQuirnContextBase() override;

    // IQuirnAgentContext. The derived classes define resolveLFN, createWriteHandler, onFileCallback and
    // queryServerContext. queryDebugContext, updateWorkUnit and getRowAllocatorEx are among the operations of
    // ICodeContext below.
    ICodeContext *queryCodeContext() override { return this; }
    void checkAbort() override;
    void notifyAbort(IException *e) override;
    void notifyException(IException *e) override;
    void throwPendingException() override;
    IException *getReasonToEnd() override;
    IActivityGraph *queryChildGraph(unsigned id) override;
    void noteChildGraph(unsigned id, IActivityGraph *childGraph) override;
    quirnmem::IRowManager &queryRowManager() override { return useRowManager(); }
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

    // IQuirnContextLogger. All other functions are those of the request's logger.
    void CTXLOGva(const LogMsgCategory &cat, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0);
    StringBuffer &getLogPrefix(StringBuffer &out) const override; // includes the query's name
    void recordStatistics(IStatisticGatherer &gatherer) const override { globalStats.recordStatistics(gatherer); }
    bool collectingDetailedStatistics() const override { return workUnit || statsWu; }

    // ICodeContext
#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result name parameters constness override;
#include "platform/runtime/codecontextops.h"

    IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *cache, IOutputMetaData *meta, unsigned activityId,
                                         unsigned cacheId, unsigned heapFlags) const override;

protected:
    const IQuirnContextLogger &target() const override { return logctx; }
    /// The first call creates the run's row memory. Many lookups need none.
    quirnmem::IRowManager &useRowManager() const
    {
        quirnmem::IRowManager *known = usedRowManager.load(std::memory_order_acquire);
        return known ? *known : openRowMemory();
    }
    virtual void checkLimits();                               // throws if the time is up or the workunit has to end
    void noteDebugState(DebugState state, const void *extra); // see IDebuggableContext::checkBreakpoint
    /// Called before a graph of the query starts.
    virtual void beginGraph();
    /// Ends the running graph: writes its statistics, resets it, and releases it. The three values are from its start.
    virtual void endGraph(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp, uint64_t startCycles,
                          bool aborting);
    /// Throws if the client may not send these rows, which are in their stored form.
    virtual void checkClientsRows(IOutputMetaData &, bool /*isGrouped*/, std::string_view) {}
    /// Returns a new reader of a stored dataset that the client sends while it is read.
    [[nodiscard]] virtual IWorkUnitRowReader *createStreamedRawRowReader(IEngineRowAllocator *rowAllocator,
                                                                         bool isGrouped, const char *id);
    void releaseGraph();
    /// Throws "Query was aborted", or the reason for the abort.
    [[noreturn]] void throwAborted();
    [[nodiscard]] IWorkUnit *lockStatsTarget() const; // new: the workunit for the run's statistics, or null
    // The following functions all check for aborts.
    IPropertyTree &useContext(unsigned sequence) NEEDS_LOCK(contextCrit);
    /// Returns the tree from which to read that value.
    IPropertyTree &useValue(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    static void refuseAttribute(const IPropertyTree &request, const std::string &name);
    struct ValuePlace
    {
        const IPropertyTree &tree;
        const char *path;
    };
    ValuePlace useScalar(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    /// Returns null if there is no such dataset.
    Owned<const IPropertyTree> getDataset(const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    IDeserializedResultStore &useResultStore(unsigned sequence);
    /// Returns the library whose runs share the values of that sequence, or null.
    const IQueryFactory *queryLibrary(unsigned onceSequence) const NEEDS_LOCK(contextCrit);

    // These are for a stored value.
    bool isClients(const char *name, unsigned sequence) const NEEDS_LOCK(contextCrit);
    int deserializedId(const IPropertyTree &element, const char *name, unsigned sequence) const NEEDS_LOCK(contextCrit);

    // Members that hold rows come after the owners of their memory, so that they are released first.
    const IQueryFactory *const factory;
    const IQuirnContextLogger &logctx;
    mutable Owned<IRowAllocatorMetaActIdCache> allocatorMetaCache; // null until the row manager is used
    mutable quirnmem::RunMemory rowManager;
    mutable std::atomic<quirnmem::IRowManager *> usedRowManager{nullptr}; // the same, for all threads
    QueryOptions options; // derived classes change them before the run starts

    Owned<IDebuggableContext> debugContext; // null unless the run is being debugged
    Owned<IProbeManager> probeManager;      // of the running graph; null unless the run is being debugged
    Owned<IWUGraphStats> graphStats;        // of the running graph
    Owned<IConstWorkUnit> workUnit;         // null for requests
    Owned<IConstWorkUnit> statsWu;          // receives only statistics
    IArrayOf<IQueryFactory> loadedLibraries;
    ChildGraphs childGraphs;                             // of the running graph; filled before it runs
    IArrayOf<IActivityGraph> endedGraphs;                // of a parallel workflow, whose threads may still use them
    Owned<IActivityGraph> graph;                         // the running one
    std::atomic<IActivityGraph *> runningGraph{nullptr}; // the same, for other threads
    BriefMutex graphTurn;                                // held by the item of a parallel workflow whose graph runs, as
                                                         // only one runs at a time
    StringBuffer authToken;

    uint64_t startCycles; // of the request; only changes before the run
    const uint64_t cyclesPerMs;
    std::atomic<uint64_t> lastLimitCheck;      // cycles
    std::atomic<unsigned> lastWuAbortCheck{0}; // ms since the start
    std::atomic<unsigned> totAgentsReplyLen{0}, totAgentsDuplicates{0}, totAgentsResends{0};

    CriticalSection abortLock; // also guards changes of `aborted` and lastWuAbortCheck
    bool exceptionLogged GUARDED_BY(abortLock) = false;
    std::atomic<bool> aborted{false};
    bool hasAborted = false;                            // whether the latest graph was aborted
    Linked<IException> exception GUARDED_BY(abortLock); // to be thrown by the next throwPendingException
    std::atomic<bool> hadException{false};              // there is or was an exception; while this is false, no thread
                                                        // takes the lock

    CriticalSection contextCrit;
    Owned<IPropertyTree> context GUARDED_BY(contextCrit), persists GUARDED_BY(contextCrit),
        temporaries GUARDED_BY(contextCrit), rereadResults GUARDED_BY(contextCrit);
    IPropertyTree *onceValues GUARDED_BY(contextCrit) = nullptr; // the query's; null until this run needs them
    /// The names in `context` whose values were set by this run, not by its client.
    std::set<std::string> ownStoredValues GUARDED_BY(contextCrit);
    unsigned valueReads GUARDED_BY(contextCrit) = 0;
    std::unique_ptr<std::set<std::string>> namesRead GUARDED_BY(contextCrit); // in `context`; null: nobody wants them
    PTreeReaderOptions xmlStoredDatasetReadFlags = ptr_none;
    Owned<IDeserializedResultStore> deserializedResultStore GUARDED_BY(contextCrit);

    mutable CRuntimeStatisticCollection globalStats; // of the run itself: the named sections of generated code
    SectionTimers functionTimers;

private:
    class StoredValue;
    IPropertyTree &useOnceValues(const IQueryFactory &query) const;
    quirnmem::IRowManager &openRowMemory() const;

    mutable BriefMutex rowMemoryLock; // held while the row memory is created
    void extractRaw(unsigned &len, void *&data, const IPropertyTree *element, const char *name, unsigned sequence,
                    IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, bool isDataset) NEEDS_LOCK(contextCrit);
    IWorkUnitRowReader *createReaderOfWorkUnit(const char *wuid, const char *name, unsigned sequence,
                                               IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                               bool isGrouped);
    IWorkUnitRowReader *createReaderOf(const IPropertyTree &element, const char *name, unsigned sequence,
                                       IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                       bool isGrouped) NEEDS_LOCK(contextCrit);
    unsigned findOnceSequence(IQueryFactory &library); // call it after noteLibrary
    void startGraph(const char *name);
    void writeGraphStatistics(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp, uint64_t startCycles);
    void forgetFailure();
    void setException(IException *e) NEEDS_LOCK(abortLock); // links; may be null
};
