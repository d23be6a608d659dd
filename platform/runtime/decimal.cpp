// Packed decimals have two digits in each byte, the highest first. Signed ones end in a half-byte 0xC (plus) or 0xD
// (minus).
//
// Eight bytes are read and written at once, and their digits are computed in parallel within a 64-bit number. Most
// decimals are not longer.

#include "platform/runtime/decimal.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/scalar.h"
#include <algorithm>

namespace {

// A byte holds two digits, so a word of 8 bytes holds 16, or 15 and the sign.
constexpr unsigned WordBytes = 8, WordDigits = 16;

// The bytes may lie at any address, hence memcpy. The swap puts the first byte highest on a
// little-endian machine, so digits keep their order within the number.
uint32_t load4(const byte *at)
{
    uint32_t bits;
    memcpy(&bits, at, 4);
    return __builtin_bswap32(bits);
}
void store4(byte *at, uint32_t bits)
{
    bits = __builtin_bswap32(bits);
    memcpy(at, &bits, 4);
}

/// Reads up to eight bytes, the highest first. If there are more than four, they are read in two halves, which may
/// overlap.
uint64_t loadWord(const byte *at, unsigned len)
{
    // With 5 bytes, the first half is shifted by 8 bits and the second starts at byte 1. Bytes in
    // both halves land on the same bits, so the OR leaves them unchanged.
    if (len >= 4)
        return uint64_t(load4(at)) << 8 * (len - 4) | load4(at + len - 4);
    uint64_t bits = 0;
    for (unsigned i = 0; i < len; i++)
        bits = bits << 8 | at[i];
    return bits;
}
// Only the lowest `len` bytes of the number are stored; anything above them is dropped. The two
// halves may overlap here as well, and then write the same bytes twice.
void storeWord(byte *at, unsigned len, uint64_t bits)
{
    if (len >= 4) {
        store4(at, uint32_t(bits >> 8 * (len - 4)));
        store4(at + len - 4, uint32_t(bits));
        return;
    }
    for (; len; bits >>= 8)
        at[--len] = byte(bits);
}

/// Makes a digit between 0 and 9 of a damaged one.
uint64_t mendDigits(uint64_t packed)
{
    uint64_t mended = 0;
    for (unsigned bit = 0; bit < 64; bit += 4)
        mended |= std::min<uint64_t>(packed >> bit & 15, 9) << bit;
    return mended;
}

uint64_t unpack(uint64_t packed)
{
    // A half-byte is above 9 if its bit 8 is set together with bit 4 or bit 2. The shifts move
    // these two onto bit 8, so all 16 digits are tested at once.
    const uint64_t above9 = packed & 0x8888888888888888 & (packed << 1 | packed << 2);
    if (__builtin_expect(above9 != 0, 0))
        packed = mendDigits(packed);
    // A byte with the digits h and l is 16h + l, and taking away 6h leaves 10h + l: 0x42 is 66,
    // and 66 - 24 = 42. The next steps join neighbours in the same way, to numbers of four, eight
    // and 16 digits.
    const uint64_t pairs = packed - 6 * (packed >> 4 & 0x0F0F0F0F0F0F0F0F);
    const uint64_t fours = (pairs & 0x00FF00FF00FF00FF) + 100 * (pairs >> 8 & 0x00FF00FF00FF00FF);
    const uint64_t eights = (fours & 0x0000FFFF0000FFFF) + 10000 * (fours >> 16 & 0x0000FFFF0000FFFF);
    return (eights & 0xFFFFFFFF) + 100000000 * (eights >> 32);
}

/// Packs eight digits. Multiplications and shifts divide several numbers within one word at the same time.
uint64_t packEight(uint32_t value)
{
    // The value must be below 100000000, so that each 32-bit half gets a number of at most four
    // digits.
    const uint64_t fours = value % 10000 | uint64_t(value / 10000) << 32;
    // Multiplying by 5243 and shifting by 19 divides by 100, exactly for numbers up to 9999. The
    // product stays below 2^26 and so cannot reach the upper half; the mask removes what the shift
    // brings down from there.
    const uint64_t hundreds = fours * 5243 >> 19 & 0x0000007F0000007F;
    const uint64_t pairs = (fours - 100 * hundreds) | hundreds << 16;
    // In the same way, this divides by 10 for numbers up to 99. Adding 6 for each ten then makes
    // packed digits: 34 + 18 = 52, which is 0x34.
    const uint64_t tens = pairs * 103 >> 10 & 0x000F000F000F000F;
    uint64_t packed = pairs + 6 * tens;
    // Each 16-bit part now holds one byte of digits. These two steps push the four bytes together
    // into the lowest 32 bits.
    packed = (packed | packed >> 8) & 0x0000FFFF0000FFFF;
    return (packed | packed >> 16) & 0xFFFFFFFF;
}
uint64_t pack(uint64_t value)
{
    constexpr uint64_t half = 100000000;
    return value < half ? packEight(uint32_t(value))
                        : packEight(uint32_t(value / half)) << 32 | packEight(uint32_t(value % half));
}

/// The digits must fit into the bytes.
void storeDigits(byte *at, unsigned len, bool isSigned, bool negative, unsigned __int128 digits)
{
    // The sign takes the place of one digit, so the last word of a signed decimal has room for 15
    // digits only.
    const auto unit = uint64_t(rtlPowerOf10(isSigned ? WordDigits - 1 : WordDigits));
    uint64_t last = uint64_t(digits), rest = 0;
    if (digits >= unit) {
        last = uint64_t(digits % unit);
        rest = uint64_t(digits / unit);
    }
    uint64_t word = pack(last);
    // Zero gets a plus even if `negative` is set, so there is a single stored form of zero.
    if (isSigned)
        word = word << 4 | (negative && digits ? 0xD : 0xC);
    if (len <= WordBytes)
        return storeWord(at, len, word);
    storeWord(at + len - WordBytes, WordBytes, word);
    // The bytes in front hold digits only, so they are stored like an unsigned decimal. With 10
    // signed bytes, the last 8 take 15 digits and the sign, and the first 2 take the rest.
    storeDigits(at, len - WordBytes, false, false, rest);
}

/// Returns the digits for another number of digits after the point. Surplus digits are rounded, and halves away from
/// zero.
unsigned __int128 rescale(const RtlDecimal &value, unsigned scale, bool &fits)
{
    fits = true;
    if (value.scale == scale || !value.digits)
        return value.digits;
    if (value.scale < scale) {
        unsigned __int128 digits;
        // `fits` tells only whether the product fits into 128 bits; callers compare the number of
        // digits themselves. Capping the power loses nothing, as any number but zero times 10^33
        // has more than 33 digits already.
        fits = !__builtin_mul_overflow(value.digits, rtlPowerOf10(std::min(scale - value.scale, MaxDecimalDigits)),
                                       &digits);
        return digits;
    }
    const unsigned __int128 divisor = rtlPowerOf10(std::min(value.scale - scale, MaxDecimalDigits));
    // From 12.50 to no digits after the point: 1250 / 100 is 12, and the remainder 50 reaches half
    // of 100, so the result is 13. The sign plays no part, which is why halves go away from zero.
    return value.digits / divisor + (value.digits % divisor >= divisor / 2 + (divisor & 1));
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }

} // namespace

RtlDecimal rtlLoadDecimal(const byte *at, unsigned len, unsigned precision, bool isSigned)
{
    REQUIRE(len && len <= MaxDecimalBytes && precision <= MaxDecimalDigits);
    RtlDecimal value;
    value.scale = precision;
    // The odd bytes come first, so that whole words follow: 10 bytes are read as 2 and 8. With 16
    // bytes `first` is 0, and the loop starts with an empty word that adds nothing.
    const unsigned first = len <= WordBytes ? len : len % WordBytes; // bytes before the last whole words
    const byte *end = at + len;
    uint64_t word = loadWord(at, first);
    // Each round unpacks the word read before it. The last word is left over for the code below,
    // since its lowest half-byte may be the sign.
    for (at += first; at != end; at += WordBytes) {
        value.digits = value.digits * rtlPowerOf10(WordDigits) + unpack(word);
        word = loadWord(at, WordBytes);
    }
    unsigned digitsOfLast = WordDigits;
    if (isSigned) {
        value.negative = (word & 15) == 0xD;
        word >>= 4;
        digitsOfLast--;
    }
    value.digits = value.digits ? value.digits * rtlPowerOf10(digitsOfLast) + unpack(word) : unpack(word);
    // A stored minus zero is loaded as plain zero.
    value.negative = value.negative && value.digits;
    return value;
}

// If the value does not fit, zero is stored and false is returned, so the target is overwritten in
// either case.
bool rtlStoreDecimal(byte *at, unsigned len, unsigned precision, bool isSigned, const RtlDecimal &value,
                     unsigned maxDigits)
{
    REQUIRE(len && len <= MaxDecimalBytes && precision <= MaxDecimalDigits);
    bool fits;
    const unsigned __int128 digits = rescale(value, precision, fits);
    const unsigned room = std::min(isSigned ? 2 * len - 1 : 2 * len, maxDigits);
    // An unsigned field refuses negative numbers, except those that round to zero: -0.004 with two
    // digits after the point is stored as 0.
    fits = fits && digits < rtlPowerOf10(room) && (isSigned || !value.negative || !digits);
    storeDigits(at, len, isSigned, value.negative, fits ? digits : 0);
    return fits;
}

// ---- Exact sums ------------------------------------------------------------------------------------------------

[[noreturn]] static void failSum()
{
    throwErrorf(MSGAUD_user, RtlErrNumberRange, "The sum of two decimals has more than %u digits", MaxDecimalDigits);
}

RtlDecimal operator+(const RtlDecimal &left, const RtlDecimal &right)
{
    RtlDecimal sum;
    sum.scale = std::max(left.scale, right.scale);
    bool leftFits, rightFits;
    const unsigned __int128 l = rescale(left, sum.scale, leftFits), r = rescale(right, sum.scale, rightFits);
    // With both numbers below 10^33, the sum below cannot overflow 128 bits.
    if (!leftFits || !rightFits || std::max(l, r) >= rtlPowerOf10(MaxDecimalDigits))
        failSum();
    if (left.negative == right.negative) {
        sum.digits = l + r;
        if (sum.digits >= rtlPowerOf10(MaxDecimalDigits))
            failSum();
    } else {
        sum.digits = l < r ? r - l : l - r;
    }
    // The larger amount gives the sign: 1.5 + -2.25 becomes 150 and 225 at scale 2, and the result
    // is -0.75. A result of zero is never negative.
    sum.negative = sum.digits && (l < r ? right.negative : left.negative);
    return sum;
}

// ---- Texts -----------------------------------------------------------------------------------------------------

const char *rtlParseDecimal(const char *text, size32_t len, unsigned precision, RtlDecimal &out)
{
    REQUIRE(precision <= MaxDecimalDigits);
    const char *end = text + len;
    // The cast keeps bytes from 0x80 on from counting as negative, and so from being skipped like
    // blanks.
    while (text < end && static_cast<unsigned char>(*text) <= ' ')
        text++;
    out = RtlDecimal();
    if (text < end && (*text == '-' || *text == '+'))
        out.negative = *text++ == '-';
    out.scale = precision;
    unsigned after = 0; // digits read after the point
    bool point = false;
    for (; text < end; text++) {
        if (*text == '.' && !point) {
            point = true;
            continue;
        }
        // Any other character ends the number without an error, as does a second point. A text
        // without digits therefore gives zero and a non-null result.
        if (!isDigit(*text))
            break;
        // The first surplus digit alone decides the rounding, and the others are skipped: with
        // precision 2, "1.2349" gives 123 and "1.235" gives 124.
        if (point && after == precision) {
            out.digits += *text >= '5';
            text = std::find_if_not(text, end, isDigit);
            break;
        }
        if (out.digits >= rtlPowerOf10(MaxDecimalDigits))
            return nullptr;
        out.digits = out.digits * 10 + unsigned(*text - '0');
        after += point;
    }
    bool fits;
    // Fills up missing digits after the point: "1.5" with precision 2 turns 15 into 150.
    out.digits = rescale({out.digits, after, false}, precision, fits);
    return fits && out.digits < 10 * rtlPowerOf10(MaxDecimalDigits) ? text : nullptr;
}

bool rtlTextToDecimal(void *target, unsigned len, unsigned precision, bool isSigned, size32_t textLen, const char *text)
{
    RtlDecimal value;
    // Characters after the number are not looked at. If parsing fails, zero is stored and the
    // result is false.
    const bool parsed = rtlParseDecimal(text, textLen, precision, value);
    const bool stored =
        rtlStoreDecimal(static_cast<byte *>(target), len, precision, isSigned, parsed ? value : RtlDecimal());
    return parsed && stored;
}

StringBuffer &RtlDecimal::appendText(StringBuffer &out) const
{
    char text[MaxDecimalDigits + MaxDecimalBytes + 4];
    char *at = text + sizeof text;
    unsigned written = 0;
    // Digits are written from the last to the first, from the end of the buffer. The point goes in
    // once `scale` digits are there: 5 with scale 2 is written as 5, 0, point, 0, which reads
    // "0.05".
    auto write = [&](unsigned digit) {
        if (scale && written == scale)
            *--at = '.';
        *--at = char('0' + digit);
        written++;
    };
    // Divides in 128 bits only until the rest fits into 64, where division is cheaper.
    unsigned __int128 high = digits;
    for (; high > UINT64_MAX; high /= 10)
        write(unsigned(high % 10));
    // writes at least one digit before the point
    for (uint64_t left = uint64_t(high); left || written <= scale; left /= 10)
        write(unsigned(left % 10));
    if (negative && digits)
        *--at = '-';
    return out.append(size_t(text + sizeof text - at), at);
}

// Without a name, only the number is written, with no tags around it.
static StringBuffer &writeDecimal(const void *value, unsigned len, unsigned precision, bool isSigned, const char *name,
                                  StringBuffer &out)
{
    if (name)
        appendXMLOpenTag(out, name);
    rtlLoadDecimal(static_cast<const byte *>(value), len, precision, isSigned).appendText(out);
    if (name)
        out.append("</").append(name).append('>');
    return out;
}

StringBuffer &outputXmlDecimal(const void *value, unsigned len, unsigned precision, const char *name, StringBuffer &out)
{
    return writeDecimal(value, len, precision, true, name, out);
}
StringBuffer &outputXmlUDecimal(const void *value, unsigned len, unsigned precision, const char *name,
                                StringBuffer &out)
{
    return writeDecimal(value, len, precision, false, name, out);
}
