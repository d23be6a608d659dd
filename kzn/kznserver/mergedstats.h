#pragma once

#include "platform/observe/statistics.h"

/// Adds to the values that the gatherer has already, so that several instances are reported as one.
class MergingStatsGatherer : public CInterfaceOf<IStatisticGatherer>
{
public:
    explicit MergingStatsGatherer(IStatisticGatherer &gatherer) : gatherer(gatherer) {}

    void beginScope(const StatisticScopeId &scope) override { gatherer.beginScope(scope); }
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

/// Gathers the statistics of one more instance of a graph. Without a gatherer, nobody wants them in detail.
template <class Graph> void gatherMerged(const Graph &graph, IStatisticGatherer *gatherer)
{
    if (!gatherer)
        return graph.gatherStatistics(nullptr);
    MergingStatsGatherer merging(*gatherer);
    graph.gatherStatistics(&merging);
}
