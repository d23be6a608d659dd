/*
 * Passes on the rows of input 0, either as they are or, if the helper asks for a transform,
 * filtered and rebuilt. The factory turns the dependency on the writer into that input, so its
 * rows arrive through inputStream. begin() takes flags and limits from the helper, and nextRow()
 * applies both limits to the rows that are left after filtering.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/rowbuilder.h"

// Reads what another activity of the graph has spilled. There is no file: the rows come directly from the writer.

namespace {

class CQuirnServerSpillReadActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Tested before a row is read: with a choose limit of 2, the call after the second row
        // returns null and leaves the input alone.
        if (eof || numRows == chooseLimit) {
            eof = true;
            return nullptr;
        }
        quirnmem::OwnedRow row(needTransform ? nextTransformed() : inputStream->nextRow());
        // A null is not counted and does not set eof, so the next call reads on.
        if (row) {
            // Exactly rowLimit rows pass: with a limit of 2, this holds when the third row has
            // arrived and numRows is still 2.
            if (numRows == rowLimit)
                endAtLimit(*this, [&] { helper.onLimitExceeded(); });
            ++numRows;
            ++processed;
        }
        return row.detach();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        numRows = 0;
        // If nothing can match, the input is never read.
        eof = !helper.canMatchAny();
        needTransform = helper.needTransform();
        groups.start();
        chooseLimit = helper.getChooseNLimit();
        rowLimit = helper.getRowLimit();
        helper.setCallback(nullptr);
    }

private:
    const void *nextTransformed()
    {
        while (quirnmem::OwnedRow row = groups.next(*inputStream)) {
            if (!helper.canMatch(row.get()))
                continue;
            RtlDynamicRowBuilder out(rowAllocator.get());
            // Size 0 drops the row, and the loop tries the next one with a new builder.
            if (const size32_t size = wrapped([&] { return helper.transform(out, row.get()); })) {
                // Reached only for a row that is returned, not for a dropped one.
                groups.keep();
                return out.finish(size);
            }
        }
        return nullptr;
    }

    IHVundDiskReadArg &helper = helperOf<IHVundDiskReadArg>();
    bool needTransform = false;
    KeptGroups groups;
    bool eof = false;
    uint64_t numRows = 0; // number of rows since the start; both limits are for this number
    uint64_t chooseLimit = 0;
    uint64_t rowLimit = NoLimit64;
};

class CQuirnServerSpillReadActivityFactory : public SimpleServerFactory<CQuirnServerSpillReadActivity>
{
public:
    using SimpleServerFactory::SimpleServerFactory;
    // Other kinds of source remain ordinary dependencies.
    void addDependency(unsigned source, VundActivityKind sourceKind, unsigned sourceIdx, int controlId,
                       const char *edgeId) override
    {
        if (sourceKind == VAKspill || sourceKind == VAKdiskwrite || sourceKind == VAKspillwrite)
            setInput(0, source, sourceIdx);
        else
            SimpleServerFactory::addDependency(source, sourceKind, sourceIdx, controlId, edgeId);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerSpillReadActivityFactory =
    createFactory<CQuirnServerSpillReadActivityFactory>;
