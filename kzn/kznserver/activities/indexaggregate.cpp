/*
 * Computes a count, one aggregate row or a table of group totals over the keys of an index. At a
 * start, `processAllKeys` leads to `processSingleKey` for the keys of this process. Their results
 * go into `remote` beside those of the agents, except that the group aggregate adds its own keys
 * straight to `groups`. Later `nextRow` or `gather` takes the partial results from `remote` and
 * combines them. Keys may be read during the start, so each `doStart` sets its state before it
 * calls `processAllKeys`.
 */
#include "kzn/kznkey/indexgroups.h"
#include "kzn/kznplan/partialcounts.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/remoteindex.h"
#include "kzn/kznserver/grouptotals.h"
#include "platform/runtime/rowbuilder.h"

// Counts and aggregates of indexes. Each key that is read in this process and each agent give a partial result. The
// partial results are merged when the first row is asked for.

namespace {

class CQuirnServerIndexCountActivity final : public CQuirnServerIndexActivity
{
public:
    using CQuirnServerIndexActivity::CQuirnServerIndexActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(done, true))
            return nullptr;
        const void *row = makeRow(findTotal());
        ++processed;
        return row;
    }
    void onLimitExceeded(bool isKeyed) override { tellLimit(countHelper, isKeyed); }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        done = false;
        counted = 0;
        CQuirnServerIndexActivity::doStart(parentExtractSize, parentExtract, paused);
        // The limits are read after the base has started and before any key is processed, since
        // `countRows` and `isEnough` use them.
        choosenLimit = countHelper.getChooseNLimit();
        rowLimit = countHelper.getRowLimit();
        keyedLimit = keyedLimitOf(countHelper);
        // The adaptor returns counts, so limits on rows do not hold for it.
        processAllKeys(noRowLimit, noRowLimit, noStopAfter);
    }
    bool processSingleKey(Owned<IKeyManager> keys, bool) override
    {
        const uint64_t before = counted;
        // Without a filter in the helper, the key counts its matches without giving out rows.
        // `keysRead` does not rise then, so `findTotal` checks the keyed limit against the total.
        if (countHelper.hasFilter())
            countRows(*keys);
        else
            counted += keys->countMatches();
        if (counted == before)
            return true;
        Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
        // One row may be too small for the count: a field of one byte holds up to 255, and
        // `makeRow` would cut a larger part down to that. `findTotal` adds the parts up again.
        splitCount(counted - before, meta.getFixedSize(), highestLimit(rowLimit, keyedLimit),
                   [&](uint64_t part) { result->append(makeRow(part)); });
        remote.injectResult(std::move(result));
        return !isEnough(counted);
    }

private:
    // Reaching the choosen limit is enough, but the row limit must be passed: with a row limit of
    // 100, a count of 100 goes on and 101 stops, so that the excess can be noticed.
    bool isEnough(uint64_t count) const { return count >= choosenLimit || count > rowLimit; }
    void countRows(IKeyManager &keys)
    {
        TransformCallbackAssociation association(callback, &keys, this);
        while (!isEnough(counted) && keys.nextMatch()) {
            if (isCheckedAt(keysRead))
                checkAbort();
            if (++keysRead > keyedLimit)
                endAtLimit(true);
            counted += wrapped([&] { return countHelper.numValid(keys.queryRow()); });
            callback.finishedRow();
            ++accepted;
        }
    }
    uint64_t findTotal()
    {
        try {
            uint64_t total = 0;
            while (!isEnough(total)) {
                const quirnmem::OwnedRow row(remote.nextRow());
                if (!row)
                    break;
                // The parts are counted separately, so their sum can pass the choosen limit: parts
                // of 3 and 4 with a limit of 5 give 5.
                total = std::min(total + readCount(static_cast<const byte *>(row.get())), choosenLimit);
            }
            if (total > rowLimit)
                endAtLimit(false);
            if (total > keyedLimit)
                endAtLimit(true);
            return total;
        } catch (IException *e) {
            Owned<IException> caught(e);
            if (!dynamic_cast<LimitSkipException *>(e))
                throw caught.detach();
            // The error code of a skip tells which limit was passed, nonzero for the keyed one.
            // The count is then 1 if the flags ask for a row in that case, and 0 if not; a choosen
            // limit of 0 also gives 0. Other exceptions go on to the caller.
            const bool isKeyed = e->errorCode();
            const bool hasFailRow = indexFactory.flags & (isKeyed ? VIRkeyedlimitcreates : VIRlimitcreates);
            return hasFailRow && choosenLimit;
        }
    }
    uint64_t readCount(const byte *row) const
    {
        // A count has one byte or eight, as `makeRow` refuses other sizes. `memcpy` works for a
        // row at any alignment.
        uint64_t count = *row;
        if (meta.getFixedSize() != 1)
            memcpy(&count, row, sizeof(count));
        return count;
    }
    const void *makeRow(uint64_t count)
    {
        const size32_t size = meta.getFixedSize();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        // A count of one byte stops at its maximum, so that 300 becomes 255 and does not wrap to
        // 44.
        if (size == 1)
            count = std::min<uint64_t>(count, UINT8_MAX);
        else
            REQUIRE_AS(size == sizeof(count), "meta.getFixedSize() == sizeof(unsigned __int64)");
        memcpy(builder.row(), &count, size);
        return builder.finish(size);
    }

    IHVundIndexCountArg &countHelper = helperOf<IHVundIndexCountArg>();
    uint64_t rowLimit = NoLimit64, choosenLimit = NoChooseLimit;
    uint64_t counted = 0; // number of rows in keys that are read in this process
    bool done = false;
};

class CQuirnServerIndexAggregateActivity final : public CQuirnServerIndexActivity
{
public:
    using CQuirnServerIndexActivity::CQuirnServerIndexActivity;

    /// Always returns one row.
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(done, true))
            return nullptr;
        RtlDynamicRowBuilder total(rowAllocator.get());
        // The first partial result serves as the start value, and later ones are merged into it.
        // If there is none, the helper's cleared row is returned, so an index without matches also
        // gives a row.
        if (const quirnmem::OwnedRow first{remote.nextRow()})
            cloneRow(total, first.get(), meta);
        else
            wrapped([&] { aggregateHelper.clearAggregate(total); });
        while (const quirnmem::OwnedRow partial{remote.nextRow()})
            wrapped([&] { aggregateHelper.mergeAggregate(total, partial.get()); });
        ++processed;
        return total.finish(meta.getRecordSize(total.row()));
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        done = false;
        CQuirnServerIndexActivity::doStart(parentExtractSize, parentExtract, paused);
        processAllKeys(noRowLimit, noRowLimit, noStopAfter);
    }
    bool processSingleKey(Owned<IKeyManager> keys, bool) override
    {
        TransformCallbackAssociation association(callback, keys.get(), this);
        RtlDynamicRowBuilder total(rowAllocator.get());
        bool any = false;
        for (KeyRows rows = keys->nextRows(allRows); rows.count; rows = keys->nextRows(allRows))
            for (unsigned i = 0; i < rows.count; ++i) {
                if (isCheckedAt(accepted))
                    checkAbort();
                wrapped([&] {
                    if (!std::exchange(any, true))
                        aggregateHelper.clearAggregate(total);
                    aggregateHelper.processRow(total, rows[i]);
                });
                callback.finishedRow();
                ++accepted;
            }
        // A key without rows, or for which the helper reports that it processed none, adds no
        // partial result. Otherwise cleared start values would be merged as if they came from
        // data.
        if (any && aggregateHelper.processedAny()) {
            Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
            result->append(total.finish(meta.getRecordSize(total.row())));
            remote.injectResult(std::move(result));
        }
        return true;
    }

private:
    IHVundIndexAggregateArg &aggregateHelper = helperOf<IHVundIndexAggregateArg>();
    bool done = false;
};

class CQuirnServerIndexGroupAggregateActivity final
    : public ReturnsTotals<IHVundIndexGroupAggregateArg, CQuirnServerIndexActivity>
{
public:
    using ReturnsTotals::ReturnsTotals;

protected:
    bool gather() override
    {
        // The groups from keys of this process are in the table already. The others are merged
        // only once for each start, however often this is called.
        if (!std::exchange(gathered, true))
            while (const quirnmem::OwnedRow group{remote.nextRow()})
                wrapped([&] { groups.mergeElement(group.get()); });
        return true;
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        gathered = false;
        ReturnsTotals::doStart(parentExtractSize, parentExtract, paused);
        // The table must be ready before any key is processed, since `processSingleKey` adds to it
        // at once.
        startGroups();
        processAllKeys(noRowLimit, noRowLimit, noStopAfter);
    }
    bool processSingleKey(Owned<IKeyManager> keys, bool isTranslated) override
    {
        TransformCallbackAssociation association(callback, keys.get(), this);
        uint64_t row = 0;
        accepted += wrapped([&] {
            return addIndexGroups(groups, *keys, callback, groupHelper, getKind(), isTranslated, [&] {
                if (isCheckedAt(row++))
                    checkAbort();
                return false;
            });
        });
        return true;
    }

private:
    bool gathered = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerIndexCountActivityFactory =
    createFactory<SimpleServerIndexFactory<CQuirnServerIndexCountActivity>>;
ServerActivityCreator *const createQuirnServerIndexAggregateActivityFactory =
    createFactory<SimpleServerIndexFactory<CQuirnServerIndexAggregateActivity>>;
ServerActivityCreator *const createQuirnServerIndexGroupAggregateActivityFactory =
    createFactory<SimpleServerIndexFactory<CQuirnServerIndexGroupAggregateActivity>>;
