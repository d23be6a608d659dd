#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/aggregator.h"

// Aggregates of a child dataset, whose rows the helper walks itself.

namespace {

/// One row at each start.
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
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eof = false;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    }

private:
    IHVundChildAggregateArg &helper = helperOf<IHVundChildAggregateArg>();
    bool eof = false;
};

/// One row for each key.
class CQuirnServerChildGroupAggregateActivity : public CQuirnServerActivity, private IHVundGroupAggregateCallback
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(first, false))
            helper.processRows(this);
        const void *row = aggregated.nextRow();
        processed += row != nullptr;
        return row;
    }
    void reset() override
    {
        aggregated.reset();
        CQuirnServerActivity::reset();
    }

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        first = true;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        aggregated.start(rowAllocator.get(), queryCodeContext(), activityId);
    }

private:
    void processRow(const void *row) override
    {
        checkStep();
        aggregated.addRow(row);
    }

    IHVundChildGroupAggregateArg &helper = helperOf<IHVundChildGroupAggregateArg>();
    RowAggregator aggregated{helper, helper};
    bool first = true;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerNewChildAggregateActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChildAggregateActivity, SourceFactory<>>(node);
}

IQuirnServerActivityFactory *createQuirnServerNewChildGroupAggregateActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChildGroupAggregateActivity, SourceFactory<>>(node);
}
