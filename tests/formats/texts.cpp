// XML, JSON, regular expressions, pipes.

#include "platform/formats/markupparse.h"
#include "platform/formats/pipes.h"
#include "platform/formats/textparse.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/contextbases.h"
#include "platform/threads/childprocess.h"
#include "tests/streams/support.h"

using quirnmem::OwnedRow;

namespace {

// Records each match as one piece of text: the value of x or a dash, the contents in brackets if
// there are any, and the start and end offset. One string comparison then checks matches, order
// and positions.
struct Selected : IXMLSelect
{
    void match(IColumnProvider &entry, offset_t start, offset_t end) override
    {
        std::string_view x, contents;
        found += entry.queryText("x", x) ? std::string(x) : "-";
        found += entry.queryContents("", contents) ? "[" + std::string(contents) + "]" : "";
        found += "@" + std::to_string(start) + "-" + std::to_string(end) + " ";
    }
    std::string found;
};

TEST(MarkupParse, SelectsByPath)
{
    struct
    {
        bool isJson;
        const char *text, *path;
        PTreeReaderOptions options;
        const char *found;
    } cases[] = {
        {false, "<D><Row a='>'><x>1</x>t<b/></Row><Z><Row/></Z><Row/></D>", "/D/Row", ptr_none,
         "1[<x>1</x>t<b/>]@3-33 -[]@46-52 "},
        {false, "<D><Row><x>1</x></Row></D>", "D/*", ptr_none, "1[<x>1</x>]@3-22 "},
        {false, "<Row><x>1</x><Row/></Row><Row/>", "Row", ptr_noRoot, "1[<x>1</x><Row/>]@0-25 -[]@25-31 "},
        {false, "<q><x>1</x></q>", "/", ptr_none, "1[<x>1</x>]@0-15 "},
        {false, "<D><E/></D>", "/D/Row", ptr_none, ""},
        {true, "{\"D\": {\"Row\": [{\"x\": 1}, {\"x\": 2}]}}", "/D/Row", ptr_none,
         "1[\"x\": 1]@15-23 2[\"x\": 2]@25-33 "},
        {true, "[{\"x\": 1}, {\"x\": 2}]", "/", ptr_none, "1[\"x\": 1]@1-9 2[\"x\": 2]@11-19 "},
    };
    for (auto &c : cases) {
        Selected selected;
        auto length = unsigned(strlen(c.text));
        Owned<IXMLParse> parse(c.isJson ? createJSONParse(c.text, length, c.path, selected, c.options, true)
                                        : createXMLParse(c.text, length, c.path, selected, c.options, true));
        // The matches arrive through the callback, so the loop only has to drive the parser until
        // it has nothing left.
        while (parse->next())
            ;
        EXPECT_EQ(selected.found, c.found) << c.text;
    }
}

class TextsTest : public HelperTest
{
protected:
    // Refuses what it is asked, except for row allocators, which come from the cache of the
    // fixture. The pointer must be set before a parser uses the context.
    struct Context : CRefusingCodeContext
    {
        IEngineRowAllocator *getRowAllocator(IOutputMetaData *meta, unsigned activityId) const override
        {
            return cache->getAllocator(meta, activityId, 0);
        }
        IRowAllocatorMetaActIdCache *cache;
    } context;
    TextsTest() { context.cache = cache.get(); }
};

TEST(MarkupParse, ZeroCharactersOfJsonAreKept)
{
    Selected selected;
    // The text begins with a byte order mark, which has to be skipped. The zero is written as a
    // JSON escape, so it exists only after decoding.
    const std::string_view text = "\xEF\xBB\xBF[{\"x\": \"a\\u0000b\"}]";
    Owned<IXMLParse> parse(
        createJSONParse(text.data(), unsigned(text.size()), "/", selected, ptr_ignoreWhiteSpace, true));
    EXPECT_TRUE(parse->next());
    // The expected text needs its length, as it would otherwise end at the zero. The bracket is
    // where the contents begin.
    EXPECT_EQ(selected.found.substr(0, 4), std::string("a\0b[", 4));
}

TEST_F(TextsTest, MatchesComeFromLeftToRight)
{
    struct Arg : CVundArgOf<IHVundParseArg>
    {
        using CVundArgOf::CVundArgOf;
        // Both groups may be empty, so the pattern also matches where there is neither letter nor
        // digit.
        const char *queryPattern() override { return "(?P<word>[a-z]*)(?P<number>[0-9])?"; }
        bool ignoreCase() override { return true; }
    } arg(numbers.get());
    struct Action : IMatchedAction
    {
        // Notes the word of each match, but builds a row only if there is a digit. Returning 0
        // means no row; otherwise the result is the size of the row.
        unsigned onMatch(ARowBuilder &out, const void *, IMatchedResults *results, IMatchWalker *walker) override
        {
            size32_t length;
            const char *text;
            EXPECT_EQ(walker->numGroups(), 2u);
            EXPECT_STREQ(walker->queryName(1), "number");
            EXPECT_TRUE(results->getMatch("word", length, text));
            words += std::string(text, length) + ".";
            if (!results->getMatch("number", length, text))
                return 0;
            int value = *text - '0';
            memcpy(out.ensureCapacity(4, ""), &value, 4);
            return 4;
        }
        std::string words;
    } action;
    Owned<INlpParseAlgorithm> algorithm(createVundParser(nullptr, &arg));
    Owned<INlpParser> parser(algorithm->createParser(&context, 1, nullptr, &arg));
    EXPECT_TRUE(parser->performMatch(action, nullptr, 10, "ab1 \xC3\xA9 Cd2"));
    // After ab1 come three empty matches, before the blank, the accented letter and the next
    // blank. The letter has two bytes but gives only one match. Then come Cd2 and an empty match
    // at the end.
    EXPECT_EQ(action.words, "ab....Cd..");
    INlpResultIterator *rows = parser->queryResultIter();
    std::string found;
    for (rows->first(); rows->isValid(); rows->next())
        found += std::to_string(numberOf(OwnedRow(rows->getRow()).get()));
    EXPECT_EQ(found, "12");
}

// Sends three rows through cat and reads them back, once for each format: stored bytes, CSV, XML
// and XML without a root. Writing and reading flags have to name the same format.
TEST_F(TextsTest, RowsGoThroughPrograms)
{
    struct Csv : IHVundCsvWriteExtra
    {
        void writeRow(const byte *row, ICsvFieldWriter &out) override { out.writeInt(numberOf(row)); }
    } csv;
    struct Xml : IHVundXmlWriteExtra
    {
        void writeRow(const byte *row, IXmlWriter &out) override { out.outputInt(numberOf(row), 4, "value"); }
    } xml;
    Owned<IOutputRowSerializer> serializer(numbers->createDiskSerializer(nullptr, 1));
    Owned<IOutputRowDeserializer> deserializer(numbers->createDiskDeserializer(nullptr, 1));
    for (unsigned flags :
         {0u, unsigned(VPFwritecsvtopipe | VPFreadcsvfrompipe), unsigned(VPFwritexmltopipe | VPFreadxmlfrompipe),
          unsigned(VPFwritexmltopipe | VPFreadxmlfrompipe | VPFwritenoroot | VPFreadnoroot)}) {
        Owned<IPipeProcess> program(createPipeProcess("cat"));
        ASSERT_TRUE(program->run(nullptr, "cat", ".", true, true));
        Owned<IPipeWriteXformHelper> writer(createPipeWriteXformHelper(flags, &xml, &csv, serializer.get()));
        // The order matters: ready, header, rows and footer. Without a header and footer the XML
        // would lack its root.
        writer->ready();
        writer->writeHeader(program.get());
        for (int i = 1; i < 4; ++i)
            writer->writeRow(OwnedRow(numberRow(i)).get(), program.get());
        writer->writeFooter(program.get());
        // The program sees the end of its input only now. Without this it would keep waiting, and
        // so would the reader at the end of the rows.
        program->closeInput();
        Owned<IReadRowStream> reader(createReadRowStream(&allocatorOf(numbers.get()), deserializer.get(),
                                                         queryXmlTransformer(numbers.get()),
                                                         queryCsvTransformer(numbers.get()), nullptr, flags));
        Owned<ISimpleReadStream> output(program->getOutput());
        reader->attach(output.get());
        for (int i = 1; i < 4; ++i) {
            EXPECT_FALSE(reader->eos());
            EXPECT_EQ(numberOf(OwnedRow(reader->nextRow()).get()), i) << flags;
        }
        EXPECT_TRUE(reader->eos());
        EXPECT_EQ(program->wait(), 0u);
    }
    Owned<IPipeProcess> program(createPipeProcess("printf"));
    ASSERT_TRUE(program->run(nullptr, "printf abcdef", ".", false, true));
    Owned<IReadRowStream> reader(
        createReadRowStream(&allocatorOf(numbers.get()), deserializer.get(), nullptr, nullptr, nullptr, 0));
    Owned<ISimpleReadStream> output(program->getOutput());
    reader->attach(output.get());
    OwnedRow whole(reader->nextRow());
    // A row takes four bytes, so of the six that were printed two are left over. That is an error
    // and must not pass for the end of the data.
    EXPECT_EQ(errorOf([&] { reader->eos(); }), "3221: Incomplete row in pipe input");
}

TEST_F(TextsTest, XmlOfProgramsKeepsTheBlanksAroundTexts)
{
    const Owned<IOutputMetaData> lines(createRecordMeta("string line"));
    Owned<IPipeProcess> program(createPipeProcess("printf"));
    // In the raw string the backslashes are doubled, so printf receives single ones and turns \040
    // into a blank and \n into a line end. The blanks thus arise in the output and do not split
    // the command.
    ASSERT_TRUE(
        program->run(nullptr, R"(printf <Dataset><Row><line>\\040\\040a\\n</line></Row></Dataset>)", ".", false, true));
    Owned<IReadRowStream> reader(createReadRowStream(
        &allocatorOf(lines.get()), nullptr, queryXmlTransformer(lines.get()), nullptr, nullptr, VPFreadxmlfrompipe));
    Owned<ISimpleReadStream> output(program->getOutput());
    reader->attach(output.get());
    const OwnedRow row(reader->nextRow());
    // Both blanks in front and the line end behind have to survive the reading of the XML.
    EXPECT_EQ(RtlDynRow(*lines->queryTypeInfo(), row.get()).getText(0), "  a\n");
}

} // namespace
