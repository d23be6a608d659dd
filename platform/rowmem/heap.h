#pragma once

#include "platform/rowmem/pages.h"

#include <condition_variable>
#include <mutex>
#include <vector>

class IContextLogger;

// How rows are handed out and come back.
//
// A lane hands out the places of one page after another under its own lock. A released place is pushed on its page's
// `freed` without any lock; whoever pushes the first one also puts the page on the lane's `ready` list, and only from
// there the lane takes a page again, with all that has been freed on it. So a page with freed places is on that list,
// or is about to be put on it by one thread, and nobody else may give it away.
//
// Nothing described here is ever freed, only used again: a row may be released long after its run.

namespace quirnmem {

class RunHeap;
class SizeHeap;

class SpinFlag
{
public:
    bool tryLock() { return !held.exchange(true, std::memory_order_acquire); }
    void lock();
    void unlock() { held.store(false, std::memory_order_release); }

private:
    std::atomic<bool> held{false};
};

struct alignas(64) RowLane
{
    RowLane(RunHeap &run, uint32_t placeSize) : run(run), placeSize(placeSize) {}

    SpinFlag busy;      // guards all up to `ready`
    uint32_t left = 0;  // free places of the current page
    uint32_t chain = 0; // mark of the first freed one; 0: they are cut from `next` on
    char *base = nullptr;
    char *next = nullptr;
    Page *current = nullptr;
    Page *taken = nullptr; // ready pages whose turn has not come
    Page *fresh = nullptr; // pages of which nothing was cut yet
    Page *pages = nullptr; // all of them

    alignas(64) std::atomic<Page *> ready{nullptr};
    RunHeap &run;
    const uint32_t placeSize;
};

/// A place is marked by its offset in the page + 1, so that 0 is none.
inline uint32_t markOf(const Page &page, const RowHead *head)
{
    return uint32_t(reinterpret_cast<const char *>(head) - page.start) + 1;
}

constexpr uint8_t freedByte = 0xDE; // fills freed rows that are checked

Page &pageOf(const void *place);
/// Runs the end hook of an armed row.
void endRow(RowHead *head, Page &page);
[[nodiscard]] IHeapFullException *createHeapFullException(uint64_t bytes, unsigned activityId);

constexpr unsigned numLanes = 8;

/// What a pool counts, a cell for each lane and written under that lane's lock.
struct alignas(64) PoolCell
{
    std::atomic<uint64_t> allocations{0}, scans{0};
    static void add(std::atomic<uint64_t> &to)
    {
        to.store(to.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    }
};

/// The places of one size. Threads that meet at a lane's lock spread over further lanes, made when first needed.
class SizeHeap
{
public:
    SizeHeap(RunHeap &run, uint32_t placeSize) : run(run), first(run, placeSize) { lanes[0] = &first; }

    /// One reference, with that owner. Null only for data blocks, when there is no memory.
    RowHead *allocate(uint32_t owner, PoolCell *cells);
    /// Gives wholly free pages back. True when there were any.
    bool trim();
    /// Its places come back one by one from now on.
    void close();
    void freeAll();
    template <class F> void forEachPage(F visit);
    uint32_t placeSize() const { return first.placeSize; }

private:
    RowLane *moveOn(unsigned &number);
    bool refill(RowLane &lane, uint32_t owner);

    RunHeap &run;
    std::atomic<RowLane *> lanes[numLanes]{};
    std::mutex making;
    RowLane first;
};

constexpr unsigned numSizeClasses = 62;
constexpr uint32_t maxPlaceSize = 32768;
unsigned sizeClassOf(uint32_t placeSize);
uint32_t placeSizeOf(unsigned sizeClass);

/// Heaps of all sizes. A run has one; a pool may have its own.
class HeapSet
{
public:
    explicit HeapSet(RunHeap &run) : run(run), large(run, 0) {}

    SizeHeap &heapFor(uint32_t placeSize);
    /// A row with pages of its own.
    RowHead *allocateLarge(uint64_t placeSize, uint32_t owner);
    bool trim();
    void close();
    void freeAll();
    bool isEmpty();
    /// visit(page, end of the part that has held rows), under the lane's lock.
    template <class F> void forEachPage(F visit);

private:
    template <class F> void forEachHeap(F visit);

    RunHeap &run;
    std::atomic<SizeHeap *> heaps[numSizeClasses]{};
    std::mutex making;
    RowLane large;
};

struct RowOwner
{
    unsigned activityId;
    IRowEnd *end;
};

/// The memory of one run: its account, its heaps and who owns the rows. Held by the manager, by each page and by each
/// attached data block; used again for another run when the last has gone.
class RunHeap
{
public:
    static RunHeap *open(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger, bool checkRows);
    /// By the manager, as the last thing it does.
    void close();

    /// Never throws and calls nothing foreign.
    bool charge(uint64_t bytes);
    void discharge(uint64_t bytes);
    void hold() { holds.fetch_add(1, std::memory_order_relaxed); }
    void drop();

    /// Pages that count against the run. Asks for memory to be given up, looks at the run's time, and throws.
    Page *takePages(size_t count, uint32_t owner);
    void givePages(Page *first, size_t count);

    uint32_t addOwner(unsigned activityId, IRowEnd *end);
    uint32_t plainOwner(unsigned activityId);
    RowOwner &owner(uint32_t index) const;
    /// Heaps for one pool alone. Given back they serve another pool once they are empty.
    HeapSet *takeSet();
    void giveSet(HeapSet *set);
    bool trim();
    template <class F> void forEachPage(F visit);

    void addReliever(IMemoryReliever *reliever);
    void removeReliever(IMemoryReliever *reliever);
    void detachRun();
    void log(const char *format, ...) const __attribute__((format(printf, 2, 3)));
    void setLimit(memsize_t bytes);

    bool isClosed() const { return closed.load(std::memory_order_seq_cst); }
    size_t numPages() const { return pagesInUse.load(std::memory_order_relaxed); }

    HeapSet common{*this};
    std::atomic<uint64_t> inUse{0}, peak{0};
    std::atomic<bool> tracePeak{false};
    PageUse rowUse = PageUse::rows;

    void checkTime();

private:
    uint32_t addOwnerLocked(unsigned activityId, IRowEnd *end);
    bool makeRoom(unsigned roundsSeen);
    bool askRelievers();
    void noteTracedPeak();
    std::vector<HeapSet *> allSets();

    std::atomic<bool> closed{true};
    std::atomic<uint32_t> holds{0};
    std::atomic<size_t> pagesInUse{0};
    std::atomic<uint64_t> limit{0};
    std::atomic<uint64_t> tracedPeak{0};

    std::atomic<ITimeLimiter *> limiter{nullptr};
    std::atomic<const IContextLogger *> logger{nullptr};
    std::atomic<unsigned> lastCheck{0};

    // Owners are found without a lock: pieces of doubling size that never move.
    static constexpr unsigned firstPiece = 64;
    std::mutex ownerGuard;
    std::atomic<RowOwner *> ownerPieces[26]{};
    uint32_t numOwners = 0;
    std::vector<std::pair<unsigned, uint32_t>> plainOwners; // by activity, sorted
    std::vector<HeapSet *> ownSets, idleSets;

    std::mutex reliefGuard; // not held while relievers are asked
    std::condition_variable reliefEnded;
    std::vector<IMemoryReliever *> relievers;
    IMemoryReliever *asked = nullptr;
    bool relieving = false;
    pthread_t relievingThread = 0;
    std::atomic<unsigned> reliefRounds{0}; // that gave memory back
};

struct ActivityRows
{
    unsigned activityId = 0;
    uint64_t rows = 0, bytes = 0;
};
/// What is alive now, largest first.
std::vector<ActivityRows> rowsByActivity(RunHeap &run);

RunHeap &runOf(IRowManager &manager);

/// The process's heap of data blocks.
bool trimDataBlocks();
void freeDataBlock(const void *row, Page &page);
/// Gives one place back, from any thread.
void freePlace(RowHead *head, Page &page);

// ---- Walking pages ---------------------------------------------------------------------------------------------

template <class F> void SizeHeap::forEachPage(F visit)
{
    for (auto &slot : lanes) {
        RowLane *lane = slot.load(std::memory_order_acquire);
        if (!lane)
            continue;
        std::lock_guard<SpinFlag> block(lane->busy);
        for (Page *page = lane->pages; page; page = page->next) {
            bool cutting = page == lane->current && lane->left && !lane->chain;
            visit(*page, cutting ? lane->next : page->start + size_t(page->places) * page->placeSize);
        }
    }
}

template <class F> void HeapSet::forEachHeap(F visit)
{
    for (auto &slot : heaps)
        if (SizeHeap *heap = slot.load(std::memory_order_acquire))
            visit(*heap);
}

template <class F> void HeapSet::forEachPage(F visit)
{
    forEachHeap([&](SizeHeap &heap) { heap.forEachPage(visit); });
    std::lock_guard<SpinFlag> block(large.busy);
    for (Page *page = large.pages; page; page = page->next)
        visit(*page, page->start + page->placeSize);
}

template <class F> void RunHeap::forEachPage(F visit)
{
    for (HeapSet *set : allSets())
        set->forEachPage(visit);
}

} // namespace quirnmem
