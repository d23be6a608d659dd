// Packed decimals: two digits a byte, highest first; signed ones end in a half-byte 0xC (plus) or 0xD (minus).

#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/scalar.h"
#include <algorithm>

unsigned __int128 rtlPowerOf10(unsigned exponent)
{
    unsigned __int128 power = 1;
    while (exponent--)
        power *= 10;
    return power;
}

RtlDecimal rtlLoadDecimal(const byte *at, unsigned len, unsigned precision, bool isSigned)
{
    REQUIRE(len && len <= MaxDecimalBytes && precision <= MaxDecimalDigits);
    RtlDecimal value;
    value.scale = precision;
    for (unsigned i = 0; i < 2 * len; i++) {
        unsigned half = i % 2 ? at[i / 2] & 15 : at[i / 2] >> 4;
        if (isSigned && i == 2 * len - 1)
            value.negative = half == 0xD && value.digits;
        else
            value.digits = value.digits * 10 + std::min(half, 9u); // a damaged digit stays a digit
    }
    return value;
}

namespace {

// With another number of digits after the point; surplus ones are rounded half away from zero.
unsigned __int128 rescale(const RtlDecimal &value, unsigned scale, bool &fits)
{
    fits = true;
    if (value.scale <= scale) {
        unsigned __int128 factor = rtlPowerOf10(std::min(scale - value.scale, MaxDecimalDigits));
        fits = !value.digits || value.digits <= ~(unsigned __int128)(0) / factor;
        return value.digits * factor;
    }
    unsigned __int128 divisor = rtlPowerOf10(std::min(value.scale - scale, MaxDecimalDigits));
    return value.digits / divisor + (value.digits % divisor >= divisor / 2 + (divisor & 1));
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }

} // namespace

bool rtlStoreDecimal(byte *at, unsigned len, unsigned precision, bool isSigned, const RtlDecimal &value)
{
    REQUIRE(len && len <= MaxDecimalBytes && precision <= MaxDecimalDigits);
    memset(at, 0, len);
    if (isSigned)
        at[len - 1] = 0xC;
    bool fits;
    unsigned __int128 digits = rescale(value, precision, fits);
    unsigned room = isSigned ? 2 * len - 1 : 2 * len;
    if (!fits || (room <= MaxDecimalDigits && digits >= rtlPowerOf10(room)) || (value.negative && digits && !isSigned))
        return false;
    if (isSigned && value.negative && digits)
        at[len - 1] = 0xD;
    for (unsigned i = room; i-- && digits; digits /= 10) {
        unsigned digit = unsigned(digits % 10);
        at[i / 2] |= i % 2 ? digit : digit << 4;
    }
    return true;
}

bool rtlParseDecimal(const char *text, size32_t len, unsigned precision, RtlDecimal &out)
{
    REQUIRE(precision <= MaxDecimalDigits);
    const char *end = text + len;
    while (text < end && static_cast<unsigned char>(*text) <= ' ')
        text++;
    out = RtlDecimal();
    if (text < end && (*text == '-' || *text == '+'))
        out.negative = *text++ == '-';
    out.scale = precision;
    unsigned after = 0; // digits seen behind the point
    bool point = false;
    for (; text < end; text++) {
        if (*text == '.' && !point) {
            point = true;
            continue;
        }
        if (!isDigit(*text))
            break;
        if (point && after == precision) {
            out.digits += *text >= '5';
            break;
        }
        if (out.digits >= rtlPowerOf10(MaxDecimalDigits))
            return false;
        out.digits = out.digits * 10 + (*text - '0');
        after += point;
    }
    while (after < precision) {
        if (out.digits >= rtlPowerOf10(MaxDecimalDigits))
            return false;
        out.digits *= 10;
        after++;
    }
    return true;
}

bool rtlTextToDecimal(void *target, unsigned len, unsigned precision, bool isSigned, size32_t textLen, const char *text)
{
    RtlDecimal value;
    bool parsed = rtlParseDecimal(text, textLen, precision, value);
    bool stored = rtlStoreDecimal(static_cast<byte *>(target), len, precision, isSigned, parsed ? value : RtlDecimal());
    return parsed && stored;
}

static StringBuffer &writeDecimal(const void *value, unsigned len, unsigned precision, bool isSigned, const char *name,
                                  StringBuffer &out)
{
    if (name)
        appendXMLOpenTag(out, name);
    RtlDecimal decimal = rtlLoadDecimal(static_cast<const byte *>(value), len, precision, isSigned);
    char digits[MaxDecimalDigits + MaxDecimalBytes + 4];
    char *at = digits + sizeof digits;
    unsigned written = 0;
    // At least one digit before the point.
    for (unsigned __int128 left = decimal.digits; left || written <= precision; left /= 10) {
        if (precision && written == precision)
            *--at = '.';
        *--at = char('0' + unsigned(left % 10));
        written++;
    }
    if (decimal.negative)
        *--at = '-';
    out.append(size_t(digits + sizeof digits - at), at);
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
