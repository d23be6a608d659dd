// What agents work with: request packets, their logger and their context.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kzncontext/filecallback.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "kzn/kznstate/package.h"
#include "platform/tree/xml.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"
#include "tests/kit/file.h"
#include "tests/kit/transport.h"
#include "tests/kzncontext/support.h"

#include <thread>

using testing::HasSubstr;

namespace {
// Request packets are built byte by byte and parsed, and an agent's logger, an agent's context and
// the answer to a file callback are then tried on them. packetBytes supplies the raw bytes, a
// header with the given body behind it. What would go out over the network lands in a Transport,
// which keeps the last packet sent, the file of the last abort and the rows that a RowsPacker
// flushes. Packers refer to the list they fill, so the Transport has to outlive them. Several
// tests set the global mergeAgentStatistics and leave it set.
class RowsPacker : public CInterfaceOf<IMessagePacker>
{
public:
    explicit RowsPacker(std::vector<std::string> &sent) : sent(sent) {}
    void *getBuffer(unsigned len, bool) override
    {
        row.resize(len);
        return row.data();
    }
    // The row is taken from the member that getBuffer handed out, not from the pointer passed in,
    // so a getBuffer has to come before each putBuffer. A smaller len cuts the row: getBuffer for
    // 10 and putBuffer with 4 keep 4 bytes.
    void putBuffer(const void *, unsigned len, bool) override { rows.push_back(row.substr(0, len)); }
    void flush() override { sent.insert(sent.end(), rows.begin(), rows.end()); }
    // Puts what follows the header of first ahead of the rows collected so far: 20 bytes with a
    // header of 16 give a first row of 4. headerLength must not exceed the length of first, as the
    // unsigned difference would wrap.
    void flushBehind(const MemoryBuffer &first, unsigned headerLength) override
    {
        sent.emplace_back(reinterpret_cast<const char *>(first.toByteArray()) + headerLength,
                          first.length() - headerLength);
        flush();
    }
    void sendMetaInfo(const void *, unsigned) override {}
    unsigned size() const override { return 0; }

private:
    std::string row;
    std::vector<std::string> rows;
    std::vector<std::string> &sent;
};

/// The transport, as far as these tests go.
class Transport : public PlainTransport
{
public:
    std::vector<std::string> replyRows;
    Linked<IQuirnQueryPacket> sent;
    std::string aborted; // the file of a callback

    void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &) override { sent.set(packet); }
    void sendAbortCallback(const QuirnPacketHeader &, const char *lfn, const IQuirnContextLogger &) override
    {
        aborted = lfn;
    }
    IMessagePacker *createOutputStream(const QuirnPacketHeader &, bool, const IQuirnContextLogger &) override
    {
        return new RowsPacker(replyRows);
    }
};

// The body is appended by its size and not as a C string, so zeros inside it survive. The header's
// numbers show up again in the tests: query hash 1, uid 10, channel 2 and sequence 3.
MemoryBuffer packetBytes(std::string_view body, unsigned activityId = 7, uint16_t continueSequence = 0)
{
    QuirnPacketHeader header(RemoteActivityId{1, activityId}, 10, 2, 3);
    header.continueSequence = continueSequence;
    MemoryBuffer bytes(sizeof(header), &header);
    bytes.append(body.size(), body.data());
    return bytes;
}

using namespace std::string_literals;
using namespace std::string_view_literals;

TEST(RequestPackets, AreReadWithinTheirBytes)
{
    struct Case
    {
        std::string_view body;
        uint16_t continueSequence;
        int trace, continuation, skip, context; // lengths; -1: refused
    };
    // The row with 0x8002 shows the layout: the prefix ends with its zero after 3 bytes, a
    // four-byte length of 2 (lowest byte first) announces "ab" as continuation, a length of 1
    // announces "c" as skip data, and "d" is left as context. With a sequence of 0 the context
    // follows the prefix directly. Literals are split after \xff because the escape would
    // otherwise swallow the a and b behind it as hex digits.
    const Case cases[] = {
        {"\x50\0x\0rest"sv, 0, 4, 0, 0, 4},
        {"PROXY\0"sv, 0, 6, 0, 0, 0},
        {"\x44\x02\0abx\0"sv, 0, 7, 0, 0, 0}, // debugger's context of 2 bytes
        {"\x40x\0\2\0\0\0ab\1\0\0\0cd"sv, 0x8002, 3, 2, 1, 1},
        {"\x40x"sv, 0, -1, 0, 0, 0}, // no end of the prefix
        {""sv, 0, -1, 0, 0, 0},
        {"\x44\xff\xff"
         "abx\0"sv,
         0, -1, 0, 0, 0}, // a context beyond the end
        {"\x40x\0\xff\xff\xff\xff"
         "ab"sv,
         1, -1, 0, 0, 0},
        {"\x40x\0\1\0"sv, 1, -1, 0, 0, 0},
    };
    // By reference, since the message below works out the number of the case from the address of c
    // within the array.
    for (const Case &c : cases) {
        MemoryBuffer bytes = packetBytes(c.body, 7, c.continueSequence);
        Owned<IQuirnQueryPacket> packet;
        // If the parser throws, take is not reached and packet stays null, which the check further
        // down relies on.
        std::string failure = errorOf([&] { packet.take(createQuirnPacket(bytes)); });
        ASSERT_EQ(failure.empty(), c.trace >= 0) << failure << " at " << (&c - cases);
        if (!packet)
            continue;
        EXPECT_EQ(int(packet->getTraceLength()), c.trace);
        EXPECT_EQ(int(packet->getContinuationLength()), c.continuation);
        EXPECT_EQ(int(packet->getSmartStepInfoLength()), c.skip);
        EXPECT_EQ(int(packet->getContextLength()), c.context);
    }
    MemoryBuffer bytes = packetBytes("\x40x\0rest"sv);
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
    // The new packet gets the skip data between prefix and context, so "rest" must still be found
    // behind it. Skip data can be inserted once: the second attempt, on the packet that has some,
    // is refused.
    Owned<IQuirnQueryPacket> skipping(packet->insertSkipData(2, "ab"));
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(skipping->querySmartStepInfoData()), 2), "ab");
    EXPECT_EQ(std::string(static_cast<const char *>(skipping->queryContextData()), 4), "rest");
    EXPECT_NE(errorOf([&] { Owned<IQuirnQueryPacket>(skipping->insertSkipData(1, "c")); }), "");

    // The clone goes to channel 3 instead of 2, and its retries are set for a broadcast.
    Owned<IQuirnQueryPacket> copy(packet->clonePacket(3));
    EXPECT_EQ(copy->queryHeader().channel, 3);
    EXPECT_EQ(copy->queryHeader().retries, QUIRN_BROADCAST);
}

TEST(RequestPackets, RepliesNameTheirRequest)
{
    // The top bit is not part of the number that toString prints, hence activityId=7 below.
    QuirnPacketHeader request(RemoteActivityId{1, 7 | 0x80000000}, 10, 2, 3);
    request.retries = QUIRN_FASTLANE | 5;
    // The reply keeps the request's sequence 3 with 0x8000 set in it. Of the retries the fast lane
    // flag stays, while the low bits read 0x30 in place of the request's 5.
    QuirnPacketHeader failure(request, QUIRN_EXCEPTION, 2);
    EXPECT_TRUE(failure.matchPacket(request));
    EXPECT_EQ(failure.overflowSequence, 0x8003);
    EXPECT_EQ(failure.retries, QUIRN_FASTLANE | 0x30);
    EXPECT_THAT(request.toString().text(), HasSubstr("activityId=7 uid=0x0000000a pri=HIGH queryHash=1 ch=2 seq=3"));
    request.clear();
    EXPECT_FALSE(failure.matchPacket(request));
}

TEST(AgentLogger, SendsBackWhatTheServerAskedFor)
{
    Transport transport;
    mergeAgentStatistics = false;
    MemoryBuffer bytes = packetBytes("\xd1\1W1:job\0"sv); // level, intercept, workunit id
    Owned<ISerializedQuirnQueryPacket> packet(createSerializedQuirnPacket(bytes));
    AgentContextLogger logger(packet.get());
    EXPECT_STREQ(logger.queryWuid(), "W1");
    EXPECT_EQ(logger.queryTraceLevel(), 0u);
    StringBuffer prefix;
    EXPECT_THAT(logger.getLogPrefix(prefix).text(), testing::MatchesRegex("W1:job\\|.*:2"));
    // The temporary owner releases the packer at the end of the statement. The rows outlive it
    // because they were flushed into the transport's list. Nothing has been logged yet, so no row
    // may come.
    logger.flush(*Owned<IMessagePacker>(new RowsPacker(transport.replyRows)));
    EXPECT_TRUE(transport.replyRows.empty());

    logger.set(packet.get());
    logger.CTXLOG("hello");
    logger.flush(*Owned<IMessagePacker>(new RowsPacker(transport.replyRows)));
    ASSERT_EQ(transport.replyRows.size(), 1u);
    EXPECT_THAT(transport.replyRows[0], HasSubstr("hello"));

    logger.set(nullptr);
    EXPECT_FALSE(logger.isIntercepted());
    // abort itself throws nothing here. The failure comes out of the next statistic that is noted,
    // which is how a busy activity gets to know of it.
    logger.abort();
    EXPECT_EQ(codeOf([&] { logger.noteStatistic(StNumIndexSeeks, 1); }), 1462);
}

TEST(AgentContext, HasNoStoredValuesAndWritesNothing)
{
    Transport transport;
    mergeAgentStatistics = false;
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    MemoryBuffer bytes = packetBytes("\x62x\0"sv);
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
    AgentContextLogger logger;
    Owned<IQuirnAgentContext> ctx(createAgentContext(query.get(), logger, packet.get(), false));
    EXPECT_TRUE(ctx->queryOptions().timeActivities && ctx->queryOptions().checkingHeap);
    ICodeContext &code = *ctx->queryCodeContext();
    // The packet brings no values, so a stored one is refused with an error, whereas a numbered
    // result that is not there reads as false.
    EXPECT_EQ(codeOf([&] { code.getResultBool("x", unsigned(ResultSequenceStored)); }), 1438);
    EXPECT_FALSE(code.getResultBool("x", 0));
    EXPECT_EQ(codeOf([&] { code.setResultInt("x", 0, 1, 8); }), errorInternal);
    EXPECT_EQ(codeOf([&] { code.getWuid(); }), errorInternal);
    EXPECT_EQ(ctx->queryServerContext(), nullptr);
}

TEST(AgentContext, HasTheSharedValuesThatAreKnownWhileTheyAreComputed)
{
    Transport transport;
    int64_t seen = 0;
    // Declared before it is filled because the function captures the variable by reference. It is
    // read when the function runs, after take.
    Owned<FunctionQuery> query;
    query.take(new FunctionQuery([&](IGlobalCodeContext &ctx) {
        ICodeContext &code = *ctx.queryCodeContext();
        code.setResultInt("answer", unsigned(ResultSequenceOnce), 42, 8);
        MemoryBuffer values;
        dynamic_cast<IQuirnAgentContext &>(*code.queryEngineContext()).serializeValues(values, false);
        MemoryBuffer bytes = packetBytes("\x50\x81x\0"sv);
        // The values go behind the prefix with their length in front, so that splitContext can
        // tell where they end and "rest" begins.
        bytes.append(values.length()).append(values.length(), values.toByteArray()).append(4, "rest");
        std::thread([&] { // another one than computes them
            Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
            const PacketSection context = splitContext(*packet).context;
            EXPECT_EQ(std::string(static_cast<const char *>(context.data), context.length), "rest");
            AgentContextLogger logger(Owned<ISerializedQuirnQueryPacket>(packet->serialize()).get());
            EXPECT_EQ(logger.queryTraceLevel(), 0u);
            Owned<IQuirnAgentContext> agent(createAgentContext(query.get(), logger, packet.get(), false));
            // The function that computes the shared values has not returned yet, so the agent has
            // to get 42 from the packet's values without waiting for the end of the computation,
            // as that in turn waits for this thread in join.
            seen = agent->queryCodeContext()->getResultInt("answer", unsigned(ResultSequenceOnce));
            MemoryBuffer passedOn; // to the agents that it asks itself
            agent->serializeValues(passedOn, false);
            EXPECT_EQ(passedOn.length(), values.length());
        })
            .join();
    }));
    StringContextLogger logctx;
    // This call sets off the computation. If the function did not run, seen would still be 0.
    query->queryOnceContext(logctx);
    EXPECT_EQ(seen, 42);
}

/// Those of the request come with requests for activities that run child queries, and go on to further agents.
TEST(AgentContext, HasTheValuesThatCameWithItsPacket)
{
    Transport transport;
    mergeAgentStatistics = false;
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    Owned<IPropertyTree> request(createPTreeFromXMLString("<Values><Name>Ada</Name></Values>"));
    MemoryBuffer values;
    // Two trees are expected in a fixed order, the shared values first and those of the request
    // second. An absent one still has to be written, as null.
    serializePTree(nullptr, values);
    serializePTree(request.get(), values);
    // Taken before the conditions are appended, since passing the values on must yield the two
    // trees without "cond".
    const unsigned length = values.length();
    values.append(4, "cond");
    MemoryBuffer bytes = packetBytes("\x50\x81x\0"sv);
    bytes.append(values.length()).append(values.length(), values.toByteArray());
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
    AgentContextLogger logger;
    Owned<IQuirnAgentContext> ctx(createAgentContext(query.get(), logger, packet.get(), true));
    unsigned size;
    char *text;
    // The name is found although the request spells it Name. The text comes with a size and
    // belongs to the caller, so RtlText takes it over.
    ctx->queryCodeContext()->getResultString(size, text, "name", unsigned(ResultSequenceStored));
    EXPECT_EQ(std::string(RtlText(text).get(), size), "Ada");
    MemoryBuffer conditions, passedOn, without;
    ctx->viewConditions(conditions);
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(conditions.toByteArray()), conditions.length()), "cond");
    ctx->serializeValues(passedOn, true);
    // Without those of the request nothing is left to write, because the shared tree was null.
    ctx->serializeValues(without, false);
    EXPECT_EQ(passedOn.length(), length);
    EXPECT_EQ(without.length(), 0u);
}

/// Knows one file, which tells agents the channel that they ask for.
class FileContext : public TestContext
{
public:
    using TestContext::TestContext;
    const IResolvedFile *resolveLFN(const char *name, bool isOpt, bool) override
    {
        struct File : TestFile
        {
            File() : TestFile("data::known", 0) {}
            void serializePartial(MemoryBuffer &out, unsigned channel, bool) const override { out.append(channel); }
        };
        // Checks that the caller's optional flag arrives here unchanged: "data::needed" is the one
        // name asked for as required.
        EXPECT_EQ(isOpt, strcmp(name, "data::needed") != 0);
        // A failing lookup throws, while a missing file gives null. The callback has to tell these
        // apart.
        if (!strcmp(name, "data::unknown"))
            throwError(errorPilk, "The store does not answer");
        return strcmp(name, "data::known") == 0 ? new File : nullptr;
    }
};

TEST(FileCallback, AnswersTheAgentThatAsks)
{
    // It is not handed to the code under test. Constructing it is enough for the answers to arrive
    // in it.
    Transport transport;
    QueryOptions options;
    Owned<FileContext> ctx(new FileContext(options));
    QuirnPacketHeader asker(RemoteActivityId{QUIRN_FILECALLBACK, 7}, 10, 2, 3);
    asker.retries = 5;
    answerFileCallback(*ctx, asker, "data::known", true, false, true);
    ASSERT_TRUE(transport.sent);
    const QuirnPacketHeader &header = transport.sent->queryHeader();
    EXPECT_EQ(header.activityId, unsigned(QUIRN_FILECALLBACK));
    // The asker's 5 retries are not copied into the answer, but its uid is.
    EXPECT_EQ(header.retries, 0);
    EXPECT_EQ(header.uid, asker.uid);
    // The name with its zero takes 12 bytes, and the channel 2 that serializePartial writes takes
    // 4 more.
    EXPECT_EQ(
        std::string(static_cast<const char *>(transport.sent->queryContextData()), transport.sent->getContextLength()),
        "data::known\0\2\0\0\0"s);

    // A missing file that is optional is still answered, with a file of no parts, and nothing is
    // aborted.
    answerFileCallback(*ctx, asker, "data::none", true, false, true);
    MemoryBuffer answer;
    answer.wrap(transport.sent->getContextLength(), transport.sent->queryContextData());
    const char *name;
    // Reading the name moves answer on to the bytes of the file, where createResolvedFile has to
    // start.
    answer.read(name);
    EXPECT_STREQ(name, "data::none");
    EXPECT_EQ(Owned<const IResolvedFile>(createResolvedFile(name, answer))->getNumParts(), 0u);
    EXPECT_EQ(transport.aborted, "");

    // A required file that is missing fails on the server too, and the agent is told by an abort
    // instead of a packet.
    EXPECT_EQ(codeOf([&] { answerFileCallback(*ctx, asker, "data::needed", false, false, true); }), errorFile);
    EXPECT_EQ(transport.aborted, "data::needed");
    EXPECT_EQ(codeOf([&] { answerFileCallback(*ctx, asker, "data::unknown", true, false, true); }), errorPilk);
    EXPECT_EQ(transport.aborted, "data::unknown") << "it must not be taken for missing";
}
} // namespace
