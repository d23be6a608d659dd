#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kznplan/indexreadinfo.h"

namespace {

/// Makes any number of rows from each key row. They are all in the same reply.
class CQuirnIndexNormalizeActivity final : public CQuirnIndexActivity
{
public:
    using Helper = IHVundIndexNormalizeArg;
    using CQuirnIndexActivity::CQuirnIndexActivity;

private:
    const char *kindName() const override { return "IndexNormalize"; }
    void doProcess(IMessagePacker &output) override
    {
        keyedLimit = keyedLimitOf(normalizeHelper);
        rowLimit = normalizeHelper.getRowLimit();
        stopAfter = normalizeHelper.getChooseNLimit();
        if (!checkKeyedLimit(keyedLimit, false))
            return;
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        forEachPart([&] {
            while (nextMatch()) {
                if (keyprocessed > keyedLimit) {
                    failLimit(true);
                    return false;
                }
                if (!writeChildren(rowBuilder))
                    return false;
                if (totalSizeSent > chunkSize && !continuationFailed) {
                    if (sendContinuation(output))
                        return false;
                    continuationFailed = true;
                }
            }
            return true;
        });
        if (!isAborted())
            noteStats();
    }
    /// Returns false if the reply is complete.
    bool writeChildren(OptimizedRowBuilder &rowBuilder)
    {
        bool isWanted = true;
        bool hasChild = normalizeHelper.first(keys->queryRow());
        skipped += !hasChild;
        while (hasChild && isWanted) {
            isWanted = writeChild(rowBuilder);
            hasChild = isWanted && normalizeHelper.next();
        }
        callback.finishedRow();
        return isWanted;
    }
    bool writeChild(OptimizedRowBuilder &rowBuilder)
    {
        checkStep();
        const size32_t size = normalizeHelper.transform(rowBuilder);
        totalSizeSent += rowBuilder.writeToOutput(size, false);
        return !size || !isLastRow(rowLimit, stopAfter);
    }

    Helper &normalizeHelper = static_cast<Helper &>(indexHelper);
    uint64_t keyedLimit = NoLimit64, rowLimit = NoLimit64, stopAfter = NoChooseLimit;
    const unsigned chunkSize = indexReadChunkSize;
    uint64_t totalSizeSent = 0;
    bool continuationFailed = false;
};

} // namespace

AgentActivityCreator *const createQuirnIndexNormalizeActivityFactory =
    [](const ActivityNode &node) -> IAgentActivityFactory * {
    return new SimpleIndexFactory<CQuirnIndexNormalizeActivity>(node, "IndexNormalize ");
};
