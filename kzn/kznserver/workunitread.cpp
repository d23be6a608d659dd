/*
 * Reads the rows of a workunit value or result through a row reader that the run's context
 * provides. Each start fetches a new reader, nextRow() passes its rows on, and reset() drops it.
 * Because a reset may overlap a read, the reader is exchanged under a lock, and each read holds
 * its own link to it. The activity is a source, so it refuses inputs, and it needs a server
 * context.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/rowreader.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/result.h"

// The rows of a stored value, of a result that the run has written before, or of another workunit's result.

namespace {

constexpr int errorInput = 1447;

class CQuirnServerWorkUnitReadActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(errorInput, "Internal error: setInput() called for source activity");
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        if (!ctx->queryServerContext())
            throwError(errorInternal, "Workunit read activity cannot be executed in agent context");
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // The link keeps the reader alive if a reset drops it meanwhile. The row is fetched
        // outside the lock, so that a slow read does not hold up the reset.
        Linked<IWorkUnitRowReader> reader;
        {
            LockScope block(readerCrit);
            reader.set(wuReader.get());
        }
        // Without a reader, as after a reset, the caller sees the end of the rows.
        const void *row = reader ? reader->nextRow() : nullptr;
        if (row)
            ++processed;
        return row;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        setReader(nullptr);
    }

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        RtlText wuid(helper.getWUID());
        setReader(ctx->getWorkunitRowReader(wuid.get(), helper.queryName(), unsigned(helper.querySequence()),
                                            helper.queryXmlTransformer(), rowAllocator.get(), meta.isGrouped()));
    }

private:
    void setReader(IWorkUnitRowReader *taken)
    {
        // Declared before the lock and therefore destroyed after it is released: the previous
        // reader, swapped into this variable, is let go while others can already take the lock.
        Owned<IWorkUnitRowReader> other(taken);
        LockScope block(readerCrit);
        std::swap(wuReader, other);
    }

    IHVundWorkunitReadArg &helper = helperOf<IHVundWorkunitReadArg>();
    CriticalSection readerCrit; // `wuReader`: a reset may come while another thread reads
    Owned<IWorkUnitRowReader> wuReader;
};

class CQuirnServerWorkUnitReadActivityFactory : public SimpleServerFactory<CQuirnServerWorkUnitReadActivity>
{
public:
    using SimpleServerFactory::SimpleServerFactory;
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwError(errorInput, "Internal error: setInput() should not be called for WorkUnitRead activity");
    }
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerWorkUnitReadActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerWorkUnitReadActivityFactory(node);
}
