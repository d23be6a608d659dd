#include "bench/report.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <vector>

// What a row costs: allocated, touched and released, against malloc and free of the same size, and how that grows with
// threads that share a pool.

using namespace quirnmem;

static constexpr size32_t rowSize = 64;
static constexpr unsigned pairs = 4000000;

template <class F> static double secondsFor(F work)
{
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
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

/// Of several attempts, alternately, the best of each: other work on the machine only ever adds time.
int main()
{
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(rowSize, 1, QHFnone));

    double rows = 1e9, blocks = 1e9, rowsByEight = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        rows = std::min(rows, secondsFor([&] { useRows(*pool); }));
        blocks = std::min(blocks, secondsFor(useMalloc));
        rowsByEight = std::min(rowsByEight, secondsFor([&] {
                                   std::vector<std::thread> threads;
                                   for (int i = 0; i < 8; i++)
                                       threads.emplace_back([&] { useRows(*pool); });
                                   for (auto &thread : threads)
                                       thread.join();
                               }));
    }
    report("row_time_by_malloc", rows / blocks, atMost, 2.2);
    report("rows_of_8_threads_by_1", 8 * rows / rowsByEight, atLeast, 6);
    return exitStatus();
}
