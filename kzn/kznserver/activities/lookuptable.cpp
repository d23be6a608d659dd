/*
 * Builds hash tables over the right rows of a join and probes them with left rows. Each
 * constructor takes over the row array and fills its table completely; afterwards the slots do not
 * change. Rows are placed by the right hash and searched by the left hash, so both must give the
 * same value for equal keys. A search starts at the hash modulo the size and steps through the
 * slots, wrapping at the end, until it meets a match or a free slot.
 */
#include "kzn/kznserver/activities/lookuptable.h"
#include "kzn/kzn/errors.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/countedmemory.h"

// Only the pointers are kept, so the compare and hash objects must outlive the table.
LookupTable::LookupTable(IHVundHashJoinArg &helper)
    : leftRightCompare(helper.queryLeftRightCompare()), rightCompare(helper.queryRightCompare()),
      leftHash(helper.queryLeftHash()), rightHash(helper.queryRightHash())
{
}

namespace {

// Ends a search that has come back to its first slot, which would otherwise go round forever.
// Three entries get 4 * 3 / 3 + 1 = 5 slots, so a free one normally stops the search earlier.
[[noreturn]] void throwFull(const char *when)
{
    throwErrorf(errorKeyedMatchLimit, "Internal error in lookup join activity (hash table full on %s)", when);
}

/// Base of the tables whose slots hold single rows.
class RowTable : public LookupTable
{
public:
    RowTable(quirnmem::RowArray &taken, IHVundHashJoinArg &helper, IEngineRowAllocator &allocator) : LookupTable(helper)
    {
        // Leaves the caller's array empty. The size is taken from the swapped array, so this comes
        // first. Without rows there is still one slot, which keeps the modulo by size valid.
        rows.swap(taken);
        table.countFor(allocator);
        setSize(rows.length());
        table.resize(size);
    }

protected:
    quirnmem::RowArray rows;         // owns the rows
    CountedList<const void *> table; // null if the slot is free
};

class DedupLookupTable : public RowTable
{
public:
    DedupLookupTable(quirnmem::RowArray &taken, IHVundHashJoinArg &helper, IEngineRowAllocator &allocator)
        : RowTable(taken, helper, allocator)
    {
        // The slots point to the rows themselves, not to positions in the array, so closing the
        // gaps of dropped rows does not disturb them. The size still counts the duplicates: six
        // rows with two keys use two of nine slots.
        rows.keepOnly([this](const void *row) { return add(row); });
    }
    FoundRows find(const void *left) override
    {
        // With 5 slots, hash 13 starts at slot 3, and the search goes on to 4, 0, 1 and 2.
        const uint64_t start = leftHash->hash(left) % size;
        uint64_t slot = start;
        do {
            // A row with this key would have been put here at the latest, so there is none further
            // on.
            if (!table[slot])
                return {};
            if (sameKey(left, table[slot]))
                return {&table[slot], 1};
            slot = following(slot);
        } while (slot != start);
        throwFull("lookup");
    }
    FoundRows findNext(const void *) override { return {}; }

private:
    /// Returns false if there is a row with this key already.
    bool add(const void *row)
    {
        const uint64_t start = rightHash->hash(row) % size;
        uint64_t slot = start;
        do {
            if (!table[slot]) {
                table[slot] = row;
                return true;
            }
            // Both are right rows, so this needs the right compare, while find compares a left row
            // with a right one.
            if (sameRight(table[slot], row))
                return false;
            slot = following(slot);
        } while (slot != start);
        throwFull("add");
    }
};

class FewLookupTable : public RowTable
{
public:
    FewLookupTable(quirnmem::RowArray &taken, IHVundHashJoinArg &helper, IEngineRowAllocator &allocator)
        : RowTable(taken, helper, allocator)
    {
        // Rows are not compared here, so equal keys take separate slots, in array order along the
        // search path. Two rows with hash 7 in 5 slots take slots 2 and 3 if these are free.
        for (const void *row : rows) {
            uint64_t slot = rightHash->hash(row) % size;
            while (table[slot]) // there are more slots than rows
                slot = following(slot);
            table[slot] = row;
        }
    }
    FoundRows find(const void *left) override
    {
        // The position stays in the object for findNext, so only one search can be under way per
        // table.
        start = current = leftHash->hash(left) % size;
        return probe(left);
    }
    FoundRows findNext(const void *left) override
    {
        // The last search has met a free slot, or there was none yet. Going on would start from an
        // invalid slot.
        if (current == none)
            return {};
        // Steps past the row returned last, which would otherwise be found again.
        advance();
        return probe(left);
    }

private:
    FoundRows probe(const void *left)
    {
        for (; table[current]; advance())
            if (sameKey(left, table[current]))
                return {&table[current], 1};
        current = none;
        return {};
    }
    void advance()
    {
        current = following(current);
        if (current == start)
            throwFull("lookup");
    }

    // Cannot be a real slot, because slots are below size.
    static constexpr uint64_t none = UINT64_MAX;
    uint64_t start = none, current = none;
};

class ManyLookupTable : public LookupTable
{
public:
    ManyLookupTable(quirnmem::RowArray &taken, IHVundHashJoinArg &helper, IEngineRowAllocator &allocator)
        : LookupTable(helper)
    {
        // Positions and counts are kept as unsigned, so longer arrays are refused, before the
        // caller's rows are taken.
        if (taken.length() >= NotFound)
            throwOutOfMemory(taken.length() * sizeof(Partners));
        rowtable.swap(taken);
        uint64_t numKeys = 0;
        // The first pass only counts the keys, to size the table by keys: nine rows with three
        // keys need just 5 slots.
        forEachKey([&](unsigned, unsigned) { ++numKeys; });
        setSize(numKeys);
        table.countFor(allocator);
        table.resize(size);
        forEachKey([&](unsigned first, unsigned count) {
            const unsigned hash = rightHash->hash(rowtable.item(first));
            uint64_t slot = hash % size;
            while (table[slot].count) // there are more slots than keys
                slot = following(slot);
            table[slot] = {first, count, hash};
        });
    }
    FoundRows find(const void *left) override
    {
        const unsigned hash = leftHash->hash(left);
        const uint64_t start = hash % size;
        uint64_t slot = start;
        do {
            const Partners &found = table[slot];
            if (!found.count)
                return {};
            // Hashes 7 and 12 both start at slot 2 of 5, but the stored hash tells them apart
            // without reading a row. One compare with the first row then settles the whole run.
            if (found.hash == hash && sameKey(left, rowtable.item(found.first)))
                return {rowtable.begin() + found.first, found.count};
            slot = following(slot);
        } while (slot != start);
        throwFull("lookup");
    }
    // There is nothing left to return, since find gives all rows of the key at once.
    FoundRows findNext(const void *) override { return {}; }

private:
    /// Rows with the same key. Most slots on the way to a free one have another hash, so that their rows, which are
    /// seldom in the processor's cache, need not be read.
    struct Partners
    {
        unsigned first = 0, count = 0, hash = 0;
    };
    // Relies on equal rows being neighbours: keys A, A, B give visit(0, 2) and visit(2, 1). In an
    // unsorted array a key could get two slots, and find would return only one of its runs.
    template <class Visit> void forEachKey(Visit visit) const // visit(its first row, how many it has)
    {
        const auto end = unsigned(rowtable.length());
        for (unsigned first = 0, next; first != end; first = next) {
            for (next = first + 1; next != end && sameRight(rowtable.item(first), rowtable.item(next)); ++next)
                checkStep();
            visit(first, next - first);
        }
    }

    quirnmem::RowArray rowtable;
    CountedList<Partners> table; // count is 0 if the slot is free
};

} // namespace

std::unique_ptr<LookupTable> createDedupLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                    IEngineRowAllocator &allocator)
{
    return std::make_unique<DedupLookupTable>(rows, helper, allocator);
}

// The rows may come in any order, since filling this table does not compare them.
std::unique_ptr<LookupTable> createFewLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                  IEngineRowAllocator &allocator)
{
    return std::make_unique<FewLookupTable>(rows, helper, allocator);
}

std::unique_ptr<LookupTable> createManyLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                   IEngineRowAllocator &allocator)
{
    return std::make_unique<ManyLookupTable>(rows, helper, allocator);
}
