#include "platform/runtime/totals.h"
#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/decimal.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/scalar.h"

namespace {

bool isWhole(const RtlFieldType &type) { return type.kind <= RtlTypeKind::bigInteger; }

bool addWhole(const RtlFieldType &type, byte *total, RtlInteger more)
{
    const auto wide = [](const RtlInteger &number) {
        return number.negative ? -__int128(number.magnitude) : __int128(number.magnitude);
    };
    const __int128 sum = wide(rtlLoadInteger(type, total)) + wide(more);
    const unsigned __int128 magnitude = sum < 0 ? -sum : sum;
    return magnitude <= UINT64_MAX && rtlStoreNumber(type, total, RtlInteger{sum < 0, uint64_t(magnitude)});
}

/// False: the total has no room for it.
bool addNumber(const RtlFieldType &type, byte *total, const RtlFieldType &moreType, const byte *more)
{
    if (isWhole(type) && isWhole(moreType))
        return addWhole(type, total, rtlLoadInteger(moreType, more));
    if (type.kind == RtlTypeKind::real || moreType.kind == RtlTypeKind::real)
        return rtlStoreNumber(type, total, type.getReal(total) + moreType.getReal(more));
    return rtlStoreNumber(type, total, type.getDecimal(total) + moreType.getDecimal(more));
}

const struct One // what a counted row adds
{
    One()
    {
        type.kind = RtlTypeKind::integer;
        type.size = 1;
    }
    RtlFieldType type;
    const byte value = 1;
} one;

/// False: the total has no room for it.
inline bool addOne(const RtlFieldType &type, byte *total)
{
    if (type.kind != RtlTypeKind::integer || type.isSigned)
        return addNumber(type, total, one.type, &one.value);
    const uint64_t sum = rtlLoadLittle(total, type.size) + 1;
    rtlStoreLittle(total, type.size, sum);
    return sum << (64 - 8 * type.size); // else it is zero again
}

[[noreturn, gnu::cold]] void failSum(const RtlField &field)
{
    throwErrorf(MSGAUD_user, RtlErrNumberRange, "The sum is too large for the field '%s' of type %s",
                field.name.c_str(), field.type.queryText());
}

} // namespace

RtlTotals::RtlTotals(const RtlRecord &rows, const char *key, const RtlRecord &totals)
    : rowsAndTotals(rows, key, totals, key), totalsAlone(totals, key), rows(rows), totals(totals)
{
    StringArray keyFields;
    splitList(key, ',', keyFields);
    std::vector<bool> isKey(totals.countFields());
    for (unsigned i = 0; i < keyFields.length(); i++) {
        const unsigned field = totals.findField(keyFields.item(i));
        if (field == NotFound)
            throwErrorf(MSGAUD_user, RtlErrBadLayout, "The key of totals has no order: '%s'", keyFields.item(i));
        isKey[field] = true;
    }
    for (unsigned field = 0; field < totals.countFields(); field++) {
        const unsigned added = rows.findField(totals.nameOf(field));
        sources.push_back(added);
        if (isKey[field]) {
            mayCutKeys |= rows.typeOf(added).text != totals.typeOf(field).text;
            continue;
        }
        if (!totals.typeOf(field).isNumber() || (added != NotFound && !rows.typeOf(added).isNumber()))
            throwErrorf(MSGAUD_user, RtlErrBadLayout, "%s is neither a part of the key nor a number to sum",
                        totals.nameOf(field));
        sums.push_back({field, added});
    }
    planFirst();
}

void RtlTotals::planFirst()
{
    if (!totals.getFixedSize())
        return;
    RtlRowCopier copier(totals);
    for (unsigned i = 0; i < totals.countFields(); i++) {
        const RtlField &field = totals.queryField(i);
        if (sources[i] == NotFound)
            addOne(field.type, copier.queryImage() + field.delta);
        else if (!copier.add(field, 0, rows, sources[i]))
            return;
    }
    firstTotal = std::move(copier);
}

size32_t RtlTotals::addFirst(ARowBuilder &out, const void *row) const
{
    if (!firstTotal.isEmpty())
        return firstTotal.write(out, &row);
    const RtlDynRow from(rows, row);
    RtlRowWriter writer(out, totals);
    for (const unsigned source : sources)
        if (source == NotFound)
            writer.put(1);
        else
            writer.putField(rows.typeOf(source), from.queryField(source));
    const size32_t size = writer.finish();
    if (mayCutKeys && rowsAndTotals.docompare(row, out.row()) != 0) // no other row would find it again
        throwErrorf(MSGAUD_user, RtlErrFieldOverflow, "A key is too long for the fields of its total, \"%s\"",
                    totals.queryLayout());
    return size;
}

size32_t RtlTotals::add(ARowBuilder &total, const void *row) const
{
    byte *to = total.row();
    const byte *from = static_cast<const byte *>(row);
    for (const Sum &sum : sums) {
        const RtlField &field = totals.queryField(sum.field);
        byte *at = to + totals.offsetOf(to, sum.field);
        const bool fits = sum.added == NotFound ? addOne(field.type, at)
                                                : addNumber(field.type, at, rows.typeOf(sum.added),
                                                            from + rows.offsetOf(from, sum.added));
        if (!fits)
            failSum(field);
    }
    return totals.getRecordSize(to);
}

size32_t RtlTotals::merge(ARowBuilder &total, const void *partial) const
{
    byte *to = total.row();
    const byte *from = static_cast<const byte *>(partial);
    for (const Sum &sum : sums) {
        const RtlField &field = totals.queryField(sum.field);
        if (!addNumber(field.type, to + totals.offsetOf(to, sum.field), field.type,
                       from + totals.offsetOf(from, sum.field)))
            failSum(field);
    }
    return totals.getRecordSize(to);
}
