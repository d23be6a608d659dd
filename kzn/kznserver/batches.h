#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/streams/rowbatch.h"

/// An activity that makes one row at a time, and hands out several at once to those who want them. In place of nextRow
/// it has `makeNext`.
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
