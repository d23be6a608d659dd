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

/// One activity of one graph instance. It is wired, created once, and then run any number of times: start, rows, stop,
/// reset. abort may come at any time, from any thread.
class IQuirnServerActivity : public IActivityBase
{
public:
    virtual bool isPassThrough() const = 0; // its rows are its input's
    virtual uint64_t queryTotalCycles() const = 0;
    virtual uint64_t queryLocalCycles() const = 0; // without its inputs
    virtual void setInput(unsigned idx, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0;
    virtual IFinalQuirnInput *queryOutput(unsigned idx) = 0; // NotFound: the activity itself
    virtual IFinalQuirnInput *queryInput(unsigned idx) const = 0;
    virtual void execute(unsigned parentExtractSize, const byte *parentExtract) = 0; // sinks
    virtual void onCreate(IHVundArg *colocalParent) = 0;
    virtual QuirnSourceCharacteristics getSourceCharacteristics() const = 0;
    virtual void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) = 0;
    virtual IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx,
                                              UnownedArrayOf<IEngineRowStream> &streams,
                                              const StrandOptions *consumerOptions, bool consumerOrdered,
                                              IOrderedCallbackCollection *orderedCallbacks) = 0;
    virtual void stop() = 0;
    virtual void abort() = 0;
    virtual void reset() = 0;
    /// Runs before this one: at the start with control id 0, else when this activity says so. Borrowed.
    virtual void addDependency(IQuirnServerActivity &source, unsigned sourceIdx, int controlId) = 0;
    virtual unsigned querySubgraphId() const = 0;
    virtual const IQuirnServerActivityFactory *queryFactory() const = 0; // may be null
    virtual int64_t evaluate() = 0;                                      // functions
    virtual void executeChild(size32_t &retSize, void *&ret, unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual void serializeCreateStartContext(MemoryBuffer &out) = 0;
    /// Of an activity that runs child queries: appends the conditions that these lead to, for its half on agents. There
    /// the child queries could find other rows, and would run again for each request.
    virtual void serializeConditions(MemoryBuffer &) {}
    virtual void serializeExtra(MemoryBuffer &out) = 0;
    /// A user of this sink's output idx has stopped.
    virtual void stopSink(unsigned idx) = 0;
    virtual void connectInputStreams(bool consumerOrdered) = 0;
    virtual IFinalQuirnInput *querySelectOutput(unsigned id) = 0;                                      // or null
    virtual bool querySetStreamInput(unsigned id, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0; // true: taken

    // Within an iteration of a parallel graph loop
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
    virtual void mergeStats(MemoryBuffer &in) = 0; // as another node serialized them
    virtual void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &childStats) const = 0;
    virtual ISectionTimer *registerTimer(unsigned activityId, const char *name) = 0;              // borrowed
    [[nodiscard]] virtual IEngineRowAllocator *createRowAllocator(IOutputMetaData *metadata) = 0; // new reference
    /// Also adds them to the factory's and to the request's. The gatherer may be null.
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0;
    virtual void noteStatistic(StatisticKind kind, uint64_t value) const = 0;
    virtual void noteLibrary(IQueryFactory *library) = 0;
    virtual ISectionTimer *registerStatsTimer(unsigned activityId, const char *name, unsigned statsOption) = 0;
};

/// A parallel graph loop, as the activities of its iterations see it.
class IQuirnServerLoopResultProcessor
{
public:
    virtual void noteUseIteration(unsigned whichIteration) = 0;
    virtual IFinalQuirnInput *connectIterationOutput(unsigned whichIteration, IProbeManager *probeManager,
                                                     IArrayOf<IQuirnProbe> &probes, IQuirnServerActivity *targetAct,
                                                     unsigned targetIdx) = 0; // null: no such result

protected:
    ~IQuirnServerLoopResultProcessor() = default;
};
