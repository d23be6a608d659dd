/*
 * Reads the settings of a node when a query is loaded, keeps its inputs and dependencies, and
 * creates the child graphs its activities need. Hints on the node win over the options of the
 * query. Activities hand their figures back when they end: the base factory keeps them in mystats
 * and derives those of its single output from there, while the factory for many outputs keeps a
 * collection for each. gatherStats writes mystats in nested scopes and goes down into the child
 * queries.
 */
#include "kzn/kznserver/factory.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/queryfactory.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/steperror.h"

namespace {

void addRuns(CRuntimeStatisticCollection &edge, unsigned starts, unsigned rows)
{
    if (rows)
        edge.add(StNumRowsProcessed, rows);
    if (!starts)
        return;
    edge.add(StNumStarts, starts);
    edge.add(StNumStops, starts);
    // Set instead of added, so that it stays 1 however many runs are noted.
    edge.set(StNumSlaves, 1);
}

} // namespace

CQuirnServerActivityFactory::CQuirnServerActivityFactory(const ActivityNode &node, const StatisticsMapping &stats)
    : ActivityFactoryOf(node, stats), isRoot(node.isRoot())
{
    const IPropertyTree &tree = node.tree;
    const QueryOptions &options = node.queryFactory.queryOptions();

    optUnordered = !tree.readBool("att[@name='ordered']/@value", true);
    heapFlags = unsigned(tree.readInt("hint[@name='heapflags']/@value", int(options.heapFlags)));
    const char *mode = tree.queryText("hint[@name='sinkmode']/@value");
    sinkMode = mode ? ::getSinkMode(mode) : options.sinkMode;
    forceExecuteDependenciesSequentially =
        tree.readBool("hint[@name='executedependenciessequentially']/@value", options.executeDependenciesSequentially);
    forceStartInputsSequentially =
        tree.readBool("hint[@name='startinputssequentially']/@value", options.startInputsSequentially);
    defaultActivityCharacteristics = tree.readBool("hint[@name='hasrowlatency']/@value")
                                         ? QuirnSourceCharacteristics::hasRowLatency
                                         : QuirnSourceCharacteristics::none;
}

/// If there can be any number of inputs, one that was not set counts as output 0 of the first activity.
void CQuirnServerActivityFactory::setInput(unsigned idx, unsigned source, unsigned sourceidx)
{
    const char *file = sanitizeSourceFile(__FILE__);
    if (idx >= mostInputs)
        throwForStep(
            id,
            makeErrorf(
                errorInput,
                "Internal error: id = %u : setInput() parameter out of bounds idx = %u at %s(%d). A %s reads only %u "
                "input%s",
                id, idx, file, __LINE__, getActivityText(getKind()), mostInputs, mostInputs == 1 ? "" : "s"));
    // Inputs may arrive in any order: setting idx 2 first makes three entries, and the gaps keep
    // their filler until they are set. With a fixed limit the filler is NotFound, which tells a
    // first call for an idx from a second. With any number of inputs the filler is a valid source,
    // so there a later call simply replaces the entry.
    if (idx >= inputs.size())
        inputs.resize(idx + 1, {mostInputs == anyNumber ? 0 : NotFound, 0});
    else if (mostInputs != anyNumber && inputs[idx].source != NotFound)
        throwForStep(
            id,
            makeErrorf(errorInput,
                       "Internal error: id = %u : setInput() called twice for input = %u source = %u  inputidx = %u  "
                       "sourceidx = %u at %s(%d)",
                       id, inputs[idx].source, source, inputs[idx].sourceIdx, sourceidx, file, __LINE__));
    inputs[idx] = {source, sourceidx};
}

void CQuirnServerActivityFactory::addDependency(unsigned source, VundActivityKind, unsigned sourceIdx, int controlId,
                                                const char *edgeId)
{
    dependencies.push_back({source, sourceIdx, controlId, edgeId});
}

IQuirnServerActivity *CQuirnServerActivityFactory::createFunction(IHVundArg &takenHelper, IProbeManager *) const
{
    // The helper was handed over by the caller, so its reference is released before the throw.
    // Only factories that override this method can create functions.
    takenHelper.Release();
    throwInternalError();
}

void CQuirnServerActivityFactory::throwChangedFlags(const FixedFlags &fixed, unsigned found) const
{
    // Both numbers show only the relevant bits, because fixed.flags was masked when it was stored.
    // With relevant 0x4, a helper that returns 0x7 where 0 was stored is reported as 0x4 against
    // 0x0.
    throwErrorf(errorWrongActivity,
                "The flags of the helper of %s %u are 0x%x, but were 0x%x when the query was loaded. A request cannot "
                "choose these flags: use two activities",
                getActivityText(kind), id, found & fixed.relevant, fixed.flags);
}

StringBuffer &CQuirnServerActivityFactory::describe(StringBuffer &out) const
{
    return out.appendFormat("%u(%s)", id, getActivityText(kind));
}

// ---- Child queries -----------------------------------------------------------------------------------------------

void CQuirnServerActivityFactory::onCreateChildQueries(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                                       IArrayOf<IActivityGraph> &childGraphs,
                                                       IQuirnServerActivity *parentActivity,
                                                       IProbeManager *probeManager, unsigned numParallel) const
{
    for (unsigned i = 0; i < childQueries.length(); ++i) {
        unsigned childId = childQueryIndexes.item(i);
        IActivityGraph *graph = createActivityGraph(ctx, nullptr, childId, *childQueries.item(i), parentActivity,
                                                    probeManager, numParallel);
        childGraphs.append(graph);
        // Noted before onCreate, so that the context can already find the graph by its id while
        // onCreate runs.
        ctx->noteChildGraph(childId, graph);
        graph->onCreate(colocalArg);
    }
}

IActivityGraph *CQuirnServerActivityFactory::createChildGraph(IQuirnAgentContext *ctx, IHVundArg *colocalArg,
                                                              unsigned childId, IQuirnServerActivity *parentActivity,
                                                              IProbeManager *probeManager) const
{
    // The position of an id in childQueryIndexes is also that of its factories in childQueries.
    unsigned match = childQueryIndexes.find(childId);
    REQUIRE(match != NotFound);
    constexpr unsigned oneUser = 1;
    // A count of one rules out a pool, and a delayed graph accepts no other count. Owned releases
    // the graph if onCreate throws. Otherwise detach passes the reference to the caller, which
    // must keep it, as the context is not told of this graph here.
    Owned<IActivityGraph> graph(
        createActivityGraph(ctx, nullptr, childId, *childQueries.item(match), parentActivity, probeManager, oneUser));
    graph->onCreate(colocalArg);
    return graph.detach();
}

// ---- Statistics over all runs ------------------------------------------------------------------------------------

void CQuirnServerActivityFactory::gatherStats(IStatisticGatherer &builder, int channel, bool reset) const
{
    builder.beginSubGraphScope(subgraphId);
    builder.beginActivityScope(id);
    mystats->recordStatistics(builder);
    for (unsigned i = 0; i < childQueries.length(); ++i) {
        builder.beginChildGraphScope(childQueryIndexes.item(i));
        childQueries.item(i)->gatherStats(builder, channel, reset);
        builder.endScope();
    }
    // Ends the activity scope first, so that the edge is written directly in the subgraph and not
    // inside the activity.
    builder.endScope();
    gatherEdgeStats(builder);
    builder.endScope();
}

void CQuirnServerActivityFactory::gatherEdgeStats(IStatisticGatherer &builder) const
{
    builder.beginEdgeScope(id, 0);
    // A temporary collection: addRun has counted the runs of the only output, so its figures are
    // derived from mystats on each call.
    CRuntimeStatisticCollection output(edgeStatistics);
    mystats->sumOutput(output);
    output.recordStatistics(builder);
    builder.endScope();
}

// ---- Many outputs ------------------------------------------------------------------------------------------------

void CQuirnServerMultiOutputFactory::setNumOutputs(unsigned num)
{
    numOutputs = num;
    edgestatsArray.clear();
    // Makes one collection even if num is 0, because noteRuns then still accepts idx 0. Earlier
    // counts are gone after this.
    for (unsigned i = 0; i < std::max(num, 1u); ++i)
        edgestatsArray.push_back(std::make_unique<CRuntimeStatisticCollection>(edgeStatistics));
}

void CQuirnServerMultiOutputFactory::noteRuns(unsigned idx, unsigned starts, unsigned rows) const
{
    REQUIRE(numOutputs ? idx < numOutputs : idx == 0);
    addRuns(*edgestatsArray[idx], starts, rows);
}

void CQuirnServerMultiOutputFactory::resetNodeProgressInfo()
{
    CQuirnServerActivityFactory::resetNodeProgressInfo();
    for (auto &edge : edgestatsArray)
        edge->reset();
}
