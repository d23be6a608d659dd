/*
 * Grows, empties and releases the storage behind an array of rows. The entries lie from `first` up
 * to `last`, and taking from the front only advances `first`, so grow slides them back before it
 * looks for more memory. The storage is either plain heap memory or itself a counted long row, and
 * `isCounted` decides how it is widened and freed.
 */
#include "platform/core/error.h"
#include "platform/rowmem/heap.h"

#include <algorithm>
#include <cstring>

namespace quirnmem {

void RowArray::destroy()
{
    releaseRows(length(), begin());
    freeStorage();
}

void RowArray::freeStorage()
{
    if (isCounted)
        releaseRow(rows);
    else
        operator delete(rows, room * sizeof(*rows));
}

/// Returns null if the storage is small, or if nobody is known for whom it could count.
void *RowArray::allocateCounted(size_t bytes)
{
    if (bytes < longRow)
        return nullptr;
    if (manager)
        return manager->allocate(bytes, activityId);
    const void **row = std::find_if(begin(), end(), [](const void *each) { return each; });
    return row == end() ? nullptr : allocateForOwnerOf(*row, bytes);
}

void RowArray::grow(size_t more)
{
    const size_t held = length();
    if (more > SIZE_MAX / 16 - held)
        throwOutOfMemory(SIZE_MAX);
    if (first) // there is room in the places of entries that were taken from the front
        memmove(rows, rows + first, held * sizeof(*rows));
    first = 0;
    last = held;
    // Sliding is enough only if at most half gets filled. Otherwise an almost full array that
    // loses one row and gains one would move all entries each time. With room for 16, 8 entries in
    // all stay here, but 9 get new storage.
    if (held + more <= room / 2)
        return;
    if (isCounted) {
        rows = static_cast<const void **>(growLong(rows, (held + more) * sizeof(*rows)));
        room = HeapletBase::capacity(rows) / sizeof(*rows);
        return;
    }
    const size_t wider = std::max({held + more, room * 2, size_t(16)});
    // If this throws, the array still holds its entries in the old storage.
    void *const counted = allocateCounted(wider * sizeof(*rows));
    auto **storage = static_cast<const void **>(counted ? counted : operator new(wider * sizeof(*rows)));
    if (room) {
        memcpy(storage, rows, held * sizeof(*rows));
        freeStorage();
    }
    rows = storage;
    room = counted ? HeapletBase::capacity(counted) / sizeof(*rows) : wider;
    isCounted = counted;
}

void RowArray::growFor(const void *taken)
{
    // Releases the row if grow throws.
    OwnedRow row(taken);
    grow(1);
    (void)row.detach();
}

void RowArray::appendAll(RowArray &other)
{
    const size_t more = other.length();
    makeRoom(more);
    other.moveTo(end());
    last += more;
}

void RowArray::moveTo(const void **place)
{
    std::copy(begin(), end(), place);
    first = last = 0;
}

void RowArray::removeFirst(size_t count)
{
    REQUIRE_AS(count <= length(), "SELF::isItem(pos)");
    while (count--)
        releaseRow(takeFirst());
}

void RowArray::releaseAll()
{
    while (length())
        releaseRow(takeFirst()); // this may call the array again
    first = last = 0;
    if (room > keptRoom) {
        freeStorage();
        rows = nullptr;
        room = 0;
        isCounted = false;
    }
}

void RowArray::swap(RowArray &other) noexcept
{
    std::swap(rows, other.rows);
    std::swap(first, other.first);
    std::swap(last, other.last);
    std::swap(room, other.room);
    // Goes with the storage, because freeStorage depends on it.
    std::swap(isCounted, other.isCounted);
}

} // namespace quirnmem
