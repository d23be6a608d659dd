#include "kzn/kzncontrol/cascade.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontrol/control.h"
#include "platform/core/clock.h"
#include "platform/core/hash.h"
#include "platform/core/onfailure.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/keepgoing.h"
#include "platform/securesocket/securesocket.h"
#include "platform/threads/parallel.h"
#include "platform/threads/semaphore.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"

#include <functional>

namespace {

constexpr unsigned connectMs = 2000;
constexpr unsigned lockMs = 2000;
constexpr unsigned hangingMs = 5000; // if nothing comes for that long in the middle of a block, the peer hangs
constexpr unsigned maxPartsAtOnce = 10;

Semaphore globalLock(1); // held by the cascade that this server has joined

/// Lets only one request of this process at a time ask for the lock. Only a few may wait long for their turn, because
/// waiting requests take threads from all others.
class Turn
{
public:
    Turn() : isMine(free.wait(numWaiting++ < mostPatient ? patientMs : hastyMs)) { --numWaiting; }
    ~Turn()
    {
        if (isMine)
            free.signal();
    }
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;
    explicit operator bool() const { return isMine; }

private:
    static constexpr unsigned mostPatient = 2, patientMs = 20000, hastyMs = 250;
    static inline Semaphore free{1};
    static inline std::atomic<unsigned> numWaiting{0};
    const bool isMine;
};

const StringBuffer unlockRequest("<control:childlock unlock='1'/>");

/// Sends a request and appends the whole reply to it. The limit is for the beginning of the reply. While nothing comes,
/// `checkPeer` is called now and then.
void ask(SafeSocket &socket, const StringBuffer &request, StringBuffer &reply, unsigned limitMs,
         const std::function<void()> &checkPeer = {})
{
    uint32_t length = __builtin_bswap32(request.length()); // big-endian
    StringBuffer block;
    block.append(sizeof(length), reinterpret_cast<const char *>(&length)).append(request.length(), request.text());
    socket.querySocket()->write(block.length(), block.text(), hangingMs);
    constexpr unsigned lookAroundMs = 200, checkEveryMs = 5000;
    const ElapsedTimer timer;
    ElapsedTimer sinceCheck;
    do { // a command may take any time, as long as its process responds
        while (!socket.querySocket()->waitReadable(lookAroundMs)) {
            if (shuttingDown)
                throwError(errorInternal, "The node is shutting down");
            if (limitMs != WAIT_FOREVER && timer.elapsedMs() >= limitMs)
                throwError(errorLock, "The node does not answer");
            if (checkPeer && sinceCheck.elapsedMs() >= checkEveryMs) {
                checkPeer();
                sinceCheck.restart();
            }
        }
    } while (socket.readBlocktms(reply, hangingMs, maxBlockSize));
}

void appendException(StringBuffer &reply, const IException &e)
{
    reply.appendFormat("<Exception><Source>Quirn</Source><Code>%d</Code><Message>", e.errorCode());
    encodeXML(messageOf(e).c_str(), reply).append("</Message></Exception>");
}

} // namespace

// ---- Replies ---------------------------------------------------------------------------------------------------

/// The replies of all parts of a command, which come in any order.
class CascadeManager::Replies
{
public:
    Replies(const char *command, StringBuffer &reply) : reply(reply)
    {
        if (equalNoCase(command, "control:querystats"))
            merge = mergeStats;
        else if (equalNoCase(command, "control:queries"))
            merge = mergeQueries;
        if (merge)
            merged.take(createPTree("Endpoint"));
    }
    void add(IPropertyTree &endpoint)
    {
        LockScope block(crit);
        if (merge)
            merge(merged.get(), &endpoint);
        else
            toXML(&endpoint, reply);
    }
    void add(const StringBuffer &endpoint)
    {
        if (merge)
            return add(*Owned<IPropertyTree>(createPTreeFromXMLString(endpoint.text())));
        LockScope block(crit);
        reply.append(endpoint);
    }
    void finish()
    {
        LockScope block(crit);
        if (merged)
            toXML(merged.get(), reply);
    }

private:
    Mutex crit;
    StringBuffer &reply GUARDED_BY(crit);
    // null: they are appended one after another
    void (*merge)(IPropertyTree *merged, IPropertyTree *endpoint) = nullptr;
    Owned<IPropertyTree> merged GUARDED_BY(crit);
};

// ---- Life ------------------------------------------------------------------------------------------------------

CascadeManager::CascadeManager(const SocketEndpoint &ep, const IQuirnContextLogger &logctx)
    : ep(ep), logctx(logctx), topology(getTopology()), servers(topology->queryServers(quirnPort))
{
}

CascadeManager::~CascadeManager()
{
    activeChildren.clear(); // closing their connections unlocks them
    if (entered)
        leave();
}

void CascadeManager::letGo()
{
    activeChildren.clear();
    if (isOriginal && entered)
        leave();
}

void CascadeManager::enter()
{
    if (!globalLock.wait(lockMs))
        throwError(errorLock, "lock failed");
    if (doTrace(traceQuirnLock))
        logctx.CTXLOG("globalLock locked");
    entered = true;
}

void CascadeManager::leave()
{
    unlockChildren();
    entered = false;
    if (doTrace(traceQuirnLock))
        logctx.CTXLOG("globalLock released");
    globalLock.signal();
}

// ---- The tree --------------------------------------------------------------------------------------------------

Owned<ISocket> CascadeManager::connectTo(const SocketEndpoint &server) const
{
    Owned<ISocket> socket(connectSocket(server, connectMs));
    socket->keepAlive(); // a reply may take any time, but must not be waited for if the machine is gone
    if (!quirnPortTlsClientConfig)
        return socket;
    Owned<ITlsContext> context(createTlsClientContext(quirnPortTlsClientConfig.get()));
    Owned<ITlsSocket> secure(context->wrap(socket.detach()));
    int result = secure->handshakeAsClient(nullptr, traceLevel != 0, connectMs);
    if (result < 0) {
        StringBuffer text;
        throwErrorf(errorSecure, "Quirn CascadeManager failed to establish secure connection to %s: returned %d",
                    server.getEndpointText(text).text(), result);
    }
    return Owned<ISocket>(secure.detach());
}

void CascadeManager::connectChild(unsigned index)
{
    if (index >= servers.size())
        return;
    auto connectBelow = [&] {
        connectChild(2 * index + 1);
        connectChild(2 * index + 2);
    };
    if (int(index) == origin)
        return connectBelow();
    StringBuffer server, life;
    servers[index].getEndpointText(server);
    try {
        if (traceLevel)
            logctx.CTXLOG("connectChild connecting to %s", server.text());
        Owned<ISocket> connected = connectTo(servers[index]);
        Owned<SafeSocket> socket(new SafeSocket(connected.detach()));
        ask(*socket, unlockRequest, life, connectMs); // needed because the system accepts connections even for a
                                                      // process that hangs
        activeChildren.push_back({index, std::move(socket)});
        if (traceLevel)
            logctx.CTXLOG("connectChild connected to %s", server.text());
    } catch (IException *e) {
        Owned<IException> failure(e);
        logctx.logOperatorException(e, nullptr, 0, "CascadeManager connection failed - %s", server.text());
        connectBelow();
    }
}

// ---- Locks -----------------------------------------------------------------------------------------------------

/// Returns how many servers it has locked, at least 1.
unsigned CascadeManager::lockChild(const Child &child) const
{
    StringBuffer request, reply;
    request.appendFormat("<control:childlock thisEndpoint='%u' parent='%d' origin='%d'/>", child.index, myEndpoint,
                         origin);
    constexpr unsigned lockTreeMs = 10000; // includes the time to find out which servers below are gone
    ask(*child.socket, request, reply, lockTreeMs + connectMs * unsigned(servers.size()));
    Owned<IPropertyTree> answer(tryPTreeFromXMLString(reply.length(), reply.text()));
    int locks = answer ? answer->readInt("Lock") : 0;
    if (locks < 1)
        throwErrorf(errorLock, "Did not get lock for child %u (%s)", child.index, reply.text());
    return unsigned(locks);
}

/// Locks all servers, including this one. Every cascade begins with the root, so that rivals do not wait for each
/// other: the one that gets the root gets the others, too.
unsigned CascadeManager::lockAll()
{
    const OnFailure undo([this] {
        unlockChildren();
        if (entered)
            leave();
    });
    if (origin == 0)
        enter();
    const unsigned locksGot = lockChildren();
    if (origin > 0)
        enter();
    return locksGot + entered;
}

/// Locks all servers below this one and returns their number. If one of them fails, it locks none, and throws.
unsigned CascadeManager::lockChildren()
{
    std::atomic<unsigned> locksGot{0};
    const OnFailure undo([this] { unlockChildren(); });
    const unsigned num = unsigned(activeChildren.size());
    inParallel(num, num, [&](unsigned i) { locksGot += lockChild(activeChildren[i]); });
    return locksGot;
}

/// A server that cannot be told is unlocked when its connection closes.
void CascadeManager::unlockChildren() noexcept
{
    const unsigned num = unsigned(activeChildren.size());
    auto guarded = [](auto step) {
        try {
            step();
        } catch (...) {
            traceLevel ? logCaught("In unlockChild") : dropCaught();
        }
    };
    guarded([&] {
        inParallel(num, num, [&](unsigned i) {
            guarded([&] {
                StringBuffer reply;
                ask(*activeChildren[i].socket, unlockRequest, reply, lockMs);
            });
        });
    });
}

bool CascadeManager::doLockGlobal(StringBuffer &reply)
{
    if (entered || connected)
        throwError(errorInternal, "This connection has already asked for the lock");
    isOriginal = connected = true;
    for (unsigned i = 0; i < servers.size(); ++i)
        if (servers[i].address == ep.address)
            origin = int(i);
    const Turn turn;
    unsigned delay = 0;
    for (unsigned attemptsLeft = turn ? std::max(1u, maxLockAttempts.get()) : 0; attemptsLeft;) {
        activeChildren.clear(); // a server may have gone since the last attempt
        connectChild(0);
        try {
            unsigned locksGot = lockAll();
            if (doTrace(traceQuirnLock))
                logctx.CTXLOG("doLockGlobal got %u locks", locksGot);
            reply.appendFormat("<Lock>%u</Lock><NumServers>%zu</NumServers>", locksGot, servers.size());
            return locksGot != 0;
        } catch (IException *e) {
            Owned<IException> failure(e);
            logctx.logOperatorException(e, nullptr, 0, "In doLockGlobal()");
        }
        if (!--attemptsLeft || shuttingDown)
            break;
        delay += 1000 + randomBelow(1000); // rivals try again at different times
        constexpr unsigned slice = 100;
        for (unsigned left = delay; left > slice && !shuttingDown; left -= slice)
            sleepMs(slice);
    }
    reply.append("<Lock>0</Lock>");
    return false;
}

void CascadeManager::doLockChild(const IPropertyTree &request, StringBuffer &reply)
{
    isOriginal = false;
    if (doTrace(traceQuirnLock)) {
        StringBuffer text;
        logctx.CTXLOG("doLockChild: %s", toXML(&request, text, 0, ptw_oneLine).text());
    }
    if (request.readBool("@unlock")) {
        if (entered)
            leave();
        reply.append("<Lock>0</Lock>");
        return;
    }
    if (entered)
        throwError(errorInternal, "This connection already holds the lock");
    myEndpoint = request.readInt("@thisEndpoint");
    origin = request.readInt("@origin", -1);
    if (!connected) {
        connected = true;
        connectChild(2 * unsigned(myEndpoint) + 1);
        connectChild(2 * unsigned(myEndpoint) + 2);
    }
    unsigned locksGot = 0;
    try {
        enter();
        const OnFailure undo([this] { // lockChildren has released those below
            entered = false;
            globalLock.signal();
        });
        locksGot = 1 + lockChildren();
    } catch (IException *e) {
        Owned<IException> failure(e);
        logctx.logOperatorException(e, nullptr, 0, "Trying to get global lock");
    }
    reply.appendFormat("<Lock>%u</Lock>", locksGot);
}

// ---- Commands --------------------------------------------------------------------------------------------------

/// A command may take any time, but a command on a node that hangs would keep the lock of the whole cluster.
void CascadeManager::checkLife(const SocketEndpoint &server) const
{
    constexpr unsigned patientMs = 10000;
    Owned<ISocket> connected = connectTo(server);
    Owned<SafeSocket> socket(new SafeSocket(connected.detach()));
    StringBuffer life;
    ask(*socket, unlockRequest, life, patientMs);
}

void CascadeManager::runOnChild(const Child &child, const StringBuffer &command, Replies &replies) const
{
    StringBuffer reply;
    Owned<IPropertyTree> answer;
    try {
        ask(*child.socket, command, reply, WAIT_FOREVER, [&] { checkLife(servers[child.index]); });
        answer.take(createPTreeFromXMLString(reply.text()));
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer server, text;
        servers[child.index].getEndpointText(server);
        if (reply.isEmpty())
            describeError(e, reply);
        text.appendFormat("doControlQuery::do (%s): %.80s received invalid response %s", server.text(), command.text(),
                          reply.text());
        logctx.CTXLOG("%s", text.text());
        throwError(errorInternal, text.text());
    }
    for (IPropertyTree &endpoint : eachMatch(answer.get(), "Endpoint"))
        replies.add(endpoint);
}

void CascadeManager::runHere(const IPropertyTree &request, Replies &replies) const
{
    StringBuffer text("<Endpoint ep='");
    ep.getEndpointText(text).append("'>\n");
    unsigned start = text.length();
    Owned<IException> failure;
    try {
        doControlMessage(request, text, logctx);
    } catch (...) {
        failure.take(takeCaught());
    }
    if (failure) {
        text.setLength(start);
        appendException(text, *failure);
    }
    replies.add(text.append("</Endpoint>\n"));
}

void CascadeManager::doControlQuery(const IPropertyTree &request, StringBuffer &reply)
{
    std::vector<Child> children = std::move(activeChildren); // released at the end, whatever happens
    activeChildren.clear();
    StringBuffer command;
    toXML(&request, command, 0, ptw_oneLine);
    Replies replies(request.queryName(), reply);
    unsigned parts = unsigned(children.size()) + runsHere();
    inParallel(parts, maxPartsAtOnce, [&](unsigned i) {
        if (i < children.size())
            runOnChild(children[i], command, replies);
        else
            runHere(request, replies);
    });
    replies.finish();
}
