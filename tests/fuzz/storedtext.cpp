// Stored rows as XML, JSON or CSV; the first character tells which.

#include "platform/core/buffer.h"
#include "platform/formats/markupparse.h"
#include "platform/formats/rawtransform.h"
#include "platform/formats/rowtext.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"
#include "tests/fuzz/rows.h"

using quirnmem::OwnedRow;

namespace {

class Selected : public IXMLSelect
{
public:
    void match(IColumnProvider &entry, offset_t start, offset_t end) override
    {
        MUST_HOLD(start < end);
        std::string_view first, second;
        if (entry.queryContents("name", first) && entry.queryContents("", second)) {
            // first is only a view. The copy shows whether the two later queries, for the whole
            // entry and for id, have overwritten the text it points to.
            std::string kept(first);
            entry.queryContents("id", second);
            MUST_HOLD(kept == first);
        }
    }
};

class Bytes : public IDataVal
{
public:
    void set(unsigned length, const void *data) override { value = MemoryBuffer(length, data); }
    unsigned length() const override { return value.length(); }
    const void *data() const override { return value.toByteArray(); }

private:
    MemoryBuffer value;
};

// Gives the stored form of a row as a string, so that two rows can be compared by their bytes on
// disk and not by their memory. The serializer is made from the meta of the first call and then
// kept, so each call has to pass the same layout.
std::string stored(IOutputMetaData &meta, const void *row)
{
    static Owned<IOutputRowSerializer> serializer(meta.createDiskSerializer(nullptr, 1));
    MemoryBuffer out;
    CVundDemoRowSerializer target(out);
    serializer->serialize(target, static_cast<const byte *>(row));
    return {reinterpret_cast<const char *>(out.toByteArray()), out.length()};
}

/// What a reply says of a row makes the same row in a request.
void writeAndRead(IOutputMetaData &meta, IEngineRowAllocator *allocator, const void *row, bool isXml)
{
    unsigned length;
    char *written;
    (isXml ? convertRowToXML : convertRowToJSON)(length, written, meta, row, 0);
    const std::string text(written, length);
    // The converter leaves the buffer to its caller, so it is freed as soon as text holds a copy.
    free(written);
    // The search covers the whole text, so a row with a string value that contains null is passed
    // over as well.
    if (text.find("null") != text.npos) // no number, for which JSON has no word
        return;
    const auto create = isXml ? createRowFromXml : createRowFromJson;
    const OwnedRow again(create(allocator, length, text.data(), queryXmlTransformer(&meta), false));
    MUST_HOLD(stored(meta, again.get()) == stored(meta, row));
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static Rows rows;
    static Owned<IOutputMetaData> meta(createRecordMeta(fuzzedLayout));
    // The raw transformers below write rows of this layout, so the check of their output has to
    // use it too.
    static Owned<IOutputMetaData> flat(createRecordMeta("string name; unsigned2 id; data d; set<string> tags"));
    static Owned<IEngineRowAllocator> allocator(rows.getAllocator(meta.get()));

    std::string_view text = asText(data, size);
    auto length = unsigned(size);
    IXmlToRowTransformer *transformer = queryXmlTransformer(meta.get());
    bool isXml = text.starts_with('<'), isJson = text.starts_with('{') || text.starts_with('[');
    Bytes raw;
    if (isXml || isJson) {
        reads([&] {
            auto *create = isXml ? createRowFromXml : createRowFromJson;
            OwnedRow row(create(allocator.get(), length, text.data(), transformer, true));
            if (row.get()) {
                useRow(*meta, row.get());
                // Each row is written in both formats whatever it came from, so XML input also
                // tests the JSON writer and reader.
                for (bool asXml : {false, true})
                    writeAndRead(*meta, allocator.get(), row.get(), asXml);
            }
        });
        // A separate call, so that the parser sees the text even if making a row from it was
        // refused.
        reads([&] {
            Selected selected;
            Owned<IXMLParse> parse(isXml ? createXMLParse(text.data(), length, "*/Row", selected, ptr_none, true)
                                         : createJSONParse(text.data(), length, "*/Row", selected, ptr_none, true));
            // The work is done in Selected::match, which the parser calls for each Row as it moves
            // on.
            while (parse->next()) {
            }
        });
    }
    // Text that starts as neither XML nor JSON counts as CSV. For JSON neither transformer runs,
    // so raw stays empty and the check below looks at no bytes.
    bool made = reads([&] {
        if (isXml)
            Owned<CXmlToRawTransformer>(new CXmlToRawTransformer(*queryXmlTransformer(flat.get()), 0))
                ->transform(raw, length, data, true);
        else if (!isJson)
            Owned<CCsvToRawTransformer>(new CCsvToRawTransformer(*queryCsvTransformer(flat.get())))
                ->transform(raw, length, data, true);
    });
    // A transform that went through must have written whole rows; after a refusal raw may end in
    // the middle of one.
    MUST_HOLD(!made || rtlFormatOfWholeRows(queryXmlTransformer(flat.get()), raw.length(), raw.data()));
    rows.mustBeFree();
    return 0;
}
