#pragma once

#include "kzn/kzn/sinkmode.h"
#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/characteristics.h"
#include "platform/runtime/translationmode.h"

class IActivityGraph;
class IProbeManager;
class IQuirnAgentContext;
class IQuirnServerActivity;
class StatisticsMapping;
struct IHVundArg;
struct IOutputMetaData;

/// Makes the instances of one activity. Inputs and dependencies are positions in the activity array.
class IQuirnServerActivityFactory : public IActivityFactory
{
public:
    virtual IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const = 0;
    virtual void setInput(unsigned idx, unsigned source, unsigned sourceidx) = 0; // 1447 when it cannot be
    virtual bool isSink() const = 0;
    virtual bool isFunction() const = 0;
    virtual unsigned getInput(unsigned idx, unsigned &sourceidx) const = 0; // NotFound: no such input
    virtual unsigned querySubgraphId() const = 0;
    /// Of what reads or writes results of a graph: that graph, 0 for the whole. Of a loop: its body.
    virtual unsigned queryGraphId() const { return 0; }
    virtual void addDependency(unsigned source, VundActivityKind sourceKind, unsigned sourceIdx, int controlId,
                               const char *edgeId) = 0;
    virtual const IntArray &queryDependencies() const = 0; // the four lists are parallel
    virtual const IntArray &queryDependencyIndexes() const = 0;
    virtual const IntArray &queryDependencyControlIds() const = 0;
    virtual const StringArray &queryDependencyEdgeIds() const = 0;
    virtual IOutputMetaData *queryOutputMeta() const = 0;
    virtual void setOutputMeta(IOutputMetaData *linked) = 0; // what the graph says of it, and the helper does not
    virtual bool makesGroups() const = 0;                    // of rows that come without
    /// Of an output that is not the only one of its graph for a result: see IZorvProtocolResultsWriter::createRows.
    virtual void setResultPlace(unsigned) {}
    virtual IHVundArg &getHelper() const = 0; // new reference
    /// Fails when a helper, which a run has started, has other flags than those that the factory relies on.
    virtual void checkFixedFlags(IHVundArg &started) const = 0;
    virtual IQuirnServerActivity *createFunction(IHVundArg &takenHelper, IProbeManager *probeManager) const = 0;
    /// What an instance has measured and counted by its end.
    virtual void addRun(const ActivityFigures &run, const CRuntimeStatisticCollection &others) const = 0;
    /// What an instance has done by its end, of its output `idx`.
    virtual void noteRuns(unsigned idx, unsigned starts, unsigned rows) const = 0;
    /// Appends a graph for each child query, created and known to the context.
    virtual void onCreateChildQueries(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                      IArrayOf<IActivityGraph> &childGraphs, IQuirnServerActivity *parentActivity,
                                      IProbeManager *probeManager, unsigned numParallel) const = 0;
    virtual void noteDependent(unsigned target) = 0;
    [[nodiscard]] virtual IActivityGraph *createChildGraph(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                                           unsigned childId, IQuirnServerActivity *parentActivity,
                                                           IProbeManager *probeManager) const = 0; // new reference
    virtual uint64_t queryLocalTimeNs() const = 0;
    virtual bool isGraphInvariant() const = 0; // a choice that is the same for a whole iteration
    virtual unsigned numInputs() const = 0;
    virtual unsigned countOutputs() const = 0; // that others can read; a sink has none
    virtual const StatisticsMapping &queryStatsMapping() const = 0;
    virtual bool isInputOrdered(bool consumerOrdered, unsigned idx) const = 0;
    virtual unsigned getHeapFlags() const = 0;
    virtual bool isActivityCodeSigned() const = 0;
    virtual RecordTranslationMode getEnableFieldTranslation() const = 0;
    virtual SinkMode getSinkMode() const = 0; // of its child graphs
    virtual bool executeDependenciesSequentially() const = 0;
    virtual bool startInputsSequentially() const = 0;
    virtual QuirnSourceCharacteristics getActivityCharacteristics() const = 0;
    virtual StringBuffer &describe(StringBuffer &out) const = 0; // appends "12(sort)"
};
