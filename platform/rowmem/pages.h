#pragma once

#include "platform/rowmem/row.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <vector>

// What the sources of this library share. Not for others.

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

/// The process's pages. Only touched once in hundreds of rows, but by each run: short ones take a page and give it
/// back. So some single pages wait outside the lock, for the threads that gave them.
class PageSource
{
public:
    void configure(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                   memsize_t warnAt, IMemoryReliever *warn);

    /// Pages side by side; null when there is none. The last pages of the region are for data blocks alone, so that a
    /// node full of rows still receives, answers and frees.
    Page *take(size_t count, PageUse use);
    void give(Page *first, size_t count);
    /// Gives the region back. False when pages are in use.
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
    bool putNearbyBack(); // true when there were any
    Page *takeLocked(size_t count, PageUse use);
    void putBack(Page *first, size_t count);

    struct alignas(64) Nearby
    {
        std::atomic<Page *> pages[4]{}; // for rows; they count as free
    };
    Nearby nearbyPages[64]; // by thread
    Mutex guard;
    std::vector<uint64_t> freePages GUARDED_BY(guard); // a bit each
    size_t lowestFree GUARDED_BY(guard) = 0;           // no free page for rows stands before this one
    void *mapping GUARDED_BY(guard) = nullptr;
    size_t mappingSize GUARDED_BY(guard) = 0;
    bool wantHuge GUARDED_BY(guard) = false, wantTransparent GUARDED_BY(guard) = false;
    memsize_t warnAt GUARDED_BY(guard) = 0;
    IMemoryReliever *warn GUARDED_BY(guard) = nullptr;
    bool warned GUARDED_BY(guard) = false;
    // These change only while no page is in use
    size_t blocksFrom = 0; // pages from here on are for data blocks
    bool huge = false, retain = true;
    std::atomic<bool> locked{false};
    std::atomic<size_t> usedPages{0};    // those nearby included
    std::atomic<size_t> idleResident{0}; // free pages that hold memory of the system
};
PageSource &pageSource();

} // namespace quirnmem
