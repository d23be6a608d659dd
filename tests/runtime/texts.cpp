/*
 * Checks how rows turn into XML, JSON and plain text and how texts turn back into rows. For the
 * way back, TreeWriter records a row's output as a tree of nodes and NodeProvider offers that tree
 * to a transformer as parsed columns, so no parser is needed. Other tests compare two routes to
 * the same result, or give conversion functions malformed and overflowing input. Random input
 * comes from generators with fixed seeds, so a failure can be repeated.
 */
#include "platform/runtime/conversions.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/textwriters.h"
#include "platform/runtime/transform.h"
#include "support.h"
#include <charconv>
#include <cmath>
#include <random>
#include <vector>

using quirnmem::OwnedRow;

// ---- Writers ---------------------------------------------------------------------------------------------------

static void writeSample(IXmlWriter &out)
{
    // Two rows, so that what stands between rows shows as well. The first text has a character to
    // escape and a trailing blank for XWFtrim; the empty value has a name with a blank, which
    // comes out as bad_name.
    for (int i = 0; i < 2; i++) {
        out.outputBeginNested("Row", true);
        out.outputInt(i, 4, "@id");
        out.outputString(3, "a< ", "text");
        out.outputString(0, "", "bad name");
        // False keeps the children of "in" on one line, while true for "Row" gives each child its
        // own line when indenting.
        out.outputBeginNested("in", false);
        out.outputReal(i ? NAN : 0.5, "x");
        out.outputData(2, "\1\xAB", "d");
        out.outputEndNested("in");
        out.outputEndNested("Row");
    }
}

TEST(XmlWriter, LinesFollowTheFlags)
{
    // XWFopt leaves out the empty bad_name, XWFexpandempty writes it as a pair of tags instead of
    // one, and XWFtrim cuts the blank at the end of the text. With XWFonlyindentroot just the end
    // of each Row breaks the line.
    struct
    {
        unsigned flags, indent;
        const char *text;
    } cases[] = {
        {0, 1,
         " <Row id=\"0\">\n  <text>a&lt; </text>\n  <bad_name/>\n  <in><x>0.5</x><d>01AB</d></in>\n </Row>\n"
         " <Row id=\"1\">\n  <text>a&lt; </text>\n  <bad_name/>\n  <in><x>NaN</x><d>01AB</d></in>\n </Row>\n"},
        {XWFnoindent | XWFtrim | XWFopt, 1,
         "<Row id=\"0\"><text>a&lt;</text><in><x>0.5</x><d>01AB</d></in></Row>"
         "<Row id=\"1\"><text>a&lt;</text><in><x>NaN</x><d>01AB</d></in></Row>"},
        {XWFonlyindentroot | XWFexpandempty, 0,
         "<Row id=\"0\"><text>a&lt; </text><bad_name></bad_name><in><x>0.5</x><d>01AB</d></in></Row>\n"
         "<Row id=\"1\"><text>a&lt; </text><bad_name></bad_name><in><x>NaN</x><d>01AB</d></in></Row>\n"},
    };
    for (auto &c : cases) {
        CommonXmlWriter out(c.flags, c.indent);
        writeSample(out);
        EXPECT_STREQ(out.str(), c.text);
    }
}

TEST(JsonWriter, RowsWrittenOneByOneAreValidTogether)
{
    StringBuffer file;
    buildJsonHeader(file, nullptr, "Row");
    Owned<IXmlWriterExt> out(createIXmlWriterExt(XWFonlyindentroot, 0, nullptr, WTJSONRootless));
    out->outputBeginArray("Row");
    for (int i = 0; i < 2; i++) {
        // Drops the text but not the state: the writer still knows that the array has an element,
        // so the second row begins with a comma and a line break. That is why the pieces fit
        // together in the file.
        out->clear();
        out->outputBeginNested("Row", false);
        // JSON has no infinity, so the second row gets null.
        out->outputReal(i ? INFINITY : 1, "x");
        // The path opens an object "tags" with an array "Item" in it; values written under the
        // name Item become bare elements.
        out->outputBeginArray("tags/Item");
        out->outputString(2, "\"\n", "Item");
        out->outputBool(true, "Item");
        out->outputEndArray("tags/Item");
        out->outputEndNested("Row");
        file.append(out->str());
    }
    file.append('\n');
    buildJsonFooter(file, nullptr, "Row");
    EXPECT_STREQ(file.text(), "{\"Row\": [{\"x\": 1,\"tags\": {\"Item\": [\"\\\"\\n\",true]}},\n"
                              "{\"x\": null,\"tags\": {\"Item\": [\"\\\"\\n\",true]}}\n]}");
}

TEST(Writers, FlusherGetsWholeElementsAndTheRest)
{
    struct Sink : IXmlStreamFlusher
    {
        std::vector<std::pair<size_t, bool>> taken;
        void takeText(StringBuffer &text, bool closing) override
        {
            taken.emplace_back(text.length(), closing);
            // The text is the writer's own buffer, passed by reference; emptying it here keeps it
            // from being handed over again.
            text.clear();
        }
    };
    for (XmlWriterType type : {WTStandard, WTJSONRootless}) {
        Sink sink;
        Owned<IXmlWriterExt> out(createIXmlWriterExt(XWFnoindent, 0, &sink, type));
        std::string large(20000, 'x');
        for (int i = 0; i < 3; i++) {
            out->outputBeginNested("Row", false);
            out->outputString(unsigned(large.size()), large.data(), "a");
            out->outputEndNested("Row");
        }
        // A row is a little over 20000 characters, so a single flush beyond 40000 means that at
        // least two rows were gathered before any text was handed over.
        ASSERT_EQ(sink.taken.size(), 1u);
        EXPECT_GT(sink.taken[0].first, 40000u);
        // Releases the writer itself, not just its text, and the rest is handed over with closing
        // set. The sink is declared first so that it still exists then.
        out.clear();
        ASSERT_EQ(sink.taken.size(), 2u);
        EXPECT_TRUE(sink.taken[1].second);
    }
}

// ---- There and back --------------------------------------------------------------------------------------------

// Builds a tree of what is written, which can then be read as parsed text.
struct Node
{
    std::string name, text;
    // Held by pointer so that a node keeps its address while its parent's list grows;
    // TreeWriter::open relies on that.
    std::vector<std::unique_ptr<Node>> children;
};

// Each value becomes a leaf under the innermost open element, which is last in the stack. Begin
// and end push and pop, so they must pair up to leave the root at the bottom. Numbers, booleans
// and data are stored as text, since that is what a column provider gives out.
class TreeWriter : public CommonXmlWriter
{
public:
    TreeWriter() : CommonXmlWriter(XWFnoindent) {}
    void outputBeginNested(const char *name, bool) override
    {
        open.back()->children.push_back(std::make_unique<Node>(Node{name, "", {}}));
        open.push_back(open.back()->children.back().get());
    }
    void outputEndNested(const char *) override { open.pop_back(); }
    void outputString(unsigned len, const char *text, const char *name) override { add(name, {text, len}); }
    void outputBool(bool value, const char *name) override { add(name, value ? "true" : "false"); }
    void outputInt(int64_t value, unsigned, const char *name) override { add(name, std::to_string(value)); }
    void outputUInt(uint64_t value, unsigned, const char *name) override { add(name, std::to_string(value)); }
    void outputReal(double value, const char *name) override
    {
        StringBuffer text;
        add(name, text.append(value).text());
    }
    void outputDecimal(const void *value, unsigned len, unsigned precision, bool isSigned, const char *name) override
    {
        StringBuffer text;
        add(name, (isSigned ? outputXmlDecimal : outputXmlUDecimal)(value, len, precision, nullptr, text).text());
    }
    void outputData(unsigned len, const void *data, const char *name) override
    {
        StringBuffer text;
        add(name, text.appendHex(len, data).text());
    }
    Node root;

private:
    void add(const char *name, std::string text)
    {
        open.back()->children.push_back(std::make_unique<Node>(Node{name, text, {}}));
    }
    std::vector<Node *> open{&root};
};

// Refers to a node without owning it, so the tree must outlive the provider and the views that
// queryText gives out.
class NodeProvider : public CInterfaceOf<IColumnProvider>
{
public:
    explicit NodeProvider(const Node &node) : node(node) {}
    bool queryText(const char *path, std::string_view &text) override
    {
        // An absent column gives false, one that is there but blank gives true with an empty text.
        // Of several matches the first counts.
        auto found = find(path);
        if (found.empty())
            return false;
        text = found[0]->text;
        return true;
    }
    bool queryContents(const char *, std::string_view &) override { return false; }
    unsigned count(const char *path) override { return unsigned(find(path).size()); }
    // The caller owns the new provider; i has to be below count(path).
    IColumnProvider *getChild(const char *path, unsigned i) override { return new NodeProvider(*find(path)[i]); }

private:
    std::vector<const Node *> find(std::string path)
    {
        // Walks the path level by level and keeps all nodes that match so far. For addr/city the
        // first round takes the children named addr, the second their children named city. A
        // segment that starts with * matches each child, and an empty path gives the node itself.
        std::vector<const Node *> found{&node};
        for (size_t at = 0; at < path.size();) {
            // Without a further slash, find gives npos; min then ends the last segment with the
            // path, and the step to slash + 1 ends the loop.
            size_t slash = std::min(path.find('/', at), path.size());
            std::vector<const Node *> next;
            for (const Node *parent : found)
                for (auto &child : parent->children)
                    if (path[at] == '*' || child->name == path.substr(at, slash - at))
                        next.push_back(child.get());
            found = std::move(next);
            at = slash + 1;
        }
        return found;
    }
    const Node &node;
};

// Writes one row as XML and JSON, then records it in a tree and builds it anew from there in both
// the memory form and the disk form. The results are compared as stored bytes, which do not depend
// on where child rows lie in memory.
TEST_F(RowTest, RowsComeBackFromTheirMarkup)
{
    Owned<IOutputMetaData> meta(createRecordMeta("bool b; bigint4 i; unsigned8 u; real8 r; decimal7_2 d; string5 "
                                                 "addr.city; string addr.zip; data x; set<string2> codes; "
                                                 "set<int4> all; dataset{int4 v; data2 w} rows"));
    IOutputMetaData *child = meta->queryChildMeta(0);
    RtlLinkedDatasetBuilder rows(&allocatorOf(child));
    for (int i = 0; i < 3; i++)
        rows.append(make(child, [&](RtlRowWriter &out) {
                        return out.put(i).put(std::string_view("\xAB\1", 2)).finish();
                    }).detach());
    OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) {
        out.put(true)
            .put(-5)
            .put(UINT64_MAX)
            .put(0.1)
            .put(-3.25)
            .put(std::string_view("Bern"))
            .put(std::string_view("a\xE9"));
        // The data needs an explicit length as it starts with a zero byte. Set sizes are in bytes:
        // 4 bytes of string2 are the items "ab" and "c ", whose blank is not written. True as
        // first argument makes a set of all values, which has no items.
        return out.put(std::string_view("\0\xFF", 2))
            .putSet(false, 4, "abc ")
            .putSet(true, 0, nullptr)
            .putRows(rows.count(), rows.linkRows())
            .finish();
    });
    CommonXmlWriter xml(XWFnoindent);
    meta->toXML(static_cast<const byte *>(row.get()), xml);
    EXPECT_STREQ(
        xml.str(),
        "<b>true</b><i>-5</i><u>18446744073709551615</u><r>0.1</r><d>-3.25</d>"
        "<addr><city>Bern</city><zip>a\xC3\xA9</zip></addr><x>00FF</x>"
        "<codes><Item>ab</Item><Item>c</Item></codes><all><All>true</All></all>"
        "<rows><Row><v>0</v><w>AB01</w></Row><Row><v>1</v><w>AB01</w></Row><Row><v>2</v><w>AB01</w></Row></rows>");
    CommonJsonWriter json(XWFnoindent);
    // JSON fields need an object around them; the null name gives one without a key.
    json.outputBeginNested(nullptr, false);
    meta->toXML(static_cast<const byte *>(row.get()), json);
    json.outputEndNested(nullptr);
    EXPECT_STREQ(
        json.str(),
        "{\"b\": true,\"i\": -5,\"u\": 18446744073709551615,\"r\": 0.1,\"d\": -3.25,"
        "\"addr\": {\"city\": \"Bern\",\"zip\": \"a\xC3\xA9\"},\"x\": \"00FF\","
        "\"codes\": {\"Item\": [\"ab\",\"c\"]},\"all\": {\"All\": true},"
        "\"rows\": {\"Row\": [{\"v\": 0,\"w\": \"AB01\"},{\"v\": 1,\"w\": \"AB01\"},{\"v\": 2,\"w\": \"AB01\"}]}}");

    TreeWriter tree;
    meta->toXML(static_cast<const byte *>(row.get()), tree);
    for (IOutputMetaData *format : {meta.get(), rtlDiskForm(meta.get())}) {
        Owned<IColumnProvider> columns(new NodeProvider(tree.root));
        RtlDynamicRowBuilder builder(&allocatorOf(format));
        OwnedRow read(builder.finish(queryXmlTransformer(format)->transform(builder, columns.get(), nullptr)));
        std::string wanted = storedBytes(meta.get(), row.get());
        // The zip grows from 2 bytes to 3, as E9 becomes C3 A9, so the length in front of it
        // changes too. The 7 has to be given because the new bytes contain zeros.
        wanted.replace(wanted.find("\2\0\0\0a\xE9"), 6, "\3\0\0\0a\xC3\xA9", 7); // came back as UTF-8
        EXPECT_EQ(storedBytes(format, read.get()), wanted);
    }
}

TEST_F(RowTest, NumbersInTextsAreNumbersOfTheirFields)
{
    // Field type, text and what the field gives back; null means that the text has to be refused.
    // Blanks around a number are accepted and an empty text is 0. An integer may have a point or
    // an exponent if its value is whole, as in 5.0 and -2e3. decimal5_2 has room for three digits
    // before the point, so 1234.5 does not fit. An unknown word is false for a bool, not an error.
    const std::tuple<const char *, const char *, const char *> cases[] = {
        {"unsigned1", "255", "255"},
        {"unsigned1", " 7 ", "7"},
        {"unsigned1", "", "0"},
        {"unsigned1", "256", nullptr},
        {"unsigned1", "-1", nullptr},
        {"unsigned1", "0x10", nullptr},
        {"int4", "5.0", "5"},
        {"int4", "-2e3", "-2000"},
        {"int4", "1.5", nullptr},
        {"int4", "12abc", nullptr},
        {"int4", "true", nullptr},
        {"bigint8", "-9223372036854775808", "-9223372036854775808"},
        {"unsigned8", "18446744073709551616", nullptr},
        {"real8", "+1e-3", "0.001"},
        {"real8", "1,5", nullptr},
        {"real4", "1e300", nullptr},
        {"real4", "-5.55", "-5.55"},
        {"decimal5_2", "123.45", "123.45"},
        {"decimal5_2", "1234.5", nullptr},
        {"bool", "nonsense", "false"},
        {"bool", " Yes", "true"},
        {"bool", "on", "true"},
        {"bool", "0.0", "false"},
    };
    for (const auto &[type, text, expected] : cases) {
        Owned<IOutputMetaData> meta(createRecordMeta((std::string(type) + " amount").c_str()));
        const Node node{"Row", "", {}};
        const_cast<Node &>(node).children.push_back(std::make_unique<Node>(Node{"amount", text, {}}));
        Owned<IColumnProvider> columns(new NodeProvider(node));
        RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
        SimpleOutputWriter out;
        // The writer lives outside this function, so it can be checked after an error too: it is
        // still empty if the transform threw before toXML.
        const std::string error = errorOf([&] {
            OwnedRow row(builder.finish(queryXmlTransformer(meta.get())->transform(builder, columns.get(), nullptr)));
            meta->toXML(static_cast<const byte *>(row.get()), out);
        });
        EXPECT_EQ(out.str(), std::string(expected ? expected : "")) << type << " " << text;
        // A refusal counts only if its message names the type of the field, and a good value must
        // not bring that message.
        EXPECT_EQ(error.find("is not a valid " + std::string(type)) != error.npos, !expected)
            << type << " " << text << " " << error;
    }
}

TEST(Numbers, ShortRealsHaveTheirShortestText)
{
    Owned<IOutputMetaData> meta(createRecordMeta("real4 n"));
    const RtlFieldType &field = meta->queryTypeInfo()->typeOf(0);
    std::mt19937 random(1);
    for (unsigned i = 0; i < 100000; i++) {
        // Random bits instead of random values reach NaN, denormal numbers and the whole range of
        // exponents.
        const uint32_t bits = random();
        float value;
        memcpy(&value, &bits, sizeof(value));
        char shortest[32];
        *std::to_chars(shortest, std::end(shortest), value).ptr = 0;
        StringBuffer text;
        field.appendText(reinterpret_cast<const byte *>(&bits), text);
        ASSERT_STREQ(text.text(), shortest);
        uint32_t back = 0;
        // NaN and infinity have a text but are not read back.
        if (std::isfinite(value)) {
            ASSERT_TRUE(rtlStoreText(field, reinterpret_cast<byte *>(&back), text.text(), size32_t(text.length())));
            // Comparing bits asks for an exact way back, with no tolerance.
            ASSERT_EQ(back, bits) << text.text();
        }
    }
}

// Digits alone are read without a look at the field's type; a blank in front has the text read as that type's numbers
// are.
TEST(Numbers, OfDigitsAloneAreThoseOfAnyText)
{
    std::mt19937_64 random(1);
    for (const char *type : {"bool", "int1", "unsigned3", "int8", "unsigned8", "bigint5", "bigunsigned8", "real4",
                             "real8", "decimal5_2", "decimal32_0", "udecimal20_1", "udecimal32_30"}) {
        Owned<IOutputMetaData> meta(createRecordMeta((std::string(type) + " n").c_str()));
        const RtlFieldType &field = meta->queryTypeInfo()->typeOf(0);
        for (unsigned i = 0; i < 5000; i++) {
            std::string text = " ";
            // 1 to 21 digits, as the largest 64-bit number has 20. Odd rounds use all ten digits,
            // even ones just 0 and 1, which gives more leading zeros: 0000101 has seven digits and
            // still fits int1.
            for (unsigned length = 1 + unsigned(random() % 21); length; length--)
                text += char('0' + random() % 10 % (i % 2 ? 10 : 2));
            // Both start as zeros because a type fills just its own size while the comparison
            // covers the whole arrays, also after a refused text.
            byte digits[MaxDecimalBytes] = {}, any[MaxDecimalBytes] = {};
            // Starts behind the blank and so sees digits alone; the next call gets the blank as
            // well.
            const bool fits = rtlStoreText(field, digits, text.data() + 1, size32_t(text.size() - 1));
            ASSERT_EQ(rtlStoreText(field, any, text.data(), size32_t(text.size())), fits) << type << text;
            ASSERT_EQ(memcmp(digits, any, sizeof(any)), 0) << type << text;
        }
    }
}

TEST_F(RowTest, JSONLeavesOutEmptyFieldsWhenAsked)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("string a; string4 b; data c; data2 d; real8 e; real4 f; int2 g; string h"));
    const std::string backslash = "a\\b \xE9  ";
    RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
    RtlRowWriter values(builder, *meta->queryTypeInfo());
    // The first four fields stay empty, but d has a fixed length and still holds two zero bytes.
    // That is why it is written as 0000 even with XWFopt, which leaves out a, b and c.
    values.skip().skip().skip().skip().put(NAN).put(-0.5).put(-3).put(std::string_view(backslash));
    OwnedRow row(builder.finish(values.finish()));
    const std::pair<unsigned, const char *> cases[] = {
        {XWFnoindent,
         R"({"@n": "1","a": "","b": "","c": "","d": "0000","e": null,"f": -0.5,"g": -3,"h": "a\\b é  "},{})"},
        {XWFnoindent | XWFtrim | XWFopt, R"({"@n": "1","d": "0000","e": null,"f": -0.5,"g": -3,"h": "a\\b é"},{})"},
    };
    for (auto &[flags, wanted] : cases) {
        CommonJsonWriter json(flags);
        json.outputBeginNested(nullptr, false);
        json.outputString(1, "1", "@n");
        meta->toXML(static_cast<const byte *>(row.get()), json);
        json.outputEndNested(nullptr);
        // A second object without fields has to come out as {} behind a comma, with nothing
        // carried over from the first.
        json.outputBeginNested(nullptr, false);
        json.outputEndNested(nullptr);
        EXPECT_STREQ(json.str(), wanted);
    }
}

TEST_F(RowTest, JSONRowsAreLikeTheirFieldsOneByOne)
{
    struct OneByOne : CommonJsonWriter
    {
        using CommonJsonWriter::CommonJsonWriter;
        // False declines the whole record, so the fields arrive through the single output calls
        // instead. The plain writer must give the same text as this one.
        bool outputRecord(const JsonRecord &, const byte *) override { return false; }
    };
    // The later pieces bring characters to escape and bytes that are not valid UTF-8: half
    // sequences, an overlong form and a surrogate. Pieces can also join up, as C3 followed by A4
    // makes ä.
    const char *pieces[] = {"a",        "7 bytes", "8 bytes.",     "ß",  "ж",    "\u0080", "€",
                            "😀",        "\"",      "\\",           "\n", "\x7F", "\xC3",   "\xA4",
                            "\xC1\xBF", "\x1F",    "\xED\xA0\x80", " "};
    Owned<IOutputMetaData> meta(createRecordMeta("string a; string11 b; unsigned3 c; bigint8 d; string e"));
    std::mt19937 random(7);
    for (unsigned i = 0; i < 30000; i++) {
        RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
        RtlRowWriter values(builder, *meta->queryTypeInfo());
        auto text = [&] {
            std::string made;
            // Up to five pieces. Three times out of four the choice is among the first six, so
            // ordinary characters surround the odd ones.
            for (unsigned count = unsigned(random() % 6); count; count--)
                made += pieces[random() % (random() % 4 ? 6 : std::size(pieces))];
            return made;
        };
        // The operators bind in the order %, >>, &: a random number is shifted by 0 to 31 bits,
        // which varies its count of digits, and cut to the 24 bits of unsigned3. The second text
        // goes into string11, which can split a character: "8 bytes." and two ß make 12 bytes.
        values.put(text()).put(text()).put(random() >> random() % 32 & 0xFFFFFF);
        values.put(-int64_t(random() >> random() % 32)).put(text());
        OwnedRow row(builder.finish(values.finish()));
        auto write = [&](auto &&json) {
            json.outputBeginNested(nullptr, false);
            meta->toXML(static_cast<const byte *>(row.get()), json);
            json.outputEndNested(nullptr);
            return std::string(json.str(), json.length());
        };
        const unsigned flags = XWFnoindent | (i % 2 ? XWFtrim | XWFopt : 0);
        ASSERT_EQ(write(CommonJsonWriter(flags)), write(OneByOne(flags)));
    }
}

TEST_F(RowTest, CsvColumnsBecomeFields)
{
    Owned<IOutputMetaData> meta(createRecordMeta("int4 a; string b; real8 c; string d; set<string> e"));
    // Columns come already split, so the comma in b is plain text. A null column of length 0
    // counts as empty; empty gives 0 for the real and no items for the list.
    const char *data[] = {"12", "x,y", "", nullptr, ""};
    unsigned lengths[] = {2, 3, 0, 0, 0};
    RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
    OwnedRow row(builder.finish(queryCsvTransformer(meta.get())->transform(builder, lengths, data)));
    SimpleOutputWriter out;
    meta->toXML(static_cast<const byte *>(row.get()), out);
    EXPECT_STREQ(out.str(), "12,x,y,0,");
    data[2] = "zz";
    lengths[2] = 2;
    EXPECT_EQ(errorOf([&] { queryCsvTransformer(meta.get())->transform(builder, lengths, data); }),
              "3002: Field \"c\": \"zz\" is not a valid real8");
    // c is made valid again, so that the list in e is the only column left to refuse.
    data[2] = "";
    data[4] = "x";
    lengths[2] = 0;
    lengths[4] = 1;
    EXPECT_EQ(errorOf([&] { queryCsvTransformer(meta.get())->transform(builder, lengths, data); }),
              "3002: e is a list, so it cannot be read from a column of CSV");
    EXPECT_NE(errorOf([] { rtlNeedCsvTransformer(nullptr); }), "");
}

TEST(SetTransformer, WritesItemsOrAll)
{
    Owned<ISetToXmlTransformer> numbers(createSetTransformer("unsigned2"));
    auto write = [&](auto &&out, bool all, unsigned len) {
        // The bytes are little-endian unsigned2 items, so 4 of them are 1 and 2. With all set no
        // items are written.
        numbers->toXML(all, len, "\1\0\2\0", out);
        return std::string(out.str());
    };
    EXPECT_EQ(write(CommonXmlWriter(XWFnoindent), false, 4), "<Item>1</Item><Item>2</Item>");
    EXPECT_EQ(write(CommonJsonWriter(XWFnoindent), false, 4), "{\"Item\": [1,2]}");
    EXPECT_EQ(write(CommonJsonWriter(XWFnoindent), true, 0), "{\"All\": true}");
    StringBuffer text;
    numbers->toText(false, 4, "\1\0\2\0", text);
    EXPECT_STREQ(text.text(), "1,2");
    // 3 bytes are one item and a half.
    EXPECT_TRUE(errorOf([&] { numbers->toText(false, 3, "\1\0\2", text); }).starts_with("3001:"));
}

// ---- Conversions -----------------------------------------------------------------------------------------------

TEST(Conversions, Texts)
{
    // Leading blanks are skipped, reading stops at the first character that is not a digit, and
    // numbers out of range end at the nearest limit instead of wrapping.
    EXPECT_EQ(rtlStrToInt8(5, "  -12"), -12);
    EXPECT_EQ(rtlStrToInt8(3, "1a2"), 1);
    EXPECT_EQ(rtlStrToInt8(20, "-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(rtlStrToInt8(19, "9223372036854775808"), INT64_MAX);
    EXPECT_EQ(rtlStrToInt8(20, "-9999999999999999999"), INT64_MIN);

    StringBuffer out;
    // Valid sequences are kept and other bytes are taken as Windows-1252. E4 lacks its followers
    // and becomes ä, C3 before E2 becomes Ã, and the cut-off E2 82 becomes â and U+201A.
    EXPECT_STREQ(rtlToUtf8(out, 14, "abcdefgh\xC3\xA4\xE4\xC3\xE2\x82").text(),
                 "abcdefgh\xC3\xA4\xC3\xA4\xC3\x83\xC3\xA2\xE2\x80\x9A");
    // All five bytes start as zero; the call fills 4 and the last one ends the string.
    char fixed[5] = "";
    // After "ab" 2 bytes are left, too few for the 3 of the euro sign, so it is dropped whole, the
    // rest is filled with blanks and d does not move up. The literal is split because d would
    // otherwise join the hex escape.
    rtlUtf8ToStr(4, fixed, 6,
                 "ab\xE2\x82\xAC"
                 "d");
    EXPECT_STREQ(fixed, "ab  ");

    UChar *wide;
    unsigned units, len;
    // The first four bytes are one character beyond 16 bits and take two units; the stray FF
    // becomes the replacement character FFFD. With z that makes 4 units.
    rtlUtf8ToUnicodeX(units, wide, 6, "\xF0\x9F\x98\x80\xFFz");
    EXPECT_EQ(std::u16string(wide, units), u"\xD83D\xDE00\xFFFDz");
    EXPECT_EQ(rtlUnicodeStrlen(wide), 4u);
    char *narrow;
    // A low surrogate without its partner becomes the replacement character too, EF BF BD in
    // UTF-8.
    rtlUnicodeToUtf8X(len, narrow, 2, u"\xDE00z");
    EXPECT_EQ(std::string(narrow, len), "\xEF\xBF\xBDz");
    rtlFree(wide);
    rtlFree(narrow);
}

TEST(Conversions, TagsOfEventsAndErrors)
{
    // a1 is passed over although it begins like a; attributes are ignored and entities decoded. An
    // empty or unclosed tag gives an empty text, as does a root other than Event. Text without
    // markup comes back whole, as does any text when the tag is null.
    const char *cases[][3] = {{"<Event><a1>no</a1><a x='1'>b&amp;c</a></Event>", "a", "b&c"},
                              {"<Event><a/></Event>", "a", ""},
                              {"<Other><a>1</a></Other>", "a", ""},
                              {"plain", "a", "plain"},
                              {"<Event><a>1</a></Event>", nullptr, "<Event><a>1</a></Event>"},
                              {"<Event><a>1", "a", ""}};
    for (auto &[text, tag, wanted] : cases) {
        unsigned len;
        char *found;
        rtlExtractTag(len, found, text, tag, "Event");
        EXPECT_EQ(std::string(found, len), wanted);
        rtlFree(found);
    }
}

TEST(Conversions, PackedDecimals)
{
    // Digits beyond the precision are rounded, half away from zero: -12.345 becomes -12.35. 99.99
    // would become 100.0, one digit too many, while 99.94 becomes 99.9. A negative number does not
    // fit an unsigned field, and -0.001 rounds to a zero without a sign.
    struct
    {
        const char *text;
        // len is in bytes with two digits each, less one digit for the sign if signed: 2 signed
        // bytes hold three digits, 17 hold 33.
        unsigned len, precision;
        bool isSigned, fits;
        const char *back;
    } cases[] = {{"-12.345", 4, 2, true, true, "-12.35"},
                 {" +7", 4, 2, true, true, "7.00"},
                 {"", 2, 1, true, true, "0.0"},
                 {"-1", 2, 1, false, false, "0.0"},
                 {"99.99", 2, 1, true, false, "0.0"},
                 {"99.94", 2, 1, true, true, "99.9"},
                 {"-0.001", 3, 2, true, true, "0.00"},
                 {"99999999999999999999999999999999999", 17, 0, true, false, "0"},
                 {"12345678901234567890123456789012", 17, 0, true, true, "12345678901234567890123456789012"}};
    for (auto &c : cases) {
        // Has no starting value, so the zero read back after a refused text comes from the
        // conversion itself.
        byte packed[17];
        EXPECT_EQ(rtlTextToDecimal(packed, c.len, c.precision, c.isSigned, unsigned(strlen(c.text)), c.text), c.fits)
            << c.text;
        StringBuffer back;
        (c.isSigned ? outputXmlDecimal : outputXmlUDecimal)(packed, c.len, c.precision, nullptr, back);
        EXPECT_STREQ(back.text(), c.back) << c.text;
    }
}
