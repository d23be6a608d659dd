#pragma once

// Numbers as fields store them. Used inside this library alone.

#include "platform/core/types.h"
#include "platform/runtime/record.h"
#include <cstring>

struct RtlInteger // any 64-bit value, signed or not
{
    bool negative = false;
    uint64_t magnitude = 0;

    static RtlInteger of(int64_t v) { return {v < 0, v < 0 ? 0 - uint64_t(v) : uint64_t(v)}; }
    static RtlInteger of(uint64_t v) { return {false, v}; }
    uint64_t bits() const { return negative ? 0 - magnitude : magnitude; }
};

struct RtlDecimal // up to 33 digits, `scale` of them after the point
{
    bool negative = false;
    unsigned __int128 digits = 0;
    unsigned scale = 0;
};
constexpr unsigned MaxDecimalBytes = 17;
constexpr unsigned MaxDecimalDigits = 33;
unsigned __int128 rtlPowerOf10(unsigned exponent); // up to 33

inline uint64_t rtlLoadLittle(const byte *at, unsigned size)
{
    auto load = [at](auto v) {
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
    uint64_t v = 0;
    memcpy(&v, at, size);
    return v;
}
inline void rtlStoreLittle(byte *at, unsigned size, uint64_t bits)
{
    auto store = [at](auto v) { memcpy(at, &v, sizeof v); };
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
    memcpy(at, &bits, size);
}
inline uint64_t rtlLoadBig(const byte *at, unsigned size)
{
    return __builtin_bswap64(rtlLoadLittle(at, size)) >> (64 - 8 * size);
}
inline int64_t rtlExtendSign(uint64_t v, unsigned size) { return int64_t(v << (64 - 8 * size)) >> (64 - 8 * size); }
inline uint64_t rtlSignBit(unsigned size) { return 1ULL << (8 * size - 1); }

// The value of a bool or an integer field
inline RtlInteger rtlLoadInteger(const RtlFieldType &type, const byte *at)
{
    uint64_t v;
    if (type.kind == RtlTypeKind::bigInteger) {
        v = rtlLoadBig(at, type.size);
        if (type.isSigned)
            v ^= rtlSignBit(type.size);
    } else {
        v = rtlLoadLittle(at, type.size);
    }
    return type.isSigned ? RtlInteger::of(rtlExtendSign(v, type.size)) : RtlInteger::of(v);
}
double rtlLoadReal(const RtlFieldType &type, const byte *at); // of a real field
RtlDecimal rtlLoadDecimal(const byte *at, unsigned len, unsigned precision, bool isSigned);

// Into a field of any number type. False: it does not fit, and the field is zero.
bool rtlStoreNumber(const RtlFieldType &type, byte *at, RtlInteger);
bool rtlStoreNumber(const RtlFieldType &type, byte *at, double);
bool rtlStoreNumber(const RtlFieldType &type, byte *at, const RtlDecimal &);
bool rtlStoreText(const RtlFieldType &type, byte *at, const char *text, size32_t len); // the number that a text names
// Whether a number field can hold what the text says, without losing any of it but digits behind a decimal's last one.
bool rtlFitsNumber(const RtlFieldType &type, std::string_view text);
bool rtlStoreDecimal(byte *at, unsigned len, unsigned precision, bool isSigned, const RtlDecimal &);
bool rtlParseDecimal(const char *text, size32_t len, unsigned precision, RtlDecimal &out); // false: too many digits

// A text, or bytes for a data field, into any field of fixed size: cut and padded, or converted to its number
void rtlStoreFixed(const RtlFieldType &type, byte *at, std::string_view text);
size32_t rtlDecodeHex(std::string_view text,
                      byte *out); // stops at what is no hex digit; half a byte at the end is left

[[noreturn]] void rtlThrowDamagedRow(); // row data that ends too early
