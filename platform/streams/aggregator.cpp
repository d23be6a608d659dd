/*
 * Keeps one growing row for each key, and returns these rows in the order in which their keys
 * first came. A single builder works on the open group, while the rows of the others are parked in
 * `groups`. addRow and mergeElement look a group up by hash, but skip this if the open group fits
 * or the keys arrive sorted. After start and the adding, nextRow or nextRowBefore hands the rows
 * out, and reset releases what is left.
 */
#include "platform/streams/aggregator.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"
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
    // With places, rows are not released one by one, so their size has to be fixed and there must
    // be nothing in them to destroy.
    if (mostAreDropped && format.getFixedSize() && !(format.getMetaFlags() & MDFneeddestruct))
        places.emplace(*allocator, format.getFixedSize());
    builder.emplace(allocator, places ? &*places : nullptr);
    groups.countFor(*allocator);
    rowHash = keys.queryHash();
    rowCompare = keys.queryRowGroupCompare();
}

void RowAggregator::reset()
{
    // The groups before `next` were returned or dropped already, so they must not be released
    // again.
    while (!places && next < groups.size()) {
        openGroup(next++);
        dropOpen();
    }
    // The builder has a pointer to the places, so it goes first.
    builder.reset();
    places.reset();
    groups.clear();
    // `isRepeated` may stay true, since addRow also looks at `open` before it asks the builder for
    // a row.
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
        // The slot is emptied, so that the row has one owner. This is why rowOf asks the builder
        // for the open group.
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

template <class Matches> size_t RowAggregator::findGroup(unsigned hash, Matches matches)
{
    // A search means that the keys are not, or no longer, taken as sorted. Their order is tested
    // only when the 2048th group is added, so after that this is final until reset.
    isSorted = false;
    return groups.find(hash, matches);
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
template <class Fill> AggregateRowBuilder &RowAggregator::addGroup(unsigned hash, Fill fill)
{
    constexpr size_t many = 2048;
    closeGroup();
    try {
        builder->begin();
        builder->setSize(fill(*builder));
        // The slot stays empty while the group is open. If the list cannot grow, the new row is
        // dropped and no group is added.
        groups.push_back(hash, {});
    } catch (...) {
        dropOpen();
        throw;
    }
    open = groups.size() - 1;
    // `open` has to be set by now, because areSorted reads the newest row through rowOf, and its
    // slot is empty.
    if (groups.size() == many && areSorted())
        isSorted = isRepeated = true;
    return *builder;
}

// With the keys 5, 5, 5, 7, the first row adds a group, the second finds it by hash and sets
// `isRepeated`, and the third needs just one compare. For 7, this compare fails, the search finds
// nothing, and `isRepeated` is cleared. Once `isSorted` is set, the compare alone shows that 7 is
// new.
AggregateRowBuilder &RowAggregator::addRow(const void *row)
{
    int order = 0;
    if (!isRepeated || open == none || (order = rowCompare->docompare(row, builder->queryRow())) != 0) {
        const unsigned hash = rowHash->hash(row);
        const auto matches = [&](size_t group) { return rowCompare->docompare(row, rowOf(group)) == 0; };
        const size_t group = isSorted && order > 0 ? none : findGroup(hash, matches);
        // Has to come after findGroup, which clears `isSorted`, and before openGroup, which
        // changes `open`.
        isRepeated = group == none ? isSorted : group == open;
        if (group == none)
            return addGroup(hash, [&](ARowBuilder &out) { return helper.processFirst(out, row); });
        openGroup(group);
    }
    AggregateRowBuilder &group = *builder;
    group.setSize(helper.processNext(group, row));
    return group;
}

AggregateRowBuilder &RowAggregator::mergeElement(const void *partial)
{
    const ICompare &compare = *keys.queryGroupCompare();
    // Without an order to rely on this is -1, which leads to the search.
    const int order = isSorted && open != none ? compare.docompare(partial, builder->queryRow()) : -1;
    if (order != 0) {
        const unsigned hash = keys.queryGroupHash()->hash(partial);
        const auto matches = [&](size_t group) { return compare.docompare(partial, rowOf(group)) == 0; };
        const size_t group = order > 0 ? none : findGroup(hash, matches);
        if (group == none)
            return addGroup(hash, [&](ARowBuilder &out) {
                return cloneRow(out, partial, out.queryAllocator()->queryOutputMeta());
            });
        openGroup(group);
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

// If the groups are 7, 3, 9 and `last` is 5 in an ascending order, the first call skips 7 and
// returns 3, and the second skips 9 and returns null. A group equal to `last` is skipped, too.
const void *RowAggregator::nextRowBefore(const void *last, const ICompare &order)
{
    for (; next < groups.size(); checkStep()) {
        // The compare may look at values that are only final after this.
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
    // The copied bytes contain the same pointers to child rows. Each rowset gets a further
    // reference, so that both rows can be released independently.
    meta->walkIndirectMembers(copy, linker);
    return size;
}
