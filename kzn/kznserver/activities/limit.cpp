/*
 * Two ways to enforce a row limit that the helper supplies. The first activity streams: it counts
 * rows as it hands them on, so its consumer may already hold some when the limit is exceeded. The
 * second buffers its input and decides before it hands anything on, because rows that are already
 * gone could not be replaced.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/buffered.h"
#include "kzn/kznserver/pieces.h"
#include "platform/debugger/debugger.h"
#include "platform/runtime/activities/control.h"
#include "platform/streams/rowbatch.h"

// LIMIT: if there are too many rows, the query fails, or all rows are replaced by nothing or by one row of the helper.

namespace {

class CQuirnServerLimitActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;

protected:
    /// This never reads the row that exceeds the limit: nextRow does.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (numRows >= rowLimit)
            return SeeksThrough::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        RowDemand ofInput = wanted.ofInput(wanted.areKept);
        // With a limit of 10 and 7 rows counted, a demand for 100 becomes 3. If all 3 come, the
        // next call takes the branch above. The minimum is taken in 64 bits, so that a limit
        // beyond the range of unsigned is not cut off.
        ofInput.most = unsigned(std::min<uint64_t>(ofInput.most, rowLimit - numRows));
        batch.fill(*inputStream, ofInput);
        numRows += batch.countRows();
        processed += batch.countRows();
    }
    void begin() override
    {
        numRows = 0;
        rowLimit = helper.getRowLimit();
    }

    const void *pass(const void *taken, bool isMatch) override
    {
        quirnmem::OwnedRow row(taken);
        // Rows that are no match are handed on without being counted.
        if (row && isMatch) {
            ++processed;
            ++numRows;
        }
        // With a limit of 10, the tenth row is still returned, and the eleventh is released before
        // the helper is told. With a limit of 0, the first match gets here.
        if (numRows > rowLimit) {
            row.clear();
            endAtLimit(*this, [&] { helper.onLimitExceeded(); });
        }
        return row.detach();
    }

private:
    IHVundLimitArg &helper = helperOf<IHVundLimitArg>();
    uint64_t rowLimit = 0;
    uint64_t numRows = 0; // number of rows in this run
};

class CQuirnServerSkipLimitActivity : public BufferingActivity
{
public:
    using BufferingActivity::BufferingActivity;

protected:
    void begin() override
    {
        BufferingActivity::begin();
        rowLimit = helper.getRowLimit();
    }
    void fill() override
    {
        if (keepInput(rowLimit))
            return;
        // Rows kept so far must go too. Unless the kind is VAKcreaterowlimit, the result then
        // stays empty.
        rows.clear();
        if (IDebuggableContext *debugContext = ctx->queryDebugContext())
            debugContext->checkBreakpoint(DebugStateLimit, nullptr, static_cast<IActivityBase *>(this));
        if (getKind() == VAKcreaterowlimit)
            replaceRows([this](ARowBuilder &out) { return helper.transformOnLimitExceeded(out); });
    }

private:
    IHVundLimitArg &helper = helperOf<IHVundLimitArg>();
    uint64_t rowLimit = 0;
};

} // namespace

ServerActivityCreator *const createQuirnServerLimitActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerLimitActivity>>;
ServerActivityCreator *const createQuirnServerSkipLimitActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerSkipLimitActivity>>;
