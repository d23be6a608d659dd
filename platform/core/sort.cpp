#include "platform/core/sort.h"
#include "platform/core/mergesort.h"

#include "platform/core/error.h"
#include "platform/core/runscope.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// This is a merge sort, because it needs the fewest compares. Compares are calls into the query and cost more than
// anything else. No loop relies on a compare to end it. An exception in any compare leaves all rows in the array.

namespace {

constexpr size_t shortRun = 12;
constexpr ptrdiff_t ahead = 4; // how many rows ahead to load into the cache

/// Returns how many of the sorted rows are not above `row`.
size_t upperBound(const void *row, const void *const *rows, size_t n, const ICompare &compare)
{
    size_t low = 0;
    size_t high = n;
    while (low < high) {
        size_t middle = low + (high - low) / 2;
        if (compare.docompare(row, rows[middle]) < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return low;
}

void insertionSort(void **rows, size_t n, const ICompare &compare)
{
    checkStep();
    for (size_t i = 1; i < n; ++i) {
        void *row = rows[i];
        if (compare.docompare(rows[i - 1], row) <= 0)
            continue;
        size_t to = upperBound(row, rows, i - 1, compare);
        memmove(rows + to + 1, rows + to, (i - to) * sizeof(void *));
        rows[to] = row;
    }
}

/// Merges the left part, which was moved to the scratch space, with the right part. Between the merged rows and the
/// right part there is always a gap that has exactly the size of the rows left in the scratch space. When the merge
/// ends, even by an exception, these rows move to the gap.
struct Merge
{
    void **out;
    void **left;
    void **leftEnd;

    ~Merge() { memcpy(out, left, size_t(leftEnd - left) * sizeof(void *)); }

    void run(void **right, void **rightEnd, const ICompare &compare)
    {
        // This does not branch on the answer, because no processor could predict it. In return, the processor does not
        // load the next rows early by itself, so there are prefetches.
        auto takeNext = [&] {
            size_t fromLeft = compare.docompare(*left, *right) <= 0;
            *out++ = *(fromLeft ? left : right);
            left += fromLeft;
            right += 1 - fromLeft;
        };
        constexpr ptrdiff_t stepSize = 64; // in rows, because a compare may take long
        for (ptrdiff_t sure; (sure = std::min(leftEnd - left, rightEnd - right) - ahead) > 0;) {
            checkStep();
            for (sure = std::min(sure, stepSize); sure; --sure) {
                __builtin_prefetch(left[ahead]);
                __builtin_prefetch(right[ahead]);
                takeNext();
            }
        }
        while (left != leftEnd && right != rightEnd) {
            checkStep();
            takeNext();
        }
    }
};

struct Freed
{
    void operator()(void **block) const { free(block); }
};

} // namespace

void mergeSort(void **rows, size_t n, void **scratch, const ICompare &compare)
{
    if (n <= shortRun) {
        insertionSort(rows, n, compare);
        return;
    }
    size_t half = n / 2;
    mergeSort(rows, half, scratch, compare);
    mergeSort(rows + half, n - half, scratch, compare);
    if (compare.docompare(rows[half - 1], rows[half]) <= 0)
        return;
    memcpy(scratch, rows, half * sizeof(void *));
    Merge{rows, scratch, scratch + half}.run(rows + half, rows + n, compare);
}

void qsortvec(void **rows, size_t n, const ICompare &compare)
{
    constexpr size_t onStack = 256;
    if (n / 2 <= onStack) {
        void *scratch[onStack];
        mergeSort(rows, n, scratch, compare);
        return;
    }
    std::unique_ptr<void *[], Freed> scratch(static_cast<void **>(malloc(n / 2 * sizeof(void *))));
    if (!scratch)
        throwOutOfMemory(n / 2 * sizeof(void *));
    mergeSort(rows, n, scratch.get(), compare);
}

void binary_vec_insert_stable(const void *row, const void **rows, size_t n, const ICompare &compare)
{
    size_t to = upperBound(row, rows, n, compare);
    memmove(rows + to + 1, rows + to, (n - to) * sizeof(void *));
    rows[to] = row;
}
