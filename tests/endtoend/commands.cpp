// Commands exist on the operators' port alone, whatever is sent to that of the clients. The node has the configuration
// that we ship.

#include "platform/io/socket.h"
#include "tests/endtoend/node.h"
#include "tests/kit/file.h"
#include "tests/kit/port.h"

#include <chrono>
#include <csignal>
#include <random>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>

using namespace std::string_literals;

namespace {

/// A command, or a query that carries one, written in a way that somebody may misread.
class AlteredRequests
{
public:
    std::string next()
    {
        const std::string body = pick({
            "<control:alive/>"s,
            "<Control:Alive lock='0'/>"s,
            "{\"control:alive\": {}}"s,
            "<Envelope><Body><control:alive/></Body></Envelope>"s,
            "<hello><control:alive/></hello>"s,
            "<hello/>\r\n" + hidden,
            "0\r\n\r\n" + hidden,
            "\0\0\0\x10<control:alive/>"s,
            ""s,
        });
        std::string request = pick({"POST "s, "GET "s, "HEAD "s});
        request += pick({
            "/"s,
            "/control/alive"s,
            "/examples/hello"s,
            "/examples"s,
            "/any"s,
            "http://a?/examples/hello"s,
            "http://a/control/alive"s,
            "/examples/hello/../../control/alive"s,
            "//control/alive"s,
            "/control%2Falive"s,
            "/control/alive#/../../examples/hello"s,
            "/examples/hello?name=\r\n" + hidden,
        });
        request += pick({" HTTP/1.1\r\n"s, " HTTP/1.0\r\n"s, " HTTP/1.1\n"s});
        if (random() % 2)
            request += pick({
                "Content-Type: text/xml\r\n"s,
                "Content-Type: application/json\r\n"s,
                "Connection: keep-alive\r\n"s,
                "X-Forwarded-For: 127.0.0.1\r\n"s,
                "X-Original-URL: /control/alive\r\n"s,
                "X-A: 1\n"s + hidden,
                "Transfer-Encoding : chunked\r\n"s,
                "Content-Length: 0\r\n"s,
            });
        request += pick({"Host: a\r\n"s, "Host: a?\r\n"s, "Host: a\r\nHost: b\r\n"s, ""s});
        request += frame(body);
        request += pick({""s, hidden, "\0\0\0\x10<control:alive/>"s});
        if (random() % 2) {
            const size_t at = random() % request.size(), length = random() % 2;
            request.replace(at, length, random() % 3, "\r\n\0\t ?#/:;%0"[random() % 12]);
        }
        return request;
    }

private:
    /// Every other time the first, which is as it should be.
    std::string pick(const std::vector<std::string> &from) { return from[random() % 2 ? 0 : random() % from.size()]; }
    std::string frame(const std::string &body)
    {
        const std::string length = std::to_string(body.size());
        std::ostringstream size;
        size << std::hex << body.size();
        return pick({
            "Content-Length: " + length + "\r\n\r\n" + body,
            "Content-Length: 0\r\nContent-Length: " + length + "\r\n\r\n" + body,
            "Content-Length: " + std::to_string(body.size() / 2) + "\r\n\r\n" + body,
            "Transfer-Encoding: chunked\r\n\r\n" + size.str() + "\r\n" + body + "\r\n0\r\n\r\n",
            "Transfer-Encoding: chunked\r\n\r\n" + size.str() + "\n" + body + "\r\n0\r\n\r\n",
            "Transfer-Encoding: chunked\r\n\r\n" + size.str() + ";a\n" + body + "\n0\n\n",
            "Transfer-Encoding: chunked\r\nContent-Length: " + length + "\r\n\r\n0\r\n\r\n" + body,
        });
    }

    // Behind another request, or within one
    const std::string hidden = "GET /control/alive HTTP/1.1\r\nHost: a\r\n\r\n";
    std::mt19937 random{1};
};

class CommandsTest : public testing::Test
{
protected:
    void SetUp() override
    {
        node = startProgram(place.path, "quirnserve", {"--port=" + std::to_string(clients), builtLibrary("hello")},
                            "node.log");
        for (int i = 0; i < 6000 && log().find("Serving the queries") == std::string::npos; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    void TearDown() override
    {
        int status = -1;
        kill(node, SIGTERM);
        waitpid(node, &status, 0);
        EXPECT_EQ(status, 0) << log();
    }
    std::string log() const { return readFile(place.path + "/node.log"); }
    void send(uint16_t port, const std::string &request) const
    {
        Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 5000));
        char bytes[4096];
        try {
            socket->write(size32_t(request.size()), request.data());
            ::shutdown(socket->queryHandle(), SHUT_WR);
            for (;;)
                socket->read(1, sizeof(bytes), bytes, 10000);
        } catch (ISocketException *e) { // the end
            Owned<ISocketException> failure(e);
            EXPECT_NE(e->errorCode(), SocketTimeout) << request;
        }
    }
    /// Commands that the node has run for those who sent them there.
    unsigned countObeyed(uint16_t port) const
    {
        const std::string lines = log(), place = ":" + std::to_string(port) + "{";
        unsigned count = 0;
        for (size_t at = 0; (at = lines.find("doControlMessage - ", at)) != lines.npos; ++at) {
            const size_t line = lines.rfind('\n', at) + 1;
            count += lines.substr(line, at - line).find(place) != std::string::npos;
        }
        return count;
    }

    const TestDirectory place;
    const uint16_t clients = reservePort(), operators = uint16_t(clients + 10);
    int node = 0;
};

TEST_F(CommandsTest, AreNotObeyedWhereClientsAreServed)
{
    AlteredRequests requests, same;
    for (int i = 0; i < 1000; ++i)
        send(clients, requests.next());
    EXPECT_EQ(countObeyed(clients), 0u) << log();
    EXPECT_EQ(HttpClient(clients - 10).get("control/closedown").status, 403); // goes to the clients' port
    EXPECT_EQ(HttpClient(clients).get("examples/hello?@debug=1").status, 403);
    EXPECT_EQ(HttpClient(clients).get("examples/hello").status, 200);

    for (int i = 0; i < 300; ++i)
        send(operators, same.next());
    EXPECT_GT(countObeyed(operators), 10u); // they do carry commands
}

} // namespace
