// One command after each change: the node serves what is there, or the command says what it does not.

#include "tests/endtoend/node.h"
#include "tests/kit/port.h"
#include "tests/kit/soon.h"
#include "tests/loader/library.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <sys/wait.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Runs the commands that bring queries and their data into service as child processes, and then
// checks three things: the exit status, what the command says, and what the node answers over
// HTTP. ServingTest does this with one query and the program that writes its data, ChainTest with
// five programs that read each other's files. Building tests the shell functions of
// tools/prepare.sh with a cmake of its own instead of a node. The tests change sources, libraries
// or data in a directory of their own between two calls, so the order of their steps is part of
// what they check.
class ServingTest : public NodeTest
{
protected:
    void SetUp() override
    {
        NodeTest::SetUp();
        ASSERT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=stock"}), 0); // which no server can run
        copyLibrary("editions_data");
        copyLibrary("editions");
        writeEdition(1);
    }
    // The stream is a temporary, so the file is written and closed when the statement ends and a
    // command started next reads it whole. Edition 2 gives the line "1,2", the row that ask looks
    // up with n=1.
    void writeEdition(int edition) { std::ofstream(directory + "/edition.csv") << "1," << edition << "\n"; }

    struct Outcome
    {
        int status = 0;
        bool hasWritten = false; // data
        std::string says;
    };
    // Passes the data program and its query in each call, then the further arguments, which may be
    // options or more libraries.
    Outcome serve(std::vector<std::string> more = {})
    {
        std::vector<std::string> arguments{"--config=node.yaml", libraryPath("editions_data"), libraryPath("editions")};
        arguments.insert(arguments.end(), more.begin(), more.end());
        Outcome outcome;
        outcome.status = run("quirnserve", arguments, &outcome.says);
        // Taken from what the command says and not from the files, so it also tells a run that
        // wrote the same data again from one that wrote nothing.
        outcome.hasWritten = outcome.says.find("Preparing data (editions_data)") != std::string::npos;
        return outcome;
    }
    static std::string ask(unsigned short port) { return HttpClient(port).get("examples/editions/json?n=1").body; }
    void expect(int edition, const Outcome &outcome, bool hasWritten)
    {
        EXPECT_EQ(outcome.status, 0) << outcome.says;
        EXPECT_EQ(outcome.hasWritten, hasWritten) << outcome.says;
        const std::string body = ask(port);
        // The closing brace belongs to the text that is searched for. Without it, edition 1 would
        // also be found in an answer with edition 10.
        EXPECT_NE(body.find("\"edition\": " + std::to_string(edition) + "}"), body.npos) << body;
    }
};

TEST_F(ServingTest, WritesDataAgainWhenItIsGoneOrMadeFromSomethingElse)
{
    expect(1, serve(), true);
    expect(1, serve(), false);
    // Both files are removed and written again with the same bytes. Their times are new, and a
    // comparison by time alone would prepare the data again.
    for (const char *name : {"edition.csv", "libeditions_data.so"}) { // newer, and the same
        const std::string path = directory + "/" + name, content = readFile(path);
        fs::remove(path);
        std::ofstream(path) << content;
    }
    // The bytes of the library differ now, but the text behind its end changes nothing in its
    // code. The data must still count as made by this program.
    std::ofstream(directory + "/libeditions_data.so", std::ios::app) << "as another engine has it";
    expect(1, serve(), false);
    writeEdition(2);
    expect(2, serve(), true);
    // The sources are the same as in the call before. The missing files alone have to be reason
    // enough to write them.
    fs::remove_all(directory + "/data");
    expect(2, serve(), true);
    for (const fs::directory_entry &entry : fs::recursive_directory_iterator(directory + "/data"))
        fs::last_write_time(entry, fs::file_time_type::clock::now() + std::chrono::hours(1)); // as cp -r does
    expect(2, serve(), true);
}

/// The version that works has to get the new data. Otherwise the node could not load it again after a restart.
TEST_F(ServingTest, NewVersionsThatCannotBeServedAreNotPublished)
{
    expect(1, serve(), true);
    // A refusal has three parts: the status 1, an explanation with these words, and a node that
    // still answers, with the given edition.
    const auto expectRefusal = [&](int edition, const Outcome &outcome, std::initializer_list<const char *> said) {
        EXPECT_EQ(outcome.status, 1);
        for (const char *part : said)
            EXPECT_NE(outcome.says.find(part), outcome.says.npos) << part << " in " << outcome.says;
        EXPECT_NE(ask(port).find("\"edition\": " + std::to_string(edition) + "}"), std::string::npos) << outcome.says;
    };
    const std::string library = libraryPath("editions"), good = readFile(library);
    // The file of the query now holds the code of another one. The good bytes are kept, because
    // later steps build new versions from them.
    fs::rename(copyLibrary("characters"), library); // whose data nobody has written
    writeEdition(2);
    // The new query is refused, but edition 2 is served: the data program was fine, and the old
    // version of the query reads its new data.
    expectRefusal(2, serve(), {"Not published: ", "characters::by_", "The old version is still served"});

    std::ofstream(library) << good << "as it is after a change";
    writeEdition(3);
    // Edition 3 is in the source, but the data program is reported as not built, so the data stays
    // at 2. The changed query is held back, too, since it would run on data of an earlier program.
    expectRefusal(2, serve({"--unbuilt=editions_data"}),
                  {"editions_data: its present version could not be built", "Its old data stays in use",
                   "Not published: ", "an earlier version of the data program"});
    // Now just the query is reported as not built. The data goes on to edition 3 and the old query
    // serves it, though the status still says that something is missing.
    expectRefusal(3, serve({"--unbuilt=editions"}), {"editions: its present version could not be built"});
    // Nothing is held back this time, so the query is published. The data was written by the call
    // before and is not written again.
    expect(3, serve(), false);

    fs::rename(copyLibrary("characters"), library);
    EXPECT_EQ(publish("editions", "editions"), 1); // by hand, it may be published before its data
    writeEdition(4);
    expectRefusal(3, serve(), {"Old version still served: editions: ", "before the node restarts"});

    fs::remove(library);
    std::ofstream(library) << good << "as it is after another change";
    // The answer is checked here, but not the status, as the data program is again reported as not
    // built.
    const Outcome mended = serve({"--unbuilt=editions_data"}); // no version that works would have to wait for this
    EXPECT_NE(ask(port).find("\"edition\": 4}"), std::string::npos) << mended.says;
}

TEST_F(ServingTest, ContinuesWithTheQuerySetOfTheNode)
{
    const std::string other = std::to_string(reservePort()), log = directory + "/other.log";
    // A second node uses the same configuration file but another port and the query set "shop", so
    // the set in the file is not the one that this node serves.
    const int node =
        startProgram(directory, "quirn", {"--config=node.yaml", "--port=" + other, "--querySets=shop"}, log);
    for (int i = 0; i < 3000 && readFile(log).find("Waiting for queries") == std::string::npos; ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_NE(serve({"--port="}).status, 0) << "it could be another node";
    const Outcome refused = serve({"--port=" + other});
    EXPECT_EQ(refused.status, 1);
    EXPECT_NE(refused.says.find("serves the query set \"shop\""), refused.says.npos) << refused.says;
    std::string says;
    // Without the configuration file the command has no query set of its own and has to take the
    // one that the node at this port names. The request below therefore goes to "shop".
    EXPECT_EQ(run("quirnserve",
                  {"--port=" + other, "--storeDirectory=" + storeDirectory(), libraryPath("editions_data"),
                   libraryPath("editions")},
                  &says),
              0)
        << says;
    const std::string body = HttpClient(uint16_t(std::stoi(other))).get("shop/editions/json?n=1").body;
    EXPECT_NE(body.find("\"edition\": 1}"), body.npos) << body << says;
    // Ends the second node and waits for it, so that it does not outlive the test that started it.
    kill(node, SIGTERM);
    waitpid(node, nullptr, 0);
}

TEST_F(ServingTest, NoticesChangesOfFilesThatOwnCodeOpens)
{
    const std::string library = copyLibrary("priced_data");
    // Gives four calls: new, unchanged, new, unchanged. The library is copied just once, so the
    // price file is the one thing that changes between them.
    for (const char *price : {"1", "2"}) {
        std::ofstream(directory + "/price.txt") << price;
        for (const bool isNew : {true, false}) {
            const Outcome outcome = serve({library});
            EXPECT_EQ(outcome.status, 0) << outcome.says;
            EXPECT_EQ(outcome.says.find("Preparing data (priced_data)") != outcome.says.npos, isNew) << outcome.says;
        }
    }
}

/// Otherwise it would replace good data by what it takes for names.
TEST_F(ServingTest, CodeThatMisreadsItsRowsWritesNoData)
{
    // Lets the compiler find querylib.h, which the source below includes, in the folder of the
    // loader.
    setenv("CPLUS_INCLUDE_PATH", (projectRoot() / "platform/loader").c_str(), true);
    // The rows have two texts, name and town, but the filter reads them with a format of three. It
    // asks for a third text that lies behind the end of the row.
    compileQueryLibrary(directory, "people_data", nullptr, R"(#include <querylib.h>
static const RowFormat person("string name; string town"), longer("string name; string town; string land");
struct IsElsewhere : CVundArgOf<IHVundFilterArg>
{
    IsElsewhere() : CVundArgOf(person) {}
    bool accepts(const void *row) override { return longer.read(row).getText(2) != "Ulm"; }
};
QUIRN_QUERY { STEPS(CsvRead("people.csv", ",", 1, person), IsElsewhere, DiskWrite("people::all")); };)");
    std::ofstream(directory + "/people.csv") << "name,town\nAda,Ulm\n";
    const Outcome outcome = serve({directory + "/libpeople_data.so"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_NE(outcome.says.find("The code of the helper reads a row of"), outcome.says.npos) << outcome.says;
}

TEST_F(ServingTest, ALibraryThatEndsItsProcessKeepsNoOtherBack)
{
    setenv("CPLUS_INCLUDE_PATH", (projectRoot() / "platform/loader").c_str(), true);
    // The abort is in the initial value of a static variable. It runs while the library is being
    // loaded, before any function of the query could be called.
    compileQueryLibrary(directory, "ending", nullptr, R"(#include <querylib.h>
static const RowFormat word("string word");
static const int ended = (abort(), 0);
struct One : CVundArgOf<IHVundInlineTableArg>
{
    One() : CVundArgOf(word) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return word.write(out).put("here").finish(); }
};
QUIRN_QUERY { STEPS(One, QueryResult("Words")); };)");
    Outcome byHand;
    byHand.status = run("quirnpublish", {"--config=node.yaml", directory + "/libending.so"}, &byHand.says);
    // The list is built before the loop starts, so serve has already published the good libraries
    // when the outcome of the call by hand is checked, and both rounds find edition 1.
    for (const Outcome &outcome : {serve({directory + "/libending.so"}), byHand}) {
        EXPECT_EQ(outcome.status, 1);
        EXPECT_NE(outcome.says.find("libending.so: the process that loads it ends or hangs"), outcome.says.npos)
            << outcome.says;
        EXPECT_NE(ask(port).find("\"edition\": 1}"), std::string::npos) << outcome.says;
    }
}

TEST_F(ServingTest, NamesWhatCannotRun)
{
    const std::string edition = directory + "/edition.csv";
    fs::remove(edition);
    EXPECT_EQ(serve().status, 1);
    // The link points to itself, so opening it fails in another way than a missing file does. The
    // command has to name the program that needs it all the same.
    fs::create_symlink(edition, edition); // cannot be examined, like a file in a folder that is closed to the user
    const Outcome closed = serve();
    EXPECT_NE(closed.says.find("editions_data: "), std::string::npos) << closed.says;
    // Removes the link itself. Otherwise writeEdition would try to write through it.
    fs::remove(edition);
    writeEdition(1);
    expect(1, serve(), true);
    // An option that is not known is reported with the nearest name, but it does not stop the
    // command: the status stays 0.
    const Outcome mistyped = serve({"--prot=1", "--QuirnFarmProcess.trusted_peers=web"});
    EXPECT_EQ(mistyped.status, 0);
    EXPECT_NE(mistyped.says.find("there is no option prot; did you mean port?"), std::string::npos) << mistyped.says;
    const Outcome tooEarly = serve({directory + "/libnew.so"});
    EXPECT_NE(tooEarly.says.find("new: there is no "), std::string::npos) << tooEarly.says;
    copyLibrary("characters"); // whose data nobody has written
    const Outcome outcome = serve({libraryPath("characters")});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_NE(outcome.says.find("characters::by_"), outcome.says.npos) << outcome.says;
    // The library of the refused query is not passed this time. The command mentions it in a note,
    // and its own libraries decide the status.
    const Outcome others = serve(); // are published without a word against it
    EXPECT_EQ(others.status, 0);
    EXPECT_NE(others.says.find("Note: still not served: characters: "), others.says.npos) << others.says;
    EXPECT_EQ(others.says.find("--remove"), others.says.npos) << others.says;
}

TEST_F(ServingTest, BecomesTheNodeWhenThereIsNone)
{
    const unsigned short other = reservePort();
    const std::string log = directory + "/other.log";
    // The command prints this line for the query given with --try. Its appearance in the log is
    // the sign that the new node is ready for requests.
    const std::string example = "curl 'http://localhost:" + std::to_string(other) + "/examples/editions?n=1'";
    // Starts the command without waiting for its end, because it stays as the node when it finds
    // none at the port. Returns the process id for waitForEnd.
    const auto start = [&] {
        const int node = startProgram(directory, "quirnserve",
                                      {"--config=node.yaml", "--port=" + std::to_string(other), "--leaveTime=1000",
                                       "--try=editions?n=1", libraryPath("editions_data"), libraryPath("editions")},
                                      log);
        for (int i = 0; i < 3000 && readFile(log).find(example) == std::string::npos; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_NE(readFile(log).find(example), std::string::npos) << readFile(log);
        return node;
    };
    const auto waitForEnd = [&](int node) {
        int status = -1;
        waitpid(node, &status, 0);
        // The raw status is 0 only for a process that has ended by itself with the exit code 0.
        // One killed by SIGTERM would give another value, so the program has to handle the signal.
        EXPECT_EQ(status, 0) << readFile(log);
    };
    const int first = start();
    EXPECT_NE(ask(other).find("\"edition\": 1}"), std::string::npos);
    // The node of the fixture uses the same folder at its own port, and the new one has to say so.
    EXPECT_NE(readFile(log).find("already serves this folder"), std::string::npos) << readFile(log);
    writeEdition(2);
    // This call finds the node running and publishes through it. The node was started with a
    // leaveTime of 1000, so the 2000 given here can have no effect yet, which the command has to
    // say.
    const Outcome outcome = serve({"--port=" + std::to_string(other), "--leaveTime=2000"});
    EXPECT_EQ(outcome.status, 0) << outcome.says;
    EXPECT_NE(outcome.says.find("does not use your value of leaveTime until"), std::string::npos) << outcome.says;
    EXPECT_NE(ask(other).find("\"edition\": 2}"), std::string::npos);
    // Polls for up to ten seconds or so, because the node of the fixture was not the one addressed
    // by the command and takes over the new version in its own time.
    const auto awaitOther = [&](const char *edition) { // the other node of the folder
        std::string body;
        for (int i = 0; i < 1000 && body.find(edition) == body.npos; ++i, std::this_thread::sleep_for(10ms))
            body = ask(port);
        EXPECT_NE(body.find(edition), body.npos) << body;
    };
    awaitOther("\"edition\": 2}");

    HttpClient(other).get("control/closedown"); // it goes on for a second
    // Started while the first node is still on its way out. It must become the node when the port
    // is free, and not end after publishing through one that is leaving.
    const int second = start();
    waitForEnd(first);
    EXPECT_NE(ask(other).find("\"edition\": 2}"), std::string::npos);
    kill(second, SIGTERM);
    waitForEnd(second);

    writeEdition(3);
    // No node is at the port now. With --service the command does not become one itself, but names
    // the command that starts the service and returns 1.
    const Outcome down = serve({"--port=" + std::to_string(other), "--service=unit"}); // would run for ever as the node
    EXPECT_EQ(down.status, 1);
    EXPECT_NE(down.says.find("systemctl start unit"), std::string::npos) << down.says;
    // The new data reaches the node that does run in this folder, although the command has failed
    // for the other port.
    awaitOther("\"edition\": 3}");
}

TEST_F(NodeTest, OneOfSeveralCallsBecomesTheNode)
{
    const std::string other = std::to_string(reservePort());
    std::vector<int> calls;
    // Four calls start at the same time for a port that has no node, each with another query. One
    // may become the node, and the others have to publish through it and end.
    for (const char *query : {"hello", "people", "primes", "planets"})
        calls.push_back(startProgram(directory, "quirnserve",
                                     {"--config=node.yaml", "--port=" + other, libraryPath(query)}, query));
    const auto hasEnded = [](int call) {
        int status = 0;
        // With WNOHANG, waitpid returns 0 for a process that still runs and leaves the status at
        // 0, so the check below it fails just for a process that has ended badly.
        const bool ended = waitpid(call, &status, WNOHANG) == call;
        EXPECT_EQ(status, 0);
        return ended;
    };
    EXPECT_TRUE(soon([&] {
        // Calls that have ended are dropped from the list. The one that is left is the node, which
        // the last loop ends.
        std::erase_if(calls, hasEnded);
        return calls.size() == 1;
    }));
    // Any of the four may have become the node, so this answer shows that a query is served no
    // matter which call brought it.
    EXPECT_EQ(HttpClient(uint16_t(std::stoi(other))).get("examples/hello").status, 200);
    for (const int node : calls) {
        kill(node, SIGTERM);
        waitpid(node, nullptr, 0);
    }
}

/// Returns the block that comes first after these words on a page, without its indentation.
static std::string readBlock(const char *page, const std::string &words)
{
    std::istringstream lines(readFile(projectRoot() / page));
    std::string line, block;
    // Reads up to the line with these words. If no line has them, the file is at its end and the
    // block stays empty.
    while (std::getline(lines, line) && line.find(words) == line.npos) {
    }
    // Skips the lines before the block and then takes those that begin with four spaces. The first
    // line after it that does not, even an empty one, ends the block.
    while (std::getline(lines, line) && (line.starts_with("    ") || block.empty()))
        block += line.starts_with("    ") ? line.substr(4) + "\n" : "";
    return block;
}

/// The data program refuses a file without prices. It is not the one to go back to.
TEST_F(NodeTest, TheScriptForEveryNightKnowsWhatWasAccepted)
{
    // The folders are laid out as the scripts in the documentation expect them, with the delivered
    // file in "import" and the accepted ones in "queries/offers".
    const fs::path libraries = fs::path(directory) / "build/release/lib",
                   files = fs::path(directory) / "queries/offers";
    for (const fs::path &folder : {libraries, files, fs::path(directory) / "import", fs::path(directory) / "bin"})
        fs::create_directories(folder);
    for (const char *library : {"offers", "offers_data"})
        fs::rename(copyLibrary(library), libraries / ("lib" + std::string(library) + ".so"));
    const auto write = [](const fs::path &script, const std::string &text) {
        std::ofstream(script) << text;
        fs::permissions(script, fs::perms::owner_all);
    };
    // Stands before the installed command in the search path, so that the scripts call the program
    // that was built here, with the configuration of the test.
    const std::string program = "#!/bin/sh\nexec " + builtFile("bin/quirnserve") + " --config=node.yaml ";
    write(directory + "/bin/quirnserve", program + "\"$@\"\n");
    write(directory + "/run",
          program + "--service=quirn build/release/lib/liboffers.so build/release/lib/liboffers_data.so\n");

    // The scripts are read from the documentation itself. A change there that no longer works
    // fails this test.
    std::string script = readBlock("docs/data.md", "### Every night"),
                back = readBlock("docs/data.md", "**To get yesterday");
    const std::string packaged = readBlock("docs/data.md", "**If you have installed the package**");
    ASSERT_NE(packaged.find("quirnserve"), packaged.npos);
    const auto replaceAll = [](std::string &text, const std::string &old, const std::string &by) {
        // Continues behind the text that was put in. Otherwise a replacement that contains the old
        // text would be replaced again without end.
        for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += by.size())
            text.replace(at, old.size(), by);
    };
    // Puts the folders of the test in place of the ones in the documentation, writes the commands
    // to a file and runs it. Returns 0 if they have succeeded. What they say goes to the file
    // "said".
    const auto execute = [&](const std::string &commands) {
        std::string here = commands;
        for (const char *folder : {"/srv/quirn", "/var/lib/quirn"})
            replaceAll(here, folder, directory);
        replaceAll(here, "/srv/import", directory + "/import");
        write(directory + "/new-data", here);
        return system(
            ("PATH=" + directory + "/bin:$PATH " + directory + "/new-data >" + directory + "/said 2>&1").c_str());
    };
    // With 0 cents the column is left out of the heading and of the rows, which makes the file
    // that the data program refuses.
    const auto deliver = [](const fs::path &file, int cents) {
        std::ofstream rows(file);
        rows << (cents ? "id,category,title,cents\n" : "id,category,title\n");
        for (int id = 0; id < 1100; ++id)
            rows << id << ",tea,Assam" << (cents ? "," + std::to_string(cents) : "") << "\n";
    };
    const auto expect = [&](int cents) {
        const std::string body = HttpClient(port).get("examples/offers/json?category=tea&limit=1").body;
        EXPECT_NE(body.find("\"cents\": " + std::to_string(cents) + "}"), body.npos)
            << body << readFile(directory + "/said");
    };
    deliver(files / "offers.csv", 100);
    ASSERT_EQ(system(("cd " + directory + " && ./run >said 2>&1").c_str()), 0) << readFile(directory + "/said");
    // The first round runs the script as it is printed, the second with the lines for the
    // installed package in place of its beginning.
    for (const int price : {499, 599}) {
        const struct
        {
            int delivered, served;
        } nights[] = {{price, price}, {0, price}, {4990, 4990}};
        // The nights are a good delivery, one without prices that must change nothing, and a good
        // one with 4990. Going back then has to lead to the first price, which was the last one
        // accepted before, and not to the refused file.
        for (const auto &[delivered, served] : nights) {
            deliver(directory + "/import/offers.csv", delivered);
            EXPECT_EQ(execute(script) == 0, delivered != 0) << readFile(directory + "/said");
            expect(served);
        }
        EXPECT_EQ(execute("#!/bin/sh -e\n" + back), 0) << readFile(directory + "/said");
        expect(price);
        const size_t first = script.find("cd "), next = script.find("files="); // from now on, with the package
        // Replaces the part from the first "cd " up to "files=". The rest of the script is the
        // same for both ways of installing.
        script.replace(first, next - first, packaged);
    }
}

/// The queries of a cluster are published by hand. A request for one that is not published would fail.
TEST(Serving, ANodeOfAClusterNamesNoExamples)
{
    const TestDirectory place;
    const std::vector<ClusterNode> nodes{{place.path, "node", 10}, {place.path, "other", 11}};
    const ClusterNode &node = nodes[0];
    writeConfiguration(node.directory + "/cluster.yaml", reservePort(), nodes, "");
    // The configuration describes two nodes. The environment variable tells this process which of
    // them it is.
    const int process =
        startProgram(node.directory, "quirnserve",
                     {"--config=cluster.yaml", "--createStore=true", "--try=hello?name=Ada", builtLibrary("hello")},
                     "log", {"QUIRN_HOST=" + node.host});
    for (int i = 0; i < 3000 && node.log().find("until you press Ctrl-C.\n") == std::string::npos; ++i)
        std::this_thread::sleep_for(10ms);
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
    EXPECT_NE(node.log().find("until you press Ctrl-C.\n"), std::string::npos) << node.log();
    // The example was given with --try and its library was passed, but no request may be suggested
    // here.
    EXPECT_EQ(node.log().find("curl"), std::string::npos) << node.log();
}

/// A new version comes into service when it has the values that its runs share. This may take longer than a request
/// may.
TEST_F(NodeTest, ServesTheOldVersionUntilTheNewOneHasItsSharedValues)
{
    const std::string file = directory + "/rate.txt";
    std::string says;
    auto serve = [&] {
        return run("quirnserve", {"--config=node.yaml", libraryPath("rate"), libraryPath("priced")}, &says);
    };
    auto expect = [&](const std::string &rate) { // the caller's value has the same name
        std::string body;
        const std::string expected =
            "\"Librarys\": {\"Row\": [{\"rate\": " + rate + "}]},\"Own\": {\"Row\": [{\"Own\": 7}]}";
        // The library's value comes from the file and the caller's own is 7. Both are checked in
        // one text, so mixing up the two would show. The new version may take a while, hence the
        // polling.
        for (int i = 0; i < 1000 && body.find(expected) == body.npos; ++i, std::this_thread::sleep_for(10ms))
            body = HttpClient(port).get("examples/priced/json").body;
        EXPECT_NE(body.find(expected), body.npos) << body;
    };
    ASSERT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=stock"}), 0); // which no server can run
    copyLibrary("rate");
    copyLibrary("priced");
    std::ofstream(file) << 3;
    EXPECT_EQ(serve(), 0) << says;
    expect("3");

    // Without the file the new version of the library cannot get its shared value. The command
    // fails, and the old version goes on with 3.
    fs::remove(file);
    std::ofstream(libraryPath("rate"), std::ios::app) << "another version";
    EXPECT_EQ(serve(), 1);
    EXPECT_NE(says.find("Old version still served: rate: There is no rate"), says.npos) << says;
    expect("3");
    // No command follows. The node itself has to try again and bring the waiting version into
    // service when the file is there.
    std::ofstream(file) << 4;
    expect("4");
}

TEST_F(NodeTest, AQueryGetsOnWhileNewVersionsComeFasterThanItsSharedValues)
{
    const std::string file = directory + "/rate.txt";
    auto publish = [&](unsigned version) {
        std::ofstream(file) << version << (version > 1 ? " 300" : "");
        // The added text makes the library another version each time, although its code is the
        // same.
        std::ofstream(libraryPath("rate"), std::ios::app) << "another version";
        // With --wait=false the command returns before the new version is in service, so the next
        // one can overtake it.
        ASSERT_EQ(run("quirnpublish", {"--config=node.yaml", "--querySet=examples", "--wait=false", libraryPath("rate"),
                                       libraryPath("priced")}),
                  0);
    };
    auto isStillFirst = [&] {
        return HttpClient(port).get("examples/priced/json").body.find("{\"rate\": 1}") != std::string::npos;
    };
    copyLibrary("rate");
    copyLibrary("priced");
    publish(1);
    EXPECT_TRUE(soon(isStillFirst));
    unsigned version = 2;
    // Publishes a version a second until the answer is no longer that of the first. The bound of
    // 30 ends the loop if the query never gets on, and the check after it then fails.
    for (; version < 30 && isStillFirst(); ++version, std::this_thread::sleep_for(1s))
        publish(version);
    EXPECT_LT(version, 30u);
    // The loop begins with version 2 and raises the number after each one. If it ends with 5, the
    // versions 2, 3 and 4 have been published, which are 3.
    printf("replaced after %u versions\n", version - 2);
}

/// Otherwise the caller would be lost with the next restart, although nothing is wrong with it.
TEST_F(NodeTest, LibrariesStayAsTheirCallersNeedThem)
{
    std::string says;
    const std::vector<std::string> libraries{"--config=node.yaml", copyLibrary("rate"), copyLibrary("priced")};
    ASSERT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=stock"}), 0); // which no server can run
    std::ofstream(directory + "/rate.txt") << 3;
    EXPECT_EQ(run("quirnserve", libraries, &says), 0) << says;
    // The file "rate" now holds the code of another query, which can be loaded but lacks what
    // "priced" calls.
    fs::copy_file(libraryPath("hello"), libraryPath("rate"), fs::copy_options::overwrite_existing);
    EXPECT_EQ(run("quirnserve", libraries, &says), 1);
    EXPECT_NE(says.find("priced calls it, and would fail: "), says.npos) << says;
    EXPECT_EQ(says.find("Old version still served"), says.npos) << says;
}

/// A folder that tools/prepare.sh can build. What its cmake is to do is in the files "configure" and "make".
class Building : public testing::Test
{
protected:
    void SetUp() override
    {
        fs::create_directories(place / "queries/a/data");
        fs::create_directories(place / "bin");
        write("CMakePresets.json", "");
        // For --build it runs the file "make" in the current folder, and otherwise it just creates
        // the build folder. A test decides with "make" what a build does, and by default it does
        // nothing.
        writeProgram("cmake", "#!/bin/sh\ncase $1 in --build) . ./make ;; *) mkdir -p build/release ;; esac\n");
        write("make", "");
    }
    void write(const std::string &file, const std::string &text) { std::ofstream(place / file) << text; }
    void writeProgram(const std::string &name, const std::string &text)
    {
        write("bin/" + name, text);
        fs::permissions(place / ("bin/" + name), fs::perms::owner_all);
    }
    // Loads the functions first and then puts "bin" at the front of the search path, so that they
    // find the programs of the test. The log is touched at the end, as ninja would do. Returns
    // what was written to the error output.
    std::string build()
    {
        const std::string shell = "cd '" + place.path + "'; . '" + (projectRoot() / "tools/prepare.sh").string() +
                                  "'; PATH=bin:$PATH; build release; touch build/release/.ninja_log";
        EXPECT_EQ(system(("bash -c \"" + shell + "\" 2>" + place / "said").c_str()), 0) << readFile(place / "said");
        return readFile(place / "said");
    }

    const TestDirectory place;
};

/// Ninja goes by times.
TEST_F(Building, FilesThatArePutBackGetANewTime)
{
    const auto now = fs::file_time_type::clock::now();
    const std::string source = place / "queries/a/a.xml", header = place / "queries/a/a.h",
                      data = place / "queries/a/data/a.xml";
    for (const std::string &file : {source, header, data})
        std::ofstream(file) << "new";
    fs::create_directories(place / "build/release");
    // A build folder with a log but without any record of contents. The first build cannot know
    // what was built from, so it must leave the old time of the source as it is.
    write("build/release/.ninja_log", ""); // somebody has built with cmake alone
    fs::last_write_time(source, now - 1h);
    build();
    EXPECT_LT(fs::last_write_time(source), now) << "it may be what was built";
    // The source and the data file get another content, while the header keeps its own. All three
    // then get a time in the past, as files from a backup may have.
    for (const std::string &file : {source, data})
        std::ofstream(file) << "old";
    for (const std::string &file : {source, header, data})
        fs::last_write_time(file, now - 1h);
    // A build whose checksums fail must not record anything that hides the change. The next one,
    // with a program that works, still has to find it.
    writeProgram("cksum", "#!/bin/sh\nexit 1\n"); // as if memory were short
    build();
    fs::remove(place / "bin/cksum");
    build();
    EXPECT_GT(fs::last_write_time(source), now);
    EXPECT_LT(fs::last_write_time(header), now) << "its content is the same";
    EXPECT_LT(fs::last_write_time(data), now) << "nothing is built from it";
}

TEST_F(Building, EverythingIsMadeOfTheSameSources)
{
    write("queries/a/a.cpp", "1");
    write("next", "2");
    // Notes the source, replaces it once, as an edit during the build would, and notes it again.
    write("make",
          "cat queries/a/a.cpp >>built; [ ! -e next ] || mv next queries/a/a.cpp; cat queries/a/a.cpp >>built\n");
    build();
    // The first run sees 1 and then 2. Since the source has changed meanwhile, the build runs
    // again and adds 22. The second call finds nothing changed and adds 22 just once.
    EXPECT_EQ(readFile(place / "built"), "1222");
    build();
    EXPECT_EQ(readFile(place / "built"), "122222");
}

TEST_F(Building, EndsWithWhoeverHasStartedIt)
{
    // The inner process would create "late" after a second if it survived the end of its caller.
    // The file "begun" says that it has started.
    write("make", "(sleep 1; touch late) & touch begun; wait");
    // Takes just the function attend out of the script "run", from its first line to the closing
    // brace. The test kills it when the build has begun and waits 1.2 seconds, longer than the
    // inner process needs. The dollar sign is escaped so that the inner shell expands it and not
    // the one that system starts.
    const std::string root = projectRoot().string(),
                      shell = "cd '" + place.path + "'; . '" + root +
                              "/tools/prepare.sh'; . <(sed -n '/^attend/,/^}/p' '" + root +
                              "/run'); PATH=bin:$PATH; (attend build release) & "
                              "until [ -e begun ]; do sleep 0.1; done; kill \\$!; wait; sleep 1.2; [ ! -e late ]";
    EXPECT_EQ(system(("bash -c \"" + shell + "\" 2>" + place / "said").c_str()), 0) << readFile(place / "said");
}

TEST_F(Building, ShowsWhatTheCompilerSaysOfQueries)
{
    // The same warning comes in two places. In a constructor it is usual and is left out, but in
    // another function of a query it must be shown, with the line that says where it is.
    const std::string shadows = "/queries/a/a.cpp:4: warning: x shadows a member of A [-Wshadow]\n",
                      usual = "/queries/a/a.cpp: In constructor A::A(int):\n" + shadows,
                      query = "/queries/a/a.cpp: In member function A::a():\n" + shadows +
                              "/queries/a/a.cpp:5: warning: odd\n",
                      engine = "/kzn/b.cpp:5: warning: new\n";
    write("make", "printf '[1/3] Building a\n" + usual + query + "[2/3] Building b\n" + engine + "'");
    // Progress is shortened to the numbers, and the warning of a file outside the queries is
    // dropped.
    EXPECT_EQ(build(), "Building (release)\n  1 of 3\n  2 of 3\n" + query);
}

/// Five programs, named in the opposite order to the one in which they have to run: see chain.h.
class ChainTest : public NodeTest
{
protected:
    void SetUp() override
    {
        NodeTest::SetUp();
        ASSERT_EQ(run("quirnpublish", {"--config=node.yaml", "--remove=stock"}), 0); // which no server can run
        for (const char *name :
             {"chain_a_data", "chain_b_data", "chain_c_data", "chain_d_data", "chain_e_data", "chain"})
            libraries.push_back(copyLibrary(name));
        for (char name : words)
            write(name);
    }
    /// The next version of its words, in another order.
    void write(char name)
    {
        // The count starts at 0, so the first file has version 1. The ids are spread by steps of
        // 3: version 1 gives 1, 4, 7, 0, 3, 6, 9, 2, 5, 8. No id comes twice, because 3 and 10
        // have no common factor.
        const int version = ++versions[name];
        const std::string path = directory + "/" + name + ".csv";
        std::ofstream file(path + ".new");
        file << "id,text\n";
        for (int i = 0; i < numLines; ++i)
            file << (i * 3 + version) % numLines << "," << name << version << "\n";
        // Closed before it is renamed, so that all lines are in the file. The renaming replaces
        // the old one in a single step, and a program that opens it finds one version or the
        // other.
        file.close();
        fs::rename(path + ".new", path);
    }
    /// As if its source was another one.
    void changeCode(const char *name)
    {
        std::string library = readFile(libraryPath(name));
        const std::string madeFrom =
            readFile(builtFile(std::string("tests/endtoend/queries/tested_") + name + ".query/madefrom"));
        // Flips the lowest bit of the first character of the text that the library carries about
        // its sources. The search leaves this character out, hence the - 1, so it would also find
        // a library that has been changed already.
        library[library.find(madeFrom.substr(1)) - 1] ^= 1;
        fs::remove(libraryPath(name));
        std::ofstream(libraryPath(name)) << library;
    }
    int serve(std::string *says = nullptr, std::vector<std::string> more = {})
    {
        more.insert(more.begin(), "--config=node.yaml");
        more.insert(more.end(), libraries.begin(), libraries.end());
        return run("quirnserve", more, says);
    }
    // The text that a line has to have when the files are up to date: with version 2 of "e" and
    // version 1 of the others it is e2c1b1a1.
    std::string present()
    {
        std::string text;
        for (char name : words)
            text += name + std::to_string(versions[name]);
        return text;
    }
    static std::string textOf(int version)
    {
        std::string text;
        for (char name : words)
            text += name + std::to_string(version);
        return text;
    }
    static int countLines(const std::string &body, const std::string &text)
    {
        int count = 0;
        // The quotes belong to the search, so a text counts only as a whole. The beginning "e2" is
        // not found in "e2c1b1a1".
        const std::string field = "\"text\": \"" + text + "\"";
        for (size_t at = body.find(field); at != body.npos; at = body.find(field, at + 1))
            ++count;
        return count;
    }
    /// All lines have this text and the beginning of it, which is found by its place in a file.
    void expect(const std::string &text)
    {
        const std::string body = HttpClient(port).get("examples/chain/json").body;
        // The beginning is what stands before the "c": of e2c1b1a1 it is e2. Both kinds of lines
        // have to come ten times, so a file that is newer or older than the other shows.
        for (const std::string &wanted : {text, text.substr(0, text.find('c'))})
            EXPECT_EQ(countLines(body, wanted), numLines) << wanted << " in " << body;
    }

    static constexpr int numLines = 10;
    // The order in which the words are joined in a line. The "c" has to follow the "e", because
    // expect cuts the text there.
    static constexpr char words[] = {'e', 'c', 'b', 'a'};
    std::map<char, int> versions;
    std::vector<std::string> libraries;
};

TEST_F(ChainTest, DataIsMadeAgainAfterItsSources)
{
    std::string says;
    EXPECT_EQ(serve(&says), 0) << says;
    expect(present());
    // Whichever source is new, its own program has to run, and so does chain_a_data, the last in
    // the chain. The answer shows whether those between them have run in the right order.
    for (const char name : {'a', 'b', 'c', 'e'}) {
        write(name);
        EXPECT_EQ(serve(&says), 0) << says;
        expect(present());
        EXPECT_NE(says.find(std::string("(chain_") + name + "_data)"), says.npos) << says;
        EXPECT_NE(says.find("(chain_a_data)"), says.npos) << says;
    }
    EXPECT_EQ(serve(&says), 0);
    EXPECT_EQ(says.find("Preparing"), says.npos) << says;
}

TEST_F(ChainTest, BrokenDeliveriesAreNotPublished)
{
    std::string says;
    EXPECT_EQ(serve(&says), 0) << says;
    const std::string before = present();
    for (const char name : {'e', 'c', 'b', 'a'})
        write(name);
    // Kept to be put back later, since the loop below replaces this file by broken ones.
    const std::string whole = readFile(directory + "/e.csv");
    const struct
    {
        std::string text;
        const char *says;
    } cases[] = {{"", "chain_e_data: The file has no headings"},
                 {whole.substr(0, whole.rfind(',')), "chain_e_data: The file may have been cut off"}};
    for (const auto &broken : cases) {
        std::ofstream(directory + "/e.csv") << broken.text;
        EXPECT_EQ(serve(&says), 1);
        EXPECT_NE(says.find(broken.says), says.npos) << says;
        EXPECT_NE(says.find("chain_c_data: reads files of chain_e_data, which are still old"), says.npos) << says;
        expect(before); // although the other sources are whole
    }
    const auto readEdition = [&] { return HttpClient(port).get("examples/editions/json?n=1").body; };
    for (const char *name : {"editions_data", "editions", "issues"})
        libraries.push_back(copyLibrary(name));
    int edition = 7;
    // Without a reader of both, edition 7 is published although the chain is broken, for the two
    // have nothing to do with each other. The next two rounds add a query that reads both. The
    // editions 8 and 9 are then held back with the chain, and 7 stays.
    for (const std::string reader : {"", "besides", "alongside"}) { // which read both
        std::ofstream(directory + "/edition.csv") << "1," << edition++ << "\n";
        if (!reader.empty())
            libraries.push_back(copyLibrary(reader));
        EXPECT_EQ(serve(&says), 1);
        EXPECT_EQ(says.find("the query " + reader + " reads both") != says.npos, !reader.empty()) << says;
        EXPECT_NE(readEdition().find("\"edition\": 7}"), std::string::npos) << readEdition();
    }
    std::ofstream(directory + "/e.csv") << whole;
    EXPECT_EQ(serve(&says), 0) << says;
    const std::string last = present();
    expect(last);

    // The data of the editions can no longer be renewed. As a published query reads it together
    // with the chain, the new data of the chain must not come into service either.
    for (const char *name : {"editions_data", "alongside"}) // the published version of the query still reads both
        std::ofstream(libraryPath(name)) << "no library";
    write('a');
    EXPECT_EQ(serve(&says), 1);
    EXPECT_NE(says.find("has to match the data of editions_data, which is still old: the query alongside reads both"),
              says.npos)
        << says;
    expect(last);

    // The program for "c" now counts as changed and needs to run again, but its input comes from
    // chain_e_data. First that one is reported as not built, then its file is damaged, and both
    // times the old data has to stay.
    changeCode("chain_c_data");
    for (const bool isDamaged : {false, true}) { // or could not be built
        if (isDamaged)
            std::ofstream(libraryPath("chain_e_data")) << "no library";
        write(isDamaged ? 'e' : 'a');
        EXPECT_EQ(serve(&says, {isDamaged ? "--try=" : "--unbuilt=chain_e_data"}), 1);
        EXPECT_NE(says.find("chain_c_data: reads files of chain_e_data, which are still old"), says.npos) << says;
        expect(last);
    }
}

TEST_F(ChainTest, ANewQueryReadsNoNewFileBesideAnOldOne)
{
    const std::string edition = directory + "/edition.csv";
    std::ofstream(edition) << "1,1\n";
    for (const char *name : {"editions_data", "alongside"}) // which reads one of the two files
        libraries.push_back(copyLibrary(name));
    std::string says;
    EXPECT_EQ(serve(&says), 0) << says;
    std::ofstream(edition) << "1,2\n";
    // Runs the data program by itself, so that the new file is written without quirnserve. The
    // query published next has to answer from it.
    EXPECT_EQ(run("start_query",
                  {"--config=node.yaml", "--resolveLocally=true", "--loadWorkunit=" + libraryPath("editions_data")}),
              0);
    copyLibrary("editions");
    EXPECT_EQ(publish("editions", "editions"), 0);
    const std::string body = HttpClient(port).get("examples/editions/json?n=1").body;
    EXPECT_NE(body.find("\"edition\": 2}"), body.npos) << body;
}

/// Sources that belong together are replaced all the time, `quirnserve` is killed now and then, and clients ask.
TEST_F(ChainTest, AllAnswersAreOfOneVersionWhileAFeedGoesOn)
{
    std::string says;
    EXPECT_EQ(serve(&says), 0) << says;
    // The feed raises "delivered" after it has replaced the files. The main thread raises
    // "reported" when a command has succeeded. The clients take "reported" as the oldest version
    // they may still see.
    std::atomic<int> delivered{1}, reported{1}, answers{0};
    std::jthread feed([&](const std::stop_token &end) {
        for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(300))) {
            for (const char name : words)
                write(name);
            // Raised after the fourth file, so the number n means that each of the files has at
            // least version n.
            ++delivered;
        }
    });
    // Declared after the feed, so these threads are stopped and joined first. The variables they
    // use are declared before them and outlive them.
    std::vector<std::jthread> clients;
    for (int i = 0; i < 4; ++i)
        clients.emplace_back([&](const std::stop_token &end) {
            for (HttpClient client(port); !end.stop_requested(); ++answers) {
                // Read before the request is sent. If it were read after the answer, a version
                // published in between would make a correct answer look too old.
                const int least = reported;
                const std::string body = client.get("examples/chain/json").body;
                const size_t first = body.find("\"text\": \"e");
                ASSERT_NE(first, body.npos) << body;
                // Skips the ten characters up to and including the "e". The number ends at the "c"
                // that follows, so e12c12b12a12 gives 12.
                const int version = atoi(body.c_str() + first + 10);
                EXPECT_GE(version, least);
                ASSERT_EQ(countLines(body, textOf(version)), numLines) << body;
                ASSERT_EQ(countLines(body, "e" + std::to_string(version)), numLines) << body;
            }
        });
    for (const bool isKilled : {false, true, false}) {
        // Noted before the command starts. Later deliveries may or may not get into its data, but
        // these files were complete.
        const int least = delivered;
        std::vector<std::string> arguments{"--config=node.yaml"};
        arguments.insert(arguments.end(), libraries.begin(), libraries.end());
        const int process = startProgram(directory, "quirnserve", arguments, "said");
        if (isKilled) {
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            kill(process, SIGKILL);
        }
        int status = -1;
        waitpid(process, &status, 0);
        // The raw status is not 0 for a process ended by a signal. The check would also fail if
        // the command had finished before it was killed, as the test would then have shown
        // nothing.
        EXPECT_EQ(status == 0, !isKilled) << readFile(directory + "/said");
        // A killed command promises nothing, so the bound stays where it is. The clients go on
        // checking that their answers are of one version.
        if (!isKilled)
            reported = least;
    }
    EXPECT_GT(reported, 1);
    EXPECT_GT(answers, 10);
}

TEST_F(ChainTest, DataOfYesterdayStaysWhenAProgramFails)
{
    std::string says;
    EXPECT_EQ(serve(&says), 0) << says;
    const std::string before = present();
    write('e');
    fs::rename(directory + "/c.csv", directory + "/hidden");
    libraries.push_back(libraryPath("missing")); // another mistake, which is named, too
    EXPECT_EQ(serve(&says), 1);
    // Each mistake is named in the same call: the source that is missing, the library that is
    // missing, and the program that has done its work but has to wait for another.
    for (const char *part :
         {"chain_c_data: Could not resolve filename c.csv", "libmissing.so",
          "chain_e_data: its new data is not published yet. It has to match the data of chain_c_data"})
        EXPECT_NE(says.find(part), says.npos) << part << " in " << says;
    expect(before);
    libraries.pop_back();
    fs::rename(directory + "/hidden", directory + "/c.csv");
    EXPECT_EQ(serve(&says), 0) << says;
    // The new data of "e" was prepared in the failed call and held back. It is used now without
    // being made again.
    EXPECT_EQ(says.find("(chain_e_data)"), says.npos) << "it was ready: " << says;
    expect(present());
    for (const fs::directory_entry &file : fs::directory_iterator(directory + "/data/chain"))
        if (file.path().filename().string().starts_with("named")) {
            // The files that are left must be of the second version. One from the first would lack
            // this text.
            EXPECT_NE(readFile(file.path()).find("e2"), std::string::npos) << file;
        }

    // The same program under another name would write the same files, so the two cannot both be
    // served.
    fs::copy_file(libraryPath("chain_e_data"), libraryPath("copied_data"));
    libraries.push_back(libraryPath("copied_data"));
    // Each of the two needs the other to run first, which no order can fulfil.
    for (const char *name : {"circle_a_data", "circle_b_data"})
        libraries.push_back(copyLibrary(name));
    EXPECT_EQ(serve(&says), 1);
    for (const char *part : {"copied_data: chain_e_data writes chain::lines, too",
                             "circle_a_data, circle_b_data: none of these programs can run first"})
        EXPECT_NE(says.find(part), says.npos) << part << " in " << says;
    expect(present());
}
