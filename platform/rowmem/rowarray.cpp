#include "platform/core/error.h"
#include "platform/rowmem/heap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace quirnmem {

static void freeStorage(const void **storage)
{
    if (!storage) // another thread may be reserving the row memory for the first row
        return;
    if (isRowMemory(storage))
        releaseRow(storage);
    else
        free(storage);
}

RowArray::~RowArray()
{
    releaseRows(length(), begin());
    freeStorage(rows);
}

const void **RowArray::allocateStorage(size_t bytes)
{
    void *storage = nullptr;
    if (bytes >= maxPlaceSize) {
        if (manager)
            storage = manager->allocate(bytes, activityId);
        else if (const void **row = std::find_if(begin(), end(), [](const void *each) { return each; }); row != end())
            storage = allocateForOwnerOf(*row, bytes);
    }
    if (!storage)
        storage = malloc(bytes);
    if (!storage)
        throwOutOfMemory(bytes);
    return static_cast<const void **>(storage);
}

void RowArray::grow(size_t more)
{
    size_t held = length();
    if (held + more <= room / 2) { // there is enough room in the places of entries that were taken from the front
        memmove(rows, rows + first, held * sizeof(*rows));
    } else {
        if (more > SIZE_MAX / 16 - held)
            throwOutOfMemory(SIZE_MAX);
        size_t wider = std::max({held + more, room * 2, size_t(16)});
        size_t bytes = wider * sizeof(*rows);
        const void **storage = allocateStorage(bytes);
        if (held)
            memcpy(storage, begin(), held * sizeof(*rows));
        freeStorage(rows);
        rows = storage;
        room = isRowMemory(storage) ? HeapletBase::capacity(storage) / sizeof(*rows) : wider;
    }
    first = 0;
    last = held;
}

void RowArray::growFor(const void *taken)
{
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
        room = 0;
        freeStorage(std::exchange(rows, nullptr));
    }
}

void RowArray::swap(RowArray &other) noexcept
{
    std::swap(rows, other.rows);
    std::swap(first, other.first);
    std::swap(last, other.last);
    std::swap(room, other.room);
    std::swap(manager, other.manager);
    std::swap(activityId, other.activityId);
}

} // namespace quirnmem
