#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/rowruns.h"

// What the readers of stored rows share: results of graphs, of runs and of workunits.

/// They have no input. `name` is their kind's in the message that says so.
class StoredRowsFactory : public SourceFactory<>
{
public:
    StoredRowsFactory(const ActivityNode &node, const char *name)
        : SourceFactory(node), graphId(node.graphId()), name(name)
    {
    }
    unsigned queryGraphId() const override { return graphId; }

    const unsigned graphId; // whose results are read, if a graph's

protected:
    const char *kindName() const override { return name; }

private:
    const char *const name;
};

/// Returns the rows of a stream that the kind sets at each start. Without one there are none.
template <class Stream> class StoredRowsReader : public SourceActivity<>, public IRowRuns
{
public:
    using SourceActivity<>::SourceActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        Linked<Stream> reading = getStream();
        return counted(reading ? reading->nextRow() : nullptr);
    }
    IRowRuns *queryRowRuns() override { return this; }
    void nextRows(quirnmem::RowArray &taken, unsigned most) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        Linked<Stream> reading = getStream();
        appendRun(taken, most, [&] {
            const void *row = reading ? reading->nextRow() : nullptr;
            processed += row != nullptr;
            return row;
        });
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        setStream(nullptr);
    }

protected:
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
