/*
 * Checks how rows are placed, counted, ended and released, from single rows to pools, variable
 * rows and RowArray. A row starts with one reference, linkRow adds one and releaseRow takes one
 * away. The end hook runs just for rows that armEnd has marked, and Ends counts these calls. Many
 * tests finish with hasLiveRows() to prove that no reference was lost. Code 1413 reports a wrong
 * call, such as releasing something that is no live row, and 3031 a row that was changed after its
 * release.
 */
#include "platform/rowmem/rowmem.h"
#include "tests/rowmem/testlogger.h"

#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

using namespace quirnmem;

namespace {
/// Counts ended rows, and releases the child that a row begins with.
struct Ends : IRowEnd
{
    // The row must begin with a pointer that is null or owns a reference. Releasing it may end the
    // child too, so one release can run down a whole chain.
    void endRow(void *row) override
    {
        ended++;
        releaseRow(*static_cast<const void **>(row));
    }
    std::atomic<int> ended{0};
};
} // namespace

TEST(Rows, HaveTheirOwnPlaceOfAnySize)
{
    size_t heapBefore = getHeapAllocated();
    {
        Owned<IRowManager> manager(createRowManager());
        std::vector<std::pair<char *, size_t>> rows;
        size_t sizes[] = {0, 1, 8, 9, 24, 247, 248, 249, 505, 4088, 4089, 32760, 32761, 65528, 65529, 3000000};
        for (int round = 0; round < 40; round++) {
            for (size_t size : sizes) {
                auto *row = static_cast<char *>(manager->allocate(size, 1));
                EXPECT_EQ(reinterpret_cast<uintptr_t>(row) % 8, 0u);
                size_t capacity = HeapletBase::capacity(row);
                EXPECT_GE(capacity, size);
                if (size > 100 && size < 32760) {
                    EXPECT_LE(capacity, size * 3 / 2) << size;
                }
                // Fills the whole capacity and not just the requested size, so that rows that
                // overlap would spoil each other's first or last byte.
                memset(row, int(rows.size()), capacity);
                rows.emplace_back(row, capacity);
            }
        }
        EXPECT_GE(manager->getMemoryUsage(), 40u * 3000000);
        for (size_t i = 0; i < rows.size(); i++) {
            auto [row, capacity] = rows[i];
            EXPECT_EQ(row[0], char(i));
            EXPECT_EQ(row[capacity - 1], char(i));
            releaseRow(row);
        }
        // This call also trims, so the usage is read after it.
        EXPECT_FALSE(manager->hasLiveRows());
        EXPECT_EQ(manager->getMemoryUsage(), 0u);
        EXPECT_GE(manager->getPeakUsage(), 40u * 3000000);
    }
    EXPECT_EQ(getHeapAllocated(), heapBefore);
}

TEST(Rows, EverySizeFitsItsPlaceWithLittleWaste)
{
    Owned<IRowManager> manager(createRowManager());
    for (size_t size = 0; size <= 33000; size++) {
        OwnedRow row(manager->allocate(size, 1));
        size_t capacity = HeapletBase::capacity(row.get());
        ASSERT_GE(capacity, size);
        if (size <= 32760) {
            // Size 0 may take up to 16 bytes and size 100 up to 166. ASSERT ends the test at the
            // first bad size instead of reporting thousands.
            ASSERT_LE(capacity, size + 16 + size / 2) << size;
        }
    }
}

TEST(Rows, CountTheirReferences)
{
    Owned<IRowManager> manager(createRowManager());
    void *row = manager->allocate(16, 1);
    EXPECT_FALSE(HeapletBase::isShared(row));
    linkRow(row);
    EXPECT_TRUE(HeapletBase::isShared(row));
    // With two references the first call drops one and gives false. The second gives true and
    // leaves the last reference to the caller, who still has to release the row.
    EXPECT_FALSE(HeapletBase::dropIsLast(row));
    EXPECT_TRUE(HeapletBase::dropIsLast(row));
    releaseRow(row);
    EXPECT_EQ(codeOf([&] { releaseRow(row); }), 1413);
    int onTheStack[4];
    EXPECT_EQ(codeOf([&] { releaseRow(onTheStack); }), 1413);
    linkRow(nullptr);
    releaseRow(nullptr);
    EXPECT_FALSE(HeapletBase::dropIsLast(nullptr));
}

TEST(Rows, EndHookRunsOnceForFinishedRowsAlone)
{
    Ends ends;
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(24, 1, QHFnone, &ends));
    const void *parent = nullptr;
    for (int i = 0; i < 3; i++) {
        // Each row takes over the reference to the one before, so three rows form a chain with one
        // owner. The pointer is written before armEnd, because the hook will read it.
        auto **row = static_cast<const void **>(pool->allocate());
        *row = parent;
        HeapletBase::armEnd(row);
        parent = row;
    }
    releaseRow(pool->allocate()); // never finished: its content means nothing
    // With a second link the first release ends nothing. The next one ends the outer row, and
    // through its hook the two below it.
    linkRow(parent);
    releaseRow(parent);
    EXPECT_EQ(ends.ended, 0);
    releaseRow(parent);
    EXPECT_EQ(ends.ended, 3);
    EXPECT_FALSE(manager->hasLiveRows());
}

TEST(Rows, MayBeReleasedAfterTheirRun)
{
    Ends ends;
    unsigned heapBefore = getHeapAllocated();
    for (int round = 0; round < 3; round++) {
        std::vector<const void *> late;
        Linked<IRowManager> heldLonger;
        TestLogger logger;
        {
            RunMemory manager = createRowManager(0, nullptr, logger);
            Owned<IRowPool> pool(manager->createPool(100, 7, QHFnone, &ends));
            for (int i = 0; i < 20000; i++) {
                void *row = pool->allocate();
                HeapletBase::armEnd(row);
                late.push_back(row);
            }
            late.push_back(manager->allocate(200000, 8));
            // Holds the manager beyond the end of its run. The report must come when the run ends,
            // and the memory must go back with the rows, not with this link.
            heldLonger.set(manager.get());
        }
        // A row of 100 bytes takes 112 here, and 20000 of them take 2240000.
        EXPECT_EQ(logger.take(), "Activity 7: 20000 rows of 2240000 bytes not released\n"
                                 "Activity 8: 1 rows of 262144 bytes not released\n");
        EXPECT_GT(getHeapAllocated(), heapBefore);
        std::vector<std::thread> threads;
        for (size_t t = 0; t < 4; t++)
            threads.emplace_back([&, t] {
                // Thread t takes the places t, t + 4, t + 8 and so on, so each row is released
                // once.
                for (size_t i = t; i < late.size(); i += 4)
                    releaseRow(late[i]);
            });
        for (auto &thread : threads)
            thread.join();
        EXPECT_EQ(getHeapAllocated(), heapBefore);
    }
    // The rows were armed, but the hook must not run once the run is over. Their first bytes were
    // never written, so it would read a meaningless pointer.
    EXPECT_EQ(ends.ended, 0);
}

TEST(Rows, PassBetweenThreadsIntact)
{
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(40, 1, QHFnone));
    static std::atomic<uint64_t *> exchange[512];
    std::atomic<bool> damaged{false};
    std::vector<std::thread> threads;
    for (uint64_t t = 1; t <= 8; t++)
        threads.emplace_back([&, t] {
            uint64_t x = t * 7919;
            for (int i = 0; i < 30000; i++) {
                // This generator would stay at zero for ever, which is why the threads count from
                // 1.
                x ^= x << 13, x ^= x >> 7, x ^= x << 17;
                auto *row = static_cast<uint64_t *>(pool->allocate());
                // The first and the last of the five words belong together, so a row that is given
                // out twice or reused too early shows up as a mismatch.
                row[0] = x;
                row[4] = ~x;
                // The link has to come before the exchange: afterwards another thread may release
                // the row at any moment. Odd values thus make two threads drop references to one
                // row.
                if (x & 1)
                    linkRow(row);
                // Release order publishes the two words with the pointer, and acquire order makes
                // those of the received row visible.
                uint64_t *other = exchange[x % 512].exchange(row, std::memory_order_acq_rel);
                if (x & 1)
                    releaseRow(row);
                if (other)
                    damaged = damaged || other[0] != ~other[4];
                releaseRow(other);
                if (i % 5000 == 0)
                    (void)manager->hasLiveRows(); // trims and looks at all rows
            }
        });
    for (auto &thread : threads)
        thread.join();
    for (auto &slot : exchange)
        releaseRow(slot.exchange(nullptr));
    EXPECT_FALSE(damaged);
    EXPECT_FALSE(manager->hasLiveRows());
}

TEST(Rows, ChangedAfterTheirReleaseAreNoticed)
{
    TestLogger logger;
    RunMemory manager = createRowManager(0, nullptr, logger, nullptr, true);
    Owned<IRowPool> pool(manager->createPool(40, 1, QHFnone));
    auto use = [&] {
        for (int i = 0; i < 5000; i++) {
            auto *row = static_cast<char *>(pool->allocate());
            memset(row, 1, 40);
            releaseRow(row);
        }
    };
    // Proper use must pass with the checks on, so that the error below can only come from the
    // changed byte.
    EXPECT_EQ(codeOf(use), 0);
    auto *row = static_cast<char *>(pool->allocate());
    releaseRow(row);
    row[20] = 7;
    // The change is noticed by later use of the pool and not at the write, so the test allocates
    // many rows.
    EXPECT_EQ(codeOf(use), 3031);
}

TEST(VariableRows, GrowAndShrinkWithTheirContent)
{
    Ends ends;
    Owned<IRowManager> manager(createRowManager());
    Owned<IVariableRowPool> pool(manager->createVariablePool(10, 1, QHFnone, &ends));
    for (size32_t size : {5u, 300u, 5000u, 40000u, 1000000u}) {
        size32_t capacity = 0, moves = 0;
        auto *row = static_cast<char *>(pool->allocate(10, capacity));
        for (size32_t used = 0; used < size; used++) {
            if (used == capacity) {
                size32_t before = capacity;
                row = static_cast<char *>(pool->grow(row, used, used + 1, capacity));
                // Growing by half at least keeps the moves few: from 10 to 1000000 bytes takes at
                // most 29 steps.
                EXPECT_GE(capacity, before + before / 2);
                moves++;
            }
            row[used] = char(used);
        }
        EXPECT_LE(moves, 30u);
        row = static_cast<char *>(pool->finish(row, size));
        // The second term leaves room for short rows: 933 bytes for a size of 300, but nothing
        // extra for 1000000.
        EXPECT_LT(HeapletBase::capacity(row), 2 * size + 100000 / size);
        for (size32_t i = 0; i < size; i++)
            ASSERT_EQ(row[i], char(i));
        releaseRow(row);
    }
    EXPECT_FALSE(manager->hasLiveRows());
    EXPECT_EQ(ends.ended, 0);
}

TEST(RowPool, FreesAllItsRowsAtOnce)
{
    Ends ends;
    Owned<IRowManager> manager(createRowManager());
    OwnedRow other(manager->allocate(40, 1));
    for (int round = 0; round < 3; round++) {
        ends.ended = 0;
        Owned<IVariableRowPool> pool(manager->createVariablePool(40, 2, QHFunique, &ends));
        const void *before = nullptr;
        for (int i = 0; i < 5000; i++) {
            size32_t capacity;
            auto **row = static_cast<const void **>(pool->allocate(i % 100 ? 40 : 50000, capacity));
            *row = i % 2 ? before : nullptr; // some are held by others
            if (!(i % 2))
                before = row;
            HeapletBase::armEnd(row);
        }
        memsize_t with = manager->getMemoryUsage();
        pool->freeAll();
        EXPECT_EQ(ends.ended, 5000);
        // The usage does not drop to zero, as the row "other" is not from this pool and stays.
        EXPECT_LT(manager->getMemoryUsage(), with / 10);
        releaseRow(pool->allocate()); // goes on
    }
    Owned<IRowPool> shared(manager->createPool(40, 2, QHFnone));
    // Freeing all at once needs a pool created with QHFunique.
    EXPECT_EQ(codeOf([&] { shared->freeAll(); }), 1413);
}

TEST(RowPool, CountsWhatItDoes)
{
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(1000, 1, QHFnone));
    std::vector<const void *> rows;
    for (int i = 0; i < 640; i++)
        rows.push_back(pool->allocate());
    releaseRows(rows.size(), rows.data());
    CRuntimeStatisticCollection statistics(allStatistics);
    pool->gatherStats(statistics);
    EXPECT_EQ(statistics.get(StNumAllocations), 640u);
    // 640 rows in 10 scans: one scan serves 64 allocations.
    EXPECT_EQ(statistics.get(StNumAllocationScans), 10u);
    EXPECT_EQ(statistics.get(StSizeMaxRowSize), 1000u);
}

TEST(RowArray, OwnsItsRowsAndCountsItsStorage)
{
    Owned<IRowManager> manager(createRowManager());
    {
        RowArray rows(manager.get(), 3);
        std::vector<const void *> expected;
        for (int i = 0; i < 100000; i++) {
            const void *row = i % 10 ? manager->allocate(8, 1) : nullptr;
            rows.append(row);
            expected.push_back(row);
            if (i % 3 == 0) {
                // The first row is taken at every third step, so at i = 3k the array begins with
                // row k. After 100000 steps 33334 are gone and 66666 left.
                EXPECT_EQ(rows.item(0), expected[size_t(i) / 3]);
                releaseRow(rows.takeFirst());
            }
        }
        EXPECT_EQ(rows.length(), 66666u);
        EXPECT_EQ(rows.item(66665), expected.back());
        // Detaching hands the row to the caller and leaves null in its place, so the length stays
        // as it is.
        releaseRow(rows.detachItem(5));
        EXPECT_EQ(rows.item(5), nullptr);
        rows.removeFirst(1000);
        EXPECT_EQ(rows.length(), 65666u);
        EXPECT_EQ(codeOf([&] { rows.item(65666); }), 1413);
        RowArray other;
        // The storage moves along with the rows and still counts for the manager.
        other.swap(rows);
        EXPECT_EQ(rows.length(), 0u);
        EXPECT_GT(manager->getMemoryUsage(), 65666u * 8);
        other.clear();
        EXPECT_FALSE(manager->hasLiveRows());
        other.append(manager->allocate(8, 1));

        RowArray alone; // counts for the owner of its first row
        while (alone.length() < 100000)
            alone.append(manager->allocate(8, 1));
        // For each row 16 bytes for its place and 8 for its pointer in the array.
        EXPECT_GT(manager->getMemoryUsage(), 100000u * (16 + 8));
    }
    EXPECT_FALSE(manager->hasLiveRows());
}
