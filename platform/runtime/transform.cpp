// Makes rows of a layout from XML, JSON and CSV, and writes sets and rows as text.

#include "platform/runtime/transform.h"
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/layout.h"
#include "platform/runtime/recordmeta.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/textwriters.h"

// Turns parsed markup or CSV columns into rows, and turns sets and rows back into text. Both
// transform methods walk the fields of the layout in order and hand an RtlRowWriter one value or a
// skip for each, then finish the row. Values of single fields pass through storedText, which
// decodes hex for data fields. For XML and JSON, Elements finds repeated items, and putRows calls
// the transformer of the child format, so nested datasets recurse. The opposite direction
// dispatches on the type of each item or field.
ICsvParameters defaultCsvParameters;

// The transformers are members of the record's CRecordMeta, so they have no count of their own. A
// reference to one of them keeps the whole format alive.
void RecordXmlTransformer::Link() const { meta.Link(); }
bool RecordXmlTransformer::Release() const { return meta.Release(); }
void RecordCsvTransformer::Link() const { meta.Link(); }
bool RecordCsvTransformer::Release() const { return meta.Release(); }

IXmlToRowTransformer *queryXmlTransformer(IOutputMetaData *meta)
{
    CRecordMeta *record = queryRecordMeta(meta);
    // Points into the record without adding a reference. A caller that keeps the transformer
    // longer than the format has to link it.
    return record ? &record->xmlTransformer : nullptr;
}
ICsvToRowTransformer *queryCsvTransformer(IOutputMetaData *meta)
{
    CRecordMeta *record = queryRecordMeta(meta);
    return record ? &record->csvTransformer : nullptr;
}
ICsvToRowTransformer &rtlNeedCsvTransformer(IOutputMetaData *meta)
{
    ICsvToRowTransformer *transformer = queryCsvTransformer(meta);
    if (!transformer)
        throwUnexpected("CSV for a row format without a layout");
    return *transformer;
}

// ---- Reading ---------------------------------------------------------------------------------------------------

// Data is written in hex, with two digits for each byte. The result may point into `room`.
static std::string_view storedText(const RtlFieldType &type, std::string_view text, const char *field,
                                   MemoryBuffer &room)
{
    // Text that isn't hex is passed through as a view of the caller's characters, so `room` stays
    // unused.
    if (type.kind != RtlTypeKind::data)
        return text;
    // Keeps the untrimmed text for the error message.
    const std::string_view all = text;
    text = trimBlanks(text);
    // The extra byte keeps the request above zero when the text is empty.
    auto *bytes = static_cast<byte *>(room.reserve(text.size() / 2 + 1));
    const size32_t length = rtlDecodeHex(text, bytes);
    // Every digit has to end up in a byte. "0aff" gives 2 bytes and 2 * 2 = 4 matches, while "abc"
    // has 3 digits, which no doubled length can equal, so it fails.
    if (length * 2 != text.size())
        rtlFailText(field, type, all);
    return {reinterpret_cast<const char *>(bytes), length};
}

static void putText(RtlRowWriter &out, const RtlField &field, std::string_view text)
{
    // Has to live until `put` has returned, because the decoded bytes may be in it.
    MemoryBuffer room;
    out.put(storedText(field.type, text, field.name.c_str(), room));
}

static void appendItem(MemoryBuffer &out, const RtlFieldType &type, std::string_view text, const char *field)
{
    MemoryBuffer room;
    const std::string_view stored = storedText(type, text, field, room);
    // A type of size 0 has a variable length, so its items are stored as a length of four bytes
    // followed by the bytes: "abc" takes 4 + 3 = 7. Other items take exactly `type.size` bytes and
    // are refused if rtlStoreFixed cannot store the text.
    if (!type.size)
        out.append(uint32_t(stored.size())).append(stored.size(), static_cast<const void *>(stored.data()));
    else if (!rtlStoreFixed(type, static_cast<byte *>(out.reserve(type.size)), stored))
        rtlFailText(field, type, text);
}

static void checkSingle(IColumnProvider &from, const char *path, std::string_view text, const char *field)
{
    // Nested elements make the text seem empty, which would silently give the default. So
    // `isObject` is asked only for a blank text, and a blank text without nested elements is
    // accepted.
    if (trimBlanks(text).empty() && from.isObject(path))
        throwErrorf(MSGAUD_user, errorBadText, "%s has to be a single value", field);
}

namespace {

// Finds the rows or items of a field. They are elements with their own name within the field's element, or several
// elements with the field's name.
class Elements
{
public:
    // Tries the wrapped form first, such as "field/Row", and falls back to repeated elements named
    // "field" only if there are none. `path` points into one of the two strings, so both have to
    // outlive this object.
    Elements(IColumnProvider &from, const std::string &wrapped, const std::string &plain)
        : from(from), path(wrapped.c_str()), number(from.count(path))
    {
        if (number)
            return;
        path = plain.c_str();
        number = from.count(path);
        // Only a lone element is tested for this. Two or more elements with the field's name are
        // all counted, even if they are empty.
        if (number == 1 && isEmpty(*get(0)))
            number = 0; // this is the field's own element, and it is empty
        isPlain = true;
    }
    unsigned count() const { return number; }
    // `getChild` returns a new reference, which the Owned takes over.
    Owned<IColumnProvider> get(unsigned i) const { return Owned<IColumnProvider>(from.getChild(path, i)); }
    // Throws if the element cannot be a row. It must not become a row of defaults.
    Owned<IColumnProvider> getRow(unsigned i) const
    {
        Owned<IColumnProvider> row = get(i);
        std::string_view text;
        // Wrapped elements are accepted as they are. A plain one is refused if it has text but no
        // elements, as in a list of numbers, or if it is itself an array.
        if (isPlain && ((row->queryText("", text) && !trimBlanks(text).empty() && !row->count("*")) || isArray(*row)))
            throwErrorf(MSGAUD_user, errorBadText, "%s is a dataset, but one of its values is not a row", path);
        return row;
    }

private:
    /// Returns true for a JSON array inside the array of rows. Its items have no names.
    static bool isArray(IColumnProvider &row)
    {
        return row.count("__object__") || row.count("__item__") || row.count("__array__");
    }
    static bool isEmpty(IColumnProvider &element)
    {
        std::string_view text;
        return (!element.queryText("", text) || trimBlanks(text).empty()) && !element.count("*");
    }

    IColumnProvider &from;
    const char *path;
    unsigned number;
    bool isPlain = false;
};

} // namespace

static void putSet(RtlRowWriter &out, const RtlFieldType &type, const CRecordMeta::MarkupName &name,
                   IColumnProvider &from)
{
    std::string_view all;
    // The element for "all" counts unless its text is exactly "false", so an empty one also makes
    // the set contain everything. Items are then not read.
    if (from.queryText(name.allPath.c_str(), all) && all != "false") {
        out.putSet(true, 0, nullptr);
        return;
    }
    MemoryBuffer items;
    const Elements elements(from, name.itemsPath, name.path);
    for (unsigned i = 0; i < elements.count(); i++) {
        Owned<IColumnProvider> item = elements.get(i);
        std::string_view text;
        // An item without text adds nothing, so the set can have fewer items than there are
        // elements.
        if (!item || !item->queryText("", text))
            continue;
        checkSingle(*item, "", text, name.path.c_str());
        appendItem(items, *type.element, text, name.path.c_str());
    }
    // The length is in bytes, not in items, and it is 0 for a set without items.
    out.putSet(false, items.length(), items.toByteArray());
}

static void putRows(RtlRowWriter &out, const RtlFieldType &type, const Elements &elements, IVundDiskCallback *callback,
                    IEngineRowAllocator *parent)
{
    IXmlToRowTransformer &transformer = *queryXmlTransformer(type.child.get());
    const unsigned count = elements.count();
    // Inline rows are built one after the other in a single buffer and need no allocator. Other
    // datasets get a separately allocated row for each element.
    if (type.kind == RtlTypeKind::inlined) {
        MemoryBuffer rows;
        for (unsigned i = 0; i < count; i++) {
            Owned<IColumnProvider> row = elements.getRow(i);
            RtlBufferRowBuilder builder(rows);
            builder.finish(transformer.transform(builder, row.get(), callback));
        }
        out.putInline(rows.length(), rows.toByteArray());
        return;
    }
    // Comes before the check of the allocator, so a builder without one still works as long as the
    // dataset has no rows.
    if (!count) {
        out.skip();
        return;
    }
    if (!parent)
        throwUnexpected("child rows for a builder without an allocator");
    // The rows belong to the child format, so they need its allocator rather than that of the
    // parent row.
    Owned<IEngineRowAllocator> allocator(parent->getChildAllocator(type.child.get()));
    RtlLinkedDatasetBuilder rows(allocator.get());
    for (unsigned i = 0; i < count; i++) {
        Owned<IColumnProvider> row = elements.getRow(i);
        RtlDynamicRowBuilder builder(allocator.get());
        // The child's transformer gets the same callback, so virtual fields of nested rows are
        // filled from it as well.
        rows.append(builder.finish(transformer.transform(builder, row.get(), callback)));
    }
    // Reading the count in its own statement fixes the order. As arguments of one call, `count`
    // and `linkRows` could run in either order.
    size32_t made = rows.count();
    out.putRows(made, rows.linkRows());
}

// Returns false if nothing was written, and the caller then reads the field from the markup. This
// also happens to virtual fields when there is no callback.
static bool putVirtual(RtlRowWriter &out, RtlVirtual kind, IVundDiskCallback *callback)
{
    if (!callback || kind == RtlVirtual::none)
        return false;
    if (kind == RtlVirtual::fileposition) {
        // The row is still being built, so the callback gets null instead of a row.
        out.put(callback->getFilePosition(nullptr));
    } else if (kind == RtlVirtual::localfileposition) {
        out.put(callback->getLocalFilePosition(nullptr));
    } else {
        const char *name = callback->queryLogicalFilename(nullptr);
        out.put(std::string_view(name ? name : ""));
    }
    return true;
}

size32_t RecordXmlTransformer::transform(ARowBuilder &builder, IColumnProvider *from, IVundDiskCallback *callback)
{
    const RtlRecord &record = meta.queryRecord();
    RtlRowWriter out(builder, record);
    // Each pass has to write or skip exactly one field, since the writer is given values without
    // their field. Virtual fields come first, so a callback takes precedence over an element of
    // the same name.
    for (unsigned i = 0; i < record.countFields(); i++) {
        const RtlField &field = record.queryField(i);
        const CRecordMeta::MarkupName &name = meta.queryMarkupName(i);
        std::string_view text;
        if (putVirtual(out, field.virtualKind, callback))
            continue;
        if (field.type.hasRows())
            putRows(out, field.type, Elements(*from, name.rowsPath, name.path), callback, builder.queryAllocator());
        else if (field.type.kind == RtlTypeKind::set)
            putSet(out, field.type, name, *from);
        else if (from->queryText(name.path.c_str(), text)) {
            checkSingle(*from, name.path.c_str(), text, field.name.c_str());
            putText(out, field, text);
        } else {
            out.skip();
        }
    }
    return out.finish();
}

unsigned RecordCsvTransformer::getMaxColumns() { return meta.queryRecord().countFields(); }

size32_t RecordCsvTransformer::transform(ARowBuilder &builder, const unsigned *lengths, const char *const *data)
{
    const RtlRecord &record = meta.queryRecord();
    RtlRowWriter out(builder, record);
    for (unsigned i = 0; i < record.countFields(); i++) {
        // `lengths[i]` is read only if the column exists. The caller has to supply an entry in
        // `data` for each field, with null for a missing column.
        std::string_view text(data[i], data[i] ? lengths[i] : 0);
        // Declared outside the condition because `text` may point into it until the field is
        // written.
        StringBuffer utf8;
        // Only text fields are converted, and only if their bytes are not valid UTF-8 already. The
        // braces evaluate from left to right, so `length` is read after the conversion has filled
        // the buffer.
        if (record.typeOf(i).isText() && !rtlIsUtf8(size32_t(text.size()), text.data()))
            text = {rtlToUtf8(utf8, size32_t(text.size()), text.data()).text(), utf8.length()};
        const bool isSingle = record.typeOf(i).isSingle();
        // A blank column is tolerated for a set or dataset, and the field is then skipped below.
        if (!isSingle && !trimBlanks(text).empty())
            throwErrorf(MSGAUD_user, errorBadText, "%s is a list, so it cannot be read from a column of CSV",
                        record.nameOf(i));
        // A column that is present but empty still goes through putText. Only a null one is
        // skipped here.
        if (data[i] && isSingle)
            putText(out, record.queryField(i), text);
        else
            out.skip();
    }
    return out.finish();
}

// ---- Writing ---------------------------------------------------------------------------------------------------

namespace {

class SetTransformer : public CInterfaceOf<ISetToXmlTransformer>
{
public:
    explicit SetTransformer(const char *elementType) : element(parseFieldType(elementType)) {}

    void toXML(bool isAll, unsigned len, const void *data, IXmlWriter &out) override
    {
        out.outputBeginNested(nullptr, false); // writes an object in JSON, and nothing in XML
        writeXmlItems(element, isAll, len, static_cast<const byte *>(data), out);
        out.outputEndNested(nullptr);
    }
    void toText(bool isAll, unsigned len, const void *data, StringBuffer &out) override
    {
        const byte *item = static_cast<const byte *>(data);
        // `len` counts the bytes that are left. With items of 4 bytes and a length of 12, three
        // items are written with two commas between them.
        for (bool first = true; len; first = false) {
            size32_t size = element.measure(item, len);
            // Has to be tested before the subtraction below, because `len` is unsigned and would
            // wrap around.
            if (size == NotFound)
                rtlThrowDamagedRow();
            if (!first)
                out.append(',');
            element.appendText(item, out);
            item += size;
            len -= size;
        }
    }

private:
    RtlFieldType element;
};

} // namespace

// Parses the type and makes a new object on each call, unlike the query functions above, which
// lend a member of the format.
ISetToXmlTransformer *createSetTransformer(const char *elementType) { return new SetTransformer(elementType); }

// Makes one call to `out` for each field, in the order of the layout, so columns line up with the
// fields that RecordCsvTransformer reads.
void rtlWriteCsvFields(IOutputMetaData *meta, const byte *row, ICsvFieldWriter &out)
{
    const RtlRecord *record = rtlNeedMeta(meta).queryTypeInfo();
    if (!record)
        throwUnexpected("CSV for a row format without a layout");
    RtlDynRow view(*record, row);
    for (unsigned i = 0; i < record->countFields(); i++) {
        const RtlFieldType &type = record->typeOf(i);
        const byte *value = view.queryField(i);
        StringBuffer text;
        switch (type.kind) {
        case RtlTypeKind::boolean:
            out.writeBool(*value != 0);
            break;
        case RtlTypeKind::integer:
        case RtlTypeKind::bigInteger:
            // The sign decides which call is used. Eight bytes with all bits set are
            // 18446744073709551615 if unsigned, but -1 if signed.
            if (type.isSigned)
                out.writeInt(type.getInt(value));
            else
                out.writeUInt(type.getUInt(value));
            break;
        case RtlTypeKind::real:
            out.writeReal(rtlPrintedReal(type, value));
            break;
        case RtlTypeKind::decimal:
            // Written as text, so the digits don't pass through a double and get rounded.
            type.appendText(value, text);
            out.writeText(text.length(), text.text());
            break;
        case RtlTypeKind::text:
            rtlToUtf8(text, type.getText(value).size(), type.getText(value).data());
            out.writeText(text.length(), text.text());
            break;
        case RtlTypeKind::data:
            // `valueSize` includes the header. With a header of 4 bytes and 3 bytes of data, it is
            // 7, and 7 - 4 = 3 bytes are written from behind the header.
            out.writeData(type.valueSize(value) - type.headerSize, value + type.headerSize);
            break;
        default: { // sets and datasets take one column, which has their XML
            // RecordCsvTransformer refuses such a column unless it is blank, so rows with filled
            // sets or datasets cannot be read back from this CSV.
            CommonXmlWriter xml(XWFnoindent);
            writeXmlContents(type, value, xml);
            out.writeText(xml.length(), xml.str());
        }
        }
    }
}
