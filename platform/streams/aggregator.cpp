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

void RowAggregator::start(IEngineRowAllocator *allocator, ICodeContext *, unsigned)
{
    reset();
    builder.emplace(allocator);
    slots.resize(64);
    rowHash = keys.queryHash();
    rowCompare = keys.queryRowGroupCompare();
}

void RowAggregator::reset()
{
    while (builder && next < groups.size()) {
        openGroup(next++);
        builder.emplace(builder->queryAllocator());
        open = none;
    }
    builder.reset();
    groups.clear();
    hashes.clear();
    slots.clear();
    next = 0;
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

/// The slot of the group, or the free one where it belongs.
template <class Matches> RowAggregator::Slot &RowAggregator::findSlot(unsigned hash, Matches matches)
{
    REQUIRE(!slots.empty());
    size_t mask = slots.size() - 1;
    for (size_t at = hash & mask;; at = (at + 1) & mask) {
        Slot &slot = slots[at];
        if (!slot.group || (slot.hash == hash && matches(slot.group - 1)))
            return slot;
        checkStep();
    }
}

void RowAggregator::widen()
{
    constexpr size_t many = 2048; // a larger table has to be worth its place in the cache
    std::vector<Slot>(slots.size() * (slots.size() < many ? 4 : 2)).swap(slots);
    for (uint32_t group = 0; group < hashes.size(); ++group)
        findSlot(hashes[group], [](size_t) { return false; }) = {group + 1, hashes[group]};
}

/// `fill` makes the row and answers its size.
template <class Fill> AggregateRowBuilder &RowAggregator::addGroup(Slot &slot, unsigned hash, Fill fill)
{
    REQUIRE(groups.size() < UINT32_MAX);
    closeGroup();
    try {
        builder->setSize(fill(*builder));
        hashes.push_back(hash);
        groups.emplace_back();
    } catch (...) {
        builder.emplace(builder->queryAllocator());
        hashes.resize(groups.size());
        throw;
    }
    open = groups.size() - 1;
    slot = {uint32_t(groups.size()), hash};
    if (groups.size() * 2 > slots.size())
        widen();
    return *builder;
}

AggregateRowBuilder &RowAggregator::addRow(const void *row)
{
    const unsigned hash = rowHash->hash(row);
    Slot &slot = findSlot(hash, [&](size_t group) { return rowCompare->docompare(row, rowOf(group)) == 0; });
    if (!slot.group)
        return addGroup(slot, hash, [&](ARowBuilder &group) { return helper.processFirst(group, row); });
    AggregateRowBuilder &group = openGroup(slot.group - 1);
    group.setSize(helper.processNext(group, row));
    return group;
}

AggregateRowBuilder &RowAggregator::mergeElement(const void *partial)
{
    unsigned hash = keys.queryGroupHash()->hash(partial);
    ICompare &compare = *keys.queryGroupCompare();
    Slot &slot = findSlot(hash, [&](size_t group) { return compare.docompare(partial, rowOf(group)) == 0; });
    if (!slot.group)
        return addGroup(slot, hash, [&](ARowBuilder &group) {
            return cloneRow(group, partial, group.queryAllocator()->queryOutputMeta());
        });
    AggregateRowBuilder &group = openGroup(slot.group - 1);
    group.setSize(helper.mergeAggregate(group, partial));
    return group;
}

const void *RowAggregator::nextRow()
{
    if (next == groups.size())
        return nullptr;
    AggregateRowBuilder &group = openGroup(next++);
    open = none;
    return group.finishRow();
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
