#pragma once

#include "kzn/kznserver/rowruns.h"
#include "platform/streams/aggregator.h"

/// An activity that gathers groups in `groups` and returns their totals.
template <class Helper, class Base = CQuirnServerActivity>
class ReturnsGroups : public ReturnsRuns<Base>, public IRowsBefore
{
public:
    using ReturnsRuns<Base>::ReturnsRuns;
    IRowsBefore *queryRowsBefore() override
    {
        mostAreDropped = true;
        return this;
    }
    const void *nextRowBefore(const void *last, const ICompare &order) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        return returnNext([&] { return groups.nextRowBefore(last, order); });
    }
    void reset() override
    {
        groups.reset();
        ReturnsRuns<Base>::reset();
    }

protected:
    void startGroups()
    {
        groups.start(this->rowAllocator.get(), this->queryCodeContext(), this->activityId, mostAreDropped);
    }
    /// Before each row. False: there is none.
    virtual bool gather() = 0;
    /// All groups were returned.
    virtual void endGroups() {}

    const void *makeNext() override
    {
        return returnNext([&] { return groups.nextRow(); });
    }

    Helper &groupHelper = this->template helperOf<Helper>();
    RowAggregator groups{groupHelper, groupHelper};

private:
    bool mostAreDropped = false; // by who reads them

    template <class Next> const void *returnNext(Next next)
    {
        if (!gather())
            return nullptr;
        const size_t before = groups.numPassed();
        const void *row = next();
        this->processed += groups.numPassed() - before;
        if (!row)
            endGroups();
        return row;
    }
};
