#pragma once

#include "kzn/kznserver/batches.h"
#include "platform/streams/aggregator.h"

/// Base of activities that gather groups in `groups` and return their totals.
template <class Helper, class Base = CQuirnServerActivity> class ReturnsTotals : public Base
{
public:
    using Base::Base;
    const void *nextRow() override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        return makeNext({.most = 1});
    }
    void expectFewRows() override { mostAreDropped = true; }
    void reset() override
    {
        groups.reset();
        Base::reset();
    }

protected:
    /// If only rows before `wanted.bound` matter, one row is returned at a time, because each row that is returned
    /// changes the bound.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        batch.addFrom(wanted.bound ? 1 : wanted.most, [&] { return makeNext(wanted); });
    }
    void startGroups()
    {
        anyReturned = false;
        groups.start(this->rowAllocator.get(), this->queryCodeContext(), this->activityId, mostAreDropped);
    }
    /// Called before each row. Returns false if there is no row to return.
    virtual bool gather() = 0;
    /// Called when all groups were returned. Returns true if the input may have rows for more groups, after the end of
    /// its own group.
    virtual bool endGroups() { return false; }

    Helper &groupHelper = this->template helperOf<Helper>();
    RowAggregator groups{groupHelper, groupHelper};

private:
    const void *makeNext(const RowDemand &wanted)
    {
        while (gather()) {
            const size_t before = groups.numPassed();
            const void *row = this->wrapped(
                [&] { return wanted.bound ? groups.nextRowBefore(wanted.bound, *wanted.order) : groups.nextRow(); });
            this->processed += groups.numPassed() - before; // includes the rows that were passed over
            anyReturned |= row != nullptr;
            if (row || !endGroups() || anyReturned)
                return row;
        }
        return nullptr;
    }

    bool mostAreDropped = false; // by the reader of this activity
    /// Since startGroups. If nothing was returned, the end of the groups would look like the end of all rows.
    bool anyReturned = false;
};
