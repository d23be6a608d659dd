#pragma once

#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"

#include <memory>
#include <span>

struct IEngineRowAllocator;
struct IHVundHashJoinArg;

/// Rows of a lookup table that are next to each other. The table owns them.
using FoundRows = std::span<const void *const>;

/// Finds the right rows of a lookup join by their keys. It uses open addressing, and a quarter of the slots is free.
class LookupTable
{
public:
    explicit LookupTable(IHVundHashJoinArg &helper);
    virtual ~LookupTable() = default;
    /// Returns the first rows with the key. If the result is empty, there are no others.
    virtual FoundRows find(const void *left) = 0;
    /// Returns more rows for the left row of the last call of `find`.
    virtual FoundRows findNext(const void *left) = 0;

protected:
    void setSize(uint64_t entries) { size = 4 * entries / 3 + 1; }
    uint64_t following(uint64_t slot) const
    {
        checkStep(); // with poor hashes, the search can take many steps
        return slot + 1 == size ? 0 : slot + 1;
    }
    bool sameRight(const void *left, const void *right) const { return rightCompare->docompare(left, right) == 0; }
    bool sameKey(const void *left, const void *right) const { return leftRightCompare->docompare(left, right) == 0; }

    const ICompare *const leftRightCompare;
    const ICompare *const rightCompare;
    const IHash *const leftHash;
    const IHash *const rightHash;
    uint64_t size = 0; // number of slots
};

/// Keeps only the first row of each key. The three functions take ownership of the rows, and the allocator counts their
/// memory.
std::unique_ptr<LookupTable> createDedupLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                    IEngineRowAllocator &allocator);
/// Keeps all rows, with one slot for each row.
std::unique_ptr<LookupTable> createFewLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                  IEngineRowAllocator &allocator);
/// Keeps all rows in an array, sorted by the right compare, with one slot for each key.
std::unique_ptr<LookupTable> createManyLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper,
                                                   IEngineRowAllocator &allocator);
