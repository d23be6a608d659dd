// What a query may do in its run, as clients and those who submit workunits see it.

#include "platform/io/socket.h"
#include "platform/store/client.h"
#include "platform/tree/config.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"
#include "tests/endtoend/node.h"
#include "tests/kit/published.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <map>
#include <thread>

using namespace std::string_literals;

// Sends requests to a running node and compares what comes back, in three ways. HttpClient posts
// JSON or XML or asks with GET, and the reply is searched for values, error codes and the order of
// rows. streamRows speaks the block format of native clients on a socket and hands over rows when
// the node asks for them, framed by inBlock and sendRows. WorkUnitsOfNode makes the test process a
// client of the node's store: submit creates a workunit from a published query, puts it in a queue
// and polls it to its end.
TEST_F(NodeTest, ValuesOfEveryTypeGoInAndOut)
{
    HttpClient client(port);
    const std::string request =
        R"({"values": {"yes": true, "int": -9223372036854775808, "uint": 7, "real": 0.5, "string": "a<\"b", )"
        R"("unicode": "Zoë 日", "data": "0aFF", "decimal": "-12.345", "set": {"Item": ["x", "y z"]}, )"
        R"("people": {"Row": [{"id": 1, "name": "Ada"}, {"id": 2}]}}})";
    // Makes a result of one row whose column has the same name as the result. It ends in a comma,
    // so People, which has no comma, has to come last in the expected text.
    auto one = [](const char *name, const char *value) {
        return "\""s + name + R"(": {"Row": [{")" + name + "\": " + value + "}]},";
    };
    // The whole body is compared, so the order of the results counts. Two values come back in
    // another form: the decimal -12.345 with two places as -12.35, and the data 0aFF in capitals.
    const std::string results = one("yes", "true") + one("int", "-9223372036854775808") + one("uint", "7") +
                                one("real", "0.5") + one("string", R"("a<\"b")") + one("unicode", R"("Zoë 日")") +
                                one("data", R"("0AFF")") + one("decimal", "-12.35") +
                                one("set", R"({"Item": ["x","y z"]})") + one("runs", "1") +
                                R"("People": {"Row": [{"id": 1,"name": "Ada"},{"id": 2}]})";
    for (int i = 0; i < 2; ++i) // "runs" stays 1
        EXPECT_EQ(client.post("examples", "application/json", request).body,
                  R"({"valuesResponse":  {"sequence": 0,"Results":  {)" + results + "}}}");

    // A request without values gets a default for each type: false, 0, empty text, and a decimal
    // that keeps its two places as 0.00.
    std::string nothing = client.post("examples", "text/xml", "<values/>").body;
    for (const char *value : {"<yes>false</yes>", "<int>0</int>", "<real>0</real>", "<string></string>",
                              "<data></data>", "<decimal>0.00</decimal>", "<set></set>", "<runs>1</runs>"})
        EXPECT_NE(nothing.find(value), nothing.npos) << value << " in " << nothing;
    struct
    {
        const char *value, *code;
    } refused[] = {
        {"<data>0g</data>", "1409"},
        {"<set format='zip'/>", "1409"},
        {"<people format='deserialized' id='0'/>", "1409"},
        {"<people id='1'/>", "1409"},
        {"<people format='raw' __binary__='base64'>AQAAAP////8=</people>", "3001"}, // a name of 4 GB
    };
    for (auto &bad : refused) {
        std::string reply = client.post("examples", "text/xml", "<values>"s + bad.value + "</values>").body;
        EXPECT_NE(reply.find("<Code>"s + bad.code + "</Code>"), reply.npos) << reply;
    }
}

TEST_F(NodeTest, TheWorkflowChoosesRepairsAndKeepsItsLimits)
{
    HttpClient client(port);
    // The answer is a piece of text that the body must contain, so results and error messages are
    // checked in the same way. The last case sets both limits with room to spare and gets the same
    // answer as the first.
    struct
    {
        const char *parameters, *answer;
    } cases[] = {
        {"rows=10&keep=1", "counted"},
        {"", "repaired: a part is missing"},
        {"rows=1000000000000&_TimeLimit=200", "1407"},
        {"rows=1000000000000&keep=1&_MemoryLimit=50000000", "Memory limit exceeded"},
        {"rows=10&keep=1&_MemoryLimit=50000000&_TimeLimit=60000", "counted"},
    };
    for (auto &one : cases) {
        Reply reply = client.get("examples/steps/json?"s + one.parameters);
        EXPECT_NE(reply.body.find(one.answer), reply.body.npos) << one.parameters << ": " << reply.body;
    }
}

/// In the graph's order, as far as it has one: "b" and "c" have none.
TEST_F(NodeTest, OutputsOfOneResultShareIt)
{
    HttpClient client(port);
    // The order of "b" and "c" may differ from run to run, so each size is asked for twenty times.
    for (const char *rows : {"1", "5", "300"})
        for (int i = 0; i < 20; ++i) {
            Owned<IPropertyTree> reply(
                createPTreeFromJSONString(client.get("examples/outputs/json?rows="s + rows).body.c_str()));
            const IPropertyTree *results = reply->queryChild("outputsResponse/Results");
            ASSERT_TRUE(results);
            std::string letters;
            for (const IPropertyTree &row : eachMatch(*results, "Letters/Row")) {
                const std::string text = row.queryText("t");
                // A text is one letter 600 times. Rows whose memory was shared wrongly or
                // overwritten would mix letters, even where the number of rows is right.
                EXPECT_EQ(text, std::string(600, text[0]));
                letters += text[0];
            }
            EXPECT_EQ(letters.length(), 5 * size_t(atoi(rows)));
            // Only equal neighbours are merged, so each letter has to form one unbroken run:
            // "aabba" would become "aba" and match neither of the two orders.
            letters.erase(std::unique(letters.begin(), letters.end()), letters.end());
            EXPECT_TRUE(letters == "adbce" || letters == "adcbe") << letters;
            EXPECT_EQ(results->readInt("attempt/Row/attempt"), 2);
        }
}

/// In JSON and XML, whether the steps that call it run one by one or on several threads.
TEST_F(NodeTest, CallsOfOneLibraryShareTheResultThatItWrites)
{
    HttpClient client(port);
    for (const char *kind : {"json?rows=", "xml?rows="})
        for (const char *threads : {"", "&_parallelWorkflow=0"})
            for (const char *rows : {"1", "5", "300", "2", "6", "200"}) {
                const std::string body = client.get("examples/calls/"s + kind + rows + threads).body;
                const bool isJson = kind[0] == 'j';
                auto read = [&] {
                    return isJson ? createPTreeFromJSONString(body.c_str()) : createPTreeFromXMLString(body.c_str());
                };
                Owned<IPropertyTree> reply(read());
                // JSON finds a result by its name, XML by its position, so in XML the letters have
                // to be the first dataset and the notes the second.
                for (const char *path :
                     {isJson ? "callsResponse/Results/Letters/Row" : "Results/Result/Dataset[1]/Row",
                      isJson ? "callsResponse/Results/Noted/Row" : "Results/Result/Dataset[2]/Row"}) {
                    std::map<std::string, int> counts;
                    for (const IPropertyTree &row : eachMatch(*reply, path))
                        ++counts[row.queryText("t")];
                    for (char letter : {'a', 'b', 'c', 'd'})
                        EXPECT_EQ(counts[std::string(600, letter)], atoi(rows)) << kind << rows << threads;
                    // Looking up the four letters above has added any that were missing with a
                    // count of 0. A size of more than four therefore means that some row has a
                    // text that no step should have written.
                    EXPECT_EQ(counts.size(), 4u);
                }
            }
}

// Puts a header of four bytes before the content: the kind, two zeros and the length. The length
// has one byte, so the content must stay below 256 bytes. The opening request of streamRows has 49
// bytes and gets 0, 0, 0, 49.
static std::string inBlock(const std::string &content, char kind = 0)
{
    return std::string{kind, 0, 0, char(content.size())} + content;
}

/// An answer with rows, for a client that was asked for them.
static std::string sendRows(const std::string &rows) { return inBlock("D\0\0\0\0\0\0\0\0p1\0"s + rows, '\x80'); }

/// Asks for "values" as a native client that sends the rows of a dataset when it is asked for them.
static std::string streamRows(unsigned short port, const std::vector<std::string> &answers)
{
    Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 5000));
    auto say = [&](const std::string &bytes) { socket->write(size32_t(bytes.size()), bytes.data()); };
    // The id "p1" stands in place of the rows. The node repeats it when it wants some, which is
    // how the loop below recognises a request.
    say(inBlock("<values format='ascii'><people id='p1'/></values>"));
    std::string heard;
    size_t answered = 0;
    char bytes[4096];
    try {
        // The loop has no exit of its own: it ends when read throws, either because the node has
        // closed the connection or after a minute of silence.
        for (;;) {
            heard.append(bytes, socket->read(1, sizeof(bytes), bytes, 60000));
            // One read may bring several requests or a part of one. What follows a request stays
            // in the buffer until more bytes complete it. What came before it is erased, so the
            // function returns what the node sent after its last request.
            for (size_t asked; (asked = heard.find("p1\0"s)) != heard.npos; heard.erase(0, asked + 3)) {
                EXPECT_EQ(heard[asked - 9], 'D');
                // When the prepared answers are used up, four zero bytes follow: a header with the
                // length 0, which tells the node that there are no more rows.
                say(answered < answers.size() ? answers[answered++] : "\0\0\0\0"s);
            }
        }
    } catch (ISocketException *e) {
        Owned<ISocketException> closed(e);
        // A connection closed by the node is the expected end. A timeout means that the node was
        // still waiting, or had forgotten to close.
        EXPECT_NE(e->errorCode(), SocketTimeout);
    }
    return heard;
}

// A row has four bytes for the id, four for the length of the name, lowest byte first, and then
// the name: 4 + 4 + 3 = 11 bytes here.
static const std::string ada = "\1\0\0\0\3\0\0\0Ada"s, eve = "\2\0\0\0\3\0\0\0Eve"s; // rows with an id and a name

TEST_F(NodeTest, ANativeClientStreamsItsRows)
{
    std::string reply = streamRows(port, {sendRows(ada), sendRows(eve + ada)});
    EXPECT_NE(reply.find("1,Ada\n2,Eve\n1,Ada\n"), reply.npos) << reply;
    EXPECT_EQ(streamRows(port, {}).find("Ada"), std::string::npos);
    // The first bad answer cuts a row of 11 bytes after 9, in the middle of its name. The second
    // ends before the "p1" that says which dataset it belongs to.
    for (const std::string &bad : {sendRows(ada.substr(0, 9)), inBlock("D\0\0\0\0"s, '\x80')}) {
        reply = streamRows(port, {bad});
        EXPECT_NE(reply.find("Exception"), reply.npos) << reply;
    }
}

/// The rules deny the name "Eve" and the id 77, which no text of the request shows if the rows are in their stored
/// form.
TEST_F(NodeTest, RulesByContentReadEverySpelling)
{
    HttpClient client(port);
    // The ampersand is escaped twice, since parsing the update removes one level. The pattern then
    // matches a value in its escaped form, as XML would show it.
    const std::string update =
        "<control:aclupdate><ACL><Access allow='0' query='\\bEve\\b|\\b77\\b|A&amp;amp;T'/></ACL></control:aclupdate>";
    ASSERT_EQ(client.post("", "text/xml", update).status, 200);
    struct
    {
        const char *contentType, *body;
        int status;
    } cases[] = {
        {"text/xml", "<values><string>Ada</string></values>", 200},
        {"text/xml", "<values><string>Eve</string></values>", 403},
        {"text/xml", "<values><string __binary__='base64'>QWRh</string></values>", 200},
        {"text/xml", "<values><string __binary__='base64'>RXZl</string></values>", 403},
        {"text/xml", "<values><string __binary__='base64'>QSZU</string></values>", 403}, // A&T
        {"application/json", R"({"values": {"string": {"@__binary__": "base64", "#value": "RXZl"}}})", 403},
        {"text/xml", "<values><people format='raw' __binary__='base64'>AQAAAAMAAABBZGE=</people></values>", 200},
        {"text/xml", "<values><people format='raw' __binary__='base64'>AQAAAAMAAABFdmU=</people></values>", 403},
        {"text/xml", "<values><people format='raw' __binary__='base64'>TQAAAAMAAABBZGE=</people></values>", 403},
    };
    for (auto &request : cases)
        EXPECT_EQ(client.post("examples", request.contentType, request.body).status, request.status) << request.body;
    EXPECT_NE(streamRows(port, {sendRows(ada), sendRows(ada)}).find("1,Ada\n1,Ada\n"), std::string::npos);
    // The first block passes and the second is refused, so the rule has to be applied to each
    // block that arrives and not just to the request that opened the connection.
    const std::string reply = streamRows(port, {sendRows(ada), sendRows(eve)});
    EXPECT_EQ(reply.find("2,Eve"), reply.npos) << reply;
    EXPECT_NE(reply.find("not allowed"), reply.npos) << reply;
}

// ---- Workunits -----------------------------------------------------------------------------------------------------

class WorkUnitsOfNode : public NodeTest
{
protected:
    // The queue name has to be the one that submit uses, or the node would not see its workunits.
    // The settings are made in the constructor, which runs before SetUp.
    WorkUnitsOfNode() { settings = "{queueNames: jobs, QuirnFarmProcess: [{}, {public: false}, {port: 0}]}"; }
    void SetUp() override
    {
        NodeTest::SetUp();
        // This configuration is for the test process and not for the node, but both have to name
        // the same store directory.
        std::string yaml = "quirn:\n  storeDirectory: " + storeDirectory() + "\n";
        const char *argv[] = {"test", nullptr};
        config.take(loadConfiguration(yaml.c_str(), argv, "quirn", "QUIRN_TEST", nullptr));
        Owned<IGroup> servers(createIGroup(".", 7070));
        ASSERT_TRUE(initClientProcess(servers.get(), StoreRoleTool, 5000, true));
    }
    void TearDown() override
    {
        // Closes down in the reverse order of SetUp: first what uses the store, then the
        // connection to it, then the configuration, and the node last.
        clientShutdownWorkUnit();
        closedownClientProcess();
        releaseComponentConfig();
        NodeTest::TearDown();
    }
    /// Has the node run a query as a workunit, to its end.
    Owned<IConstWorkUnit> submit(const char *query, const char *parameters, const char *option = nullptr)
    {
        Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
        // The published entry holds the id of the workunit it was made from. That one serves as
        // the model for the new workunit.
        Owned<IPropertyTree> published(resolveQueryAlias("examples", query));
        Owned<IConstWorkUnit> model(factory->open(published->queryAttribute("@wuid")));
        Owned<IWorkUnit> made(createQueryWorkUnit(*model, "ann"));
        made->queryTree()->addChild(nullptr, createPTreeFromXMLString(parameters));
        if (option)
            made->setOption(option, "1");
        const std::string wuid = made->queryId();
        // Lets go of the writable workunit before its id enters the queue, so that the node does
        // not find it still held here. The id was copied to a string first because it must outlive
        // the object.
        made.clear();

        Owned<IJobQueue> queue(createJobQueue("jobs"));
        queue->connect();
        queue->enqueue(wuid.c_str(), 0);
        Owned<IConstWorkUnit> workunit;
        for (int i = 0; i < 3000; ++i) {
            // Opened again in each round, so that the state is the one the store has now and not
            // the one at the first look.
            workunit.take(factory->open(wuid.c_str()));
            const WUState state = workunit->getState();
            if (state == WUStateCompleted || state == WUStateFailed || state == WUStateAborted)
                break;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        // After some 30 seconds the workunit is returned in whatever state it is, so callers have
        // to check the state themselves.
        return workunit;
    }

private:
    Owned<IPropertyTree> config;
};

TEST_F(WorkUnitsOfNode, ShareWhatOneOfThemHasBuilt)
{
    // The order matters. The second case asks for 6 but gets the 5 that the first has built for
    // version 1. Version 2 is new and is built with its own count, 7.
    struct
    {
        const char *parameters;
        char count;
    } cases[] = {
        {"<Parameters><version>1</version><count>5</count></Parameters>", 5},
        {"<Parameters><version>1</version><count>6</count></Parameters>", 5},
        {"<Parameters><version>2</version><count>7</count></Parameters>", 7},
    };
    for (auto &one : cases) {
        Owned<IConstWorkUnit> workunit = submit("stock", one.parameters);
        ASSERT_EQ(workunit->getState(), WUStateCompleted) << tail();
        Owned<IWorkUnitResult> stock(workunit->getResult("Stock", 0));
        ASSERT_TRUE(stock);
        EXPECT_EQ(stock->getTotalRows(), 2u);
        MemoryBuffer rows;
        unsigned length;
        void *data;
        Variable2IDataVal value(&length, &data);
        stock->getRaw(value, nullptr);
        rows.takeOver(length, data);
        // The two rows have 4 + 5 + 8 = 17 and 4 + 4 + 8 = 16 bytes, 33 together. Byte 9 comes
        // right after the text of the first row and is the lowest byte of its count. The length is
        // asserted so that the index below stays within the buffer.
        ASSERT_EQ(length, 4 + 5 + 8 + 4 + 4 + 8u);
        EXPECT_EQ(rows.toByteArray()[9], one.count) << one.parameters;
    }
}

TEST_F(WorkUnitsOfNode, LeaveNothingOnAgents)
{
    EXPECT_EQ(submit("spread", "<Parameters/>")->getState(), WUStateCompleted) << tail();
    // The agent may unload the query after the workunit has been marked as completed, so the log
    // gets up to five seconds to show it.
    for (int i = 0; i < 500 && tail().find("Unload received for channel 1") == std::string::npos; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NE(tail().find("Unload received for channel 1"), std::string::npos) << tail();
}

TEST_F(WorkUnitsOfNode, AreTakenAgainSoonAfterTheStoreWasAway)
{
    HttpClient client(port);
    EXPECT_EQ(client.get("control/lockPilk").status, 200);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(client.get("control/unlockPilk").status, 200);
    const auto returned = std::chrono::steady_clock::now();
    EXPECT_EQ(submit("spread", "<Parameters/>")->getState(), WUStateCompleted) << tail();
    // submit would wait for about 30 seconds, so this is the stricter bound: the node has to take
    // up work soon after the unlocking, and not just at some time.
    EXPECT_LT(std::chrono::steady_clock::now() - returned, std::chrono::seconds(20));
}

TEST_F(WorkUnitsOfNode, RunUnderTheDebugger)
{
    HttpClient client(port);
    Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
    for (WUState end : {WUStateCompleted, WUStateAborted}) {
        // submit returns when the workunit has ended, but a query under the debugger stops until
        // it is told to go on. It therefore needs a thread of its own while this one gives the
        // commands.
        auto run = std::async(std::launch::async, [this] { return submit("planets", "<Parameters/>", "Debug"); });
        std::string sessions;
        size_t place = std::string::npos;
        for (int i = 0; i < 3000 && place == std::string::npos; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            sessions = client.get("control/activeQueries").body;
            place = sessions.find("uid='");
        }
        // If the test ends here, the destructor of the future still waits until submit has
        // returned.
        ASSERT_NE(place, std::string::npos) << sessions;
        // Skips the five characters of uid=' and reads up to the next quote. With uid='W1' at
        // place 0, the quote is at 7 and the length is 7 - 0 - 5 = 2.
        const std::string wuid = sessions.substr(place + 5, sessions.find('\'', place + 5) - place - 5);
        auto command = [&](const char *name) {
            return client.post("", "text/xml", "<debug:"s + name + " uid='" + wuid + "'/>").body;
        };
        // The session is listed before the query has come to its first stop, so the state of the
        // workunit is looked at after the debugger reports one.
        while (command("status").find("running=\"false\"") == std::string::npos)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Owned<IConstWorkUnit> workunit(factory->open(wuid.c_str()));
        for (int i = 0; i < 3000 && workunit->getState() != WUStateDebugPaused; ++i) // readers look once a second
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(workunit->getState(), WUStateDebugPaused);
        if (end == WUStateAborted)
            requestAbort(wuid.c_str());
        else
            command("run");
        EXPECT_EQ(run.get()->getState(), end) << tail();
    }
}
