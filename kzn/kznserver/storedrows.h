#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznserver/activity.h"

// What the readers of stored rows share: results of graphs, of runs and of workunits.

/// They have no input. `name` is their kind's in the message that says so.
class StoredRowsFactory : public CQuirnServerActivityFactory
{
public:
    StoredRowsFactory(const ActivityNode &node, const char *name)
        : CQuirnServerActivityFactory(node), graphId(node.graphId()), name(name)
    {
    }
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwErrorf(1447, "Internal error: setInput() should not be called for %s activity", name);
    }

    const unsigned graphId; // whose results are read, if a graph's

private:
    const char *const name;
};

/// The graph that holds the results, borrowed.
inline ILocalGraphEx *resolveLocalGraph(IQuirnAgentContext *ctx, unsigned graphId)
{
    return &dynamic_cast<ILocalGraphEx &>(*ctx->queryCodeContext()->resolveLocalQuery(graphId));
}

/// Returns the rows of a stream that the kind sets at each start. Without one there are none.
template <class Stream> class StoredRowsReader : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(1447, "Internal error: setInput() called for source activity");
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        Linked<Stream> reading = getStream();
        const void *row = reading ? reading->nextRow() : nullptr;
        if (row)
            ++processed;
        return row;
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
    CriticalSection streamCrit; // `stream`: a reset may come while another thread reads
    Owned<Stream> stream;
};
