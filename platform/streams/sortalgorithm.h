#pragma once

#include "platform/core/sort.h"
#include "platform/streams/streams.h"

namespace quirnmem {
class IRowManager;
class RowArray;
} // namespace quirnmem
struct ICodeContext;

/// The sorts that a query can ask for. All of them are stable merge sorts. Parallel kinds use several threads. Spilling
/// kinds write rows to disk if the query's memory runs short.
enum QuirnSortAlgorithm
{
    heapSortAlgorithm = 0,
    insertionSortAlgorithm = 1,
    quickSortAlgorithm = 2,
    stableQuickSortAlgorithm = 3,
    spillingQuickSortAlgorithm = 4,
    stableSpillingQuickSortAlgorithm = 5,
    mergeSortAlgorithm = 6,
    spillingMergeSortAlgorithm = 7,
    parallelMergeSortAlgorithm = 8,
    spillingParallelMergeSortAlgorithm = 9,
    unusedSortAlgorithm10 = 10, // never chosen; works like 2
    unusedSortAlgorithm11 = 11, // never chosen; works like 3
    parallelQuickSortAlgorithm = 12,
    parallelStableQuickSortAlgorithm = 13,
    parallelTaskQuickSortAlgorithm = 14,
    parallelTaskStableQuickSortAlgorithm = 15,
    unknownSortAlgorithm = 16 // the create function must not be called with it
};

class ISortAlgorithm : public IInterface
{
public:
    virtual void takeGroup(IEngineRowStream *input) = 0; // reads the input up to its next null, and sorts the rows
    /// Does the same if only the first `most` rows in order are wanted, at least one. It may drop the others.
    virtual void takeFirst(IEngineRowStream *input, uint64_t most) = 0;
    virtual const void *nextSorted() = 0;                 // returns null at the end
    virtual void reset() = 0;                             // releases the rows and gets ready for the next group
    virtual void handOver(quirnmem::RowArray &out) = 0;   // appends all rows in order, and is empty afterwards
    virtual uint64_t elapsedCycles(bool resetToZero) = 0; // returns the time spent sorting
};

/// Borrows the compare. `context` provides the allocator for rows that are read back from disk.
ISortAlgorithm *createSortAlgorithm(QuirnSortAlgorithm algorithm, ICompare *compare, quirnmem::IRowManager &rowManager,
                                    IOutputMetaData *rowFormat, ICodeContext *context, const char *spillDirectory,
                                    unsigned activityId);
ISortAlgorithm *createMergeSortAlgorithm(ICompare *compare); // sorts in memory

/// Sorts like qsortvec, on up to `maxThreads` threads. If `isCounted` is set, the working memory counts towards the
/// same limit as the rows, and other objects may have to release memory for it.
void sortInParallel(void **rows, size_t n, const ICompare &compare, unsigned maxThreads, bool isCounted = false);
