#include "kzn/kznactivities/diskgroupaggregate.h"

#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/parallelaggregate.h"
#include "platform/rowmem/row.h"

namespace {

class CQuirnDiskGroupAggregateActivity final : public ParallelDiskAggregate<CQuirnDiskGroupAggregateActivity>
{
public:
    using ParallelDiskAggregate::ParallelDiskAggregate;

    void onCreate() override
    {
        ParallelDiskAggregate::onCreate();
        results.start(rowAllocator.get(), queryContext->queryCodeContext(), queryId());
    }
    void aggregate()
    {
        CallbackScope callback(helper, *reader);
        aggregateGroups(results, aggregateHelper, *reader, [this] { return nextRow(); });
    }

private:
    const char *kindName() const override { return "DiskGroupAggregate"; }

    void doProcess(IMessagePacker &output) override
    {
        aggregateStripes();
        for (const Owned<CQuirnDiskGroupAggregateActivity> &other : others)
            merge(other->results);
        writeGroups(output, results);
    }
    void merge(RowAggregator &partial)
    {
        while (const quirnmem::OwnedRow group{partial.nextRow()})
            results.mergeElement(group.get());
    }

    IHVundDiskGroupAggregateArg &aggregateHelper = static_cast<IHVundDiskGroupAggregateArg &>(helper);
    RowAggregator results{aggregateHelper, aggregateHelper};
};

} // namespace

AgentActivityCreator *const createQuirnDiskGroupAggregateActivityFactory =
    createFactory<CQuirnDiskGroupAggregateActivity::Factory>;
