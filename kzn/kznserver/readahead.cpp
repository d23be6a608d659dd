#include "kzn/kznserver/readahead.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"

static constexpr unsigned mostAhead = 1000; // rows
static constexpr unsigned few = 8;          // who takes single rows does not say how many

CQuirnServerReadAheadInput::CQuirnServerReadAheadInput(IQuirnAgentContext *ctx, unsigned preload)
    : disabled(ctx->queryDebugContext() != nullptr), ctx(ctx), preload(preload),
      timeActivities(ctx->queryOptions().timeActivities)
{
}

CQuirnServerReadAheadInput::~CQuirnServerReadAheadInput() { puller.endThread(); }

void CQuirnServerReadAheadInput::clear()
{
    batch.clear();
    buffer.clear();
}

IStrandJunction *CQuirnServerReadAheadInput::getOutputStreams(IQuirnAgentContext *consumerCtx, unsigned idx,
                                                              UnownedArrayOf<IEngineRowStream> &streams,
                                                              const StrandOptions *, bool consumerOrdered,
                                                              IOrderedCallbackCollection *)
{
    REQUIRE(!idx);
    puller.connectInputStreams(consumerCtx, consumerOrdered);
    streams.append(this);
    return nullptr;
}

// ---- The consumer's side -----------------------------------------------------------------------------------------

void CQuirnServerReadAheadInput::start(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    CycleScope timer(totalCycles, timeActivities);
    eof = isLastBatch = false;
    taken = 0;
    if (disabled) {
        puller.startInput(parentExtractSize, parentExtract, paused);
        return;
    }
    ready.reinitialise(0);
    constexpr bool noThread = false;
    puller.start(parentExtractSize, parentExtract, paused, preload, noThread, ctx);
    puller.expectFor(0, few, mostAhead);
}

const void *CQuirnServerReadAheadInput::nextRow()
{
    CycleScope timer(totalCycles, timeActivities);
    if (disabled)
        return puller.queryStream()->nextRow();
    return hasItems(few) ? takeItem() : nullptr;
}

void CQuirnServerReadAheadInput::nextBatch(RowBatch &rows, const RowDemand &wanted)
{
    if (disabled)
        return IEngineRowStream::nextBatch(rows, wanted);
    CycleScope timer(totalCycles, timeActivities);
    if (hasItems(wanted.expected))
        rows.addFrom(std::min(wanted.most, batch.ordinality()), [this] { return takeItem(); });
    else
        rows.addEnd();
}

/// Waits for the next rows if there are none. Returns false at the end of the input.
bool CQuirnServerReadAheadInput::hasItems(unsigned expected)
{
    if (puller.needsExpect(taken))
        puller.expectFor(taken, expected, mostAhead);
    while (!batch.ordinality() && !isLastBatch) {
        ready.takeMany();
        LockScope block(lock);
        isLastBatch = eof;
        while (buffer.ordinality())
            batch.enqueue(buffer.dequeue());
    }
    return batch.ordinality();
}

const void *CQuirnServerReadAheadInput::takeItem()
{
    const void *row = batch.dequeue();
    taken += row != nullptr;
    return row;
}

void CQuirnServerReadAheadInput::stop()
{
    if (disabled) {
        if (IEngineRowStream *stream = puller.queryStream())
            stream->stop();
        return;
    }
    puller.stop();
}

void CQuirnServerReadAheadInput::reset()
{
    puller.reset();
    clear();
}

void CQuirnServerReadAheadInput::resetEOF() { throwInternalError(); }

// ---- The puller's side -------------------------------------------------------------------------------------------

void CQuirnServerReadAheadInput::processRow(const void *) { throwInternalError(); } // it gets whole groups

void CQuirnServerReadAheadInput::processGroup(const ConstPointerArray &takenRows, bool isLastPart)
{
    {
        LockScope block(lock);
        buffer.enqueue(takenRows);
        if (isLastPart)
            buffer.enqueue(nullptr);
    }
    ready.signalOneOfMany();
}

void CQuirnServerReadAheadInput::processDone()
{
    {
        LockScope block(lock);
        eof = true;
    }
    ready.signal();
}

bool CQuirnServerReadAheadInput::fireException(IException *e)
{
    ready.interrupt(linked(e));
    return true;
}
