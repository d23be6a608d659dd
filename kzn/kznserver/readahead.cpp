#include "kzn/kznserver/readahead.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"

// The number of rows and ends of groups that each side may hold, plus the last part of a group. They pass from one side
// to the other in batches.
static constexpr unsigned maxItems = 450;

CQuirnServerReadAheadInput::CQuirnServerReadAheadInput(IQuirnAgentContext *ctx, unsigned preload)
    : disabled(ctx->queryDebugContext() != nullptr), ctx(ctx), preload(preload),
      timeActivities(ctx->queryOptions().timeActivities)
{
}

CQuirnServerReadAheadInput::~CQuirnServerReadAheadInput()
{
    interrupt(nullptr);
    puller.endThread();
}

/// Ends the waits of both sides. If it is called several times, the first exception is kept.
void CQuirnServerReadAheadInput::interrupt(IException *e)
{
    Linked<IException> reason(e);
    if (!reason)
        reason.take(createInterruptedSemaphoreException());
    LockScope block(lock);
    if (!interruption)
        interruption = reason;
    rowsCame.notify_all();
    roomCame.notify_all();
}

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
    eof = false;
    if (disabled) {
        puller.startInput(parentExtractSize, parentExtract, paused);
        return;
    }
    interruption.clear();
    constexpr bool noThread = false;
    puller.start(parentExtractSize, parentExtract, paused, preload, noThread, ctx);
}

const void *CQuirnServerReadAheadInput::nextRow()
{
    CycleScope timer(totalCycles, timeActivities);
    if (disabled)
        return puller.queryStream()->nextRow();
    return batch.ordinality() || takeBatch() ? batch.dequeue() : nullptr;
}

/// Returns false at the end of the input.
bool CQuirnServerReadAheadInput::takeBatch()
{
    LockScope block(lock);
    waitInRun(rowsCame, lock, [this]() NEEDS_LOCK(lock) { return buffer.ordinality() || eof || interruption; });
    if (interruption)
        throw interruption.getLink();
    for (unsigned items = std::min(buffer.ordinality(), maxItems); items; --items)
        batch.enqueue(buffer.dequeue());
    roomCame.notify_one();
    return batch.ordinality();
}

void CQuirnServerReadAheadInput::stop()
{
    if (disabled) {
        if (IEngineRowStream *stream = puller.queryStream())
            stream->stop();
        return;
    }
    interrupt(nullptr);
    puller.stop();
}

void CQuirnServerReadAheadInput::reset()
{
    puller.reset();
    clear();
}

void CQuirnServerReadAheadInput::resetEOF() { throwInternalError(); }

// ---- The puller's side -------------------------------------------------------------------------------------------

void CQuirnServerReadAheadInput::processRow(const void *takenRow)
{
    LockScope block(lock);
    buffer.enqueue(takenRow);
    waitForRoom();
}

void CQuirnServerReadAheadInput::processGroup(const ConstPointerArray &takenRows, bool isLastPart)
{
    LockScope block(lock);
    buffer.enqueue(takenRows);
    if (isLastPart)
        buffer.enqueue(nullptr);
    waitForRoom();
}

void CQuirnServerReadAheadInput::waitForRoom()
{
    rowsCame.notify_one();
    waitInRun(roomCame, lock, [this]() NEEDS_LOCK(lock) { return buffer.ordinality() <= maxItems || interruption; });
    if (interruption)
        throw interruption.getLink();
}

void CQuirnServerReadAheadInput::processDone()
{
    LockScope block(lock);
    eof = true;
    rowsCame.notify_one();
}

bool CQuirnServerReadAheadInput::fireException(IException *e)
{
    interrupt(e);
    return true;
}
