#pragma once

#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/probe.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznserver/graphcontext.h"
#include "kzn/kznserver/placeholders.h"
#include "platform/threads/thread.h"

#include <memory>

/// Returns what the target has to read: the source's output or, if there is a probe manager, a probe on that output.
IFinalQuirnInput *probeOutput(IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes, IFinalQuirnInput *output,
                              IQuirnServerActivity *source, IQuirnServerActivity *target, unsigned sourceIdx,
                              unsigned targetIdx, unsigned iteration);

/// Runs several cheap sinks one after another, as if they were one sink.
class CSequentialSinkSet : public CQuirnServerActivity
{
public:
    explicit CSequentialSinkSet(const UnownedArrayOf<IQuirnServerActivity> &sinks)
        : CQuirnServerActivity(*new CPseudoArg), subsinks(sinks)
    {
    }

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void abort() override;
    void reset() override;
    IFinalQuirnInput *querySelectOutput(unsigned id) override;
    const void *nextRow() override { throwInternalError(); }

private:
    const UnownedArrayOf<IQuirnServerActivity> subsinks; // in the order in which they run
};

/// Holds the activities of a graph, connected to each other, and runs its sinks.
///
/// There are four ways to run it:
/// - execute() runs a top-level graph.
/// - evaluate() runs a child query, once for each parent row.
/// - beforeExecute, execute(extract) and afterExecute run the body of a loop or library.
/// - executeGraphLoop runs the body of a graph loop.
class CActivityGraph : public CInterfaceOf<IQuirnServerChildGraph>, // first, because each iteration calls it
                       public IActivityGraph,
                       public IVundChildGraph,
                       public ILocalGraphEx
{
public:
    using Counted = CInterfaceOf<IQuirnServerChildGraph>;
    COUNT_THROUGH(Counted)

    CActivityGraph(IQuirnAgentContext &ctx, const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                   ActivityArray &graphDefinition, IProbeManager *probeManager);
    ~CActivityGraph() override;

    void createGraph(); // creates and connects the activities; call it once, after construction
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
    const char *queryName() const override { return graphName.c_str(); }
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override;
    void setLibrary(const char *name, unsigned onceSequence) override
    {
        if (ownContext)
            ownContext->forActivities.setLibrary(name, onceSequence);
    }
    unsigned queryWorkflowId() const override { return graphDefinition.queryWorkflowId(); }

    // IVundChildGraph
    IOxtGraphResults *evaluate(unsigned parentExtractSize, const byte *parentExtract) override;

    // ILocalGraphEx
    void getLinkedResult(unsigned &count, const byte **&rows, unsigned resultId) override;
    void getDictionaryResult(unsigned &count, const byte **&rows, unsigned resultId) override;
    const void *getLinkedRowResult(unsigned resultId) override;
    CGraphResults &useResults() override { return results; }
    CGraphResults &queryGraphLoopResults() override { return graphLoopResults; }

    // IQuirnServerChildGraph
    void beforeExecute() override;
    IFinalQuirnInput *startOutput(unsigned outputId, unsigned parentExtractSize, const byte *parentExtract,
                                  bool paused) override;
    IFinalQuirnInput *selectOutput(unsigned outputId) override;
    void setInputResult(unsigned resultId, std::unique_ptr<CGraphResult> result) override
    {
        useResults().setResult(resultId, std::move(result));
    }
    bool querySetInputResult(unsigned resultId, unsigned sourceIdx, IFinalQuirnInput *borrowed) override;
    void listUnusedSinks(const UnownedArrayOf<IFinalQuirnInput> &readOutputs,
                         UnownedArrayOf<IEngineRowStream> &unused) override;
    CGraphResults &execute(unsigned parentExtractSize, const byte *parentExtract) override;
    bool executeOutput(unsigned id, unsigned parentExtractSize, const byte *parentExtract, RowCollector &rows) override;
    void afterExecute() override;
    void clearGraphLoopResults() override;
    void executeGraphLoop(unsigned parentExtractSize, const byte *parentExtract) override;
    void setGraphLoopResult(unsigned resultId, std::unique_ptr<CGraphResult> result) override;
    CGraphIterationInfo *selectGraphLoopOutput() override { return nullptr; }
    void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor) override;
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor) override;

protected:
    void joinCheapSinks();
    void connectDependency(const ActivityArray::Edge &edge);
    void connectInput(unsigned target, unsigned targetIdx, unsigned source, unsigned sourceIdx, unsigned iteration);
    void doExecute(unsigned parentExtractSize, const byte *parentExtract);
    void findOutput(unsigned outputId);
    bool listRestarted(IQuirnServerActivity &activity);
    /// Also notes a failure, which ends the other sinks.
    void executeSink(IQuirnServerActivity &sink, unsigned parentExtractSize, const byte *parentExtract);
    void runParallel(unsigned parentExtractSize, const byte *parentExtract);
    unsigned runQuick(unsigned parentExtractSize, const byte *parentExtract);
    void runPersistent(unsigned parentExtractSize, const byte *parentExtract);

    /// The contexts that activities are created with if several instances of the graph may run at once.
    struct OwnContext
    {
        OwnContext(IQuirnAgentContext &ctx, CActivityGraph &graph);

        ActivityGraphAgentContext forActivities;
        ActivityGraphCodeContext forCode;
    };
    OwnContext &useOwnContext();

    /// Runs one sink on a thread that is kept for the next run.
    class SinkThread : public CInterface, public IThreaded
    {
    public:
        SinkThread(CActivityGraph &parent, IQuirnServerActivity &sink) : parent(parent), sink(sink) {}
        void threadmain() override { parent.executeSink(sink, parentExtractSize, parentExtract); }
        void start(unsigned size, const byte *extract)
        {
            parentExtractSize = size;
            parentExtract = extract;
            thread.start(true);
        }
        void join() { thread.join(); } // throws if the run has failed

    private:
        CActivityGraph &parent;
        IQuirnServerActivity &sink;
        const byte *parentExtract = nullptr;
        unsigned parentExtractSize = 0;
        CThreadedPersistent thread{"SinkThread", this}; // last member: its destructor waits for the run
    };

    IQuirnAgentContext &ctx;                   // the context that the graph was created with
    std::unique_ptr<OwnContext> ownContext;    // null if activities use `ctx`
    IArrayOf<IQuirnServerActivity> activities; // by position in the definition
    IArrayOf<IQuirnProbe> probes;
    UnownedArrayOf<IActivityBase> debugged; // filled last; has room for all activities if there is a debugger
    IArrayOf<SinkThread> threads;
    Owned<CSequentialSinkSet> cheapSinks;       // if there are several that need no thread of their own
    UnownedArrayOf<IQuirnServerActivity> sinks; // cheapSinks is at the position of its first sink
    /// All activities in the order in which they start, if all of them can restart.
    UnownedArrayOf<IQuirnServerActivity> restarted;
    IQuirnServerActivity *output = nullptr; // the only sink, if executeOutput can use it
    bool isOutputKnown = false;             // findOutput was called
    bool isReady = false;                   // the last run was successful, and the next one restarts the activities
    const std::string graphName;            // empty for child graphs
    CGraphResults results{ctx};
    CGraphResults graphLoopResults{ctx};
    ActivityArray &graphDefinition; // owned by the query factory
    BriefMutex evaluateCrit;
    const Linked<IProbeManager> probeManager;
    IQuirnServerActivity *const parentActivity;
    const unsigned id;
    unsigned loopCounter = 0; // number of the iteration, if a loop created this graph
    const SinkMode sinkMode;
    bool areProbablyQuick = false;                  // whether no sink is worth a thread before it has taken long
    Linked<IException> exception GUARDED_BY(eCrit); // the first failure
    BriefMutex eCrit;
    std::atomic<bool> hasFailed{false}; // whether `exception` is set; changed under eCrit
};
