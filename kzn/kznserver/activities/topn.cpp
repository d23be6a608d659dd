#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/latestart.h"
#include "kzn/kznserver/rowruns.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"

// TOPN: the first N rows of each group in the order of the helper's compare. At most N + 1 rows are held.
//
// The helper may know the best value that there can be. Once N rows have it nothing better can come, and the rest of
// the group is not looked at.

namespace {

class CQuirnServerTopNActivity : public CQuirnServerLateStartActivity
{
public:
    using CQuirnServerLateStartActivity::CQuirnServerLateStartActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        if (!kept) {
            if (std::exchange(anyThisGroup, false))
                return nullptr;
            gatherGroup();
            if (!kept) {
                eof = true;
                return nullptr;
            }
        }
        anyThisGroup = true;
        --kept;
        ++processed;
        return sorted.takeFirst();
    }
    void connectInputStreams(bool consumerOrdered) override
    {
        CQuirnServerLateStartActivity::connectInputStreams(consumerOrdered);
        rowsBefore = inputStream->queryRowsBefore();
    }
    void reset() override
    {
        forgetRows();
        CQuirnServerLateStartActivity::reset();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eoi = anyThisGroup = false;
        CQuirnServerLateStartActivity::doStart(parentExtractSize, parentExtract, paused);
        limit = size_t(std::max<int64_t>(helper.getLimit(), 0));
        hasBest = helper.hasBest();
        lateStart(parentExtractSize, parentExtract, limit > 0);
    }

private:
    void gatherGroup()
    {
        forgetRows();
        RunReader rows(*inputStream, !hasBest); // else it may want but a part of them
        IRowsBefore *const source = hasBest ? nullptr : rowsBefore;
        while (!eoi) {
            quirnmem::OwnedRow row(source && kept == limit ? source->nextRowBefore(sorted.item(limit - 1), compare)
                                                           : rows.nextRow(source ? numMissing() : allRows));
            if (!row)
                return;
            if (kept == limit && compare.docompare(sorted.item(limit - 1), row.get()) <= 0)
                continue;
            insert(row);
            if (hasBest && kept == limit && allAreBest()) {
                if (meta.isGrouped())
                    skipGroup();
                else
                    eoi = true;
                return;
            }
        }
    }
    unsigned numMissing() const { return unsigned(std::min<size_t>(limit - kept, allRows)); }
    /// `sorted` has an empty place behind the rows once one was pushed out.
    void insert(quirnmem::OwnedRow &row)
    {
        if (sorted.length() == kept)
            sorted.append(nullptr);
        binary_vec_insert_stable(row.get(), sorted.begin(), kept, compare);
        (void)row.detach();
        if (kept == limit)
            quirnmem::releaseRow(sorted.detachItem(limit));
        else
            ++kept;
    }
    bool allAreBest()
    {
        int order = helper.compareBest(sorted.item(limit - 1));
        if (order < 0)
            throwError(errorBestValue, "TOPN: row found that exceeds the best value");
        return order == 0;
    }
    void skipGroup()
    {
        while (const void *row = inputStream->nextRow())
            quirnmem::releaseRow(row);
    }
    void forgetRows()
    {
        sorted.clear();
        kept = 0;
    }

    IHVundTopNArg &helper = helperOf<IHVundTopNArg>();
    const ICompare &compare = *helper.queryRowCompare();
    IRowsBefore *rowsBefore = nullptr; // of the input; null: it has none
    quirnmem::RowArray sorted{&ctx->queryRowManager(), activityId};
    size_t kept = 0; // rows in front of `sorted`
    size_t limit = 0;
    bool hasBest = false;
    bool eoi = false; // the input is not read again
    bool anyThisGroup = false;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerTopNActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerTopNActivity>(node);
}
