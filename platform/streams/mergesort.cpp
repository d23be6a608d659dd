#include "platform/streams/sortalgorithm.h"
#include "platform/threads/parallel.h"

#include <algorithm>
#include <cstring>
#include <memory>

static constexpr size_t shortRun = 8;

static void insertionSort(void **rows, size_t n, const ICompare &compare)
{
    for (size_t i = 1; i < n; ++i) {
        void *row = rows[i];
        size_t place = i;
        while (place && compare.docompare(rows[place - 1], row) > 0)
            --place;
        memmove(rows + place + 1, rows + place, (i - place) * sizeof(*rows));
        rows[place] = row;
    }
}

/// Two sorted runs that lie side by side become one.
static void mergeInPlace(void **rows, size_t leftLength, size_t n, const ICompare &compare, void **scratch)
{
    if (compare.docompare(rows[leftLength - 1], rows[leftLength]) <= 0)
        return;
    memcpy(scratch, rows, leftLength * sizeof(*rows));
    struct Merge
    {
        ~Merge() { memcpy(out, left, (leftEnd - left) * sizeof(*out)); } // the gap is as long as what is left of it
        void **out, **left, **leftEnd;
    } merge{rows, scratch, scratch + leftLength};
    for (void **right = rows + leftLength, **end = rows + n; merge.left < merge.leftEnd && right < end;)
        *merge.out++ = compare.docompare(*merge.left, *right) <= 0 ? *merge.left++ : *right++;
}

void msortvecstableinplace(void **rows, size_t n, const ICompare &compare, void **scratch)
{
    if (n <= shortRun) {
        insertionSort(rows, n, compare);
        return;
    }
    size_t half = n / 2;
    msortvecstableinplace(rows, half, compare, scratch);
    msortvecstableinplace(rows + half, n - half, compare, scratch);
    mergeInPlace(rows, half, n, compare, scratch);
}

// ---- On several threads ----------------------------------------------------------------------------------------

namespace {

/// Sorts parts side by side, then merges neighbours, round by round, from one array into the other. Each merge is cut
/// into pieces of equal length, so that all threads have work in every round.
class ParallelSort : private CAsyncFor
{
public:
    ParallelSort(void **rows, size_t n, const ICompare &compare, bool isStable, unsigned threads)
        : rows(rows), n(n), compare(compare), isStable(isStable), threads(threads)
    {
    }

    void sort()
    {
        // Only whole results come back into the array: a compare that throws loses no row.
        std::unique_ptr<void *[]> work(new void *[n]), other(new void *[n]);
        memcpy(work.get(), rows, n * sizeof(*rows));
        from = work.get();
        to = other.get();
        parts = 1;
        while (parts * 2 <= threads)
            parts *= 2;
        merging = false;
        For(parts, threads);
        merging = true;
        for (runs = parts; runs > 1; runs /= 2) {
            For(parts, threads);
            std::swap(from, to);
        }
        memcpy(rows, from, n * sizeof(*rows));
    }

private:
    size_t boundary(size_t part, size_t of) const { return size_t((unsigned __int128)n * part / of); }

    void Do(unsigned part) override
    {
        if (merging) {
            mergePiece(part);
            return;
        }
        size_t start = boundary(part, parts), length = boundary(part + 1, parts) - start;
        if (isStable)
            msortvecstableinplace(from + start, length, compare, to + start);
        else
            qsortvec(from + start, length, compare);
    }

    void mergePiece(size_t part)
    {
        size_t pieces = parts / (runs / 2), pair = part / pieces, piece = part % pieces;
        size_t start = boundary(pair * 2, runs), middle = boundary(pair * 2 + 1, runs),
               end = boundary(pair * 2 + 2, runs);
        size_t first = (end - start) * piece / pieces, last = (end - start) * (piece + 1) / pieces;
        void **left = from + start, **right = from + middle;
        size_t leftLength = middle - start, rightLength = end - middle;
        size_t l = splitAt(first, left, leftLength, right, rightLength), r = first - l;
        size_t leftEnd = splitAt(last, left, leftLength, right, rightLength), rightEnd = last - leftEnd;
        for (void **out = to + start + first; l < leftEnd || r < rightEnd;) {
            bool takeLeft = r == rightEnd || (l < leftEnd && compare.docompare(left[l], right[r]) <= 0);
            *out++ = takeLeft ? left[l++] : right[r++];
        }
    }

    /// How many of the first `count` merged rows come from the left run.
    size_t splitAt(size_t count, void **left, size_t leftLength, void **right, size_t rightLength) const
    {
        size_t low = count > rightLength ? count - rightLength : 0, high = std::min(count, leftLength);
        while (low < high) {
            size_t l = (low + high) / 2;
            if (compare.docompare(left[l], right[count - l - 1]) <= 0)
                low = l + 1;
            else
                high = l;
        }
        return low;
    }

    void **const rows;
    const size_t n;
    const ICompare &compare;
    const bool isStable;
    const unsigned threads;
    void **from = nullptr, **to = nullptr;
    size_t parts = 0, runs = 0;
    bool merging = false;
};

} // namespace

void sortInParallel(void **rows, size_t n, const ICompare &compare, bool isStable, unsigned maxThreads)
{
    ParallelSort(rows, n, compare, isStable, std::max(maxThreads, 1u)).sort();
}
