/*
 * Passes rows between the activities of a graph by result number. The plain reader looks its
 * number up in the graph's results, where a writer stores its finished result under its own
 * number. The stream reader pulls rows from an input that is connected to it by number, which must
 * happen before the first row is asked for. A writer can also be selected as an output, and its
 * consumer then pulls the rows of the writer's input through it.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/graphresults.h"
#include "kzn/kznserver/groups.h"
#include "platform/runtime/activities/framework.h"

// Results that activities of a graph leave for each other. They are also the inputs and outputs of child graphs. The
// owner of such a graph may read the rows of a writer directly, and it may connect a stream of its own to a stream
// reader.

namespace {

// ---- Reading -----------------------------------------------------------------------------------------------------

class CQuirnServerLocalResultReadActivity : public GraphResultReader
{
public:
    CQuirnServerLocalResultReadActivity(IQuirnAgentContext *ctx, const StoredRowsFactory *factory,
                                        IProbeManager *probeManager)
        : GraphResultReader(ctx, factory, probeManager)
    {
        isQuick = isRestartable = true;
    }

protected:
    // The number is looked up at each begin, not once at creation, so a result that was set in the
    // meantime is found.
    void begin() override { open(graph->useResults().find(helper.querySequence())); }

private:
    IHVundLocalResultReadArg &helper = helperOf<IHVundLocalResultReadArg>();
};

/// Reads the stream that the owner of the graph connects to it.
class CQuirnServerLocalResultStreamReadActivity : public SourceActivity<>
{
public:
    using SourceActivity::SourceActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        const EarlyUse use(*basehelper);
        // Kept in a field because querySetStreamInput compares each offered number with it, and
        // the error message names it.
        sequence = helperOf<IHVundLocalResultReadArg>().querySequence();
    }
    bool querySetStreamInput(unsigned id, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        // A reader with sequence 2 that is offered input 0 returns false and stays unchanged, so
        // the caller can go on to ask another reader.
        if (id != sequence)
            return false;
        CQuirnServerActivity::setInput(0, newSourceIdx, borrowed);
        // The junction belongs to the previous input, so it goes before the streams of the new one
        // are connected.
        junction.clear();
        connectInputStreams(true);
        return true;
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // A missing input is reported only here, when a row is wanted. The call does not return,
        // so the stream is not null below.
        if (!inputStream)
            refuseWithoutInput();
        // If groups are dropped, the rows A, B, end of group, C come out as A, B, C.
        return counted(losesGroups ? nextUngrouped(*inputStream) : inputStream->nextRow());
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // Worked out at each start, because another input may have been connected since the last
        // one. Without an input it is false, and nextRow reports the problem.
        losesGroups = input && input->queryOutputMeta()->isGrouped() && !meta.isGrouped();
        SourceActivity::doStart(parentExtractSize, parentExtract, paused);
    }

private:
    [[noreturn]] void refuseWithoutInput() const
    {
        // Outside a library there is no caller who could connect an input, so the message points
        // to the other kind of read.
        if (!factory->queryQueryFactory().isQueryLibrary())
            throwError(errorGraphResult,
                       "A localstreamread gets its rows from the caller of a library. To read what the "
                       "same query has written, use localresultread");
        // With sequence 2 the message names input 2. If even input 0 is missing, the library is
        // taken to have been run without a caller.
        if (sequence)
            throwErrorf(errorGraphResult, "The caller of this library does not give it an input %u", sequence);
        throwError(errorUnknownQuery, "This query is a library: only other queries can call it");
    }

    unsigned sequence = 0;
    bool losesGroups = false; // drops groups of the caller that the graph does not expect
};

// ---- Writing -----------------------------------------------------------------------------------------------------

template <class Helper> class LocalResultWriter : public GraphResultWriter
{
public:
    using GraphResultWriter::GraphResultWriter;

    // As an output of its graph, it passes on the rows of its input, and stores nothing in that run
    IFinalQuirnInput *querySelectOutput(unsigned id) override
    {
        const EarlyUse use(helper);
        if (id != helper.querySequence())
            return nullptr;
        LockScope block(ecrit);
        // Marks the work as done, so that the rows are not also read and stored while the consumer
        // pulls them.
        executed = true;
        return this;
    }
    // Nulls are passed on unchanged, so ends of groups reach the consumer too.
    const void *nextRow() override { return inputStream->nextRow(); }

protected:
    void store(ILocalGraphEx &graph, std::unique_ptr<CGraphResult> result) override
    {
        // The graph's results take ownership, under the number that a reader passes to find.
        graph.useResults().setResult(helper.querySequence(), std::move(result));
    }

    Helper &helper = helperOf<Helper>();
};

class CQuirnServerDictionaryResultWriteActivity : public LocalResultWriter<IHVundDictionaryResultWriteArg>
{
public:
    CQuirnServerDictionaryResultWriteActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                              IProbeManager *probeManager, unsigned usageCount, unsigned graphId)
        : LocalResultWriter(ctx, factory, probeManager, usageCount, graphId)
    {
        isQuick = isRestartable = false;
    }

protected:
    std::unique_ptr<CGraphResult> createResult() override
    {
        // Created from the input's row format on first use, then kept for later results.
        if (!rowAllocator)
            rowAllocator.take(createRowAllocator(input->queryOutputMeta()));
        RtlLinkedDictionaryBuilder builder(rowAllocator.get(), helper.queryHashLookupInfo());
        readAll(builder);
        return std::make_unique<CGraphResult>(builder); // slots, some of them null
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerLocalResultReadActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerLocalResultReadActivity, StoredRowsFactory>(node, "LocalResultRead");
};

ServerActivityCreator *const createQuirnServerLocalResultStreamReadActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerLocalResultStreamReadActivity, StoredRowsFactory>(node,
                                                                                                 "LocalResultRead");
};

// The writers' constructors also take a usage count and a graph id, hence a factory of their own
// instead of SimpleServerFactory.
ServerActivityCreator *const createQuirnServerLocalResultWriteActivityFactory =
    createFactory<GraphResultWriterFactory<LocalResultWriter<IHVundLocalResultWriteArg>>>;
ServerActivityCreator *const createQuirnServerDictionaryResultWriteActivityFactory =
    createFactory<GraphResultWriterFactory<CQuirnServerDictionaryResultWriteActivity>>;
