// One command after each change: the node serves what is there, or the command says what it does not.

#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <thread>

namespace fs = std::filesystem;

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
    void writeEdition(int edition) { std::ofstream(directory + "/edition.csv") << "1," << edition << "\n"; }

    struct Outcome
    {
        int status;
        bool hasWritten; // data
        std::string says;
    };
    Outcome serve(std::vector<std::string> more = {})
    {
        std::vector<std::string> arguments{"--config=node.yaml", libraryPath("editions_data"), libraryPath("editions")};
        arguments.insert(arguments.end(), more.begin(), more.end());
        Outcome outcome;
        outcome.status = run("quirnserve", arguments, &outcome.says);
        outcome.hasWritten = outcome.says.find("Preparing data (editions_data)") != std::string::npos;
        return outcome;
    }
    static std::string ask(unsigned short port) { return HttpClient(port).get("examples/editions/json?n=1").body; }
    void expect(int edition, const Outcome &outcome, bool hasWritten)
    {
        EXPECT_EQ(outcome.status, 0) << outcome.says;
        EXPECT_EQ(outcome.hasWritten, hasWritten) << outcome.says;
        const std::string body = ask(port);
        EXPECT_NE(body.find("\"edition\": " + std::to_string(edition) + "}"), body.npos) << body;
    }
};

TEST_F(ServingTest, WritesDataAgainWhenItIsGoneOrMadeFromSomethingElse)
{
    expect(1, serve(), true);
    expect(1, serve(), false);
    for (const char *name : {"edition.csv", "libeditions_data.so"}) { // newer, and the same
        const std::string path = directory + "/" + name, content = readFile(path);
        fs::remove(path);
        std::ofstream(path) << content;
    }
    std::ofstream(directory + "/libeditions_data.so", std::ios::app) << "as another engine has it";
    expect(1, serve(), false);
    writeEdition(2);
    expect(2, serve(), true);
    fs::remove_all(directory + "/data");
    expect(2, serve(), true);
    fs::rename(copyLibrary("characters"), libraryPath("editions")); // whose data nobody has written
    const Outcome outcome = serve();
    EXPECT_EQ(outcome.status, 1);
    EXPECT_NE(outcome.says.find("Served as it was before: editions: "), outcome.says.npos) << outcome.says;
    EXPECT_NE(ask(port).find("\"edition\": 2}"), std::string::npos);
}

TEST_F(ServingTest, NamesWhatCannotRun)
{
    fs::remove(directory + "/edition.csv");
    EXPECT_EQ(serve().status, 1);
    writeEdition(1);
    expect(1, serve(), true);
    EXPECT_NE(serve({"--prot=1"}).says.find("There is no option prot"), std::string::npos);
    copyLibrary("characters"); // whose data nobody has written
    const Outcome outcome = serve({libraryPath("characters")});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_NE(outcome.says.find("characters::by_"), outcome.says.npos) << outcome.says;
}

TEST_F(ServingTest, BecomesTheNodeWhenThereIsNone)
{
    const unsigned short other = reservePort();
    const std::string log = directory + "/other.log";
    const int node = startProgram(directory, "quirnserve",
                                  {"--config=node.yaml", "--port=" + std::to_string(other), "--try=editions?n=1",
                                   libraryPath("editions_data"), libraryPath("editions")},
                                  log);
    const std::string example = "curl 'http://localhost:" + std::to_string(other) + "/examples/editions?n=1'";
    for (int i = 0; i < 3000 && readFile(log).find(example) == std::string::npos; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NE(readFile(log).find(example), std::string::npos) << readFile(log);
    EXPECT_NE(ask(other).find("\"edition\": 1}"), std::string::npos);
    EXPECT_EQ(serve({"--port=" + std::to_string(other)}).status, 0);
    int status = -1;
    kill(node, SIGTERM);
    waitpid(node, &status, 0);
    EXPECT_EQ(status, 0) << readFile(log);
}
