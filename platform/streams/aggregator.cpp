#include "platform/streams/aggregator.h"
#include "platform/core/error.h"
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
    given = 0;
}

/// The slot of the group, or the free one where it belongs.
template <class Matches> size_t RowAggregator::findSlot(unsigned hash, Matches matches) const
{
    REQUIRE(!slots.empty());
    size_t mask = slots.size() - 1, slot = hash & mask;
    for (; slots[slot]; slot = (slot + 1) & mask) {
        const AggregateRowBuilder &group = *groups[slots[slot] - 1];
        if (group.queryHash() == hash && matches(group.queryRow()))
            break;
    }
    return slot;
}

void RowAggregator::widen()
{
    std::vector<uint32_t> wider(slots.size() * 2);
    size_t mask = wider.size() - 1;
    for (size_t i = 0; i < groups.size(); ++i) {
        size_t slot = groups[i]->queryHash() & mask;
        while (wider[slot])
            slot = (slot + 1) & mask;
        wider[slot] = uint32_t(i + 1);
    }
    slots.swap(wider);
}

AggregateRowBuilder &RowAggregator::addGroup(size_t slot, Owned<AggregateRowBuilder> group)
{
    groups.push_back(std::move(group));
    slots[slot] = uint32_t(groups.size());
    AggregateRowBuilder &added = *groups.back();
    if (groups.size() * 2 > slots.size())
        widen();
    return added;
}

AggregateRowBuilder &RowAggregator::addRow(const void *row)
{
    unsigned hash = keys.queryHash()->hash(row);
    ICompare &compare = *keys.queryRowGroupCompare();
    size_t slot = findSlot(hash, [&](const void *group) { return compare.docompare(row, group) == 0; });
    if (slots[slot]) {
        AggregateRowBuilder &group = *groups[slots[slot] - 1];
        group.setSize(helper.processNext(group, row));
        return group;
    }
    Owned<AggregateRowBuilder> group(new AggregateRowBuilder(allocator, hash));
    group->setSize(helper.processFirst(*group, row));
    return addGroup(slot, std::move(group));
}

AggregateRowBuilder &RowAggregator::mergeElement(const void *partial)
{
    unsigned hash = keys.queryGroupHash()->hash(partial);
    ICompare &compare = *keys.queryGroupCompare();
    size_t slot = findSlot(hash, [&](const void *group) { return compare.docompare(partial, group) == 0; });
    if (slots[slot]) {
        AggregateRowBuilder &group = *groups[slots[slot] - 1];
        group.setSize(helper.mergeAggregate(group, partial));
        return group;
    }
    Owned<AggregateRowBuilder> group(new AggregateRowBuilder(allocator, hash));
    group->setSize(cloneRow(*group, partial, allocator->queryOutputMeta()));
    return addGroup(slot, std::move(group));
}

AggregateRowBuilder *RowAggregator::nextResult() { return given < groups.size() ? groups[given++].detach() : nullptr; }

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
