/*
 * Keeps the one UDP socket through which this process takes part in the multicast groups, and maps
 * channels to group addresses. openMulticastSocket publishes a new socket in an atomic pointer,
 * queryAgentSocket reads that pointer without a lock, and closing takes it back out. The socket
 * has to be open before joinMulticastChannel is called, which otherwise throws.
 */
#include "kzn/kznqueue/agentsocket.h"

#include "kzn/kzn/errors.h"
#include "kzn/kznqueue/queue.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"

#include <arpa/inet.h>
#include <atomic>

namespace {

/// Senders use the present socket without a lock, so sockets are never released.
struct AgentSockets
{
    std::atomic<IUdpSocket *> present{nullptr};
    Mutex lock;
    std::vector<Owned<IUdpSocket>> all GUARDED_BY(lock);
};

AgentSockets &agentSockets()
{
    // Allocated and never deleted, so no destructor runs at exit while other threads may still use
    // a socket.
    static AgentSockets &sockets = *new AgentSockets;
    return sockets;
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
    Owned<IUdpSocket> opened = openSocket();
    // After this push_back cannot throw. Otherwise a failure there would release a socket that
    // senders can already load from `present`.
    sockets.all.reserve(sockets.all.size() + 1);
    sockets.present = opened.get();
    sockets.all.push_back(std::move(opened));
}

void closeMulticastSockets()
{
    // The exchange lets only one of several callers close a given socket. Its object stays in
    // `all`, so a sender that loaded the pointer earlier still holds a valid one.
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
