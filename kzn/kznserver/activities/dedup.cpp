#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"

// DEDUP: drops rows that match another row of their group. Without ALL, only neighbours are compared.

namespace {

// ---- Neighbours --------------------------------------------------------------------------------------------------

/// Keeps the first of several neighbours that match. Each row is compared with the last one that was kept.
///
/// This activity cannot be sought, because it is not known by which fields the query matches rows. A seek by more
/// fields could skip the first of several matching rows, and a later one would be kept instead.
class CQuirnServerDedupKeepLeftActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            quirnmem::OwnedRow next(inputStream->nextRow());
            if (keeps(prev.get(), next.get()))
                return returned(next);
        }
    }
    void reset() override
    {
        prev.clear();
        CQuirnServerActivity::reset();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *last = prev.get(); // the last row that was kept; `prev` or a row of the batch
        do {
            batch.fill(*inputStream, wanted.ofInput(true));
            batch.keepOnly([&](const void *row) {
                if (!keeps(last, row))
                    return false;
                last = row;
                return true;
            });
        } while (batch.isEmpty());
        processed += batch.countRows();
        prev.link(batch.hasEnd() ? nullptr : last);
    }
    void begin() override
    {
        prev.clear();
        numKept = 0;
        numToKeep = helper.numToKeep();
    }

private:
    /// Counts matching rows, so call it only once for each row.
    bool keeps(const void *last, const void *next)
    {
        if (!last || !next || !wrapped([&] { return helper.matches(last, next); })) {
            numKept = 0;
            return true;
        }
        if (numKept >= numToKeep - 1)
            return false;
        ++numKept;
        return true;
    }
    const void *returned(quirnmem::OwnedRow &row)
    {
        processed += bool(row);
        prev.link(row.get());
        return row.detach();
    }

    IHVundDedupArg &helper = helperOf<IHVundDedupArg>();
    quirnmem::OwnedRow prev; // the last row returned in this group
    unsigned numKept = 0;    // matching rows that were kept in addition to the first
    unsigned numToKeep = 1;
};

/// Keeps the last of several neighbours that match, or the best one.
class CQuirnServerDedupKeepRightActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(first, false))
            kept.take(inputStream->nextRow());
        for (;;) {
            quirnmem::OwnedRow next(inputStream->nextRow());
            if (!kept || !next || !wrapped([&] { return helper.matches(kept.get(), next.get()); })) {
                quirnmem::OwnedRow row(std::exchange(kept, std::move(next)));
                processed += bool(row);
                return row.detach();
            }
            if (!compareBest || compareBest->docompare(kept.get(), next.get()) > 0)
                kept = std::move(next);
        }
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        kept.clear();
    }

protected:
    void begin() override
    {
        first = true;
        kept.clear();
        compareBest = helper.keepBest() ? helper.queryBestCompare() : nullptr;
        if (helper.numToKeep() > 1)
            throwError(errorKeepRight, "DEDUP with RIGHT and NumToKeep>1 not supported");
    }

private:
    IHVundDedupArg &helper = helperOf<IHVundDedupArg>();
    const ICompare *compareBest = nullptr; // null to keep the last one
    quirnmem::OwnedRow kept;               // of the neighbours that match, the one to keep so far
    bool first = true;
};

// ---- Whole groups ------------------------------------------------------------------------------------------------

/// Compares every pair of rows in a group. If the helper has a primary compare, only rows that it finds equal can
/// match, and the group is sorted by it first.
class CQuirnServerDedupAllActivity : public CQuirnServerActivity
{
public:
    CQuirnServerDedupAllActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager, bool keepLeft)
        : CQuirnServerActivity(ctx, factory, probeManager), keepLeft(keepLeft)
    {
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (const void *row = nextSurvivor())
            return row;
        if (eof || std::exchange(anyThisGroup, false))
            return nullptr;
        eof = !inputStream->nextGroup(group);
        dedupGroup();
        return nextSurvivor();
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        group.clear();
    }

protected:
    void begin() override
    {
        eof = anyThisGroup = false;
        primaryCompare = helper.queryPrimaryCompare();
    }

private:
    const void *nextSurvivor()
    {
        while (group.length()) {
            if (const void *row = group.takeFirst()) {
                anyThisGroup = true;
                ++processed;
                return row;
            }
        }
        return nullptr;
    }
    void dedupGroup()
    {
        if (!primaryCompare) {
            dedupRange(group.begin(), group.end());
            return;
        }
        qsortvec(const_cast<void **>(group.begin()), group.length(), *primaryCompare);
        for (const void **first = group.begin(), **last; first != group.end(); first = last) {
            last = std::find_if(first + 1, group.end(),
                                [&](const void *row) { return primaryCompare->docompare(*first, row) != 0; });
            dedupRange(first, last);
        }
    }
    /// Replaces each dropped row by null.
    void dedupRange(const void **first, const void **last)
    {
        for (const void **left = first; left != last; ++left) {
            checkAbort();
            for (const void **right = first; *left && right != last; ++right) {
                checkStep();
                if (right != left && *right && wrapped([&] { return helper.matches(*left, *right); }))
                    quirnmem::releaseRow(std::exchange(*(keepLeft ? right : left), nullptr));
            }
        }
    }

    IHVundDedupArg &helper = helperOf<IHVundDedupArg>();
    const ICompare *primaryCompare = nullptr; // null if the helper has none
    const bool keepLeft;
    quirnmem::RowArray group{&ctx->queryRowManager(), activityId};
    bool eof = false;
    bool anyThisGroup = false;
};

class CQuirnServerDedupActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerDedupActivityFactory(const ActivityNode &node) : CQuirnServerActivityFactory(node)
    {
        const unsigned flags = askFixedFlags<&IHVundDedupArg::getFlags>(HDFcompareall | HDFkeepleft | HDFkeepbest);
        compareAll = flags & HDFcompareall;
        keepLeft = flags & HDFkeepleft;
        keepBest = flags & HDFkeepbest;
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (compareAll)
            return new CQuirnServerDedupAllActivity(ctx, this, probeManager, keepLeft);
        if (!keepLeft || keepBest)
            return new CQuirnServerDedupKeepRightActivity(ctx, this, probeManager);
        return new CQuirnServerDedupKeepLeftActivity(ctx, this, probeManager);
    }

private:
    bool compareAll;
    bool keepLeft;
    bool keepBest;
};

} // namespace

ServerActivityCreator *const createQuirnServerDedupActivityFactory = createFactory<CQuirnServerDedupActivityFactory>;
