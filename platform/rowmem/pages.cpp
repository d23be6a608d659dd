#include "platform/core/caught.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/rowmem/heap.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <sys/mman.h>

namespace quirnmem {

Region heap::region;
MemorySettings settings;

static constexpr memsize_t defaultLimit = memsize_t(1) << 30;
static constexpr size_t hugePageSize = size_t(2) << 20;
static constexpr size_t none = SIZE_MAX;
/// If there are more free pages than this, they return their memory to the system, unless it is to be retained.
static constexpr size_t maxIdleResident = (size_t(64) << 20) / pageSize;

PageSource &pageSource()
{
    static PageSource &instance = *new PageSource; // never deleted, because rows may be released until the process ends
    return instance;
}

void PageSource::configure(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory,
                           memsize_t limit, memsize_t warnAtBytes, IMemoryReliever *warnWhom)
{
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
        reserve(std::max<memsize_t>(limit ? limit : defaultLimit, memsize_t(4) << 20) >> pageShift);
    }
    if (int error = lock(lockMemory))
        logOperatorWarning("Row memory could not be locked: %s", strerror(error));
}

void PageSource::reserve(size_t pages)
{
    size_t size = pages << pageShift;
    size_t aligned = (size + hugePageSize - 1) & ~(hugePageSize - 1);
    constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS;
    huge = false;
    if (wantHuge) {
        mapping = mmap(nullptr, mappingSize = aligned, access, kind | MAP_HUGETLB, -1, 0);
        huge = mapping != MAP_FAILED;
        if (!huge)
            logOperatorWarning("Huge pages are not available for row memory: %s", strerror(errno));
    }
    if (!huge)
        mapping = mmap(nullptr, mappingSize = aligned + hugePageSize, access, kind | MAP_NORESERVE, -1, 0);
    size_t tableSize = pages * sizeof(Page);
    void *table = mapping == MAP_FAILED ? MAP_FAILED : mmap(nullptr, tableSize, access, kind | MAP_NORESERVE, -1, 0);
    if (table == MAP_FAILED) {
        if (mapping != MAP_FAILED)
            munmap(mapping, mappingSize);
        mapping = nullptr;
        throwOutOfMemory(size);
    }
    region.start = (reinterpret_cast<uintptr_t>(mapping) + hugePageSize - 1) & ~uintptr_t(hugePageSize - 1);
    region.numPages = pages;
    region.pages = static_cast<Page *>(table); // all entries start as zeros, which is correct
    if (wantTransparent && !huge)
        madvise(mapping, mappingSize, MADV_HUGEPAGE);
    if (settings.traceLevel.load(std::memory_order_relaxed) < 2)
        madvise(mapping, mappingSize, MADV_DONTDUMP);

    freePages.assign((pages + 63) / 64, 0);
    mark(0, pages, true);
    blocksFrom = pages - std::max<size_t>(pages / 50, 16);
    lowestFree = 0;
    idleResident = 0;
}

void PageSource::unmap()
{
    if (!mapping)
        return;
    munmap(mapping, mappingSize);
    munmap(region.pages, region.numPages * sizeof(Page));
    mapping = nullptr;
    region = Region();
    locked = false;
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

void PageSource::mark(size_t first, size_t count, bool free)
{
    for (size_t i = first; i < first + count; i++) {
        uint64_t bit = uint64_t(1) << (i & 63);
        freePages[i / 64] = free ? freePages[i / 64] | bit : freePages[i / 64] & ~bit;
    }
}

size_t PageSource::findOne(size_t from, size_t to) const
{
    for (size_t word = from / 64; word * 64 < to; word++) {
        uint64_t bits = freePages[word];
        if (word == from / 64)
            bits &= ~uint64_t(0) << (from & 63);
        if (bits) {
            size_t found = word * 64 + size_t(std::countr_zero(bits));
            return found < to ? found : none;
        }
    }
    return none;
}

/// Finds `count` adjacent pages. It searches from the end of the rows' pages, because single pages are taken and
/// returned at the start.
size_t PageSource::findRun(size_t count) const
{
    size_t length = 0;
    for (size_t i = blocksFrom; i-- > lowestFree;) {
        if (!freePages[i / 64]) { // all pages of this word are in use
            length = 0;
            i &= ~size_t(63);
        } else if (!(freePages[i / 64] >> (i & 63) & 1)) {
            length = 0;
        } else if (++length == count) {
            return i;
        }
    }
    return none;
}

PageSource::Nearby &PageSource::nearby()
{
    return nearbyPages[(myHands ? myHands->thread : 0) % std::size(nearbyPages)];
}

size_t PageSource::used() const
{
    size_t idle = 0;
    for (const Nearby &near : nearbyPages)
        for (const std::atomic<Page *> &page : near.pages)
            idle += page.load(std::memory_order_relaxed) != nullptr;
    const size_t all = usedPages.load(std::memory_order_relaxed);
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

Page *PageSource::take(size_t count, PageUse use)
{
    if (count == 1 && use != PageUse::blocks)
        for (std::atomic<Page *> &place : nearby().pages)
            if (place.load(std::memory_order_relaxed))
                if (Page *page = place.exchange(nullptr, std::memory_order_acquire))
                    return page;
    for (;;)
        if (Page *page = takeLocked(count, use); page || !putNearbyBack())
            return page;
}

Page *PageSource::takeLocked(size_t count, PageUse use)
{
    LockScope block(guard);
    if (!mapping)
        reserve(defaultLimit >> pageShift);
    size_t first = none;
    if (use == PageUse::blocks)
        first = findOne(blocksFrom, region.numPages);
    if (first == none)
        first = count == 1 ? findOne(lowestFree, blocksFrom) : findRun(count);
    if (first == none)
        return nullptr;
    mark(first, count, false);
    if (count == 1 && first < blocksFrom)
        lowestFree = first + 1;
    for (size_t i = first; i < first + count; i++) {
        idleResident -= region.pages[i].resident;
        region.pages[i].resident = false;
    }
    usedPages.fetch_add(count, std::memory_order_relaxed);
    Page *page = region.pages + first;
    page->start = reinterpret_cast<char *>(region.start + (first << pageShift));
    if (warnAt && !warned && usedPages << pageShift >= warnAt && used() << pageShift >= warnAt) {
        warned = true;
        warnOfUse();
    }
    return page;
}

void PageSource::give(Page *page, size_t count)
{
    page->use.store(PageUse::none, std::memory_order_relaxed);
    if (count == 1 && size_t(page - region.pages) < blocksFrom)
        for (std::atomic<Page *> &place : nearby().pages) {
            Page *noPage = nullptr;
            if (!place.load(std::memory_order_relaxed) &&
                place.compare_exchange_strong(noPage, page, std::memory_order_release, std::memory_order_relaxed))
                return;
        }
    putBack(page, count);
}

void PageSource::putBack(Page *page, size_t count)
{
    size_t first = size_t(page - region.pages);
    bool keep = huge || retain || isLocked() || idleResident + count <= maxIdleResident;
    if (!keep)
        madvise(page->start, count << pageShift, MADV_DONTNEED);
    LockScope block(guard);
    for (size_t i = first; i < first + count; i++)
        region.pages[i].resident = keep;
    idleResident += keep ? count : 0;
    mark(first, count, true);
    if (first < blocksFrom)
        lowestFree = std::min(lowestFree, first);
    usedPages.fetch_sub(count, std::memory_order_relaxed);
    if (warned && used() << pageShift < warnAt)
        warned = false;
}

void PageSource::warnOfUse()
{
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

int PageSource::lock(bool on)
{
    LockScope block(guard);
    if (on == isLocked())
        return 0;
    if (!mapping)
        reserve(defaultLimit >> pageShift);
    // Pages are locked when they are first used, because locking must not fill the whole region.
    if (on ? mlock2(mapping, mappingSize, MLOCK_ONFAULT) : munlock(mapping, mappingSize))
        return errno;
    locked = on;
    return 0;
}

void PageSource::excludeFromCore(bool exclude)
{
    LockScope block(guard);
    if (mapping)
        madvise(mapping, mappingSize, exclude ? MADV_DONTDUMP : MADV_DODUMP);
}

size_t PageSource::total()
{
    LockScope block(guard);
    return mapping ? region.numPages : defaultLimit >> pageShift;
}

} // namespace quirnmem
