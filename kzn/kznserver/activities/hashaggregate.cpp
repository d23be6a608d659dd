#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/rowruns.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/aggregator.h"

// HASH AGGREGATE: one row for each key, of all rows or of each group by itself.

namespace {

class CQuirnServerHashAggregateActivity final : public ReturnsRuns<>
{
public:
    CQuirnServerHashAggregateActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                      IProbeManager *probeManager, bool isGroupedAggregate)
        : ReturnsRuns(ctx, factory, probeManager), isGroupedAggregate(isGroupedAggregate)
    {
    }

    void reset() override
    {
        CQuirnServerActivity::reset();
        aggregated.reset();
    }

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eof = gathered = false;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    }

    const void *makeNext() override
    {
        if (eof)
            return nullptr;
        if (!std::exchange(gathered, true))
            gather();
        if (const void *row = aggregated.nextRow()) {
            ++processed;
            return row;
        }
        eof |= !isGroupedAggregate;
        aggregated.reset();
        gathered = false;
        return nullptr;
    }

private:
    void gather()
    {
        aggregated.start(rowAllocator.get(), queryCodeContext(), activityId);
        RunReader rows(*inputStream, true);
        for (bool anyRows = false;; anyRows = true) {
            quirnmem::OwnedRow row(rows.nextRow(allRows));
            if (!row && isGroupedAggregate) {
                eof = !anyRows;
                return;
            }
            if (!row)
                row.take(rows.nextRow(allRows));
            if (!row)
                return;
            aggregated.addRow(row.get());
        }
    }

    IHVundHashAggregateArg &helper = helperOf<IHVundHashAggregateArg>();
    RowAggregator aggregated{helper, helper};
    const bool isGroupedAggregate;
    bool gathered = false; // `aggregated` has the present group, or all rows
    bool eof = false;
};

class CQuirnServerHashAggregateActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerHashAggregateActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), isGroupedAggregate(node.tree.readBool("att[@name='grouped']/@value"))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerHashAggregateActivity(ctx, this, probeManager, isGroupedAggregate);
    }

private:
    const bool isGroupedAggregate;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerHashAggregateActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerHashAggregateActivityFactory(node);
}
