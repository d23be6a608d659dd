#pragma once

#include <cstddef>

/// Like realloc, but only keeps the first `used` bytes, and has the system give long blocks large pages. The allocator
/// returns such blocks to the system when they are freed, and to fill a new one page by page can take ten times as long
/// as to use it.
void *reallocBlock(void *block, size_t used, size_t size) noexcept;
