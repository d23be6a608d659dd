/*
 * Resizes blocks below 4 MB with the usual allocator, and copies longer ones into new memory
 * aligned to 2 MB, so that huge pages can back it.
 */
#include "platform/core/longblock.h"

#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <sys/mman.h>

void *reallocBlock(void *block, size_t used, size_t size) noexcept
{
    constexpr size_t isLong = 0x400000, pageSize = 0x200000;
    if (size < isLong)
        return block ? realloc(block, size) : malloc(size); // malloc is much quicker than realloc here
    void *longBlock;
    if (posix_memalign(&longBlock, pageSize, size) != 0)
        return nullptr;
    madvise(longBlock, malloc_usable_size(longBlock) & ~(pageSize - 1), MADV_HUGEPAGE); // may fail
    if (block)
        memcpy(longBlock, block, used);
    // Freed last, because after a failure the caller still owns the old block, as with realloc.
    free(block);
    return longBlock;
}
