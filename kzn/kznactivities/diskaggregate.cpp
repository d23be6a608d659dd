#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/parallelaggregate.h"
#include "platform/rowmem/row.h"
#include "platform/streams/aggregator.h"

namespace {

class CQuirnDiskAggregateActivity final : public ParallelDiskAggregate<CQuirnDiskAggregateActivity>
{
public:
    using ParallelDiskAggregate::ParallelDiskAggregate;

    void aggregate()
    {
        CallbackScope callback(helper, *reader);
        AggregateRowBuilder total(rowAllocator.get());
        total.setSize(aggregateHelper.clearAggregate(total));
        while (const byte *row = nextRow()) {
            aggregateHelper.processRow(total, row);
            reader->finishedRow();
        }
        if (!isAborted() && aggregateHelper.processedAny())
            setResult(total, meta.getRecordSize(total.row()));
    }

private:
    const char *kindName() const override { return "DiskAggregate"; }

    void doProcess(IMessagePacker &output) override
    {
        aggregateStripes();
        for (const Owned<CQuirnDiskAggregateActivity> &other : others)
            if (other->result)
                merge(other->result.get());
        if (result && !isAborted())
            writeRow(output, result.get());
    }
    void merge(const void *partial)
    {
        AggregateRowBuilder merged(rowAllocator.get());
        merged.setSize(cloneRow(merged, result ? result.get() : partial, meta));
        setResult(merged, result ? aggregateHelper.mergeAggregate(merged, partial) : merged.size());
    }
    void setResult(AggregateRowBuilder &built, size32_t size)
    {
        built.setSize(size);
        result.take(built.finishRow());
    }

    IHVundDiskAggregateArg &aggregateHelper = static_cast<IHVundDiskAggregateArg &>(helper);
    quirnmem::OwnedRow result; // null if there were no rows
};

} // namespace

AgentActivityCreator *const createQuirnDiskAggregateActivityFactory =
    createFactory<CQuirnDiskAggregateActivity::Factory>;
