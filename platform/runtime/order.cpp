/*
 * Orders, hashes and matches rows by fields named in a text such as "name,-id". The constructor of
 * RtlFieldOrder parses the text into steps, each with the types, offsets and quickest way to
 * compare one field. docompare then runs the quick steps itself and hands over to compareFrom at
 * the first step that needs more. If both sides have the same record, planHeads also chooses
 * leading fields that headOf packs into one 64-bit number. KeptPlans lets a thread take the steps
 * of an order made before, and the stepping classes build on the same parsing to match rows by
 * parts of an index key.
 */
#include "platform/runtime/order.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/keptplans.h"
#include "platform/runtime/scalar.h"

#include <algorithm>
#include <cmath>

namespace {

// One item of an order text: the number of the field in its record, and its direction.
struct OrderField
{
    unsigned field;
    bool descending;
};

/// Removes a leading "-", which means descending.
bool takeSign(std::string_view &name)
{
    const bool descending = name.starts_with('-');
    // The bool serves as a length, so one character is removed or none. Blanks between the sign
    // and the name go next.
    name.remove_prefix(descending);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    return descending;
}

// Null is an empty order, in which all rows are equal. The loop ends at the first empty name, so a
// comma at the end does no harm.
std::vector<OrderField> parseOrder(const RtlRecord &record, const char *fields)
{
    std::string_view rest = fields ? fields : "";
    std::vector<OrderField> order;
    order.reserve(4); // few orders have more
    for (std::string_view name = takeItem(rest, ','); !name.empty(); name = takeItem(rest, ',')) {
        const bool descending = takeSign(name);
        const unsigned field = record.findField(name);
        // Fields that hold rows, such as datasets, have no single value to compare.
        if (field == NotFound || record.typeOf(field).hasRows())
            throwErrorf(RtlErrBadLayout, "Record layout: cannot order by '%s', which is %s \"%s\"",
                        std::string(name).c_str(), field == NotFound ? "no field of" : "not a single value of",
                        record.queryLayout());
        order.push_back({field, descending});
    }
    return order;
}

// Copies the bytes because a field can lie at any offset, also one that is not aligned for T.
template <class T> T load(const byte *at)
{
    T value;
    memcpy(&value, at, sizeof value);
    return value;
}

// Gives -1, 0 or 1 and does not subtract, which could overflow. Callers can therefore negate the
// result.
template <class T> int order(T left, T right) { return left < right ? -1 : left > right; }

} // namespace

// ---- Orders that are known -----------------------------------------------------------------------------------------

constinit thread_local KeptPlans *KeptPlans::learner = nullptr;
// Both pointers belong to one thread and start as null; until they are set, find finds nothing and
// learn keeps nothing.
constinit thread_local const KeptPlans *KeptPlans::known = nullptr;

// Compares addresses, not contents: the same records and the same text pointers have to come back.
// An equal text at another address is not found, and the order is then made anew. The result
// points into the kept list.
const RtlFieldOrder *KeptPlans::find(const Texts &texts)
{
    if (known && texts.leftFields && texts.rightFields)
        for (const Kept &kept : known->orders)
            if (kept.left == &texts.left && kept.right == &texts.right && kept.leftFields == texts.leftFields &&
                kept.rightFields == texts.rightFields)
                return &kept.order;
    return nullptr;
}

void KeptPlans::learn(const Texts &texts, const RtlFieldOrder &order)
{
    // Only records with a format are learned. The kept copy holds references to both formats, so
    // the addresses that find compares stay in use by the same records.
    if (learner && texts.left.queryFormat() && texts.right.queryFormat() && texts.leftFields && texts.rightFields)
        learner->orders.push_back({&texts.left, &texts.right, texts.leftFields, texts.rightFields, order});
}

// ---- Making one ----------------------------------------------------------------------------------------------------

RtlFieldOrder::Way RtlFieldOrder::findWay(const RtlField &left, const RtlField &right)
{
    const RtlFieldType &type = left.type;
    // Without an anchor, a field lies at the same offset in every row. The quick ways need that on
    // both sides.
    const bool isFixed = !left.anchor && !right.anchor, isWhole = rtlIsWhole(type);
    if (type.text != right.type.text) {
        // Covers unsigned numbers of equal size whose bytes are reversed on the left only. The
        // opposite case, and other sizes, become `mixed`.
        const bool isSwapped = type.kind == RtlTypeKind::bigInteger && right.type.kind == RtlTypeKind::integer &&
                               type.size == right.type.size && !type.isSigned && !right.type.isSigned;
        const size32_t size = isFixed && isSwapped ? type.size : 0;
        return size == 2 ? Way::swapped2 : size == 4 ? Way::swapped4 : size == 8 ? Way::swapped8 : Way::mixed;
    }
    const bool isBytewise = type.isByteOrdered();
    // Values of 1, 2, 4 or 8 bytes are compared as one number. Signed integers of two bytes have
    // no way of their own and end as sameType.
    if (isFixed && (isWhole || isBytewise)) // also short texts such as country codes
        switch (type.size) {
        case 1:
            if (isBytewise)
                return Way::byte1;
            break;
        case 2:
            if (isBytewise || !type.isSigned)
                return isBytewise ? Way::big2 : Way::unsigned2;
            break;
        case 4:
            return isBytewise ? Way::big4 : type.isSigned ? Way::signed4 : Way::unsigned4;
        case 8:
            return isBytewise ? Way::big8 : type.isSigned ? Way::signed8 : Way::unsigned8;
        }
    // Also reached by quick types at a varying offset, or with a size such as 3.
    return isBytewise ? Way::bytes : Way::sameType;
}

// Passes the same record and text twice, so the text is parsed once and heads are planned.
RtlFieldOrder::RtlFieldOrder(const RtlRecord &record, const char *fields)
    : RtlFieldOrder(record, fields, record, fields)
{
}

// Pairs the fields by position: the first on the left with the first on the right, and so on.
// Throws if the numbers of fields differ or if a pair cannot be compared.
RtlFieldOrder::RtlFieldOrder(const RtlRecord &left, const char *leftFields, const RtlRecord &right,
                             const char *rightFields)
    : left(left), right(right)
{
    const KeptPlans::Texts texts{left, leftFields, right, rightFields};
    if (const RtlFieldOrder *known = KeptPlans::find(texts)) {
        // The steps point to types inside the records. They can be copied because find has matched
        // these very records by address.
        steps = known->steps;
        numHeadSteps = known->numHeadSteps;
        headsWhole = known->headsWhole;
        return; // the known order keeps the formats alive
    }
    // Holds on to the formats because the steps keep pointers to field types.
    leftFormat.set(left.queryFormat());
    rightFormat.set(right.queryFormat());
    const std::vector<OrderField> leftOrder = parseOrder(left, leftFields);
    // The usual case; each run makes its own order.
    const bool isOneOrder = &left == &right && leftFields == rightFields;
    const std::vector<OrderField> rightOrder = isOneOrder ? leftOrder : parseOrder(right, rightFields);
    if (leftOrder.size() != rightOrder.size())
        throwErrorf(RtlErrBadLayout,
                    "Record layout: the left and right inputs are ordered by different numbers of fields near '%s'",
                    rightFields);
    steps.reserve(leftOrder.size());
    for (size_t i = 0; i < leftOrder.size(); i++) {
        Step step{};
        // The direction comes from the left list; a sign in the right list has no effect.
        step.descending = leftOrder[i].descending;
        step.leftField = leftOrder[i].field;
        step.rightField = rightOrder[i].field;
        const RtlField &l = left.queryField(step.leftField), &r = right.queryField(step.rightField);
        step.leftType = &l.type;
        step.rightType = &r.type;
        step.leftFixed = !l.anchor;
        step.rightFixed = !r.anchor;
        step.leftOffset = l.delta;
        step.rightOffset = r.delta;
        step.size = l.type.size;

        // Numbers compare with numbers of any type. Other types need the same text or at least the
        // same kind, such as two strings of different lengths, but sets need the same text.
        bool comparable = (l.type.isNumber() && r.type.isNumber()) || l.type.text == r.type.text ||
                          (l.type.kind == r.type.kind && l.type.kind != RtlTypeKind::set);
        if (!comparable)
            throwErrorf(RtlErrBadLayout, "Record layout: fields of different types cannot be compared near '%s'",
                        r.name.c_str());
        step.way = findWay(l, r);
        steps.push_back(step);
    }
    // headOf reads rows with the left fields only, so heads make sense only where both sides have
    // the same record.
    if (&left == &right)
        planHeads();
    // Comes last, so that the kept copy has its steps and heads complete.
    KeptPlans::learn(texts, *this);
}

// ---- Heads ---------------------------------------------------------------------------------------------------------

static bool isShortDecimal(const RtlFieldType &type) { return type.kind == RtlTypeKind::decimal && type.size <= 8; }

// Returns a number whose order is that of the reals. It uses as many of the lowest bits as the type has.
static uint64_t orderOfReal(const RtlFieldType &type, const byte *value)
{
    const double real = rtlLoadReal(type, value);
    // Both zeros get the bits 0, so that -0 and 0 give the same number.
    const uint64_t sign = rtlSignBit(type.size), bits = real != 0 ? rtlLoadLittle(value, type.size) : 0;
    // Negative numbers are inverted, as their bits grow with their distance from zero: -2 thus
    // comes before -1. The others get the sign bit set and so come after all negative ones. NaN
    // comes first.
    return std::isnan(real) ? 0 : bits & sign ? ~bits : bits | sign;
}
static uint64_t orderOfDecimal(const RtlFieldType &type, const byte *value)
{
    if (!type.isSigned)
        return rtlLoadBig(value, type.size);
    // Moves zero up so that negative values stay above 0: with two bytes, zero is 4096, -5 becomes
    // 4091 and 5 becomes 4101.
    const uint64_t zero = 1ULL << (8 * type.size - 4);
    return zero + uint64_t(rtlLoadPacked(value, type.size));
}

// Returns the first bytes of a value as a number, so that larger numbers belong to later values. If the value has less
// than eight bytes, the others are zero.
static uint64_t beginningOf(const RtlFieldType &type, const byte *value)
{
    uint64_t bits = 0;
    // The shift moves the value to the top of the 64 bits. It needs a size of at most 8, which
    // planHeads ensures for decimals.
    if (type.kind == RtlTypeKind::real)
        return orderOfReal(type, value) << (64 - 8 * type.size);
    if (type.kind == RtlTypeKind::decimal)
        return orderOfDecimal(type, value) << (64 - 8 * type.size);
    // Flipping the sign bit puts negative numbers first: in one byte, -1 changes from 0xFF to
    // 0x7F, and 1 from 0x01 to 0x81.
    if (type.kind == RtlTypeKind::integer)
        return (rtlLoadLittle(value, type.size) ^ (type.isSigned ? rtlSignBit(type.size) : 0)) << (64 - 8 * type.size);
    if (type.size) {
        memcpy(&bits, value, std::min<size32_t>(type.size, 8));
    } else {
        // Short texts are filled up with blanks, so "ab" and "ab " begin alike. The copy below
        // skips the header before the characters.
        memset(&bits, type.isText() ? ' ' : 0, 8);
        memcpy(&bits, value + type.headerSize, std::min<size32_t>(type.valueSize(value) - type.headerSize, 8));
    }
    // Makes the first byte the highest one, so that comparing the numbers compares the bytes in
    // their order.
    return __builtin_bswap64(bits);
}

// Counts the leading steps that go into a head. It stops once eight bytes are taken, or at a type
// whose beginning cannot be ordered as a number; in the second case headsWhole is not set here.
void RtlFieldOrder::planHeads()
{
    size32_t taken = 0;
    for (const Step &step : steps) {
        const RtlFieldType &type = *step.leftType;
        const bool isText = type.isText() || type.kind == RtlTypeKind::data;
        const bool isNumber =
            type.kind == RtlTypeKind::integer || type.kind == RtlTypeKind::real || isShortDecimal(type);
        if (taken >= 8 || !(isText || type.isByteOrdered() || isNumber))
            return;
        ++numHeadSteps;
        // A field of varying size counts as 9, more than a head can hold. It is thus the last one
        // in the head, and the head is not whole.
        taken += type.size ? type.size : 9;
    }
    // Two fields of four bytes fill the head exactly, so it holds them in full. With four and
    // eight bytes, both steps take part, but the second is cut off.
    headsWhole = taken <= 8;
}

// Packs the leading fields from the highest bit down, so that comparing two heads as unsigned
// numbers follows the order of these fields.
uint64_t RtlFieldOrder::headOf(const void *row) const
{
    uint64_t head = 0;
    unsigned room = 64;
    for (unsigned i = 0; i < numHeadSteps; i++) {
        const Step &step = steps[i];
        const byte *value = static_cast<const byte *>(row);
        value += step.leftFixed ? step.leftOffset : left.offsetOf(row, step.leftField);
        uint64_t beginning = beginningOf(*step.leftType, value);
        // A field gets its own size or what is left, and one of varying size gets all that is
        // left. `room` is not 0 here, because planHeads stops after eight bytes, so the shift
        // below stays under 64.
        const unsigned bits = step.size ? std::min(8 * step.size, room) : room;
        // Inverting turns the order round. The surplus low bits that this sets are shifted out
        // below.
        if (step.descending)
            beginning = ~beginning;
        room -= bits;
        // For two unsigned4 fields with 1 and 2, the first adds 1 << 32 and the second adds 2, so
        // the head is 0x100000002.
        head |= beginning >> (64 - bits) << room;
    }
    return head;
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

/// Most keys are whole numbers, so these are compared without a call.
int RtlFieldOrder::docompare(const void *l, const void *r, unsigned numFields) const
{
    // numFields limits the comparison to the leading fields; 0 makes all rows equal.
    for (const Step *step = steps.data(), *const end = step + steps.size(); step != end && numFields;
         ++step, --numFields) {
        // These addresses are used only by the ways below that findWay gives to fields at fixed
        // offsets on both sides.
        const byte *const leftAt = static_cast<const byte *>(l) + step->leftOffset;
        const byte *const rightAt = static_cast<const byte *>(r) + step->rightOffset;
        int difference;
        switch (step->way) {
        case Way::byte1:
            difference = order(*leftAt, *rightAt);
            break;
        case Way::unsigned2:
            difference = order(load<uint16_t>(leftAt), load<uint16_t>(rightAt));
            break;
        case Way::unsigned4:
            difference = order(load<uint32_t>(leftAt), load<uint32_t>(rightAt));
            break;
        case Way::unsigned8:
            difference = order(load<uint64_t>(leftAt), load<uint64_t>(rightAt));
            break;
        case Way::signed4:
            difference = order(load<int32_t>(leftAt), load<int32_t>(rightAt));
            break;
        case Way::signed8:
            difference = order(load<int64_t>(leftAt), load<int64_t>(rightAt));
            break;
        // The bytes are stored with the highest first, so they are swapped before they are
        // compared as numbers.
        case Way::big2:
            difference = order(__builtin_bswap16(load<uint16_t>(leftAt)), __builtin_bswap16(load<uint16_t>(rightAt)));
            break;
        case Way::big4:
            difference = order(__builtin_bswap32(load<uint32_t>(leftAt)), __builtin_bswap32(load<uint32_t>(rightAt)));
            break;
        case Way::big8:
            difference = order(__builtin_bswap64(load<uint64_t>(leftAt)), __builtin_bswap64(load<uint64_t>(rightAt)));
            break;
        // Only the left value has its highest byte first; the right one is loaded as it is.
        case Way::swapped2:
            difference = order(__builtin_bswap16(load<uint16_t>(leftAt)), load<uint16_t>(rightAt));
            break;
        case Way::swapped4:
            difference = order(__builtin_bswap32(load<uint32_t>(leftAt)), load<uint32_t>(rightAt));
            break;
        case Way::swapped8:
            difference = order(__builtin_bswap64(load<uint64_t>(leftAt)), load<uint64_t>(rightAt));
            break;
        default:
            // compareFrom finishes this step and all that follow, so control does not come back to
            // the loop.
            return compareFrom(step, static_cast<const byte *>(l), static_cast<const byte *>(r), numFields);
        }
        if (difference)
            return step->descending ? -difference : difference;
    }
    return 0;
}

/// Compares from the first field on that is not a whole number at a fixed offset.
[[gnu::noinline]] int RtlFieldOrder::compareFrom(const Step *step, const byte *leftRow, const byte *rightRow,
                                                 unsigned numFields) const
{
    for (const Step *const end = steps.data() + steps.size(); step != end && numFields; ++step, --numFields) {
        // Fields behind one of varying size have to be located in each row.
        const byte *l = leftRow + (step->leftFixed ? step->leftOffset : left.offsetOf(leftRow, step->leftField));
        const byte *r = rightRow + (step->rightFixed ? step->rightOffset : right.offsetOf(rightRow, step->rightField));
        // Relies on the order of the Way values: from swapped2 on, the two types differ and both
        // are needed. Before it, the left type describes both values.
        const int difference = step->way == Way::bytes ? memcmp(l, r, step->size)
                               : step->way >= Way::swapped2
                                   ? RtlFieldType::compare(*step->leftType, l, *step->rightType, r)
                                   : step->leftType->compare(l, r);
        // Looks only at the sign, since memcmp may return any number.
        if (difference)
            return (difference < 0) != step->descending ? -1 : 1;
    }
    return 0;
}

bool RtlFieldOrder::isBytewise() const
{
    // True if both sides have the same types and the order of each field is that of its bytes.
    // Directions are not looked at, and an order without fields passes.
    return std::all_of(steps.begin(), steps.end(),
                       [](const Step &step) { return step.way < Way::swapped2 && step.leftType->isByteOrdered(); });
}

// Tells whether rows of another record can be used as left rows: each field of the order needs one
// with the same anchor, offset and type there.
bool RtlFieldOrder::fits(const RtlRecord &leftRows) const
{
    return std::all_of(steps.begin(), steps.end(), [&](const Step &step) {
        const RtlField &wanted = left.queryField(step.leftField);
        const unsigned named = leftRows.findField(wanted.name);
        for (unsigned i = 0; i < leftRows.countFields(); ++i)
            if (const RtlField &field = leftRows.queryField(i); // in its place, it may have another name
                field.anchor == wanted.anchor && field.delta == wanted.delta && field.type.text == wanted.type.text)
                return named == i || named == NotFound;
        return false;
    });
}

// Hashes the left fields in order, each starting from the hash so far. The high half is folded
// into the low one, so that the 32 bits returned depend on both.
unsigned RtlFieldOrder::hash(const void *row) const
{
    hash64_t h = 0;
    for (const Step &step : steps) {
        const byte *value = static_cast<const byte *>(row);
        value += step.leftFixed ? step.leftOffset : left.offsetOf(row, step.leftField);
        h = step.leftType->hash(value, h);
    }
    return unsigned(h ^ (h >> 32));
}

// Splits pairs into two order texts: "a=b,-c" gives "a,-c," on the left and "b,-c," on the right.
// A field without a partner stands for both sides.
RtlFieldPairs::RtlFieldPairs(std::string_view pairs)
{
    for (std::string_view pair = takeItem(pairs, ','); !pair.empty(); pair = takeItem(pairs, ',')) {
        std::string_view first = takeItem(pair, '='), second = takeItem(pair, '=');
        // Applies to both lists, as the inputs have to be in the same order.
        const char *const sign = takeSign(first) ? "-" : "";
        takeSign(second);
        left.append(sign).append(first).append(",");
        right.append(sign).append(second.empty() ? first : second).append(",");
    }
}

RtlSteppingMeta::RtlSteppingMeta(const RtlRecord &record, const char *names) : order(record, names)
{
    // Parses the names again, as the offsets and sizes are needed here besides the order itself.
    for (const OrderField &wanted : parseOrder(record, names)) {
        const RtlField &field = record.queryField(wanted.field);
        if (field.anchor || !field.type.size || wanted.descending)
            throwErrorf(RtlErrBadLayout,
                        "Record layout: rows can only be matched by ascending fields of fixed size, before those of "
                        "variable size, but not by '%s'",
                        field.name.c_str());
        fields.push_back({field.delta, field.type.size});
    }
}

void RtlSteppingMeta::checkKeys() const
{
    bool areSideBySide = true;
    // Each field has to begin where the one before ends: four bytes at offset 0 need the next
    // field at 4. Only then do the leading fields form one run of bytes.
    for (size_t i = 1; i < fields.size(); i++)
        areSideBySide &= fields[i - 1].offset + fields[i - 1].size == fields[i].offset;
    if (!areSideBySide || !order.isBytewise())
        throwError(
            MSGAUD_user, RtlErrBadLayout,
            "The fields to match by have to be next to each other in the index, with numbers as bigint or bigunsigned");
}

// Matches kept rows to index keys whose fields may lie elsewhere or have another byte order. Each
// name has to be a field of both records.
RtlKeptStepping::RtlKeptStepping(const RtlRecord &key, const RtlRecord &kept, const char *names)
    : RtlSteppingMeta(kept, names)
{
    for (const OrderField &wanted : parseOrder(kept, names)) {
        const RtlField &field = kept.queryField(wanted.field), &source = key.queryField(key.findField(field.name));
        const bool isSame = field.type.text == source.type.text;
        // If the types differ, only integers of the same size and sign pass, so that writeKey can
        // convert them without loss.
        if (!isSame && !(rtlIsInteger(field.type) && rtlIsInteger(source.type) && field.type.size == source.type.size &&
                         field.type.isSigned == source.type.isSigned))
            throwErrorf(RtlErrBadLayout, "Rows are matched by '%s', so its type has to stay %s: it cannot be %s",
                        field.name.c_str(), source.type.queryText(), field.type.queryText());
        // One field with another type or offset is enough to clear this.
        asInKeys &= isSame && field.delta == source.delta;
        pairs.push_back({field, source});
    }
}

// Writes the first numFields fields of a row at their places in the key, and returns where the
// last one ends, or 0 for none. With fields of 4 and 8 bytes at offsets 0 and 4, one field gives 4
// and two give 12. numFields must not exceed the number of pairs.
size32_t RtlKeptStepping::writeKey(byte *key, const void *row, unsigned numFields) const
{
    size32_t size = 0;
    for (unsigned i = 0; i < numFields; i++) {
        const auto &[kept, stored] = pairs[i];
        const byte *value = static_cast<const byte *>(row) + kept.delta;
        // Values of the same kind have the same bytes here, as the constructor has checked.
        // Otherwise the integer is loaded and stored again in the form of the key.
        if (kept.type.kind == stored.type.kind)
            memcpy(key + stored.delta, value, stored.type.size);
        else
            rtlStoreNumber(stored.type, key + stored.delta, rtlLoadInteger(kept.type, value));
        size = stored.delta + stored.type.size;
    }
    return size;
}
