#include "platform/core/error.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace quirnmem {

RowArray::~RowArray()
{
    releaseRows(length(), begin());
    freeStorage(rows);
}

void RowArray::freeStorage(const void **storage) const
{
    if (manager)
        releaseRow(storage);
    else
        free(storage);
}

void RowArray::grow(size_t more)
{
    size_t held = length();
    if (held + more <= room / 2) { // the places of entries that were taken from the front are enough
        memmove(rows, rows + first, held * sizeof(*rows));
    } else {
        if (more > SIZE_MAX / 16 - held)
            throwOutOfMemory(SIZE_MAX);
        size_t wider = std::max({held + more, room * 2, size_t(16)});
        size_t bytes = wider * sizeof(*rows);
        auto storage = static_cast<const void **>(manager ? manager->allocate(bytes, activityId) : malloc(bytes));
        if (!storage)
            throwOutOfMemory(bytes);
        if (held)
            memcpy(storage, begin(), held * sizeof(*rows));
        freeStorage(rows);
        rows = storage;
        room = manager ? HeapletBase::capacity(storage) / sizeof(*rows) : wider;
    }
    first = 0;
    last = held;
}

void RowArray::removeFirst(size_t count)
{
    REQUIRE_AS(count <= length(), "SELF::isItem(pos)");
    while (count--)
        releaseRow(takeFirst());
}

void RowArray::releaseAll()
{
    RowArray old(manager, activityId);
    swap(old); // releasing a row may come back to this array
    releaseRows(old.length(), old.begin());
    old.first = old.last = 0;
    if (!rows && old.room <= keptRoom)
        swap(old);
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
