/*
 * Fills `groups`, a table of totals by key, from the input and leaves it to `ReturnsTotals` to
 * return them. `gather` reads once for each table and `endGroups` empties it, so the two take
 * turns: a grouped aggregate does this for each input group, any other one once for all rows. The
 * flags `gathered` and `eof` carry the state between these calls and are cleared at each start.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/grouptotals.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// HASH AGGREGATE: returns one row for each key, either for all rows or for each group separately.

namespace {

class CQuirnServerHashAggregateActivity final : public ReturnsTotals<IHVundHashAggregateArg>
{
public:
    CQuirnServerHashAggregateActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                      IProbeManager *probeManager, bool isGroupedAggregate)
        : ReturnsTotals(ctx, factory, probeManager), isGroupedAggregate(isGroupedAggregate)
    {
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { eof = gathered = false; }
    bool gather() override
    {
        if (!eof && !std::exchange(gathered, true))
            readGroups();
        return !eof;
    }
    bool endGroups() override
    {
        eof |= !isGroupedAggregate;
        groups.reset();
        gathered = false;
        return isGroupedAggregate;
    }

private:
    void readGroups()
    {
        startGroups();
        RowBatch batch;
        // An ungrouped read goes on past the ends of single groups and stops at two ends with no
        // row between them. For the input a, b, end, c, end, end, the batch with c clears `atEnd`,
        // so the second end does not stop the loop, but the third does.
        for (bool anyRows = false, atEnd = false;;) {
            batch.fill(*inputStream, {.most = allRows, .areKept = false});
            groups.loadFor(batch);
            if (batch.countRows()) {
                anyRows = true;
                atEnd = false;
            }
            const bool hasEnd = batch.hasEnd();
            while (const void *row = batch.look())
                wrapped([&] { groups.addRow(row); });
            if (!hasEnd)
                continue;
            // A group without rows marks the end of the input, so `gather` then returns false and
            // reads nothing more.
            if (isGroupedAggregate)
                eof = !anyRows;
            if (isGroupedAggregate || std::exchange(atEnd, true))
                return;
        }
    }

    const bool isGroupedAggregate;
    bool gathered = false; // `groups` has the totals of the current group, or of all rows
    bool eof = false;
};

class CQuirnServerHashAggregateActivityFactory : public CQuirnServerActivityFactory
{
public:
    bool makesGroups() const override { return isGroupedAggregate; }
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

ServerActivityCreator *const createQuirnServerHashAggregateActivityFactory =
    createFactory<CQuirnServerHashAggregateActivityFactory>;
