#include "platform/rowmem/heap.h"
#include "platform/core/clock.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/threads/carry.h"
#include "platform/threads/cpu.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>

namespace quirnmem {

// ---- Sizes -----------------------------------------------------------------------------------------------------

// Steps of 16 up to 256 bytes, then 8 sizes a doubling up to 4 KiB, then what fills a page with 15 to 2 places.

unsigned sizeClassOf(uint32_t placeSize)
{
    if (placeSize <= 256)
        return placeSize ? (placeSize - 1) / 16 : 0;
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

// ---- Lanes -----------------------------------------------------------------------------------------------------

void SpinFlag::lock()
{
    for (unsigned turn = 0; !tryLock(); turn++)
        while (held.load(std::memory_order_relaxed))
            if (turn++ > 50)
                yieldProcessor();
}

// The functions below are called under the lane's lock.

static void addPage(RowLane &lane, Page &page)
{
    page.lane = &lane;
    page.previous = nullptr;
    page.next = lane.pages;
    if (lane.pages)
        lane.pages->previous = &page;
    lane.pages = &page;
}

static void removePage(RowLane &lane, Page &page)
{
    (page.previous ? page.previous->next : lane.pages) = page.next;
    if (page.next)
        page.next->previous = page.previous;
}

/// Goes on with another page that the lane has; false when there is none.
static bool takeOwnPage(RowLane &lane)
{
    if (!lane.taken)
        lane.taken = lane.ready.exchange(nullptr, std::memory_order_acquire);
    if (Page *page = lane.taken) {
        lane.taken = page->nextReady;
        // Also a release: the list's link was read before the page may be pushed again.
        uint64_t freed = page->freed.exchange(0, std::memory_order_acq_rel);
        lane.current = page;
        lane.base = page->start;
        lane.chain = uint32_t(freed);
        lane.left = uint32_t(freed >> 32);
        return true;
    }
    if (Page *page = lane.fresh) {
        lane.fresh = page->nextReady;
        lane.current = page;
        lane.base = lane.next = page->start;
        lane.chain = 0;
        lane.left = page->places;
        return true;
    }
    return false;
}

static RowHead *takePlace(RowLane &lane)
{
    lane.left--;
    RowHead *head;
    if (lane.chain) {
        head = reinterpret_cast<RowHead *>(lane.base + lane.chain - 1);
        lane.chain = head->owner.load(std::memory_order_relaxed);
    } else {
        head = reinterpret_cast<RowHead *>(lane.next);
        lane.next += lane.placeSize;
    }
    return head;
}

/// Takes the wholly free pages out of the lane, as a list through `nextReady`.
static Page *takeFreePages(RowLane &lane)
{
    Page *free = nullptr;
    auto addFree = [&](Page *page) {
        removePage(lane, *page);
        page->nextReady = free;
        free = page;
    };
    while (Page *page = lane.fresh) {
        lane.fresh = page->nextReady;
        addFree(page);
    }
    // The current page can be among the ready ones. When it is not, but places of it are freed, then another thread is
    // about to put it there.
    if (lane.current && lane.left == lane.current->places) {
        addFree(lane.current);
        lane.current = nullptr;
        lane.left = lane.chain = 0;
    }
    Page *lists[] = {lane.taken, lane.ready.exchange(nullptr, std::memory_order_seq_cst)};
    lane.taken = nullptr;
    for (Page *list : lists) {
        while (Page *page = list) {
            list = page->nextReady;
            auto number = unsigned(page->freed.load(std::memory_order_seq_cst) >> 32);
            bool isCurrent = page == lane.current;
            if (number + (isCurrent ? lane.left : 0) == page->places) {
                addFree(page);
                if (isCurrent) {
                    lane.current = nullptr;
                    lane.left = lane.chain = 0;
                }
            } else {
                page->nextReady = lane.taken;
                lane.taken = page;
            }
        }
    }
    return free;
}

/// Without the lock.
static bool trimLane(RowLane &lane)
{
    Page *free;
    {
        std::lock_guard<SpinFlag> block(lane.busy);
        free = takeFreePages(lane);
    }
    bool any = free != nullptr;
    while (Page *page = free) {
        free = page->nextReady;
        lane.run.givePages(page, 1);
    }
    return any;
}

static RowHead *placeAt(const Page &page, uint32_t mark) { return reinterpret_cast<RowHead *>(page.start + mark - 1); }

void freePlace(RowHead *head, Page &page)
{
    // Read before the place is given back: the page may belong to another lane a moment later.
    RowLane &lane = *page.lane;
    uint32_t places = page.places, mark = markOf(page, head);
    head->count.store(0, std::memory_order_relaxed);
    uint64_t before = page.freed.load(std::memory_order_relaxed), after;
    do {
        head->owner.store(uint32_t(before), std::memory_order_relaxed);
        after = ((before >> 32) + 1) << 32 | mark;
    } while (!page.freed.compare_exchange_weak(before, after, std::memory_order_seq_cst, std::memory_order_relaxed));

    auto number = uint32_t(after >> 32);
    if (__builtin_expect(number != 1 && number != places, 1))
        return;
    if (number == 1) {
        Page *next = lane.ready.load(std::memory_order_relaxed);
        do
            page.nextReady = next;
        while (!lane.ready.compare_exchange_weak(next, &page, std::memory_order_seq_cst, std::memory_order_relaxed));
    }
    // After the end of the run nobody else looks for free pages.
    if (lane.run.isClosed())
        trimLane(lane);
}

/// Frees the places that the lane would have handed out next, so that the page is known to be free with its last row.
static void leaveCurrentPage(RowLane &lane)
{
    Page *page;
    uint32_t chain = 0;
    {
        std::lock_guard<SpinFlag> block(lane.busy);
        page = std::exchange(lane.current, nullptr);
        while (lane.left) {
            RowHead *head = takePlace(lane);
            head->owner.store(chain, std::memory_order_relaxed);
            chain = markOf(*page, head);
        }
    }
    while (chain) {
        RowHead *head = placeAt(*page, chain);
        chain = head->owner.load(std::memory_order_relaxed);
        freePlace(head, *page);
    }
}

// ---- Heaps -----------------------------------------------------------------------------------------------------

// Where a thread was let in last. The library is loaded with the program, so the fast kind of thread-local fits.
static thread_local unsigned myLane __attribute__((tls_model("initial-exec"))) = 0;

RowHead *SizeHeap::allocate(uint32_t owner, PoolCell *cells)
{
    unsigned number = myLane;
    RowLane *lane = lanes[number].load(std::memory_order_acquire);
    if (!lane) {
        lane = &first;
        number = 0;
    }
    if (__builtin_expect(!lane->busy.tryLock(), 0))
        lane = moveOn(number);
    if (__builtin_expect(!lane->left, 0)) {
        if (!refill(*lane, owner))
            return nullptr;
        PoolCell::add(cells[number].scans);
    }
    RowHead *head = takePlace(*lane);
    PoolCell::add(cells[number].allocations);
    lane->busy.unlock();
    head->owner.store(owner, std::memory_order_relaxed);
    head->count.store(1, std::memory_order_release);
    return head;
}

/// Somebody holds the lane: the thread settles in the next one, which comes back locked.
RowLane *SizeHeap::moveOn(unsigned &number)
{
    number = myLane = (number + 1) % numLanes;
    RowLane *lane = lanes[number].load(std::memory_order_acquire);
    if (!lane) {
        std::lock_guard<std::mutex> block(making);
        lane = lanes[number].load(std::memory_order_relaxed);
        if (!lane) {
            lane = new RowLane(run, placeSize());
            lanes[number].store(lane, std::memory_order_release);
        }
    }
    lane->busy.lock();
    return lane;
}

/// Comes and goes with the lane locked, but leaves it for what may throw or take long.
bool SizeHeap::refill(RowLane &lane, uint32_t owner)
{
    lane.busy.unlock();
    run.checkTime();
    lane.busy.lock();
    while (!lane.left && !takeOwnPage(lane)) {
        lane.busy.unlock();
        Page *page = run.takePages(1, owner);
        if (!page)
            return false;
        page->placeSize = lane.placeSize;
        page->places = uint16_t(pageSize / lane.placeSize);
        page->freed.store(0, std::memory_order_relaxed);
        page->use.store(run.rowUse, std::memory_order_relaxed);
        if (run.rowUse == PageUse::checkedRows)
            memset(page->start, freedByte, pageSize);
        lane.busy.lock();
        addPage(lane, *page);
        page->nextReady = lane.fresh;
        lane.fresh = page;
    }
    return true;
}

bool SizeHeap::trim()
{
    bool any = false;
    for (auto &slot : lanes)
        if (RowLane *lane = slot.load(std::memory_order_acquire))
            any = trimLane(*lane) || any;
    return any;
}

void SizeHeap::close()
{
    trim();
    for (auto &slot : lanes)
        if (RowLane *lane = slot.load(std::memory_order_acquire))
            leaveCurrentPage(*lane);
}

void SizeHeap::freeAll()
{
    for (auto &slot : lanes) {
        RowLane *lane = slot.load(std::memory_order_acquire);
        if (!lane)
            continue;
        Page *pages;
        {
            std::lock_guard<SpinFlag> block(lane->busy);
            pages = std::exchange(lane->pages, nullptr);
            lane->current = lane->taken = lane->fresh = nullptr;
            lane->left = lane->chain = 0;
            lane->ready.store(nullptr, std::memory_order_relaxed);
        }
        while (Page *page = pages) {
            pages = page->next;
            run.givePages(page, 1);
        }
    }
}

SizeHeap &HeapSet::heapFor(uint32_t placeSize)
{
    unsigned sizeClass = sizeClassOf(placeSize);
    auto &slot = heaps[sizeClass];
    if (SizeHeap *heap = slot.load(std::memory_order_acquire))
        return *heap;
    std::lock_guard<std::mutex> block(making);
    if (!slot.load(std::memory_order_relaxed))
        slot.store(new SizeHeap(run, placeSizeOf(sizeClass)), std::memory_order_release);
    return *slot.load(std::memory_order_relaxed);
}

RowHead *HeapSet::allocateLarge(uint64_t placeSize, uint32_t owner)
{
    size_t count = (placeSize + pageSize - 1) >> pageShift;
    if (count > UINT16_MAX)
        throwOutOfMemory(placeSize);
    run.checkTime();
    Page *page = run.takePages(count, owner);
    page->placeSize = uint32_t(count << pageShift);
    page->places = 1;
    page->use.store(PageUse::large, std::memory_order_relaxed);
    auto *head = reinterpret_cast<RowHead *>(page->start);
    head->owner.store(owner, std::memory_order_relaxed);
    head->count.store(1, std::memory_order_relaxed);
    std::lock_guard<SpinFlag> block(large.busy);
    addPage(large, *page);
    return head;
}

static void freeLarge(RowHead *head, Page &page)
{
    RowLane &lane = *page.lane;
    {
        std::lock_guard<SpinFlag> block(lane.busy);
        removePage(lane, page);
    }
    head->count.store(0, std::memory_order_relaxed);
    lane.run.givePages(&page, page.placeSize >> pageShift);
}

bool HeapSet::trim()
{
    bool any = false;
    forEachHeap([&](SizeHeap &heap) { any = heap.trim() || any; });
    return any;
}

void HeapSet::close()
{
    forEachHeap([](SizeHeap &heap) { heap.close(); });
}

void HeapSet::freeAll()
{
    // End hooks first. They release other rows, and some of these may be here, too: each gets a reference more, so that
    // none goes before its turn.
    std::vector<std::pair<RowHead *, Page *>> finished;
    forEachPage([&](Page &page, char *end) {
        for (char *place = page.start; place < end; place += page.placeSize) {
            auto *head = reinterpret_cast<RowHead *>(place);
            if (head->count.load(std::memory_order_relaxed) && head->owner.load(std::memory_order_relaxed) & endArmed) {
                head->count.fetch_add(1, std::memory_order_relaxed);
                finished.emplace_back(head, &page);
            }
        }
    });
    for (auto [head, page] : finished)
        endRow(head, *page);
    forEachHeap([](SizeHeap &heap) { heap.freeAll(); });
    while (Page *page = large.pages)
        freeLarge(reinterpret_cast<RowHead *>(page->start), *page);
}

bool HeapSet::isEmpty()
{
    bool any = false;
    forEachPage([&](Page &, char *) { any = true; });
    return !any;
}

// ---- Rows ------------------------------------------------------------------------------------------------------

Page &pageOf(const void *place)
{
    return region.pages[(reinterpret_cast<uintptr_t>(place) - region.start) >> pageShift];
}

void endRow(RowHead *head, Page &page)
{
    uint32_t owner = head->owner.load(std::memory_order_relaxed);
    if (!(owner & endArmed))
        return;
    head->owner.store(owner & ~endArmed, std::memory_order_relaxed);
    RunHeap &run = page.lane->run;
    if (!run.isClosed()) // else whoever knows how to end it is gone
        run.owner(owner & ~endArmed).end->endRow(head + 1);
}

void HeapletBase::freeRow(const void *row, Page &page)
{
    PageUse use = page.use.load(std::memory_order_relaxed);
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
    memset(const_cast<void *>(row), freedByte, page.placeSize - sizeof(RowHead));
    freePlace(head, page);
}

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

size32_t HeapletBase::capacity(const void *row)
{
    const Page &page = pageOf(row);
    REQUIRE_AS(page.use.load(std::memory_order_relaxed) != PageUse::blocks, "the row has a place of its own");
    return page.placeSize - size32_t(sizeof(RowHead));
}

void HeapletBase::armEnd(void *row)
{
    auto *head = static_cast<RowHead *>(row) - 1;
    uint32_t owner = head->owner.load(std::memory_order_relaxed);
    if (pageOf(row).lane->run.owner(owner & ~endArmed).end)
        head->owner.store(owner | endArmed, std::memory_order_relaxed);
}

void refuseForeignRow(const void *row)
{
    throwErrorf(MSGAUD_programmer, errorInternal, "Assertion failed: %p is no row", row);
}

void refuseRowCount(const void *row, uint32_t count)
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
/// Run heaps that wait for their next run.
struct IdleRuns
{
    std::mutex lock;
    std::vector<RunHeap *> runs;
};

class HeapFull : public CInterfaceOf<IHeapFullException>
{
public:
    HeapFull(uint64_t bytes, unsigned activityId) : bytes(bytes), activityId(activityId) {}
    int errorCode() const override { return errorOutOfMemory; }
    StringBuffer &errorMessage(StringBuffer &out) const override
    {
        return out.appendFormat("Row memory is full: %llu bytes requested (activity %u)", (unsigned long long)bytes,
                                activityId);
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

IHeapFullException *createHeapFullException(uint64_t bytes, unsigned activityId) { return new HeapFull(bytes, activityId); }

RunHeap *RunHeap::open(memsize_t limit, ITimeLimiter *limiter, const IContextLogger *logger, bool checkRows)
{
    RunHeap *run = nullptr;
    {
        IdleRuns &idle = idleRuns();
        std::lock_guard<std::mutex> block(idle.lock);
        if (!idle.runs.empty()) {
            run = idle.runs.back();
            idle.runs.pop_back();
        }
    }
    if (!run)
        run = new RunHeap;
    run->setLimit(limit);
    run->limiter.store(limiter, std::memory_order_relaxed);
    run->logger.store(logger, std::memory_order_relaxed);
    run->lastCheck.store(msTick(), std::memory_order_relaxed);
    run->rowUse = checkRows ? PageUse::checkedRows : PageUse::rows;
    run->peak = run->tracedPeak = 0;
    run->tracePeak = false;
    run->numOwners = 0;
    run->plainOwners.clear();
    run->idleSets = run->ownSets;
    run->holds.store(1, std::memory_order_relaxed);
    run->closed.store(false, std::memory_order_seq_cst);
    return run;
}

void RunHeap::close()
{
    detachRun();
    closed.store(true, std::memory_order_seq_cst);
    for (HeapSet *set : allSets())
        set->close();
    {
        std::lock_guard<std::mutex> block(reliefGuard);
        relievers.clear();
    }
    drop();
}

void RunHeap::drop()
{
    if (holds.fetch_sub(1, std::memory_order_acq_rel) != 1)
        return;
    IdleRuns &idle = idleRuns();
    std::lock_guard<std::mutex> block(idle.lock);
    idle.runs.push_back(this);
}

void RunHeap::setLimit(memsize_t bytes)
{
    constexpr memsize_t least = memsize_t(4) << 20; // a reply must find a place under any limit
    limit.store(bytes ? std::max(bytes, least) : UINT64_MAX, std::memory_order_relaxed);
}

bool RunHeap::charge(uint64_t bytes)
{
    uint64_t now = inUse.fetch_add(bytes, std::memory_order_relaxed) + bytes;
    if (now > limit.load(std::memory_order_relaxed)) {
        discharge(bytes);
        return false;
    }
    uint64_t most = peak.load(std::memory_order_relaxed);
    while (now > most && !peak.compare_exchange_weak(most, now, std::memory_order_relaxed)) {
    }
    return true;
}

void RunHeap::discharge(uint64_t bytes) { inUse.fetch_sub(bytes, std::memory_order_relaxed); }

Page *RunHeap::takePages(size_t count, uint32_t owner)
{
    uint64_t bytes = uint64_t(count) << pageShift;
    for (;;) {
        unsigned rounds = reliefRounds.load(std::memory_order_acquire);
        bool charged = charge(bytes);
        if (charged) {
            if (Page *page = pageSource().take(count, rowUse)) {
                hold();
                pagesInUse.fetch_add(count, std::memory_order_relaxed);
                if (tracePeak.load(std::memory_order_relaxed))
                    noteTracedPeak();
                return page;
            }
            discharge(bytes);
        }
        if (rowUse == PageUse::blocks)
            return nullptr;
        if (makeRoom(rounds) || (charged && trimDataBlocks())) {
            checkTime();
            continue;
        }
        unsigned activityId = this->owner(owner).activityId;
        if (settings.traceLevel.load(std::memory_order_relaxed))
            log("%s at %llu bytes (activity %u)", charged ? "Row memory is full" : "Memory limit reached",
                (unsigned long long)inUse.load(), activityId);
        if (charged)
            throw createHeapFullException(bytes, activityId);
        throwErrorf(MSGAUD_user, errorQueryLimit, "Memory limit exceeded: %llu bytes in use, limit %llu (activity %u)",
                    (unsigned long long)inUse.load(), (unsigned long long)limit.load(), activityId);
    }
}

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
    unsigned now = msTick(), last = lastCheck.load(std::memory_order_relaxed);
    if (now - last >= mine->checkInterval() && lastCheck.compare_exchange_strong(last, now, std::memory_order_relaxed))
        mine->checkAbort();
}

bool RunHeap::trim()
{
    bool any = false;
    for (HeapSet *set : allSets())
        any = set->trim() || any;
    return any;
}

std::vector<HeapSet *> RunHeap::allSets()
{
    std::lock_guard<std::mutex> block(ownerGuard);
    std::vector<HeapSet *> all = ownSets;
    all.push_back(&common);
    return all;
}

HeapSet *RunHeap::takeSet()
{
    std::lock_guard<std::mutex> block(ownerGuard);
    if (idleSets.empty()) {
        ownSets.push_back(new HeapSet(*this));
        return ownSets.back();
    }
    HeapSet *set = idleSets.back();
    idleSets.pop_back();
    return set;
}

void RunHeap::giveSet(HeapSet *set)
{
    set->trim();
    if (!set->isEmpty())
        return; // rows outlive their pool; the next run finds it empty
    std::lock_guard<std::mutex> block(ownerGuard);
    idleSets.push_back(set);
}

// ---- Owners ----------------------------------------------------------------------------------------------------

RowOwner &RunHeap::owner(uint32_t index) const
{
    auto piece = unsigned(std::bit_width(index / firstPiece + 1)) - 1;
    return ownerPieces[piece].load(std::memory_order_acquire)[index - firstPiece * ((1u << piece) - 1)];
}

uint32_t RunHeap::addOwner(unsigned activityId, IRowEnd *end)
{
    std::lock_guard<std::mutex> block(ownerGuard);
    return addOwnerLocked(activityId, end);
}

uint32_t RunHeap::addOwnerLocked(unsigned activityId, IRowEnd *end)
{
    uint32_t index = numOwners;
    auto piece = unsigned(std::bit_width(index / firstPiece + 1)) - 1;
    REQUIRE(piece < std::size(ownerPieces));
    if (!ownerPieces[piece].load(std::memory_order_relaxed))
        ownerPieces[piece].store(new RowOwner[size_t(firstPiece) << piece], std::memory_order_release);
    owner(index) = {activityId, end};
    numOwners++;
    return index;
}

uint32_t RunHeap::plainOwner(unsigned activityId)
{
    std::lock_guard<std::mutex> block(ownerGuard);
    auto place = std::lower_bound(plainOwners.begin(), plainOwners.end(), std::pair(activityId, 0u));
    if (place == plainOwners.end() || place->first != activityId)
        place = plainOwners.insert(place, {activityId, addOwnerLocked(activityId, nullptr)});
    return place->second;
}

std::vector<ActivityRows> rowsByActivity(RunHeap &run)
{
    std::map<unsigned, ActivityRows> byActivity;
    run.forEachPage([&](Page &page, char *end) {
        for (char *place = page.start; place < end; place += page.placeSize) {
            auto *head = reinterpret_cast<RowHead *>(place);
            if (!head->count.load(std::memory_order_acquire))
                continue;
            unsigned activityId = run.owner(head->owner.load(std::memory_order_relaxed) & ~endArmed).activityId;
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
    std::lock_guard<std::mutex> block(reliefGuard);
    relievers.push_back(reliever);
}

void RunHeap::removeReliever(IMemoryReliever *reliever)
{
    std::unique_lock<std::mutex> block(reliefGuard);
    std::erase(relievers, reliever);
    reliefEnded.wait(block, [&] { return asked != reliever; });
}

/// Comes when a page was refused. False: nothing can be given up. One thread at a time asks, the others look again
/// when it has ended.
bool RunHeap::makeRoom(unsigned roundsSeen)
{
    {
        std::unique_lock<std::mutex> block(reliefGuard);
        if (relieving) {
            if (relievingThread == pthread_self())
                return false; // a reliever needs memory itself
            reliefEnded.wait_until(block, std::chrono::steady_clock::now() + std::chrono::seconds(1),
                                   [this] { return !relieving; });
            return true;
        }
        if (reliefRounds.load(std::memory_order_relaxed) != roundsSeen)
            return true;
        relieving = true;
        relievingThread = pthread_self();
    }
    bool freed = trim() || askRelievers();
    std::lock_guard<std::mutex> block(reliefGuard);
    relieving = false;
    if (freed)
        reliefRounds.fetch_add(1, std::memory_order_release);
    reliefEnded.notify_all();
    return freed;
}

bool RunHeap::askRelievers()
{
    std::unique_lock<std::mutex> block(reliefGuard);
    std::vector<std::pair<unsigned, IMemoryReliever *>> byCost;
    for (IMemoryReliever *reliever : relievers)
        byCost.emplace_back(reliever->reliefCost(), reliever);
    std::stable_sort(byCost.begin(), byCost.end(), [](auto &left, auto &right) { return left.first < right.first; });
    for (auto [cost, reliever] : byCost) {
        if (std::find(relievers.begin(), relievers.end(), reliever) == relievers.end())
            continue; // removed meanwhile
        asked = reliever;
        block.unlock();
        bool relieved = false;
        try {
            relieved = reliever->relieve();
        } catch (...) {
            reportFailure("memory relief");
        }
        block.lock();
        asked = nullptr;
        reliefEnded.notify_all();
        if (relieved) {
            block.unlock();
            trim();
            return true;
        }
    }
    return false;
}

void RunHeap::detachRun()
{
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
