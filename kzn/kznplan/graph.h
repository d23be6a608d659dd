#pragma once

#include "kzn/kznplan/results.h"

class ActivityArray;
class CGraphIterationInfo;
class IActivityGraph;
class IEngineRowStream;
class IFinalQuirnInput;
class IProbeManager;
class IPropertyTree;
class IQuirnAgentContext;
class IQuirnContextLogger;
class IQuirnServerActivity;
class IQuirnServerChildGraph;
class IQuirnServerLoopResultProcessor;
class IStatisticGatherer;
class RowCollector;

/// The results of a graph's current run, and those that a graph loop collects over its iterations.
class ILocalGraphEx : public IOxtGraphResults
{
public:
    virtual CGraphResults &useResults() = 0; // of the current run, borrowed until it ends
    virtual CGraphResults &queryGraphLoopResults() = 0;
};

/// One instance of a graph. Its creator calls onCreate once. After that, it can run any number of times.
class IActivityGraph : public IInterface
{
public:
    virtual void abort() = 0;
    virtual void reset() = 0;
    virtual void execute() = 0; // only for top-level graphs, and only once
    virtual void getProbeResponse(IPropertyTree *query) = 0;
    virtual void onCreate(IHVundArg *colocalParent) = 0;
    virtual void noteException(IException *e) = 0; // only the first exception is kept
    virtual void checkAbort() = 0;                 // throws the exception that was noted
    // These return three interfaces of the graph, borrowed.
    virtual IVundChildGraph *queryChildGraph() = 0;
    virtual ILocalGraphEx *queryLocalGraph() = 0;
    virtual IQuirnServerChildGraph *queryLoopGraph() = 0;
    /// Returns a new instance for one iteration of a delayed graph. The extract is borrowed as long as the iteration
    /// exists.
    virtual IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *ctx, unsigned loopCounter,
                                                            unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual const char *queryName() const = 0;
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0; // may be null
    /// Call this for a library's graph, before onCreate. Its log lines have the name, and its code finds the values
    /// that all runs of the library share under that sequence.
    virtual void setLibrary(const char *name, unsigned onceSequence) = 0;
    virtual unsigned queryWorkflowId() const = 0;
};

/// The child graphs of a run, by the ids of their queries. Most runs have few.
using ChildGraphs = MapToMyClass<unsigned, IActivityGraph>;

/// The interface of a graph for loops and library calls, which use it from one thread at a time.
class IQuirnServerChildGraph : public IInterface
{
public:
    virtual void beforeExecute() = 0;
    virtual IFinalQuirnInput *startOutput(unsigned id, unsigned parentExtractSize, const byte *parentExtract,
                                          bool paused) = 0;
    virtual IFinalQuirnInput *selectOutput(unsigned id) = 0;
    virtual void setInputResult(unsigned id, std::unique_ptr<CGraphResult> result) = 0;
    // returns true if the input was taken
    virtual bool querySetInputResult(unsigned id, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0;
    /// Appends the sinks that never run if the graph's owner reads these outputs. The owner has to stop them, because
    /// otherwise a splitter keeps all rows for them.
    virtual void listUnusedSinks(const UnownedArrayOf<IFinalQuirnInput> &readOutputs,
                                 UnownedArrayOf<IEngineRowStream> &unused) = 0;
    /// Returns the results, borrowed until afterExecute.
    virtual CGraphResults &execute(unsigned parentExtractSize, const byte *parentExtract) = 0;
    /// Does the same for a graph that has only this result: `rows` gets its rows, and nothing is stored. Returns false
    /// for other graphs, and has then done nothing.
    virtual bool executeOutput(unsigned id, unsigned parentExtractSize, const byte *parentExtract,
                               RowCollector &rows) = 0;
    virtual void afterExecute() = 0;
    virtual void clearGraphLoopResults() = 0;
    virtual void executeGraphLoop(unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual void setGraphLoopResult(unsigned id, std::unique_ptr<CGraphResult> result) = 0;
    virtual CGraphResults &queryGraphLoopResults() = 0;
    // These are for iterations of a parallel graph loop.
    [[nodiscard]] virtual CGraphIterationInfo *selectGraphLoopOutput() = 0; // new; null for other graphs
    virtual void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor) = 0;
    virtual void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor) = 0;
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0;
};

/// Returns a new reference. The caller has to call onCreate. If `graphName` is null, it is a child graph. `numParallel`
/// is the number of threads that may evaluate it in parallel.
IActivityGraph *createActivityGraph(IQuirnAgentContext *ctx, const char *graphName, unsigned id,
                                    ActivityArray &childFactories, IQuirnServerActivity *parentActivity,
                                    IProbeManager *probeManager, unsigned numParallel);
