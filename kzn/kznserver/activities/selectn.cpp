/*
 * Counts down through the input on the first call and hands out one row, then answers null until
 * begin() clears `done`. Rows that are passed over are released as the loop drops them, and rows
 * after the chosen one stay unread.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"

// SELECTN: returns the row at one position, or a default row if there is none.

namespace {

class CQuirnServerSelectNActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(done, true))
            return nullptr;
        ++processed;
        uint64_t position = helper.getRowToSelect(); // 0 is beyond every input
        for (;;) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            // One null ends only a group, so the end of the input takes two in a row. Group ends
            // do not use up a position.
            if (!row)
                row.take(inputStream->nextRow());
            if (!row)
                return defaultRow();
            if (position == 1)
                return row.detach();
            // Position 0 wraps to the largest uint64_t here, so the loop runs into the end of the
            // input.
            --position;
        }
    }

protected:
    void begin() override { done = false; }

private:
    const void *defaultRow()
    {
        ensureRowAllocator();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        size32_t size = helper.createDefault(builder);
        return builder.finish(size);
    }

    IHVundSelectNArg &helper = helperOf<IHVundSelectNArg>();
    bool done = false; // the row was returned
};

} // namespace

ServerActivityCreator *const createQuirnServerSelectNActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerSelectNActivity>>;
