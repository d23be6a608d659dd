/*
 * Hands out runs of memory pages from one reserved address range and takes them back, within a
 * limit on the pages in use. Two bit sets guarded by one lock track the range: which pages are
 * free, and which of those still hold memory from the system. Single pages pass first through
 * small per-thread places that need no lock; these still count as used, so paths that need an
 * exact count or run short of pages empty them first. The range is reserved on first use or by
 * configuring, and can be replaced only while no page is in use.
 */
#include "platform/core/caught.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/rowmem/heap.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <sys/mman.h>
#include <sys/resource.h>

namespace quirnmem {

Region heap::region;
MemorySettings settings;

// Applies when the configured limit is 0, and when a page is taken or locking is switched on
// before anything was reserved.
static constexpr memsize_t defaultLimit = memsize_t(1) << 30;
static constexpr size_t hugePageSize = size_t(2) << 20;
/// If there are more free pages than this, they return their memory to the system, unless it is to be retained.
static constexpr size_t maxIdlePages = (size_t(64) << 20) / pageSize;

// Works word by word and returns how many bits really changed, which callers use to keep numIdle
// exact even if part of the range already had the wanted state.
size_t PageSet::set(size_t first, size_t count, bool isIn)
{
    size_t changed = 0;
    for (const size_t end = first + count; first < end;) {
        // For first 60 and count 10, the first round covers 4 bits (60 to 63) and the second 6
        // bits (64 to 69). ofWord is at least 1 here, so the right shift stays below 64, where it
        // would be undefined.
        const size_t ofWord = std::min(64 - first % 64, end - first);
        const uint64_t mask = ~uint64_t(0) >> (64 - ofWord) << first % 64;
        uint64_t &word = words[first / 64];
        changed += size_t(std::popcount((isIn ? ~word : word) & mask));
        word = isIn ? word | mask : word & ~mask;
        first += ofWord;
    }
    return changed;
}

size_t PageSet::findFirst(size_t from) const
{
    // Hides the pages below `from` in its own word; the loop clears this mask for the words after
    // it.
    uint64_t before = (uint64_t(1) << from % 64) - 1;
    for (size_t word = from / 64; word < words.size(); ++word, before = 0)
        if (const uint64_t bits = words[word] & ~before)
            return word * 64 + size_t(std::countr_zero(bits));
    return SIZE_MAX;
}

// Searches downwards from `end` for a run of at least `fewest` pages and returns at most `most` of
// them, taken from the run's upper end. With pages 10 to 19 set, most 4 and end 20, the run is
// counted down to 10 and the result starts at 10 + 10 - 4 = 16. Without a match, first is SIZE_MAX
// and the count is 0.
PageSet::Pages PageSet::findLast(size_t fewest, size_t most, size_t end) const
{
    size_t found = 0; // from `end` on
    while (end) {
        const size_t ofWord = (end - 1) % 64 + 1;
        // Moves page end - 1 to the top bit, so that counting leading ones measures the run that
        // ends there.
        const uint64_t bits = words[(end - 1) / 64] << (64 - ofWord);
        const auto ones = size_t(std::countl_one(bits));
        found += ones;
        end -= ones;
        if (found >= most)
            return {end + found - most, most};
        // The run reaches the bottom of this word and may go on in the next lower one, so found is
        // kept.
        if (ones == ofWord)
            continue;
        if (found >= fewest)
            break;
        found = 0;
        // Skips the gap below the run. The shifts fill in zeros that stand for no pages, hence the
        // cap at what is left of this word.
        end -= std::min(size_t(std::countl_zero(bits << ones)), ofWord - ones);
    }
    return found >= fewest ? Pages{end, found} : Pages{SIZE_MAX, 0};
}

/// Long rows are moved in pieces of so many pages. The memory of each piece is free before the next one is moved.
static constexpr size_t movedAtOnce = 32;

PageSource &pageSource()
{
    static PageSource &instance = *new PageSource; // never deleted, because rows may be released until the process ends
    return instance;
}

void PageSource::configure(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory,
                           memsize_t limit, memsize_t warnAtBytes, IMemoryReliever *warnWhom)
{
    // Pages kept nearby count in usedPages and would make the check below fail although no row
    // exists. This must come before the lock is taken, since putBack takes it too.
    putNearbyBack();
    {
        LockScope block(guard);
        if (usedPages) // another thread may have put a page nearby in the meantime
            throwError(MSGAUD_operator, errorBadUse, "The row memory's limit cannot be set while rows exist");
        unmap();
        wantHuge = hugePages;
        wantTransparent = transparentHugePages;
        retain = retainMemory;
        warnAt = warnAtBytes;
        warn = warnWhom;
        const size_t pages = std::max<memsize_t>(limit ? limit : defaultLimit, memsize_t(4) << 20) >> pageShift;
        reserve(pages);
        if (lockMemory && lockRegion()) { // the system may allow to lock as much as may be in use
            unmap();
            // Passing 1 reserves no more addresses than may be in use, so that locking asks for
            // less.
            reserve(pages, 1);
        }
    }
    // Called after the block has ended, because lock takes the guard itself.
    if (int error = lock(lockMemory))
        logOperatorWarning("Row memory could not be locked: %s", strerror(error));
}

/// Returns how many addresses to reserve for that much row memory. They cost nothing, unless they are limited, or the
/// system counts them as memory.
static size_t chooseAddresses(size_t size, size_t times)
{
    int overcommit = 0;
    std::ifstream("/proc/sys/vm/overcommit_memory") >> overcommit;
    rlimit limit{};
    getrlimit(RLIMIT_AS, &limit);
    // Half of the address limit is left to the rest of the process, but the result never falls
    // below size. For a size of 1 GiB, times 4 and a limit of 6 GiB, it is min(4, 3) = 3 GiB.
    return overcommit == 2 ? size : std::max(size, std::min(times * size, limit.rlim_cur / 2));
}

/// Reserves addresses for that many pages, if possible several times as many.
void PageSource::reserve(size_t pages, size_t times)
{
    auto align = [](size_t size) { return (size + hugePageSize - 1) & ~(hugePageSize - 1); };
    constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS;
    size_t size = pages << pageShift;
    huge = false;
    if (wantHuge) { // these are memory even while they are free
        mapping = mmap(nullptr, mappingSize = align(size), access, kind | MAP_HUGETLB, -1, 0);
        huge = mapping != MAP_FAILED;
        if (!huge)
            logOperatorWarning("Huge pages are not available for row memory: %s", strerror(errno));
    }
    if (!huge) {
        size = chooseAddresses(size, times);
        // The extra huge page leaves room to round the start of the region up to a 2 MiB boundary.
        mapping = mmap(nullptr, mappingSize = align(size) + hugePageSize, access, kind | MAP_NORESERVE, -1, 0);
    }
    const size_t numPages = size >> pageShift, tableSize = numPages * sizeof(Page);
    void *table = mapping == MAP_FAILED ? MAP_FAILED : mmap(nullptr, tableSize, access, kind | MAP_NORESERVE, -1, 0);
    if (table == MAP_FAILED) {
        if (mapping != MAP_FAILED)
            munmap(mapping, mappingSize);
        // Marks the region as not reserved, so that a later call can try again.
        mapping = nullptr;
        throwOutOfMemory(size);
    }
    // A mapping at 0x7f0000100000 gives a region that starts at 0x7f0000200000. Unmapping still
    // needs the original address, which stays in mapping.
    region.start = (reinterpret_cast<uintptr_t>(mapping) + hugePageSize - 1) & ~uintptr_t(hugePageSize - 1);
    region.numPages = numPages;
    region.pages = static_cast<Page *>(table); // all entries start as zeros, which is correct
    if (wantTransparent && !huge)
        madvise(mapping, mappingSize, MADV_HUGEPAGE);
    if (settings.traceLevel.load(std::memory_order_relaxed) < 2)
        madvise(mapping, mappingSize, MADV_DONTDUMP);

    freePages.reset(numPages);
    freePages.set(0, numPages, true);
    idlePages.reset(numPages);
    numIdle = lowestFree = 0;
    // The limit is what was asked for, not numPages: surplus addresses make long runs easier to
    // find, but do not allow more use.
    mostPages = pages;
}

// The caller holds the guard and has made sure that no page is in use, because every page's start
// and table entry becomes invalid here.
void PageSource::unmap()
{
    if (!mapping)
        return;
    munmap(mapping, mappingSize);
    munmap(region.pages, region.numPages * sizeof(Page));
    mapping = nullptr;
    region = Region();
    locked = false;
    mostPages = 0;
}

bool PageSource::release()
{
    putNearbyBack();
    LockScope block(guard);
    if (usedPages) // another thread may have put a page nearby in the meantime
        return false;
    unmap();
    return true;
}

PageSource::Nearby &PageSource::nearby()
{
    // Threads without pages of their own share the first entry, and others may share one too, so
    // the places are atomic.
    return nearbyPages[(myPages ? myPages->thread : 0) % std::size(nearbyPages)];
}

size_t PageSource::used() const
{
    size_t idle = 0;
    for (const Nearby &near : nearbyPages)
        for (const std::atomic<Page *> &page : near.pages)
            idle += page.load(std::memory_order_relaxed) != nullptr;
    const size_t all = usedPages.load(std::memory_order_relaxed);
    // The counters are read at different moments, so the nearby pages can seem to outnumber the
    // used ones; the result is then 0 instead of wrapping around.
    return all > idle ? all - idle : 0;
}

bool PageSource::putNearbyBack()
{
    bool any = false;
    for (Nearby &near : nearbyPages)
        for (std::atomic<Page *> &place : near.pages)
            if (Page *page = place.exchange(nullptr, std::memory_order_acquire)) {
                putBack(page, 1);
                any = true;
            }
    return any;
}

// Tries a nearby page first, then the shared sets. If those have too little, all nearby pages are
// put back and it tries again, until nothing is left to put back; then it returns null.
Page *PageSource::take(size_t count, PageUse use, bool isShortRun, size_t replaced)
{
    if (count == 1 && use != PageUse::blocks)
        for (std::atomic<Page *> &place : nearby().pages)
            if (place.load(std::memory_order_relaxed))
                if (Page *page = place.exchange(nullptr, std::memory_order_acquire))
                    return page;
    for (;;)
        if (Page *page = takeLocked(count, use, isShortRun, replaced); page || !putNearbyBack())
            return page;
}

/// `replaced` pages will come back at once, and do not count any more.
Page *PageSource::takeLocked(size_t count, PageUse use, bool isShortRun, size_t replaced)
{
    LockScope block(guard);
    if (!mapping)
        reserve(defaultLimit >> pageShift);
    // Keeps the last pages for those who need them most. With mostPages 16384, both shares are
    // 327: blocks may use everything, short runs must leave 327 pages, and longer runs 654.
    const size_t forShortRuns = mostPages / 50, forBlocks = std::max<size_t>(forShortRuns, 16);
    const size_t reserved = use == PageUse::blocks ? 0 : isShortRun ? forBlocks : forBlocks + forShortRuns;
    if (usedPages + count - replaced + reserved > mostPages)
        return nullptr;
    // Single pages come from the bottom and runs from the top, which keeps single pages from
    // splitting the space for runs.
    const size_t first =
        count == 1 ? freePages.findFirst(lowestFree) : freePages.findLast(count, count, region.numPages).first;
    if (first == SIZE_MAX)
        return nullptr;
    freePages.set(first, count, false);
    // Nothing below first was free. Taking a run leaves lowestFree alone, as it need only be a
    // lower bound.
    if (count == 1)
        lowestFree = first + 1;
    usedPages += count - replaced;
    numIdle -= idlePages.set(first, count, false);
    // Free pages that still hold memory count against the limit as well. With mostPages 1000, 990
    // used and 40 idle, 30 are too many; dropIdle rounds that up to 256 and so drops all 40.
    if (usedPages + numIdle > mostPages && !huge)
        dropIdle(usedPages + numIdle - mostPages);
    Page *page = region.pages + first;
    page->start = reinterpret_cast<char *>(region.start + (first << pageShift));
    // The cheap test of usedPages comes first, because used() has to look through all nearby
    // places.
    if (warnAt && !warned && usedPages << pageShift >= warnAt && used() << pageShift >= warnAt) {
        warned = true;
        warnOfUse();
    }
    return page;
}

// Moves a run to a larger one. On null the old run is untouched; otherwise it has been given back
// and must not be used. Going from 4 to 6 pages raises usedPages by 2 in take, and putBack then
// changes it by 0.
Page *PageSource::widen(Page *page, size_t had, size_t count, PageUse use, bool isShortRun)
{
    Page *wider = take(count, use, isShortRun, had);
    if (!wider)
        return nullptr;
    for (size_t done = 0, pages; done < had; done += pages) {
        // A run of 70 pages moves as 32, 32 and 6, so old and new memory overlap by about one
        // piece rather than by the whole run.
        pages = std::min(movedAtOnce, had - done);
        const char *from = page->start + (done << pageShift);
        memcpy(wider->start + (done << pageShift), from, pages << pageShift);
        if (had > movedAtOnce && !huge)
            dropMemory(from, pages);
    }
    page->use.store(PageUse::none, std::memory_order_relaxed);
    putBack(page, had, had);
    return wider;
}

// A single page goes to an empty nearby place if there is one, keeping its memory and its count in
// usedPages. The release here pairs with the acquire in take, so the next owner sees what was
// written before.
void PageSource::give(Page *page, size_t count)
{
    page->use.store(PageUse::none, std::memory_order_relaxed);
    if (count == 1)
        for (std::atomic<Page *> &place : nearby().pages) {
            Page *noPage = nullptr;
            if (!place.load(std::memory_order_relaxed) &&
                place.compare_exchange_strong(noPage, page, std::memory_order_release, std::memory_order_relaxed))
                return;
        }
    putBack(page, count);
}

void PageSource::putBack(Page *page, size_t count, size_t replaced)
{
    const auto first = size_t(page - region.pages);
    // Must match the condition in widen under which the pieces were already dropped; such pages
    // hold no memory and are not marked idle.
    const bool isEmpty = replaced > movedAtOnce && !huge;
    const bool keep = !isEmpty && (huge || retain || isLocked() || numIdle + count <= maxIdlePages);
    // Has to happen before the pages are marked free, or another thread could take them and lose
    // what it wrote. It also keeps the system call outside the lock.
    if (!keep && !isEmpty)
        dropMemory(page->start, count);
    LockScope block(guard);
    if (keep)
        numIdle += idlePages.set(first, count, true);
    freePages.set(first, count, true);
    lowestFree = std::min(lowestFree, first);
    usedPages -= count - replaced;
    if (warned && used() << pageShift < warnAt)
        warned = false;
}

/// Drops the memory of that many free pages or more, so that not every page that is taken has to.
void PageSource::dropIdle(size_t count)
{
    constexpr size_t atOnce = 256;
    count = std::max(count, atOnce);
    // Goes from the top down, run by run, and ends early when no idle page is left.
    for (size_t end = region.numPages; count;) {
        const auto [first, found] = idlePages.findLast(1, count, end);
        if (!found)
            return;
        dropMemory(reinterpret_cast<char *>(region.start + (first << pageShift)), found);
        numIdle -= idlePages.set(first, found, false);
        count -= found;
        end = first;
    }
}

void PageSource::dropMemory(const char *start, size_t pages) const
{
    void *from = const_cast<char *>(start);
    const size_t size = pages << pageShift;
    const bool wasLocked = isLocked(); // the system keeps locked memory
    if (wasLocked)
        munlock(from, size);
    madvise(from, size, MADV_DONTNEED);
    if (wasLocked)
        mlock2(from, size, MLOCK_ONFAULT);
}

void PageSource::warnOfUse()
{
    // Relieving runs on its own thread, because the caller holds the guard, which releasing rows
    // may need.
    class Warning : public Thread
    {
    public:
        explicit Warning(IMemoryReliever *whom) : Thread("memorywarning"), whom(whom) {}
        int run() override
        {
            whom->relieve();
            return 0;
        }

    private:
        IMemoryReliever *const whom;
    };
    if (!warn)
        return;
    try {
        Owned<Warning>(new Warning(warn))->start();
    } catch (...) {
        dropCaught(); // the next page that is taken tries again
        warned = false;
    }
}

/// Pages are locked when they are first used, because locking must not fill the whole region.
int PageSource::lockRegion() const
{
    return mlock2(reinterpret_cast<void *>(region.start), region.numPages << pageShift, MLOCK_ONFAULT) ? errno : 0;
}

// Returns 0 or the system's error number; on failure, locked keeps its former value.
int PageSource::lock(bool on)
{
    LockScope block(guard);
    if (on == isLocked())
        return 0;
    if (!mapping)
        reserve(defaultLimit >> pageShift);
    const int error = on ? lockRegion() : munlock(mapping, mappingSize) ? errno : 0;
    if (!error)
        locked = on;
    return error;
}

void PageSource::excludeFromCore(bool exclude)
{
    LockScope block(guard);
    if (mapping)
        madvise(mapping, mappingSize, exclude ? MADV_DONTDUMP : MADV_DODUMP);
}

size_t PageSource::total() const
{
    const size_t known = mostPages.load(std::memory_order_relaxed);
    return known ? known : defaultLimit >> pageShift;
}

} // namespace quirnmem
