/*
 * Chooses the transport for agents' work by localAgent, and looks up this node's copy of a
 * channel, without asking the topology about channel 0.
 */
#include "kzn/kznqueue/queue.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/localqueue.h"
#include "kzn/kznqueue/udpqueue.h"

IQuirnOutputQueueManager *createOutputQueueManager(unsigned numWorkers, bool encrypted)
{
    return localAgent ? createLocalQueueManager(numWorkers) : createUdpQueueManager(numWorkers, encrypted);
}

unsigned getReplicationLevel(unsigned channel)
{
    return channel ? Owned<const ITopologyServer>(getTopology())->getChannelInfo(channel).myReplicationLevel : 0;
}
