/*
 * Turns stored XML or CSV text into rows that lie one after another in a local buffer, and sets
 * the output once, at the end. XML is first parsed to a tree and then takes the same path as a
 * tree that the caller already has. The transformer pulls each field from a column provider for
 * XML, and from the arrays of the splitter for CSV. Input without a matching element or line gives
 * a value of length 0.
 */
#include "platform/formats/rawtransform.h"
#include "platform/core/buffer.h"
#include "platform/formats/csv.h"
#include "platform/formats/treecolumns.h"
#include "platform/runtime/diskcallback.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/tree/xml.h"

namespace {
/// Provides an item of a set, which has no fields. So every field that the transformer requests is the text of the
/// item.
class ItemColumns : public CInterfaceOf<IColumnProvider>
{
public:
    explicit ItemColumns(IColumnProvider *item) : item(item) {}
    bool queryText(const char *path, std::string_view &text) override
    {
        // The empty path stands for the element itself. For <Item>7</Item>, a request for "value"
        // finds no child with that name, so the second lookup returns "7".
        return item->queryText(path, text) || item->queryText("", text);
    }
    bool queryContents(const char *path, std::string_view &markup) override
    {
        return item->queryContents(path, markup) || item->queryContents("", markup);
    }
    unsigned count(const char *path) override { return item->count(path); }
    IColumnProvider *getChild(const char *path, unsigned i) override { return item->getChild(path, i); }
    // Ignores the path, because the item itself stands in for the field.
    bool isObject(const char *path) override { return item->isObject(""); }

private:
    Linked<IColumnProvider> item;
};
} // namespace

CXmlToRawTransformer::CXmlToRawTransformer(IXmlToRowTransformer &transformer, unsigned readerOptions)
    : transformer(&transformer), readerOptions(readerOptions)
{
}

void CXmlToRawTransformer::transform(IDataVal &out, unsigned length, const void *text, bool isDataset)
{
    Owned<IPropertyTree> tree(
        createPTreeFromXMLString(length, static_cast<const char *>(text), ipt_none, PTreeReaderOptions(readerOptions)));
    transformTree(out, *tree, isDataset);
}

void CXmlToRawTransformer::transformTree(IDataVal &out, const IPropertyTree &tree, bool isDataset)
{
    MemoryBuffer rows;
    NullDiskCallback callback;
    // One provider serves all elements. setRow() must come before the transform, which reads from
    // the current element.
    Owned<ITreeColumnProvider> columns(createTreeColumnProvider());
    for (IPropertyTree &element : eachMatch(tree, isDataset ? "Row" : "Item")) {
        columns->setRow(&element);
        RtlBufferRowBuilder builder(rows);
        if (isDataset) {
            builder.finish(transformer->transform(builder, columns.get(), &callback));
        } else {
            Owned<IColumnProvider> item(new ItemColumns(columns.get()));
            builder.finish(transformer->transform(builder, item.get(), &callback));
        }
    }
    out.set(rows.length(), rows.toByteArray());
}

CCsvToRawTransformer::CCsvToRawTransformer(ICsvToRowTransformer &transformer) : transformer(&transformer) {}

void CCsvToRawTransformer::transform(IDataVal &out, unsigned length, const void *text, bool)
{
    ICsvParameters *parameters = transformer->queryCsvParameters();
    CSVSplitter splitter;
    splitter.init(transformer->getMaxColumns(), parameters, nullptr, nullptr, nullptr, nullptr);
    MemoryBuffer rows;
    auto line = static_cast<const byte *>(text);
    // The step uses the size of the line that was just split, so header lines must be split too,
    // even though they give no row. With one header line and three lines of text, the first pass
    // only lowers the counter to 0 and the other two add rows.
    for (unsigned skipped = parameters->getHeaderLines(); length;
         line += splitter.lineSize(), length -= splitter.lineSize()) {
        splitter.splitLine(length, line);
        if (skipped) {
            --skipped;
            continue;
        }
        RtlBufferRowBuilder builder(rows);
        // The lengths and data describe the line that was split last, so the row is built before
        // the next split.
        builder.finish(transformer->transform(builder, splitter.queryLengths(), splitter.queryData()));
    }
    out.set(rows.length(), rows.toByteArray());
}
