#pragma once

#include "kzn/kznfile/directreader.h"
#include "platform/runtime/activities/disk.h"
#include "platform/streams/aggregator.h"

/// Adds all rows that `next` returns to the groups, until it returns null.
template <class NextRow>
void aggregateGroups(RowAggregator &results, IHVundDiskGroupAggregateArg &helper, IDirectReader &reader, NextRow next)
{
    struct Adder final : IHVundGroupAggregateCallback
    {
        explicit Adder(RowAggregator &results) : results(results) {}
        void processRow(const void *row) override { results.addRow(row); }
        RowAggregator &results;
    } adder(results);
    while (const byte *row = next()) {
        helper.processRow(row, &adder);
        reader.finishedRow();
    }
}
