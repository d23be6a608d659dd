#include "kzn/kznserver/readahead.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "platform/rowmem/row.h"

static constexpr unsigned maxItemsAhead = 1000; // rows and ends of groups

CQuirnServerReadAheadInput::CQuirnServerReadAheadInput(IQuirnAgentContext *ctx, unsigned preload)
    : disabled(ctx->queryDebugContext() != nullptr), ctx(ctx), preload(preload),
      timeActivities(ctx->queryOptions().timeActivities)
{
}

CQuirnServerReadAheadInput::~CQuirnServerReadAheadInput()
{
    space.interrupt();
    puller.endThread();
    while (buffer.ordinality())
        quirnmem::releaseRow(buffer.dequeue());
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
    eof = false;
    if (disabled) {
        puller.startInput(parentExtractSize, parentExtract, paused);
        return;
    }
    space.reinitialise(maxItemsAhead);
    ready.reinitialise(0);
    constexpr bool noThread = false;
    puller.start(parentExtractSize, parentExtract, paused, preload, noThread, ctx);
}

const void *CQuirnServerReadAheadInput::nextRow()
{
    CycleScope timer(totalCycles, timeActivities);
    if (disabled)
        return puller.queryStream()->nextRow();
    {
        LockScope block(crit);
        if (eof && !buffer.ordinality())
            return nullptr;
    }
    ready.wait();
    const void *row;
    {
        LockScope block(crit);
        row = buffer.dequeue();
    }
    space.signal();
    return row;
}

void CQuirnServerReadAheadInput::stop()
{
    if (disabled) {
        if (IEngineRowStream *stream = puller.queryStream())
            stream->stop();
        return;
    }
    space.interrupt();
    ready.interrupt();
    puller.stop();
}

void CQuirnServerReadAheadInput::reset()
{
    puller.reset();
    while (buffer.ordinality())
        quirnmem::releaseRow(buffer.dequeue());
}

void CQuirnServerReadAheadInput::resetEOF() { throwInternalError(); }

// ---- The puller's side -------------------------------------------------------------------------------------------

void CQuirnServerReadAheadInput::processRow(const void *takenRow)
{
    {
        LockScope block(crit);
        buffer.enqueue(takenRow);
    }
    ready.signal();
    space.wait();
}

void CQuirnServerReadAheadInput::processGroup(const ConstPointerArray &takenRows)
{
    {
        LockScope block(crit);
        for (const void *row : takenRows)
            buffer.enqueue(row);
        buffer.enqueue(nullptr);
    }
    for (unsigned items = takenRows.length() + 1; items; --items) {
        ready.signal();
        space.wait();
    }
}

void CQuirnServerReadAheadInput::processDone()
{
    LockScope block(crit);
    eof = true;
    ready.signal();
}

bool CQuirnServerReadAheadInput::fireException(IException *e)
{
    ready.interrupt(linked(e));
    space.interrupt(linked(e));
    return true;
}
