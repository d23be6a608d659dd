#pragma once

// Reads and writes numbers in the form in which fields store them. Only this library uses this header.

#include "platform/core/types.h"
#include "platform/runtime/decimal.h"
#include "platform/runtime/record.h"
#include <array>
#include <cstring>

struct RtlInteger // any 64-bit value, signed or unsigned
{
    bool negative = false;
    uint64_t magnitude = 0;

    static RtlInteger of(int64_t v) { return {v < 0, v < 0 ? 0 - uint64_t(v) : uint64_t(v)}; }
    static RtlInteger of(uint64_t v) { return {false, v}; }
    uint64_t bits() const { return negative ? 0 - magnitude : magnitude; }
};

constexpr unsigned MaxDecimalBytes = 17;
inline constexpr auto rtlPowersOf10 = [] {
    std::array<unsigned __int128, 39> powers{1};
    for (size_t i = 1; i < powers.size(); i++)
        powers[i] = powers[i - 1] * 10;
    return powers;
}();
inline unsigned __int128 rtlPowerOf10(unsigned exponent) { return rtlPowersOf10[exponent]; } // `exponent` is at most 38

inline uint64_t rtlLoadLittle(const byte *at, unsigned size)
{
    auto load = [&at](auto v) {
        memcpy(&v, at, sizeof v);
        return uint64_t(v);
    };
    switch (size) {
    case 1:
        return *at;
    case 2:
        return load(uint16_t());
    case 4:
        return load(uint32_t());
    case 8:
        return load(uint64_t());
    }
    if (size < 4)
        return load(uint16_t()) | uint64_t(at[2]) << 16;
    const uint64_t first = load(uint32_t()); // reads two words that overlap; a loop or a call would be slower
    at += size - 4;
    return first | load(uint32_t()) << (8 * (size - 4));
}
inline void rtlStoreLittle(byte *at, unsigned size, uint64_t bits)
{
    auto store = [&at](auto v) { memcpy(at, &v, sizeof v); };
    switch (size) {
    case 1:
        return store(uint8_t(bits));
    case 2:
        return store(uint16_t(bits));
    case 4:
        return store(uint32_t(bits));
    case 8:
        return store(bits);
    }
    if (size < 4) {
        at[2] = byte(bits >> 16);
        return store(uint16_t(bits));
    }
    store(uint32_t(bits));
    at += size - 4;
    store(uint32_t(bits >> (8 * (size - 4))));
}
inline uint64_t rtlLoadBig(const byte *at, unsigned size)
{
    return __builtin_bswap64(rtlLoadLittle(at, size)) >> (64 - 8 * size);
}
inline int64_t rtlExtendSign(uint64_t v, unsigned size) { return int64_t(v << (64 - 8 * size)) >> (64 - 8 * size); }
inline uint64_t rtlSignBit(unsigned size) { return 1ULL << (8 * size - 1); }

inline bool rtlIsInteger(const RtlFieldType &type)
{
    return type.kind == RtlTypeKind::integer || type.kind == RtlTypeKind::bigInteger;
}
inline bool rtlIsWhole(const RtlFieldType &type) { return type.kind <= RtlTypeKind::bigInteger; } // or a bool

// Returns the value of a bool or integer field as 64 bits. Signed values are sign-extended.
inline uint64_t rtlLoadWhole(const RtlFieldType &type, const byte *at)
{
    const uint64_t little = rtlLoadLittle(at, type.size);
    const bool isBig = type.kind == RtlTypeKind::bigInteger;
    if (!type.isSigned)
        return isBig ? __builtin_bswap64(little) >> (64 - 8 * type.size) : little;
    const unsigned unused = 64 - 8 * type.size;
    const uint64_t high = isBig ? __builtin_bswap64(little) ^ rtlSignBit(sizeof(little)) : little << unused;
    return uint64_t(int64_t(high) >> unused);
}
inline RtlInteger rtlLoadInteger(const RtlFieldType &type, const byte *at)
{
    const uint64_t v = rtlLoadWhole(type, at);
    return type.isSigned ? RtlInteger::of(int64_t(v)) : RtlInteger::of(v);
}
// Writes into an integer field. Returns false, and leaves the field unchanged, if the value does not fit.
inline bool rtlStoreWhole(const RtlFieldType &type, byte *at, uint64_t value)
{
    const unsigned unused = 64 - 8 * type.size;
    const uint64_t high = value << unused;
    if (high >> unused != value || (type.isSigned && int64_t(high) < 0))
        return false;
    if (type.kind == RtlTypeKind::bigInteger)
        value = __builtin_bswap64(high) ^ (type.isSigned ? 0x80 : 0);
    rtlStoreLittle(at, type.size, value);
    return true;
}
double rtlLoadReal(const RtlFieldType &type, const byte *at); // for a real field
// Returns the double that the number's text stands for. For example, a real4 made from 0.1 is not equal to the double
// 0.1.
double rtlPrintedReal(const RtlFieldType &type, const byte *at);

// Signed decimals of up to 8 bytes are compared and added in packed form.
inline bool rtlIsShortDecimal(const RtlFieldType &type)
{
    return type.kind == RtlTypeKind::decimal && type.isSigned && type.size <= sizeof(uint64_t);
}
// Returns the digits with four bits each. These numbers have the same order as the decimals.
inline int64_t rtlLoadPacked(const byte *at, unsigned size)
{
    const uint64_t packed = rtlLoadBig(at, size);
    const auto digits = int64_t(packed >> 4);
    return (packed & 15) == 0xD ? -digits : digits;
}
RtlDecimal rtlLoadDecimal(const byte *at, unsigned len, unsigned precision, bool isSigned);

// Write into a field of any numeric type. They return false, and set the field to zero, if the value does not fit.
bool rtlStoreNumber(const RtlFieldType &type, byte *at, RtlInteger);
bool rtlStoreNumber(const RtlFieldType &type, byte *at, double);
bool rtlStoreNumber(const RtlFieldType &type, byte *at, const RtlDecimal &);
// Stores the number that a text stands for. Returns false if the text is not a number, or one that does not fit. An
// empty text is zero.
bool rtlStoreText(const RtlFieldType &type, byte *at, const char *text, size32_t len);
// Returns false if there are more than `maxDigits` digits, or more than fit.
bool rtlStoreDecimal(byte *at, unsigned len, unsigned precision, bool isSigned, const RtlDecimal &,
                     unsigned maxDigits = 2 * MaxDecimalBytes);

// Stores a text, or the bytes for a data field, in any field of fixed size. Texts are cut and padded, and numbers are
// converted. Returns false if the text is not a number that fits.
bool rtlStoreFixed(const RtlFieldType &type, byte *at, std::string_view text);
// The text is not a number that fits.
[[noreturn]] void rtlFailText(const char *field, const RtlFieldType &, std::string_view text);
// Decodes hex digits. Stops at the first character that is not a hex digit; ignores a single digit at the end.
size32_t rtlDecodeHex(std::string_view text, byte *out);

[[noreturn]] void rtlThrowDamagedRow(); // the data of a row ends too early
