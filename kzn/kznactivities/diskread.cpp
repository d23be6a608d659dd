#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/diskactivity.h"

namespace {

/// Reads rows. A reply contains one group or, if there are no groups, about `chunkSize` bytes of rows.
class CQuirnDiskReadActivity final : public CQuirnDiskReadBaseActivity
{
public:
    using CQuirnDiskReadBaseActivity::CQuirnDiskReadBaseActivity;

private:
    const char *kindName() const override { return "DiskRead"; }

    void doProcess(IMessagePacker &output) override
    {
        auto &readHelper = static_cast<IHVundDiskReadArg &>(helper);
        CallbackScope callback(helper, *reader);
        setLimits(readHelper);
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        const unsigned processedBefore = processed;
        bool anyRead = false; // a row was read since the last end of a group
        while (!isAborted()) {
            const byte *row = reader->nextRow();
            if (!row) {
                if (!isGrouped || !std::exchange(anyRead, false))
                    return;
                if (processed > processedBefore)
                    return sendContinuation(output);
                continue;
            }
            anyRead = true;
            size32_t written = 0;
            if (readHelper.canMatch(row))
                written = rowBuilder.writeToOutput(readHelper.transform(rowBuilder, row), false);
            reader->finishedRow();
            if (!noteRow(written))
                return;
            if (isFull() && !isGrouped)
                return sendContinuation(output);
        }
    }
};

} // namespace

AgentActivityCreator *const createQuirnDiskReadActivityFactory =
    createFactory<SimpleDiskFactory<CQuirnDiskReadActivity>>;
