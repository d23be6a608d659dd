#pragma once

#include "kzn/kznserver/batches.h"
#include "platform/streams/aggregator.h"

/// An activity that gathers groups in `groups` and returns their totals.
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
    /// Where only rows before a last one matter there is one at a time: with each of them that one changes.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        batch.addFrom(wanted.last ? 1 : wanted.most, [&] { return makeNext(wanted); });
    }
    void startGroups()
    {
        anyReturned = false;
        groups.start(this->rowAllocator.get(), this->queryCodeContext(), this->activityId, mostAreDropped);
    }
    /// Before each row. False: there is none.
    virtual bool gather() = 0;
    /// All groups were returned. True: the input may have rows for others, behind the end of its own group.
    virtual bool endGroups() { return false; }

    Helper &groupHelper = this->template kindHelper<Helper>();
    RowAggregator groups{groupHelper, groupHelper};

private:
    const void *makeNext(const RowDemand &wanted)
    {
        while (gather()) {
            const size_t before = groups.numPassed();
            const void *row = wanted.last ? groups.nextRowBefore(wanted.last, *wanted.order) : groups.nextRow();
            this->processed += groups.numPassed() - before; // also those that were passed over
            anyReturned |= row != nullptr;
            if (row || !endGroups() || anyReturned)
                return row;
        }
        return nullptr;
    }

    bool mostAreDropped = false; // by who reads them
    bool anyReturned = false;    // since startGroups: else their end would look like that of all rows
};
