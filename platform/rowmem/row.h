#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

/// A row is a `const void *` with a reference count. It is aligned to 8 bytes, is in the row memory of the process, and
/// does not change after it is shared. Streams and arrays may contain null, so all functions here accept it.
///
/// A row inside a data block (one that came in a packet) shares the reference count of its block. It may be at any
/// address, and has no end hook and no capacity. It keeps the whole block alive, so copy rows that you want to keep for
/// long.

namespace quirnmem {

class IRowManager;
class SizeHeap;
extern size32_t DATA_ALIGNMENT_SIZE; // size and alignment of a data block, a power of two

/// What the functions for rows need to know about the heap.
namespace heap {

/// Precedes each row that has a place of its own.
struct RowHead
{
    std::atomic<uint32_t> count; // the number of references; 0: the place is free
    /// The owner of the row, combined with `endArmed`; in a free place, the mark of the next free one.
    std::atomic<uint32_t> owner;
};
constexpr uint32_t endArmed = 0x80000000;
constexpr uint32_t maxReferences = 0x7FFFFFFF;

enum class PageUse : uint8_t
{
    none,
    rows,        // places of one size
    checkedRows, // the same, but rows are overwritten when they are freed
    large,       // one row on adjacent pages
    blocks       // data blocks
};

/// Describes a page. Row memory is one region of pages, and this table is outside of the region.
struct alignas(64) Page
{
    char *start;
    SizeHeap *heap;              // the heap that the places belong to
    std::atomic<uint64_t> freed; // places that any thread has freed: their number << 32 | the mark of the first
    Page *nextReady;
    Page *next, *previous; // links in the list of the heap's pages
    uint64_t placeSize;    // includes the head of the row
    uint16_t places;
    std::atomic<uint16_t> uncut; // places at the end that were never in use
    std::atomic<PageUse> use;
    std::atomic<bool> isOpen; // whether a thread is allocating from the page
    uint8_t slot;             // where a thread keeps the page while it is open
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

/// How many pages the calling thread has started to allocate from. It shows code that makes many rows how much memory
/// they take, with everything that they own, without looking at each row. The library is loaded with the program, so it
/// can use the fast kind of thread-local variable.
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
    /// Releases a reference. If it was the last one, calls the row's end hook if it is armed, and then frees the row.
    static void release(const void *row)
    {
        if (!row)
            return;
        heap::Page &page = pageOf(row);
        // If the count is 1, the caller has the only reference, and no other thread can add one.
        auto &count = countOf(row, page);
        if (count.load(std::memory_order_acquire) == 1 || dropped(row, count))
            freeRow(row, page);
    }
    static bool isShared(const void *row)
    {
        return row && countOf(row, pageOf(row)).load(std::memory_order_acquire) != 1;
    }
    /// Returns true if the caller has the only reference, which it keeps. Otherwise drops the caller's reference and
    /// returns false.
    static bool dropIsLast(const void *row);
    /// Returns how many bytes may be written. Not for rows inside data blocks.
    static size_t capacity(const void *row);
    /// Marks the row as finished: its end hook will run at the last release.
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
    static void freeRow(const void *row, heap::Page &page); // the caller has the last reference
};

inline void linkRow(const void *row) { HeapletBase::link(row); }
inline void releaseRow(const void *row) { HeapletBase::release(row); }
void releaseRows(size_t count, const void *const *rows);

/// Holds one reference, or null.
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

constexpr size_t longRow = 32768; // rows of at least this size have pages of their own

/// Allocates a long row that counts for the owner of `row`, for memory that grows with the number of rows. The caller
/// gets one reference. Returns null if `row` is null or does not belong to a run that is still active.
[[nodiscard]] void *allocateForOwnerOf(const void *row, size_t bytes);

/// Makes a long row longer that has only one reference, and returns its new place. It gets room for at
/// least `bytes` bytes, and usually for more, so that it can grow often. Its memory moves with it: only what is added
/// has to be free. If this throws, the row is unchanged.
[[nodiscard]] void *growLong(void *row, size_t bytes);

/// An array of rows that holds one reference to each. If its storage is large, it counts towards the memory of the
/// query that the manager belongs to, or the first row if there is no manager. Small storage comes from the heap of the
/// process, which is faster.
class RowArray
{
public:
    explicit RowArray(IRowManager *manager = nullptr, unsigned activityId = 0)
        : manager(manager), activityId(activityId)
    {
    }
    RowArray(const RowArray &) = delete;
    RowArray &operator=(const RowArray &) = delete;
    ~RowArray() // releases the rows that it still holds
    {
        if (room)
            destroy();
    }

    /// Takes over the reference to the row. If the storage cannot grow, the row is released.
    void append(const void *taken)
    {
        if (__builtin_expect(last == room, 0))
            growFor(taken);
        rows[last++] = taken;
    }
    /// Moves all entries of the other array to the end of this one.
    void appendAll(RowArray &other);
    /// Moves all entries to another place, which then holds the references.
    void moveTo(const void **place);
    /// Makes room for `entries` entries in all.
    void ensure(size_t entries)
    {
        if (entries > length())
            makeRoom(entries - length());
    }
    /// Returns a borrowed row.
    const void *item(size_t pos) const
    {
        REQUIRE_AS(pos < length(), "SELF::isItem(pos)");
        return rows[first + pos];
    }
    /// Returns the row and leaves null in its place.
    [[nodiscard]] const void *detachItem(size_t pos)
    {
        REQUIRE_AS(pos < length(), "SELF::isItem(pos)");
        return std::exchange(rows[first + pos], nullptr);
    }
    /// Removes the first entry and returns it. The other entries do not move.
    [[nodiscard]] const void *takeFirst()
    {
        REQUIRE_AS(length() != 0, "SELF::isItem(pos)");
        return rows[first++];
    }
    size_t length() const { return last - first; }
    bool isFull() const { return last == room; } // the next append allocates memory
    const void **begin() { return rows + first; }
    const void **end() { return rows + last; }
    void removeFirst(size_t count); // releases the removed rows
    /// Releases the entries that `accept` does not want. If `accept` throws, the remaining entries are released, too.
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
    void growFor(const void *taken);
    void releaseAll();
    void destroy();
    void *allocateCounted(size_t bytes);
    void freeStorage();

    static constexpr size_t keptRoom = 8192; // how many places an empty array may keep

    const void **rows = nullptr;
    size_t first = 0, last = 0, room = 0; // indexes in `rows`
    IRowManager *manager;                 // borrowed
    unsigned activityId;
    bool isCounted = false; // the storage counts towards the memory of a query
};

} // namespace quirnmem
