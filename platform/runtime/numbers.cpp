// Reads numbers from texts.

#include "platform/runtime/scalar.h"
#include <charconv>
#include <cmath>
#include <strings.h>

// Strips every byte up to the space character from both ends, so tabs and line ends count as
// blanks too. Without the casts, bytes from 0x80 on would be negative where char is signed, and
// would be stripped as well.
static std::string_view withoutBlanks(std::string_view text)
{
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ')
        text.remove_prefix(1);
    while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ')
        text.remove_suffix(1);
    return text;
}

// Handles the most common case: a few digits and nothing else.
static bool readDigits(std::string_view text, uint64_t &value)
{
    // For an empty text the subtraction wraps to the largest value, so this one test lets through
    // 1 to 19 digits. Nineteen nines are still below 2^64, so the loop cannot overflow.
    if (text.size() - 1 >= 19)
        return false;
    value = 0;
    for (char c : text) {
        const unsigned digit = unsigned(c - '0');
        if (digit > 9)
            return false;
        value = value * 10 + digit;
    }
    return true;
}

// A blank text is valid and gives 0. Anything left over after the number makes the text invalid.
static bool parseNumber(std::string_view text, double &value)
{
    value = 0;
    text = withoutBlanks(text);
    if (text.empty())
        return true;
    // from_chars accepts a minus sign but no plus sign.
    if (text.front() == '+')
        text.remove_prefix(1);
    const char *end = text.data() + text.size();
    auto result = std::from_chars(text.data(), end, value);
    if (result.ec == std::errc::result_out_of_range) { // numbers that are too small become 0
        // from_chars leaves its target unchanged when the number is out of range, so `value` is
        // still 0. The second reading tells large from small where long double has the wider
        // range: 1e400 exceeds 1 and fails, while 1e-400 passes as 0.
        long double wide = HUGE_VALL;
        result = std::from_chars(text.data(), end, wide);
        if (std::fabs(wide) > 1)
            return false;
    }
    return result.ec == std::errc() && result.ptr == end;
}

static bool parseInteger(std::string_view text, RtlInteger &value)
{
    value = {};
    if (readDigits(text, value.magnitude))
        return true;
    // readDigits may have stopped halfway: for "12a" it leaves 12 behind.
    value = {};
    text = withoutBlanks(text);
    if (text.empty())
        return true;
    const bool negative = text.front() == '-';
    std::string_view digits = text.substr(negative || text.front() == '+');
    uint64_t magnitude = 0;
    const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), magnitude);
    if (result.ec != std::errc())
        return false;
    digits.remove_prefix(size_t(result.ptr - digits.data()));
    // Drops a fraction of zeros, so "12.00" is the integer 12. "12.5" leaves "5" and "1.5e3"
    // leaves "5e3"; both are then read again as a whole, which refuses 12.5 and gives 1500.
    if (digits.starts_with('.'))
        digits.remove_prefix(std::min(digits.find_first_not_of('0', 1), digits.size()));
    if (!digits.empty()) { // the number has an exponent
        double real;
        // From 2^64 on, the conversion to uint64_t below would be undefined.
        if (!parseNumber(text, real) || real != std::trunc(real) || std::fabs(real) >= 0x1p64)
            return false;
        magnitude = uint64_t(std::fabs(real));
    }
    // Minus zero becomes plain zero.
    value = {negative && magnitude, magnitude};
    return true;
}

/// Reads a truth value as in a parameter: "true", "yes", "on", and numbers other than 0 are true.
static bool isTrue(std::string_view text)
{
    text = withoutBlanks(text);
    for (std::string_view word : {"true", "yes", "on"})
        if (text.size() == word.size() && strncasecmp(text.data(), word.data(), word.size()) == 0)
            return true;
    double value;
    return parseNumber(text, value) && value != 0;
}

static bool parseDecimal(std::string_view text, unsigned precision, RtlDecimal &value)
{
    text = withoutBlanks(text);
    const char *end = rtlParseDecimal(text.data(), size32_t(text.size()), precision, value);
    // The second test refuses texts without any digit, such as a lone sign.
    return end == text.data() + text.size() && (text.empty() || text.find_first_of("0123456789") != text.npos);
}

// If the text is no number, 0 is stored and the result is false. The result is also false if the
// number does not fit the type.
bool rtlStoreText(const RtlFieldType &type, byte *at, const char *chars, size32_t len)
{
    const std::string_view text(chars, len);
    if (uint64_t digits; readDigits(text, digits))
        return rtlStoreNumber(type, at, RtlInteger{false, digits});
    if (type.kind == RtlTypeKind::boolean)
        return rtlStoreNumber(type, at, RtlInteger{false, isTrue(text)});
    bool isNumber, fits;
    // A decimal with an exponent is read as a double by the next branch.
    if (type.kind == RtlTypeKind::decimal && text.find_first_of("eE") == text.npos) {
        RtlDecimal value;
        isNumber = parseDecimal(text, type.precision, value);
        fits = rtlStoreNumber(type, at, isNumber ? value : RtlDecimal());
    } else if (type.kind == RtlTypeKind::decimal || type.kind == RtlTypeKind::real) {
        double value;
        isNumber = parseNumber(text, value);
        fits = rtlStoreNumber(type, at, isNumber ? value : 0);
    } else {
        RtlInteger value;
        isNumber = parseInteger(text, value);
        fits = rtlStoreNumber(type, at, isNumber ? value : RtlInteger());
    }
    return isNumber && fits;
}
