/*
 * Sends requests, notices and replies between nodes over UDP. A request enters at sendPacket,
 * which serves it in the process if it can stay there. Otherwise it goes to write, on the
 * throttling thread if the rate is limited, and from there usually through channelWrite, which
 * fills in the agents. Requests and notices then share one path: writeTo decides whether to cut
 * the packet, and writeDatagram encrypts each part and sends it to every agent listed in the
 * header. Replies go through packers of the send manager instead, or through local streams.
 */
#include "kzn/kznqueue/udpqueue.h"

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznqueue/requestseal.h"
#include "kzn/kznqueue/socketreceiver.h"
#include "kzn/kznqueue/throttledsender.h"
#include "kzn/kznqueue/worker.h"
#include "platform/core/clock.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"
#include "platform/observe/keepgoing.h"
#include "platform/tree/tree.h"
#include "platform/udp/messages.h"

#include <algorithm>

namespace {

/// Sends a datagram to the agents that the header lists, from the agents' socket unless another is given. Returns false
/// if one of them did not get it.
bool writeDatagram(const QuirnPacketHeader &header, const void *data, unsigned length, bool evenToMe,
                   const MemoryBuffer *key, IUdpSocket *socket)
{
    // Declared out here because data points into it until the last agent has been served.
    MemoryBuffer sealed;
    if (key) {
        sealRequest(data, length, *key, sealed);
        data = sealed.toByteArray();
        length = sealed.length();
    }
    if (!socket)
        socket = queryAgentSocket();
    if (!socket)
        throw makeSocketError(SocketNotOpened, "The agents' socket is not open");

    const IpAddress own = myNode.getIpAddress(); // agents obey nodes whose address they know
    bool complete = true;
    // The list is filled from the front, so the first empty entry ends it.
    for (const ServerIdentifier &agent : header.subChannels) {
        if (agent.isNull())
            break;
        const bool wanted = evenToMe || !agent.isMe();
        if (doTrace(traceQuirnPackets)) {
            StringBuffer address;
            DBGLOG("%s %d bytes to subchannel %d (%s) %s", wanted ? "Writing" : "NOT writing", header.packetlength,
                   int(&agent - header.subChannels), agent.getText(address).text(), header.toString().text());
        }
        if (!wanted)
            continue;
        // The write stands to the right of &=, so it is done even if an earlier one was
        // incomplete. With && the remaining agents would get nothing.
        complete &= socket->write({agent.getIpAddress(), uint16_t(kznMulticastPort)}, length, data, &own) == length;
        if (delaySubchannelPackets)
            sleepMs(100);
    }
    return complete;
}

bool writeTo(const QuirnPacketHeader &header, bool evenToMe, const MemoryBuffer *key, IUdpSocket *socket = nullptr)
{
    // Cutting a packet so small that it needs no fragments is kept for the cases that call for it:
    // the request was already sent to an agent, or fragments are known to get lost. Otherwise only
    // a packet longer than longestUncut is cut.
    const bool areFragmentsAvoided =
        FragmentLoss::areNeeded(header.packetlength) && (header.triedAgents() || FragmentLoss::areLost());
    // The bytes to send begin at the header itself, so the header has to be the front of the
    // serialized packet and not a copy of it, unless the packet consists of the header alone.
    if (!areFragmentsAvoided && header.packetlength <= longestUncut)
        return writeDatagram(header, &header, header.packetlength, evenToMe, key, socket);
    bool complete = true;
    forEachPiece(header, areFragmentsAvoided ? PieceSize::withoutFragments : PieceSize::whenTooLong,
                 [&](const MemoryBuffer &piece) {
                     // Each piece goes to all listed agents before the next one is made, and it is
                     // encrypted by itself. The header is passed only for the addresses and the
                     // trace.
                     complete &= writeDatagram(header, piece.toByteArray(), piece.length(), evenToMe, key, socket);
                 });
    return complete;
}

/// Lists the agents of the channel. Each request begins at an agent of its own choice, which it keeps when it is sent
/// again.
void chooseAgents(QuirnPacketHeader &header)
{
    // Held until the end, since agents refers into this topology.
    Owned<const ITopologyServer> nodes(getTopology());
    const SocketEndpointArray &agents = nodes->queryAgents(header.channel);
    if (agents.empty())
        throwErrorf(0, "No agents available for channel %d", header.channel);
    // With 3 agents and a hash of 7, first is 7 % 3 = 1 and the list becomes 1, 2, 0. The same
    // hash gives the same order as long as the agents stay the same. If there are more than
    // maxAgentsPerChannel, those at the end of this circle are left out.
    const size_t first = header.priorityHash() % agents.size();
    const size_t listed = std::min<size_t>(agents.size(), maxAgentsPerChannel);
    for (size_t i = 0; i < listed; ++i)
        header.subChannels[i].setIp(agents[(first + i) % agents.size()].address);
}

/// Returns whether the request can stay in the process. A request that is sent again cannot: it was lost when it went
/// to several nodes, and the receiver knows whether it is here.
bool isForMeAlone(QuirnPacketHeader &header)
{
    // These cases are sorted out before any agents are chosen. Channel 0 stands for all channels
    // and gets its agents in channelWrite, one channel after another.
    if (!header.channel || header.isSpecial() || header.triedAgents())
        return false;
    // This changes the caller's header, and the list stays there even if the answer is false. The
    // method write relies on that for direct replies.
    if (header.subChannels[0].isNull())
        chooseAgents(header);
    return header.staysInProcess();
}

/// Sends the packet that begins with this header to all agents of its channel. False when one of them did not get it.
bool channelWrite(QuirnPacketHeader &header, const MemoryBuffer *key)
{
    // A list that is already filled in is kept with its order, so agents that were chosen or
    // rearranged earlier are not replaced.
    if (!header.subChannels[0].isNull())
        return writeTo(header, true, key);
    if (header.channel) {
        chooseAgents(header);
        return writeTo(header, true, key);
    }
    if (doTrace(traceQuirnPackets))
        DBGLOG("Translating packet sent to channel 0: %s", header.toString().text());
    bool complete = true;
    // Each pass sets a channel other than 0, so the recursion is one level deep. The list has to
    // be cleared after each pass, or the packet for channel 2 would go to the agents of channel 1.
    for (unsigned channel = 1; channel <= numChannels; ++channel) {
        header.channel = uint16_t(channel);
        complete &= channelWrite(header, key);
        header.clearSubChannels();
    }
    header.channel = 0;
    return complete;
}

/// The reply to a channel's first request may come back directly. Replies to further requests could be too many for a
/// socket that is not read while its reader works on rows.
bool isFirstOfChannel(const QuirnPacketHeader &header)
{
    // The fast lane bit shares this field with the marks of earlier attempts. It is masked out, so
    // a request that has only this bit still counts as not sent before.
    const bool wasSentBefore = header.retries & uint16_t(~QUIRN_FASTLANE);
    return header.channel && !header.isSpecial() && !header.overflowSequence && !header.continueSequence &&
           !wasSentBefore;
}

/// Makes a notice that tells the agents of a request something about it.
QuirnPacketHeader makeNotice(const QuirnPacketHeader &request, unsigned subChannel)
{
    // Only the priority bits of the activity are kept. An activity of 0 besides them sets a notice
    // apart from a request, for which sendPacket demands other bits.
    return {request, request.activityId & QUIRN_PRIORITY_MASK, subChannel};
}

void warnOfStrangers(const IpAddress &own)
{
    // The shifts leave only the network's part of the address. A shift by 20 keeps 12 bits, so
    // 0xAC1 stands for a first byte of 172 and a second one from 16 to 31.
    const uint32_t address = own.queryIPv4();
    const bool isPrivate = address >> 24 == 10 || address >> 24 == 127 || address >> 20 == 0xAC1 ||
                           address >> 16 == 0xC0A8 || address >> 16 == 0xA9FE;
    if (!isPrivate) {
        StringBuffer text;
        logOperatorWarning(
            "Packets between nodes are not encrypted, and %s is not a private address. Others may read and "
            "forge packets. To prevent this, set encryptInTransit",
            own.getText(text).text());
    }
}

} // namespace

// Adds the sending side to the base class, which receives. The order of the owned members matters:
// the send manager gets a plain pointer to the bucket, so the bucket is declared first and
// released last.
class QuirnUdpSocketQueueManager final : public QuirnSocketQueueManager
{
public:
    QuirnUdpSocketQueueManager(unsigned numWorkers, bool encrypted);
    ~QuirnUdpSocketQueueManager() override;

    void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) override;
    void address(QuirnPacketHeader &header) override
    {
        chooseAgents(header);
        // The order is changed only if the first agent is silent. The agents behind it would hold
        // the request back in vain while they wait for its notice. The new order lasts, because
        // channelWrite keeps a filled list.
        if (isNodeSilent(header.subChannels[0]))
            header.putLast([&](unsigned agent) { return isNodeSilent(header.subChannels[agent]); });
    }
    void sendIbyti(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx, unsigned subChannel) override;
    void sendAbort(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx) override;
    void sendAbortCallback(const QuirnPacketHeader &header, const char *lfn,
                           const IQuirnContextLogger &logctx) override;
    IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                       const IQuirnContextLogger &logctx) override;
    bool replyPending(const QuirnPacketHeader &header) override
    {
        // The hash and the server have to be the ones under which createOutputStream opened the
        // packer. Otherwise a queued reply would not be found, here or in abortCompleted.
        return sendManager->isQueued(header.identityHash(), header.serverId);
    }
    bool abortCompleted(const QuirnPacketHeader &header) override
    {
        return sendManager->dropQueued(header.identityHash(), header.serverId);
    }
    void abortPendingData(const SocketEndpoint &endpoint) override
    {
        // Only the address is taken over, not the port, so this concerns the replies to all
        // requests of that server.
        ServerIdentifier server;
        server.setIp(endpoint.address);
        sendManager->dropAll(server);
    }
    bool isServerLost(const QuirnPacketHeader &header) override
    {
        return sendManager->isLost(header.serverId) || QuirnReceiverBase::isServerLost(header);
    }

private:
    void write(IQuirnQueryPacket &packet) const;

    // Stopped in the opposite order.
    Owned<TokenBucket> bucket; // null: no limit to the sending rate
    Owned<IReceiveManager> receiveManager;
    Owned<ISendManager> sendManager;
    Owned<QuirnThrottledPacketSender> throttledPacketSendManager;
};

QuirnUdpSocketQueueManager::QuirnUdpSocketQueueManager(unsigned numWorkers, bool encrypted)
    : QuirnSocketQueueManager(numWorkers, encrypted ? &getSecretUdpKey() : nullptr)
{
    auto setting = [](const char *name, int standard) { return topology->readInt(name, standard); };
    auto queueSize = [&](const char *name, int standard) {
        constexpr int most = 100000; // datagrams
        // Clamped while still signed: -5 becomes 1, whereas a cast would first have made a huge
        // number of it. 250000 becomes 100000.
        return unsigned(std::clamp(setting(name, standard), 1, most));
    };
    // Without a rate, or with a negative one, there is neither a bucket nor a thread, and
    // sendPacket writes in the caller's thread.
    if (const int rate = std::max(setting("@sendMaxRate", 0), 0)) {
        bucket.take(
            new TokenBucket(unsigned(rate), unsigned(std::max(setting("@sendMaxRatePeriod", 1), 1)), unsigned(rate)));
        throttledPacketSendManager.take(
            new QuirnThrottledPacketSender(*bucket, [this](IQuirnQueryPacket &packet) { write(packet); }));
        throttledPacketSendManager->start();
    }
    const int serverFlowPort = setting("@serverFlowPort", 9000), dataPort = setting("@dataPort", 9001),
              clientFlowPort = setting("@clientFlowPort", 9002);
    // By default, the send manager asks on the data port, 9001. With the setting off it uses the
    // server's flow port, 9000. The receive manager is given both in either case.
    const int questionPort = topology->readBool("@udpSendFlowOnDataPort", true) ? dataPort : serverFlowPort;
    const IpAddress own = myNode.getIpAddress();
    if (!encrypted)
        warnOfStrangers(own);
    receiveManager.take(
        createReceiveManager(serverFlowPort, dataPort, clientFlowPort, queueSize("@udpQueueSize", 100), encrypted));
    receivers->connect(*receiveManager);
    // The number of queues has to cover the numbers that createOutputStream hands out: 0 to 2 with
    // a fast lane, 0 and 1 without.
    sendManager.take(createSendManager(questionPort, dataPort, clientFlowPort, queueSize("@udpSendQueueSize", 50),
                                       fastLaneQueue ? 3 : 2, own, bucket.get(), encrypted));
}

QuirnUdpSocketQueueManager::~QuirnUdpSocketQueueManager()
{
    // The thread calls write on this object, so it has to end before any member or the base class
    // goes.
    if (throttledPacketSendManager)
        throttledPacketSendManager->stop();
}

// ---- Requests ------------------------------------------------------------------------------------------------------

void QuirnUdpSocketQueueManager::sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx)
{
    TIME_SECTION("QuirnSocketQueueManager::sendPacket");
    const QuirnPacketHeader &header = packet->queryHeader();
    REQUIRE(header.activityId & ~QUIRN_PRIORITY_MASK);
    const uint16_t retries = header.triedAgents();
    if (doTrace(traceQuirnPackets, retries ? traceStandard : traceMax))
        logctx.CTXLOG("%s packet size=%d: %s",
                      retries == allAgents ? "Aborting"
                      : retries            ? "Resending"
                                           : "Sending",
                      header.packetlength, header.toString().text());
    const unsigned most = longestRequest - (key ? aesOverhead : 0); // its content is encrypted
    // Checked here, so that the caller gets the error. On the throttling thread it would only be
    // logged.
    if (header.packetlength > most)
        throwPacketTooLarge(*packet, most);
    if (isForMeAlone(packet->queryHeader())) {
        packet->noteTimeSent();
        packet->setAcknowledged(); // it is not lost
        return serveInProcess(*packet);
    }
    // That thread notes the time by itself once the packet is written, so the wait for tokens does
    // not count as time since sending.
    if (throttledPacketSendManager)
        return throttledPacketSendManager->sendPacket(packet);
    write(*packet);
    packet->noteTimeSent();
}

void QuirnUdpSocketQueueManager::write(IQuirnQueryPacket &packet) const
{
    Owned<ISerializedQuirnQueryPacket> serialized(packet.serialize());
    QuirnPacketHeader &header = serialized->queryHeader();
    Owned<CLocalMessageCollator> reader; // keeps its socket open
    if (acknowledgeAllRequests && isFirstOfChannel(header))
        reader.take(receivers->findCollator(header.uid));
    IUdpSocket *socket = reader ? reader->expectDirectReply(header.channel) : nullptr;
    // Unlike channelWrite, writeTo does not choose agents. It need not, as isForMeAlone has listed
    // them for each request that isFirstOfChannel accepts. Without a reader's socket, the agents'
    // socket is used.
    if (!(socket ? writeTo(header, true, key, socket) : channelWrite(header, key)))
        DBGLOG("Quirn packet write wrote too little");
}

void QuirnUdpSocketQueueManager::sendIbyti(const QuirnPacketHeader &request, const IQuirnContextLogger &logctx,
                                           unsigned subChannel)
{
    if (request.subChannels[1].isNull())
        return; // there is no other agent
    TIME_SECTION("QuirnSocketQueueManager::sendIbyti");
    const QuirnPacketHeader notice = makeNotice(request, subChannel);
    if (doTrace(traceIBYTI))
        logctx.CTXLOG("Sending IBYTI packet %s", notice.toString().text());
    // Left out for this node, which has started the request itself. The notice does not queue
    // behind throttled requests, since it helps only while the other agents still hold the request
    // back.
    writeTo(notice, false, key);
}

void QuirnUdpSocketQueueManager::sendAbort(const QuirnPacketHeader &request, const IQuirnContextLogger &logctx)
{
    TIME_SECTION("QuirnSocketQueueManager::sendAbort");
    try {
        QuirnPacketHeader notice = makeNotice(request, 0);
        // This mark tells the agents to abort. Without it the notice would look like the one from
        // sendIbyti, which is made the same way.
        notice.retries = QUERY_ABORTED;
        traceHeader(logctx, "Sending ABORT packet", notice);
        // This node gets the abort as well, since one of its own workers may be serving the
        // request.
        if (!channelWrite(notice, key))
            logctx.CTXLOG("sendAbort wrote too little");
    } catch (...) { // the run can end without it, too
        logCaught("sendAbort");
    }
}

void QuirnUdpSocketQueueManager::sendAbortCallback(const QuirnPacketHeader &request, const char *lfn,
                                                   const IQuirnContextLogger &logctx)
{
    TIME_SECTION("QuirnSocketQueueManager::sendAbortCallback");
    Owned<ISerializedQuirnQueryPacket> serialized(makeAbortCallback(request, lfn, logctx)->serialize());
    // An error while sending reaches the caller here, whereas sendAbort logs it.
    if (!channelWrite(serialized->queryHeader(), key))
        logctx.CTXLOG("sendAbortCallback wrote too little");
}

// ---- Replies -------------------------------------------------------------------------------------------------------

IMessagePacker *QuirnUdpSocketQueueManager::createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                                               const IQuirnContextLogger &logctx)
{
    // Out-of-band replies, such as exceptions, take queue 0 even if the request had the fast lane
    // bit, because that is tested first. Queue 1 is the fast lane, and other replies take queue 2,
    // or 1 if there is no fast lane.
    const unsigned queue = outOfBand ? 0 : header.retries & QUIRN_FASTLANE ? 1 : fastLaneQueue ? 2 : 1;
    if (doTrace(traceQuirnPackets, traceMax))
        logctx.CTXLOG("Creating Output Stream for reply packet on Q=%d - %s", queue, header.toString().text());
    if (header.staysInProcess())
        return createLocalStream(header, outOfBand);
    return sendManager->openPacker(header.uid, header.identityHash(), &header, sizeof(header), header.serverId, queue);
}

IQuirnOutputQueueManager *createUdpQueueManager(unsigned numWorkers, bool encrypted)
{
    return new QuirnUdpSocketQueueManager(numWorkers, encrypted);
}
