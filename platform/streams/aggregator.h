#pragma once

#include "platform/core/refcount.h"
#include "platform/core/sort.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/totalbuilder.h"
#include "platform/streams/countedmemory.h"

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
    AggregateRowBuilder &addRow(const void *row); // takes no reference; returns the group, valid until the next call
    AggregateRowBuilder &mergeElement(const void *partial); // `partial` is a group's row from another aggregator
    [[nodiscard]] const void *nextRow(); // returns the next group's row, which the caller owns, or null at the end
    /// Skips groups that do not come before `last`.
    [[nodiscard]] const void *nextRowBefore(const void *last, const ICompare &order);
    size_t numPassed() const { return next; } // counts the groups that were returned or skipped
    void reset();                             // makes it ready for start; allowed at any time

private:
    struct Slot
    {
        uint32_t group; // counted from 1; 0: the slot is free
        uint32_t hash;
    };
    template <class Matches> Slot &findSlot(unsigned hash, Matches matches);
    template <class Fill> AggregateRowBuilder &addGroup(Slot &slot, unsigned hash, Fill fill);
    const void *rowOf(size_t group) const { return group == open ? builder->queryRow() : groups[group].row; }
    AggregateRowBuilder &openGroup(size_t group);
    void closeGroup();
    void dropOpen();
    void makeSlots();
    void widen();
    bool areSorted() const;

    static constexpr size_t none = SIZE_MAX;
    IHVundHashAggregateExtra &keys;
    IHVundRowAggregator &helper;
    IHash *rowHash = nullptr; // set by start
    ICompare *rowCompare = nullptr;
    /// Without the rows of the open group and of the groups that were returned.
    CountedList<AggregateRowBuilder::Parked> groups;
    std::optional<TotalPlaces> places;
    std::optional<AggregateRowBuilder> builder; // builds the open group
    size_t open = none, next = 0;
    bool isRepeated = false;      // the open group got two rows in succession, as all groups do if the keys are sorted
    CountedList<uint32_t> hashes; // of the keys of all groups
    CountedList<Slot> slots;      // their number is a power of two
    size_t mostGroups = 0;        // for which the slots are enough
    /// There are many groups, and the key of each is higher than the one before. As long as that is so, a row belongs
    /// to the last group or to a new one, and there are no slots.
    bool isSorted = false;
};

/// Copies a row, links its child rows, and returns its size.
size32_t cloneRow(ARowBuilder &out, const void *row, IOutputMetaData *meta);
