/*
 * Drives row managers, relievers and data blocks to the edge of their memory, and checks who is
 * refused, who waits and what is left. The error codes tell the refusals apart: 3030 comes from a
 * manager's own limit and 1412 from the process's, while 77, 99 and 7 are thrown by the tests' own
 * hooks. Sorter plays a reliever that can be busy, broken, empty or generous. The tests on
 * ProcessMemory set the process's limit before they allocate, and their rows must be gone before
 * it is set again, as that fails with 3031 while rows exist.
 */
#include "platform/rowmem/blocks.h"
#include "platform/rowmem/rowmem.h"
#include "tests/rowmem/testlogger.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace quirnmem;

static constexpr memsize_t MiB = 1 << 20;

namespace {
/// Holds rows that it gives up when asked.
struct Sorter : IMemoryReliever
{
    Sorter(IRowManager &manager, unsigned cost) : manager(manager), cost(cost) {}
    // The cost serves twice: here as the activity number of the rows, and in reliefCost() as the
    // price of asking.
    void fill(size_t rows)
    {
        for (size_t i = 0; i < rows; i++)
            held.append(manager.allocate(1000, cost));
    }
    unsigned reliefCost() const override { return cost; }
    // The order of the checks matters: a busy Sorter answers later even if it is broken, and a
    // broken one throws even if it holds nothing. Each call counts in asked, whatever the answer.
    Relief relieve() override
    {
        asked++;
        // The first test keeps the counter from passing below zero, so busyFor = 5 gives five
        // answers of later and then goes on to the checks below.
        if (busyFor && busyFor--)
            return Relief::later;
        if (isBroken)
            throwError(77, "disk full");
        if (!held.length())
            return Relief::nothing;
        held.clear();
        return Relief::given;
    }
    IRowManager &manager;
    const unsigned cost;
    RowArray held;
    // Atomic because eight threads allocate from the same manager in one test, and any of them may
    // cause the call.
    std::atomic<int> asked{0};
    int busyFor = 0;
    bool isBroken = false;
};
} // namespace

TEST(MemoryLimit, LosesNoRowOfAnArrayThatCannotGrow)
{
    Owned<IRowManager> manager(createRowManager(8 * MiB));
    OwnedRow row(manager->allocate(8, 1));
    RowArray rows(manager.get());
    // All entries are links to one row, so it is the array's storage that reaches the limit. The
    // link made for the failing append must be given back too.
    EXPECT_EQ(codeOf([&] {
                  for (;;)
                      rows.append(row.getLink());
              }),
              3030);
    rows.clear();
    // One reference is left, that of the OwnedRow. A link lost in the failed append would leave
    // the row shared.
    EXPECT_FALSE(HeapletBase::isShared(row.get()));
}

TEST(MemoryLimit, RefusesWhatPassesIt)
{
    TestLogger logger;
    RunMemory manager = createRowManager(8 * MiB, nullptr, logger);
    RowArray rows;
    EXPECT_EQ(codeOf([&] {
                  for (;;)
                      rows.append(manager->allocate(1000, 5));
              }),
              3030);
    EXPECT_NE(logger.take().find("activity 5"), std::string::npos);
    // That is more than 7,000,000 of the 8,388,608 bytes in rows alone, so little may be lost to
    // rounding and to the array.
    EXPECT_GT(rows.length(), 7000u);
    EXPECT_LE(manager->getPeakUsage(), 8 * MiB);
    rows.clear(); // now its pages are free, but of the wrong size
    EXPECT_EQ(codeOf([&] { OwnedRow row(manager->allocate(7 * MiB, 5)); }), 0);
    manager->setMemoryLimit(1); // counts as 4 MiB
    EXPECT_EQ(codeOf([&] { OwnedRow row(manager->allocate(3 * MiB, 5)); }), 0);
    EXPECT_EQ(codeOf([&] { OwnedRow row(manager->allocate(5 * MiB, 5)); }), 3030);
}

TEST(MemoryLimit, AsksForReliefCheapestFirst)
{
    Owned<IRowManager> manager(createRowManager(8 * MiB));
    Sorter dear(*manager, 9), cheap(*manager, 1);
    dear.fill(3000);
    cheap.fill(3000);
    // The dear one is added first, so the order of adding cannot be why the cheap one is asked
    // first.
    manager->addReliever(&dear);
    manager->addReliever(&cheap);
    // Both Sorters hold 3,000,000 bytes, which leaves less than 2.4 million of 8,388,608. Once the
    // cheap one has given its rows, 3,000,000 + 4,194,304 fit and the dear one need not be asked.
    OwnedRow first(manager->allocate(4 * MiB, 5));
    EXPECT_EQ(cheap.asked, 1);
    EXPECT_EQ(dear.asked, 0);
    // Now the cheap one has nothing left, and 3 MiB more do not fit beside the dear one's rows, so
    // these must go.
    OwnedRow second(manager->allocate(3 * MiB, 5));
    EXPECT_EQ(dear.held.length(), 0u);
    manager->removeReliever(&cheap);
    int before = cheap.asked;
    // The two rows hold 7 of 8 MiB and no reliever has anything to give, so the request is
    // refused. The removed one must not be asked again.
    EXPECT_EQ(codeOf([&] { OwnedRow third(manager->allocate(4 * MiB, 5)); }), 3030);
    EXPECT_EQ(cheap.asked, before);
    manager->removeReliever(&dear);
}

TEST(MemoryLimit, WaitsForAReliefThatIsBusyAndTellsWhyOneFailed)
{
    Owned<IRowManager> manager(createRowManager(8 * MiB));
    Sorter sorter(*manager, 1), broken(*manager, 2);
    sorter.fill(6000);
    sorter.busyFor = 5;
    broken.isBroken = true;
    manager->addReliever(&sorter);
    manager->addReliever(&broken);
    OwnedRow first(manager->allocate(4 * MiB, 5));
    // Five answers of later and one of given: the request has to go on asking while the reliever
    // is busy.
    EXPECT_EQ(sorter.asked, 6);
    // The first row keeps 4 MiB, so 6 MiB more cannot fit. The sorter is empty by now and the
    // broken one throws, and its code 77 must reach the caller in place of 3030.
    for (int i = 0; i < 2; i++) // the first failure does not keep the next thread waiting
        EXPECT_EQ(codeOf([&] { OwnedRow second(manager->allocate(6 * MiB, 5)); }), 77);
    manager->removeReliever(&sorter);
    manager->removeReliever(&broken);
}

TEST(MemoryLimit, ReliefServesAllThreadsThatWait)
{
    Owned<IRowManager> manager(createRowManager(16 * MiB));
    Sorter sorter(*manager, 1);
    std::atomic<int> refused{0};
    manager->addReliever(&sorter);
    for (int round = 0; round < 5; round++) {
        // The sorter takes 12 of about 16.8 million bytes and the threads want 8 million together,
        // so each round needs relief. After it, all of them fit.
        sorter.fill(12000);
        std::vector<std::thread> threads;
        for (int t = 0; t < 8; t++)
            threads.emplace_back([&] {
                RowArray rows;
                // Adds one for a thread that got any error, whatever its code.
                refused += codeOf([&] {
                               for (int i = 0; i < 1000; i++)
                                   rows.append(manager->allocate(1000, 2));
                           }) != 0;
            });
        for (auto &thread : threads)
            thread.join();
    }
    EXPECT_EQ(refused, 0);
    manager->removeReliever(&sorter);
}

TEST(MemoryLimit, StopsAThreadWhoseTimeIsOver)
{
    struct Limiter : ITimeLimiter
    {
        void checkAbort() override { throwError(99, "time is over"); }
        unsigned checkInterval() const override { return 20; }
    } limiter;
    TestLogger logger;
    RunMemory manager = createRowManager(0, &limiter, logger);
    // Each row is released at once, so memory never runs out and the loop can end only through the
    // limiter.
    EXPECT_EQ(codeOf([&] {
                  for (;;)
                      releaseRow(manager->allocate(1000, 5));
              }),
              99);
    manager->detachRun();
    // Gives a check time to come due, so that the thousand allocations below would meet it if the
    // limiter were still asked.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    EXPECT_EQ(codeOf([&] {
                  for (int i = 0; i < 1000; i++)
                      releaseRow(manager->allocate(1000, 5));
              }),
              0);
}

TEST(MemoryLimit, TracesPeaksByActivity)
{
    TestLogger logger;
    RunMemory manager = createRowManager(0, nullptr, logger);
    manager->setTracePeak(true);
    OwnedRow large(manager->allocate(2 * MiB - 8, 4));
    OwnedRow larger(manager->allocate(3 * MiB - 8, 6));
    OwnedRow small(manager->allocate(10, 5));
    OwnedRow last(manager->allocate(2 * MiB - 8, 4));
    std::string log = logger.take();
    // The total is 2 + 3 + 2 MiB for the long rows and 65536 bytes for the small one, 7405568 in
    // all. The list has the largest activity first, and it shows 2097152 bytes for activity 4, one
    // of its two rows, though the total has both.
    EXPECT_NE(log.find("New memory peak of 7405568 bytes: activity 6: 3145728 bytes in 1 rows, activity 4: 2097152"),
              std::string::npos)
        << log;
}

/// The process's limit can only be set while no rows exist.
class ProcessMemory : public testing::Test
{
protected:
    static void limit(memsize_t bytes) { setTotalMemoryLimit(false, false, false, false, bytes, 0, nullptr); }
    // Runs after the locals of the test's body are gone, and with them the rows they own, so the
    // limit can be changed again.
    void TearDown() override { limit(0); }
};

TEST_F(ProcessMemory, FullOfRowsStillTakesDataBlocks)
{
    limit(32 * MiB);
    EXPECT_EQ(getTotalMemoryLimit(), 32 * MiB);
    Owned<IRowManager> manager(createRowManager());
    RowArray rows;
    int code = 0;
    try {
        for (;;)
            rows.append(manager->allocate(5000, 1));
    } catch (IHeapFullException *e) {
        // Caught here by its type, which codeOf would not show. The handler owns the exception and
        // has to release it.
        code = e->errorCode();
        e->Release();
    }
    EXPECT_EQ(code, 1412);
    EXPECT_GE(getHeapPercentAllocated(), 95u);
    // A new limit is refused while rows are alive, even if it is higher.
    EXPECT_EQ(codeOf([] { limit(64 * MiB); }), 3031);
    std::vector<Owned<DataBlock>> blocks;
    for (int i = 0; i < 400; i++)
        blocks.emplace_back(queryDataBlocks()->allocate());
    EXPECT_EQ(getDataBuffersActive(), 400u);
    // At the end of memory tryAllocate returns null where allocate throws 1412.
    while (DataBlock *block = queryDataBlocks()->tryAllocate())
        blocks.emplace_back(block);
    EXPECT_EQ(codeOf([] { queryDataBlocks()->allocate(); }), 1412);
}

TEST_F(ProcessMemory, AShortRunWaitsForALongOneToEnd)
{
    limit(32 * MiB);
    Owned<IRowManager> longRun(createRowManager()), shortRun(createRowManager());
    RowArray rows;
    EXPECT_EQ(codeOf([&] {
                  for (;;)
                      rows.append(longRun->allocate(5000, 1));
              }),
              1412);
    // Frees the rows before their manager. The main thread leaves both alone until join(), and
    // uses only the short run meanwhile.
    std::thread end([&] {
        sleepMs(50);
        rows.clear();
        longRun.clear();
    });
    // The process is still full here, so a code of 0 means that the call waited for the other
    // thread instead of failing.
    EXPECT_EQ(codeOf([&] { releaseRow(shortRun->allocate(5000, 1)); }), 0);
    end.join();
}

/// A request that stands in line for row memory.
struct Request : ITimeLimiter
{
    // The run is null at first, because the manager takes its limiter when it is created and can
    // be stored here only afterwards.
    void checkAbort() override
    {
        if (run && run->mustGiveWay())
            throwError(7, "gave way");
    }
    unsigned checkInterval() const override { return 1; }
    uint64_t cameAt() const override { return place; }
    // Place 3 alone may not start over. In the crowd below it is one of the four requests among
    // the first twelve that want just 100 rows.
    bool mayStartOver() const override { return place != 3; }

    const uint64_t place;
    IRowManager *run = nullptr;
    explicit Request(uint64_t place) : place(place) {}
};

/// Each of them fits alone. Most pairs of the large ones do not fit together, nor does one of them beside all small
/// ones.
TEST_F(ProcessMemory, IsEnoughForAllOfACrowd)
{
    limit(64 * MiB);
    TestLogger logger;
    std::vector<std::thread> requests;
    std::atomic<unsigned> timesGivenWay{0};
    for (unsigned i = 1; i <= 40; i++)
        requests.emplace_back([&, i] {
            // The large ones want from 7300 to 10300 rows, 36.5 to 51.5 million bytes of about
            // 67.1 million. The 28 late ones want 21 million together, which do not fit beside the
            // largest.
            const unsigned numRows = i > 12 ? 150 : i % 3 ? 7000 + 300 * i : 100;
            // Only a success counts as one of the 20 times. A request that gave way, code 7, tries
            // again without limit, and any other code ends the loop.
            for (int times = 0, code = 0; times < 20 && (!code || code == 7); times += !code) {
                for (int ms = 0; i > 12 && ms < 20 && !isRowMemoryShort(); ms++)
                    sleepMs(1); // the small ones come when there is little memory
                // Each attempt has a new request and a new run but keeps its place i. The rows are
                // declared last, so they go before their run, and the run before the request that
                // it asks.
                Request request(i);
                RunMemory run = createRowManager(0, &request, logger);
                request.run = run.get();
                RowArray rows;
                // The capture is evaluated before the call assigns the new code, so it tells
                // whether the previous attempt gave way.
                code = codeOf([&, startsOver = code == 7] {
                    if (startsOver)
                        run->waitForTurn();
                    while (rows.length() < numRows)
                        rows.append(run->allocate(5000, 1));
                });
                EXPECT_TRUE(!code || code == 7) << code;
                timesGivenWay += code == 7;
            }
        });
    for (std::thread &thread : requests)
        thread.join();
    // Without this the test could pass although memory was never short enough for anyone to give
    // way.
    EXPECT_GT(timesGivenWay, 0u);
}

/// What is kept back for others must not be most of a small memory.
TEST_F(ProcessMemory, IsForARunThatIsAloneEvenIfItIsSmall)
{
    limit(4 * MiB);
    TestLogger logger;
    Request request(1);
    RunMemory run = createRowManager(0, &request, logger);
    request.run = run.get();
    RowArray rows;
    EXPECT_NE(codeOf([&] {
                  for (;;)
                      rows.append(run->allocate(5000, 1));
              }),
              0);
    // At least 481 rows, which is more than half of the 4,194,304 bytes. The test leaves open
    // which error ends the loop.
    EXPECT_GT(rows.length() * 5000, 2'400'000u);
}

TEST_F(ProcessMemory, AListCanHaveAllOfIt)
{
    limit(64 * MiB);
    Owned<IRowManager> manager(createRowManager());
    OwnedRow row(manager->allocate(8, 1));
    RowArray rows(manager.get(), 1);
    EXPECT_EQ(codeOf([&] {
                  for (;;)
                      rows.append(row.getLink());
              }),
              1412);
    // A list that doubled by copying could not get this far: its old half would be held beside it,
    // which allows about 42 of 64 MiB.
    EXPECT_GT(rows.length() * sizeof(row), 52 * MiB);
    // Every entry must still be the same pointer after all the moves of the storage.
    EXPECT_EQ(size_t(std::count(rows.begin(), rows.end(), row.get())), rows.length());
}

TEST_F(ProcessMemory, ARowCanBeLongerThan4GiB)
{
    // The cast comes before the shift, as 5 << 30 does not fit an int. The limit adds a tenth,
    // enough for one such row but not for two.
    constexpr size_t size = size_t(5) << 30;
    limit(size + size / 10);
    Owned<IRowManager> manager(createRowManager());
    OwnedRow row(manager->allocate(size, 1));
    ASSERT_GE(HeapletBase::capacity(row.get()), size);
    // Touches the last byte, whose offset does not fit 32 bits.
    static_cast<char *>(const_cast<void *>(row.get()))[size - 1] = 1;
    EXPECT_EQ(codeOf([&] { releaseRow(manager->allocate(size, 1)); }), 1412);
}

/// Rows of all sizes come, grow and go, wherever the others are.
TEST_F(ProcessMemory, IsOnlyFullIfItIsUsed)
{
    struct Held
    {
        Held(char *row, size_t size, char mark) : row(row), size(size) { memset(row, mark, size); }
        // Compares the row with itself moved by one byte, which is equal only if all its bytes are
        // the same. The sizes here are at least 2, so there is something to compare.
        bool isSame() const { return !memcmp(row, row + 1, size - 1); }
        char *row;
        size_t size;
    };
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) // which need memory of their own
    const auto resident = [] { return size_t(0); };
#else
    const auto resident = [] {
        // The second number in statm is the count of resident pages, taken here as 4096 bytes
        // each.
        size_t all = 0, pages = 0;
        std::ifstream("/proc/self/statm") >> all >> pages;
        return pages * 4096;
    };
#endif
    for (const bool retains : {false, true}) {
        constexpr size_t all = 64 * MiB, longest = 32768;
        const size_t before = resident();
        setTotalMemoryLimit(false, false, retains, retains, all, 0, nullptr);
        Owned<IRowManager> manager(createRowManager());
        std::mt19937 chance(1);
        std::vector<Held> rows;
        size_t mostResident = 0;
        unsigned numFull = 0;
        for (int i = 0; i < 3000; ++i) {
            // From 2 bytes to 16 MiB, plus up to 999. The generator has a fixed seed, so each run
            // of the test sees the same sizes.
            const size_t size = (size_t(2) << chance() % 24) + chance() % 1000;
            const auto held = rows.begin() + (rows.empty() ? 0 : chance() % rows.size());
            const bool grows = held != rows.end() && held->size > longest && held->size < size;
            const int code = codeOf([&] {
                if (grows) {
                    const uint64_t begun = heap::pagesBegun, had = HeapletBase::capacity(held->row);
                    // If growLong throws, the assignment does not happen and the entry keeps its
                    // old row, which is checked and released later.
                    held->row = static_cast<char *>(growLong(held->row, size));
                    // Only the added pages may be begun: a copy to another place would begin pages
                    // for the whole row.
                    EXPECT_EQ(heap::pagesBegun - begun, (HeapletBase::capacity(held->row) - had) / heap::pageSize);
                    EXPECT_TRUE(held->isSame());
                    *held = Held(held->row, size, char(i));
                } else {
                    rows.emplace_back(static_cast<char *>(manager->allocate(size, 1)), size, char(i));
                }
            });
            mostResident = std::max(mostResident, resident());
            if (!code)
                continue;
            EXPECT_EQ(code, 1412);
            // A refusal is right only if the request would have passed nine tenths of the limit. A
            // growing row needs just the difference, so its present size is taken off.
            EXPECT_GT(getHeapAllocated() * MiB + size - (grows ? held->size : 0), all * 9 / 10);
            ++numFull;
            // Frees a random half, so that the free room lies scattered between rows that stay.
            // The row is moved to the end first, and pop_back runs after its release.
            for (size_t left = rows.size() / 2; rows.size() > left; rows.pop_back()) {
                std::swap(rows[chance() % rows.size()], rows.back());
                EXPECT_TRUE(rows.back().isSame());
                releaseRow(rows.back().row);
            }
        }
        EXPECT_GT(numFull, 10u);
        // Freed memory has to be used again or returned, or the resident size would climb past the
        // limit over 3000 steps.
        EXPECT_LT(mostResident - before, all * 11 / 10);
        for (const Held &held : rows)
            releaseRow(held.row);
    }
}

TEST_F(ProcessMemory, WarnsWhenUsePassesALevel)
{
    struct Warned : IMemoryReliever
    {
        unsigned reliefCost() const override { return 0; }
        Relief relieve() override { return times++, Relief::nothing; }
        std::atomic<int> times{0};
    } static warned;
    // The level is 8 MiB: 7 MiB stay below it, and 2 more pass it. The reliever is static because
    // TearDown replaces it only after the body's locals are gone.
    setTotalMemoryLimit(false, false, true, false, 32 * MiB, 8 * MiB, &warned);
    Owned<IRowManager> manager(createRowManager());
    OwnedRow below(manager->allocate(7 * MiB, 1));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(warned.times, 0);
    OwnedRow above(manager->allocate(2 * MiB, 1));
    // The warning need not come within allocate, so the test waits up to 5 seconds for it.
    for (int i = 0; i < 1000 && !warned.times; i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(warned.times, 1);
}

TEST_F(ProcessMemory, ServesRowsWhateverTheSystemRefuses)
{
    setTotalMemoryLimit(true, true, false, true, 32 * MiB, 0, nullptr); // huge and locked pages are rarely allowed
    Owned<IRowManager> manager(createRowManager());
    EXPECT_EQ(codeOf([&] { releaseRow(manager->allocate(100, 1)); }), 0);
    EXPECT_EQ(lockQuirnMem(false), 0);
    EXPECT_FALSE(getQuirnMemLocked());
}

TEST_F(ProcessMemory, IsLockedIfTheLimitAllowsForItsSize)
{
    rlimit before;
    getrlimit(RLIMIT_MEMLOCK, &before);
    // Lowers the soft limit alone. The hard one stays, so the old value can be set again at the
    // end.
    const rlimit small{4 * MiB, before.rlim_max};
    setrlimit(RLIMIT_MEMLOCK, &small);
    const uid_t user = geteuid();
    EXPECT_EQ(seteuid(user ? user : 65534), 0); // no limit stops root
    setTotalMemoryLimit(false, false, false, true, 4 * MiB, 0, nullptr);
    EXPECT_TRUE(getQuirnMemLocked());
    EXPECT_EQ(seteuid(user), 0);
    setrlimit(RLIMIT_MEMLOCK, &before);
}

/// The threads that receive them cannot ask the relievers, and most rows of a sort may be in such blocks.
TEST(DataBlocks, MayExceedTheLimitUntilTheirReaderMakesRoom)
{
    Owned<IRowManager> manager(createRowManager(4 * MiB));
    Sorter sorter(*manager, 10);
    manager->addReliever(&sorter);
    // Takes blocks as a reader would and leaves one link to each in sorter.held, while the block's
    // own owner ends with the iteration. The size must be a multiple of DATA_ALIGNMENT_SIZE, or
    // the count would step over zero.
    auto receive = [&](unsigned bytes) {
        bool isAccepted = true;
        for (; bytes && isAccepted; bytes -= DATA_ALIGNMENT_SIZE) {
            Owned<DataBlock> block(queryDataBlocks()->allocate());
            isAccepted = block->attachToRowMgr(manager.get());
            linkRow(block->data());
            sorter.held.append(block->data());
        }
        return isAccepted;
    };
    for (int reply = 0; reply < 20; ++reply) {
        EXPECT_TRUE(receive(3 * MiB));
        manager->makeRoomForReplies();
        EXPECT_LE(manager->getMemoryUsage(), 4 * MiB);
    }
    // One reply of 3 MiB fits into 4, two do not, so the sorter is asked after every second reply:
    // 10 times in 20.
    EXPECT_EQ(sorter.asked, 10);
    EXPECT_FALSE(receive(9 * MiB));
    sorter.held.clear();
    manager->removeReliever(&sorter);
}

TEST(DataBlocks, AreHeldByTheRowsInside)
{
    DataBlock *block = queryDataBlocks()->allocate();
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % DATA_ALIGNMENT_SIZE, 0u);
    unsigned active = getDataBuffersActive();
    // Any address inside the block counts for the block, even an unaligned one or its last byte.
    const void *row = block->data() + 13, *last = block->data() + DataBlock::dataSize() - 1;
    linkRow(row);
    linkRow(last);
    // Gives up the allocator's reference. Two links remain, so the block must stay active until
    // the second of them is released.
    EXPECT_FALSE(block->Release());
    EXPECT_TRUE(HeapletBase::isShared(row));
    releaseRow(row);
    EXPECT_EQ(getDataBuffersActive(), active);
    releaseRow(last);
    EXPECT_EQ(getDataBuffersActive(), active - 1);
}

TEST(DataBlocks, CountAgainstAQueryUntilTheirEnd)
{
    std::vector<Owned<DataBlock>> blocks;
    {
        Owned<IRowManager> manager(createRowManager(4 * MiB));
        for (;;) {
            blocks.emplace_back(queryDataBlocks()->allocate());
            if (!blocks.back()->attachToRowMgr(manager.get()))
                break;
        }
        EXPECT_TRUE(blocks[0]->attachToRowMgr(manager.get())); // counted once
        // Detaches the refused block. It is still in the vector but does not count, hence the
        // minus one in the next check.
        EXPECT_TRUE(blocks.back()->attachToRowMgr(nullptr));
        EXPECT_EQ(blocks.size() - 1, 4 * MiB / DATA_ALIGNMENT_SIZE);
        EXPECT_EQ(manager->getMemoryUsage(), 4 * MiB);
        blocks.erase(blocks.begin());
        EXPECT_EQ(manager->getMemoryUsage(), 4 * MiB - DATA_ALIGNMENT_SIZE);
    }
    // These blocks outlive the manager they were counted for, and the next manager must start at
    // zero all the same.
    blocks.clear(); // later than their query
    Owned<IRowManager> next(createRowManager());
    EXPECT_EQ(next->getMemoryUsage(), 0u);
}
