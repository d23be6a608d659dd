#pragma once

#include "platform/rowmem/pages.h"
#include "platform/rowmem/turns.h"
#include "platform/threads/lock.h"

#include <bit>
#include <vector>

class IContextLogger;

// How rows are allocated and released.
//
// A page is open on at most one thread at a time. Only this thread takes places from it, and the places that the thread
// releases itself can be taken again at once. Neither needs a lock or an atomic operation.
//
// If another thread releases places, it pushes them on the `freed` list of the page, as soon as it releases one of
// another page. The thread that pushes the first places also puts the page on the `ready` list of the heap. Only from
// there can the page be opened again, with all places that were freed on it. So a page with freed places is on the
// `ready` list, or a thread is about to put it there, and nobody may give the page away before.
//
// A thread closes its pages when its job ends, and when it trims or ends a run. The objects described here are
// never deleted, only reused, because a row may be released long after its run.

namespace quirnmem {

class RunHeap;

constexpr uint8_t freedByte = 0xDE; // fills freed rows that are checked

/// Returns the mark of a place: its offset in the page plus 1, so that 0 means "no place".
inline uint32_t markOf(const char *pageStart, const RowHead *head)
{
    return uint32_t(reinterpret_cast<const char *>(head) - pageStart) + 1;
}
inline RowHead *placeAt(char *pageStart, uint32_t mark) { return reinterpret_cast<RowHead *>(pageStart + mark - 1); }

/// A page from which one thread takes places.
struct OpenPage
{
    SizeHeap *heap = nullptr;
    Page *page = nullptr;
    char *start = nullptr; // the start of the page
    uint32_t chain = 0;    // the mark of the first free place
    uint32_t free = 0;     // how many places are in the chain

    /// Returns null if the page has no free place left.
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
    /// Returns the free places to the heap. Another thread may then open the page.
    void close();

private:
    /// Takes a place that was never in use.
    RowHead *cut()
    {
        const uint16_t uncut = page->uncut.load(std::memory_order_relaxed);
        if (!uncut)
            return nullptr;
        auto *head = reinterpret_cast<RowHead *>(start + size_t(page->places - uncut) * page->placeSize);
        head->count.store(0, std::memory_order_relaxed); // set before other threads can see the place
        page->uncut.store(uint16_t(uncut - 1), std::memory_order_release);
        return head;
    }
};

/// Places that a thread has freed on a page that is not open on it. They return to the page together, because each
/// return is an atomic operation.
struct FreedPlaces
{
    Page *page = nullptr;
    uint32_t chain = 0; // the mark of the first place
    uint32_t number = 0;

    void put(RowHead *head, Page &of)
    {
        if (page != &of) {
            giveBack();
            page = &of;
        }
        head->owner.store(chain, std::memory_order_relaxed);
        chain = markOf(of.start, head);
        ++number;
    }
    void giveBack();
};

/// All pages that are open on one thread. Each heap always uses the same slot.
struct OpenPages
{
    static constexpr unsigned number = 64;

    OpenPage pages[number];
    FreedPlaces freed;
    uint64_t used = 0;   // one bit for each slot
    uint32_t thread = 0; // the number of the thread, from 1
    bool hooked = false; // whether the pages are closed when the thread's job ends
};
/// Null until the thread allocates its first row. The library is loaded with the program, so it can use the fast kind
/// of thread-local variable.
extern constinit thread_local OpenPages *myPages __attribute__((tls_model("initial-exec")));
void closeMyPages();

/// Allocates places of one size.
class alignas(64) SizeHeap
{
public:
    /// A place size of 0 is for rows that have pages of their own.
    SizeHeap(RunHeap &run, uint32_t placeSize);

    /// Returns a place with one reference and the given owner. `scans` counts how often a new page was needed.
    RowHead *allocate(uint32_t owner, std::atomic<uint64_t> &scans)
    {
        RowHead *head = myPages ? allocateFrom(*myPages, owner) : nullptr;
        return head ? head : begin(allocateSlowly(owner, scans), owner);
    }
    /// Does the same if the calling thread's page has a free place. If not, returns null.
    RowHead *allocateFrom(OpenPages &mine, uint32_t owner)
    {
        OpenPage &from = mine.pages[slot];
        RowHead *head = __builtin_expect(from.heap == this, 1) ? from.take() : nullptr;
        return __builtin_expect(head != nullptr, 1) ? begin(head, owner) : nullptr;
    }
    /// Allocates without using the calling thread's pages. Returns null if there is no memory for data blocks.
    RowHead *allocateShared(uint32_t owner);

    void add(Page &page);
    void remove(Page &page);
    void putReady(Page &page);
    void putFresh(Page &page);
    /// Returns completely free pages to the process, except those that are open. Returns true if there were any.
    bool trim();
    /// Calls visit(page, end of the part that has held rows) for each page, while holding the heap's lock.
    template <class F> void forEachPage(F visit)
    {
        LockScope block(lock);
        for (Page *page = pages.load(std::memory_order_relaxed); page; page = page->next)
            visit(*page,
                  page->start + size_t(page->places - page->uncut.load(std::memory_order_acquire)) * page->placeSize);
    }

    RunHeap &run;
    const uint32_t placeSize;
    const uint8_t slot;

private:
    static RowHead *begin(RowHead *head, uint32_t owner)
    {
        head->owner.store(owner, std::memory_order_relaxed);
        head->count.store(1, std::memory_order_release);
        return head;
    }
    RowHead *allocateSlowly(uint32_t owner, std::atomic<uint64_t> &scans);
    RowHead *takeShared(uint32_t owner);
    bool takePage(OpenPage &into) NEEDS_LOCK(lock);
    void prepare(Page &page);
    void removeLocked(Page &page) NEEDS_LOCK(lock);
    Page *takeFreePages() NEEDS_LOCK(lock);
    bool isWhollyFree(Page &page) NEEDS_LOCK(lock);

    alignas(64) std::atomic<Page *> ready{nullptr};
    alignas(64) BriefMutex lock;
    Page *taken GUARDED_BY(lock) = nullptr; // ready pages that wait to be used
    Page *fresh GUARDED_BY(lock) = nullptr; // pages without rows
    std::atomic<Page *> pages{nullptr};     // all pages; the list changes only under the lock
    OpenPage shared GUARDED_BY(lock);       // the page that allocateShared uses
};

constexpr unsigned numSizeClasses = 62;
constexpr uint32_t maxPlaceSize = 32768;
unsigned sizeClassOfLarger(uint32_t placeSize);
inline unsigned sizeClassOf(uint32_t placeSize)
{
    return __builtin_expect(placeSize <= 256, 1) ? (placeSize - 1) / 16 : sizeClassOfLarger(placeSize);
}
uint32_t placeSizeOf(unsigned sizeClass);

/// Heaps for all sizes. Each run has a set, and a pool may have its own.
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
    /// Does the same for places up to 256 bytes. Returns null for others, and before the first one of that size.
    SizeHeap *findSmall(uint64_t placeSize) const
    {
        return placeSize <= 256 ? heaps[(placeSize - 1) / 16].load(std::memory_order_acquire) : nullptr;
    }
    /// Allocates a row with pages of its own.
    RowHead *allocateLarge(uint64_t placeSize, uint32_t owner);
    bool trim();
    /// Calls the end hook of every row and frees the row, whatever its reference count.
    void freeAll();
    bool isEmpty();
    /// Calls visit(page, end of the part that has held rows) for each page, while holding the lock of the page's heap.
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
    std::atomic<uint64_t> made{0}; // one bit for each heap that exists
    static_assert(numSizeClasses <= 64);
    Mutex making;
    SizeHeap large;
};

struct RowOwner
{
    unsigned activityId;
    IRowEnd *end;
};

/// The memory of one run: its account, its heaps, and the owners of the rows. The manager, each page and each attached
/// data block hold it. After the last of them has let go, it is reused for another run.
class RunHeap
{
public:
    static RunHeap *open(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger, bool checkRows,
                         uint64_t now) UNCHECKED_LOCKS; // `now` is in cycles; no other thread has the object yet
    /// The run has ended. Rows that are left are freed without their end hooks.
    void close();

    /// Returns false if the bytes would exceed the limit. Never throws, and calls no code of others.
    bool charge(uint64_t bytes) { return charge(bytes, false); }
    /// Replies arrive on threads that cannot make room. If the run has relievers, they may exceed the limit until
    /// makeRoomForReplies is called.
    bool chargeReply(uint64_t bytes) { return charge(bytes, mayHaveRelievers.load(std::memory_order_relaxed)); }
    void discharge(uint64_t bytes);
    void makeRoomForReplies();
    bool isMemoryShort() const
    {
        const uint64_t used = inUse.load(std::memory_order_relaxed);
        return used > limit.load(std::memory_order_relaxed) / 2 || used > (pageSource().total() << pageShift) / 2;
    }
    void hold() { holds.fetch_add(1, std::memory_order_relaxed); }
    void drop();

    /// Takes pages that count towards the run. It may ask relievers for memory, or wait for other runs, checks the time
    /// limit of the run, and throws if there is no memory. If `replaced` is not null, its contents and its memory move
    /// to the new pages.
    Page *takePages(size_t count, uint32_t owner, Page *replaced = nullptr);
    void givePages(Page *first, size_t count);
    void waitForTurn();
    void checkTime();

    uint32_t addOwner(unsigned activityId, IRowEnd *end);
    uint32_t plainOwner(unsigned activityId);
    RowOwner &owner(uint32_t index) const;
    uint32_t numOwners() const { return ownerCount.load(std::memory_order_acquire); }

    /// Returns heaps for a single pool. After giveSet they can serve another pool, once they are empty.
    HeapSet *takeSet();
    void giveSet(HeapSet *set);
    /// Also closes the calling thread's pages. Returns true if there were completely free pages.
    bool trim();
    template <class F> void forEachPage(F visit)
    {
        forEachSet([&](HeapSet &set) { set.forEachPage(visit); });
    }

    void addReliever(IMemoryReliever *reliever);
    void removeReliever(IMemoryReliever *reliever);
    void detachRun();
    bool isDetached() const { return !logger.load(std::memory_order_relaxed); } // or it never had a run
    void log(const char *format, ...) const __attribute__((format(printf, 2, 3)));
    void setLimit(memsize_t bytes);

    bool isClosed() const { return closed.load(std::memory_order_seq_cst); }
    size_t numPages() const { return pagesInUse.load(std::memory_order_relaxed); }
    size_t numHeld() const { return inUse.load(std::memory_order_relaxed) >> pageShift; } // with attached data blocks
    /// Returns whether it holds so little that it never waits for others.
    bool isShort() const { return numHeld() <= pageSource().total() / 1024 + 8; }

    std::atomic<uint64_t> inUse{0}, peak{0}; // bytes
    std::atomic<bool> tracePeak{false};
    PageUse rowUse = PageUse::rows;
    HeapSet common{*this};
    Turns::Place place;          // among the runs that need much memory
    RunHeap *nextIdle = nullptr; // the next one in the list of run heaps that wait for a run

private:
    uint32_t addOwnerLocked(unsigned activityId, IRowEnd *end) NEEDS_LOCK(ownerGuard);
    /// Holds no lock during the calls, because `visit` may release rows.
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
    bool charge(uint64_t bytes, bool mayExceed);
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
    std::atomic<uint64_t> lastCheck{0}; // in cycles

    // Owners are found without a lock. They are in pieces that double in size and never move.
    static constexpr unsigned firstPiece = 64;
    std::atomic<RowOwner *> ownerPieces[26]{};
    std::atomic<uint32_t> ownerCount{0};
    BriefMutex ownerGuard;                                                         // also guards changes to the owners
    std::vector<std::pair<unsigned, uint32_t>> plainOwners GUARDED_BY(ownerGuard); // sorted by activity
    /// Each has room for all sets.
    std::vector<HeapSet *> ownSets GUARDED_BY(ownerGuard), idleSets GUARDED_BY(ownerGuard);
    std::atomic<size_t> numOwnSets{0};

    Mutex reliefGuard; // not held while relievers are asked
    Condition reliefEnded;
    std::vector<IMemoryReliever *> relievers GUARDED_BY(reliefGuard);
    std::atomic<bool> mayHaveRelievers{false};
    IMemoryReliever *asked GUARDED_BY(reliefGuard) = nullptr;
    bool relieving GUARDED_BY(reliefGuard) = false;
    pthread_t relievingThread GUARDED_BY(reliefGuard) = 0;
    std::atomic<unsigned> reliefRounds{0};  // how many rounds gave memory back
    std::atomic<unsigned> refusedBlocks{0}; // the number of numRefusedBlocks when the run last made room for replies
};
RunHeap &runOf(IRowManager &manager);

struct ActivityRows
{
    unsigned activityId = 0;
    uint64_t rows = 0, bytes = 0;
};
/// Returns how many rows of each activity are alive, the most bytes first.
std::vector<ActivityRows> rowsByActivity(RunHeap &run);

/// Frees a place. Any thread may call it.
void freePlace(RowHead *head, Page &page);
inline bool isRowMemory(const void *place)
{
    return (reinterpret_cast<uintptr_t>(place) - region.start) >> pageShift < region.numPages;
}
inline Page &pageOf(const void *place)
{
    return region.pages[(reinterpret_cast<uintptr_t>(place) - region.start) >> pageShift];
}
[[nodiscard]] IHeapFullException *createHeapFullException(uint64_t bytes, unsigned activityId);

/// These belong to the process's heap of data blocks.
bool trimDataBlocks();
extern std::atomic<unsigned> numRefusedBlocks; // how many blocks found no memory
void freeDataBlock(const void *row, Page &page);

} // namespace quirnmem
