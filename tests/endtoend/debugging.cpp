// Sessions of the query debugger.

#include "platform/io/socket.h"
#include "tests/endtoend/debugclient.h"

using namespace std::string_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Debugging : public NodeTest
{
protected:
    // A future of std::async blocks in its destructor until its thread is done. As a local
    // variable it would do so at the end of the test body, with the run still held; as a member it
    // lives on through TearDown.
    std::future<std::string> atTheEnd; // of a run that the test leaves to the node
};

TEST_F(Debugging, ShowsAndChangesTheRowsOfARun)
{
    DebugClient client(port);
    std::future<std::string> reply = client.start("planets");
    EXPECT_THAT(client.waitForStop(), AllOf(HasSubstr("state=\"ready\""), HasSubstr("queryName=\"planets\"")));
    EXPECT_THAT(client.ask("<control:activeQueries/>"), HasSubstr("<Query id='planets' uid='d1' debug='1'/>"));
    EXPECT_THAT(client.command("addBreakpoint edgeId='2_0' field='name' value='Earth' action='skip'"),
                HasSubstr("idx=\"0\""));
    // This breakpoint gets idx 1, after the 0 above. The first has the action skip, so the run
    // passes Earth and stops here, on edge 3_0.
    client.command("addBreakpoint edgeId='3_0' field='moons' condition='greater' value='50'");
    EXPECT_THAT(client.runUntilStop(), AllOf(HasSubstr("state=\"edge\""), HasSubstr("edgeId=\"3_0\"")));

    // A skipped row is still shown among the last rows of its edge, marked as skipped.
    EXPECT_THAT(client.command("edge edgeId='2_0' numRows='3'"),
                AllOf(HasSubstr("skip=\"true\""), HasSubstr("<name>Earth</name>"), HasSubstr("<name>Jupiter</name>")));
    EXPECT_THAT(client.command("search field='name' value='mars' ignoreCase='1'"),
                AllOf(HasSubstr("edgeId=\"2_0\""), HasSubstr("edgeId=\"3_0\"")));
    EXPECT_THAT(client.command("counts"),
                AllOf(HasSubstr("edgeId=\"2_0\" count=\"4\""), HasSubstr("edgeId=\"3_0\" count=\"4\"")));
    EXPECT_THAT(client.command("graph"), AllOf(HasSubstr("label=\"filter\""), HasSubstr("value=\"4\"")));

    // With this breakpoint left in place, the run could stop again and the wait for the reply
    // would not end. The one with idx 0 stays, so Earth is missing from the answer.
    client.command("removeBreakpoint idx='1'");
    client.command("run");
    EXPECT_THAT(reply.get(), AllOf(HasSubstr("Saturn"), Not(HasSubstr("Earth"))));
    client.waitForEndOfSession();
}

TEST_F(Debugging, ReachesGraphsOnAgents)
{
    DebugClient client(port);
    std::future<std::string> reply = client.start("spread");
    client.waitForStop();
    client.command("addBreakpoint edgeId='6_0' field='n' value='5' action='skip'");
    client.command("addBreakpoint edgeId='7_0' field='n' value='7'");
    // The breakpoint names edge 7_0, but the stop is reported with #1 added: that is the edge in
    // the graph on an agent. Later commands use the longer name to reach its rows.
    EXPECT_THAT(client.runUntilStop(), HasSubstr("edgeId=\"7_0#1\""));
    EXPECT_THAT(client.command("edge edgeId='6_0#1'"), AllOf(HasSubstr("<n>5</n>"), HasSubstr("skip=\"true\"")));
    EXPECT_THAT(client.command("search value='3'"), HasSubstr("6_0#1"));
    // The second answer has to repeat the 6 of the first, neither losing what the agent told nor
    // adding it again.
    for (int i = 0; i < 2; ++i) // the agent tells its counts once
        EXPECT_THAT(client.command("counts"), HasSubstr("edgeId=\"6_0\" count=\"6\""));
    EXPECT_THAT(client.command("graph"),
                AllOf(HasSubstr("label=\"remotegraph\""), HasSubstr("source=\"6#1\" target=\"7#1\"")));
    EXPECT_THAT(client.runUntilStop("until='edge'"), HasSubstr("#1"));
    client.command("removeBreakpoint");
    client.command("run");
    // The row 5 was skipped before the first stop, so it stays out of the answer although the
    // breakpoints are gone by now.
    EXPECT_THAT(reply.get(), AllOf(HasSubstr("<n>3</n>"), HasSubstr("<n>9</n>"), Not(HasSubstr("<n>5</n>"))));
    client.waitForEndOfSession();
}

/// A port has threads for 30 queries, and 5 more.
TEST_F(Debugging, LeavesRoomForOthers)
{
    std::vector<std::unique_ptr<DebugClient>> clients;
    std::vector<std::future<std::string>> replies;
    for (int i = 0; i < 40; ++i) {
        // The dot ends the number, so that no uid is the beginning of another: held1 would also
        // begin held10.
        clients.push_back(std::make_unique<DebugClient>(port, "127.0.0.1", "held" + std::to_string(i) + "."));
        replies.push_back(clients.back()->start("planets"));
        ASSERT_THAT(clients.back()->waitForStop(), HasSubstr("state=\"ready\""));
    }
    // All 40 runs are still held here, more than the 35 threads. This plain query goes to the
    // client's own port, while the runs were started on the one 10 above.
    EXPECT_THAT(clients[0]->ask("<planets/>"), HasSubstr("Earth"));
    for (size_t i = 0; i < clients.size(); ++i) {
        clients[i]->command("run");
        EXPECT_THAT(replies[i].get(), HasSubstr("Earth"));
    }
    EXPECT_EQ(clients[0]->ask("<control:activeQueries/>").find("held"), std::string::npos);
}

/// However a held run ends, nothing of it stays.
TEST_F(Debugging, EndsWithItsRun)
{
    DebugClient client(port);
    for (const char *query : {"planets", "spread"}) {
        // The suffix s makes this a comparison of texts; two plain literals would be compared by
        // address.
        const std::string edge = query == "spread"s ? "6_0" : "2_0";
        auto hold = [&] {
            client.waitForStop();
            client.command("addBreakpoint edgeId='" + edge + "'");
            EXPECT_THAT(client.runUntilStop(), HasSubstr(edge));
        };
        std::future<std::string> reply = client.start(query);
        hold();
        client.command("quit");
        EXPECT_THAT(reply.get(), HasSubstr("Query was ended by its debugger"));
        client.waitForEndOfSession();

        // The client leaves
        const std::string body = client.request(query);
        // A bare socket, because the client must be able to leave in the middle: the request is
        // written and its reply is never read.
        Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port + 10), 5000));
        const std::string request = "POST /examples HTTP/1.1\r\nHost: h\r\nContent-Type: text/xml\r\nContent-Length: " +
                                    std::to_string(body.size()) + "\r\n\r\n" + body;
        socket->write(size32_t(request.size()), request.data());
        hold();
        // The connection is given up while the run is held at its breakpoint. No run or quit
        // follows, so the session has to end because of this alone.
        socket.clear();
        client.waitForEndOfSession();
    }
    // The node ends with a run that is held
    atTheEnd = client.start("spread");
    client.waitForStop();
    client.command("addBreakpoint edgeId='6_0'");
    client.runUntilStop();
}
