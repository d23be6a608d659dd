#include "platform/runtime/fieldranges.h"
#include "platform/runtime/scalar.h"

/// Conditions come in the order of their fields, mostly.
unsigned FieldRanges::findField(const RtlRecord &record, const char *name) const
{
    const unsigned likely = numRanges ? ranges[numRanges - 1].field + 1 : 0;
    if (likely < record.countFields() && !strcmp(record.nameOf(likely), name))
        return likely;
    return record.findField(name);
}

/// Whose two values stand behind the others.
void FieldRanges::addRange(unsigned field, size32_t size, bool isSingle)
{
    unsigned place = numRanges++;
    for (; place && ranges[place - 1].field > field; --place)
        ranges[place] = ranges[place - 1];
    ranges[place] = {field, uint16_t(used), isSingle};
    used += 2 * size;
}

/// Writes 8 bytes, of which the field's are the first. False: it has no such number.
static inline bool storeNumber(const RtlFieldType &type, byte *at, int64_t value)
{
    const unsigned unused = 64 - 8 * type.size;
    const uint64_t distance = value < 0 ? ~uint64_t(value) : uint64_t(value); // from 0 or -1
    if (distance > ~uint64_t(0) >> (unused + type.isSigned) || (value < 0 && !type.isSigned))
        return false;
    uint64_t bits = uint64_t(value);
    if (type.kind == RtlTypeKind::bigInteger)
        bits = __builtin_bswap64((bits ^ (type.isSigned ? rtlSignBit(type.size) : 0)) << unused);
    memcpy(at, &bits, sizeof(bits));
    return true;
}

bool FieldRanges::addIntegers(const RtlRecord &record, const char *name, int64_t low, int64_t high)
{
    const unsigned field = findField(record, name);
    if (field == NotFound || low > high)
        return false;
    const RtlFieldType &type = record.typeOf(field);
    byte *lowest = values + used;
    if ((type.kind != RtlTypeKind::integer && type.kind != RtlTypeKind::bigInteger) || !hasRoom(type.size) ||
        !storeNumber(type, lowest, low))
        return false;
    if (low == high) {
        uint64_t same;
        memcpy(&same, lowest, sizeof(same));
        memcpy(lowest + type.size, &same, sizeof(same));
    } else if (!storeNumber(type, lowest + type.size, high)) {
        return false;
    }
    addRange(field, type.size, low == high);
    return true;
}

bool FieldRanges::addTexts(const RtlRecord &record, const char *name, std::string_view low, std::string_view high)
{
    const unsigned field = findField(record, name);
    if (field == NotFound)
        return false;
    const RtlFieldType &type = record.typeOf(field);
    if (!type.isText() || !type.size || std::max(low.size(), high.size()) > type.size || !hasRoom(type.size))
        return false;
    char *lowest = reinterpret_cast<char *>(values + used), *highest = lowest + type.size;
    memset(lowest, ' ', 2 * size_t(type.size));
    low.copy(lowest, low.size());
    high.copy(highest, high.size());
    const int order = memcmp(lowest, highest, type.size);
    if (order > 0)
        return false;
    addRange(field, type.size, !order);
    return true;
}

bool FieldRanges::add(const RtlRecord &record, const IFieldFilter &filter)
{
    const byte *value = filter.querySingleValue();
    const size32_t size = record.typeOf(filter.getField()).size;
    if (!value || !size || !hasRoom(size))
        return false;
    memcpy(values + used, value, size);
    memcpy(values + used + size, value, size);
    addRange(filter.getField(), size, true);
    return true;
}

IFieldFilter *FieldRanges::createFilter(const RtlRecord &record, unsigned i) const
{
    const Range &range = ranges[i];
    const byte *low = values + range.at;
    const size32_t size = record.typeOf(range.field).size;
    if (range.isSingle)
        return createValueFilter(record, range.field, size, low);
    return createRangeFilter(record, range.field, {low, low + size}, {low + size, low + 2 * size_t(size)});
}

void IIndexReadContext::append(const RtlRecord &record, const FieldRanges &ranges)
{
    for (unsigned i = 0; i < ranges.count(); i++)
        append(FFnone, ranges.createFilter(record, i));
}
