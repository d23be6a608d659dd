#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/action.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/flags.h"

// WHEN: runs actions before, during and after the rows of a dataset, or before, during and after another action. Which
// actions run afterwards depends on success or failure.

namespace {

template <class Base> class WhenBase : public Base
{
public:
    using Base::Base;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        savedExtractSize = parentExtractSize;
        savedExtract = parentExtract;
        Base::doStart(parentExtractSize, parentExtract, paused);
        this->executeDependencies(parentExtractSize, parentExtract, WhenBeforeId);
        this->executeDependencies(parentExtractSize, parentExtract, WhenParallelId);
    }
    /// Runs the final actions and stops. `completed` says that everything that comes before the final actions was done.
    void stopWhen(bool completed)
    {
        if (this->state == STATEstopped)
            return;
        if (this->state == STATEreset) {
            for (const auto &dependency : this->dependencies)
                if (dependency.controlId != WhenDefaultId)
                    dependency.activity->stopSink(dependency.sourceIdx);
        } else if (!(this->aborted ? mayActOnFailure() : completed)) {
            stopActions(WhenSuccessId);
            stopActions(WhenFailureId);
        } else {
            stopActions(this->aborted ? WhenSuccessId : WhenFailureId);
            runActions(this->aborted ? WhenFailureId : WhenSuccessId);
        }
        Base::stop();
    }

private:
    bool mayActOnFailure() const { return !Owned<IException>(this->ctx->getReasonToEnd()); }
    void stopActions(int controlId) { this->stopDependencies(savedExtractSize, savedExtract, controlId); }
    /// Runs the final actions. Their failures are reported as failures of the query, and are not thrown to the caller
    /// of stop.
    void runActions(int controlId)
    {
        Owned<IException> failure;
        try {
            this->executeDependencies(savedExtractSize, savedExtract, controlId);
            return;
        } catch (...) {
            failure.take(takeCaughtAt(__FILE__, __LINE__));
        }
        this->ctx->notifyException(failure.get());
        stopActions(controlId);
    }

    unsigned savedExtractSize = 0;
    const byte *savedExtract = nullptr; // owned by the caller, and valid until the activity stops
};

class CQuirnServerWhenActivity : public WhenBase<CQuirnServerActivity>
{
public:
    using WhenBase::WhenBase;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *row = failing([&] { return inputStream->nextRow(); });
        if (row)
            ++processed;
        else if (eogseen)
            eofseen = true;
        eogseen = !row;
        return row;
    }
    void stop() override { stopWhen(eofseen || (eogseen && !meta.isGrouped())); }

protected:
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return WhenBase::getActivityCharacteristics() | QuirnSourceCharacteristics::actsAtEnd;
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eofseen = eogseen = false;
        failing([&] { WhenBase::doStart(parentExtractSize, parentExtract, paused); });
    }

private:
    template <class Step> auto failing(Step step) -> decltype(step())
    {
        try {
            return step();
        } catch (...) {
            aborted = true;
            throw;
        }
    }

    bool eofseen = false;
    bool eogseen = false; // the last item was a null
};

class CQuirnServerWhenActionActivity : public WhenBase<CQuirnServerActionBaseActivity>
{
public:
    using WhenBase::WhenBase;

    void stop() override { stopWhen(completed); }
    void reset() override
    {
        WhenBase::reset();
        completed = false;
    }

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        constexpr int theAction = 1;
        executeDependencies(parentExtractSize, parentExtract, theAction);
        completed = true;
    }

private:
    std::atomic<bool> completed{false}; // another thread may stop it while it runs
};

} // namespace

ServerActivityCreator *const createQuirnServerWhenActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerWhenActivity>>;
ServerActivityCreator *const createQuirnServerWhenActionActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerWhenActionActivity>>;
