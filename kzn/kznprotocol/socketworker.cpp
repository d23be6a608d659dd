#include "kzn/kznprotocol/socketworker.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznprotocol/socketlistener.h"
#include "platform/observe/statistics.h"
#include "platform/web/safesocket.h"

void QuirnSocketWorker::init(void *acceptedSocket) { rawClient.take(static_cast<ISocket *>(acceptedSocket)); }

void QuirnSocketWorker::threadmain()
{
    Owned<ISocket> socket = takeClient();
    if (!socket)
        return;
    Owned<SafeSocket> client(new CSafeSocket(socket.detach()));
    struct Answering
    {
        Answering(QuirnSocketWorker &worker, SafeSocket *client) : worker(worker) { set(client); }
        ~Answering() { set(nullptr); }
        void set(SafeSocket *client)
        {
            LockScope block(worker.waitCrit);
            worker.answered = client;
        }
        QuirnSocketWorker &worker;
    } answering{*this, client.get()};
    doMain(client.get(), "");
    if (beginWait(client->querySocket(), false)) {
        client->dropRest();
        endWait();
    }
}

/// The connection, secure if it has to be; null when it came to nothing.
Owned<ISocket> QuirnSocketWorker::takeClient()
{
    const Linked<ISocket> accepted(rawClient.get());
    if (!beginWait(accepted.get(), false)) {
        rawClient.clear();
        return {};
    }
    Owned<ISocket> socket = listener.createSecureSocket(std::move(rawClient));
    endWait();
    return socket;
}

/// A connection on which no request has arrived would hold up the shutdown for ever.
bool QuirnSocketWorker::stop()
{
    LockScope block(waitCrit);
    if (!waitingOn)
        return ProtocolQueryWorker::stop();
    waitingOn->shutdown();
    return true;
}

void QuirnSocketWorker::endReply()
{
    LockScope block(waitCrit);
    if (answered && answered->isSending())
        answered->querySocket()->shutdown();
}

void QuirnSocketWorker::noteQuery(const char *name)
{
    LockScope block(waitCrit);
    queryName.clear();
    queryName.append(name);
    queryStart = startNs;
}

void QuirnSocketWorker::logQuery()
{
    LockScope block(waitCrit);
    if (!waitingOn)
        logOperatorWarning("The end waits for query %s, which began %u s ago", queryName.text(),
                           unsigned((nsTick() - queryStart) / 1000000000));
}

bool QuirnSocketWorker::endIdle(unsigned ms)
{
    LockScope block(waitCrit);
    if (!waitingOn || !keptSince || nsTick() - keptSince < ms * 1000000ull)
        return false;
    if (!answered || answered->getStatistic(StSizeSocketRead)) // a request has begun to come
        return false;
    waitingOn->shutdown();
    keptSince = 0;
    return true;
}

/// False: the listener is stopping.
bool QuirnSocketWorker::beginWait(ISocket *socket, bool isKept)
{
    LockScope block(waitCrit);
    if (!listener.isServing())
        return false;
    waitingOn = socket;
    keptSince = isKept ? nsTick() : 0;
    return true;
}

void QuirnSocketWorker::endWait()
{
    LockScope block(waitCrit);
    waitingOn = nullptr;
}

/// False: the connection is over.
bool QuirnSocketWorker::readRequest(SafeSocket &client, StringBuffer &text, RequestRun::Source &source,
                                    unsigned readWait, bool isFirst)
{
    struct Waiting
    {
        ~Waiting() { worker.endWait(); }
        QuirnSocketWorker &worker;
    } waiting{*this};
    if (!beginWait(client.querySocket(), !isFirst))
        return false;
    try {
        if (client.readBlocktms(text, readWait, &source.http, source.continuationNeeded, source.isStatus,
                                listener.settings.maxBlockSize))
            return true;
        if (doTrace(traceSockets, traceMax))
            DBGLOG("No data reading query from socket");
    } catch (ISocketException *e) {
        Owned<ISocketException> caught(e);
        int code = e->errorCode();
        bool isExpected = !isFirst && (code == SocketNotOpened || code == SocketBrokenPipe || code == SocketTimeout ||
                                       code == SocketClosedByPeer);
        StringBuffer reason;
        if (!isExpected && doTrace(traceSockets))
            logOperatorError("Error reading query from socket: %s", e->errorMessage(reason).text());
    }
    return false;
}

static bool mayKeepAlive(const HttpHelper &http)
{
    const char *wish = http.queryHeaders().get("Connection");
    return wish ? equalNoCase(wish, "Keep-Alive") : strcmp(http.queryVersion(), "1.0") != 0;
}

/// All requests of a connection, or the one text.
void QuirnSocketWorker::doMain(SafeSocket *client, const char *runQuery)
{
    const ProtocolSettings &settings = listener.settings;
    ClientConnection connection{listener, listener.nativeSink(), settings, listener.limiterFactory.get(), client,
                                *this};
    StringArray allTargets;
    connection.sink.getTargetNames(allTargets);
    StringBuffer text(runQuery);
    SocketEndpoint peer;
    if (client)
        client->querySocket()->getPeer(peer);
    StringBuffer peerName;
    peer.address.getText(peerName);
    Owned<IZorvProtocolMsgContext> msgctx; // of the request, and of those that follow while its client holds a lock
    unsigned remainingHttpConnectionRequests = std::max(settings.maxHttpConnectionRequests, 1u);
    unsigned readWait = WAIT_FOREVER;
    bool hasAnswered = false;

    for (;;) {
        HttpHelper http(allTargets, settings.targetAliases);
        RequestRun::Source source{text, http, peer.address, peerName.text(), false, false, startNs};
        if (client && !readRequest(*client, text, source, readWait, !hasAnswered))
            return;
        noteStart(client ? client->getStatistic(StTimeSocketReadIO) : 0); // since the request's first byte
        source.startNs = startNs;
        if (!msgctx)
            msgctx.take(connection.sink.createMsgContext(startTime));
        if (http.isHttp()) {
            if (!mayKeepAlive(http) || listener.hasWaitingClients())
                remainingHttpConnectionRequests = 1;
            client->setHttpKeepAlive(remainingHttpConnectionRequests > 1);
        }
        switch (RequestRun(connection, *msgctx, source).serve()) {
        case RequestRun::Outcome::closing:
            return;
        case RequestRun::Outcome::keepsLock:
            hasAnswered = false;
            break;
        case RequestRun::Outcome::answered:
            msgctx.clear();
            hasAnswered = true;
            if (!http.isHttp())
                break; // the client goes on with its next block
            if (!--remainingHttpConnectionRequests)
                return;
            readWait = settings.maxHttpKeepAliveWait;
        }
    }
}
