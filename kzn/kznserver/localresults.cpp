/*
 * Passes rows between activities through results that a local graph holds under sequence numbers.
 * A writer reads its whole input when it is executed and stores the result in the graph; a reader
 * asks the graph for an iterator over its sequence at each start. Both sides find the graph by its
 * id when they are created. Rows can also bypass the store: a writer selected as an output streams
 * its input, and a stream reader reads an input that is bound to it by sequence.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/graph.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/runtime/activities/framework.h"

// Results that activities of a graph leave for each other. They are also the inputs and outputs of child graphs:
// whoever runs such a graph may read a writer's rows directly, and bind a stream of its own to a stream reader.

namespace {

constexpr int errorInput = 1447;

// Base of the readers' factories. A reader is a source in the query's graph, so an attempt to give
// it an input is an internal error.
class LocalResultReaderFactory : public CQuirnServerActivityFactory
{
public:
    explicit LocalResultReaderFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), graphId(node.graphId())
    {
    }
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwError(errorInput, "Internal error: setInput() should not be called for LocalResultRead activity");
    }

    const unsigned graphId; // whose results are read
};

/// The graph that holds the results, borrowed.
ILocalGraphEx *resolveGraph(IQuirnAgentContext *ctx, unsigned graphId)
{
    // As the cast is to a reference, a graph of another type raises std::bad_cast here instead of
    // giving a null pointer that fails later.
    return &dynamic_cast<ILocalGraphEx &>(*ctx->queryCodeContext()->resolveLocalQuery(graphId));
}

// ---- Reading -----------------------------------------------------------------------------------------------------

class CQuirnServerLocalResultReadActivity : public CQuirnServerActivity
{
public:
    CQuirnServerLocalResultReadActivity(IQuirnAgentContext *ctx, const LocalResultReaderFactory *factory,
                                        IProbeManager *probeManager)
        : CQuirnServerActivity(ctx, factory, probeManager), graphId(factory->graphId)
    {
    }
    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(errorInput, "Internal error: setInput() called for source activity");
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        graph = resolveGraph(ctx, graphId);
        // Asked once at creation, so the activity reads the same sequence in all its runs.
        sequence = helperOf<IHVundLocalResultReadArg>().querySequence();
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // The link keeps the iterator alive if a reset replaces it during the read. The lock
        // covers only the copying, so a reset does not have to wait for a row.
        Linked<IEngineRowStream> reading;
        {
            LockScope block(iterCrit);
            reading.set(iter.get());
        }
        // Without an iterator, as before the first start or after a reset, the reader is simply at
        // its end.
        const void *row = reading ? reading->nextRow() : nullptr;
        if (row)
            ++processed;
        return row;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        setIterator(nullptr);
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        // Each start gets a new iterator, so a restarted reader does not go on from where the last
        // one stopped.
        setIterator(graph->createResultIterator(sequence));
    }

private:
    // Takes ownership of the argument; null drops the current iterator.
    void setIterator(IEngineRowStream *taken)
    {
        // Declared before the lock and so destroyed after it: the old iterator, which the swap
        // puts here, is released when iterCrit is free again.
        Owned<IEngineRowStream> other(taken);
        LockScope block(iterCrit);
        std::swap(iter, other);
    }

    CriticalSection iterCrit; // `iter`: a reset may come while another thread reads
    Owned<IEngineRowStream> iter;
    ILocalGraphEx *graph = nullptr;
    const unsigned graphId;
    unsigned sequence = 0;
};

class CQuirnServerLocalResultReadActivityFactory : public LocalResultReaderFactory
{
public:
    using LocalResultReaderFactory::LocalResultReaderFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerLocalResultReadActivity(ctx, this, probeManager);
    }
};

// Reads a stream that is bound from outside, not a stored result, so it needs no graph.
// querySetStreamInput has to succeed before rows are read.
class CQuirnServerLocalResultStreamReadActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(errorInput, "Internal error: setInput() called for source activity");
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        sequence = helperOf<IHVundLocalResultReadArg>().querySequence();
    }
    bool querySetStreamInput(unsigned id, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        // False tells the caller that the stream is meant for another sequence; nothing has
        // changed then.
        if (id != sequence)
            return false;
        // Calls the base explicitly, because this class's own setInput always throws.
        CQuirnServerActivity::setInput(0, newSourceIdx, borrowed);
        // The junction belongs to an earlier binding. It has to go before the streams are
        // connected for the new input.
        junction.clear();
        connectInputStreams(true);
        return true;
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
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
        graph = resolveGraph(ctx, graphId);
    }
    void onExecute() override
    {
        // Made at the first execution, when the input is there to give its row format, and kept
        // for later runs.
        if (!rowAllocator)
            rowAllocator.take(createRowAllocator(input->queryOutputMeta()));
        // Stored only when it is complete: if reading the input throws, setResult is not reached
        // and the graph gets no partial result.
        Owned<IGraphResult> result(createResult());
        graph->setResult(helper.querySequence(), result.get());
    }

    // As an output of its graph it passes its input's rows on, and stores nothing in that run
    IFinalQuirnInput *querySelectOutput(unsigned id) override
    {
        // Null means that this writer has another sequence.
        if (id != helper.querySequence())
            return nullptr;
        // Makes execute return at once, so that the rows are left for whoever calls nextRow. It
        // lasts until reset, so the output has to be selected again for each run.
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
        // The result gets its own link to the rows, because the builder is gone when this method
        // returns.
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
        // The lookup info tells the builder how to hash and compare rows, which decides the slot
        // of each.
        RtlLinkedDictionaryBuilder builder(rowAllocator.get(), helper.queryHashLookupInfo());
        // One null ends a group and two in a row end the input. For A, null, B, null, null, atEnd
        // becomes true, false at B, true again, and the last null leaves the loop with two rows
        // added.
        for (bool atEnd = false;;) {
            if (const void *row = inputStream->nextRow()) {
                // The builder takes over the row, so it is not released here.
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

// Serves both kinds of writer. It hands on the usage count, from which the sink knows how many
// users it has to expect.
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

private:
    const unsigned graphId;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerLocalResultReadActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerLocalResultReadActivityFactory(node);
}

IQuirnServerActivityFactory *createQuirnServerLocalResultStreamReadActivityFactory(const ActivityNode &node)
{
    // The stream reader needs only the common constructor arguments, so the simple factory can
    // create it.
    return new SimpleServerFactory<CQuirnServerLocalResultStreamReadActivity, LocalResultReaderFactory>(node);
}

IQuirnServerActivityFactory *createQuirnServerLocalResultWriteActivityFactory(const ActivityNode &node)
{
    return new LocalResultWriterFactory<CQuirnServerLocalResultWriteActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerDictionaryResultWriteActivityFactory(const ActivityNode &node)
{
    return new LocalResultWriterFactory<CQuirnServerDictionaryResultWriteActivity>(node);
}
