/*
 * Drops rows with repeated keys by means of a hash table that is emptied after each group. The
 * base class holds the table with the helper's hash and compare. One activity returns a row as
 * soon as its key is new, the other reads the group to its end and then returns the rows it kept.
 * Each returns null at the end of a group, and a group that leaves the table empty ends the input.
 * The factory picks the activity from the helper's flags.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/rowtable.h"
#include "kzn/kznserver/batches.h"
#include "platform/runtime/activities/relational.h"

// HASH DEDUP: returns one row for each key in every group. The input needs no order.

namespace {

class HashDedupBase : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void reset() override
    {
        CQuirnServerActivity::reset();
        table.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        eof = false;
        hasher = helper.queryHash();
        keyCompare = helper.queryKeyCompare();
        table.countFor(*rowAllocator);
    }
    /// Returns the place of the row with the same key.
    size_t find(unsigned hash, const void *key)
    {
        // Different keys can share a hash, so the helper's compare decides. The table and `key`
        // must hold the same kind of row: key rows in one activity, whole rows in the other.
        return table.find(hash, [&](size_t place) { return keyCompare->docompare(table[place], key) == 0; });
    }

    IHVundHashDedupArg &helper = helperOf<IHVundHashDedupArg>();
    const IHash *hasher = nullptr;
    const ICompare *keyCompare = nullptr;
    RowTable table; // one row for each key
    bool eof = false;
};

/// Returns the first row of each key at once. The table holds only the keys.
class CQuirnServerHashDedupActivity : public HashDedupBase
{
public:
    using HashDedupBase::HashDedupBase;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            if (!row) {
                // The size must be read before the table is cleared: a null row with no key since
                // the last one means the end of the input, not of a group.
                eof = !table.size();
                table.clear();
                break;
            }
            if (addKey(row.get()))
                return row.detach();
        }
        return nullptr;
    }

protected:
    void begin() override
    {
        HashDedupBase::begin();
        // The allocator is kept from run to run and made again only if the helper names another
        // key format.
        if (IOutputMetaData *wanted = helper.queryKeyMeta(); !keyRowAllocator || wanted != keyMeta) {
            keyMeta = wanted;
            keyRowAllocator.take(createRowAllocator(wanted));
        }
    }

private:
    /// Returns false if an earlier row has the same key.
    bool addKey(const void *row)
    {
        // The hash is taken from the input row, while the compare uses the key built from it.
        // `key` owns that new row, so a duplicate is released on return.
        unsigned hash = hasher->hash(row);
        RtlDynamicRowBuilder builder(keyRowAllocator.get());
        quirnmem::OwnedRow key(builder.finish(helper.createKey(builder, row)));
        if (find(hash, key.get()) != RowTable::none)
            return false;
        table.add(hash, std::move(key));
        return true;
    }

    IOutputMetaData *keyMeta = nullptr; // owned by the helper; a request can choose keys with another format
    Owned<IEngineRowAllocator> keyRowAllocator;
};

/// Reads the whole group, and keeps the best row for each key.
class CQuirnServerHashDedupBestActivity : public ReturnsBatches<HashDedupBase>
{
public:
    using ReturnsBatches::ReturnsBatches;

protected:
    const void *makeNext() override
    {
        if (eof)
            return nullptr;
        if (!std::exchange(hashTableFilled, true)) {
            fillTable();
            eof = !table.size();
        }
        // Each call hands one kept row over to the caller. When none is left, the table is made
        // ready for the next group and null ends this one.
        if (const void *row = table.takeNext())
            return row;
        table.clear();
        hashTableFilled = false;
        return nullptr;
    }
    void begin() override
    {
        HashDedupBase::begin();
        hashTableFilled = false;
        bestCompare = helper.queryBestCompare();
    }

private:
    void fillTable()
    {
        RowBatch batch;
        do {
            batch.fill(*inputStream, {.most = allRows});
            table.loadFor(batch, *hasher);
            while (batch.countRows())
                offer(quirnmem::OwnedRow(batch.take()));
        } while (!batch.hasEnd());
    }
    // Takes over the row. If the compare puts it before the kept row, it replaces that row in the
    // same place, under the same hash; on a tie the earlier row stays. The row that loses is
    // released.
    void offer(quirnmem::OwnedRow row)
    {
        unsigned hash = hasher->hash(row.get());
        const size_t known = find(hash, row.get());
        if (known == RowTable::none)
            table.add(hash, std::move(row));
        else if (bestCompare->docompare(table[known], row.get()) > 0)
            quirnmem::releaseRow(std::exchange(table[known], row.detach()));
    }

    const ICompare *bestCompare = nullptr;
    bool hashTableFilled = false; // the table holds the current group
};

class CQuirnServerHashDedupActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerHashDedupActivityFactory(const ActivityNode &node) : CQuirnServerActivityFactory(node)
    {
        keepBest = askFixedFlags<&IHVundHashDedupArg::getFlags>(HDFkeepbest);
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (keepBest)
            return new CQuirnServerHashDedupBestActivity(ctx, this, probeManager);
        return new CQuirnServerHashDedupActivity(ctx, this, probeManager);
    }

private:
    bool keepBest;
};

} // namespace

ServerActivityCreator *const createQuirnServerHashDedupActivityFactory =
    createFactory<CQuirnServerHashDedupActivityFactory>;
