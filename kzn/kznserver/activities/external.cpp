#include "kzn/kzn/errors.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/wholerun.h"
#include "platform/observe/keepgoing.h"
#include "platform/runtime/activities/call.h"

// Runs code in another language, which the query wraps. It returns rows, takes them, or turns rows into others.

namespace {

class CQuirnServerExternalActivity : public CQuirnServerMultiInputActivity
{
public:
    /// numUsers: number of activities that run this one if it is a sink.
    CQuirnServerExternalActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager, unsigned numInputs, unsigned numUsers)
        : CQuirnServerMultiInputActivity(ctx, factory, probeManager, numInputs), numUsers(numUsers)
    {
    }

    void connectInputStreams(bool consumerOrdered) override
    {
        CQuirnServerMultiInputActivity::connectInputStreams(consumerOrdered);
        const EarlyUse use(helper); // the helper only gets its inputs
        for (unsigned i = 0; i < inputs.size(); ++i)
            helper.setInput(i, inputs[i].stream);
    }
    void stop() override
    {
        stopOutput();
        CQuirnServerMultiInputActivity::stop();
    }
    void reset() override UNCHECKED_LOCKS // nobody uses the activity at this time
    {
        rows.clear();
        CQuirnServerMultiInputActivity::reset();
        failure.clear();
        executed = false;
        numStopped = 0;
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        REQUIRE_AS(rows, "rows");
        return counted(wrapped([this] { return rows->nextRow(); }));
    }

    /// Runs the code once in a run, for all activities that depend on it. If it fails, each of them gets the exception.
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        LockScope block(executeCrit);
        if (!std::exchange(executed, true))
            run(parentExtractSize, parentExtract);
        if (failure)
            throw failure.getLink();
    }
    void stopSink(unsigned) override
    {
        if (++numStopped == numUsers)
            stop();
    }

protected:
    void begin() override
    {
        if (getKind() != VAKexternalsink)
            rows.take(wrapped([this] { return helper.createOutput(&place); }));
    }

private:
    void run(unsigned parentExtractSize, const byte *parentExtract)
    {
        RunScope scope(numUsers > 1 ? &wholeRun : currentRun);
        try {
            start(parentExtractSize, parentExtract, false);
            {
                ActivityTimer timer(activityStats, timeActivities);
                wrapped([this] { helper.execute(&place); });
            }
            stop();
            return;
        } catch (...) {
            failure.take(takeCaught(errorInternal, "Unknown exception caught in embedded code"));
        }
        if (isSink()) // otherwise, the activity that runs it may handle the failure
            ctx->notifyAbort(failure.get());
        abort();
    }
    void stopOutput()
    {
        Owned<IRowStream> ended = std::move(rows);
        if (!ended)
            return;
        try {
            ended->stop();
        } catch (...) {
            logCaught("Stopping the rows of embedded code");
        }
    }

    IHVundExternalArg &helper = helperOf<IHVundExternalArg>();
    IVundActivityContext place; // says that there is one node and one strand
    Owned<IRowStream> rows;     // rows of this run; null for a sink
    const unsigned numUsers;
    std::atomic<unsigned> numStopped{0};
    Mutex executeCrit;
    bool executed GUARDED_BY(executeCrit) = false;
    Owned<IException> failure GUARDED_BY(executeCrit);
    WholeRun wholeRun{ctx};
};

class CQuirnServerExternalActivityFactory : public CQuirnServerMultiInputFactory
{
public:
    using CQuirnServerMultiInputFactory::CQuirnServerMultiInputFactory;
    bool isSink() const override { return kind == VAKexternalsink && isRoot; }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerExternalActivity(ctx, this, probeManager, numInputs(), dependentCount);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerExternalActivityFactory =
    createFactory<CQuirnServerExternalActivityFactory>;
