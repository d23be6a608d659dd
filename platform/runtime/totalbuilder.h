#pragma once

#include "platform/runtime/rowbuilder.h"

#include <algorithm>
#include <utility>
#include <vector>

class RtlTotals;

/// Keeps the totals of groups while they grow. All have one size and no child rows. A total becomes a row only when it
/// is returned, because most are only looked at.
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
    void free(size_t number); // releases the first `number` places, in whole blocks

    const size32_t size;

private:
    void addBlock();

    IEngineRowAllocator &allocator;
    const size_t step; // places are aligned like rows, to 8 bytes
    const size_t placesOfBlock;
    std::vector<const byte **> blocks; // each is in row memory
    byte *next = nullptr, *end = nullptr;
    size_t numFreed = 0;
};

/// Builds the row of one group while the group grows. Nobody reads quotients in it before `complete`, so RtlTotals
/// computes them once for each group and not after each row.
class AggregateRowBuilder final : public RtlDynamicRowBuilder
{
public:
    /// Without `places` it makes rows.
    explicit AggregateRowBuilder(IEngineRowAllocator *allocator, TotalPlaces *places = nullptr)
        : RtlDynamicRowBuilder(allocator), places(places)
    {
    }
    ~AggregateRowBuilder() { drop(); }

    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    unsigned size() const { return rowSize; }
    void setSize(unsigned size) { rowSize = size; }
    const void *queryRow() const { return self; }
    void begin() // the builder has to be empty
    {
        if (places)
            resume({places->add(), 0, places->size});
    }
    const void *finishRow(); // the caller gets the reference, and the builder is empty afterwards
    void drop();             // drops the row and its contents

    void divideLater(const RtlTotals &totals) { undivided = &totals; }
    bool isCompletedLater() const { return undivided; }
    void complete();

    struct Parked // a row that is kept without its builder
    {
        byte *row = nullptr;
        size32_t size = 0, room = 0;
    };
    Parked park() { return {std::exchange(self, nullptr), std::exchange(rowSize, 0), known}; }
    void resume(const Parked &parked) // the builder has to be empty
    {
        self = parked.row;
        rowSize = parked.size;
        known = parked.room;
    }

private:
    TotalPlaces *places;
    unsigned rowSize = 0;                 // 0: the row is still empty
    const RtlTotals *undivided = nullptr; // computes the quotients of all groups; null: there are none
};
