// Values of fields: their size, and how they are compared, hashed and converted.

#include "platform/core/error.h"
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/scalar.h"
#include <algorithm>
#include <bit>
#include <cfloat>
#include <charconv>
#include <cmath>

void rtlThrowDamagedRow() { throwError(errorBadData, "Damaged row: a field ends beyond its row"); }

double rtlLoadReal(const RtlFieldType &type, const byte *at)
{
    if (type.size == 4) {
        float v;
        memcpy(&v, at, 4);
        return v;
    }
    double v;
    memcpy(&v, at, 8);
    return v;
}

double rtlPrintedReal(const RtlFieldType &type, const byte *at)
{
    double value = rtlLoadReal(type, at);
    if (type.size == sizeof(float) && std::isfinite(value)) {
        char text[32];
        std::from_chars(text, std::to_chars(text, std::end(text), float(value)).ptr, value);
    }
    return value;
}

static constexpr auto widePowersOf10 = [] {
    std::array<long double, MaxDecimalDigits + 1> powers{};
    for (unsigned i = 0; i < powers.size(); i++)
        powers[i] = (long double)(rtlPowersOf10[i]);
    return powers;
}();

/// Returns the nearest double. So equal decimals give the same double, whatever their scales are.
static double realOf(const RtlDecimal &value)
{
    constexpr uint64_t halfWay = uint64_t(1) << (LDBL_MANT_DIG - DBL_MANT_DIG - 1), behindDouble = 2 * halfWay - 1;
    constexpr uint64_t mostOff = 2;
    const long double wide = (long double)(value.digits) / widePowersOf10[value.scale];
    double magnitude = double(wide);
    uint64_t mantissa;
    memcpy(&mantissa, &wide, sizeof mantissa);
    // This rounds twice. The result can only differ from rounding once if it is near the middle between two doubles.
    if ((mantissa & behindDouble) - (halfWay - mostOff) <= 2 * mostOff) {
        StringBuffer text;
        RtlDecimal{value.digits, value.scale, false}.appendText(text);
        std::from_chars(text.text(), text.text() + text.length(), magnitude);
    }
    return value.negative ? -magnitude : magnitude;
}

// ---- Storing numbers -------------------------------------------------------------------------------------------

static bool storeInteger(const RtlFieldType &type, byte *at, RtlInteger value)
{
    bool fits;
    if (type.isSigned)
        fits = value.magnitude < rtlSignBit(type.size) + value.negative;
    else
        fits = !value.negative && (type.size == 8 || value.magnitude < 1ULL << (8 * type.size));
    uint64_t bits = fits ? value.bits() : 0;
    if (type.kind == RtlTypeKind::bigInteger) {
        if (type.isSigned)
            bits ^= rtlSignBit(type.size);
        bits = __builtin_bswap64(bits << (64 - 8 * type.size));
    }
    rtlStoreLittle(at, type.size, bits);
    return fits;
}

static bool storeReal(const RtlFieldType &type, byte *at, double value)
{
    if (type.size == 8) {
        memcpy(at, &value, 8);
        return true;
    }
    float v = float(value);
    bool fits = !std::isinf(v) || std::isinf(value);
    if (!fits)
        v = 0;
    memcpy(at, &v, 4);
    return fits;
}

bool rtlStoreNumber(const RtlFieldType &type, byte *at, RtlInteger value)
{
    switch (type.kind) {
    case RtlTypeKind::boolean:
        *at = value.magnitude != 0;
        return true;
    case RtlTypeKind::integer:
    case RtlTypeKind::bigInteger:
        return storeInteger(type, at, value);
    case RtlTypeKind::real:
        return storeReal(type, at, value.negative ? -double(value.magnitude) : double(value.magnitude));
    case RtlTypeKind::decimal:
        return rtlStoreNumber(type, at, RtlDecimal{value.magnitude, 0, value.negative});
    default:
        throwUnexpected("number for a field that is not a number");
    }
}

/// Ties are rounded to the even digit, as printf does.
static RtlDecimal nearestDecimal(double value, unsigned scale)
{
    constexpr int fractionBits = 52, bias = 1075;
    constexpr unsigned maxScale = 18; // so that 128 bits can hold all numbers below 2^63
    if (scale > maxScale || std::fabs(value) >= 0x1p63) {
        char text[400];
        const int len = snprintf(text, sizeof text, "%.*f", int(scale), value);
        RtlDecimal parsed;
        rtlParseDecimal(text, size32_t(len), scale, parsed);
        return parsed;
    }
    const auto bits = std::bit_cast<uint64_t>(value);
    const int exponent = int(bits >> fractionBits & 0x7FF);
    const uint64_t fraction = bits & ((1ULL << fractionBits) - 1);
    const unsigned __int128 scaled = (exponent ? fraction | 1ULL << fractionBits : fraction) * rtlPowerOf10(scale);
    const int shift = bias - exponent;
    if (shift <= 0)
        return {scaled << -shift, scale, value < 0};
    if (shift >= 128)
        return {0, scale, false};
    unsigned __int128 digits = scaled >> shift;
    const unsigned __int128 rest = scaled - (digits << shift), half = (unsigned __int128)(1) << (shift - 1);
    digits += rest > half || (rest == half && digits & 1);
    return {digits, scale, value < 0};
}

bool rtlStoreNumber(const RtlFieldType &type, byte *at, double value)
{
    if (type.kind == RtlTypeKind::real)
        return storeReal(type, at, value);
    if (type.kind == RtlTypeKind::boolean) {
        *at = value != 0;
        return true;
    }
    if (!std::isfinite(value) || std::fabs(value) >= 1e34) {
        rtlStoreNumber(type, at, RtlInteger());
        return false;
    }
    if (type.kind == RtlTypeKind::decimal)
        return rtlStoreNumber(type, at, nearestDecimal(value, type.precision));
    double whole = std::trunc(value);
    if (std::fabs(whole) >= 0x1p64) {
        rtlStoreNumber(type, at, RtlInteger());
        return false;
    }
    return rtlStoreNumber(type, at, RtlInteger{whole < 0, uint64_t(std::fabs(whole))});
}

bool rtlStoreNumber(const RtlFieldType &type, byte *at, const RtlDecimal &value)
{
    if (type.kind == RtlTypeKind::decimal)
        return rtlStoreDecimal(at, type.size, type.precision, type.isSigned, value, type.digits);
    if (type.kind == RtlTypeKind::real)
        return storeReal(type, at, realOf(value));
    if (type.kind == RtlTypeKind::boolean)
        return rtlStoreNumber(type, at, RtlInteger{false, value.digits != 0});
    unsigned __int128 whole = value.digits / rtlPowerOf10(value.scale);
    bool fits = whole <= ~uint64_t(0);
    return rtlStoreNumber(type, at, RtlInteger{value.negative && whole, fits ? uint64_t(whole) : 0}) && fits;
}

bool rtlStoreFixed(const RtlFieldType &type, byte *at, std::string_view text)
{
    if (type.isText()) {
        rtlUtf8ToStr(type.size, reinterpret_cast<char *>(at), text.size(), text.data());
    } else if (type.kind == RtlTypeKind::data) {
        size_t used = std::min<size_t>(type.size, text.size());
        if (used)
            memcpy(at, text.data(), used);
        memset(at + used, 0, type.size - used);
    } else {
        return rtlStoreText(type, at, text.data(), text.size());
    }
    return true;
}

size32_t rtlDecodeHex(std::string_view text, byte *out)
{
    auto digit = [](char c) {
        return c >= '0' && c <= '9' ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1;
    };
    size32_t length = 0;
    for (size_t i = 0; i + 1 < text.size(); i += 2) {
        int high = digit(text[i]), low = digit(text[i + 1]);
        if (high < 0 || low < 0)
            break;
        out[length++] = byte(high << 4 | low);
    }
    return length;
}

// ---- Reading ---------------------------------------------------------------------------------------------------

size32_t RtlFieldType::measure(const byte *value, size32_t available) const
{
    if (size)
        return size <= available ? size : NotFound;
    if (headerSize > available)
        return NotFound;
    uint32_t length;
    memcpy(&length, value + headerSize - 4, 4);
    return length <= available - headerSize ? headerSize + length : NotFound;
}

/// Returns the number at the start of a text, or 0 if the text is empty. Any other text is in a field that the author
/// of the query has taken for another one.
static double beginningReal(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (text.starts_with('+'))
        text.remove_prefix(1);
    double value = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
    constexpr size_t mostShown = 100;
    if (result.ec == std::errc::invalid_argument && !text.empty())
        throwErrorf(errorBadText, "The field is read as a number, but has the text \"%.*s\". Fields count from 0",
                    int(std::min(text.size(), mostShown)), text.data());
    return result.ec == std::errc() ? value : 0;
}

static int64_t wholeOf(double value)
{
    return std::isnan(value) ? 0 : value >= 0x1p63 ? INT64_MAX : value < -0x1p63 ? INT64_MIN : int64_t(value);
}

/// This is a function of its own so that the common case needs few registers.
[[gnu::noinline]] static int64_t convertToInt(const RtlFieldType &type, const byte *value)
{
    switch (type.kind) {
    case RtlTypeKind::real:
        return wholeOf(rtlLoadReal(type, value));
    case RtlTypeKind::decimal: {
        RtlDecimal v = rtlLoadDecimal(value, type.size, type.precision, type.isSigned);
        unsigned __int128 whole = v.digits / rtlPowerOf10(type.precision);
        if (whole > uint64_t(INT64_MAX))
            return v.negative ? INT64_MIN : INT64_MAX;
        return v.negative ? -int64_t(whole) : int64_t(whole);
    }
    case RtlTypeKind::text: {
        std::string_view text = type.getText(value);
        const double real = beginningReal(text); // refuses what is no number
        const size_t end = text.find_first_not_of("+-.0123456789 \t\r\n");
        if (end != text.npos && (text[end] == 'e' || text[end] == 'E')) // such as 1E+05, as spreadsheets write it
            return wholeOf(real);
        return rtlStrToInt8(text.size(), text.data());
    }
    default:
        throwUnexpected("number wanted from a field that is not a number");
    }
}

[[gnu::noinline]] static uint64_t convertToUInt(const RtlFieldType &type, const byte *value)
{
    if (type.kind == RtlTypeKind::real) {
        double v = rtlLoadReal(type, value);
        return !(v > 0) ? 0 : v >= 0x1p64 ? UINT64_MAX : uint64_t(v);
    }
    if (type.kind == RtlTypeKind::decimal) {
        RtlDecimal v = rtlLoadDecimal(value, type.size, type.precision, type.isSigned);
        unsigned __int128 whole = v.digits / rtlPowerOf10(type.precision);
        return v.negative ? 0 : whole > UINT64_MAX ? UINT64_MAX : uint64_t(whole);
    }
    return uint64_t(std::max<int64_t>(0, convertToInt(type, value)));
}

int64_t RtlFieldType::readAnyInt(const RtlFieldType &type, const byte *value)
{
    if (!rtlIsWhole(type))
        return convertToInt(type, value);
    const uint64_t whole = rtlLoadWhole(type, value);
    return type.isSigned || whole <= INT64_MAX ? int64_t(whole) : INT64_MAX;
}

uint64_t RtlFieldType::readAnyUInt(const RtlFieldType &type, const byte *value)
{
    if (!rtlIsWhole(type))
        return convertToUInt(type, value);
    const uint64_t whole = rtlLoadWhole(type, value);
    return type.isSigned && int64_t(whole) < 0 ? 0 : whole;
}

namespace {

/// Integers of 1, 2, 4 or 8 bytes. `Word` has the same size.
template <class Word, bool isBig, bool isSigned> struct Whole
{
    static constexpr Word sign = Word(Word(1) << (8 * sizeof(Word) - 1));
    static constexpr uint64_t most = isSigned ? Word(sign - 1) : Word(~Word(0));

    static Word swapped(Word word) { return Word(__builtin_bswap64(word) >> (64 - 8 * sizeof(Word))); }
    static uint64_t load(const byte *at)
    {
        Word word;
        memcpy(&word, at, sizeof word);
        if constexpr (isBig)
            word = Word(swapped(word) ^ (isSigned ? sign : 0));
        return isSigned ? uint64_t(int64_t(std::make_signed_t<Word>(word))) : word;
    }
    static int64_t readInt(const RtlFieldType &, const byte *at)
    {
        const uint64_t value = load(at);
        return isSigned || most <= INT64_MAX ? int64_t(value) : int64_t(std::min<uint64_t>(value, INT64_MAX));
    }
    static uint64_t readUInt(const RtlFieldType &, const byte *at)
    {
        const uint64_t value = load(at);
        return isSigned && int64_t(value) < 0 ? 0 : value;
    }
    static bool write(const RtlFieldType &, byte *at, uint64_t value)
    {
        if (value > most)
            return false;
        const Word word = isBig ? swapped(Word(value ^ (isSigned ? sign : 0))) : Word(value);
        memcpy(at, &word, sizeof word);
        return true;
    }
};

} // namespace

template <class Whole> void RtlFieldType::useWaysOf()
{
    readInt = Whole::readInt;
    readUInt = Whole::readUInt;
    writeWhole = Whole::write;
}

template <class Word> void RtlFieldType::findWaysOf()
{
    if (kind == RtlTypeKind::bigInteger)
        isSigned ? useWaysOf<Whole<Word, true, true>>() : useWaysOf<Whole<Word, true, false>>();
    else
        isSigned ? useWaysOf<Whole<Word, false, true>>() : useWaysOf<Whole<Word, false, false>>();
}

void RtlFieldType::findQuickWays()
{
    if (!rtlIsInteger(*this))
        return;
    switch (size) {
    case 1:
        return findWaysOf<uint8_t>();
    case 2:
        return findWaysOf<uint16_t>();
    case 4:
        return findWaysOf<uint32_t>();
    case 8:
        return findWaysOf<uint64_t>();
    }
}

double RtlFieldType::getReal(const byte *value) const
{
    switch (kind) {
    case RtlTypeKind::real:
        return rtlLoadReal(*this, value);
    case RtlTypeKind::decimal:
        return realOf(rtlLoadDecimal(value, size, precision, isSigned));
    case RtlTypeKind::text:
        return beginningReal(getText(value));
    default:
        if (rtlIsWhole(*this)) {
            RtlInteger v = rtlLoadInteger(*this, value);
            return v.negative ? -double(v.magnitude) : double(v.magnitude);
        }
        throwUnexpected("number wanted from a field that is not a number");
    }
}

[[noreturn, gnu::cold]] static void failAsDecimal(const RtlFieldType &type)
{
    throwErrorf(RtlErrBadLayout,
                "getDecimal wants a decimal or a whole number, and the field is of type %s. Use getReal or getText",
                type.queryText());
}

RtlDecimal RtlFieldType::getDecimal(const byte *value) const
{
    if (kind == RtlTypeKind::decimal)
        return rtlLoadDecimal(value, size, precision, isSigned);
    if (!rtlIsWhole(*this))
        failAsDecimal(*this);
    const RtlInteger integer = rtlLoadInteger(*this, value);
    return {integer.magnitude, 0, integer.negative};
}

/// Looks at eight bytes at a time, as most fixed texts end in many blanks.
static std::string_view withoutPadding(std::string_view text, RtlTypeKind kind)
{
    const char padding = kind == RtlTypeKind::text ? ' ' : '\0';
    const uint64_t eight = 0x0101010101010101 * uint64_t(padding);
    size_t length = text.size();
    while (length >= 8) {
        uint64_t last;
        memcpy(&last, text.data() + length - 8, 8);
        if (last != eight)
            return text.substr(0, length - size_t(std::countl_zero(last ^ eight)) / 8);
        length -= 8;
    }
    while (length && text[length - 1] == padding)
        length--;
    return text.substr(0, length);
}

[[noreturn, gnu::cold]] static void failAsText(const RtlFieldType &type)
{
    throwErrorf(RtlErrBadLayout, "getText wants a text, and the field is of type %s. Use getInt or getReal",
                type.queryText());
}

std::string_view RtlFieldType::getText(const byte *value) const
{
    if (kind != RtlTypeKind::text && kind != RtlTypeKind::data)
        failAsText(*this);
    const char *text = reinterpret_cast<const char *>(value) + headerSize;
    return size ? withoutPadding({text, size}, kind) : std::string_view(text, valueSize(value) - headerSize);
}

StringBuffer &RtlFieldType::appendText(const byte *value, StringBuffer &out) const
{
    switch (kind) {
    case RtlTypeKind::boolean:
        return out.append(*value != 0);
    case RtlTypeKind::integer:
    case RtlTypeKind::bigInteger: {
        RtlInteger v = rtlLoadInteger(*this, value);
        return v.negative ? out.append(int64_t(v.bits())) : out.append(v.magnitude);
    }
    case RtlTypeKind::real:
        return out.append(rtlPrintedReal(*this, value));
    case RtlTypeKind::decimal:
        return isSigned ? outputXmlDecimal(value, size, precision, nullptr, out)
                        : outputXmlUDecimal(value, size, precision, nullptr, out);
    case RtlTypeKind::text: {
        std::string_view text = getText(value);
        return out.append(text.size(), text.data());
    }
    case RtlTypeKind::data:
        return out.appendHex(valueSize(value) - headerSize, value + headerSize, true);
    default:
        throwUnexpected("text wanted from a field that holds no single value");
    }
}

// ---- Comparing and hashing -------------------------------------------------------------------------------------
//
// Whole numbers of different types are compared exactly. A decimal with a fraction is compared with other types as the
// nearest double. Hashes make the same distinction, so that equal numbers have equal hashes.

namespace {

struct Number
{
    bool whole;
    RtlInteger integer;
    double real;
};

Number loadNumber(const RtlFieldType &type, const byte *at)
{
    if (rtlIsWhole(type))
        return {true, rtlLoadInteger(type, at), 0};
    if (type.kind == RtlTypeKind::decimal) {
        RtlDecimal v = rtlLoadDecimal(at, type.size, type.precision, type.isSigned);
        unsigned __int128 divisor = rtlPowerOf10(type.precision);
        if (v.digits % divisor == 0 && v.digits / divisor <= UINT64_MAX)
            return {true, {v.negative, uint64_t(v.digits / divisor)}, 0};
    }
    double real = type.getReal(at);
    if (std::trunc(real) == real && std::fabs(real) < 0x1p64)
        return {true, {real < 0, uint64_t(std::fabs(real))}, 0};
    return {false, {}, real};
}

template <class T> int order(T left, T right) { return left < right ? -1 : left > right; }

int compareReals(double left, double right) // NaN is equal to itself and sorts before all other numbers
{
    if (std::isnan(left) || std::isnan(right))
        return int(std::isnan(right)) - int(std::isnan(left));
    return order(left, right);
}

int compareIntegers(RtlInteger left, RtlInteger right)
{
    if (left.negative != right.negative)
        return left.negative ? -1 : 1;
    int magnitude = order(left.magnitude, right.magnitude);
    return left.negative ? -magnitude : magnitude;
}

int compareNumbers(const Number &left, const Number &right)
{
    if (left.whole && right.whole)
        return compareIntegers(left.integer, right.integer);
    // One side has a fraction or is larger than all integers. So rounding the other side cannot make them equal.
    auto wide = [](const Number &n) -> double {
        return n.whole ? (n.integer.negative ? -1.0 : 1.0) * double(n.integer.magnitude) : n.real;
    };
    return compareReals(wide(left), wide(right));
}

int compareDecimals(const RtlDecimal &left, const RtlDecimal &right)
{
    if (left.negative != right.negative)
        return left.negative ? -1 : 1;
    if (left.scale == right.scale)
        return left.negative ? order(right.digits, left.digits) : order(left.digits, right.digits);
    unsigned __int128 leftUnit = rtlPowerOf10(left.scale), rightUnit = rtlPowerOf10(right.scale);
    int magnitude = order(left.digits / leftUnit, right.digits / rightUnit);
    if (!magnitude)
        magnitude = order(left.digits % leftUnit * rtlPowerOf10(MaxDecimalDigits - left.scale),
                          right.digits % rightUnit * rtlPowerOf10(MaxDecimalDigits - right.scale));
    return left.negative ? -magnitude : magnitude;
}

int comparePacked(const byte *left, unsigned leftSize, const byte *right, unsigned rightSize)
{
    return order(rtlLoadPacked(left, leftSize), rtlLoadPacked(right, rightSize));
}

bool isPlus(byte lastOfDecimal) { return (lastOfDecimal & 0xF) == 0xC; }

int comparePadded(std::string_view left, std::string_view right, unsigned char padding)
{
    size_t common = std::min(left.size(), right.size());
    if (int difference = common ? memcmp(left.data(), right.data(), common) : 0)
        return difference;
    bool leftLonger = left.size() > common;
    std::string_view rest = leftLonger ? left.substr(common) : right.substr(common);
    for (unsigned char c : rest)
        if (c != padding)
            return (c > padding) == leftLonger ? 1 : -1;
    return 0;
}

std::string_view bytesOf(const RtlFieldType &type, const byte *value)
{
    return {reinterpret_cast<const char *>(value) + type.headerSize, type.valueSize(value) - type.headerSize};
}

hash64_t mix(uint64_t value, hash64_t seed)
{
    uint64_t h = (value ^ seed) + 0x9E3779B97F4A7C15ULL;
    h = (h ^ (h >> 30)) * 0xBF58476D1CE4E5B9ULL;
    h = (h ^ (h >> 27)) * 0x94D049BB133111EBULL;
    return h ^ (h >> 31);
}

int compareSets(const RtlFieldType &type, const byte *left, const byte *right)
{
    if (int all = order(left[0] != 0, right[0] != 0))
        return all;
    std::string_view l = bytesOf(type, left), r = bytesOf(type, right);
    while (!l.empty() && !r.empty()) {
        const byte *leftItem = reinterpret_cast<const byte *>(l.data());
        const byte *rightItem = reinterpret_cast<const byte *>(r.data());
        size32_t leftSize = type.element->measure(leftItem, l.size());
        size32_t rightSize = type.element->measure(rightItem, r.size());
        if (leftSize == NotFound || rightSize == NotFound)
            rtlThrowDamagedRow();
        if (int difference = type.element->compare(leftItem, rightItem))
            return difference;
        l.remove_prefix(leftSize);
        r.remove_prefix(rightSize);
    }
    return order(l.size(), r.size());
}

} // namespace

int RtlFieldType::compare(const byte *left, const byte *right) const
{
    switch (kind) {
    case RtlTypeKind::boolean:
        return int(*left != 0) - int(*right != 0);
    case RtlTypeKind::integer:
        if (isSigned)
            return order(rtlExtendSign(rtlLoadLittle(left, size), size),
                         rtlExtendSign(rtlLoadLittle(right, size), size));
        return order(rtlLoadLittle(left, size), rtlLoadLittle(right, size));
    case RtlTypeKind::bigInteger:
        return memcmp(left, right, size);
    case RtlTypeKind::real:
        return compareReals(rtlLoadReal(*this, left), rtlLoadReal(*this, right));
    case RtlTypeKind::decimal:
        if (rtlIsShortDecimal(*this))
            return comparePacked(left, size, right, size);
        if (!isSigned || (isPlus(left[size - 1]) && isPlus(right[size - 1])))
            return memcmp(left, right, size);
        return compareDecimals(rtlLoadDecimal(left, size, precision, isSigned),
                               rtlLoadDecimal(right, size, precision, isSigned));
    case RtlTypeKind::text:
    case RtlTypeKind::data:
        if (size)
            return memcmp(left, right, size);
        return comparePadded(bytesOf(*this, left), bytesOf(*this, right), kind == RtlTypeKind::text ? ' ' : 0);
    case RtlTypeKind::set:
        return compareSets(*this, left, right);
    default:
        throwUnexpected("datasets have no order");
    }
}

int RtlFieldType::compare(const RtlFieldType &leftType, const byte *left, const RtlFieldType &rightType,
                          const byte *right)
{
    if (rtlIsWhole(leftType) && rtlIsWhole(rightType))
        return compareIntegers(rtlLoadInteger(leftType, left), rtlLoadInteger(rightType, right));
    if (leftType.isNumber() && rightType.isNumber()) {
        if (rtlIsShortDecimal(leftType) && rtlIsShortDecimal(rightType) && leftType.precision == rightType.precision)
            return comparePacked(left, leftType.size, right, rightType.size);
        if (leftType.kind == RtlTypeKind::decimal && rightType.kind == RtlTypeKind::decimal)
            return compareDecimals(rtlLoadDecimal(left, leftType.size, leftType.precision, leftType.isSigned),
                                   rtlLoadDecimal(right, rightType.size, rightType.precision, rightType.isSigned));
        return compareNumbers(loadNumber(leftType, left), loadNumber(rightType, right));
    }
    if (leftType.kind == rightType.kind && (leftType.isText() || leftType.kind == RtlTypeKind::data))
        return comparePadded(bytesOf(leftType, left), bytesOf(rightType, right), leftType.isText() ? ' ' : 0);
    if (leftType.kind == rightType.kind && leftType.text == rightType.text)
        return leftType.compare(left, right);
    throwUnexpected("fields of these types cannot be compared");
}

/// Most keys are whole numbers, so these are hashed without a call.
hash64_t RtlFieldType::hash(const byte *value, hash64_t seed) const
{
    return rtlIsWhole(*this) ? mix(rtlLoadWhole(*this, value), seed) : hashOther(value, seed);
}

[[gnu::noinline]] hash64_t RtlFieldType::hashOther(const byte *value, hash64_t seed) const
{
    if (isNumber()) {
        Number number = loadNumber(*this, value);
        if (number.whole)
            return mix(number.integer.bits(), seed);
        uint64_t bits;
        double real = std::isnan(number.real) ? std::nan("") : number.real;
        memcpy(&bits, &real, 8);
        return mix(bits, ~seed);
    }
    if (kind == RtlTypeKind::text || kind == RtlTypeKind::data) {
        const std::string_view bytes = withoutPadding(bytesOf(*this, value), kind);
        return hashc(reinterpret_cast<const byte *>(bytes.data()), unsigned(bytes.size()), unsigned(seed ^ seed >> 32));
    }
    if (kind == RtlTypeKind::set) {
        std::string_view items = bytesOf(*this, value);
        hash64_t h = mix(value[0] != 0, seed);
        while (!items.empty()) {
            const byte *item = reinterpret_cast<const byte *>(items.data());
            size32_t itemSize = element->measure(item, items.size());
            if (itemSize == NotFound)
                rtlThrowDamagedRow();
            h = element->hash(item, h);
            items.remove_prefix(itemSize);
        }
        return h;
    }
    throwUnexpected("datasets have no hash");
}

bool RtlFieldType::isByteOrdered() const
{
    switch (kind) {
    case RtlTypeKind::boolean:
    case RtlTypeKind::bigInteger:
        return true;
    case RtlTypeKind::integer:
        return size == 1 && !isSigned;
    case RtlTypeKind::text:
    case RtlTypeKind::data:
        return size != 0;
    default:
        return false;
    }
}
