#pragma once

#include <cstddef>
#include <cstdint>

using hash64_t = uint64_t;
using memsize_t = uint64_t;
using offset_t = uint64_t;
using stat_type = uint64_t;
using size32_t = uint32_t;
using byte = uint8_t;

/// Means "none" or "no limit" for unsigned ids, indexes and counts.
constexpr unsigned NotFound = 0xFFFFFFFF;

/// The distance in bytes between variables that different cores write. Cores load their cache lines in pairs.
constexpr size_t coreSpacing = 128;
