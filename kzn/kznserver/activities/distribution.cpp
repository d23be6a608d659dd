#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// DISTRIBUTION: the helper gathers the values of all rows, writes a text about them, and stores it.

namespace {

/// Holds the helper's own structure. Its size is that of the format.
class Accumulator
{
public:
    explicit Accumulator(IHVundDistributionArg &helper)
        : helper(helper), memory(new uint64_t[helper.queryAccumulatorMeta()->getMinRecordSize() / sizeof(uint64_t) + 1])
    {
        helper.clear(get());
    }
    ~Accumulator() { helper.destruct(get()); }
    void *get() const { return memory.get(); }

private:
    IHVundDistributionArg &helper;
    const std::unique_ptr<uint64_t[]> memory;
};

class CQuirnServerDistributionActivity : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;

    void onExecute() override
    {
        auto &helper = helperOf<IHVundDistributionArg>();
        Accumulator accumulator(helper);
        for (;;) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            if (!row)
                row.take(inputStream->nextRow());
            if (!row)
                break;
            helper.process(accumulator.get(), row.get());
        }
        StringBuffer text("<XML>");
        helper.gather(accumulator.get(), text);
        text.append("</XML>");
        helper.send(text.length(), text.text());
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerDistributionActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerDistributionActivity>>;
