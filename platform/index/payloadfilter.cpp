/*
 * Decides whether index rows meet a set of conditions, if possible on the packed payload. After
 * the conditions are added, `findFields` moves those it can locate to the front and turns their
 * bounds into number ranges, which `test` compares. The rest wait for `acceptsRow`, which needs a
 * made row. If only range values change, `noteValues` is enough. `test` keeps its measurements in
 * the object, so one filter cannot serve two threads at once.
 */
#include "platform/index/payloadfilter.h"
#include "platform/index/format.h"
#include <algorithm>

namespace keyfile {

void PayloadFilter::clear()
{
    conditions.clear();
    numInPlace = 0;
}

bool PayloadFilter::acceptsRow(const byte *row)
{
    view.setRow(row, fieldsNeeded);
    return std::all_of(conditions.begin() + ptrdiff_t(numInPlace), conditions.end(),
                       [this](const Condition &c) { return holds(c, view.queryField(c.field)); });
}

bool PayloadFilter::holds(const Condition &c, const byte *value) const
{
    if (c.filter)
        return c.filter->matches(value);
    const RtlFieldType &type = expected.typeOf(c.field);
    // Both ends belong to the range. For 5 to 9, 5 passes at once, 9 passes the second comparison
    // and 10 fails it.
    const int order = type.compare(value, c.ranges->low(c.range));
    return !order || (order > 0 && type.compare(value, c.ranges->high(c.range)) <= 0);
}

bool PayloadFilter::holdsWhole(const Condition &c, const byte *value)
{
    if (c.size)
        return holds(c, value);
    // The copy gets the measured length, not the stored one read again, so a payload that changes
    // meanwhile cannot lead the comparison past the copy.
    const uint32_t length = lengthOf(c);
    if (whole.size() < sizeof(length) + length)
        whole.resize(sizeof(length) + length);
    memcpy(whole.data(), &length, sizeof(length));
    memcpy(whole.data() + sizeof(length), value + sizeof(length), length);
    return holds(c, whole.data());
}

// ---- Where the fields are ------------------------------------------------------------------------------------------

void PayloadFilter::findFields(const RtlRecord *stored, size32_t keyedSize)
{
    const bool isReadable = stored && takeLayout(*stored, keyedSize);
    // `findField` also fills in the condition it accepts. The order within both groups stays as
    // added, and `countRejected` relies on the first condition alone.
    const auto others = std::stable_partition(conditions.begin(), conditions.end(), [&](Condition &c) {
        return isReadable && findField(c, *stored, keyedSize);
    });
    numInPlace = size_t(others - conditions.begin());
    fieldsNeeded = 0;
    for (auto c = others; c != conditions.end(); ++c)
        fieldsNeeded = std::max(fieldsNeeded, c->field + 1);
    noteValues();
}

// Returns false if rows of this layout cannot have a key of that size.
bool PayloadFilter::takeLayout(const RtlRecord &stored, size32_t keyedSize)
{
    tail = stored.queryTail() - (stored.hasTrailingFileposition() ? positionSize : 0);
    lengthsAt.clear();
    for (const RtlRecord::Variable &variable : stored.queryVariables())
        lengthsAt.push_back(variable.delta + variable.header);
    ends.assign(lengthsAt.size() + 1, 0);
    // Row offsets count from the key, payload offsets from its end. With a key of 12 bytes and a
    // first variable field at 20 with a 4-byte length, 24 becomes 12. A smaller offset than the
    // key size would put that field inside the key.
    if ((lengthsAt.empty() ? tail : stored.queryVariables()[0].delta) < keyedSize)
        return false;
    (lengthsAt.empty() ? tail : lengthsAt[0]) -= keyedSize;
    return true;
}

// Returns false if the field is not stored as the query expects it, or is not in the payload.
bool PayloadFilter::findField(Condition &c, const RtlRecord &stored, size32_t keyedSize) const
{
    const RtlField &wanted = expected.queryField(c.field);
    const unsigned number = stored.findField(wanted, c.field);
    const bool isPosition = stored.hasTrailingFileposition() && number == stored.countFields() - 1;
    if (number == NotFound || isPosition || stored.typeOf(number).text != wanted.type.text)
        return false;
    const RtlField &field = stored.queryField(number);
    if (!field.anchor && field.delta < keyedSize)
        return false;
    c.anchor = field.anchor;
    // Behind a variable field, the distance counts from the end of that field, so the key does not
    // matter.
    c.delta = field.delta - (field.anchor ? 0 : keyedSize);
    noteForm(c, field.type);
    return true;
}

void PayloadFilter::noteForm(Condition &c, const RtlFieldType &type)
{
    c.size = type.size;
    // A 3-byte value leaves 40 bits, which shifts or masks remove, because 8 bytes are loaded and
    // the last 5 belong to whatever follows.
    c.unused = byte(type.size && type.size < 8 ? 64 - 8 * type.size : 0);
    c.sign = c.padding = 0;
    c.isTruth = type.kind == RtlTypeKind::boolean;
    switch (type.kind) {
    case RtlTypeKind::integer:
        c.form = Form::little;
        // Flipping the sign bit puts negative numbers first: in one byte, -1 goes from 0xFF to
        // 0x7F, and 1 from 0x01 to 0x81.
        c.sign = uint64_t(type.isSigned) << 63;
        break;
    case RtlTypeKind::decimal:
        c.form = type.isSigned ? Form::decimal : Form::big;
        if (type.isSigned && type.size <= sizeof(uint64_t))
            c.unused = byte(c.unused + 4); // the sign takes 4 bits
        break;
    case RtlTypeKind::text:
    case RtlTypeKind::data:
        c.form = type.size ? Form::big : Form::variable;
        c.padding = type.isText() ? 0x0101010101010101 * ' ' : 0;
        break;
    case RtlTypeKind::boolean:
    case RtlTypeKind::bigInteger:
        c.form = Form::big;
        break;
    case RtlTypeKind::real:
        c.form = Form::real;
        break;
    default:
        c.form = Form::other;
    }
}

// ---- Their values --------------------------------------------------------------------------------------------------

void PayloadFilter::noteValues()
{
    for (size_t i = 0; i < numInPlace; i++)
        noteValues(conditions[i]);
}

void PayloadFilter::noteValues(Condition &c)
{
    // Several ranges are treated as one from the first low end to the last high end. Values
    // between may fall into a gap, so none are sure then.
    const unsigned numRanges = c.filter ? c.filter->getNumRanges() : 1;
    bool lowIncluded = true, highIncluded = true;
    const byte *low = nullptr, *high = nullptr;
    if (!c.filter) {
        low = c.ranges->low(c.range);
        high = c.ranges->high(c.range);
    } else if (numRanges) {
        low = c.filter->queryLow(0, lowIncluded);
        high = c.filter->queryHigh(numRanges - 1, highIncluded);
    }
    // Any byte but 0 is true, so a stored 2 must not fail against an upper end of 1.
    if (c.isTruth && high && *high && highIncluded)
        high = nullptr;
    c.least = 0;
    c.span = ~uint64_t(0);
    c.sureFrom = c.numSure = 0;
    if (!numRanges || c.form == Form::other)
        return;
    c.least = low ? numberOfEnd(c, low) : 0;
    c.span = (high ? numberOfEnd(c, high) : ~uint64_t(0)) - c.least;
    // Up to 8 bytes, the number covers the whole value. Longer or variable values can share their
    // number with an end and still lie beyond it, so that number is not sure. For 8-byte integers
    // above 10 and up to 20, `span` is 10, `sureFrom` 1 and `numSure` 10: 11 to 20 pass at once.
    const bool isExact = c.size && c.size <= sizeof(uint64_t);
    const unsigned unsureHigh = high && !(isExact && highIncluded);
    c.sureFrom = low && !(isExact && lowIncluded);
    // If all numbers are sure, this overflows to 0. Then each value is compared, which is slower, but right.
    if (numRanges == 1 && c.span >= c.sureFrom + unsureHigh)
        c.numSure = c.span - c.sureFrom - unsureHigh + 1;
}

uint64_t PayloadFilter::numberOfEnd(const Condition &c, const byte *value)
{
    uint32_t length = c.size;
    if (!length) {
        length = load<uint32_t>(value);
        value += sizeof(length);
    }
    byte first[sizeof(uint64_t)] = {};
    if (length >= sizeof(first))
        return numberOf(c, value, length);
    // `numberOf` loads 8 bytes, and a shorter end need not have that many behind it.
    std::copy_n(value, length, first);
    return numberOf(c, first, length);
}

} // namespace keyfile
