// Each kind of result in each form of reply.

#include "kzn/kznprotocol/resultswriter.h"
#include "platform/runtime/transform.h"
#include "platform/web/replybuffer.h"
#include "tests/streams/support.h"

using namespace std::string_literals;

namespace {

/// What one result looks like, without a client: it is taken from the buffer as an HTTP reply takes it.
std::string written(ResultsStyle style, const std::function<void(CZorvNativeResultsWriter &)> &write)
{
    QuietLogger logger;
    style.isHTTP = true;
    CZorvNativeResultsWriter results(reinterpret_cast<SafeSocket *>(1), logger, std::move(style)); // never called
    write(results);
    results.flush();
    std::string text;
    MemoryBuffer piece;
    while (results.queryResult(0).takePayload(piece))
        text.append(reinterpret_cast<const char *>(piece.toByteArray()), piece.length());
    return text;
}

ResultsStyle styleOf(TextMarkupFormat markup, bool isRaw = false)
{
    ResultsStyle style;
    style.mlFmt = markup;
    style.isRaw = isRaw;
    return style;
}

TEST(Results, ScalarsByFormat)
{
    const byte data[] = {0x0A, 0xFF};
    const int64_t setItems[] = {1, 2};
    const byte decimal[] = {0x01, 0x23, 0x4C}; // digits from the front, then the sign
    Owned<ISetToXmlTransformer> transformer(createSetTransformer("int8"));
    struct
    {
        std::function<void(CZorvNativeResultsWriter &)> write;
        std::string xml, json, text, raw;
    } cases[] = {
        {[](auto &out) { out.setResultBool("r", 0, true); }, "true", "true", "true", "\1"},
        {[&](auto &out) { out.setResultData("r", 0, 2, data); }, "0AFF", "\"0AFF\"", "0AFF", "\x0A\xFF"},
        {[](auto &out) { out.setResultInt("r", 0, -5, 4); }, "-5", "-5", "-5", "\xFB\xFF\xFF\xFF\xFF\xFF\xFF\xFF"},
        {[](auto &out) { out.setResultUInt("r", 0, 5, 4); }, "5", "5", "5", "\5\0\0\0\0\0\0\0"s},
        {[](auto &out) { out.setResultReal("r", 0, 0.5); }, "0.5", "0.5", "0.5", "\0\0\0\0\0\0\xE0\x3F"s},
        {[](auto &out) { out.setResultString("r", 0, 3, "a<\""); }, "a&lt;&quot;", "\"a<\\\"\"", "a<\"", "a<\""},
        {[](auto &out) { out.setResultVarUnicode("r", 0, u"\u00e9"); }, "\u00e9", "\"\u00e9\"", "\u00e9", "\xE9\0"s},
        {[&](auto &out) { out.setResultSet("r", 0, false, 16, setItems, transformer.get()); },
         "<Item>1</Item><Item>2</Item>", "{\"Item\": [1,2]}", "[1,2]",
         std::string(reinterpret_cast<const char *>(setItems), 16)},
        {[&](auto &out) { out.setResultDecimal("r", 0, 3, 2, true, decimal); }, "12.34", "12.34", "12.34",
         "\x01\x23\x4C"},
    };
    for (auto &c : cases) {
        EXPECT_EQ(written(styleOf(MarkupFmt_XML), c.write),
                  "<Dataset name=\"r\">\n <Row><r>" + c.xml + "</r></Row>\n</Dataset>\n");
        EXPECT_EQ(written(styleOf(MarkupFmt_JSON), c.write), "\"r\": {\"Row\": [{\"r\": " + c.json + "}]}");
        EXPECT_EQ(written(styleOf(MarkupFmt_Unknown), c.write), "[r]\n" + c.text + "\n");
        EXPECT_EQ(written(styleOf(MarkupFmt_Unknown, true), c.write), c.raw);
    }
    EXPECT_EQ(written(styleOf(MarkupFmt_CSV), [](auto &out) { out.setResultString("r", 0, 5, "a,\"b\""); }),
              "\"a,\"\"b\"\"\"\n");
    auto setAll = [&](auto &out) { out.setResultSet("r", 0, true, 0, "", transformer.get()); };
    EXPECT_EQ(written(styleOf(MarkupFmt_Unknown), setAll), "[r]\n[*]\n");
    EXPECT_EQ(errorOf([] {
                  written(styleOf(MarkupFmt_XML), [](auto &out) { out.setResultRaw("r", 0, 1, "x"); });
              }).substr(0, 22),
              "1417: UNIMPLEMENTED at");
}

void writeRows(CZorvNativeResultsWriter &results, bool extend = false, int last = 2)
{
    bool isRaw;
    Owned<IXmlWriter> writer(results.addDataset("Out", 0, "Dataset", isRaw, 0, extend, nullptr));
    for (int x = 1; x <= last; x++) {
        writer->outputBeginNested("Row", false);
        writer->outputInt(x, 4, "x");
        writer->outputBeginArray("kids");
        writer->outputBeginNested("kids", false);
        writer->outputInt(7, 4, "k");
        writer->outputEndNested("kids");
        writer->outputEndArray("kids");
        writer->outputEndNested("Row");
        results.finalizeXmlRow(0);
    }
    writer->outputEndArray("Row");
}

TEST(Results, ShapesOfADataset)
{
    auto adaptive = [](TextMarkupFormat markup, bool firstRow, const char *tag, const char *filter = "Out") {
        ResultsStyle style = styleOf(markup);
        style.adaptiveRoot = true;
        style.onlyUseFirstRow = firstRow;
        style.tagName.set(tag);
        style.resultFilter.set(filter);
        return style;
    };
    auto row = [](int x) { return "{\"x\": " + std::to_string(x) + ",\"kids\": [{\"k\": 7}]}"; };
    auto element = [](const std::string &name, int x) {
        return " <" + name + "><x>" + std::to_string(x) + "</x><kids><k>7</k></kids></" + name + ">\n";
    };
    std::string rows = element("Row", 1) + element("Row", 2);
    struct
    {
        ResultsStyle style;
        std::string text;
    } cases[] = {
        {styleOf(MarkupFmt_XML), "<Dataset name=\"Out\">\n" + rows + "</Dataset>\n"},
        {styleOf(MarkupFmt_JSON), "\"Out\": {\"Row\": [" + row(1) + "," + row(2) + "]}"},
        {adaptive(MarkupFmt_XML, false, "all"), "<all>" + rows + "</all>"},
        {adaptive(MarkupFmt_JSON, false, "all"), "[" + row(1) + "," + row(2) + "]"},
        {adaptive(MarkupFmt_XML, true, "one"), element("one", 1)},
        {adaptive(MarkupFmt_JSON, true, "one"), row(1)},
        {adaptive(MarkupFmt_JSON, true, "one", "Other"), "\"Out\": {\"Row\": [" + row(1) + "," + row(2) + "]}"},
    };
    for (auto &c : cases)
        EXPECT_EQ(written(c.style, [](auto &out) { writeRows(out); }), c.text);

    auto sameNumber = [](auto &out) {
        writeRows(out);
        writeRows(out, false, 1);
    };
    EXPECT_EQ(written(styleOf(MarkupFmt_JSON), sameNumber),
              "\"Out\": {\"Row\": [" + row(1) + "," + row(2) + "]},\"Out\": {\"Row\": [" + row(1) + "]}");

    auto extended = [](auto &out) {
        writeRows(out, false, 0);
        writeRows(out, true, 1);
        writeRows(out, true);
        writeRows(out, true, 0);
    };
    std::string all = "[" + row(1) + "," + row(1) + "," + row(2) + "]";
    EXPECT_EQ(written(styleOf(MarkupFmt_JSON), extended), "\"Out\": {\"Row\": " + all + "}");
    EXPECT_EQ(written(adaptive(MarkupFmt_JSON, false, "all"), extended), all);
    EXPECT_EQ(written(adaptive(MarkupFmt_JSON, true, "one"), extended), row(1));
    EXPECT_EQ(written(adaptive(MarkupFmt_XML, true, "one"), extended), element("one", 1));

    auto unnamedElement = [](auto &out) {
        bool isRaw;
        Owned<IXmlWriter> writer(out.addDataset("Out", 0, "Dataset", isRaw, 0, false, nullptr));
        writer->outputBeginNested("Row", false);
        writer->outputBeginNested(nullptr, false);
        writer->outputInt(1, 4, "x");
        writer->outputEndNested(nullptr);
        writer->outputEndNested("Row");
    };
    EXPECT_EQ(written(adaptive(MarkupFmt_XML, true, "one"), unnamedElement), " <one><x>1</x></one>\n");
}

} // namespace
