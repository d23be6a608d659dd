/*
 * Turns each row of an input into requests to agents through lookUp, and tells the agents when no
 * more will come. The puller hands over the rows and then the end of the input, while two counters
 * record how far the run got. From these, a reset decides whether the next run takes the short
 * start.
 */
#include "kzn/kznserver/activities/remotelookup.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/multiinput.h"

void RemoteLookupActivity::beforeDispose()
{
    endThreads();
    CQuirnServerActivity::beforeDispose();
}

void RemoteLookupActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    if (idx)
        throwInputOutOfBounds();
    puller.setInput(this, newSourceIdx, borrowed);
}

void RemoteLookupActivity::connectInputStreams(bool consumerOrdered)
{
    CQuirnServerActivity::connectInputStreams(consumerOrdered);
    if (!puller.queryStream())
        puller.connectInputStreams(ctx, consumerOrdered);
}

void RemoteLookupActivity::stop()
{
    // The thread has to end before the input stream is stopped, because it may still be reading
    // from it.
    endThreads();
    safeStop(puller.queryStream());
    CQuirnServerActivity::stop();
}

void RemoteLookupActivity::endThreads()
{
    requests.onStop(); // the thread may wait to send one
    puller.endThread();
}

void RemoteLookupActivity::reset()
{
    CQuirnServerActivity::reset();
    puller.reset();
    requests.onReset();
    // An input that was stopped before its end does not count as short, as its length is unknown.
    wasShort = inputDone && rowsRead < fewRows;
}

void RemoteLookupActivity::processGroup(const ConstPointerArray &) { throwInternalError(); }

void RemoteLookupActivity::startLookups(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    rowsRead = 0;
    inputDone = false;
    if (wasShort && !paused)
        return puller.startShort(parentExtractSize, parentExtract, fewRows, ctx);
    constexpr unsigned preload = 0; // the thread reads all
    puller.start(parentExtractSize, parentExtract, paused, preload, false, ctx);
}

void RemoteLookupActivity::processRow(const void *takenRow)
{
    // This looks at the count before the current row is added, so after a short run the first
    // fewRows rows go out without flow control.
    requests.setFlowControl(!wasShort || rowsRead >= fewRows);
    ++rowsRead;
    lookUp(takenRow);
}

void RemoteLookupActivity::processDone()
{
    inputDone = true;
    requests.flush();
    requests.senddone();
}

const void *RemoteLookupActivity::createLimitFailRow(bool) { throwInternalError(); }

void RemoteLookupActivity::noteLimit(bool isKeyed)
{
    if (doTrace(traceLimitExceeded, traceDetailed))
        CTXLOG("onLimitExceeded isKeyed = %d  line = %d", isKeyed, __LINE__);
    if (isKeyed)
        throwInternalError();
}

uint64_t RemoteLookupActivity::queryLocalCycles() const
{
    // The input may be read on another thread and take longer than this activity. With 100 cycles
    // in total and 130 for the input, the unsigned difference would wrap, so the result is 0.
    const uint64_t total = queryTotalCycles(), ofInput = puller.queryTotalCycles();
    return total > ofInput ? total - ofInput : 0;
}

void RemoteLookupActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    CQuirnServerActivity::gatherStats(merged);
    requests.gatherStats(merged);
}
