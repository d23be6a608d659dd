/*
 * Hands out memory for growing totals in blocks, and turns a finished total into a row. With
 * places, a builder only borrows its memory, so `drop` forgets the pointer and `finishRow` copies
 * the bytes into a new row. `complete` has to come before that copy, which takes the quotients
 * along.
 */
#include "platform/runtime/totalbuilder.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/totals.h"

#include <cstring>

void TotalPlaces::addBlock()
{
    const size_t bytes = placesOfBlock * step;
    // The slot comes first, so that a failing `push_back` cannot leak a rowset.
    blocks.push_back(nullptr);
    blocks.back() = allocator.allocateRowset(size32_t(bytes / sizeof(byte *)));
    next = reinterpret_cast<byte *>(blocks.back());
    end = next + bytes;
}

void TotalPlaces::free(size_t number)
{
    // With 64 places in a block, 130 releases two blocks.
    for (; numFreed < number / placesOfBlock; ++numFreed)
        quirnmem::releaseRow(blocks[numFreed]);
}

void AggregateRowBuilder::drop()
{
    if (places)
        self = nullptr;
    else if (exists() && rowSize) // a finished row: releasing it also releases its children
        queryAllocator()->queryOutputMeta()->destruct(self);
    rowSize = 0;
    clear();
}

void AggregateRowBuilder::complete()
{
    if (undivided)
        undivided->merge(*this, nullptr);
}

byte *AggregateRowBuilder::ensureCapacity(size32_t required, const char *fieldName)
{
    if (places && required > places->size)
        rtlThrowFieldOverflow(required, places->size, fieldName);
    return RtlDynamicRowBuilder::ensureCapacity(required, fieldName);
}

const void *AggregateRowBuilder::finishRow()
{
    complete();
    const size32_t size = std::exchange(rowSize, 0);
    if (!places)
        return finish(size);
    RtlDynamicRowBuilder row(queryAllocator());
    memcpy(row.ensureCapacity(size, "row"), std::exchange(self, nullptr), size);
    return row.finish(size);
}
