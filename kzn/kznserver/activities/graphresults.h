#pragma once

#include "kzn/kznplan/graph.h"
#include "kzn/kznserver/activities/storedrows.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/streams/rowbatch.h"

// What activities that read or write the results of graphs have in common.

/// Returns the graph that holds the results, borrowed.
inline ILocalGraphEx *resolveLocalGraph(IQuirnAgentContext *ctx, unsigned graphId)
{
    return &static_cast<ILocalGraphEx &>(*ctx->queryCodeContext()->resolveLocalQuery(graphId));
}

/// Returns the rows of the result that the derived class opens at each start. Without a result, there are no rows. The
/// result belongs to the graph, which keeps it until the reader is reset.
class GraphResultReader : public SourceActivity<>
{
public:
    GraphResultReader(IQuirnAgentContext *ctx, const StoredRowsFactory *factory, IProbeManager *probeManager)
        : SourceActivity(ctx, factory, probeManager), graphId(factory->graphId)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        SourceActivity::onCreate(newColocalParent);
        graph = resolveLocalGraph(ctx, graphId);
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(nextStored());
    }
    void reset() override
    {
        SourceActivity::reset();
        next = end = nullptr;
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        batch.addFrom(wanted.most, [this] { return counted(nextStored()); });
    }

    void open(const CGraphResult &result)
    {
        next = result.begin();
        end = result.end();
    }

    ILocalGraphEx *graph = nullptr;

private:
    const void *nextStored()
    {
        if (next == end)
            return nullptr;
        quirnmem::linkRow(*next);
        return *next++;
    }

    const byte *const *next = nullptr, *const *end = nullptr;
    const unsigned graphId;
};

/// Stores the rows of its input as one result.
class GraphResultWriter : public CQuirnServerInternalSinkActivity
{
public:
    GraphResultWriter(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                      unsigned usageCount, unsigned graphId)
        : CQuirnServerInternalSinkActivity(ctx, factory, probeManager, usageCount), graphId(graphId)
    {
        isQuick = isRestartable = true;
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerInternalSinkActivity::onCreate(newColocalParent);
        graph = resolveLocalGraph(ctx, graphId);
    }
    void onExecute() override { store(*graph, createResult()); }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
    uint64_t queryTotalCycles() const override
    {
        return timeActivities ? CQuirnServerInternalSinkActivity::queryTotalCycles() : input->queryTotalCycles();
    }

protected:
    virtual std::unique_ptr<CGraphResult> createResult() // contains the whole input
    {
        collector.rows.clear(); // an earlier run may have failed before its rows became a result
        collector.readAll(*inputStream, hasGroups(*input));
        return createGraphResult(collector.rows, *this);
    }
    virtual void store(ILocalGraphEx &graph, std::unique_ptr<CGraphResult> result) = 0;

private:
    ILocalGraphEx *graph = nullptr;
    RowCollector collector;
    const unsigned graphId;
};

template <class Activity> class GraphResultWriterFactory : public CQuirnServerInternalSinkFactory
{
public:
    explicit GraphResultWriterFactory(const ActivityNode &node)
        : CQuirnServerInternalSinkFactory(node, true), graphId(node.graphId())
    {
        isRoot |= kind == VAKgraphloopresultwrite;
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager, usageCount, graphId);
    }
    unsigned queryGraphId() const override { return graphId; }

private:
    const unsigned graphId;
};
