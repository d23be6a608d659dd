#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/diskactivity.h"
#include "platform/udp/messagepacker.h"

namespace {

class CQuirnDiskCountActivity final : public CQuirnDiskReadBaseActivity
{
public:
    using CQuirnDiskReadBaseActivity::CQuirnDiskReadBaseActivity;

private:
    const char *kindName() const override { return "DiskCount"; }
    bool needsRowAllocator() const override { return true; }

    void doProcess(IMessagePacker &output) override
    {
        CallbackScope callback(helper, *reader);
        const uint64_t total = countRows();
        if (!isAborted())
            writeCount(output, total, static_cast<IHVundDiskCountArg &>(helper).getRowLimit());
    }

    uint64_t countRows()
    {
        auto &countHelper = static_cast<IHVundDiskCountArg &>(helper);
        const uint64_t stopAfter = countHelper.getChooseNLimit();
        uint64_t total = 0;
        while (const byte *row = nextRow()) {
            total += countHelper.numValid(row);
            if (total >= stopAfter)
                return stopAfter;
            reader->finishedRow();
        }
        return total;
    }
};

} // namespace

AgentActivityCreator *const createQuirnDiskCountActivityFactory =
    createFactory<SimpleDiskFactory<CQuirnDiskCountActivity>>;
