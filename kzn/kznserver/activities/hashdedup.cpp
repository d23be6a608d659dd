#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"

// HASH DEDUP: returns one row for each key in every group. The input needs no order.

namespace {

/// Holds one row for each key. It uses open addressing, and at most half of it is full. Its storage is a row, so that
/// it counts towards the memory of the query.
class HashDedupTable
{
public:
    struct Element
    {
        const void *row; // null if the place is free
        unsigned hash;
    };

    HashDedupTable(quirnmem::IRowManager &manager, unsigned activityId) : manager(manager), activityId(activityId) {}
    ~HashDedupTable() { clear(); }
    /// Sets the compare for the keys of this run. Call it before the first row.
    void start(const ICompare *borrowed) { compare = borrowed; }

    /// Returns the element with this key, or the free place where it belongs.
    Element &find(unsigned hash, const void *key)
    {
        if (count * 2 >= capacity)
            widen();
        for (size_t at = placeOf(hash);; at = next(at)) {
            Element &element = elements()[at];
            if (!element.row || (element.hash == hash && compare->docompare(element.row, key) == 0))
                return element;
            checkStep();
        }
    }
    void add(Element &place, unsigned hash, const void *takenRow)
    {
        place = {takenRow, hash};
        ++count;
    }
    bool isEmpty() const { return !count; }
    /// Returns the rows in no particular order, and null at the end. After the first call, `find` can no longer be
    /// used.
    const void *takeNext()
    {
        while (taken < capacity)
            if (const void *row = std::exchange(elements()[taken++].row, nullptr))
                return row;
        return nullptr;
    }
    void clear()
    {
        while (const void *row = takeNext())
            quirnmem::releaseRow(row);
        storage.clear();
        capacity = count = taken = 0;
    }

private:
    Element *elements() const { return static_cast<Element *>(const_cast<void *>(storage.get())); }
    size_t next(size_t at) const { return (at + 1) & (capacity - 1); }
    /// Chooses the place by bits that depend on the whole hash, so that poor hashes are spread, too. The bits are the
    /// same for tables of any size, with the lowest first. So rows that come in the order of another table do not crowd
    /// into one part of this one.
    size_t placeOf(unsigned hash) const { return (hash * 0x9E3779B97F4A7C15u) >> 32 & (capacity - 1); }
    void widen()
    {
        constexpr size_t least = 64;
        const size_t before = capacity, wider = std::max(capacity * 2, least), bytes = wider * sizeof(Element);
        quirnmem::OwnedRow old(memset(manager.allocate(bytes, activityId), 0, bytes));
        std::swap(storage, old);
        capacity = wider;
        for (const Element *each = static_cast<const Element *>(old.get()), *end = each + before; each != end; ++each) {
            if (!each->row)
                continue;
            size_t at = placeOf(each->hash);
            while (elements()[at].row)
                at = next(at);
            elements()[at] = *each;
        }
    }

    quirnmem::IRowManager &manager;
    const unsigned activityId;
    const ICompare *compare = nullptr;
    quirnmem::OwnedRow storage;
    size_t capacity = 0; // a power of two
    size_t count = 0;
    size_t taken = 0; // number of places that takeNext has looked at
};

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
    void begin() override
    {
        eof = false;
        hasher = helper.queryHash();
        table.start(helper.queryKeyCompare());
    }

    IHVundHashDedupArg &helper = helperOf<IHVundHashDedupArg>();
    const IHash *hasher = nullptr;
    HashDedupTable table{ctx->queryRowManager(), activityId};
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
                eof = table.isEmpty();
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
        if (IOutputMetaData *wanted = helper.queryKeyMeta(); !keyRowAllocator || wanted != keyMeta) {
            keyMeta = wanted;
            keyRowAllocator.take(createRowAllocator(wanted));
        }
    }

private:
    /// Returns false if an earlier row has the same key.
    bool addKey(const void *row)
    {
        unsigned hash = hasher->hash(row);
        RtlDynamicRowBuilder builder(keyRowAllocator.get());
        quirnmem::OwnedRow key(builder.finish(helper.createKey(builder, row)));
        HashDedupTable::Element &element = table.find(hash, key.get());
        if (element.row)
            return false;
        table.add(element, hash, key.detach());
        return true;
    }

    IOutputMetaData *keyMeta = nullptr; // owned by the helper; a request can choose keys with another format
    Owned<IEngineRowAllocator> keyRowAllocator;
};

/// Reads the whole group, and keeps the best row for each key.
class CQuirnServerHashDedupBestActivity : public HashDedupBase
{
public:
    using HashDedupBase::HashDedupBase;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        if (!std::exchange(hashTableFilled, true)) {
            while (const void *row = inputStream->nextRow())
                offer(quirnmem::OwnedRow(row));
            eof = table.isEmpty();
        }
        if (const void *row = table.takeNext())
            return row;
        table.clear();
        hashTableFilled = false;
        return nullptr;
    }

protected:
    void begin() override
    {
        HashDedupBase::begin();
        hashTableFilled = false;
        bestCompare = helper.queryBestCompare();
    }

private:
    void offer(quirnmem::OwnedRow row)
    {
        unsigned hash = hasher->hash(row.get());
        HashDedupTable::Element &element = table.find(hash, row.get());
        if (!element.row)
            table.add(element, hash, row.detach());
        else if (bestCompare->docompare(element.row, row.get()) > 0)
            quirnmem::releaseRow(std::exchange(element.row, row.detach()));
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
