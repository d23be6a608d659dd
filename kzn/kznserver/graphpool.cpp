#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/graphvariants.h"
#include "kzn/kznserver/mergedstats.h"

namespace {

/// A pool of instances of a child query. It creates an instance whenever none is idle, and keeps all instances that
/// have not failed.
class CProxyActivityGraph : public CRefusingActivityGraph, public IVundChildGraph
{
public:
    COUNT_THROUGH(CInterface)

    CProxyActivityGraph(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                        IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition)
        : CRefusingActivityGraph(graphName, id, parentActivity, graphDefinition), ctx(ctx)
    {
    }

    IVundChildGraph *queryChildGraph() override { return this; }

    IOxtGraphResults *evaluate(unsigned parentExtractSize, const byte *parentExtract) override
    {
        Owned<CActivityGraph> graph(takeIdle());
        if (!graph)
            graph.take(createInstance());
        Owned<IOxtGraphResults> results(graph->evaluate(parentExtractSize, parentExtract));
        LockScope block(graphCrit);
        stack.append(graph.detach());
        return results.detach();
    }

    /// Gathers the statistics of the idle instances.
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override
    {
        LockScope block(graphCrit);
        for (const CActivityGraph *graph : stack)
            gatherMerged(*graph, statsBuilder);
    }

private:
    CActivityGraph *takeIdle()
    {
        LockScope block(graphCrit);
        return stack.length() ? stack.detachLast() : nullptr;
    }
    CActivityGraph *createInstance() const
    {
        Owned<CActivityGraph> graph(
            new CActivityGraph(ctx, graphName.get(), id, parentActivity, graphDefinition, nullptr));
        graph->createGraph();
        graph->onCreate(colocalParent);
        return graph.detach();
    }

    IQuirnAgentContext &ctx;
    mutable BriefMutex graphCrit;
    IArrayOf<CActivityGraph> stack GUARDED_BY(graphCrit); // idle instances; the last one is taken first
};

} // namespace

IActivityGraph *createActivityGraphPool(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                                        IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition)
{
    return new CProxyActivityGraph(ctx, graphName, id, parentActivity, graphDefinition);
}
