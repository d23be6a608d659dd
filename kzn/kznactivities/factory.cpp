#include "kzn/kznactivities/factory.h"

#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/nodefiles.h"

void CAgentActivityFactory::getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const
{
    if (datafile)
        addXrefFileInfo(reply, *datafile);
}

void CAgentActivityFactory::gatherStats(IStatisticGatherer &builder, int channel, bool reset) const
{
    REQUIRE(channel != -1);
    builder.beginSubGraphScope(subgraphId);
    builder.beginActivityScope(id);
    builder.beginChannelScope(unsigned(channel));
    mystats->recordStatistics(builder);
    builder.endScope();
    for (unsigned i = 0; i < childQueries.length(); ++i) {
        builder.beginChildGraphScope(childQueryIndexes.item(i));
        childQueries.item(i)->gatherStats(builder, channel, reset);
        builder.endScope();
    }
    builder.endScope();
    builder.endScope();
}

void CAgentActivityFactory::createChildGraphs(IQuirnAgentContext *ctx, IHVundArg *helper,
                                              IArrayOf<IActivityGraph> &graphs) const
{
    constexpr unsigned oneUser = 1;
    for (unsigned i = 0; i < childQueries.length(); ++i) {
        const unsigned childId = childQueryIndexes.item(i);
        IActivityGraph *graph = createActivityGraph(ctx, nullptr, childId, *childQueries.item(i), nullptr,
                                                    ctx->queryProbeManager(), oneUser);
        graphs.append(graph);
        ctx->noteChildGraph(childId, graph);
        graph->onCreate(helper);
    }
}
