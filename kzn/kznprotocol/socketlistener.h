#pragma once

#include "kzn/kznprotocol/requestrun.h"
#include "kzn/kznprotocol/waitingclients.h"
#include "platform/securesocket/securesocket.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"
#include "platform/web/replypart.h"

#include <atomic>

class QuirnSocketWorker;

/// Accepts connections on a port, and has a worker of its pool serve each client that has sent something. Silent
/// clients occupy no worker. If a client makes its worker wait, the worker is taken from it when others need it.
///
/// Clients that read slowly get the rests of their replies from another thread. The listener's own thread sleeps
/// meanwhile, so the system lets it run at once when a client comes, however busy the machine is.
class ProtocolSocketListener final : public Thread,
                                     public IZorvProtocolListener,
                                     public IThreadFactory,
                                     private IThreaded
{
public:
    /// With a TLS configuration, every connection has to begin with a handshake.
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

    // The following functions are for the workers.
    bool isServing() const { return running; }
    bool isEnding() const; // clients should not send another request on their connections
    // other clients wait for a worker
    bool hasWaitingClients() const { return isCrowded.load(std::memory_order_relaxed); }
    bool areFewServing() const { return numServing < sink->getPoolSize() / 3; }
    /// Returns the next client for a worker that has finished with one. Null: there is none, and the worker is free.
    std::unique_ptr<ClientSession> nextSession();
    void waitForClient(std::unique_ptr<ClientSession> session); ///< until it sends something, or reads on
    /// Notes that a run begins, or ends, to wait for its client. It leaves its place, and meanwhile others get as much
    /// memory as its request holds. Throws if too many wait, so clients never take all threads, nor all of the memory.
    void noteWaiting(bool isWaiting, uint64_t memory, RunPlace &place);
    /// Notes that a run leaves its place for others, or has ended. Returns false if too many have left theirs.
    bool lendPlace(bool isLent);
    IZorvNativeProtocolMsgSink &nativeSink() const { return *sink; }
    ITlsContext *querySecureContext() const { return secureContext.get(); } ///< null: connections are not encrypted
    const ProtocolSettings &settings; // of the plug-in, which outlives its listeners
    const Linked<IActiveQueryLimiterFactory> limiterFactory;

private:
    void serveClients();
    void threadmain() override;
    void sendRest(std::unique_ptr<ClientSession> session);
    bool acceptNext();
    bool hasAnsweredLast();
    void acceptLast();
    bool areMostFree() const { return numServing < sink->getPoolSize() / 2; }
    void serve(std::unique_ptr<ClientSession> session);
    void noteWaiting() NEEDS_LOCK(crit) { isCrowded = waiting.size() != 0; }
    bool hasFreeWorker() const;
    void serveNextWaiting();
    void lookForClients();
    bool haveAllEnded(unsigned ms);

    const Linked<IZorvNativeProtocolMsgSink> sink;
    const SocketEndpoint ep;
    const unsigned listenQueue;
    const Owned<ITlsContext> secureContext;
    // Set from `start` on.
    Owned<IListenSocket> socket;
    std::unique_ptr<IdleClients> idle, reading; // `reading` have not taken all of their replies
    Owned<ThreadPool> pool;
    std::atomic<bool> running{false}, isStopping{false}, haveWorkersEnded{false};
    CThreadedPersistent sender{"QuirnReplies", this};

    // Only the sender uses these.
    IdleClients::Sessions canRead, waitForDisk; // clients of `reading` that can take more
    uint64_t lastLook = 0;                      // ns tick

    // Only the listener's thread uses these.
    uint64_t refusingSince = 0;  // ns tick; 0: not yet
    IdleClients::Sessions ready; // clients that have sent something, and are about to be served

    Mutex crit;
    WaitingClients waiting GUARDED_BY(crit);   // empty unless all workers are taken
    std::atomic<unsigned> numServing{0};       // workers with a client; only changed under the lock
    std::atomic<bool> isCrowded{false};        // clients wait for a worker
    std::atomic<bool> arePlacesMissing{false}; // a run could not leave its place
};
