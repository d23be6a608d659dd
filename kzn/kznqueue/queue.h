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
