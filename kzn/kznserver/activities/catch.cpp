#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/buffered.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/control.h"

// CATCH: if the input fails, the helper throws a failure of its own, or the rows are replaced by nothing or by one row
// of the helper.

namespace {

class CQuirnServerCatchActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(guarded([&] { return inputStream->nextRow(); }));
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *row = guarded([&] { return inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra); });
        processed += row && wasCompleteMatch;
        return row;
    }

private:
    template <class Read> const void *guarded(Read read)
    {
        try {
            return read();
        } catch (...) {
            const Owned<IException> replaced = takeFailure(*ctx);
        }
        helperOf<IHVundCatchArg>().onException();
        throwInternalError(); // the helper has to throw
    }
};

class CQuirnServerSkipCatchActivity : public BufferingActivity
{
public:
    using BufferingActivity::BufferingActivity;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        helperStarted = false;
        auto start = [&] { BufferingActivity::doStart(parentExtractSize, parentExtract, paused); };
        if (Owned<IException> failure = failureOf(start)) {
            if (!helperStarted)
                startHelper(parentExtract);
            replaceInput(failure.get());
            filled = true;
        }
    }
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        helperStarted = true;
        BufferingActivity::startInputs(parentExtractSize, parentExtract, paused);
    }
    void fill() override
    {
        if (Owned<IException> failure = failureOf([this] { keepInput(NoLimit64); }))
            replaceInput(failure.get());
    }

private:
    /// Returns null if the step did not fail.
    template <class Step> Owned<IException> failureOf(Step step)
    {
        try {
            step();
            return {};
        } catch (...) {
            return takeFailure(*ctx);
        }
    }
    /// Call this if a dependency failed before the helper was started, or if the helper's own start failed.
    void startHelper(const byte *parentExtract)
    {
        ensureCreated();
        const Owned<IException> known = failureOf([&] { basehelper->begin(parentExtract, nullptr); });
    }
    void replaceInput(IException *failure)
    {
        safeStop(inputStream);
        rows.clear();
        if (getKind() == VAKcreaterowcatch)
            replaceRows([&](ARowBuilder &out) { return helper.transformException(out, failure); });
    }

    IHVundCatchArg &helper = helperOf<IHVundCatchArg>();
    bool helperStarted = false;
};

class CQuirnServerCatchActivityFactory : public CQuirnServerActivityFactory
{
public:
    using CQuirnServerActivityFactory::CQuirnServerActivityFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (kind == VAKcatch)
            return new CQuirnServerCatchActivity(ctx, this, probeManager);
        return new CQuirnServerSkipCatchActivity(ctx, this, probeManager);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerCatchActivityFactory = createFactory<CQuirnServerCatchActivityFactory>;
