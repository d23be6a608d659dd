#pragma once

#include "platform/core/refcount.h"
#include "platform/core/sort.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/totalbuilder.h"
#include "platform/streams/hashedlist.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

struct IHVundHashAggregateExtra;
struct IHVundRowAggregator;

/// Aggregates rows by key. Groups are returned in the order of their first rows.
class RowAggregator
{
public:
    RowAggregator(IHVundHashAggregateExtra &keys, IHVundRowAggregator &helper);
    ~RowAggregator() { reset(); }
    RowAggregator(const RowAggregator &) = delete;
    RowAggregator &operator=(const RowAggregator &) = delete;

    /// Borrows the allocator. Set `mostAreDropped` if nextRowBefore will skip most groups.
    void start(IEngineRowAllocator *allocator, ICodeContext *context, unsigned activityId, bool mostAreDropped = false);
    void loadFor(RowBatch &batch) const { groups.loadFor(batch, *rowHash); } // these rows will be added
    AggregateRowBuilder &addRow(const void *row); // takes no reference; returns the group, valid until the next call
    AggregateRowBuilder &mergeElement(const void *partial); // `partial` is a group's row from another aggregator
    [[nodiscard]] const void *nextRow(); // returns the next group's row, which the caller owns, or null at the end
    /// Skips groups that do not come before `last`.
    [[nodiscard]] const void *nextRowBefore(const void *last, const ICompare &order);
    size_t numPassed() const { return next; } // counts the groups that were returned or skipped
    void reset();                             // makes it ready for start; allowed at any time

private:
    template <class Matches> size_t findGroup(unsigned hash, Matches matches);
    template <class Fill> AggregateRowBuilder &addGroup(unsigned hash, Fill fill);
    const void *rowOf(size_t group) const { return group == open ? builder->queryRow() : groups[group].row; }
    AggregateRowBuilder &openGroup(size_t group);
    void closeGroup();
    void dropOpen();
    bool areSorted() const;

    static constexpr size_t none = HashedList<AggregateRowBuilder::Parked>::none;
    IHVundHashAggregateExtra &keys;
    IHVundRowAggregator &helper;
    IHash *rowHash = nullptr; // set by start
    ICompare *rowCompare = nullptr;
    /// Without the rows of the open group and of the groups that were returned.
    HashedList<AggregateRowBuilder::Parked> groups;
    std::optional<TotalPlaces> places;
    std::optional<AggregateRowBuilder> builder; // builds the open group
    size_t open = none, next = 0;
    bool isRepeated = false; // the open group got two rows in succession, as all groups do if the keys are sorted
    /// There are many groups, and the key of each is higher than the one before. As long as that is so, a row belongs
    /// to the last group or to a new one, and no group has to be found.
    bool isSorted = false;
};

/// Copies a row, links its child rows, and returns its size.
size32_t cloneRow(ARowBuilder &out, const void *row, IOutputMetaData *meta);
