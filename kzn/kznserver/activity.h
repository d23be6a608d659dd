#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/probe.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznserver/factory.h"
#include "platform/core/caught.h"
#include "platform/core/runscope.h"
#include "platform/formats/codecontextex.h"
#include "platform/observe/timers.h"
#include "platform/runtime/meta.h"
#include "platform/threads/lock.h"

#ifdef QUIRN_DEBUG
/// Whether a debug build aborts when an activity is reset without a stop. Tests that check what other builds do clear
/// it.
extern bool endAtLateStops;
#endif

/// Base of the server's activities. It has the states of a run, one input, the dependencies, the helper, the allocator
/// and the statistics.
///
/// An activity is its own single output, and the logger of its own code. Most kinds add this:
///
///     const void *nextRow() override
///     {
///         ActivityTimer timer(activityStats, timeActivities);
///         ...  // read inputStream->nextRow(), and return counted(row)
///     }
///
/// doStart runs the dependencies, calls the helper's onCreate at the first start and its onStart at each, and then
/// starts the inputs. If you override doStart, stop or reset, call the base's function, too; in doStart, call it first.
class CQuirnServerActivity : public CInterfaceOf<IQuirnServerActivity>,
                             public IFinalQuirnInput,
                             public IEngineRowStream,
                             public LogsThrough<IQuirnContextLogger>
{
public:
    using Counted = CInterfaceOf<IQuirnServerActivity>;
    COUNT_THROUGH(Counted)

    CQuirnServerActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                         IProbeManager *probeManager);
    /// Creates a placeholder, without factory and context, which must not log. Takes ownership of the helper.
    explicit CQuirnServerActivity(IHVundArg &taken);
    ~CQuirnServerActivity() override;
    void beforeDispose() override;

    // IActivityBase and IQuirnServerActivity
    unsigned queryId() const override { return activityId; }
    bool isSink() const override { return factory && factory->isSink(); }
    VundActivityKind getKind() const override { return factory ? factory->getKind() : VAKnone; }
    bool isPassThrough() const override { return false; }
    uint64_t queryTotalCycles() const override { return activityStats.totalCycles + startCyclesWithoutRows; }
    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryOutput(unsigned idx) override { return idx == 0 || idx == NotFound ? this : nullptr; }
    IFinalQuirnInput *queryInput(unsigned idx) const override { return idx == 0 ? input : nullptr; }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void onCreate(IHVundArg *colocalParent) override { _onCreate(colocalParent, 1); }
    QuirnSourceCharacteristics getSourceCharacteristics() const override;
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    bool canRestart() const override { return isRestartable && dependencies.empty(); }
    void restart(const byte *parentExtract) override;
    void readInput(RowCollector &rows) override;
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    void stop() override;
    void abort() override;
    void reset() override;
    void addDependency(IQuirnServerActivity &source, unsigned sourceIdx, int controlId) override;
    unsigned querySubgraphId() const override { return factory->querySubgraphId(); }
    const IQuirnServerActivityFactory *queryFactory() const override { return factory; }
    int64_t evaluate() override;
    void executeChild(size32_t &retSize, void *&ret, unsigned parentExtractSize, const byte *parentExtract) override;
    void serializeCreateStartContext(MemoryBuffer &out) override;
    bool runsChildQueries() const override;
    void serializeExtra(MemoryBuffer &) override {}
    void stopSink(unsigned idx) override;
    void connectInputStreams(bool consumerOrdered) override;
    IFinalQuirnInput *querySelectOutput(unsigned) override { return nullptr; }
    bool querySetStreamInput(unsigned, unsigned, IFinalQuirnInput *) override { return false; }
    void gatherIterationUsage(IQuirnServerLoopResultProcessor &, unsigned, const byte *) override {}
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &, unsigned, const byte *, IProbeManager *,
                                   IArrayOf<IQuirnProbe> &) override
    {
    }
    const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) override
    {
        return ctx->resolveLFN(filename, isOpt, isPrivilegedUser);
    }
    const IResolvedFile *queryVarFileInfo() const override;
    IQuirnAgentContext *queryContext() const override { return ctx; }
    void serializeSkipInfo(MemoryBuffer &out, unsigned seekLen, const void *rawSeek, unsigned numFields,
                           const void *seek, const SmartStepExtra &stepExtra) const override;
    const IQuirnContextLogger &queryLogCtx() const override { return *this; }
    void mergeStats(MemoryBuffer &in) override { stats.deserializeMerge(in); }
    ISectionTimer *registerTimer(unsigned id, const char *name) override { return registerStatsTimer(id, name, 0); }
    IEngineRowAllocator *createRowAllocator(IOutputMetaData *metadata) override;
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override;
    void noteLibrary(IQueryFactory *library) override;
    ISectionTimer *registerStatsTimer(unsigned id, const char *name, unsigned statsOption) override;

    // IFinalQuirnInput and IEngineRowStream
    IOutputMetaData *queryOutputMeta() const override { return meta; }
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override;
    IQuirnServerActivity *queryActivity() override { return this; }
    IIndexReadActivityInfo *queryIndexReadActivity() override;
    void resetEOF() override {}

    // IQuirnContextLogger: lines go to the context, and statistics stay here
    void noteStatistic(StatisticKind kind, uint64_t value) const override { stats.add(kind, value); }
    void setStatistic(StatisticKind kind, uint64_t value) const override { stats.set(kind, value); }
    void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const override;
    const CRuntimeStatisticCollection &queryStats() const override { return stats; }
    void recordStatistics(IStatisticGatherer &gatherer) const override { stats.recordStatistics(gatherer); }
    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0)
    {
        IQuirnContextLogger::CTXLOGva(category, code, format, args); // with this activity's prefix
    }
    StringBuffer &getStats(StringBuffer &out) const override;

protected:
    // For kinds to override
    virtual bool needsAllocator() const { return false; } // if true, rowAllocator exists from onCreate on
    virtual void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused);
    virtual void begin() {} // sets the state for a run; the helper has started, but perhaps not the inputs
    virtual void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused);
    virtual QuirnSourceCharacteristics getAllInputsCharacteristics() const;
    virtual QuirnSourceCharacteristics getActivityCharacteristics() const;
    /// Throws if the run has to end, or if the reader for which this thread works wants no more rows.
    virtual void checkAbort()
    {
        ctx->checkAbort();
        checkRun();
    }
    /// Adds statistics that `stats` does not get during a run.
    virtual void gatherStats(CRuntimeStatisticCollection &merged) const;
    virtual void addTimes(ActivityFigures &run) const { activityStats.addTo(run); }
    virtual uint64_t queryInputCycles() const { return input ? input->queryTotalCycles() : 0; }
    virtual void updateEdgeStats(IStatisticGatherer *statsBuilder) const;
    virtual unsigned getTotalRowsProcessed() const { return processed; }

    const IQuirnContextLogger &target() const final
    {
        REQUIRE(ctx);
        return *ctx;
    }

    // For kinds to call
    [[noreturn]] void throwTooDeep() const;
    /// numParallel: number of threads that use its child queries at once.
    void _onCreate(IHVundArg *colocalParent, unsigned numParallel);
    /// Returns the helper as the interface of the activity's kind. Loading the query has checked that it has this
    /// interface. If a kind can have one of several, use helperAs.
    template <class I> I &helperOf() const
    {
#ifdef QUIRN_DEBUG
        return helperAs<I>(*basehelper, activityId, getKind());
#else
        return static_cast<I &>(*basehelper);
#endif
    }
    const void *counted(const void *row) // a row that is about to be returned, or null
    {
        processed += row != nullptr;
        return row;
    }
    /// Calls the helper's onCreate, if nobody has called it yet. Use it if the helper is needed before doStart.
    void ensureCreated();
    void ensureRowAllocator();
    [[nodiscard]] IEngineRowAllocator *createRowAllocatorEx(IOutputMetaData *metadata,
                                                            unsigned extraHeapFlags) const; // new reference
    void executeDependencies(unsigned parentExtractSize, const byte *parentExtract, int controlId);
    void stopDependencies(unsigned parentExtractSize, const byte *parentExtract, int controlId);
    void safeStop(IEngineRowStream *stream); // null is allowed; failures are logged and dropped
    bool isInputOrdered(bool consumerOrdered, unsigned idx) const;
    /// Adds the activity's name to the message. Takes ownership of the exception, and returns the one to throw.
    [[nodiscard]] IException *makeWrappedException(IException *taken) const;
    /// Calls the query's code so that its failures name the activity.
    template <class Call> decltype(auto) wrapped(Call &&call) const
    {
        try {
            return call();
        } catch (IException *e) {
            throw makeWrappedException(e);
        } catch (const std::exception &) {
            throw makeWrappedException(takeCaught());
        }
    }
    /// These two return a new reference or null.
    const IResolvedFile *resolveLFNIndex(const char *filename, bool isOpt, bool isPrivilegedUser);
    const IResolvedFile *resolveLFNFlat(const char *filename, bool isOpt, bool isPrivilegedUser);
    void addEdgeStats(IStatisticGatherer *statsBuilder, unsigned idx, unsigned starts, unsigned rows,
                      unsigned numStrands) const;
    ICodeContext *queryCodeContext() const { return ctx->queryCodeContext(); }

    /// Takes the timers that the helper registers for its own activity, and passes all other calls on to the run's code
    /// context.
    class InterceptRegisterTimer : public IndirectCodeContextEx
    {
    public:
        explicit InterceptRegisterTimer(CQuirnServerActivity &activity) : activity(activity) {}
        ISectionTimer *registerTimer(unsigned id, const char *name) override { return registerStatsTimer(id, name, 0); }
        ISectionTimer *registerStatsTimer(unsigned id, const char *name, unsigned statsOption) override
        {
            return id == activity.activityId ? activity.registerStatsTimer(id, name, statsOption)
                                             : IndirectCodeContextEx::registerStatsTimer(id, name, statsOption);
        }

    private:
        CQuirnServerActivity &activity;
    };

    struct Dependency
    {
        IQuirnServerActivity *activity; // borrowed from the graph
        unsigned sourceIdx;
        int controlId;
    };

    IFinalQuirnInput *input = nullptr; // borrowed, like the stream; null for sources
    unsigned sourceIdx = 0;
    IEngineRowStream *inputStream = nullptr; // null until the streams are connected
    Owned<IStrandJunction> junction;         // joins the strands of the input
    const Owned<IHVundArg> basehelper;
    IQuirnAgentContext *const ctx;
    InterceptRegisterTimer interceptedCtx{*this};
    const CQuirnServerActivityFactory *const factory;
    std::vector<Dependency> dependencies;
    IArrayOf<IActivityGraph> childGraphs;
    BorrowedOutputMetaData meta;        // the helper's; all requests of a query share it and its reference counter
    IHVundArg *colocalParent = nullptr; // helper of the activity whose child query this activity belongs to
    Owned<IEngineRowAllocator> rowAllocator;

#ifdef QUIRN_DEBUG
    CriticalSection statecrit; // held while the state changes, to find threads that do it at the same time
#endif
    mutable CRuntimeStatisticCollection stats;
    SectionTimers functionTimers;
    ActivityTimeAccumulator activityStats;
    /// Time of the first start, 0 before it, and the duration of all starts, including those of the inputs.
    OwnCount firstStart, startCycles;
    OwnCount startCyclesWithoutRows;   // the part of startCycles that is not in activityStats
    IProbeManager *const probeManager; // null unless debugged
    unsigned processed = 0;            // rows since onCreate
    unsigned numStarts = 0;
    const unsigned activityId;
    SharedState<activityState> state{STATEreset};
    bool createPending = true; // the helper's onCreate waits for the first start
    const bool debugging;
    bool timeActivities;
    SharedState<bool> aborted{false};
    bool connected = false; // the streams of the dependencies are connected
    // Constructors set these two
    bool isQuick = false; // only passes on rows: its time counts as its reader's, because the clock takes longer
    /// `begin` sets all that another run needs, or the kind overrides `restart`, too. It has no strands.
    bool isRestartable = false;
    bool collectFactoryStatistics = false;
    bool collectRunStatistics = false;
    bool executeDependenciesSequentially = false;
    bool traceActivityCharacteristics = false;

private:
    class StateChange;
    void startHelper(const byte *parentExtract);
    void stopLate(); // for a reset that finds the activity still running
    ActivityFigures getFigures() const;
    void recordRun(IStatisticGatherer &gatherer, const ActivityFigures &run) const;

    mutable std::atomic<bool> sourceCharacteristicsCalculated{false};
    mutable std::atomic<QuirnSourceCharacteristics> cachedSourceCharacteristics{QuirnSourceCharacteristics::none};
};

/// For activities that handle failures of their input: returns the exception that is being handled. Throws it again if
/// it only says that nobody wants the rows any more, or if it may pass. Throws if the whole run has to end.
Owned<IException> takeFailure(IQuirnAgentContext &ctx);
