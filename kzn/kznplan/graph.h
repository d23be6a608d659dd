#pragma once

#include "kzn/kznplan/results.h"

class ActivityArray;
class CGraphIterationInfo;
class IActivityGraph;
class IFinalQuirnInput;
class IProbeManager;
class IPropertyTree;
class IQuirnAgentContext;
class IQuirnContextLogger;
class IQuirnServerActivity;
class IQuirnServerChildGraph;
class IQuirnServerLoopResultProcessor;
class IStatisticGatherer;

/// The results of a graph's current run, and those that a graph loop collects over its iterations.
class ILocalGraphEx : public IOxtGraphResults
{
public:
    virtual void setResult(unsigned id, IGraphResult *result) = 0; // links
    virtual IEngineRowStream *createResultIterator(unsigned id) = 0;
    virtual void setGraphLoopResult(IGraphResult *result) = 0; // links; numbered from 0 in the order of the calls
    virtual IEngineRowStream *createGraphLoopResultIterator(unsigned id) = 0;
};

/// One instance of a graph. Its maker calls onCreate once; then it runs any number of times.
class IActivityGraph : public IInterface
{
public:
    virtual void abort() = 0;
    virtual void reset() = 0;
    virtual void execute() = 0; // top-level graphs, once
    virtual void getProbeResponse(IPropertyTree *query) = 0;
    virtual void onCreate(IHVundArg *colocalParent) = 0;
    virtual void noteException(IException *e) = 0; // the first one stays for good
    virtual void checkAbort() = 0;                 // throws it
    // Three faces of it, borrowed
    virtual IVundChildGraph *queryChildGraph() = 0;
    virtual ILocalGraphEx *queryLocalGraph() = 0;
    virtual IQuirnServerChildGraph *queryLoopGraph() = 0;
    /// One iteration of a delayed graph, new. The extract is borrowed for the iteration's life.
    virtual IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *ctx, unsigned loopCounter,
                                                            unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual const char *queryName() const = 0;
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0; // may be null
    virtual void setPrefix(const char *name) = 0;                              // stands in its log lines
    virtual unsigned queryWorkflowId() const = 0;
};

/// A graph as loops and library calls drive it, from one thread at a time.
class IQuirnServerChildGraph : public IInterface
{
public:
    virtual void beforeExecute() = 0; // forgets the results of the run before
    virtual IFinalQuirnInput *startOutput(unsigned id, unsigned parentExtractSize, const byte *parentExtract,
                                          bool paused) = 0;
    virtual IFinalQuirnInput *selectOutput(unsigned id) = 0;
    virtual void setInputResult(unsigned id, IGraphResult *result) = 0;                                // links
    virtual bool querySetInputResult(unsigned id, unsigned sourceIdx, IFinalQuirnInput *borrowed) = 0; // true: taken
    /// Appends the sinks that never run when the graph's owner reads these outputs. It has to stop them, or a splitter
    /// keeps all rows for them.
    virtual void listUnusedSinks(const UnownedArrayOf<IFinalQuirnInput> &readOutputs,
                                 UnownedArrayOf<IEngineRowStream> &unused) = 0;
    [[nodiscard]] virtual IQuirnGraphResults *execute(unsigned parentExtractSize,
                                                      const byte *parentExtract) = 0; // new or null
    virtual void afterExecute() = 0;
    virtual void clearGraphLoopResults() = 0;
    virtual void executeGraphLoop(unsigned parentExtractSize, const byte *parentExtract) = 0;
    virtual void setGraphLoopResult(unsigned id, IGraphResult *result) = 0;      // links
    [[nodiscard]] virtual IEngineRowStream *getGraphLoopResult(unsigned id) = 0; // new
    // Iterations of a parallel graph loop
    [[nodiscard]] virtual CGraphIterationInfo *selectGraphLoopOutput() = 0; // new, or null for others
    virtual void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor) = 0;
    virtual void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor) = 0;
    virtual void gatherStatistics(IStatisticGatherer *statsBuilder) const = 0;
};

/// New reference; its onCreate is the caller's. Name null: a child graph. numParallel: threads that may evaluate it at
/// the same time.
IActivityGraph *createActivityGraph(IQuirnAgentContext *ctx, const char *graphName, unsigned id,
                                    ActivityArray &childFactories, IQuirnServerActivity *parentActivity,
                                    IProbeManager *probeManager, unsigned numParallel);
