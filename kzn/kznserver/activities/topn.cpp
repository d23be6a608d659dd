#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/latestart.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/sortalgorithm.h"

// TOPN: returns the first N rows of each group in the order of the helper's compare.
//
// If N is small, each row is inserted in its place, and at most N + 1 rows are held. If N is large, an insertion would
// move too many others. New rows are then collected after the ones that are in order. When there are a quarter more
// than N, all are sorted and the last ones are dropped.
//
// The helper may know the best possible value. As soon as N rows have it, no better row can come, and the rest of the
// group is skipped.

namespace {

class CQuirnServerTopNActivity : public ReturnsBatches<CQuirnServerLateStartActivity>
{
public:
    using ReturnsBatches::ReturnsBatches;

    void connectInputStreams(bool consumerOrdered) override
    {
        CQuirnServerLateStartActivity::connectInputStreams(consumerOrdered);
        inputStream->expectFewRows();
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
        compare = helper.queryRowCompare();
        limit = size_t(std::max<int64_t>(helper.getLimit(), 0));
        hasBest = helper.hasBest();
        lateStart(parentExtractSize, parentExtract, limit > 0);
    }
    const void *makeNext() override
    {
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

private:
    void gatherGroup()
    {
        forgetRows();
        RowBatch batch;
        while (!eoi) {
            if (batch.isEmpty())
                batch.fill(*inputStream, nextDemand());
            quirnmem::OwnedRow row(batch.take());
            if (!row) {
                if (isLarge() && sorted.length() > kept)
                    sortGathered();
                return;
            }
            if (kept == limit && compare->docompare(sorted.item(limit - 1), row.get()) <= 0)
                continue;
            isLarge() ? gather(row) : insert(row);
            if (hasBest && kept == limit && allAreBest()) {
                if (meta.isGrouped())
                    skipGroup();
                else
                    eoi = true;
                return;
            }
        }
    }
    /// Until there are N rows, each row is kept. If the helper knows the best value, rows are read one by one, so that
    /// none is read after N best rows.
    RowDemand nextDemand() const
    {
        constexpr size_t atOnce = 256;
        if (hasBest)
            return {.most = 1};
        if (kept < limit)
            return {.most = unsigned(std::min(limit - sorted.length(), atOnce)), .expected = allRows};
        return {.most = atOnce, .expected = allRows, .order = compare, .bound = sorted.item(limit - 1)};
    }
    /// Inserts a row. When a row has been pushed out, `sorted` has an empty place after the rows.
    void insert(quirnmem::OwnedRow &row)
    {
        if (sorted.length() == kept)
            sorted.append(nullptr);
        binary_vec_insert_stable(row.get(), sorted.begin(), kept, *compare);
        (void)row.detach();
        if (kept == limit)
            quirnmem::releaseRow(sorted.detachItem(limit));
        else
            ++kept;
    }
    bool isLarge() const { return limit > 1000; }
    /// Sorts as soon as all rows that will be kept can be the best.
    void gather(quirnmem::OwnedRow &row)
    {
        numBest += hasBest && helper.compareBest(row.get()) <= 0;
        sorted.append(row.detach());
        if (sorted.length() == (kept ? limit + limit / 4 : limit) || numBest == limit)
            sortGathered();
    }
    /// Of equal rows the first ones are kept.
    void sortGathered()
    {
        sortInParallel(const_cast<void **>(sorted.begin()), sorted.length(), *compare, 1, true);
        sorted.keepOnly([&, place = size_t(0)](const void *) mutable { return place++ < limit; });
        kept = sorted.length();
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
        kept = numBest = 0;
    }

    IHVundTopNArg &helper = helperOf<IHVundTopNArg>();
    const ICompare *compare = nullptr;
    quirnmem::RowArray sorted{&ctx->queryRowManager(), activityId};
    size_t kept = 0;    // number of rows in order, at the start of `sorted`
    size_t numBest = 0; // if N is large: number of rows that are as good as the best value
    size_t limit = 0;
    bool hasBest = false;
    bool eoi = false; // the input must not be read again
    bool anyThisGroup = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerTopNActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerTopNActivity>>;
