#include "kzn/kznprotocol/socketlistener.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kznprotocol/socketworker.h"
#include "platform/threads/carry.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <netinet/in.h>
#include <netinet/tcp.h>

static constexpr unsigned spareThreads = 5; // used to tell clients that all other threads are busy
static constexpr unsigned pauseAfterErrorMs = 100;
static constexpr unsigned waitForWorkerMs = 50;
static constexpr unsigned roomEveryMs = 50;  // how often to look for a free worker while clients wait
static constexpr unsigned lookEveryMs = 200; // how often to check whether the clients of long runs are still there
static constexpr uint64_t nsPerMs = 1000000, arriveNs = 30 * nsPerMs;
static constexpr unsigned finishReplyMs = 5000; // time for running requests and their replies when the listener stops
static constexpr uint64_t silentReaderNs = 300 * 1000000000ull; // how long a client may read nothing of its reply

ProtocolSocketListener::ProtocolSocketListener(IZorvNativeProtocolMsgSink *sink, unsigned port, unsigned listenQueue,
                                               const ISyncedPropertyTree *tlsConfig, const ProtocolSettings &settings,
                                               IActiveQueryLimiterFactory *limiterFactory)
    : Thread("QuirnListener"), settings(settings), limiterFactory(limiterFactory), sink(sink),
      ep(myNode.getIpAddress(), uint16_t(port)), listenQueue(listenQueue),
      secureContext(tlsConfig ? createTlsServerContext(tlsConfig) : nullptr)
{
}

ProtocolSocketListener::~ProtocolSocketListener() = default;

/// Limits what the system buffers for clients. For each client that reads nothing it would buffer some 4 MB, and then
/// have too little for all connections if there are some hundred of them. The accepted sockets inherit this limit.
static void limitBuffers(const IListenSocket &listening)
{
    const int mostUnsent = 0x40000;
    setsockopt(listening.queryHandle(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &mostUnsent, sizeof(mostUnsent));
}

void ProtocolSocketListener::start()
{
    REQUIRE(!running);
    isStopping = haveWorkersEnded = false;
    refusingSince = 0;
    socket.take(createListenSocket(ep.port, listenQueue, sink->queryOnlyAddress()));
    limitBuffers(*socket);
    idle = std::make_unique<IdleClients>(socket.get(), settings.maxHttpKeepAliveWait);
    reading = std::make_unique<IdleClients>(nullptr, 0);
    DBGLOG("ProtocolSocketListener (%u threads) listening to socket on port %u", sink->getPoolSize(), ep.port);
    ThreadPoolOptions options;
    options.maxThreads = sink->getPoolSize() + spareThreads;
    options.extraThreads = [this] { return sink->getLentPlaces(); };
    options.freeThreadWait = waitForWorkerMs;
    pool.take(new ThreadPool("QuirnSocketWorkerPool", this, options));
    running = true;
    Thread::start();
    sender.start();
}

// ---- The listener's thread -------------------------------------------------------------------------------------

int ProtocolSocketListener::run()
{
    while (running) {
        try {
            serveClients();
        } catch (...) { // there are no descriptors, memory or threads until others release some
            reportFailure(queryName());
            sleepMs(pauseAfterErrorMs);
        }
        if (isStopping && hasAnsweredLast())
            running = false;
    }
    socket->close();
    DBGLOG("ProtocolSocketListener closed query socket");
    return 0;
}

/// Refuses new clients, and gives clients that are connected but have not sent a request a moment to do so. Returns
/// true when the last client is answered, or the time is over.
bool ProtocolSocketListener::hasAnsweredLast()
{
    constexpr uint64_t longestNs = 500 * nsPerMs;
    if (!refusingSince) {
        refusingSince = nsTick();
        if (!socket->refuseNew())
            acceptLast();
    }
    const uint64_t refusingNs = nsTick() - refusingSince;
    const bool areHeldUp = idle->has(ClientSession::turn, ClientSession::turn);
    if (refusingNs > (areHeldUp ? finishReplyMs * nsPerMs : longestNs))
        return true;
    // Check the workers first, because they may return a client to `idle`.
    const bool hasClients = numServing || hasWaitingClients() || !ready.empty() ||
                            idle->has(ClientSession::firstRequest, ClientSession::turn);
    return refusingNs > arriveNs && !hasClients && !socket->hasCaller();
}

/// Accepts those who are connected already, and at once ends the socket, so that few others can connect in between.
void ProtocolSocketListener::acceptLast()
{
    try {
        while (nsTick() - refusingSince < arriveNs && acceptNext()) {
        }
    } catch (...) {
        reportFailure(queryName());
    }
    socket->close();
}

void ProtocolSocketListener::serveClients()
{
    constexpr unsigned lastRoundsMs = 5;
    const unsigned patienceMs = !ready.empty()        ? 0 // some are left over from a round that failed
                                : isStopping          ? lastRoundsMs
                                : hasWaitingClients() ? roomEveryMs
                                                      : WAIT_FOREVER;
    bool wantsToConnect = idle->wait(patienceMs, ready);
    size_t numServed = 0;
    for (; !ready.empty(); ++numServed) {
        std::unique_ptr<ClientSession> session = std::move(ready.front());
        ready.pop_front();
        serve(std::move(session));
    }
    // Serving them may have taken long, so that many new clients may be waiting.
    for (size_t numNew = 0; wantsToConnect && numNew <= numServed; ++numNew)
        wantsToConnect = acceptNext();
    if (hasWaitingClients())
        serveNextWaiting();
}

/// Returns false if nobody wants to connect.
bool ProtocolSocketListener::acceptNext()
{
    auto session = std::make_unique<ClientSession>();
    try {
        session->socket.take(socket->accept(0));
    } catch (ISocketException *e) {
        Owned<ISocketException> failure(e);
        if (e->errorCode() == SocketNoResources && idle->endSome())
            return true; // tries again at once
        throw failure.detach();
    }
    if (!session->socket)
        return false;
    if (secureContext)
        session->wait = ClientSession::handshake;
    session->requestsLeft = std::max(settings.maxHttpConnectionRequests, 1u);
    if (areMostFree())
        serve(std::move(session)); // its request is usually there, or about to arrive
    else
        idle->add(std::move(session));
    return true;
}

// ---- The thread that sends the rests of replies ----------------------------------------------------------------

void ProtocolSocketListener::threadmain()
{
    while (!haveWorkersEnded || !waitForDisk.empty() ||
           reading->has(ClientSession::roomForReply, ClientSession::roomForReply)) {
        try {
            reading->wait(waitForDisk.empty() ? lookEveryMs : 0, canRead);
            if (running)
                lookForClients();
            while (!canRead.empty()) {
                std::unique_ptr<ClientSession> session = std::move(canRead.front());
                canRead.pop_front();
                if (session->unsent->isNextOnDisk())
                    waitForDisk.push_back(std::move(session));
                else
                    sendRest(std::move(session));
            }
            if (!waitForDisk.empty()) { // the disk may be slow, so this one is alone
                std::unique_ptr<ClientSession> session = std::move(waitForDisk.front());
                waitForDisk.pop_front();
                sendRest(std::move(session));
            }
        } catch (...) {
            reportFailure("QuirnReplies");
            sleepMs(pauseAfterErrorMs);
        }
    }
}

void ProtocolSocketListener::sendRest(std::unique_ptr<ClientSession> session)
{
    try {
        if (!session->unsent->sendSome())
            return reading->add(std::move(session));
    } catch (IException *e) { // the client has left, or the disk has failed
        Owned<IException> caught(e);
        StringBuffer reason;
        if (doTrace(traceSockets))
            DBGLOG("Could not send the rest of a reply: %s", e->errorMessage(reason).text());
        return;
    }
    session->unsent.reset();
    if (running)
        serve(std::move(session));
}

void ProtocolSocketListener::lookForClients()
{
    const uint64_t now = nsTick();
    if (now - lastLook < lookEveryMs * 1000000ull)
        return;
    lastLook = now;
    UnsentReply::lookAtClients(silentReaderNs);
    pool->forEachRunning([areMissing = arePlacesMissing.exchange(false)](IPooledThread &worker) {
        static_cast<QuirnSocketWorker &>(worker).lookForClient(lookEveryMs, areMissing);
        return true;
    });
}

// ---- Workers ---------------------------------------------------------------------------------------------------

bool ProtocolSocketListener::isEnding() const { return isStopping || isLeaving; }

bool ProtocolSocketListener::lendPlace(bool isLent)
{
    if (sink->noteHeld(isLent) || !isLent)
        return true;
    sink->noteHeld(false);
    arePlacesMissing = true;
    return false;
}

void ProtocolSocketListener::noteWaiting(bool isWaiting, uint64_t memory, RunPlace &place)
{
    if (!isWaiting) {
        requestMemory.lend(-memory);
        return;
    }
    if (place.leave()) {
        if (requestMemory.lend(memory) <= requestMemory.queryLimit() / 2)
            return;
        requestMemory.lend(-memory);
        arePlacesMissing = true;
    }
    throwError(MSGAUD_operator, errorTooManyActiveQueries, "Too many requests wait for their clients");
}

bool ProtocolSocketListener::hasFreeWorker() const
{
    return numServing < sink->getPoolSize() + spareThreads + sink->getLentPlaces();
}

void ProtocolSocketListener::serve(std::unique_ptr<ClientSession> session)
{
    {
        LockScope block(crit);
        if (!hasFreeWorker()) {
            waiting.add(std::move(session));
            noteWaiting();
            return;
        }
        ++numServing;
    }
    try {
        pool->start(session.get());
        (void)session.release();
    } catch (...) {
        LockScope block(crit);
        --numServing;
        if (running) {
            waiting.add(std::move(session));
            noteWaiting();
        }
        throw;
    }
}

std::unique_ptr<ClientSession> ProtocolSocketListener::nextSession()
{
    LockScope block(crit);
    if (!waiting.size()) {
        --numServing;
        return {};
    }
    std::unique_ptr<ClientSession> next = waiting.takeNext();
    noteWaiting();
    return next;
}

void ProtocolSocketListener::waitForClient(std::unique_ptr<ClientSession> session)
{
    if (session->unsent)
        reading->add(std::move(session));
    else if (running)
        idle->add(std::move(session));
}

/// There may be more workers, or threads, than before.
void ProtocolSocketListener::serveNextWaiting()
{
    std::unique_ptr<ClientSession> next;
    {
        LockScope block(crit);
        if (waiting.size() && hasFreeWorker()) {
            next = waiting.takeNext();
            noteWaiting();
        }
    }
    if (next)
        serve(std::move(next));
}

IPooledThread *ProtocolSocketListener::createNew() { return new QuirnSocketWorker(*this); }

void ProtocolSocketListener::runOnce(const char *queryText)
{
    Owned<QuirnSocketWorker> worker(new QuirnSocketWorker(*this));
    worker->runOnce(queryText);
}

// ---- The end ---------------------------------------------------------------------------------------------------

/// Waits for requests that still run, and for clients that have not received all of their replies.
bool ProtocolSocketListener::haveAllEnded(unsigned ms)
{
    if (!pool->joinAll(ms))
        return false;
    haveWorkersEnded = true;
    reading->wake();
    return sender.join(ms);
}

bool ProtocolSocketListener::stop()
{
    if (!running)
        return true;
    isStopping = true;
    idle->wake();
    join();
    pool->stopAll();
    {
        LockScope block(crit);
        waiting.clear();
        noteWaiting();
    }
    constexpr unsigned roundMs = 100, msBetweenLines = 10000, leastPerSecond = 100000;
    unsigned nextLineMs = finishReplyMs;
    for (const ElapsedTimer stopping; !haveAllEnded(roundMs);) {
        const bool isDue = stopping.elapsedMs() >= finishReplyMs;
        if (isDue)
            isEndDue = true;
        UnsentReply::lookAtClients(finishReplyMs * nsPerMs, isDue ? leastPerSecond : 0);
        if (stopping.elapsedMs() < nextLineMs)
            continue;
        nextLineMs += msBetweenLines;
        pool->forEachRunning([](IPooledThread &worker) {
            worker.stop(); // it may have asked its client for data
            static_cast<QuirnSocketWorker &>(worker).logQuery();
            return true;
        });
    }
    idle->clear();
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
