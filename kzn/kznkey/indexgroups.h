#pragma once

#include "kzn/kznkey/indexread.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/aggregator.h"
#include "platform/streams/rowbatch.h"

/// Adds the matches of the keys to the groups, until isStopped() returns true. Returns the number of rows read. If the
/// groups are made by the leading fields of the keys, and the query only needs to know the number of rows or whether
/// there are any, one row of each group is read.
template <class IsStopped>
unsigned addIndexGroups(RowAggregator &groups, IKeyManager &keys, CIndexTransformCallback &callback,
                        IHVundIndexGroupAggregateArg &helper, VundActivityKind kind, bool isTranslated,
                        IsStopped isStopped)
{
    struct Adder final : IHVundGroupAggregateCallback
    {
        explicit Adder(RowAggregator &groups) : groups(groups) {}
        void processRow(const void *row) override { groups.addRow(row); }
        RowAggregator &groups;
    } adder(groups);

    const bool isShort = (kind == VAKindexgroupexists || kind == VAKindexgroupcount) && !isTranslated;
    const unsigned numGroupFields = isShort ? helper.getNumGroupFields() : 0;
    unsigned numRead = 0;
    if (numGroupFields) {
        for (bool found = keys.nextMatch(); found && !isStopped(); found = keys.nextGroup(numGroupFields)) {
            ++numRead;
            AggregateRowBuilder &group = groups.addRow(keys.queryRow());
            if (kind == VAKindexgroupcount)
                helper.addToGroupCount(group, keys.countGroup(numGroupFields) - 1);
            callback.finishedRow();
        }
        return numRead;
    }
    for (KeyRows rows = keys.nextRows(allRows); rows.count; rows = keys.nextRows(allRows))
        for (unsigned i = 0; i < rows.count; ++i) {
            if (isStopped())
                return numRead;
            ++numRead;
            helper.processRow(rows[i], &adder);
            callback.finishedRow();
        }
    return numRead;
}
