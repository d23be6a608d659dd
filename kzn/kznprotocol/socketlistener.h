#pragma once

#include "kzn/kznprotocol/idleclients.h"
#include "kzn/kznprotocol/requestrun.h"
#include "platform/securesocket/securesocket.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"

#include <atomic>

class QuirnSocketWorker;

/// Accepts connections on a port, and has a worker of its pool serve each client that has something to say. Clients
/// that are silent hold no worker; those that let one wait give it up when others need it. A client that reads slowly
/// gets the rest of its reply from the listener's own thread.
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
    bool isEnding() const; // no client should send another request on its connection
    bool hasWaitingClients() const { return isCrowded.load(std::memory_order_relaxed); } // for a worker
    /// The next client for a worker that has ended with one; null: there is none, and the worker is free.
    std::unique_ptr<ClientSession> nextSession();
    void waitForClient(std::unique_ptr<ClientSession> session); ///< until it says something, or reads on
    /// Others need, or soon will, what runs hold whose clients read slowly: threads and row memory.
    bool areRunsNeeded();
    IZorvNativeProtocolMsgSink &nativeSink() const { return *sink; }
    ITlsContext *querySecureContext() const { return secureContext.get(); } ///< null: in the clear
    const ProtocolSettings &settings; // of the plug-in, which outlives its listeners
    const Linked<IActiveQueryLimiterFactory> limiterFactory;

private:
    void serveClients();
    void goOnWith(std::unique_ptr<ClientSession> session);
    void acceptNext();
    bool hasAnsweredLast();
    bool areMostFree();
    bool isAnyServing();
    void serve(std::unique_ptr<ClientSession> session);
    void noteWaiting() NEEDS_LOCK(crit) { isCrowded = !waiting.empty(); }
    void makeRoom();
    void lookForClients();
    bool haveAllEnded(unsigned ms);

    const Linked<IZorvNativeProtocolMsgSink> sink;
    const SocketEndpoint ep;
    const unsigned listenQueue;
    const Owned<ITlsContext> secureContext;
    // From `start` on
    Owned<IListenSocket> socket;
    std::unique_ptr<IdleClients> idle;
    Owned<ThreadPool> pool;
    std::atomic<bool> running{false}, isStopping{false};

    // The thread's
    uint64_t refusingSince = 0;              // ns tick; 0: not yet
    IdleClients::Sessions ready;             // have said something, and are about to be served
    uint64_t lastRoomMade = 0, lastLook = 0; // ns ticks

    Mutex crit;
    IdleClients::Sessions waiting GUARDED_BY(crit); // for a worker, as all are taken
    unsigned numServing GUARDED_BY(crit) = 0;       // workers with a client
    std::atomic<bool> isCrowded{false};             // somebody is waiting
};
