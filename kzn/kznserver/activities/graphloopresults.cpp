#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/graphresults.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/runtime/activities/framework.h"

// How the iterations of a graph loop pass on their results. A sequential loop stores them in its body. In a parallel
// loop, each iteration has its own graph. The readers are connected to the streams that they read, and nothing is
// stored.

namespace {

// ---- Reading one result ------------------------------------------------------------------------------------------

class StoredResultReader : public GraphResultReader
{
public:
    using GraphResultReader::GraphResultReader;

protected:
    void openResult(unsigned sequence)
    {
        wrapped([&] { open(graph->queryGraphLoopResults().find(sequence)); });
    }
};

/// Reads one result. It is stored, or it comes from an earlier iteration that is connected to this reader.
class CQuirnServerGraphLoopResultReadActivity : public StoredResultReader
{
public:
    using StoredResultReader::StoredResultReader;

    const void *nextRow() override
    {
        if (!iterStream)
            return StoredResultReader::nextRow();
        ActivityTimer timer(activityStats, timeActivities);
        return counted(iterStream->nextRow());
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        REQUIRE(iterStream);
        return counted(iterStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
    }
    /// Returns null for a stored result, which cannot be sought.
    IInputSteppingMeta *querySteppingMeta() override { return iterInput ? iterInput->querySteppingMeta() : nullptr; }
    void stop() override
    {
        safeStop(iterStream);
        StoredResultReader::stop();
    }
    void reset() override
    {
        StoredResultReader::reset();
        iterStream = nullptr;
        if (IFinalQuirnInput *connected = std::exchange(iterInput, nullptr))
            connected->reset();
    }

    void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor, unsigned, const byte *parentExtract) override
    {
        ensureCreated();
        basehelper->begin(parentExtract, nullptr);
        processor.noteUseIteration(unsigned(helper.querySequence()));
    }
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor, unsigned, const byte *,
                                   IProbeManager *probes, IArrayOf<IQuirnProbe> &graphProbes) override
    {
        connectInputStreams(true);
        iterInput = processor.connectIterationOutput(unsigned(helper.querySequence()), probes, graphProbes, this, 0);
        iterStream = connectSingleStream(ctx, iterInput, 0, true);
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (!iterStream)
            return StoredResultReader::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        batch.addFrom(wanted.most, [this] { return counted(iterStream->nextRow()); });
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        StoredResultReader::doStart(parentExtractSize, parentExtract, paused);
        if (iterInput) {
            iterInput->start(parentExtractSize, parentExtract, paused);
            return;
        }
        int sequence = helper.querySequence();
        if (sequence >= 0)
            openResult(unsigned(sequence));
    }

private:
    IHVundGraphLoopResultReadArg &helper = helperOf<IHVundGraphLoopResultReadArg>();
    IFinalQuirnInput *iterInput = nullptr; // borrowed from the loop for one run, like its stream
    IEngineRowStream *iterStream = nullptr;
};

// ---- Reading several ---------------------------------------------------------------------------------------------

/// One of the results that an n-way reader offers.
class CQuirnServerInternalGraphLoopResultReadActivity : public StoredResultReader
{
public:
    CQuirnServerInternalGraphLoopResultReadActivity(IQuirnAgentContext *ctx, const StoredRowsFactory *factory,
                                                    unsigned sequence)
        : StoredResultReader(ctx, factory, nullptr), sequence(sequence)
    {
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        StoredResultReader::doStart(parentExtractSize, parentExtract, paused);
        openResult(sequence);
    }

private:
    const unsigned sequence;
};

/// Offers several results to an activity that reads several inputs.
class CQuirnServerNWayGraphLoopResultReadActivity : public CQuirnServerNWayInputBaseActivity
{
public:
    CQuirnServerNWayGraphLoopResultReadActivity(IQuirnAgentContext *ctx, const StoredRowsFactory *factory,
                                                IProbeManager *probeManager)
        : CQuirnServerNWayInputBaseActivity(ctx, factory, probeManager, 0), readerFactory(factory)
    {
    }
    /// The activity that has started this reader stops the results, too. But it may have failed before it had them, or
    /// nobody may have started this reader. A splitter would keep rows for results that are never stopped.
    void stop() override
    {
        for (const Selected &result : selected)
            safeStop(result.stream);
        CQuirnServerNWayInputBaseActivity::stop();
    }
    void reset() override
    {
        CQuirnServerNWayInputBaseActivity::reset();
        resultReaders.clear();
    }

    void gatherIterationUsage(IQuirnServerLoopResultProcessor &processor, unsigned, const byte *parentExtract) override
    {
        ensureCreated();
        basehelper->begin(parentExtract, nullptr);
        selection = getSelection();
        for (unsigned number : selection)
            processor.noteUseIteration(number);
    }
    void associateIterationOutputs(IQuirnServerLoopResultProcessor &processor, unsigned, const byte *,
                                   IProbeManager *probes, IArrayOf<IQuirnProbe> &graphProbes) override
    {
        for (unsigned i = 0; i < selection.size(); ++i)
            select(processor.connectIterationOutput(selection[i], probes, graphProbes, this, i));
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNWayInputBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        if (selected.empty())
            selectStored();
        CQuirnServerActivity::stop(); // only this activity ends; the readers belong to the consumer now
    }

private:
    std::vector<unsigned> getSelection()
    {
        VundNumberList list;
        helper.getSelection(list);
        RtlText numbers(static_cast<char *>(list.numbers));
        if (list.isAll)
            throwError(errorSelection, "ALL not yet supported for NWay graph inputs");
        std::vector<unsigned> found(list.length / sizeof(unsigned));
        if (!found.empty())
            memcpy(found.data(), numbers.get(), found.size() * sizeof(unsigned));
        for (unsigned number : found)
            if (int(number) < 0)
                throwUncalculatedResult(number);
        return found;
    }
    void selectStored()
    {
        for (unsigned number : getSelection()) {
            auto *reader = new CQuirnServerInternalGraphLoopResultReadActivity(ctx, readerFactory, number);
            resultReaders.append(reader);
            reader->onCreate(colocalParent);
            select(reader);
        }
    }
    void select(IFinalQuirnInput *result)
    {
        selected.push_back({result, connectSingleStream(ctx, result, 0, true), nullptr});
    }

    IHVundNWayGraphLoopResultReadArg &helper = helperOf<IHVundNWayGraphLoopResultReadArg>();
    const StoredRowsFactory *const readerFactory;
    IArrayOf<IQuirnServerActivity> resultReaders; // readers of stored results
    std::vector<unsigned> selection;              // numbers of the selected results, in a parallel loop
};

// ---- Writing -----------------------------------------------------------------------------------------------------

/// Stores the result of the iteration. In a parallel loop, it is the output of the iteration, and passes on its input.
class CQuirnServerGraphLoopResultWriteActivity : public SeeksThrough<GraphResultWriter>
{
public:
    using SeeksThrough::SeeksThrough;

    bool isPassThrough() const override { return true; }
    IFinalQuirnInput *queryOutput(unsigned idx) override { return idx == 0 ? this : nullptr; }
    const void *nextRow() override { return counted(inputStream->nextRow()); }

protected:
    void store(ILocalGraphEx &graph, std::unique_ptr<CGraphResult> result) override
    {
        graph.queryGraphLoopResults().appendResult(std::move(result));
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerGraphLoopResultReadActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerGraphLoopResultReadActivity, StoredRowsFactory>(node,
                                                                                               "GraphLoopResultRead");
};

ServerActivityCreator *const createQuirnServerNWayGraphLoopResultReadActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerNWayGraphLoopResultReadActivity, StoredRowsFactory>(
        node, "NWay GraphLoopResultRead");
};

ServerActivityCreator *const createQuirnServerGraphLoopResultWriteActivityFactory =
    createFactory<GraphResultWriterFactory<CQuirnServerGraphLoopResultWriteActivity>>;
