#include "kzn/kznprotocol/socketworker.h"
#include "kzn/kzn/errorkinds.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznprotocol/socketlistener.h"
#include "platform/core/atend.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/repeated.h"
#include "platform/observe/statistics.h"
#include "platform/securesocket/securesocket.h"
#include "platform/web/httpreply.h"
#include "platform/web/safesocket.h"
#include "platform/web/socketinput.h"

/// How long a worker stays with a client that it has just answered. The next request of a busy client comes sooner, and
/// is then read without waking two other threads, which takes longer than to answer a small query.
static constexpr unsigned stayMs = 20;
static constexpr unsigned calmStayMs = 100; // while few workers have a client
/// How long it stays while other clients wait, and only if its client continues to read its reply.
static constexpr unsigned readsOnMs = 2;
/// How long a client may read a reply at most that its system has taken.
static constexpr uint64_t longestReadingNs = 300 * 1000000000ull;

void QuirnSocketWorker::init(void *clientSession) { session.reset(static_cast<ClientSession *>(clientSession)); }

void QuirnSocketWorker::threadmain()
{
    do {
        try {
            serveClient();
        } catch (...) {
            logCaught("Exception in thread QuirnSocketWorker");
        }
        session.reset();
        session = listener.nextSession();
    } while (session);
}

void QuirnSocketWorker::serveClient()
{
    if (session->wait == ClientSession::handshake) {
        const Arrival client = openSecurely(*listener.querySecureContext());
        if (client == Arrival::later)
            listener.waitForClient(std::move(session));
        if (client != Arrival::request)
            return;
    }
    Owned<SafeSocket> served(new SafeSocket(session->socket.getLink(), &session->fields));
    served->keepUnsent([this, &client = *served](bool isWaiting) {
        listener.noteWaiting(isWaiting, client.requestRoom().queryHeld(), client.queryPlace());
    });
    served->queryPlace().setLender([&listener = listener](bool isLent) { return listener.lendPlace(isLent); });
    const auto setClient = [this](SafeSocket *newClient) {
        LockScope block(clientCrit);
        client = newClient;
    };
    {
        setClient(served.get());
        const AtEnd end([&] { setClient(nullptr); });
        if (!serveRequests(*served))
            session->isLast = true;
        session->unsent = served->takeUnsent(session->unfinished);
        if (session->isLast && !session->unsent) {
            if (!served->endOutput())
                return;
            session->wait = ClientSession::ending;
        }
    }
    served.clear();
    if (constexpr unsigned mostFields = 2000; session->fields.text.length() > mostFields)
        session->fields = {};
    listener.waitForClient(std::move(session));
}

/// Returns how long to wait for a client that has sent only a part of its request.
unsigned QuirnSocketWorker::patienceMs() const { return listener.hasWaitingClients() ? 0 : stayMs; }

/// Continues the TLS handshake as far as the client's part of it has arrived.
QuirnSocketWorker::Arrival QuirnSocketWorker::openSecurely(ITlsContext &context)
{
    if (!listener.isServing())
        return Arrival::never;
    try {
        if (!session->opening) {
            Owned<ITlsSocket> secure(context.wrap(session->socket.detach()));
            session->opening = secure.get();
            session->socket = std::move(secure);
            session->openUntil = nsTick() + IdleClients::handshakeMs * 1000000ull;
        }
        const int result = session->opening->handshakeAsServer(doTrace(traceSockets), patienceMs());
        if (result > 0 && nsTick() < session->openUntil)
            return Arrival::later;
        session->wait = ClientSession::firstRequest;
        return result ? Arrival::never : Arrival::request;
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer reason;
        logOperatorWarning("%s", e->errorMessage(reason).text());
    } catch (...) {
        logOperatorWarning("ProtocolSocketListener failure to establish secure connection");
    }
    return Arrival::never;
}

// ---- From the listener -----------------------------------------------------------------------------------------

/// A run that has asked its client for data would hold up the shutdown, so it ends. Others are answered.
bool QuirnSocketWorker::stop()
{
    LockScope block(clientCrit);
    if (client && client->waitedForPeerNs())
        client->querySocket()->shutdown();
    else if (client)
        return ProtocolQueryWorker::stop();
    return true;
}

void QuirnSocketWorker::beforeRun(const char *query)
{
    LockScope block(clientCrit);
    latestQuery.clear();
    latestQuery.append(query);
    latestStart = startNs;
    if (client)
        client->setAbandoned(false);
}

void QuirnSocketWorker::lookForClient(unsigned ms, bool arePlacesMissing)
{
    constexpr uint64_t longestSilenceNs = 1'000'000'000;
    Linked<SafeSocket> watched;
    {
        LockScope block(clientCrit);
        if (!client || nsTick() - latestStart < ms * 1000000ull)
            return;
        watched.set(client);
    }
    if (arePlacesMissing && watched->waitedForPeerNs() >= longestSilenceNs)
        watched->querySocket()->shutdown();
    if (!watched->checkConnection())
        watched->setAbandoned(true);
    try {
        watched->sendRest(0);
    } catch (ISocketException *e) {
        e->Release(); // the run will notice it
    }
}

void QuirnSocketWorker::logQuery()
{
    LockScope block(clientCrit);
    if (client && latestStart)
        logOperatorWarning("Shutdown is waiting for query %s, which started %u s ago", latestQuery.text(),
                           unsigned((nsTick() - latestStart) / 1000000000));
}

// ---- Requests --------------------------------------------------------------------------------------------------

ClientConnection QuirnSocketWorker::connectionOf(SafeSocket *client)
{
    return {listener,
            listener.nativeSink(),
            listener.settings,
            listener.limiterFactory.get(),
            client,
            [this](const char *query) { beforeRun(query); }};
}

void QuirnSocketWorker::runOnce(const char *text)
{
    const ClientConnection connection = connectionOf(nullptr);
    HttpHelper http;
    const IpAddress nobody;
    const StringBuffer request(text);
    noteStart();
    Owned<IZorvProtocolMsgContext> msgctx(connection.sink.createMsgContext(startTime));
    RequestRun(connection, *msgctx, {request, http, nobody, "", false, false, startNs}).serve();
}

/// Returns whether the connection may be kept. "close" ends the connection, whatever else is asked for. HTTP 1.0 keeps
/// it only for clients that ask for it.
static bool mayKeepAlive(const HttpHelper &http)
{
    bool keeps = strcmp(http.queryVersion(), "1.0") != 0;
    const char *list = http.queryHeaders().get("Connection");
    std::string_view rest(list ? list : "");
    for (std::string_view wish = takeItem(rest, ','); !wish.empty(); wish = takeItem(rest, ',')) {
        auto is = [&](std::string_view option) {
            return wish.size() == option.size() && strncasecmp(wish.data(), option.data(), wish.size()) == 0;
        };
        if (is("close"))
            return false;
        keeps |= is("keep-alive");
    }
    return keeps;
}

/// Serves requests as long as they follow each other closely. Returns false if the connection has ended.
bool QuirnSocketWorker::serveRequests(SafeSocket &client)
{
    const ClientConnection connection = connectionOf(&client);
    SocketEndpoint peer;
    client.querySocket()->getPeer(peer);
    StringBuffer peerName;
    peer.address.getText(peerName);
    Owned<IZorvProtocolMsgContext> &msgctx = session->msgctx;

    while (hasTakenReply(client)) {
        if (session->isLast)
            return false;
        HttpHelper http;
        StringBuffer text;
        RequestRun::Source source{text, http, peer.address, peerName.text(), false, false, 0};
        const Arrival arrival = readOrRefuse(client, text, source);
        if (arrival != Arrival::request)
            return arrival == Arrival::later;
        noteStart(client.getStatistic(StTimeSocketReadIO)); // since the request's first byte
        source.startNs = startNs;
        if (!msgctx)
            msgctx.take(connection.sink.createMsgContext(startTime));
        if (http.isHttp()) {
            if (!mayKeepAlive(http) || listener.isEnding() || (listener.hasWaitingClients() && client.hasInput()))
                session->requestsLeft = 1; // so that no client continues for ever while others wait
            client.queryReply().setKeepAlive(session->requestsLeft > 1);
        }
        switch (RequestRun(connection, *msgctx, source).serve()) {
        case RequestRun::Outcome::closing:
            msgctx.clear();
            session->isLast = true;
            break;
        case RequestRun::Outcome::keepsLock:
            session->wait = ClientSession::lockedCommand;
            break;
        case RequestRun::Outcome::joinsLock:
            session->wait = ClientSession::lockedByNode;
            break;
        case RequestRun::Outcome::answered:
            msgctx.clear();
            session->wait = http.isHttp() ? ClientSession::nextRequest : ClientSession::anyRequest;
            session->readingNs = std::min(client.bytesOut() * SocketInput::nsPerByte, longestReadingNs);
            session->isLast = http.isHttp() && !--session->requestsLeft;
        }
    }
    return true;
}

/// Returns false if the listener has to wait until the client reads on.
bool QuirnSocketWorker::hasTakenReply(SafeSocket &client)
{
    try {
        do {
            if (client.sendRest(listener.hasWaitingClients() ? readsOnMs : stayMs))
                return true;
        } while (!listener.isServing()); // no other thread will send it
        return false;
    } catch (ISocketException *e) {
        Owned<ISocketException> caught(e);
        StringBuffer reason;
        DBGLOG("QuirnSocketWorker failed to write to socket %s", e->errorMessage(reason).text());
        session->isLast = true;
        return true;
    }
}

QuirnSocketWorker::Arrival QuirnSocketWorker::readOrRefuse(SafeSocket &client, StringBuffer &text,
                                                           RequestRun::Source &source)
{
    try {
        return readRequest(client, text, source);
    } catch (...) {
        const Owned<IException> failure(takeCaught());
        StringBuffer reason;
        failure->errorMessage(reason);
        client.sendRefusal(source.http, queryHttpStatus(*failure), queryClientErrorCode(failure.get()), reason.text());
        if (isDueAgain(reason.text()))
            logOperatorWarning("Requests were not read to their end, the first one from %s: %s", source.peerName,
                               reason.text());
        return Arrival::never;
    }
}

/// Leaves a request that is not complete, or for which there is no memory yet.
QuirnSocketWorker::Arrival QuirnSocketWorker::pause()
{
    UnfinishedRequest &request = session->unfinished;
    if (!request.waitsForMemory && nsTick() >= request.deadline)
        return Arrival::never;
    if (!request.pause())
        requestMemory.refuse(0);
    session->wait = request.waitsForMemory ? ClientSession::turn : ClientSession::restOfRequest;
    if (request.waitsForMemory)
        request.deadline = 0; // from now on, the client need not hurry
    return Arrival::later;
}

QuirnSocketWorker::Arrival QuirnSocketWorker::readRequest(SafeSocket &client, StringBuffer &text,
                                                          RequestRun::Source &source)
{
    if (session->unfinished.numOthers)
        client.goOnWith(std::exchange(session->unfinished, {}));
    // A client's first request is answered even if the worker got its turn too late.
    if (!listener.isServing() && (session->wait != ClientSession::firstRequest || !client.hasInput()))
        return Arrival::never;
    if (session->wait == ClientSession::nextRequest && listener.hasWaitingClients() && !client.hasInput())
        return Arrival::later;
    client.setRestWait(patienceMs());
    try {
        if (client.readBlocktms(text, listener.areFewServing() ? calmStayMs : stayMs, &source.http,
                                source.continuationNeeded, source.isStatus, listener.settings.maxBlockSize))
            return Arrival::request;
        if (doTrace(traceSockets, traceMax))
            DBGLOG("No data reading query from socket");
    } catch (ISocketException *e) {
        Owned<ISocketException> caught(e);
        const int code = e->errorCode();
        const bool hasBegun = client.getStatistic(StSizeSocketRead) != 0;
        if (code == SocketTimeout && client.takeUnfinished(session->unfinished))
            return pause();
        if (code == SocketTimeout && !hasBegun)
            return Arrival::later;
        const bool isExpected =
            session->wait == ClientSession::nextRequest && (code == SocketNotOpened || code == SocketBrokenPipe ||
                                                            code == SocketTimeout || code == SocketClosedByPeer);
        StringBuffer reason;
        if (!isExpected && doTrace(traceSockets))
            logOperatorError("Error reading query from socket: %s", e->errorMessage(reason).text());
    }
    return Arrival::never;
}
