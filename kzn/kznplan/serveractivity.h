#pragma once

#include "kzn/kznplan/input.h"

class CRuntimeStatisticCollection;
class IActivityGraph;
class IProbeManager;
class IQueryFactory;
class IQuirnContextLogger;
class IQuirnProbe;
class IQuirnServerActivityFactory;
class IQuirnServerLoopResultProcessor;
class IResolvedFile;
class ISectionTimer;
class IStatisticGatherer;
class MemoryBuffer;
class RowCollector;
enum StatisticKind : uint16_t;
struct IEngineRowAllocator;
struct IHVundArg;

enum activityState : unsigned
{
    STATEreset = 0,
    STATEstarted = 1,
    STATEstopped = 2,
    STATEstarting = 3
};
const char *queryStateText(activityState state);

/// One activity of one graph instance. It is connected, created once, and can then run any number of times: start,
/// rows, stop, reset. Only its reader does that, and the users of a sink do it one after another.
class IQuirnServerActivity : public IActivityBase
{
public:
    virtual bool isPassThrough() const = 0; // it returns its input's rows unchanged
    virtual uint64_t queryTotalCycles() const = 0;
    virtual void setInput(unsigned idx, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0;
    virtual IFinalQuirnInput *queryOutput(unsigned idx) = 0; // NotFound: the activity itself
    virtual IFinalQuirnInput *queryInput(unsigned idx) const = 0;
    virtual void execute(unsigned parentExtractSize, const byte *parentExtract) = 0; // for sinks
    virtual void onCreate(IHVundArg *colocalParent) = 0;
    virtual QuirnSourceCharacteristics getSourceCharacteristics() const = 0;
    virtual void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) = 0;
    /// Whether `restart` can take the place of stop, reset and start between two runs of a graph.
    virtual bool canRestart() const = 0;
    /// Begins the next run, after the rows of the last one were read. Its inputs do not follow: the graph calls this
    /// for each activity, in the order in which they start.
    virtual void restart(const byte *parentExtract) = 0;
    /// For a sink that has started: reads the rows that it would store.
    virtual void readInput(RowCollector &rows) = 0;
    virtual IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx,
                                              UnownedArrayOf<IEngineRowStream> &streams,
                                              const StrandOptions *consumerOptions, bool consumerOrdered,
                                              IOrderedCallbackCollection *orderedCallbacks) = 0;
    virtual void stop() = 0;
    virtual void abort() = 0;
    virtual void reset() = 0;
    /// Adds an activity that has to run before this one. With control id 0 it runs at the start, and otherwise when
    /// this activity asks for it. Borrowed.
    virtual void addDependency(IQuirnServerActivity &source, unsigned sourceIdx, int controlId) = 0;
    virtual unsigned querySubgraphId() const = 0;
    virtual const IQuirnServerActivityFactory *queryFactory() const = 0; // may be null
    virtual int64_t evaluate() = 0;                                      // for functions
    virtual void executeChild(size32_t &retSize, void *&ret, unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual void serializeCreateStartContext(MemoryBuffer &out) = 0;
    /// Returns whether the activity runs child queries, or uses an index read that does. They may need values of the
    /// request, so its half on agents gets these.
    virtual bool runsChildQueries() const = 0;
    /// For an activity that runs child queries, appends the conditions that result from them, for its half on agents.
    /// On agents, the child queries could find other rows, and would run again for each request.
    virtual void serializeConditions(MemoryBuffer &) {}
    virtual void serializeExtra(MemoryBuffer &out) = 0;
    /// Call this when a reader of this sink's output idx has stopped.
    virtual void stopSink(unsigned idx) = 0;
    virtual void connectInputStreams(bool consumerOrdered) = 0;
    virtual IFinalQuirnInput *querySelectOutput(unsigned id) = 0; // or null
    // returns true if the input was taken
    virtual bool querySetStreamInput(unsigned id, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0;

    // These are for activities within an iteration of a parallel graph loop.
    virtual void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor, unsigned parentExtractSize,
                                      const byte *parentExtract) = 0;
    virtual void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor, unsigned parentExtractSize,
                                           const byte *parentExtract, IProbeManager *probeManager,
                                           IArrayOf<IQuirnProbe> &probes) = 0;

    virtual const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) = 0; // new or null
    virtual const IResolvedFile *queryVarFileInfo() const = 0;
    virtual IQuirnAgentContext *queryContext() const = 0;
    virtual void serializeSkipInfo(MemoryBuffer &out, unsigned seekLen, const void *rawSeek, unsigned numFields,
                                   const void *seek, const SmartStepExtra &stepExtra) const = 0;
    virtual const IQuirnContextLogger &queryLogCtx() const = 0;
    virtual void mergeStats(MemoryBuffer &in) = 0; // in the form in which another node serialized them
    virtual void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &childStats) const = 0;
    virtual ISectionTimer *registerTimer(unsigned activityId, const char *name) = 0;              // borrowed
    [[nodiscard]] virtual IEngineRowAllocator *createRowAllocator(IOutputMetaData *metadata) = 0; // new reference
    /// Also adds the statistics to those of the factory and of the request. The gatherer may be null.
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0;
    virtual void noteStatistic(StatisticKind kind, uint64_t value) const = 0;
    virtual void noteLibrary(IQueryFactory *library) = 0;
    virtual ISectionTimer *registerStatsTimer(unsigned activityId, const char *name, unsigned statsOption) = 0;
};

/// The interface of a parallel graph loop for the activities of its iterations.
class IQuirnServerLoopResultProcessor
{
public:
    virtual void noteUseIteration(unsigned whichIteration) = 0;
    virtual IFinalQuirnInput *connectIterationOutput(unsigned whichIteration, IProbeManager *probeManager,
                                                     IArrayOf<IQuirnProbe> &probes, IQuirnServerActivity *targetAct,
                                                     unsigned targetIdx) = 0; // null: there is no such result

protected:
    ~IQuirnServerLoopResultProcessor() = default;
};
