/*
 * Fills memory of a given size from front to back; `beginBlock` reserves four bytes, into which
 * `endBlock` puts the length of the block.
 */
#include "platform/runtime/rowtargets.h"
#include "platform/core/error.h"

#include <cstring>

void CRawSerializer::write(size32_t length, const void *data)
{
    // Comparing with the space left avoids a sum that could wrap round.
    REQUIRE(length <= limit - used);
    if (length)
        memcpy(target + used, data, length);
    used += length;
}

size32_t CRawSerializer::beginBlock()
{
    uint32_t placeholder = 0;
    write(sizeof(placeholder), &placeholder);
    return used;
}

void CRawSerializer::endBlock(size32_t begun)
{
    uint32_t length = used - begun;
    memcpy(target + begun - sizeof(length), &length, sizeof(length));
}
