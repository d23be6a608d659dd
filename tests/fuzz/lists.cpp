// Long lists of rows in requests: they stay packed, and have to be what the same text is as elements. The input is what
// follows many plain rows, in JSON or, with "<" in front, in XML.

#include "platform/core/buffer.h"
#include "platform/formats/treecolumns.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"
#include "platform/tree/json.h"
#include "platform/tree/packed.h"
#include "platform/tree/xml.h"
#include "tests/fuzz/rows.h"

namespace {

// The list has 66 rows ahead of those of the input. rowsOf passes over 65 of them, so its result
// begins with the last plain row.
constexpr unsigned plainRows = 66; // before those of the input

// What one way of reading gives. If parsing fails, only refusal is set; if a row fails, rows stays
// empty but tree is still filled.
struct Reading
{
    std::string rows, tree, refusal;
    bool operator==(const Reading &) const = default;
};

std::string textOf(const IPropertyTree &tree)
{
    StringBuffer out;
    toXML(&tree, out, 0, ptw_oneLine);
    return {out.text(), out.length()};
}

std::string rowsOf(const IPropertyTree &list)
{
    // These are built on the first call and serve later inputs too. They are destroyed in reverse
    // order, so the allocator goes before the memory it draws on.
    static Rows memory;
    static Owned<IOutputMetaData> meta(createRecordMeta(fuzzedLayout));
    static Owned<IEngineRowAllocator> allocator(memory.getAllocator(meta.get()));
    static Owned<IOutputRowSerializer> serializer(allocator->createDiskSerializer(nullptr));
    MemoryBuffer written;
    CVundDemoRowSerializer target(written);
    Owned<ITreeRows> rows(createTreeRows(list, "row"));
    for (unsigned i = 1; i < plainRows; ++i)
        rows->queryNext();
    while (IColumnProvider *next = rows->queryNext()) {
        RtlDynamicRowBuilder builder(allocator.get());
        const size32_t length = queryXmlTransformer(meta.get())->transform(builder, next, nullptr);
        // Owning the row releases it at the end of each turn, also when serialize throws.
        quirnmem::OwnedRow row(builder.finish(length));
        serializer->serialize(target, static_cast<const byte *>(row.get()));
    }
    return {reinterpret_cast<const char *>(written.toByteArray()), written.length()};
}

template <class F> std::string refusalOf(F read)
{
    try {
        read();
        return {};
    } catch (IException *e) {
        // Takes over the reference that was thrown, so the exception is released once its message
        // has been copied into the result.
        Owned<IException> refusal(e);
        StringBuffer message;
        return refusal->errorMessage(message).text();
    }
}

Reading read(const std::string &text, bool isXml, PTreeReaderOptions more)
{
    const auto options = ptr_ignoreWhiteSpace | ptr_ignoreNameSpaces | ptr_keepEmptyArrays | more;
    constexpr unsigned flags = ipt_caseInsensitive | ipt_fast;
    const auto length = size32_t(text.size());
    Owned<IPropertyTree> tree;
    Reading found;
    found.refusal = refusalOf([&] {
        tree.take(isXml ? createPTreeFromXMLString(length, text.data(), flags, options)
                        : createPTreeFromJSONString(length, text.data(), flags, options));
    });
    if (!tree)
        return found;
    // In XML the root q is itself the list; in JSON the root wraps it, and q is its first child.
    if (const IPropertyTree *list = isXml ? tree.get() : tree->queryChild("*"))
        found.refusal = refusalOf([&] { found.rows = rowsOf(*list); });
    // Written only after the rows were read, so a change that this makes to the tree shows in the
    // comparison.
    found.tree = textOf(*tree);
    MUST_HOLD(textOf(*tree) == found.tree);
    return found;
}

std::string repeated(const char *begin, const char *row)
{
    std::string text(begin);
    for (unsigned i = 0; i < plainRows; ++i)
        text += row;
    return text;
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static const std::string json = repeated(R"({"q":{"row":[)", R"({"id":1},)"),
                             xml = repeated("<q>", "<row><id>1</id></row>");
    const std::string_view rest = asText(data, size);
    const bool isXml = rest.starts_with('<');
    // The JSON prefix ends in a comma, and the suffix closes the array, q and the outer object.
    // With {"id":2} as input the list has 67 rows and rowsOf gives two of them: the last plain one
    // and this one.
    const std::string text = isXml ? xml + std::string(rest) + "</q>" : json + std::string(rest) + "]}}";
    MUST_HOLD(read(text, isXml, ptr_packRows) == read(text, isXml, ptr_none));
    return 0;
}
