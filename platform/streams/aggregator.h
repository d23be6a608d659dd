#pragma once

#include "platform/core/refcount.h"
#include "platform/core/sort.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/countedmemory.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

struct IHVundHashAggregateExtra;
struct IHVundRowAggregator;

/// Places for the totals of groups, all of one size and without children, where most are only looked at. A total
/// becomes a row when it is returned.
class TotalPlaces
{
public:
    TotalPlaces(IEngineRowAllocator &allocator, size32_t size)
        : size(size), allocator(allocator), step((size_t(size) + 7) & ~size_t(7)),
          placesOfBlock(std::clamp<size_t>(4096 / step, 1, 64))
    {
    }
    ~TotalPlaces() { free(blocks.size() * placesOfBlock); }
    TotalPlaces(const TotalPlaces &) = delete;
    TotalPlaces &operator=(const TotalPlaces &) = delete;

    byte *add()
    {
        if (next == end)
            addBlock();
        return std::exchange(next, next + step);
    }
    void free(size_t number); // of the first places: whole blocks

    const size32_t size;

private:
    void addBlock();

    IEngineRowAllocator &allocator;
    const size_t step; // places lie as rows do, at multiples of 8 bytes
    const size_t placesOfBlock;
    std::vector<const byte **> blocks; // of row memory
    byte *next = nullptr, *end = nullptr;
    size_t numFreed = 0;
};

/// The row of one group while it grows.
class AggregateRowBuilder final : public RtlDynamicRowBuilder
{
public:
    explicit AggregateRowBuilder(IEngineRowAllocator *allocator, TotalPlaces *places = nullptr) // null: makes rows
        : RtlDynamicRowBuilder(allocator), places(places)
    {
    }
    ~AggregateRowBuilder();

    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    unsigned size() const { return rowSize; }
    void setSize(unsigned size) { rowSize = size; }
    const void *queryRow() const { return self; }
    void begin() // empty before
    {
        if (places)
            resume({places->add(), 0, places->size});
    }
    const void *finishRow(); // the reference passes to the caller; empty afterwards

    struct Parked // without a builder around it
    {
        byte *row = nullptr;
        size32_t size = 0, room = 0;
    };
    Parked park() { return {std::exchange(self, nullptr), std::exchange(rowSize, 0), known}; }
    void resume(const Parked &parked) // empty before
    {
        self = parked.row;
        rowSize = parked.size;
        known = parked.room;
    }

private:
    TotalPlaces *places;
    unsigned rowSize = 0; // 0: nothing in it yet
};

/// Aggregates by key. Groups come out in the order of their first rows.
class RowAggregator
{
public:
    RowAggregator(IHVundHashAggregateExtra &keys, IHVundRowAggregator &helper);
    ~RowAggregator() { reset(); }
    RowAggregator(const RowAggregator &) = delete;
    RowAggregator &operator=(const RowAggregator &) = delete;

    /// The allocator is borrowed. `mostAreDropped`: nextRowBefore will pass over most groups.
    void start(IEngineRowAllocator *allocator, ICodeContext *context, unsigned activityId, bool mostAreDropped = false);
    AggregateRowBuilder &addRow(const void *row);           // takes no reference; answers the group until the next call
    AggregateRowBuilder &mergeElement(const void *partial); // the row of a group of another aggregator
    [[nodiscard]] const void *nextRow();                    // of the next group, the caller's; null at the end
    [[nodiscard]] const void *nextRowBefore(const void *last, const ICompare &order); // passes over the others
    size_t numPassed() const { return next; }                                         // groups
    void reset();                                                                     // ready for start; at any time

private:
    struct Slot
    {
        uint32_t group; // counted from 1; 0: free
        uint32_t hash;
    };
    template <class Matches> Slot &findSlot(unsigned hash, Matches matches);
    template <class Fill> AggregateRowBuilder &addGroup(Slot &slot, unsigned hash, Fill fill);
    const void *rowOf(size_t group) const { return group == open ? builder->queryRow() : groups[group].row; }
    AggregateRowBuilder &openGroup(size_t group);
    void closeGroup();
    void dropOpen();
    void widen(size_t number);

    static constexpr size_t none = SIZE_MAX;
    IHVundHashAggregateExtra &keys;
    IHVundRowAggregator &helper;
    IHash *rowHash = nullptr; // from the start on
    ICompare *rowCompare = nullptr;
    CountedVector<AggregateRowBuilder::Parked> groups; // without the row of the open one and those that were returned
    std::optional<TotalPlaces> places;
    std::optional<AggregateRowBuilder> builder; // of the open group
    size_t open = none, next = 0;
    bool isRepeated = false; // the open group had two rows one behind the other: so will others where keys are sorted
    CountedVector<uint32_t> hashes; // of all groups
    CountedTable<Slot> slots;       // a power of two, at most half of them taken
};

/// Copies a row; its child rows are linked. Answers the size.
size32_t cloneRow(ARowBuilder &out, const void *row, IOutputMetaData *meta);
