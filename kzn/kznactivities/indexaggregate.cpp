/*
 * Combines the matching keys of the requested parts into one row. The builder is created outside
 * forEachPart, so the total runs on from part to part while processRow adds the keys. The row is
 * written only at the end, so there is no continuation, and an aborted request sends no partial
 * total.
 */
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/indexactivity.h"
#include "platform/rowmem/row.h"
#include "platform/streams/aggregator.h"

namespace {

class CQuirnIndexAggregateActivity final : public CQuirnIndexActivity
{
public:
    using Helper = IHVundIndexAggregateArg;
    using CQuirnIndexActivity::CQuirnIndexActivity;

private:
    const char *kindName() const override { return "IndexAggregate"; }
    bool needsRowAllocator() const override { return true; }
    void doProcess(IMessagePacker &output) override
    {
        REQUIRE(!resent);
        RtlDynamicRowBuilder total(rowAllocator.get());
        aggregateHelper.clearAggregate(total);
        forEachPart([&] {
            while (nextMatch()) {
                aggregateHelper.processRow(total, keys->queryRow());
                callback.finishedRow();
            }
            return true;
        });
        if (isAborted())
            return;
        noteStats();
        // If no key matched, or the helper used none of them, the reply stays empty instead of
        // containing the cleared total.
        if (!keyprocessed || !aggregateHelper.processedAny())
            return;
        quirnmem::OwnedRow row(total.finish(meta.getRecordSize(total.row())));
        writeRow(output, row.get());
    }

    Helper &aggregateHelper = static_cast<Helper &>(indexHelper);
};

} // namespace

AgentActivityCreator *const createQuirnIndexAggregateActivityFactory =
    [](const ActivityNode &node) -> IAgentActivityFactory * {
    return new SimpleIndexFactory<CQuirnIndexAggregateActivity>(node, "INDEXAGGREGATE ");
};
