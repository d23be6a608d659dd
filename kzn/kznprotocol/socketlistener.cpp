#include "kzn/kznprotocol/socketlistener.h"
#include "kzn/kznprotocol/socketworker.h"
#include "platform/udp/topology.h"

static constexpr unsigned spareThreads = 5; // so that clients are told that all others are busy
static constexpr unsigned pauseAfterErrorMs = 100;
static constexpr unsigned waitForWorkerMs = 50;
static constexpr unsigned longIdleMs = 500;     // of a client that will hardly ask just when its connection ends
static constexpr unsigned finishReplyMs = 5000; // that clients have to read their replies when the listener stops

ProtocolSocketListener::ProtocolSocketListener(IZorvNativeProtocolMsgSink *sink, unsigned port, unsigned listenQueue,
                                               const ISyncedPropertyTree *tlsConfig, const ProtocolSettings &settings,
                                               IActiveQueryLimiterFactory *limiterFactory)
    : Thread("QuirnListener"), settings(settings), limiterFactory(limiterFactory), sink(sink),
      ep(myNode.getIpAddress(), uint16_t(port)), listenQueue(listenQueue),
      secureContext(tlsConfig ? createTlsServerContext(tlsConfig) : nullptr)
{
}

ProtocolSocketListener::~ProtocolSocketListener() = default;

void ProtocolSocketListener::start()
{
    REQUIRE(!running);
    socket.take(createListenSocket(ep.port, listenQueue));
    DBGLOG("ProtocolSocketListener (%u threads) listening to socket on port %u", sink->getPoolSize(), ep.port);
    ThreadPoolOptions options;
    options.maxThreads = sink->getPoolSize() + spareThreads;
    options.extraThreads = [this] { return sink->getLentPlaces(); };
    options.freeThreadWait = waitForWorkerMs;
    pool.take(new ThreadPool("QuirnSocketWorkerPool", this, options));
    running = true;
    Thread::start();
}

int ProtocolSocketListener::run()
{
    while (running) {
        try {
            acceptNext();
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (!running)
                break;
            logException(e, "QuirnListener failed to accept a connection");
            sleepMs(pauseAfterErrorMs); // out of descriptors or memory: others have to give some back first
        }
    }
    DBGLOG("ProtocolSocketListener closed query socket");
    return 0;
}

void ProtocolSocketListener::acceptNext()
{
    Owned<ISocket> client(socket->accept());
    if (!client)
        return;
    client->setLinger(-1);
    client->setKeepAlive(true); // a client that vanished would keep its worker for ever
    while (!startWorker(client.get())) {
        clientWaits = true; // connections end with their replies
        pool->forEachRunning(
            [](IPooledThread &worker) { return !static_cast<QuirnSocketWorker &>(worker).endIdle(longIdleMs); });
    }
    clientWaits = false;
    (void)client.detach();
}

/// False: none is free.
bool ProtocolSocketListener::startWorker(ISocket *client)
{
    try {
        pool->start(client);
        return true;
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (!running || e->errorCode() != errorNoFreeThread)
            throw failure.detach();
        return false;
    }
}

bool ProtocolSocketListener::stop()
{
    if (!running.exchange(false))
        return true;
    socket->cancelAccept();
    pool->stopAll(); // also ends a wait for a free worker
    join();
    constexpr unsigned roundMs = 100, roundsBetweenLines = 100;
    unsigned round = 0;
    for (unsigned waitMs = finishReplyMs; !pool->joinAll(waitMs); waitMs = roundMs) {
        const bool isLogged = round++ % roundsBetweenLines == 0;
        pool->forEachRunning([isLogged](IPooledThread &running) {
            auto &worker = static_cast<QuirnSocketWorker &>(running);
            worker.endReply();
            if (isLogged)
                worker.logQuery();
            return true;
        });
    }
    return true;
}

void ProtocolSocketListener::stopListening()
{
    if (!running)
        return;
    DBGLOG("Closing listening socket %u", ep.port);
    socket->close();
    DBGLOG("Closed listening socket %u", ep.port);
}

IPooledThread *ProtocolSocketListener::createNew() { return new QuirnSocketWorker(*this); }

void ProtocolSocketListener::runOnce(const char *queryText)
{
    Owned<QuirnSocketWorker> worker(new QuirnSocketWorker(*this));
    worker->runOnce(queryText);
}

Owned<ISocket> ProtocolSocketListener::createSecureSocket(Owned<ISocket> accepted) const
{
    if (!secureContext)
        return accepted;
    try {
        Owned<ITlsSocket> secure(secureContext->wrap(accepted.detach()));
        if (secure->handshakeAsServer(doTrace(traceSockets)) >= 0)
            return secure;
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer reason;
        logOperatorWarning("%s", e->errorMessage(reason).text());
    } catch (...) {
        logOperatorWarning("ProtocolSocketListener failure to establish secure connection");
    }
    return {};
}
