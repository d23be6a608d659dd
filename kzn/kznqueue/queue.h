// Work for the agents: the queues behind the transport, and what drains replies that nobody waits for.
#pragma once

#include "platform/udp/transport.h"

/// Idle until started. In process when the agent is, else over UDP.
IQuirnOutputQueueManager *createOutputQueueManager(unsigned numWorkers, bool encrypted);

class IPacketDiscarder : public IInterface
{
public:
    virtual void start() = 0;
    virtual void stop() = 0; ///< returns when its thread has ended
};
IPacketDiscarder *createPacketDiscarder(); ///< already started; `QOQ` must be, too

void openMulticastSocket(); ///< the socket on which agents receive requests; open already: nothing
void closeMulticastSockets();

// The multicast group of a channel, for networks that use them. 1406 when there is none, or it cannot be joined.
IpAddress &getChannelIp(IpAddress &ip, unsigned channel); ///< returns `ip`
void joinMulticastChannel(unsigned channel);

unsigned getReplicationLevel(unsigned channel); ///< which copy of the channel's files this node has; channel 0: 0
