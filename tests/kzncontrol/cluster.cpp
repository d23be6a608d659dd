// Four nodes on four addresses of this machine, each a process of its own.

#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "platform/tree/xml.h"
#include "platform/web/safesocket.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/port.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// Starts real server processes, sends them control commands over TCP and checks how a command
// spreads, how replies are merged and who holds the cluster's lock. SetUp writes one configuration
// for all nodes, starts them and waits for their logs; the tests then talk through Client,
// directly or by ask and askTree. A lock belongs to a connection, so a test that needs it for
// several commands keeps a Client open, while ask opens and closes one per request. Signals sent
// to the processes in pids make nodes die or hang.
constexpr unsigned numNodes = 4;

// One connection, open until the object is destroyed. A lock taken with control:lock ends with it
// at the latest, so the scope of a Client also bounds its lock.
class Client
{
public:
    Client(unsigned node, uint16_t port)
    {
        SocketEndpoint to(IpAddress(("127.0.0." + std::to_string(node + 2)).c_str()), port);
        socket.take(new SafeSocket(connectSocket(to, 5000)));
    }
    /// The reply, or "CODE: message".
    std::string ask(const std::string &request)
    {
        // The length goes first, most significant byte in front, so a little-endian machine has to
        // swap it: a request of 8 bytes is announced as 00 00 00 08.
        uint32_t length = __builtin_bswap32(uint32_t(request.size()));
        StringBuffer text;
        try {
            socket->querySocket()->write(sizeof(length), &length);
            socket->querySocket()->write(size32_t(request.size()), request.data());
            while (socket->readBlocktms(text, 30000, 1 << 20)) {
            }
        } catch (IException *e) {
            Owned<IException> failure(e);
            // Drops what arrived before the failure, so the caller gets a reply or an error text,
            // not a mix of both.
            text.clear();
            describeError(e, text);
        }
        return text.text();
    }

private:
    Owned<SafeSocket> socket;
};

// Owns the node processes. A 0 in pids means that the node is not running; end, TearDown and
// traceLevels rely on it, so a test that reaps a node itself must leave 0 there.
class Cluster : public testing::Test
{
protected:
    void SetUp() override
    {
        port = reservePort();
        clientsPort = reservePort();
        std::ofstream config(directory / "node.yaml");
        config << "version: \"1.0\"\nquirn:\n  localAgent: true\n  numDataCopies: 4\n  maxLockAttempts: 1\n"
               << "  QuirnFarmProcess:\n    - port: " << clientsPort << "\n    - port: " << port
               << "\n      public: false\n  QuirnServerProcess:\n"; // the nodes speak to each other there
        for (unsigned i = 0; i < numNodes; ++i)
            config << "    - netAddress: 127.0.0." << i + 2 << "\n";
        // Flushes the text before a node can read it.
        config.close();
        for (unsigned i = 0; i < numNodes; ++i)
            start(i);
        for (unsigned i = 0; i < numNodes; ++i)
            waitFor(i);
    }
    void TearDown() override
    {
        // Nodes that a test has ended hold 0 and are skipped. The others must exit with status 0
        // on SIGINT, so each test also checks an orderly end.
        for (pid_t &pid : pids)
            end(pid, SIGINT);
    }
    // Runs the quirn program that lies beside the test's own binary. Each node works in a
    // directory named by its number, so their files do not mix, and its standard error goes to the
    // log there, which waitFor reads.
    void start(unsigned node)
    {
        fs::path own = directory / std::to_string(node);
        fs::create_directory(own);
        fs::path bin = fs::read_symlink("/proc/self/exe").parent_path();
        std::vector<std::string> arguments{bin / "quirn", "--config=" + (directory / "node.yaml").string(),
                                           "--loadWorkunit=" + (bin.parent_path() / "lib/libpeople.so").string(),
                                           "--server=true"};
        std::vector<char *> argv, environment;
        // argv only points into arguments, so that vector must stay unchanged until the spawn.
        // Both pointer lists end with a null, as posix_spawn requires.
        for (auto &argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        // The configuration is the same for all nodes, so the environment carries the address:
        // node 2 gets QUIRN_HOST=127.0.0.4.
        std::string host = "QUIRN_HOST=127.0.0." + std::to_string(node + 2);
        for (char **variable = environ; *variable; ++variable)
            environment.push_back(*variable);
        environment.push_back(host.data());
        environment.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 2, (own / "log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
        posix_spawn_file_actions_addchdir_np(&actions, own.c_str());
        ASSERT_EQ(posix_spawn(&pids[node], argv[0], &actions, nullptr, argv.data(), environment.data()), 0);
        posix_spawn_file_actions_destroy(&actions);
    }
    /// Returns when none of its threads answers any more.
    void hang(unsigned node) const
    {
        kill(pids[node], SIGSTOP);
        // With WUNTRACED this returns once the process has stopped, without reaping it. Its
        // sockets stay open, so the others meet silence and not a closed connection.
        waitpid(pids[node], nullptr, WUNTRACED);
    }
    void waitFor(unsigned node)
    {
        auto serves = [&] {
            return readFile(directory / std::to_string(node) / "log").find("Waiting for q") != std::string::npos;
        };
        // Gives up after 6000 pauses of 10 ms, about a minute.
        for (int i = 0; i < 6000 && !serves(); ++i)
            sleepMs(10);
        ASSERT_TRUE(serves()) << node;
    }
    // Takes the pid by reference and sets it to 0, so the node is not signalled or waited for a
    // second time.
    void end(pid_t &pid, int signal)
    {
        if (!pid)
            return;
        int status = -1;
        kill(pid, signal);
        waitpid(std::exchange(pid, 0), &status, 0);
        // This is the raw wait status: 0 for a normal exit with code 0, the signal number for a
        // process that SIGKILL ended. The initial -1 makes a failed waitpid show up too.
        EXPECT_EQ(status, signal == SIGKILL ? SIGKILL : 0);
    }
    std::string ask(unsigned node, const std::string &request) { return Client(node, port).ask(request); }
    // A reply that is not XML, such as an error text from Client, is reported as a failure, and
    // the caller gets an empty tree. So the result can be used without a null check.
    Owned<IPropertyTree> askTree(unsigned node, const std::string &request)
    {
        std::string reply = ask(node, request);
        Owned<IPropertyTree> tree(tryPTreeFromXMLString(size32_t(reply.size()), reply.c_str()));
        if (!tree)
            ADD_FAILURE() << reply;
        return tree ? std::move(tree) : Owned<IPropertyTree>(createPTree("none"));
    }
    /// One digit a node.
    std::string traceLevels()
    {
        std::string levels;
        // For example, 4-44 means that node 1 has ended and the others have level 4. The request
        // asks for no lock, so each node answers for itself. A level above 9 would shift the
        // positions.
        for (unsigned i = 0; i < numNodes; ++i)
            levels += pids[i] ? std::to_string(askTree(i, "<control:topology/>")->readInt("Endpoint/quirn/@traceLevel"))
                              : "-";
        return levels;
    }
    int activeRequests(unsigned node)
    {
        return askTree(node, "<control:metrics/>")
            ->readInt("Endpoint/Metrics/Metric[@name='unknownQueryActive']/@value");
    }

    // Declared ahead of directory, which is initialised from it.
    const TestDirectory place;
    const fs::path directory = place.path;
    uint16_t port = 0, clientsPort = 0;
    pid_t pids[numNodes] = {};
};

TEST_F(Cluster, CommandsReachOneServerOrAll)
{
    // Without a lock the command stays at the node that was asked, so only the second of the four
    // digits changes.
    Owned<IPropertyTree> reply = askTree(1, "<control:trace level='2'/>");
    EXPECT_EQ(reply->countMatches("Endpoint"), 1u);
    EXPECT_STREQ(reply->queryText("Endpoint/@ep"), ("127.0.0.3:" + std::to_string(port)).c_str());
    EXPECT_EQ(traceLevels(), "0200");

    reply = askTree(2, "<control:trace level='3' lock='true'/>");
    // Lock counts the servers that were locked, NumServers those configured. The two differ once a
    // node is down.
    EXPECT_EQ(reply->readInt("Lock"), 4);
    EXPECT_EQ(reply->readInt("NumServers"), 4);
    EXPECT_EQ(reply->countMatches("Endpoint/Status"), 4u);
    EXPECT_EQ(traceLevels(), "3333");

    // What fails on a server stands in its place.
    reply = askTree(0, "<control:none lockAll='1'/>");
    EXPECT_EQ(reply->countMatches("Endpoint/Exception/Code"), 4u);

    // What a command does not take is refused before anything happens.
    const std::pair<const char *, const char *> refused[] = {
        {"<control:trace Level='5' lock='1'/>", "control:trace does not take @Level. It takes @level, @lock"},
        {"<control:trace><level>5</level></control:trace>", "control:trace does not take level. It takes @level"},
        {"<control:alive id='1'/>", "control:alive does not take @id. It takes @lock"},
        {"<control:resetquerystats><Query id='quirn' Target='b'/></control:resetquerystats>",
         "does not take Query/@Target. It takes Query/@id texts (all), Query/@target text, @lock"},
        {"<control:aclupdate><Access allow='0'/></control:aclupdate>", "in an ACL element"},
        {"<control:aclupdate to='all'><ACL><Access allow='0'/></ACL></control:aclupdate>", "does not take @to"},
        {"<control:queryaclinfo port='1'/>", "does not take @port"},
        {"<control:clearIndexCache clearAll='maybe'/>", "clearAll of control:clearIndexCache should be true or false"},
        {"<control:systemMonitor interval='5s'/>", "should be a number, not '5s'"},
        {"<control:perf time='-1'/>", "should be 0 or more, not '-1'"},
    };
    for (auto &[request, reason] : refused)
        EXPECT_THAT(ask(0, request), HasSubstr(reason));
    // The first refused request wanted level 5 everywhere; the levels show that no server took it.
    EXPECT_EQ(traceLevels(), "3333");
    // Namespace declarations and prefixed attributes pass the check that refused the others.
    EXPECT_EQ(askTree(0, "<control:trace xmlns:c='c' c:x='1' level='3'/>")->countMatches("Endpoint/Status"), 1u);
    EXPECT_EQ(askTree(0, "<control:setCacheInfo><Old a='1'><CacheInfo/></Old></control:setCacheInfo>")
                  ->countMatches("Endpoint/Status"),
              1u);

    // An update of the access rules holds for every server; a control command of the cluster is never refused.
    reply = askTree(0, "<control:aclupdate lock='1'><ACL><Access allow='0' ip='127.0.0.1' mask='255.255.255.255' "
                       "query='qui.*' errorCode='77' error='no &lt;entry>'/></ACL></control:aclupdate>");
    EXPECT_EQ(reply->countMatches("Endpoint/Status"), 4u);
    // Node 0 was given the rule, yet node 3 refuses the query. It goes to the port for clients,
    // not to the one that carries the control commands.
    EXPECT_THAT(Client(3, clientsPort).ask("<quirn/>"), HasSubstr("no <entry>"));
    EXPECT_EQ(askTree(0, "<control:queryaclinfo/>")->countMatches(".//AccessInfo"),
              1u); // who was asked has it once, too
    reply = askTree(3, "<control:queryaclinfo lock='1'/>");
    EXPECT_EQ(reply->readInt("Lock"), 4);
    // Four servers are locked but one Endpoint comes back: their answers are merged, unlike the
    // Status replies above.
    EXPECT_EQ(reply->countMatches("Endpoint"), 1u);
    EXPECT_THAT(ask(2, "<control:aclupdate><ACL><Access mask='1.2.3.4'/></ACL></control:aclupdate>"),
                HasSubstr("Error in access statement"));

    askTree(3, "<control:closedown/>");
    int status = -1;
    // The node ends by itself, so no signal is sent, and its pid becomes 0 to keep TearDown away
    // from it.
    EXPECT_EQ(waitpid(std::exchange(pids[3], 0), &status, 0) > 0 ? status : -1, 0);
}

TEST_F(Cluster, RepliesAreMerged)
{
    // Nodes 1 and 2 run nothing. As the questions below go to node 1, what it tells about these
    // runs must come from the others.
    ask(0, "<quirn/>");
    ask(0, "<quirn/>");
    ask(3, "<quirn/>");
    Owned<IPropertyTree> reply = askTree(1, "<control:queries lock='1'/>");
    EXPECT_EQ(reply->countMatches("Endpoint"), 1u);
    // Each server reports 1 and the merge adds them up to 4, while the query they share is listed
    // once.
    EXPECT_EQ(reply->readInt("Endpoint/Queries/@reporting"), 4);
    EXPECT_EQ(reply->countMatches("Endpoint/Queries/Query"), 1u);

    reply = askTree(1, "<control:queryStats lock='1'><Query id='quirn'/></control:queryStats>");
    EXPECT_EQ(reply->countMatches("Endpoint/Query/Graphs/Graph/xgmml/graph/node"), 1u);
    // The rows of all three runs are added: 3 runs of 3 rows make 9.
    EXPECT_EQ(reply->readInt(".//edge[@id='2_0']/att[@name='NumRowsProcessed']/@value"), 9);
    EXPECT_EQ(reply->readInt(".//node[@id='2']/att[@name='NumRowsProcessed']/@value"), 9);

    ask(1, "<control:resetquerystats lock='1'/>");
    reply = askTree(1, "<control:queryStats lock='1'><Query id='quirn'/></control:queryStats>");
    EXPECT_EQ(reply->readInt(".//edge[@id='2_0']/att[@name='NumRowsProcessed']/@value"), 0);
}

TEST_F(Cluster, TheServersBelowADeadOneAreStillReached)
{
    end(pids[1], SIGKILL); // above the last one in the tree
    Owned<IPropertyTree> reply = askTree(2, "<control:trace level='4' lock='1'/>");
    // Node 3 stands below the dead node 1 and is locked all the same, so 3 of the 4 configured
    // servers take part.
    EXPECT_EQ(reply->readInt("Lock"), 3);
    EXPECT_EQ(reply->readInt("NumServers"), 4);
    EXPECT_EQ(traceLevels(), "4-44");
    end(pids[0], SIGKILL); // the root
    EXPECT_EQ(askTree(3, "<control:trace level='5' lock='1'/>")->readInt("Lock"), 2);
    EXPECT_EQ(traceLevels(), "--55");
}

TEST_F(Cluster, ANodeThatHangsIsLeftOut)
{
    hang(1);
    for (unsigned node : {0, 2}) {
        ElapsedTimer timer;
        EXPECT_EQ(askTree(node, "<control:alive lock='1'/>")->readInt("Lock"), 3) << node;
        EXPECT_LT(timer.elapsedMs(), 20000u) << node;
    }
    // A stopped process does not act on SIGINT until it is continued; without this, TearDown would
    // wait forever.
    kill(pids[1], SIGCONT);
}

TEST_F(Cluster, OneClientAtATimeHasTheLock)
{
    // Later readings are compared with this one and not with 0, so it does not matter whether the
    // metric counts the request that reads it.
    int idle = activeRequests(0);
    {
        Client holder(0, port);
        EXPECT_THAT(holder.ask("<control:LOCK/>"), HasSubstr("<Lock>4</Lock>"));
        EXPECT_EQ(activeRequests(0), idle); // who only holds a lock is no active request
        // A second client is turned away while the lock is held: Lock is 0 and no server has
        // changed its level.
        EXPECT_EQ(ask(1, "<control:trace level='6' lock='1'/>"), "<Control>\n<Lock>0</Lock></Control>\n");
        EXPECT_EQ(traceLevels(), "0000");
        // On the connection that holds the lock, a command reaches all four servers without a lock
        // attribute of its own.
        Owned<IPropertyTree> reply(createPTreeFromXMLString(holder.ask("<control:trace level='7'/>").c_str()));
        EXPECT_EQ(reply->countMatches("Endpoint/Status"), 4u);
        EXPECT_EQ(traceLevels(), "7777");
    }
    { // closing gives it back, too
        Client holder(2, port);
        holder.ask("<control:lock/>");
    }
    EXPECT_EQ(askTree(1, "<control:trace level='8' lock='1'/>")->readInt("Lock"), 4);
    EXPECT_EQ(activeRequests(0), idle);
    EXPECT_EQ(ask(0, "<control:childlock unlock='1'/>"), "<Control>\n<Lock>0</Lock></Control>\n");

    // Many at once: each either runs everywhere or nowhere.
    std::atomic<unsigned> ran{0};
    std::vector<std::thread> rivals;
    // Eight clients on four nodes, two for each. The index is captured by value because the loop
    // moves on while the threads run.
    for (unsigned i = 0; i < 8; ++i)
        rivals.emplace_back([&, i] {
            Owned<IPropertyTree> reply = askTree(i % numNodes, "<control:alive lock='1'/>");
            unsigned answers = reply->countMatches("Endpoint/Alive");
            EXPECT_EQ(int(answers), reply->readInt("Lock"));
            EXPECT_TRUE(answers == 0 || answers == numNodes) << answers;
            ran += answers != 0;
        });
    for (auto &rival : rivals)
        rival.join();
    // Rivals may turn each other away, so the number of winners is left open, but they must not
    // all lose.
    EXPECT_GT(ran, 0u);
}

TEST_F(Cluster, TheLockEndsWithTheNodeThatHoldsIt)
{
    Client holder(2, port);
    EXPECT_THAT(holder.ask("<control:lock/>"), HasSubstr("<Lock>4</Lock>"));
    end(pids[1], SIGKILL); // in the middle of the tree
    EXPECT_THAT(holder.ask("<control:alive/>"), HasSubstr("received invalid response"));
    // The holder's connection is still open, but its failed command has freed the remaining
    // servers, and all 3 can be locked again.
    EXPECT_EQ(askTree(3, "<control:alive lock='1'/>")->readInt("Lock"), 3);

    Client other(2, port);
    EXPECT_THAT(other.ask("<control:lock/>"), HasSubstr("<Lock>3</Lock>"));
    end(pids[2], SIGKILL); // the one that was asked
    // Now the server through which the lock was taken is gone, and the two others must have let go
    // of it by themselves.
    EXPECT_EQ(askTree(3, "<control:alive lock='1'/>")->readInt("Lock"), 2);
}

TEST_F(Cluster, ANodeEndsWhileACommandLasts)
{
    Client holder(2, port);
    EXPECT_THAT(holder.ask("<control:lock/>"), HasSubstr("<Lock>4</Lock>"));
    hang(1);
    // Both requests should still be running when the nodes are told to end: this one waits for the
    // stopped node 1, the other one samples.
    std::thread locked([&] { holder.ask("<control:alive/>"); });
    std::thread sampled([&] { ask(3, "<control:perf time='300'/>"); });
    sleepMs(500);
    ElapsedTimer timer;
    for (unsigned node : {2, 0, 3})
        end(pids[node], SIGINT);
    EXPECT_LT(timer.elapsedMs(), 30000u);
    // Joined only now, because the nodes close their connections as they end, and that releases
    // the reads in both threads.
    locked.join();
    sampled.join();
    kill(pids[1], SIGCONT);
}

TEST_F(Cluster, ANodeThatHangsInACommandDoesNotKeepTheLock)
{
    Client holder(2, port);
    EXPECT_THAT(holder.ask("<control:lock/>"), HasSubstr("<Lock>4</Lock>"));
    hang(3);
    EXPECT_THAT(holder.ask("<control:alive/>"), HasSubstr("does not answer"));
    // The holder has not disconnected, yet the three nodes that still answer can be locked by
    // someone else.
    EXPECT_THAT(ask(0, "<control:alive lock='1'/>"), HasSubstr("<Lock>3</Lock>"));
    kill(pids[3], SIGCONT);
}

TEST_F(Cluster, ANodeEndsWhileAReplyIsStuckHalfWay)
{
    end(pids[1], SIGKILL); // the test takes its place
    const IpAddress address("127.0.0.3");
    Owned<IListenSocket> listener(createListenSocket(port, 5, &address));
    std::thread peer([&] {
        Owned<ISocket> socket(listener->accept(30000));
        // Plays the server's side: reads one request with its length, then sends the text after a
        // length that the caller chooses freely.
        auto answer = [&](uint32_t announced, const std::string &text) {
            uint32_t length = 0;
            socket->read(sizeof(length), sizeof(length), &length, 30000);
            std::string request(__builtin_bswap32(length), 0);
            socket->read(size32_t(request.size()), size32_t(request.size()), request.data(), 30000);
            announced = __builtin_bswap32(announced);
            socket->write(sizeof(announced), &announced);
            socket->write(size32_t(text.size()), text.data());
        };
        const std::string locked("<Reply><Lock>1</Lock></Reply>");
        // The four zero bytes form a block of length 0, which ends the reply. They are not part of
        // the announced length: 29 is announced and 33 bytes follow.
        for (int i = 0; i < 2; ++i) // whether it lives, and the lock
            answer(uint32_t(locked.size()), locked + std::string(4, 0));
        // Announces 1000 bytes and sends 7, which leaves the node in the middle of a reply. The
        // read below keeps the connection open meanwhile.
        answer(1000, "<Reply>");
        char more;
        EXPECT_NE(errorOf([&] { socket->read(1, 1, &more, 30000); }), ""); // until the node closes
    });
    Client holder(2, port);
    EXPECT_THAT(holder.ask("<control:lock/>"), HasSubstr("<Lock>"));
    std::thread asked([&] { holder.ask("<control:alive/>"); });
    sleepMs(500);
    ElapsedTimer timer;
    for (unsigned node : {2, 0, 3})
        end(pids[node], SIGINT);
    EXPECT_LT(timer.elapsedMs(), 20000u);
    asked.join();
    peer.join();
}

} // namespace
