/*
 * Runs code of the query for its effects, not for rows. The simple action and APPLY are sinks
 * whose work is done in onExecute, once for the whole activity or with a call for each input row.
 * A side effect can be reached in two ways: executed as an action, or read as a dataset that is
 * empty. Both ways share the lock, the flag and the kept exception of the action base class, so
 * the code runs at most once between two resets.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/action.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/control.h"

// Runs the query's own code, once or for each row.

namespace {

// ---- Simple actions ----------------------------------------------------------------------------------------------

class CQuirnServerActionActivity : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;
    void onExecute() override { helperOf<IHVundActionArg>().action(); }
};

// ---- APPLY -------------------------------------------------------------------------------------------------------

class CQuirnServerApplyActivity : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;
    void onExecute() override
    {
        auto &helper = helperOf<IHVundApplyArg>();
        // The calls to start and end frame the rows even if there are none: two rows give start,
        // apply, apply, end, and an empty input gives start, end. If apply throws, end is not
        // called.
        helper.start();
        // Ends of groups are skipped, so the helper sees one flat sequence. Each row is released
        // at the end of its turn, before the next one is fetched.
        while (quirnmem::OwnedRow row{nextUngrouped(*inputStream)})
            helper.apply(row.get());
        helper.end();
    }
};

// ---- Side effects ------------------------------------------------------------------------------------------------

/// Can also take the place of a dataset, as a source without rows.
class CQuirnServerSideEffectActivity : public CQuirnServerActionBaseActivity
{
public:
    using CQuirnServerActionBaseActivity::CQuirnServerActionBaseActivity;

    // Returns no row in any case: the first call runs the action and then reports the end. Unlike
    // execute, it neither starts nor stops the activity, which is left to the consumer that reads
    // it.
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Held while the action runs, so that a second caller waits for the outcome instead of
        // reporting the end too early.
        LockScope block(ecrit);
        // Must come before the test of executed. That flag is also set after a failure, and
        // testing it first would turn the failure into an ordinary end of rows.
        if (exception)
            throw exception.getLink();
        if (!std::exchange(executed, true))
            keepingFailure([this] { helper.action(); });
        return nullptr;
    }

protected:
    // Needs no lock or flag of its own, because the base class calls it from execute, which holds
    // ecrit, has set executed and keeps a failure for later callers.
    void doExecuteAction(unsigned, const byte *) override { helper.action(); }

private:
    IHVundSideEffectArg &helper = helperOf<IHVundSideEffectArg>();
};

class CQuirnServerSideEffectActivityFactory : public RootSinkFactory<CQuirnServerSideEffectActivity>
{
public:
    using RootSinkFactory::RootSinkFactory;
    // Being a root is not enough: with an output format, the activity stands for a dataset and is
    // read through nextRow.
    bool isSink() const override { return isRoot && !meta.queryMeta(); }
};

} // namespace

ServerActivityCreator *const createQuirnServerActionActivityFactory =
    createFactory<SimpleSinkFactory<CQuirnServerActionActivity>>;
ServerActivityCreator *const createQuirnServerApplyActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerApplyActivity>>;
ServerActivityCreator *const createQuirnServerSideEffectActivityFactory =
    createFactory<CQuirnServerSideEffectActivityFactory>;
