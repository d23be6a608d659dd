#pragma once

#include <cstddef>
#include <cstdint>

using hash64_t = uint64_t;
using memsize_t = uint64_t;
using offset_t = uint64_t;
using stat_type = uint64_t;
using size32_t = uint32_t;
using byte = uint8_t;

/// "None" or "no limit" of unsigned ids, indexes and counts.
constexpr unsigned NotFound = 0xFFFFFFFF;

/// Bytes between what different processor cores write, as they fetch the lines of their caches in pairs.
constexpr size_t coreSpacing = 128;
