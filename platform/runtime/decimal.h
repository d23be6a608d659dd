#pragma once

// Exact decimals for query code: sum.write(out).put(old.getDecimal(1) + next.getDecimal(1)).finish()

#include "platform/core/types.h"

class StringBuffer;

constexpr unsigned MaxDecimalDigits = 33;

struct RtlDecimal
{
    unsigned __int128 digits = 0; // up to MaxDecimalDigits of them
    unsigned scale = 0;           // how many of the digits are after the point
    bool negative = false;

    static RtlDecimal of(int64_t value, unsigned scale = 0) // of(1250, 2) is 12.50
    {
        return {value < 0 ? 0 - uint64_t(value) : uint64_t(value), scale, value < 0};
    }
    RtlDecimal operator-() const { return {digits, scale, !negative}; }
    StringBuffer &appendText(StringBuffer &) const; // "-0.50"
};

// The result has the longer scale of the two. Throws 3109 if it would need too many digits.
RtlDecimal operator+(const RtlDecimal &, const RtlDecimal &);
inline RtlDecimal operator-(const RtlDecimal &left, const RtlDecimal &right) { return left + -right; }

// Returns the end of the number, or null if it has too many digits.
const char *rtlParseDecimal(const char *text, size32_t len, unsigned precision, RtlDecimal &out);
