/*
 * Turns conditions on fields into conditions on the bytes of a key, and tests or moves keys with
 * them. `compile` resets everything and adds conditions in the order of their place in the key;
 * those that the key cannot answer go back to the caller. If all allowed keys lie in one unbroken
 * stretch, comparing with its first and last key is enough, and `oneStretch` stays true. Otherwise
 * each condition keeps a list of ranges, which `lift`, `allows` and `findStretchEnd` search. All
 * bounds are inclusive and compared as bytes.
 */
#include "platform/index/keyfilter.h"
#include <algorithm>
#include <cstring>

namespace keyfile {

// Treats the bytes as one big-endian number: 12 FF becomes 13 00. If all bytes are FF, or there
// are none, it returns false and leaves the value alone.
bool increment(byte *value, size32_t size)
{
    size32_t at = size;
    while (at && value[at - 1] == 0xFF)
        at--;
    if (!at)
        return false;
    value[at - 1]++;
    memset(value + at, 0, size - at);
    return true;
}

// The reverse: 13 00 becomes 12 FF, and a value of zeros cannot go lower.
static bool decrement(byte *value, size32_t size)
{
    size32_t at = size;
    while (at && value[at - 1] == 0)
        at--;
    if (!at)
        return false;
    value[at - 1]--;
    memset(value + at, 0xFF, size - at);
    return true;
}

/// Returns a value of up to 8 bytes as a number, so that greater values are greater numbers. Reads 8 bytes.
static uint64_t numberOf(const byte *value, size32_t size)
{
    // The first byte becomes the highest one, and the shift drops those behind the value: 01 02
    // with size 2 gives 258. The size has to be from 1 to 8, as a shift by 64 is undefined.
    return __builtin_bswap64(load<uint64_t>(value)) >> (64 - 8 * size);
}

void KeyFilter::noteNumbers(Condition &c) const
{
    // One range of up to 8 bytes can be tested with two comparisons of numbers. In all other cases
    // `least` is above `most`, which tells `allows` and `makeTests` to do without.
    const bool isNumber = c.numRanges == 1 && c.size && c.size <= 8;
    c.least = isNumber ? numberOf(low(c, 0), c.size) : 1;
    c.most = isNumber ? numberOf(high(c, 0), c.size) : 0;
}

void KeyFilter::start(size32_t keySize)
{
    numStarts++;
    keyedSize = keySize;
    allowsNothing = false;
    oneStretch = true;
    singleBytes = keyEnd = 0;
    conditions.clear();
    stretchForm = 0;
    usedValues = 0;
    // The first key of the stretch is in the front half, the last key in the back half.
    stretch.resize(2 * size_t(keySize));
}

// Returns null unless the field is in the key, after the field of the last condition, and its bytes sort like its
// values.
const RtlField *KeyFilter::findWithinKey(const RtlRecord &record, unsigned number) const
{
    const RtlField &field = record.queryField(number);
    const bool isWithin =
        !field.anchor && field.delta >= keyEnd && uint64_t(field.delta) + field.type.size <= keyedSize;
    return isWithin && field.type.isByteOrdered() ? &field : nullptr;
}

// Merges both sources by field number, because `findWithinKey` refuses a field that begins before
// `keyEnd`. With ranges on fields 1 and 4 and a filter on field 2, they are added as 1, 2, 4. If
// both name the same field, the range is taken and the filter goes to `restOfOthers`. The caller
// has to test what is left in the two lists, which hold positions in `given` and in `others`.
void KeyFilter::compile(const RtlRecord &record, const FieldRanges &given, const RowFilter &others, size32_t keySize,
                        std::vector<unsigned> &rest, std::vector<unsigned> &restOfOthers)
{
    start(keySize);
    rest.clear();
    restOfOthers.clear();
    unsigned range = 0;
    auto addRangesUpTo = [&](unsigned lastField) {
        for (; range < given.count() && given.fieldOf(range) <= lastField; range++)
            if (!addRange(record, given, range))
                rest.push_back(range);
    };
    for (unsigned i = 0; i < others.numFilters(); i++) {
        const IFieldFilter *filter = others.queryFilter(i);
        if (filter->isWild())
            continue;
        addRangesUpTo(filter->getField());
        if (const RtlField *field = findWithinKey(record, filter->getField()))
            addRanges(add(*field, filter->getNumRanges()), *filter);
        else
            restOfOthers.push_back(i);
    }
    addRangesUpTo(record.countFields());
    findEnds();
}

void KeyFilter::findEnds()
{
    // A condition may have no ranges here, and then there is no last range to take.
    if (allowsNothing)
        return;
    if (!oneStretch) { // the bytes of fields without conditions are set here
        memset(stretch.data(), 0, keyEnd);
        memset(stretch.data() + keyedSize, 0xFF, keyEnd);
    }
    // Takes the lowest value of the first range and the highest of the last. In a key of 4 bytes,
    // a condition of 5 to 9 on the first two gives 00 05 00 00 and 00 09 FF FF.
    for (const Condition &c : conditions) {
        memcpy(&stretch[c.offset], low(c, 0), c.size);
        memcpy(&stretch[keyedSize + c.offset], high(c, c.numRanges - 1), c.size);
    }
    endStretch();
}

void KeyFilter::endStretch()
{
    memset(stretch.data() + keyEnd, 0, keyedSize - keyEnd);
    memset(stretch.data() + keyedSize + keyEnd, 0xFF, keyedSize - keyEnd);
}

void KeyFilter::compile(const RtlRecord &record, const FieldRanges &given, size32_t keySize,
                        std::vector<unsigned> &rest)
{
    start(keySize);
    rest.clear();
    // The short way fills in the stretch and leaves `conditions` empty, so other methods have to
    // look at `oneStretch` before they use the list.
    if (compileStretch(record, given, rest)) {
        stretchForm = given.queryForm();
        return;
    }
    // The failed attempt has already moved `keyEnd` and `singleBytes` and filled `rest`, so
    // everything begins anew.
    start(keySize);
    rest.clear();
    for (unsigned i = 0; i < given.count(); i++)
        if (!addRange(record, given, i))
            rest.push_back(i);
    findEnds();
}

/// Returns false if the condition is not on the key.
bool KeyFilter::addRange(const RtlRecord &record, const FieldRanges &given, unsigned i)
{
    const RtlField *field = findWithinKey(record, given.fieldOf(i));
    if (!field)
        return false;
    Condition &condition = add(*field, 1);
    memcpy(&values[condition.ranges], given.low(i), condition.size);
    // In `values` the high end of a range directly follows its low end.
    memcpy(&values[condition.ranges + condition.size], given.high(i), condition.size);
    condition.numRanges = 1;
    noteAdded(condition);
    return true;
}

// Returns false if the conditions on the key allow more than one stretch.
bool KeyFilter::compileStretch(const RtlRecord &record, const FieldRanges &given, std::vector<unsigned> &rest)
{
    for (unsigned i = 0; i < given.count(); i++) {
        const RtlField *field = findWithinKey(record, given.fieldOf(i));
        if (!field) {
            rest.push_back(i);
            continue;
        }
        // One stretch needs single values in all fields before this one, without a gap. With field
        // A before B, A = 5 and B from 1 to 9 is one stretch; A from 1 to 5 and B = 7 is not.
        if (field->delta != singleBytes || !given.isInRow(i))
            return false;
        keyEnd = field->delta + field->type.size;
        if (given.isSingle(i))
            singleBytes = keyEnd;
    }
    takeValues(given);
    endStretch();
    return true;
}

// Adds a condition without ranges, and makes room for them.
KeyFilter::Condition &KeyFilter::add(const RtlField &field, unsigned numRanges)
{
    const size32_t size = field.type.size, first = usedValues;
    keyEnd = field.delta + size;
    usedValues += 2 * size * numRanges;
    // The 7 extra bytes are for `numberOf`, which reads 8 bytes even if the last value has only
    // one. Resizing may move the values, so pointers into them do not outlast this call.
    if (values.size() < usedValues + 7)
        values.resize(usedValues + 7);
    return conditions.emplace_back(Condition{field.delta, size, first, 0, 1, 0});
}

void KeyFilter::addRanges(Condition &condition, const IFieldFilter &filter)
{
    const size32_t size = condition.size;
    for (unsigned i = 0; i < filter.getNumRanges(); i++) {
        // The place depends on the ranges kept so far, so the next range overwrites one that was
        // dropped.
        byte *first = &values[condition.ranges + 2 * size_t(size) * condition.numRanges], *last = first + size;
        bool lowIncluded, highIncluded;
        const byte *lowest = filter.queryLow(i, lowIncluded), *highest = filter.queryHigh(i, highIncluded);
        if (lowest)
            memcpy(first, lowest, size);
        else
            memset(first, 0, size);
        if (highest)
            memcpy(last, highest, size);
        else
            memset(last, 0xFF, size);
        // Makes excluded bounds inclusive: above 5 becomes from 6. A range is dropped if its bound
        // cannot move or nothing is left: above 5 and below 6 gives 6 to 5.
        if ((!lowest || lowIncluded || increment(first, size)) && (!highest || highIncluded || decrement(last, size)))
            condition.numRanges += memcmp(first, last, size) <= 0;
    }
    noteAdded(condition);
}

void KeyFilter::noteAdded(Condition &c)
{
    // A condition without ranges can never be met, so no key passes.
    allowsNothing = allowsNothing || !c.numRanges;
    oneStretch = oneStretch && c.numRanges == 1 && c.offset == singleBytes;
    // While there is one stretch nobody needs the numbers. The condition that ends it therefore
    // sets them for the earlier ones too.
    if (!oneStretch)
        for (Condition &each : conditions)
            noteNumbers(each);
    else if (!memcmp(low(c, 0), high(c, 0), c.size))
        singleBytes += c.size;
}

// Returns the first range that does not end below the value, or `numRanges` if all do.
unsigned KeyFilter::findRange(const Condition &c, const byte *value) const
{
    // Needs ranges in ascending order. With 10 to 20 and 30 to 40, the value 25 gives 1 and 41
    // gives 2. The caller still has to compare with the low end, as 25 is not in range 1.
    unsigned from = 0, to = c.numRanges;
    while (from < to) {
        unsigned middle = (from + to) / 2;
        if (memcmp(high(c, middle), value, c.size) < 0)
            from = middle + 1;
        else
            to = middle;
    }
    return from;
}

// Moves the key to the least allowed one that is not below it. With 2 or 5 allowed in byte 0, and
// 3 to 4 in byte 1, the key 02 07 first becomes 03 00, then 05 00, then 05 03. After `none` the
// key may have been changed already.
KeyFilter::Lift KeyFilter::lift(byte *key) const
{
    if (oneStretch) {
        if (memcmp(key, lastKey(), keyedSize) > 0)
            return none;
        if (memcmp(key, firstKey(), keyedSize) >= 0)
            return same;
        memcpy(key, firstKey(), keyedSize);
        return raised;
    }
    if (allowsNothing)
        return none;
    Lift result = same;
    for (size_t i = 0; i < conditions.size(); i++) {
        const Condition &c = conditions[i];
        byte *value = key + c.offset;
        unsigned range = findRange(c, value);
        if (range == c.numRanges) {
            // The value is above all ranges: raise the bytes before this field, and check all conditions again.
            if (!increment(key, c.offset))
                return none;
            // The bytes from here on restart at their least value, or allowed keys would be
            // skipped.
            memset(value, 0, keyedSize - c.offset);
            result = raised;
            // Wraps to 0 at the end of the loop. Each new round begins with a greater key, so the
            // rounds come to an end.
            i = size_t(-1);
        } else if (memcmp(value, low(c, range), c.size) < 0) {
            memcpy(value, low(c, range), c.size);
            memset(value + c.size, 0, keyedSize - c.offset - c.size);
            result = raised;
        }
    }
    return result;
}

/// Returns true if one of the ranges has the number.
bool KeyFilter::allowsNumber(const Condition &c, uint64_t number) const
{
    unsigned from = 0, to = c.numRanges;
    while (from < to) {
        const unsigned middle = (from + to) / 2;
        if (number > numberOf(high(c, middle), c.size))
            from = middle + 1;
        else if (number < numberOf(low(c, middle), c.size))
            to = middle;
        else
            return true;
    }
    return false;
}

// Tests a whole key without changing it. For short fields `numberOf` reads 8 bytes, so up to 7
// bytes behind the key have to be readable.
bool KeyFilter::allows(const byte *key) const
{
    if (oneStretch)
        return memcmp(key, firstKey(), keyedSize) >= 0 && memcmp(key, lastKey(), keyedSize) <= 0;
    for (size_t i = conditions.size(); i--;) { // the last ones differ most from row to row
        const Condition &c = conditions[i];
        const byte *value = key + c.offset;
        if (c.least <= c.most) {
            const uint64_t number = numberOf(value, c.size);
            if (number < c.least || number > c.most)
                return false;
            continue;
        }
        if (c.size && c.size <= 8) {
            if (!allowsNumber(c, numberOf(value, c.size)))
                return false;
            continue;
        }
        const unsigned range = findRange(c, value);
        if (range == c.numRanges || memcmp(value, low(c, range), c.size) < 0)
            return false;
    }
    return !allowsNothing;
}

// Returns true only if `tests` covers all that is left to check; after false it may hold a part of
// them, and the caller must not rely on it. Several ranges or more than 8 bytes in one condition
// cannot be expressed as a test.
bool KeyFilter::makeTests(const Table &keys, std::vector<Table::Test> &tests) const
{
    tests.clear();
    if (oneStretch || allowsNothing)
        return false;
    for (const Condition &c : conditions) // keys between the first and the last one have the same leading bytes as both
        if (c.offset >= singleBytes && (c.least > c.most || !keys.addTest(c.offset, c.size, c.least, c.most, tests)))
            return false;
    return true;
}

// Returns the last key up to which all keys from `key` on are allowed. `key` itself has to be
// allowed, or there may be no range to take the end from. If the last condition allows 3 to 4 in
// byte 1, then 05 03 00 leads to 05 04 FF. The result is in `last` or in the filter itself.
const byte *KeyFilter::findStretchEnd(const byte *key, byte *last) const
{
    if (oneStretch)
        return lastKey();
    const Condition &c = conditions.back();
    const size32_t kept = c.offset + c.size;
    memcpy(last, key, c.offset);
    memcpy(last + c.offset, high(c, findRange(c, key + c.offset)), c.size);
    memset(last + kept, 0xFF, keyedSize - kept);
    return last;
}

// Returns true if the conditions fix all these bytes, and copies them. They may come from several
// fields: for bytes 2 to 5, two come from a field at 0 to 3 and two from one at 4 to 7. After
// false, `out` may be partly written.
bool KeyFilter::isSingleValue(size32_t offset, size32_t length, byte *out) const
{
    const size32_t end = offset + length;
    if (oneStretch) {
        if (end <= singleBytes)
            memcpy(out, firstKey() + offset, length);
        return end <= singleBytes;
    }
    for (const Condition &c : conditions) {
        // Conditions are in the order of their offsets, so no later one can fill this gap.
        if (c.offset > offset)
            break;
        if (c.offset + c.size <= offset)
            continue;
        if (c.numRanges != 1 || memcmp(low(c, 0), high(c, 0), c.size))
            return false;
        const size32_t part = std::min(c.offset + c.size, end) - offset;
        memcpy(out, low(c, 0) + (offset - c.offset), part);
        out += part;
        offset += part;
        if (offset == end)
            return true;
    }
    return offset == end;
}

} // namespace keyfile
