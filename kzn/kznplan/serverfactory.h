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

/// Makes the instances of one activity. Inputs and dependencies are given as positions in the activity array.
class IQuirnServerActivityFactory : public IActivityFactory
{
public:
    virtual IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const = 0;
    virtual void setInput(unsigned idx, unsigned source, unsigned sourceidx) = 0; // throws 1447 if that is not possible
    virtual bool isSink() const = 0;
    virtual bool isFunction() const = 0;
    virtual unsigned getInput(unsigned idx, unsigned &sourceidx) const = 0; // NotFound: there is no such input
    virtual unsigned querySubgraphId() const = 0;
    /// For an activity that reads or writes results of a graph, returns that graph, or 0 for the whole one. For a loop,
    /// returns its body.
    virtual unsigned queryGraphId() const { return 0; }
    virtual void addDependency(unsigned source, VundActivityKind sourceKind, unsigned sourceIdx, int controlId,
                               const char *edgeId) = 0;
    /// An activity that has to run before this one. See IQuirnServerActivity::addDependency.
    struct Dependency
    {
        unsigned source, sourceIdx;
        int controlId;
        StringAttr edgeId;
    };
    virtual const std::vector<Dependency> &queryDependencies() const = 0;
    virtual IOutputMetaData *queryOutputMeta() const = 0;
    virtual void setOutputMeta(IOutputMetaData *linked) = 0; // for what only the graph shows about the format, and not
                                                             // the helper
    virtual bool makesGroups() const = 0;                    // makes groups of rows that come without any
    /// For one of several outputs in a graph that write the same result: see IZorvProtocolResultsWriter::createRows.
    virtual void setResultPlace(unsigned) {}
    virtual IHVundArg &getHelper() const = 0; // new reference
    /// Fails if a helper that a run has started has other flags than those on which the factory relies.
    virtual void checkFixedFlags(IHVundArg &started) const = 0;
    virtual IQuirnServerActivity *createFunction(IHVundArg &takenHelper, IProbeManager *probeManager) const = 0;
    /// Adds the starts and rows of an instance's output `idx` when the instance ends.
    virtual void noteRuns(unsigned idx, unsigned starts, unsigned rows) const = 0;
    /// Appends a graph for each child query. The graphs are created and registered with the context.
    virtual void onCreateChildQueries(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                      IArrayOf<IActivityGraph> &childGraphs, IQuirnServerActivity *parentActivity,
                                      IProbeManager *probeManager, unsigned numParallel) const = 0;
    virtual void noteDependent(unsigned target) = 0;
    [[nodiscard]] virtual IActivityGraph *createChildGraph(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                                           unsigned childId, IQuirnServerActivity *parentActivity,
                                                           IProbeManager *probeManager) const = 0; // new reference
    virtual bool isGraphInvariant() const = 0; // it makes a choice that stays the same for a whole iteration
    virtual unsigned numInputs() const = 0;
    virtual unsigned countOutputs() const = 0; // counts outputs that others can read; a sink has none
    virtual const StatisticsMapping &queryStatsMapping() const = 0;
    virtual bool isInputOrdered(bool consumerOrdered, unsigned idx) const = 0;
    virtual unsigned getHeapFlags() const = 0;
    virtual bool isActivityCodeSigned() const = 0;
    virtual RecordTranslationMode getEnableFieldTranslation() const = 0;
    virtual SinkMode getSinkMode() const = 0; // for its child graphs
    virtual bool executeDependenciesSequentially() const = 0;
    virtual bool startInputsSequentially() const = 0;
    virtual QuirnSourceCharacteristics getActivityCharacteristics() const = 0;
    virtual StringBuffer &describe(StringBuffer &out) const = 0; // appends "12(sort)"
};
