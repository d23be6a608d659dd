#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

/// A row is a `const void *` with its own counted references. It is 8-byte aligned, lives in the process's row memory,
/// and does not change once it is shared. Null is a legal entry of streams and arrays, so every function here accepts
/// it.
///
/// A row that lies inside a data block (one that came in a packet) is counted through its block. It may lie at any
/// address, has no end hook and no capacity, and keeps the whole block: who keeps rows for long copies them.

namespace quirnmem {

class IRowManager;
class SizeHeap;
extern size32_t DATA_ALIGNMENT_SIZE; // size and alignment of a data block, a power of two

/// What the functions on rows need to know of the heap.
namespace heap {

/// What stands before each row that has a place of its own.
struct RowHead
{
    std::atomic<uint32_t> count; // references; 0 = free
    std::atomic<uint32_t> owner; // whose row it is, with `endArmed`; in a free place the next free one
};
constexpr uint32_t endArmed = 0x80000000;
constexpr uint32_t maxReferences = 0x7FFFFFFF;

enum class PageUse : uint8_t
{
    none,
    rows,        // places of one size
    checkedRows, // the same, overwritten when they are freed
    large,       // one row over pages side by side
    blocks       // data blocks
};

/// Row memory is one region of pages; all that is known of a page stands in this table outside of it.
struct alignas(64) Page
{
    char *start;
    SizeHeap *heap;              // whose places these are
    std::atomic<uint64_t> freed; // places given back by anyone: number << 32 | mark of the first
    Page *nextReady;
    Page *next, *previous; // of the heap's pages
    uint32_t placeSize;    // with the row's head
    uint16_t places;
    std::atomic<uint16_t> uncut; // places at the end that were never handed out
    std::atomic<PageUse> use;
    std::atomic<bool> inHand; // a thread hands out its places
    uint8_t hand;             // which of the thread's hands it can be in
    bool resident;            // holds memory of the system while it is free
};
static_assert(sizeof(Page) == 64);
constexpr unsigned pageShift = 16;
constexpr size_t pageSize = size_t(1) << pageShift;

struct Region
{
    uintptr_t start = 0;
    size_t numPages = 0;
    Page *pages = nullptr;
};
extern Region region;

/// How many pages the calling thread has begun to take places from. Who makes many rows sees by it, without a look at
/// each, how much memory they take with all that they own. The library is loaded with the program, so the fast kind of
/// thread-local variable fits.
extern constinit thread_local uint64_t pagesBegun __attribute__((tls_model("initial-exec")));

[[noreturn]] void refuseForeignRow(const void *row);
[[noreturn]] void refuseRowCount(const void *row, uint32_t count);

} // namespace heap

struct HeapletBase
{
    static void link(const void *row)
    {
        if (!row)
            return;
        uint32_t before = countOf(row, pageOf(row)).fetch_add(1, std::memory_order_relaxed);
        if (__builtin_expect(before - 1 >= heap::maxReferences - 1, 0))
            heap::refuseRowCount(row, before);
    }
    /// The last one runs the row's end hook when it is armed, then frees the row.
    static void release(const void *row)
    {
        if (!row)
            return;
        heap::Page &page = pageOf(row);
        // A count of 1 is the caller's own: nobody else can add to it.
        auto &count = countOf(row, page);
        if (count.load(std::memory_order_acquire) == 1 || dropped(row, count))
            freeRow(row, page);
    }
    static bool isShared(const void *row)
    {
        return row && countOf(row, pageOf(row)).load(std::memory_order_acquire) != 1;
    }
    /// True: the caller holds the only reference and still does. False: its reference was dropped.
    static bool dropIsLast(const void *row);
    /// Bytes that may be written; not for rows inside data blocks.
    static size32_t capacity(const void *row);
    /// From now on the row's end hook runs at the last release: the row is finished.
    static void armEnd(void *row);

private:
    static heap::Page &pageOf(const void *row)
    {
        size_t index = (reinterpret_cast<uintptr_t>(row) - heap::region.start) >> heap::pageShift;
        if (__builtin_expect(index >= heap::region.numPages, 0))
            heap::refuseForeignRow(row);
        return heap::region.pages[index];
    }
    static std::atomic<uint32_t> &countOf(const void *row, const heap::Page &page)
    {
        auto address = reinterpret_cast<uintptr_t>(row);
        address = __builtin_expect(page.use.load(std::memory_order_relaxed) == heap::PageUse::blocks, 0)
                      ? address & ~uintptr_t(DATA_ALIGNMENT_SIZE - 1)
                      : address - sizeof(heap::RowHead);
        return *reinterpret_cast<std::atomic<uint32_t> *>(address);
    }
    static bool dropped(const void *row, std::atomic<uint32_t> &count)
    {
        uint32_t before = count.fetch_sub(1, std::memory_order_acq_rel);
        if (__builtin_expect(before - 1 >= heap::maxReferences, 0))
            heap::refuseRowCount(row, before);
        return before == 1;
    }
    static void freeRow(const void *row, heap::Page &page); // whose last reference is the caller's
};

inline void linkRow(const void *row) { HeapletBase::link(row); }
inline void releaseRow(const void *row) { HeapletBase::release(row); }
void releaseRows(size_t count, const void *const *rows);

/// Holds one reference, or nothing.
class OwnedRow
{
public:
    OwnedRow() = default;
    explicit OwnedRow(const void *taken) : row(taken) {}
    OwnedRow(OwnedRow &&other) noexcept : row(other.detach()) {}
    OwnedRow &operator=(OwnedRow &&other) noexcept
    {
        take(other.detach());
        return *this;
    }
    OwnedRow(const OwnedRow &) = delete;
    OwnedRow &operator=(const OwnedRow &) = delete;
    ~OwnedRow() { releaseRow(row); }

    void take(const void *taken) { releaseRow(std::exchange(row, taken)); }
    void link(const void *borrowed)
    {
        linkRow(borrowed);
        take(borrowed);
    }
    const void *get() const { return row; }
    [[nodiscard]] const void *getLink() const
    {
        linkRow(row);
        return row;
    }
    [[nodiscard]] const void *detach() { return std::exchange(row, nullptr); }
    void clear() { take(nullptr); }
    explicit operator bool() const { return row != nullptr; }

private:
    const void *row = nullptr;
};

/// Memory of at least 32 KiB that counts for the owner of the row: for what grows with rows. One reference. Null when
/// the row is null, or counts for no run that still goes on.
[[nodiscard]] void *allocateForOwnerOf(const void *row, size_t bytes);

/// Rows in order, one reference each. Its storage counts against the query's memory: all of it when it is made with a
/// manager, and else as soon as it is large.
class RowArray
{
public:
    explicit RowArray(IRowManager *manager = nullptr, unsigned activityId = 0)
        : manager(manager), activityId(activityId)
    {
    }
    RowArray(const RowArray &) = delete;
    RowArray &operator=(const RowArray &) = delete;
    ~RowArray(); // releases what it still holds

    /// The row stays the caller's when the storage cannot grow.
    void append(const void *taken)
    {
        if (__builtin_expect(last == room, 0))
            grow(1);
        rows[last++] = taken;
    }
    /// Makes room for that many entries in all.
    void ensure(size_t entries)
    {
        if (entries > length())
            makeRoom(entries - length());
    }
    /// Borrowed.
    const void *item(size_t pos) const
    {
        REQUIRE_AS(pos < length(), "SELF::isItem(pos)");
        return rows[first + pos];
    }
    /// Leaves null in its place.
    [[nodiscard]] const void *detachItem(size_t pos)
    {
        REQUIRE_AS(pos < length(), "SELF::isItem(pos)");
        return std::exchange(rows[first + pos], nullptr);
    }
    /// Removes the entry. A moving head, not a shift.
    [[nodiscard]] const void *takeFirst()
    {
        REQUIRE_AS(length() != 0, "SELF::isItem(pos)");
        return rows[first++];
    }
    size_t length() const { return last - first; }
    bool isFull() const { return last == room; } // the next append takes memory
    const void **begin() { return rows + first; }
    const void **end() { return rows + last; }
    void removeFirst(size_t count); // releases them
    /// Releases the entries that `accept` does not want. When it throws, the rest goes, too.
    template <class Accept> void keepOnly(Accept accept)
    {
        size_t kept = first, next = first;
        try {
            for (; next != last; ++next)
                if (accept(rows[next]))
                    rows[kept++] = rows[next];
                else
                    releaseRow(rows[next]);
        } catch (...) {
            releaseRows(last - next, rows + next);
            last = kept;
            throw;
        }
        last = kept;
    }
    void clear()
    {
        if (!length() && room <= keptRoom)
            first = last = 0;
        else
            releaseAll();
    }
    void swap(RowArray &other) noexcept;

private:
    void makeRoom(size_t more)
    {
        if (more > room - last)
            grow(more);
    }
    void grow(size_t more);
    void releaseAll();
    const void **allocateStorage(size_t bytes);

    static constexpr size_t keptRoom = 8192; // that an empty array may keep

    const void **rows = nullptr;
    size_t first = 0, last = 0, room = 0; // places in `rows`
    IRowManager *manager;                 // borrowed
    unsigned activityId;
};

} // namespace quirnmem
