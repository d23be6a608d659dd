#include "kzn/kzn/settings.h"
#include "tests/kznactivities/support.h"

namespace {

constexpr char rowLayout[] = "string name; unsigned8 position @fileposition; unsigned8 local @localfileposition";

uint64_t textLimit;
char const *path;

template <class I> struct TextHelper : CVundArgOf<I>
{
    explicit TextHelper(const char *layout) : CVundArgOf<I>(Owned<IOutputMetaData>(createRecordMeta(layout))) {}
    char *getFileName() override { return strdup("a::file"); }
    uint64_t getRowLimit() override { return textLimit; }
};

struct CsvReader : TextHelper<IHVundCsvReadArg>, ICsvParameters
{
    CsvReader() : TextHelper("string name; unsigned4 size") {}
    ICsvParameters *queryCsvParameters() override { return this; }
    unsigned getHeaderLines() override { return 2; }
};

struct XmlReader : TextHelper<IHVundXmlReadArg>
{
    XmlReader() : TextHelper(rowLayout) {}
    char *getIteratorPath() override { return strdup(path); }
};

class TextActivities : public AgentActivities
{
protected:
    TextActivities()
    {
        textLimit = NoLimit64;
        indexReadChunkSize = 60000;
    }
};

} // namespace

TEST_F(TextActivities, SkipTheHeaderWhereTheFileBegins)
{
    numChannels = 2;
    storeText({"name;size\n-\na;1\n\"b\nc\";2\n", "d;3\ne;4", "f;5\n"});
    stored.properties.take(createPTreeFromXMLString("<F csvSeparate=';'/>"));
    EXPECT_EQ(ask(VAKcsvread, make<CsvReader>), "a,1; b\nc,2; f,5");
    EXPECT_EQ(ask(VAKcsvread, make<CsvReader>, "", 2), "d,3; e,4");
    indexReadChunkSize = 1;
    EXPECT_EQ(ask(VAKcsvread, make<CsvReader>), "a,1 + b\nc,2 + f,5 + ");
    textLimit = 2;
    EXPECT_EQ(ask(VAKcsvread, make<CsvReader>), "a,1 + b\nc,2 + f,5");
    numChannels = 1;
}

TEST_F(TextActivities, KnowWhereElementsStand)
{
    path = "/Dataset/Row";
    storeText({"<Dataset><Row><name>a</name></Row> <Row><name>b</name></Row></Dataset>"});
    const std::string local = std::to_string(LocalPositionFlag + 9), second = std::to_string(LocalPositionFlag + 35);
    EXPECT_EQ(ask(VAKxmlread, make<XmlReader>), "a,9," + local + "; b,35," + second);
    path = "/Row";
    storeText({R"({"Row": [{"name": "a"}, {"name": "b"}]})"});
    EXPECT_THAT(ask(VAKjsonread, make<XmlReader>), testing::MatchesRegex("a,.*; b,.*"));
    textLimit = 0;
    EXPECT_EQ(ask(VAKjsonread, make<XmlReader>), "a,9,9223372036854775817");
}

TEST_F(TextActivities, NameTheLineOfAValueThatDoesNotFit)
{
    numChannels = 1;
    storeText({"name,size\n-\na,1\n\"b\nc\",2\n", "d,3\ne,4x\n"});
    for (unsigned chunk : {60000, 1}) {
        indexReadChunkSize = chunk;
        EXPECT_THAT(
            ask(VAKcsvread, make<CsvReader>),
            testing::EndsWith("3002: Field \"size\": \"4x\" is not a valid unsigned4 (line 2 of part 2 of a::file)"));
    }
    storeText({"name,size\n-\n\"a\nb\",1\nc,-1\n"});
    EXPECT_EQ(ask(VAKcsvread, make<CsvReader>),
              "3002: Field \"size\": \"-1\" is not a valid unsigned4 (line 5 of a::file)");
}
