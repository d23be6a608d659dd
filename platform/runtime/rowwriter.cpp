/*
 * Fills the fields of an output row in order, from single values, from fields of another row or
 * from defaults, and converts values where types differ. A value is written in two steps: `next`
 * gives the type of the current field, then `place` claims its bytes, moves on and lets `makeRoom`
 * grow the row if needed. After `place`, the field just written is therefore `field[-1]`. Whole
 * rows are copied if their layouts are equal and otherwise converted field by field, which calls
 * itself for child rows through `putChildren`. Sets of child rows are linked, not copied, where
 * their types allow it.
 */
#include "platform/runtime/rowwriter.h"
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include "platform/runtime/childrows.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/recordmeta.h"
#include "platform/runtime/scalar.h"

#include <cmath>

// Does not move on, so it may be called again for the same field. `putNumber` relies on this when
// it passes a text on to `put`.
inline const RtlFieldType &RtlRowWriter::next()
{
    if (field == end)
        throwError(RtlErrFieldOverflow, "A row was given more values than it has fields");
    return field->type;
}

// Makes room for the next field, and for all later fields with their least sizes.
inline byte *RtlRowWriter::place(size32_t length)
{
    const RtlField &current = *field++;
    // Example: an 8-byte number is followed by a text with a 4-byte header and a 4-byte number, so
    // `later` is 8 and 16 bytes are required. A text of two bytes then needs 8 + 6 + 4 = 18, and
    // the row grows again. The last number needs no more room.
    const uint64_t required = uint64_t(offset) + length + current.later;
    if (required > ensured)
        makeRoom(required, current);
    // Asked for after `makeRoom`, as the row may be elsewhere once it has grown.
    byte *at = out.row() + offset;
    offset += length;
    return at;
}

// Each thread has its own announcement. As it is initialised at compile time, reading it needs no
// check whether it was set up.
constinit thread_local RtlFirstRow rtlFirstRow;

/// Returns null if it is not known, as for builders that only have an allocator for child rows.
static const RtlRecord *findFormat(const ARowBuilder &out, const RtlFirstRow &announced)
{
    // An announcement counts only for the builder it names. Other builders are asked for their own
    // format.
    if (announced.builder == &out)
        return announced.format->queryTypeInfo();
    IEngineRowAllocator *own = dynamic_cast<const RtlDynamicRowBuilder *>(&out) ? out.queryAllocator() : nullptr;
    IOutputMetaData *format = own ? own->queryOutputMeta() : nullptr;
    return format ? format->queryTypeInfo() : nullptr;
}

[[gnu::noinline]] static void checkFirstRow(const ARowBuilder &out, const RtlRecord &written)
{
    // Taking the announcement also clears it, so later rows are written without this check.
    const RtlRecord *wanted = findFormat(out, std::exchange(rtlFirstRow, {}));
    // An unknown format is accepted, and the same record needs no comparison. With equal numbers
    // of fields, a match of the beginning is a match of the whole row.
    if (wanted && wanted != &written && queryRecordMeta(written).isStrict() &&
        (written.countFields() != wanted->countFields() || !rtlBeginsWith(*wanted, written)))
        throwErrorf(MSGAUD_user, RtlErrLayoutMismatch,
                    "The rows have to be \"%s\", but the code of the helper writes \"%s\"", wanted->queryLayout(),
                    written.queryLayout());
}

void RtlRowWriter::makeRoom(uint64_t required, const RtlField &current)
{
    if (required > NotFound)
        rtlThrowFieldOverflow(NotFound, 0, current.name.c_str());
    out.row(); // makes a row without a given size, as the size is not known yet
    if (__builtin_expect(rtlFirstRow.isAnnounced, 0))
        checkFirstRow(out, record);
    out.need(size32_t(required), current.name.c_str());
    // The builder may have more room than was asked for. Remembering that saves calls for the
    // following fields.
    ensured = std::max(size32_t(required), out.queryRoom());
}

byte *RtlRowWriter::placeBlock(size32_t header, size32_t length)
{
    // Tested by subtraction, as `header + length` could wrap round. `field` still is the current
    // one here, because `place` has not moved on yet.
    if (length > NotFound - header)
        rtlThrowFieldOverflow(NotFound, 0, field->name.c_str());
    byte *at = place(header + length);
    // The length takes the last four bytes of the header. A set has a header of 5 bytes: its flag
    // at 0, the length at 1 to 4 and the elements from 5.
    memcpy(at + header - 4, &length, 4);
    return at;
}

static std::string textOf(const RtlInteger &number)
{
    StringBuffer text;
    // Numbers that are not negative are written unsigned, so those above the range of `int64_t`
    // keep their value.
    return (number.negative ? text.append(int64_t(number.bits())) : text.append(number.magnitude)).text();
}
static std::string textOf(double number)
{
    StringBuffer text;
    return text.append(number).text();
}
static std::string textOf(const RtlDecimal &number)
{
    StringBuffer text;
    return number.appendText(text).text();
}

void rtlFailText(const char *field, const RtlFieldType &type, std::string_view text)
{
    constexpr size_t mostShown = 100;
    const char *wanted = type.kind == RtlTypeKind::data ? "hexadecimal text" : type.queryText();
    // The text need not end with a zero byte, so its length is passed along, cut to the first 100
    // bytes.
    throwErrorf(MSGAUD_user, errorBadText, "Field \"%s\": \"%.*s\" is not a valid %s", field,
                int(std::min(text.size(), mostShown)), text.data(), wanted);
}

// This is a function of its own so that the common case needs few registers.
template <class N> [[noreturn, gnu::noinline, gnu::cold]] static void failNumber(const RtlField &field, const N &value)
{
    throwErrorf(MSGAUD_user, RtlErrNumberRange, "Field '%s' of type %s cannot hold %s", field.name.c_str(),
                field.type.queryText(), textOf(value).c_str());
}

/// Returns whether the field has no room for digits after the point. Other real numbers are rounded, as always.
static bool losesDigits(const RtlFieldType &, const RtlInteger &) { return false; }
static bool losesDigits(const RtlFieldType &type, double value)
{
    // 2.5 loses its fraction in an integer field, but 3.0 does not.
    return rtlIsInteger(type) && value != std::trunc(value);
}
static bool losesDigits(const RtlFieldType &type, const RtlDecimal &value)
{
    const unsigned kept = type.kind == RtlTypeKind::real ? value.scale : type.precision;
    // Zeros at the end are no loss. With two digits kept, 1.230 is 1230 with scale 3, and 1230 %
    // 10 is 0; 1.234 leaves 4 and counts as a loss. The first test also keeps the subtraction from
    // going below zero.
    return value.scale > kept && value.digits % rtlPowerOf10(value.scale - kept) != 0;
}

/// Writes a number of any type into any field.
template <class N> [[gnu::noinline]] RtlRowWriter &RtlRowWriter::putNumber(const N &value)
{
    const RtlFieldType &type = next();
    // A field that is not a number gets the number as text, and `put` decides whether it can take
    // that.
    if (!type.isNumber())
        return put(textOf(value));
    // A number out of range always fails, but lost digits only do so for a strict layout.
    // Otherwise the stored value stays as it is.
    if (!rtlStoreNumber(type, place(type.size), value) ||
        (losesDigits(type, value) && queryRecordMeta(record).isStrict()))
        failNumber(field[-1], value);
    return *this;
}

RtlRowWriter &RtlRowWriter::putNegative(int64_t value) { return putNumber(RtlInteger::of(value)); }

/// Also handles the first value of a row, and values that do not fit or have to be converted.
void RtlRowWriter::putAnyUInt(uint64_t value)
{
    const RtlFieldType &type = next();
    if (!rtlIsInteger(type))
        putNumber(RtlInteger::of(value));
    else if (!rtlStoreWhole(type, place(type.size), value))
        failNumber(field[-1], RtlInteger::of(value));
}
RtlRowWriter &RtlRowWriter::putReal(double value) { return putNumber(value); }
RtlRowWriter &RtlRowWriter::put(const RtlDecimal &value) { return putNumber(value); }

/// Throws if a text is cut, unless only padding is lost.
[[gnu::noinline, gnu::cold]] static void checkCut(const RtlField &field, std::string_view text)
{
    constexpr size_t mostShown = 100;
    const char padding = field.type.isText() ? ' ' : '\0';
    // Looks only at the part beyond the field. With a size of 3, "abc  " passes and "abcd" throws.
    if (text.find_first_not_of(padding, field.type.size) != text.npos)
        throwErrorf(MSGAUD_user, RtlErrFieldOverflow, "Field '%s' holds %u bytes, but '%.*s' has %zu",
                    field.name.c_str(), field.type.size, int(std::min(text.size(), mostShown)), text.data(),
                    text.size());
}

inline RtlRowWriter &RtlRowWriter::putFixed(const RtlFieldType &type, std::string_view text)
{
    if (!rtlStoreFixed(type, place(type.size), text))
        rtlFailText(field[-1].name.c_str(), type, text);
    // Numbers are left out because their text may well be longer than their bytes: "12345" fits a
    // 4-byte integer. Builders that do not ask for whole texts get the cut text without an error.
    if (text.size() > type.size && !type.isNumber() && out.needsWholeTexts())
        checkCut(field[-1], text);
    return *this;
}

RtlRowWriter &RtlRowWriter::put(std::string_view text)
{
    const RtlFieldType &type = next();
    // Includes numbers, which are read from the text. Datasets have a size too, but are excluded
    // here and rejected below.
    if (type.size && !type.hasRows())
        return putFixed(type, text);
    if (type.kind != RtlTypeKind::text && type.kind != RtlTypeKind::data)
        throwUnexpected("single value for a set or dataset field");
    // Has to come before the cast to 32 bits, which would silently drop the upper part of the
    // length.
    if (text.size() > NotFound)
        rtlThrowFieldOverflow(NotFound, 0, field->name.c_str());
    byte *at = placeBlock(4, size32_t(text.size()));
    // An empty view may have a null pointer, which `memcpy` must not get even for zero bytes.
    if (!text.empty())
        memcpy(at + 4, text.data(), text.size());
    return *this;
}

RtlRowWriter &RtlRowWriter::putRows(size32_t count, const byte **rows)
{
    // A check of the first row only, made when helper code is being tried out.
    if (rtlTriesCode && rows && *rows && field != end && field->type.child)
        rtlCheckRow(*field->type.child->queryTypeInfo(), *rows);
    struct Release // releases the set if the row does not take it
    {
        size32_t count;
        const byte **rows;
        ~Release() { rtlReleaseRowset(count, rows); }
    } taken{count, rows};
    // `next` and `place` can both throw, so `taken` has to exist before them.
    const RtlFieldType &type = next();
    if (type.kind != RtlTypeKind::dataset)
        throwUnexpected("rows for a field that is not a dataset");
    byte *at = place(type.size);
    memcpy(at, &count, 4);
    memcpy(at + 4, &rows, 8);
    // The row owns the set now, so the destructor must not release it.
    taken.rows = nullptr;
    return *this;
}

RtlRowWriter &RtlRowWriter::putSet(bool isAll, size32_t length, const void *elements)
{
    if (next().kind != RtlTypeKind::set)
        throwUnexpected("set for a field that is not a set");
    byte *at = placeBlock(5, length);
    *at = isAll;
    if (length)
        memcpy(at + 5, elements, length);
    return *this;
}

// `length` is the size of all rows together in bytes, not their number.
RtlRowWriter &RtlRowWriter::putInline(size32_t length, const void *rows)
{
    if (next().kind != RtlTypeKind::inlined)
        throwUnexpected("inline rows for a field that is not inline");
    byte *at = placeBlock(4, length);
    if (length)
        memcpy(at + 4, rows, length);
    return *this;
}

// Copies neighbouring fields in one go, so their types and order must be the same in both rows.
// Sets of child rows in the span are not linked here.
RtlRowWriter &RtlRowWriter::putSpan(const RtlDynRow &from, const RtlFieldSpan &span)
{
    // An empty span would make `span.count - 1` wrap round.
    REQUIRE(span.count && span.count <= size_t(end - field));
    field += span.count - 1; // `place` counts the last field
    const byte *begin = from.queryPlace(span.begin);
    const auto length = size32_t(from.queryPlace(span.end) - begin);
    memcpy(place(length), begin, length);
    return *this;
}

RtlRowWriter &RtlRowWriter::skip()
{
    const RtlFieldType &type = next();
    const byte *value = record.queryDefaultRow() + field->defaultAt;
    // A field of variable size is left empty, so it consists of just its header.
    size32_t length = type.size ? type.size : type.headerSize;
    memcpy(place(length), value, length);
    return *this;
}

RtlRowWriter &RtlRowWriter::putField(const RtlFieldType &from, const byte *value)
{
    const RtlFieldType &to = next();
    // Comes before the comparison of types: copying the bytes of a dataset would share its rows
    // without a link.
    if (to.hasRows() && from.hasRows()) {
        putChildren(to, from, value);
        return *this;
    }
    // Equal type texts mean equal storage, so the bytes can be taken over, including the header of
    // a field of variable size.
    if (to.text == from.text) {
        size32_t length = from.valueSize(value);
        memcpy(place(length), value, length);
        return *this;
    }
    bool toText = to.isText() || to.kind == RtlTypeKind::data;
    bool fromText = from.isText() || from.kind == RtlTypeKind::data;
    if (toText && fromText && to.kind == from.kind)
        return put(from.getText(value));
    // The type of the source selects how the number is loaded. So large integers and decimals do
    // not pass through a `double`, which could round them.
    if (to.isNumber() && from.isNumber()) {
        if (from.kind == RtlTypeKind::real)
            return putNumber(rtlLoadReal(from, value));
        if (from.kind == RtlTypeKind::decimal)
            return putNumber(from.getDecimal(value));
        return putNumber(rtlLoadInteger(from, value));
    }
    if (to.isNumber() && from.isText())
        return put(from.getText(value));
    if (to.isText() && from.isNumber()) {
        StringBuffer text;
        from.appendText(value, text);
        return put(std::string_view(text.text(), text.length()));
    }
    // There is no conversion for other pairs, such as a set and a number. The field gets its
    // default.
    return skip();
}

void RtlRowWriter::putChildren(const RtlFieldType &to, const RtlFieldType &from, const byte *value)
{
    // With equal types both rows can share the child rows. `putRows` takes over one link, so one
    // is added for it first.
    if (to.kind == RtlTypeKind::dataset && to.text == from.text) {
        size32_t count;
        const byte **rows;
        memcpy(&count, value, 4);
        memcpy(&rows, value + 4, 8);
        putRows(count, rtlLinkRowset(rows));
        return;
    }
    IOutputMetaData *toMeta = to.child.get(), *fromMeta = from.child.get();
    if (to.kind == RtlTypeKind::inlined) {
        // The converted rows are gathered here one after another, because their total length has
        // to be known before `placeBlock` can claim the space.
        MemoryBuffer rows;
        rtlForEachChild(from, value, [&](const byte *row) {
            RtlBufferRowBuilder builder(rows);
            // Passed on so that a cut text inside a child row is noticed as well.
            if (out.needsWholeTexts())
                builder.needWholeTexts();
            builder.finish(rtlConvertRow(builder, toMeta, fromMeta, row));
        });
        putInline(rows.length(), rows.toByteArray());
        return;
    }
    IEngineRowAllocator *allocator = out.queryAllocator();
    if (!allocator)
        throwUnexpected("child rows for a builder without an allocator");
    Owned<IEngineRowAllocator> children(allocator->getChildAllocator(toMeta));
    RtlLinkedDatasetBuilder rows(children.get());
    rtlForEachChild(from, value, [&](const byte *row) {
        RtlDynamicRowBuilder builder(children.get());
        rows.append(builder.finish(rtlConvertRow(builder, toMeta, fromMeta, row)));
    });
    size32_t count = rows.count();
    // `putRows` gets a link of its own, apart from the one the builder holds.
    putRows(count, rows.linkRows());
}

/// Writes the next field, `field`, from the one of the same name. Returns false if there is none.
static bool putSame(RtlRowWriter &out, const RtlField &field, const RtlDynRow &from, unsigned &likely)
{
    const RtlRecord &source = from.queryRecord();
    const unsigned found = source.findField(field, likely);
    if (found == NotFound)
        return false;
    out.putField(source.typeOf(found), from.queryField(found));
    // If both rows have their fields in the same order, the next search finds its field at the
    // first try.
    likely = found + 1;
    return true;
}

RtlRowWriter &RtlRowWriter::copySame(const RtlDynRow &from)
{
    unsigned likely = queryPosition();
    // Both `putSame` and `skip` move `field` on by one, so the loop ends.
    while (field != end) {
        if (putSame(*this, *field, from, likely))
            continue;
        if (queryRecordMeta(record).isStrict())
            throwErrorf(
                MSGAUD_user, RtlErrBadLayout,
                "copySame: there is no field %s in \"%s\". Write it before copySame, or leave it empty with skip()",
                field->name.c_str(), from.queryRecord().queryLayout());
        skip();
    }
    return *this;
}

void RtlRowWriter::skipOthers()
{
    // Quiet if nothing was written at all, since a row of defaults can be intended.
    if (rtlTriesCode && field != record.queryFields().data() && end[-1].type.isSingle())
        rtlNote("The code of the helper writes no value for the last field, " + end[-1].name +
                ". If no value is missing, call skip() for the fields that stay empty");
    // The remaining fields follow each other in the default row as they do here.
    size32_t from = field->defaultAt, length = record.getMinRecordSize() - from;
    memcpy(out.need(offset + length, field->name.c_str()) + offset, record.queryDefaultRow() + from, length);
    offset += length;
    field = end;
}

void RtlRowWriter::releaseRows()
{
    const byte *row = out.row();
    // `place` moves `field` on before it can throw, but `offset` afterwards. So the last field
    // counted here may have no bytes yet.
    for (unsigned i = 0; i < queryPosition(); i++) {
        if (record.typeOf(i).kind != RtlTypeKind::dataset)
            continue;
        const byte *value = row + record.offsetOf(row, i);
        if (value >= row + offset)
            break; // `place` made room for this field, but nothing was written
        size32_t count;
        const byte **rows;
        memcpy(&count, value, 4);
        memcpy(&rows, value + 4, 8);
        rtlReleaseRowset(count, rows);
    }
}

// ---- Whole rows ------------------------------------------------------------------------------------------------

static size32_t copyRow(ARowBuilder &out, IOutputMetaData &meta, const void *row)
{
    const size32_t size = meta.getRecordSize(row);
    memcpy(out.need(size, "row"), row, size);
    // The copied bytes include pointers to sets of child rows, which two rows now share. Each set
    // needs another link, or releasing one row would take the children from the other.
    if (meta.getMetaFlags() & MDFneeddestruct) {
        struct LinkAll : IRowsetVisitor
        {
            void onRowset(size32_t, const byte **rows) override { rtlLinkRowset(rows); }
        } linkAll;
        meta.walkIndirectMembers(static_cast<const byte *>(row), linkAll);
    }
    return size;
}

size32_t rtlConvertRow(ARowBuilder &out, IOutputMetaData *to, IOutputMetaData *from, const void *row)
{
    if (&rtlNeedMeta(to) == from)
        return copyRow(out, *from, row);
    const RtlRecord *wanted = to->queryTypeInfo(), *given = rtlNeedMeta(from).queryTypeInfo();
    if (!wanted || !given)
        throwUnexpected("conversion of rows without a layout");
    // Different objects can describe the same layout. Then the bytes need no conversion either.
    if (!strcmp(wanted->queryLayout(), given->queryLayout()))
        return copyRow(out, *from, row);
    RtlRowWriter writer(out, *wanted);
    const RtlDynRow source(*given, row);
    unsigned likely = 0;
    // Goes by the output: its fields are found by name, or get their default, and input fields
    // without a counterpart are dropped. From id, name, age to age, id, city, the first two are
    // copied and city is left at its default.
    for (const RtlField &field : wanted->queryFields())
        if (!putSame(writer, field, source, likely))
            writer.skip();
    return writer.finish();
}

size32_t rtlDefaultRow(ARowBuilder &out, IOutputMetaData *meta)
{
    if (!meta)
        return 0;
    // The least size is that of a row whose fields of variable size are empty, as they are in the
    // default row.
    size32_t size = meta->getMinRecordSize();
    byte *row = out.need(size, "row");
    // Without a layout no defaults are known, so the row is filled with zeros.
    if (const RtlRecord *record = meta->queryTypeInfo())
        memcpy(row, record->queryDefaultRow(), size);
    else if (size)
        memset(row, 0, size);
    return size;
}
