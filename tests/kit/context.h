/*
 * Stands in for the server's context and query, so that activities can run in a test without
 * either. A test fills a TestQueryFactory with options and possibly a package, builds a
 * TestContext on such options, hands it the graph and files, and afterwards looks at the log, the
 * statistics and the rows still alive. Activities reach the context directly, and helpers reach it
 * through the nested CodeContext, so both see the same graphs, allocators and log. What a test
 * passes as borrowed is not linked and has to outlive its use.
 */
#pragma once

// The minimum that activities need: the memory and the log of a run, and the query to which they belong.

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/package.h"
#include "platform/core/clock.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/span.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/contextbases.h"
#include "platform/streams/rowallocators.h"
#include "platform/threads/lock.h"
#include "platform/workunit/workunit.h"

#include <string>

/// One run. Functions that tests do not need throw an error.
class TestContext : public CInterfaceOf<IQuirnAgentContext>, private IRowAllocatorMetaActIdCacheCallback
{
public:
    // The options are kept by reference and have to outlive the context. checkRows is handed on to
    // the row manager.
    explicit TestContext(const QueryOptions &options, bool checkRows = true);

    // Reading it takes no lock, so look at it when the threads of the run can no longer add lines.
    mutable std::string log;         // one line each
    Linked<IConstWorkUnit> workUnit; // may be null
    // A test sets this to make getReasonToEnd return it. Unlike a pending failure, it is not
    // thrown by checkAbort.
    Linked<IException> reasonToEnd;  // null: the run continues
    bool hasLiveRows() const { return rowManager->hasLiveRows(); }
    // Makes this the graph that queryChildGraph returns for id 0; asking for id 0 before this call
    // fails the test.
    void setGraph(IActivityGraph *borrowed) { graph = borrowed; }
    void setDebugger(IDebuggableContext *borrowed);                        // for the next graph
    void setPackage(const IQuirnPackage *borrowed) { package = borrowed; } // has the files
    // Afterwards queryChildGraph fails for every id but 0 until noteChildGraph stores a graph
    // again.
    void forgetGraphs() { childGraphs.clear(); }
    // Lets a context be used again after a failure, since checkAbort would otherwise keep
    // throwing. It does not take crit, so call it only between runs.
    void clearFailure() { pending.clear(); }

    // Points to a member, so it is valid just as long as the context and must not be released.
    ICodeContext *queryCodeContext() override { return &codeContext; }
    void checkAbort() override;
    void notifyAbort(IException *e) override;
    // Both kinds of notice end in the same place, where the first exception is kept.
    void notifyException(IException *e) override { notifyAbort(e); }
    void throwPendingException() override;
    IException *getReasonToEnd() override { return reasonToEnd.getLink(); }
    IActivityGraph *queryChildGraph(unsigned id) override;
    void noteChildGraph(unsigned id, IActivityGraph *child) override { childGraphs.setValue(id, child); }
    quirnmem::IRowManager &queryRowManager() override { return *rowManager; }
    const QueryOptions &queryOptions() const override { return options; }
    uint64_t queryElapsedCycles() const override { return 0; }
    void addAgentsReplyLen(unsigned, unsigned, unsigned) override {}
    const char *queryAuthToken() const override { return ""; }
    const IResolvedFile *resolveLFN(const char *name, bool isOpt, bool isPrivilegedUser) override;
    IQuirnWriteHandler *createWriteHandler(const char *name, bool overwrite, bool extend, const StringArray &clusters,
                                           bool isPrivilegedUser) override
    {
        // Goes to the root package and not to the one from setPackage, so writing works in a test
        // that has set no files. The work unit passed on may be null.
        return queryRootQuirnPackage().createWriteHandler(name, overwrite, extend, clusters, workUnit.get(),
                                                          isPrivilegedUser);
    }
    void onFileCallback(const QuirnPacketHeader &header, const char *name, bool isOpt, bool isLocal,
                        bool isPrivilegedUser) override;
    /// Returns the call's own child query instead of a library.
    IActivityGraph *getLibraryGraph(const LibraryCallFactoryExtra &extra, IQuirnServerActivity *call) override;
    // Null unless setDebugger was given a debugger.
    IProbeManager *queryProbeManager() const override { return probeManager.get(); }
    IDebuggableContext *queryDebugContext() const override { return debugger; }
    void printResults(IXmlWriter *, const char *, unsigned) override {}
    void setWUState(WUState) override {}
    // A work unit never ends the run here; that is left to a pending exception and to reasonToEnd.
    bool checkWuAborted() override { return false; }
    // The caller owns what lock returns, whereas queryWorkUnit only lends its pointer. Both give
    // null if the test has set no work unit.
    IWorkUnit *updateWorkUnit() const override { return workUnit ? workUnit->lock() : nullptr; }
    IConstWorkUnit *queryWorkUnit() const override { return workUnit.get(); }
    IQuirnServerContext *queryServerContext() override { return nullptr; }
    IWorkUnitRowReader *getWorkunitRowReader(const char *, const char *, unsigned, IXmlToRowTransformer *,
                                             IEngineRowAllocator *, bool) override
    {
        throwUnexpectedCall("getWorkunitRowReader");
    }
    IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                           unsigned heapFlags) const override
    {
        // The cache turns to createAllocator below, through the callback given in the constructor,
        // when it needs a new allocator.
        return allocators->getAllocator(meta, activityId, heapFlags);
    }
    unsigned checkInterval() const override { return 100; }
    void noteLibrary(IQueryFactory *) override {}

    // This merges the value into what is there, while setStatistic replaces it. The methods are
    // const, which is why stats is mutable.
    void noteStatistic(StatisticKind kind, uint64_t value) const override { stats.mergeValue(kind, value); }
    void setStatistic(StatisticKind kind, uint64_t value) const override { stats.set(kind, value); }
    // The activity id is dropped, so the numbers of all activities end up in one collection.
    void mergeStats(unsigned, const CRuntimeStatisticCollection &from) const override { stats.merge(from); }
    unsigned queryTraceLevel() const override { return 0; }
    const char *queryGlobalId() const override { return nullptr; }
    const char *queryLocalId() const override { return nullptr; }
    const char *queryCallerId() const override { return nullptr; }
    const CRuntimeStatisticCollection &queryStats() const override { return stats; }
    // The span stays the same for the whole run because setActiveSpan does nothing.
    ISpan *queryActiveSpan() const override { return span.get(); }
    void setActiveSpan(ISpan *) const override {}
    NameValueSet *getSpanContext() const override { return nullptr; }
    NameValueSet *getClientHeaders() const override { return nullptr; }
    void setSpanAttribute(const char *, const char *) const override {}
    void setSpanAttribute(const char *, uint64_t) const override {}
    void recordStatistics(IStatisticGatherer &gatherer) const override { stats.recordStatistics(gatherer); }
    StringBuffer &getLogPrefix(StringBuffer &out) const override { return out.append("test"); }
    bool isIntercepted() const override { return false; }
    void CTXLOGa(TracingCategory, const LogMsgCategory &, LogMsgCode, const char *prefix,
                 const char *text) const override;
    void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                    va_list args) const override LOG_FORMAT(6, 0);
    void CTXLOGl(LogItem *) const override { throwUnexpectedCall("CTXLOGl"); }
    bool isBlind() const override { return false; }
    StringBuffer &getStats(StringBuffer &out) const override { return stats.getText(out); }
    bool collectingDetailedStatistics() const override { return true; } // for TestGraph::statistics

private:
    // The view of the run that helpers get. As a nested class it may use the private members of
    // the context, such as addLine and debugger.
    class CodeContext : public CRefusingCodeContext
    {
    public:
        explicit CodeContext(TestContext &context) : context(context) {}
        IVundChildGraph *resolveChildQuery(int64_t id, IHVundArg *) override
        {
            // The caller receives a link of its own here, while resolveLocalQuery lends a pointer
            // without one. The id is cut to unsigned, and an unknown one fails the test in
            // queryChildGraph.
            return linked(context.queryChildGraph(unsigned(id))->queryChildGraph());
        }
        IOxtGraphResults *resolveLocalQuery(int64_t id) override
        {
            return context.queryChildGraph(unsigned(id))->queryLocalGraph();
        }
        const IContextLogger &queryContextLogger() const override { return context; }
        IDebuggableContext *queryDebugContext() const override { return context.debugger; }
        IEngineRowAllocator *getRowAllocator(IOutputMetaData *meta, unsigned activityId) const override
        {
            // Takes the same way as an activity's request, with no heap flags, so helpers and
            // activities share one cache.
            return context.getRowAllocatorEx(meta, activityId, 0);
        }
        IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                               unsigned heapFlags) const override
        {
            return context.getRowAllocatorEx(meta, activityId, heapFlags);
        }
        unsigned getGraphLoopCounter() const override { return 0; }
        unsigned getWorkflowId() const override { return 1; }
        // Together with getNodeNum this describes a cluster of one node, whose number is 0.
        unsigned getNodes() override { return 1; }
        unsigned getNodeNum() override { return 0; }
        void addWuException(const char *text, unsigned code, unsigned, const char *) override
        {
            // Code 5 with the text "bad" becomes the log line "5: bad"; the other two arguments
            // are dropped.
            context.addLine(std::to_string(code) + ": " + text);
        }

    private:
        // A reference and not a link: the context contains this object, so a link would keep the
        // context alive for ever.
        TestContext &context;
    };

    IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *cache, IOutputMetaData *meta, unsigned activityId,
                                         unsigned cacheId, unsigned heapFlags) const override
    {
        // The rows come from this run's row manager, so its memory limit applies to them and
        // hasLiveRows notices those that were not released.
        return createQuirnRowAllocator(cache, *rowManager, meta, activityId, cacheId, heapFlags);
    }
    void addLine(const std::string &text) const;

    const QueryOptions &options;
    // Has to stay before rowManager: members are initialised in the order of declaration, and the
    // row manager is created with a pointer to this cache. It is also destroyed after it.
    Owned<IRowAllocatorMetaActIdCache> allocators;
    quirnmem::RunMemory rowManager;
    IDebuggableContext *debugger = nullptr; // null unless the graph is debugged, like the next member
    Owned<IProbeManager> probeManager;
    // Only stores the reference, so it can be built while the context is still incomplete.
    CodeContext codeContext{*this};
    IActivityGraph *graph = nullptr;
    const IQuirnPackage *package = nullptr;
    ChildGraphs childGraphs;
    // Not covered by crit, which guards the log and the pending exception.
    mutable CRuntimeStatisticCollection stats{allStatistics};
    const Owned<ISpan> span{getNullSpan()};
    mutable CriticalSection crit; // guards log and pending
    // Null while nothing has failed.
    Linked<IException> pending;
};

/// A query that has only its options, and possibly files.
class TestQueryFactory : public CInterfaceOf<IQueryFactory>
{
public:
    // A TestContext can be built on these options by reference; the factory then has to outlive
    // that context.
    QueryOptions options;
    const IQuirnPackage *package = nullptr; // borrowed
    unsigned channel = 0;                   // of an agent
    // Returned by isDynamic. Set it to false for a query whose files are fixed when it is loaded.
    bool filesAreDynamic = true;

    const QueryOptions &queryOptions() const override { return options; }
    const char *queryQueryName() const override { return "test"; }
    // The same for every factory, so it does not tell two of them apart.
    hash64_t queryHash() const override { return 1; }
    const char *queryErrorMessage() const override { return nullptr; }
    bool loadFailed() const override { return false; }
    bool suspended() const override { return false; }
    bool isDynamic() const override { return filesAreDynamic; }
    bool isQueryLibrary() const override { return false; }
    unsigned getQueryLibraryInterfaceHash() const override { return 0; }
    unsigned queryChannel() const override { return channel; }
    // The query has no work unit even if the context of the run has one; the two are set
    // independently.
    IConstWorkUnit *queryWorkUnit() const override { return nullptr; }
    ILoadedDllEntry *queryDll() const override { return nullptr; }
    ISharedOnceContext *querySharedOnceContext() const override { return nullptr; }
    void mergeStats(const CRuntimeStatisticCollection &) const override {}
    void noteStatistic(StatisticKind, uint64_t) const override {}
    const IQuirnPackage &queryPackage() const override
    {
        // A test whose activities ask for files has to set the package first; otherwise it fails
        // here and not on a null reference.
        REQUIRE(package);
        return *package;
    }
    bool changesAnything() const override { return false; }
    bool hasReplacedFiles() const override { return false; }
    void checkSuspended() const override {}
    std::string findFault() const override { return ""; }
    unsigned getTimeActResetLastLogged() const override { return 0; }
    void setTimeActResetLastLogged(unsigned) const override {}

    // Tests do not use these.
#define REFUSED(declaration)                                                                                           \
    declaration override { throwUnexpectedCall(#declaration); }
    // The macro turns the whole declaration into the text of the error, so a failing test names
    // the function that was called. Commas within the parameter list are harmless because
    // parentheses enclose them; one outside, as in a return type with two template arguments,
    // would split the macro's argument. To let a test use one of these functions, replace its line
    // with a real override.
    REFUSED(IQuirnAgentContext *createAgentContext(const AgentContextLogger &, IQuirnQueryPacket *, bool) const)
    REFUSED(IActivityGraph *lookupGraph(IQuirnAgentContext *, const char *, IProbeManager *, IQuirnServerActivity *)
                const)
    REFUSED(IAgentActivityFactory *getAgentActivityFactory(unsigned) const)
    REFUSED(IQuirnServerActivityFactory *getQuirnServerActivityFactory(unsigned) const)
    REFUSED(void setLoadFailed(const char *) const)
    REFUSED(void resetQueryTimings())
    REFUSED(ActivityArray *lookupGraphActivities(const char *) const)
    REFUSED(IDeserializedResultStore &queryOnceResultStore() const)
    REFUSED(IPropertyTree &queryOnceContext(const IQuirnContextLogger &) const)
    REFUSED(void getActivityMetrics(StringBuffer &) const)
    REFUSED(IOxtProcess *createProcess() const)
    REFUSED(void gatherStats(IConstWorkUnit *, const char *, int, bool) const)
    REFUSED(IPropertyTree *cloneQueryXGMML() const)
    REFUSED(CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                         const QueryOptions &) const)
    REFUSED(char *getEnv(const char *, const char *) const)
    REFUSED(IQuirnServerContext *createContext(IPropertyTree *, IZorvProtocolResponse *, unsigned,
                                               const ContextLogger &, PTreeReaderOptions, const char *) const)
    REFUSED(IQuirnServerContext *createContext(IConstWorkUnit *, const ContextLogger &) const)
    REFUSED(void noteQuery(time_t, bool, unsigned, unsigned, unsigned, unsigned) const)
    REFUSED(IPropertyTree *getQueryStats(time_t, time_t) const)
    REFUSED(void getGraphNames(StringArray &) const)
    REFUSED(IQueryFactory *lookupLibrary(const char *, unsigned) const)
    REFUSED(void getQueryInfo(StringBuffer &, bool, const IArrayOf<IQueryFactory> *, const IQuirnContextLogger &) const)
    REFUSED(void onTermination(TerminationCallbackInfo *) const)
    REFUSED(void preloadOnce(unsigned) const)
    REFUSED(MissingValues findMissingValues() const)
    REFUSED(bool isShared() const)
#undef REFUSED
};
