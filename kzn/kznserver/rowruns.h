#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/streams/runreader.h"

/// An activity that makes one row at a time, and hands out several at once to those who want them. In place of nextRow
/// it has `makeNext`.
template <class Base = CQuirnServerActivity> class ReturnsRuns : public Base, public IRowRuns
{
public:
    using Base::Base;
    const void *nextRow() override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        return makeNext();
    }
    IRowRuns *queryRowRuns() override { return this; }
    void nextRows(quirnmem::RowArray &taken, unsigned most) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        appendRun(taken, most, [this] { return makeNext(); });
    }

protected:
    virtual const void *makeNext() = 0;
};
