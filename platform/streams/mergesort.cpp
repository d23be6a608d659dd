#include "platform/core/runscope.h"
#include "platform/streams/sortalgorithm.h"
#include "platform/threads/parallel.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

constexpr size_t ahead = 4; // rows on their way into the cache

/// Sorts parts side by side, then merges neighbours, round by round, from one array into the other. Each merge is cut
/// into pieces of equal length, so that all threads have work in every round.
class ParallelSort : private CAsyncFor
{
public:
    ParallelSort(void **rows, size_t n, const ICompare &compare, unsigned threads)
        : rows(rows), n(n), compare(compare), threads(threads)
    {
    }

    void sort()
    {
        std::unique_ptr<void *[]> other(new void *[n]);
        from = rows;
        to = other.get();
        // A round only reads `from`, which has every row even after a compare that throws.
        struct BringBack
        {
            ~BringBack()
            {
                if (sort.from != sort.rows)
                    memcpy(sort.rows, sort.from, sort.n * sizeof(*sort.rows));
            }
            ParallelSort &sort;
        } bringBack{*this};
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
        void **out = to + start + first;
        while (l < leftEnd && r < rightEnd) {
            checkStep();
            __builtin_prefetch(left[std::min(l + ahead, leftEnd - 1)]);
            __builtin_prefetch(right[std::min(r + ahead, rightEnd - 1)]);
            size_t fromLeft = compare.docompare(left[l], right[r]) <= 0; // no branch: nothing could predict it
            *out++ = *(fromLeft ? left + l : right + r);
            l += fromLeft;
            r += 1 - fromLeft;
        }
        out = std::copy(left + l, left + leftEnd, out);
        std::copy(right + r, right + rightEnd, out);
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
    const unsigned threads;
    void **from = nullptr, **to = nullptr;
    size_t parts = 0, runs = 0;
    bool merging = false;
};

} // namespace

void sortInParallel(void **rows, size_t n, const ICompare &compare, unsigned maxThreads)
{
    ParallelSort(rows, n, compare, std::max(maxThreads, 1u)).sort();
}
