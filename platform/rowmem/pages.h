#pragma once

#include "platform/rowmem/row.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <vector>

// Declarations that only the sources of this library share.

namespace quirnmem {

using namespace heap;

constexpr int errorQueryLimit = 3030;
constexpr int errorBadUse = 3031;

struct MemorySettings
{
    std::atomic<unsigned> traceLevel{1};
    std::atomic<memsize_t> traceSizeLimit{0};
    std::atomic<bool> checkRows{false};
};
extern MemorySettings settings;

/// The pages of the process. A thread needs a new page only once in hundreds of rows. But each run needs one, and short
/// runs take a page and give it back. So some single pages are kept outside the lock, for the threads that gave them
/// back.
class PageSource
{
public:
    void configure(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                   memsize_t warnAt, IMemoryReliever *warn);

    /// Takes adjacent pages. Returns null if there are none. The last pages of the region are reserved for data blocks,
    /// so that a node whose memory is full of rows can still receive, answer and free.
    Page *take(size_t count, PageUse use);
    void give(Page *first, size_t count);
    /// Returns the region to the system. Returns false if pages are in use.
    bool release();

    int lock(bool on);
    bool isLocked() const { return locked.load(std::memory_order_relaxed); }
    void excludeFromCore(bool exclude);
    size_t total();
    size_t used() const;

private:
    void reserve(size_t pages) NEEDS_LOCK(guard);
    void unmap() NEEDS_LOCK(guard);
    size_t findOne(size_t from, size_t to) const NEEDS_LOCK(guard);
    size_t findRun(size_t count) const NEEDS_LOCK(guard);
    void mark(size_t first, size_t count, bool free) NEEDS_LOCK(guard);
    void warnOfUse() NEEDS_LOCK(guard);
    struct Nearby;
    Nearby &nearby();
    bool putNearbyBack(); // returns true if there were any
    Page *takeLocked(size_t count, PageUse use);
    void putBack(Page *first, size_t count);

    struct alignas(64) Nearby
    {
        std::atomic<Page *> pages[4]{}; // pages for rows, which count as free
    };
    Nearby nearbyPages[64]; // the index depends on the thread
    Mutex guard;
    std::vector<uint64_t> freePages GUARDED_BY(guard); // one bit for each page
    size_t lowestFree GUARDED_BY(guard) = 0;           // no page before this one is free for rows
    void *mapping GUARDED_BY(guard) = nullptr;
    size_t mappingSize GUARDED_BY(guard) = 0;
    bool wantHuge GUARDED_BY(guard) = false, wantTransparent GUARDED_BY(guard) = false;
    memsize_t warnAt GUARDED_BY(guard) = 0;
    IMemoryReliever *warn GUARDED_BY(guard) = nullptr;
    bool warned GUARDED_BY(guard) = false;
    // These change only while no page is in use.
    size_t blocksFrom = 0; // pages from this one on are reserved for data blocks
    bool huge = false, retain = true;
    std::atomic<bool> locked{false};
    std::atomic<size_t> usedPages{0};    // includes the nearby pages
    std::atomic<size_t> idleResident{0}; // free pages that still hold memory of the system
};
PageSource &pageSource();

} // namespace quirnmem
