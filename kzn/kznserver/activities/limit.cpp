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

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return checked(inputStream->nextRow(), true);
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *row = inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra);
        return checked(row, wasCompleteMatch);
    }
    void resetEOF() override { inputStream->resetEOF(); }

protected:
    /// This never reads the row that exceeds the limit: nextRow does.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (numRows >= rowLimit)
            return SeeksThrough::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        RowDemand ofInput = wanted.ofInput(wanted.areKept);
        ofInput.most = unsigned(std::min<uint64_t>(ofInput.most, rowLimit - numRows));
        batch.fill(*inputStream, ofInput);
        numRows += batch.countRows();
        processed += batch.countRows();
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        numRows = 0;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        rowLimit = helper.getRowLimit();
    }

private:
    const void *checked(const void *taken, bool counts)
    {
        quirnmem::OwnedRow row(taken);
        if (row && counts) {
            ++processed;
            ++numRows;
        }
        if (numRows > rowLimit) {
            row.clear();
            endAtLimit(*this, [&] { helper.onLimitExceeded(); });
        }
        return row.detach();
    }

    IHVundLimitArg &helper = helperOf<IHVundLimitArg>();
    uint64_t rowLimit = 0;
    uint64_t numRows = 0; // number of rows in this run
};

class CQuirnServerSkipLimitActivity : public BufferingActivity
{
public:
    using BufferingActivity::BufferingActivity;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        BufferingActivity::doStart(parentExtractSize, parentExtract, paused);
        rowLimit = helper.getRowLimit();
    }
    void fill() override
    {
        if (keepInput(rowLimit))
            return;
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
