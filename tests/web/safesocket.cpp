#include "platform/web/safesocket.h"
#include "platform/runtime/textwriters.h"
#include "platform/web/httpreply.h"
#include "platform/web/replybuffer.h"
#include "tests/kit/httpdate.h"
#include "tests/kit/soon.h"
#include "tests/streams/support.h"

#include <atomic>
#include <gmock/gmock.h>
#include <random>
#include <sys/socket.h>
#include <thread>

using namespace std::string_literals;

namespace {

/// Both ends of a connection: the server's as a safe socket, the client's as it is.
class ConversationTest : public testing::Test
{
protected:
    ConversationTest() { connect(); }
    void connect()
    {
        IpAddress loopback("127.0.0.1");
        Owned<IListenSocket> listener(createListenSocket(0, 5, &loopback));
        client.take(connectSocket(SocketEndpoint(loopback, listener->queryPort()), 5000));
        server.take(new SafeSocket(listener->accept(5000)));
    }
    void say(const std::string &bytes) { client->write(size32_t(bytes.size()), bytes.data()); }
    std::string hear(size_t length)
    {
        std::string bytes(length, 0);
        if (length)
            client->read(size32_t(length), size32_t(length), bytes.data(), 5000);
        return bytes;
    }
    /// What the client has got until the server closes.
    std::string hearAll()
    {
        server.clear();
        std::string all;
        char bytes[1000];
        try {
            for (;;)
                all.append(bytes, client->read(1, sizeof(bytes), bytes, 5000));
        } catch (ISocketException *e) {
            Owned<ISocketException> caught(e);
        }
        return all;
    }
    bool read(HttpHelper *http = nullptr, unsigned maxBlock = 100000)
    {
        return server->readBlocktms(text, 5000, http, continuationNeeded, isStatus, maxBlock);
    }

    /// The result "Out" with one row x = value, as a query writes it.
    void writeResult(FlushingStringBuffer &out, int value)
    {
        out.startDataset("Dataset", "Out", 0);
        if (out.queryIsRaw()) {
            out.append(4, &value);
        } else if (out.queryMarkup() == MarkupFmt_JSON) {
            CommonJsonWriter writer(XWFnoindent, 1, &out);
            writer.outputBeginNested(nullptr, false);
            writer.outputInt(value, 4, "x");
            writer.outputEndNested(nullptr);
        } else if (out.queryMarkup() == MarkupFmt_XML) {
            CommonXmlWriter writer(0, 1, &out);
            writer.outputBeginNested("Row", false);
            writer.outputInt(value, 4, "x");
            writer.outputEndNested("Row");
        } else {
            out.appendFormat("%d\n", value);
        }
        out.incrementRowCount();
        out.flush(false);
    }
    Owned<FlushingStringBuffer> nativeBuffer(bool isBlocked, TextMarkupFormat markup, bool isRaw)
    {
        return Owned<FlushingStringBuffer>(
            new FlushingStringBuffer(server.get(), isBlocked, markup, isRaw, false, logger));
    }
    void answerNative(bool isBlocked = false, TextMarkupFormat markup = MarkupFmt_XML, bool isRaw = false)
    {
        writeResult(*nativeBuffer(isBlocked, markup, isRaw), 1);
    }
    void endNative() { server->write("\0\0\0", 4); }

    /// One member of an HTTP reply, as a response composes it.
    void answerHttp(const HttpHelper &http, const char *query, unsigned sequence, int value, bool resultOnly = false)
    {
        bool isJson = http.responseMarkup() == MarkupFmt_JSON;
        Owned<FlushingStringBuffer> out(new FlushingStringBuffer(
            server.get(), false, isJson ? MarkupFmt_JSON : MarkupFmt_XML, false, true, logger));
        if (resultOnly) {
            server->queryReply().setAdaptiveRoot(true);
            out->startDataset(nullptr, "Out", 0, nullptr, true);
            out->appendFormat("[{\"x\": %d}]", value);
        } else {
            writeResult(*out, value);
        }
        out->flush(true);

        ReplyMemberScope member(*server);
        StringBuffer head, tail;
        if (isJson) {
            head.appendFormat("\"%sResponse\":  {\"sequence\": %u,\"Results\":  {", query, sequence);
            tail.append("}}");
        } else {
            head.appendFormat("<%sResponse xmlns=\"urn:zorvsystems:oxt:%s\" sequence=\"%u\"><Results><Result>", query,
                              query, sequence);
            tail.appendFormat("</Result></Results></%sResponse>", query);
        }
        if (!resultOnly)
            server->write(head.text(), head.length());
        out->movePayload(*server);
        if (!resultOnly)
            server->write(tail.text(), tail.length());
    }

    QuietLogger logger;
    Owned<ISocket> client;
    Owned<SafeSocket> server;
    StringBuffer text;
    bool continuationNeeded = false, isStatus = false;
};

const std::string nativeRow = "\0\0\0\x35<Dataset name=\"Out\">\n <Row><x>1</x></Row>\n</Dataset>\n"s;
const std::string replyEnd = "\0\0\0\0"s;

TEST_F(ConversationTest, NativeRepliesByFormat)
{
    say("\0\0\0\x13<foo><x>1</x></foo>"s);
    ASSERT_TRUE(read());
    EXPECT_STREQ(text.text(), "<foo><x>1</x></foo>");
    struct
    {
        bool isBlocked;
        TextMarkupFormat markup;
        bool isRaw;
        std::string reply;
    } cases[] = {{false, MarkupFmt_XML, false, nativeRow},
                 {false, MarkupFmt_Unknown, false, "\0\0\0\x08[Out]\n1\n"s},
                 {true, MarkupFmt_XML, false,
                  "\x80\0\0\x3eR\0\0\0\0Out\0<Dataset name=\"Out\">\n <Row><x>1</x></Row>\n</Dataset>\n"s},
                 {true, MarkupFmt_Unknown, true, "\x80\0\0\x0dR\0\0\0\0Out\0\x01\0\0\0"s}};
    for (auto &c : cases) {
        answerNative(c.isBlocked, c.markup, c.isRaw);
        EXPECT_EQ(hear(c.reply.size()), c.reply);
    }
    // A raw result without rows is still a result, and a scalar has its bytes alone.
    nativeBuffer(true, MarkupFmt_Unknown, true)->startDataset("Dataset", "None", 2);
    EXPECT_EQ(hear(14), "\x80\0\0\x0aR\0\0\0\2None\0"s);
    {
        auto total = nativeBuffer(true, MarkupFmt_Unknown, true);
        total->startScalar("Total", 1);
        int64_t two = 2;
        total->append(8, &two);
    }
    EXPECT_EQ(hear(23), "\x80\0\0\x13R\0\0\0\1Total\0\2\0\0\0\0\0\0\0"s);
    server->sendHeartBeat(logger);
    EXPECT_EQ(hear(5), "\x80\0\0\1H"s);
}

TEST_F(ConversationTest, ErrorsAndSeveralRequestsOnOneConnection)
{
    say("\x80\0\0\x14"
        "C<foo><x>1</x></foo>"
        "\0\0\0\x13<foo><x>1</x></foo>\0\0\0\0"s);
    ASSERT_TRUE(read());
    EXPECT_TRUE(continuationNeeded);
    answerNative();
    ASSERT_TRUE(read());
    EXPECT_FALSE(continuationNeeded);
    answerNative();
    endNative();
    EXPECT_EQ(hear(2 * nativeRow.size() + 4), nativeRow + nativeRow + replyEnd);
    ASSERT_TRUE(read());
    EXPECT_TRUE(isStatus);
    server->write("OK", 2);
    EXPECT_EQ(server->bytesOut(), 2u);
    EXPECT_EQ(hear(2), "OK");
    server->sendException(1403, "Unknown query bar", logger);
    endNative();
    std::string error = "\x80\0\0\x63"
                        "E<Exception><Source>Quirn</Source><Code>1403</Code><Message>Unknown query "
                        "bar</Message></Exception>\0\0\0\0"s;
    EXPECT_EQ(hear(error.size()), error);
    client->close();
    EXPECT_FALSE(read());
    EXPECT_TRUE(soon([&] { return !server->checkConnection(); }));
}

TEST_F(ConversationTest, BadNativeBlocksAreAnsweredAndEndTheConnection)
{
    for (const std::string &bytes : {"\x80\0\0\2Xx"s, "\x80\0\0\0"s, "\0\2\0\0"s, "\x7f\xff\xff\xff"s}) {
        connect();
        say(bytes);
        std::string error = errorOf([&] { read(); });
        EXPECT_EQ(error.substr(0, 18), "3210: Bad request:") << error;
        std::string head = hear(4);
        EXPECT_EQ(hear(byte(head[3]))[0], 'E');
        EXPECT_EQ(hear(4), replyEnd);
    }
}

TEST_F(ConversationTest, StoredValuesStreamOnDemand)
{
    server->setRestWait(0); // which is for requests alone
    say("\0\0\0\x01x"s);
    ASSERT_TRUE(read());
    MemoryRoom room(requestMemory);
    MemoryBuffer block;
    say("\x80\0\0\x10"
        "D\0\0\0\0"s);
    std::thread slow([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        say("\0\0\0\0d1\0\1\0\0\0"s);
    });
    EXPECT_TRUE(server->askClient("d1", 0, 5000, room, block));
    slow.join();
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(block.toByteArray()), block.length()),
              "D\0\0\0\0\0\0\0\0d1\0\1\0\0\0"s);
    block.clear();
    say("\0\0\0\0"s);
    EXPECT_FALSE(server->askClient("d1", 4, 5000, room, block));
    EXPECT_EQ(hear(32), "\x80\0\0\x0c"
                        "D\0\0\0\0\0\0\0\0d1\0"
                        "\x80\0\0\x0c"
                        "D\0\0\0\0\0\0\0\4d1\0"s);
    say("\0\0\0\4Dabc"s);
    EXPECT_EQ(errorOf([&] { server->askClient("d1", 4, 5000, room, block); }),
              "3211: Malformed data block from client");
    block.clear();
    requestMemory.set(100000);
    MemoryRoom ofOtherRows(requestMemory);
    ofOtherRows.set(70000);
    say("\0\0\xc3\x50"s + std::string(50000, 'D'));
    EXPECT_EQ(errorOf([&] { server->askClient("d1", 4, 5000, room, block); }),
              "3211: The client has sent 50000 bytes at once, and there is no memory for so much: send less");
    requestMemory.set(1 << 30);
    EXPECT_EQ(errorOf([&] { server->askClient("d1", 4, 50, room, block); }).substr(0, 2), "-6");
    say("\x7f\0\0\0D"s); // who announces much and falls silent gets no more time for it
    EXPECT_EQ(errorOf([&] { server->askClient("d1", 4, 50, room, block); }).substr(0, 2), "-6");
}

TEST_F(ConversationTest, TextResultsNeverMix)
{
    std::string row(1000, 'a');
    auto first = nativeBuffer(false, MarkupFmt_Unknown, false), second = nativeBuffer(false, MarkupFmt_Unknown, false);
    first->startDataset("Dataset", "A", 0);
    second->startDataset("Dataset", "B", 1);
    for (unsigned i = 0; i < 100; ++i)
        for (auto *buffer : {first.get(), second.get()}) {
            buffer->append(1000, row.data());
            buffer->incrementRowCount();
            buffer->flush(false);
        }
    second.clear();
    first.clear();
    endNative();
    std::string all;
    StringBuffer text;
    Owned<SafeSocket> reader(new SafeSocket(client.getLink()));
    while (reader->readBlocktms(text, 5000, 100000))
        ;
    std::string rows;
    for (unsigned i = 0; i < 100; ++i)
        rows += row;
    EXPECT_EQ(text.text(), "[A]\n" + rows + "[B]\n" + rows);
}

TEST_F(ConversationTest, AClientReadsRepliesBlockByBlock)
{
    answerNative();
    server->sendHeartBeat(logger);
    answerNative(true, MarkupFmt_Unknown, true);
    server->sendException(1407, "too <late>", logger);
    endNative();
    server->write("next", 4);
    Owned<SafeSocket> reader(new SafeSocket(client.getLink()));
    StringBuffer reply;
    EXPECT_TRUE(reader->readBlocktms(reply, 5000, 100000));
    EXPECT_EQ(reply.text(), nativeRow.substr(4));
    NativeReplyBlock block;
    EXPECT_TRUE(reader->readReplyBlock(block, 5000, 100000));
    EXPECT_EQ(block.kind, 'R');
    EXPECT_STREQ(block.name.get(), "Out");
    EXPECT_EQ(block.data.length(), 4u);
    EXPECT_EQ(errorOf([&] { reader->readBlocktms(reply, 5000, 100000); }), "1407: too <late>");
    EXPECT_FALSE(reader->readBlocktms(reply, 5000, 100000));
    reader.clear();
    EXPECT_EQ(hear(4), "next"); // nothing was read ahead
}

class HttpTest : public ConversationTest
{
protected:
    HttpHelper http;

    std::string post(const char *target, const char *type, const std::string &body)
    {
        return "POST "s + target + " HTTP/1.1\r\nHost: h\r\nContent-Type: " + type +
               "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }
    void mode(const char *query, bool isArray = false)
    {
        http.setUseEnvelope(strstr(text.text(), "Envelope") != nullptr);
        server->queryReply().setMode(query, isArray, http);
    }
    std::string reply()
    {
        server->flush();
        server->flush();
        return withoutDates(hearAll());
    }
};

std::string ok(const char *type, const std::string &body, const char *status = "200 OK")
{
    return "HTTP/1.1 "s + status + "\r\nContent-Type: " + type + "\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\nConnection: close\r\n\r\n" + body;
}

const char xmlType[] = "text/xml; charset=utf-8";
const std::string xmlMember = "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\" sequence=\"0\"><Results><Result><Dataset "
                              "name=\"Out\">\n <Row><x>1</x></Row>\n</Dataset>\n</Result></Results></fooResponse>";
const std::string jsonMember = "\"fooResponse\":  {\"sequence\": 0,\"Results\":  {\"Out\": {\"Row\": [{\"x\": 1}]}}}";
const std::string soapStart = "<soap:Envelope xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\"><soap:Body>";
const std::string soapEnd = "</soap:Body></soap:Envelope>";

TEST_F(HttpTest, Xml)
{
    say(post("/any", "text/xml", "<foo><x>1</x></foo>"));
    ASSERT_TRUE(read(&http));
    EXPECT_STREQ(text.text(), "<foo><x>1</x></foo>");
    mode("foo");
    answerHttp(http, "foo", 0, 1);
    std::string expected = ok(xmlType, xmlMember);
    EXPECT_NE(expected.find("Content-Length: 161\r\n"), std::string::npos);
    EXPECT_EQ(reply(), expected);
}

TEST_F(HttpTest, SoapAndItsFault)
{
    say(post("/", "text/xml", soapStart + "<fooRequest><x>1</x></fooRequest>" + soapEnd));
    ASSERT_TRUE(read(&http));
    EXPECT_FALSE(isStatus);
    mode("foo");
    answerHttp(http, "foo", 0, 1);
    EXPECT_EQ(reply(), ok(xmlType, soapStart + xmlMember + soapEnd));
}

TEST_F(HttpTest, SoapFaultReplacesWhatWasGathered)
{
    say(post("/", "text/xml", soapStart + "<barRequest/>" + soapEnd));
    ASSERT_TRUE(read(&http));
    mode("bar");
    answerHttp(http, "bar", 0, 1);
    Owned<IException> error(makeError(1403, "Unknown query bar"));
    server->sendHttpException(http, error.get(), "bar", "404 Not Found");
    EXPECT_EQ(
        reply(),
        ok(xmlType,
           soapStart +
               "<soap:Fault><faultcode>soap:Server</faultcode><faultstring>Unknown query "
               "bar</faultstring><detail><Exception><Source>Quirn</Source><Code>1403</Code><Message>Unknown query "
               "bar</Message></Exception></detail></soap:Fault>" +
               soapEnd,
           "500 Internal Server Error"));
}

TEST_F(HttpTest, JsonOverPostAndKeepAlive)
{
    say(post("/any", "application/json", "{\"foo\": {\"x\": 1}}"));
    ASSERT_TRUE(read(&http));
    server->queryReply().setKeepAlive(true);
    mode("foo");
    answerHttp(http, "foo", 0, 1);
    std::string expected = ok("application/json", "{" + jsonMember + "}");
    EXPECT_NE(expected.find("Content-Length: 74\r\n"), std::string::npos);
    expected.replace(expected.find("close"), 5, "keep-alive");
    EXPECT_EQ(reply(), expected);
}

TEST_F(HttpTest, GetForOneResult)
{
    say("GET http://h/any/f%6fo/json/result(Out)/?x=1+2&x=%26&.trim=0 HTTP/1.0\r\nA: 1\r\na: 2\r\n\r\n");
    ASSERT_TRUE(read(&http));
    EXPECT_EQ(http.queryMethod(), HttpMethod::GET);
    EXPECT_STREQ(http.queryTarget(), "");
    EXPECT_STREQ(http.queryQueryName(), "foo");
    EXPECT_EQ(http.queryPathNodes().size(), 4u);
    EXPECT_STREQ(http.queryParameters().get("x"), "1 2");
    EXPECT_EQ(http.queryParameters().count(), 3u);
    EXPECT_FALSE(http.readParameter(".trim", true));
    EXPECT_STREQ(http.queryHeaders().get("A"), "1, 2");
    EXPECT_EQ(http.requestMarkup(), MarkupFmt_URL);
    mode("foo");
    answerHttp(http, "foo", 0, 1, true);
    EXPECT_EQ(reply(), ok("application/json", "[{\"x\": 1}]"));
}

// A connection does not read fields again that a client repeats, but a new connection has to.
TEST_F(HttpTest, RepeatedFieldsAreReadAsOnANewConnection)
{
    const std::string some[] = {
        "A: 1",          "A: 12", "a: 2",   "Content-Type: text/xml", "Expect: 100-continue", "Expect: more",
        "Content-Type:", "B",     "Host: h"};
    std::mt19937 random(1);
    auto outcome = [&](const std::string &request) {
        HttpHelper next;
        say(request);
        if (const int code = codeOf([&] { read(&next); })) {
            connect();
            return std::to_string(code);
        }
        const char *a = next.queryHeaders().get("A");
        return std::string(text.text()) + "|" + (a ? a : "none") + "|" + next.queryContentType();
    };
    Owned<ISocket> newClient;
    Owned<SafeSocket> newServer;
    std::string before, after;
    unsigned numRead = 0;
    for (int i = 0; i < 2000; ++i) {
        if (random() % 4 == 0)
            for (std::string *fields : {&before, &after}) {
                fields->clear();
                for (size_t n = random() % 3; n; --n)
                    *fields += some[random() % (random() % 8 ? 4 : std::size(some))] + "\r\n";
            }
        const std::string body(random() % 12, 'x');
        const std::string lengthStart = random() % 8 ? "Content-Length: " : "Content-Length: 2 ",
                          lengthEnd = random() % 4 ? "\r\n" : " \r\n";
        const std::string length =
            body.empty() && random() % 2 ? "" : lengthStart + std::to_string(body.size()) + lengthEnd;
        const std::string request = (random() % 2 ? "GET /any/x HTTP/1." : "POST /any/x HTTP/1.") +
                                    std::to_string(random() % 8 != 0) + "\r\nHost: h\r\n" + before + length + after +
                                    "\r\n" + body;
        const std::string repeated = outcome(request);
        std::swap(client, newClient);
        std::swap(server, newServer);
        connect();
        ASSERT_EQ(repeated, outcome(request)) << request;
        std::swap(client, newClient);
        std::swap(server, newServer);
        numRead += repeated.find('|') != repeated.npos;
    }
    EXPECT_GT(numRead, 1000u);
}

TEST_F(HttpTest, RequestArrays)
{
    Owned<IException> error(makeError(1999, "x too small"));
    say(post("/any", "text/xml", "<fooRequestArray/>"));
    ASSERT_TRUE(read(&http));
    mode("foo", true);
    answerHttp(http, "foo", 0, 1);
    server->sendHttpException(http, error.get(), "foo", "500 Internal Server Error");
    std::string xmlReply =
        ok(xmlType, "<fooResponseArray>" + xmlMember +
                        "<fooResponse xmlns=\"urn:zorvsystems:oxt:foo\"><Results><Result><Exception><Source>Quirn</"
                        "Source><Code>1999</Code><Message>x too "
                        "small</Message></Exception></Result></Results></fooResponse></fooResponseArray>");
    EXPECT_NE(xmlReply.find("Content-Length: 385\r\n"), std::string::npos);
    server->flush();
    EXPECT_EQ(withoutDates(hear(xmlReply.size() + dateFieldLength)), xmlReply);

    HttpHelper json;
    say(post("/any", "application/json", "{}"));
    ASSERT_TRUE(read(&json));
    server->queryReply().setMode("foo", true, json);
    answerHttp(json, "foo", 0, 1);
    try { // a member that fails half way leaves nothing
        ReplyMemberScope member(*server);
        server->write("half", 4);
        StringBuffer tooLongToCopy(100000, std::string(100000, 'x').data());
        server->queryReply().append(ReplyPart(std::move(tooLongToCopy), 0));
        throw 1;
    } catch (int) {
    }
    server->sendHttpException(json, error.get(), "foo", "500 Internal Server Error");
    EXPECT_EQ(reply(),
              ok("application/json",
                 "{\"fooResponseArray\": [{" + jsonMember +
                     "},{\"fooResponse\": {\"Results\": {\"Exception\": {\"Source\": \"Quirn\", \"Code\": 1999, "
                     "\"Message\": \"x too small\"}}}}]}"));
}

TEST_F(HttpTest, JsonErrorStatusProbeAndPassThrough)
{
    say("GET /any/bar/json HTTP/1.1\r\nHost: h\r\n\r\nGET / HTTP/1.1\r\nHost: h\r\n\r\nGET /any/x HTTP/1.0\r\n\r\n");
    ASSERT_TRUE(read(&http));
    Owned<IException> error(makeError(1403, "Unknown query bar"));
    server->sendHttpException(http, error.get(), "bar", "404 Not Found");
    HttpHelper probe, busy;
    ASSERT_TRUE(read(&probe)); // sends the reply before
    EXPECT_TRUE(isStatus);
    server->write("OK", 2);
    ASSERT_TRUE(read(&busy));
    server->queryReply().setMode("x", false, busy);
    server->queryReply().passThrough();
    server->write("busy", 4);
    EXPECT_EQ(reply(), ok("application/json",
                          "{\"barResponse\": {\"Results\": {\"Exception\": {\"Source\": \"Quirn\", \"Code\": 1403, "
                          "\"Message\": \"Unknown query bar\"}}}}",
                          "404 Not Found") +
                           ok("text/plain; charset=utf-8", "OK") + "busy");
}

TEST_F(HttpTest, RepliesHaveALimit)
{
    say(post("/any", "text/xml", "<foo/>"));
    ASSERT_TRUE(read(&http));
    replyMemory.set(1000000);
    const struct
    {
        unsigned numResults, length, ofOthers;
        MessageAudience audience; // an operator's error has status 503
    } cases[] = {{1, 2000000, 0, MSGAUD_user},
                 {1, 2000000, 100000, MSGAUD_user},
                 {4, 300000, 0, MSGAUD_operator},
                 {1, 2000000, 700000, MSGAUD_operator}};
    for (auto &c : cases) {
        server->queryReply().reset();
        server->queryReply().begin(http, 0, server->queryPlace());
        mode("foo");
        MemoryRoom others(replyMemory);
        others.set(c.ofOthers);
        QuietLogger logger;
        std::vector<Owned<FlushingStringBuffer>> results;
        EXPECT_EQ(errorOf([&] {
                      try {
                          for (const std::string text(1000, 'x'); results.size() < c.numResults;) {
                              results.emplace_back(
                                  new FlushingStringBuffer(server.get(), false, MarkupFmt_XML, false, true, logger));
                              for (unsigned i = 0; i < c.length; i += 1000)
                                  results.back()->append(text.c_str());
                          }
                      } catch (IException *e) {
                          EXPECT_EQ(e->errorAudience(), c.audience) << &c - cases;
                          throw;
                      }
                  }),
                  c.audience == MSGAUD_user
                      ? "3212: The reply is too large for totalMemoryLimit: ask for less at a time"
                      : "3212: Replies that were not read yet take all of totalMemoryLimit, and "
                        "the disk takes no more: try again later");
    }
    Owned<IException> error(makeError(3212, "too large"));
    server->sendHttpException(http, error.get(), "foo", "500 Internal Server Error");
    replyMemory.set(1 << 30);
    EXPECT_THAT(reply(), testing::HasSubstr("<Message>too large</Message>"));
}

TEST_F(HttpTest, ChunkedBodiesAndForms)
{
    say("POST /any/foo HTTP/1.1\r\nHost: h\r\nTransfer-Encoding: chunked\r\nExpect: 100-continue\r\n"
        "Content-Type: application/x-www-form-urlencoded; charset=utf-8\r\n\r\n"
        "4;note=1\r\na=b&\r\nC\r\nc=%20&d=%C3\xA4\r\n7\r\n%E4\xE4&e=\r\n0\r\nTrailer: x\r\n\r\n\0\0\0\0"s);
    ASSERT_TRUE(read(&http));
    EXPECT_STREQ(text.text(), "a=b&c=%20&d=%C3\xA4%E4\xE4&e=");
    EXPECT_STREQ(http.queryFormFields().get("c"), " ");
    EXPECT_STREQ(http.queryFormFields().get("d"), "äää");
    ASSERT_TRUE(read());
    EXPECT_TRUE(isStatus);
}

TEST_F(HttpTest, AnotherSocketGoesOnWithHalfARequest)
{
    const std::string next = "GET / HTTP/1.0\r\n\r\n", more = "\r\nExpect: 100-continue", end = "\r\n\r\n";
    const std::string requests[] = {
        "GET /any/foo/json?x=1 HTTP/1.1\r\nHost: h\r\nLong: " + std::string(100, 'x') + end,
        "\r\nPOST /any HTTP/1.1\r\nHost: h\r\nContent-Length: 5" + more + end + "<a/>\n",
        "POST /any HTTP/1.1\r\nHost: h\r\nTransfer-Encoding: chunked" + more + end + "3\r\n<a/\r\n1\r\n>\r\n0\r\n\r\n",
        "\0\0\0\4<a/>"s,
    };
    for (const std::string &request : requests) {
        HttpHelper uncut;
        connect();
        say(request);
        ASSERT_TRUE(read(&uncut));
        const std::string whole = text.text();
        for (size_t cut = 1; cut < request.size(); ++cut) {
            connect();
            server->setRestWait(0);
            say(request.substr(0, cut));
            HttpHelper first, second, third;
            EXPECT_EQ(
                codeOf([&] { (void)server->readBlocktms(text, 10, &first, continuationNeeded, isStatus, 100000); }),
                SocketTimeout)
                << request << cut;
            UnfinishedRequest unfinished;
            if (server->takeUnfinished(unfinished)) { // else it was the empty line
                server.take(new SafeSocket(linked(server->querySocket())));
                server->goOnWith(std::move(unfinished));
            }
            say(request.substr(cut) + next);
            ASSERT_TRUE(read(&second));
            EXPECT_EQ(text.text(), whole) << request << cut;
            ASSERT_TRUE(read(&third));
            EXPECT_TRUE(isStatus);
            const bool isContinued = request.find("Expect") != request.npos && cut == request.find(end) + 4;
            EXPECT_EQ(hear(isContinued ? 25 : 0), isContinued ? "HTTP/1.1 100 Continue\r\n\r\n" : "") << request << cut;
        }
    }
}

TEST_F(HttpTest, AClientStaysTheSameAfterAReplyThatItTookSlowly)
{
    connect();
    const uint64_t known = server->queryClient();
    EXPECT_NE(known, 0u);
    UnfinishedRequest next;
    next.addOthers("GET / HTTP/1.0\r\n\r\n");
    server->goOnWith(std::move(next));
    HttpHelper helper;
    ASSERT_TRUE(read(&helper));
    EXPECT_EQ(server->queryClient(), known);
}

TEST_F(HttpTest, HalfARequestStaysThoughItsClientHasNotTakenAllThatWasSent)
{
    connect();
    server->keepUnsent([](bool) {});
    const std::string before(20000000, 'x');
    server->write(before.data(), unsigned(before.size()));
    say("POST /any HTTP/1.1\r\nHost: h\r\nContent-Length: 5\r\nExpect: 100-continue\r\n\r\n");
    server->setRestWait(0);
    HttpHelper helper;
    EXPECT_EQ(codeOf([&] { (void)server->readBlocktms(text, 1000, &helper, continuationNeeded, isStatus, 100000); }),
              SocketTimeout);
    UnfinishedRequest next;
    ASSERT_TRUE(server->takeUnfinished(next));
    EXPECT_TRUE(server->takeUnsent(next));
    EXPECT_THAT(next.goOn().text(), testing::StartsWith("POST /any "));
}

// The body is longer than the room for a head, so it moves on from socket to socket as it comes.
TEST_F(HttpTest, OtherSocketsGoOnWithALongBody)
{
    std::mt19937 random(1);
    std::string body, chunks;
    for (unsigned i = 0; body.size() < 300000; i++)
        body += std::to_string(i) + (i % 7 ? " " : "\r\n");
    for (size_t at = 0, length; at < body.size(); at += length) {
        length = std::min<size_t>(body.size() - at, 1 + random() % (random() % 3 ? 40 : 90000));
        StringBuffer size;
        chunks += size.appendFormat("%zx\r\n", length).text() + body.substr(at, length) + "\r\n";
    }
    const uint32_t native = __builtin_bswap32(uint32_t(body.size()));
    const std::string requests[] = {
        "POST /any/foo HTTP/1.1\r\nHost: h\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body,
        "POST /any/foo HTTP/1.1\r\nHost: h\r\nTransfer-Encoding: chunked\r\n\r\n" + chunks + "0\r\nT: x\r\n\r\n",
        std::string(reinterpret_cast<const char *>(&native), 4) + body,
    };
    for (const std::string &request : requests) {
        connect();
        unsigned numSockets = 1;
        for (size_t at = 0, length; at < request.size(); at += length) {
            length = std::min<size_t>(request.size() - at, 1 + random() % 20000);
            const bool isLast = at + length == request.size();
            say(request.substr(at, length));
            server->setRestWait(isLast ? 1000 : 0);
            HttpHelper helper;
            if (isLast) {
                ASSERT_TRUE(read(&helper, 1000000));
                break;
            }
            ASSERT_EQ(
                codeOf([&] { (void)server->readBlocktms(text, 10, &helper, continuationNeeded, isStatus, 1000000); }),
                SocketTimeout);
            UnfinishedRequest unfinished;
            ASSERT_TRUE(server->takeUnfinished(unfinished));
            EXPECT_LT(unfinished.numOthers, 200u);
            server.take(new SafeSocket(linked(server->querySocket())));
            server->goOnWith(std::move(unfinished));
            numSockets++;
        }
        EXPECT_TRUE(body == text.text());
        EXPECT_GT(numSockets, 10u);
    }
}

TEST_F(HttpTest, RefusalsSayWhatIsWrong)
{
    std::string manyFields;
    for (int i = 0; i < 201; ++i)
        manyFields += "A" + std::to_string(i) + ": 1\r\n";
    struct
    {
        std::string head;
        const char *status, *field = "";
    } cases[] = {{"POST / HTTP/1.1\r\nHost: h\r\nTransfer-Encoding: gzip, chunked", "501 Not Implemented"},
                 {"POST / HTTP/1.1\r\nHost: h\r\nContent-Encoding: gzip", "415 Unsupported Media Type"},
                 {"POST / HTTP/1.1\r\nHost: h\r\nExpect: tea", "417 Expectation Failed"},
                 {"POST / HTTP/1.0\r\nContent-Length: 99999999999999999999999", "413 Content Too Large"},
                 {"POST / HTTP/2.0", "505 HTTP Version Not Supported"},
                 {"PUT / HTTP/1.1", "405 Method Not Allowed", "Allow: GET, HEAD, POST\r\n"},
                 {"GET / HTTP/1.1\r\n" + manyFields, "431 Request Header Fields Too Large"},
                 {"GET /" + std::string(70000, 'a') + " HTTP/1.1", "431 Request Header Fields Too Large"}};
    for (auto &c : cases) {
        connect();
        HttpHelper request;
        say(c.head + "\r\n\r\n");
        EXPECT_EQ(errorOf([&] { read(&request); }), "3210: Bad request: "s + c.status) << c.head.substr(0, 80);
        std::string expected =
            "HTTP/1.1 "s + c.status + "\r\n" + c.field + "Content-Length: 0\r\nConnection: close\r\n\r\n";
        EXPECT_EQ(withoutDates(hear(expected.size() + dateFieldLength)), expected);
    }
}

TEST_F(HttpTest, RequestsThatCouldBeReadInTwoWaysAreRefused)
{
    const std::string host = " HTTP/1.1\r\nHost: h", post = "POST /" + host + "\r\n", end = "\r\n\r\n",
                      chunked = post + "Transfer-Encoding: chunked\r\n\r\n";
    const std::string refused[] = {
        // the body
        post + "Content-Length: 3\r\nTransfer-Encoding: chunked" + end,
        post + "Content-Length: 3\r\nContent-Length: 4" + end,
        post + "Content-Length: +3" + end,
        post + "Content-Length : 3" + end,
        "POST / HTTP/1.0\r\nTransfer-Encoding: chunked" + end,
        chunked + "3\n<a>\r\n0" + end,
        chunked + "3;a\n<a>\r\n0" + end,
        chunked + "3\r\n<a>\n0" + end,
        chunked + "3 3\r\n<a>\r\n0" + end,
        chunked + "3 \r\n<a>\r\n0" + end,
        chunked + "3;\r\n<a>\r\n0" + end,
        chunked + "0\r\nGET / HTTP/1.0" + end,
        // lines and fields
        "POST / HTTP/1.1\nHost: h" + end,
        post + "A: 1\n\r\n",
        post + "A: 1\r\n b" + end,
        post + "A: 1\rB: 2" + end,
        post + "A[: 1" + end,
        post + "\xE4: 1" + end,
        post + "A: \x01" + end,
        post + "A: 1\0"s + end,
        // the host
        "GET / HTTP/1.1" + end,
        post + "Host: h" + end,
        "GET / HTTP/1.0\r\nHost: a/b" + end,
        "GET http://a?/any/foo HTTP/1.0\r\nHost: " + end,
        // the path
        "GET http:///any" + host + end,
        "GET http://a@b/any" + host + end,
        "GET ?/any" + host + end,
        "GET " + host + end,
        "GET /control#/any" + host + end,
        "GET /any\t/foo" + host + end,
    };
    for (const std::string &request : refused) {
        connect();
        HttpHelper http;
        say(request);
        EXPECT_EQ(errorOf([&] { read(&http); }), "3210: Bad request: 400 Bad Request") << request;
    }
    const std::string taken[] = {
        "GET http://a" + host + end,
        "GET / HTTP/1.2\r\nHost: a" + end,
        "GET http://[::1%25eth0]:9876/" + host + end,
        "GET / HTTP/1.1\r\nHost: my_nodes.example:80\r\nA: \xE4\t1" + end,
        "GET / HTTP/1.1\r\nHost:" + end,
        "GET /" + host + "\r\nTransfer-Encoding: Chunked" + end + "3 ; a=\"\t\"\r\n<a>\r\n0\r\nA: 1" + end,
    };
    for (const std::string &request : taken) {
        connect();
        HttpHelper http;
        say(request);
        EXPECT_TRUE(read(&http) && isStatus) << request;
    }
}

} // namespace
