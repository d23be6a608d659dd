#include "platform/core/mergesort.h"
#include "platform/core/runscope.h"
#include "platform/runtime/order.h"
#include "platform/streams/countedmemory.h"
#include "platform/streams/sortalgorithm.h"
#include "platform/threads/parallel.h"

#include <algorithm>

namespace {

constexpr size_t manyRows = 10000; // for fewer rows, the working memory need not be counted

/// Sorts rows by calling the compare for each pair.
class RowOrder
{
public:
    using Row = void *;

    explicit RowOrder(const ICompare &compare) : compare(compare) {}
    Row from(void *row) const { return row; }
    static void *rowOf(Row row) { return row; }
    void sort(Row *rows, size_t n) const { qsortvec(rows, n, compare); }
    bool isInOrder(Row left, Row right) const { return compare.docompare(left, right) <= 0; }

private:
    const ICompare &compare;
};

/// Sorts rows together with the first bytes of their keys. These decide most comparisons without reading the rows,
/// which are far away in memory.
class HeadOrder
{
public:
    struct Row
    {
        uint64_t head;
        void *row;
    };

    explicit HeadOrder(const RtlFieldOrder &order) : order(order), headsWhole(order.areHeadsWhole()) {}
    Row from(void *row) const { return {order.headOf(row), row}; }
    static void *rowOf(const Row &row) { return row.row; }
    void sort(Row *rows, size_t n) const
    {
        std::stable_sort(rows, rows + n, [this](const Row &left, const Row &right) {
            checkStep();
            return isBefore(left, right);
        });
    }
    bool isInOrder(const Row &left, const Row &right) const { return !isBefore(right, left); }

private:
    bool isBefore(const Row &left, const Row &right) const
    {
        if (left.head != right.head)
            return left.head < right.head;
        return !headsWhole && order.docompare(left.row, right.row) < 0;
    }

    const RtlFieldOrder &order;
    const bool headsWhole;
};

/// Sorts parts in parallel, then merges neighbouring parts, round by round, from one array into the other. Each merge
/// is cut into pieces of equal length, so that all threads have work in every round. If a compare throws, the caller's
/// rows are unchanged.
template <class Order> class ParallelSort : private CAsyncFor
{
public:
    ParallelSort(void **rows, size_t n, Order order, unsigned threads, bool isCounted)
        : rows(rows), n(n), order(order), threads(threads), isCounted(isCounted)
    {
    }

    void sort()
    {
        const void *const owned = isCounted ? rows[0] : nullptr;
        CountedScratch<Row> one(n, owned), other;
        if (threads > 1)
            other = CountedScratch<Row>(n, owned);
        else if (isCounted && n > manyRows) // what the sort of a part allocates by itself has to be counted, too
            other = CountedScratch<Row>(n / 2, owned);
        from = one.get();
        to = other.get();
        while (parts * 2 <= threads)
            parts *= 2;
        For(parts, threads);
        for (numSorted = parts; numSorted > 1; numSorted /= 2) {
            For(parts, threads);
            std::swap(from, to);
        }
        std::transform(from, from + n, rows, Order::rowOf);
    }

private:
    using Row = typename Order::Row;

    size_t boundary(size_t part, size_t of) const { return size_t((unsigned __int128)n * part / of); }

    void Do(unsigned part) override
    {
        if (numSorted)
            mergePiece(part);
        else
            sortPart(boundary(part, parts), boundary(part + 1, parts));
    }

    void sortPart(size_t start, size_t end)
    {
        for (size_t i = start; i < end; ++i) {
            checkStep();
            from[i] = order.from(rows[i]);
        }
        order.sort(from + start, end - start);
    }

    void mergePiece(size_t part)
    {
        size_t pieces = parts / (numSorted / 2), pair = part / pieces, piece = part % pieces;
        size_t start = boundary(pair * 2, numSorted), middle = boundary(pair * 2 + 1, numSorted),
               end = boundary(pair * 2 + 2, numSorted);
        size_t first = (end - start) * piece / pieces, last = (end - start) * (piece + 1) / pieces;
        Row *left = from + start, *right = from + middle;
        size_t leftLength = middle - start, rightLength = end - middle;
        size_t l = splitAt(first, left, leftLength, right, rightLength), r = first - l;
        size_t leftEnd = splitAt(last, left, leftLength, right, rightLength), rightEnd = last - leftEnd;
        Row *out = to + start + first;
        auto takeNext = [&] {
            // Without a branch, because no processor could predict it.
            size_t fromLeft = order.isInOrder(left[l], right[r]);
            *out++ = *(fromLeft ? left + l : right + r);
            l += fromLeft;
            r += 1 - fromLeft;
        };
        for (size_t sure; (sure = std::min(leftEnd - l, rightEnd - r)) > ahead;) {
            checkStep();
            for (sure = std::min(sure - ahead, stepSize); sure; --sure) {
                __builtin_prefetch(Order::rowOf(left[l + ahead]));
                __builtin_prefetch(Order::rowOf(right[r + ahead]));
                takeNext();
            }
        }
        while (l < leftEnd && r < rightEnd) {
            checkStep();
            takeNext();
        }
        out = std::copy(left + l, left + leftEnd, out);
        std::copy(right + r, right + rightEnd, out);
    }

    /// Returns how many of the first `count` merged rows come from the left part.
    size_t splitAt(size_t count, Row *left, size_t leftLength, Row *right, size_t rightLength) const
    {
        size_t low = count > rightLength ? count - rightLength : 0, high = std::min(count, leftLength);
        while (low < high) {
            size_t l = (low + high) / 2;
            if (order.isInOrder(left[l], right[count - l - 1]))
                low = l + 1;
            else
                high = l;
        }
        return low;
    }

    static constexpr size_t ahead = 4;     // how many rows ahead to load into the cache
    static constexpr size_t stepSize = 64; // in rows, because a compare may take long

    void **const rows;
    const size_t n;
    const Order order;
    const unsigned threads;
    const bool isCounted;
    Row *from = nullptr, *to = nullptr;
    size_t parts = 1, numSorted = 0; // numSorted is 0 until all parts are sorted
};

} // namespace

void sortInParallel(void **rows, size_t n, const ICompare &compare, unsigned maxThreads, bool isCounted)
{
    constexpr size_t fewRows = 100; // fewer rows are not worth arrays of their own
    const unsigned threads = std::max(maxThreads, 1u);
    const auto *fields = n > fewRows ? dynamic_cast<const RtlFieldOrder *>(&compare) : nullptr;
    if (fields && fields->hasHeads())
        ParallelSort(rows, n, HeadOrder(*fields), threads, isCounted).sort();
    else if (threads > 1)
        ParallelSort(rows, n, RowOrder(compare), threads, isCounted).sort();
    else if (isCounted && n > manyRows)
        mergeSort(rows, n, CountedScratch<void *>(n / 2, rows[0]).get(), compare);
    else
        qsortvec(rows, n, compare);
}
