#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/graph.h"

/// Base of classes that take the place of a graph but cannot run. Functions that a class does not override throw.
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
    void setLibrary(const char *, unsigned) override { throwInternalError(); }
    unsigned queryWorkflowId() const override { return graphDefinition.queryWorkflowId(); }

protected:
    CRefusingActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                           ActivityArray &graphDefinition)
        : graphName(graphName), id(id), parentActivity(parentActivity), graphDefinition(graphDefinition)
    {
    }

    const StringAttr graphName; // null for child graphs
    const unsigned id;
    IQuirnServerActivity *const parentActivity; // borrowed, like the other pointers
    ActivityArray &graphDefinition;
    IHVundArg *colocalParent = nullptr;
};

/// Creates a pool of instances of a child query. It has as many instances as there are threads that evaluate the query
/// at the same time.
IActivityGraph *createActivityGraphPool(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                                        IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition);
/// Creates an object that builds no activities itself. It builds a graph for each iteration of a parallel graph loop.
IActivityGraph *createDelayedActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                                           ActivityArray &graphDefinition, IProbeManager *probeManager);
