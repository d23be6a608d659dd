#pragma once

#include "platform/rowmem/pages.h"
#include "platform/threads/lock.h"

#include <bit>
#include <vector>

class IContextLogger;

// How rows are handed out and come back.
//
// A thread that allocates has a page of the heap in its hand. It alone cuts places from that page, and the places that
// it releases itself come straight back to the hand: neither takes a lock or an atomic operation.
//
// A place that another thread releases is pushed on its page's `freed`. Whoever pushes the first one also puts the page
// on the heap's `ready` list, and only from there it comes into a hand again, with all that was freed on it. So a page
// with freed places is on that list, or one thread is about to put it there, and nobody may give it away before.
//
// A thread lets go of its pages when it ends its job, and when it trims or ends a run. Nothing described here is ever
// freed, only used again: a row may be released long after its run.

namespace quirnmem {

class RunHeap;

constexpr uint8_t freedByte = 0xDE; // fills freed rows that are checked

/// A place is marked by its offset in the page + 1, so that 0 is none.
inline uint32_t markOf(const char *pageStart, const RowHead *head)
{
    return uint32_t(reinterpret_cast<const char *>(head) - pageStart) + 1;
}
inline RowHead *placeAt(char *pageStart, uint32_t mark) { return reinterpret_cast<RowHead *>(pageStart + mark - 1); }

/// One page of one heap, whose places the holder hands out.
struct Hand
{
    SizeHeap *heap = nullptr;
    Page *page = nullptr;
    char *start = nullptr; // the page's
    uint32_t chain = 0;    // mark of the first free place
    uint32_t free = 0;     // places in the chain

    /// Null when the page has nothing left.
    RowHead *take()
    {
        if (__builtin_expect(chain != 0, 1)) {
            RowHead *head = placeAt(start, chain);
            chain = head->owner.load(std::memory_order_relaxed);
            free--;
            return head;
        }
        return page ? cut() : nullptr;
    }
    void put(RowHead *head)
    {
        head->owner.store(chain, std::memory_order_relaxed);
        chain = markOf(start, head);
        free++;
    }
    /// Lets go of the page. What was free comes to the heap.
    void leave();

private:
    RowHead *cut();
};

/// What a thread has in its hands. A heap always uses the same one of them.
struct Hands
{
    static constexpr unsigned number = 64;

    Hand hands[number];
    uint64_t used = 0;   // a bit each
    uint32_t thread = 0; // from 1
    bool hooked = false; // they are emptied when the thread's job ends
};
/// Null until the thread allocates its first row. The library is loaded with the program, so the fast kind of
/// thread-local variable fits.
extern constinit thread_local Hands *myHands __attribute__((tls_model("initial-exec")));
void emptyMyHands();

/// The places of one size.
class alignas(64) SizeHeap
{
public:
    /// Place size 0: for rows with pages of their own.
    SizeHeap(RunHeap &run, uint32_t placeSize);

    /// One reference, with that owner. `scans` counts the pages that were looked for.
    RowHead *allocate(uint32_t owner, std::atomic<uint64_t> &scans)
    {
        Hands *mine = myHands;
        if (__builtin_expect(mine && mine->hands[hand].heap == this, 1))
            if (RowHead *head = mine->hands[hand].take())
                return begin(head, owner);
        return begin(allocateSlowly(owner, scans), owner);
    }
    /// Without the calling thread's hands. Null when there is no memory for data blocks.
    RowHead *allocateShared(uint32_t owner);

    void add(Page &page);
    void remove(Page &page);
    void putReady(Page &page);
    void putFresh(Page &page);
    /// Gives wholly free pages back, except those in hands. True when there were any.
    bool trim();
    /// visit(page, end of the part that has held rows), under the heap's lock.
    template <class F> void forEachPage(F visit)
    {
        LockScope block(lock);
        for (Page *page = pages.load(std::memory_order_relaxed); page; page = page->next)
            visit(*page,
                  page->start + size_t(page->places - page->uncut.load(std::memory_order_acquire)) * page->placeSize);
    }

    RunHeap &run;
    const uint32_t placeSize;
    const uint8_t hand;

private:
    static RowHead *begin(RowHead *head, uint32_t owner)
    {
        head->owner.store(owner, std::memory_order_relaxed);
        head->count.store(1, std::memory_order_release);
        return head;
    }
    RowHead *allocateSlowly(uint32_t owner, std::atomic<uint64_t> &scans);
    RowHead *takeShared(uint32_t owner);
    bool takePage(Hand &into) NEEDS_LOCK(lock);
    void prepare(Page &page);
    void removeLocked(Page &page) NEEDS_LOCK(lock);
    Page *takeFreePages() NEEDS_LOCK(lock);
    bool isWhollyFree(Page &page) NEEDS_LOCK(lock);

    alignas(64) std::atomic<Page *> ready{nullptr};
    alignas(64) BriefMutex lock;
    Page *taken GUARDED_BY(lock) = nullptr; // ready pages whose turn has not come
    Page *fresh GUARDED_BY(lock) = nullptr; // pages without rows
    std::atomic<Page *> pages{nullptr};     // all of them; the list changes under the lock
    Hand shared GUARDED_BY(lock);           // for allocateShared
};

constexpr unsigned numSizeClasses = 62;
constexpr uint32_t maxPlaceSize = 32768;
unsigned sizeClassOfLarger(uint32_t placeSize);
inline unsigned sizeClassOf(uint32_t placeSize)
{
    return __builtin_expect(placeSize <= 256, 1) ? (placeSize - 1) / 16 : sizeClassOfLarger(placeSize);
}
uint32_t placeSizeOf(unsigned sizeClass);

/// Heaps of all sizes. A run has one; a pool may have its own.
class HeapSet
{
public:
    explicit HeapSet(RunHeap &run) : run(run), large(run, 0) {}

    SizeHeap &heapFor(uint32_t placeSize)
    {
        const unsigned sizeClass = sizeClassOf(placeSize);
        SizeHeap *heap = heaps[sizeClass].load(std::memory_order_acquire);
        return __builtin_expect(heap != nullptr, 1) ? *heap : makeHeap(sizeClass);
    }
    /// A row with pages of its own.
    RowHead *allocateLarge(uint64_t placeSize, uint32_t owner);
    bool trim();
    /// Ends and frees every row, whatever its count.
    void freeAll();
    bool isEmpty();
    /// visit(page, end of the part that has held rows), under its heap's lock.
    template <class F> void forEachPage(F visit)
    {
        forEachHeap([&](SizeHeap &heap) { heap.forEachPage(visit); });
        large.forEachPage(visit);
    }

private:
    SizeHeap &makeHeap(unsigned sizeClass);
    template <class F> void forEachHeap(F visit)
    {
        for (uint64_t rest = made.load(std::memory_order_acquire); rest; rest &= rest - 1)
            visit(*heaps[std::countr_zero(rest)].load(std::memory_order_relaxed));
    }

    RunHeap &run;
    std::atomic<SizeHeap *> heaps[numSizeClasses]{};
    std::atomic<uint64_t> made{0}; // which of them there are, a bit each
    static_assert(numSizeClasses <= 64);
    Mutex making;
    SizeHeap large;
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
    static RunHeap *open(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger, bool checkRows,
                         uint64_t now) UNCHECKED_LOCKS; // cycles; nobody else has it yet
    /// By the manager, as the last thing it does.
    void close();

    /// False when that passes the limit. Never throws and calls nothing foreign.
    bool charge(uint64_t bytes);
    void discharge(uint64_t bytes);
    void hold() { holds.fetch_add(1, std::memory_order_relaxed); }
    void drop();

    /// Pages that count against the run. Asks for memory to be given up, looks at the run's time, and throws.
    Page *takePages(size_t count, uint32_t owner);
    void givePages(Page *first, size_t count);
    void checkTime();

    uint32_t addOwner(unsigned activityId, IRowEnd *end);
    uint32_t plainOwner(unsigned activityId);
    RowOwner &owner(uint32_t index) const;
    uint32_t numOwners() const { return ownerCount.load(std::memory_order_acquire); }

    /// Heaps for one pool alone. Given back they serve another pool once they are empty.
    HeapSet *takeSet();
    void giveSet(HeapSet *set);
    /// With the calling thread's hands. True when there were wholly free pages.
    bool trim();
    template <class F> void forEachPage(F visit)
    {
        forEachSet([&](HeapSet &set) { set.forEachPage(visit); });
    }

    void addReliever(IMemoryReliever *reliever);
    void removeReliever(IMemoryReliever *reliever);
    void detachRun();
    void log(const char *format, ...) const __attribute__((format(printf, 2, 3)));
    void setLimit(memsize_t bytes);

    bool isClosed() const { return closed.load(std::memory_order_seq_cst); }
    size_t numPages() const { return pagesInUse.load(std::memory_order_relaxed); }

    std::atomic<uint64_t> inUse{0}, peak{0}; // bytes
    std::atomic<bool> tracePeak{false};
    PageUse rowUse = PageUse::rows;
    HeapSet common{*this};
    RunHeap *nextIdle = nullptr; // while it waits for its next run

private:
    uint32_t addOwnerLocked(unsigned activityId, IRowEnd *end) NEEDS_LOCK(ownerGuard);
    /// Without a lock: `visit` may release rows.
    template <class F> void forEachSet(F visit)
    {
        visit(common);
        const size_t count = numOwnSets.load(std::memory_order_acquire);
        for (size_t i = 0; i < count; i++)
            visit(queryOwnSet(i));
    }
    HeapSet &queryOwnSet(size_t index)
    {
        LockScope block(ownerGuard);
        return *ownSets[index];
    }
    bool trimSets();
    void noteTracedPeak();
    bool makeRoom(unsigned roundsSeen);
    Relief askRelievers();

    std::atomic<bool> closed{true};
    std::atomic<uint32_t> holds{0};
    std::atomic<size_t> pagesInUse{0};
    std::atomic<uint64_t> limit{0};
    std::atomic<uint64_t> tracedPeak{0};

    std::atomic<ITimeLimiter *> limiter{nullptr};
    std::atomic<const IContextLogger *> logger{nullptr};
    std::atomic<uint64_t> lastCheck{0}; // cycles

    // Owners are found without a lock: pieces of doubling size that never move.
    static constexpr unsigned firstPiece = 64;
    std::atomic<RowOwner *> ownerPieces[26]{};
    std::atomic<uint32_t> ownerCount{0};
    BriefMutex ownerGuard;                                                         // of changes to the owners, too
    std::vector<std::pair<unsigned, uint32_t>> plainOwners GUARDED_BY(ownerGuard); // by activity, sorted
    std::vector<HeapSet *> ownSets GUARDED_BY(ownerGuard), idleSets GUARDED_BY(ownerGuard); // with room for all sets
    std::atomic<size_t> numOwnSets{0};

    Mutex reliefGuard; // not held while relievers are asked
    Condition reliefEnded;
    std::vector<IMemoryReliever *> relievers GUARDED_BY(reliefGuard);
    std::atomic<bool> mayHaveRelievers{false};
    IMemoryReliever *asked GUARDED_BY(reliefGuard) = nullptr;
    bool relieving GUARDED_BY(reliefGuard) = false;
    pthread_t relievingThread GUARDED_BY(reliefGuard) = 0;
    std::atomic<unsigned> reliefRounds{0}; // that gave memory back
};
RunHeap &runOf(IRowManager &manager);

struct ActivityRows
{
    unsigned activityId = 0;
    uint64_t rows = 0, bytes = 0;
};
/// What is alive now, largest first.
std::vector<ActivityRows> rowsByActivity(RunHeap &run);

/// Gives a place back, from any thread.
void freePlace(RowHead *head, Page &page);
inline Page &pageOf(const void *place)
{
    return region.pages[(reinterpret_cast<uintptr_t>(place) - region.start) >> pageShift];
}
[[nodiscard]] IHeapFullException *createHeapFullException(uint64_t bytes, unsigned activityId);

/// The process's heap of data blocks.
bool trimDataBlocks();
void freeDataBlock(const void *row, Page &page);

} // namespace quirnmem
