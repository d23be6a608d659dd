/*
 * Builds row sets and hash tables of rows whose memory is shared through link counts. A builder
 * fills an array of row pointers, and linkRows hands out that same array with one more link
 * instead of a copy. So before a row is stored, the builder tests whether the array is shared and,
 * if it is, goes on with a new array. An array holds one link to each of its rows, and the last
 * holder gives these back in rtlReleaseRowset.
 */
#include "platform/runtime/datasetbuilder.h"
#include "platform/core/error.h"
#include "platform/rowmem/row.h"
#include <algorithm>
#include <cstring>

using quirnmem::HeapletBase;
using quirnmem::linkRow;
using quirnmem::releaseRow;

const byte **rtlLinkRowset(const byte **rowset)
{
    linkRow(rowset);
    return rowset;
}

void rtlReleaseRowset(size32_t count, const byte **rowset)
{
    // Other holders only give up their link to the array. The rows are released by the last one,
    // so `count` must cover the whole array; for a dictionary that is the number of slots, free
    // ones included.
    if (!rowset || !HeapletBase::dropIsLast(rowset))
        return;
    for (size32_t i = 0; i < count; i++)
        releaseRow(rowset[i]);
    releaseRow(rowset);
}

// ---- Datasets --------------------------------------------------------------------------------------------------

RtlLinkedDatasetBuilder::RtlLinkedDatasetBuilder(IEngineRowAllocator *allocator, int limit)
    : allocator(allocator), limit(limit < 0 ? NotFound : size32_t(limit))
{
}

// If linkRows has returned the set to a caller, it must not be changed any more. Then this makes a copy.
void RtlLinkedDatasetBuilder::makeRoom(size32_t more)
{
    uint64_t needed = uint64_t(used) + more;
    bool shared = rows && HeapletBase::isShared(rows);
    if (needed <= room && !shared)
        return;
    if (needed >= NotFound)
        throwOutOfMemory(needed * sizeof *rows);
    // Doubles only if room is lacking; a copy of a shared set keeps its size. With 4 of 4 used and
    // one more row, this is max(5, 8, 4) = 8.
    uint64_t wanted = std::max<uint64_t>({needed, needed > room ? uint64_t(room) * 2 : room, 4});
    size32_t newRoom = size32_t(std::min<uint64_t>(wanted, NotFound - 1));
    const byte **larger = allocator->allocateRowset(newRoom);
    if (used)
        memcpy(larger, rows, used * sizeof *rows);
    if (shared) {
        // The other holder keeps its links, so the copy needs its own. In the unshared case the
        // links move with the pointers and only the old array is released.
        for (size32_t i = 0; i < used; i++)
            linkRow(larger[i]);
        rtlReleaseRowset(used, rows);
    } else {
        releaseRow(rows);
    }
    rows = larger;
    // The allocated block can be larger than requested, and the surplus is used as room.
    room = std::max<size32_t>(newRoom, HeapletBase::capacity(rows) / sizeof *rows);
}

// Takes over the caller's link to the row, even if the limit is reached and the row is dropped.
void RtlLinkedDatasetBuilder::append(const void *row)
{
    if (used >= limit) {
        releaseRow(row);
        return;
    }
    // An empty builder has used == room == 0, so isShared is not asked about a null array. `kept`
    // releases the row if makeRoom throws.
    if (used == room || HeapletBase::isShared(rows)) {
        quirnmem::OwnedRow kept(row);
        makeRoom(1);
        (void)kept.detach();
    }
    rows[used++] = static_cast<const byte *>(row);
}

void RtlLinkedDatasetBuilder::appendRows(size32_t count, const byte **added)
{
    // `used` never exceeds `limit`, so the difference cannot wrap. Rows beyond the limit are
    // ignored, and the caller keeps its own links.
    count = std::min(count, limit - used);
    if (!count)
        return;
    makeRoom(count);
    for (size32_t i = 0; i < count; i++) {
        linkRow(added[i]);
        rows[used++] = added[i];
    }
}

const byte **RtlLinkedDatasetBuilder::linkRows() { return rtlLinkRowset(rows); }

void RtlLinkedDatasetBuilder::clear()
{
    rtlReleaseRowset(used, rows);
    rows = nullptr;
    used = room = 0;
}

// ---- Dictionaries ----------------------------------------------------------------------------------------------

// Returns the slot of an equal row, or the free slot for this row, or `slots` if the table is full of other rows.
static size32_t findSlot(IHash &hash, ICompare &compare, size32_t slots, const byte **table, const void *row)
{
    // Linear probing: with 8 slots, hash 15 starts at slot 7 and goes on at 0. The search ends at
    // the first free slot, so emptying a single slot would hide rows behind it. `slots` must not
    // be 0.
    size32_t slot = hash.hash(row) % slots;
    for (size32_t seen = 0; seen < slots; seen++) {
        if (!table[slot] || !compare.docompare(row, table[slot]))
            return slot;
        slot = slot + 1 == slots ? 0 : slot + 1;
    }
    return slots;
}

// The row returned is borrowed from the table. `slots` must be the size with which the table was
// filled, because it determines where the search starts.
const byte *rtlFindInDictionary(IHVundHashLookupInfo &lookup, size32_t slots, const byte **table, const void *keyRow)
{
    if (!slots)
        return nullptr;
    size32_t slot = findSlot(*lookup.queryKeyHash(), *lookup.queryKeyCompare(), slots, table, keyRow);
    return slot == slots ? nullptr : table[slot];
}

RtlLinkedDictionaryBuilder::RtlLinkedDictionaryBuilder(IEngineRowAllocator *allocator, IHVundHashLookupInfo *lookup)
    : allocator(allocator), hash(lookup->queryKeyHash()), compare(lookup->queryKeyCompare())
{
}

RtlLinkedDictionaryBuilder::~RtlLinkedDictionaryBuilder() { rtlReleaseRowset(slots, table); }

void RtlLinkedDictionaryBuilder::resize(size32_t newSlots)
{
    // All rows are linked into the new table first, so nothing is lost if the query's hash or compare throws.
    const byte **larger = allocator->allocateRowset(newSlots);
    try {
        for (size32_t i = 0; i < slots; i++)
            if (table[i]) {
                size32_t slot = findSlot(*hash, *compare, newSlots, larger, table[i]);
                // The rows of the old table differ from one another and fit into the new one, so
                // each must reach a free slot.
                REQUIRE(slot < newSlots && !larger[slot]);
                linkRow(table[i]);
                larger[slot] = table[i];
            }
    } catch (...) {
        rtlReleaseRowset(newSlots, larger);
        throw;
    }
    rtlReleaseRowset(slots, table);
    table = larger;
    slots = newSlots;
}

void RtlLinkedDictionaryBuilder::appendOwn(const void *row)
{
    quirnmem::OwnedRow kept(row);
    // Keeps at least a quarter of the slots free. With 8 slots, the sixth row gives 24 > 24 and
    // fits, but the seventh gives 28 > 24 and doubles the table. The first row always creates the
    // table, so neither isShared nor findSlot meets an empty one.
    if ((uint64_t(used) + 1) * 4 > uint64_t(slots) * 3) {
        if (slots > NotFound / 2)
            throwOutOfMemory(uint64_t(slots) * 2 * sizeof *table);
        resize(slots ? slots * 2 : 8);
    } else if (HeapletBase::isShared(table)) {
        resize(slots);
    }
    size32_t slot = findSlot(*hash, *compare, slots, table, row);
    // The first of several equal rows stays; `kept` releases the new one.
    if (table[slot])
        return;
    table[slot] = static_cast<const byte *>(kept.detach());
    used++;
}

const byte **RtlLinkedDictionaryBuilder::linkRows() { return rtlLinkRowset(table); }
