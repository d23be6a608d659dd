/*
 * Computes counts, aggregates and grouped aggregates of disk files. The shared base asks
 * nextResult for rows until it gets null, and offers two loops: one over file rows from a reader
 * in this process, one over partial results from agents. Each activity runs the file loop first
 * and then merges the partial results into the same total, row or set of groups. Counts and plain
 * aggregates return one row per run, even for an empty file, by setting `done` before they work.
 */
#include "kzn/kznserver/activities/diskread.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/aggregator.h"

#include <algorithm>

// Counts and aggregates of files. The agents send the results for their parts, which are merged here.

namespace {

/// Base of these activities. They return one row or, if they have groups, one row for each group.
class DiskAggregateActivity : public DiskReadActivity
{
public:
    using DiskReadActivity::DiskReadActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *row = done ? nullptr : nextResult();
        if (row)
            ++processed;
        else
            done = true;
        return row;
    }

protected:
    void begin() override { done = false; }
    virtual const void *nextResult() = 0;

    /// Calls `use` for each row of a file that is read in this process, until it returns false.
    template <class Use> void forEachFileRow(Use use)
    {
        // The reader marks the end of a group with a null, so only a second null in succession
        // ends the file. Without a reader, as when agents do the work or nothing can match, the
        // loop body does not run.
        for (unsigned nulls = 0; reader && nulls < 2;) {
            const byte *row = reader->nextRow();
            nulls = row ? 0 : nulls + 1;
            if (!row)
                continue;
            const bool goesOn = wrapped([&] { return use(row); });
            // Runs also when `use` wants no more rows. The row is given back here, so `use` must
            // not keep its address.
            reader->finishedRow();
            if (!goesOn)
                return;
        }
    }
    /// Calls `use` for each result of an agent, until it returns false.
    template <class Use> void forEachPartialResult(Use use)
    {
        while (const quirnmem::OwnedRow row{remote.nextRow()})
            if (!use(static_cast<const byte *>(row.get())))
                return;
    }

    bool done = false;
};

class CQuirnServerDiskCountActivity final : public DiskAggregateActivity
{
public:
    using DiskAggregateActivity::DiskAggregateActivity;

    void onLimitExceeded(bool isKeyed) override
    {
        remote.skipAtLimit(helper.getFlags(), isKeyed);
        countHelper.onLimitExceeded();
    }

protected:
    const void *nextResult() override
    {
        done = true;
        choosenLimit = countHelper.getChooseNLimit();
        rowLimit = countHelper.getRowLimit();
        uint64_t total = 0;
        forEachFileRow([&](const byte *row) { return add(countHelper.numValid(row), total); });
        forEachPartialResult([&](const byte *count) {
            // A format of one byte holds the count itself. Otherwise the first eight bytes are
            // copied, which works at any alignment.
            uint64_t value = *count;
            if (meta.getFixedSize() != 1)
                memcpy(&value, count, sizeof(value));
            return add(value, total);
        });
        return createRow(total);
    }

private:
    /// Returns false if further counts make no difference.
    bool add(uint64_t more, uint64_t &total)
    {
        // With a row limit of 5 and a choosen limit of 10, a total of 4 plus 3 gives 7 and exceeds
        // the row limit. With both at 5, the sum is cut to 5, which is not over the limit, and
        // counting just ends.
        total = std::min(total + more, choosenLimit);
        if (total > rowLimit) {
            total = countBeyondLimit();
            return false;
        }
        return total < choosenLimit;
    }
    uint64_t countBeyondLimit()
    {
        const unsigned flags = helper.getFlags();
        if (flags & (VDRlimitskips | VDRlimitcreates))
            return flags & VDRlimitskips ? 0 : 1;
        // Has to leave by an exception, because no count is returned after it.
        endAtLimit(*this, [&] { countHelper.onLimitExceeded(); });
    }
    const void *createRow(uint64_t total)
    {
        RtlDynamicRowBuilder builder(rowAllocator.get());
        const size32_t size = meta.getFixedSize();
        // A one-byte count stops at 255: a total of 300 is stored as 255 and does not wrap to 44.
        if (size == 1) {
            *builder.row() = byte(std::min<uint64_t>(total, UINT8_MAX));
        } else {
            REQUIRE(size == sizeof(total));
            memcpy(builder.row(), &total, sizeof(total));
        }
        return builder.finish(size);
    }

    IHVundDiskCountArg &countHelper = helperOf<IHVundDiskCountArg>();
    uint64_t rowLimit = 0, choosenLimit = 0;
};

class CQuirnServerDiskAggregateActivity final : public DiskAggregateActivity
{
public:
    using DiskAggregateActivity::DiskAggregateActivity;

protected:
    const void *nextResult() override
    {
        done = true;
        RtlDynamicRowBuilder builder(rowAllocator.get());
        // Gives the row its start values, so a file without rows still has a result.
        wrapped([&] { aggregateHelper.clearAggregate(builder); });
        forEachFileRow([&](const byte *row) {
            aggregateHelper.processRow(builder, row);
            return true;
        });
        bool isFirst = true;
        forEachPartialResult([&](const byte *partial) {
            if (std::exchange(isFirst, false)) {
                // The first partial result replaces the cleared row, and only later ones are
                // merged into it.
                builder.clear();
                cloneRow(builder, partial, meta);
            } else {
                wrapped([&] { aggregateHelper.mergeAggregate(builder, partial); });
            }
            return true;
        });
        return builder.finish(meta.getRecordSize(builder.row()));
    }

private:
    IHVundDiskAggregateArg &aggregateHelper = helperOf<IHVundDiskAggregateArg>();
};

class CQuirnServerDiskGroupAggregateActivity final : public DiskAggregateActivity, public IHVundGroupAggregateCallback
{
public:
    using DiskAggregateActivity::DiskAggregateActivity;

    void reset() override
    {
        resultAggregator.reset();
        DiskAggregateActivity::reset();
    }
    // The helper calls this from its own processRow in gather, passing a row that is to be added
    // to its group.
    void processRow(const void *row) override { resultAggregator.addRow(row); }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        gathered = false;
        DiskAggregateActivity::doStart(parentExtractSize, parentExtract, paused);
        resultAggregator.start(rowAllocator.get(), queryCodeContext(), activityId);
    }
    const void *nextResult() override
    {
        // A group is complete only when the last row was seen, so the first call reads everything
        // and later calls just hand out groups.
        if (!std::exchange(gathered, true))
            gather();
        return resultAggregator.nextRow();
    }

private:
    void gather()
    {
        forEachFileRow([&](const byte *row) {
            aggregateHelper.processRow(row, this);
            return true;
        });
        forEachPartialResult([&](const byte *group) {
            wrapped([&] { resultAggregator.mergeElement(group); });
            return true;
        });
    }

    IHVundDiskGroupAggregateArg &aggregateHelper = helperOf<IHVundDiskGroupAggregateArg>();
    // Declared after aggregateHelper, which its initializer uses; members are initialized in the
    // order of their declaration.
    RowAggregator resultAggregator{aggregateHelper, aggregateHelper};
    bool gathered = false;
};

} // namespace

IQuirnServerActivity *createDiskCountActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                              IProbeManager *probeManager)
{
    return new CQuirnServerDiskCountActivity(ctx, factory, probeManager);
}

IQuirnServerActivity *createDiskAggregateActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                                  IProbeManager *probeManager)
{
    return new CQuirnServerDiskAggregateActivity(ctx, factory, probeManager);
}

IQuirnServerActivity *createDiskGroupAggregateActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                                       IProbeManager *probeManager)
{
    return new CQuirnServerDiskGroupAggregateActivity(ctx, factory, probeManager);
}
