/*
 * Decides at the start whether the input runs at all. If no row can pass, lateStart stops the
 * input without starting it, and the later stop must leave it alone. reset forgets the decision
 * before the next run.
 */
#include "kzn/kznserver/latestart.h"
#include "kzn/kzn/settings.h"

void CQuirnServerLateStartActivity::lateStart(unsigned parentExtractSize, const byte *parentExtract, bool any)
{
    prefiltered = eof = !any;
    if (any) {
        if (input)
            input->start(parentExtractSize, parentExtract, false);
        startJunction(junction.get());
        return;
    }
    if (traceStartStop)
        CTXLOG("lateStart activity stopping input early as prefiltered");
    safeStop(inputStream);
}

void CQuirnServerLateStartActivity::stop()
{
    if (!prefiltered) {
        CQuirnServerActivity::stop();
        return;
    }
    if (traceStartStop)
        CTXLOG("lateStart activity NOT stopping input late as prefiltered");
    // Hidden from the base during its stop, so that the input is not stopped twice, and put back
    // because the stream stays connected for later runs.
    IEngineRowStream *alreadyStopped = std::exchange(inputStream, nullptr);
    CQuirnServerActivity::stop();
    inputStream = alreadyStopped;
}

void CQuirnServerLateStartActivity::reset()
{
    CQuirnServerActivity::reset();
    prefiltered = false;
}
