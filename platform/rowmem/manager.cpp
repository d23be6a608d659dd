/*
 * Gives callers the rows of a run, either by plain calls on the manager or through pools, and
 * holds the switches for the whole process. A request passes from the manager or pool to
 * OwnedRows, which counts it and takes a place from a page that is open on the calling thread. If
 * there is none, or if rows must be inspected, a slower path looks at the clock from time to time
 * and may need a new page. The manager and its pools share one RunHeap, which a pool can keep in
 * use after the manager has gone. The options for checking rows and tracing sizes are read when a
 * run or pool is created, so a later change does not reach existing ones.
 */
#include "platform/core/clock.h"
#include "platform/core/text.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/heap.h"
#include "platform/tree/tree.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

namespace quirnmem {

// A row of this size and its head fill exactly 65535 pages, the highest number that 16 bits can
// hold.
static constexpr uint64_t maxRowSize = (uint64_t(UINT16_MAX) << pageShift) - sizeof(RowHead);

namespace {

/// Checks that an allocation makes besides taking a place. They are looked up when a pool is created, so that most
/// allocations need only one test.
struct Inspection
{
    explicit Inspection(const RunHeap &run) : checked(run.rowUse == PageUse::checkedRows)
    {
        // A setting of 0 turns tracing off. The threshold then becomes the highest 64-bit number,
        // so that inspect needs no second test.
        memsize_t traced = settings.traceSizeLimit.load(std::memory_order_relaxed);
        traceFrom = traced ? traced : UINT64_MAX;
        any = checked || traced;
    }
    void inspect(const RunHeap &run, const void *row, uint64_t size, uint32_t owner) const
    {
        if (size >= traceFrom)
            run.log("Row of %llu bytes (activity %u)", (unsigned long long)size, run.owner(owner).activityId);
        // Rows with pages of their own are not compared with the pattern.
        if (!checked || pageOf(row).use.load(std::memory_order_relaxed) == PageUse::large)
            return;
        auto bytes = static_cast<const uint8_t *>(row);
        uint32_t length = HeapletBase::capacity(row);
        // Comparing the row with itself, shifted by one byte, shows that each byte equals the
        // next. With the first one equal to freedByte, the whole row still has the pattern. Places
        // that were never in use come through here too, so they must be filled in the same way.
        if (bytes[0] == freedByte && memcmp(bytes, bytes + 1, length - 1) == 0)
            return;
        // The caller gets an exception instead of the pointer and could not release the row, so it
        // is released here.
        releaseRow(row);
        throwErrorf(MSGAUD_programmer, errorBadUse, "Row %p was changed after its release", row);
    }

    uint64_t traceFrom;
    bool checked;
    bool any;
};

/// Counts the rows that a pool has made. The first thread has a cell of its own. Other threads share further cells,
/// which most pools never need. The first thread that uses a cell counts in it without atomic operations.
class RowCounter
{
public:
    RowCounter() = default;
    ~RowCounter() { delete[] further.load(std::memory_order_relaxed); }
    RowCounter(const RowCounter &) = delete;
    RowCounter &operator=(const RowCounter &) = delete;

    /// Returns the count to which the thread may simply add its next row, or null if it has to call `add`.
    std::atomic<uint64_t> *ownCount(uint32_t thread)
    {
        Cell *cell = &first;
        // Most pools are used by one thread, which finds its number in the first cell. Another
        // thread gets a count here only after `add` has claimed a further cell for it.
        if (__builtin_expect(first.thread.load(std::memory_order_relaxed) != thread, 0)) {
            cell = &cellOf(thread);
            if (cell->thread.load(std::memory_order_relaxed) != thread)
                return nullptr;
        }
        // At 1023, null sends the caller to `add`, which stores 1024 and returns true. Without
        // this, a thread on the fast path would never reach the check of the clock.
        return isTimeToLook(cell->own.load(std::memory_order_relaxed)) ? nullptr : &cell->own;
    }
    /// Counts a row. Returns true at regular intervals, when it is time to check the clock.
    bool add()
    {
        // A thread that has no pages yet has number 0. It cannot claim a cell and counts in
        // `others`.
        uint32_t thread = myPages ? myPages->thread : 0;
        // belongsTo also claims the first cell if it is still free, so the further cells are made
        // only when a second thread arrives.
        if (thread && !first.belongsTo(thread))
            makeFurther();
        // Threads 3 and 11 both get further cell 3. The one that claims it counts in `own`, the
        // other in `others`.
        Cell &cell = cellOf(thread);
        uint64_t before;
        if (thread && cell.belongsTo(thread)) {
            // A plain load and store lose no row here, because only the thread that has claimed
            // the cell writes `own`.
            before = cell.own.load(std::memory_order_relaxed);
            cell.own.store(before + 1, std::memory_order_relaxed);
        } else {
            before = cell.others.fetch_add(1, std::memory_order_relaxed);
        }
        return isTimeToLook(before);
    }
    // While other threads count, the sum may miss their latest rows.
    uint64_t total() const
    {
        uint64_t sum = first.total();
        if (const Cell *more = further.load(std::memory_order_acquire))
            for (unsigned i = 0; i < numFurther; i++)
                sum += more[i].total();
        return sum;
    }

private:
    /// Each cell has a cache line's size, so that threads do not disturb each other. Aligned memory would be slow to
    /// allocate for every pool. It is not needed, because the first 16 bytes, which threads write all the time, are
    /// never on two cache lines.
    struct Cell
    {
        bool belongsTo(uint32_t asking)
        {
            uint32_t now = thread.load(std::memory_order_relaxed);
            // If two threads try to claim a free cell, the exchange succeeds for one of them. A
            // claim is never given up, so `own` keeps a single writer for as long as the pool
            // exists.
            return now == asking || (!now && thread.compare_exchange_strong(now, asking, std::memory_order_relaxed));
        }
        uint64_t total() const { return own.load(std::memory_order_relaxed) + others.load(std::memory_order_relaxed); }
        std::atomic<uint64_t> own{0};
        std::atomic<uint32_t> thread{0};
        std::atomic<uint64_t> others{0};
        char apart[40];
    };
    static_assert(sizeof(Cell) == 64);
    static constexpr unsigned numFurther = 8;
    static bool isTimeToLook(uint64_t before) { return before % 1024 == 1023; }
    Cell &cellOf(uint32_t thread)
    {
        if (__builtin_expect(first.thread.load(std::memory_order_relaxed) == thread, 1))
            return first;
        // Acquire pairs with the exchange in makeFurther, so that the cells are seen with their
        // initial values.
        Cell *more = further.load(std::memory_order_acquire);
        return more ? more[thread % numFurther] : first;
    }
    void makeFurther()
    {
        if (further.load(std::memory_order_relaxed))
            return;
        // If there is no memory for them, all threads use the first cell.
        std::unique_ptr<Cell[]> made(new (std::nothrow) Cell[numFurther]);
        Cell *known = nullptr;
        // Two threads may both get here with new cells. The slower one fails the exchange, and its
        // unique_ptr deletes its own array while the known one stays in use.
        if (further.compare_exchange_strong(known, made.get(), std::memory_order_acq_rel))
            made.release();
    }

    char apart[48]; // keeps the members before it, which all threads read, out of the cache line of the first cell
    Cell first;
    std::atomic<Cell *> further{nullptr};
};

/// Allocates the rows of one owner. Both kinds of pools and the manager's plain rows use it.
class OwnedRows
{
public:
    OwnedRows(RunHeap &run, HeapSet &heaps) : run(run), heaps(heaps), inspection(run) {}

    void *allocate(uint64_t size, uint32_t owner)
    {
        const uint64_t placeSize = size + sizeof(RowHead);
        // The size itself is tested first, because adding the head to a size close to 2^64 wraps
        // around to a small number that would pass the second test.
        return size < maxPlaceSize && placeSize <= maxPlaceSize
                   ? allocateFrom(heaps.heapFor(uint32_t(placeSize)), size, owner)
                   : allocateLarge(size, owner);
    }
    [[gnu::noinline]] void *allocateLarge(uint64_t size, uint32_t owner)
    {
        constexpr uint64_t addresses = uint64_t(1) << 47;
        // This bound also keeps the sum of size and head below from overflowing.
        if (size > addresses)
            throwOutOfMemory(size);
        counter.add();
        // A row with pages of its own counts as a search for a new page each time.
        scans.fetch_add(1, std::memory_order_relaxed);
        return finish(heaps.allocateLarge(size + sizeof(RowHead), owner), size, owner);
    }
    void *allocateFrom(SizeHeap &heap, uint64_t size, uint32_t owner)
    {
        if (OpenPages *mine = myPages; mine && !inspection.any)
            if (std::atomic<uint64_t> *count = counter.ownCount(mine->thread))
                if (RowHead *head = heap.allocateFrom(*mine, owner)) {
                    // The row is counted only once a place has been taken. If there is none,
                    // allocateWithCare counts it, and counting it here as well would give two.
                    count->store(count->load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
                    return head + 1;
                }
        return allocateWithCare(heap, size, owner);
    }
    void gatherStats(CRuntimeStatisticCollection &into, uint64_t largestRow) const
    {
        uint64_t allocations = counter.total(), searched = scans.load(std::memory_order_relaxed);
        // Avoids a division by zero below, and a pool that was never used adds no statistics.
        if (!allocations)
            return;
        into.mergeValue(StNumAllocations, allocations);
        into.mergeValue(StNumAllocationScans, searched);
        // This is an integer division: 12 scans for 3000 rows give 0.
        into.mergeValue(StNumScansPerRow, searched / allocations);
        into.mergeValue(StSizeMaxRowSize, largestRow);
    }

    RunHeap &run;
    HeapSet &heaps;

private:
    [[gnu::noinline]] void *allocateWithCare(SizeHeap &heap, uint64_t size, uint32_t owner)
    {
        // A thread that releases what it allocates never needs another page, so nothing else would stop it.
        if (counter.add())
            run.checkTime();
        // The place is taken after the clock has been checked, so if checkTime throws, no row is
        // left without an owner.
        return finish(heap.allocate(owner, scans), size, owner);
    }
    void *finish(RowHead *head, uint64_t size, uint32_t owner)
    {
        void *row = head + 1;
        if (__builtin_expect(inspection.any, 0))
            inspection.inspect(run, row, size, owner);
        return row;
    }

    const Inspection inspection;
    RowCounter counter;
    std::atomic<uint64_t> scans{0};
};

/// The common part of both kinds of pools.
template <class I> class Pool : public CInterfaceOf<I>
{
public:
    Pool(RunHeap &run, size32_t rowSize, unsigned activityId, unsigned flags, IRowEnd *end)
        : own(flags & QHFunique ? run.takeSet() : nullptr), rows(run, own ? *own : run.common), rowSize(rowSize),
          owner(run.addOwner(activityId, end)), largestRow(rowSize)
    {
        // This is the last step, because the destructor, which drops the hold, runs only if the
        // constructor has finished.
        run.hold(); // the cache of allocators holds the pools, and may outlive the manager
    }
    ~Pool() override
    {
        // The set must go back before the drop. After the last drop, the run may already serve
        // someone else.
        if (own)
            rows.run.giveSet(own);
        rows.run.drop();
    }
    void freeAll() override
    {
        // The heaps of the run also hold rows of other pools and of the manager, which would be
        // freed too.
        REQUIRE_AS(own != nullptr, "heapFlags & QHFunique");
        own->freeAll();
    }
    void gatherStats(CRuntimeStatisticCollection &into) const override
    {
        rows.gatherStats(into, largestRow.load(std::memory_order_relaxed));
    }

protected:
    // Must stay declared before `rows`, because members are initialized in this order and `rows`
    // is built from it.
    HeapSet *const own; // null: the pool uses the heaps of the run
    OwnedRows rows;
    const size32_t rowSize;
    const uint32_t owner;
    std::atomic<uint64_t> largestRow;
};

// With a single row size, the heap can be looked up once in the constructor. The sum there is made
// in 64 bits, so that a row size close to 4 GiB does not wrap around to a small place.
class FixedPool : public Pool<IRowPool>
{
public:
    FixedPool(RunHeap &run, size32_t rowSize, unsigned activityId, unsigned flags, IRowEnd *end)
        : Pool(run, rowSize, activityId, flags, end),
          heap(rowSize + uint64_t(sizeof(RowHead)) <= maxPlaceSize
                   ? &rows.heaps.heapFor(rowSize + uint32_t(sizeof(RowHead)))
                   : nullptr)
    {
    }
    void *allocate() override
    {
        return heap ? rows.allocateFrom(*heap, rowSize, owner) : rows.allocate(rowSize, owner);
    }
    void trim() override
    {
        // Without QHFunique this heap belongs to the run, so free pages left by other users of the
        // same place size go back too.
        if (heap)
            heap->trim();
    }

private:
    SizeHeap *const heap; // null: each row has pages of its own
};

// For rows whose size is known only when they are complete. The caller allocates one, may call
// `grow` while filling it, and states the final size in `finish`. Both may return another address,
// after which the old one must not be used.
class VariablePool : public Pool<IVariableRowPool>
{
public:
    using Pool::Pool;

    void *allocate() override
    {
        size32_t capacity;
        return allocate(rowSize, capacity);
    }
    void *allocate(size32_t size, size32_t &capacity) override
    {
        // The sum is made in 64 bits, so that a size near 4 GiB does not look small. A sum of 100
        // bytes belongs to class (100 - 1) / 16 = 6.
        SizeHeap *heap = rows.heaps.findSmall(size + uint64_t(sizeof(RowHead)));
        if (__builtin_expect(!heap, 0))
            return allocateOther(size, capacity);
        capacity = heap->placeSize - size32_t(sizeof(RowHead));
        return rows.allocateFrom(*heap, size, owner);
    }
    void *grow(void *row, size32_t used, size32_t needed, size32_t &capacity) override
    {
        if (pageOf(row).use.load(std::memory_order_relaxed) == PageUse::large) {
            checkSize(needed);
            row = growLong(row, needed);
            // The pages may have more room than the longest permitted row, so the caller is told
            // no more than that limit.
            capacity = size32_t(std::min(HeapletBase::capacity(row), maxRowSize));
            return row;
        }
        // Growing by at least half keeps a row that grows in small steps from being copied at each
        // one. With a capacity of 200, a need of 210 gives 300, and a need of 500 gives 500.
        const auto size = std::max(needed, size32_t(HeapletBase::capacity(row) * 3 / 2));
        // `allocate` sets the capacity before it takes the place. With a variable of its own, the
        // caller's capacity still fits the old row if it throws.
        size32_t wider;
        void *larger = allocate(size, wider);
        capacity = wider;
        return moveTo(larger, row, used);
    }
    void *finish(void *row, size32_t size) override
    {
        uint64_t before = largestRow.load(std::memory_order_relaxed);
        // A failed exchange loads the current value into `before`. The loop ends when this size is
        // stored or another thread has recorded one at least as large.
        while (size > before && !largestRow.compare_exchange_weak(before, size, std::memory_order_relaxed)) {
        }
        const uint64_t placeSize = size + uint64_t(sizeof(RowHead)), had = pageOf(row).placeSize;
        // In a place of 256 bytes, 130 bytes with the head use more than half and stay. 100 bytes
        // waste 156, which mayWaste accepts for 13 rows (2028 bytes); the 14th would make it 2184
        // and goes to `shrink`.
        return placeSize * 2 > had || mayWaste(had - placeSize) ? row : shrink(row, size, had);
    }
    void trim() override { rows.heaps.trim(); }

private:
    static void checkSize(uint64_t size)
    {
        if (size > maxRowSize)
            throwOutOfMemory(size);
    }
    [[gnu::noinline]] void *allocateOther(size32_t size, size32_t &capacity)
    {
        checkSize(size);
        // This also makes the heap of a small size that is used for the first time, so that
        // findSmall finds it the next time.
        void *row = rows.allocate(size, owner);
        capacity = size32_t(HeapletBase::capacity(row));
        return row;
    }
    [[gnu::noinline]] void *shrink(void *row, size32_t size, uint64_t had)
    {
        // What counts is the place that the smaller row would really get, rounded up to its size
        // class or to whole pages.
        const uint64_t placeSize = size + uint64_t(sizeof(RowHead));
        const uint64_t needed = placeSize <= maxPlaceSize ? placeSizeOf(sizeClassOf(uint32_t(placeSize)))
                                                          : (placeSize + pageSize - 1) & ~(pageSize - 1);
        // Copying must save at least half. A long row that fills 1.2 pages needs 2, so it stays if
        // it had 3 and moves if it had 4. If the allocation throws, the old row is unchanged.
        return needed * 2 > had ? row : moveTo(rows.allocate(size, owner), row, size);
    }
    /// Allows a few rows to stay in places that are too large, because a heap for smaller rows would start with a page
    /// of its own.
    bool mayWaste(uint64_t bytes)
    {
        constexpr uint64_t little = 2048;
        const uint64_t sum = wasted.load(std::memory_order_relaxed) + bytes;
        // A refused row adds nothing to the sum, so a later one with less waste may still be
        // accepted.
        if (sum > little)
            return false;
        wasted.store(sum, std::memory_order_relaxed);
        return true;
    }
    /// Moves a row. The old row is freed without its end hook, because the new one now owns the child rows.
    static void *moveTo(void *to, void *from, size32_t used)
    {
        memcpy(to, from, used);
        auto &oldOwner = (static_cast<RowHead *>(from) - 1)->owner;
        // The new row takes over the flag first, so that its own release will call the end hook if
        // the old row's would have.
        if (oldOwner.load(std::memory_order_relaxed) & endArmed)
            HeapletBase::armEnd(to);
        // Must come before the release. Otherwise the hook would run for the old row and release
        // child rows to which the copy still points. The other bits keep the number of the owner.
        oldOwner.fetch_and(~endArmed, std::memory_order_relaxed);
        releaseRow(from);
        return to;
    }

    std::atomic<uint64_t> wasted{0}; // approximate, because several threads may change it at once
};

class RowManager : public CInterfaceOf<IRowManager>
{
public:
    RowManager(RunHeap &run, IInterface *allocatorCache) : run(run), cache(allocatorCache), plainRows(run, run.common)
    {
    }
    ~RowManager() override
    {
        // This also ends a run that endRun left open. The drop comes last, because after it the
        // run may be reused.
        close();
        run.drop();
    }

    void *allocate(size_t size, unsigned activityId) override
    {
        // Eight activities with consecutive numbers have a place each. Activities 3 and 11 share
        // one and displace each other, which costs a call of plainOwner but never gives a wrong
        // owner.
        std::atomic<uint64_t> &known = knownPlainOwners[activityId % std::size(knownPlainOwners)];
        uint64_t last = known.load(std::memory_order_relaxed);
        // Activity and owner are in one word, so a thread never sees the one without the matching
        // other. Adding 1 keeps an unused place, which is 0, from looking like activity 0.
        if (last >> 32 != uint64_t(activityId) + 1) {
            last = (uint64_t(activityId) + 1) << 32 | run.plainOwner(activityId);
            known.store(last, std::memory_order_relaxed);
        }
        return plainRows.allocate(size, uint32_t(last));
    }
    IRowPool *createPool(size32_t rowSize, unsigned activityId, unsigned heapFlags, IRowEnd *end) override
    {
        return new FixedPool(run, rowSize, activityId, heapFlags, end);
    }
    IVariableRowPool *createVariablePool(size32_t initialSize, unsigned activityId, unsigned heapFlags,
                                         IRowEnd *end) override
    {
        return new VariablePool(run, initialSize, activityId, heapFlags, end);
    }

    void setMemoryLimit(memsize_t bytes) override { run.setLimit(bytes); }
    memsize_t getMemoryUsage() override { return run.inUse.load(std::memory_order_relaxed); }
    bool isMemoryShort() override { return run.isMemoryShort(); }
    memsize_t getPeakUsage() override { return run.peak.load(std::memory_order_relaxed); }
    void setTracePeak(bool on) override { run.tracePeak.store(on, std::memory_order_relaxed); }
    void reportPeak(IStatisticTarget &target) override
    {
        target.addStatistic(StatisticScopeId(), StSizePeakMemory, getPeakUsage(), StatsMergeLargest);
    }
    bool hasLiveRows() override
    {
        // Gives back pages that are completely free, so that a run without rows often has none
        // left and the rows need not be counted.
        run.trim();
        return run.numPages() && !rowsByActivity(run).empty(); // a page may still be open on another thread
    }
    void reportLeaks() override
    {
        for (const ActivityRows &rows : rowsByActivity(run))
            run.log("Activity %u: %llu rows of %llu bytes not released", rows.activityId, (unsigned long long)rows.rows,
                    (unsigned long long)rows.bytes);
    }

    void addReliever(IMemoryReliever *reliever) override { run.addReliever(reliever); }
    void removeReliever(IMemoryReliever *reliever) override { run.removeReliever(reliever); }
    void makeRoomForReplies() override { run.makeRoomForReplies(); }
    bool mustGiveWay() const override { return run.place.mustEndSince.load(std::memory_order_relaxed); }
    void waitForTurn() override { run.waitForTurn(); }
    void endRun() override
    {
        // A detached run may still be needed, so it stays open until the manager is deleted.
        if (!run.isDetached())
            close();
    }
    void detachRun() override { run.detachRun(); }

    RunHeap &run;

private:
    void close()
    {
        // The destructor calls this again after endRun, and the run must not be reported and
        // closed twice.
        if (run.isClosed())
            return;
        // The report must come before run.close, which frees the rows that are left. Exceptions
        // end here because the destructor calls this too, where they would end the program, and
        // because the run must be closed in any case.
        try {
            unsigned level = settings.traceLevel.load(std::memory_order_relaxed);
            if (level && hasLiveRows())
                reportLeaks();
            if (level > 1)
                run.log("Row memory of a run ends, peak %llu bytes", (unsigned long long)getPeakUsage());
        } catch (...) {
            logCaught("Could not report on a run's row memory");
        }
        run.close();
    }

    // Members are destroyed after the body of the destructor, so this hold lasts until the run is
    // closed.
    Linked<IInterface> cache; // holds the end hooks of all rows
    OwnedRows plainRows;
    /// (activity + 1) << 32 | owner. The last digits of an activity's number tell its place.
    std::atomic<uint64_t> knownPlainOwners[8] = {};
};

} // namespace

// The cast is unchecked, so the manager must come from one of the createRowManager functions.
RunHeap &runOf(IRowManager &manager) { return static_cast<RowManager &>(manager).run; }

// ---- The process -----------------------------------------------------------------------------------------------

static StringBuffer &appendFigures(StringBuffer &out)
{
    return out.appendFormat(" heapMB=%u heapPercent=%u dataPages=%u dataBlocks=%u", getHeapAllocated(),
                            getHeapPercentAllocated(), getDataBufferPages(), getDataBuffersActive());
}

// An interval of 0 turns the messages off.
static std::atomic<uint64_t> statsInterval{0}, lastStats{0}; // in cycles

static void logStatsWhenDue(uint64_t now)
{
    uint64_t interval = statsInterval.load(std::memory_order_relaxed);
    if (!interval)
        return;
    uint64_t last = lastStats.load(std::memory_order_relaxed);
    // Several threads may find the message due at once. The one that succeeds in storing the new
    // time writes it, and the others return.
    if (now - last < interval || !lastStats.compare_exchange_strong(last, now))
        return;
    StringBuffer figures;
    DBGLOG("Row memory:%s", appendFigures(figures).text());
}

static IRowManager *openManager(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger,
                                IInterface *allocatorCache, bool checkRows)
{
    const uint64_t now = cycleCount();
    // There is no timer: the figures are logged when a manager is created, so a process that
    // starts no runs logs none.
    logStatsWhenDue(now);
    checkRows = checkRows || settings.checkRows.load(std::memory_order_relaxed);
    return new RowManager(*RunHeap::open(limit, limiter, logger, checkRows, now), allocatorCache);
}

RunMemory createRowManager(memsize_t memoryLimit, ITimeLimiter *limiter, const IContextLogger &logger,
                           IInterface *allocatorCache, bool checkRows)
{
    return RunMemory(openManager(memoryLimit, limiter, &logger, allocatorCache, checkRows));
}

// Without a logger the run counts as detached, so endRun has no effect on it.
IRowManager *createRowManager(memsize_t memoryLimit)
{
    return openManager(memoryLimit, nullptr, nullptr, nullptr, false);
}

void setTotalMemoryLimit(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                         memsize_t warnAt, IMemoryReliever *warn)
{
    // Closes the pages of the calling thread only. Other threads keep theirs open.
    closeMyPages();
    trimDataBlocks();
    pageSource().configure(hugePages, transparentHugePages, retainMemory, lockMemory, limit, warnAt, warn);
}

void setMemoryOptions(IPropertyTree *options)
{
    // Null options turn the checks off.
    settings.checkRows.store(options && options->readBool("@heapCheckRows"), std::memory_order_relaxed);
}

void setMemTraceLevel(unsigned level)
{
    settings.traceLevel.store(level, std::memory_order_relaxed);
    pageSource().excludeFromCore(level < 2); // a core dump should not contain the data of clients
}

void setMemTraceSizeLimit(memsize_t bytes) { settings.traceSizeLimit.store(bytes, std::memory_order_relaxed); }

void setMemoryStatsInterval(uint64_t seconds)
{
    // The bound keeps the product from overflowing: it is at most about 4.3 * 10^12 milliseconds.
    statsInterval.store(msToCycles(std::min<uint64_t>(seconds, UINT32_MAX) * 1000), std::memory_order_relaxed);
}

IPerfMonHook *createQuirnMemStatsPerfMonHook()
{
    class Hook : public CInterfaceOf<IPerfMonHook>
    {
    public:
        // The namespace is needed. Without it, the name would mean this method, which would call
        // itself without end.
        StringBuffer &appendFigures(StringBuffer &out) override { return quirnmem::appendFigures(out); }
    };
    return new Hook;
}

bool isRowMemoryShort() { return pageSource().isShort(); }
int lockQuirnMem(bool lock) { return pageSource().lock(lock); }
bool getQuirnMemLocked() { return pageSource().isLocked(); }
memsize_t getTotalMemoryLimit() { return memsize_t(pageSource().total()) << pageShift; }

static bool isAlive(RunHeap &run, uintptr_t row)
{
    bool found = false;
    // The heap's lock is held during each visit, so its list of pages cannot change meanwhile.
    run.forEachPage([&](const Page &page, const char *end) {
        const uintptr_t first = reinterpret_cast<uintptr_t>(page.start) + sizeof(RowHead);
        // Accepts just the starts of rows in the part of the page that has been used. With places
        // of 64 bytes, distances of 0, 64 and 128 from the first row match, but 70 does not.
        if (row >= first && row < reinterpret_cast<uintptr_t>(end) && (row - first) % page.placeSize == 0)
            found = (reinterpret_cast<const RowHead *>(row) - 1)->count.load(std::memory_order_acquire) != 0;
    });
    return found;
}

// Tells whether the bytes contain the address of a living row of this manager's run. Any number
// that happens to equal such an address counts too, and the answer may be outdated as soon as
// another thread releases the row.
bool hasRowAddress(IRowManager &manager, const void *bytes, size_t size)
{
    const char *from = static_cast<const char *>(bytes);
    // Each byte offset is tried, because an address may lie unaligned in the bytes; memcpy permits
    // such reads. With 8-byte addresses, 20 bytes give 13 offsets, and fewer than 8 give none.
    for (size_t i = 0; i + sizeof(uintptr_t) <= size; ++i) {
        uintptr_t value;
        memcpy(&value, from + i, sizeof(value));
        // The cheap test of the range comes first, because isAlive goes through all pages of the
        // run under locks.
        if (isRowMemory(reinterpret_cast<const void *>(value)) && isAlive(runOf(manager), value))
            return true;
    }
    return false;
}

unsigned getHeapAllocated() { return unsigned((memsize_t(pageSource().used()) << pageShift) >> 20); }
// Rounds down, and needs a total above 0.
unsigned getHeapPercentAllocated() { return unsigned(pageSource().used() * 100 / pageSource().total()); }

void releaseQuirnHeap()
{
    // Pages that are open on other threads are not closed here, so the jobs of those threads
    // should have ended before.
    closeMyPages();
    trimDataBlocks();
    if (!pageSource().release())
        DBGLOG("Rows are still alive in %u MiB of row memory", getHeapAllocated());
}

} // namespace quirnmem
