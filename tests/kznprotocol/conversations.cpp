// What clients send and what they get, byte for byte.

#include "kzn/kzn/process.h"
#include "platform/observe/health.h"
#include "platform/threads/parallel.h"
#include "platform/tree/xml.h"
#include "platform/web/safesocket.h"
#include "tests/kit/scarcity.h"
#include "tests/kit/soon.h"
#include "tests/kznprotocol/support.h"

#include <random>
#include <sys/socket.h>
#include <thread>

using namespace std::string_literals;

namespace {

const std::string xmlType = "text/xml; charset=utf-8", jsonType = "application/json", end = "\0\0\0\0"s;
const std::string result = "<Dataset name=\"Out\">\n <Row><x>1</x></Row>\n</Dataset>\n";
const std::string xmlReply = "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\" sequence=\"0\"><Results><Result>" +
                             result + "</Result></Results></fooResponse>";
const std::string jsonReply = "{\"fooResponse\":  {\"sequence\": 0,\"Results\":  {\"Out\": {\"Row\": [{\"x\": 1}]}}}}";

std::string error(int code, const std::string &message)
{
    return "<Exception><Source>Quirn</Source><Code>" + std::to_string(code) + "</Code><Message>" + message +
           "</Message></Exception>";
}
std::string special(const std::string &contents)
{
    uint32_t length = __builtin_bswap32(uint32_t(contents.size()) | 0x80000000);
    return std::string(reinterpret_cast<char *>(&length), 4) + contents;
}
std::string httpGet(const std::string &target) { return "GET " + target + " HTTP/1.1\r\nHost: h\r\n\r\n"; }
std::string soap(const std::string &body)
{
    return "<soap:Envelope xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\"><soap:Body>" + body +
           "</soap:Body></soap:Envelope>";
}

TEST_F(ListenerTest, NativeConversations)
{
    serve();
    std::string section = "<SummaryStats>\n COMPLETE: foo u1 complete in ";
    const std::string alone =
        error(1409, "Envelopes and arrays of requests need HTTP. Without it, send each request by itself");
    struct
    {
        std::string request, reply;
    } cases[] = {
        {block("<foo><x>1</x></foo>"), block(result) + end},
        {block("<foo format=\"bxml\"><x>1</x></foo>"), special("R\0\0\0\0Out\0"s + result) + end},
        {block("<foo format=\"RAW\"><x>1</x></foo>"), special("R\0\0\0\0Out\0\1\0\0\0"s) + end},
        {block("<foo format=\"ascii\"><x>1</x></foo>"), block("[Out]\n1\n") + end},
        {block("<foo format=\"csv\"/>"), special("E" + error(1442, "Unsupported format specified: csv")) + end},
        {block("<bar/>"), special("E" + error(1403, "Unknown query bar")) + end},
        {block("<foo><x>-1</x></foo>"), special("E" + error(1999, "x too small")) + end},
        {block("<foo><x>secret</x></foo>"), special("E" + error(1418, "refused")) + end},
        {block("<foo debug='1'/>"), special("E" + error(1418, "Debug queries are not permitted on this system")) + end},
        {block("<foo log='1'><x>1</x></foo>"), block(result) + block("<Tracing>\n <Log/>\n</Tracing>\n") + end},
        {end, "OK"},
        {special("C<foo><x>1</x></foo>") + block("<foo><x>1</x></foo>"), block(result) + block(result) + end},
        {block("<control:state/>"),
         block("<Control>\n<Endpoint ep='here'>\n <Free/>\n</Endpoint>\n</Control>\n") + end},
        {block("<control:secret/>"), special("E" + error(1418, "refused")) + end},
        {block("<debug:run uid='u1'/>"), block("<Debug>\n <Command>run</Command>\n</Debug>\n") + end},
        {block("<fooRequestArray><fooRequest><x>1</x></fooRequest></fooRequestArray>"), special("E" + alone) + end},
        {block("<Envelope><Body><foo><x>1</x></foo></Body></Envelope>"), special("E" + alone) + end},
        {block("<debug:run/>"), special("E" + error(1458, "Debug id not specified")) + end},
    };
    for (auto &c : cases)
        EXPECT_EQ(ask(c.request), c.reply) << c.request;

    std::string summary = ask(block("<foo uid='u1' summaryStats='1'><x>1</x></foo>"));
    EXPECT_NE(summary.find(section), std::string::npos) << summary;
    std::string nameless = ask(block("no markup"));
    EXPECT_NE(nameless.find("E<Exception>"), std::string::npos) << nameless;
    EXPECT_EQ(sink->active, 0u);
}

TEST_F(ListenerTest, HttpConversations)
{
    serve({{"@querySets", "examples"}, {"@targetAliases", "demo=examples"}});
    const auto get = httpGet;
    std::string array = "<fooRequestArray><fooRequest><x>1</x></fooRequest><fooRequest><x>1</x></fooRequest>"
                        "</fooRequestArray>";
    const std::string state = "{\"Control\": {\"Endpoint\": {\"@ep\": \"here\",\"Free\": \"\"}}}",
                      xmlState = "<Control>\n<Endpoint ep='here'>\n <Free/>\n</Endpoint>\n</Control>\n";
    struct
    {
        std::string request, status, type, body;
    } cases[] = {
        {post("/any", "text/xml", "<foo><x>1</x></foo>"), "200 OK", xmlType, xmlReply},
        {post("/examples/foo", "", "<foo><x>1</x></foo>"), "200 OK", xmlType, xmlReply},
        {post("/", "text/xml", soap("<m:fooRequest xmlns:m='urn:m'><x>1</x></m:fooRequest>")), "200 OK", xmlType,
         soap(xmlReply)},
        {post("/", "text/xml", soap("<barRequest/>")), "500 Internal Server Error", xmlType,
         soap("<soap:Fault><faultcode>soap:Server</faultcode><faultstring>Unknown query bar</faultstring><detail>" +
              error(1403, "Unknown query bar") + "</detail></soap:Fault>")},
        {post("/any", jsonType, "{\"foo\": {\"x\": 1}}"), "200 OK", jsonType, jsonReply},
        {post("/any", "Application/JSON ; charset=utf-8", "{\"foo\": {\"x\": 1}}"), "200 OK", jsonType, jsonReply},
        {post("/any/foo/json", "application/x-www-form-urlencoded", "x=1"), "200 OK", jsonType, jsonReply},
        {post("/any/foo/input(in)", jsonType, "{\"x\": 5}"), "200 OK", jsonType,
         "{\"fooResponse\":  {\"sequence\": 0,\"Results\":  {\"Out\": {\"Row\": [{\"x\": 0}]}}}}"},
        {get("/any/foo/json?x=1"), "200 OK", jsonType, jsonReply},
        {get("/demo/foo?x=1"), "200 OK", xmlType, xmlReply},
        {get("/any/foo/json/result(Out)?x=1"), "200 OK", jsonType, "[{\"x\": 1}]"},
        {get("/any/foo/json/result(Out.row)?x=1"), "200 OK", jsonType, "{\"x\": 1}"},
        {get("/any/foo/json/result(Other)?x=1"), "200 OK", jsonType, "{}"},
        {get("/any/foo/xml/result(Out)/tag(a%3Eb)?x=1"), "200 OK", xmlType, "<a_b> <Row><x>1</x></Row>\n</a_b>"},
        {get("/any/foo/xml/result(Out.row)/tag(first)?x=1"), "200 OK", xmlType, " <first><x>1</x></first>\n"},
        {get("/any/foo/json?x=1&@log=1"), "200 OK", jsonType,
         "{\"fooResponse\":  {\"sequence\": 0,\"Results\":  {\"Out\": {\"Row\": [{\"x\": 1}]},\"Tracing\": {\"Log\": "
         "\"line\"}}}}"},
        {get("/any/foo?x=-1"), "500 Internal Server Error", xmlType,
         "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\"><Results><Result>" + error(1999, "x too small") +
             "</Result></Results></fooResponse>"},
        {get("/any/foo/jsn?x=1"), "400 Bad Request", xmlType,
         "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\"><Results><Result>" +
             error(5302, "Unexpected /jsn in the URL: only /json or /xml can follow the name of the query") +
             "</Result></Results></fooResponse>"},
        {get("/any"), "400 Bad Request", xmlType,
         "<Response xmlns=\"urn:zorvsystems:oxt:\"><Results><Result>" +
             error(5302,
                   "HTTP-GET Query not specified: the URL of a query is /QUERYSET/QUERY, such as /examples/hello") +
             "</Result></Results></Response>"},
        {post("/any", "application/soap+xml", "<foo/>"), "400 Bad Request", xmlType,
         "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\"><Results><Result>" + error(1409, "Malformed SOAP request") +
             "</Result></Results></fooResponse>"},
        {post("/any/foo", jsonType, "[1]"), "400 Bad Request", jsonType,
         "{\"fooResponse\": {\"Results\": {\"Exception\": {\"Source\": \"Quirn\", \"Code\": 1409, \"Message\": \"JSON "
         "request array not implemented\"}}}}"},
        {post("/any", jsonType, "[{\"foo\": {}}]"), "400 Bad Request", jsonType,
         "{\"Response\": {\"Results\": {\"Exception\": {\"Source\": \"Quirn\", \"Code\": 1409, \"Message\": \"JSON "
         "request array not implemented\"}}}}"},
        {post("/any/foo", "text/xml", "<params><x>1</x></params>"), "200 OK", xmlType, xmlReply},
        {post("/any/foo?x=1", "text/xml", ""), "200 OK", xmlType, xmlReply},
        {"\r\n" + post("/any/foo", "text/xml", "<foo><x>1</x></foo>"), "200 OK", xmlType, xmlReply},
        {post("/any", jsonType, "\xEF\xBB\xBF{\"foo\": {\"x\": 1}}"), "200 OK", jsonType, jsonReply},
        {post("/any/foo", jsonType, "{\"fooRequestArray\": {\"fooRequest\": [{\"x\": 1}]}}"), "200 OK", jsonType,
         "{\"fooResponseArray\": [" + jsonReply + "]}"},
        {get("/"), "200 OK", "text/plain; charset=utf-8", "OK"},
        {post("/", "text/xml", "<control:state/>"), "200 OK", xmlType, xmlState},
        {get("/Control/state/json"), "200 OK", jsonType, state},
        {post("/control/state", jsonType, "{}"), "200 OK", jsonType, state},
        {post("/control/state", jsonType, "{\"state\": {\"@x\": 1}}"), "200 OK", jsonType, state},
        {post("/control/state", "text/xml", "<control:state xmlns:control='c'/>"), "200 OK", xmlType, xmlState},
        {post("/control/state", "", ""), "200 OK", xmlType, xmlState},
    };
    for (auto &c : cases)
        EXPECT_EQ(ask(c.request), reply(c.status, c.type, c.body)) << c.request;

    const std::string form = "application/x-www-form-urlencoded", foo = "{\"foo\": {\"x\": 1}}";
    struct
    {
        std::string request, status, says;
    } refused[] = {
        {post("/any/foo/json", form, foo), "400", "\\\"Content-Type: application/json\\\""},
        {post("/any", "", foo), "400", "Content-Type: application/json"},
        {post("/any", form, "<foo/>"), "400", "Content-Type: text/xml"},
        {post("/any", form, "x=1"), "400", "Query not specified: if you send a form"},
        {post("/any/foo", "text/plain", "x=1"), "400", "Content-Type: application/x-www-form-urlencoded"},
        {post("/any/foo", "multipart/form-data; boundary=b", "--b\r\n"), "400", "application/x-www-form-urlencoded"},
        {post("/any/foo", jsonType, "{}"), "400", "send {\\\"foo\\\": {}}"},
        {post("/any/foo", jsonType, "{\"x\": 1}"), "400", "send {\\\"foo\\\": {...}}"},
        {post("/any/foo", jsonType, "{\"other\": {\"x\": 1}}"), "400", "begins with other"},
        {post("/any/foo", "text/xml", "<other><x>1</x></other>"), "400", "send &lt;foo&gt;"},
        {post("/any", jsonType, "{\"foo\": {\"x\": 1}, \"bar\": {}}"), "400", "\\\"bar\\\" cannot follow \\\"foo\\\""},
        {post("/any", jsonType, "{\"foo\": {\"x\": 1}, \"foo\": {}}"), "400", "foo has to be one object"},
        {post("/any", "text/xml", soap("<foo><x>1</x></foo><foo/>")), "500", "&quot;foo&quot; cannot follow"},
        {post("/any", jsonType, "{\"fooRequestArray\": {\"foo\": [{\"x\": 1}]}}"), "400", "fooResponseArray"},
        {post("/any", jsonType, "{\"fooRequestArray\": {\"fooRequest\": [{\"@log\": 1}]}}"), "400", "its own @log"},
        {post("/any", jsonType, "{\"barRequestArray\": {}}"), "404", "Unknown query bar"},
        {get("/any/foo?x=a%00b"), "400", ""},
        {"PUT /any/foo HTTP/1.1\r\nHost: h\r\n\r\n", "405", "Allow: GET, HEAD, POST\r\n"},
        {post("/any", "text/xml", "<Envelope><Header>" + std::string(100000, 'x') + "</Header></Envelope>"), "400",
         "xx..."},
        {post("/any", jsonType, "{\"" + std::string(100000, 'x') + "\": {}}"), "404", "xx..."},
    };
    for (auto &c : refused) {
        const std::string answer = ask(c.request);
        EXPECT_EQ(answer.substr(0, 12), "HTTP/1.1 " + c.status) << c.request.substr(0, 500) << "\n" << answer;
        EXPECT_NE(answer.find(c.says), answer.npos) << c.request.substr(0, 500) << "\n" << answer.substr(0, 1000);
        EXPECT_LT(answer.size(), 12000u);
    }
    EXPECT_LT(sink->takeLines().size(), 200000u);
    const std::string whole = ask(get("/any/foo?x=1"));
    EXPECT_EQ(ask("HEAD /any/foo?x=1 HTTP/1.1\r\nHost: h\r\n\r\n"), whole.substr(0, whole.find("\r\n\r\n") + 4));

    sink->requests = sink->failed = 0;
    std::string both = ask(post("/any", "text/xml", array));
    EXPECT_NE(both.find("sequence=\"0\""), std::string::npos) << both;
    EXPECT_NE(both.find("sequence=\"1\""), std::string::npos) << both;
    EXPECT_EQ(sink->failed, 0u);
    std::string half =
        ask(post("/any", jsonType, "{\"fooRequestArray\": {\"fooRequest\": [{\"x\": 1}, {\"x\": -1}]}}"));
    EXPECT_NE(half.find("{\"sequence\": 1, \"Results\": {\"Exception\""), std::string::npos) << half;
    EXPECT_NE(half.find("\"Code\": 1999"), std::string::npos) << half;
    EXPECT_NE(half.find("{\"x\": 1}"), std::string::npos) << half;
    EXPECT_EQ(sink->failed, 1u);
    EXPECT_EQ(sink->requests, 2u);

    // Answers without a number come in the order of their requests, whichever ends first.
    std::thread later([&] {
        sleepMs(100);
        sink->mayGoOn.signal();
    });
    const std::string ordered =
        ask(post("/any/foo/json/result(Out)", jsonType,
                 R"({"fooRequestArray": {"fooRequest": [{"x": 1, "wait": 1}, {"x": 2}, {"x": -1}, {"x": 4}]}})"));
    later.join();
    size_t at = 0;
    for (const char *next : {"\"x\": 1", "\"x\": 2", "1999", "\"x\": 4"})
        EXPECT_NE(at = ordered.find(next, at), std::string::npos) << ordered;
}

TEST_F(ListenerTest, RequestsOfAnyLengthAndMembersCanStartOver)
{
    serve();
    for (const size_t length : {10, 100000}) {
        FakeContext::faultyCopies = 2;
        const std::string text = R"({"foo": {"x": 1, "y": ")" + std::string(length, 'y') + "\"}}";
        EXPECT_EQ(ask(post("/any", jsonType, text)), reply("200 OK", jsonType, jsonReply)) << length;
        EXPECT_LT(FakeContext::faultyCopies, 0);
    }
    for (const char *url : {"/any", "/any/foo/json/result(Out)"}) {
        FakeContext::faultyCopies = 3;
        const std::string rows =
            ask(post(url, jsonType, R"({"fooRequestArray": {"fooRequest": [{"x": 1}, {"x": 2}, {"x": 3}]}})"));
        EXPECT_EQ(rows.find("Exception"), std::string::npos) << rows;
        for (const char *row : {"{\"x\": 1}", "{\"x\": 2}", "{\"x\": 3}"})
            EXPECT_NE(rows.find(row), std::string::npos) << rows;
    }
}

TEST_F(ListenerTest, HealthChecksHearWhyToStayAway)
{
    serve();
    static HealthReason first("One thing"), second("Another");
    const std::string check = "GET / HTTP/1.0\r\n\r\n", text = "text/plain; charset=utf-8";
    EXPECT_EQ(ask(check), reply("200 OK", text, "OK"));
    first.set(true);
    second.set(true);
    EXPECT_EQ(ask(check), reply("503 Service Unavailable", text, "Another\nOne thing\n"));
    EXPECT_EQ(ask(end), "OK"); // there it is
    first.set(false);
    second.set(false);
    EXPECT_EQ(ask(check), reply("200 OK", text, "OK"));
}

TEST_F(ListenerTest, KeepAliveUpToTheLimit)
{
    serve({{"@maxHttpConnectionRequests", "3"}, {"@maxHttpKeepAliveWait", "200"}});
    std::string request = "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\n\r\n";
    Owned<ISocket> client(connect());
    say(*client, request + request + request + request);
    std::string open = reply("200 OK", jsonType, jsonReply, "keep-alive"), last = reply("200 OK", jsonType, jsonReply);
    EXPECT_EQ(hearAll(*client), open + open + last);
    EXPECT_EQ(sink->memused, 3u);

    EXPECT_EQ(ask(request), open); // and closes after the wait
    const struct
    {
        const char *version, *wish;
        bool isKept;
    } cases[] = {
        {"1.1", "close", false},
        {"1.1", "Upgrade, HTTP2-Settings", true},
        {"1.1", "TE,Close", false},
        {"1.1", "close, keep-alive", false},
        {"1.0", "TE, Keep-Alive", true},
        {"1.0", "TE", false},
        {"1.0", "", false},
    };
    for (auto &c : cases)
        EXPECT_EQ(ask("GET /any/foo/json?x=1 HTTP/"s + c.version + "\r\nHost: h\r\nConnection: " + c.wish + "\r\n\r\n"),
                  c.isKept ? open : last)
            << c.version << c.wish;
}

TEST_F(ListenerTest, ASilentClientsTimeIsNotTheQuerys)
{
    serve({{"@maxHttpConnectionRequests", "2"}});
    Owned<ISocket> client(connect());
    for (int i = 0; i < 2; i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(600));
        say(*client, post("/any", "text/xml", "<foo><x>1</x></foo>"));
        hear(*client, reply("200 OK", xmlType, xmlReply, i ? "close" : "keep-alive").size() + dateFieldLength);
    }
    EXPECT_LT(sink->queryLongestNs(), 500000000u);
}

TEST_F(ListenerTest, ALockLastsForTheNextCommand)
{
    serve();
    std::string locked = "<Control>\n<Endpoint ep='here'>\n <Locked/>\n</Endpoint>\n</Control>\n";
    EXPECT_EQ(ask(block("<Control:Lock/>") + block("<control:state/>")), block(locked) + end + block(locked) + end);

    Owned<ISocket> client(connect());
    say(*client, post("/", "text/xml", "<control:LOCK/>"));
    std::string answer = reply("200 OK", xmlType, locked, "keep-alive");
    EXPECT_EQ(withoutDates(hear(*client, answer.size() + dateFieldLength)), answer); // before anything else is sent
    say(*client, post("/", "text/xml", "<control:state/>"));
    EXPECT_EQ(hearAll(*client), reply("200 OK", xmlType, locked));
}

TEST_F(ListenerTest, WebPagesChangeNothing)
{
    serve();
    const std::string browser = "User-Agent: Mozilla/5.0 (X11)\r\n", opened = browser + "Sec-Fetch-Site: none\r\n";
    const struct
    {
        std::string path, headers;
        bool isDone;
    } cases[] = {
        {"/control/state", "User-Agent: curl/7.88\r\n", true},
        {"/control/state", opened, false},  // by the user, or by a page that he opened
        {"/control/state", browser, false}, // a link, or a picture
        {"/control/state", browser + "Sec-Fetch-Site: same-origin\r\n", false}, // the node has no pages
        {"/control/state", "Origin: null\r\n", false},
        {"/any/foo?x=1", browser, true},
        {"/any/foo?x=1&@debug=1", browser, false},
    };
    for (auto &c : cases) {
        const std::string answer =
            ask("GET " + c.path + " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n" + c.headers + "\r\n");
        EXPECT_EQ(answer.starts_with("HTTP/1.1 200 OK"), c.isDone) << c.path << c.headers << answer;
    }
    sink->role = ListenerRole::operators;
    for (const char *path : {"/", "/any/foo?x=1"})
        for (const std::string &headers : {std::string(), opened, browser})
            EXPECT_EQ(ask("GET "s + path + " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n" + headers + "\r\n")
                          .starts_with("HTTP/1.1 200 OK"),
                      headers.empty());
}

/// A page can give its own name the address of the node, and then sends requests without any sign of a browser.
TEST_F(ListenerTest, NamesOfWebPagesAreRefused)
{
    serve();
    topology.take(createPTreeFromXMLString("<q><QuirnServerProcess netAddress='Node1.example'/></q>"));
    static const IpAddress here("127.0.0.1"), inner("192.0.2.1");
    const struct
    {
        ListenerRole role;
        const IpAddress *only;
        std::string taken; // from pages
    } listeners[] = {
        {ListenerRole::everybody, nullptr, "/ /any/foo?x=1 "},
        {ListenerRole::operators, &inner, "/ "}, // load balancers may know the node by another name
        {ListenerRole::operators, &here, ""},
    };
    for (auto &listener : listeners) {
        sink->only = listener.only;
        sink->role = listener.role;
        for (const char *host : {"localhost:9886", "127.0.0.1:9886", "127.0.0.1", "[::1]:9886", "h", "",
                                 "node1.example:9886", "page.example:9886", "page.example", "127.0.0.1.page"}) {
            const bool isPage = strstr(host, "page");
            std::string taken;
            for (const char *path : {"/", "/any/foo?x=1", "/control/state"})
                if (ask("GET "s + path + " HTTP/1.1\r\nHost: " + host + "\r\nConnection: close\r\n\r\n")
                        .starts_with("HTTP/1.1 200 OK"))
                    taken += path + " "s;
            EXPECT_EQ(taken, isPage ? listener.taken : "/ /any/foo?x=1 /control/state ") << host;
        }
    }
    topology.clear();
}

TEST_F(ListenerTest, OnlyThoseWhoMayLetARunGoOnMayHoldIt)
{
    serve();
    sink->refused = "debug:foo";
    for (const std::string &request :
         {block("<foo debug='1'/>"), post("/any", "text/xml", "<foo debug='1'/>"),
          post("/any", "application/json", R"({"fooRequestArray": {"fooRequest": [{"x": 1}, {"@debug": "1"}]}})")}) {
        const std::string answer = ask(request);
        EXPECT_NE(answer.find("refused"), answer.npos) << request << answer;
    }
    EXPECT_EQ(ask(block("<foo><x>1</x></foo>")), block(result) + end);
}

TEST_F(ListenerTest, AnAddressThatNamesAQueryRunsNoCommand)
{
    serve();
    for (const char *command : {"<control:foo><x>1</x></control:foo>", "<debug:foo uid='u1'><x>1</x></debug:foo>"}) {
        const std::string answer = ask(post("/any/foo", "text/xml", command));
        EXPECT_NE(answer.find("<x>1</x>"), answer.npos) << answer;
        EXPECT_EQ(ask(post("/any", "text/xml", command)), answer);
    }
}

TEST_F(ListenerTest, AddressesThatProxiesReadAnotherWayAreRefused)
{
    serve();
    for (const char *path : {"/any//foo", "//any/foo", "/any/foo//", "/control/state/../../any/foo", "/any/./foo",
                             "/control/state/%2e%2E/%2E./any/foo", "/control/state%2f..%2F..%2fany/foo", "/any/foo/..",
                             "http://h/any//foo", "/any/%2Ffoo", "/any/foo%2f"}) {
        const std::string answer = ask(httpGet(path));
        EXPECT_TRUE(answer.starts_with("HTTP/1.1 400 ")) << path << answer;
    }
    for (const char *path : {"/any/foo/?x=1", "/any/foo/result(..)?x=1", "/any/foo?x=1&y=/../"})
        EXPECT_TRUE(ask(httpGet(path)).starts_with("HTTP/1.1 200 ")) << path;
}

TEST_F(ListenerTest, RulesSeeWhatTheLogDoesNot)
{
    serve();
    sink->refused = "salary";
    for (const char *blind : {"", "&@blind=1", "&_blind=1"}) {
        const std::string answer = ask(httpGet("/any/foo?x=1&y=salary"s + blind));
        EXPECT_NE(answer.find("refused"), answer.npos) << blind << answer;
    }
}

TEST_F(ListenerTest, RulesFindAWordInEverySpelling)
{
    serve();
    sink->refused = "secret & pay";
    const std::string form = "application/x-www-form-urlencoded";
    const std::string requests[] = {
        httpGet("/any/foo?x=1&y=secret+%26+pay"),
        httpGet("/any/foo?x=1&y=%73ecret%20%26%20pay&@blind=1"),
        post("/any/foo", form, "x=1&y=%73ecret+%26+pay"),
        post("/any", jsonType, R"({"foo": {"x": 1, "y": "\u0073ecret \u0026 pay"}})"),
        post("/any", jsonType, R"({"foo": {"x": 1, "y": [{"z": 1}, {"z": ["secret & pay"]}]}})"),
        post("/any", jsonType, R"({"fooRequestArray": {"fooRequest": [{"x": 1}, {"y": "secret & pay"}]}})"),
        post("/any", "text/xml", "<foo><x>1</x><y>&#115;ecret &amp; pay</y></foo>"),
        post("/any", "text/xml", "<foo><x>1</x><y><![CDATA[secret & pay]]></y></foo>"),
        post("/any", "text/xml", "<foo y='secret &#38; pay'><x>1</x></foo>"),
        post("/any", "text/xml", soap("<fooRequest><y>secret<!-- --> &amp; pay</y></fooRequest>")),
        block("<foo><x>1</x><y>secret &amp; pay</y></foo>"),
    };
    for (const std::string &request : requests) {
        const std::string answer = ask(request);
        EXPECT_NE(answer.find("refused"), answer.npos) << request << answer;
    }
}

TEST_F(ListenerTest, OnlyThoseWhoMaySendCommandsGetWorkunitsOfStatistics)
{
    serve();
    for (const char *refused : {"none", "control:foo"}) {
        sink->refused = refused;
        for (const std::string &request :
             {httpGet("/any/foo?x=1&@statsToWorkunit=1"),
              block("<foo><x>1</x><_statsToWorkunit>1</_statsToWorkunit></foo>"),
              post("/any", jsonType, R"({"fooRequestArray": {"fooRequest": [{"x": 1, "@statsToWorkunit": 1}]}})")}) {
            ask(request);
            EXPECT_EQ(sink->mayHaveStats, refused == "none"s) << request;
        }
    }
}

TEST_F(ListenerTest, LargeRequestsShareTheirMemory)
{
    serve();
    std::string members;
    for (int i = 0; i < 20000; i++)
        members += "{},";
    const std::string large = R"({"fooRequestArray": {"fooRequest": [)" + members + "{}]}}";
    std::string fields = "x=1";
    for (int i = 0; i < 40000; i++)
        fields += "&y=";
    std::string values; // the rules read them as XML, which is 250 times as long
    for (int i = 0; i < 20000; i++)
        values += "1,";
    const std::string expanding = R"({"foo": {")" + std::string(250, 'n') + R"(": [)" + values + "1]}}";
    requestMemory.set(4000000);
    for (int i = 0; i < 2; i++) { // each gives back what it has held
        for (const std::string &request : {large, expanding}) {
            const std::string refused = ask(post("/any", jsonType, request));
            EXPECT_TRUE(refused.starts_with("HTTP/1.1 413 ")) << refused.substr(0, 500);
            EXPECT_NE(refused.find("3213"), refused.npos) << refused.substr(0, 500);
        }
        const std::string form = ask(post("/any/foo", "application/x-www-form-urlencoded", fields));
        EXPECT_TRUE(form.starts_with("HTTP/1.1 413 ")) << form.substr(0, 500);
        const std::string answer =
            ask(post("/any", jsonType, R"({"foo": {"x": 1, "y": ")" + std::string(1000000, 'x') + "\"}}"));
        EXPECT_TRUE(answer.starts_with("HTTP/1.1 200 ")) << answer.substr(0, 500);
    }
}

/// Long requests that together need many times the memory for requests all finish, as long as there is a disk. Without
/// one, some have memory for all of their text, and the others are refused before they have sent it.
TEST_F(ListenerTest, WhoHasBegunALongRequestFinishes)
{
    serve();
    const std::string request =
        post("/any", jsonType, R"({"foo": {"x": 1, "y": ")" + std::string(1000000, 'x') + "\"}}");
    const size_t headLength = request.find("\r\n\r\n") + 4, half = request.size() / 2;
    requestMemory.set(6000000);
    for (const bool hasDisk : {true, false}) {
        giveDisk(hasDisk ? 100000000 : 0);
        std::vector<Owned<ISocket>> clients;
        for (int i = 0; i < 20; ++i) {
            clients.emplace_back(connect());
            say(*clients.back(), request.substr(0, headLength));
        }
        sleepMs(200);
        const size_t numRefused = std::erase_if(clients, [](const Owned<ISocket> &client) {
            const bool isRefused = client->waitReadable(0);
            EXPECT_TRUE(!isRefused || hearAll(*client).starts_with("HTTP/1.1 503 "));
            return isRefused;
        });
        EXPECT_EQ(numRefused != 0, !hasDisk);
        EXPECT_FALSE(clients.empty());
        for (const size_t from : {headLength, half}) {
            for (const Owned<ISocket> &client : clients)
                say(*client, request.substr(from, from == half ? request.npos : half - headLength));
            sleepMs(100);
        }
        for (const Owned<ISocket> &client : clients)
            EXPECT_TRUE(hearAll(*client).starts_with("HTTP/1.1 200 "));
    }
}

/// What has arrived of their heads is on the disk, so that others can send long requests.
TEST_F(ListenerTest, LongHeadsThatStopLeaveMemoryToOthers)
{
    serve();
    giveDisk(1 << 30);
    constexpr uint64_t limit = 4000000;
    requestMemory.set(limit);
    const std::string request =
        "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\nA: " + std::string(60000, 'a') + "\r\n\r\n";
    std::vector<Owned<ISocket>> slow;
    for (int i = 0; i < 100; ++i) {
        slow.emplace_back(connect());
        say(*slow.back(), request.substr(0, request.size() - 2));
    }
    EXPECT_TRUE(soon([&] { return DiskText::queryUsed() > 100 * 60000 - limit / 2; }));
    EXPECT_LE(requestMemory.queryUsed(), limit / 2);
    EXPECT_TRUE(ask(post("/any", jsonType, R"({"foo": {"x": 1, "y": ")" + std::string(500000, 'x') + "\"}}"))
                    .starts_with("HTTP/1.1 200 "));
    for (const Owned<ISocket> &client : slow) {
        say(*client, request.substr(request.size() - 2));
        EXPECT_TRUE(hearAll(*client).starts_with("HTTP/1.1 200 "));
    }
}

TEST_F(ListenerTest, WhoLeavesBeforeItsTurnCostsNothingMore)
{
    serve();
    giveDisk(1 << 30);
    {
        constexpr uint64_t limit = 4000000;
        requestMemory.set(limit);
        MemoryRoom others(requestMemory);
        EXPECT_TRUE(others.reserve(limit, limit));
        Owned<ISocket> client(connect());
        say(*client,
            post("/any", "text/xml", "<foo>" + std::string(1000000, ' ') + "</foo>") + std::string(300000, 'x'));
        sleepMs(300);
        const linger atOnce{1, 0};
        setsockopt(client->queryHandle(), SOL_SOCKET, SO_LINGER, &atOnce, sizeof(atOnce));
        client.clear();
        sleepMs(100);
        const clock_t before = clock();
        sleepMs(1000);
        EXPECT_LT(clock() - before, CLOCKS_PER_SEC / 10);
    }
}

TEST_F(ListenerTest, TheTimeOfARequestThatIsHeldUpIsItsOwn)
{
    serve({{"@maxHttpConnectionRequests", "2"}});
    giveDisk(1 << 30);
    constexpr uint64_t limit = 4000000;
    requestMemory.set(limit);
    {
        const std::string first = post("/any", "text/xml", "<foo><wait>1</wait></foo>");
        Owned<ISocket> client(connect());
        say(*client, first.substr(0, 50));
        sleepMs(5);
        say(*client, first.substr(50));
        while (!sink->active)
            sleepMs(1);
        MemoryRoom others(requestMemory);
        EXPECT_TRUE(others.reserve(limit, limit));
        sleepMs(2000);
        say(*client, post("/any", "text/xml", "<foo>" + std::string(70000, ' ') + "</foo>"));
        sleepMs(100); // all of it has arrived
        sink->mayGoOn.signal();
        EXPECT_TRUE(soon([&] { return sink->requests == 1; }));
        sleepMs(100);
        const uint64_t firstNs = sink->queryLongestNs();
        others = MemoryRoom(requestMemory);
        hearAll(*client);
        EXPECT_EQ(sink->requests, 2u);
        EXPECT_EQ(sink->queryLongestNs(), firstNs);
    }
}

TEST_F(ListenerTest, TooManyClientsAreToldSo)
{
    serve({}, 1);
    Owned<ISocket> busy(connect());
    say(*busy, block("<foo><wait>1</wait><x>1</x></foo>"));
    while (!sink->active)
        sleepMs(1);
    EXPECT_EQ(ask(block("<foo/>")), special("E" + error(1419, "Too many active queries")) + end);
    EXPECT_EQ(ask("GET /any/foo HTTP/1.1\r\nHost: h\r\n\r\n"),
              "HTTP/1.0 503 Server Too Busy\r\n\r\nServer too busy, please try again later");
    EXPECT_TRUE(soon([&] { return sink->failed == 2; }));
    const std::string log = sink->takeLines(), line = "Too many active queries";
    const size_t first = log.find(line);
    EXPECT_NE(first, log.npos) << log;
    EXPECT_EQ(log.find(line, first + 1), log.npos) << log; // it stands for both
    sink->mayGoOn.signal();
    EXPECT_EQ(hearAll(*busy), block(result) + end);
    EXPECT_EQ(ask(block("<foo><x>1</x></foo>")), block(result) + end);
}

TEST_F(ListenerTest, StopsWithSilentClientsAndWithoutWorkersToSpare)
{
    serve({}, 1);
    std::vector<Owned<ISocket>> silent;
    for (int i = 0; i < 10; i++) // more than there are threads
        silent.emplace_back(connect());
    say(*silent.front(), "\0\0\1"s); // in the middle of a request
    sleepMs(50);
    ElapsedTimer stopping;
    EXPECT_TRUE(listener->stop());
    EXPECT_LT(stopping.elapsedMs(), 5000u);
}

TEST_F(ListenerTest, HalfARequestTakesNoWorker)
{
    serve({}, 1);
    const std::string requests[] = {
        post("/any", "text/xml", "<foo><x>1</x></foo>"),
        post("/any", "text/xml", "<foo><x>1</x>" + std::string(200000, ' ') + "</foo>"),
    };
    const std::string answer = reply("200 OK", xmlType, xmlReply);
    auto requestOf = [&](size_t i) -> const std::string & { return requests[i % 2]; };
    auto cutOf = [&](size_t i) { return i % 2 ? i * 2000 : 1 + i % (requests[0].size() - 1); };
    std::vector<Owned<ISocket>> slow;
    for (size_t i = 0; i < 100; i++) { // many more than there are threads
        slow.emplace_back(connect());
        say(*slow.back(), requestOf(i).substr(0, cutOf(i)));
    }
    ElapsedTimer timer;
    EXPECT_EQ(ask(requests[0]), answer);
    EXPECT_LT(timer.elapsedMs(), soonMs) << "not after a second for each of the others";
    sleepMs(1200); // nobody is cut off
    for (size_t i = 0; i < slow.size(); i++) {
        say(*slow[i], requestOf(i).substr(cutOf(i)));
        EXPECT_EQ(hearAll(*slow[i]), answer);
    }
}

TEST_F(ListenerTest, SlowReadersTakeNoWorkerAndLoseNothing)
{
    serve({{"@maxHttpConnectionRequests", "2"}}, 1);
    const std::string fields = "<rows>40000</rows><x>1</x></foo>";
    const std::string requests[] = {
        post("/any", "text/xml", "<foo>" + fields) + httpGet("/any/foo/json?x=1"), // both at once
        block("<foo format='bxml'>" + fields),
        block("<foo>" + fields),
    };
    const std::hash<std::string> hash; // these replies are too long to be shown
    std::string answers[std::size(requests)];
    for (size_t i = 0; i < std::size(requests); i++) {
        answers[i] = ask(requests[i]);
        EXPECT_GT(answers[i].size(), 800000u);
    }
    EXPECT_TRUE(answers[0].ends_with(reply("200 OK", jsonType, jsonReply)));
    std::vector<Owned<ISocket>> slow;
    for (size_t i = 0; i < 30; i++) { // many more than there are threads
        slow.emplace_back(connect());
        say(*slow.back(), requests[i % std::size(requests)]);
        hear(*slow.back(), 1);
        for (ElapsedTimer run; sink->active && run.elapsedMs() < 5000;) // which does not wait for its client
            sleepMs(1);
    }
    ElapsedTimer timer;
    EXPECT_EQ(hash(ask(requests[0])), hash(answers[0]));
    EXPECT_LT(timer.elapsedMs(), soonMs);
    sleepMs(1200); // nobody needs what they hold
    for (size_t i = 0; i < slow.size(); i++)
        EXPECT_EQ(hash(hearAll(*slow[i])), hash(answers[i % std::size(requests)].substr(1))) << i;
}

/// A run waits for its client if the reply is very long, but not for long if others need its worker.
TEST_F(ListenerTest, WhoReadsNothingKeepsNoWorker)
{
    serve({}, 1);
    Owned<ISocket> silent(connect());
    say(*silent, block("<foo><rows>4000000</rows><x>1</x></foo>"));
    hear(*silent, 1);
    ElapsedTimer run;
    while (sink->active && run.elapsedMs() < 60000)
        sleepMs(10);
    EXPECT_FALSE(sink->active);
}

/// Replies that wait for their clients need the disk, and not the memory of others. Nobody loses anything.
TEST_F(ListenerTest, ClientsThatReadNothingKeepNoMemoryFromOthers)
{
    serve();
    giveDisk(1 << 30);
    const std::string request = post("/any", "text/xml", "<foo><rows>100000</rows><x>1</x></foo>"),
                      answer = ask(request);
    replyMemory.set(answer.size() * 5);
    std::vector<Owned<ISocket>> silent;
    for (int i = 0; i < 20; i++) {
        silent.emplace_back(connect());
        say(*silent.back(), request);
        hear(*silent.back(), 1);
    }
    EXPECT_TRUE(ask(request) == answer);
    for (const Owned<ISocket> &client : silent)
        EXPECT_TRUE(withoutDates(answer.substr(0, 1) + hearAll(*client)) == answer);
}

/// Runs that wait for rows of their clients lend their places. When all are lent, silent clients have to go.
TEST_F(ListenerTest, ClientsThatAreAskedKeepNoWorkerFromOthers)
{
    constexpr size_t numThreads = 4;
    serve({}, numThreads);
    const std::string question = special("D" + std::string(8, 0) + "rows\0"s);
    const auto ask = [&] {
        Owned<ISocket> asked(connect());
        say(*asked, block("<foo><asks>1</asks><x>1</x></foo>"));
        return asked;
    };
    std::vector<Owned<ISocket>> clients;
    while (clients.size() < numThreads) {
        clients.push_back(ask());
        EXPECT_EQ(hear(*clients.back(), question.size()), question);
    }
    sleepMs(1200);
    for (size_t i = 0; i < 2 * numThreads; ++i)
        EXPECT_EQ(this->ask(block("<foo><x>1</x></foo>")), block(result) + end);
    say(*clients.front(), end); // nobody has needed its place
    EXPECT_EQ(hearAll(*clients.front()), block(result) + end);

    clients.front() = ask();
    hear(*clients.front(), question.size());
    const std::string rows = special("D" + std::string(8, 0) + "rows\0"s + std::string(400000, 'r'));
    const size_t half = rows.size() / 2;
    say(*clients.back(), rows.substr(0, half));
    sleepMs(50); // until it has arrived
    EXPECT_EQ(hearAll(*ask()), special("E" + error(1419, "Too many requests wait for their clients")) + end);
    for (size_t i = 1; i < numThreads - 1; ++i)
        EXPECT_EQ(hearAll(*clients[i]), ""); // silent for more than a second
    say(*clients.back(), rows.substr(half));
    EXPECT_EQ(hearAll(*clients.back()), block(result) + end);
    EXPECT_EQ(hear(*ask(), question.size()), question);
}

/// Whoever waits for memory comes before all who come later, even if there is enough for them.
TEST_F(ListenerTest, NobodyPassesARequestThatWaitsForMemory)
{
    serve();
    giveDisk(1 << 30);
    constexpr uint64_t limit = 10000000;
    requestMemory.set(limit);
    MemoryRoom others(requestMemory), least(requestMemory);
    EXPECT_TRUE(others.reserve(limit / 2, limit) && least.reserve(limit / 4, limit));
    const auto send = [&](size_t length) {
        Owned<ISocket> client(connect());
        say(*client, post("/any", "text/xml", "<foo><x>1</x>" + std::string(length, ' ') + "</foo>"));
        return client;
    };
    const Owned<ISocket> first(send(3000000));
    sleepMs(300);
    const Owned<ISocket> second(send(100000)), third(send(100000));
    EXPECT_EQ(ask(post("/any", "text/xml", "<foo><x>1</x></foo>")), reply("200 OK", xmlType, xmlReply));
    EXPECT_FALSE(second->waitReadable(300) || third->waitReadable(0));
    others = MemoryRoom(requestMemory);
    for (const Owned<ISocket> *client : {&first, &second, &third})
        EXPECT_EQ(hearAll(**client), reply("200 OK", xmlType, xmlReply));
}

/// Replies are the same whether there is memory for them, or space on the disk, or neither, so that native runs wait
/// for their readers. Over HTTP, long ones may be refused then.
TEST_F(ListenerTest, RepliesAreTheSameWhileMemoryIsShort)
{
    constexpr unsigned numClients = 24;
    serve({}, numClients);
    std::mt19937 random(1);
    std::pair<std::string, std::string> replies[numClients]; // to these requests
    for (auto &[request, reply] : replies) {
        const std::string text = "<rows>" + std::to_string(1 << random() % 18) + "</rows><x>7</x></foo>";
        request = random() % 2 ? post("/any", "text/xml", "<foo>" + text)
                               : block((random() % 2 ? "<foo format='bxml'>" : "<foo>") + text);
        reply = ask(request);
    }
    replyMemory.set(2000000);
    for (const uint64_t space : {1 << 30, 8000000, 0}) {
        giveDisk(space);
        inParallel(numClients, numClients, [&](unsigned index) {
            const auto &[request, expected] = replies[index];
            const Owned<ISocket> client(connect());
            say(*client, request);
            sleepMs(index * 20);
            const std::string reply = hearAll(*client);
            const bool isRefused = space < 1 << 30 && expected.size() > 0x10000 && reply.starts_with("HTTP/1.1 503 ");
            EXPECT_TRUE(reply == expected || isRefused) << index << request << reply.size() << reply.substr(0, 500);
        });
    }
}

/// The system takes the end of a reply long before a slow client has read it.
TEST_F(ListenerTest, KeptConnectionsStayWhileTheLastReplyIsRead)
{
    constexpr unsigned keepAliveMs = 200, pieceLength = 0x4000;
    serve({{"@maxHttpConnectionRequests", "10"}, {"@maxHttpKeepAliveWait", std::to_string(keepAliveMs)}});
    const auto request = [](const char *connection) {
        return post("/any", "text/xml", "<foo><rows>40000</rows><x>1</x></foo>", "Connection: "s + connection + "\r\n");
    };
    const size_t length =
        ask(request("close")).size() + strlen("Date: Fri, 01 Jan 2027 00:00:00 GMT\r\nkeep-alive") - strlen("close");
    const Owned<ISocket> client(connect());
    say(*client, request("keep-alive"));
    for (size_t read = 0; read < length; sleepMs(20))
        read += hear(*client, std::min<size_t>(pieceLength, length - read)).size();
    say(*client, request("close"));
    EXPECT_FALSE(hearAll(*client).empty());
}

TEST_F(ListenerTest, KeptConnectionsGiveWayToNewClients)
{
    serve({{"@maxHttpKeepAliveWait", "20000"}}, 1);
    const std::string request = "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\n\r\n";
    std::vector<Owned<ISocket>> idle;
    ElapsedTimer timer;
    for (int i = 0; i < 10; i++) { // more than there are threads
        idle.emplace_back(connect());
        say(*idle.back(), request);
        hear(*idle.back(), reply("200 OK", jsonType, jsonReply).size() + dateFieldLength);
    }
    EXPECT_LT(timer.elapsedMs(), 10000u);
}

TEST_F(ListenerTest, RepliesArriveThoughInputIsLeft)
{
    serve({{"@maxHttpConnectionRequests", "1"}});
    const std::string request = "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\n\r\n";
    for (int i = 0; i < 20; i++) {
        Owned<ISocket> client(connect());
        say(*client, request + std::string(3000000, 'x'));
        EXPECT_EQ(hearAll(*client), reply("200 OK", jsonType, jsonReply));
    }
}

TEST_F(ListenerTest, LongRunsLearnThatTheirClientsHaveLeft)
{
    serve();
    Owned<ISocket> client(connect());
    say(*client, block("<foo><waitForEnd>1</waitForEnd><x>1</x></foo>"));
    while (!sink->active)
        sleepMs(1);
    client.clear();
    EXPECT_TRUE(soon([&] { return !sink->active; }));
}

TEST_F(ListenerTest, WhoOnlyStopsSendingGetsItsAnswer)
{
    serve();
    const std::string http = reply("200 OK", jsonType, jsonReply);
    const std::pair<std::string, std::string> cases[] = {
        {"GET /any/foo/json?x=1&wait=1 HTTP/1.0\r\n\r\n", http},
        {"GET /any/foo/json?x=1&wait=1 HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n",
         "HTTP/1.1 100 Continue\r\n\r\n" + http},
        {block("<foo><wait>1</wait><x>1</x></foo>"), special("H") + block(result) + end}};
    for (auto &[request, answer] : cases) {
        Owned<ISocket> client(connect());
        say(*client, request);
        ::shutdown(client->queryHandle(), SHUT_WR);
        if (answer != http)
            client->waitReadable(patienceMs); // the node asks whether the client is still there
        sleepMs(500);
        sink->mayGoOn.signal();
        EXPECT_EQ(hearAll(*client), answer);
    }
}

TEST_F(ListenerTest, AnswersWhoeverIsConnectedWhenItStops)
{
    serve({{"@maxHttpConnectionRequests", "1000"}});
    const std::string request = "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n";
    std::atomic<unsigned> answered{0}, lost{0};
    auto ask = [&] {
        try {
            for (;;) {
                Owned<ISocket> client(connect()); // until it is refused
                try {
                    say(*client, request);
                    ++(hearAll(*client) == reply("200 OK", jsonType, jsonReply) ? answered : lost);
                } catch (ISocketException *e) {
                    e->Release();
                    ++lost;
                }
            }
        } catch (ISocketException *e) {
            e->Release();
        }
    };
    std::vector<std::thread> clients;
    for (int i = 0; i < 8; i++)
        clients.emplace_back(ask);
    while (answered < 100)
        sleepMs(1);
    EXPECT_TRUE(listener->stop());
    for (std::thread &client : clients)
        client.join();
    const unsigned inBetween = geteuid() ? 1 : 0; // new systems let only administrators refuse connections
    EXPECT_LE(lost, inBetween);
}

TEST_F(ListenerTest, StopsThoughAClientDoesNotRead)
{
    serve();
    Owned<ISocket> client(connect());
    say(*client, block("<foo><rows>1000000</rows><x>1</x></foo>"));
    hear(*client, 10);
    ElapsedTimer stopping;
    EXPECT_TRUE(listener->stop());
    EXPECT_LT(stopping.elapsedMs(), 15000u);
}

TEST_F(ListenerTest, TheLogTellsWhatOfARequestCouldNotBeRead)
{
    serve();
    ask(httpGet("/any/foo/jsn?x=1"));
    const std::string address = sink->takeLines();
    EXPECT_NE(address.find("Invalid address received"), std::string::npos) << address;
    ask(block("<foo><x>1</foo>"));
    const std::string text = sink->takeLines();
    EXPECT_NE(text.find("Invalid XML received"), std::string::npos) << text;
}

TEST_F(ListenerTest, BlindRequestsHideTheirValuesInTheLog)
{
    serve();
    ask(block("<foo uid='7'><x>3141592</x></foo>"));
    EXPECT_NE(sink->takeLines().find("3141592"), std::string::npos);
    ask(block("<foo uid='7' blind='1'><x>-3141592</x></foo>")); // fails, so it is logged once more
    std::string one = sink->takeLines();
    ask(post("/any", "text/xml",
             "<fooRequestArray><fooRequest><x>3141592</x></fooRequest><fooRequest><_blind>1</_blind><x>3141592</x></"
             "fooRequest>"
             "</fooRequestArray>"));
    for (const std::string &lines : {one, sink->takeLines()}) {
        EXPECT_NE(lines.find("BLIND:"), std::string::npos) << lines;
        EXPECT_EQ(lines.find("3141592"), std::string::npos) << lines;
    }
    const std::string failing[] = {
        httpGet("/any/foo/json?x=-3141592&tellsX=1&@blind=1"),                  // the error quotes it
        post("/any", jsonType, R"({"foo": {"@blind": 1, "y": "3141592")"),      // not known to be blind
        post("/any", "text/xml", "<foo blind='1'><y>3141592 secret</y></foo>"), // refused
        post("/any", "text/xml", "<!-- 3141592 blind -->"),                     // no query
        block("<foo blind='1'><x>3141592</y></foo>"),
    };
    for (const std::string &request : failing) {
        const std::string answer = ask(request), lines = sink->takeLines();
        EXPECT_NE(answer.find("Exception"), std::string::npos) << answer;
        EXPECT_FALSE(lines.empty()) << answer;
        EXPECT_EQ(lines.find("3141592"), std::string::npos) << lines;
    }
}

TEST_F(ListenerTest, TheLogHasTheTextOfFailedRequests)
{
    serve();
    FakeContext::logsAll = false;
    const auto logOf = [&](const std::string &type, const char *text) {
        ask(post("/any", type, text));
        return sink->takeLines();
    };
    EXPECT_EQ(logOf(jsonType, R"({"foo": {"x": 3141592}})").find("3141592"), std::string::npos);
    const std::string one = logOf(jsonType, R"({"foo": {"x": -3141592}})");
    EXPECT_NE(one.find("FAILED: <foo><x>-3141592</x></foo> from 127.0.0.1"), std::string::npos) << one;
    const std::string member =
        logOf("text/xml", "<fooRequestArray><fooRequest><x>1</x></fooRequest><fooRequest><x>-2</x>"
                          "</fooRequest></fooRequestArray>");
    EXPECT_NE(member.find("FAILED: <foo><x>-2</x></foo>"), std::string::npos) << member;
    const std::string blind = logOf(jsonType, R"({"foo": {"@blind": 1, "x": -3141592, "tellsX": 1}})");
    EXPECT_NE(blind.find("FAILED: <foo"), std::string::npos) << blind;
    EXPECT_EQ(blind.find("3141592"), std::string::npos) << blind;
    FakeContext::logsAll = true;
}

TEST_F(ListenerTest, RefusedRequestsAreNotRead)
{
    serve();
    requestMemory.set(4000000);
    std::string members = "{}";
    for (int i = 0; i < 200000; i++)
        members += ",{}";
    const std::string values = R"({"a": [)" + members + "]}}";
    const struct
    {
        const char *path, *name;
    } cases[] = {{"/control/alive", "alive"}, {"/any/foo", "foo"}};
    for (auto &c : cases) {
        const std::string request = post(c.path, jsonType, "{\"" + std::string(c.name) + "\": " + values);
        sink->refused = "secret";
        const std::string allowed = ask(request); // which counts against the common limit
        EXPECT_NE(allowed.find("3213"), allowed.npos) << allowed.substr(0, 500);
        sink->refused = c.name;
        const std::string refused = ask(request);
        EXPECT_TRUE(refused.starts_with("HTTP/1.1 403 ")) << refused.substr(0, 500);
    }
}

TEST_F(ListenerTest, AnswersInTheClientsProtocolWithoutMemory)
{
    failAllocation(1000);
    if (!failAllocation(0))
        GTEST_SKIP() << "sanitizers have allocations of their own";
    serve();
    unsigned refused = 0;
    for (long n = 1, left = 0; !left; ++n) {
        const Owned<ISocket> client(connect());
        const std::string request =
            "GET /any/foo/json?name=" + std::string(100, 'x') + " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n";
        char answer[2000]; // so that only the listener needs memory
        ssize_t length = 0;
        failAllocation(n);
        send(client->queryHandle(), request.data(), request.size(), MSG_NOSIGNAL);
        for (ssize_t got; (got = recv(client->queryHandle(), answer + length, sizeof(answer) - size_t(length), 0)) > 0;)
            length += got;
        left = failAllocation(0);
        const std::string_view text(answer, size_t(length));
        EXPECT_TRUE(text.empty() || text.starts_with("HTTP/1.")) << n << ": " << text;
        refused += text.find("Out of memory") != text.npos;
    }
    EXPECT_GT(refused, 0u);
}

TEST_F(ListenerTest, ALongReplyIsRefusedIfThereIsNoMemoryToKeepIt)
{
    failAllocation(1000);
    if (!failAllocation(0))
        GTEST_SKIP() << "sanitizers have allocations of their own";
    const IpAddress loopback("127.0.0.1");
    const Owned<IListenSocket> listening(createListenSocket(port = reservePort(), 5, &loopback));
    const std::string reply(100000, 'x');
    bool isRefused = true;
    for (long n = 1; isRefused; ++n) {
        const Owned<ISocket> client(connect());
        say(*client, "GET / HTTP/1.0\r\n\r\n");
        Owned<SafeSocket> server(new SafeSocket(listening->accept()));
        server->keepUnsent([](bool) {});
        HttpHelper http;
        StringBuffer text;
        bool more, isStatus;
        ASSERT_TRUE(server->readBlocktms(text, patienceMs, &http, more, isStatus, 100));
        server->write(reply.data(), unsigned(reply.size()));
        failAllocation(n);
        try {
            server->flush();
            isRefused = false;
        } catch (...) {
            failAllocation(1); // there is still none
            server->sendRefusal(http, "503 Service Unavailable", 1412, "Out of memory");
        }
        failAllocation(0);
        server.clear();
        EXPECT_EQ(hearAll(*client).substr(0, 12), isRefused ? "HTTP/1.1 503" : "HTTP/1.1 200") << n;
    }
}

} // namespace
