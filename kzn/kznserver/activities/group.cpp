/*
 * Both activities pull rows from one input stream, in which a single null ends a group and two
 * nulls in succession end the data. The first compares neighbouring rows and so has to hold one
 * back, either between calls of nextRow or between batches; `first` tells which of the two ways is
 * in use. The second swallows the single nulls. begin sets up the state of a run, and by then
 * reset must have released the row held back.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/aggregator.h"

// GROUP and DEGROUP: change where groups end, but not the rows.

namespace {

/// Ends a group wherever the helper says that two neighbours differ. The groups of the input are ignored.
class CQuirnServerGroupActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    // Input rows A A B, where B differs from A, come out as A, A, null, B, null.
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(first, false))
            next.take(inputStream->nextRow());
        if (eof || std::exchange(endPending, false))
            return nullptr;
        quirnmem::OwnedRow prev(std::move(next));
        next.take(inputStream->nextRow());
        // One null may just be a group end of the input, so a second read decides: a row carries
        // on, another null sets eof.
        if (!next)
            next.take(inputStream->nextRow());
        eof = !next;
        REQUIRE_AS(eof || prev, "prev");
        endPending = !eof && !wrapped([&] { return helper.sameGroup(prev.get(), next.get()); });
        // prev is null only if the input is empty, and then nothing is counted.
        processed += bool(prev);
        if (eof || endPending)
            noteEndOfGroup();
        return prev.detach();
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        stats.add(StNumGroups, numGroups);
        stats.mergeValue(StNumGroupMax, numGroupMax);
        numGroups = numGroupMax = 0;
        next.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    /// If the reader takes several groups at once, the input fills its batch, and only the ends are added.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        // Once nextRow has cleared `first`, `next` is a row not yet returned, which the code below
        // would take for one already delivered.
        if (!wanted.severalGroups || !first)
            return CQuirnServerActivity::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        const void *last = next.get();
        unsigned number = 0;
        const auto look = [&](const void *row) {
            if (last && !wrapped([&] { return helper.sameGroup(last, row); })) {
                // This precedes the counting of the row, so the finished group covers only the
                // rows before it. After a batch ending in A, the rows A B B C give the ends 1 and
                // 3; a change at the very first row gives 0.
                noteEndOfGroup();
                batch.groupEnds.push_back(number);
            }
            last = row;
            ++number;
            ++processed;
        };
        fillUngrouped(batch, *inputStream, wanted.ofInput(wanted.areKept));
        batch.forEach(look);
        // No further row will close the last group, so an empty batch does.
        if (!number)
            return noteEndOfGroup();
        if (!batch.areWritten())
            return next.link(last);
        // A row written into the batch is cloned, so that `next` owns a row that outlasts the
        // batch.
        RtlDynamicRowBuilder builder(rowAllocator.get());
        const size32_t size = cloneRow(builder, last, meta);
        next.take(builder.finish(size));
    }
    void begin() override
    {
        first = true;
        endPending = eof = false;
        numGroups = numGroupMax = 0;
        // `processed` is not zeroed here, so group sizes are measured from its current value.
        numProcessedLastGroup = processed;
        REQUIRE_AS(!next, "next == NULL");
    }

private:
    void noteEndOfGroup()
    {
        if (processed == numProcessedLastGroup)
            return;
        numGroupMax = std::max(numGroupMax, processed - numProcessedLastGroup);
        numProcessedLastGroup = processed;
        ++numGroups;
    }

    IHVundGroupArg &helper = helperOf<IHVundGroupArg>();
    quirnmem::OwnedRow next; // the next row, read ahead; in nextBatch, the last row of the previous batch
    bool first = true;
    bool endPending = false; // the next call ends a group
    bool eof = false;
    unsigned numGroups = 0, numGroupMax = 0; // of this run
    unsigned numProcessedLastGroup = 0;
};

class CQuirnServerDegroupActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        const void *row = inputStream->nextRow();
        return returned(row ? row : inputStream->nextRow());
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Unlike in nextRow, a single null counts as the end here.
        return eof ? nullptr : returned(inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
    }
    void resetEOF() override
    {
        eof = false;
        inputStream->resetEOF();
    }

protected:
    void begin() override { eof = false; }

private:
    const void *returned(const void *row)
    {
        eof = !row;
        return counted(row);
    }

    bool eof = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerGroupActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerGroupActivity>(node, groupStatistics);
};

ServerActivityCreator *const createQuirnServerDegroupActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerDegroupActivity>>;
