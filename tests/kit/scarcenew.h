/*
 * Replaces the global `new` and `delete` so that an allocation can be made to fail on demand. The
 * forms of `new` defined here go through allocate(), which asks failsNow() first and throws
 * std::bad_alloc if it says yes or if memory really runs out.
 */
#pragma once

// Makes `new` call `failsNow` each time. Include this in one source of a program or library.

#include <cstddef>
#include <cstdlib>
#include <new>

// The including source defines this. It must not use `new` itself, or it would call itself without
// end.
static bool failsNow();

static void *allocate(size_t size, size_t alignment)
{
    // aligned_alloc() expects a multiple of the alignment: 100 bytes at 64 become 128.
    const size_t whole = (size + alignment - 1) / alignment * alignment;
    void *found = failsNow()                              ? nullptr
                  : alignment > alignof(std::max_align_t) ? aligned_alloc(alignment, whole)
                                                          : malloc(size);
    if (!found)
        throw std::bad_alloc();
    return found;
}

// malloc(0) may return null, which would look like a failure, so at least one byte is requested.
void *operator new(size_t size) { return allocate(size ? size : 1, 1); }
void *operator new[](size_t size) { return allocate(size ? size : 1, 1); }
void *operator new(size_t size, std::align_val_t alignment) { return allocate(size, size_t(alignment)); }
// free() accepts blocks from both malloc() and aligned_alloc(), so each form of `delete` can use
// it.
void operator delete(void *block) noexcept { free(block); }
void operator delete(void *block, size_t) noexcept { free(block); }
void operator delete[](void *block) noexcept { free(block); }
void operator delete[](void *block, size_t) noexcept { free(block); }
void operator delete(void *block, std::align_val_t) noexcept { free(block); }
void operator delete(void *block, size_t, std::align_val_t) noexcept { free(block); }
