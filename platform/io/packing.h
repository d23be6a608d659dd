// LZ4 without a header. The caller has to store the unpacked length.
#pragma once
#include "platform/core/buffer.h"

// Appends the packed bytes, or the original bytes if packing does not make them smaller. In that case both lengths are
// equal.
void packBytes(MemoryBuffer &out, size32_t len, const void *data);
// Appends `plainLen` bytes, or throws error 3001. It checks the lengths before it allocates memory.
void unpackBytes(MemoryBuffer &out, size32_t plainLen, size32_t len, const void *data);
// Returns whether `len` packed bytes can contain `plainLen` bytes.
bool isPlausibleLength(uint64_t plainLen, uint64_t len);
