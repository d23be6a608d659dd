// The examples of everyday work: a search by several words with pages, many codes at once, rows within rows, a ranking.

#include "tests/endtoend/node.h"

#include <fstream>
#include <regex>

using namespace std::string_literals;

namespace {

// Runs the example queries against a live node and compares their JSON, character by character,
// with expected text. Each test first calls serve(), which fills the data with one program,
// publishes the reading queries and asks the node to reload; only then can expect() request
// results. Both go through the one HTTP client that the fixture keeps. The numbers of regions that
// depend on the installed iso-codes are counted from its JSON file, so that the test needs no
// fixed totals for them.
struct DataTest : NodeTest
{
    /// Runs the query that writes data, and publishes those that read it.
    void serve(const char *writer, std::initializer_list<const char *> readers)
    {
        // The asserts leave only this method, so the calling test runs on after a failure.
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
        // The closing brace belongs to the searched text: a further result set after the expected
        // ones would put a comma there, and the search would fail.
        const std::string body = client().get("examples/" + path).body;
        EXPECT_NE(body.find("\"Results\":  {" + results + "}"), body.npos) << path << "\n" << body;
    }
    HttpClient &client()
    {
        // Made on first use; later calls return the same client, which the fixture owns.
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
        // Counting by lines relies on the file having each field on its own line. If it cannot be
        // opened, all three counts stay 0.
        all += line.find("\"code\": ") != line.npos;
        british += line.find("\"code\": \"GB-") != line.npos;
        // The word boundaries let "North Eleuthera" count, but not "Northern".
        north += line.find("\"name\": ") != line.npos && std::regex_search(line, northern);
    }
    EXPECT_NE(written.find(": " + std::to_string(all) + " rows\n"), written.npos) << written;

    const std::string provinces = R"({"code": "AR-J","country": "AR","name": "San Juan","type": "Province"},)"
                                  R"({"code": "DO-22","country": "DO","name": "San Juan","type": "Province"})",
                      others = R"({"code": "NI-SJ","country": "NI","name": "Río San Juan","type": "Department"},)"
                               R"({"code": "TT-SJL","country": "TT","name": "San Juan-Laventille","type": "Region"})";
    // The total counts all matches, whatever page the rows show.
    auto found = [](int total, const std::string &rows) {
        return R"("Total": {"Row": [{"regions": )" + std::to_string(total) + R"(}]},"Regions": {"Row": [)" + rows +
               "]}";
    };
    // Case and a repeated word make no difference: these three words find the same four rows as
    // "san juan".
    expect("places/json?text=San+JUAN+san", found(4, provinces + "," + others));
    expect("places/json?text=san+juan&limit=2", found(4, provinces));
    expect("places/json?text=san+juan&limit=2&offset=2", found(4, others));
    // An offset past the last match gives no rows, but still the total of 4.
    expect("places/json?text=san+juan&offset=4", found(4, ""));
    expect("places/json?text=san+juan+r%C3%ADo",
           found(1, R"({"code": "NI-SJ","country": "NI","name": "Río San Juan","type": "Department"})"));
    // The rows are not in the order of their codes, as CM-NO comes before BS-NE.
    expect("places/json?text=north&limit=2",
           found(north, R"({"code": "CM-NO","country": "CM","name": "North","type": "Region"},)"
                        R"({"code": "BS-NE","country": "BS","name": "North Eleuthera","type": "District"})"));
    // Every word has to match, so one unknown word leaves nothing.
    expect("places/json?text=san+nowhere", found(0, ""));
    expect("places/json", found(0, ""));
    EXPECT_EQ(client().get("examples/places/json?text=a+b+c+d+e").status, 400);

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
    // Rows come in the order of the request, not sorted, and the unknown XX-1 keeps its place with
    // nothing but its code.
    EXPECT_NE(many.body.find(R"([{"code": "DO-22","country": "DO","name": "San Juan","type": "Province"},)"
                             R"({"code": "XX-1"},{"code": "AR-J",)"),
              many.body.npos)
        << many.body;
    // AD-02 is a parish, so the type excludes it and it is answered like an unknown code.
    const Reply provincesAlone =
        client().post("examples", "application/json",
                      R"({"regions": {"type": "Province", "codes": [{"code": "AR-J"}, {"code": "AD-02"}]}})");
    EXPECT_NE(provincesAlone.body.find(R"("type": "Province"},{"code": "AD-02"}])"), provincesAlone.body.npos)
        << provincesAlone.body;

    const std::string ranking = client().get("examples/ranking/json").body;
    // The bracket at the start pins the United Kingdom to the first row.
    EXPECT_NE(ranking.find(R"([{"name": "United Kingdom","regions": )" + std::to_string(british) +
                           R"(},{"name": "Slovenia","regions": 212},)"),
              ranking.npos)
        << ranking;
}

TEST_F(DataTest, SalesComeFromXmlAndGoIntoCsv)
{
    // The temporary stream closes at the end of this statement, so the file is complete before the
    // writer reads it.
    std::ofstream(directory + "/sales.xml")
        << "<shop><sales><sale><day>2024-02-29</day><price>1.50</price><pieces>2</pieces></sale>"
           "<sale><day>2024-03-01</day><price>2.25</price><pieces>1</pieces></sale>"
           "<sale><day>2024-02-29</day><price>0.75</price><pieces>4</pieces></sale></sales></shop>";
    serve("sales_data", {"sales"});
    // One line for each day: 1.50 + 0.75 = 2.25 from two sales on 29 February. Pieces are left
    // out.
    EXPECT_EQ(readFile(directory + "/sales.csv"), "day,price,sales\n2024-02-29,2.25,2\n2024-03-01,2.25,1\n");

    auto total = [](const std::string &fields) { return R"("Total": {"Row": [{)" + fields + "}]}"; };
    // Both ends of the range count. Prices are added without multiplying by pieces, and the pieces
    // are 2 + 4 = 6.
    expect("sales/json?from=2024-02-01&to=2024-02-29", total(R"("price": 2.25,"pieces": 6,"sales": 2)"));
    expect("sales/json?from=2024-02-29&to=2024-03-01", total(R"("price": 4.50,"pieces": 7,"sales": 3)"));
    // Months work as limits too: only the sale of 1 March is inside.
    expect("sales/json?from=2024-03&to=2024-04", total(R"("price": 2.25,"pieces": 1,"sales": 1)"));
    // A reversed range still gives one row, of zeros, rather than none.
    expect("sales/json?from=2025&to=2024", total(R"("price": 0.00,"pieces": 0,"sales": 0)"));
}
