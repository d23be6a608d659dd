/*
 * Chooses the form of an activity graph: delayed, a pool for parallel users, or a single graph
 * built at once. The caller owns the result.
 */
#include "kzn/kznplan/graph.h"
#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/graphvariants.h"
#include "platform/debugger/debugger.h"

IActivityGraph *createActivityGraph(IQuirnAgentContext *ctx, const char *graphName, unsigned id,
                                    ActivityArray &childFactories, IQuirnServerActivity *parentActivity,
                                    IProbeManager *probeManager, unsigned numParallel)
{
    if (childFactories.isDelayed()) {
        REQUIRE(numParallel == 1);
        return createDelayedActivityGraph(graphName, id, parentActivity, childFactories, probeManager);
    }
    // Probes rule out a pool: with numParallel 4 and a probeManager, one graph is still built
    // below, between startChildGraph and endChildGraph.
    if (numParallel != 1 && !probeManager)
        return createActivityGraphPool(*ctx, graphName, id, parentActivity, childFactories);

    Owned<IProbeManager> childManager(probeManager ? probeManager->startChildGraph(id, parentActivity) : nullptr);
    Owned<CActivityGraph> graph(
        new CActivityGraph(*ctx, graphName, id, parentActivity, childFactories, childManager.get()));
    graph->createGraph();
    if (probeManager)
        probeManager->endChildGraph(childManager.get(), parentActivity);
    return graph.detach();
}
