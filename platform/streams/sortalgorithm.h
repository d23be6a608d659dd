#pragma once

#include "platform/core/sort.h"
#include "platform/streams/streams.h"

namespace quirnmem {
class IRowManager;
class RowArray;
} // namespace quirnmem
struct ICodeContext;

/// What a query can ask for. All of them are stable merge sorts. Parallel kinds use several threads; spilling kinds
/// write rows to disk when the query's memory runs short.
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
    unusedSortAlgorithm10 = 10, // never chosen; as 2
    unusedSortAlgorithm11 = 11, // never chosen; as 3
    parallelQuickSortAlgorithm = 12,
    parallelStableQuickSortAlgorithm = 13,
    parallelTaskQuickSortAlgorithm = 14,
    parallelTaskStableQuickSortAlgorithm = 15,
    unknownSortAlgorithm = 16 // for a create function: an assertion
};

class ISortAlgorithm : public IInterface
{
public:
    virtual void takeGroup(IEngineRowStream *input) = 0; // reads up to its next null and sorts
    /// The same where only the first `most` rows in order are wanted, at least one: it may leave out the others.
    virtual void takeFirst(IEngineRowStream *input, uint64_t most) = 0;
    virtual const void *nextSorted() = 0;                 // null at the end
    virtual void reset() = 0;                             // releases what is held; ready for the next group
    virtual void handOver(quirnmem::RowArray &out) = 0;   // appends all rows in order; empty afterwards
    virtual uint64_t elapsedCycles(bool resetToZero) = 0; // spent sorting
};

/// The compare is borrowed. `context` gives the allocator for rows that come back from disk.
ISortAlgorithm *createSortAlgorithm(QuirnSortAlgorithm algorithm, ICompare *compare, quirnmem::IRowManager &rowManager,
                                    IOutputMetaData *rowFormat, ICodeContext *context, const char *spillDirectory,
                                    unsigned activityId);
ISortAlgorithm *createMergeSortAlgorithm(ICompare *compare); // in memory

/// As qsortvec, on up to so many threads. `isCounted`: the memory that it works in counts as that of the rows, which
/// may ask others to give some up.
void sortInParallel(void **rows, size_t n, const ICompare &compare, unsigned maxThreads, bool isCounted = false);
