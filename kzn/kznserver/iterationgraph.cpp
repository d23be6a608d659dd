/*
 * Builds the graph of one loop iteration on demand and connects its result to the iterations that
 * read it. The delayed graph keeps only the definition and makes a new instance for each
 * iteration. An instance starts at the result writer and recursively creates the inputs and
 * dependencies that lead to it; a choice that is invariant in the graph is decided during this, so
 * that it pulls in only the chosen branch. The iteration info then hands the result to its
 * readers, through a splitter if there are several.
 */
#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/graphvariants.h"
#include "kzn/kznserver/iterationinfo.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/activities/framework.h"

namespace {

/// The graph of one iteration. It is built backwards from the activity that writes the iteration's result, so that it
/// contains only what the result needs. It has no sinks: the loop reads its output.
class CIterationActivityGraph : public CActivityGraph
{
public:
    CIterationActivityGraph(IQuirnAgentContext &ctx, const char *graphName, unsigned id,
                            IQuirnServerActivity *parentActivity, ActivityArray &graphDefinition,
                            IProbeManager *probeManager, IHVundArg *colocalParent, unsigned iteration,
                            unsigned parentExtractSize, const byte *parentExtract)
        : CActivityGraph(ctx, graphName, id, parentActivity, graphDefinition, probeManager),
          colocalParent(colocalParent), fixedParentExtractSize(parentExtractSize), fixedParentExtract(parentExtract)
    {
        // Set before any activity is created, because the activities get this context. The graph's
        // own counter is used for connecting inputs and for the iteration info.
        loopCounter = iteration;
        useOwnContext().forActivities.setLoopCounter(iteration);
    }

    void createIterationGraph()
    {
        // Every position gets the same placeholder first, so that activities has the same indexes
        // as graphDefinition and the recursion can fill the positions in any order.
        Owned<CPseudoActivity> placeholder(new CPseudoActivity);
        for (unsigned i = 0; i < graphDefinition.ordinality(); ++i)
            activities.append(placeholder.getLink());
        graphOutputActivityIndex = findResultWriter();
        recursiveCreateGraph(graphOutputActivityIndex);
    }

    CGraphIterationInfo *selectGraphLoopOutput() override
    {
        // Valid only after createIterationGraph, which finds the writer's position.
        IQuirnServerActivity *writer = activities.item(graphOutputActivityIndex);
        return new CGraphIterationInfo(writer, writer->queryOutput(0), 0, loopCounter);
    }
    void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor) override
    {
        // Positions that the result does not need still hold the placeholder, so it gets this call
        // too.
        for (IQuirnServerActivity *activity : activities)
            activity->gatherIterationUsage(processor, fixedParentExtractSize, fixedParentExtract);
    }
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor) override
    {
        for (IQuirnServerActivity *activity : activities)
            activity->associateIterationOutputs(processor, fixedParentExtractSize, fixedParentExtract,
                                                probeManager.get(), probes);
    }

private:
    unsigned findResultWriter() const
    {
        // The first writer found is the one used. A definition without one is an internal error.
        for (unsigned i = 0; i < graphDefinition.ordinality(); ++i)
            if (graphDefinition.item(i).getKind() == VAKgraphloopresultwrite)
                return i;
        throwInternalError();
    }

    void recursiveCreateGraph(unsigned position)
    {
        // An activity with several consumers is reached once through each of them. If 5 and 7 both
        // read 3, the first visit creates 3 and the second returns here, and both are then
        // connected to the same activity.
        bool isMade = activities.item(position)->queryId() != 0; // placeholders have no id
        if (isMade)
            return;
        const IQuirnServerActivityFactory &factory = graphDefinition.serverItem(position);
        // Only an invariant choice can be decided now, from the fixed parent extract alone. Any
        // other choice is created as a normal activity with all its inputs.
        if (factory.isGraphInvariant() && isChoice(factory.getKind())) {
            // Without a chosen input the dependencies are not created either.
            if (!createChosenBranch(position, factory))
                return;
        } else {
            // Placed before the recursion into its inputs, so that this position already counts as
            // made and the inputs can be connected to it.
            place(position, factory.createActivity(&ownContext->forActivities, probeManager.get()));
            for (unsigned idx = 0; idx < factory.numInputs(); ++idx) {
                unsigned sourceIdx = 0;
                unsigned source = factory.getInput(idx, sourceIdx);
                if (source != NotFound)
                    createInput(position, idx, source, sourceIdx);
            }
        }
        createDependencies(position, factory);
    }

    void place(unsigned position, IQuirnServerActivity *taken)
    {
        activities.replace(taken, position);
        taken->onCreate(colocalParent);
    }
    void createInput(unsigned position, unsigned idx, unsigned source, unsigned sourceIdx)
    {
        // The source has to exist before it is connected; until then its position holds the
        // placeholder.
        recursiveCreateGraph(source);
        connectInput(position, idx, source, sourceIdx, loopCounter);
    }
    void createDependencies(unsigned position, const IQuirnServerActivityFactory &factory)
    {
        for (const auto &dependency : factory.queryDependencies()) {
            // No input need lead to a dependency, so it is created here. Otherwise addDependency
            // would get the placeholder.
            recursiveCreateGraph(dependency.source);
            activities.item(position)->addDependency(*activities.item(dependency.source), dependency.sourceIdx,
                                                     dependency.controlId);
        }
    }

    static bool isChoice(VundActivityKind kind)
    {
        return kind == VAKif || kind == VAKchildif || kind == VAKcase || kind == VAKchildcase;
    }
    /// Puts the chosen input into the place of the choice. Returns false if no input is chosen; the choice then has no
    /// rows.
    bool createChosenBranch(unsigned position, const IQuirnServerActivityFactory &factory)
    {
        unsigned sourceIdx = 0;
        unsigned source = factory.getInput(chooseBranch(factory), sourceIdx);
        if (source == NotFound) {
            place(position, createQuirnServerNullActivity(&ownContext->forActivities, &factory, probeManager.get()));
            return false;
        }
        // The consumers connect to this position, so something has to stand there. The chosen
        // branch becomes input 0 of the pass-through, even if it was input 2 of the choice.
        place(position, createQuirnServerPassThroughActivity(&ownContext->forActivities, &factory, probeManager.get()));
        createInput(position, 0, source, sourceIdx);
        return true;
    }
    unsigned chooseBranch(const IQuirnServerActivityFactory &factory)
    {
        VundActivityKind kind = factory.getKind();
        // This helper serves only the decision and is released on return. It has to be created and
        // begun before it is asked.
        Owned<IHVundArg> helper(&factory.getHelper());
        helper->create(&ownContext->forCode, colocalParent, nullptr);
        helper->begin(fixedParentExtract, nullptr);
        // Input 0 is the branch for true and input 1 the one for false.
        if (kind == VAKif || kind == VAKchildif)
            return helperAs<IHVundIfArg>(*helper, factory.queryId(), kind).isTrue() ? 0 : 1;
        unsigned branch = helperAs<IHVundCaseArg>(*helper, factory.queryId(), kind).getBranchNumber();
        // The last input is the default. With 4 inputs, branch number 2 chooses input 2, while 3
        // and 9 both choose input 3.
        return std::min(branch, factory.numInputs() - 1);
    }

    IHVundArg *const colocalParent;
    const unsigned fixedParentExtractSize;
    const byte *const fixedParentExtract; // owned by the loop
    unsigned graphOutputActivityIndex = 0;
};

// Stands for the loop's graph until an iteration needs one. All instances are made from the same
// graphDefinition, but each has its own activities, loop counter and parent extract.
class CDelayedActivityGraph : public CRefusingActivityGraph
{
public:
    CDelayedActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                          ActivityArray &graphDefinition, IProbeManager *probeManager)
        : CRefusingActivityGraph(graphName, id, parentActivity, graphDefinition), probeManager(probeManager)
    {
    }

    void reset() override {}
    const char *queryName() const override { return graphName.get(); }
    IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *ctx, unsigned loopCounter,
                                                    unsigned parentExtractSize, const byte *parentExtract) override
    {
        // Owned until detach, so that a half-built graph is released if its creation throws.
        Owned<CIterationActivityGraph> graph(
            new CIterationActivityGraph(*ctx, graphName.get(), id, parentActivity, graphDefinition, probeManager,
                                        colocalParent, loopCounter, parentExtractSize, parentExtract));
        graph->createIterationGraph();
        return graph.detach();
    }

private:
    IProbeManager *const probeManager;
};

} // namespace

IActivityGraph *createDelayedActivityGraph(const char *graphName, unsigned id, IQuirnServerActivity *parentActivity,
                                           ActivityArray &graphDefinition, IProbeManager *probeManager)
{
    return new CDelayedActivityGraph(graphName, id, parentActivity, graphDefinition, probeManager);
}

// ---- The readers of an iteration ---------------------------------------------------------------------------------

void CGraphIterationInfo::createSplitter(IQuirnAgentContext *ctx, IProbeManager *probeManager,
                                         IArrayOf<IQuirnProbe> &probes)
{
    // A single reader gets the source's output directly. The factory then stays null, which is how
    // connectOutput tells the two cases apart.
    if (numUses <= 1)
        return;
    factory.take(createQuirnServerSplitterFactory(sourceAct->queryFactory()->queryQueryFactory(), numUses));
    Owned<IQuirnServerActivity> splitter(factory->createActivity(ctx, nullptr));
    splitter->onCreate(nullptr);
    // This probe sits between the source and the splitter. Those between the splitter and the
    // readers come from connectOutput.
    IFinalQuirnInput *output =
        probeOutput(probeManager, probes, sourceInput.get(), sourceAct.get(), splitter.get(), sourceIdx, 0, iteration);
    splitter->setInput(0, sourceIdx, output);
    // From here on the splitter takes the place of the source, and sourceIdx counts its outputs
    // from 0.
    sourceAct.take(splitter.detach());
    sourceInput.clear();
    sourceIdx = 0;
}

IFinalQuirnInput *CGraphIterationInfo::connectOutput(IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes,
                                                     IQuirnServerActivity *targetAct, unsigned targetIdx)
{
    // With a splitter for three readers, successive calls use its outputs 0, 1 and 2, so there
    // must be no more calls than noted uses. Without one, the index stays at the source's output.
    IFinalQuirnInput *output = factory ? sourceAct->queryOutput(sourceIdx) : sourceInput.get();
    output = probeOutput(probeManager, probes, output, sourceAct.get(), targetAct, sourceIdx, targetIdx, iteration);
    if (factory)
        ++sourceIdx;
    return output;
}
