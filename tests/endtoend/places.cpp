// The examples of everyday work: a search by several words with pages, many codes at once, rows within rows, a ranking;
// and those of the pages for users.

#include "tests/endtoend/node.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <sstream>

using namespace std::string_literals;

namespace {

struct DataTest : NodeTest
{
    /// Runs the query that writes data, and publishes those that read it.
    void serve(const char *writer, std::initializer_list<const char *> readers)
    {
        const std::string library = "--loadWorkunit=" + copyLibrary(writer);
        ASSERT_EQ(run("start_query", {"--config=node.yaml", "--resolveLocally=true", library}, &written), 0) << written;
        std::vector<std::string> publishing{"--config=node.yaml"};
        for (const char *reader : readers)
            publishing.push_back(copyLibrary(reader));
        std::string output;
        ASSERT_EQ(run("quirnpublish", publishing, &output), 0) << output;
        ASSERT_EQ(client().get("control/reload").status, 200);
    }
    void expect(const std::string &path, const std::string &results)
    {
        const std::string body = client().get("examples/" + path).body;
        EXPECT_NE(body.find("\"Results\":  {" + results + "}"), body.npos) << path << "\n" << body;
    }
    HttpClient &client()
    {
        if (!kept)
            kept = std::make_unique<HttpClient>(port);
        return *kept;
    }
    std::string written; // what the writer said

private:
    std::unique_ptr<HttpClient> kept;
};

} // namespace

TEST_F(DataTest, PlacesAreSearchedCountedAndJoined)
{
    serve("places_data", {"places", "country", "regions", "ranking"});
    EXPECT_NE(written.find("Wrote places::words to " + directory), written.npos) << written;
    // Each version of the package iso-codes has other regions.
    const std::regex northern("\\bNorth\\b");
    int all = 0, north = 0, british = 0;
    std::ifstream source("/usr/share/iso-codes/json/iso_3166-2.json");
    for (std::string line; std::getline(source, line);) {
        all += line.find("\"code\": ") != line.npos;
        british += line.find("\"code\": \"GB-") != line.npos;
        north += line.find("\"name\": ") != line.npos && std::regex_search(line, northern);
    }
    EXPECT_NE(written.find(": " + std::to_string(all) + " rows\n"), written.npos) << written;

    const std::string provinces = R"({"code": "AR-J","country": "AR","name": "San Juan","type": "Province"},)"
                                  R"({"code": "DO-22","country": "DO","name": "San Juan","type": "Province"})",
                      others = R"({"code": "NI-SJ","country": "NI","name": "Río San Juan","type": "Department"},)"
                               R"({"code": "TT-SJL","country": "TT","name": "San Juan-Laventille","type": "Region"})";
    auto found = [](int total, const std::string &rows) {
        return R"("Total": {"Row": [{"regions": )" + std::to_string(total) + R"(}]},"Regions": {"Row": [)" + rows +
               "]}";
    };
    expect("places/json?text=San+JUAN+san", found(4, provinces + "," + others));
    expect("places/json?text=san+juan&limit=2", found(4, provinces));
    expect("places/json?text=san+juan&limit=2&offset=2", found(4, others));
    expect("places/json?text=san+juan&offset=4", found(4, ""));
    expect("places/json?text=san+juan+r%C3%ADo",
           found(1, R"({"code": "NI-SJ","country": "NI","name": "Río San Juan","type": "Department"})"));
    expect("places/json?text=north&limit=2",
           found(north, R"({"code": "CM-NO","country": "CM","name": "North","type": "Region"},)"
                        R"({"code": "BS-NE","country": "BS","name": "North Eleuthera","type": "District"})"));
    expect("places/json?text=san+nowhere", found(0, ""));
    expect("places/json", found(0, ""));
    const std::string refused = client().get("examples/places/json?text=a+b+c+d+e").body;
    EXPECT_NE(refused.find("four words"), refused.npos) << refused;

    expect(
        "country/json?code=AD",
        R"("Country": {"Row": [{"alpha_2": "AD","name": "Andorra","regions": {"Row": [)"
        R"({"code": "AD-02","name": "Canillo","type": "Parish"},{"code": "AD-03","name": "Encamp","type": "Parish"},)"
        R"({"code": "AD-04","name": "La Massana","type": "Parish"},{"code": "AD-05","name": "Ordino","type": "Parish"},)"
        R"({"code": "AD-06","name": "Sant Julià de Lòria","type": "Parish"},)"
        R"({"code": "AD-07","name": "Andorra la Vella","type": "Parish"},)"
        R"({"code": "AD-08","name": "Escaldes-Engordany","type": "Parish"}]}}]})");
    expect("country/json?code=XX", R"("Country": {"Row": []})");

    const Reply many =
        client().post("examples", "application/json",
                      R"({"regions": {"codes": [{"code": "DO-22"}, {"code": "XX-1"}, {"code": "AR-J"}]}})");
    EXPECT_NE(many.body.find(R"([{"code": "DO-22","country": "DO","name": "San Juan","type": "Province"},)"
                             R"({"code": "XX-1"},{"code": "AR-J",)"),
              many.body.npos)
        << many.body;
    const Reply provincesAlone =
        client().post("examples", "application/json",
                      R"({"regions": {"type": "Province", "codes": [{"code": "AR-J"}, {"code": "AD-02"}]}})");
    EXPECT_NE(provincesAlone.body.find(R"("type": "Province"},{"code": "AD-02"}])"), provincesAlone.body.npos)
        << provincesAlone.body;

    const std::string ranking = client().get("examples/ranking/json").body;
    EXPECT_NE(ranking.find(R"([{"name": "United Kingdom","regions": )" + std::to_string(british) +
                           R"(},{"name": "Slovenia","regions": 212},)"),
              ranking.npos)
        << ranking;
}

TEST_F(DataTest, SalesComeFromXmlAndGoIntoCsv)
{
    std::ofstream(directory + "/sales.xml")
        << "<shop><sales><sale><day>2024-02-29</day><price>1.50</price><pieces>2</pieces></sale>"
           "<sale><day>2024-03-01</day><price>2.25</price><pieces>1</pieces></sale>"
           "<sale><day>2024-02-29</day><price>0.75</price><pieces>4</pieces></sale></sales></shop>";
    serve("sales_data", {"sales"});
    EXPECT_EQ(readFile(directory + "/sales.csv"), "day,price,sales\n2024-02-29,2.25,2\n2024-03-01,2.25,1\n");

    auto total = [](const std::string &fields) { return R"("Total": {"Row": [{)" + fields + "}]}"; };
    expect("sales/json?from=2024-02-01&to=2024-02-29", total(R"("price": 2.25,"pieces": 6,"sales": 2)"));
    expect("sales/json?from=2024-02-29&to=2024-03-01", total(R"("price": 4.50,"pieces": 7,"sales": 3)"));
    expect("sales/json?from=2024-03&to=2024-04", total(R"("price": 2.25,"pieces": 1,"sales": 1)"));
    expect("sales/json?from=2025&to=2024", total(R"("price": 0.00,"pieces": 0,"sales": 0)"));
}

namespace {

struct Example
{
    std::string command, output;
};

/// The requests of a page, "    $ curl ...", each with the lines that the page prints below it.
std::vector<Example> readExamples(const std::string &page)
{
    std::vector<Example> examples;
    std::ifstream lines(projectRoot() / page);
    bool isBlock = false;
    for (std::string line; std::getline(lines, line);) {
        const std::string text = line.substr(std::min<size_t>(line.size(), 4));
        if (line.starts_with("    $ curl"))
            examples.push_back({text.substr(2), ""});
        else if (isBlock && line.starts_with("    ") && examples.back().command.ends_with("\\"))
            examples.back().command += "\n" + text;
        else if (isBlock && line.starts_with("    "))
            examples.back().output += text + "\n";
        else
            isBlock = false;
        isBlock |= line.starts_with("    $ curl");
    }
    std::erase_if(examples, [](auto &one) { // the replies to the requests of an array come in any order
        return one.command.find("Array") != one.command.npos;
    });
    return examples;
}

} // namespace

TEST_F(DataTest, PagesPrintWhatIsAnswered)
{
    for (const std::string name : {"books", "offers"}) {
        const std::filesystem::path folder = std::filesystem::path(directory) / "queries" / name;
        std::filesystem::create_directories(folder);
        std::filesystem::copy(projectRoot() / "docs/queries" / (name + ".csv"), folder);
    }
    serve("books_data", {"books", "parameters", "visits", "shelf", "branches", "divisors", "collatz", "parts",
                         "titlecase", "badges", "squares", "customers", "recent"});
    serve("similar_data", {"similar"});
    serve("offers_data", {"offers"});
    serve("characters_data", {"characters"});
    serve("places_data", {"places", "regions"});

    for (const char *page : {"README.md", "docs/requests.md", "docs/queries.md", "docs/data.md", "docs/recipes.md"}) {
        const std::vector<Example> examples = readExamples(page);
        EXPECT_FALSE(examples.empty()) << page;
        for (const Example &example : examples) {
            std::string command = example.command;
            const std::string address = "localhost:9876", output = directory + "/output";
            command.replace(command.find(address), address.size(), "127.0.0.1:" + std::to_string(port));
            EXPECT_EQ(system(("{ " + command + "\n} 2>/dev/null >" + output + "; echo >>" + output).c_str()), 0);
            std::string found = readFile(output);
            found.resize(found.find_last_not_of('\n') + 1);
            EXPECT_EQ(found + "\n", example.output) << page << ": " << example.command;
        }
    }
}

/// The README shows a part of each file of its example.
TEST(Readme, ShowsTheExampleAsItIsBuilt)
{
    std::string files;
    for (const char *file : {"books.csv", "books.h", "books_data.cpp", "books.cpp"})
        files += readFile(projectRoot() / "docs/queries" / file);
    std::istringstream page(readFile(projectRoot() / "README.md"));
    unsigned shown = 0;
    bool isCode = false;
    for (std::string line; std::getline(page, line);) {
        if (line.starts_with("```"))
            isCode = !isCode;
        else if (isCode) {
            EXPECT_NE(files.find(line + "\n"), files.npos) << line;
            ++shown;
        }
    }
    EXPECT_GT(shown, 10u);
}

namespace {

/// The headings of a page, as links name them: "the-two-ports".
std::set<std::string> readAnchors(const std::filesystem::path &page)
{
    std::set<std::string> anchors;
    std::ifstream lines(page);
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with('#'))
            continue;
        std::string anchor;
        for (const char c : line.substr(std::min(line.size(), line.find(' ') + 1)))
            if (isalnum(c) || strchr(" -_", c))
                anchor += c == ' ' ? '-' : char(tolower(c));
        anchors.insert(anchor);
    }
    return anchors;
}

} // namespace

TEST(Pages, LinkToWhatIsThere)
{
    std::vector<std::filesystem::path> pages{projectRoot() / "README.md", projectRoot() / "ARCHITECTURE.md"};
    for (const auto &file : std::filesystem::directory_iterator(projectRoot() / "docs"))
        if (file.path().extension() == ".md")
            pages.push_back(file.path());
    const std::regex link(R"(\]\(([^)#:]*)(?:#([^)]*))?\))");
    for (const std::filesystem::path &page : pages) {
        const std::string text = readFile(page);
        for (std::sregex_iterator found(text.begin(), text.end(), link), end; found != end; ++found) {
            const std::string file = (*found)[1], anchor = (*found)[2];
            const std::filesystem::path target = file.empty() ? page : page.parent_path() / file;
            EXPECT_TRUE(std::filesystem::exists(target)) << page << ": " << found->str();
            EXPECT_TRUE(anchor.empty() || readAnchors(target).count(anchor)) << page << ": " << found->str();
        }
    }
}
