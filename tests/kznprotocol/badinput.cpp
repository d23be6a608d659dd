// Damaged requests: each is answered or its connection closed, and the node serves on.

#include "tests/kznprotocol/support.h"

#include <random>
#include <sys/socket.h>
#include <thread>

using namespace std::string_literals;

namespace {

class BadInputTest : public ListenerTest
{
protected:
    /// Sends all and says that nothing follows.
    std::string sendAndHear(const std::string &bytes)
    {
        Owned<ISocket> client(connect());
        try {
            say(*client, bytes);
        } catch (ISocketException *e) { // refused before it was read to its end
            Owned<ISocketException> caught(e);
        }
        ::shutdown(client->queryHandle(), SHUT_WR);
        return hearAll(*client);
    }
    void expectHealthy()
    {
        std::string answer = ask("GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\n\r\n");
        EXPECT_NE(answer.find("{\"x\": 1}"), std::string::npos) << answer;
        EXPECT_EQ(sink->active, 0u);
    }
    const std::vector<std::string> seeds{
        block("<foo uid='1' format='raw'><x>1</x><_trace><traceparent>00-1-2</traceparent></_trace></foo>"),
        block("<foo _stripWhitespaceFromStoredDataset='1'><x> 1</x></foo>"),
        block("<control:lock/>") + block("<control:state a='1'/>"),
        post(
            "/any", "text/xml",
            "<soap:Envelope xmlns:soap='n'><soap:Header><a/></soap:Header><soap:Body><m:fooRequest xmlns:m='u'><x>1</x>"
            "</m:fooRequest></soap:Body></soap:Envelope>"),
        post("/any", "text/xml", "<fooRequestArray><fooRequest><x>1</x></fooRequest><fooRequest/></fooRequestArray>"),
        post("/any", "application/json", "{\"fooRequest\": {\"x\": [1, {\"@a\": null}], \"#value\": \"\\u00e9\"}}"),
        post("/any/foo/input(in)/json/result(Out.row)", "application/json", "{\"x\": 5}"),
        post("/any/foo/json", "application/x-www-form-urlencoded", "x=%31&@uid=a&.trim=0"),
        "GET /any/foo/xml/result(Out)/tag(t)?x=1&@log=1 HTTP/1.1\r\nHost: h\r\nConnection: keep-alive\r\n\r\n"};
};

TEST_F(BadInputTest, CutOffAnywhere)
{
    serve();
    for (const std::string &seed : seeds)
        for (size_t length = 0; length < seed.size(); length += 1 + length / 40)
            sendAndHear(seed.substr(0, length));
    expectHealthy();
}

TEST_F(BadInputTest, MutatedRequests)
{
    serve({{"@maxBlockSize", "100000"}});
    static constexpr char interesting[] = "<>&;:/{}[]\"'=()%\\\0\xFF@_ \r\n";
    std::vector<std::thread> clients;
    for (unsigned thread = 0; thread < 4; thread++)
        clients.emplace_back([this, thread] {
            std::mt19937 random(thread);
            for (int round = 0; round < 1000; round++) {
                std::string text = seeds[random() % seeds.size()];
                for (unsigned changes = 1 + random() % 4; changes; changes--) {
                    size_t at = random() % text.size();
                    switch (random() % 4) {
                    case 0:
                        text[at] = char(random());
                        break;
                    case 1:
                        text[at] = interesting[random() % (sizeof(interesting) - 1)];
                        break;
                    case 2:
                        text.erase(at, random() % 8);
                        break;
                    default:
                        text.insert(at, text.substr(random() % text.size(), random() % 30));
                    }
                    if (text.empty())
                        text = " ";
                }
                sendAndHear(text);
            }
        });
    for (auto &client : clients)
        client.join();
    expectHealthy();
}

TEST_F(BadInputTest, LengthsAndDepthsThatLie)
{
    serve({{"@maxBlockSize", "1000000"}});
    std::string nested;
    for (int i = 0; i < 50000; i++)
        nested += "<a>";
    struct
    {
        std::string request, says;
    } cases[] = {
        {"\x7F\xFF\xFF\xFF<foo/>", "Bad request"},
        {"\x80\0\0\0"s, "Bad request"},
        {block("<foo>" + nested), "Exception"},
        {block("<foo>" + std::string(900000, ' ') + "<"), "Exception"},
        {block("<!DOCTYPE a [<!ENTITY b 'c'>]><foo>&b;</foo>"), "Exception"},
        {"POST / HTTP/1.1\r\nHost: h\r\nContent-Length: 99999999999\r\n\r\n", "413"},
        {"POST / HTTP/1.1\r\nHost: h\r\nContent-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n", "400"},
        {post("/any", "application/json", "{\"foo\": " + std::string(100000, '[')), "Exception"},
    };
    for (auto &c : cases) {
        std::string answer = sendAndHear(c.request);
        EXPECT_NE(answer.find(c.says), std::string::npos) << c.request.substr(0, 80) << "\n" << answer.substr(0, 300);
    }
    expectHealthy();
}

} // namespace
