#include "platform/streams/aggregator.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/runtime/activities/relational.h"

#include <cstring>

AggregateRowBuilder::~AggregateRowBuilder()
{
    if (exists() && rowSize) // a whole row, whose children end with it
        queryAllocator()->queryOutputMeta()->destruct(self);
}

const void *AggregateRowBuilder::finishRow() { return finish(std::exchange(rowSize, 0)); }

RowAggregator::RowAggregator(IHVundHashAggregateExtra &keys, IHVundRowAggregator &helper) : keys(keys), helper(helper)
{
}

void RowAggregator::start(IEngineRowAllocator *newAllocator, ICodeContext *, unsigned)
{
    reset();
    allocator = newAllocator;
    slots.resize(64);
}

void RowAggregator::reset()
{
    groups.clear();
    slots.clear();
}

/// The slot of the group, or the free one where it belongs.
template <class Matches> RowAggregator::Slot &RowAggregator::findSlot(unsigned hash, Matches matches)
{
    REQUIRE(!slots.empty());
    size_t mask = slots.size() - 1;
    for (size_t at = hash & mask;; at = (at + 1) & mask) {
        Slot &slot = slots[at];
        if (!slot.group || (slot.hash == hash && matches(slot.group->queryRow())))
            return slot;
        checkStep();
    }
}

void RowAggregator::widen()
{
    std::vector<Slot> old(slots.size() * 4); // most that have many groups have far more
    old.swap(slots);
    for (const Slot &each : old)
        if (each.group)
            findSlot(each.hash, [](const void *) { return false; }) = each;
}

/// `fill` makes the row and answers its size.
template <class Fill> AggregateRowBuilder &RowAggregator::addGroup(Slot &slot, unsigned hash, Fill fill)
{
    AggregateRowBuilder &group = groups.emplace_back(allocator);
    try {
        group.setSize(fill(group));
    } catch (...) {
        groups.pop_back();
        throw;
    }
    slot = {&group, hash};
    if (groups.size() * 2 > slots.size())
        widen();
    return group;
}

AggregateRowBuilder &RowAggregator::addRow(const void *row)
{
    unsigned hash = keys.queryHash()->hash(row);
    ICompare &compare = *keys.queryRowGroupCompare();
    Slot &slot = findSlot(hash, [&](const void *group) { return compare.docompare(row, group) == 0; });
    if (!slot.group)
        return addGroup(slot, hash, [&](ARowBuilder &group) { return helper.processFirst(group, row); });
    slot.group->setSize(helper.processNext(*slot.group, row));
    return *slot.group;
}

AggregateRowBuilder &RowAggregator::mergeElement(const void *partial)
{
    unsigned hash = keys.queryGroupHash()->hash(partial);
    ICompare &compare = *keys.queryGroupCompare();
    Slot &slot = findSlot(hash, [&](const void *group) { return compare.docompare(partial, group) == 0; });
    if (!slot.group)
        return addGroup(slot, hash,
                        [&](ARowBuilder &group) { return cloneRow(group, partial, allocator->queryOutputMeta()); });
    slot.group->setSize(helper.mergeAggregate(*slot.group, partial));
    return *slot.group;
}

const void *RowAggregator::nextRow()
{
    if (groups.empty())
        return nullptr;
    const void *row = groups.front().finishRow();
    groups.pop_front();
    return row;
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
