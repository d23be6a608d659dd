#pragma once

#include "platform/core/refcount.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"

#include <deque>
#include <vector>

struct IHVundHashAggregateExtra;
struct IHVundRowAggregator;

/// The row of one group while it grows.
class AggregateRowBuilder : public RtlDynamicRowBuilder
{
public:
    explicit AggregateRowBuilder(IEngineRowAllocator *allocator) : RtlDynamicRowBuilder(allocator) {}
    ~AggregateRowBuilder();

    unsigned size() const { return rowSize; }
    void setSize(unsigned size) { rowSize = size; }
    const void *queryRow() const { return self; }
    const void *finishRow(); // the reference passes to the caller; empty afterwards

private:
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

    void start(IEngineRowAllocator *allocator, ICodeContext *context, unsigned activityId); // allocator borrowed
    AggregateRowBuilder &addRow(const void *row);           // takes no reference; answers the group
    AggregateRowBuilder &mergeElement(const void *partial); // the row of a group of another aggregator
    [[nodiscard]] const void *nextRow();                    // of the next group, the caller's; null at the end
    void reset();                                           // ready for start; at any time

private:
    struct Slot
    {
        AggregateRowBuilder *group = nullptr; // null: free
        unsigned hash = 0;
    };
    template <class Matches> Slot &findSlot(unsigned hash, Matches matches);
    template <class Fill> AggregateRowBuilder &addGroup(Slot &slot, unsigned hash, Fill fill);
    void widen();

    IHVundHashAggregateExtra &keys;
    IHVundRowAggregator &helper;
    IEngineRowAllocator *allocator = nullptr;
    std::deque<AggregateRowBuilder> groups; // that nextRow has not returned
    std::vector<Slot> slots;                // a power of two, at most half of them taken
};

/// Copies a row; its child rows are linked. Answers the size.
size32_t cloneRow(ARowBuilder &out, const void *row, IOutputMetaData *meta);

/// The format of a plain structure that is kept as a row.
template <class T> class CClassMeta : public CFixedRowMeta
{
public:
    CClassMeta() : CFixedRowMeta(sizeof(T), MDFneeddestruct) {}
    void destruct(byte *row) override { reinterpret_cast<T *>(row)->~T(); }
};
