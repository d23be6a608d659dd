#include "kzn/kznqueue/queue.h"

#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznqueue/localqueue.h"
#include "platform/observe/log.h"

namespace {

/// Agents on other nodes cannot be reached yet: every request fails.
class QuirnIdleQueueManager final : public CInterfaceOf<IQuirnOutputQueueManager>
{
public:
    void start() override {}
    void stop() override {}
    void join() override {}

    void sendPacket(IQuirnQueryPacket *, const IQuirnContextLogger &) override { UNIMPLEMENTED; }
    void sendIbyti(const QuirnPacketHeader &, const IQuirnContextLogger &, unsigned) override { UNIMPLEMENTED; }
    void sendAbort(const QuirnPacketHeader &, const IQuirnContextLogger &) override { UNIMPLEMENTED; }
    void sendAbortCallback(const QuirnPacketHeader &, const char *, const IQuirnContextLogger &) override
    {
        UNIMPLEMENTED;
    }
    IMessagePacker *createOutputStream(const QuirnPacketHeader &, bool, const IQuirnContextLogger &) override
    {
        UNIMPLEMENTED;
    }
    bool replyPending(const QuirnPacketHeader &) override { return false; }
    bool abortCompleted(const QuirnPacketHeader &) override { return true; }
    IReceiveManager *queryReceiveManager() override { UNIMPLEMENTED; }
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &, const char *) override { UNIMPLEMENTED; }
    void removePendingCallback(IPendingCallback *) override {}
    void abortPendingData(const SocketEndpoint &) override {}
};

Owned<IUdpSocket> multicastSocket;

} // namespace

IQuirnOutputQueueManager *createOutputQueueManager(unsigned numWorkers, bool)
{
    return localAgent ? createLocalQueueManager(numWorkers) : new QuirnIdleQueueManager;
}

void openMulticastSocket()
{
    if (multicastSocket)
        return;
    Owned<IUdpSocket> socket(createUdpSocket(uint16_t(kznMulticastPort)));
    int actual = int(socket->setReceiveBufferSize(udpMulticastBufferSize));
    if (actual < udpMulticastBufferSize)
        throwErrorf(MSGAUD_operator, errorInternal,
                    "Quirn: UDP socket buffer size could not be set (requested=%d actual %d)", udpMulticastBufferSize,
                    actual);
    if (traceLevel)
        DBGLOG("Quirn: UDP socket created port=%d sockbuffsize=%d actual %d", kznMulticastPort, udpMulticastBufferSize,
               actual);
    multicastSocket = std::move(socket);
}

void closeMulticastSockets() { multicastSocket.clear(); }
