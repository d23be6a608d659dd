/*
 * Turns a layout text into a row format that knows the sizes of its rows, releases what they own
 * and writes them as XML or JSON. The constructor parses the layout once and derives the rest from
 * it: a disk form if rows own row sets, the list of those fields, and the element names. It also
 * stores itself in its record, so that `queryRecordMeta` can get from a record back to its format.
 * Output starts in `toXML`, which hands the writer a whole row or goes through the fields; sets
 * and child rows lead back into the same functions.
 */
#include "platform/runtime/recordmeta.h"
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/childrows.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/jsonrecord.h"
#include "platform/runtime/layout.h"
#include "platform/runtime/rowserializer.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/xmlwriter.h"
#include <algorithm>

// ---- Making ----------------------------------------------------------------------------------------------------

CRecordMeta::CRecordMeta(const char *layout, bool grouped) : flags(MDFhasxml | (grouped ? unsigned(MDFgrouped) : 0))
{
    parseLayout(record, layout);
    // Both `queryRecordMeta` functions cast this pointer back to CRecordMeta, so it must not point
    // to another kind of format.
    record.format = this;
    if (record.hasDatasets()) {
        flags |= MDFneeddestruct | MDFneedserializedisk;
        // The disk layout must not make `hasDatasets` true again, because this constructor would
        // then call itself without end.
        diskForm.take(new CRecordMeta(diskLayoutOf(record).c_str(), grouped));
    }
    // Inlined children are left out, because `walkIndirectMembers` would read a count and a
    // pointer from their bytes.
    for (unsigned i = 0; i < record.countFields(); i++)
        if (record.typeOf(i).kind == RtlTypeKind::dataset)
            datasets.push_back(i);
    // This gives some room to the variable fields, so that most rows do not have to grow.
    size32_t extra = std::min<size32_t>(1024, 16 * size32_t(record.queryVariables().size()));
    // With 3 variable fields, 48 bytes are added to the minimum size; from 64 such fields on, it
    // is 1024. `getRecordSize` returns this sum if it gets no row.
    initialSize = record.getMinRecordSize() + extra;
    nameMarkup();
    if (JsonRecord::canWrite(record))
        json = std::make_unique<JsonRecord>(record);
}

// Defined here because the header only declares JsonRecord, and `unique_ptr` needs the complete
// type to delete it.
CRecordMeta::~CRecordMeta() = default;

// If neighbouring fields have the same parts at the start of their dotted names, they share these elements.
void CRecordMeta::nameMarkup()
{
    // Holds the elements that are still open after the previous field. For the fields a.b, a.c and
    // d, the first begins a and has the leaf b, the second begins nothing, and a is added to its
    // `ends` when d turns out not to share it.
    std::vector<std::string> open;
    markup.resize(record.countFields());
    for (unsigned i = 0; i < markup.size(); i++) {
        MarkupName &name = markup[i];
        std::vector<std::string> parts;
        name.path = record.nameOf(i);
        // When no dot is left, `substr` takes the rest of the name and the loop ends. So `parts`
        // gets at least one element, even from an empty name, and `back` is valid below.
        for (size_t from = 0, dot = 0; dot != std::string::npos; from = dot + 1) {
            dot = name.path.find('.', from);
            parts.push_back(name.path.substr(from, dot - from));
        }
        std::replace(name.path.begin(), name.path.end(), '.', '/');
        name.rowsPath = name.path + "/Row";
        name.itemsPath = name.path + "/Item";
        name.allPath = name.path + "/All";
        name.leaf = std::move(parts.back());
        parts.pop_back();

        size_t common = 0;
        while (common < open.size() && common < parts.size() && open[common] == parts[common])
            common++;
        // Closes the innermost element first. At the first field `open` is empty, so `markup[i -
        // 1]` is not used with i = 0.
        for (; open.size() > common; open.pop_back())
            markup[i - 1].ends.push_back(open.back());
        name.begins.assign(parts.begin() + common, parts.end());
        open = std::move(parts);
    }
    // Closes what the last field leaves open. In a record without fields `open` is empty, so
    // `back` is not called on an empty list.
    for (; !open.empty(); open.pop_back())
        markup.back().ends.push_back(open.back());
}

IOutputMetaData *createRecordMeta(const char *layout, bool grouped) { return new CRecordMeta(layout, grouped); }

CRecordMeta *queryRecordMeta(IOutputMetaData *meta)
{
    const RtlRecord *record = meta ? meta->queryTypeInfo() : nullptr;
    return record ? static_cast<CRecordMeta *>(record->queryFormat()) : nullptr;
}
const CRecordMeta &queryRecordMeta(const RtlRecord &record)
{
    return *static_cast<const CRecordMeta *>(record.queryFormat());
}

IOutputMetaData *CRecordMeta::queryChildMeta(unsigned wanted)
{
    // `wanted` goes down only at fields that have rows, because `&&` skips the decrement for the
    // others. With wanted = 1, the first such field makes it 0 and the second one is returned.
    for (const RtlField &field : record.fields)
        if (field.type.hasRows() && !wanted--)
            return field.type.child.get();
    return nullptr;
}

// Each format has its own flag, so the disk form and the child formats must be told too. Their
// calls pass it on to deeper levels.
void CRecordMeta::beStrict()
{
    refusesSlips = true;
    if (diskForm)
        queryRecordMeta(diskForm.get())->beStrict();
    for (const RtlField &field : record.fields)
        if (field.type.hasRows())
            queryRecordMeta(field.type.child.get())->beStrict();
}

// ---- What a row owns -------------------------------------------------------------------------------------------

void CRecordMeta::walkIndirectMembers(const byte *row, IRowsetVisitor &visitor)
{
    for (unsigned field : datasets) {
        // The offset is found anew for each row, since variable fields before this one can move
        // it.
        const byte *value = row + record.offsetOf(row, field);
        size32_t count;
        const byte **rows;
        // The value is a 4-byte count followed by an 8-byte pointer. It may be unaligned, so both
        // are copied out instead of being read through a cast.
        memcpy(&count, value, 4);
        memcpy(&rows, value + 4, 8);
        visitor.onRowset(count, rows);
    }
}

// Releases the row sets, but neither frees the row nor clears the pointers in it. A second call
// for the same row would release them again.
void CRecordMeta::destruct(byte *row)
{
    struct ReleaseAll : IRowsetVisitor
    {
        void onRowset(size32_t count, const byte **rows) override { rtlReleaseRowset(count, rows); }
    } releaseAll;
    walkIndirectMembers(row, releaseAll);
}

// ---- Bytes -----------------------------------------------------------------------------------------------------

IOutputRowSerializer *CRecordMeta::createDiskSerializer(ICodeContext *, unsigned)
{
    return createRecordSerializer(*this);
}
IOutputRowDeserializer *CRecordMeta::createDiskDeserializer(ICodeContext *context, unsigned activityId)
{
    return createRecordDeserializer(*this, context, activityId);
}
ISourceRowPrefetcher *CRecordMeta::createDiskPrefetcher()
{
    // The cast holds because the constructor makes the disk form a CRecordMeta too; without a disk
    // form, this object itself is returned.
    return createRecordPrefetcher(*static_cast<CRecordMeta *>(querySerializedDiskMeta()));
}

// ---- XML and JSON ----------------------------------------------------------------------------------------------

static void writeXmlValue(const RtlFieldType &type, const byte *value, const char *name, IXmlWriter &out);

static void writeText(std::string_view text, const char *name, IXmlWriter &out)
{
    if (rtlIsUtf8(text.size(), text.data())) {
        out.outputString(text.size(), text.data(), name);
        return;
    }
    StringBuffer converted;
    rtlToUtf8(converted, text.size(), text.data());
    out.outputString(converted.length(), converted.text(), name);
}

void writeXmlItems(const RtlFieldType &element, bool isAll, size32_t length, const byte *items, IXmlWriter &out)
{
    // A set of all values has no items to list, so one element stands for it. An empty set still
    // gets the begin and end of its array.
    if (isAll) {
        out.outputBool(true, "All");
        return;
    }
    out.outputBeginArray("Item");
    while (length) {
        size32_t size = element.measure(items, length);
        // NotFound must not be used as a size, because it would move `items` and `length` far out
        // of range.
        if (size == NotFound)
            rtlThrowDamagedRow();
        writeXmlValue(element, items, "Item", out);
        items += size;
        length -= size;
    }
    out.outputEndArray("Item");
}

static void writeXmlRows(const RtlFieldType &type, const byte *value, IXmlWriter &out)
{
    out.outputBeginArray("Row");
    rtlForEachChild(type, value, [&](const byte *row) {
        out.outputBeginNested("Row", false);
        type.child->toXML(row, out);
        out.outputEndNested("Row");
    });
    out.outputEndArray("Row");
}

// Sets and rows become nested elements. `writeXmlContents` leads back here for each item of a set,
// which is why this function is declared further up.
static void writeXmlValue(const RtlFieldType &type, const byte *value, const char *name, IXmlWriter &out)
{
    switch (type.kind) {
    case RtlTypeKind::boolean:
        out.outputBool(*value != 0, name);
        break;
    case RtlTypeKind::integer:
    case RtlTypeKind::bigInteger:
        if (type.isSigned)
            out.outputInt(type.getInt(value), type.size, name);
        else
            out.outputUInt(type.getUInt(value), type.size, name);
        break;
    case RtlTypeKind::real:
        out.outputReal(rtlPrintedReal(type, value), name);
        break;
    case RtlTypeKind::decimal:
        out.outputDecimal(value, type.size, type.precision, type.isSigned, name);
        break;
    case RtlTypeKind::text:
        writeText(type.getText(value), name, out);
        break;
    case RtlTypeKind::data:
        // `valueSize` includes the header, so the header is subtracted from the length and skipped
        // in the pointer.
        out.outputData(type.valueSize(value) - type.headerSize, value + type.headerSize, name);
        break;
    case RtlTypeKind::set:
    case RtlTypeKind::dataset:
    case RtlTypeKind::inlined:
        out.outputBeginNested(name, false);
        writeXmlContents(type, value, out);
        out.outputEndNested(name);
        break;
    }
}

void writeXmlContents(const RtlFieldType &type, const byte *value, IXmlWriter &out)
{
    // A set has a header of 5 bytes, and the first one tells whether it holds all values. If
    // `valueSize` is 17, the items take 12 bytes.
    if (type.kind == RtlTypeKind::set)
        writeXmlItems(*type.element, *value != 0, type.valueSize(value) - 5, value + 5, out);
    else
        writeXmlRows(type, value, out);
}

void CRecordMeta::toXML(const byte *row, IXmlWriter &out)
{
    // If the writer returns false, the row still has to be written, field by field.
    if (!json || !out.outputRecord(*json, row))
        writeFields(row, out);
}

// An element that begins before one field may end after a later one, so the fields must be written
// in order and without gaps.
void CRecordMeta::writeFields(const byte *row, IXmlWriter &out) const
{
    RtlDynRow view(record, row);
    for (unsigned i = 0; i < markup.size(); i++) {
        const MarkupName &name = markup[i];
        for (const std::string &begin : name.begins)
            out.outputBeginNested(begin.c_str(), false);
        writeXmlValue(record.typeOf(i), view.queryField(i), name.leaf.c_str(), out);
        for (const std::string &end : name.ends)
            out.outputEndNested(end.c_str());
    }
}

// ---- Functions over any format ---------------------------------------------------------------------------------

IOutputMetaData *rtlDiskForm(IOutputMetaData *meta) { return meta ? meta->querySerializedDiskMeta() : nullptr; }

unsigned rtlFormatCrc(IOutputMetaData *meta)
{
    const RtlRecord *record = meta ? meta->queryTypeInfo() : nullptr;
    return record ? record->queryLayoutCrc() : 0;
}

const char *rtlLayoutText(IOutputMetaData *meta)
{
    const RtlRecord *record = meta ? meta->queryTypeInfo() : nullptr;
    return record ? record->queryLayout() : nullptr;
}

unsigned rtlKeyedSize(IOutputMetaData *meta)
{
    const RtlRecord *record = meta ? meta->queryTypeInfo() : nullptr;
    if (!record || !record->hasPayload())
        return NotFound;
    // If no field follows the keyed ones, the whole row is the key. A fixed size of 0 means that
    // the size varies.
    if (record->countKeyedFields() == record->countFields())
        return record->getFixedSize() ? record->getFixedSize() : NotFound;
    // The keyed fields come first, so the offset of the first payload field is their total size:
    // keyed fields of 8 and 4 bytes give 12. With an anchor, that offset depends on the row.
    const RtlField &firstPayload = record->queryField(record->countKeyedFields());
    return firstPayload.anchor ? NotFound : firstPayload.delta;
}

IOutputMetaData &rtlNeedMeta(IOutputMetaData *meta)
{
    if (!meta)
        throwUnexpected("helper without a row format");
    return *meta;
}

// The text does not tell whether rows are grouped, so whoever calls `createTypeInfoOutputMetaData`
// has to supply that. Without a record, nothing is written.
bool dumpTypeInfo(MemoryBuffer &out, const RtlRecord *record)
{
    if (!record)
        return false;
    out.append(record->queryLayout());
    return true;
}

IOutputMetaData *createTypeInfoOutputMetaData(MemoryBuffer &in, bool isGrouped)
{
    const char *layout;
    in.read(layout);
    return createRecordMeta(layout, isGrouped);
}

// Sizes and flags are read once, so changes that the format makes to them later are not seen here.
void BorrowedOutputMetaData::set(IOutputMetaData *newMeta)
{
    meta = newMeta;
    fixedSize = newMeta ? newMeta->getFixedSize() : 0;
    initialSize = newMeta ? newMeta->getRecordSize(nullptr) : 0;
    minSize = newMeta ? newMeta->getMinRecordSize() : 0;
    flags = newMeta ? newMeta->getMetaFlags() : 0;
}
