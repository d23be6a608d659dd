#include "kzn/kznprotocol/protocol.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/threads/thread.h"
#include "platform/udp/topology.h"
#include <atomic>
#include <cstring>

namespace {

/// Holds the port of a farm. Until requests can be read, every client is told so by a closed connection.
class ProtocolSocketListener final : public Thread, public IZorvProtocolListener
{
public:
    ProtocolSocketListener(IZorvProtocolMsgSink *sink, unsigned port, unsigned listenQueue)
        : Thread("QuirnListener"), sink(sink), ep(myNode.getIpAddress(), uint16_t(port)), listenQueue(listenQueue)
    {
    }
    COUNT_THROUGH(Thread)

    IZorvProtocolMsgSink *queryMsgSink() override { return sink.get(); }
    unsigned queryPort() const override { return ep.port; }
    const SocketEndpoint &queryEndpoint() const override { return ep; }
    void start() override;
    bool stop() override;
    void stopListening() override;
    void disconnectQueue() override {}
    void runOnce(const char *) override
    {
        throwError(MSGAUD_operator, errorUnimplemented, "Queries cannot be run by this build");
    }
    int run() override;

private:
    const Linked<IZorvProtocolMsgSink> sink;
    const SocketEndpoint ep;
    const unsigned listenQueue;
    Owned<IListenSocket> socket; ///< from `start` on
    std::atomic<bool> running{false};
};

void ProtocolSocketListener::start()
{
    DBGLOG("ProtocolSocketListener (%u threads) listening to socket on port %u", sink->getPoolSize(), ep.port);
    socket.take(createListenSocket(ep.port, listenQueue));
    running = true;
    Thread::start();
}

int ProtocolSocketListener::run()
{
    while (running) {
        try {
            Owned<ISocket> client(socket->accept());
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e, "QuirnListener failed to accept a connection");
            sleepMs(100); // out of descriptors or memory: others have to give some back first
        }
    }
    DBGLOG("ProtocolSocketListener closed query socket");
    return 0;
}

bool ProtocolSocketListener::stop()
{
    if (running.exchange(false))
        socket->cancelAccept();
    return join();
}

void ProtocolSocketListener::stopListening()
{
    if (!running)
        return;
    DBGLOG("Closing listening socket %u", ep.port);
    socket->close();
    DBGLOG("Closed listening socket %u", ep.port);
}

class CZorvProtocolPlugin final : public CInterfaceOf<IZorvProtocolPlugin>
{
public:
    IZorvProtocolListener *createListener(const char *protocol, IZorvProtocolMsgSink *sink, unsigned port,
                                          unsigned listenQueue, const char *, const ISyncedPropertyTree *) override
    {
        if (!strcmp(protocol, "ssl")) // never in the clear instead
            throwErrorf(MSGAUD_operator, errorUnimplemented, "Port %u: this build cannot listen with TLS", port);
        return new ProtocolSocketListener(sink, port, listenQueue);
    }
};

Owned<IZorvProtocolPlugin> builtIn;

} // namespace

IZorvProtocolPlugin *loadZorvProtocolPlugin(IZorvProtocolPluginContext *ctx, IActiveQueryLimiterFactory *)
{
    if (!builtIn && ctx)
        builtIn.take(new CZorvProtocolPlugin);
    return builtIn.getLink();
}

void unloadZorvProtocolPlugin() { builtIn.clear(); }
