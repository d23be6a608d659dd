#include "kzn/kznqueue/agentsocket.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/packetheader.h"
#include "kzn/kznqueue/queue.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"

#include <arpa/inet.h>
#include <atomic>
#include <cstddef>
#include <linux/filter.h>

namespace {

/// Senders use the present socket without a lock, so sockets are never released.
struct AgentSockets
{
    std::atomic<IUdpSocket *> present{nullptr};
    std::atomic<IUdpSocket *> standby{nullptr};
    std::atomic<bool> separatesStandby{false};
    Mutex lock;
    std::vector<Owned<IUdpSocket>> all GUARDED_BY(lock);
};

AgentSockets &agentSockets()
{
    static AgentSockets &sockets = *new AgentSockets;
    return sockets;
}

/// Calls use(program) with a program that chooses the socket for each packet.
template <class F> auto withChoice(bool separates, F use)
{
    // The program reads numbers in network order. It returns 0 for the agents' socket and 1 for the standby socket.
    const uint32_t anyActivity = htonl(~QUIRN_PRIORITY_MASK), special = htonl(firstSpecialId);
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(QuirnPacketHeader, subChannels)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htonl(myNode.netAddress), 8, 0), // this node comes first
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 7, 0),                        // it is for all channels
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(QuirnPacketHeader, activityId)),
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, anyActivity),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 5, 0), // a notice
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, special),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, special, 2, 0),
        BPF_STMT(BPF_LD | BPF_H | BPF_ABS, offsetof(QuirnPacketHeader, retries)),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, htons(allAgents), 0, 1), // agents ahead may have failed
        BPF_STMT(BPF_RET | BPF_K, 0),
        BPF_STMT(BPF_RET | BPF_K, 1),
    };
    constexpr size_t toAgents = std::size(steps) - 2;
    return use(separates ? sock_fprog{std::size(steps), steps} : sock_fprog{1, steps + toAgents});
}

Owned<IUdpSocket> openSocket()
{
    Owned<IUdpSocket> socket(createUdpSocket(uint16_t(kznMulticastPort)));
    const int actual = int(socket->setReceiveBufferSize(udpMulticastBufferSize));
    if (actual < udpMulticastBufferSize) {
        DBGLOG("Quirn: UDP socket buffer size could not be set (requested=%d actual %d)", udpMulticastBufferSize,
               actual);
        throwInternalError();
    }
    if (traceLevel)
        DBGLOG("Quirn: UDP socket created port=%d sockbuffsize=%d actual %d", kznMulticastPort, udpMulticastBufferSize,
               actual);
    return socket;
}

} // namespace

IUdpSocket *queryAgentSocket() { return agentSockets().present.load(std::memory_order_acquire); }

void openMulticastSocket()
{
    AgentSockets &sockets = agentSockets();
    LockScope block(sockets.lock);
    if (sockets.present)
        return;
    // Both are opened, or none: a socket that is left over would keep the port from the next try.
    Owned<IUdpSocket> opened = openSocket();
    Owned<IUdpSocket> standby(withChoice(
        sockets.separatesStandby, [&](const sock_fprog &choose) { return createSecondUdpSocket(*opened, choose); }));
    if (standby)
        standby->setReceiveBufferSize(udpMulticastBufferSize);
    sockets.all.reserve(sockets.all.size() + 2);
    sockets.standby = standby.get();
    sockets.present = opened.get();
    sockets.all.push_back(std::move(standby));
    sockets.all.push_back(std::move(opened));
}

IUdpSocket *queryStandbySocket() { return agentSockets().standby.load(std::memory_order_acquire); }

void separateStandby(bool on)
{
    agentSockets().separatesStandby = on; // also for a socket that replaces this one
    if (IUdpSocket *socket = queryAgentSocket(); socket && queryStandbySocket())
        withChoice(on, [=](const sock_fprog &choose) { replaceChoice(*socket, choose); });
}

void closeMulticastSockets()
{
    if (IUdpSocket *socket = agentSockets().standby.exchange(nullptr))
        socket->close();
    if (IUdpSocket *socket = agentSockets().present.exchange(nullptr))
        socket->close();
}

void reopenAgentSocket()
{
    closeMulticastSockets();
    openMulticastSocket();
}

// ---- Multicast groups --------------------------------------------------------------------------------------------

IpAddress &getChannelIp(IpAddress &ip, unsigned channel)
{
    const IpAddress first("239.1.1.1"), last("239.1.5.254");
    ip = first;
    if (!ip.advance(channel) || ip.queryIPv4() > last.queryIPv4())
        throwErrorf(MSGAUD_operator, errorNoReply, "Out-of-range multicast channel %d", channel);
    return ip;
}

static SocketEndpoint groupOf(unsigned channel)
{
    IpAddress address;
    return {getChannelIp(address, channel), uint16_t(kznMulticastPort)};
}

void joinMulticastChannel(unsigned channel)
{
    const SocketEndpoint group = groupOf(channel);
    StringBuffer text;
    group.getEndpointText(text);
    IUdpSocket *socket = queryAgentSocket();
    if (!socket || !socket->joinGroup(group.address))
        throwErrorf(MSGAUD_operator, errorNoReply, "Failed to join multicast channel %d (%s)", channel, text.text());
    if (traceLevel)
        DBGLOG("Joined multicast channel %d (%s)", channel, text.text());
}
