// The examples over real data: one query writes the files, others read them.

#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <thread>

using namespace std::string_literals;

class CharactersTest : public NodeTest
{
protected:
    void SetUp() override
    {
        NodeTest::SetUp();
        std::string output; // the rows take more memory than that: the sorts have to write to disk
        // The files have to be there before the queries that read them are published. If this
        // fails, the test body is not run.
        ASSERT_EQ(run("start_query",
                      {"--config=node.yaml", "--resolveLocally=true", "--totalMemoryLimit=4M",
                       "--loadWorkunit=" + copyLibrary("characters_data")},
                      &output),
                  0)
            << output;
        for (const char *query : {"characters", "spell"}) {
            copyLibrary(query);
            ASSERT_EQ(publish(query, query), 0);
        }
        // Waits for characters alone; the tests that compare answers of spell wait for that query
        // themselves.
        EXPECT_TRUE(
            comesTo("examples/characters/json?code=41", [](const Reply &reply) { return reply.status == 200; }));
    }
    // Takes a plain function pointer, so the conditions can be lambdas that capture nothing. The
    // pauses add up to 30 seconds, 3000 times 10 ms.
    bool comesTo(const std::string &path, bool isExpected(const Reply &))
    {
        for (int i = 0; i < 3000; ++i) {
            if (isExpected(client().get(path)))
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }
    // Made at the first request and then kept, even when a test starts the node anew.
    HttpClient &client()
    {
        if (!kept)
            kept = std::make_unique<HttpClient>(port);
        return *kept;
    }
    static std::string characters(const char *rows)
    {
        // The whole body is compared, so the spaces matter. Without rows this is the answer with
        // an empty list.
        return R"({"charactersResponse":  {"sequence": 0,"Results":  {"Characters": {"Row": [)"s + rows + "]}}}}";
    }

private:
    std::unique_ptr<HttpClient> kept;
};

TEST_F(CharactersTest, AreFoundByCodeAndByTheBeginningOfTheirNames)
{
    // A code has to match as a whole: 03A9 finds omega, but neither 03A nor 03A9000 finds
    // anything. A name matches by its beginning, so SNOWM finds two rows. A quote (%27) or no
    // parameter at all gives an empty list, not an error.
    struct
    {
        const char *parameters, *rows;
    } cases[] = {
        {"code=03A9", R"({"code": "03A9","name": "GREEK CAPITAL LETTER OMEGA","category": "Lu"})"},
        {"code=03A", ""},
        {"code=03A9000", ""},
        {"code=%27", ""},
        {"name=SNOWM", R"({"code": "2603","name": "SNOWMAN","category": "So"},)"
                       R"({"code": "26C4","name": "SNOWMAN WITHOUT SNOW","category": "So"})"},
        {"name=NO+SUCH+NAME", ""},
        {"", ""},
    };
    for (auto &one : cases)
        EXPECT_EQ(client().get("examples/characters/json?"s + one.parameters).body, characters(one.rows));
    const std::string greek = client().get("examples/characters/json?name=GREEK").body;
    unsigned count = 0;
    // Each row has the key "code" once, so counting the keys counts the rows. The step past each
    // hit keeps the search from finding it again.
    for (size_t at = 0; (at = greek.find("\"code\"", at)) != greek.npos; ++at)
        ++count;
    EXPECT_EQ(count, 511u);
}

TEST_F(CharactersTest, SpellATextInItsOrder)
{
    const std::string omega = R"({"letter": "Ω","name": "GREEK CAPITAL LETTER OMEGA","category": "Lu"})",
                      mu = R"({"letter": "μ","name": "GREEK SMALL LETTER MU","category": "Ll"})",
                      unnamed = R"({"letter": "日"})";
    EXPECT_TRUE(comesTo("examples/spell/json", [](const Reply &reply) { return reply.status == 200; }));
    // The text is Ω, μ, 日 and Ω again, as UTF-8 in percent form. The repeated letter has to come
    // twice, each in its place, and the one without a known name comes with its letter alone.
    const std::string reply = client().get("examples/spell/json?text=%CE%A9%CE%BC%E6%97%A5%CE%A9").body;
    EXPECT_NE(reply.find("[" + omega + "," + mu + "," + unnamed + "," + omega + "]"), reply.npos) << reply;
}

/// Another node over the same store, whose three channels have a part each.
TEST_F(CharactersTest, AreReadByChannelsOnceTheirFilesAreSplit)
{
    const char *const path = "examples/characters/json?name=GREEK";
    const char *const spelling = "examples/spell/json?text=%CE%A9%CE%BC%E6%97%A5%CE%A9";
    EXPECT_TRUE(comesTo(spelling, [](const Reply &reply) { return reply.status == 200; }));
    // Kept from before the split, as the measure for both nodes afterwards.
    const std::string greek = client().get(path).body, spelt = client().get(spelling).body;
    // Both mistakes have to be refused before the real split. The third character tells them
    // apart: b for the blobs, k for the key file.
    for (const char *wrong : {"--blobs=code", "--keyFile=missing"}) {
        std::string output;
        EXPECT_EQ(run("quirnsplit", {"--config=node.yaml", "--parts=3", wrong, "characters::by_name"}, &output), 1);
        EXPECT_NE(output.find(wrong[2] == 'b' ? "Field code cannot refer to blobs" : "Cannot read missing"),
                  output.npos)
            << output;
    }
    for (const char *file : {"by_name", "by_code", "all"}) {
        std::string output;
        ASSERT_EQ(run("quirnsplit", {"--config=node.yaml", "--parts=3", "characters::"s + file}, &output), 0) << output;
    }
    // The first node keeps running while its files are split and must answer as before.
    EXPECT_EQ(client().get(path).body, greek);
    EXPECT_EQ(client().get(spelling).body, spelt);

    std::vector<ClusterNode> others{{directory, "other", 9}};
    const unsigned short otherPort = reservePort();
    // Three channels, as many as the parts made above, and the same store, so this node finds the
    // queries and files without publishing anything.
    writeConfiguration(
        directory + "/other.yaml", otherPort, others,
        "agentConfig: overloaded\nchannelsPerNode: 3\ndisableLocalOptimizations: true\nstoreDirectory: " +
            storeDirectory());
    others[0].start(directory + "/other.yaml");
    others[0].waitUntilServing();
    HttpClient otherClient(otherPort, others[0].host);
    EXPECT_EQ(otherClient.get(path).body, greek);
    EXPECT_EQ(otherClient.get(spelling).body, spelt);
    others[0].end();
}

TEST_F(CharactersTest, AreServedWithoutTheirWriterAndCanBeTakenAway)
{
    std::string output;
    // A program that writes files is not published as a query; the error says how to run it
    // instead.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", libraryPath("characters_data")}, &output), 1);
    EXPECT_NE(output.find("Run it with start_query --loadWorkunit="), output.npos) << output;
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=characters"}), 0);
    EXPECT_TRUE(comesTo("examples/characters/json", [](const Reply &reply) { return reply.status == 404; }));
    // The query is already gone, so removing it again is an error.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=characters"}), 1);

    // All three files go in one command, which is tried against one obstacle after another: first
    // the package map, then the query spell.
    const std::vector<std::string> removal{"--config=node.yaml", "--removeFile=characters::by_code",
                                           "--removeFile=characters::by_name", "--removeFile=characters::all"};
    const auto publishMap = [this](const std::string &files) {
        // The stream is a temporary that closes at the end of this statement, so the file is
        // complete when the program reads it.
        std::ofstream(directory + "/map.xml") << "<PackageMap><Package id='all'>" << files << "</Package></PackageMap>";
        return run("quirnpublish", {"--config=node.yaml", "--wait=false", "--packages=" + directory + "/map.xml"});
    };
    // The map writes the name with a tilde and a capital letter. It still has to count as
    // characters::by_code, or the removal below would not be refused.
    EXPECT_EQ(publishMap("<SuperFile id='characters::both'><SubFile value='~Characters::by_code'/></SuperFile>"), 0);
    EXPECT_EQ(run("quirnpublish", removal, &output), 1);
    EXPECT_NE(output.find("because the package map examples names it"), output.npos) << output;
    EXPECT_EQ(publishMap(""), 0);
    EXPECT_EQ(run("quirnpublish", removal, &output), 1);
    EXPECT_NE(output.find("because the query spell reads it"), output.npos) << output;
    // One of the two names is unknown, so the command fails as a whole and spell is still served.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=spell", "--remove=nobody"}), 1);
    EXPECT_EQ(client().get("examples/spell/json").status, 200);
    // The queries are asked once right after this, without polling, so the command may not return
    // before the node has let go of them.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=spell", "--remove=hello"}), 0);
    for (const char *query : {"spell", "hello"})
        EXPECT_EQ(client().get("examples/"s + query + "/json").status, 404) << query;
    // This also shows that the refused attempts removed nothing: a file already gone would be an
    // error, as the next attempt finds.
    EXPECT_EQ(run("quirnpublish", removal), 0);
    EXPECT_FALSE(std::filesystem::exists(directory + "/data/characters"));
    EXPECT_EQ(run("quirnpublish", removal, &output), 1);
    EXPECT_NE(output.find("There is no published file characters::by_code"), output.npos) << output;

    const std::tuple<std::vector<std::string>, const char *> mistakes[] = {
        {{"--querySte=staging"}, "There is no option --querySte; did you mean --querySet?"},
        {{"--removefile=x"}, "There is no option --removefile; did you mean --removeFile?"},
        {{"--querySet=examples", "--querySet=staging"}, "--querySet is given twice"},
        {{"--remove", "people"}, "--remove has no value. Options have the form --NAME=VALUE"},
    };
    // Each case is taken as a copy, since the configuration is added to its arguments.
    for (auto [arguments, error] : mistakes) {
        arguments.push_back("--config=node.yaml");
        EXPECT_EQ(run("quirnpublish", arguments, &output), 1);
        EXPECT_TRUE(output.starts_with(error)) << output;
    }
}

/// As when its disk is not mounted.
TEST_F(CharactersTest, TakeTheNodeOutOfServiceIfItStartsWithoutThem)
{
    const std::string data = directory + "/data", elsewhere = directory + "/elsewhere";
    const auto isHealthy = [](const Reply &reply) { return reply.status == 200; };
    // Ends the node that SetUp started. The one started below takes its place in node, where the
    // usual TearDown finds it.
    TearDown();
    std::filesystem::rename(data, elsewhere);
    writeConfiguration(directory + "/node.yaml", port, "{leaveTime: 0}");
    node = startProgram(directory, program, {"--config=node.yaml"}, "node.log");
    EXPECT_TRUE(comesTo("", [](const Reply &reply) {
        return reply.status == 503 && reply.body.starts_with("The published data is not on this machine: ");
    })) << client().get("").body;
    // Out of service means that the bare address answers 503, which also names the reason. A query
    // that needs none of the missing files is still answered.
    EXPECT_EQ(client().get("examples/hello/json?name=Ada").status, 200);
    std::filesystem::rename(elsewhere, data);
    // The node has to notice by itself that the data is back; it is not started again.
    EXPECT_TRUE(comesTo("", isHealthy)) << client().get("").body;
}

/// A package map has nothing to do with queries that have failed before and use nothing of it.
TEST_F(CharactersTest, DoNotKeepAPackageMapFromBeingPublished)
{
    std::string output;
    copyLibrary("places"); // whose data nobody has written
    // Replaces the working spell with a query that cannot be loaded, which the two maps below then
    // meet.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--wait=false", "--id=spell", libraryPath("places")}), 0);
    client().get("control/reload");
    std::ofstream(directory + "/map.xml") << "<PackageMap><Package id='all'/></PackageMap>";
    // A package for other queries is published in spite of the broken one, with a warning. The
    // second map has a package with the id of that query, and there the same failure refuses it.
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--packages=" + directory + "/map.xml"}, &output), 0);
    EXPECT_NE(output.find("but these queries cannot be loaded"), output.npos) << output;
    std::ofstream(directory + "/map.xml") << "<PackageMap><Package id='spell'/></PackageMap>"; // it reads the old data
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--packages=" + directory + "/map.xml"}, &output), 1);
    EXPECT_NE(output.find("spell: "), output.npos) << output;
    // Overwrites the library, so that publishing it under the same id has to fail and leave the
    // earlier version in place.
    std::ofstream(libraryPath("places")) << "damaged";
    EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--id=spell", libraryPath("places")}, &output), 1);
    EXPECT_NE(output.find(". The old version is still served"), output.npos) << output;
}
