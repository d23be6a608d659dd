// An agent that is reached over UDP, as one of two on its channel. The test is the other one, and the server.

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznqueue/requestseal.h"
#include "kzn/kznqueue/socketreceiver.h"
#include "platform/core/clock.h"
#include "platform/observe/health.h"
#include "platform/udp/datagram.h"
#include "platform/udp/replysocket.h"
#include "tests/kit/agents.h"
#include "tests/kit/packetkey.h"
#include "tests/kzncontext/support.h"

#include <set>
#include <sys/resource.h>
#include <unistd.h>

using testing::HasSubstr;

namespace {

/// Loopback addresses of this process's own: test programs run side by side.
ServerIdentifier nodeAt(unsigned last)
{
    const auto process = unsigned(getpid());
    return {0x7f000000 | (process >> 8 & 0x7f) << 16 | (process & 0xff) << 8 | last};
}

/// The process reads its address only once, with the first socket that any test opens.
const bool isAddressGiven = [] {
    StringBuffer address;
    return setenv("QUIRN_HOST", nodeAt(1).getText(address).text(), 1) == 0;
}();

class Network : public testing::Test
{
protected:
    static constexpr unsigned delay = 400; // long beside the pauses of a busy machine

    explicit Network(bool encrypted = false)
    {
        myNode = me;
        topology.take(createPTree("Quirn"));
        localAgent = false;
        mergeAgentStatistics = false;
        initIbytiDelay = delay;
        IBYTIbufferLifetime = delay;
        numChannels = 1;
        auto agent = [](unsigned channel, ServerIdentifier node) {
            return QuirnEndpointInfo{QuirnEndpointInfo::QuirnAgent, channel, {node.getIpAddress(), 8887}, 0};
        };
        createStaticTopology({agent(1, me), agent(1, other), agent(2, me), agent(3, other), agent(4, other)}, 0);
        openMulticastSocket();
        query.take(TestAgentQuery::load(1, body));
        QOQ = createOutputQueueManager(2, encrypted);
        QOQ->start();
    }
    ~Network() override
    {
        goOn.signal(100);
        QOQ->stop();
        QOQ->join();
        QOQ->Release();
        QOQ = nullptr;
        closeMulticastSockets();
        createStaticTopology({}, 0);
        topology.clear();
        localAgent = true;
        mergeAgentStatistics = true;
        initIbytiDelay = 50;
        IBYTIbufferLifetime = 50;
        packetAcknowledgeTimeout = 100;
    }

    /// One that this agent finds at its place among the two.
    MemoryBuffer makeRequest(const Request &request, unsigned myPlace, unsigned sequence = 0,
                             unsigned retries = 0) const
    {
        QuirnPacketHeader header({TestAgentQuery::hash, 7}, request.replies->queryRUID(), 1, sequence);
        header.subChannels[myPlace] = me;
        header.subChannels[1 - myPlace] = other;
        header.retries = uint16_t(retries);
        MemoryBuffer packet(sizeof(header), &header);
        if (isDebugged)
            packet.append(byte(LOGGING_FLAGSPRESENT | LOGGING_DEBUGGERACTIVE)).append(uint16_t(0));
        else
            packet.append(byte(LOGGING_FLAGSPRESENT));
        packet.append("test").append(5, "hello");
        packet.writeAt(0, packet.length());
        return packet;
    }
    /// Servers send from their own address, and so do agents.
    void send(const MemoryBuffer &packet, ServerIdentifier from)
    {
        const IpAddress source = from.getIpAddress();
        peer->write({me.getIpAddress(), uint16_t(kznMulticastPort)}, packet.length(), packet.toByteArray(), &source);
    }
    void send(const MemoryBuffer &packet) { send(packet, me); }
    /// What agents tell each other, and servers tell them.
    void sendNotice(const MemoryBuffer &request, unsigned retries)
    {
        QuirnPacketHeader notice(headerOf(request), 0, 0);
        notice.retries = uint16_t(retries);
        send(MemoryBuffer(sizeof(notice), &notice), retries == QUERY_ABORTED ? me : other);
    }
    static const QuirnPacketHeader &headerOf(const MemoryBuffer &packet)
    {
        return *reinterpret_cast<const QuirnPacketHeader *>(packet.toByteArray());
    }
    /// The text of the next packet that the other agent gets; "" when there is none.
    std::string received(unsigned ms = 5000)
    {
        alignas(QuirnPacketHeader) byte packet[2000];
        try {
            peer->read(sizeof(QuirnPacketHeader), sizeof(packet), packet, ms);
        } catch (IException *e) {
            e->Release();
            return "";
        }
        return reinterpret_cast<const QuirnPacketHeader *>(packet)->toString().text();
    }
    /// The next replies' kinds and rows, up to `count` or until none comes for a while.
    static std::string replies(Request &request, unsigned count, unsigned ms = 5000)
    {
        std::string all;
        while (count--) {
            Owned<IMessageResult> result = request.receiveResult(ms);
            if (!result)
                return all + "none";
            unsigned length;
            auto header = static_cast<const QuirnPacketHeader *>(result->getMessageHeader(length));
            const unsigned kind = header->activityId;
            all += kind == QUIRN_ALIVE ? "alive " : kind == QUIRN_LACKING ? "lacking " : "rows ";
        }
        return all;
    }
    /// The next reply that has rows: on a busy machine acknowledgements may come before it.
    static std::string answer(Request &request, unsigned ms = 5000)
    {
        std::string reply;
        do
            reply = replies(request, 1, ms);
        while (reply == "alive ");
        return reply;
    }

    /// Asks with texts of different lengths, which agents answer by what they got.
    void askAtLength()
    {
        query.clear();
        const TestActivity::Body digest = [](TestActivity &activity) {
            return activity.answer(std::to_string(std::hash<std::string>()(activity.question())));
        };
        query.take(TestAgentQuery::load(1, digest));
        for (const unsigned length : {longestUncut - 70, longestUncut - 69, 200000u}) {
            std::string text(length, ' ');
            for (unsigned i = 0; i < length; ++i)
                text[i] = char(i * 7919 >> 8);
            Request request;
            request.send(text);
            std::string rows;
            while (rows.empty())
                rows = request.receive().rows; // agents also tell that they have it
            EXPECT_EQ(rows, std::to_string(std::hash<std::string>()(text)) + " ") << length;
        }
        Request request;
        EXPECT_EQ(codeOf([&] { request.send(std::string(longestRequest, 'x')); }), errorPacketTooLarge);
        query.clear();
    }

    const ServerIdentifier me = nodeAt(1), other = nodeAt(2);
    const IpAddress otherAddress = other.getIpAddress();
    Owned<IUdpSocket> peer{createUdpSocket(uint16_t(kznMulticastPort), &otherAddress)};
    Semaphore begun, goOn;
    bool isDebugged = false; // what is requested
    std::atomic<bool> waits{false};
    std::atomic<unsigned> aborted{0};
    const TestActivity::Body body = [this](TestActivity &activity) -> IMessagePacker * {
        begun.signal();
        while (waits && !activity.aborted && !goOn.wait(1))
            ;
        aborted += activity.aborted;
        return activity.aborted ? nullptr : activity.answer(activity.question());
    };
    Owned<IQueryFactory> query;
};

class SealedNetwork : public Network
{
protected:
    SealedNetwork() : Network(hasKey()) {}
    ~SealedNetwork() override { encryptInTransit = false; }

private:
    static bool hasKey()
    {
        static const PacketKey key;
        return encryptInTransit = true;
    }
};

TEST_F(Network, ARequestGoesToAllAgentsAndComesBack)
{
    Request request;
    request.send("hello");
    std::string rows;
    while (rows.empty())
        rows = request.receive().rows; // agents also tell that they have it
    EXPECT_EQ(rows, "hello ");
    // This agent may begin before the request has gone to the other one
    const std::string packets[] = {received(), received()};
    EXPECT_THAT(packets, testing::UnorderedElementsAre(HasSubstr("activityId=7 "), HasSubstr("activityId=IBYTI ")));
}

TEST_F(Network, RequestsMayBeLongerThanADatagram) { askAtLength(); }
TEST_F(SealedNetwork, RequestsMayBeLongerThanADatagram) { askAtLength(); }

/// What arrived is kept until the server sends the request again.
TEST_F(Network, PiecesOfALongRequestMayBeLostRepeatedAndOvertaken)
{
    Request request;
    MemoryBuffer packet = makeRequest(request, 0);
    const std::string text(200000, 'x');
    packet.append(text.size(), text.data());
    packet.writeAt(0, packet.length());
    std::vector<MemoryBuffer> pieces;
    forEachPiece(headerOf(packet), PieceSize::whenTooLong,
                 [&](const MemoryBuffer &piece) { pieces.emplace_back(piece.length(), piece.toByteArray()); });
    ASSERT_GT(pieces.size(), 10u);
    for (size_t i = pieces.size(); i-- > 0;)
        if (i % 4)
            send(pieces[i]);
    EXPECT_EQ(replies(request, 1, 50), "none");
    for (size_t i = 0; i < pieces.size(); ++i)
        if (i % 5)
            send(pieces[i]);
    EXPECT_EQ(replies(request, 1, 50), "none"); // the first one was lost twice
    MemoryBuffer damaged(pieces[0].length() - 1, pieces[0].toByteArray());
    send(damaged);
    EXPECT_EQ(replies(request, 1, 50), "none");
    send(pieces[0]);
    EXPECT_EQ(answer(request), "rows ");
}

/// A request that is sent again has the same encrypted content, so its pieces complete those that have arrived.
TEST_F(SealedNetwork, ALongRequestMayLosePieces)
{
    Request request;
    MemoryBuffer packet = makeRequest(request, 0);
    const std::string text(200000, 'x');
    packet.append(text.size(), text.data());
    Owned<IQuirnQueryPacket> plain(createQuirnPacket(packet));
    auto sendWithout = [&](int lost) {
        const Owned<ISerializedQuirnQueryPacket> encrypted(plain->serialize());
        forEachPiece(encrypted->queryHeader(), PieceSize::whenTooLong, [&](const MemoryBuffer &piece) {
            if (!lost--)
                return;
            MemoryBuffer sealed;
            sealRequest(piece.toByteArray(), piece.length(), getSecretUdpKey(), sealed);
            send(sealed);
        });
    };
    sendWithout(5);
    EXPECT_EQ(replies(request, 1, 50), "none");
    plain.take(plain->repeat(1));
    sendWithout(0);
    EXPECT_EQ(answer(request), "rows ");
}

/// Such pieces are smaller, so they are not mixed up with the others.
TEST_F(Network, ARequestMayTravelInPiecesThatNeedNoFragments)
{
    Request request;
    MemoryBuffer packet = makeRequest(request, 0);
    const std::string text(5000, 'x'); // would fit into one datagram
    packet.append(text.size(), text.data());
    packet.writeAt(0, packet.length());
    unsigned count = 0;
    forEachPiece(headerOf(packet), PieceSize::withoutFragments, [&](const MemoryBuffer &piece) {
        EXPECT_LE(piece.length(), mtu_size);
        ++count;
        send(piece);
    });
    EXPECT_EQ(count, 5u);
    EXPECT_EQ(answer(request), "rows ");
}

TEST(FragmentLoss, IsNoticedWhenLongRequestsOnlyArriveInPieces)
{
    const unsigned length = mtu_size + 1;
    auto arrive = [](unsigned times, unsigned length, bool wasRepeated, unsigned channel = 1) {
        QuirnPacketHeader request({TestAgentQuery::hash, 7}, 5, channel, 0);
        request.packetlength = length;
        for (; times; --times)
            FragmentLoss::noteArrived(request, wasRepeated);
        return FragmentLoss::areLost();
    };
    EXPECT_FALSE(arrive(7, length, true, 2));
    EXPECT_FALSE(arrive(1, length, false, 2)); // this one had fragments
    EXPECT_FALSE(arrive(7, length, true));
    EXPECT_FALSE(arrive(10, mtu_size, true));
    EXPECT_FALSE(arrive(10, length, false, 2)) << "other nodes may get fragments";
    EXPECT_TRUE(arrive(1, length, true));
    FragmentLoss::forget();
}

TEST_F(Network, ALongRequestIsNotRepeatedWhileItIsBeingSent)
{
    Request request;
    MemoryBuffer packet = makeRequest(request, 0);
    const std::string text(1 << 20, 'x'); // takes some ms
    packet.append(text.size(), text.data());
    const Owned<IQuirnQueryPacket> sent(createQuirnPacket(packet));
    const unsigned begun = msTick();
    QOQ->sendPacket(sent.get(), StringContextLogger("test"));
    EXPECT_FALSE(sent->resendNeeded(begun + packetAcknowledgeTimeout + 2));
}

/// If there is not enough memory for all of them, some have to wait until they are sent again.
TEST(LongRequests, DoNotPushEachOtherOut)
{
    constexpr unsigned count = 5;
    QuirnPacketHeader header({TestAgentQuery::hash, 7}, 1, 1, 0);
    MemoryBuffer packet(sizeof(header), &header);
    memset(packet.reserve(longestRequest - sizeof(header)), 'x', longestRequest - sizeof(header));
    packet.writeAt(0, packet.length());
    std::vector<MemoryBuffer> pieces;
    forEachPiece(*reinterpret_cast<const QuirnPacketHeader *>(packet.toByteArray()), PieceSize::whenTooLong,
                 [&](const MemoryBuffer &piece) { pieces.emplace_back(piece.length(), piece.toByteArray()); });

    LongRequests received;
    std::set<unsigned> complete;
    for (unsigned sending = 0; sending < 2; ++sending) {
        const std::set<unsigned> before = complete;
        for (const MemoryBuffer &piece : pieces)
            for (unsigned i = 0; i < count; ++i) {
                MemoryBuffer own(piece.length(), piece.toByteArray());
                own.writeAt(offsetof(QuirnPacketHeader, channel), uint16_t(i + 1));
                if (!before.count(i) && received.complete(own))
                    complete.insert(i);
            }
    }
    EXPECT_EQ(complete.size(), count);
}

TEST_F(Network, WhatThisNodeAloneServesStaysInIt)
{
    const TestActivity::Body serveOwn = [](TestActivity &activity) {
        if (activity.question() != "ask")
            return activity.answer(activity.question());
        IPendingCallback *callback = QOQ->notePendingCallback(activity.header(), "some::file");
        Owned<IMessagePacker> question(QOQ->createOutputStream(
            QuirnPacketHeader(activity.header(), QUIRN_FILECALLBACK, 0), true, activity.logctx));
        question->flush();
        const bool answered = callback->wait(10000);
        QOQ->removePendingCallback(callback);
        return activity.answer(answered ? "answered" : "alone");
    };
    Owned<IQueryFactory> own(TestAgentQuery::load(2, serveOwn));
    Request request;
    const unsigned sent = dataPacketsSent;
    request.send("hello", 2);
    EXPECT_EQ(request.receive().rows, "hello ");
    EXPECT_EQ(dataPacketsSent, sent);

    // A copy for all nodes may have been lost, and the same reader gets replies from the network
    request.send("hello", 2, 0, 1);
    EXPECT_EQ(answer(request), "rows ");
    send(makeRequest(request, 0, 9));
    EXPECT_EQ(answer(request), "rows ");

    // Its reader has to be free for what it asks
    Request asked; // an acknowledgement may still come to the other one
    asked.send("ask", 2);
    const QuirnPacketHeader header = asked.receiveQuestion();
    EXPECT_EQ(header.activityId, unsigned(QUIRN_FILECALLBACK));
    MemoryBuffer bytes(sizeof(header), &header);
    Owned<IQuirnQueryPacket> reply(createQuirnPacket(bytes.append("some::file").append("here")));
    QOQ->sendPacket(reply.get(), StringContextLogger());
    EXPECT_EQ(asked.receive().rows, "answered ");
}

TEST_F(Network, SlowRequestsDoNotKeepOthersFromArriving)
{
    waits = true;
    Request request;
    for (unsigned sequence = 1; sequence <= 10; ++sequence) // two can run
        send(makeRequest(request, 0, sequence));
    EXPECT_TRUE(begun.wait(5000) && begun.wait(5000));
    EXPECT_EQ(replies(request, 10), "alive alive alive alive alive alive alive alive alive alive ");
    EXPECT_FALSE(begun.wait(0));
    goOn.signal(10);
    EXPECT_EQ(replies(request, 10), "rows rows rows rows rows rows rows rows rows rows ");
}

/// Each waits for what only another worker can do, and there are two places.
TEST_F(Network, WhoWaitsForOtherAgentsLendsItsPlace)
{
    const TestActivity::Body inTurn = [this](TestActivity &activity) {
        if (activity.header().overflowSequence < 3) {
            begun.signal();
            activity.logctx.beginWait();
            EXPECT_TRUE(goOn.wait(10000));
            activity.logctx.endWait();
        } else {
            goOn.signal(2);
        }
        return activity.answer(activity.question());
    };
    query.clear();
    query.take(TestAgentQuery::load(1, inTurn));
    Request request;
    for (unsigned sequence : {1, 2})
        send(makeRequest(request, 0, sequence));
    EXPECT_TRUE(begun.wait(5000) && begun.wait(5000));
    send(makeRequest(request, 0, 3));
    std::string rows;
    while (std::count(rows.begin(), rows.end(), 'r') < 3 && !rows.ends_with("none"))
        rows += replies(request, 1);
    EXPECT_EQ(std::count(rows.begin(), rows.end(), 'r'), 3) << rows;
}

/// Its server has loaded it a little earlier. Until it comes the other agents may go ahead: the server asks them again.
TEST_F(Network, AQueryMayComeAfterItsRequest)
{
    query.clear();
    Request request;
    for (unsigned sequence = 1; sequence <= 5; ++sequence) // more than can run
        for (unsigned retries : {0, 5})
            send(makeRequest(request, 0, sequence, retries));
    EXPECT_EQ(replies(request, 5), "lacking lacking lacking lacking lacking ");
    EXPECT_EQ(replies(request, 1, 20), "none");
    EXPECT_EQ(received(20), "");
    query.take(TestAgentQuery::load(1, body));
    unsigned rows = 0;
    for (int i = 0; i < 10 && rows < 5; ++i) // on a busy machine some are acknowledged first
        rows += replies(request, 1) == "rows ";
    EXPECT_EQ(rows, 5u);
}

/// Its server would give up while agents load it.
TEST_F(Network, RequestsOfWorkunitsAreAcknowledgedBeforeTheirQueryIsLoaded)
{
    query.clear();
    Request request;
    MemoryBuffer packet = makeRequest(request, 0, 0, 5);
    packet.writeAt(sizeof(QuirnPacketHeader), byte(LOGGING_FLAGSPRESENT | LOGGING_WUID));
    send(packet);
    EXPECT_THAT(replies(request, 2), HasSubstr("alive ")); // loading fails here, and on a busy machine may be first
}

/// One that never comes here is passed on to the others. When they are gone, the server asks again: it may have come.
TEST_F(Network, AQueryThatDoesNotComeIsLeftToTheOthers)
{
    query.clear();
    Request request;
    send(makeRequest(request, 0));
    EXPECT_THAT(received(), HasSubstr("retries=0003"));
    EXPECT_EQ(replies(request, 1, 20), "none");
    send(makeRequest(request, 0, 0, 5)); // the server wonders who has it
    EXPECT_EQ(request.receive().activityId, unsigned(QUIRN_LACKING));
    auto isAnswered = [&](unsigned retries, unsigned wanted) {
        for (int i = 0; i < 100; ++i) { // one that comes while another still fails is dropped: the server asks again
            send(makeRequest(request, 0, 0, retries));
            Owned<IMessageResult> result = request.receiveResult(200);
            unsigned length;
            if (result &&
                static_cast<const QuirnPacketHeader *>(result->getMessageHeader(length))->activityId == wanted)
                return true;
        }
        return false;
    };
    EXPECT_TRUE(isAnswered(12, QUIRN_EXCEPTION)); // nobody is left
    query.take(TestAgentQuery::load(1, body));
    EXPECT_TRUE(isAnswered(5, 7));
}

/// Its sockets are closed, for example, which says nothing about the request. The server asks the others. They also get
/// new requests, because the end may take long.
TEST_F(Network, ANodeThatEndsLeavesRequestsToOthers)
{
    static std::atomic<bool> ends;
    static std::atomic<unsigned> numRuns;
    numRuns = 0;
    static const TestActivity::Body fails = [](TestActivity &) -> IMessagePacker * { // workers may be late
        ++numRuns;
        isEndDue = ends.load();
        throwError(SocketNotOpened, "The socket was closed");
    };
    query.clear();
    query.take(TestAgentQuery::load(1, fails));
    for (const bool isNext : {false, true}) {
        ends = isNext;
        Request request;
        send(makeRequest(request, 0, 0, 12)); // the other agent has failed
        EXPECT_EQ(answer(request, isNext ? 500 : 5000), isNext ? "none" : "rows ");
    }
    Request late;
    send(makeRequest(late, 0, 0, 12));
    EXPECT_EQ(answer(late, 100), "none");
    EXPECT_EQ(numRuns, 2u);
    isEndDue = false;
}

/// The first agent's node has just started, for example.
TEST_F(Network, WhileAnAgentLacksSharedValuesTheOthersMayTakeItsRequests)
{
    Request request;
    const MemoryBuffer taken = makeRequest(request, 0, 1), left = makeRequest(request, 0, 2);
    TestAgentQuery::lacksValues = true;
    send(taken);
    sendNotice(taken, 4); // the second agent has begun
    EXPECT_EQ(answer(request, 50), "none");
    send(left);
    EXPECT_EQ(answer(request, 50), "none");
    TestAgentQuery::lacksValues = false;
    EXPECT_EQ(answer(request), "rows ");
    EXPECT_EQ(answer(request, 50), "none");
}

/// Its server spreads the data over another number of channels.
TEST_F(Network, ARequestOfAnotherLayoutIsRefused)
{
    for (uint32_t layout : {getClusterLayout(), getClusterLayout() + 1}) {
        Request request;
        MemoryBuffer packet = makeRequest(request, 0, 0, 12); // the other agent has failed
        packet.writeAt(offsetof(QuirnPacketHeader, layout), layout);
        send(packet);
        unsigned answer;
        do // on a busy machine it is acknowledged first
            answer = request.receive().activityId;
        while (answer == QUIRN_ALIVE);
        EXPECT_EQ(answer, layout == getClusterLayout() + 1 ? unsigned(QUIRN_EXCEPTION) : 7u);
    }
}

TEST_F(Network, AgentsLetAWorkunitsQueryGo) { EXPECT_TRUE(isUnloadedOnAgents(1)); }

TEST_F(Network, TheSecondAgentWaitsForTheFirst)
{
    Request request;
    const MemoryBuffer taken = makeRequest(request, 1, 1), left = makeRequest(request, 1, 2);
    send(taken);
    sendNotice(taken, 1);
    EXPECT_EQ(answer(request, 2 * delay), "none");
    const uint64_t start = nsTick();
    send(left);
    EXPECT_EQ(answer(request), "rows "); // not acknowledged while it may still leave it to the other one
    EXPECT_GE(nsTick() - start, (delay - 1) * 1000000u);
    EXPECT_EQ(getIbytiDelay(other), delay / 2);
    sendNotice(left, 1);
    while (getIbytiDelay(other) != delay) // it is healthy again
        sleepMs(1);

    // Who has failed is not waited for
    send(makeRequest(request, 1, 3, 3));
    EXPECT_EQ(answer(request, delay / 2), "rows ");
}

/// Both would stop at the same breakpoint.
TEST_F(Network, ADebuggedRequestRunsOnTheFirstAgentThatHasNotFailed)
{
    isDebugged = true;
    Request request;
    send(makeRequest(request, 1));
    EXPECT_FALSE(begun.wait(2 * delay));
    send(makeRequest(request, 1, 0, 3), other); // the first one fails, and passes it on
    EXPECT_EQ(answer(request), "rows ");
}

TEST_F(Network, AnAgentThatDidNotAnswerIsAskedLast)
{
    auto countFirst = [&](ServerIdentifier agent) {
        unsigned count = 0;
        for (unsigned sequence = 0; sequence < 100; ++sequence) {
            QuirnPacketHeader header({TestAgentQuery::hash, 7}, 5, 1, sequence);
            QOQ->address(header);
            count += header.subChannels[0] == agent;
            EXPECT_FALSE(header.subChannels[1].isNull());
        }
        return count;
    };
    EXPECT_EQ(countFirst(other), 50u);
    noteNodeSilent(other);
    EXPECT_EQ(countFirst(other), 0u);
}

TEST_F(Network, NoticesMayComeFirst)
{
    Request request;
    const MemoryBuffer taken = makeRequest(request, 0, 1);
    sendNotice(taken, 4);
    sleepMs(delay / 4); // packets that come together may overtake each other
    send(taken);
    EXPECT_EQ(replies(request, 1, delay / 2), "none");
    // It said so before it failed
    send(makeRequest(request, 0, 1, 12));
    EXPECT_EQ(answer(request), "rows ");
}

TEST_F(Network, ARepeatedRequestRunsOnce)
{
    waits = true;
    Request request;
    const MemoryBuffer first = makeRequest(request, 0), again = makeRequest(request, 0, 0, 5);
    send(first);
    EXPECT_TRUE(begun.wait(5000));
    EXPECT_THAT(received(), HasSubstr("IBYTI"));
    send(first); // the network repeats it
    lowTimeout = 10000;
    for (int i = 0; i < 2; ++i) {
        send(again); // the server does
        EXPECT_THAT(received(), HasSubstr("IBYTI"));
    }
    lowTimeout = 0;
    send(again);
    EXPECT_EQ(replies(request, 4), "alive alive alive alive ");
    EXPECT_EQ(received(20), ""); // this agent may be stuck
    goOn.signal();
    EXPECT_EQ(replies(request, 1), "rows ");
    EXPECT_EQ(replies(request, 1, 50), "none");
    EXPECT_FALSE(begun.wait(0));
}

/// Several agents may serve a request, and the network may repeat what they send.
TEST_F(Network, AChannelsSecondReplyIsNotTakenForAnothers)
{
    packetAcknowledgeTimeout = 10000; // nothing is asked again
    Request request;
    SocketEndpoint from;
    alignas(QuirnPacketHeader) byte packets[2][2000];
    for (unsigned i : {0, 1}) {
        request.sent = 0; // each the first of its channel
        request.send("hello", 3 + i);
        peer->read(sizeof(QuirnPacketHeader), sizeof(packets[i]), packets[i], 5000, &from);
    }
    for (unsigned i : {0, 0, 0, 1}) {
        ShortReplies reply(other, me, request.replies->queryRUID());
        reply.add(packets[i], sizeof(QuirnPacketHeader), sizeof(QuirnPacketHeader), 0);
        EXPECT_TRUE(reply.send(*peer, from, nullptr));
    }
    std::string channels;
    for (int i = 0; i < 4; ++i)
        channels += std::to_string(request.receive().channel);
    EXPECT_EQ(channels, "3334");
}

/// Who was told that its request is in work does not ask again soon: the reply must not get lost.
TEST_F(Network, AfterARepetitionTheReplyIsAcknowledged)
{
    packetAcknowledgeTimeout = 100000;
    waits = true;
    Request request;
    const IpAddress address = me.getIpAddress();
    const Owned<IUdpSocket> server(createUdpSocket(0, &address));
    auto sendFromServer = [&](const MemoryBuffer &packet) {
        server->write({address, uint16_t(kznMulticastPort)}, packet.length(), packet.toByteArray());
        EXPECT_TRUE(begun.wait(5000));
    };
    sendFromServer(makeRequest(request, 0, 1));
    goOn.signal();
    byte reply[2000];
    EXPECT_GT(server->read(0, sizeof(reply), reply, 5000), 0u);

    sendFromServer(makeRequest(request, 0, 2));
    send(makeRequest(request, 0, 2, 5));
    EXPECT_EQ(replies(request, 1), "alive ");
    sleepMs(20); // it is told first
    goOn.signal();
    EXPECT_EQ(replies(request, 1), "rows ");
}

TEST_F(Network, ARepeatedRequestHoldsUpNoOther)
{
    Request request;
    const MemoryBuffer first = makeRequest(request, 1);
    // One that takes the first one's place in what the agent remembers
    MemoryBuffer second = makeRequest(request, 1);
    const size_t hash = headerOf(first).identityHash();
    for (uint32_t uid = 1000;
         (headerOf(second).identityHash() ^ hash) % (1 << 14) || headerOf(second).matchPacket(headerOf(first)); ++uid)
        second.writeAt(offsetof(QuirnPacketHeader, uid), uid);
    send(first);
    send(second);
    send(first);
    EXPECT_TRUE(begun.wait(5000) && begun.wait(5000));
    EXPECT_FALSE(begun.wait(20));
}

TEST_F(Network, RunningRequestsEndByRankAndByTheServer)
{
    waits = true;
    Request request;
    const MemoryBuffer ahead = makeRequest(request, 0, 1), behind = makeRequest(request, 1, 2, 3);
    send(ahead);
    send(behind);
    EXPECT_TRUE(begun.wait(5000) && begun.wait(5000));
    sendNotice(ahead, 4);  // the agent behind this one runs it, too
    sendNotice(behind, 1); // so does the one ahead, which had failed before
    sleepMs(20);
    EXPECT_EQ(aborted, 0u);
    sendNotice(ahead, QUERY_ABORTED);
    sendNotice(behind, QUERY_ABORTED);
    while (aborted != 2)
        sleepMs(1);
}

TEST_F(Network, WhatIsNotSoundIsDropped)
{
    Request request;
    MemoryBuffer stranger = makeRequest(request, 0), lying = makeRequest(request, 0),
                 unlisted = makeRequest(request, 0);
    stranger.writeAt(offsetof(QuirnPacketHeader, serverId), nodeAt(9));
    lying.writeAt(0, lying.length() + 1);
    unlisted.writeAt(offsetof(QuirnPacketHeader, subChannels), nodeAt(9));
    for (const MemoryBuffer *packet : {&stranger, &lying, &unlisted})
        send(*packet);
    for (ServerIdentifier notTheServer : {nodeAt(9), other})
        send(makeRequest(request, 0), notTheServer);
    for (unsigned retries : {0, 0x4000, 0x8000}) // notices of nobody
        sendNotice(makeRequest(request, 0), retries);
    send(MemoryBuffer(64, std::string(64, '\0').data()));
    EXPECT_EQ(replies(request, 1, 30), "none");
    waits = true;
    const MemoryBuffer running = makeRequest(request, 0);
    send(running);
    EXPECT_TRUE(begun.wait(5000));
    QuirnPacketHeader abort(headerOf(running), 0, 0);
    abort.retries = QUERY_ABORTED;
    send(MemoryBuffer(sizeof(abort), &abort), other);
    sleepMs(20);
    EXPECT_EQ(aborted, 0u);
    goOn.signal();
    EXPECT_EQ(answer(request), "rows ");

    // An agent that has failed passes it on
    waits = false;
    send(makeRequest(request, 0, 1, 12), other);
    EXPECT_EQ(answer(request), "rows ");
}

TEST_F(Network, ANodeThatUnderstandsNoOtherSaysSo)
{
    const ServerIdentifier third = nodeAt(3), stranger = nodeAt(9);
    auto agent = [](ServerIdentifier node) {
        return QuirnEndpointInfo{QuirnEndpointInfo::QuirnAgent, 1, {node.getIpAddress(), 8887}, 0};
    };
    createStaticTopology({agent(me), agent(other), agent(third)}, 0);
    auto reasons = [] {
        StringBuffer text;
        return std::string(HealthReason::getAll(text).text());
    };
    const MemoryBuffer key(32, "0123456789abcdef0123456789abcdef"), otherKey(32, "fedcba9876543210fedcba9876543210");
    auto receive = [](PacketGate &gate, ServerIdentifier from, const MemoryBuffer &sealedWith) {
        QuirnPacketHeader header;
        header.serverId = from;
        MemoryBuffer sealed, opened;
        sealRequest(header, sealedWith, sealed);
        gate.open(sealed.toByteArray(), sealed.length(), {from.getIpAddress(), 1}, opened);
    };
    PacketGate gate(&key);
    for (ServerIdentifier node : {other, other, stranger}) // which may be wrong itself
        receive(gate, node, otherKey);
    EXPECT_EQ(reasons(), "");
    receive(gate, third, otherKey);
    receive(gate, me, key);
    EXPECT_EQ(reasons(), "The other nodes have another packet key\n");
    EXPECT_TRUE(PacketGate::areAllStrange());
    receive(gate, third, key);
    receive(gate, other, otherKey);
    receive(gate, third, otherKey);
    EXPECT_EQ(reasons(), ""); // not so soon

    PacketGate asking(&key);
    receive(asking, other, otherKey);
    receive(asking, third, otherKey);
    EXPECT_TRUE(PacketGate::areAllStrange());
    hasUnderstoodOther = true; // a reply
    asking.noteReplies();
    EXPECT_EQ(reasons(), "");
    EXPECT_FALSE(PacketGate::areAllStrange());
}

TEST_F(SealedNetwork, WhoCannotReadARequestSaysSoAndAnswersNoSuchNotice)
{
    const MemoryBuffer otherKey(32, "0123456789abcdef0123456789abcdef");
    auto receive = [this](unsigned ms) {
        MemoryBuffer packet;
        byte bytes[2000];
        try {
            packet.append(peer->read(sizeof(QuirnPacketHeader), sizeof(bytes), bytes, ms), bytes);
        } catch (IException *e) {
            e->Release();
        }
        return packet;
    };
    Request request;
    MemoryBuffer sealed;
    sealRequest(headerOf(makeRequest(request, 0)), otherKey, sealed);
    for (unsigned i = 0; i < 3; ++i) // it may be forged: one notice in a while
        send(sealed, other);
    const MemoryBuffer notice = receive(5000);
    ASSERT_GE(notice.length(), sizeof(QuirnPacketHeader));
    EXPECT_EQ(headerOf(notice).activityId, unsigned(QUIRN_UNREADABLE));
    EXPECT_LE(notice.length(), sealed.length());
    sleepMs(1100);
    MemoryBuffer theirs;
    sealRequest(headerOf(notice), otherKey, theirs);
    send(theirs, other);
    send(notice, other);
    EXPECT_EQ(receive(200).length(), 0u);
    send(sealed, other);
    EXPECT_NE(receive(5000).length(), 0u);
}

TEST(Groups, HaveAnAddressForEachChannel)
{
    StringBuffer text;
    IpAddress address;
    EXPECT_STREQ(getChannelIp(address, 0).getText(text).text(), "239.1.1.1");
    EXPECT_EQ(codeOf([&] { getChannelIp(address, 2000); }), 1406);
}

TEST(SealedRequests, CannotBeReadNorAltered)
{
    const MemoryBuffer key(32, "0123456789abcdef0123456789abcdef");
    QuirnPacketHeader header({TestAgentQuery::hash, 7}, 5, 1, 0);
    MemoryBuffer packet(sizeof(header), &header), sealed, opened;
    packet.append("secret");
    packet.writeAt(0, packet.length());
    sealRequest(*reinterpret_cast<const QuirnPacketHeader *>(packet.toByteArray()), key, sealed);
    EXPECT_EQ(memmem(sealed.toByteArray(), sealed.length(), "secret", 6), nullptr);
    ASSERT_TRUE(openRequest(sealed.toByteArray(), sealed.length(), key, opened));
    EXPECT_EQ(memcmp(opened.toByteArray(), packet.toByteArray(), packet.length()), 0);
    for (unsigned i = 0; i < sealed.length(); i++) {
        MemoryBuffer altered(sealed.length(), sealed.toByteArray());
        altered.writeAt(i, byte(sealed.toByteArray()[i] ^ 1));
        EXPECT_FALSE(openRequest(altered.toByteArray(), altered.length(), key, opened));
    }
}

} // namespace
