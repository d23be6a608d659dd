/*
 * Reduces neighbouring rows, or whole groups, to single rows by calling the helper's transform.
 * The first activity merges pairwise and reads one row ahead, so between calls it holds the row
 * that begins the next result. The second collects a complete group in memory before it transforms
 * it.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// ROLLUP and ROLLUP GROUP: make one row from several.

namespace {

/// Merges neighbours that match into one row, one after another.
class CQuirnServerRollupActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Later calls find the first row of their result already in left, since the call before
        // read it to see that its own result was complete.
        if (!std::exchange(readFirstRow, true)) {
            left.take(inputStream->nextRow());
            prev.link(left.get());
        }
        for (;;) {
            quirnmem::OwnedRow right(inputStream->nextRow());
            // A null ends the group as well. For the group A, B and then C, where A and B match,
            // the first call returns AB and leaves left and prev null. The second reads C, finds
            // no prev, and returns the null that ends the group.
            if (!prev || !right || !helper.matches(prev.get(), right.get())) {
                quirnmem::OwnedRow rolled(std::exchange(left, std::move(right)));
                prev.link(left.get());
                processed += bool(rolled);
                return rolled.detach();
            }
            // Suppose neighbours match if they differ by at most 1, and the merged row keeps the
            // left value. Rows 1, 2, 3 become one row if each is compared with the last input row,
            // but 3 starts a new row if it is compared with the merged 1.
            if (wrapped([&] { return rollInto(right.get()); }))
                prev.link(left.get());
            else
                prev = std::move(right);
        }
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        left.clear();
        prev.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { readFirstRow = false; }

private:
    /// Returns whether the next row has to match the merged row, not the last input row.
    bool rollInto(const void *right)
    {
        RtlDynamicRowBuilder builder(rowAllocator.get());
        // If the transform returns 0, left stays as it was and the right row is dropped.
        if (size32_t size = helper.transform(builder, left.get(), right))
            left.take(builder.finish(size));
        return helper.getFlags() & RFrolledismatchleft;
    }

    IHVundRollupArg &helper = helperOf<IHVundRollupArg>();
    quirnmem::OwnedRow left; // the merged row so far
    quirnmem::OwnedRow prev; // the row that the next row has to match
    bool readFirstRow = false;
};

/// Makes at most one row from each group.
class CQuirnServerRollupGroupActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            quirnmem::RowArray group;
            while (const void *row = inputStream->nextRow())
                group.append(row);
            // An empty group means two nulls in a row, which is the end of the input. No null is
            // returned between groups, so the output is not grouped.
            if (!group.length()) {
                eof = true;
                break;
            }
            quirnmem::OwnedRow rolled(wrapped([&] { return roll(group); }));
            if (rolled) {
                ++processed;
                return rolled.detach();
            }
        }
        return nullptr;
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { eof = false; }

private:
    const void *roll(quirnmem::RowArray &group)
    {
        RtlDynamicRowBuilder builder(rowAllocator.get());
        size32_t size = helper.transform(builder, unsigned(group.length()), group.begin());
        // Size 0 skips the group, and nextRow goes on with the next one.
        return size ? builder.finish(size) : nullptr;
    }

    IHVundRollupGroupArg &helper = helperOf<IHVundRollupGroupArg>();
    bool eof = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerRollupActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerRollupActivity>>;
ServerActivityCreator *const createQuirnServerRollupGroupActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerRollupGroupActivity>>;
