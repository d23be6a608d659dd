#include "kzn/kzn/errors.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/storedrows.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/runtime/activities/framework.h"

// Results that activities of a graph leave for each other. They are also the inputs and outputs of child graphs:
// whoever runs such a graph may read a writer's rows directly, and bind a stream of its own to a stream reader.

namespace {

// ---- Reading -----------------------------------------------------------------------------------------------------

class CQuirnServerLocalResultReadActivity : public StoredRowsReader<IEngineRowStream>
{
public:
    CQuirnServerLocalResultReadActivity(IQuirnAgentContext *ctx, const StoredRowsFactory *factory,
                                        IProbeManager *probeManager)
        : StoredRowsReader(ctx, factory, probeManager), graphId(factory->graphId)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        StoredRowsReader::onCreate(newColocalParent);
        graph = resolveLocalGraph(ctx, graphId);
        sequence = helperOf<IHVundLocalResultReadArg>().querySequence();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        StoredRowsReader::doStart(parentExtractSize, parentExtract, paused);
        setStream(graph->createResultIterator(sequence));
    }

private:
    ILocalGraphEx *graph = nullptr;
    const unsigned graphId;
    unsigned sequence = 0;
};

/// Reads what the owner of its graph binds to it.
class CQuirnServerLocalResultStreamReadActivity : public SourceActivity<>
{
public:
    using SourceActivity::SourceActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        sequence = helperOf<IHVundLocalResultReadArg>().querySequence();
    }
    bool querySetStreamInput(unsigned id, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        if (id != sequence)
            return false;
        CQuirnServerActivity::setInput(0, newSourceIdx, borrowed);
        junction.clear();
        connectInputStreams(true);
        return true;
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (!inputStream)
            throwError(errorUnknownQuery, "A library runs only when another query calls it");
        const void *row = inputStream->nextRow();
        if (row)
            ++processed;
        return row;
    }

private:
    unsigned sequence = 0;
};

// ---- Writing -----------------------------------------------------------------------------------------------------

/// Base of the writers.
template <class Helper> class LocalResultWriter : public CQuirnServerInternalSinkActivity
{
public:
    LocalResultWriter(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                      unsigned usageCount, unsigned graphId)
        : CQuirnServerInternalSinkActivity(ctx, factory, probeManager, usageCount), graphId(graphId)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerInternalSinkActivity::onCreate(newColocalParent);
        graph = resolveLocalGraph(ctx, graphId);
    }
    void onExecute() override
    {
        if (!rowAllocator)
            rowAllocator.take(createRowAllocator(input->queryOutputMeta()));
        Owned<IGraphResult> result(createResult());
        graph->setResult(helper.querySequence(), result.get());
    }

    // As an output of its graph it passes its input's rows on, and stores nothing in that run
    IFinalQuirnInput *querySelectOutput(unsigned id) override
    {
        if (id != helper.querySequence())
            return nullptr;
        executed = true;
        return this;
    }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
    const void *nextRow() override { return inputStream->nextRow(); }

protected:
    virtual IGraphResult *createResult() = 0; // new, of the whole input

    Helper &helper = helperOf<Helper>();

private:
    ILocalGraphEx *graph = nullptr;
    const unsigned graphId;
};

class CQuirnServerLocalResultWriteActivity : public LocalResultWriter<IHVundLocalResultWriteArg>
{
public:
    using LocalResultWriter::LocalResultWriter;

protected:
    IGraphResult *createResult() override
    {
        RtlLinkedDatasetBuilder builder(rowAllocator.get());
        inputStream->readAll(builder);
        return new CGraphResult(builder.count(), builder.linkRows());
    }
};

class CQuirnServerDictionaryResultWriteActivity : public LocalResultWriter<IHVundDictionaryResultWriteArg>
{
public:
    using LocalResultWriter::LocalResultWriter;

protected:
    IGraphResult *createResult() override
    {
        RtlLinkedDictionaryBuilder builder(rowAllocator.get(), helper.queryHashLookupInfo());
        for (bool atEnd = false;;) {
            if (const void *row = inputStream->nextRow()) {
                builder.appendOwn(row);
                ++processed;
                atEnd = false;
            } else if (atEnd)
                break;
            else
                atEnd = true;
        }
        return new CGraphResult(builder.count(), builder.linkRows()); // slots, of which some are null
    }
};

template <class Activity> class LocalResultWriterFactory : public CQuirnServerInternalSinkFactory
{
public:
    explicit LocalResultWriterFactory(const ActivityNode &node)
        : CQuirnServerInternalSinkFactory(node, node.usageCount(), true, node.isRoot()), graphId(node.graphId())
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager, usageCount, graphId);
    }
    unsigned queryGraphId() const override { return graphId; }

private:
    const unsigned graphId;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerLocalResultReadActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerLocalResultReadActivity, StoredRowsFactory>(node, "LocalResultRead");
}

IQuirnServerActivityFactory *createQuirnServerLocalResultStreamReadActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerLocalResultStreamReadActivity, StoredRowsFactory>(node,
                                                                                                 "LocalResultRead");
}

IQuirnServerActivityFactory *createQuirnServerLocalResultWriteActivityFactory(const ActivityNode &node)
{
    return new LocalResultWriterFactory<CQuirnServerLocalResultWriteActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerDictionaryResultWriteActivityFactory(const ActivityNode &node)
{
    return new LocalResultWriterFactory<CQuirnServerDictionaryResultWriteActivity>(node);
}
