#include "bench/report.h"
#include "bench/yardstick.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <thread>
#include <vector>

// What a row costs: allocated, touched and released, against malloc and free of the same size, and how that grows with
// threads that share a pool.

using namespace quirnmem;

static constexpr size32_t rowSize = 64;
static constexpr unsigned pairs = 4000000;

/// Of the calling thread: what other programs do on the machine then matters little. Nothing here sleeps.
template <class F> static double cpuSecondsFor(F work)
{
    auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    };
    double start = now();
    work();
    return now() - start;
}

static void useRows(IRowPool &pool)
{
    for (unsigned i = 0; i < pairs; i++) {
        void *row = pool.allocate();
        *static_cast<volatile unsigned *>(row) = i;
        releaseRow(row);
    }
}

static void useMalloc()
{
    for (unsigned i = 0; i < pairs; i++) {
        void *block = malloc(rowSize);
        *static_cast<volatile unsigned *>(block) = i;
        free(block);
    }
}

/// The mean time of each of 8 threads.
static double secondsOfEight(IRowPool &pool)
{
    std::atomic<double> sum{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&] { sum += cpuSecondsFor([&] { useRows(pool); }); });
    for (auto &thread : threads)
        thread.join();
    return sum / 8;
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(rowSize, 1, QHFnone));

    double rows = 1e9, blocks = 1e9, rowsOfEight = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        rows = std::min(rows, cpuSecondsFor([&] { useRows(*pool); }));
        blocks = std::min(blocks, cpuSecondsFor(useMalloc));
        rowsOfEight = std::min(rowsOfEight, secondsOfEight(*pool));
    }
    report("row_time_by_malloc", rows / blocks, atMost, 2.2);
    report("scaling_of_rows_by_loop", 8 * rows / rowsOfEight / scalingOfLoop(8, cpuSeconds), atLeast, 0.85);
    return exitStatus();
}
