#pragma once

#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"

#include <memory>
#include <vector>

struct IHVundHashJoinArg;

/// The right rows of a lookup join by their keys: open addressing, one slot in four free. Rows that are found stay the
/// table's. `next` goes on from the last `find`, for the same left row.
class LookupTable
{
public:
    explicit LookupTable(IHVundHashJoinArg &helper);
    virtual ~LookupTable() = default;
    virtual const void *find(const void *left) = 0;
    const void *next(const void *left) { return ahead != aheadEnd ? *ahead++ : findNext(left); }

protected:
    virtual const void *findNext(const void *left) = 0; // behind those that are side by side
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
    const void *const *ahead = nullptr, *const *aheadEnd =
                                            nullptr; // the next rows of the key, where they are side by side
};

/// The first row of each key. These take the rows over.
std::unique_ptr<LookupTable> createDedupLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper);
/// Every row in a slot of its own.
std::unique_ptr<LookupTable> createFewLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper);
/// Every row, from an array in the order of the right compare; a slot for each key.
std::unique_ptr<LookupTable> createManyLookupTable(quirnmem::RowArray &rows, IHVundHashJoinArg &helper);
