/*
 * Grows and empties the storage of matches: when space runs out, a new block is added and only the
 * unfinished match moves there, so finished matches keep their addresses until clear().
 */
#include "kzn/kznserver/activities/matchrows.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>

constexpr size32_t headerSize = sizeof(KeyedJoinHeader);

byte *MatchRows::ensureCapacity(size32_t required, const char *)
{
    if (self && required <= known)
        return self;
    constexpr uint64_t largest = 32000; // size of usual blocks
    const uint64_t last = blocks.empty() ? sizeof(own) : quirnmem::HeapletBase::capacity(blocks.back().get());
    // Blocks double up to a limit, but hold at least twice the need. After the first 1000 bytes, a
    // small match asks for 2000, while one that needs 1500 asks for 3000 and a header.
    const uint64_t wanted = std::max(std::min(2 * last, largest), headerSize + required * uint64_t(2));
    auto *block = static_cast<byte *>(manager.allocate(wanted, allocator.queryActivityId()));
    quirnmem::OwnedRow taken(block);
    blocks.push_back(std::move(taken));
    if (self)
        memcpy(block + headerSize, self, known); // copy the part of the match that exists already
    beginIn(block, quirnmem::HeapletBase::capacity(block));
    return self;
}

void MatchRows::clear()
{
    if (rows.empty())
        return;
    if (meta.getMetaFlags() & MDFneeddestruct)
        for (const void *match : rows)
            meta.destruct(static_cast<byte *>(const_cast<void *>(match)));
    rows.clear();
    if (blocks.empty())
        return beginIn(own, sizeof(own));
    blocks.erase(blocks.begin(), blocks.end() - 1);
    auto *block = static_cast<byte *>(const_cast<void *>(blocks.back().get()));
    beginIn(block, quirnmem::HeapletBase::capacity(block));
}
