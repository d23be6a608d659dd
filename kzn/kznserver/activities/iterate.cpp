#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/runtime/activities/project.h"

// Transforms that pass something on from row to row. They start over with each group.

namespace {

/// ITERATE: makes each row from the previous one.
class CQuirnServerIterateActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (quirnmem::OwnedRow right = groups.next(*inputStream, [this] { startGroup(); })) {
            const void *previous = left ? left.get() : defaultRecord.get();
            RtlDynamicRowBuilder builder(rowAllocator.get());
            if (size32_t size = wrapped([&] { return helper.transform(builder, previous, right.get(), ++counter); })) {
                left.take(builder.finish(size));
                groups.keep();
                ++processed;
                return left.getLink();
            }
        }
        return nullptr;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        defaultRecord.clear();
        left.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        groups.start();
        startGroup();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        size32_t size = helper.createDefault(builder);
        defaultRecord.take(builder.finish(size));
    }

private:
    void startGroup()
    {
        left.clear();
        counter = 0;
    }

    IHVundIterateArg &helper = helperOf<IHVundIterateArg>();
    KeptGroups groups;
    quirnmem::OwnedRow defaultRecord; // takes the place of the previous row at the start of each group
    quirnmem::OwnedRow left;          // the last row made in the group
    unsigned counter = 0;             // number of input rows in the group
};

/// PROCESS: each transform makes a row of the output, and also the state for the next transform.
class CQuirnServerProcessActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        const EarlyUse use(helper);
        rightMeta = helper.queryRightMeta();
        rightRowAllocator.take(createRowAllocator(rightMeta));
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (quirnmem::OwnedRow row = groups.next(*inputStream, [this] { startGroup(); })) {
            RtlDynamicRowBuilder builder(rowAllocator.get());
            RtlDynamicRowBuilder nextRight(rightRowAllocator.get());
            if (size32_t size = wrapped(
                    [&] { return helper.transform(builder, nextRight, row.get(), curRight.get(), ++counter); })) {
                curRight.take(nextRight.finish(rightMeta->getRecordSize(nextRight.row())));
                groups.keep();
                ++processed;
                return builder.finish(size);
            }
        }
        return nullptr;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        initialRight.clear();
        curRight.clear();
    }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        CQuirnServerActivity::gatherStats(merged);
        if (rightRowAllocator)
            rightRowAllocator->gatherStats(merged);
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        groups.start();
        RtlDynamicRowBuilder builder(rightRowAllocator.get());
        size32_t size = helper.createInitialRight(builder);
        initialRight.take(builder.finish(size));
        startGroup();
    }

private:
    void startGroup()
    {
        curRight.link(initialRight.get());
        counter = 0;
    }

    IHVundProcessArg &helper = helperOf<IHVundProcessArg>();
    IOutputMetaData *rightMeta = nullptr; // owned by the helper
    Owned<IEngineRowAllocator> rightRowAllocator;
    KeptGroups groups;
    quirnmem::OwnedRow initialRight; // the state at the start of each group
    quirnmem::OwnedRow curRight;
    unsigned counter = 0; // number of input rows in the group
};

} // namespace

ServerActivityCreator *const createQuirnServerIterateActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerIterateActivity>>;
ServerActivityCreator *const createQuirnServerProcessActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerProcessActivity>>;
