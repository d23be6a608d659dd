#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/graphresults.h"
#include "kzn/kznserver/activities/loop.h"
#include "kzn/kznserver/inputadaptors.h"
#include "kzn/kznserver/iterationinfo.h"
#include "kzn/kznserver/mergedstats.h"
#include "platform/debugger/debugger.h"

// Runs a graph a given number of times. Each iteration may read the results of all earlier iterations, and the input of
// the loop as result 0. The output of the loop is the result of the last iteration.

namespace {

class CQuirnServerGraphLoopActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerGraphLoopActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), loopGraphId(node.loopGraphId()),
          hasCounter(askFixedFlags<&IHVundGraphLoopArg::getFlags>(GLFcounter)), counterMeta(new CCounterRowMetaData)
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    unsigned queryGraphId() const override { return loopGraphId; }

    const unsigned loopGraphId;
    const bool hasCounter; // whether the body reads the number of the iteration
    const Owned<IOutputMetaData> counterMeta;
};

class CQuirnServerGraphLoopActivity : public CQuirnServerActivity
{
public:
    CQuirnServerGraphLoopActivity(IQuirnAgentContext *ctx, const CQuirnServerGraphLoopActivityFactory *factory,
                                  IProbeManager *probeManager)
        : CQuirnServerActivity(ctx, factory, probeManager), counterMeta(factory->counterMeta.get()),
          loopGraphId(factory->loopGraphId)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        bodyQuery.set(ctx->queryChildGraph(loopGraphId));
    }
    void stop() override
    {
        bodyExtract.clear();
        CQuirnServerActivity::stop();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        maxIterations = unsigned(std::max(0, helper.getIterationCount()));
        if (maxIterations > maxGraphLoopIterations)
            throwErrorf(errorIterations, "Attempt to execute graph %u times", maxIterations);
        bodyExtract.clear();
        if (maxIterations)
            helper.buildParentExtract(bodyExtract);
    }

    IHVundGraphLoopArg &helper = helperOf<IHVundGraphLoopArg>();
    const Linked<IOutputMetaData> counterMeta;
    Linked<IActivityGraph> bodyQuery;
    rtlRowBuilder bodyExtract; // the extract that the body gets from the graph around it
    unsigned maxIterations = 0;

private:
    const unsigned loopGraphId;
};

// ---- One iteration after another ---------------------------------------------------------------------------------

/// Runs all iterations when the first row is asked for. Their results are kept in the body until the loop stops.
class CQuirnServerSequentialGraphLoopActivity : public CQuirnServerGraphLoopActivity
{
public:
    using CQuirnServerGraphLoopActivity::CQuirnServerGraphLoopActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerGraphLoopActivity::onCreate(newColocalParent);
        if (hasCounter)
            counterAllocator.take(createRowAllocator(counterMeta.get()));
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (!std::exchange(hasRun, true))
            executeEntireGraph();
        return rows.length() ? counted(rows.takeFirst()) : nullptr;
    }
    void stop() override
    {
        hasRun = false;
        rows.clear();
        if (bodyQuery)
            body().clearGraphLoopResults();
        CQuirnServerGraphLoopActivity::stop();
    }

private:
    IQuirnServerChildGraph &body() const { return *bodyQuery->queryLoopGraph(); }

    void executeEntireGraph()
    {
        body().clearGraphLoopResults();
        storeInput();
        for (unsigned counter = 1; counter <= maxIterations; ++counter) {
            checkAbort();
            runLoopBody(body(), *this, "Exception thrown in graph body - cleaning up", [&] {
                constexpr unsigned counterResult = 0;
                if (hasCounter)
                    body().setInputResult(counterResult, createCounterResult(*counterAllocator, counter));
                body().executeGraphLoop(bodyExtract.size(), bodyExtract.bytes());
            });
        }
        body().queryGraphLoopResults().takeRows(maxIterations, rows);
    }
    void storeInput()
    {
        RowCollector collector;
        collector.readAll(*inputStream, hasGroups(*input));
        body().setGraphLoopResult(0, createGraphResult(collector.rows, *this));
    }

    const bool hasCounter = static_cast<const CQuirnServerGraphLoopActivityFactory *>(factory)->hasCounter;
    Owned<IEngineRowAllocator> counterAllocator;
    bool hasRun = false; // all iterations have run, and `rows` is their result
    quirnmem::RowArray rows;
};

// ---- All iterations at once --------------------------------------------------------------------------------------

/// The input of the loop, as its iterations read it. The loop itself starts, stops and resets it.
class LoopInput : public CIndirectQuirnInput
{
public:
    void connect(IFinalQuirnInput *loopInput, IEngineRowStream *loopInputStream)
    {
        input = loopInput;
        stream = loopInputStream;
    }
    void start(unsigned, const byte *, bool) override {}
    void reset() override {}
    IStrandJunction *getOutputStreams(IQuirnAgentContext *, unsigned, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *, bool, IOrderedCallbackCollection *) override
    {
        streams.append(this);
        return nullptr;
    }
};

/// Builds a graph for each iteration at each start, and connects the graphs to one pipeline. No result is stored.
class CQuirnServerParallelGraphLoopActivity : public CQuirnServerGraphLoopActivity,
                                              public IQuirnServerLoopResultProcessor
{
public:
    CQuirnServerParallelGraphLoopActivity(IQuirnAgentContext *ctx, const CQuirnServerGraphLoopActivityFactory *factory,
                                          IProbeManager *probeManager)
        : CQuirnServerGraphLoopActivity(ctx, factory, probeManager)
    {
        if (ctx->collectingDetailedStatistics())
            childStats.take(createStatisticsGatherer());
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(resultStream->nextRow());
    }
    void stop() override
    {
        safeStop(resultStream);
        CQuirnServerGraphLoopActivity::stop();
    }
    void reset() override;
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override
    {
        CQuirnServerGraphLoopActivity::gatherStatistics(statsBuilder);
        constexpr bool mergeValues = true;
        if (statsBuilder && childStats)
            Owned<IStatisticCollection>(childStats->getResult())->replay(*statsBuilder, mergeValues);
    }

    // The readers in the iterations call these
    void noteUseIteration(unsigned whichIteration) override;
    IFinalQuirnInput *connectIterationOutput(unsigned whichIteration, IProbeManager *iterationProbes,
                                             IArrayOf<IQuirnProbe> &probesOfReader, IQuirnServerActivity *targetAct,
                                             unsigned targetIdx) override
    {
        if (whichIteration >= outputs.size())
            return nullptr;
        return outputs[whichIteration].result->connectOutput(iterationProbes, probesOfReader, targetAct, targetIdx);
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerGraphLoopActivity::doStart(parentExtractSize, parentExtract, paused);
        createIterations();
        connectIterations();
        lastOutput->start(bodyExtract.size(), bodyExtract.bytes(), paused);
    }

private:
    struct Output
    {
        explicit Output(Owned<CGraphIterationInfo> result) : result(std::move(result)) {}
        Owned<CGraphIterationInfo> result;
        bool isRead = false;
    };

    void createIterations();
    void connectIterations();
    IEngineRowStream *readOutput(unsigned iteration);

    Owned<LoopInput> loopInput{new LoopInput};
    IArrayOf<IQuirnServerChildGraph> iterationGraphs; // graphs of the iterations 1, 2, and so on
    std::vector<Output> outputs;                      // the input of the loop, followed by the output of each iteration
    IArrayOf<IQuirnProbe> probes;
    UnownedArrayOf<IFinalQuirnInput> readHere; // outputs that no iteration reads
    IFinalQuirnInput *lastOutput = nullptr;
    IEngineRowStream *resultStream = nullptr;
    // Statistics of the iterations in all runs. Null unless somebody wants them.
    Owned<IStatisticGatherer> childStats;
};

/// Creates the graphs. Each activity of an iteration reports which results it reads. At this time, only the results of
/// earlier iterations exist.
void CQuirnServerParallelGraphLoopActivity::createIterations()
{
    loopInput->connect(input, inputStream);
    outputs.emplace_back(
        Owned<CGraphIterationInfo>(new CGraphIterationInfo(loopInput->queryActivity(), loopInput.get(), 0, 0)));
    for (unsigned iteration = 1; iteration <= maxIterations; ++iteration) {
        IQuirnServerChildGraph *graph =
            bodyQuery->createGraphLoopInstance(ctx, iteration, bodyExtract.size(), bodyExtract.bytes());
        iterationGraphs.append(graph);
        graph->beforeExecute();
        graph->gatherIterationUsage(*this);
        outputs.emplace_back(Owned<CGraphIterationInfo>(graph->selectGraphLoopOutput()));
    }
}

void CQuirnServerParallelGraphLoopActivity::connectIterations()
{
    for (Output &output : outputs)
        output.result->createSplitter(ctx, probeManager, probes);
    for (IQuirnServerChildGraph *graph : iterationGraphs)
        graph->associateIterationOutputs(*this);
    UnownedArrayOf<IEngineRowStream> unread;
    for (unsigned iteration = maxIterations; iteration-- > 1;)
        if (!outputs[iteration].isRead)
            unread.append(readOutput(iteration));
    resultStream = readOutput(maxIterations);
    lastOutput = readHere.item(readHere.length() - 1);
    // If no iteration reads a result, its stream is stopped, so that a splitter does not keep rows for it. Until all
    // streams are connected, none may be stopped: after a failure, the splitter would wait for the others.
    for (IEngineRowStream *stream : unread)
        safeStop(stream);
}

IEngineRowStream *CQuirnServerParallelGraphLoopActivity::readOutput(unsigned iteration)
{
    IFinalQuirnInput *output = outputs[iteration].result->connectOutput(probeManager, probes, this, 0);
    readHere.append(output);
    return connectSingleStream(ctx, output, 0, true);
}

void CQuirnServerParallelGraphLoopActivity::noteUseIteration(unsigned whichIteration)
{
    bool readsNothing = int(whichIteration) < 0;
    if (readsNothing)
        return;
    if (whichIteration >= outputs.size())
        throwErrorf(errorGraphResult, "Error reading graph result %u from iteration %u", whichIteration,
                    iterationGraphs.length());
    outputs[whichIteration].result->noteUsed();
    outputs[whichIteration].isRead = true;
}

void CQuirnServerParallelGraphLoopActivity::reset()
{
    for (IFinalQuirnInput *output : readHere)
        output->reset();
    readHere.clear();
    lastOutput = nullptr;
    resultStream = nullptr;
    for (const IQuirnServerChildGraph *graph : iterationGraphs)
        gatherMerged(*graph, childStats.get());
    if (probeManager)
        probeManager->deleteGraph(nullptr, &probes); // delete the probes first, because they use the outputs
    outputs.clear();
    iterationGraphs.clear();
    probes.clear();
    CQuirnServerGraphLoopActivity::reset();
}

IQuirnServerActivity *CQuirnServerGraphLoopActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                           IProbeManager *probeManager) const
{
    if (kind == VAKparallelgraphloop)
        return new CQuirnServerParallelGraphLoopActivity(ctx, this, probeManager);
    return new CQuirnServerSequentialGraphLoopActivity(ctx, this, probeManager);
}

} // namespace

ServerActivityCreator *const createQuirnServerGraphLoopActivityFactory =
    createFactory<CQuirnServerGraphLoopActivityFactory>;
