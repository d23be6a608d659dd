/*
 * Defines helpers that answer with the values given to their constructors, and an activity whose
 * rows come from a function. Through::nextRow hands itself and its input stream to that function,
 * which can pass rows on, end early or build new ones with makeId. The makers wrap such functions
 * so that a graph can create the activity.
 */
#pragma once

// What the graphs inside loops and libraries are made of in tests.

#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/framework.h"
#include "tests/kznserver/ids.h"

struct ReadResult : CVundArgOf<IHVundLocalResultReadArg>
{
    explicit ReadResult(unsigned sequence) : CVundArgOf(idMeta()), sequence(sequence) {}
    unsigned querySequence() override { return sequence; }
    const unsigned sequence;
};

struct WriteResult : CVundArgOf<IHVundLocalResultWriteArg>
{
    explicit WriteResult(unsigned sequence) : CVundArgOf(idMeta()), sequence(sequence) {}
    unsigned querySequence() override { return sequence; }
    const unsigned sequence;
};

struct Append : CVundArgOf<IHVundFunnelArg>
{
    explicit Append(bool ordered = true) : CVundArgOf(idMeta()), ordered(ordered) {}
    bool isOrdered() override { return ordered; }
    const bool ordered;
};

struct TwoWays : CVundArgOf<IHVundSplitArg>
{
    TwoWays() : CVundArgOf(idMeta()) {}
};

/// Gives what a function makes of its input.
class Through : public CQuirnServerActivity
{
public:
    using Read = std::function<const void *(Through &, IEngineRowStream &)>;

    Through(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager, Read read)
        : CQuirnServerActivity(ctx, factory, probeManager), read(std::move(read))
    {
    }
    const void *nextRow() override { return read(*this, *inputStream); }
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    const void *makeId(unsigned id)
    {
        RtlDynamicRowBuilder row(rowAllocator.get());
        return row.finish(writeId(row, id));
    }
    unsigned returned = 0; // since the start, for the function to use

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // Each start counts afresh, so firstRows(2) gives up to two rows again when the activity
        // is started anew.
        returned = 0;
        // Made at the first start and kept for later ones. makeId needs it, so the function may
        // call makeId only once the activity has started.
        if (!rowAllocator)
            rowAllocator.take(createRowAllocator(idMeta()));
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    }

private:
    const Read read;
};

inline ActivityMaker through(Through::Read read)
{
    return [read](auto... with) { return new Through(with..., read); };
}

/// The first rows only; then its input is stopped.
inline ActivityMaker firstRows(unsigned number)
{
    // With number 2, two calls read the input and the third gives null without touching it. A null
    // from the input counts too.
    return through([number](Through &self, IEngineRowStream &input) {
        return self.returned < number ? (++self.returned, input.nextRow()) : nullptr;
    });
}
