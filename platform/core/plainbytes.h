#pragma once

// Plain bytes are printable ASCII characters except for some special ones. A text format such as JSON contains them
// unchanged. These functions look for them eight at a time.

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

template <char... special> constexpr std::array<bool, 256> makePlain()
{
    std::array<bool, 256> plain{};
    for (unsigned c = 0x20; c < 0x80; ++c)
        plain[c] = ((char(c) != special) && ...);
    return plain;
}

/// Returns 0 if all eight bytes are plain. Otherwise the lowest bit belongs to the first byte that is not plain. Other
/// bits may be set, too.
template <char... special> uint64_t markOdd(uint64_t bytes)
{
    constexpr uint64_t each = 0x0101010101010101;
    const uint64_t odd = bytes | (bytes - each * 0x20) | (((bytes ^ each * uint64_t(special)) - each) | ...);
    return odd & each * 0x80;
}

/// Returns how many of these eight bytes come before the first one that is not plain.
template <char... special> unsigned countPlain(const char *eight)
{
    uint64_t bytes;
    memcpy(&bytes, eight, sizeof(bytes));
    return unsigned(std::countr_zero(markOdd<special...>(bytes))) / 8;
}

/// Returns the first byte that is not plain, or `end`.
template <char... special> const char *skipPlain(const char *at, const char *end)
{
    static constexpr std::array<bool, 256> plain = makePlain<special...>();
    if (end - at >= 8) {
        for (; end - at >= 8; at += 8)
            if (const unsigned count = countPlain<special...>(at); count < 8)
                return at + count;
        return end - 8 + countPlain<special...>(end - 8); // this reads some bytes a second time
    }
    while (at != end && plain[uint8_t(*at)])
        ++at;
    return at;
}
