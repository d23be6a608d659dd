#include "platform/web/webcalls.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/activities/call.h"
#include "platform/web/hostblacklist.h"
#include "platform/web/httpclient.h"
#include "tests/kit/webserver.h"
#include "tests/streams/support.h"

#include <filesystem>
#include <fstream>

using quirnmem::OwnedRow;

namespace {

int countThreads(const std::string &name)
{
    int count = 0;
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string found;
        std::getline(std::ifstream(thread.path() / "comm"), found);
        count += found == name;
    }
    return count;
}

class WebCallTest : public HelperTest
{
protected:
    struct Helper : CVundArgOf<IHVundSoapCallArg>
    {
        using CVundArgOf::CVundArgOf;
        char *getHosts() override { return rtlCopyText(hosts.c_str()); }
        const char *queryService() override { return "double"; }
        const char *queryNamespace() override { return "urn:d"; }
        unsigned getCallFlags() override { return flags; }
        unsigned getParallelCalls() override { return parallel; }
        unsigned getRetries() override { return 2; }
        char *getResponsePath() override { return rtlCopyText(path.c_str()); }
        void writeRequest(const byte *row, IXmlWriter &out) override
        {
            if (row)
                out.outputInt(numberOf(row), 4, "value");
        }
        size32_t transformOnFail(ARowBuilder &out, const void *, IException *) override
        {
            int none = -1;
            memcpy(out.ensureCapacity(4, ""), &none, 4);
            return 4;
        }
        std::string hosts, path = "doubled/Row";
        unsigned flags = 0, parallel = 3;
    };
    struct Provider : CInterfaceOf<IWSCRowProvider>
    {
        IHVundSoapActionArg *queryActionHelper() override { return helper; }
        IHVundSoapCallArg *queryCallHelper() override { return helper; }
        const void *getNextRow() override
        {
            std::lock_guard<std::mutex> block(lock);
            return left ? test->numberRow(left--) : nullptr;
        }
        void releaseRow(const void *row) override { quirnmem::releaseRow(row); }
        bool useBlacklister() override { return blacklists; }
        unsigned getBLConnectTimeout() override { return 1000; }
        unsigned getBLRetries() override { return 10; }
        unsigned getBLDelay() override { return 60000; }
        const char *getBLerror() override { return "connection failed"; }
        unsigned queryActivityId() const override { return 1; }
        bool mayReplace(const IException &) override { return true; }
        Helper *helper;
        WebCallTest *test;
        int left = 0;
        bool blacklists = true;
        std::mutex lock;
    };
    WebCallTest()
    {
        provider.helper = &helper;
        provider.test = this;
    }
    Owned<IWSCHelper> start(bool isSoap, WSCMode mode)
    {
        IEngineRowAllocator *allocator = &allocatorOf(numbers.get());
        auto create = isSoap ? createSoapCallHelper : createHttpCallHelper;
        Owned<IWSCHelper> calls(create(&provider, allocator, "token", mode, nullptr, logger, nullptr));
        calls->start();
        return calls;
    }
    static long sum(IWSCHelper &calls)
    {
        long total = 0;
        while (const void *row = calls.nextRow())
            total += numberOf(OwnedRow(row).get());
        return total;
    }
    Helper helper{numbers.get()};
    Provider provider;
    WebServer server;
};

TEST_F(WebCallTest, OneSoapCallForEachRow)
{
    server.answer = [](const std::string &body, const HttpHelper &request) {
        EXPECT_EQ(request.queryHeaders().get("Authorization") ? std::string(request.queryHeaders().get("Authorization"))
                                                              : "",
                  "Basic dXNlcjpzZWNyZXQ="); // the URL's own; a token goes over TLS alone
        int value = 0;
        EXPECT_EQ(sscanf(body.c_str(),
                         "<soap:Envelope xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\"><soap:Body><double "
                         "xmlns=\"urn:d\"><value>%d</value></double></soap:Body></soap:Envelope>",
                         &value),
                  1)
            << body;
        return http("200 OK", "text/xml",
                    "<s:Envelope xmlns:s='x'><s:Body><doubled><Row><value>" + std::to_string(2 * value) +
                        "</value></Row><Row/></doubled></s:Body></s:Envelope>");
    };
    helper.hosts = server.url("/x?p=1");
    provider.left = 20;
    Owned<IWSCHelper> calls = start(true, SCdataset);
    EXPECT_EQ(sum(*calls), 420);
    EXPECT_EQ(server.requests, 20u);
    EXPECT_EQ(logger.queryStats().get(StNumSoapcallConnectFailures), 0u);
    EXPECT_NE(logger.queryStats().get(StTimeSoapcall), 0u);
}

TEST_F(WebCallTest, JsonOverGetWithABadHostInFront)
{
    server.answer = [](const std::string &target, const HttpHelper &request) {
        EXPECT_EQ(request.queryMethod(), HttpMethod::GET);
        EXPECT_EQ(target, "/y?q=1");
        return http("200 OK", "application/json", "{\"r\": [{\"value\": 5}, {\"value\": 6}]}");
    };
    helper.hosts = "http://127.0.0.1:1/|" + server.url("/y?q=1");
    helper.path = "/r";
    helper.flags = SCFget;
    EXPECT_EQ(sum(*start(false, SCrow)), 11);
    EXPECT_EQ(logger.queryStats().get(StNumSoapcallConnectFailures), 1u);
    EXPECT_EQ(sum(*start(false, SCrow)), 11); // the bad one is left out now
    EXPECT_EQ(logger.queryStats().get(StNumSoapcallConnectFailures), 1u);
    helper.hosts = "http://127.0.0.1:1/a?secret=2";
    EXPECT_EQ(errorOf([&] { sum(*start(false, SCrow)); }),
              "3220: Call to http://127.0.0.1:1/a failed: connection failed");
}

TEST_F(WebCallTest, FaultsAndStatus)
{
    std::string reply;
    server.answer = [&](const std::string &, const HttpHelper &) { return reply; };
    helper.hosts = server.url("/z");
    std::string shown = server.url("/z");
    shown.erase(7, 12);
    reply = http("500 Internal Server Error", "text/xml",
                 "<s:Envelope xmlns:s='x'><s:Body><s:Fault><faultstring>no such "
                 "thing</faultstring></s:Fault></s:Body></s:Envelope>");
    EXPECT_EQ(errorOf([&] { sum(*start(true, SCrow)); }), "3220: Call to " + shown + " failed: no such thing");
    EXPECT_EQ(server.requests, 1u);
    reply = http("503 Busy", "text/plain", "later");
    EXPECT_EQ(errorOf([&] { sum(*start(true, SCrow)); }), "3220: Call to " + shown + " failed: status 503");
    EXPECT_EQ(server.requests, 3u);
    EXPECT_NE(logger.takeLines().find("status 503"), std::string::npos);
    reply = http("502 Bad Gateway", "text/html", "<html>Fault<br>");
    EXPECT_EQ(errorOf([&] { sum(*start(true, SCrow)); }), "3220: Call to " + shown + " failed: status 502");
    helper.flags = SCFonfail;
    EXPECT_EQ(sum(*start(true, SCrow)), -1);
    reply = http("200 OK", "text/xml", "<s:Envelope xmlns:s='x'><s:Body><doubled><Row><value>5</value></Row><Row><va");
    EXPECT_EQ(sum(*start(true, SCrow)), -1) << "and no rows of the damaged response";
}

TEST_F(WebCallTest, TakesNothingButSoapForSoap)
{
    std::string reply;
    server.answer = [&](const std::string &, const HttpHelper &) { return http("200 OK", "text/xml", reply); };
    helper.hosts = server.url("/z");
    std::string shown = server.url("/z");
    shown.erase(7, 12);
    const std::string failure = "3220: Call to " + shown + " failed: the response is not a SOAP message";
    for (const char *text : {"<error>internal</error>", "<html><body>Log in</body></html>", "", "busy",
                             "<s:Envelope xmlns:s='x'><s:Header/></s:Envelope>"}) {
        reply = text;
        EXPECT_EQ(errorOf([&] { sum(*start(true, SCrow)); }), failure) << text;
    }
    reply = "<s:Envelope xmlns:s='x'><s:Header/><s:Body/></s:Envelope>";
    EXPECT_EQ(sum(*start(true, SCrow)), 0);
}

TEST_F(WebCallTest, HasNoMoreThreadsThanRows)
{
    helper.parallel = 1000000;
    std::atomic<int> threads{0};
    server.answer = [&](const std::string &, const HttpHelper &) {
        threads = std::max(threads.load(), countThreads("WebCall"));
        return http("200 OK", "text/xml", "<s:Envelope xmlns:s='x'><s:Body/></s:Envelope>");
    };
    helper.hosts = server.url("/");
    provider.left = 2;
    awaitNextMoment(); // the thread that this needs would first have the name of the one that starts it
    sum(*start(true, SCdataset));
    EXPECT_LE(threads, 3) << "one more waits for a further row";
}

TEST(HostBlacklist, CountsOnceForAllWhoMeetADeadHostTogether)
{
    HostBlacklist hosts;
    constexpr unsigned maxTimes = 2, delayMs = 500; // longer than the pauses of a busy machine
    for (unsigned time = 0; time < maxTimes; ++time) {
        for (int caller = 0; caller < 10; ++caller)
            hosts.noteFailure("dead:80", delayMs, maxTimes);
        EXPECT_TRUE(hosts.isOut("dead:80")) << time;
        sleepMs(delayMs + 5);
    }
    hosts.noteFailure("dead:80", delayMs, maxTimes);
    EXPECT_FALSE(hosts.isOut("dead:80")) << "from then on it is tried each time";
}

// A server that is slow on a connection that it has answered before, and well otherwise.
TEST(WebClient, KnowsThatAKeptConnectionWasMade)
{
    Owned<IListenSocket> listener(createListenSocket(0, 10));
    std::thread serving([&] {
        Owned<ISocket> client(listener->accept());
        char bytes[4096];
        client->read(1, sizeof(bytes), bytes, 5000);
        const std::string kept = "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx";
        client->write(size32_t(kept.size()), kept.data());
        client->read(1, sizeof(bytes), bytes, 5000);
        sleepMs(400);
    });
    HttpClient client;
    WebRequest request;
    request.url = "http://127.0.0.1:" + std::to_string(listener->queryPort()) + "/";
    request.isGet = true;
    request.totalMs = 5000;
    auto call = [&] {
        return client.call(
            request, [](size_t, const char *) {}, [] {});
    };
    EXPECT_EQ(call().status, 200u);
    request.totalMs = 200;
    const WebResponse late = call();
    EXPECT_EQ(late.status, 0u);
    EXPECT_TRUE(late.couldConnect) << late.failure;
    serving.join();
    listener->close();
    EXPECT_FALSE(call().couldConnect);
}

TEST_F(WebCallTest, AbortDoesNotWaitForTheServer)
{
    static std::atomic<bool> ended{false}; // the server lives longer than this test
    server.answer = [&](const std::string &, const HttpHelper &) {
        while (!ended)
            sleepMs(5);
        return std::string("x");
    };
    helper.hosts = server.url("/");
    provider.left = 10;
    Owned<IWSCHelper> calls = start(true, SCdataset);
    while (!server.requests)
        sleepMs(1);
    ElapsedTimer timer;
    calls->abort();
    EXPECT_LT(timer.elapsedMs(), 3000u);
    ended = true;
}

} // namespace
