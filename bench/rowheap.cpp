#include "bench/report.h"
#include "bench/yardstick.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>

// Rows that eight threads of a query allocate and release from one pool, against those of one thread.

using namespace quirnmem;

static constexpr size32_t rowSize = 64;

static void useRows(IRowPool &pool)
{
    for (unsigned i = 0; i < 4000000; i++) {
        void *row = pool.allocate();
        *static_cast<volatile unsigned *>(row) = i;
        releaseRow(row);
    }
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    Owned<IRowManager> manager(createRowManager());
    Owned<IRowPool> pool(manager->createPool(rowSize, 1, QHFnone));

    auto measured = [&] { return cpuSecondsFor([&] { useRows(*pool); }); };
    double rows = 1e9, rowsOfEight = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        rows = std::min(rows, measured());
        rowsOfEight = std::min(rowsOfEight, meanOfThreads(8, measured));
    }
    report("scaling_of_rows_by_loop", 8 * rows / rowsOfEight / scalingOfLoop(8, cpuSeconds), atLeast, 0.85);
    return exitStatus();
}
