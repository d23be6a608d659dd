// What requests cost the node. However a client writes them, and whatever options it adds, they cost no more than
// others of the same length.

#include "platform/io/socket.h"
#include "tests/endtoend/node.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>

namespace {

class CostsTest : public NodeTest
{
protected:
    CostsTest() { settings = "{defaultForceNumStrands: 2}"; } // so that the options of strands matter

    struct Costs
    {
        double seconds;     // of processor time
        double memory, log; // in bytes
    };

    /// Sends the text, and reads all replies.
    Costs measure(const std::string &text)
    {
        std::ofstream("/proc/" + std::to_string(node) + "/clear_refs") << 5; // the highest use counts from now on
        const Costs before{readClock(), readMemory("VmRSS:"), readLog()};
        std::string replies;
        try {
            Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 60000));
            socket->write(size32_t(text.size()), text.data());
            char bytes[0x10000];
            for (;;)
                replies.append(bytes, socket->read(1, sizeof(bytes), bytes, 60000));
        } catch (ISocketException *e) {
            Owned<ISocketException> closed(e);
        }
        EXPECT_TRUE(replies.starts_with("HTTP/1.")) << text.substr(0, 100) << tail();
        return {readClock() - before.seconds, readMemory("VmHWM:") - before.memory, readLog() - before.log};
    }

private:
    double readClock() const
    {
        clockid_t clock;
        timespec used{};
        clock_getcpuclockid(node, &clock);
        clock_gettime(clock, &used);
        return double(used.tv_sec) + double(used.tv_nsec) / 1e9;
    }
    double readMemory(const char *kind) const
    {
        const std::string status = readFile("/proc/" + std::to_string(node) + "/status");
        return atof(status.c_str() + status.find(kind) + strlen(kind)) * 1024;
    }
    double readLog() const { return double(std::filesystem::file_size(directory + "/node.log")); }
};

struct Request
{
    const char *hasMany;
    std::string before, part, after; // "#" in a part becomes its number

    std::string write(size_t length) const
    {
        std::string text = before;
        for (int i = 0; text.size() + after.size() < length; ++i) {
            const size_t number = part.find('#');
            text += number == part.npos ? part : std::string(part).replace(number, 1, std::to_string(i));
        }
        text += after;
        const size_t head = text.find("\r\n\r\n") + 4;
        if (text.starts_with("POST") && text.rfind("chunked", head) == text.npos)
            text.insert(head - 2, "Content-Length: " + std::to_string(text.size() - head) + "\r\n");
        return text;
    }
};

const std::string end = " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n";

} // namespace

/// Whatever a request can have many of is a row here.
TEST_F(CostsTest, GrowWithTheLengthOfTheRequest)
{
    const std::string get = "GET /examples/hello",
                      post = "POST /examples" + end + "Content-Type: ", xml = post + "text/xml\r\n\r\n",
                      json = post + "application/json\r\n\r\n",
                      form = "POST /examples/hello" + end + "Content-Type: application/x-www-form-urlencoded\r\n\r\n",
                      chunked = post + "text/xml\r\nTransfer-Encoding: chunked\r\n\r\n";
    const std::string some(3000, 'a'), much(50000, 'a');
    const Request cases[] = {
        {"requests on a connection", "", get + " HTTP/1.1\r\nHost: h\r\n\r\n", get + end + "\r\n"},
        {"header fields", get + end, "a#: 1\r\n", "\r\n"},
        {"parameters of a URL", get + "?", "a#=1&", end + "\r\n"},
        {"chunks", chunked + "7\r\n<hello>\r\n", "1\r\na\r\n", "8\r\n</hello>\r\n0\r\n\r\n"},
        {"fields of a form", form, "a#=1&", ""},
        {"escapes of a form", form + "name=", "%41", ""},
        {"elements", xml + "<hello>", "<a#/>", "</hello>"},
        {"elements of one name", xml + "<hello>", "<name/>", "</hello>"},
        {"attributes", xml + "<hello", " a#=''", "/>"},
        {"namespaces", xml + "<hello>", "<a:a xmlns:a='#'/>", "</hello>"},
        {"comments", xml + "<hello>", "<!---->", "</hello>"},
        {"references", xml + "<hello><name>", "&amp;", "</name></hello>"},
        {"rows", xml + "<values><people>", "<Row><id>#</id></Row>", "</people></values>"},
        {"fields of a row", xml + "<values><people><Row>", "<id>#</id>", "</Row></people></values>"},
        {"members of an object", json + R"({"hello":{)", R"("#":1,)", R"("a":1}})"},
        {"values of a list", json + R"({"hello":{"name":[)", "1,", "1]}}"},
        {"escapes", json + R"({"hello":{"name":")", R"(\n)", R"("}})"},
        {"requests of a list", json + R"({"helloRequestArray":{"helloRequest":[)", "{},", "{}]}}"},
        {"requests of an array", xml + "<helloRequestArray>", "<helloRequest/>", "</helloRequestArray>"},
        {"requests with a long attribute", xml + "<helloRequestArray a='" + much + "'>", "<helloRequest/>",
         "</helloRequestArray>"},
        {"requests that fail", xml + "<primesRequestArray uid='" + some + "'>",
         "<primesRequest><limit>x</limit></primesRequest>", "</primesRequestArray>"},
    };
    measure(get + end + "\r\n"); // so that the query is ready
    for (const Request &one : cases) {
        constexpr size_t length = 100000;
        const Costs costs = measure(one.write(length));
        EXPECT_LT(costs.log, 30 * length) << one.hasMany;
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what was freed, and their locks spin
        constexpr size_t part = 5;
        const double secondsOfPart = measure(one.write(length / part)).seconds;
        EXPECT_LT(costs.seconds, std::max(0.1, 2.5 * part * secondsOfPart)) << one.hasMany;
        EXPECT_LT(costs.memory, 300 * length) << one.hasMany;
#endif
    }
}

TEST_F(CostsTest, StayWithEachOption)
{
    const std::string request = "GET /examples/primes?limit=30000";
    double usual = 1;
    for (int i = 0; i < 3; ++i)
        usual = std::min(usual, measure(request + end + "\r\n").seconds);
    std::ifstream page(projectRoot() / "docs/options.md");
    unsigned count = 0;
    for (std::string line; std::getline(page, line);) {
        if (line.find("| query, request |") == line.npos)
            continue;
        const std::string name = line.substr(3, line.find('`', 3) - 3);
        const Costs costs = measure(request + "&@" + name + "=1" + end + "\r\n");
        EXPECT_LT(costs.seconds, std::max(0.1, 10 * usual)) << name;
        EXPECT_LT(costs.log, 10000) << name;
        ++count;
    }
    EXPECT_GT(count, 20u);
}
