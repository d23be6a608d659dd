// Which text files can be what a query reads, and which of them a data program refuses.

#include "platform/loader/querylib.h"
#include "tests/kit/datafile.h"
#include "tests/kit/graph.h"
#include "tests/kit/package.h"
#include "tests/kit/rows.h"
#include "tests/kznpilk/node.h"

namespace {

const RowFormat book("string title; string author; unsigned2 year"), price("unsigned4 cents; string name"),
    sales("string town; unsigned4 sold2023; unsigned4 sold2024"), line("string line"),
    shop("string town; dataset{string name; unsigned4 cents} offers");

struct ByTitle : CsvRead // its own code knows the order of the columns
{
    ByTitle() : CsvRead("file", ",", 1, book) {}
    size32_t transform(ARowBuilder &out, const unsigned *lengths, const char *const *data) override
    {
        // Takes the second column as the title and leaves author and year unset, so "7,Emma" gives
        // "Emma,,0".
        return book.write(out).put(std::string_view(data[1], lengths[1])).finish();
    }
};

// Format and separator are template parameters, because a HelperFactory is called without
// arguments.
template <const RowFormat &format, char separator = ','> IHVundArg *readCsv()
{
    // Static, so that the pointer to it stays good after the function has returned.
    static const char separators[] = {separator, 0};
    return rtlShowClass(new CsvRead("file", separators, 1, format));
}
IHVundArg *readByTitle() { return rtlShowClass(new ByTitle); }
IHVundArg *readXml() { return new XmlRead("file", "/books/book", book); }
IHVundArg *readJson() { return new JsonRead("file", "/books", book); }
IHVundArg *readShops() { return new JsonRead("file", "/", shop); }
IHVundArg *readArray() { return new JsonRead("file", "/", book); }

class Deliveries : public NodeTest
{
protected:
    // Runs a reader over one file with the given text and returns the rows as text, or a text that
    // begins with ERROR. isForData makes the graph refuse broken files, as a data program does.
    std::string read(const char *kind, HelperFactory helper, std::string_view text, bool isForData)
    {
        // The readers above ask for "file", the name under which the text is stored here.
        TestPackage package;
        package.files["file"].take(writeDataFile(directory, {std::string(text)}).detach());
        TestGraph graph(
            ("<Activity id='1' kind='" + std::string(kind) + "'/><Activity id='2' kind='workunitwrite' in='1'/>")
                .c_str());
        graph.options().refusesBrokenFiles = isForData;
        return graph.helper(1, helper).files(package).run();
    }
};

} // namespace

TEST_F(Deliveries, AreRefusedIfTheyCannotBeTheData)
{
    using namespace std::string_view_literals;
    // The separator matters when a format has several fields: "title;author;year" read with commas
    // is a single column, and both kinds of program refuse it. readCsv<line> has one field and
    // takes such lines whole.
    constexpr auto commas = readCsv<book>, semicolons = readCsv<book, ';'>;
    const char *const emma = "Emma,Austen,1815";
    // The first line is skipped as the heading, so "Emma,Austen,1815" above "Dracula,Stoker,1897"
    // leaves a query just Dracula, and a data program is told that "1815" stands above the column.
    // Missing columns give an empty text or 0: the line "Emma" becomes "Emma,,0".
    const struct
    {
        HelperFactory helper;
        // A string_view keeps the zero bytes of one case, where a plain C string would end at the
        // first.
        std::string_view text;
        const char *rows; // for a query; null: it refuses the file, too
        const char *says; // null: a data program gets the rows, too
    } csv[] = {
        {commas, "title,author,year\nEmma,Austen,1815\n", emma, nullptr},
        {commas, "Titel,Autor,Jahr,Seiten\nEmma,Austen,1815,400", emma, nullptr},
        {commas, "title,author,year\n", "", nullptr},
        {commas, "title,author,year,title\nEmma\nEmma,Austen,1815\n", "Emma,,0; Emma,Austen,1815", nullptr},
        {commas, "Books, of the year, 2024\nEmma,Austen,1815\n", emma, nullptr},
        {readCsv<sales>, "town,2023,2024\nRome,5,6\n", "Rome,5,6", nullptr},

        {semicolons, "Books, old ones\nEmma, a novel;Austen;1815\n", "Emma, a novel,Austen,1815", nullptr},
        {readCsv<price, ';'>, "Prices, in euros\n12;1,20\n", "12,1,20", nullptr},
        {readCsv<price, ';'>, "Prices; net\n12;bread\n", "12,bread", nullptr},
        {readCsv<line>, "title;author\nEmma;Austen\n", "Emma;Austen", nullptr},
        {commas, "title;author;year\nEmma;Austen;1815\n", nullptr, "separated by \";\""},
        {commas, "title;author;year\nEmma;Austen, Jane;1815\n", nullptr, "separated by \";\""},
        {commas, "\"title\"\tauthor\nEmma\tAusten", nullptr, "separated by \"\\t\""},

        {commas, "", "", "no headings"},
        {commas, "title,author,year", "", "cut off"},
        {commas, "title,author,year\nEmma,Austen,1815\nDra", "Emma,Austen,1815; Dra,,0", "cut off"},
        {commas, "title,author,year\nEmma,Aus\0\0"sv, "Emma,Aus", "a zero byte"},
        {commas, "503 Service Unavailable\n", "", "No line of the file has a column for the field \"author\""},
        {commas, "title,author\nEmma,Austen\n", "Emma,Austen,0",
         "No line of the file has a column for the field \"year\""},
        {commas, "title,year\nEmma,1815\n", "Emma,1815,0", "Column 2 has the heading \"year\""},
        {commas, "Author,TITLE,year\nAusten,Emma,1815\n", "Austen,Emma,1815", "Column 1 has the heading \"author\""},
        {commas, "id,title,author,year\n1,Emma,Austen,1815\n", "is not a valid unsigned2",
         "Column 2 has the heading \"title\""},
        {commas, "Emma,Austen,1815\nDracula,Stoker,1897\n", "Dracula,Stoker,1897", "\"1815\" stands above the column"},
        {readByTitle, "id,title\n7,Emma\n", "Emma,,0", nullptr},

        {commas, "title,author,year\nEmma,Ren\xE9 \x80,1815\n", "Emma,Ren\u00E9 \u20AC,1815", nullptr},
        {commas, "\xEF\xBB\xBFtitle,author,year\nEmma,Ren\u00E9,1815\n", "Emma,Ren\u00E9,1815", nullptr},
    };
    const char *const other = "has no rows at the path";
    // An empty list at the path counts as data. A path that is missing, or that leads to rows
    // without a known field, does not. A field that no row has gives a note, but one whose name
    // differs just by case, such as Author, is an error.
    const struct
    {
        const char *kind;
        HelperFactory helper;
        const char *text;
        const char *says; // null: it is accepted
        const char *note = "";
    } markup[] = {
        {"jsonread", readJson, R"({"books": [{"title": "Emma", "year": 1815}, {"author": null, "pages": 400}]})",
         nullptr},
        {"jsonread", readJson, R"({"next": 1, "books": []})", nullptr},
        {"jsonread", readJson, R"({"error": "down for maintenance"})", other},
        {"jsonread", readJson, R"({"books": [{"error": "down"}]})", other},
        {"jsonread", readJson, "{}", other},
        {"jsonread", readJson, "", other},
        {"jsonread", readArray, "[]", nullptr},
        {"jsonread", readArray, R"({"error": "down for maintenance"})", other},
        {"jsonread", readArray, R"([{"title": "Emma", "Author": "Austen"}])", R"(has "author", but there is "Author")"},
        {"jsonread", readArray, R"([{"title": "Emma", "author": "Austen", "published": 1815}])", nullptr,
         "Note: no row of file has year"},
        {"jsonread", readArray, R"([{"title": "Emma", "author": "Austen", "yaer": 1815}])", nullptr,
         "Note: no row of file has year; did you mean yaer?"},
        {"jsonread", readShops, R"([{"town": "Rome", "offers": [{"name": "Tea", "Cents": 5}]}])",
         R"(has "cents", but there is "Cents")"},
        {"jsonread", readShops, R"([{"town": "Rome"}, {"town": "Oslo", "offers": [{"name": "Tea", "cents": 5}]}])",
         nullptr},
        {"jsonread", readShops, R"([{"town": "Rome"}])", nullptr, "Note: no row of file has offers\n"},
        {"xmlread", readXml, "<books><book><title>Emma</title><author/><years>1815</years></book></books>",
         R"(has "year", but there is "years")"},
        {"xmlread", readXml, "<books/>", nullptr},
        {"xmlread", readXml, "<error>down for maintenance</error>", other},
        {"xmlread", readXml, "", other},
    };
    for (const auto &c : csv) {
        const std::string forQuery = read("csvread", c.helper, c.text, false),
                          forData = read("csvread", c.helper, c.text, true);
        // Where rows is null, the query's own error has to contain what says expects.
        EXPECT_THAT(forQuery, testing::HasSubstr(c.rows ? c.rows : c.says)) << c.text;
        EXPECT_THAT(forData, testing::HasSubstr(c.says ? c.says : c.rows)) << c.text;
        // An empty expectation is part of each text, so the checks above cannot tell rows from
        // errors in those cases. This one does.
        EXPECT_EQ(forData.starts_with("ERROR"), c.says != nullptr) << c.text;
    }
    for (const auto &c : markup) {
        // For a query none of these files is an error, not even the empty one.
        EXPECT_FALSE(read(c.kind, c.helper, c.text, false).starts_with("ERROR")) << c.text;
        // The capture starts after the query's run, so the notes are those of the data program.
        // googletest allows one capture of a stream at a time, so it has to be fetched before the
        // next turn.
        testing::internal::CaptureStderr();
        // notes is initialised after forData, so the captured text is fetched when the run is
        // over.
        const std::string forData = read(c.kind, c.helper, c.text, true),
                          notes = testing::internal::GetCapturedStderr();
        EXPECT_EQ(forData.starts_with("ERROR"), c.says != nullptr) << c.text << ": " << forData;
        EXPECT_THAT(forData, testing::HasSubstr(c.says ? c.says : "")) << c.text;
        EXPECT_THAT(notes, testing::HasSubstr(c.note)) << c.text;
        // Catches notes that are not expected: the check above passes for an empty c.note whatever
        // was printed.
        EXPECT_EQ(notes.find("no row of") != notes.npos, strstr(c.note, "no row of") != nullptr) << notes;
    }
}
