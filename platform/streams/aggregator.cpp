#include "platform/streams/aggregator.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/order.h"

#include <cstring>
#include <typeinfo>

// ---- Groups --------------------------------------------------------------------------------------------------------

RowAggregator::RowAggregator(IHVundHashAggregateExtra &keys, IHVundRowAggregator &helper) : keys(keys), helper(helper)
{
}

void RowAggregator::start(IEngineRowAllocator *allocator, ICodeContext *, unsigned, bool mostAreDropped)
{
    reset();
    IOutputMetaData &format = *allocator->queryOutputMeta();
    if (mostAreDropped && format.getFixedSize() && !(format.getMetaFlags() & MDFneeddestruct))
        places.emplace(*allocator, format.getFixedSize());
    builder.emplace(allocator, places ? &*places : nullptr);
    groups.countFor(*allocator);
    hashes.countFor(*allocator);
    slots.countFor(*allocator);
    makeSlots();
    rowHash = keys.queryHash();
    rowCompare = keys.queryRowGroupCompare();
}

void RowAggregator::reset()
{
    while (!places && next < groups.size()) {
        openGroup(next++);
        dropOpen();
    }
    builder.reset();
    places.reset();
    groups.clear();
    hashes.clear();
    slots.clear();
    open = none;
    next = 0;
    isSorted = false;
}

/// Drops the open group and its contents.
void RowAggregator::dropOpen()
{
    builder->drop();
    open = none;
}

AggregateRowBuilder &RowAggregator::openGroup(size_t group)
{
    if (group != open) {
        closeGroup();
        builder->resume(std::exchange(groups[group], {}));
        open = group;
    }
    return *builder;
}

void RowAggregator::closeGroup()
{
    if (open != none)
        groups[std::exchange(open, none)] = builder->park();
}

/// Returns the slot of the group, or the free slot where the group belongs.
template <class Matches> RowAggregator::Slot &RowAggregator::findSlot(unsigned hash, Matches matches)
{
    if (isSorted)
        makeSlots();
    REQUIRE(slots.size());
    const size_t mask = slots.size() - 1;
    for (size_t at = hash & mask;; at = (at + 1) & mask) {
        Slot &slot = slots[at];
        if (!slot.group || (slot.hash == hash && matches(slot.group - 1)))
            return slot;
        checkStep();
    }
}

/// If there is no memory for more slots, the present ones get fuller, and are searched for longer.
void RowAggregator::makeSlots()
{
    constexpr size_t least = 64, many = 2048; // a larger table has to be worth its place in the cache
    size_t number = least;
    while (number < 2 * groups.size())
        number *= number < many ? 8 : 2;
    try {
        slots.resize(number);
    } catch (IException *e) {
        Owned<IException> lack(e);
        mostGroups = slots.size() / 8 * 7;
        const bool isMemory = e->errorCode() == errorOutOfMemory || e->errorCode() == quirnmem::errorQueryLimit;
        if (!isMemory || groups.size() >= mostGroups)
            throw lack.detach();
        return;
    }
    std::fill(slots.begin(), slots.end(), Slot{});
    mostGroups = number / 2;
    isSorted = false;
    for (uint32_t group = 0; group < hashes.size(); ++group)
        findSlot(hashes[group], [](size_t) { return false; }) = {group + 1, hashes[group]};
}

/// Makes a larger table, or does without one.
void RowAggregator::widen()
{
    constexpr size_t large = 4096;
    if (slots.size() != large || !areSorted())
        return makeSlots();
    slots.clear();
    isSorted = isRepeated = true;
}

bool RowAggregator::areSorted() const
try {
    const ICompare *compare = keys.queryGroupCompare();
    const auto &trusted = typeid(RtlFieldOrder); // other compares may contradict themselves
    if (!compare || typeid(*compare) != trusted || typeid(*rowCompare) != trusted)
        return false;
    for (size_t group = 1; group < groups.size(); ++group)
        if (compare->docompare(rowOf(group - 1), rowOf(group)) >= 0)
            return false;
    return true;
} catch (IException *e) { // a helper whose groups are never merged may have no such compare
    e->Release();
    return false;
}

/// Adds a group. `fill` builds its row and returns the size.
template <class Fill> AggregateRowBuilder &RowAggregator::addGroup(Slot &slot, unsigned hash, Fill fill)
{
    REQUIRE(groups.size() < UINT32_MAX);
    closeGroup();
    try {
        builder->begin();
        builder->setSize(fill(*builder));
        hashes.push_back(hash);
        groups.push_back({});
    } catch (...) {
        dropOpen();
        hashes.resize(groups.size());
        throw;
    }
    open = groups.size() - 1;
    slot = {uint32_t(groups.size()), hash};
    if (groups.size() > mostGroups && !isSorted)
        widen();
    return *builder;
}

AggregateRowBuilder &RowAggregator::addRow(const void *row)
{
    int order = 0;
    if (!isRepeated || open == none || (order = rowCompare->docompare(row, builder->queryRow())) != 0) {
        const unsigned hash = rowHash->hash(row);
        Slot unused{};
        Slot &slot = isSorted && order > 0
                         ? unused
                         : findSlot(hash, [&](size_t group) { return rowCompare->docompare(row, rowOf(group)) == 0; });
        isRepeated = slot.group ? slot.group - 1 == open : isSorted;
        if (!slot.group)
            return addGroup(slot, hash, [&](ARowBuilder &group) { return helper.processFirst(group, row); });
        openGroup(slot.group - 1);
    }
    AggregateRowBuilder &group = *builder;
    group.setSize(helper.processNext(group, row));
    return group;
}

AggregateRowBuilder &RowAggregator::mergeElement(const void *partial)
{
    const ICompare &compare = *keys.queryGroupCompare();
    const int order = isSorted && open != none ? compare.docompare(partial, builder->queryRow()) : -1;
    if (order != 0) {
        const unsigned hash = keys.queryGroupHash()->hash(partial);
        Slot unused{};
        Slot &slot = order > 0
                         ? unused
                         : findSlot(hash, [&](size_t group) { return compare.docompare(partial, rowOf(group)) == 0; });
        if (!slot.group)
            return addGroup(slot, hash, [&](ARowBuilder &group) {
                return cloneRow(group, partial, group.queryAllocator()->queryOutputMeta());
            });
        openGroup(slot.group - 1);
    }
    AggregateRowBuilder &group = *builder;
    group.setSize(helper.mergeAggregate(group, partial));
    return group;
}

const void *RowAggregator::nextRow()
{
    if (next == groups.size())
        return nullptr;
    if (places)
        places->free(next);
    const void *row = openGroup(next).finishRow(); // if this fails, the group stays open
    ++next;
    open = none;
    return row;
}

const void *RowAggregator::nextRowBefore(const void *last, const ICompare &order)
{
    for (; next < groups.size(); checkStep()) {
        if (builder->isCompletedLater())
            openGroup(next).complete();
        if (order.docompare(rowOf(next), last) < 0)
            return nextRow();
        if (!places) {
            openGroup(next);
            dropOpen();
        }
        ++next;
    }
    return nullptr;
}

size32_t cloneRow(ARowBuilder &out, const void *row, IOutputMetaData *meta)
{
    struct Linker : IRowsetVisitor
    {
        void onRowset(size32_t, const byte **rows) override { rtlLinkRowset(rows); }
    } linker;
    size32_t size = meta->getRecordSize(row);
    byte *copy = out.ensureCapacity(size, "row");
    memcpy(copy, row, size);
    meta->walkIndirectMembers(copy, linker);
    return size;
}
