#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/graph.h"

/// Base of what stands for a graph but is none that runs.
class CRefusingActivityGraph : public CInterface, public IActivityGraph
{
public:
    COUNT_THROUGH(CInterface)

    void abort() override { throwInternalError(); }
    void reset() override { throwInternalError(); }
    void execute() override { throwInternalError(); }
    void getProbeResponse(IPropertyTree *) override { throwInternalError(); }
    void onCreate(IHVundArg *newColocalParent) override { colocalParent = newColocalParent; }
    void noteException(IException *) override { throwInternalError(); }
    void checkAbort() override { throwInternalError(); }
    IVundChildGraph *queryChildGraph() override { throwInternalError(); }
    ILocalGraphEx *queryLocalGraph() override { throwInternalError(); }
    IQuirnServerChildGraph *queryLoopGraph() override { throwInternalError(); }
    IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *, unsigned, unsigned, const byte *) override
    {
        throwInternalError();
    }
    const char *queryName() const override { throwInternalError(); }
    void gatherStatistics(IStatisticGatherer *) const override {}
    void setPrefix(const char *) override {}
    unsigned queryWorkflowId() const override { return graphDefinition.queryWorkflowId(); }

protected:
    CRefusingActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                           ActivityArray &graphDefinition)
        : graphName(graphName), id(id), parentActivity(parentActivity), graphDefinition(graphDefinition)
    {
    }

    const StringAttr graphName; // null for child graphs
    const unsigned id;
    IQuirnServerActivity *const parentActivity; // borrowed, as all others
    ActivityArray &graphDefinition;
    IHVundArg *colocalParent = nullptr;
};

/// As many instances of a child query as threads evaluate it at the same time.
IActivityGraph *createActivityGraphPool(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                                        IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition);
/// Builds nothing itself, but a graph for each iteration of a parallel graph loop.
IActivityGraph *createDelayedActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                                           ActivityArray &graphDefinition, IProbeManager *probeManager);
