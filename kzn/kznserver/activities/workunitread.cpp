#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/rowreader.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/storedrows.h"
#include "kzn/kznserver/batches.h"
#include "platform/runtime/activities/result.h"

// Returns the rows of a stored value, of a result that this run has written earlier, or of another workunit's result.

namespace {

class CQuirnServerWorkUnitReadActivity : public ReturnsBatches<SourceActivity<>>
{
public:
    using ReturnsBatches::ReturnsBatches;

    void onCreate(IHVundArg *newColocalParent) override
    {
        ReturnsBatches::onCreate(newColocalParent);
        const EarlyUse always(helper); // a request cannot choose which result is read
        const int sequence = helper.querySequence();
        const bool isKnownToAgents = sequence == ResultSequenceStored || sequence == ResultSequenceOnce;
        if (!ctx->queryServerContext() && !isKnownToAgents)
            refuse();
    }
    void reset() override
    {
        ReturnsBatches::reset();
        rows.clear();
    }

protected:
    const void *makeNext() override { return rows ? counted(rows->nextRow()) : nullptr; }
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        RtlText wuid(helper.getWUID());
        if (wuid && !ctx->queryServerContext())
            refuse();
        rows.take(ctx->getWorkunitRowReader(wuid.get(), helper.queryName(), unsigned(helper.querySequence()),
                                            helper.queryXmlTransformer(), rowAllocator.get(), meta.isGrouped()));
    }

private:
    [[noreturn]] static void refuse()
    {
        throwError(errorInternal, "Workunit read activity cannot be executed in agent context");
    }

    Owned<IWorkUnitRowReader> rows; // of this run
    IHVundWorkunitReadArg &helper = helperOf<IHVundWorkunitReadArg>();
};

} // namespace

ServerActivityCreator *const createQuirnServerWorkUnitReadActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new SimpleServerFactory<CQuirnServerWorkUnitReadActivity, StoredRowsFactory>(node, "WorkUnitRead");
};
