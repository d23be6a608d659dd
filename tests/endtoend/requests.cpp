// The example queries as their users ask them.

#include "platform/core/atend.h"
#include "platform/io/socket.h"
#include "tests/endtoend/node.h"
#include "tests/kit/soon.h"

#include <atomic>
#include <thread>

using namespace std::string_literals;

static std::string greetingJson(const char *name, int number = 0)
{
    return R"({"helloResponse":  {"sequence": )" + std::to_string(number) +
           R"(,"Results":  {"Greeting": {"Row": [{"text": "Hello, )" + name + R"(!"}]}}}})";
}
static std::string greetingXml(const char *name, int number = 0)
{
    return R"(<helloResponse xmlns="urn:zorvsystems:oxt:hello" sequence=")" + std::to_string(number) +
           R"("><Results><Result><Dataset name="Greeting">)"
           "\n <Row><text>Hello, " +
           name + "!</text></Row>\n</Dataset>\n</Result></Results></helloResponse>";
}

TEST_F(NodeTest, AnswersInTheClientsForm)
{
    const char *const json = "application/json", *const xml = "text/xml";
    const std::string envelope = R"(<soap:Envelope xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/"><soap:Body>)",
                      end = "</soap:Body></soap:Envelope>";
    struct
    {
        const char *path, *contentType; // no type: GET
        std::string body, reply;
        long status = 200;
    } cases[] = {
        {"examples/hello/json?name=Ada", nullptr, "", greetingJson("Ada")},
        {"any/hello/json?name=Zo%C3%AB+%E6%97%A5", nullptr, "", greetingJson("Zoë 日")},
        {"examples/hello?name=%3CAda%3E", nullptr, "", greetingXml("&lt;Ada&gt;")},
        {"examples/hello/json", "application/x-www-form-urlencoded", "name=Ada", greetingJson("Ada")},
        {"examples", json, R"({"hello": {"name": "A\"da"}})", greetingJson(R"(A\"da)")},
        {"examples", xml, "<hello><name>Ada</name></hello>", greetingXml("Ada")},
        {"examples", xml, envelope + R"(<m:helloRequest xmlns:m="urn:m"><name>Ada</name></m:helloRequest>)" + end,
         envelope + greetingXml("Ada") + end},
        {"examples", json, R"({"helloRequestArray": {"helloRequest": [{"name": "Ada"}, {"name": "Eve"}]}})",
         R"({"helloResponseArray": [)" + greetingJson("Ada") + "," + greetingJson("Eve", 1) + "]}"},
        {"examples", xml,
         "<helloRequestArray><helloRequest><name>Ada</name></helloRequest><helloRequest><name>Eve</name>"
         "</helloRequest></helloRequestArray>",
         "<helloResponseArray>" + greetingXml("Ada") + greetingXml("Eve", 1) + "</helloResponseArray>"},
        {"examples/primes/json?limit=11", nullptr, "",
         R"({"primesResponse":  {"sequence": 0,"Results":  {"Primes": {"Row": )"
         R"([{"n": 2},{"n": 3},{"n": 5},{"n": 7},{"n": 11}]}}}})"},
        {"examples/planets/json?moons=50", nullptr, "",
         R"({"planetsResponse":  {"sequence": 0,"Results":  {"Planets": {"Row": )"
         R"([{"name": "Jupiter","moons": 95},{"name": "Saturn","moons": 146}]}}}})"},
        {"examples/wordcount/json?text=the+cat,+The+dog+and+the+%C3%BCber+cat!", nullptr, "",
         R"({"wordcountResponse":  {"sequence": 0,"Results":  {"Words": {"Row": )"
         R"([{"word": "the","count": 3},{"word": "cat","count": 2},{"word": "dog","count": 1},)"
         R"({"word": "and","count": 1},{"word": "über","count": 1}]}}}})"},
        {"examples/primes/json?limit=1x", nullptr, "",
         R"({"primesResponse": {"Results": {"Exception": {"Source": "Quirn", "Code": 1409, )"
         R"("Message": "Parameter \"limit\": \"1x\" is not a whole number"}}}})",
         400},
        {"examples/primes/json?limit=-1", nullptr, "",
         R"({"primesResponse": {"Results": {"Exception": {"Source": "Quirn", "Code": 1409, )"
         R"("Message": "Parameter \"limit\" has to be 0 or more, not -1"}}}})",
         400},
        {"examples/none/json", nullptr, "",
         R"({"noneResponse": {"Results": {"Exception": {"Source": "Quirn", "Code": 1403, )"
         R"("Message": "Unknown query none, in target examples"}}}})",
         404},
    };
    HttpClient client(port);
    for (auto &request : cases) {
        Reply reply = request.contentType ? client.post(request.path, request.contentType, request.body)
                                          : client.get(request.path);
        // Members of an array answer in the order in which they end.
        if (request.body.find("Array") != request.body.npos && reply.body != request.reply) {
            for (const char *name : {"Ada", "Eve"})
                EXPECT_NE(reply.body.find("Hello, "s + name + "!"), reply.body.npos) << reply.body;
            EXPECT_EQ(reply.body.size(), request.reply.size()) << reply.body;
        } else {
            EXPECT_EQ(reply.body, request.reply) << request.path << request.body;
        }
        EXPECT_EQ(reply.status, request.status) << request.path << request.body;
    }
    EXPECT_EQ(client.countConnections(), 1);
}

/// Sends a request in blocks, as the engine's own clients do, and reads until the node closes.
static std::string askNative(unsigned short port, const std::string &request, size_t cutAt = std::string::npos)
{
    Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 5000));
    std::string block = "\0\0\0"s + char(request.size()) + request;
    block = block.substr(0, cutAt);
    socket->write(size32_t(block.size()), block.data());
    if (cutAt != std::string::npos)
        return "";
    std::string reply;
    char bytes[4096];
    try {
        for (;;)
            reply.append(bytes, socket->read(1, sizeof(bytes), bytes, 60000));
    } catch (ISocketException *e) {
        Owned<ISocketException> closed(e);
        EXPECT_NE(e->errorCode(), SocketTimeout);
    }
    return reply;
}

TEST_F(NodeTest, AsksOtherNodes)
{
    const std::string url = "http://127.0.0.1:" + std::to_string(port) + "/examples"; // itself will do
    EXPECT_EQ(HttpClient(port).get("examples/introduce/json?count=1&url=" + url).body,
              R"({"introduceResponse":  {"sequence": 0,"Results":  {"Greetings": {"Row": )"
              R"([{"text": "Hello, guest 1!"}]}}}})");
}

TEST_F(NodeTest, StaysWellWhenClientsDoNot)
{
    const std::string request = "<hello format='ascii'><name>Ada</name></hello>";
    const std::string answer = askNative(port, request);
    EXPECT_NE(answer.find("[Greeting]\nHello, Ada!\n"), answer.npos) << answer;
    for (size_t length = 0; length < request.size() + 4; length++)
        askNative(port, request, length);

    HttpClient client(port);
    for (const char *bad : {"{", "{}", "[]", "null", R"({"hello": )", "\xff\xfe"}) {
        Reply reply = client.post("examples", "application/json", bad);
        EXPECT_TRUE(reply.status == 0 || reply.status >= 400) << bad << reply.status << reply.body;
    }
    EXPECT_EQ(askNative(port, request), answer);
    std::string metrics;
    EXPECT_TRUE(soon([&] { // those who have left half way are noticed a little later
        metrics = client.get("control/metrics").body;
        return metrics.find(R"(<Metric name="allQueryActive" value="0"/>)") != metrics.npos;
    })) << metrics;
}

TEST_F(NodeTest, ReplacesAQueryWhileClientsAsk)
{
    std::atomic<bool> stop{false};
    std::atomic<unsigned> greeted{0}, listed{0}, failed{0};
    std::vector<std::thread> clients;
    for (int i = 0; i < 4; i++)
        clients.emplace_back([&] {
            HttpClient client(port);
            while (!stop) {
                Reply reply = client.get("examples/hello/json?name=Ada");
                if (reply.body == greetingJson("Ada"))
                    greeted++;
                else if (reply.body.find("Jupiter") != reply.body.npos)
                    listed++;
                else if (!failed++)
                    ADD_FAILURE() << reply.status << ' ' << reply.body;
            }
        });
    auto grows = [](std::atomic<unsigned> &count) {
        unsigned before = count;
        for (int i = 0; i < 3000 && count == before; i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return count != before;
    };
    EXPECT_TRUE(grows(greeted));
    for (int round = 0; round < 3; round++) {
        EXPECT_EQ(publish("planets", "hello"), 0);
        EXPECT_TRUE(grows(listed));
        EXPECT_EQ(publish("hello", "hello"), 0);
        EXPECT_TRUE(grows(greeted));
    }
    stop = true;
    for (std::thread &client : clients)
        client.join();
    EXPECT_EQ(failed, 0u);

    // While the store is away, a new one would take its place.
    const std::string away = storeDirectory() + ".away";
    EXPECT_NE(run("quirnpublish",
                  {"--config=node.yaml", "--storeDirectory=" + away, "--querySet=examples", libraryPath("hello")}),
              0);
    EXPECT_NE(access(away.c_str(), F_OK), 0);
}

TEST_F(NodeTest, ManyClientsCanConnectWhileTheNodeIsBusy)
{
    constexpr unsigned count = 900, patienceMs = 900; // a client that is not let in tries again after a second
    std::vector<Owned<ISocket>> clients;
    kill(node, SIGSTOP);
    const AtEnd end([this] { kill(node, SIGCONT); });
    while (clients.size() < count)
        clients.emplace_back(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), patienceMs));
}

TEST_F(NodeTest, OneQueryRunsFromTheCommandLine)
{
    struct
    {
        const char *option, *output;
        int status = 0;
    } cases[] = {
        {"--format=ascii", "[People]\n0,n0\n1,n1\n2,n2\n"},
        {"--xml", "<Dataset name=\"People\">\n <Row><id>0</id><name>n0</name></Row>\n <Row><id>1</id><name>n1</name>"
                  "</Row>\n <Row><id>2</id><name>n2</name></Row>\n</Dataset>\n"},
        {"--csv", "0,n0\n1,n1\n2,n2\n"},
    };
    for (auto &one : cases) {
        std::string output;
        EXPECT_EQ(run("start_query", {"--loadWorkunit=" + libraryPath("people"), one.option}, &output), one.status);
        EXPECT_EQ(output, one.output);
    }
    std::string raw;
    EXPECT_EQ(run("start_query", {"--loadWorkunit=" + libraryPath("people"), "--raw"}, &raw), 0);
    EXPECT_EQ(raw, "\0\0\0\0\2\0\0\0n0\1\0\0\0\2\0\0\0n1\2\0\0\0\2\0\0\0n2"s);

    std::string failure;
    EXPECT_NE(run("start_query",
                  {"--config=node.yaml", "--loadWorkunit=" + copyLibrary("places"), "--storeDirectory=/dev/null"},
                  &failure),
              0);
    EXPECT_NE(failure.find("cannot be reached: Cluster store: /dev/null contains no store"), failure.npos) << failure;
}
