// Work for the agents: the queues behind the transport, and the thread that reads replies that nobody waits for.
#pragma once

#include "platform/udp/transport.h"

/// Returns a manager that is idle until it is started. It works within the process if the agent is there, and otherwise
/// over UDP.
IQuirnOutputQueueManager *createOutputQueueManager(unsigned numWorkers, bool encrypted);

class IPacketDiscarder : public IInterface
{
public:
    virtual void start() = 0;
    virtual void stop() = 0; ///< returns when its thread has ended
};
IPacketDiscarder *createPacketDiscarder(); ///< already started; `QOQ` must be, too

void openMulticastSocket(); ///< the socket on which agents receive requests; does nothing if it is open
void closeMulticastSockets();

// Gets the multicast group of a channel, for networks that use such groups. Error 1406: there is no group, or it cannot
// be joined.
IpAddress &getChannelIp(IpAddress &ip, unsigned channel); ///< returns `ip`
void joinMulticastChannel(unsigned channel);

unsigned getReplicationLevel(unsigned channel); ///< which copy of the channel's files this node has; channel 0: 0
