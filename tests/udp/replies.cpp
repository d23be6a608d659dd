/*
 * Tests how replies travel from an agent's send manager to a server's receive manager, both in
 * this one process and over loopback. The fixture sets up a topology of two nodes, then the
 * receiver, then the sender. A test opens a packer, puts rows and flushes it; on the other side a
 * collator for the same ruid gives results, whose cursors give the rows back. Between the two,
 * tests put a bad network, restart or silence one side, or send datagrams made by hand. The last
 * test needs no nodes and checks the sealing of a datagram alone.
 */
#include "platform/core/clock.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/semaphore.h"
#include "platform/udp/datagram.h"
#include "platform/udp/messages.h"
#include "platform/udp/replysocket.h"
#include "tests/io/support.h"
#include "tests/kit/packetkey.h"
#include "tests/udp/badnetwork.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <thread>
#include <unistd.h>

namespace {

// Fixed ports will do, because nodeAt gives each test program other addresses.
constexpr int flowPort = 9000, dataPort = 9001, permitPort = 9002;

/// A loopback address of this process's own: test programs run side by side.
ServerIdentifier nodeAt(unsigned last)
{
    // Takes 15 bits of the process id: for 70000 (0x11170), nodeAt(1) is 127.17.112.1. Ids that
    // are 32768 apart share their addresses. The last part has to stay below 256.
    const auto process = unsigned(getpid());
    return {0x7f000000 | (process >> 8 & 0x7f) << 16 | (process & 0xff) << 8 | last};
}

class Replies : public testing::Test
{
protected:
    Replies()
    {
        // The process counts as the server; the sender is told the agent's address explicitly
        // instead.
        myNode = server;
        std::vector<QuirnEndpointInfo> nodes{{QuirnEndpointInfo::QuirnServer, 0, {server.getIpAddress(), 9876}, 0},
                                             {QuirnEndpointInfo::QuirnAgent, 1, {agent.getIpAddress(), 8887}, 0}};
        createStaticTopology(nodes, 0);
        startServer();
        startAgent();
    }
    ~Replies() override
    {
        sender.clear(); // its threads read the settings
        receiver.clear();
        // Tests shorten these, and the next test in this process must not inherit that.
        udpDataSendTimeout = udpRequestDeadTimeout = 10000;
        createStaticTopology({}, 0);
    }

    void startServer(bool encrypted = false)
    {
        // The new manager is created before take lets go of the old one. Without this line, both
        // would want the same ports at once.
        receiver.clear();
        receiver.take(createReceiveManager(flowPort, dataPort, permitPort, 100, encrypted));
    }
    void startAgent(bool encrypted = false, unsigned queueSize = 50)
    {
        // Cleared first for the same reason as the receiver.
        sender.clear();
        sender.take(
            createSendManager(dataPort, dataPort, permitPort, queueSize, 3, agent.getIpAddress(), nullptr, encrypted));
    }

    // Request 7 is what tests later ask isQueued and dropQueued about. A reply that has to be told
    // apart gets another number, such as 8.
    Owned<IMessagePacker> open(ruid_t ruid, unsigned queue = 2, uint64_t request = 7)
    {
        char header[64] = "header";
        // The header is 64 bytes long, zeros behind its text, with the ruid at offset 32.
        memcpy(header + 32, &ruid, sizeof(ruid));
        return Owned<IMessagePacker>(sender->openPacker(ruid, request, header, sizeof(header), server, queue));
    }
    // Asks for 5 bytes more than the row has and then puts its real length, so that each row also
    // checks that unused room is given back. An empty row still asks for 5.
    static void put(IMessagePacker &packer, const std::string &row, bool variable = true)
    {
        void *room = packer.getBuffer(unsigned(row.size()) + 5, variable);
        memcpy(room, row.data(), row.size());
        packer.putBuffer(room, unsigned(row.size()), variable);
    }
    void sendRow(ruid_t ruid, const std::string &row, unsigned queue = 2)
    {
        Owned<IMessagePacker> packer = open(ruid, queue);
        put(*packer, row);
        packer->flush();
    }
    Owned<IMessageCollator> collate(ruid_t ruid)
    {
        return Owned<IMessageCollator>(receiver->createMessageCollator(rows.get(), ruid));
    }
    // The result is empty if nothing came in time; firstRow makes "nothing" of that.
    static Owned<IMessageResult> next(IMessageCollator &collator, unsigned ms = 20000)
    {
        bool any;
        return Owned<IMessageResult>(collator.getNextResult(ms, any));
    }
    std::string firstRow(IMessageCollator &collator, unsigned ms = 20000)
    {
        Owned<IMessageResult> result = next(collator, ms);
        return result ? readRow(*Owned<IMessageUnpackCursor>(result->getCursor(rows.get()))) : "nothing";
    }
    // Tells an empty row, which has a length of 0, from the end of the reply, where there is no
    // length at all.
    static std::string readRow(IMessageUnpackCursor &cursor)
    {
        RecordLengthType length;
        const RecordLengthType *place = cursor.getNextLength();
        if (!place)
            return "end";
        // Copied, as nothing here promises that the length is aligned: it may follow a row of any
        // size.
        memcpy(&length, place, sizeof(length));
        quirnmem::OwnedRow row(cursor.getNext(int(length)));
        return {static_cast<const char *>(row.get()), length};
    }

    const ServerIdentifier server = nodeAt(1), agent = nodeAt(2);
    // Collators and cursors take their memory from here, so a test that wants a limit has to
    // replace it before it calls collate.
    Owned<quirnmem::IRowManager> rows{quirnmem::createRowManager()};
    Owned<IReceiveManager> receiver;
    Owned<ISendManager> sender;
};

// Makes rows that tell which one they are: makeRow(27, 5) is "27bbb". A length with fewer places
// than the number cuts it off, and rows may then look alike.
std::string makeRow(unsigned number, unsigned length)
{
    std::string row = std::to_string(number);
    row.resize(length, char('a' + number % 26));
    return row;
}

TEST_F(Replies, KeepRowsHeaderAndMetaData)
{
    Owned<IMessageCollator> collator = collate(5);
    Owned<IMessagePacker> packer = open(5);
    unsigned size = 0;
    std::vector<std::string> sent;
    for (unsigned length : {0u, 1u, 300u, 1335u, 1344u, 5u, 100000u, 2u, 2000u})
        sent.push_back(makeRow(length, length));
    for (const std::string &row : sent) {
        put(*packer, row);
        // A variable row counts with the 4 bytes of its length. The fixed one below has none and
        // adds just its 5 bytes.
        size += unsigned(row.size()) + 4;
    }
    put(*packer, "fixed", false);
    EXPECT_EQ(packer->size(), size + 5);
    const std::string meta = makeRow(3, 4000);
    // Sent in two pieces, the metadata has to come out as one.
    packer->sendMetaInfo(meta.data(), 1000);
    packer->sendMetaInfo(meta.data() + 1000, 3000);
    packer->flush();

    Owned<IMessageResult> result = next(*collator);
    ASSERT_TRUE(result);
    unsigned length;
    EXPECT_STREQ(static_cast<const char *>(result->getMessageHeader(length)), "header");
    EXPECT_EQ(length, 64u);
    auto *info = static_cast<const char *>(result->getMessageMetadata(length));
    EXPECT_EQ(std::string(info, length), meta);
    Owned<IMessageUnpackCursor> cursor(result->getCursor(rows.get()));
    // The cursor has to keep the data by itself once its result is gone.
    result.clear();
    for (const std::string &row : sent)
        EXPECT_EQ(readRow(*cursor), row);
    // A fixed row carries no length, so the reader has to know the 5.
    quirnmem::OwnedRow fixed(cursor->getNext(5));
    EXPECT_TRUE(cursor->atEOF());
    // Past the end there is a null pointer, not an exception.
    EXPECT_EQ(cursor->getNext(5), nullptr);
    // Likewise, a row has to outlive the cursor that it came from.
    cursor.clear();
    EXPECT_EQ(std::string(static_cast<const char *>(fixed.get()), 5), "fixed");
}

TEST_F(Replies, MayEndWithAnEmptyRow)
{
    Owned<IMessageCollator> collator = collate(5);
    Owned<IMessagePacker> packer = open(5);
    put(*packer, "abc");
    put(*packer, "");
    packer->flush();
    Owned<IMessageUnpackCursor> cursor(next(*collator)->getCursor(rows.get()));
    for (const char *row : {"abc", "", "end"})
        EXPECT_EQ(readRow(*cursor), row);
    EXPECT_TRUE(cursor->atEOF());
}

TEST_F(Replies, RefuseRowsThatTheyDoNotHold)
{
    Owned<IMessageCollator> collator = collate(5);
    sendRow(5, "abc");
    Owned<IMessageUnpackCursor> cursor(next(*collator)->getCursor(rows.get()));
    // The reply holds 4 + 3 = 7 bytes, so 8 is one too many. A refused call must not move the
    // cursor, or the row could not be read below.
    for (int length : {-1, 8})
        EXPECT_EQ(codeOf([&] { cursor->getNext(length); }), errorInternal);
    EXPECT_EQ(readRow(*cursor), "abc");
}

/// Several threads send replies of all sizes to several requests at once. Each has to come once, and whole.
class RepliesThroughFaults : public Replies, public testing::WithParamInterface<NetworkFaults>
{
protected:
    static constexpr unsigned threads = 4, each = 60;

    // Two of three rows are short, the others mostly long: 59 gives 9, 3 gives 2991, 57 gives
    // 56829. The 8 that callers add leave room for the number, which keeps all rows distinct.
    static unsigned lengthOf(unsigned number) { return number % 3 ? number % 50 : number * 997 % 150000; }
    void sendAll(unsigned thread)
    {
        for (unsigned i = 0; i < each; i++)
            sendRow(3 + i % 5, makeRow(thread * each + i, 8 + lengthOf(i)), 1 + i % 2);
    }
};

TEST_P(RepliesThroughFaults, ArriveOnce)
{
    // Declared first, so that the faults last until the collators are gone.
    BadNetwork network(GetParam());
    std::vector<Owned<IMessageCollator>> collators;
    for (unsigned i = 0; i < 5; i++)
        collators.push_back(collate(3 + i));
    std::vector<std::thread> senders;
    for (unsigned thread = 0; thread < threads; thread++)
        senders.emplace_back([this, thread] { sendAll(thread); });
    std::map<std::string, unsigned> came;
    // Each thread sends 12 of its 60 replies to each of the 5 requests. That makes 48 for each
    // collator, as many as this loop takes from it.
    for (unsigned i = 0; i < threads * each; i++)
        came[firstRow(*collators[i % 5])]++;
    for (std::thread &thread : senders)
        thread.join();
    // A reply put together twice from repeated datagrams would show up here.
    for (auto &collator : collators)
        EXPECT_EQ(firstRow(*collator, 20), "nothing");
    // The length depends on the index within a thread, not on the row's number: row 63 is thread
    // 1's fourth, with 8 + 2991 bytes.
    for (unsigned i = 0; i < threads * each; i++)
        EXPECT_EQ(came[makeRow(i, 8 + lengthOf(i % each))], 1u) << i;
}

// The part that is lost names the test, so it has to differ between the sets.
INSTANTIATE_TEST_SUITE_P(Network, RepliesThroughFaults,
                         testing::Values(NetworkFaults{}, NetworkFaults{5, 5, 5}, NetworkFaults{30, 20, 30}),
                         [](auto &info) { return "lost" + std::to_string(info.param.lost); });

TEST_F(Replies, SoonComeAgainIfTheyGetLostAfterAQuietTime)
{
    Owned<IMessageCollator> collator = collate(5);
    unsigned took = 1000;
    // One attempt that is quick enough will do. The last one measured is checked below.
    for (int attempt = 0; attempt < 5 && took > 3 * udpRequestTimeout; attempt++) { // the machine may be busy
        sendRow(5, "first");
        // With this one read, the link has been in use before it falls quiet.
        EXPECT_EQ(firstRow(*collator), "first");
        sleepMs(120);
        {
            BadNetwork network({.lost = 100});
            sendRow(5, "lost");
        }
        // The clock starts when the network is good again, so only the wait for the repetition
        // counts.
        const unsigned began = msTick();
        EXPECT_EQ(firstRow(*collator), "lost");
        took = msTick() - began;
    }
    EXPECT_LE(took, 3 * udpRequestTimeout);
}

TEST_F(Replies, SurviveRestartsOfEitherSide)
{
    BadNetwork network({10, 10, 10});
    for (unsigned life = 0; life < 6; life++) {
        // A new ruid for each life keeps the unfinished reply of the last one out of this one's
        // rows.
        Owned<IMessageCollator> collator = collate(100 + life);
        for (unsigned i = 0; i < 20; i++)
            sendRow(100 + life, makeRow(i, 3000));
        for (unsigned i = 0; i < 20; i++)
            EXPECT_EQ(firstRow(*collator).size(), 3000u);
        sendRow(100 + life, makeRow(0, 100000)); // half of it arrives
        // Odd lives replace the sender, even ones the receiver. In the even ones the collator is
        // released only after the fixture has let go of the receiver that made it.
        if (life % 2)
            startAgent();
        else
            startServer();
    }
}

TEST_F(Replies, ComeOutOfBandFirst)
{
    Owned<IMessageCollator> collator = collate(5);
    sendRow(5, "first");
    sendRow(5, "second");
    sendRow(5, "urgent", 0);
    sendRow(5, "more urgent", 0);
    // Waits for all four: 256 bytes of headers, 16 of lengths and 28 of text. Only then does the
    // order below come from the collator and not from the time of arrival.
    while (collator->queryBytesReceived() < 4 * 64 + 4 * 4 + 28)
        usleep(1000);
    // Queue 0 goes ahead of the others and gives its newest first; the rest keep the order in
    // which they were sent.
    for (const char *expected : {"more urgent", "urgent", "first", "second"})
        EXPECT_EQ(firstRow(*collator), expected);
}

TEST_F(Replies, GoToTheDiscarderWhenNobodyWaits)
{
    Owned<IMessageCollator> gone = collate(5), discarder = collate(discardRuid);
    receiver->detachCollator(gone.get());
    // The counter belongs to the whole process, so only its growth means something.
    const unsigned before = unwantedDiscarded;
    sendRow(5, "unwanted");
    EXPECT_EQ(firstRow(*discarder), "unwanted");
    EXPECT_EQ(unwantedDiscarded, before + 1);
}

TEST_F(Replies, StopAtTheMemoryLimitOfTheQuery)
{
    rows.take(quirnmem::createRowManager(4 << 20));
    Owned<IMessageCollator> collator = collate(5);
    for (unsigned i = 0; i < 6; i++)
        sendRow(5, makeRow(i, 1000000));
    // Keeps the results, so that their memory stays in use: four rows of 1000000 bytes fit into
    // 4194304, a fifth doesn't.
    auto readAll = [&] {
        std::vector<Owned<IMessageResult>> kept;
        while (kept.size() < 6)
            kept.push_back(next(*collator));
    };
    // The first failure frees what was kept, and yet the second attempt has to fail too, rather
    // than go on with a reply missing.
    for (int attempt = 0; attempt < 2; attempt++)
        try {
            readAll();
            FAIL();
        } catch (IException *e) {
            StringBuffer text;
            EXPECT_STREQ(e->errorMessage(text).text(), "memory limit exceeded");
            e->Release();
        }
}

TEST_F(Replies, CanBeInterrupted)
{
    Owned<IMessageCollator> collator = collate(5);
    sendRow(5, "row");
    // The row has to be there before the interrupt, to show that the interrupt wins and that the
    // row isn't lost by it.
    while (!collator->queryBytesReceived())
        usleep(1000);
    collator->interrupt(nullptr);
    try {
        next(*collator);
        FAIL();
    } catch (IException *e) {
        EXPECT_NE(dynamic_cast<InterruptedSemaphoreException *>(e), nullptr);
        e->Release();
    }
    // The interrupt counts once: the next call gets the row.
    EXPECT_EQ(firstRow(*collator), "row");
}

TEST_F(Replies, WaitForRoomAndCanBeDropped)
{
    udpDataSendTimeout = 200;
    receiver.clear(); // the server is dead
    // With nobody to take it, this row alone fills the queue.
    sendRow(5, makeRow(0, 1000000));
    EXPECT_TRUE(sender->isQueued(7, server));
    EXPECT_FALSE(sender->isQueued(8, server));
    // Waits for room for the 200 ms set above and then gives up.
    EXPECT_EQ(codeOf([&] { sendRow(5, "late"); }), 3041);
    // Queue 0 doesn't wait for room, so this must not throw though the queue is full.
    sendRow(5, "out of band", 0);

    EXPECT_TRUE(sender->dropQueued(7, server));
    EXPECT_FALSE(sender->isQueued(7, server));
    startServer();
    Owned<IMessageCollator> collator = collate(6);
    sendRow(6, "alive");
    EXPECT_EQ(firstRow(*collator), "alive");
    // "alive" belongs to request 7 too, and may count as queued for a moment after it was read.
    for (int i = 0; sender->isQueued(7, server) && i < 1000; i++)
        usleep(1000);
    EXPECT_FALSE(sender->isQueued(7, server));
}

/// The others have to serve nodes that can be heard.
TEST_F(Replies, ASilentServerHoldsFewThreads)
{
    receiver.clear();
    sendRow(5, makeRow(0, 1000000));
    constexpr unsigned all = 12, mostHeld = 4;
    std::atomic<unsigned> ended{0};
    std::vector<std::thread> threads;
    // Adds 1 for a thread that was refused and 0 for one that got room in the end.
    for (unsigned i = 0; i < all; ++i)
        threads.emplace_back([&] { ended += codeOf([&] { sendRow(5, "more"); }) == 3041; });
    ElapsedTimer timer;
    while (ended < all - mostHeld && timer.elapsedMs() < udpDataSendTimeout)
        usleep(1000);
    // At most 4 of the 12 may sit out the timeout; the other 8 have to be refused well before it.
    EXPECT_GE(ended, all - mostHeld);
    EXPECT_LT(timer.elapsedMs(), udpDataSendTimeout / 2);
    EXPECT_TRUE(sender->dropQueued(7, server)); // makes room for the rest
    for (std::thread &thread : threads)
        thread.join();
}

/// Some networks carry datagrams only up to a length.
TEST_F(Replies, GoInShortPartsWhereLongOnesGetLost)
{
    BadNetwork network({.longest = 1200});
    Owned<IMessageCollator> collator = collate(5);
    // Request 8, so that the sender can be asked about this reply alone.
    Owned<IMessagePacker> lost = open(5, 2, 8);
    put(*lost, makeRow(0, 5000));
    lost->flush();
    // Two windows of short replies have to get through in order, past the long one that can't
    // arrive.
    for (unsigned i = 0; i < 2 * linkWindow; i++)
        sendRow(5, makeRow(i, 10));
    for (unsigned i = 0; i < 2 * linkWindow; i++)
        ASSERT_EQ(firstRow(*collator), makeRow(i, 10));
    EXPECT_FALSE(sender->isQueued(8, server)); // so that the request is served again
    const std::string row = makeRow(0, 5000);
    sendRow(5, row);
    // Compared this way, a mismatch doesn't print 5000 characters.
    EXPECT_TRUE(firstRow(*collator) == row);
}

TEST_F(Replies, KnowThatTheirServerIsGone)
{
    udpRequestDeadTimeout = 200;
    // Polls for about 5 seconds at least, as the sender's view changes only some time after the
    // cause.
    auto becomes = [&](bool isLost) {
        for (int i = 0; sender->isLost(server) != isLost && i < 5000; i++)
            usleep(1000);
        return sender->isLost(server) == isLost;
    };
    EXPECT_FALSE(sender->isLost(server));
    receiver.clear();
    // The sender has to send something and hear nothing before it can tell.
    sendRow(5, "unheard", 0);
    EXPECT_TRUE(becomes(true));
    startServer();
    Owned<IMessageCollator> collator = collate(6);
    std::string row;
    for (int i = 0; i < 20 && row != "alive"; i++) { // on a busy machine it may seem dead once more
        sendRow(6, "alive");
        row = firstRow(*collator, 1000);
    }
    EXPECT_EQ(row, "alive");
    EXPECT_TRUE(becomes(false));
}

TEST_F(Replies, FromStrangersAreDropped)
{
    Owned<IMessageCollator> collator = collate(5);
    const IpAddress stranger = nodeAt(9).getIpAddress();
    // Kept alive and put back below, as sendRow uses whatever sender the fixture holds.
    Owned<ISendManager> known = std::move(sender);
    // Node 9 isn't in the topology, which has only 1 and 2.
    sender.take(createSendManager(dataPort, dataPort, permitPort, 50, 3, stranger, nullptr, false));
    sendRow(5, "strange");
    sender = std::move(known);
    sendRow(5, "known");
    // "strange" was sent first, so it would be read first if it had been let in.
    EXPECT_EQ(firstRow(*collator), "known");
    EXPECT_EQ(firstRow(*collator, 50), "nothing");
}

/// Sends datagrams in the name of others, as whoever reaches the ports can without encryption.
class Forger
{
public:
    Forger(ServerIdentifier node, uint16_t port = 0) : own(node.getIpAddress()), socket(createUdpSocket(port, &own)) {}
    /// What the sender has sent to this node.
    DatagramHead record()
    {
        byte bytes[2000];
        DatagramHead head;
        socket->read(sizeof(head), sizeof(bytes), bytes, 20000);
        memcpy(&head, bytes, sizeof(head));
        return head;
    }
    void send(const DatagramHead &head, const void *content, size_t length, ServerIdentifier to, uint16_t port)
    {
        MemoryBuffer datagram;
        // Without a key the datagram is sealed as an unencrypted sender would do it.
        sealDatagram(head, content, length, nullptr, datagram);
        socket->write({to.getIpAddress(), port}, datagram.length(), datagram.toByteArray(), &own);
    }

private:
    // Has to stand before socket, which is created with its address.
    const IpAddress own;
    const Owned<IUdpSocket> socket;
};

TEST_F(Replies, ComeAgainAfterAnythingThatTheirSenderHasNotSentThere)
{
    Owned<IMessageCollator> collator = collate(5);
    sendRow(5, "first");
    EXPECT_EQ(firstRow(*collator), "first");

    const ServerIdentifier other = nodeAt(3);
    // Listens at the data port of a node that isn't the server, where the sender's real reply for
    // that node arrives.
    Forger third(other, dataPort), asAgent(agent), asServer(server);
    Owned<IMessagePacker> reply(sender->openPacker(5, 8, "", 0, other, 2));
    put(*reply, "for another node");
    reply->flush();
    DatagramHead head = third.record();
    // The head keeps the sender's real session but is far ahead of anything it has sent to the
    // server.
    head.seq = head.oldest = head.sendNo = 5000;
    // Still names the other node as receiver, so the server has to drop it. The content is a row
    // as the cursor reads it: 4 bytes of length, then "lost".
    asAgent.send(head, "\4\0\0\0lost", 8, server, dataPort);
    sendRow(5, "second");
    EXPECT_EQ(firstRow(*collator), "second");

    while (sender->isQueued(7, server)) // else it comes twice
        usleep(1000);
    // Now the head fits the server, which takes it and from then on counts from 5000.
    head.receiver = server;
    asAgent.send(head, "\4\0\0\0lost", 8, server, dataPort);
    EXPECT_EQ(firstRow(*collator), "lost"); // now the receiver knows of parts that were never sent
    const std::string row = makeRow(3, 50000);
    // The real sender is far behind that number, and its reply has to arrive all the same.
    sendRow(5, row);
    EXPECT_TRUE(firstRow(*collator) == row);

    Permit permit;
    permit.session = head.session;
    permit.number = 1 << 30;
    DatagramHead later;
    later.kind = DatagramKind::permit;
    later.node = server;
    later.receiver = agent;
    // A session above the one that createSession gives now, as if the server had started anew.
    // Real replies must survive this permit too.
    later.session = createSession() + (1 << 18);
    asServer.send(later, &permit, sizeof(permit), agent, permitPort);
    sendRow(5, row);
    EXPECT_TRUE(firstRow(*collator) == row);
}

TEST_F(Replies, TravelEncrypted)
{
    static const PacketKey key;
    startServer(true);
    Owned<IMessageCollator> collator = collate(5);
    // The agent still sends unencrypted here. Were this row taken, it would be read ahead of the
    // encrypted one.
    sendRow(5, "forged");
    startAgent(true);
    BadNetwork network({5, 5, 5});
    const std::string row = makeRow(1, 50000);
    sendRow(5, row);
    EXPECT_EQ(firstRow(*collator), row);
    EXPECT_EQ(firstRow(*collator, 20), "nothing");
}

/// What the reader of a run finds at the socket that its request was sent from, and then by the link.
TEST_F(Replies, ComeToWhereTheRequestWasSentFromWhenTheyAreShort)
{
    static const PacketKey key;
    for (const bool encrypted : {false, true}) {
        const Owned<IUdpSocket> answering(createUdpSocket(0)); // of all addresses, as agents have it
        startServer(encrypted);
        startAgent(encrypted);
        Owned<IMessageCollator> collator = collate(5);
        const uint16_t port = collator->openReplySocket()->queryPort();
        // Sends a reply and hands flushBehind a second, complete one: 64 bytes of header, 4 of
        // length and the trace. The trace is read first.
        auto answer = [&](ruid_t ruid, const std::string &row) {
            const std::string trace = "trace of " + row.substr(0, 9);
            Owned<IMessagePacker> reply = open(ruid);
            put(*reply, row);
            reply->sendMetaInfo("more", 4);
            reply->answerAt(*answering, port);
            MemoryBuffer bytes(64, std::string(64, 'h').data());
            bytes.append(unsigned(trace.size())).append(trace.size(), trace.data());
            reply->flushBehind(bytes, 64);
        };
        answer(5, "short");
        // Counts replies, not datagrams: the row and its trace.
        EXPECT_EQ(collator->receiveReplies(20000), 2u);
        EXPECT_EQ(firstRow(*collator), "trace of short");
        EXPECT_EQ(firstRow(*collator), "short");

        answer(4, "of an earlier run");
        answering->write({server.getIpAddress(), port}, 7, "strange");
        collator->wakeReceiver();
        // One call for each of the three above: a reply with another ruid, 7 bytes that are no
        // reply, and a mere wakeup. None of them counts.
        for (int i = 0; i < 3; i++)
            EXPECT_EQ(collator->receiveReplies(20000), 0u);

        const std::string row = makeRow(1, 3000);
        answer(5, row);
        // Too long for the short way, the reply comes by the link, without a call of
        // receiveReplies. The socket has nothing, as the 0 below shows.
        EXPECT_EQ(firstRow(*collator), "trace of " + row.substr(0, 9));
        EXPECT_EQ(firstRow(*collator), row);
        EXPECT_EQ(collator->receiveReplies(0), 0u);

        answering->close(); // so that the short way fails once the reply is complete
        answer(5, "refused");
        EXPECT_EQ(firstRow(*collator), "trace of refused");
        Owned<IMessageUnpackCursor> cursor(next(*collator)->getCursor(rows.get()));
        EXPECT_EQ(readRow(*cursor), "refused");
        EXPECT_TRUE(cursor->atEOF()); // what stands behind the rows is there once
    }
}

/// Nodes may be told to send datagrams of other lengths: one after another, in a cluster that serves.
TEST_F(Replies, MayComeInLongerDatagramsThanThisNodeSends)
{
    constexpr unsigned length = longestDatagram - sizeof(DatagramHead);
    ASSERT_GT(length, 2 * quirnmem::DataBlock::dataSize());
    Owned<IMessageCollator> collator = collate(5);
    // With 64 bytes of header and 4 of length this makes 2 * length - 32 bytes: one full part and
    // one that is 32 short.
    const std::string row = makeRow(1, 2 * length - 100);
    const auto rowLength = uint32_t(row.size());
    std::string bytes(64, 'h');
    bytes.append(reinterpret_cast<const char *>(&rowLength), sizeof(rowLength)).append(row);
    Forger other(agent);
    DatagramHead head;
    head.node = agent;
    head.receiver = server;
    head.session = createSession();
    head.ruid = 5;
    head.parts = 2;
    head.headerLength = 64;
    // The last part goes first, as number 0, and the first part follows as number 1: parts may
    // come in any order.
    for (uint32_t part : {1, 0}) {
        head.sendNo = head.seq = 1 - part;
        head.part = part;
        const std::string content = bytes.substr(part * length, length);
        other.send(head, content.data(), content.size(), server, dataPort);
    }
    EXPECT_TRUE(firstRow(*collator) == row);

    const Owned<IUdpSocket> answering(createUdpSocket(0));
    const uint16_t port = collator->openReplySocket()->queryPort();
    const uint32_t shortLength = 8000;
    const std::string again = std::string(64, 'h')
                                  .append(reinterpret_cast<const char *>(&shortLength), sizeof(shortLength))
                                  .append(makeRow(2, shortLength));
    // So the first reply counts as 0 received, and the same one sent again as 1.
    for (unsigned received : {0, 1}) { // the first one tells the node that there are such
        ShortReplies replies(agent, server, 5);
        replies.add(reinterpret_cast<const byte *>(again.data()), again.size(), 64, 0);
        EXPECT_TRUE(replies.send(*answering, {server.getIpAddress(), port}, nullptr));
        EXPECT_EQ(collator->receiveReplies(20000), received);
    }
    EXPECT_TRUE(firstRow(*collator) == makeRow(2, shortLength));
}

TEST(Datagrams, AreSealedWithTheirHeads)
{
    const MemoryBuffer key(32, "0123456789abcdef0123456789abcdef");
    const std::string text = "nobody reads this";
    MemoryBuffer sealed, opened;
    sealDatagram(DatagramHead(), text.data(), text.size(), &key, sealed);
    std::string bytes(reinterpret_cast<const char *>(sealed.toByteArray()), sealed.length());
    EXPECT_EQ(bytes.find("reads"), std::string::npos);
    Datagram datagram;
    ASSERT_TRUE(readDatagram(bytes.data(), bytes.size(), &key, opened, datagram));
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(datagram.content), datagram.length), text);
    // Flips one bit in each byte in turn, the head's included, and flips it back, so that just one
    // byte is wrong at a time.
    for (char &each : bytes) {
        each ^= 1;
        EXPECT_FALSE(readDatagram(bytes.data(), bytes.size(), &key, opened, datagram));
        each ^= 1;
    }
    // A datagram cut short by its last byte has to fail as well.
    EXPECT_FALSE(readDatagram(bytes.data(), bytes.size() - 1, &key, opened, datagram));
}

} // namespace
