#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/grouptotals.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowbuilder.h"

// Aggregates of a child dataset. The helper itself goes through its rows.

namespace {

/// Returns one row for each start.
class CQuirnServerChildAggregateActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(eof, true))
            return nullptr;
        RtlDynamicRowBuilder builder(rowAllocator.get());
        helper.clear(builder);
        helper.process(builder);
        ++processed;
        return builder.finish(meta.getRecordSize(builder.row()));
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { eof = false; }

private:
    IHVundChildAggregateArg &helper = helperOf<IHVundChildAggregateArg>();
    bool eof = false;
};

/// Returns one row for each key.
class CQuirnServerChildGroupAggregateActivity final : public ReturnsTotals<IHVundChildGroupAggregateArg>,
                                                      private IHVundGroupAggregateCallback
{
public:
    using ReturnsTotals::ReturnsTotals;

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        gathered = false;
        startGroups();
    }
    bool gather() override
    {
        if (!std::exchange(gathered, true))
            groupHelper.processRows(this);
        return true;
    }

private:
    void processRow(const void *row) override
    {
        checkStep();
        groups.addRow(row);
    }

    bool gathered = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerNewChildAggregateActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChildAggregateActivity, SourceFactory<>>>;
ServerActivityCreator *const createQuirnServerNewChildGroupAggregateActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChildGroupAggregateActivity, SourceFactory<>>>;
