// LZ4 without a head of its own: the plain length is kept elsewhere.
#pragma once
#include "platform/core/buffer.h"

// Appends the bytes packed, or as they are when that is not smaller (the two lengths are equal then).
void packBytes(MemoryBuffer &out, size32_t len, const void *data);
// Appends plainLen bytes, or raises 3001. Checks the lengths before it takes memory.
void unpackBytes(MemoryBuffer &out, size32_t plainLen, size32_t len, const void *data);
// Whether so few bytes can hold so many.
bool isPlausibleLength(uint64_t plainLen, uint64_t len);
