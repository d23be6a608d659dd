#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/graphvariants.h"
#include "platform/observe/statistics.h"

namespace {

/// Adds to what the gatherer holds already, so that several instances are reported as one.
class MergingStatsGatherer : public CInterfaceOf<IStatisticGatherer>
{
public:
    explicit MergingStatsGatherer(IStatisticGatherer &gatherer) : gatherer(gatherer) {}

    void beginScope(const StatisticScopeId &scope) override { gatherer.beginScope(scope); }
    void beginSubGraphScope(unsigned id) override { gatherer.beginSubGraphScope(id); }
    void beginActivityScope(unsigned id) override { gatherer.beginActivityScope(id); }
    void beginEdgeScope(unsigned activityId, unsigned output) override { gatherer.beginEdgeScope(activityId, output); }
    void beginChildGraphScope(unsigned id) override { gatherer.beginChildGraphScope(id); }
    void beginChannelScope(unsigned id) override { gatherer.beginChannelScope(id); }
    void endScope() override { gatherer.endScope(); }
    void addStatistic(StatisticKind kind, uint64_t value) override
    {
        gatherer.updateStatistic(kind, value, queryMergeMode(kind));
    }
    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) override
    {
        gatherer.updateStatistic(kind, value, action);
    }
    IStatisticCollection *getResult() override { return gatherer.getResult(); }

private:
    IStatisticGatherer &gatherer;
};

/// It grows by an instance whenever none is idle, and keeps all but those that failed.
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

    /// Of the instances that are idle.
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override
    {
        LockScope block(graphCrit);
        for (CActivityGraph *graph : stack) {
            if (statsBuilder) {
                MergingStatsGatherer merging(*statsBuilder);
                graph->gatherStatistics(&merging);
            } else
                graph->gatherStatistics(nullptr);
        }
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
    mutable CriticalSection graphCrit;
    IArrayOf<CActivityGraph> stack; // the idle ones; the last is taken first
};

} // namespace

IActivityGraph *createActivityGraphPool(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                                        IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition)
{
    return new CProxyActivityGraph(ctx, graphName, id, parentActivity, graphDefinition);
}
