#pragma once

#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"

#include <memory>
#include <span>
#include <vector>

struct IEngineRowAllocator;
struct IHVundHashJoinArg;

/// Rows of a lookup table that stand side by side. They stay the table's.
using FoundRows = std::span<const void *const>;

/// The right rows of a lookup join by their keys: open addressing, one slot in four free.
class LookupTable
{
public:
    explicit LookupTable(IHVundHashJoinArg &helper);
    virtual ~LookupTable() = default;
    /// The first rows of the key. None: there are no others either.
    virtual FoundRows find(const void *left) = 0;
    /// Goes on from the last `find`, for the same left row.
    virtual FoundRows findNext(const void *left) = 0;

protected:
    void setSize(uint64_t entries) { size = 4 * entries / 3 + 1; }
    uint64_t following(uint64_t slot) const
    {
        checkStep(); // poor hashes make long ways
        return slot + 1 == size ? 0 : slot + 1;
    }
    bool sameRight(const void *left, const void *right) const { return rightCompare->docompare(left, right) == 0; }
    bool sameKey(const void *left, const void *right) const { return leftRightCompare->docompare(left, right) == 0; }

    const ICompare *const leftRightCompare;
    const ICompare *const rightCompare;
    const IHash *const leftHash;
    const IHash *const rightHash;
    uint64_t size = 0; // slots
};

/// The first row of each key. These take the rows over, and the allocator counts their memory.
std::unique_ptr<LookupTable> createDedupLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                    IEngineRowAllocator &allocator);
/// Every row in a slot of its own.
std::unique_ptr<LookupTable> createFewLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                  IEngineRowAllocator &allocator);
/// Every row, from an array in the order of the right compare; a slot for each key.
std::unique_ptr<LookupTable> createManyLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                   IEngineRowAllocator &allocator);
