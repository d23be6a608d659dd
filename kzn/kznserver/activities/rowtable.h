#pragma once

#include "platform/rowmem/row.h"
#include "platform/streams/hashedlist.h"

#include <utility>

/// Rows that are found by the hashes of their keys. The table owns them.
class RowTable : public HashedList<const void *>
{
public:
    ~RowTable() { clear(); }
    void countFor(IEngineRowAllocator &allocator)
    {
        clear();
        HashedList::countFor(allocator);
    }
    void add(uint32_t hash, quirnmem::OwnedRow row)
    {
        push_back(hash, row.get());
        (void)row.detach();
    }
    /// Returns the rows in their order, and null at the end. After the first call, do not search any more.
    [[nodiscard]] const void *takeNext() { return taken < size() ? std::exchange((*this)[taken++], nullptr) : nullptr; }
    void clear()
    {
        while (const void *row = takeNext())
            quirnmem::releaseRow(row);
        HashedList::clear();
        taken = 0;
    }

private:
    size_t taken = 0;
};
