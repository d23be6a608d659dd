// Allocators, and rows as text and bytes.

#include "platform/formats/codecontextex.h"
#include "platform/formats/csv.h"
#include "platform/formats/rawtransform.h"
#include "platform/formats/rowtext.h"
#include "platform/formats/treecolumns.h"
#include "platform/io/stream.h"
#include "platform/observe/termination.h"
#include "platform/observe/timers.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/rowtargets.h"
#include "platform/runtime/storedlayout.h"
#include "platform/runtime/textwriters.h"
#include "platform/streams/prefixedrows.h"
#include "platform/streams/rowwriter.h"
#include "platform/tree/packed.h"
#include "platform/tree/xml.h"
#include "tests/kit/storedbytes.h"
#include "tests/streams/support.h"

#include <random>

using quirnmem::OwnedRow;

namespace {

class RowsTest : public HelperTest
{
protected:
    // Builds the row that most tests here share: the name "A & B", whose ampersand needs escaping
    // in XML but not in JSON, and two children with the ages 3 and 5.
    OwnedRow family()
    {
        IOutputMetaData *child = families->queryChildMeta(0);
        RtlLinkedDatasetBuilder children(&allocatorOf(child));
        // Each child is finished as a row of its own and then detached, so that the dataset
        // builder becomes its owner.
        for (int age : {3, 5})
            children.append(make(child, [&](RtlRowWriter &out) { return out.put(age).finish(); }).detach());
        return make(families.get(), [&](RtlRowWriter &out) {
            return out.put(std::string_view("A & B")).putRows(children.count(), children.linkRows()).finish();
        });
    }
    Owned<IOutputMetaData> families{createRecordMeta("string name; dataset{int4 age} children")};
};

TEST_F(RowsTest, AllocatorsAreSharedByFormatActivityAndFlags)
{
    // Returns a plain pointer after its own reference is gone. That works because the cache keeps
    // the allocators alive, and it lets the test compare identities.
    auto get = [&](IOutputMetaData *meta, unsigned activityId, unsigned flags) {
        Owned<IEngineRowAllocator> allocator(cache->getAllocator(meta, activityId, flags));
        return allocator.get();
    };
    EXPECT_EQ(get(numbers.get(), 1, 0), get(numbers.get(), 1, 0));
    EXPECT_NE(get(numbers.get(), 1, 0), get(numbers.get(), 2, 0));
    EXPECT_NE(get(numbers.get(), 1, 0), get(families.get(), 1, 0));
    // A heap of one's own is never shared: its rows go all at once.
    IEngineRowAllocator *own = get(families.get(), 1, quirnmem::QHFunique), *other = get(families.get(), 1, 4);
    EXPECT_NE(own, other);
    // The finished row is deliberately not kept in an owner. It stays in the heap of this
    // allocator until releaseAllRows takes the whole heap away.
    RtlDynamicRowBuilder builder(own);
    size32_t size = rtlConvertRow(builder, families.get(), families.get(), family().get());
    (void)builder.finish(size);
    own->releaseAllRows(); // the row, and with it its children
}

TEST_F(RowsTest, ChangedRowsAreFoundByTheirChecksum)
{
    Owned<IEngineRowAllocator> checked(createCrcQuirnRowAllocator(cache.get(), *manager, families.get(), 7, 0, 0));
    // The first round leaves the row alone and must log nothing; the second alters one byte and
    // must be reported. Together they show that the message depends on the change.
    for (bool changes : {false, true}) {
        RtlDynamicRowBuilder builder(checked.get());
        OwnedRow row(builder.finish(rtlConvertRow(builder, families.get(), families.get(), family().get())));
        LogContextScope scope(&logger);
        if (changes)
            const_cast<byte *>(static_cast<const byte *>(row.get()))[5]++;
        // The checksum is compared when the row is released, so the log may be read only after
        // this line.
        row.clear();
        EXPECT_EQ(logger.takeLines().find("row of activity 7 was changed") != std::string::npos, changes);
    }
}

TEST_F(RowsTest, RowsComeBackFromXmlAndJson)
{
    // The row goes to XML, back to a row, to JSON, back to a row and to XML again. The last text
    // has to equal the first, so a loss in any of the steps shows.
    OwnedRow row = family();
    unsigned length;
    char *given;
    IndirectCodeContextEx context;
    context.getRowXML(length, given, *families, row.get(), 0);
    // The conversion hands over a buffer that the caller has to free, and RtlText does so. Each
    // later conversion puts a new buffer into the same variable, which is why each gets an owner
    // of its own.
    RtlText xml(given);
    EXPECT_EQ(std::string(given, length),
              "<Row><name>A &amp; B</name><children><Row><age>3</age></Row><Row><age>5</age>"
              "</Row></children></Row>");
    OwnedRow back(
        createRowFromXml(&allocatorOf(families.get()), length, given, queryXmlTransformer(families.get()), false));
    context.getRowJSON(length, given, *families, back.get(), 0);
    RtlText json(given);
    EXPECT_EQ(std::string(given, length), "{\"name\": \"A & B\",\"children\": {\"Row\": [{\"age\": 3},{\"age\": 5}]}}");
    back.take(
        createRowFromJson(&allocatorOf(families.get()), length, given, queryXmlTransformer(families.get()), true));
    convertRowToXML(length, given, *families, back.get(), 0);
    RtlText again(given);
    EXPECT_STREQ(again.get(), xml.get());
}

using Random = std::mt19937;

// Makes the text of a record layout: one to three single fields, one set and, while depth is left,
// a nested record of the same making. A result might be "int1 f2;string
// fieldOfALongName1;set<real4> s;". The countdown number at the end keeps the field names of one
// record apart, even when the same stem is drawn twice.
std::string randomLayout(Random &random, unsigned depth, bool isInline = false)
{
    static constexpr const char *single[] = {"bool",       "int1",        "unsigned3", "bigint8", "real4", "real8",
                                             "decimal9_3", "udecimal5_5", "string",    "string3", "data",  "data2"};
    std::string layout;
    for (unsigned i = random() % 3 + 1; i; --i)
        layout += std::string(single[random() % std::size(single)]) + (random() % 4 ? " f" : " fieldOfALongName") +
                  std::to_string(i) + ";";
    layout += "set<" + std::string(single[random() % std::size(single)]) + "> s;";
    // Once a record is inline, all records below it are too, because the flag is passed down the
    // recursion.
    isInline = isInline || random() % 8 == 0; // datasets cannot stand within
    if (depth)
        layout += (isInline ? "inline{" : "dataset{") + randomLayout(random, depth - 1, isInline) + "} rows;";
    return layout;
}

// Gives a value of the type as JSON text, so it can be put into a row as it stands.
std::string randomValue(Random &random, const RtlFieldType &type)
{
    // These texts are already escaped for JSON: after the compiler has read them, a backslash is
    // still doubled and a quote still has its backslash. They are mixed from characters that XML
    // or JSON treat specially, blanks at the edge and characters of several bytes.
    static constexpr const char *texts[] = {"",           "a",
                                            " b",         "<&>'",
                                            "\u00e9\\\\", "x\\n\\ty",
                                            "\\\"",       "]]>",
                                            "more of it", "Kn\u00f6delgasse",
                                            "\u20ac 5",   "with \\\"quotes\\\""};
    if (type.isText()) {
        const std::string text = texts[random() % std::size(texts)], more = texts[random() % std::size(texts)];
        // One text in eight is made longer, by up to 119 letters and a second text, so that
        // specials also occur far from the start.
        return '"' + text + (random() % 8 ? "" : std::string(random() % 120, 'n') + more) + '"';
    }
    // Data is read as hexadecimal, which needs an even number of digits. The ranges 10 to 99 and
    // 1000 to 9999 give two or four, hence one or two bytes, and data2 has room for both.
    if (type.kind == RtlTypeKind::data)
        return std::to_string(random() % 2 ? 1000 + random() % 9000 : 10 + random() % 90);
    if (type.kind == RtlTypeKind::boolean)
        return random() % 2 ? "true" : "false";
    const std::string sign = type.isSigned && random() % 2 ? "-" : "";
    const bool isWhole = type.kind == RtlTypeKind::integer || type.kind == RtlTypeKind::bigInteger;
    // Whole numbers stay below 128, so that they fit the smallest type, int1. The others are
    // fractions with at most five digits, which fit udecimal5_5, the type with no room before the
    // point.
    return sign + (isWhole ? std::to_string(random() % 128) : "0." + std::to_string(random() % 100000));
}

// Makes the JSON text of one row for the record, calling itself for fields that hold rows.
// Datasets and sets are written in the wrapped form, as an object with a Row or an Item array.
std::string randomRow(Random &random, const RtlRecord &record)
{
    std::string text;
    for (unsigned i = 0; i < record.countFields(); ++i) {
        const RtlFieldType &type = record.typeOf(i);
        text += (i ? ",\"" : "{\"") + std::string(record.nameOf(i)) + "\":";
        if (type.isSingle()) {
            text += randomValue(random, type);
            continue;
        }
        std::string items;
        // Seven times in eight a field with rows gets exactly one, otherwise none to two, which
        // makes one on average. The text therefore does not grow by powers with the depth, even at
        // 32 levels. Sets get none to three items.
        for (unsigned left = type.hasRows() ? random() % 8 ? 1 : random() % 3 : random() % 4; left; --left)
            items += (items.empty() ? "" : ",") + (type.hasRows() ? randomRow(random, *type.child->queryTypeInfo())
                                                                  : randomValue(random, *type.element));
        text += (type.hasRows() ? "{\"Row\":[" : "{\"Item\":[") + items + "]}";
    }
    return text + "}";
}

// Declines to write a record in one go, so the base class has to write it field by field. This
// serves as the yardstick for the quick way, which must give the same text.
struct PlainWriter : CommonJsonWriter // field by field
{
    using CommonJsonWriter::CommonJsonWriter;
    bool outputRecord(const JsonRecord &, const byte *) override { return false; }
};

TEST_F(RowsTest, JsonOfAnyBytesIsTheSameEitherWay)
{
    // A piece taken from here is a single byte, so characters get torn apart and the text is often
    // not valid UTF-8. The pieces of the other list are whole.
    constexpr std::string_view some = "ab\"\n\x7F\x80\xC3\xA9\xE2\x82\xAC\xF0\x9F\x91\x8D\xED\xA0\xEF\xBF\xBE\xFF";
    constexpr std::string_view whole[] = {"\u00e9", "\u20ac", "\U0001F44D", "abcdefgh", "\uFFFE"};
    Owned<IOutputMetaData> meta(createRecordMeta("string text"));
    // The fixed seed makes each run draw the same texts, so a failure can be repeated.
    Random random(1);
    for (unsigned i = 0; i < 5000; ++i) {
        std::string text;
        for (unsigned pieces = random() % 12; pieces; --pieces)
            text += random() % 8 ? whole[random() % std::size(whole)] : some.substr(random() % some.size(), 1);
        RtlDynamicRowBuilder row(&allocatorOf(meta.get()));
        // The row is built directly and not read from JSON, because the text need not be valid for
        // a reader.
        RtlRowWriter(row, *meta->queryTypeInfo()).put(text).finish();
        CommonJsonWriter quick(XWFnoindent);
        PlainWriter plain(XWFnoindent);
        meta->toXML(row.row(), quick);
        meta->toXML(row.row(), plain);
        ASSERT_STREQ(quick.str(), plain.str());
    }
}

TEST_F(RowsTest, XmlAndJsonHaveTheSameOfEachRow)
{
    constexpr unsigned deepest = 32;
    Random random(1);
    for (unsigned i = 0; i < 150; ++i) {
        // Each tenth layout is nested 32 deep, the others 0 to 3, so most rows stay small while
        // deep recursion is still covered.
        Owned<IOutputMetaData> meta(createRecordMeta(randomLayout(random, i % 10 ? i % 4 : deepest).c_str()));
        IXmlToRowTransformer *transformer = queryXmlTransformer(meta.get());
        // Both readers have the same signature, so the function itself is passed in, and JSON and
        // XML go through the same call.
        const auto read = [&](auto *create, const std::string &text) {
            return OwnedRow(create(&allocatorOf(meta.get()), unsigned(text.size()), text.data(), transformer, false));
        };
        const OwnedRow row = read(createRowFromJson, randomRow(random, *meta->queryTypeInfo()));
        // The stored bytes of the first row are the measure for all that follows. Comparing bytes
        // and not texts also catches differences that a writer would hide.
        const std::string bytes = storedBytes(meta.get(), row.get());
        // One setting writes empty fields out and the other trims and may leave things away.
        // Reading back has to give the same row from either.
        for (unsigned flags : {unsigned(XWFexpandempty), XWFtrim | XWFopt}) {
            const auto write = [&](auto convert) {
                unsigned length;
                char *given;
                convert(length, given, *meta, row.get(), flags);
                RtlText owner(given);
                return std::string(given, length);
            };
            const std::string json = write(convertRowToJSON), xml = write(convertRowToXML);
            ASSERT_EQ(storedBytes(meta.get(), read(createRowFromJson, json).get()), bytes) << json;
            ASSERT_EQ(storedBytes(meta.get(), read(createRowFromXml, xml).get()), bytes) << xml << json;
            PlainWriter plain(flags | XWFnoindent);
            meta->toXML(static_cast<const byte *>(row.get()), plain);
            // Called directly, the writer gives the fields without the outer braces, which
            // convertRowToJSON adds, so they are put on before comparing.
            ASSERT_EQ("{" + std::string(plain.str()) + "}", json);
        }
    }
}

TEST_F(RowsTest, PlainArraysAreReadAtEveryDepth)
{
    Owned<IOutputMetaData> orders(createRecordMeta("unsigned4 id; dataset{string sku; data code; set<unsigned2> sizes; "
                                                   "dataset{string n} notes} lines; set<string> tags"));
    // Returns the row as JSON, or the error text if reading failed. The text is set as the last
    // step, so after a failure it is empty and the result is the error alone.
    auto read = [&](const std::string &text) {
        std::string found;
        const std::string error = errorOf([&] {
            OwnedRow row(createRowFromJson(&allocatorOf(orders.get()), unsigned(text.size()), text.data(),
                                           queryXmlTransformer(orders.get()), false));
            CommonJsonWriter json(XWFnoindent);
            json.outputBeginNested(nullptr, false);
            orders->toXML(static_cast<const byte *>(row.get()), json);
            json.outputEndNested(nullptr);
            found = json.str();
        });
        return found + error;
    };
    // On the left are arrays as other programs write them, on the right the same rows wrapped in
    // Row and Item. Also covered are a single value without an array, an empty array or object and
    // null, which all count as no rows, and a one-element array for a single field.
    const std::pair<const char *, const char *> sameRows[] = {
        {R"({"id":1,"lines":[{"sku":"a","sizes":[1,2],"notes":[{"n":"x"},{"n":"y"}]},{"sku":"b"}],"tags":["x","y"]})",
         R"({"id":1,"lines":{"Row":[{"sku":"a","sizes":{"Item":[1,2]},"notes":{"Row":[{"n":"x"},{"n":"y"}]}},
                                    {"sku":"b"}]},"tags":{"Item":["x","y"]}})"},
        {R"({"lines":[{"notes":[{"n":"x"}]}],"tags":["x"]})",
         R"({"lines":{"Row":{"notes":{"Row":{"n":"x"}}}},"tags":{"Item":"x"}})"},
        {R"({"lines":{"sku":"a"},"tags":"x"})", R"({"lines":{"Row":{"sku":"a"}},"tags":{"Item":"x"}})"},
        {R"({"lines":[],"tags":[]})", "{}"},
        {R"({"lines":{},"tags":{}})", "{}"},
        {R"({"lines":null,"tags":null})", "{}"},
        {R"({"tags":[""]})", R"({"tags":{"Item":""}})"},
        {R"({"tags":["",""]})", R"({"tags":{"Item":["",""]}})"},
        {R"({"lines":[{}]})", R"({"lines":{"Row":{}}})"},
        {R"({"lines":[{"sku":[""],"id":["5"]}]})", R"({"lines":{"Row":{"sku":"","id":5}}})"},
        {R"({"lines":[{},{}]})", R"({"lines":{"Row":[{},{}]}})"},
    };
    for (auto [plain, wrapped] : sameRows)
        EXPECT_EQ(read(plain), read(wrapped)) << plain;
    // Two equal error texts would pass the loop above as well, so this pins down that the first
    // pair was really read, including the innermost rows.
    EXPECT_NE(read(sameRows[0].first).find(R"("notes": {"Row": [{"n": "x"},{"n": "y"}]}})"), std::string::npos);
    // One empty item is not the same as no items, and one empty row not the same as no rows.
    EXPECT_NE(read(R"({"tags":[""]})"), read("{}"));
    EXPECT_NE(read(R"({"lines":[{}]})"), read("{}"));
    // Neither a number nor a nested array can stand for a row, even after a good row has been
    // read.
    EXPECT_EQ(read(R"({"lines":[{"sku":"a"},5]})"), "3002: lines is a dataset, but one of its values is not a row");
    EXPECT_EQ(read(R"({"lines":[{"sku":"a"},[{"sku":"b"}]]})"),
              "3002: lines is a dataset, but one of its values is not a row");
    // The largest unsigned2 is 65535, so 65536 is the first value that has to be refused.
    EXPECT_EQ(read(R"({"lines":[{"sizes":[1,65536]}]})"), "3002: Field \"sizes\": \"65536\" is not a valid unsigned2");
    EXPECT_EQ(read(R"({"lines":[{"sku":{"a":1}}]})"), "3002: sku has to be a single value");
    EXPECT_EQ(read(R"({"lines":[{"sku":[{"a":1}]}]})"), "3002: sku has to be a single value");
    EXPECT_EQ(read(R"({"lines":[{"sizes":[1,{"a":1}]}]})"), "3002: sizes has to be a single value");
    // Two ways to be wrong: digits that are not hexadecimal, and an odd number of digits, which
    // leaves half a byte.
    EXPECT_EQ(read(R"({"lines":[{"sku":"a","code":"zz"}]})"),
              "3002: Field \"code\": \"zz\" is not a valid hexadecimal text");
    EXPECT_EQ(read(R"({"lines":[{"sku":"a","code":"486"}]})"),
              "3002: Field \"code\": \"486\" is not a valid hexadecimal text");
}

TEST_F(RowsTest, StoredTextsBecomeRawRows)
{
    unsigned length;
    void *data;
    // Compares the result and frees its buffer, so it has to be called exactly once after each
    // transformation.
    auto check = [&](const std::string &expected) {
        EXPECT_EQ(std::string(static_cast<char *>(data), length), expected);
        free(data);
    };
    CXmlToRawTransformer xml(*queryXmlTransformer(numbers.get()), ptr_ignoreWhiteSpace);
    std::string rows = "<in><Row><value>1</value></Row><Row/></in>", items = "<in><Item>7</Item><Item>8</Item></in>";
    {
        Variable2IDataVal out(&length, &data);
        xml.transform(out, unsigned(rows.size()), rows.data(), true);
        // Two rows of four bytes, low byte first. The second row has no value element and becomes
        // 0.
        check(std::string("\1\0\0\0\0\0\0\0", 8));
    }
    {
        Variable2IDataVal out(&length, &data);
        xml.transform(out, unsigned(items.size()), items.data(), false);
        // With false as the last argument the items of a set are read and not rows. The escape \10
        // is octal, so the second number is 8.
        check(std::string("\7\0\0\0\10\0\0\0", 8));
    }
    CCsvToRawTransformer csv(*queryCsvTransformer(numbers.get()));
    Variable2IDataVal out(&length, &data);
    csv.transform(out, 6, "5\n\"6\"\n", true);
    check(std::string("\5\0\0\0\6\0\0\0", 8));
}

// The third member is the number of bytes used up, including the line end. In the first case the
// fourth column is dropped but still consumed, which gives 8.
TEST_F(RowsTest, CsvLines)
{
    struct
    {
        const char *line;
        std::vector<std::string> columns; // of 3
        unsigned used;
    } cases[] = {
        {"a,b,c,d\nx", {"a", "b", "c"}, 8},
        {"a\r\n", {"a", "", ""}, 3},
        {"\"a,\n\"\"b\"\"\",\"\",x\"y", {"a,\n\"b\"", "", "x\"y"}, 17},
        {"\"a\"b,\"open, to the end\n", {"ab", "open, to the end\n", ""}, 23},
        {"", {"", "", ""}, 0},
    };
    CSVSplitter splitter;
    splitter.init(3, &defaultCsvParameters, nullptr, nullptr, nullptr, nullptr);
    for (auto &c : cases) {
        EXPECT_EQ(splitter.splitLine(unsigned(strlen(c.line)), reinterpret_cast<const byte *>(c.line)), c.used);
        for (unsigned i = 0; i < 3; ++i)
            EXPECT_EQ(std::string(splitter.queryData()[i], splitter.queryLengths()[i]), c.columns[i]) << c.line;
    }
    // The separators are a list split at commas, so the comma itself is written with a backslash.
    // Here they are comma, tab and the pair <>. Quote, line end and escape are replaced as well.
    splitter.init(3, &defaultCsvParameters, "'", "\\,,\\t,<>", "|", "\\\\");
    std::string line = "'a,'\tb\\|<>c|";
    EXPECT_EQ(splitter.splitLine(unsigned(line.size()), reinterpret_cast<const byte *>(line.data())), line.size());
    EXPECT_EQ(std::string(splitter.queryData()[0], splitter.queryLengths()[0]), "a,");
    // The escape takes away the meaning of the line end behind it, so this one becomes part of the
    // column.
    EXPECT_EQ(std::string(splitter.queryData()[1], splitter.queryLengths()[1]), "b|");
    line = "'a'\\bc|";
    splitter.splitLine(unsigned(line.size()), reinterpret_cast<const byte *>(line.data()));
    // An escape is also honoured after the closing quote, and the parts join to one field.
    EXPECT_EQ(std::string(splitter.queryData()[0], splitter.queryLengths()[0]), "abc");

    std::string longLine(10000, 'x');
    MemoryBuffer file(longLine.size(), longLine.data());
    file.append('\n').append(3, static_cast<const void *>("end"));
    Owned<ISerialInputStream> in(createBufferSerialStream(file));
    splitter.init(1, &defaultCsvParameters, nullptr, nullptr, nullptr, nullptr);
    // The limit counts the line end: 10000 letters need 10001 bytes. Neither the failed call nor a
    // successful one moves the stream, so the same line can be tried again, and the caller has to
    // skip it.
    EXPECT_EQ(errorOf([&] { splitter.splitLine(in.get(), 10000); }),
              "0: File contained a line of length greater than 10000 bytes.");
    EXPECT_EQ(splitter.splitLine(in.get(), 10001), 10001u);
    in->skip(10001);
    // The last line has no line end and fits a limit of exactly its length. After it a result of 0
    // means the end of the input.
    EXPECT_EQ(splitter.splitLine(in.get(), 3), 3u);
    in->skip(3);
    EXPECT_EQ(splitter.splitLine(in.get(), 3), 0u);
    // The two quotes after the line break are an escaped quote and not a closing one, so the field
    // never ends.
    MemoryBuffer open(10, "\"Rome\n\"\"x\n");
    const Owned<ISerialInputStream> unended(createBufferSerialStream(open));
    EXPECT_EQ(errorOf([&] { splitter.splitLine(unended.get(), 100); }),
              "3002: A field begins with a quote that is never closed");
    MemoryBuffer wide(8, u"\uFEFF1\n2");
    const Owned<ISerialInputStream> utf16(createBufferSerialStream(wide));
    EXPECT_EQ(errorOf([&] { splitter.splitLine(utf16.get(), 100); }), "3002: The file is in UTF-16. Save it in UTF-8");
    for (const char *text : {"name\rRome\rOslo", "\"R\ro\",me\r", "name\rRome\nOslo"}) {
        // Only the first text is refused. In the second one CR is inside quotes and the other ends
        // the input, and the third contains an LF.
        const bool isRefused = text[0] == 'n' && !strchr(text, '\n');
        MemoryBuffer bytes(strlen(text), text);
        const Owned<ISerialInputStream> lines(createBufferSerialStream(bytes));
        EXPECT_EQ(errorOf([&] { splitter.splitLine(lines.get(), 100); }),
                  isRefused ? "3002: The lines of the file end in CR. Save it with lines that end in LF" : "");
    }
    splitter.splitLine(9, reinterpret_cast<const byte *>("a;\"b;c\"\n"));
    // Splitting the kept line again does not depend on the single column set up above. At commas
    // the line is one field, whose quotes stay because they do not begin it; at semicolons they
    // enclose b;c and are removed.
    EXPECT_EQ(splitter.getColumns(splitter.queryLine()), std::vector<std::string>{"a;\"b;c\""});
    EXPECT_EQ(splitter.getColumns(splitter.queryLine(), ';'), (std::vector<std::string>{"a", "b;c"}));

    CSVOutputStream out;
    out.init(&defaultCsvParameters, false);
    out.beginLine();
    out.writeText(5, "a\"b,c");
    out.writeText(2, " x");
    out.writeInt(-5);
    out.endLine();
    // Text is quoted if it holds a quote or a separator, and also if it begins with a blank.
    // Numbers are written bare.
    EXPECT_STREQ(out.text(), "\"a\"\"b,c\",\" x\",-5\n");
}

// A prefixed row is eight raw bytes followed by a row of the inner format. The test builds one,
// stores it, reads it back and looks at both parts.
TEST_F(RowsTest, PrefixedRowsTravelWithTheirPrefix)
{
    Owned<CPrefixedOutputMeta> prefixed(new CPrefixedOutputMeta(8, families.get()));
    CPrefixedOutputMeta &meta = *prefixed;
    IEngineRowAllocator &allocator = allocatorOf(&meta);
    OwnedRow inner = family();
    RtlDynamicRowBuilder builder(&allocator);
    memcpy(builder.ensureCapacity(8, ""), "12345678", 8);
    // This builder writes behind the prefix in the same row, so the inner conversion need not know
    // of it. The size it returns lacks the prefix, hence the 8 added when finishing.
    CPrefixedRowBuilder rest(8, builder);
    OwnedRow row(builder.finish(8 + rtlConvertRow(rest, families.get(), families.get(), inner.get())));

    Owned<IOutputRowSerializer> serializer(meta.createDiskSerializer(nullptr, 1));
    // A first pass only counts the bytes, so that the second can write into a buffer of exactly
    // that size. Both passes have to agree.
    CSizingSerializer size;
    serializer->serialize(size, static_cast<const byte *>(row.get()));
    MemoryBuffer bytes;
    CRawSerializer target(size.size(), bytes.reserve(size.size()));
    serializer->serialize(target, static_cast<const byte *>(row.get()));
    EXPECT_EQ(target.size(), size.size());
    // With one byte too few the serializer has to report an error and not write past the end.
    CRawSerializer tooSmall(size.size() - 1, bytes.reserve(size.size()));
    EXPECT_NE(errorOf([&] { serializer->serialize(tooSmall, static_cast<const byte *>(row.get())); }), "");

    bytes.setLength(size.size());
    Owned<ISerialInputStream> stream(createBufferSerialStream(bytes));
    CStreamRowSource source(stream.get());
    Owned<IOutputRowDeserializer> deserializer(meta.createDiskDeserializer(nullptr, 1));
    RtlDynamicRowBuilder copy(&allocator);
    OwnedRow back(copy.finish(deserializer->deserialize(copy, source)));
    EXPECT_EQ(memcmp(back.get(), "12345678", 8), 0);
    unsigned length;
    char *text;
    convertRowToJSON(length, text, meta, back.get(), 0);
    RtlText json(text);
    // The text shows the inner fields only; the prefix is not a field.
    EXPECT_STREQ(text, "{\"name\": \"A & B\",\"children\": {\"Row\": [{\"age\": 3},{\"age\": 5}]}}");
}

TEST_F(RowsTest, GroupedFilesMarkTheLastRowOfEachGroup)
{
    // Supplies nothing but the serializer, so the writer must manage without an allocator or a
    // format.
    struct Rows : CInterfaceOf<IRowInterfaces>
    {
        IEngineRowAllocator *queryAllocator() override { return nullptr; }
        IOutputRowSerializer *querySerializer() override { return serializer.get(); }
        IOutputMetaData *queryMeta() override { return nullptr; }
        Owned<IOutputRowSerializer> serializer;
    } rows;
    rows.serializer.take(numbers->createDiskSerializer(nullptr, 1));
    Owned<IFileIO> file(createUnlinkedFile("/tmp"));
    Owned<IFileIOStream> out(createBufferedIOStream(file.get()));
    Owned<IExtRowWriter> writer(createRowWriter(out.get(), &rows, rwGrouped | rwKeepCrc | rwBuffered));
    writer->putRow(numberRow(1));
    writer->putRow(numberRow(2));
    // A null row ends the group, which marks the row before it.
    writer->putRow(nullptr);
    writer->putRow(numberRow(3));
    Crc32 sum, expected;
    // Buffered rows reach the file here, so the reading below has to come after it.
    writer->flush(&sum);
    // Each row takes five bytes, four for the number and one that is 1 on the last row of a group.
    // Row 3 is marked although no null follows, since its group ends with the file. The length is
    // given because the text contains zeros.
    std::string bytes(15, 0), wanted("\1\0\0\0\0\2\0\0\0\1\3\0\0\0\1", 15);
    EXPECT_EQ(writer->position(), 15u);
    EXPECT_EQ(file->read(0, 15, bytes.data()), 15u);
    EXPECT_EQ(bytes, wanted);
    // The checksum covers the group marks too, not just the rows.
    expected.add(15, wanted.data());
    EXPECT_EQ(sum.value(), expected.value());
}

TEST_F(RowsTest, LayoutsAreKeptWithFiles)
{
    Owned<IPropertyTree> properties(createPTree("File"));
    // A file without a stored layout gives null and no error.
    Owned<IOutputMetaData> none(readRtlFormat(*properties, false));
    EXPECT_FALSE(none);
    setRtlFormat(*properties, families.get());
    Owned<IOutputMetaData> back(readRtlFormat(*properties, true));
    EXPECT_STREQ(rtlLayoutText(back.get()), rtlLayoutText(families.get()));
    // Whether the rows are grouped comes from the caller, through the last argument.
    EXPECT_TRUE(back->isGrouped());
    properties->writeText("_rowLayout", "nonsense");
    EXPECT_EQ(errorOf([&] { readRtlFormat(*properties, false); }).substr(0, 4), "3103");
}

TEST(TreeRows, AreTheSameWhetherTheyAreElementsOrNot)
{
    std::string text = "<d>";
    // Eighty plain rows come first, then rows that differ from them: other case, repeated and
    // empty fields, attributes, own text and nested elements.
    for (int i = 0; i < 80; ++i)
        text += "<Row><x>1</x></Row>";
    text += "<Row><X>a&amp;b</X><x>2</x><s></s></Row><Row/><Other><x>3</x></Other><Row a='4'><x>5</x></Row>"
            "<Row>own<x>8</x></Row><Row><x><y>6</y></x><x>7</x></Row></d>";
    // Writes all that can be asked of each row into one text, with a dash for what is not there.
    // Packed and ordinary trees can then be compared by one string.
    auto describe = [&](PTreeReaderOptions options) {
        const Owned<IPropertyTree> tree(
            createPTreeFromXMLString(unsigned(text.size()), text.data(), ipt_caseInsensitive, options));
        const Owned<ITreeRows> rows(createTreeRows(*tree));
        std::string found;
        while (IColumnProvider *row = rows->queryNext()) {
            std::string_view value;
            for (const char *path : {"x", "s", "", "@a", "x/y", "none"})
                found += row->queryText(path, value) ? std::string(value) + ";" : "-;";
            found += row->queryContents("x", value) ? std::string(value) : "-";
            found +=
                std::to_string(row->count("x")) + std::to_string(row->count("x/y")) + std::to_string(row->count("*"));
            const Owned<IColumnProvider> child(row->getChild("x", 0));
            found += child && child->queryText("", value) ? std::string(value) + "\n" : "-\n";
        }
        return found;
    };
    const std::string found = describe(ptr_packRows);
    EXPECT_EQ(found, describe(ptr_none));
    // This is the row with X and x: both count as x, so the counts are 2, 0 and 3. The value is
    // unescaped, while the contents keep the entity. The empty s is found and gives no dash.
    EXPECT_NE(found.find("a&b;;;-;-;-;a&amp;b203a&b\n"), found.npos) << found;
}

TEST(ActivityText, NamesAndNumbers)
{
    EXPECT_STREQ(getActivityText(VAKsort), "sort");
    EXPECT_STREQ(getActivityText(VAKnone), "none");
    EXPECT_STREQ(getActivityText(VAKnewdiskread), "newdiskread");
    EXPECT_STREQ(getActivityText(VundActivityKind(5000)), "unknown");
    EXPECT_EQ(findActivityKind("LastJoin"), VAKlastjoin);
    // The whole name has to match, so last is not taken for lastjoin, and case does not matter.
    EXPECT_EQ(findActivityKind("last"), VAKlast);
}

TEST(Timers, RowCallsAndSectionsAreCounted)
{
    CRuntimeStatisticCollection stats(allStatistics);
    ActivityTimeAccumulator times;
    {
        // A timer that is switched off must leave no trace, which the empty collection below
        // confirms.
        ActivityTimer off(times, false);
    }
    // Starts from fresh figures and totals each time, so only what the accumulator holds reaches
    // the statistics.
    auto add = [&] {
        ActivityFigures run;
        times.addTo(run);
        ActivityTotals totals;
        totals.add(run);
        totals.addTo(stats);
    };
    add();
    EXPECT_TRUE(stats.isEmpty());
    for (int i = 0; i < 2; ++i) {
        ActivityTimer timer(times, true);
        sleepMs(2);
    }
    add();
    EXPECT_NE(stats.get(StWhenFirstRow), 0u);
    // Two runs of at least 2 ms make 4,000,000 ns. Elapsed time also includes the gap between the
    // runs, and the first run alone has to be shorter than both together.
    EXPECT_GE(stats.get(StTimeTotalExecute), 4000000u);
    EXPECT_GE(stats.get(StTimeElapsed), stats.get(StTimeTotalExecute));
    EXPECT_LT(stats.get(StTimeFirstExecute), stats.get(StTimeTotalExecute));
    Owned<VundSectionTimer> timer(VundSectionTimer::createTimer(stats, "part", 0));
    timer->endSection(timer->beginSection());
    EXPECT_EQ(stats.queryNested("part").get(StNumSectionRuns), 1u);
}

TEST(Termination, TheLastReleaseCallsOnce)
{
    // Static, so that the lambda can reach it without a capture.
    static std::string told;
    Owned<TerminationCallbackInfo> info(new TerminationCallbackInfo([](const char *id) { told += id; }, "x1"));
    Linked<TerminationCallbackInfo> other(info.get());
    // A second owner is left, so nothing may be called yet.
    info.clear();
    EXPECT_EQ(told, "");
    other.clear();
    EXPECT_EQ(told, "x1");
}

} // namespace
