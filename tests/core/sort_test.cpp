/*
 * Checks the sorting functions against std::stable_sort and against a comparison that cannot be
 * relied on. Rows carry their original position beside the key, which tells equal rows apart and
 * shows whether they kept their order. The sorts for vectors move pointers, so the rows behind
 * them have to stay in place while the result is checked.
 */
#include "platform/core/error.h"
#include "platform/core/sort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

struct Row
{
    int key;
    int order;
};

class ByKey : public ICompare
{
public:
    int docompare(const void *left, const void *right) const override
    {
        // The difference cannot overflow, since makeRows gives keys from 0 to below `keys`.
        return static_cast<const Row *>(left)->key - static_cast<const Row *>(right)->key;
    }
};

/// Answers at random, and throws after a number of calls.
class Erratic : public ICompare
{
public:
    explicit Erratic(int calls) : left(calls) {}
    int docompare(const void *, const void *) const override
    {
        // Erratic(0) throws at its first call, Erratic(7) at its eighth.
        if (left-- == 0)
            throwError(1, "no more");
        return int(random() % 3) - 1;
    }

private:
    // Mutable, like the counter, because docompare is const.
    mutable std::minstd_rand random;
    mutable int left;
};

std::vector<Row> makeRows(size_t n, int keys)
{
    // Seeded with the number of rows, so the same arguments give the same rows again.
    std::minstd_rand random(static_cast<unsigned>(n));
    std::vector<Row> rows;
    for (size_t i = 0; i < n; ++i)
        rows.push_back({int(random() % unsigned(keys)), int(i)});
    return rows;
}

// The pointers hold only as long as the vector neither grows nor goes away.
std::vector<void *> pointersTo(std::vector<Row> &rows)
{
    std::vector<void *> pointers;
    for (Row &row : rows)
        pointers.push_back(&row);
    return pointers;
}

TEST(Sort, OrdersRowsAndKeepsEqualOnesInOrder)
{
    for (size_t n : {0, 1, 2, 12, 13, 500, 514, 5000}) {
        std::vector<Row> rows = makeRows(n, 100);
        std::vector<void *> sorted = pointersTo(rows);
        qsortvec(sorted.data(), n, ByKey());
        std::stable_sort(rows.begin(), rows.end(), [](const Row &a, const Row &b) { return a.key < b.key; });
        // Needs the unsorted rows once more, as `rows` has been sorted in place and now is the
        // expected result.
        std::vector<Row> original = makeRows(n, 100);
        std::vector<void *> again = pointersTo(original);
        qsortvec(again.data(), n, ByKey());
        for (size_t i = 0; i < n; ++i)
            ASSERT_EQ(static_cast<Row *>(again[i])->order, rows[i].order) << n;
        // Moves the rows themselves, so it has to follow the check of `again`, whose pointers lead
        // to them.
        qsortarray(original.data(), n, ByKey());
        for (size_t i = 0; i < n; ++i)
            ASSERT_EQ(original[i].order, rows[i].order) << n;
    }
}

TEST(Sort, LosesNoRowToABadCompare)
{
    for (size_t n : {10, 100, 3000}) {
        std::vector<Row> rows = makeRows(n, 10);
        std::vector<void *> all = pointersTo(rows);
        for (int calls : {0, 1, 7, 50, 333, 2500, 12345, 10000000}) {
            std::vector<void *> sorted = all;
            try {
                qsortvec(sorted.data(), n, Erratic(calls));
            } catch (IException *e) {
                e->Release();
            }
            // `all` lists the rows by rising address. Sorting by address therefore gives `all`
            // back exactly if the interrupted sort left each pointer there once, none lost or
            // doubled.
            std::sort(sorted.begin(), sorted.end());
            ASSERT_EQ(sorted, all) << n << " rows, " << calls << " calls";
        }
    }
}

TEST(Sort, InsertsAfterEqualRows)
{
    std::vector<Row> rows = makeRows(200, 20);
    // Has room for all rows from the start; each call gets the number filled so far and adds one.
    std::vector<const void *> sorted(rows.size());
    for (size_t i = 0; i < rows.size(); ++i)
        binary_vec_insert_stable(&rows[i], sorted.data(), i, ByKey());
    for (size_t i = 1; i < rows.size(); ++i) {
        const Row *a = static_cast<const Row *>(sorted[i - 1]);
        const Row *b = static_cast<const Row *>(sorted[i]);
        // With 200 rows and 20 keys some keys must repeat, and those rows have to stand in the
        // order they came.
        ASSERT_TRUE(a->key < b->key || (a->key == b->key && a->order < b->order));
    }
}

} // namespace
