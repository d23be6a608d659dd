#pragma once

#include "platform/rowmem/row.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <vector>

// Declarations that only the sources of this library share.

namespace quirnmem {

using namespace heap;

constexpr int errorQueryLimit = 3030, errorBadUse = 3031;

struct MemorySettings
{
    std::atomic<unsigned> traceLevel{1};
    std::atomic<memsize_t> traceSizeLimit{0};
    std::atomic<bool> checkRows{false};
};
extern MemorySettings settings;

/// A set of pages by their numbers.
class PageSet
{
public:
    void reset(size_t numPages) { words.assign((numPages + 63) / 64, 0); }
    /// Adds or removes adjacent pages. Returns how many of them this has changed.
    size_t set(size_t first, size_t count, bool isIn);
    size_t findFirst(size_t from) const; // returns SIZE_MAX if there is none

    struct Pages
    {
        size_t first, count;
    };
    /// Finds the last pages before `end` that are adjacent and at least `fewest`, and returns up to `most` of them. If
    /// there are none, the count is 0.
    Pages findLast(size_t fewest, size_t most, size_t end) const;

private:
    std::vector<uint64_t> words;
};

/// The pages of the process. A thread needs a new page only once in hundreds of rows. But each run needs one, and short
/// runs take a page and give it back. So some single pages are kept outside the lock, for the threads that gave them
/// back.
///
/// A long row needs adjacent pages, and short rows that stay are scattered over all pages that were ever in use. So the
/// region has several times as many pages as may be in use. Single pages are taken from its start, and adjacent ones
/// from its end. Pages in use and free ones that still have memory of the system are never more than the limit.
class PageSource
{
public:
    void configure(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                   memsize_t warnAt, IMemoryReliever *warn);

    /// Takes adjacent pages. Returns null if there are none. The last free ones are reserved for data blocks, so that a
    /// node whose memory is full of rows can still receive, answer and free. Some more are reserved for short runs.
    Page *take(size_t count, PageUse use, bool isShortRun) { return take(count, use, isShortRun, 0); }
    void give(Page *first, size_t count);
    /// Moves the contents of `had` pages to more pages, and gives back the old ones. The memory moves with the
    /// contents, so this needs no more than what is added. Returns null if there is not enough. Then nothing has
    /// changed.
    Page *widen(Page *first, size_t had, size_t count, PageUse use, bool isShortRun);
    /// Returns the region to the system. Returns false if pages are in use.
    bool release();

    int lock(bool on);
    bool isLocked() const { return locked.load(std::memory_order_relaxed); }
    void excludeFromCore(bool exclude);
    size_t total() const; // how many may be in use
    size_t used() const;
    size_t numFree() const // without the nearby pages
    {
        const size_t most = total(), inUse = usedPages.load(std::memory_order_relaxed);
        return most > inUse ? most - inUse : 0;
    }
    /// Returns whether more than half of the pages that may be in use are.
    bool isShort() const { return usedPages.load(std::memory_order_relaxed) > mostPages / 2; }

private:
    void reserve(size_t pages, size_t times = 4) NEEDS_LOCK(guard);
    int lockRegion() const NEEDS_LOCK(guard);
    void unmap() NEEDS_LOCK(guard);
    void warnOfUse() NEEDS_LOCK(guard);
    struct Nearby;
    Nearby &nearby();
    bool putNearbyBack(); // returns true if there were any
    Page *take(size_t count, PageUse use, bool isShortRun, size_t replaced);
    Page *takeLocked(size_t count, PageUse use, bool isShortRun, size_t replaced);
    void putBack(Page *first, size_t count, size_t replaced = 0);
    void dropIdle(size_t count) NEEDS_LOCK(guard);
    void dropMemory(const char *start, size_t pages) const;

    struct alignas(64) Nearby
    {
        std::atomic<Page *> pages[4]{}; // pages for rows, which count as free
    };
    Nearby nearbyPages[64]; // the index depends on the thread
    Mutex guard;
    PageSet freePages GUARDED_BY(guard);
    PageSet idlePages GUARDED_BY(guard);     // free pages that still have memory of the system
    size_t lowestFree GUARDED_BY(guard) = 0; // no page before this one is free
    void *mapping GUARDED_BY(guard) = nullptr;
    size_t mappingSize GUARDED_BY(guard) = 0;
    bool wantHuge GUARDED_BY(guard) = false, wantTransparent GUARDED_BY(guard) = false;
    memsize_t warnAt GUARDED_BY(guard) = 0;
    IMemoryReliever *warn GUARDED_BY(guard) = nullptr;
    bool warned GUARDED_BY(guard) = false;
    // These change only while no page is in use.
    std::atomic<size_t> mostPages{0}; // that may be in use; 0: nothing is reserved yet
    bool huge = false, retain = true;
    std::atomic<bool> locked{false};
    std::atomic<size_t> usedPages{0}; // includes the nearby pages
    std::atomic<size_t> numIdle{0};   // the number of idlePages
};
PageSource &pageSource();

} // namespace quirnmem
