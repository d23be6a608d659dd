#pragma once

#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/probe.h"
#include "kzn/kznserver/graphcontext.h"
#include "kzn/kznserver/parallelactivities.h"
#include "kzn/kznserver/placeholders.h"
#include "platform/threads/thread.h"

#include <memory>

/// What the target reads: the source's output, with a probe on it when there is a manager.
IFinalQuirnInput *probeOutput(IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes, IFinalQuirnInput *output,
                              IQuirnServerActivity *source, IQuirnServerActivity *target, unsigned sourceIdx,
                              unsigned targetIdx, unsigned iteration);

/// Cheap sinks that run one after another as if they were one.
class CSequentialSinkSet : public CQuirnServerActivity
{
public:
    CSequentialSinkSet() : CQuirnServerActivity(*new CPseudoArg) {}
    void addSink(IQuirnServerActivity *borrowed) { subsinks.append(borrowed); }

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void abort() override;
    void reset() override;
    IFinalQuirnInput *querySelectOutput(unsigned id) override;
    const void *nextRow() override { throwInternalError(); }

private:
    UnownedArrayOf<IQuirnServerActivity> subsinks; // in the order in which they run
};

/// The activities of a graph, wired to each other, and how their sinks run.
///
/// A run is one of: execute() of a top-level graph; evaluate() of a child query, for each parent row; beforeExecute,
/// execute(extract), afterExecute of a loop's or library's body; executeGraphLoop.
class CActivityGraph : public CInterface,
                       public IActivityGraph,
                       public IVundChildGraph,
                       public ILocalGraphEx,
                       public IQuirnServerChildGraph
{
public:
    COUNT_THROUGH(CInterface)

    CActivityGraph(IQuirnAgentContext &ctx, const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                   ActivityArray &graphDefinition, IProbeManager *probeManager);
    ~CActivityGraph() override;

    void createGraph(); // once, after construction: makes and wires the activities
    unsigned queryId() const { return id; }
    unsigned queryLoopCounter() const { return loopCounter; }

    // IActivityGraph
    void abort() override;
    void reset() override;
    void execute() override;
    void getProbeResponse(IPropertyTree *query) override;
    void onCreate(IHVundArg *colocalParent) override;
    void noteException(IException *e) override;
    void checkAbort() override;
    IVundChildGraph *queryChildGraph() override { return this; }
    ILocalGraphEx *queryLocalGraph() override { return this; }
    IQuirnServerChildGraph *queryLoopGraph() override { return this; }
    IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *ctx, unsigned iteration,
                                                    unsigned parentExtractSize, const byte *parentExtract) override;
    const char *queryName() const override { return graphName.get(); }
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override;
    void setPrefix(const char *name) override
    {
        if (ownContext)
            ownContext->forActivities.setPrefix(name);
    }
    unsigned queryWorkflowId() const override { return graphDefinition.queryWorkflowId(); }

    // IVundChildGraph
    IOxtGraphResults *evaluate(unsigned parentExtractSize, const byte *parentExtract) override;

    // ILocalGraphEx
    void getLinkedResult(unsigned &count, const byte **&rows, unsigned resultId) override;
    void getDictionaryResult(unsigned &count, const byte **&rows, unsigned resultId) override;
    const void *getLinkedRowResult(unsigned resultId) override;
    void setResult(unsigned resultId, IGraphResult *result) override;
    IEngineRowStream *createResultIterator(unsigned resultId) override;
    void setGraphLoopResult(IGraphResult *result) override;
    IEngineRowStream *createGraphLoopResultIterator(unsigned resultId) override;

    // IQuirnServerChildGraph
    void beforeExecute() override;
    IFinalQuirnInput *startOutput(unsigned outputId, unsigned parentExtractSize, const byte *parentExtract,
                                  bool paused) override;
    IFinalQuirnInput *selectOutput(unsigned outputId) override;
    void setInputResult(unsigned resultId, IGraphResult *result) override { setResult(resultId, result); }
    bool querySetInputResult(unsigned resultId, unsigned sourceIdx, IFinalQuirnInput *borrowed) override;
    void listUnusedSinks(const UnownedArrayOf<IFinalQuirnInput> &readOutputs,
                         UnownedArrayOf<IEngineRowStream> &unused) override;
    IQuirnGraphResults *execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void afterExecute() override;
    void clearGraphLoopResults() override;
    void executeGraphLoop(unsigned parentExtractSize, const byte *parentExtract) override;
    void setGraphLoopResult(unsigned resultId, IGraphResult *result) override;
    IEngineRowStream *getGraphLoopResult(unsigned resultId) override;
    CGraphIterationInfo *selectGraphLoopOutput() override { return nullptr; }
    void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor) override;
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor) override;

protected:
    void addSink(IQuirnServerActivity *sink);
    void connectActivity(unsigned position);
    void connectInput(unsigned target, unsigned targetIdx, unsigned source, unsigned sourceIdx, unsigned iteration);
    void doExecute(unsigned parentExtractSize, const byte *parentExtract);
    void runParallel(unsigned parentExtractSize, const byte *parentExtract);
    void runPersistent(unsigned parentExtractSize, const byte *parentExtract);
    CGraphResults &useResults() const; // of the run that is going on

    /// What activities are made with when several instances of the graph may run at once.
    struct OwnContext
    {
        OwnContext(IQuirnAgentContext &ctx, CActivityGraph &graph);

        ActivityGraphAgentContext forActivities;
        ActivityGraphCodeContext forCode;
    };
    OwnContext &useOwnContext();

    /// One sink on a thread that stays for the next run.
    class SinkThread : public CInterface, public IThreaded
    {
    public:
        SinkThread(IActivityGraph &parent, IQuirnServerActivity &sink) : parent(parent), sink(sink) {}
        void threadmain() override;
        void start(unsigned size, const byte *extract)
        {
            parentExtractSize = size;
            parentExtract = extract;
            thread.start(true);
        }
        void join() { thread.join(); } // throws the run's failure

    private:
        IActivityGraph &parent;
        IQuirnServerActivity &sink;
        const byte *parentExtract = nullptr;
        unsigned parentExtractSize = 0;
        CThreadedPersistent thread{"SinkThread", this}; // last: its end waits for a run
    };

    IQuirnAgentContext &ctx;                   // the creating one
    std::unique_ptr<OwnContext> ownContext;    // null: activities see `ctx`
    IArrayOf<IQuirnServerActivity> activities; // by position in the definition
    IArrayOf<IQuirnProbe> probes;
    UnownedArrayOf<IActivityBase> debugged; // filled at the end; has room for all activities when there is a debugger
    IArrayOf<SinkThread> threads;
    IQuirnServerActivity *firstSimple = nullptr; // the first cheap sink, borrowed
    Owned<CSequentialSinkSet> simpleSinks;       // all of them when there are several
    UnownedArrayOf<IQuirnServerActivity> sinks;  // with simpleSinks at the place of its first
    const StringAttr graphName;                  // null for child graphs
    Owned<CGraphResults> results;
    CGraphResults graphLoopResults;
    ActivityArray &graphDefinition; // the query factory's
    BriefMutex evaluateCrit;
    const Linked<IProbeManager> probeManager;
    IQuirnServerActivity *const parentActivity;
    const unsigned id;
    unsigned loopCounter = 0; // of an iteration graph
    const SinkMode sinkMode;
    Linked<IException> exception GUARDED_BY(eCrit); // the first
    BriefMutex eCrit;
    std::atomic<bool> hasFailed{false}; // there is an exception; changed under eCrit
};
