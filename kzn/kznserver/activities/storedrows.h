#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/pieces.h"

// What the readers of stored rows have in common. The rows are results of graphs, of runs or of workunits.

/// Factory of activities that have no input. `name` is the name of the kind in the message that reports an input.
class StoredRowsFactory : public SourceFactory<>
{
public:
    StoredRowsFactory(const ActivityNode &node, const char *name)
        : SourceFactory(node), graphId(node.graphId()), name(name)
    {
    }
    unsigned queryGraphId() const override { return graphId; }

    const unsigned graphId; // graph whose results are read, if the activity reads those of a graph

protected:
    const char *kindName() const override { return name; }

private:
    const char *const name;
};

/// Returns the rows of a stream that the derived class sets at each start. Without a stream, there are no rows.
template <class Stream> class StoredRowsReader : public SourceActivity<>
{
public:
    using SourceActivity<>::SourceActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        Linked<Stream> reading = getStream();
        return counted(reading ? reading->nextRow() : nullptr);
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        setStream(nullptr);
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        Linked<Stream> reading = getStream();
        batch.addFrom(wanted.most, [&] { return counted(reading ? reading->nextRow() : nullptr); });
    }
    void setStream(Stream *taken)
    {
        Owned<Stream> other(taken);
        LockScope block(streamCrit);
        std::swap(stream, other);
    }
    Linked<Stream> getStream()
    {
        LockScope block(streamCrit);
        return Linked<Stream>(stream.get());
    }

private:
    BriefMutex streamCrit; // a reset may come while another thread reads
    Owned<Stream> stream GUARDED_BY(streamCrit);
};
