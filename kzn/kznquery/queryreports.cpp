// What operators can ask about a loaded query: statistics, graphs, and the files that it uses.
#include "kzn/kznplan/statistics.h"
#include "kzn/kznquery/loadedquery.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/log.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

void CQueryFactory::resetQueryTimings()
{
    allActivities.forEach([](unsigned, IActivityFactory *activity) { activity->resetNodeProgressInfo(); });
}

void CQueryFactory::getActivityMetrics(StringBuffer &reply) const
{
    StringBuffer metrics, name;
    encodeXML(queryQueryName(), name);
    allActivities.forEach([&](unsigned, const IActivityFactory *activity) {
        metrics.clear();
        activity->getActivityMetrics(metrics);
        if (metrics.isEmpty())
            return;
        reply.appendFormat("  <activity query='%s' id='%u' channel='%u'>\n", name.text(), activity->queryId(),
                           queryChannel());
        reply.append(metrics).append("\n  </activity>\n");
    });
}

void CQueryFactory::gatherStats(IConstWorkUnit *statsWu, const char *graphName, int channel, bool reset) const
{
    if (!dll)
        return;
    if (graphName)
        return gatherOneGraphStats(*statsWu, graphName, channel, reset);
    CRuntimeStatisticCollection total(accumulatedStatistics);
    stats.sum(total);
    if (reset)
        stats.reset();
    if (!queryChannel())
        allActivities.forEach([&](unsigned, const IActivityFactory *activity) { activity->sumStats(total); });
    StringArray names;
    getGraphNames(names);
    for (unsigned i = 0; i < names.length(); ++i)
        gatherOneGraphStats(*statsWu, names.item(i), channel, reset);

    Owned<IWorkUnit> update(statsWu->lock());
    Owned<IStatisticGatherer> gatherer(createGlobalStatisticGatherer(update.get()));
    constexpr int noChannel = -1;
    if (channel != noChannel)
        gatherer->beginChannelScope(unsigned(channel));
    total.recordStatistics(*gatherer);
    if (channel != noChannel)
        gatherer->endScope();
    update->commit();
}

void CQueryFactory::gatherOneGraphStats(IConstWorkUnit &statsWu, const char *graphName, int channel, bool reset) const
{
    const ActivityArray *activities = graphMap.getValue(graphName);
    if (!activities) {
        DBGLOG("Unable to retrieve activity graph for %s", graphName);
        return;
    }
    constexpr unsigned noSubgraph = 0;
    constexpr bool addToOthers = true; // the server and each channel report in turn
    Owned<IWUGraphStats> graphStats(statsWu.createGraphStats(graphName, SCTquirn, queryStatisticsComponentName(),
                                                             activities->queryWorkflowId(), noSubgraph, addToOthers));
    activities->gatherStats(*graphStats->queryGatherer(), channel, reset);
}

void CQueryFactory::getGraphNames(StringArray &ret) const
{
    const IConstWorkUnit *workunit = queryWorkUnit();
    REQUIRE(workunit);
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); ++i) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        ret.append(graph->queryName());
    }
}

IPropertyTree *CQueryFactory::cloneQueryXGMML() const
{
    REQUIRE(dll && dll->queryWorkUnit());
    const IConstWorkUnit &workunit = *dll->queryWorkUnit();
    Owned<IPropertyTree> query(createPTree("Query"));
    for (unsigned i = 0; i < workunit.numGraphs(GraphTypeActivities); ++i) {
        Owned<IWorkUnitGraph> graph(workunit.getGraph(i, GraphTypeActivities));
        IPropertyTree *entry = query->addChild("Graph", createPTree("Graph"));
        entry->setAttribute("@id", graph->queryName());
        entry->addChild("xgmml", createPTree("xgmml"))->addChild("graph", graph->getTree(false));
    }
    return query.detach();
}

void CQueryFactory::getQueryInfo(StringBuffer &reply, bool full, const IArrayOf<IQueryFactory> *agentQueries,
                                 const IQuirnContextLogger &logctx) const
{
    Owned<IPropertyTree> info(createPTree("Query"));
    info->setAttribute("@id", queryQueryName());
    if (suspended()) {
        info->writeBool("@suspended", true);
        info->setAttribute("@error", queryErrorMessage());
    }
    if (full)
        allActivities.forEach(
            [&](unsigned, const IActivityFactory *activity) { activity->getXrefInfo(*info, logctx); });
    if (agentQueries && std::any_of(agentQueries->begin(), agentQueries->end(),
                                    [](const IQueryFactory *agent) { return agent->suspended(); }))
        for (const char *attribute : {"@suspended", "@agentSuspended", "@slaveSuspended"})
            info->writeBool(attribute, true);
    toXML(info.get(), reply);
}
