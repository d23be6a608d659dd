/*
 * Keeps one total for each group: `addFirst` makes it from the first row, `add` changes it by each
 * later row, and `merge` joins two totals of a group. The constructor decides once how each field
 * is made and looks for a quick function for its types. Fields without one go through
 * `gatherOther` and `gather`, which handle mixed types and signs. Quotients come last, from the
 * sums; in an AggregateRowBuilder they wait until its `complete` calls `merge` without a partial
 * total. A sum of whole numbers that does not fit its field raises an error instead of wrapping
 * around.
 */
#include "platform/runtime/totals.h"
#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/decimal.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/totalbuilder.h"

#include <cmath>
#include <span>
#include <typeinfo>

namespace {

// Needs 128 bits only if one side is an unsigned 8-byte number and the other is signed:
// 10000000000000000000 plus -1 fits into such a total, but the total itself does not fit into
// int64_t.
bool addWhole(const RtlFieldType &type, byte *total, const RtlFieldType &moreType, const byte *more)
{
    if (!type.isSigned && !moreType.isSigned) { // the most common case
        uint64_t sum;
        return !__builtin_add_overflow(rtlLoadWhole(type, total), rtlLoadWhole(moreType, more), &sum) &&
               rtlStoreWhole(type, total, sum);
    }
    const auto isShort = [](const RtlFieldType &whole) { return whole.isSigned || whole.size < sizeof(int64_t); };
    if (isShort(type) && isShort(moreType)) {
        int64_t sum;
        if (__builtin_add_overflow(int64_t(rtlLoadWhole(type, total)), int64_t(rtlLoadWhole(moreType, more)), &sum))
            return false;
        // As uint64_t, -1 would look like the largest number there is, so a negative sum is stored
        // with its sign apart.
        return sum < 0 ? rtlStoreNumber(type, total, RtlInteger::of(sum)) : rtlStoreWhole(type, total, uint64_t(sum));
    }
    const auto wide = [](const RtlInteger &number) {
        return number.negative ? -__int128(number.magnitude) : __int128(number.magnitude);
    };
    const __int128 sum = wide(rtlLoadInteger(type, total)) + wide(rtlLoadInteger(moreType, more));
    const unsigned __int128 magnitude = sum < 0 ? -sum : sum;
    // The test has to come before the cast, which would turn 2 to the power of 64 into 0.
    return magnitude <= UINT64_MAX && rtlStoreNumber(type, total, RtlInteger{sum < 0, uint64_t(magnitude)});
}

bool isPlus(const RtlFieldType &type, const byte *decimal) { return (decimal[type.size - 1] & 15) == 0xC; }

/// Returns the sum of the digits of two short decimals, which are added in parallel within a word.
int64_t addPacked(int64_t left, int64_t right)
{
    // A digit has four bits, which overflow at 16 and not at 10. With 6 added beforehand, a digit
    // passes its carry on at 10.
    constexpr uint64_t sixes = 0x0666666666666666, lowestBits = 0x1111111111111110; // of all digits but the first
    // Returns a 6 for the digit before each of them.
    const auto six = [](uint64_t digits) { return digits >> 2 | digits >> 3; };
    const uint64_t l = uint64_t(std::abs(left)), r = uint64_t(std::abs(right));
    if ((left < 0) == (right < 0)) {
        // For 5 + 7, the last digit becomes 5 + 6 + 7 = 0x12: it keeps 2 and passes a carry on.
        // The next digit is then 0 + 6 + 1 = 7 and passes none on, so its 6 is taken off again,
        // which leaves 0x12, the digits of 12.
        const uint64_t sum = l + sixes + r;
        // The digits without a carry still have their six.
        const auto digits = int64_t(sum - six(~(sum ^ (l + sixes) ^ r) & lowestBits));
        return left < 0 ? -digits : digits;
    }
    // Taking the smaller amount from the larger one keeps the difference from falling below 0, and
    // the larger one gives the sign. For 12 - 5, 0x12 - 0x05 is 0x0D; the last digit had to
    // borrow, so it loses another 6 and becomes 7.
    const uint64_t rest = std::max(l, r) - std::min(l, r);
    const auto digits = int64_t(rest - six((rest ^ l ^ r) & lowestBits)); // corrects the digits that had to borrow
    return (l < r ? right : left) < 0 ? -digits : digits;
}

bool addShortDecimal(const RtlFieldType &type, byte *total, const RtlFieldType &moreType, const byte *more)
{
    const int64_t sum = addPacked(rtlLoadPacked(total, type.size), rtlLoadPacked(more, moreType.size));
    const auto digits = uint64_t(std::abs(sum));
    // With 5 digits, 99999 + 1 is 0x100000, and the shift by 20 bits leaves 1: too large.
    if (digits >> 4 * type.digits)
        return false;
    // Equal amounts with opposite signs give 0, which gets a plus here, so no negative zero is
    // stored.
    const uint64_t packed = digits << 4 | (sum < 0 ? 0xD : 0xC);
    // The leading digits come first in memory. In 3 bytes, 0x12345C is shifted up by 40 bits and
    // swapped, so that the lowest three bytes are 12, 34 and 5C in this order.
    rtlStoreLittle(total, type.size, __builtin_bswap64(packed << (64 - 8 * type.size)));
    return true;
}

/// Adds a short decimal to a longer total. Neither is negative, so the leading digits hardly ever change.
bool addToLongDecimal(const RtlFieldType &type, byte *total, const RtlFieldType &moreType, const byte *more)
{
    // The last 8 bytes hold 15 digits and the sign, which is as much as `addPacked` can add at
    // once.
    constexpr unsigned size = sizeof(uint64_t), lastDigits = 2 * size - 1;
    byte *const last = total + type.size - size;
    const auto sum = uint64_t(addPacked(rtlLoadPacked(last, size), rtlLoadPacked(more, moreType.size)));
    // The shift pushes a sixteenth digit out of the word. It can only be a 1, which the loop below
    // carries into the bytes in front.
    rtlStoreLittle(last, size, __builtin_bswap64(sum << 4 | 0xC));
    if (!(sum >> 4 * lastDigits))
        return true;
    for (byte *at = last; at != total;) {
        // Each byte has two digits: 0x41 becomes 0x42, 0x39 becomes 0x40 by adding 7, and 0x99
        // becomes 0 and passes the carry on.
        if (*--at != 0x99) {
            *at = byte(*at + ((*at & 15) == 9 ? 7 : 1));
            // If the number of digits is even, the first half-byte is not a digit.
            return type.digits % 2 || !(*total >> 4);
        }
        *at = 0;
    }
    // All bytes in front were 0x99. The old digits are overwritten by now, so the total cannot be
    // used after this; `gather` throws.
    return false;
}

/// Returns false if the result does not fit into the total.
bool addNumber(const RtlFieldType &type, byte *total, const RtlFieldType &moreType, const byte *more)
{
    if (rtlIsWhole(type) && rtlIsWhole(moreType))
        return addWhole(type, total, moreType, more);
    // With equal precision the points are in line, so the digits can be added as they are.
    if (rtlIsShortDecimal(type) && rtlIsShortDecimal(moreType) && type.precision == moreType.precision)
        return addShortDecimal(type, total, moreType, more);
    // A total that is short as well has been handled above, so this one is longer. With a minus on
    // either side the general way is taken, because the leading digits might have to lend, or the
    // sign might change.
    if (type.kind == RtlTypeKind::decimal && type.isSigned && rtlIsShortDecimal(moreType) &&
        type.precision == moreType.precision && isPlus(type, total) && isPlus(moreType, more))
        return addToLongDecimal(type, total, moreType, more);
    if (type.kind == RtlTypeKind::real || moreType.kind == RtlTypeKind::real) {
        // 2 to the power of 53; a real8 can hold all whole numbers up to this one.
        constexpr double largestExact = 9007199254740992.0;
        const double sum = type.getReal(total) + moreType.getReal(more);
        return (!rtlIsWhole(moreType) || std::fabs(sum) <= largestExact) && rtlStoreNumber(type, total, sum);
    }
    return rtlStoreNumber(type, total, type.getDecimal(total) + moreType.getDecimal(more));
}

/// Returns the quotient with `scale` digits after the point. The last digit is rounded, and halves away from zero. The
/// divisor must not be 0.
RtlDecimal divideExactly(const RtlDecimal &dividend, const RtlDecimal &divisor, unsigned scale)
{
    constexpr unsigned half = 19; // factors of so many digits have a product that fits into 128 bits
    // The result counts units of its last digit, so the dividend gets `more - fewer` zeros, or the
    // divisor gets the opposite number. For 1.5 / 2 with scale 2, 15 gets 2 + 0 - 1 = 1 zero, and
    // 150 / 2 is 75, which means 0.75.
    const unsigned more = scale + divisor.scale, fewer = dividend.scale;
    unsigned __int128 by = divisor.digits, rest = dividend.digits;
    if (more < fewer && __builtin_mul_overflow(by, rtlPowerOf10(fewer - more), &by))
        return {0, scale, false};
    // How many more digits after the point the quotient needs than the dividend has.
    unsigned missing = more > fewer ? more - fewer : 0;
    if (missing <= half && rest < rtlPowerOf10(half)) {
        rest *= rtlPowerOf10(missing);
        missing = 0;
    }
    if (!missing && !((rest | by) >> 64)) { // the most common case, which is much faster
        // For 2 / 3 with scale 2, 200 / 3 is 66 and leaves 2. As 2 >= 3 - 2, at least half a unit
        // is left, and the result is 67. Doubling the remainder instead could overflow.
        const uint64_t whole = uint64_t(rest) / uint64_t(by), left = uint64_t(rest) % uint64_t(by);
        return {whole + uint64_t(left >= uint64_t(by) - left), scale, dividend.negative != divisor.negative};
    }
    // Long division, for dividends that could not get all their zeros beforehand: each round
    // brings down one zero and finds one more digit. It stops early once the quotient has more
    // than MaxDecimalDigits digits, since more rounds would only make it longer.
    unsigned __int128 digits = rest / by;
    for (rest %= by; missing && digits < rtlPowerOf10(MaxDecimalDigits); missing--) {
        rest *= 10;
        digits = digits * 10 + rest / by;
        rest %= by;
    }
    return {digits + (rest >= by - rest), scale, dividend.negative != divisor.negative};
}

// Lets a count whose type has no quick function, such as a decimal, go through `addNumber` like a
// sum.
const struct One // the value that each counted row adds
{
    One()
    {
        type.kind = RtlTypeKind::integer;
        type.size = 1;
    }
    RtlFieldType type;
    const byte value = 1;
} one;

/// Returns false if the result does not fit into the total.
bool addOne(const RtlFieldType &type, byte *total) { return addNumber(type, total, one.type, &one.value); }

/// These change a total by the value of a row.
struct Sum
{
    template <class Total, class More> static bool change(Total &total, More more)
    {
        // The builtin checks the exact sum against the width of the total, whatever the width of
        // `more`: 250 in a uint8_t plus 10 in a uint32_t is 260, which is reported as an overflow.
        return !__builtin_add_overflow(total, more, &total);
    }
};
template <bool isHighest> struct Extreme
{
    template <class Total, class More> static bool change(Total &total, More more)
    {
        if (isHighest ? more <= total : more >= total)
            return true;
        // Only a highest value can be cut here: 300 becomes 44 in a uint8_t, and the comparison
        // finds that. A new lowest value is below the total, so it fits.
        total = Total(more);
        return total == more;
    }
};

// Fields can lie at any address, so values are copied out and back and not accessed through a cast
// pointer. The total is written only if the result fits.
template <class Change, class Total, class More, bool isBig> bool addPlain(byte *total, const byte *more)
{
    More value;
    memcpy(&value, more, sizeof value);
    // The bytes of such a source are in the opposite order. If a uint16_t has the bytes 01 02, it
    // is loaded as 0x0201; the swap puts 0x0102 into the top 16 bits, and the shift by 48 brings
    // it down. Totals never need this, because `findAdd` gives no function for a bigInteger total.
    if constexpr (isBig)
        value = More(__builtin_bswap64(value) >> (64 - 8 * sizeof value));
    Total result;
    memcpy(&result, total, sizeof result);
    if (!Change::change(result, value))
        return false;
    memcpy(total, &result, sizeof result);
    return true;
}

template <class Total> bool countPlain(byte *total, const byte *)
{
    Total count;
    memcpy(&count, total, sizeof count);
    ++count;
    memcpy(total, &count, sizeof count);
    return count; // 0: the total has overflowed
}

using AddPlain = bool (*)(byte *total, const byte *more);

/// Calls `make` with a value of the unsigned type that has this size. Returns null if there is none.
template <class Make> AddPlain withWhole(size32_t size, Make make)
{
    // No unsigned type here has 3 or 6 bytes, for example; the null sends such fields through
    // `gatherOther`.
    switch (size) {
    case 1:
        return make(uint8_t());
    case 2:
        return make(uint16_t());
    case 4:
        return make(uint32_t());
    case 8:
        return make(uint64_t());
    default:
        return nullptr;
    }
}

template <class Change> AddPlain findChange(size32_t totalSize, const RtlFieldType &source)
{
    // The two values are used only for their types. If either size has no type, the result is
    // null.
    return withWhole(totalSize, [&](auto total) {
        return withWhole(source.size, [&](auto more) -> AddPlain {
            using Total = decltype(total);
            using More = decltype(more);
            return source.kind == RtlTypeKind::bigInteger ? addPlain<Change, Total, More, true>
                                                          : addPlain<Change, Total, More, false>;
        });
    });
}

/// Returns true if a value keeps all its digits in the other type, unless it is too large.
bool keepsDigits(const RtlFieldType &to, const RtlFieldType &from)
{
    if (to.kind == RtlTypeKind::real)
        return from.kind != RtlTypeKind::real || from.size <= to.size;
    if (from.kind == RtlTypeKind::real)
        return false;
    // Whole numbers count as having no digits after the point. So a decimal with 2 of them may go
    // into one with 4, but not into an integer.
    return (from.kind == RtlTypeKind::decimal ? from.precision : 0) <=
           (to.kind == RtlTypeKind::decimal ? to.precision : 0);
}

/// Returns true if sums of such values lose no more digits than the values themselves do in this type.
bool sumsUp(const RtlFieldType &to, const RtlFieldType &from)
{
    // A real4 holds all whole numbers only up to 16777216, and adding 1 to that changes nothing,
    // so a count in it would stand still.
    const bool isShortReal = to.kind == RtlTypeKind::real && to.size < sizeof(double);
    return keepsDigits(to, from) && (!isShortReal || from.kind == RtlTypeKind::real);
}

/// Returns false if the value does not fit into the total.
bool storeSame(const RtlFieldType &to, byte *at, const RtlFieldType &from, const byte *value)
{
    // Each kind goes by a form that keeps its digits. As a double, a 64-bit number above 2 to the
    // power of 53 could be rounded.
    if (rtlIsWhole(from))
        return rtlStoreNumber(to, at, rtlLoadInteger(from, value));
    return from.kind == RtlTypeKind::real ? rtlStoreNumber(to, at, from.getReal(value))
                                          : rtlStoreNumber(to, at, from.getDecimal(value));
}

/// The engine's aggregators ask for the quotients at the end, so that one is only too large if it is so in the end.
bool isDividedLater(ARowBuilder &total, const RtlTotals &totals)
{
    // The class is final, so this comparison finds all its objects. The question has an effect,
    // too: it tells the builder who computes its quotients in `complete`.
    const bool isGrowing = typeid(total) == typeid(AggregateRowBuilder);
    if (isGrowing)
        static_cast<AggregateRowBuilder &>(total).divideLater(totals);
    return isGrowing;
}

[[noreturn, gnu::cold]] void failTotal(const RtlField &field, bool isSum)
{
    throwErrorf(MSGAUD_user, RtlErrNumberRange, "The %s is too large for the field '%s' of type %s",
                isSum ? "sum" : "value", field.name.c_str(), field.type.queryText());
}

[[noreturn, gnu::cold]] void refuse(const char *reason, std::string_view subject)
{
    throwErrorf(MSGAUD_user, RtlErrBadLayout, "Totals: %.*s %s", int(subject.size()), subject.data(), reason);
}

std::string_view takeWord(std::string_view &text) { return takeItem(text, ' '); }

} // namespace

RtlTotals::RtlTotals(const RtlRecord &rows, const char *key, const RtlRecord &totals, const char *made)
    : fields(totals.countFields()), rowsAndTotals(rows, key, totals, key), totalsAlone(totals, key), rows(rows),
      totals(totals)
{
    // Sharing a name with a row field makes a sum, unless the key or `made` says otherwise below.
    // A field that nothing mentions keeps its initial state, the same that "rows" sets in
    // `readMade`, and so counts rows.
    for (unsigned i = 0; i < fields.size(); i++)
        if ((fields[i].source = rows.findField(totals.nameOf(i))) != NotFound)
            fields[i].way = Way::summed;
    std::string_view keys = key;
    for (std::string_view name = takeItem(keys, ','); !name.empty(); name = takeItem(keys, ',')) {
        const unsigned field = totals.findField(name);
        if (field == NotFound)
            throwErrorf(MSGAUD_user, RtlErrBadLayout, "Totals: the key '%s' cannot have a sign",
                        std::string(name).c_str());
        fields[field].way = Way::key;
        // A key of another type may be cut, as when a long text goes into a shorter field.
        // `addFirst` compares the keys then.
        mayCutKeys |= rows.typeOf(fields[field].source).text != totals.typeOf(field).text;
    }
    readMade(made);
    // This has to wait until `made` is read completely, because a quotient may name a field whose
    // own rule comes after it.
    for (unsigned i = 0; i < fields.size(); i++)
        check(i);
    planFirst();
    planOthers();
}

void RtlTotals::readMade(const char *made)
{
    static const char notUnderstood[] =
        "is not understood: write \"people = rows, oldest = highest age, mean = ages / people\". "
        "A sum has the name of the field that it sums";
    std::string_view rest = made;
    const auto find = [this](const RtlRecord &record, std::string_view name) {
        const unsigned field = record.findField(name);
        if (field == NotFound)
            refuse(&record == &totals ? "is not a field of the totals" : "is not a field of the rows", name);
        return field;
    };
    for (std::string_view one = takeItem(rest, ','); !one.empty(); one = takeItem(rest, ',')) {
        std::string_view how = one, name = takeItem(how, '=');
        Field &field = fields[find(totals, name)];
        // For "mean = ages / people" these are "ages", "/" and "people". Missing words are empty.
        // A fourth word is refused below, and so is a rule for a part of the key.
        const std::string_view first = takeWord(how), second = takeWord(how), third = takeWord(how);
        if (field.way == Way::key || !takeWord(how).empty())
            refuse(notUnderstood, one);
        if (first == "rows" && second.empty())
            field = {};
        else if (second == "/")
            field = {Way::divided, find(totals, first), find(totals, third)};
        else if (third.empty() && (first == "highest" || first == "lowest"))
            field = {first == "highest" ? Way::highest : Way::lowest, find(rows, second)};
        else
            refuse(notUnderstood, one);
    }
}

void RtlTotals::check(unsigned number) const
{
    const Field &field = fields[number];
    const RtlFieldType &type = totals.typeOf(number);
    const char *const name = totals.nameOf(number);
    if (field.way == Way::key)
        return;
    if (field.way == Way::divided) {
        // A quotient cannot be part of another one: `divide` takes them in the order of the
        // fields, and could read one that is not yet up to date.
        for (unsigned part : {field.source, field.divisor})
            if (!totals.typeOf(part).isNumber() || fields[part].way == Way::key || fields[part].way == Way::divided)
                refuse("is not a sum or a count, so it cannot be part of a quotient", totals.nameOf(part));
        if (type.kind != RtlTypeKind::real && type.kind != RtlTypeKind::decimal)
            refuse("cannot hold the digits of a quotient: make it a real8 or a decimal", name);
        return;
    }
    const RtlFieldType &source = field.source == NotFound ? one.type : rows.typeOf(field.source);
    const bool isExtreme = field.way == Way::highest || field.way == Way::lowest;
    // Values of the same type need not be numbers: `gather` compares them by this type and copies
    // `size` bytes, which is why the size has to be fixed.
    if (isExtreme && type.size && type.text == source.text && type.isSingle())
        return;
    if (!type.isNumber() || !source.isNumber())
        refuse(isExtreme
                   ? "has to be a number, or to have the same type and fixed size as the field that it is taken from"
                   : "is neither a part of the key nor a number that can be summed",
               name);
    if (type.kind == RtlTypeKind::boolean)
        refuse("is a bool, which cannot hold a sum", name);
    // A highest or lowest value is taken over as it is, but in a sum the losses of all additions
    // pile up, so sums have the stricter test.
    if (isExtreme ? !keepsDigits(type, source) : !sumsUp(type, source))
        throwErrorf(MSGAUD_user, RtlErrBadLayout, "Totals: %s is a %s, which cannot hold all digits of a %s", name,
                    type.queryText(), source.queryText());
}

// Tries to reduce the making of a first total to plain copies from the row into a prepared image.
void RtlTotals::planFirst()
{
    if (!totals.getFixedSize())
        return;
    RtlRowCopier copier(totals);
    for (unsigned i = 0; i < totals.countFields(); i++) {
        const RtlField &field = totals.queryField(i);
        // A first total has counted one row, whichever row it is, so the count is put into the
        // image once and needs no copy later.
        if (fields[i].way == Way::counted)
            addOne(field.type, copier.queryImage() + field.delta);
        else if (fields[i].way != Way::divided && !copier.add(field, 0, rows, fields[i].source))
            return;
    }
    // This is reached only if all fields could be planned. Otherwise `firstTotal` stays empty, and
    // `addFirst` writes field by field.
    firstTotal = std::move(copier);
}

// A group starts with the values of its first row and not with zeros, so a highest or lowest value
// needs no special start.
size32_t RtlTotals::addFirst(ARowBuilder &out, const void *row) const
{
    if (!firstTotal.isEmpty()) {
        const size32_t size = firstTotal.write(out, &row);
        // Only the engine's builder divides later; in any other builder the quotients have to be
        // right when this returns.
        if (!quotients.empty() && !isDividedLater(out, *this))
            divide(out.row());
        return size;
    }
    const RtlDynRow from(rows, row);
    RtlRowWriter writer(out, totals);
    for (const Field &field : fields)
        if (field.way == Way::counted)
            writer.put(1);
        else if (field.way == Way::divided)
            writer.skip();
        else
            writer.putField(rows.typeOf(field.source), from.queryField(field.source));
    // The quotients were skipped above, because a dividend or divisor may come after them in the
    // row. They can be computed only now that all fields are written.
    const size32_t size = writer.finish();
    if (!isDividedLater(out, *this))
        divide(out.row());
    // The key was cut, so no other row would find this total.
    if (mayCutKeys && rowsAndTotals.docompare(row, out.row()) != 0)
        throwErrorf(MSGAUD_user, RtlErrFieldOverflow, "A key does not fit into the key fields of the totals, \"%s\"",
                    totals.queryLayout());
    return size;
}

void RtlTotals::planOthers()
{
    // With an `anchor`, `delta` alone does not give the place, so NotFound makes `add` look for it
    // in each row.
    const auto fixedPlace = [](const RtlField &field) { return field.anchor ? NotFound : field.delta; };
    for (unsigned i = 0; i < fields.size(); i++) {
        // Parts of the key get no entry: they are equal in all rows of a group, and `addFirst` has
        // already written them.
        const auto &[way, source, divisor] = fields[i];
        const RtlField &total = totals.queryField(i);
        if (way == Way::divided)
            quotients.push_back({&total, &totals.queryField(source), &totals.queryField(divisor)});
        else if (way == Way::counted)
            gathered.push_back({&total, nullptr, way, false, findAdd(way, total, nullptr), fixedPlace(total), 0});
        else if (way != Way::key) {
            const RtlField &from = rows.queryField(source);
            gathered.push_back({&total, &from, way, from.type.text == total.type.text, findAdd(way, total, &from),
                                fixedPlace(total), fixedPlace(from)});
        }
    }
}

/// Returns null unless both fields are unsigned integers.
RtlTotals::Add RtlTotals::findAdd(Way way, const RtlField &total, const RtlField *source)
{
    const auto isPlain = [](const RtlField &field) { return !field.type.isSigned && rtlIsWhole(field.type); };
    if (!isPlain(total) || total.type.kind != RtlTypeKind::integer || (source && !isPlain(*source)))
        return nullptr;
    const size32_t size = total.type.size;
    switch (way) {
    case Way::counted:
        return withWhole(size, [](auto total) -> AddPlain { return countPlain<decltype(total)>; });
    case Way::summed:
        return findChange<Sum>(size, source->type);
    default:
        return way == Way::highest ? findChange<Extreme<true>>(size, source->type)
                                   : findChange<Extreme<false>>(size, source->type);
    }
}

void RtlTotals::gather(const Gathered &one, byte *total, const RtlFieldType &type, const byte *more)
{
    const RtlFieldType &to = one.total->type;
    // This relies on the order of the enumerators: the ways that add come before `lowest`.
    const bool isSum = one.way < Way::lowest;
    bool fits = true;
    if (isSum) {
        fits = addNumber(to, total, type, more);
    } else {
        const int order = one.isSameType ? to.compare(more, total) : RtlFieldType::compare(type, more, to, total);
        // `order` tells how the new value compares with the total. An equal one changes nothing.
        if (one.way == Way::lowest ? order >= 0 : order <= 0)
            return;
        if (one.isSameType)
            memcpy(total, more, to.size);
        else
            fits = storeSame(to, total, type, more);
    }
    if (!fits)
        failTotal(*one.total, isSum);
}

// The total must have been made by `addFirst`. It is changed in place, and nothing here makes the
// row larger, so `to` stays valid. If a field fails, the fields before it have already been
// changed when the error is thrown.
size32_t RtlTotals::add(ARowBuilder &total, const void *row) const
{
    const byte *from = static_cast<const byte *>(row);
    if (!quotients.empty()) {
        // To ask this before the loop, and without a call, saves the loop a register for `total`.
        if (&typeid(total) != &typeid(AggregateRowBuilder)) {
            // If the type had a second type_info object, its builders would come here, too. That
            // would only be slower, since dividing at once gives the same quotients.
            byte *to = total.row();
            for (const Gathered &one : gathered)
                gatherOther(one, to, from);
            divide(to);
            return totals.getRecordSize(to);
        }
        static_cast<AggregateRowBuilder &>(total).divideLater(*this);
    }
    byte *to = total.row();
    for (const Gathered &one : gathered) {
        // A count has no source, but its `from` is 0, so the null pointer is not used.
        if (!one.add)
            gatherOther(one, to, from);
        else if (!one.add(to + (one.to != NotFound ? one.to : totals.offsetOf(to, *one.total)),
                          from + (one.from != NotFound ? one.from : rows.offsetOf(from, *one.source))))
            failTotal(*one.total, one.way < Way::lowest);
    }
    return totals.getRecordSize(to);
}

void RtlTotals::gatherOther(const Gathered &one, byte *total, const byte *row) const
{
    byte *at = total + totals.offsetOf(total, *one.total);
    if (one.source)
        gather(one, at, one.source->type, row + rows.offsetOf(row, *one.source));
    else if (!addOne(one.total->type, at))
        failTotal(*one.total, true);
}

// Quotients are not merged but computed again from the merged sums. If 60 / 2 = 30 and 90 / 1 = 90
// are joined, the mean is 150 / 3 = 50, and not the 60 between the two means. Without `partial`
// nothing is added, and only the quotients are computed.
size32_t RtlTotals::merge(ARowBuilder &total, const void *partial) const
{
    byte *to = total.row();
    const byte *from = static_cast<const byte *>(partial);
    // Passing the total's field as its own source makes `gather` add the counts of both sides,
    // where `add` would count one more row.
    for (const Gathered &one : std::span(gathered).first(partial ? gathered.size() : 0))
        gather({one.total, one.total, one.way, true, nullptr, 0, 0}, to + totals.offsetOf(to, *one.total),
               one.total->type, from + totals.offsetOf(from, *one.total));
    // Without a partial total, `complete` is asking for the quotients now, so they must not be put
    // off again.
    if (!partial || !isDividedLater(total, *this))
        divide(to);
    return totals.getRecordSize(to);
}

/// Divides the exact sums each time, so that nothing is rounded twice. 0 divided by 0 is 0.
void RtlTotals::divide(byte *total) const
{
    const auto placeOf = [&](const RtlField &part) { return total + totals.offsetOf(total, part); };
    const auto valueOf = [&](const RtlField &part) {
        const byte *at = placeOf(part);
        const bool isPlain = rtlIsWhole(part.type) && !part.type.isSigned;
        return isPlain ? double(rtlLoadWhole(part.type, at)) : part.type.getReal(at);
    };
    const auto isExact = [](const RtlField &part) { return part.type.kind != RtlTypeKind::real; };
    for (const Quotient &one : quotients) {
        const RtlFieldType &type = one.total->type;
        byte *at = placeOf(*one.total);
        // Whole numbers and decimals are divided as decimals, because a double would round sums
        // with more than about 15 digits. One real among the three makes this pointless.
        if (isExact(*one.total) && isExact(*one.dividend) && isExact(*one.divisor)) {
            const RtlDecimal divisor = one.divisor->type.getDecimal(placeOf(*one.divisor));
            const RtlDecimal dividend = one.dividend->type.getDecimal(placeOf(*one.dividend));
            if (!rtlStoreNumber(type, at, divisor.digits ? divideExactly(dividend, divisor, type.precision) : divisor))
                failTotal(*one.total, false);
            continue;
        }
        // The parts are only read, so dividing the same total again does no harm. A divisor of 0
        // is never divided by, so it cannot bring an infinity into the total.
        const double divisor = valueOf(*one.divisor), quotient = divisor != 0 ? valueOf(*one.dividend) / divisor : 0.0;
        if (type.kind == RtlTypeKind::real && type.size == sizeof quotient)
            memcpy(at, &quotient, sizeof quotient);
        else if (!rtlStoreNumber(type, at, quotient))
            failTotal(*one.total, false);
    }
}
