// Starts the real program, as an operator does, and reads what it says.

#include "platform/io/socket.h"
#include "tests/kit/directory.h"
#include "tests/kit/port.h"

#include <arpa/inet.h>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Runs the program under test as a child process in the directory of the test, and judges it by
// its exit status, its output and its HTTP answers. A test writes node.yaml with writeConfig,
// mostly around the text of farm, calls start, and polls with soon until the output holds the
// wanted words. The member pid ties the steps together: start sets it, signals go to it, and it
// returns to 0 once the process has been reaped, so that TearDown ends what still runs. Each start
// empties the output file, so said tells of the program started last.
class Life : public testing::Test
{
protected:
    void TearDown() override
    {
        // With 0 kill would signal the whole process group, the test itself included, hence the
        // check. The wait leaves no zombie behind, and makes sure that the node has ended before
        // the members, its directory among them, are destroyed.
        if (pid > 0)
            kill(pid, SIGKILL), waitpid(pid, nullptr, 0);
    }

    // The options are lines below "quirn:", so they need an indentation of two spaces or more. The
    // temporary stream closes the file at the end of the statement, before a program can read it.
    void writeConfig(const std::string &options)
    {
        std::ofstream(directory / "node.yaml") << "version: \"1.0\"\nquirn:\n" << options;
    }

    // The text ends inside the entry of the farm, so the indentation of what is added decides
    // where it lands: six spaces continue this farm, four spaces and a dash begin another one, and
    // two spaces begin an option of the node.
    std::string farm(const std::string &more = "")
    {
        return "  localAgent: true\n"
               "  QuirnServerProcess:\n    - netAddress: \".\"\n"
               "  QuirnFarmProcess:\n    - port: " +
               std::to_string(port) + "\n" + more;
    }

    // Overwrites pid without ending the process it stood for. A test that starts a second program
    // while the first still runs has to keep the first number itself and put it back for TearDown.
    void start(const char *program, std::vector<std::string> arguments)
    {
        // The link yields an absolute path, which still holds after the child has changed its
        // directory.
        std::string name = fs::read_symlink("/proc/self/exe").parent_path() / program;
        std::vector<char *> argv{name.data()};
        for (auto &argument : arguments)
            argv.push_back(argument.data());
        // The list of arguments has to end with a null pointer, as for exec.
        argv.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        // The actions run in the order in which they are added. Descriptor 2 becomes a copy of 1,
        // so both share one file offset and neither stream overwrites the other.
        posix_spawn_file_actions_addopen(&actions, 1, output().c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        posix_spawn_file_actions_adddup2(&actions, 1, 2);
        posix_spawn_file_actions_addchdir_np(&actions, directory.c_str());
        // The child gets the environment as it is now. A test can therefore call setenv before
        // start and unsetenv right after it.
        ASSERT_EQ(posix_spawn(&pid, name.c_str(), &actions, nullptr, argv.data(), environ), 0) << name;
        posix_spawn_file_actions_destroy(&actions);
    }

    std::string output() const { return directory / "output"; }
    std::string said() const { return readFile(output()); }
    bool hasSaid(const char *text) const { return said().find(text) != std::string::npos; }

    // Tries up to 6000 times with pauses of 10 ms, so it gives up after a minute plus the time
    // that the condition itself takes. The condition is evaluated repeatedly and has to bear that;
    // success returns without a pause.
    template <class Condition> bool soon(Condition condition)
    {
        for (int i = 0; i < 6000; i++, std::this_thread::sleep_for(10ms))
            if (condition())
                return true;
        return false;
    }

    /// The exit status; -1 when it did not end, or not by itself.
    int exitStatus()
    {
        int status = 0;
        // While the process runs, waitpid returns 0 because of WNOHANG, so the wait stays limited
        // by soon.
        if (!soon([&] { return waitpid(pid, &status, WNOHANG) == pid; }))
            return -1;
        // Once reaped, the number may be given to another process, which TearDown must not kill.
        pid = 0;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    /// What the node answers to an HTTP request for that path.
    std::string get(const std::string &path) const
    {
        int handle = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // With HTTP/1.0 and no request to keep the connection, the answer ends where the node
        // closes it. The loop below relies on that, as it looks at no length.
        std::string text = "GET " + path + " HTTP/1.0\r\n\r\n";
        // ASSERT_EQ cannot be used here, because it returns without a value and this method
        // returns a string.
        EXPECT_EQ(connect(handle, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
        EXPECT_EQ(write(handle, text.data(), text.size()), ssize_t(text.size()));
        text.clear();
        char buffer[4096];
        // Both the end of the stream (0) and an error (-1) end the loop, so a node that dies while
        // it answers yields the text received so far.
        for (ssize_t got; (got = read(handle, buffer, sizeof(buffer))) > 0;)
            text.append(buffer, size_t(got));
        close(handle);
        return text;
    }

    // Members are initialised in the order of their declaration, so place has to stand before
    // directory.
    const TestDirectory place;
    const fs::path directory = place.path;
    const uint16_t port = reservePort();
    pid_t pid = 0;
};

// SIGHUP and SIGPIPE are merely reported, whereas SIGINT ends the node in good order: with status
// 0, and with its sentinel file removed.
TEST_F(Life, ServesUntilInterrupted)
{
    writeConfig(farm("  UserMetric:\n    - {name: hups, regex: sighup}\n"));
    start("quirn", {"--config=node.yaml"});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    EXPECT_TRUE(fs::exists(directory / "quirn.sentinel"));
    kill(pid, SIGHUP);
    kill(pid, SIGPIPE);
    // 1 and 13 are the numbers of these signals on Linux.
    EXPECT_TRUE(soon([&] { return hasSaid("Caught sighup 1") && hasSaid("Caught sigpipe 13"); })) << said();

    kill(pid, SIGINT);
    EXPECT_EQ(exitStatus(), 0) << said();
    EXPECT_FALSE(fs::exists(directory / "quirn.sentinel"));
    std::string text = said();
    size_t at = 0;
    for (const char *line : {"Quirn starting, build = ", "Loading all packages took ", "listening to socket on port ",
                             "Startup completed - LPT=", "Waiting for queries", "Caught sighup", "Quirn closing down",
                             "ProtocolSocketListener closed query socket"}) {
        // The search goes on from the place of the line before, so a line that stands only further
        // up counts as absent. That is how the loop checks the order as well.
        at = text.find(line, at);
        ASSERT_NE(at, std::string::npos) << line << " is missing or out of order in\n" << text;
    }
}

// The sentinel holds the process number of the node that serves from this directory. Neither a
// single query nor a second node may replace or remove it while the first one runs.
TEST_F(Life, SentinelIsThatOfTheNodeWhichServes)
{
    const fs::path sentinel = directory / "quirn.sentinel";
    std::ofstream(sentinel) << 1 << "\n"; // as left by a node that crashed, whose number another program has now
    writeConfig(farm());
    start("quirn", {"--config=node.yaml"});
    const pid_t node = pid;
    const std::string id = std::to_string(node) + "\n";
    // The file exists from the beginning, so the test waits for its content and not for its
    // existence.
    ASSERT_TRUE(soon([&] { return readFile(sentinel) == id; })) << said();
    start("start_query", {"--config=node.yaml", "--workunit=none"});
    EXPECT_EQ(exitStatus(), 1);
    EXPECT_EQ(readFile(sentinel), id);
    // The first node occupies the configured port, so the second needs another one to get as far
    // as serving. Both still share the directory and thus the path of the sentinel.
    start("quirn", {"--config=node.yaml", "--port=" + std::to_string(reservePort())});
    EXPECT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    EXPECT_EQ(readFile(sentinel), id);
    kill(pid, SIGTERM);
    EXPECT_EQ(exitStatus(), 0) << said();
    EXPECT_EQ(readFile(sentinel), id);
    // The second node has been reaped, and TearDown has to end the first.
    pid = node;
}

TEST_F(Life, ServesAlsoWhenItCannotSaySoInItsFile)
{
    writeConfig(farm());
    // node.yaml is a plain file, so nothing can be created below it, not even by root, whom mere
    // permissions would not stop.
    setenv("QUIRN_SENTINEL", (directory / "node.yaml/sentinel").c_str(), 1);
    start("quirn", {"--config=node.yaml"});
    unsetenv("QUIRN_SENTINEL");
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    EXPECT_TRUE(hasSaid("Could not write file: ")) << said();
    EXPECT_NE(get("/control/alive").find("<Alive"), std::string::npos);
}

TEST_F(Life, GoesToTheBackgroundHoweverItIsAsked)
{
    const fs::path sentinel = directory / "quirn.sentinel";
    for (const std::string form : {"--daemon", "--daemon=true", "YAML", "environment"}) {
        writeConfig(farm(form == "YAML" ? "  daemon: true\n" : ""));
        if (form == "environment")
            setenv("QUIRN_daemon", "true", 1);
        // A form that is not an argument is given by the file or by the environment;
        // --traceLevel=1 then merely fills the place.
        start("quirn", {"--config=node.yaml", form.starts_with("--") ? form : "--traceLevel=1"});
        unsetenv("QUIRN_daemon");
        EXPECT_EQ(exitStatus(), 0) << form << "\n" << said();
        // There is no polling here: by the time the started process ends, the daemon must have
        // written its number and must answer requests.
        const int daemon = atoi(readFile(sentinel).c_str());
        // atoi gives 0 for an empty text, and kill with 0 would signal the test's own process
        // group.
        ASSERT_GT(daemon, 1) << form;
        EXPECT_NE(get("/control/alive").find("<Alive"), std::string::npos);
        kill(daemon, SIGTERM);
        // The daemon is not the process that start has spawned, so the test watches the file
        // instead of calling waitpid. The file has to be gone before the next round reads a number
        // from it.
        EXPECT_TRUE(soon([&] { return !fs::exists(sentinel); }));
    }
}

// With leaveTime set, the node goes on answering after SIGTERM: "/" gives a new reason, and
// /control/alive still answers, before the process ends with 0.
TEST_F(Life, ServesForAWhileWhenItHasToEnd)
{
    writeConfig(farm("  leaveTime: 1500\n"));
    start("quirn", {"--config=node.yaml"});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    EXPECT_EQ(get("/").substr(0, 13), "HTTP/1.1 503 ");
    EXPECT_NE(get("/").find("No query is served\n"), std::string::npos);
    kill(pid, SIGTERM);
    EXPECT_TRUE(soon([&] { return get("/").find("The node is shutting down\n") != std::string::npos; }));
    EXPECT_NE(get("/control/alive").find("<Alive"), std::string::npos);
    EXPECT_EQ(exitStatus(), 0) << said();
}

TEST_F(Life, WarnsOfNamesThatNothingHas)
{
    // Here the names of the options are right and their values are unknown. That brings a warning
    // and the node serves, unlike a misspelt option such as aclNmae, which stops the start in
    // FailuresNameTheirCauseInOneLine.
    writeConfig(farm("  querySets: exmaples\n  agentConfig: cylic\n  storage:\n    Plane:\n      - name: a\n"));
    start("quirn", {"--config=node.yaml"});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    for (const char *warning :
         {"Unknown agentConfig cylic - assuming simple\n", "No query of the query set exmaples is served: "})
        EXPECT_TRUE(hasSaid(warning)) << warning << said();
}

TEST_F(Life, InterruptDuringStartUpIsNotLost)
{
    writeConfig(farm());
    start("quirn", {"--config=node.yaml"});
    // This line comes before the packages are loaded, so the signal arrives in the middle of the
    // start. Death by the signal itself would make exitStatus return -1 instead of 0.
    ASSERT_TRUE(soon([&] { return hasSaid("Quirn starting"); })) << said();
    kill(pid, SIGTERM);
    EXPECT_EQ(exitStatus(), 0) << said();
    EXPECT_TRUE(hasSaid("Quirn closing down"));
}

TEST_F(Life, InterruptEndsASingleQuery)
{
    fs::path library = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib/libendless.so";
    start("start_query", {"--loadWorkunit=" + library.string()});
    ASSERT_TRUE(soon([&] { return hasSaid("The query runs"); })) << said();
    // A process with the thread sanitizer may lose a signal. Those that come within a second are one request.
    for (int i = 0; i < 10; i++, std::this_thread::sleep_for(10ms))
        kill(pid, SIGINT);
    int status = 0;
    // exitStatus would return -1 for death by whichever signal, so the raw status is taken here.
    ASSERT_TRUE(soon([&] { return waitpid(pid, &status, WNOHANG) == pid; }));
    pid = 0;
    // On Linux the raw status of a process killed by a signal, without a core dump, is the
    // signal's number: 2 for SIGINT. An exit code would stand eight bits higher.
    EXPECT_EQ(status, SIGINT);

    // The library then raises SIGTERM while its static objects are initialised, before the query
    // can begin. The request has to hold nevertheless.
    setenv("STOP_AT_LOAD", "1", 1);
    start("start_query", {"--loadWorkunit=" + library.string()});
    unsetenv("STOP_AT_LOAD");
    ASSERT_TRUE(soon([&] { return waitpid(pid, &status, WNOHANG) == pid; })) << "it runs nevertheless";
    pid = 0;
    EXPECT_EQ(status, SIGTERM);
}

TEST_F(Life, TellsWhichQueryCrashesOrHoldsUpTheEnd)
{
    fs::path library = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib/libendless.so";
    writeConfig(farm());
    // 1 crashes when the rows are counted, 2 when the first row is built, and 0 leaves the query
    // waiting for ever.
    for (const int crashes : {1, 2, 0}) {
        start("quirn", {"--config=node.yaml", "--server=1", "--loadWorkunit=" + library.string()});
        ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
        // The request gets no answer while the query runs, so it needs a thread of its own. Its
        // read ends when the process dies and the connection closes, which is why join comes after
        // waitpid.
        std::thread client([&] { get("/any/quirn/json?crash=" + std::to_string(crashes)); });
        EXPECT_TRUE(soon([&] { return hasSaid("The query runs"); })) << said();
        if (!crashes) {
            kill(pid, SIGTERM);
            EXPECT_TRUE(soon([&] { return hasSaid("Shutdown is waiting for query quirn, which started "); })) << said();
            // The first SIGTERM asks for an orderly end, which waits for the running query; the
            // second ends the process by the signal itself.
            kill(pid, SIGTERM);
        }
        int status = 0;
        EXPECT_TRUE(soon([&] { return waitpid(pid, &status, WNOHANG) == pid; }));
        pid = 0;
        client.join();
        EXPECT_EQ(WTERMSIG(status), crashes ? SIGSEGV : SIGTERM);
        if (!crashes)
            continue;
        // Activity 2 is the number that endless.cpp gives to Numbers with QUIRN_HELPER.
        for (const char *part : {"It happened in query ", "activity 2(inlinetable), library libendless.so", "Stack:"})
            EXPECT_TRUE(hasSaid(part)) << part << " is missing in\n" << said();
    }
}

TEST_F(Life, OnlyAChangedSettingTellsTheConfigurationFromTheOriginal)
{
    writeConfig(farm());
    start("quirn", {"--config=node.yaml"});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    auto isOriginal = [&] {
        std::string state = get("/control/state");
        unsigned long long now = 0, original = 0;
        size_t at = state.find("topologyHash=");
        EXPECT_NE(at, std::string::npos) << state;
        // The pattern takes either kind of quote around the numbers. If it does not match,
        // original stays 0.
        if (at != std::string::npos)
            sscanf(state.c_str() + at, "topologyHash=%*[\"']%llu%*[\"'] originalTopologyHash=%*[\"']%llu", &now,
                   &original);
        // Without this check two numbers that were not read would both be 0 and pass as equal.
        EXPECT_NE(original, 0u) << state;
        return now == original;
    };
    EXPECT_TRUE(isOriginal());
    EXPECT_TRUE(isOriginal()); // the first command has changed nothing
    get("/control/trace?@level=2");
    EXPECT_FALSE(isOriginal());
}

TEST_F(Life, LegacyTopologyGoesBeforeTheDefault)
{
    // No --config is given below, so the node has to find this file by its name in its working
    // directory.
    std::ofstream(directory / "QuirnTopology.xml")
        << "<QuirnTopology localSlave='1' lockPilk='1'><QuirnServerProcess netAddress='.'/><QuirnFarmProcess port='"
        << port << "'/></QuirnTopology>";
    start("quirn", {});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    EXPECT_TRUE(hasSaid(("on port " + std::to_string(port)).c_str())) << said();
    kill(pid, SIGINT);
    EXPECT_EQ(exitStatus(), 0);
    std::ifstream saved(directory / "QuirnTopology.xml");
    // The test wrote lockPilk='1', so finding "true" shows that the node has saved the file
    // itself.
    EXPECT_NE(std::string(std::istreambuf_iterator<char>(saved), {}).find("lockPilk=\"true\""), std::string::npos);
}

TEST_F(Life, HelpReadsNoConfiguration)
{
    // The bracket is left open, so reading this file would fail.
    writeConfig("broken: [");
    start("quirn", {"--config=node.yaml", "-H"});
    EXPECT_EQ(exitStatus(), 0);
    // Position 0 means that nothing is printed ahead of the usage.
    EXPECT_EQ(said().find("Usage: quirn [options]\n\nOptions:\n  --[xml|csv|raw] "), 0u) << said();
}

TEST_F(Life, AccessListsWithoutEffectAreNamed)
{
    // This lambda hides the member port; farm still uses the member.
    const auto port = [](const char *list) {
        return "    - port: " + std::to_string(reservePort()) + "\n      aclName: " + list + "\n";
    };
    const auto list = [](const char *name, const char *rules) {
        return std::string("    - name: ") + name + "\n      Access: [" + rules + "]\n";
    };
    // The farms have to come before "  ACL:", which closes the list of QuirnFarmProcess. Of the
    // lists, "open" ends by allowing everybody, "loose" denies nobody, "staff" belongs to the farm
    // that is not public, "later" is named by no farm, and the last has no name.
    writeConfig(farm("      aclName: good\n") + port("open") + port("loose") +
                "    - public: false\n      aclName: staff\n" + "  ACL:\n" +
                list("good", "{allow: false}, {base: office}") + list("office", "{ip: 10.1.2.3}") +
                list("open", "{allow: false}, {allow: true}") + list("loose", "{ip: 10.1.2.3}") +
                list("staff", "{allow: false}") + list("later", "{allow: false}") + "    - Access: [{allow: false}]\n");
    start("quirn", {"--config=node.yaml"});
    ASSERT_TRUE(soon([&] { return hasSaid("Waiting for queries"); })) << said();
    for (const char *warning : {"\"open\" keeps nobody out, because its rule \"- allow: true\"",
                                "\"loose\" keeps nobody out, because a client", "\"staff\" has no effect",
                                "\"later\" has no effect", "An access list has no effect, because it has no name"})
        EXPECT_TRUE(hasSaid(warning)) << warning << "\n" << said();
    // "good" denies first and then takes in the rules of "office", which serves as its base, so
    // neither deserves a warning.
    EXPECT_FALSE(hasSaid("\"good\"") || hasSaid("\"office\"")) << said();
    kill(pid, SIGINT);
    EXPECT_EQ(exitStatus(), 0);
}

TEST_F(Life, FailuresNameTheirCauseInOneLine)
{
    // The socket stays open to the end of the test, so a node told to listen on its port must
    // fail.
    Owned<IListenSocket> taken(createListenSocket(reservePort(), 1));
    std::string takenPort = std::to_string(taken->queryPort());
    struct
    {
        // A case that leaves out its arguments gets --config=node.yaml, whereas an explicit {}
        // starts the program with none.
        std::string config, says;
        std::vector<std::string> arguments = {"--config=node.yaml"};
        const char *program = "quirn";
    } cases[] = {
        {"", "missing.yaml", {"--config=missing.yaml"}},
        {"", "missing.yaml", {"--config=missing.yaml", "--daemon"}},
        {farm(), "write --config=FILE", {"--config", "node.yaml"}},
        {"  port: [\n", "node.yaml"},
        {farm(), takenPort, {"--config=node.yaml", "--QuirnFarmProcess.port=" + takenPort}},
        {farm("      numThreads: many\n"), "numThreads should be a whole number, not 'many'"},
        {farm(), "port should be between 0 and 65535", {"--config=node.yaml", "--QuirnFarmProcess.port=70000"}},
        {farm("  mtuPayload: 1399\n"), "mtuPayload"},
        {farm("  numChannels: 4\n"), "numChannels calculated at 1 but specified as 4"},
        {farm("      aclName: friends\n"), "acl friends not found"},
        {farm("      aclNmae: friends\n"), "there is no option aclNmae; did you mean aclName?"},
        {farm("      aclName: friends\n  ACL:\n    - name: friends\n      Access:\n        - mask: 1.2.3.4\n"),
         "Error in access statement <Access mask=\"1.2.3.4\"/>: ip not specified"},
        {farm("    - port: " + std::to_string(port) + "\n"), "two entries of QuirnFarmProcess have port"},
        {farm("      protocol: https\n"), "protocol should be native or ssl, not 'https'"},
        {farm("      tls: true\n"), "missing certificateFileName tag, and there is no secret certificates/public"},
        {"  localAgent: false\n  encryptInTransit: true\n", "system"},
        {farm("  querySets: sales,control\n"), "querySets cannot name \"control\""},
        {"", "No query to run", {}, "start_query"},
        {farm(), "No query to run", {"--config=node.yaml"}, "start_query"},
        {"", "W2024", {"--workunit=W2024"}, "start_query"},
        {"", "none.so", {"--loadWorkunit=none.so"}, "start_query"},
    };
    for (auto &bad : cases) {
        writeConfig(bad.config);
        start(bad.program, bad.arguments);
        EXPECT_EQ(exitStatus(), 1) << bad.says << "\n" << said();
        std::string text = said();
        size_t error = text.find("EXCEPTION: (");
        ASSERT_NE(error, std::string::npos) << bad.says << "\n" << text;
        // If no newline follows, the length becomes huge and substr takes the rest of the text.
        std::string line = text.substr(error, text.find('\n', error) - error);
        EXPECT_NE(line.find(bad.says), std::string::npos) << line;
        EXPECT_EQ(text.find("EXCEPTION: (", error + 1), std::string::npos) << text;
        // Starting at size - 2 passes over the final newline, so rfind yields the one before the
        // last line: for "a\nb\n" it starts at 2 and finds 1. The cause thus has to stand in the
        // last line, where an operator looks first.
        EXPECT_NE(text.find(bad.says, text.rfind('\n', text.size() - 2)), std::string::npos) << text;
    }
}
