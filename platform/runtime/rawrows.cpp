/*
 * Measures raw bytes against a row layout and compares layouts by the types of their fields, going
 * into nested rows by recursion. The rest supports trial runs of helper code: rtlTryRow builds a
 * sample row and keeps it in a static list, and rtlCheckRow later recognises that row by its
 * address. A mismatch then either throws or becomes a note, which waits until rtlTakeNotes empties
 * the list of notes.
 */
#include "platform/runtime/rawrows.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/recordmeta.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/scalar.h"

#include <algorithm>
#include <list>
#include <utility>

IOutputMetaData *rtlFormatOfWholeRows(IXmlToRowTransformer *transformer, size32_t length, const void *data)
{
    auto *known = dynamic_cast<RecordXmlTransformer *>(transformer);
    if (!known)
        return nullptr;
    IOutputMetaData *format = rtlDiskForm(const_cast<CRecordMeta *>(&known->queryFormat()));
    const RtlRecord &record = *format->queryTypeInfo();
    const size32_t groupEnd = format->isGrouped() ? 1 : 0;
    // In a grouped format one more byte follows each row. With 8-byte rows, 18 bytes are two rows,
    // but 17 are refused because the second row lacks its last byte. Empty data passes.
    for (auto row = static_cast<const byte *>(data); length;) {
        size32_t size = record.measure(row, length);
        // A row that takes up no bytes has to be refused, or the loop would never end.
        if (size == NotFound || size + groupEnd > length || size + groupEnd == 0)
            return nullptr;
        row += size + groupEnd;
        length -= size + groupEnd;
    }
    return format;
}

static bool sameType(const RtlFieldType &left, const RtlFieldType &right)
{
    if (left.kind != right.kind)
        return false;
    // Nested rows are compared field by field, as their layout text also contains names, which do
    // not matter here.
    return left.hasRows() ? rtlSameRows(left.child.get(), right.child.get()) : left.text == right.text;
}

bool rtlSameRows(IOutputMetaData *left, IOutputMetaData *right)
{
    // This also makes two nulls equal; a single null fails below.
    if (left == right)
        return true;
    const RtlRecord *leftRecord = left ? left->queryTypeInfo() : nullptr;
    const RtlRecord *rightRecord = right ? right->queryTypeInfo() : nullptr;
    if (!leftRecord || !rightRecord || leftRecord->countFields() != rightRecord->countFields())
        return false;
    for (unsigned i = 0; i < leftRecord->countFields(); i++)
        if (!sameType(leftRecord->typeOf(i), rightRecord->typeOf(i)))
            return false;
    return true;
}

bool rtlBeginsWith(const RtlRecord &rows, const RtlRecord &part)
{
    // The count is tested before typeOf, so that a longer `part` is refused without reading past
    // the fields. If `rows` are "a, b" and `part` is "b", the name is found at 1 instead of 0,
    // which means a wrong field.
    for (unsigned i = 0; i < part.countFields(); ++i)
        if (const unsigned named = rows.findField(part.nameOf(i));
            i >= rows.countFields() || (named != NotFound && named != i) || !sameType(rows.typeOf(i), part.typeOf(i)))
            return false;
    return true;
}

// ---- Code that is tried before its query is published --------------------------------------------------------------

struct TriedRow
{
    const RtlRecord &format;
    MemoryBuffer bytes;
};
// A list, because its elements stay where they are when others are added. Each holds only a
// reference to its record, so the format has to outlive it.
static std::list<TriedRow> triedRows;
static std::vector<std::string> notes;
bool rtlTriesCode = false;

const byte *rtlTryRow(IOutputMetaData *format, const char *text, const char *number)
{
    // This row is not entered in triedRows, so rtlCheckRow has no format to hold against it.
    static const byte ofAnyFormat[0x10000] = {};
    rtlTriesCode = true;
    if (!format || !format->queryTypeInfo())
        return ofAnyFormat;
    const RtlFirstRow announced = std::exchange(rtlFirstRow, {}); // not for this row
    auto &[record, bytes] = triedRows.emplace_back(TriedRow{*format->queryTypeInfo(), {}});
    RtlBufferRowBuilder out(bytes);
    RtlRowWriter writer(out, record);
    for (const RtlField &field : record.queryFields())
        if (const RtlFieldType &type = field.type; type.isSingle())
            writer.put(type.isText() ? text : rtlIsInteger(type) ? number : "1");
        else
            writer.skip();
    writer.finish();
    rtlFirstRow = announced;
    return bytes.toByteArray();
}

void rtlNote(std::string note)
{
    // Code that repeats a mistake for many rows leaves one note.
    if (std::find(notes.begin(), notes.end(), note) == notes.end())
        notes.push_back(std::move(note));
}
std::vector<std::string> rtlTakeNotes() { return std::exchange(notes, {}); }

void rtlCheckRow(const RtlRecord &wanted, const void *row)
{
    if (!row)
        throwErrorf(
            MSGAUD_user, RtlErrBadLayout,
            "There is no row of \"%s\" to read. The list of rows ends before it, or it is a parentExtract. Only "
            "steps of a child query have one, and those of a loop if its helper has buildParentExtract",
            wanted.queryLayout());
    for (const auto &[format, bytes] : triedRows) {
        // Only the address of a row's first byte matches. Reading just the leading fields of the
        // row is allowed.
        if (bytes.toByteArray() != row || rtlBeginsWith(format, wanted))
            continue;
        const std::string mistake = std::string("The code of the helper reads a row of \"") + format.queryLayout() +
                                    "\" as one of \"" + wanted.queryLayout() + "\"";
        // Other fields may say how to read data. Any other row has to be long enough, or else this cannot be meant.
        const auto isData = [](const RtlField &field) { return field.type.kind == RtlTypeKind::data; };
        const auto &fields = format.queryFields();
        // If a 4-byte row of "int4 a" is read as "int8 b", measure fails and this throws. Read as
        // "unsigned4 b" it fits, so there is only a note.
        if (std::none_of(fields.begin(), fields.end(), isData) &&
            (wanted.hasDatasets() || wanted.measure(row, bytes.length()) == NotFound))
            throwError(MSGAUD_user, RtlErrLayoutMismatch, mistake.c_str());
        rtlNote(mistake);
    }
}
