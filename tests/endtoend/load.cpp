// Far more connections than the node has threads.

#include "platform/io/socket.h"
#include "tests/endtoend/node.h"
#include "tests/endtoend/scarcememory/scarcememory.h"
#include "tests/kit/soon.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <deque>
#include <fcntl.h>
#include <fstream>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace {

class LoadTest : public NodeTest
{
protected:
    ISocket *connect(int above = 0)
    {
        return connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), uint16_t(port + above)), 60000);
    }
    static void say(ISocket &socket, const std::string &text) { socket.write(size32_t(text.size()), text.data()); }

    /// Each on a connection of its own, from more clients at a time than there are workers.
    void ask(unsigned count)
    {
        constexpr unsigned numClients = 80;
        std::atomic<int> left{int(count)};
        std::vector<std::thread> clients;
        for (unsigned i = 0; i < numClients; i++)
            clients.emplace_back([&] {
                while (left-- > 0)
                    askOnce();
            });
        for (std::thread &client : clients)
            client.join();
    }
    void askOnce()
    {
        std::string reply;
        try {
            Owned<ISocket> socket(connect());
            say(*socket, "GET /examples/hello/json?name=Ada HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n");
            char bytes[1024];
            for (;;)
                reply.append(bytes, socket->read(1, sizeof(bytes), bytes, 60000));
        } catch (ISocketException *e) {
            Owned<ISocketException> closed(e);
        }
        if (reply.find("Hello, Ada!") != reply.npos)
            answered++;
        else if (reply.starts_with("HTTP/1.0 503"))
            refused++;
        else
            ADD_FAILURE() << reply;
    }

    std::atomic<unsigned> answered{0}, refused{0};
};

TEST_F(LoadTest, TenThousandConnectionsLeaveNothingBehind)
{
    ask(3000);
    [[maybe_unused]] const long before = residentKiB();
    std::vector<Owned<ISocket>> slow;
    for (int i = 0; i < 10; i++) {
        slow.emplace_back(connect());
        say(*slow.back(), "POST /examples HTTP/1.1\r\nHost: h\r\nContent-Length: 1000000\r\n\r\n{");
    }
    ask(10000);
    slow.clear();
    EXPECT_EQ(answered + refused, 13000u);
    EXPECT_GT(answered, 6500u);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what was freed
    EXPECT_LT(residentKiB(), before + 10000);
#endif
    // The one that asks is the only one that is active, once the slow ones have been noticed to be gone.
    std::string metrics;
    auto has = [&](const char *count) { return metrics.find(count) != metrics.npos; };
    bool isIdle = false;
    for (int i = 0; i < 3000 && !isIdle; i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        metrics = HttpClient(port).get("control/metrics").body;
        isIdle = has("allQueryActive\" value=\"0\"") && has("loQueryActive\" value=\"0\"") &&
                 has("unknownQueryActive\" value=\"1\"");
    }
    EXPECT_TRUE(isIdle) << metrics;
}

TEST_F(LoadTest, NobodyKeepsOthersOut)
{
    constexpr std::chrono::seconds patience(20);
    const std::string name(5000000, 'x'); // comes back in a reply that no socket takes whole
    const struct
    {
        const char *clients;
        std::string said;
        bool isAnswered = false;
        int above = 0; // the clients' port
    } cases[] = {
        {"silent", ""},
        {"asks for the lock", "GET /control/alive?@lock=1 HTTP/1.1\r\nHost: localhost\r\n\r\n", false, 10},
        {"half a request", "POST /examples HTTP/1.1\r\nHost: h\r\nContent-Length: 100\r\n\r\n{"},
        {"reads nothing",
         "POST /examples HTTP/1.1\r\nHost: h\r\nContent-Type: application/json\r\nContent-Length: " +
             std::to_string(name.size() + 20) + "\r\n\r\n{\"hello\":{\"name\":\"" + name + "\"}}",
         true},
    };
    for (auto &one : cases) {
        std::vector<Owned<ISocket>> idle;
        std::vector<std::jthread> sayers;
        for (int i = 0; i < 80; i++) { // more than there are workers
            idle.emplace_back(connect(one.above));
            sayers.emplace_back([&one, client = idle.back().get()] {
                try {
                    say(*client, one.said);
                } catch (ISocketException *e) {
                    e->Release(); // it had to make room
                }
            });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(300)); // so that they come first
        // A busy machine is at work on the large requests for long.
        EXPECT_TRUE(!one.isAnswered ||
                    std::ranges::all_of(idle, [](auto &client) { return client->waitReadable(120000); }));
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(HttpClient(port + one.above).get("examples/hello").status, 200) << one.clients;
        EXPECT_LT(std::chrono::steady_clock::now() - start, patience) << one.clients;
        for (auto &client : idle)
            client->shutdown();
    }
}

TEST_F(LoadTest, TheLockEndsWithItsCommand)
{
    HttpClient first(port), second(port); // both connections stay
    for (const char *command : {"alive", "queryaclinfo", "none", "alive"})
        for (HttpClient *client : {&first, &second}) {
            const auto start = std::chrono::steady_clock::now();
            const std::string reply = client->get(std::string("control/") + command + "?@lock=1").body;
            EXPECT_NE(reply.find("<Lock>1</Lock>"), reply.npos) << command << reply;
            EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)) << command;
        }
}

/// A node with little memory, whose rules search the text of each request.
class SmallNodeTest : public NodeTest
{
protected:
    SmallNodeTest()
    {
        settings = "{totalMemoryLimit: " + std::to_string(limitMB) +
                   "M, ACL: [{name: clients, Access: [{query: salary, allow: false}]}], "
                   "QuirnFarmProcess: [{numThreads: 64, aclName: clients}, {public: false}]}";
    }
    static constexpr long limitMB = 128;
};

/// docs/operating.md tells how much memory a node can take.
TEST_F(SmallNodeTest, ManyLongRequestsTakeNoMoreMemoryThanAllowed)
{
    constexpr unsigned numClients = 48;
    const std::string body = R"({"hello": {"name": "Ada", "more": ")" + std::string(9800000, '&') + "\"}}";
    const long before = residentKiB();
    std::atomic<unsigned> working{numClients}, numAnswered{0}, numOthers{0};
    std::vector<std::jthread> clients;
    for (unsigned i = 0; i < numClients; i++)
        clients.emplace_back([&] {
            const long status = HttpClient(port).post("examples", "application/json", body).status;
            numAnswered += status == 200;
            numOthers += status != 200 && status != 503;
            --working;
        });
    long most = before;
    for (; working; std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        most = std::max(most, residentKiB());
    EXPECT_GT(numAnswered, 0u) << tail();
    EXPECT_EQ(numOthers, 0u) << tail();
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what was freed
    EXPECT_LT((most - before) / 1024, limitMB * 5 / 2 + 200) << numAnswered << " answered";
#endif
}

/// Each request needs two thirds of the row memory.
TEST_F(SmallNodeTest, AnswersAllWhoseRowsFitAlone)
{
    copyLibrary("heavy");
    ASSERT_EQ(publish("heavy", "heavy"), 0);
    const std::string rows = "20000", found = "\"rows\": " + rows, parameters = "{\"rows\": " + rows + "}";
    auto askNative = [&] {
        const Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 60000));
        const std::string text = "<heavy><rows>" + rows + "</rows></heavy>";
        const uint32_t length = htonl(uint32_t(text.size()));
        socket->write(sizeof(length), &length);
        socket->write(size32_t(text.size()), text.data());
        std::string reply;
        try {
            for (char bytes[1024];;)
                reply.append(bytes, socket->read(1, sizeof(bytes), bytes, 60000));
        } catch (ISocketException *e) {
            e->Release();
        }
        return reply;
    };
    std::vector<std::jthread> clients;
    for (unsigned i = 0; i < 9; i++)
        clients.emplace_back([&, i] {
            HttpClient client(port);
            for (int times = 0; times < 2; times++) {
                const std::string array =
                    "{\"heavyRequestArray\": {\"heavyRequest\": [" + parameters + "," + parameters + "]}}";
                const std::string reply =
                    i % 3 == 0   ? client.get("examples/heavy/json?rows=" + rows).body
                    : i % 3 == 1 ? client.post("examples/heavy/json/result(Count)", "application/json", array).body
                                 : askNative();
                EXPECT_NE(reply.find(i % 3 == 2 ? "<rows>" + rows : found), reply.npos) << i << reply << tail();
                EXPECT_EQ(reply.find("Exception"), reply.npos) << i << reply;
            }
        });
}

// ---- Without memory ----------------------------------------------------------------------------------------------

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which have allocators of their own
/// The node runs out of memory and threads while `scarcity` says so.
class ScarceMemoryTest : public NodeTest
{
protected:
    ScarceMemoryTest()
    {
        program = "scarce_quirn";
        std::ofstream(path) << std::string(sizeof(ScarceMemory), '\0');
        setenv("SCARCE_MEMORY", path.c_str(), 1);
        const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
        scarcity = static_cast<ScarceMemory *>(
            mmap(nullptr, sizeof(ScarceMemory), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
        close(file);
    }
    ~ScarceMemoryTest() override
    {
        unsetenv("SCARCE_MEMORY");
        munmap(scarcity, sizeof(ScarceMemory));
    }

    const std::string path = directory + "/scarcity";
    ScarceMemory *scarcity;
};

TEST_F(ScarceMemoryTest, FailsRequestsAndNotTheNode)
{
    static const char *const paths[] = {
        "examples/planets/json",         "examples/people/json", "examples/steps",
        "examples/hello/json?name=Ada",  "control/metrics",      "control/queries",
        "examples/primes/json?limit=99", "control/reload",       "control/resetmetrics"};
    const long socketsBefore = countSockets();
    std::atomic<bool> isOver{false};
    std::vector<std::thread> clients;
    for (unsigned i = 0; i < 8; i++)
        clients.emplace_back([&, i] {
            HttpClient client(port);
            for (unsigned next = i; !isOver; next++)
                client.get(paths[next % std::size(paths)]);
        });
    clients.emplace_back([&] {
        while (!isOver)
            HttpClient(port).get("control/alive");
    });
    clients.emplace_back([&] { // the answers to an array wait for each other
        std::string members;
        for (int i = 0; i < 40; i++)
            members += std::string(i ? "," : "") + R"({"name": "Ada"})";
        const std::string array = R"({"helloRequestArray": {"helloRequest": [)" + members + "]}}";
        while (!isOver)
            HttpClient(port).post("examples/hello/json/result(Greeting)", "application/json", array);
    });
    clients.emplace_back([&] { // each time another version, and other packages
        for (int version = 1; !isOver; version++) {
            std::ofstream(libraryPath("hello"), std::ios::app) << '\0';
            std::ofstream(directory + "/map.xml") << "<PackageMap><Package id='hello'><Environment id='v' val='"
                                                  << version << "'/></Package></PackageMap>";
            for (const std::string &what : {libraryPath("hello"), std::string("--packages=map.xml")})
                EXPECT_EQ(run("quirnpublish", {"--config=node.yaml", "--querySet=examples", "--wait=false", what}), 0);
        }
    });
    scarcity->threads = 3;
    for (const unsigned oneOf : {1000, 200, 40}) {
        scarcity->allocations = oneOf;
        const unsigned enough = scarcity->failedAllocations + 100;
        EXPECT_TRUE(soon([&] { return scarcity->failedAllocations >= enough; })) << "nothing fails: " << oneOf;
    }
    std::deque<HttpClient> more; // each needs another thread
    EXPECT_TRUE(soon([&] {
        more.emplace_back(port).get("control/alive");
        return scarcity->failedThreads > 0;
    }));
    more.clear();
    scarcity->allocations = scarcity->threads = 0;
    isOver = true;
    for (std::thread &client : clients)
        client.join();
    EXPECT_TRUE(soon([&] { return countSockets() <= socketsBefore; })) << countSockets() << " " << socketsBefore;

    HttpClient client(port);
    EXPECT_EQ(client.get("control/reload").status, 200);
    for (const char *path : paths) {
        const Reply reply = client.get(path);
        EXPECT_EQ(reply.status, 200) << path << reply.body << tail();
    }
}
#endif

} // namespace
