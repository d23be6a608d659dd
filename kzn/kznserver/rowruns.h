#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/core/keptfailure.h"
#include "platform/rowmem/row.h"
#include "platform/streams/streams.h"

#include <algorithm>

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

constexpr unsigned allRows = ~0u; // of a stream or group: the caller wants them to the end

/// Reads a stream row by row, but in runs where it has them. What was not taken in the end is released.
class RunReader
{
public:
    RunReader(IEngineRowStream &stream, bool inRuns) // borrowed
        : stream(stream), runs(inRuns ? stream.queryRowRuns() : nullptr)
    {
    }

    /// `most`: no more than the caller will still take, for what he leaves is lost.
    const void *nextRow(unsigned most)
    {
        if (!runs)
            return stream.nextRow();
        if (!rows.length())
            readRun(most);
        return rows.takeFirst();
    }

private:
    static constexpr unsigned longestRun = 256; // callers may ask for any number

    void readRun(unsigned most)
    {
        failure.throwIfAny(); // behind the rows before it
        rows.clear();
        try {
            runs->nextRows(rows, std::min(most, longestRun));
        } catch (...) {
            if (!rows.length())
                throw;
            failure.keepCurrent();
        }
    }

    IEngineRowStream &stream;
    IRowRuns *const runs;
    quirnmem::RowArray rows;
    KeptFailure failure;
};
