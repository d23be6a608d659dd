/*
 * Connects an activity to its single input through a puller, whose threads must have ended before
 * the input stream is stopped or the activity is disposed of.
 */
#include "kzn/kznserver/activities/pullingactivity.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/multiinput.h"

void PullingActivity::beforeDispose()
{
    endThreads();
    CQuirnServerActivity::beforeDispose();
}

void PullingActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    if (idx)
        throwInputOutOfBounds();
    puller.setInput(this, newSourceIdx, borrowed);
}

void PullingActivity::connectInputStreams(bool consumerOrdered)
{
    CQuirnServerActivity::connectInputStreams(consumerOrdered);
    if (!puller.queryStream())
        puller.connectInputStreams(ctx, consumerOrdered);
}

void PullingActivity::stop()
{
    // This must come first, as a thread that is still running could read from the stream while it
    // is being stopped.
    endThreads();
    safeStop(puller.queryStream());
    CQuirnServerActivity::stop();
}

void PullingActivity::reset()
{
    CQuirnServerActivity::reset();
    puller.reset();
}

void PullingActivity::processGroup(const ConstPointerArray &, bool) { throwInternalError(); }
