// Rows that agents return, as the activity that asked for them reads them.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/remoteadaptor.h"

#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/skippableadaptor.h"
#include "platform/runtime/activities/fetch.h"
#include "tests/kit/agents.h"
#include "tests/kit/context.h"
#include "tests/kit/errors.h"
#include "tests/kit/rows.h"
#include "tests/kit/transport.h"
#include "tests/kznserver/ids.h"

#include <gmock/gmock.h>
#include <random>
#include <thread>

namespace {

constexpr RemoteActivityId testId{TestAgentQuery::hash, 7};

/// Reads from agents what `read` tells it to.
class Reader : public SourceActivity<>, public IQuirnServerErrorHandler
{
public:
    Reader(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
           bool flowControlled = false)
        : SourceActivity(ctx, factory, probeManager),
          remote(ctx, *this, testId, meta, *basehelper, *this, flowControlled)
    {
    }
    void onCreate(IHVundArg *colocal) override
    {
        SourceActivity::onCreate(colocal);
        remote.onCreate(colocal, false);
    }
    void doStart(unsigned extractSize, const byte *extract, bool paused) override
    {
        SourceActivity::doStart(extractSize, extract, paused);
        remote.onStart(extractSize, extract);
        remote.setLimits(noRowLimit, noRowLimit, noStopAfter);
        ask();
        remote.flush();
        remote.senddone();
    }
    virtual void ask() { remote.ask(0, 0); }
    const void *nextRow() override { return remote.nextRow(); }
    void stop() override
    {
        remote.onStop();
        SourceActivity::stop();
    }
    void reset() override
    {
        SourceActivity::reset();
        remote.onReset();
    }
    void onLimitExceeded(bool isKeyed) override { throwError(5, isKeyed ? "keyed limit" : "row limit"); }
    const void *createLimitFailRow(bool) override { return nullptr; }
    const IResolvedFile *queryVarFileInfo() const override { return nullptr; }
    void noteStatistic(StatisticKind, uint64_t) const override {}

protected:
    CRemoteResultAdaptor remote;
};

template <class Activity> std::string readRemotely(const char *rows = "")
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='workunitwrite' in='1'/>");
    graph.helper(1, [=] { return new CVundArgOf<IHVundArg>(idMeta(rows)); });
    graph.activity(
        1, [](auto *ctx, auto *factory, auto *probeManager) { return new Activity(ctx, factory, probeManager); });
    return graph.run();
}

void putId(IMessagePacker &reply, unsigned id)
{
    void *room = reply.getBuffer(sizeof(id), false);
    memcpy(room, &id, sizeof(id));
    reply.putBuffer(room, sizeof(id), false);
}

void putContinuation(IMessagePacker &reply, bool lastIsComplete, unsigned next)
{
    MemoryBuffer block;
    block.append(6u).append(byte(0)).append(lastIsComplete).append(next);
    reply.sendMetaInfo(block.toByteArray(), block.length());
}

/// Where the reply before ended; 0 at first.
unsigned continuationOf(const TestActivity &activity)
{
    if (!activity.packet->getContinuationLength())
        return 0;
    unsigned next;
    memcpy(&next, static_cast<const byte *>(activity.packet->queryContinuationData()) + 2, sizeof(next));
    return next;
}

/// Each channel has the numbers up to 20 that leave its own remainder, three in a reply.
IMessagePacker *countInThrees(TestActivity &activity)
{
    Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
    const unsigned channel = activity.header().channel;
    unsigned id = std::max(continuationOf(activity), channel);
    for (unsigned i = 0; i < 3 && id <= 20; ++i, id += numChannels)
        putId(*reply, id);
    if (id <= 20)
        putContinuation(*reply, true, id);
    return reply.detach();
}

class Merging : public Reader
{
public:
    Merging(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager)
        : Reader(ctx, factory, probeManager)
    {
        remote.setMergeOrder(&order);
    }

protected:
    RtlSteppingMeta order{idMeta()->queryRecordAccessor(true), "id"};
};

/// It may be a row, which owns others.
TEST(RemoteRows, AnExtractLeavesTheProcessWithoutAddresses)
{
    using namespace std::string_literals;
    QueryOptions options;
    Owned<TestContext> ctx(new TestContext(options));
    Owned<IOutputMetaData> meta(createRecordMeta("string text; dataset{unsigned1 n} numbers"));
    Owned<IEngineRowAllocator> allocator(ctx->getRowAllocatorEx(meta.get(), 1, 0));
    quirnmem::RowArray rows;
    parseRows(rows, *allocator, "a,{7; 8}");
    const auto *row = static_cast<const byte *>(rows.item(0));
    const size32_t size = meta->getRecordSize(row);
    auto write = [&](IOutputMetaData *format, size32_t length, const byte *extract) {
        MemoryBuffer out;
        writeExtract(out, format, *ctx, 1, length, extract);
        return std::string(reinterpret_cast<const char *>(out.toByteArray()), out.length());
    };
    EXPECT_EQ(write(meta.get(), size, row), "\x0b\0\0\0\x01\0\0\0a\x02\0\0\0\x07\x08"s);
    EXPECT_EQ(write(nullptr, 3, reinterpret_cast<const byte *>("abc")), "\x03\0\0\0abc"s);
    localAgent = false;
    EXPECT_EQ(codeOf([&] { write(nullptr, size, row); }), errorUnimplemented);
    const uintptr_t twoNumbers = reinterpret_cast<uintptr_t>(row) + 4; // they look like an address of row memory
    EXPECT_EQ(write(nullptr, sizeof(twoNumbers), reinterpret_cast<const byte *>(&twoNumbers)).size(), 12u);
    localAgent = true;
}

TEST(RemoteRows, ComeInTheOrderOfRequestsOrInThatOfTheirFields)
{
    {
        LocalAgents agents(countInThrees, 1);
        EXPECT_EQ(readRemotely<Reader>(), listIds(1, 20));
        EXPECT_EQ(readRemotely<Merging>(), listIds(1, 20));
    }
    LocalAgents agents(countInThrees, 4);
    EXPECT_EQ(readRemotely<Reader>(), "1; 5; 9; 13; 17; 2; 6; 10; 14; 18; 3; 7; 11; 15; 19; 4; 8; 12; 16; 20");
    EXPECT_EQ(readRemotely<Merging>(), listIds(1, 20));
}

/// Asks for all parts of one file and, for the same row, for single parts of others.
class AsksForBoth : public Reader
{
public:
    using Reader::Reader;
    void ask() override
    {
        for (const auto &[part, file] : {std::pair(0, 1), {2, 2}, {0, 3}, {3, 4}}) {
            remote.ask(unsigned(part), unsigned(file));
            remote.flush();
        }
    }
};

TEST(RemoteRows, OfAllChannelsAreNotTakenForThoseOfOne)
{
    LocalAgents agents(
        [](TestActivity &activity) {
            Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
            const std::string question = activity.question();
            uint16_t asked[2]; // part and file
            memcpy(asked, question.data() + question.size() - sizeof(asked), sizeof(asked));
            putId(*reply, asked[1] * 100u + asked[0] * 10u + activity.header().channel);
            return reply.detach();
        },
        3);
    EXPECT_EQ(readRemotely<AsksForBoth>(), "101; 102; 103; 222; 301; 302; 303; 433");
}

TEST(RemoteRows, OfEachReplyAreAGroup)
{
    LocalAgents agents(
        [](TestActivity &activity) {
            Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
            if (activity.header().channel % 2) {
                putId(*reply, activity.header().channel);
                putId(*reply, 9);
            }
            return reply.detach();
        },
        5);
    EXPECT_EQ(readRemotely<Reader>("|"), "1; 9 | 3; 9 | 5; 9");
}

struct LimitedGraph : CVundArgOf<IHVundRemoteArg>
{
    explicit LimitedGraph(uint64_t limit) : CVundArgOf(idMeta()), limit(limit) {}
    uint64_t getRowLimit() override { return limit; }
    const uint64_t limit;
};

TEST(RemoteGraph, ReturnsTheRowsOfAllChannelsUpToALimit)
{
    LocalAgents agents(countInThrees, 2);
    auto read = [](uint64_t limit) {
        TestGraph graph("<Activity id='7' kind='remotegraph'/><Activity id='8' kind='workunitwrite' in='7'/>");
        graph.helper(7, [=] { return new LimitedGraph(limit); });
        return graph.run();
    };
    EXPECT_EQ(read(20), "1; 3; 5; 7; 9; 11; 13; 15; 17; 19; 2; 4; 6; 8; 10; 12; 14; 16; 18; 20");
    EXPECT_THAT(read(19), testing::StartsWith("ERROR"));
}

// ---- Seeks -------------------------------------------------------------------------------------------------------

constexpr unsigned lastKey = 400;
bool isMatch(unsigned key) { return key % 7 && key % 3; }

/// An index over channels whose reader passes over rows, and which tells where it is when it finds no match there.
IMessagePacker *findKeys(TestActivity &activity)
{
    Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
    unsigned key = std::max<unsigned>(continuationOf(activity), activity.header().channel);
    bool tellsPositions = false;
    if (const byte *info = activity.packet->querySmartStepInfoData()) {
        unsigned seek;
        memcpy(&seek, info, sizeof(seek));
        tellsPositions = info[sizeof(seek)];
        while (key < seek)
            key += numChannels;
    }
    for (unsigned rows = 0; key <= lastKey; key += numChannels) {
        const bool matches = isMatch(key);
        if (!matches && !tellsPositions)
            continue;
        putId(*reply, key);
        if (!matches || ++rows == 4) {
            putContinuation(*reply, matches, key + numChannels);
            break;
        }
    }
    return reply.detach();
}

class Seeking final : public Merging
{
public:
    using Merging::Merging;
    static unsigned seed;

    void doStart(unsigned extractSize, const byte *extract, bool paused) override
    {
        random.seed(seed);
        position = 0;
        Merging::doStart(extractSize, extract, paused);
    }
    const void *nextRow() override
    {
        for (;;) {
            const bool isPlain = random() % 2, tellsPositions = random() % 2;
            const unsigned seek = position + 1 + (random() % 3 ? 0 : random() % 40);
            const SmartStepExtra extra(tellsPositions ? SSEFreturnMismatches : SSEFreadAhead);
            bool isComplete = true;
            quirnmem::OwnedRow row(isPlain ? remote.nextRow()
                                           : remote.nextRowGE({&seek, &seek, 1, sizeof(seek), extra}, isComplete));
            unsigned expected = isPlain ? position + 1 : seek;
            while (expected <= lastKey && !isMatch(expected))
                ++expected;
            if (!row) {
                EXPECT_GT(expected, lastKey);
                position = lastKey;
                return nullptr;
            }
            position = idOf(row.get());
            if (isComplete) {
                EXPECT_EQ(position, expected);
                return row.detach();
            }
            EXPECT_TRUE(!isPlain && tellsPositions);
            EXPECT_GE(position, seek);
            EXPECT_LE(position, expected);
        }
    }
    void serializeSkipInfo(MemoryBuffer &out, unsigned seekLen, const void *rawSeek, unsigned, const void *,
                           const SmartStepExtra &extra) const override
    {
        out.append(seekLen, rawSeek).append(extra.returnMismatches());
    }

private:
    std::minstd_rand random;
    unsigned position = 0;
};
unsigned Seeking::seed;

TEST(RemoteRows, AreFoundBySeeks)
{
    for (unsigned channels : {1, 3}) {
        LocalAgents agents(findKeys, channels);
        for (Seeking::seed = 1; Seeking::seed < 20 && !testing::Test::HasFailure(); ++Seeking::seed)
            EXPECT_THAT(readRemotely<Seeking>(), testing::MatchesRegex("[0-9; ]+"));
    }
}

// ---- Lost requests -----------------------------------------------------------------------------------------------

/// Every channel has that many agents.
void setAgents(unsigned copies)
{
    std::vector<QuirnEndpointInfo> agents;
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        for (unsigned copy = 1; copy <= copies; ++copy) {
            SocketEndpoint place;
            place.set(("127.0.0." + std::to_string(copy) + ":9876").c_str());
            agents.push_back({QuirnEndpointInfo::QuirnAgent, channel, place, 0});
        }
    createStaticTopology(agents, 0);
}

/// A transport between nodes, whose datagrams get lost: requests, and what agents acknowledge.
class LossyQueue final : public PlainTransport
{
public:
    explicit LossyQueue(std::function<bool()> isLost) : isLost(std::move(isLost))
    {
        SocketEndpoint self;
        self.set("127.0.0.9:9876"); // serves none of the channels itself
        myNode.setIp(self.address);
        setAgents(1);
        localAgent = false;
        packetAcknowledgeTimeout = 8;
        lowTimeout = 100;
    }
    ~LossyQueue() override
    {
        before->stop(); // workers may still serve a request that was sent twice
        before->join();
        for (auto &[packet, header] : sent) // others may still read it
            EXPECT_EQ(memcmp(&packet->queryHeader(), &header, sizeof(header)), 0) << "changed after it was sent";
        lowTimeout = 10000;
        packetAcknowledgeTimeout = 100;
        localAgent = true;
    }

    void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) override
    {
        packet->noteTimeSent();
        sent.emplace_back(packet, packet->queryHeader());
        if (isLost())
            return;
        MemoryBuffer bytes(packet->queryHeader().packetlength, &packet->queryHeader());
        Owned<IQuirnQueryPacket> received(createQuirnPacket(bytes));
        QuirnPacketHeader &header = received->queryHeader();
        if (isFirstMute && !header.hasFailed(0)) { // it has told the second one that it serves the request
            if (header.triedAgents())
                Owned<IMessagePacker>(createOutputStream(QuirnPacketHeader(header, QUIRN_ALIVE, 1), true, logctx))
                    ->flush();
            return;
        }
        header.retries &= QUIRN_BROADCAST;
        header.subChannels[0] = myNode;
        if (!isLost() && header.channel)
            Owned<IMessagePacker>(createOutputStream(QuirnPacketHeader(header, QUIRN_ALIVE, 0), true, logctx))->flush();
        if (left) {
            left--;
            return;
        }
        before->sendPacket(received.get(), logctx);
    }
    void address(QuirnPacketHeader &header) override
    {
        const Owned<const ITopologyServer> nodes(getTopology());
        for (size_t i = 0; i < nodes->queryAgents(header.channel).size(); ++i)
            header.subChannels[i].setIp(nodes->queryAgents(header.channel)[i].address);
    }
    IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                       const IQuirnContextLogger &logctx) override
    {
        return before->createOutputStream(header, outOfBand, logctx);
    }
    bool replyPending(const QuirnPacketHeader &) override { return true; }
    bool abortCompleted(const QuirnPacketHeader &) override { return false; }
    IReceiveManager *queryReceiveManager() override { return before->queryReceiveManager(); }

    unsigned left = 0;        // so many requests that are acknowledged go to another agent, whose reply is lost
    bool isFirstMute = false; // the first agent of each channel gets everything, and nothing arrives from it

private:
    const std::function<bool()> isLost;
    std::vector<std::pair<Linked<IQuirnQueryPacket>, QuirnPacketHeader>> sent;
};

TEST(LostRequests, AreSentAgain)
{
    LocalAgents agents(countInThrees, 4);
    std::minstd_rand random;
    LossyQueue queue([&] { return random() % 3 == 0; });
    EXPECT_EQ(readRemotely<Reader>(), "1; 5; 9; 13; 17; 2; 6; 10; 14; 18; 3; 7; 11; 15; 19; 4; 8; 12; 16; 20");
    EXPECT_EQ(readRemotely<Merging>(), listIds(1, 20));
}

TEST(LostRequests, AreSoonSentAgainThoughTheyWereAcknowledged)
{
    LocalAgents agents(countInThrees, 1);
    LossyQueue queue([] { return false; });
    queue.left = 2;
    lowTimeout = 60000;
    const ElapsedTimer timer;
    EXPECT_EQ(readRemotely<Reader>(), listIds(1, 20));
    EXPECT_LT(timer.elapsedMs(), 20000u);
}

/// A link that works in one direction only: the second agent lives, and leaves each request to the first one.
TEST(LostRequests, GoToAnotherAgentWhenWhoeverHasThemCannotReply)
{
    LocalAgents agents(
        [](TestActivity &activity) {
            Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
            putId(*reply, activity.header().channel);
            return reply.detach();
        },
        2);
    LossyQueue queue([] { return false; });
    setAgents(2);
    queue.isFirstMute = true;
    lowTimeout = 60000;
    EXPECT_EQ(readRemotely<Reader>(), "1; 2");
}

TEST(LostRequests, EndTheQueryWhenNobodyAnswers)
{
    LocalAgents agents(countInThrees, 1);
    LossyQueue queue([] { return true; });
    EXPECT_THAT(readRemotely<Reader>(), testing::StartsWith("ERROR 1406: Failed to get response from agent(s)"));
}

TEST(FailedRequests, EndTheQueryWithTheirError)
{
    LocalAgents agents([](TestActivity &) -> IMessagePacker * { throwError(6, "broken"); }, 2);
    for (unsigned copies : {1, 3}) { // nodes may each answer alone, and have copies all the same
        setAgents(copies);
        EXPECT_EQ(readRemotely<Reader>(), "ERROR 6: broken");
    }
    createStaticTopology({}, 0);
}

class OfOnePart final : public Reader
{
public:
    using Reader::Reader;
    void ask() override { remote.ask(1, 0); }
};

/// This node serves the channel, too, and is asked alone first.
TEST(FailedRequests, GoToTheOtherNodesWithACopy)
{
    for (const bool isSilent : {false, true}) {
        std::atomic<bool> hasFailed{isSilent};
        LocalAgents agents(
            [&](TestActivity &activity) {
                if (!hasFailed.exchange(true))
                    throwError(6, "broken");
                Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
                putId(*reply, 9);
                return reply.detach();
            },
            1);
        LossyQueue queue([] { return false; });
        setAgents(2);
        queue.isFirstMute = isSilent;
        EXPECT_EQ(readRemotely<OfOnePart>(), "9");
    }
}

// ---- Flow control ------------------------------------------------------------------------------------------------

/// Another thread writes the requests while the rows are read.
class Pulling final : public Reader
{
public:
    Pulling(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager)
        : Reader(ctx, factory, probeManager, true)
    {
    }
    void doStart(unsigned extractSize, const byte *extract, bool) override
    {
        CQuirnServerActivity::doStart(extractSize, extract, false);
        remote.onStart(extractSize, extract);
        remote.setLimits(noRowLimit, noRowLimit, stopAfter);
        writer = std::thread([this] {
            try {
                for (unsigned i = 0; i < 100; ++i) {
                    if (i == failsAt)
                        throwError(8, "no more");
                    remote.ask(i % 3 + 1, 0);
                    remote.flush();
                }
                remote.senddone();
            } catch (IException *e) {
                Owned<IException> caught(e);
                remote.fireException(e);
            }
        });
    }
    void stop() override
    {
        Reader::stop();
        if (writer.joinable())
            writer.join();
    }
    static uint64_t stopAfter;
    static unsigned failsAt;

private:
    std::thread writer;
};
uint64_t Pulling::stopAfter = noStopAfter;
unsigned Pulling::failsAt = NotFound;

TEST(FlowControl, BoundsWhatIsUnderWay)
{
    std::atomic<unsigned> underWay[4] = {}, most{0};
    LocalAgents agents(
        [&](TestActivity &activity) {
            const unsigned now = ++underWay[activity.header().channel];
            most = std::max<unsigned>(most, now);
            Owned<IMessagePacker> reply(countInThrees(activity));
            sleepMs(1);
            --underWay[activity.header().channel];
            return reply.detach();
        },
        3, 30);
    const unsigned limit = perChannelFlowLimit;
    perChannelFlowLimit = 2;
    std::string rows = readRemotely<Pulling>();
    EXPECT_EQ(std::count(rows.begin(), rows.end(), ';') + 1, 34 * 7 + 33 * 7 + 33 * 6);
    EXPECT_LE(most, 2u);
    Pulling::stopAfter = 5; // while requests are being written
    EXPECT_EQ(readRemotely<Pulling>(), "1; 4; 7; 10; 13");
    Pulling::stopAfter = noStopAfter;
    Pulling::failsAt = 50;
    EXPECT_EQ(readRemotely<Pulling>(), "ERROR 8: no more");
    Pulling::failsAt = NotFound;
    perChannelFlowLimit = limit;
}

} // namespace
