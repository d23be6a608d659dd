#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/streams/rowbatch.h"

/// Base of activities that make one row at a time. If their reader wants several, the clock is read only once for all.
/// Override `makeNext` instead of nextRow.
template <class Base = CQuirnServerActivity> class ReturnsBatches : public Base
{
public:
    using Base::Base;
    const void *nextRow() override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        return makeNext();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        batch.addFrom(wanted.most, [this] { return makeNext(); });
    }
    virtual const void *makeNext() = 0;
};
