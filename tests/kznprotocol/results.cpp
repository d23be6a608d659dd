// Each kind of result in each form of reply.

#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/resultswriter.h"
#include "platform/runtime/transform.h"
#include "platform/web/httpreply.h"
#include "platform/web/replybuffer.h"
#include "platform/web/safesocket.h"
#include "platform/workunit/workflow.h"
#include "tests/streams/support.h"

#include <future>
#include <thread>

using namespace std::string_literals;

namespace {

using Results = CZorvNativeResultsWriter;

/// What a client gets, over HTTP unless the style says otherwise. Behind each block of a native reply is "|".
std::string written(ResultsStyle style, const std::function<void(Results &)> &write, bool isHttp = true)
{
    const IpAddress loopback("127.0.0.1");
    const Owned<IListenSocket> listener(createListenSocket(0, 5, &loopback));
    const Owned<SafeSocket> reader(new SafeSocket(connectSocket({loopback, listener->queryPort()}, 5000)));
    const Owned<SafeSocket> client(new SafeSocket(listener->accept()));
    const std::string request = isHttp ? "GET / HTTP/1.0\r\n\r\n" : "\0\0\0\0"s;
    reader->querySocket()->write(unsigned(request.size()), request.data());
    HttpHelper http;
    StringBuffer body;
    bool more, isStatus;
    EXPECT_TRUE(client->readBlocktms(body, 5000, &http, more, isStatus, 100));
    auto blocks = std::async(std::launch::async, [&] {
        std::string text;
        for (NativeReplyBlock block; !isHttp && reader->readReplyBlock(block, 10000, 0x100000); text += '|')
            text.append(reinterpret_cast<const char *>(block.data.toByteArray()), block.data.length());
        return text;
    });
    QuietLogger logger;
    style.isHTTP = isHttp;
    {
        Results results(client.get(), logger, std::move(style));
        write(results);
        bool needDelimiter = false;
        if (isHttp)
            results.finalize(results.style.mlFmt == MarkupFmt_JSON ? "," : "", needDelimiter);
    }
    if (!isHttp)
        client->write("\0\0\0", 4);
    body.clear();
    client->queryReply().appendTo(body);
    return std::string(body.text(), body.length()) + blocks.get();
}

ResultsStyle styleOf(TextMarkupFormat markup, bool isRaw = false)
{
    ResultsStyle style;
    style.mlFmt = markup;
    style.isRaw = isRaw;
    return style;
}

TEST(ResultsWriter, ScalarsByFormat)
{
    const byte data[] = {0x0A, 0xFF};
    const int64_t setItems[] = {1, 2};
    const byte decimal[] = {0x01, 0x23, 0x4C}; // digits from the front, then the sign
    Owned<ISetToXmlTransformer> transformer(createSetTransformer("int8"));
    struct
    {
        std::function<void(Results &)> write;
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

void writeRows(Results &results, bool extend = false, int last = 2)
{
    bool isRaw;
    Owned<IZorvResultRows> rows(results.createRows(0));
    Owned<IXmlWriter> writer(rows->addDataset("Out", "Dataset", isRaw, 0, extend, nullptr));
    for (int x = 1; x <= last; x++) {
        writer->outputBeginNested("Row", false);
        writer->outputInt(x, 4, "x");
        writer->outputBeginArray("kids");
        writer->outputBeginNested("kids", false);
        writer->outputInt(7, 4, "k");
        writer->outputEndNested("kids");
        writer->outputEndArray("kids");
        writer->outputEndNested("Row");
        rows->finalizeXmlRow();
    }
    writer->outputEndArray("Row");
    rows->end();
}

TEST(ResultsWriter, ShapesOfADataset)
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
        {adaptive(MarkupFmt_JSON, true, "one", "Other"), ""},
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
        Owned<IZorvResultRows> rows(out.createRows(0));
        Owned<IXmlWriter> writer(rows->addDataset("Out", "Dataset", isRaw, 0, false, nullptr));
        writer->outputBeginNested("Row", false);
        writer->outputBeginNested(nullptr, false);
        writer->outputInt(1, 4, "x");
        writer->outputEndNested(nullptr);
        writer->outputEndNested("Row");
    };
    EXPECT_EQ(written(adaptive(MarkupFmt_XML, true, "one"), unnamedElement), " <one><x>1</x></one>\n");
}

/// An output of so many rows, which are its letter and a number.
class Output
{
public:
    Output(Results &results, unsigned place) : rows(results.createRows(0, place)), letter(char('a' + place)) {}

    void begin()
    {
        bool isRaw;
        writer.take(rows->addDataset("Out", "Dataset", isRaw, XWFnoindent, true, nullptr));
    }
    void write(int number)
    {
        const std::string text = letter + std::to_string(number) + ";";
        if (!writer)
            return rows->appendRawRow(unsigned(text.length()), text.data());
        writer->outputBeginNested("Row", false);
        writer->outputString(unsigned(text.length()), text.data(), "t");
        writer->outputEndNested("Row");
        rows->finalizeXmlRow();
    }
    void end()
    {
        if (writer)
            writer->outputEndArray("Row");
        writer.clear();
        rows->end();
    }
    void writeAll(int numRows)
    {
        begin();
        for (int i = 0; i < numRows; ++i)
            write(i);
        end();
    }

    const Owned<IZorvResultRows> rows;

private:
    Owned<IXmlWriter> writer;
    const char letter;
};

struct Form
{
    ResultsStyle style;
    bool isHttp;
};
std::vector<Form> allForms()
{
    ResultsStyle blocks = styleOf(MarkupFmt_Unknown, true), alone = styleOf(MarkupFmt_JSON);
    blocks.isBlocked = alone.adaptiveRoot = true;
    return {{styleOf(MarkupFmt_XML), true},  {styleOf(MarkupFmt_JSON), true},           {alone, true},
            {styleOf(MarkupFmt_XML), false}, {styleOf(MarkupFmt_Unknown, true), false}, {blocks, false}};
}

TEST(ResultsWriter, OutputsThatWriteAtOnceSayWhatTheySayOneAfterAnother)
{
    constexpr int numOutputs = 4, numRows[numOutputs] = {9000, 3, 0, 12000}; // some are sent while others write
    for (const Form &form : allForms()) {
        auto write = [&](bool atOnce) {
            return written(
                form.style,
                [&](Results &results) {
                    std::vector<std::unique_ptr<Output>> outputs;
                    for (unsigned i = 0; i < numOutputs; ++i)
                        outputs.push_back(std::make_unique<Output>(results, numOutputs - i));
                    std::vector<std::thread> threads;
                    for (unsigned i = numOutputs; i--;) {
                        threads.emplace_back([&, i] { outputs[i]->writeAll(numRows[i]); });
                        if (!atOnce)
                            threads.back().join();
                    }
                    for (std::thread &thread : threads)
                        if (thread.joinable())
                            thread.join();
                },
                form.isHttp);
        };
        auto withoutPieces = [](std::string text) {
            std::erase(text, '|');
            return text;
        };
        const std::string wanted = withoutPieces(write(false));
        EXPECT_GT(wanted.length(), 100000u);
        EXPECT_LT(wanted.find("b11999;"), wanted.find("d2;"));
        EXPECT_LT(wanted.find("d2;"), wanted.find("e0;"));
        EXPECT_TRUE(withoutPieces(write(true)) == wanted);
    }
}

TEST(ResultsWriter, WhatFailedOrRunsAgainLeavesNothing)
{
    auto write = [](Results &results) {
        Output first(results, 1), absent(results, 2), last(results, 3);
        first.writeAll(1);
        {
            Output cut(results, 4);
            cut.begin();
            cut.write(0);
            cut.rows->drop();
        }
        runningItem = 7;
        results.setResultInt("n", 1, 5, 4);
        mayRunningItemRepeat = true;
        results.beginGraph();
        runningItem = 0;
        mayRunningItemRepeat = false;
        Output(results, 1).writeAll(20000); // more than a native client gets at a time
        results.forgetItem(7);
        last.writeAll(1);
        results.setResultInt("n", 1, 6, 4);
    };
    EXPECT_EQ(written(styleOf(MarkupFmt_JSON), write),
              "\"Out\": {\"Row\": [{\"t\": \"b0;\"},{\"t\": \"d0;\"}]},\"n\": {\"Row\": [{\"n\": 6}]}");
    EXPECT_EQ(written(styleOf(MarkupFmt_Unknown, true), write, false), "b0;d0;|\6\0\0\0\0\0\0\0|"s);
}

} // namespace
