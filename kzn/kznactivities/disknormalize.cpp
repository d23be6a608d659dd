#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/diskactivity.h"

namespace {

class CQuirnDiskNormalizeActivity final : public CQuirnDiskReadBaseActivity
{
public:
    using CQuirnDiskReadBaseActivity::CQuirnDiskReadBaseActivity;

private:
    const char *kindName() const override { return "DiskNormalize"; }

    void doProcess(IMessagePacker &output) override
    {
        CallbackScope callback(helper, *reader);
        setLimits(normalizeHelper);
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        while (const byte *row = nextRow()) {
            if (!writeChildren(rowBuilder, row))
                return;
            reader->finishedRow();
            if (isFull())
                return sendContinuation(output);
        }
    }
    /// Writes all children of a row to the same reply. Returns false if the reply is complete.
    bool writeChildren(OptimizedRowBuilder &rowBuilder, const byte *row)
    {
        for (bool more = normalizeHelper.first(row); more; more = normalizeHelper.next()) {
            checkStep();
            if (!noteRow(rowBuilder.writeToOutput(normalizeHelper.transform(rowBuilder), false)))
                return false;
        }
        return true;
    }

    IHVundDiskNormalizeArg &normalizeHelper = static_cast<IHVundDiskNormalizeArg &>(helper);
};

} // namespace

AgentActivityCreator *const createQuirnDiskNormalizeActivityFactory =
    [](const ActivityNode &node) -> IAgentActivityFactory * {
    return new SimpleDiskFactory<CQuirnDiskNormalizeActivity>(node, "DiskNormalize ");
};
