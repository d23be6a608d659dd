#pragma once

#include "platform/core/types.h"

#include <algorithm>

/// Returns the higher of two limits. UINT64_MAX means that there is no limit, and the other one is returned.
inline uint64_t highestLimit(uint64_t one, uint64_t other)
{
    constexpr uint64_t none = UINT64_MAX;
    return one == none ? other : other == none ? one : std::max(one, other);
}

/// Splits the count of one part of an index or file into rows of the output, in which a count has 8 bytes or one. A
/// count of one byte stops at 255, but a limit may be higher. In that case several rows add up to the count, as far as
/// `limit` matters.
template <class Put> void splitCount(uint64_t count, size32_t width, uint64_t limit, Put put) // put(number)
{
    constexpr uint64_t most = UINT8_MAX, none = UINT64_MAX;
    if (width != 1)
        return put(count);
    for (uint64_t left = std::min(count, limit == none ? most : std::max(limit, most) + 1);; left -= most) {
        put(std::min(left, most));
        if (left <= most)
            return;
    }
}
