#pragma once

#include "kzn/kznprotocol/requestrun.h"
#include "platform/securesocket/securesocket.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"

#include <atomic>

class QuirnSocketWorker;

/// Accepts connections on a port and hands each to a worker of its pool.
class ProtocolSocketListener final : public Thread, public IZorvProtocolListener, public IThreadFactory
{
public:
    /// With a TLS configuration every connection has to begin with a handshake.
    ProtocolSocketListener(IZorvNativeProtocolMsgSink *sink, unsigned port, unsigned listenQueue,
                           const ISyncedPropertyTree *tlsConfig, const ProtocolSettings &settings,
                           IActiveQueryLimiterFactory *limiterFactory);
    ~ProtocolSocketListener() override;
    COUNT_THROUGH(Thread)

    IZorvProtocolMsgSink *queryMsgSink() override { return sink.get(); }
    unsigned queryPort() const override { return ep.port; }
    const SocketEndpoint &queryEndpoint() const override { return ep; }
    void start() override;
    bool stop() override;
    void stopListening() override;
    void disconnectQueue() override {}
    void runOnce(const char *queryText) override;
    IPooledThread *createNew() override;
    int run() override;

    // For the workers
    bool isServing() const { return running; }
    bool hasWaitingClients() const { return clientWaits.load(std::memory_order_relaxed); } // for a worker
    IZorvNativeProtocolMsgSink &nativeSink() const { return *sink; }
    /// The connection as requests are read from it; null when it could not be made secure.
    Owned<ISocket> createSecureSocket(Owned<ISocket> accepted) const;
    const ProtocolSettings &settings; // of the plug-in, which outlives its listeners
    const Linked<IActiveQueryLimiterFactory> limiterFactory;

private:
    void acceptNext();
    bool startWorker(ISocket *client);

    const Linked<IZorvNativeProtocolMsgSink> sink;
    const SocketEndpoint ep;
    const unsigned listenQueue;
    Owned<ITlsContext> secureContext; // null: in the clear
    Owned<IListenSocket> socket;      // from `start` on
    Owned<ThreadPool> pool;           // likewise
    std::atomic<bool> running{false};
    std::atomic<bool> clientWaits{false};
};
