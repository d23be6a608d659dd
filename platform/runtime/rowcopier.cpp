/*
 * Makes rows of one format from the fields of one or two others, matched by name. A plan is worked
 * out once per set of formats and then used for many rows. It has three ways to write:
 * `RtlRowCopier` puts byte ranges over a prepared image if the output has a fixed size, `join`
 * lines up values whose bytes need little change, and the row writer does the rest, including
 * conversions. The first two are tried when the plan is made, and `copy` merely follows the
 * result.
 */
#include "platform/runtime/rowcopier.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/keptplans.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/scalar.h"

#include <algorithm>

// ---- Copies --------------------------------------------------------------------------------------------------------

static bool isUnsigned(const RtlFieldType &type) { return rtlIsInteger(type) && !type.isSigned; }

/// Returns true if both types differ only in the byte order, and in how they store the sign.
static bool isOtherOrder(const RtlFieldType &to, const RtlFieldType &from)
{
    const bool areIntegers = rtlIsInteger(to) && rtlIsInteger(from) && to.kind != from.kind;
    return areIntegers && to.size == from.size && to.isSigned == from.isSigned;
}

/// Returns the bit that has to be inverted after the bytes were reversed. Index keys store the sign inverted, so that
/// negative numbers come first.
static uint64_t signToFlip(const RtlFieldType &to)
{
    if (!to.isSigned || !rtlIsWhole(to))
        return 0;
    // `copySwapped` stores the lowest byte first, so 0x80 reaches the first byte of a big-endian
    // number, which holds its sign. In the other direction, the sign is the top bit of the number.
    return to.kind == RtlTypeKind::bigInteger ? 0x80 : rtlSignBit(to.size);
}

// Reading in one byte order and storing in the other reverses the bytes. The signed 4-byte number
// 5 is stored as 05 00 00 00, is loaded as 0x05000000, becomes 0x05000080 and is written as 80 00
// 00 05. The number -1 becomes 7F FF FF FF, which sorts before it.
static void copySwapped(byte *to, const byte *from, size32_t size, uint64_t flipped)
{
    rtlStoreLittle(to, size, rtlLoadBig(from, size) ^ flipped);
}

/// Returns the offset that the bytes of a value have in a wider type, whose other bytes are zero. Returns NotFound if
/// the types store values differently.
static size32_t placeWithin(const RtlFieldType &to, const RtlFieldType &from)
{
    // Equal types of fixed size need no change. Datasets are excluded, because copying their bytes
    // would duplicate a pointer to rows without a new reference.
    if (to.text == from.text && from.size && from.kind != RtlTypeKind::dataset)
        return 0;
    if (to.size < from.size)
        return NotFound;
    // A big-endian number has its low bytes at the end, so 2 bytes go to offset 2 of 4; a
    // little-endian one has them at offset 0. Signed numbers are not widened here, because zero
    // bytes would be wrong for negative ones.
    if (isUnsigned(to) && isUnsigned(from))
        return to.kind == RtlTypeKind::bigInteger ? to.size - from.size : 0;
    if (isOtherOrder(to, from))
        return 0;
    const bool isDecimal = to.kind == RtlTypeKind::decimal && from.kind == RtlTypeKind::decimal;
    // With the same precision, the last digits line up at the end and the added bytes are leading
    // zeros: 3 bytes within 5 start at offset 2.
    if (isDecimal && to.isSigned == from.isSigned && to.digits >= from.digits && to.precision == from.precision)
        return to.size - from.size;
    return NotFound;
}

bool RtlRowCopier::add(const RtlField &to, unsigned row, const RtlRecord &from, unsigned field)
{
    const RtlField &source = from.queryField(field);
    const size32_t within = placeWithin(to.type, source.type), size = source.type.size;
    if (within == NotFound)
        return false;
    // A narrower value covers only part of its field, and the rest has to be zero.
    memset(image.data() + to.delta, 0, to.type.size);
    const bool isFixed = !source.anchor, isSwapped = to.type.kind != source.type.kind;
    const size32_t at = isFixed ? source.delta : 0, target = to.delta + within;
    // Extends the last copy if both ranges continue it directly. For example, 4 bytes from 0 to 10
    // and 8 bytes from 4 to 14 become one copy of 12 bytes. Fields without a fixed offset stay
    // separate, because their place is known only once there is a row.
    if (Copy *last = copies.empty() ? nullptr : &copies.back();
        last && last->row == row && last->isFixed && isFixed && !last->isSwapped && !isSwapped &&
        last->at + last->size == at && last->to + last->size == target)
        last->size += size;
    else
        copies.push_back({from, row, field, isFixed, isSwapped, at, target, size, signToFlip(to.type)});
    return true;
}

size32_t RtlRowCopier::write(ARowBuilder &out, const void *const *rows) const
{
    const auto size = size32_t(image.size());
    byte *row = out.need(size, "row");
    // The image must go in first: it supplies the bytes that no copy covers, such as the zeros
    // around widened values.
    memcpy(row, image.data(), size);
    for (const Copy &copy : copies) {
        const byte *from = static_cast<const byte *>(rows[copy.row]);
        if (!from)
            from = copy.from.queryDefaultRow();
        from += copy.isFixed ? copy.at : copy.from.offsetOf(from, copy.field);
        if (copy.isSwapped)
            copySwapped(row + copy.to, from, copy.size, copy.flipped);
        else
            memcpy(row + copy.to, from, copy.size);
    }
    return size;
}

// ---- Fields by their names -----------------------------------------------------------------------------------------

static constexpr size_t mostJoined = 16; // with more sources than this, the row writer makes the row

// With a learner, a plan is stored for later but not used by this object. `plan` is set here only
// if the known plans have one for the same three formats; otherwise `find` has to make it. Formats
// are compared by address, and the links in a stored entry keep those addresses from being reused.
RtlFieldSources::RtlFieldSources(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second)
{
    if (KeptPlans *learner = KeptPlans::learner)
        learner->sources.push_back({Linked<IOutputMetaData>(output), Linked<IOutputMetaData>(first),
                                    Linked<IOutputMetaData>(second), Plan(output, first, second)});
    if (const KeptPlans *known = KeptPlans::known)
        for (const KeptPlans::Sources &kept : known->sources)
            if (kept.output.get() == output && kept.first.get() == first && kept.second.get() == second)
                plan = &kept.plan;
}

void RtlFieldSources::find(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second)
{
    own = std::make_unique<Plan>(output, first, second);
    plan = own.get();
}

size32_t RtlFieldSources::Plan::copy(ARowBuilder &out, const void *const *given, bool) const
{
    if (canJoin)
        return join(out, given);
    if (!copier.isEmpty())
        return copier.write(out, given);
    // Both entries of `given` are read, even if there is no second format. The first record then
    // fills the place of the second, which no source refers to.
    const RtlDynRow rows[] = {RtlDynRow(*records[0], given[0]),
                              RtlDynRow(records[1] ? *records[1] : *records[0], given[1])};
    RtlRowWriter writer(out, *output->queryTypeInfo());
    for (const Source &source : sources) {
        // A field without a source can have a `row` past the last format, so `defaulted` must be
        // tested before `given` is read. Its span is empty but stands for one output field, hence
        // the `max`.
        if (source.how == How::defaulted || !given[source.row])
            for (unsigned i = 0; i < std::max(source.span.count, 1u); ++i)
                writer.skip();
        else if (source.how == How::asIs)
            writer.putSpan(rows[source.row], source.span);
        else
            writer.putField(rows[source.row].queryRecord().typeOf(source.field),
                            rows[source.row].queryField(source.field));
    }
    return writer.finish();
}

/// Finds all values first, so that the row gets the right size at once. If a row is missing, its fields get their
/// defaults.
size32_t RtlFieldSources::Plan::join(ARowBuilder &out, const void *const *rows) const
{
    struct Value
    {
        const byte *begin;
        size32_t length;
    } values[mostJoined], *value = values;
    // Has 64 bits so that the sum cannot wrap before it is compared with the limit.
    uint64_t size = 0;
    for (const Source &source : sources) {
        const RtlRecord &record = *records[source.row];
        const bool isThere = rows[source.row];
        const void *row = isThere ? rows[source.row] : record.queryDefaultRow();
        const size32_t offset = record.offsetOf(row, source.span.begin);
        const byte *begin = static_cast<const byte *>(row) + offset;
        // An unpadded value is written with its length in front. If `getText` gives 3 bytes,
        // `size` grows by 7: 4 for the length and 3 for the text.
        if (source.how == How::unpadded) {
            *value = {begin, isThere ? size32_t(record.typeOf(source.field).getText(begin).size()) : 0};
            size += sizeof(uint32_t);
        } else {
            *value = {begin, record.offsetOf(row, source.span.end) - offset};
        }
        size += value++->length;
    }
    if (size > NotFound)
        rtlThrowFieldOverflow(NotFound, 0, "row");
    byte *at = out.need(size32_t(size), "row");
    // The second pass must visit the sources in the same order, since values belong to them by
    // position only.
    value = values;
    for (const Source &source : sources) {
        const auto [begin, length] = *value++;
        if (source.how == How::unpadded) {
            memcpy(at, &length, sizeof(length));
            at += sizeof(length);
        }
        if (source.how == How::swapped)
            copySwapped(at, begin, length, source.flipped);
        else
            memcpy(at, begin, length);
        at += length;
    }
    return size32_t(size);
}

RtlFieldSources::How RtlFieldSources::howToWrite(const RtlFieldType &to, const RtlFieldType &from)
{
    // Unlike in `placeWithin`, the type may have a variable size, because spans are measured in
    // the actual row. Datasets go on to `converted` and thus to the row writer.
    if (to.text == from.text && from.kind != RtlTypeKind::dataset)
        return How::asIs;
    if (isOtherOrder(to, from))
        return How::swapped;
    const bool isText = from.isText() || from.kind == RtlTypeKind::data;
    return isText && to.kind == from.kind && !to.size ? How::unpadded : How::converted;
}

void RtlFieldSources::check(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second)
{
    for (const RtlField &field : output->queryTypeInfo()->queryFields())
        checkField(field, first, second);
}

// The first format that has the name decides, just as in the plan. If the type there does not fit,
// a suitable field in the second format does not help.
void RtlFieldSources::checkField(const RtlField &field, IOutputMetaData *first, IOutputMetaData *second)
{
    std::string searched;
    for (IOutputMetaData *format : {first, second}) {
        if (!format)
            continue;
        const RtlRecord &record = *format->queryTypeInfo();
        const unsigned found = record.findField(field.name);
        if (found != NotFound && record.typeOf(found).hasRows() != field.type.hasRows())
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "Field \"%s\" of type %s cannot be copied from a field of type %s", field.name.c_str(),
                        field.type.text.c_str(), record.typeOf(found).text.c_str());
        if (found != NotFound)
            return;
        searched += (searched.empty() ? "\"" : " or \"") + std::string(format->queryTypeInfo()->queryLayout()) + '"';
    }
    throwErrorf(MSGAUD_user, RtlErrBadLayout, "Field \"%s\" cannot be copied, because there is no such field in %s",
                field.name.c_str(), searched.c_str());
}

// `first` must not be null, while `second` may be.
RtlFieldSources::Plan::Plan(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second)
    : output(output), records{first->queryTypeInfo(), second ? second->queryTypeInfo() : nullptr}
{
    const RtlRecord &record = *output->queryTypeInfo();
    sources.reserve(record.countFields());
    for (unsigned i = 0; i < record.countFields(); ++i) {
        Source source{How::defaulted, 0, NotFound, {}, signToFlip(record.typeOf(i))};
        // If both formats have the name, the first one wins. If neither has it, `field` stays
        // NotFound and the output gets its default.
        for (; source.row < 2 && records[source.row]; ++source.row)
            if ((source.field = records[source.row]->findField(record.nameOf(i))) != NotFound)
                break;
        if (source.field != NotFound) {
            const RtlRecord &from = *records[source.row];
            source.how = howToWrite(record.typeOf(i), from.typeOf(source.field));
            Source *last = sources.empty() ? nullptr : &sources.back();
            // Fields that are neighbours in the output and in the same source share one span, so
            // three in a row give one source with a count of 3. `continue` keeps the later ones
            // from being added again.
            if (source.how == How::asIs && last && last->how == How::asIs && last->row == source.row &&
                last->field + last->span.count == source.field) {
                last->span = from.spanOf(last->field, last->span.count + 1);
                continue;
            }
            source.span = from.spanOf(source.field, 1);
        }
        sources.push_back(source);
    }
    if (record.getFixedSize())
        findCopies(record);
    // Has to follow `findCopies`, because a filled copier rules out joining. The comparison
    // depends on the order of `How`: `join` looks up a record for each source, so `defaulted` must
    // not come before `converted`.
    canJoin =
        copier.isEmpty() && sources.size() <= mostJoined &&
        std::all_of(sources.begin(), sources.end(), [](const Source &source) { return source.how < How::converted; });
}

void RtlFieldSources::Plan::findCopies(const RtlRecord &record)
{
    // Filled locally, so that one field that cannot be copied leaves `copier` empty and not half
    // filled.
    RtlRowCopier found(record);
    unsigned field = 0;
    for (const Source &source : sources)
        for (unsigned i = 0; i < std::max(source.span.count, 1u); ++i, ++field)
            if (source.how != How::defaulted &&
                !found.add(record.queryField(field), source.row, *records[source.row], source.field + i))
                return;
    copier = std::move(found);
}
