/*
 * Runs a sink's work at most once per run and gives every later caller the same outcome. execute
 * holds ecrit throughout, so a second caller waits and then either returns at once or gets the
 * stored exception. The work is start, onExecute and stop, in this order, and reset forgets the
 * outcome. The null variant does no work and merely stops.
 */
#include "kzn/kznserver/internalsink.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/datasetbuilder.h"

void CQuirnServerInternalSinkActivity::execute(unsigned parentExtractSize, const byte *parentExtract)
{
    LockScope block(ecrit);
    if (exception)
        throw exception.getLink();
    if (executed)
        return;
    RunScope scope(isShared() ? &wholeRun : currentRun);
    try {
        start(parentExtractSize, parentExtract, false);
        {
            ActivityTimer timer(activityStats, timeActivities);
            onExecute();
        }
        // A failure in stop is stored like one in onExecute, because executed is set only after
        // stop has returned.
        stop();
        executed = true;
    } catch (...) {
        // Stored while ecrit is still held, so a caller that waited finds it at the top and throws
        // it instead of running the work again.
        exception.take(takeCaughtAt(__FILE__, __LINE__));
        abort();
        throw exception.getLink();
    }
}

void CQuirnServerInternalSinkActivity::stopSink(unsigned)
{
    if (noteStop() && !isSink()) // a sink of the graph is stopped by the graph
        stop();
}

void CQuirnServerInternalSinkActivity::reset()
{
    CQuirnServerActivity::reset();
    resetUsers();
    executed = false;
    exception.clear();
}

const void *CQuirnServerInternalSinkActivity::nextRow() { throwInternalError(); }

void CQuirnServerInternalSinkActivity::readAll(RtlLinkedDictionaryBuilder &builder)
{
    // For the rows A, null, B, null, null, ends goes to 1, back to 0 at B, then to 1 and 2, and
    // two rows are added.
    for (unsigned ends = 0; ends < 2; ++ends) { // the first null ends a group, a second one in a row ends the input
        while (const void *row = counted(inputStream->nextRow())) {
            builder.appendOwn(row);
            ends = 0;
        }
    }
}

// ---- A sink that nobody needs ------------------------------------------------------------------------------------

namespace {

class CQuirnServerNullSinkActivity : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;
    void execute(unsigned, const byte *) override
    {
        LockScope block(ecrit);
        if (executed)
            return;
        // Set before the stop, so that a second user does not stop it again.
        executed = true;
        stop();
    }
    void onExecute() override {}
};

} // namespace

IQuirnServerActivity *createQuirnServerNullSinkActivity(IQuirnAgentContext *ctx,
                                                        const IQuirnServerActivityFactory *factory,
                                                        IProbeManager *probeManager)
{
    return new CQuirnServerNullSinkActivity(ctx, factory, probeManager);
}
