#include "kzn/kznqueue/packetgate.h"

#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznqueue/requestseal.h"
#include "platform/core/clock.h"
#include "platform/io/crypt.h"
#include "platform/observe/health.h"
#include "platform/observe/log.h"
#include "platform/udp/datagram.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <map>
#include <optional>
#include <set>

// ---- Who may send what ---------------------------------------------------------------------------------------------

unsigned senderOf(const QuirnPacketHeader &notice)
{
    const unsigned place = unsigned(std::countr_zero(notice.retries)) / 2;
    return place < maxAgentsPerChannel && !notice.subChannels[place].isNull() ? place : NotFound;
}

/// Returns whether that node may send the packet. Requests, aborts and answers come from their server. An agent that
/// has failed passes the request on to the others, and agents tell the others what they have begun.
static bool maySend(ServerIdentifier node, const QuirnPacketHeader &header)
{
    const bool isNotice = !(header.activityId & ~QUIRN_PRIORITY_MASK) && header.retries != QUERY_ABORTED;
    if (isNotice) {
        const unsigned sender = senderOf(header);
        return sender != NotFound && header.subChannels[sender] == node;
    }
    if (header.serverId == node)
        return true;
    for (unsigned agent = 0; agent < maxAgentsPerChannel; ++agent)
        if (header.subChannels[agent] == node)
            return header.hasFailed(agent) && !header.isCallback() && header.retries != QUERY_ABORTED;
    return false;
}

/// Returns whether this node is one of the agents that serve the request, or have to know of it.
static bool isForThisNode(const QuirnPacketHeader &header)
{
    return !header.channel || header.isCallback() ||
           std::any_of(std::begin(header.subChannels), std::end(header.subChannels),
                       [](const ServerIdentifier &agent) { return agent.isMe(); });
}

static bool isInCluster(ServerIdentifier node)
{
    Owned<const ITopologyServer> nodes(getTopology());
    return nodes->isServer(node) || nodes->isAgent(node);
}

// ---- Nodes with another key ----------------------------------------------------------------------------------------

// If each node has a key of its own, all say so. Requests that need other machines then fail on all of them.
static HealthReason otherKey("The other nodes have another packet key");

/// Finds out whether this node and the others understand each other. A node whose packet key differs from theirs would
/// keep its clients waiting for answers that never come.
///
/// A node that cannot read what another node sends tells it so, because a node that only asks would never find out.
/// Such a notice is no longer than the packet that it answers, is sent rarely, and is never answered itself.
class PacketGate::OtherNodes
{
public:
    void noteUnderstood(ServerIdentifier node);
    /// If two nodes do not understand each other, either may be wrong. So this node is wrong only if it cannot
    /// understand several nodes, and understands none.
    void noteStrange(ServerIdentifier node);
    /// Replies of other nodes count as understood, too.
    void noteReplies();
    /// Returns true if that node shall now be told that it is not understood.
    bool mayTell(ServerIdentifier node);

private:
    std::set<uint32_t> strange;             // addresses not understood since another node was understood
    std::map<uint32_t, unsigned> told;      // by address: when the node was told, as msTick
    std::optional<unsigned> lastUnderstood; // msTick
};

void PacketGate::OtherNodes::noteUnderstood(ServerIdentifier node)
{
    if (node.isMe())
        return;
    lastUnderstood = msTick();
    if (strange.empty())
        return;
    strange.clear();
    otherKey.set(false);
}

void PacketGate::OtherNodes::noteReplies()
{
    if (hasUnderstoodOther.load(std::memory_order_relaxed) && hasUnderstoodOther.exchange(false))
        noteUnderstood({});
}

void PacketGate::OtherNodes::noteStrange(ServerIdentifier node)
{
    constexpr unsigned silence = 5000; // ms
    noteReplies();
    if (!isInCluster(node))
        return;
    strange.insert(node.netAddress);
    if (strange.size() > 1 && (!lastUnderstood || msTick() - *lastUnderstood >= silence))
        otherKey.set(true);
}

bool PacketGate::OtherNodes::mayTell(ServerIdentifier node)
{
    constexpr unsigned everyMs = 1000;
    if (node.isMe() || !strange.count(node.netAddress)) // otherwise it is no node of the cluster
        return false;
    const unsigned now = msTick();
    auto [last, isFirst] = told.try_emplace(node.netAddress, now);
    if (!isFirst && now - last->second < everyMs)
        return false;
    last->second = now;
    return true;
}

PacketGate::PacketGate(const MemoryBuffer *key) : key(key), others(new OtherNodes) {}

PacketGate::~PacketGate() = default;

bool PacketGate::areAllStrange() { return otherKey.applies(); }

void PacketGate::noteReplies() { others->noteReplies(); }

// ---- Opening packets -----------------------------------------------------------------------------------------------

/// Returns whether the packet is a notice that a node cannot read what this one sends. Its header can be read under any
/// key.
static bool isNoticeOfStranger(const byte *packet)
{
    return reinterpret_cast<const QuirnPacketHeader *>(packet)->activityId == QUIRN_UNREADABLE;
}

static constexpr unsigned noticeLength = sizeof(QuirnPacketHeader) + aesOverhead;

void PacketGate::tellUnreadable(ServerIdentifier node) const
{
    QuirnPacketHeader notice;
    notice.activityId = QUIRN_UNREADABLE;
    notice.serverId = node;
    MemoryBuffer sealed;
    sealRequest(notice, *key, sealed);
    const IpAddress own = myNode.getIpAddress();
    if (IUdpSocket *socket = queryAgentSocket())
        socket->write({node.getIpAddress(), uint16_t(kznMulticastPort)}, sealed.length(), sealed.toByteArray(), &own);
}

bool PacketGate::open(const byte *data, unsigned length, const SocketEndpoint &from, MemoryBuffer &packet)
{
    ServerIdentifier sender;
    sender.setIp(from.address);
    if (!key) {
        packet.append(length, data);
    } else if (!openRequest(data, length, *key, packet)) {
        others->noteStrange(sender);
        if (!isNoticeOfStranger(data) && length >= noticeLength && others->mayTell(sender))
            tellUnreadable(sender);
        refuse("that was altered, or encrypted with another key", *reinterpret_cast<const QuirnPacketHeader *>(data));
        return false;
    }
    auto &header = *reinterpret_cast<const QuirnPacketHeader *>(packet.toByteArray());
    if (header.packetlength != packet.length() && !LongRequests::isPiece(header, packet.length())) {
        refuse("whose length is wrong", header);
        return false;
    }
    if (key && isNoticeOfStranger(data)) { // it uses other keys than this node's present one
        others->noteStrange(sender);
        return false;
    }
    // Replies would go to any address that a stranger names.
    if (!isInCluster(header.serverId)) {
        refuse("from a server that is not in the cluster", header);
        return false;
    }
    if (key)
        others->noteUnderstood(sender);
    if (!maySend(sender, header)) {
        StringBuffer why("that its sender ");
        refuse(sender.getText(why).append(" may not send").text(), header);
        return false;
    }
    if (!isForThisNode(header)) {
        refuse("for other agents", header);
        return false;
    }
    return true;
}

void PacketGate::refuse(const char *why, const QuirnPacketHeader &header)
{
    constexpr uint64_t logged = 1000; // log only one of so many: a stranger may send any number
    if (refused++ % logged)
        return;
    logOperatorWarning("Dropped a packet %s (%llu so far): %s", why, (unsigned long long)refused,
                       header.toString().text());
}
