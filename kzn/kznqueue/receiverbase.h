#pragma once

#include "kzn/kznqueue/workqueue.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"
#include "platform/udp/transport.h"

class CallbackEntry;

/// What the transport in the process and the one over UDP share: the work of this node's agents, in a queue for each
/// priority, and what their workers wait for from servers.
class QuirnReceiverBase : public CInterfaceOf<IQuirnOutputQueueManager>
{
public:
    void start() override;
    void stop() override;
    void join() override;
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &header, const char *lfn) override;
    void removePendingCallback(IPendingCallback *callback) override;

protected:
    explicit QuirnReceiverBase(unsigned numWorkers);
    ~QuirnReceiverBase() override;

    QuirnQueue &queryQueue(const QuirnPacketHeader &header); // by the priority bits
    /// Gives a server's answer, or its refusal, to the workers that wait for it.
    void doFileCallback(const IQuirnQueryPacket &packet);

private:
    QuirnQueue slaQueue, hiQueue, loQueue, bgQueue;
    QuirnQueue *const queues[4] = {&loQueue, &hiQueue, &slaQueue, &bgQueue}; // as they are started and stopped

    CriticalSection callbacksCrit; // of the rest, and of the filling of the list's entries
    bool isStopped = false;
    IArrayOf<CallbackEntry> callbacks;
};
