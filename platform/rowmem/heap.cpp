/*
 * Allocates counted rows from pages, with one SizeHeap per place size in each HeapSet and whole
 * pages for large rows. A thread takes places from its own open pages; places freed elsewhere go
 * to the `freed` word of their page, which puts the page in its heap's ready list for a later
 * allocation. When a heap has no page to offer, RunHeap::takePages charges the run, and on refusal
 * trims, asks relievers, waits or throws. Page allocations and attached blocks hold the run heap,
 * so after its run has ended it is reused only when the last of them is gone.
 */
#include "platform/rowmem/heap.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/core/keptfailure.h"
#include "platform/core/text.h"
#include "platform/core/threadend.h"
#include "platform/observe/log.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <thread>

namespace quirnmem {

// ---- Sizes -----------------------------------------------------------------------------------------------------

// The sizes grow in steps of 16 up to 256 bytes, then in 8 steps per doubling up to 4 KiB. After that come the sizes at
// which 15 to 2 places fill a page.

unsigned sizeClassOfLarger(uint32_t placeSize)
{
    // Subtracting 1 keeps an exact size in its own class. For 300, 299 has 9 bits, so the class is
    // 16 + 0 + 9 - 8 = 17, and placeSizeOf(17) gives 10 << 5 = 320. The formula does not hold for
    // sizes up to 128: 100 would give class 4, which has only 80 bytes.
    if (placeSize <= 4096) {
        auto bits = unsigned(std::bit_width(placeSize - 1));
        return 16 + (bits - 9) * 8 + ((placeSize - 1) >> (bits - 4)) - 8;
    }
    return 48 + 15 - unsigned(pageSize) / ((placeSize + 7) & ~7u);
}

uint32_t placeSizeOf(unsigned sizeClass)
{
    if (sizeClass < 16)
        return (sizeClass + 1) * 16;
    if (sizeClass < 48)
        return (sizeClass % 8 + 9) << (5 + (sizeClass - 16) / 8);
    return uint32_t(pageSize) / (48 + 15 - sizeClass) & ~7u;
}

// ---- Open pages ------------------------------------------------------------------------------------------------

constinit thread_local OpenPages *myPages = nullptr;
constinit thread_local uint64_t heap::pagesBegun = 0;

// Freed places are linked through their `owner` fields, and 0 ends the chain.
static RowHead *lastOf(char *pageStart, RowHead *first)
{
    while (uint32_t next = first->owner.load(std::memory_order_relaxed))
        first = placeAt(pageStart, next);
    return first;
}

/// Adds a chain of places to the freed places of their page. Returns the previous value of `freed`.
static uint64_t pushFreed(Page &page, RowHead *first, uint32_t number)
{
    RowHead *last = nullptr; // needed only if other places have to follow it
    uint32_t mark = markOf(page.start, first);
    // The upper half of `freed` is the number of places and the lower half the mark of the first
    // one, so a single exchange changes both. Pushing 3 places onto 5 makes the number 8 and the
    // mark that of the new chain's head.
    uint64_t before = page.freed.load(std::memory_order_relaxed), after;
    do {
        if (before && !last)
            last = number == 1 ? first : lastOf(page.start, first);
        // Test `last`, not `before`: if the page's places were taken between two attempts,
        // `before` is 0 now, and the link written by the failed attempt has to become 0 again.
        if (last)
            last->owner.store(uint32_t(before), std::memory_order_relaxed);
        after = ((before >> 32) + number) << 32 | mark;
    } while (!page.freed.compare_exchange_weak(before, after, std::memory_order_seq_cst, std::memory_order_relaxed));
    return before;
}

static void freePlaces(Page &page, RowHead *first, uint32_t number)
{
    // Read these before freeing the places, because the page may belong to another heap a moment later.
    SizeHeap &heap = *page.heap;
    uint32_t places = page.places;
    uint64_t before = pushFreed(page, first, number);
    // Whoever changes `freed` from 0 puts the page in the ready list, so it does not get there
    // twice. In a page of 8 places, pushing 3 onto 5 makes this the last release.
    bool isFirst = !before, isLast = (before >> 32) + number == places;
    if (isFirst)
        heap.putReady(page);
    // After the end of the run, nobody else looks for free pages.
    if ((isFirst || isLast) && heap.run.isClosed())
        heap.trim();
}

// Frees a place in one of three ways. A page that this thread has open takes it back directly.
// Otherwise it is collected in the thread's `freed`, provided that the end-of-job hook is there to
// give it back later. Blocks, and rows on threads without the hook, go to their page at once.
void freePlace(RowHead *head, Page &page)
{
    head->count.store(0, std::memory_order_relaxed);
    OpenPages *mine = myPages;
    if (mine && mine->pages[page.slot].page == &page) {
        mine->pages[page.slot].put(head);
    } else if (mine && mine->hooked && page.use.load(std::memory_order_relaxed) != PageUse::blocks) {
        mine->freed.put(head, page);
    } else {
        head->owner.store(0, std::memory_order_relaxed);
        freePlaces(page, head, 1);
    }
}

void FreedPlaces::giveBack()
{
    const FreedPlaces places = std::exchange(*this, FreedPlaces());
    if (places.page)
        freePlaces(*places.page, placeAt(places.page->start, places.chain), places.number);
}

// Gives up the page. If all its places are free, it becomes a fresh page; otherwise the free
// places that this thread still has are pushed to the page. A page without free places enters no
// list here and comes back when one of its rows is freed.
void OpenPage::close()
{
    if (!page)
        return;
    if (!chain) // places that are not cut yet are found only if the page has a free one
        if (RowHead *head = cut())
            put(head);
    OpenPage left = std::exchange(*this, OpenPage());
    Page &old = *left.page;
    if (left.free + old.uncut.load(std::memory_order_relaxed) == old.places) {
        left.heap->putFresh(old);
    } else {
        // Clear this before pushing, because afterwards the page may already belong to another
        // heap.
        old.isOpen.store(false, std::memory_order_seq_cst);
        if (left.chain)
            freePlaces(old, placeAt(left.start, left.chain), left.free);
    }
    // A thread that freed the last row in use may have passed over this page while it was still
    // open, so look again.
    if (left.heap->run.isClosed())
        left.heap->trim();
}

void closeMyPages()
{
    OpenPages *mine = myPages;
    if (mine)
        mine->freed.giveBack();
    while (mine && mine->used) {
        // With `used` = 0b101, slot 0 and then slot 2 are closed. Each bit is cleared before its
        // page is closed, so that a bit set meanwhile is not lost.
        auto number = unsigned(std::countr_zero(mine->used));
        mine->used &= mine->used - 1;
        mine->pages[number].close();
    }
}

/// Numbers the threads, starting with the lowest free number. When a thread ends, a new thread can get its number. So
/// what is distributed by these numbers stays evenly distributed, even if threads come and go.
class ThreadNumbers
{
public:
    uint32_t take()
    {
        LockScope block(guard);
        if (idle.empty()) {
            // Make room before handing out the number, so that a failure here loses none and
            // give() does not have to allocate.
            idle.reserve(last + 1);
            return ++last;
        }
        std::pop_heap(idle.begin(), idle.end(), std::greater<>());
        uint32_t number = idle.back();
        idle.pop_back();
        return number;
    }
    void give(uint32_t number)
    {
        LockScope block(guard);
        idle.push_back(number);
        std::push_heap(idle.begin(), idle.end(), std::greater<>());
    }

private:
    Mutex guard;
    // A heap with room for all numbers, so that the end of a thread cannot fail.
    std::vector<uint32_t> idle GUARDED_BY(guard);
    uint32_t last GUARDED_BY(guard) = 0;
};
static ThreadNumbers &threadNumbers()
{
    // Never deleted, because threads may end after the static objects of the process.
    static auto *numbers = new ThreadNumbers;
    return *numbers;
}

static void endMyPages()
{
    callThreadTerminationHooks(false); // for threads that were created elsewhere
    closeMyPages();                    // a hook may have opened another one
    // From here on, rows freed on this thread go straight to their pages. This has to come after
    // the hooks, because the one from closePagesAtEndOfJob uses `myPages`.
    const std::unique_ptr<OpenPages> mine(std::exchange(myPages, nullptr));
    threadNumbers().give(mine->thread);
}

static OpenPages &needMyPages()
{
    if (!myPages) {
        auto made = std::make_unique<OpenPages>();
        made->thread = threadNumbers().take();
        myPages = made.release();
        callAtThreadEnd<endMyPages>();
    }
    return *myPages;
}

// Registers the hook once per job. The hook resets `hooked`, so the first slow allocation of the
// next job on this thread registers it again.
static void closePagesAtEndOfJob(OpenPages &mine)
{
    if (mine.hooked)
        return;
    static constinit thread_local TerminationHook hook{[](bool) {
        closeMyPages();
        myPages->hooked = false;
    }};
    addThreadTerminationHook(hook);
    mine.hooked = true;
}

// ---- Heaps -----------------------------------------------------------------------------------------------------

static uint8_t nextSlot()
{
    // Heaps get their slots in turn, so several heaps can share one. Opening a page for one of
    // them closes the page of the other, and freePlace therefore compares the page itself.
    static std::atomic<unsigned> last{0};
    return uint8_t(last.fetch_add(1, std::memory_order_relaxed) % OpenPages::number);
}

SizeHeap::SizeHeap(RunHeap &run, uint32_t placeSize) : run(run), placeSize(placeSize), slot(nextSlot()) {}

// Opens another page in the heap's slot and takes a place from it. It tries pages with freed
// places, then fresh pages, then a new page of the run.
RowHead *SizeHeap::allocateSlowly(uint32_t owner, std::atomic<uint64_t> &scans)
{
    scans.fetch_add(1, std::memory_order_relaxed);
    ++pagesBegun;
    run.checkTime();
    OpenPages &mine = needMyPages();
    closePagesAtEndOfJob(mine);
    OpenPage &into = mine.pages[slot];
    // What the old page still has free becomes available to takePage below. The slot is then
    // empty, so it stays valid if takePages throws.
    into.close();
    mine.freed.giveBack(); // they may be of this heap
    bool found = false;
    if (pages.load(std::memory_order_relaxed)) { // otherwise this is the heap's first page
        LockScope block(lock);
        found = takePage(into);
    }
    if (!found) {
        Page *page = run.takePages(1, owner);
        prepare(*page);
        page->isOpen.store(true, std::memory_order_relaxed);
        into.close(); // taking pages may have released and allocated rows, which opened another page here
        into = {this, page, page->start, 0, 0};
    }
    mine.used |= uint64_t(1) << slot;
    return into.take();
}

RowHead *SizeHeap::allocateShared(uint32_t owner)
{
    RowHead *head = takeShared(owner);
    return head ? begin(head, owner) : nullptr;
}

// Serves all callers from one page, `shared`, under the heap's lock. When this page is used up, it
// is marked as not open, so that takePage can use it again once places have been freed.
RowHead *SizeHeap::takeShared(uint32_t owner)
{
    LockScope block(lock);
    for (;;) {
        if (RowHead *head = shared.take())
            return head;
        if (shared.page)
            shared.page->isOpen.store(false, std::memory_order_seq_cst);
        shared = OpenPage();
        if (takePage(shared))
            continue;
        // takePages can wait or ask relievers, and putFresh needs the lock itself, so both run
        // without it. Other threads may allocate meanwhile, so the new page joins the fresh ones
        // and the loop looks again.
        block.leave();
        Page *page = run.takePages(1, owner);
        if (!page)
            return nullptr;
        prepare(*page);
        putFresh(*page);
        block.enter();
    }
}

/// Opens a page with free places. Returns false if the heap has none.
bool SizeHeap::takePage(OpenPage &into)
{
    // `taken` belongs to the holder of the lock, while other threads push to `ready`. At the end
    // of `taken`, the whole of `ready` is appended with one exchange, so no page can be popped and
    // pushed again between reading the top and replacing it.
    Page **link = &taken;
    for (;;) {
        if (!*link && ready.load(std::memory_order_relaxed))
            *link = ready.exchange(nullptr, std::memory_order_acquire);
        Page *page = *link;
        if (!page)
            break;
        // An open page stays in the list, because its freed places become available here after it
        // has been closed.
        if (page->isOpen.load(std::memory_order_acquire)) { // there are never more such pages than threads
            link = &page->nextReady;
            continue;
        }
        *link = page->nextReady;
        // This is also a release operation, because the list's link has to be read before the page can be pushed again.
        uint64_t freed = page->freed.exchange(0, std::memory_order_acq_rel);
        page->isOpen.store(true, std::memory_order_relaxed);
        into = {this, page, page->start, uint32_t(freed), uint32_t(freed >> 32)};
        return true;
    }
    Page *page = fresh;
    if (!page)
        return false;
    fresh = page->nextReady;
    page->isOpen.store(true, std::memory_order_relaxed);
    into = {this, page, page->start, 0, 0};
    return true;
}

/// Sets up a page of the process for this heap.
void SizeHeap::prepare(Page &page)
{
    page.placeSize = placeSize;
    page.places = uint16_t(pageSize / placeSize);
    page.uncut.store(page.places, std::memory_order_relaxed);
    page.freed.store(0, std::memory_order_relaxed);
    page.use.store(run.rowUse, std::memory_order_relaxed);
    if (run.rowUse == PageUse::checkedRows)
        memset(page.start, freedByte, pageSize);
    add(page);
}

// Puts the page at the front of a doubly linked list, from which removeLocked can take it without
// a search. growLong also comes here with a page that may have moved, so `heap` and `slot` are set
// anew.
void SizeHeap::add(Page &page)
{
    page.heap = this;
    page.slot = slot;
    LockScope block(lock);
    Page *first = pages.load(std::memory_order_relaxed);
    page.previous = nullptr;
    page.next = first;
    if (first)
        first->previous = &page;
    pages.store(&page, std::memory_order_relaxed);
}

void SizeHeap::removeLocked(Page &page)
{
    if (page.previous)
        page.previous->next = page.next;
    else
        pages.store(page.next, std::memory_order_relaxed);
    if (page.next)
        page.next->previous = page.previous;
}

void SizeHeap::remove(Page &page)
{
    LockScope block(lock);
    removeLocked(page);
}

// A page is pushed only when `freed` leaves 0, and takePage unlinks the page before it resets
// `freed`. So `nextReady` is needed for one list at a time.
void SizeHeap::putReady(Page &page)
{
    Page *next = ready.load(std::memory_order_relaxed);
    do
        page.nextReady = next;
    while (!ready.compare_exchange_weak(next, &page, std::memory_order_seq_cst, std::memory_order_relaxed));
}

/// Adds a page that has no rows and is in no list.
void SizeHeap::putFresh(Page &page)
{
    LockScope block(lock);
    page.uncut.store(page.places, std::memory_order_relaxed);
    page.isOpen.store(false, std::memory_order_relaxed);
    page.nextReady = fresh;
    fresh = &page;
}

// Gives the wholly free pages back to the process and returns whether there were any. They are
// unlinked under the lock but given back outside it.
bool SizeHeap::trim()
{
    if (!pages.load(std::memory_order_relaxed))
        return false;
    Page *free;
    {
        LockScope block(lock);
        // close() may lock this heap or trim it again, so it runs without the lock. `shared` is
        // already empty by then, so a nested trim does not close the same page again.
        if (OpenPage old = std::exchange(shared, OpenPage()); old.page) {
            block.leave();
            old.close();
            block.enter();
        }
        free = takeFreePages();
    }
    bool any = free != nullptr;
    while (Page *page = free) {
        free = page->nextReady;
        run.givePages(page, 1);
    }
    return any;
}

/// Removes all free pages from the heap and returns them as a list that is linked by `nextReady`.
Page *SizeHeap::takeFreePages()
{
    // Fresh pages have no rows and are already linked by `nextReady`. Ready pages that turn out to
    // be wholly free are put in front of them; the others stay in `taken`.
    Page *free = std::exchange(fresh, nullptr);
    for (Page *page = free; page; page = page->nextReady)
        removeLocked(*page);
    Page **link = &taken;
    for (;;) {
        if (!*link && ready.load(std::memory_order_seq_cst))
            *link = ready.exchange(nullptr, std::memory_order_seq_cst);
        Page *page = *link;
        if (!page)
            return free;
        if (page->isOpen.load(std::memory_order_seq_cst) || !isWhollyFree(*page)) {
            link = &page->nextReady;
            continue;
        }
        *link = page->nextReady;
        removeLocked(*page);
        page->nextReady = free;
        free = page;
    }
}

/// Returns whether no place of the page is in use. The page has to be ready and closed.
bool SizeHeap::isWhollyFree(Page &page)
{
    // With 100 places, 60 freed and 40 uncut ones mean that the page is free. In a closed run with
    // 50 freed, 40 uncut and 10 in use, the loop below raises the number to 90, so that the last
    // of the 10 releases reaches 100 and trims.
    auto number = uint32_t(page.freed.load(std::memory_order_seq_cst) >> 32);
    uint16_t uncut = page.uncut.load(std::memory_order_acquire);
    if (number + uncut == page.places)
        return true;
    if (!uncut || !run.isClosed())
        return false;
    // After the end of the run, the last release has to notice that it is the last one. So all uncut places become
    // freed ones.
    OpenPage rest{this, &page, page.start, 0, 0};
    while (RowHead *head = rest.take()) {
        head->owner.store(0, std::memory_order_relaxed);
        number = uint32_t(pushFreed(page, head, 1) >> 32) + 1;
    }
    return number == page.places;
}

SizeHeap &HeapSet::makeHeap(unsigned sizeClass)
{
    auto &slot = heaps[sizeClass];
    LockScope block(making);
    // Another thread may have made the heap while this one waited for the lock.
    if (!slot.load(std::memory_order_relaxed)) {
        slot.store(new SizeHeap(run, placeSizeOf(sizeClass)), std::memory_order_release);
        made.fetch_or(uint64_t(1) << sizeClass, std::memory_order_release);
    }
    return *slot.load(std::memory_order_relaxed);
}

static size_t countPages(uint64_t size) { return (size + pageSize - 1) >> pageShift; }

// Makes the pages a single place with nothing left to cut. The owner and count in the head are
// left alone, so a row enlarged by growLong keeps its references.
static RowHead *setUpLarge(Page &page, size_t count)
{
    page.placeSize = count << pageShift;
    page.places = 1;
    page.uncut.store(0, std::memory_order_relaxed);
    page.use.store(PageUse::large, std::memory_order_relaxed);
    return placeAt(page.start, 1);
}

RowHead *HeapSet::allocateLarge(uint64_t placeSize, uint32_t owner)
{
    const size_t count = countPages(placeSize);
    run.checkTime();
    pagesBegun += count;
    Page *page = run.takePages(count, owner);
    RowHead *head = setUpLarge(*page, count);
    // Fill in the head before the page is added, because scans of the heap read it from then on.
    head->owner.store(owner, std::memory_order_relaxed);
    head->count.store(1, std::memory_order_relaxed);
    large.add(*page);
    return head;
}

// Allocates a long row for the owner of `row`. Returns null if `row` is not row memory, lies in a
// block or belongs to a closed run. The new row starts with one reference and without an armed end
// hook.
void *allocateForOwnerOf(const void *row, size_t bytes)
{
    REQUIRE(bytes >= longRow);
    if (!isRowMemory(row))
        return nullptr;
    Page &page = pageOf(row);
    if (page.use.load(std::memory_order_relaxed) == PageUse::blocks || page.heap->run.isClosed())
        return nullptr;
    const uint32_t owner = (static_cast<const RowHead *>(row) - 1)->owner.load(std::memory_order_relaxed) & ~endArmed;
    return page.heap->run.common.allocateLarge(bytes + sizeof(RowHead), owner) + 1;
}

// Enlarges a large row, which may move, and returns its address. The size doubles, or grows by an
// eighth when memory is short, unless more is needed: 16 pages with a need of 17 become 32, or 18
// when memory is short.
void *growLong(void *row, size_t bytes)
{
    auto *head = static_cast<RowHead *>(row) - 1;
    Page *page = &pageOf(row);
    REQUIRE(page->use.load(std::memory_order_relaxed) == PageUse::large);
    SizeHeap &heap = *page->heap;
    const bool isShort = heap.run.isMemoryShort() || pageSource().isShort();
    const uint64_t had = page->placeSize, more = isShort ? had / 8 : had;
    const size_t count = countPages(std::max(bytes + sizeof(RowHead), had + more));
    heap.run.checkTime();
    heap.remove(*page); // nobody may look at it while it moves
    // This runs even if takePages throws. `page` is then still the old one, so the row returns to
    // the list as it was.
    const AtEnd add([&] { heap.add(*page); });
    page = heap.run.takePages(count, head->owner.load(std::memory_order_relaxed) & ~endArmed, page);
    pagesBegun += count - (had >> pageShift);
    return setUpLarge(*page, count) + 1;
}

static void freeLarge(RowHead *head, Page &page)
{
    SizeHeap &heap = *page.heap;
    heap.remove(page);
    head->count.store(0, std::memory_order_relaxed);
    heap.run.givePages(&page, page.placeSize >> pageShift);
}

/// Calls the end hook of the row if it is armed.
static void endRow(RowHead *head, Page &page)
{
    uint32_t owner = head->owner.load(std::memory_order_relaxed);
    if (!(owner & endArmed))
        return;
    // Disarm first, so that the hook is not called again for this row while it runs.
    head->owner.store(owner & ~endArmed, std::memory_order_relaxed);
    RunHeap &run = page.heap->run;
    if (!run.isClosed()) // otherwise the owner of the hook no longer exists
        run.owner(owner & ~endArmed).end->endRow(head + 1);
}

bool HeapSet::trim()
{
    bool any = false;
    // `any` comes second, so that each heap is trimmed, whatever the earlier ones returned.
    forEachHeap([&](SizeHeap &heap) { any = heap.trim() || any; });
    return any;
}

// Frees the rows that are still alive, whatever their counts. If the hook of one row releases
// another that had one reference, the additional one makes it 2 and the release leaves 1, so the
// row is freed only by the last loop.
void HeapSet::freeAll()
{
    std::vector<std::pair<RowHead *, Page *>> alive;
    forEachPage([&](Page &page, char *end) {
        for (char *place = page.start; place < end; place += page.placeSize) {
            auto *head = reinterpret_cast<RowHead *>(place);
            if (head->count.load(std::memory_order_relaxed))
                alive.emplace_back(head, &page);
        }
    });
    // End hooks release other rows, which may be in this list, too. An additional reference keeps each row until its
    // turn.
    for (auto [head, page] : alive)
        head->count.fetch_add(1, std::memory_order_relaxed);
    for (auto [head, page] : alive)
        endRow(head, *page);
    for (auto [head, page] : alive) {
        if (page->use.load(std::memory_order_relaxed) == PageUse::large)
            freeLarge(head, *page);
        else
            freePlace(head, *page);
    }
    // Some of the places just freed may still be with this thread, where trim does not find them.
    closeMyPages();
    trim();
}

bool HeapSet::isEmpty()
{
    bool any = false;
    forEachPage([&](Page &, char *) { any = true; });
    return !any;
}

// ---- Rows ------------------------------------------------------------------------------------------------------

void HeapletBase::freeRow(const void *row, Page &page)
{
    PageUse use = page.use.load(std::memory_order_relaxed);
    // Check for blocks first, because a row inside a block has no head of its own in front of it.
    if (__builtin_expect(use == PageUse::blocks, 0)) {
        freeDataBlock(row, page);
        return;
    }
    auto *head = static_cast<RowHead *>(const_cast<void *>(row)) - 1;
    if (head->owner.load(std::memory_order_relaxed) & endArmed)
        endRow(head, page);
    if (__builtin_expect(use == PageUse::rows, 1)) {
        freePlace(head, page);
        return;
    }
    REQUIRE_AS(use != PageUse::none, "the row is in use");
    if (use == PageUse::large) {
        freeLarge(head, page);
        return;
    }
    // Spare the head, because its `owner` is needed to link the freed place.
    memset(const_cast<void *>(row), freedByte, page.placeSize - sizeof(RowHead));
    freePlace(head, page);
}

// Drops a reference unless it is the last one. For the last one it returns true but leaves the
// count at 1, and the caller has to free the row. A null row gives false; a count of 0 throws,
// because nobody can hold a reference to that row.
bool HeapletBase::dropIsLast(const void *row)
{
    if (!row)
        return false;
    auto &count = countOf(row, pageOf(row));
    uint32_t now = count.load(std::memory_order_acquire);
    while (now != 1) {
        if (!now)
            refuseRowCount(row, now);
        if (count.compare_exchange_weak(now, now - 1, std::memory_order_acq_rel, std::memory_order_acquire))
            return false;
    }
    return true;
}

size_t HeapletBase::capacity(const void *row)
{
    const Page &page = pageOf(row);
    REQUIRE_AS(page.use.load(std::memory_order_relaxed) != PageUse::blocks, "the row has a place of its own");
    return page.placeSize - sizeof(RowHead);
}

// A bit in `owner` marks the hook as armed, so code that needs the owner's index has to mask out
// `endArmed`. For an owner without a hook the bit stays clear, and freeRow skips endRow.
void HeapletBase::armEnd(void *row)
{
    auto *head = static_cast<RowHead *>(row) - 1;
    uint32_t owner = head->owner.load(std::memory_order_relaxed);
    if (pageOf(row).heap->run.owner(owner & ~endArmed).end)
        head->owner.store(owner | endArmed, std::memory_order_relaxed);
}

void heap::refuseForeignRow(const void *row)
{
    throwErrorf(MSGAUD_programmer, errorInternal, "Assertion failed: %p is no row", row);
}

void heap::refuseRowCount(const void *row, uint32_t count)
{
    throwErrorf(MSGAUD_programmer, errorInternal, "Assertion failed: row %p has %u references", row, count);
}

void releaseRows(size_t count, const void *const *rows)
{
    for (size_t i = 0; i < count; i++)
        releaseRow(rows[i]);
}

// ---- Runs ------------------------------------------------------------------------------------------------------

namespace {
/// The run heaps that wait for their next run.
struct IdleRuns
{
    BriefMutex lock;
    RunHeap *latest GUARDED_BY(lock) = nullptr;

    RunHeap *take()
    {
        LockScope block(lock);
        RunHeap *run = latest;
        if (run)
            latest = run->nextIdle;
        return run;
    }
    void put(RunHeap *run)
    {
        LockScope block(lock);
        run->nextIdle = std::exchange(latest, run);
    }
};

class HeapFull : public CInterfaceOf<IHeapFullException>
{
public:
    HeapFull(uint64_t bytes, unsigned activityId) : bytes(bytes), activityId(activityId) {}
    int errorCode() const override { return errorOutOfMemory; }
    StringBuffer &errorMessage(StringBuffer &out) const override
    {
        out.appendFormat("Row memory is full: %llu bytes requested", (unsigned long long)bytes);
        if (activityId) // otherwise the rows belong to a result or to several activities
            out.appendFormat(" (activity %u)", activityId);
        return out.append(". The option totalMemoryLimit sets its size");
    }
    MessageAudience errorAudience() const override { return MSGAUD_operator; }

private:
    const uint64_t bytes;
    const unsigned activityId;
};
} // namespace

static IdleRuns &idleRuns()
{
    static IdleRuns &instance = *new IdleRuns;
    return instance;
}

namespace {
/// The heap of the last run that ended on this thread. The next run on this thread gets it without a lock, and finds it
/// in the cache of its core.
constinit thread_local RunHeap *spareRun = nullptr;
void giveSpareRun()
{
    if (RunHeap *run = std::exchange(spareRun, nullptr))
        idleRuns().put(run);
}
} // namespace

IHeapFullException *createHeapFullException(uint64_t bytes, unsigned activityId)
{
    return new HeapFull(bytes, activityId);
}

// Prefers the spare heap of this thread, then an idle one, then a new one. A reused heap has no
// holds left, so its pages and charges are gone and `inUse` needs no reset here.
RunHeap *RunHeap::open(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger, bool checkRows,
                       uint64_t now)
{
    RunHeap *run = std::exchange(spareRun, nullptr);
    if (!run)
        run = idleRuns().take();
    if (!run)
        run = new RunHeap;
    run->setLimit(limit);
    run->limiter.store(limiter, std::memory_order_relaxed);
    run->logger.store(logger, std::memory_order_relaxed);
    run->lastCheck.store(now, std::memory_order_relaxed);
    run->rowUse = checkRows ? PageUse::checkedRows : PageUse::rows;
    run->peak.store(0, std::memory_order_relaxed);
    run->tracedPeak.store(0, std::memory_order_relaxed);
    run->tracePeak.store(false, std::memory_order_relaxed);
    run->ownerCount.store(0, std::memory_order_relaxed);
    run->plainOwners.clear();
    run->idleSets = run->ownSets;
    // This hold stands for the run itself; takePages and attachToRowMgr add their own.
    run->holds.store(1, std::memory_order_relaxed);
    run->closed.store(false, std::memory_order_release); // no other thread has the heap yet
    return run;
}

void RunHeap::close()
{
    limiter.store(nullptr, std::memory_order_relaxed);
    logger.store(nullptr, std::memory_order_relaxed);
    closeMyPages();
    // Set this before trimming. A release that comes too late for trimSets then sees the flag and
    // trims itself, and isWhollyFree turns uncut places into freed ones only if the flag is set.
    closed.store(true, std::memory_order_seq_cst);
    if (numPages())
        trimSets();
    turns().leave(*this);
    if (mayHaveRelievers.load(std::memory_order_relaxed)) {
        LockScope block(reliefGuard);
        mayHaveRelievers.store(false, std::memory_order_relaxed);
        relievers.clear();
    }
}

// The last drop makes the heap this thread's spare. The former spare moves to the idle heaps
// first, otherwise it would be lost. After its own drop, a caller must not rely on the heap,
// because another run may open it.
void RunHeap::drop()
{
    if (holds.fetch_sub(1, std::memory_order_acq_rel) != 1)
        return;
    giveSpareRun();
    spareRun = this;
    callAtThreadEnd<giveSpareRun>();
}

void RunHeap::setLimit(memsize_t bytes)
{
    constexpr memsize_t least = memsize_t(4) << 20; // even with a very low limit, a reply must fit
    // 0 means no limit, and 1 MiB is raised to 4 MiB.
    limit.store(bytes ? std::max(bytes, least) : UINT64_MAX, std::memory_order_relaxed);
}

// Adds the bytes first and takes them back if they are refused. With a limit of 100 MiB, a total
// of 150 is refused, but accepted with `mayExceed`; 201 is refused either way. Comparing `now -
// most` avoids doubling the limit, which would overflow when there is none.
bool RunHeap::charge(uint64_t bytes, bool mayExceed)
{
    const uint64_t now = inUse.fetch_add(bytes, std::memory_order_relaxed) + bytes;
    const uint64_t most = limit.load(std::memory_order_relaxed);
    if (now > most && !(mayExceed && now - most <= most)) {
        discharge(bytes);
        return false;
    }
    uint64_t highest = peak.load(std::memory_order_relaxed);
    while (now > highest && !peak.compare_exchange_weak(highest, now, std::memory_order_relaxed)) {
    }
    return true;
}

void RunHeap::discharge(uint64_t bytes) { inUse.fetch_sub(bytes, std::memory_order_relaxed); }

namespace {
/// A thread's wait for memory that other runs have.
class MemoryWait
{
public:
    MemoryWait(RunHeap &run, ITimeLimiter *limiter) : run(run), limiter(limiter) {}
    ~MemoryWait()
    {
        if (isNoted)
            --run.place.numWaiting;
    }
    MemoryWait(const MemoryWait &) = delete;
    MemoryWait &operator=(const MemoryWait &) = delete;

    // A run without a limiter does not wait for its turn. After trimming data blocks, the turn is
    // asked for again without a pause.
    void waitForTurn(bool hasStartedOver)
    {
        while (limiter && !turns().mayTake(run, *limiter, hasStartedOver))
            if (!trimDataBlocks())
                pause(10);
    }
    /// Returns whether others will give back so many pages, or some. There is no hope if they have little, or if none
    /// of them has been at work for some time. Those at work may also be waiting for this run, for example if one has
    /// called the other, so this does not go on for ever.
    bool hasHope(size_t pages)
    {
        constexpr unsigned longestIdleMs = 10'000, longestMs = 300'000;
        const size_t total = pageSource().total();
        // With 6400 pages in total, 5000 taken and 4900 of them held by this run, the others have
        // just 100, which is one 64th of the total, so waiting is pointless.
        if (total - pageSource().numFree() <= run.numHeld() + total / 64)
            return false;
        const unsigned now = msTick();
        if (!begun)
            begun = lastAtWork = now;
        if (turns().makeLastGiveWay(run, pages) || turns().isAnyAtWork(run))
            lastAtWork = now;
        return now - lastAtWork < longestIdleMs && now - begun < longestMs;
    }
    void pause(unsigned ms)
    {
        // The first pause gives up the run's place and counts the run as waiting; later ones only
        // sleep and check. The destructor takes the count back, also when checkAbort throws.
        if (!isNoted) {
            if (limiter)
                limiter->leavePlace();
            ++run.place.numWaiting;
            isNoted = true;
        }
        sleepMs(ms);
        if (limiter)
            limiter->checkAbort();
    }

private:
    RunHeap &run;
    ITimeLimiter *const limiter; // may be null
    bool isNoted = false;
    unsigned begun = 0, lastAtWork = 0; // msTick; 0: it has not hoped yet
};
} // namespace

void RunHeap::waitForTurn() { MemoryWait(*this, limiter.load(std::memory_order_relaxed)).waitForTurn(true); }

// Gets `count` pages, or widens `replaced` to that many and charges only the difference. After a
// refusal it tries again as long as relief, trimmed blocks or waiting for other runs may help, and
// then throws. A run of blocks gets null at the first refusal instead.
Page *RunHeap::takePages(size_t count, uint32_t owner, Page *replaced)
{
    const size_t had = replaced ? replaced->placeSize >> pageShift : 0, more = count - had;
    const uint64_t bytes = uint64_t(more) << pageShift;
    for (MemoryWait wait(*this, limiter.load(std::memory_order_relaxed));;) {
        wait.waitForTurn(false);
        // Read this before charging. If another thread gives relief between the refusal and
        // makeRoom, the number has changed, and makeRoom lets this thread try again at once.
        unsigned rounds = reliefRounds.load(std::memory_order_acquire);
        bool charged = charge(bytes);
        if (charged) {
            const bool mayTakeLast = !place.isTaken.load(std::memory_order_relaxed);
            if (Page *page = replaced ? pageSource().widen(replaced, had, count, rowUse, mayTakeLast)
                                      : pageSource().take(count, rowUse, mayTakeLast)) {
                if (!replaced)
                    hold();
                pagesInUse.fetch_add(more, std::memory_order_relaxed);
                if (tracePeak.load(std::memory_order_relaxed))
                    noteTracedPeak();
                return page;
            }
            discharge(bytes);
        }
        if (rowUse == PageUse::blocks)
            return nullptr;
        // Trimming blocks and waiting for other runs are tried only if the charge succeeded, since
        // they do not lower what counts towards this run's limit.
        if (makeRoom(rounds) || (charged && trimDataBlocks())) {
            checkTime();
            continue;
        }
        if (charged && wait.hasHope(more)) {
            wait.pause(1);
            continue;
        }
        unsigned activityId = this->owner(owner).activityId;
        if (settings.traceLevel.load(std::memory_order_relaxed))
            log("%s at %llu bytes (activity %u)", charged ? "Row memory is full" : "Memory limit reached",
                (unsigned long long)inUse.load(), activityId);
        // If the charge succeeded, the process had no pages to give; otherwise the run reached its
        // own limit, which is reported to the user.
        if (charged)
            throw createHeapFullException(bytes, activityId);
        throwErrorf(MSGAUD_user, errorQueryLimit, "Memory limit exceeded: %llu bytes in use, limit %llu (activity %u)",
                    (unsigned long long)inUse.load(), (unsigned long long)limit.load(), activityId);
    }
}

// Undoes the charge and the hold of takePages, whatever the number of pages. drop() comes last,
// because the heap may serve another run right after it.
void RunHeap::givePages(Page *first, size_t count)
{
    pageSource().give(first, count);
    discharge(uint64_t(count) << pageShift);
    pagesInUse.fetch_sub(count, std::memory_order_relaxed);
    drop();
}

void RunHeap::checkTime()
{
    ITimeLimiter *mine = limiter.load(std::memory_order_relaxed);
    if (!mine)
        return;
    uint64_t now = cycleCount(), last = lastCheck.load(std::memory_order_relaxed);
    // Of several threads that find the interval over, the one whose exchange succeeds calls
    // checkAbort.
    if (now - last >= msToCycles(mine->checkInterval()) &&
        lastCheck.compare_exchange_strong(last, now, std::memory_order_relaxed))
        mine->checkAbort();
}

// Closes this thread's pages first, because trimming skips open pages.
bool RunHeap::trim()
{
    closeMyPages();
    return numPages() && trimSets();
}

bool RunHeap::trimSets()
{
    bool any = false;
    forEachSet([&](HeapSet &set) { any = set.trim() || any; });
    return any;
}

HeapSet *RunHeap::takeSet()
{
    LockScope block(ownerGuard);
    if (idleSets.empty()) {
        // Reserve first, so that the new set cannot be lost and giveSet has room to put each set
        // back.
        ownSets.reserve(ownSets.size() + 1);
        idleSets.reserve(ownSets.size() + 1);
        ownSets.push_back(new HeapSet(*this));
        numOwnSets.store(ownSets.size(), std::memory_order_release);
        return ownSets.back();
    }
    HeapSet *set = idleSets.back();
    idleSets.pop_back();
    return set;
}

void RunHeap::giveSet(HeapSet *set)
{
    closeMyPages();
    set->trim();
    if (!set->isEmpty())
        return; // some rows have outlived their pool; the next run will find the set empty
    LockScope block(ownerGuard);
    idleSets.push_back(set);
}

// ---- Owners ----------------------------------------------------------------------------------------------------

RowOwner &RunHeap::owner(uint32_t index) const
{
    // Piece p has firstPiece << p entries. With F for firstPiece, index 3F + 5 is in piece 2,
    // since 3 + 1 = 4 has 3 bits, and its offset is 3F + 5 - 3F = 5. Pieces do not move, so
    // references stay valid while owners are added.
    auto piece = unsigned(std::bit_width(index / firstPiece + 1)) - 1;
    return ownerPieces[piece].load(std::memory_order_acquire)[index - firstPiece * ((1u << piece) - 1)];
}

uint32_t RunHeap::addOwner(unsigned activityId, IRowEnd *end)
{
    LockScope block(ownerGuard);
    return addOwnerLocked(activityId, end);
}

uint32_t RunHeap::addOwnerLocked(unsigned activityId, IRowEnd *end)
{
    uint32_t index = ownerCount.load(std::memory_order_relaxed);
    auto piece = unsigned(std::bit_width(index / firstPiece + 1)) - 1;
    REQUIRE(piece < std::size(ownerPieces));
    if (!ownerPieces[piece].load(std::memory_order_relaxed))
        ownerPieces[piece].store(new RowOwner[size_t(firstPiece) << piece], std::memory_order_release);
    owner(index) = {activityId, end};
    // Raise the count last, so that whoever finds an index below it also finds the entry filled
    // in.
    ownerCount.store(index + 1, std::memory_order_release);
    return index;
}

// Gives each activity one owner without an end hook. `plainOwners` is sorted by activity for the
// binary search. The lock is already held, hence addOwnerLocked.
uint32_t RunHeap::plainOwner(unsigned activityId)
{
    LockScope block(ownerGuard);
    auto place = std::lower_bound(plainOwners.begin(), plainOwners.end(), std::pair(activityId, 0u));
    if (place == plainOwners.end() || place->first != activityId)
        place = plainOwners.insert(place, {activityId, addOwnerLocked(activityId, nullptr)});
    return place->second;
}

// Other threads may allocate and free during the scan, so the sums are a snapshot at best. The
// bytes are those of whole places, including heads and unused space.
std::vector<ActivityRows> rowsByActivity(RunHeap &run)
{
    std::map<unsigned, ActivityRows> byActivity;
    run.forEachPage([&](Page &page, char *end) {
        for (char *place = page.start; place < end; place += page.placeSize) {
            auto *head = reinterpret_cast<RowHead *>(place);
            if (!head->count.load(std::memory_order_acquire))
                continue;
            uint32_t owner = head->owner.load(std::memory_order_relaxed) & ~endArmed;
            if (owner >= run.numOwners()) // the row is being freed
                continue;
            unsigned activityId = run.owner(owner).activityId;
            ActivityRows &rows = byActivity[activityId];
            rows.activityId = activityId;
            rows.rows++;
            rows.bytes += page.placeSize;
        }
    });
    std::vector<ActivityRows> sorted;
    for (auto &entry : byActivity)
        sorted.push_back(entry.second);
    std::sort(sorted.begin(), sorted.end(), [](auto &left, auto &right) { return left.bytes > right.bytes; });
    return sorted;
}

void RunHeap::noteTracedPeak()
{
    uint64_t now = inUse.load(std::memory_order_relaxed), last = tracedPeak.load(std::memory_order_relaxed);
    // After a traced peak of 100 MiB, 109 is ignored and 110 is logged. The exchange lets only one
    // thread log the step.
    if (now < last + last / 10 || now == last || !tracedPeak.compare_exchange_strong(last, now))
        return;
    StringBuffer text;
    auto rows = rowsByActivity(*this);
    for (size_t i = 0; i < std::min<size_t>(rows.size(), 5); i++)
        text.appendFormat("%s activity %u: %llu bytes in %llu rows", i ? "," : "", rows[i].activityId,
                          (unsigned long long)rows[i].bytes, (unsigned long long)rows[i].rows);
    log("New memory peak of %llu bytes:%s", (unsigned long long)now, text.text());
}

// ---- Relief ----------------------------------------------------------------------------------------------------

void RunHeap::addReliever(IMemoryReliever *reliever)
{
    LockScope block(reliefGuard);
    relievers.push_back(reliever);
    mayHaveRelievers.store(true, std::memory_order_relaxed);
}

// Returns only when the reliever is not being asked, so that it can be destroyed afterwards. A
// reliever must not remove itself from within relieve(), because `asked` is reset only after that
// has returned.
void RunHeap::removeReliever(IMemoryReliever *reliever)
{
    LockScope block(reliefGuard);
    std::erase(relievers, reliever);
    while (asked == reliever)
        reliefEnded.wait(reliefGuard);
}

/// Tries to free memory after a page was refused. Returns false if nothing can be freed. One thread at a time asks the
/// relievers. The others wait for it, at most a second, and then try again. A reliever that needs memory itself gets
/// false at once, so that no thread waits for itself.
bool RunHeap::makeRoom(unsigned roundsSeen)
{
    {
        LockScope block(reliefGuard);
        if (relieving) {
            if (relievingThread == pthread_self())
                return false; // a reliever needs memory itself
            reliefEnded.wait(reliefGuard, 1000, [this]() NEEDS_LOCK(reliefGuard) { return !relieving; });
            return true;
        }
        if (reliefRounds.load(std::memory_order_relaxed) != roundsSeen)
            return true;
        relieving = true;
        relievingThread = pthread_self();
    }
    Relief relief = Relief::nothing;
    {
        // This also runs if a reliever's failure is thrown, so that waiting threads wake up and
        // others can ask again. Only memory that was given starts a new round.
        const AtEnd end([&] {
            LockScope block(reliefGuard);
            relieving = false;
            if (relief == Relief::given)
                reliefRounds.fetch_add(1, std::memory_order_release);
            reliefEnded.notify_all();
        });
        relief = trim() ? Relief::given : askRelievers();
    }
    if (relief == Relief::later)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return relief != Relief::nothing;
}

// Attaching a block can take the run above its limit without asking the relievers. This catches
// up: it makes room if blocks were refused since the last look, or if the run is above its limit.
void RunHeap::makeRoomForReplies()
{
    if (!mayHaveRelievers.load(std::memory_order_relaxed))
        return;
    const unsigned refused = numRefusedBlocks.load(std::memory_order_relaxed);
    const bool isMemoryFull = refusedBlocks.exchange(refused, std::memory_order_relaxed) != refused;
    if (isMemoryFull || inUse.load(std::memory_order_relaxed) > limit.load(std::memory_order_relaxed))
        makeRoom(reliefRounds.load(std::memory_order_acquire));
}

/// Asks the relievers until one releases memory. If none does, and none will soon, throws the first failure.
Relief RunHeap::askRelievers()
{
    KeptFailure failure;
    Relief most = Relief::nothing;
    LockScope block(reliefGuard);
    // Work on a copy, because relievers may be added or removed while the lock is open. The
    // cheapest come first, and equal costs keep their order of registration.
    std::vector<std::pair<unsigned, IMemoryReliever *>> byCost;
    for (IMemoryReliever *reliever : relievers)
        byCost.emplace_back(reliever->reliefCost(), reliever);
    std::stable_sort(byCost.begin(), byCost.end(), [](auto &left, auto &right) { return left.first < right.first; });
    for (auto [cost, reliever] : byCost) {
        if (std::find(relievers.begin(), relievers.end(), reliever) == relievers.end())
            continue; // it was removed in the meantime
        // removeReliever waits while this is set, so the reliever stays alive until relieve() has
        // returned.
        asked = reliever;
        block.leave();
        Relief relief = Relief::nothing;
        try {
            relief = reliever->relieve();
        } catch (...) {
            failure.keepCurrent();
        }
        block.enter();
        asked = nullptr;
        reliefEnded.notify_all();
        if (relief == Relief::given) {
            block.leave();
            trim();
            return relief;
        }
        most = std::max(most, relief);
    }
    // A failure is dropped if another reliever will release memory later.
    if (most == Relief::nothing)
        failure.throwIfAny();
    return most;
}

// Cuts the ties to the limiter and logger but leaves the heap open, with its rows and its limit.
// Later calls of takePages neither wait for a turn nor check the time.
void RunHeap::detachRun()
{
    turns().leave(*this);
    limiter.store(nullptr, std::memory_order_relaxed);
    logger.store(nullptr, std::memory_order_relaxed);
}

void RunHeap::log(const char *format, ...) const
{
    va_list args;
    va_start(args, format);
    if (auto *mine = logger.load(std::memory_order_relaxed))
        mine->CTXLOGva(MCdebug, 0, format, args);
    else
        logMessageV(MCdebug, 0, format, args);
    va_end(args);
}

} // namespace quirnmem
