#pragma once

#include "kzn/kznplan/graph.h"
#include "kzn/kznserver/activities/storedrows.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/runtime/datasetbuilder.h"

// What activities that read or write the results of graphs have in common.

/// Returns the graph that holds the results, borrowed.
inline ILocalGraphEx *resolveLocalGraph(IQuirnAgentContext *ctx, unsigned graphId)
{
    return &static_cast<ILocalGraphEx &>(*ctx->queryCodeContext()->resolveLocalQuery(graphId));
}

/// Returns the rows of the result that the derived class opens at each start. Without a result, there are no rows.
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
        return counted(rows.nextRow());
    }
    void reset() override
    {
        SourceActivity::reset();
        rows.clear();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        batch.addFrom(wanted.most, [this] { return counted(rows.nextRow()); });
    }

    ILocalGraphEx *graph = nullptr;
    ResultRows rows;

private:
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
        store(*graph, Owned<IGraphResult>(createResult()));
    }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }

protected:
    virtual IGraphResult *createResult() // new reference; contains the whole input
    {
        RtlLinkedDatasetBuilder rows(rowAllocator.get());
        inputStream->readAll(rows, hasGroups(*input));
        return new CGraphResult(rows.count(), rows.linkRows());
    }
    virtual void store(ILocalGraphEx &graph, Owned<IGraphResult> result) = 0;

private:
    ILocalGraphEx *graph = nullptr;
    const unsigned graphId;
};

template <class Activity> class GraphResultWriterFactory : public CQuirnServerInternalSinkFactory
{
public:
    GraphResultWriterFactory(const ActivityNode &node, bool isRoot)
        : CQuirnServerInternalSinkFactory(node, node.usageCount(), true, isRoot), graphId(node.graphId())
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
