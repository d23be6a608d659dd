// Sessions of the query debugger, as its clients have them.

#include "platform/io/socket.h"
#include "tests/endtoend/node.h"

#include <chrono>
#include <future>
#include <gmock/gmock.h>
#include <thread>

using namespace std::string_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class DebuggerSession : public NodeTest
{
protected:
    void SetUp() override
    {
        NodeTest::SetUp();
        client = std::make_unique<HttpClient>(port);
    }
    std::string ask(const std::string &body) { return client->post("examples", "text/xml", body).body; }
    /// For example "run until='edge'".
    std::string command(const std::string &text) { return ask("<debug:" + text + " uid='d1'/>"); }

    std::future<std::string> start(const std::string &query)
    {
        return std::async(std::launch::async, [this, query] {
            return HttpClient(port).post("examples", "text/xml", "<" + query + " debug='1' uid='d1'/>").body;
        });
    }
    std::string waitForStop()
    {
        std::string status;
        for (int i = 0; i < 2000; ++i) {
            status = command("status");
            if (status.find("running=\"false\"") != status.npos)
                return status;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return "never stopped: " + status;
    }
    std::string runUntilStop(const std::string &how)
    {
        command("run " + how);
        return waitForStop();
    }
    void waitForEndOfSession()
    {
        for (int i = 0; i < 2000 && ask("<control:activeQueries/>").find("d1") != std::string::npos; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_THAT(ask("<control:activeQueries/>"), Not(HasSubstr("d1")));
        EXPECT_THAT(command("status"), HasSubstr("No active query matching context d1 found"));
    }

    std::unique_ptr<HttpClient> client;
    std::future<std::string> atTheEnd; // of a run that the test leaves to the node
};

TEST_F(DebuggerSession, ShowsAndChangesTheRowsOfARun)
{
    std::future<std::string> reply = start("planets");
    EXPECT_THAT(waitForStop(), AllOf(HasSubstr("state=\"ready\""), HasSubstr("queryName=\"planets\"")));
    EXPECT_THAT(ask("<control:activeQueries/>"), HasSubstr("<Query id='planets' uid='d1' debug='1'/>"));
    EXPECT_THAT(command("addBreakpoint edgeId='2_0' field='name' value='Earth' action='skip'"), HasSubstr("idx=\"0\""));
    command("addBreakpoint edgeId='3_0' field='moons' condition='greater' value='50'");
    EXPECT_THAT(runUntilStop(""), AllOf(HasSubstr("state=\"edge\""), HasSubstr("edgeId=\"3_0\"")));

    EXPECT_THAT(command("edge edgeId='2_0' numRows='3'"),
                AllOf(HasSubstr("skip=\"true\""), HasSubstr("<name>Earth</name>"), HasSubstr("<name>Jupiter</name>")));
    EXPECT_THAT(command("search field='name' value='mars' ignoreCase='1'"),
                AllOf(HasSubstr("edgeId=\"2_0\""), HasSubstr("edgeId=\"3_0\"")));
    EXPECT_THAT(command("counts"),
                AllOf(HasSubstr("edgeId=\"2_0\" count=\"4\""), HasSubstr("edgeId=\"3_0\" count=\"4\"")));
    EXPECT_THAT(command("graph"), AllOf(HasSubstr("label=\"filter\""), HasSubstr("value=\"4\"")));

    command("removeBreakpoint idx='1'");
    command("run");
    EXPECT_THAT(reply.get(), AllOf(HasSubstr("Saturn"), Not(HasSubstr("Earth"))));
    waitForEndOfSession();
}

TEST_F(DebuggerSession, ReachesGraphsOnAgents)
{
    std::future<std::string> reply = start("spread");
    waitForStop();
    command("addBreakpoint edgeId='6_0' field='n' value='5' action='skip'");
    command("addBreakpoint edgeId='7_0' field='n' value='7'");
    const std::string stop = runUntilStop("");
    EXPECT_THAT(stop, HasSubstr("edgeId=\"7_0#1\""));
    EXPECT_THAT(command("edge edgeId='6_0#1'"), AllOf(HasSubstr("<n>5</n>"), HasSubstr("skip=\"true\"")));
    EXPECT_THAT(command("search value='3'"), HasSubstr("6_0#1"));
    for (int i = 0; i < 2; ++i) // the agent tells its counts once
        EXPECT_THAT(command("counts"), HasSubstr("edgeId=\"6_0\" count=\"6\""));
    EXPECT_THAT(command("graph"),
                AllOf(HasSubstr("label=\"remotegraph\""), HasSubstr("source=\"6#1\" target=\"7#1\"")));
    EXPECT_THAT(runUntilStop("until='edge'"), HasSubstr("#1"));
    command("removeBreakpoint");
    command("run");
    EXPECT_THAT(reply.get(), AllOf(HasSubstr("<n>3</n>"), HasSubstr("<n>9</n>"), Not(HasSubstr("<n>5</n>"))));
    waitForEndOfSession();
}

/// However a held run ends, nothing of it stays.
TEST_F(DebuggerSession, EndsWithItsRun)
{
    for (const char *query : {"planets", "spread"}) {
        const std::string edge = query == "spread"s ? "6_0" : "2_0";
        auto hold = [&] {
            waitForStop();
            command("addBreakpoint edgeId='" + edge + "'");
            EXPECT_THAT(runUntilStop(""), HasSubstr(edge));
        };
        std::future<std::string> reply = start(query);
        hold();
        command("quit");
        EXPECT_THAT(reply.get(), HasSubstr("Query was ended by its debugger"));
        waitForEndOfSession();

        // The client leaves
        const std::string body = "<"s + query + " debug='1' uid='d1'/>";
        Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 5000));
        const std::string request =
            "POST /examples HTTP/1.1\r\nContent-Type: text/xml\r\nContent-Length: " + std::to_string(body.size()) +
            "\r\n\r\n" + body;
        socket->write(size32_t(request.size()), request.data());
        hold();
        socket.clear();
        waitForEndOfSession();
    }
    // The node ends with a run that is held
    atTheEnd = start("spread");
    waitForStop();
    command("addBreakpoint edgeId='6_0'");
    runUntilStop("");
}
