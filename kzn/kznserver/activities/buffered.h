#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/rowbuilder.h"

/// Base of activities that read their whole input before they return the first row.
class BufferingActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (!filled) {
            fill();
            filled = true;
        }
        return counted(rows.length() ? rows.takeFirst() : nullptr);
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        rows.clear();
        filled = false;
    }

protected:
    virtual void fill() = 0; // puts the rows to return into `rows`

    void begin() override
    {
        rows.clear();
        filled = false;
    }
    /// Reads the input to its end. Returns false if it has more rows than the limit; the rest of the input is not read
    /// then.
    bool keepInput(uint64_t limit)
    {
        for (uint64_t numRows = 0;; ++numRows) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            if (!row) {
                row.take(inputStream->nextRow());
                if (!row)
                    return true;
                if (rows.length())
                    rows.append(nullptr);
            }
            if (numRows == limit)
                return false;
            rows.append(row.detach());
        }
    }
    /// Returns the one row that `transform(builder)` makes instead of the input's rows, or no row if its size is 0.
    template <class Transform> void replaceRows(Transform transform)
    {
        rows.clear();
        ensureRowAllocator();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        if (size32_t size = transform(builder))
            rows.append(builder.finish(size));
    }

    /// Rows that are still to be returned; null ends a group.
    quirnmem::RowArray rows{&ctx->queryRowManager(), activityId};
    bool filled = false;
};
