#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kznkey/indexgroups.h"

namespace {

class CQuirnIndexGroupAggregateActivity final : public CQuirnIndexActivity
{
public:
    using Helper = IHVundIndexGroupAggregateArg;
    using CQuirnIndexActivity::CQuirnIndexActivity;

    void onCreate() override
    {
        CQuirnIndexActivity::onCreate();
        results.start(rowAllocator.get(), queryContext->queryCodeContext(), queryId());
    }

private:
    const char *kindName() const override { return "IndexGroupAggregate"; }
    bool needsRowAllocator() const override { return true; }
    void doProcess(IMessagePacker &output) override
    {
        REQUIRE(!resent);
        forEachPart([this] {
            const bool isTranslated = index.queryTranslator(lastPartNo.fileNo);
            keyprocessed += addIndexGroups(results, *keys, callback, aggregateHelper, basefactory.getKind(),
                                           isTranslated, [this] { return isAborted(); });
            return true;
        });
        if (isAborted())
            return;
        noteStats();
        writeGroups(output, results);
    }

    Helper &aggregateHelper = static_cast<Helper &>(indexHelper);
    RowAggregator results{aggregateHelper, aggregateHelper};
};

} // namespace

AgentActivityCreator *const createQuirnIndexGroupAggregateActivityFactory =
    [](const ActivityNode &node) -> IAgentActivityFactory * {
    return new SimpleIndexFactory<CQuirnIndexGroupAggregateActivity>(node, "INDEXGROUPAGGREGATE ");
};
