/*
 * Runs query activities that call a web server held by the test itself, and checks the rows, the
 * number of requests or the error that come out. Caller and RowCaller say where to call and what
 * to send, call() and act() put them into a graph, and server.answer decides the response from the
 * request. A test has to set server.answer before it runs a graph.
 */
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/framework.h"
#include "tests/kit/webserver.h"
#include "tests/kznserver/ids.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

template <class Base> struct Caller : CVundArgOf<Base>
{
    Caller(IOutputMetaData *meta, const std::string &hosts) : CVundArgOf<Base>(meta), hosts(hosts) {}
    char *getHosts() override { return rtlCopyText(hosts.c_str()); }
    const char *queryService() override { return "s"; }
    unsigned getParallelCalls() override { return 3; }
    void writeRequest(const byte *row, IXmlWriter &out) override
    {
        // An activity without an input has no row to pass. The request then has no id element,
        // which the server of the first test answers with 7.
        if (row)
            out.outputInt(idOf(row), 4, "id");
    }
    const std::string hosts;
};

struct RowCaller : Caller<IHVundSoapCallArg>
{
    using Caller::Caller;
    char *getResponsePath() override { return rtlCopyText("r"); }
};

/// An input at whose end the query is aborted.
class AbortedSource : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    const void *nextRow() override
    {
        // The Owned temporary keeps the exception alive until notifyAbort() returns. The null row
        // after it is a plain end of input, so the error can come only from the abort.
        ctx->notifyAbort(Owned<IException>(makeError(55, "aborted")).get());
        return nullptr;
    }
};

std::string soap(const std::string &content)
{
    return http("200 OK", "text/xml", "<e:Envelope xmlns:e='x'><e:Body>" + content + "</e:Body></e:Envelope>");
}

class WebCalls : public testing::Test
{
protected:
    std::string call(VundActivityKind kind, const std::vector<TestRows> &inputs, const char *path = "/")
    {
        return runActivity(
            kind, [this, path] { return new RowCaller(idMeta(), server.url(path)); }, inputs);
    }
    std::string act(const char *kind, const char *rows)
    {
        TestGraph graph(((rows ? "<Activity id='1' kind='inlinetable'/>" : "") +
                         std::string("<Activity id='2' kind='") + kind + (rows ? "' in='1'/>" : "'/>"))
                            .c_str());
        if (rows)
            graph.rows(1, idLayout, rows);
        graph.helper(2, [this] { return new Caller<IHVundSoapActionArg>(nullptr, server.url("/")); });
        return graph.run();
    }
    WebServer server;
};

TEST_F(WebCalls, GiveTheRowsOfResponses)
{
    server.answer = [](const std::string &body, const HttpHelper &) {
        // Takes the one digit after the four characters of the tag, so the ids of this test must
        // be below 10.
        size_t at = body.find("<id>");
        return soap("<r><id>" + (at == body.npos ? "7" : body.substr(at + 4, 1)) + "</id></r>");
    };
    EXPECT_EQ(call(VAKsoap_rowdataset, {}), "7");
    std::string rows = withoutSecondRun(call(VAKsoap_datasetdataset, {{idLayout, "1; 2 | 3; 4"}}));
    std::sort(rows.begin(), rows.end()); // in the order in which they come
    // Four rows have three separators between them. Sorted by character, their spaces come before
    // the digits and their semicolons after them.
    EXPECT_EQ(rows, "   1234;;;");

    server.answer = [](const std::string &, const HttpHelper &) {
        return http("200 OK", "text/xml", "<r><id>8</id></r>");
    };
    EXPECT_EQ(call(VAKhttp_rowdataset, {}), "8");
    server.answer = [](const std::string &, const HttpHelper &) { return http("404 Not Found", "text/xml", ""); };
    EXPECT_THAT(call(VAKsoap_rowdataset, {}),
                MatchesRegex("ERROR 3220: Call to .*: status 404 \\(in soap_rowdataset 100\\)"));
}

TEST_F(WebCalls, ActOnceForEachRow)
{
    server.answer = [](const std::string &, const HttpHelper &) { return soap(""); };
    EXPECT_EQ(act("soap_rowaction", nullptr), "");
    EXPECT_EQ(server.requests, 2u) << "two runs";
    EXPECT_EQ(act("soap_datasetaction", "1; 2 | 3"), "");
    // The counter goes on from the 2 above: three rows in each of two runs add 6.
    EXPECT_EQ(server.requests, 8u);
    server.answer = [](const std::string &body, const HttpHelper &) {
        return soap(body.find("<id>2") == body.npos ? "" : "<Fault><faultstring>not this</faultstring></Fault>");
    };
    EXPECT_THAT(act("soap_datasetaction", "1; 2; 3"), HasSubstr("failed: not this (in soap_datasetaction 2)"));
}

TEST_F(WebCalls, EndWhenTheQueryIsAborted)
{
    static std::atomic<bool> ended{false}; // the server's thread looks at it after the test
    // Needed when the test is repeated in one process, as the static keeps the true of the last
    // run.
    ended = false;
    server.answer = [](const std::string &, const HttpHelper &) {
        // Holds back the response for as long as the query runs, so the call cannot end by itself
        // and only the abort can end the graph.
        while (!ended)
            sleepMs(5);
        return std::string();
    };
    ElapsedTimer timer;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='3' kind='soap_datasetdataset' in='1'/><Activity id='4' kind='funnel' in='3,2'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.rows(1, idLayout, "1");
    graph.activity(2, [](auto *ctx, auto *factory, auto *probes) { return new AbortedSource(ctx, factory, probes); });
    graph.helper(4, [] { return new CVundArgOf<IHVundFunnelArg>(idMeta()); });
    graph.helper(3, [this] { return new RowCaller(idMeta(), server.url("/")); });
    EXPECT_THAT(graph.run(), StartsWith("ERROR 55: aborted"));
    EXPECT_LT(timer.elapsedMs(), 60000u);
    // Lets the waiting server thread leave its loop, which would go on for ever otherwise.
    ended = true;
}

} // namespace
