/*
 * Keeps one input row in hand and returns one result per call until that row has no more to give,
 * then fetches the next. The place within the row is held in members between calls, and at the
 * first call it says that nothing is left, so that the work begins with a fetch. An input row
 * without results is passed over inside the loop, while a null from the groups object goes out as
 * it is. That object is told of each row that gets out.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/groups.h"
#include "platform/runtime/activities/project.h"

// Activities that make any number of rows from each input row.

namespace {

/// NORMALIZE: the helper says how many rows to make.
class CQuirnServerNormalizeActivity : public ReturnsBatches<>
{
public:
    using ReturnsBatches::ReturnsBatches;

    void reset() override
    {
        ReturnsBatches::reset();
        buffer.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        curRow = numThisRow = 0;
        groups.start();
    }
    const void *makeNext() override
    {
        for (;;) {
            while (curRow != numThisRow) {
                RtlDynamicRowBuilder builder(rowAllocator.get());
                ++curRow;
                // Size 0 means that the transform skipped its row. The count has gone up already,
                // so the loop moves on to the next number; with a row count of 3, the transforms
                // get 1, 2 and 3.
                if (size32_t size = wrapped([&] { return helper.transform(builder, buffer.get(), curRow); })) {
                    groups.keep();
                    ++processed;
                    return builder.finish(size);
                }
                checkStep();
            }
            buffer = groups.next(*inputStream);
            if (!buffer)
                return nullptr;
            // Both go to 0 before the helper is asked: if getRowCount() throws, no counts of the
            // previous row are left to go with this one.
            curRow = numThisRow = 0;
            numThisRow = helper.getRowCount(buffer.get());
        }
    }

private:
    IHVundNormalizeArg &helper = helperOf<IHVundNormalizeArg>();
    KeptGroups groups;
    quirnmem::OwnedRow buffer; // the current input row
    unsigned numThisRow = 0;   // number of transforms for this row
    unsigned curRow = 0;       // number of transforms that were done
};

/// NORMALIZE CHILD: makes one row from each child row.
class CQuirnServerNormalizeChildActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            while (curChildRow) {
                RtlDynamicRowBuilder builder(rowAllocator.get());
                size32_t size = wrapped([&] {
                    // The child row belongs to the cursor, so the cursor may move on only after
                    // the transform has read it.
                    size32_t made = helper.transform(builder, buffer.get(), curChildRow, ++curRow);
                    curChildRow = cursor->next();
                    return made;
                });
                if (size) {
                    groups.keep();
                    ++processed;
                    return builder.finish(size);
                }
                checkStep();
            }
            buffer = groups.next(*inputStream);
            if (!buffer)
                return nullptr;
            curRow = 0;
            // This is null if there are no children, and then the outer loop fetches another input
            // row.
            curChildRow = cursor->first(buffer.get());
        }
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        curChildRow = nullptr;
        cursor = nullptr;
        buffer.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        curRow = 0;
        curChildRow = nullptr;
        groups.start();
        cursor = helper.queryIterator();
    }

private:
    IHVundNormalizeChildArg &helper = helperOf<IHVundNormalizeChildArg>();
    KeptGroups groups;
    quirnmem::OwnedRow buffer;                 // the current input row
    INormalizeChildIterator *cursor = nullptr; // owned by the helper
    const byte *curChildRow = nullptr;         // the next child row to transform; owned by the cursor
    unsigned curRow = 0;                       // number of transforms for the input row
};

/// NORMALIZE LINKED CHILD: returns the child rows themselves.
class CQuirnServerNormalizeLinkedChildActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!curChild) {
            curParent = groups.next(*inputStream);
            if (!curParent)
                return nullptr;
            // The helper only lends the child row, so a reference is added that can later go to
            // the reader.
            curChild.link(helper.first(curParent.get()));
        }
        // The next child is looked up before this one is returned, while `curParent` is still the
        // row that it belongs to. If the lookup throws, `result` releases the row in hand.
        quirnmem::OwnedRow result = std::move(curChild);
        curChild.link(wrapped([&] { return helper.next(); }));
        groups.keep();
        ++processed;
        return result.detach();
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        curParent.clear();
        curChild.clear();
    }

protected:
    void begin() override { groups.start(); }

private:
    IHVundNormalizeLinkedChildArg &helper = helperOf<IHVundNormalizeLinkedChildArg>();
    KeptGroups groups;
    quirnmem::OwnedRow curParent;
    quirnmem::OwnedRow curChild; // the next child row to return
};

} // namespace

ServerActivityCreator *const createQuirnServerNormalizeActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerNormalizeActivity>>;
ServerActivityCreator *const createQuirnServerNormalizeChildActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerNormalizeChildActivity>>;
ServerActivityCreator *const createQuirnServerNormalizeLinkedChildActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerNormalizeLinkedChildActivity>>;
