#include "platform/runtime/fieldranges.h"
#include "platform/runtime/scalar.h"
#include <algorithm>
#include <cmath>

/// Returns the range that was at the next position before the last `clear`, if it was on this field.
inline const FieldRanges::Range *FieldRanges::findExpected(const RtlRecord &record, const char *name) const
{
    const Range *next = numRanges < numKnown ? &ranges[numRanges] : nullptr;
    return next && !strcmp(record.nameOf(next->field), name) ? next : nullptr;
}

/// Looks at the next fields first, as conditions mostly come in the order of their fields.
unsigned FieldRanges::findField(const RtlRecord &record, const char *name) const
{
    const unsigned likely = numRanges ? ranges[numRanges - 1].field + 1 : 0;
    if (likely < record.countFields() && !strcmp(record.nameOf(likely), name))
        return likely;
    return record.findField(name);
}

/// Returns the offset for the values of a condition on the field, or NotFound if there is no room.
unsigned FieldRanges::findPlace(const RtlRecord &record, unsigned field) const
{
    const RtlField &wanted = record.queryField(field);
    if (numRanges == mostRanges || field > mostField || !wanted.type.size)
        return NotFound;
    bool isFirst = true;
    for (unsigned i = numRanges; i && ranges[i - 1].field >= field; --i)
        isFirst = isFirst && ranges[i - 1].field > field;
    const uint64_t end = uint64_t(wanted.delta) + wanted.type.size;
    if (isFirst && !wanted.anchor && end <= front)
        return wanted.delta;
    return behindEnd + uint64_t(wanted.type.size) <= room ? behindEnd : NotFound;
}

/// Inserts a range whose values were written already.
void FieldRanges::insertRange(const Range &added)
{
    forgetOthers();
    unsigned place = numRanges, behind = 0; // `behind` counts bits of the form
    for (; place && ranges[place - 1].field > added.field; --place, behind += 8)
        ranges[place] = ranges[place - 1];
    ranges[place] = added;
    numKnown = ++numRanges;
    const uint64_t kept = form & ((uint64_t(1) << behind) - 1), sign = (added.field + 1u) << 1 | added.isSingle;
    form = (form ^ kept) << 8 | sign << behind | kept;
    noteEnd(added);
}

void FieldRanges::forgetOthers()
{
    form = queryForm();
    numKnown = numRanges;
    frontEnd = 0;
    behindEnd = front;
    for (unsigned i = 0; i < numRanges; ++i)
        noteEnd(ranges[i]);
}

/// Returns the bits of a number as the field stores them, with its first byte lowest.
static inline uint64_t toStored(const RtlFieldType &type, uint64_t bits)
{
    if (type.kind != RtlTypeKind::bigInteger)
        return bits;
    return __builtin_bswap64((bits ^ (type.isSigned ? rtlSignBit(type.size) : 0)) << (64 - 8 * type.size));
}

/// Returns the nearest number that the field can hold.
static inline int64_t nearestOf(const RtlFieldType &type, int64_t value)
{
    if (type.kind == RtlTypeKind::boolean)
        return std::clamp<int64_t>(value, 0, 1);
    const auto most = int64_t(~uint64_t(0) >> std::max(64 - 8 * type.size + type.isSigned, 1u));
    return std::clamp(value, type.isSigned ? ~most : 0, most);
}

/// Writes only the field's own bytes.
static inline void putStored(const RtlFieldType &type, byte *at, uint64_t bits)
{
    const uint64_t mask = ~uint64_t(0) >> (64 - 8 * type.size);
    uint64_t before;
    memcpy(&before, at, sizeof(before));
    bits = (before & ~mask) | (bits & mask);
    memcpy(at, &bits, sizeof(bits));
}

bool FieldRanges::addIntegers(const RtlRecord &record, const char *name, int64_t low, int64_t high)
{
    const Range *expected = findExpected(record, name);
    if (expected && low >= 0 && low <= high && expected->isSingle == (low == high)) { // the usual case in a join
        const RtlFieldType &type = record.typeOf(expected->field);
        if (type.storeWhole(lowest + expected->at, uint64_t(low)) &&
            type.storeWhole(highest + expected->at, uint64_t(high))) {
            ++numRanges;
            return true;
        }
    }
    const unsigned field = expected ? expected->field : findField(record, name);
    if (field == NotFound || low > high)
        return false;
    const RtlFieldType &type = record.typeOf(field);
    if (!rtlIsInteger(type) && type.kind != RtlTypeKind::boolean)
        return false;
    const int64_t least = nearestOf(type, low), most = nearestOf(type, high);
    if (least < low || most > high) // the field can only hold numbers outside the range
        return false;
    const unsigned at = expected ? expected->at : findPlace(record, field);
    if (at == NotFound)
        return false;
    putStored(type, lowest + at, toStored(type, uint64_t(least)));
    putStored(type, highest + at, toStored(type, uint64_t(most)));
    addRange(expected, {uint16_t(field), uint16_t(at), uint16_t(type.size), least == most});
    return true;
}

/// Returns false if the field may not be able to hold this number.
static bool putReal(const RtlFieldType &type, byte *at, double value)
{
    if (type.kind == RtlTypeKind::real)
        return rtlStoreNumber(type, at, value);
    // A decimal of up to 15 digits is the shortest text of the double that is nearest to it.
    if (type.kind != RtlTypeKind::decimal || type.precision > 15)
        return false;
    const auto scale = double(rtlPowerOf10(type.precision));
    const double size = std::fabs(value), digits = std::nearbyint(size * scale);
    return digits < 1e15 && digits / scale == size &&
           rtlStoreNumber(type, at, RtlDecimal{uint64_t(digits), type.precision, value < 0});
}

bool FieldRanges::addReals(const RtlRecord &record, const char *name, double low, double high)
{
    constexpr double mostWhole = 0x1p53;
    const Range *expected = findExpected(record, name);
    const unsigned field = expected ? expected->field : findField(record, name);
    if (field == NotFound || !(low <= high) || !std::isfinite(low) || !std::isfinite(high))
        return false;
    const RtlFieldType &type = record.typeOf(field);
    if (rtlIsInteger(type))
        return low >= -mostWhole && high <= mostWhole &&
               addIntegers(record, name, int64_t(std::ceil(low)), int64_t(std::floor(high)));
    byte least[MaxDecimalBytes], most[MaxDecimalBytes];
    if (!putReal(type, least, low) || !putReal(type, most, high))
        return false;
    const unsigned at = expected ? expected->at : findPlace(record, field);
    if (at == NotFound)
        return false;
    memcpy(lowest + at, least, type.size);
    memcpy(highest + at, most, type.size);
    addRange(expected, {uint16_t(field), uint16_t(at), uint16_t(type.size), low == high});
    return true;
}

/// Adds a range of texts of fixed size. `write(lowest, highest, size)` returns false if the field cannot hold any of
/// the values.
template <class Write> bool FieldRanges::addWritten(const RtlRecord &record, const char *name, Write write)
{
    const Range *expected = findExpected(record, name);
    const unsigned field = expected ? expected->field : findField(record, name);
    if (field == NotFound || !record.typeOf(field).isText())
        return false;
    const size32_t size = record.typeOf(field).size;
    const unsigned at = expected ? expected->at : findPlace(record, field);
    if (at == NotFound || !write(lowest + at, highest + at, size))
        return false;
    const int order = memcmp(lowest + at, highest + at, size);
    if (order > 0)
        return false;
    addRange(expected, {uint16_t(field), uint16_t(at), uint16_t(size), !order});
    return true;
}

/// Writes the last value that the field can hold within one end of a range. The end may be longer than the field.
/// Returns false if there is no such value.
static bool storeEnd(byte *at, size32_t size, std::string_view end, bool isLow)
{
    const size_t length = std::min<size_t>(end.size(), size);
    end.copy(reinterpret_cast<char *>(at), length);
    memset(at + length, ' ', size - length);
    const size_t beyond = end.find_first_not_of(' ', length);
    if (beyond == end.npos || (byte(end[beyond]) > ' ') != isLow)
        return true;
    const byte last = isLow ? 0xFF : 0;
    for (byte *digit = at + size; digit != at;) {
        if (*--digit != last) {
            *digit = byte(*digit + (isLow ? 1 : -1));
            return true;
        }
        *digit = byte(~last);
    }
    return false;
}

bool FieldRanges::addTexts(const RtlRecord &record, const char *name, std::string_view low, std::string_view high)
{
    return addWritten(record, name, [&](byte *least, byte *most, size32_t size) {
        return storeEnd(least, size, low, true) && storeEnd(most, size, high, false);
    });
}

bool FieldRanges::addPrefix(const RtlRecord &record, const char *name, std::string_view begin)
{
    return addWritten(record, name, [&](byte *least, byte *most, size32_t size) {
        if (begin.size() >= size)
            return false;
        for (byte *end : {least, most})
            begin.copy(reinterpret_cast<char *>(end), begin.size());
        memset(least + begin.size(), 0, size - begin.size()); // the blanks that pad short texts are above zero bytes
        memset(most + begin.size(), 0xFF, size - begin.size());
        return true;
    });
}

/// Writes the lowest or highest value of the field. Returns false if it is not known.
static bool storeLimit(const RtlFieldType &type, byte *at, bool isLow)
{
    if (type.kind == RtlTypeKind::decimal) {
        const unsigned digits = 2 * type.size - type.isSigned;
        const RtlDecimal limit{isLow && !type.isSigned ? 0 : rtlPowerOf10(digits) - 1, type.precision, isLow};
        return rtlStoreDecimal(at, type.size, type.precision, type.isSigned, limit);
    }
    if (!rtlIsInteger(type) && (!type.isByteOrdered() || type.kind == RtlTypeKind::boolean))
        return false;
    memset(at, isLow ? 0 : 0xFF, type.size);
    if (type.kind == RtlTypeKind::integer && type.isSigned)
        at[type.size - 1] ^= 0x80;
    return true;
}

/// Writes the last value within one end of a range. Returns false if it is not known or does not exist.
static bool storeWithin(const RtlFieldType &type, byte *at, const byte *end, bool isIncluded, bool isLow)
{
    if (!end)
        return storeLimit(type, at, isLow);
    memcpy(at, end, type.size);
    if (isIncluded)
        return true;
    byte limit[sizeof(uint64_t)];
    if (!rtlIsInteger(type) || !storeLimit(type, limit, !isLow) || !memcmp(at, limit, type.size))
        return false;
    rtlStoreLittle(at, type.size, toStored(type, rtlLoadWhole(type, end) + (isLow ? 1 : -1)));
    return true;
}

bool FieldRanges::add(const RtlRecord &record, const IFieldFilter &filter)
{
    const unsigned field = filter.getField();
    const Range *expected = numRanges < numKnown && ranges[numRanges].field == field ? &ranges[numRanges] : nullptr;
    const unsigned at = expected ? expected->at : findPlace(record, field);
    if (at == NotFound || filter.getNumRanges() != 1 || filter.isWild())
        return false;
    const RtlFieldType &type = record.typeOf(field);
    bool hasLow, hasHigh;
    const byte *low = filter.queryLow(0, hasLow), *high = filter.queryHigh(0, hasHigh);
    if (!storeWithin(type, lowest + at, low, hasLow, true) || !storeWithin(type, highest + at, high, hasHigh, false))
        return false;
    const int order = type.compare(lowest + at, highest + at);
    if (order > 0)
        return false;
    addRange(expected, {uint16_t(field), uint16_t(at), uint16_t(type.size), !order});
    return true;
}

IFieldFilter *FieldRanges::createFilter(const RtlRecord &record, unsigned i) const
{
    const unsigned field = fieldOf(i);
    const size32_t size = record.typeOf(field).size;
    return createRangeFilter(record, field, {low(i), low(i) + size}, {high(i), high(i) + size});
}

void IIndexReadContext::append(const RtlRecord &record, const FieldRanges &ranges)
{
    for (unsigned i = 0; i < ranges.count(); i++)
        append(FFnone, ranges.createFilter(record, i));
}
