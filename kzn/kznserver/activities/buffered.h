#pragma once

#include "kzn/kznserver/activity.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/rowbuilder.h"

/// Base of activities that read their input before they return its first row.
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
    virtual void fill() = 0; // puts what is to be returned into `rows`

    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        rows.clear();
        filled = false;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    }
    /// Reads the input to its end. False: there is a row more than the limit, and nothing was read behind it.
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
            rows.append(row.get());
            (void)row.detach();
        }
    }
    /// Returns the one row that `transform(builder)` makes instead of the input's, or none when its size is 0.
    template <class Transform> void replaceRows(Transform transform)
    {
        rows.clear();
        ensureRowAllocator();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        if (size32_t size = transform(builder)) {
            quirnmem::OwnedRow row(builder.finish(size));
            rows.append(row.get());
            (void)row.detach();
        }
    }

    quirnmem::RowArray rows{&ctx->queryRowManager(), activityId}; // still to return; null ends a group
    bool filled = false;
};
