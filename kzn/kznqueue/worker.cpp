#include "kzn/kznqueue/worker.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/agentrequests.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/localcollator.h"
#include "kzn/kznqueue/ondemand.h"
#include "kzn/kznqueue/workqueue.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/repeated.h"
#include "platform/threads/thread.h"
#include "platform/tree/tree.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"
#include "platform/workunit/workunit.h"

#include <optional>
#include <unordered_map>

CQuirnWorker::~CQuirnWorker() = default;

void CQuirnWorker::init(void *param)
{
    queue = static_cast<QuirnQueue *>(param);
    logctx.setQueue(queue);
    stopped = abortLaunch = workerThreadBusy = false;
}

void CQuirnWorker::threadmain()
{
    while (Owned<ISerializedQuirnQueryPacket> request = queue->next(*this))
        serve(*request);
}

bool CQuirnWorker::stop()
{
    stopped = true;
    return true;
}

// ---- One request ---------------------------------------------------------------------------------------------------

void traceHeader(const IQuirnContextLogger &logctx, const char *what, const QuirnPacketHeader &header, TraceFlags level)
{
    if (doTrace(traceQuirnPackets, level))
        logctx.CTXLOG("%s %s", what, header.toString().text());
}

void CQuirnWorker::begin(const QuirnPacketHeader &header)
{
    LockScope block(actCrit);
    abortLaunch = disowned = hasReaderEnded = false;
    workerThreadBusy = true;
    packetHeader.copy(header);
    packetHeader.retries = header.retries;
    retries = 0;
}

void CQuirnWorker::serve(const ISerializedQuirnQueryPacket &request)
{
    hasReplied = false;
    try {
        serveOrReport(request);
        if (leavesReaderWaiting(request.queryHeader()))
            throwError(errorInternal, "An agent has ended a request without a reply");
    } catch (...) {
        logCaught("Serving a request");
        endReader(request.queryHeader());
    }
    workerThreadBusy = false;
    releaseActivity();
    setPacket(nullptr);
}

void CQuirnWorker::serveOrReport(const ISerializedQuirnQueryPacket &request)
{
    LogContextScope logging(&logctx);
    try {
        serveTaken(request);
    } catch (...) {
        Owned<IException> e(takeCaught(errorInternal, "Unexpected exception in Quirn worker thread"));
        if (!packet)
            throw e.detach();
        throwRemoteException(e.detach(), false);
    }
}

/// Within the process, requests are not sent again. So each request has to end here in one of these ways.
bool CQuirnWorker::leavesReaderWaiting(const QuirnPacketHeader &header) const
{
    const bool isUnwanted = disowned || abortLaunch || hasReaderEnded || logctx.isAborted(); // or a limit was reported
    return header.staysInProcess() && !header.isSpecial() && !hasReplied && !isUnwanted;
}

/// Ends the wait of the reader when a reply could not be made.
void CQuirnWorker::endReader(const QuirnPacketHeader &header)
{
    hasReplied = true;
    if (!disowned && header.staysInProcess())
        static_cast<QuirnLocalReceiveManager *>(QOQ->queryReceiveManager())->endReader(header.uid);
}

void CQuirnWorker::serveTaken(const ISerializedQuirnQueryPacket &request)
{
    logctx.set(&request);
    std::optional<JobNameScope> job;
    if (*logctx.queryWuid())
        job.emplace(logctx.queryWuid());
    logctx.noteStatistic(StTimeAgentQueue, nsTick() - request.queryEnqueuedTimeStamp());
    logctx.noteStatistic(StTimeIBYTIDelay, request.queryIBYTIDelayTime());
    setPacket(request.deserialize());

    const QuirnPacketHeader &header = packet->queryHeader();
    traceHeader(logctx, "dequeued", header, traceMax);
    switch (header.activityId & ~QUIRN_PRIORITY_MASK) {
    case QUIRN_UNLOAD:
        return doUnload(*packet, logctx);
    case QUIRN_DEBUGREQUEST:
        return doDebugRequest(*packet, logctx);
    }
    if (!header.channel)
        throwInternalError();
    doActivity(request);
}

void CQuirnWorker::setPacket(IQuirnQueryPacket *taken)
{
    Owned<IQuirnQueryPacket> before(taken); // released outside of the lock
    LockScope block(actCrit);
    std::swap(packet, before);
    if (packet)
        packetHeader.copy(packet->queryHeader());
    else
        packetHeader.clear();
}

static Owned<IQueryFactory> loadFromWorkunit(const QuirnPacketHeader &header, const char *wuid)
{
    if (!*wuid)
        wuid = topology ? topology->queryAttribute("@workunit") : nullptr;
    if (!wuid)
        return {};
    Owned<IQuirnPilkHelper> store(connectToPilk(0));
    Owned<IConstWorkUnit> workunit(store->attachWorkunit(wuid));
    if (!workunit)
        return {};
    Owned<IQueryFactory> query(createAgentQueryFactoryFromWu(workunit.get(), header.channel));
    if (query)
        cacheOnDemandQuery(header.queryHash, header.channel, query.get());
    return query;
}

/// Queries that servers have asked for in vain. A request that is repeated, or offered to one agent after another,
/// continues the same wait. Otherwise it would never end.
class MissingQueries
{
public:
    /// Returns for how many ms another request may wait for the query.
    unsigned patienceFor(hash64_t query)
    {
        const unsigned now = msTick();
        LockScope block(lock);
        std::erase_if(askedSince, [now](const auto &asked) { return now - asked.second > forgetMs; });
        const unsigned waited = now - askedSince.try_emplace(query, now).first->second;
        return patienceMs - std::min(waited, patienceMs);
    }

private:
    static constexpr unsigned patienceMs = 4000, forgetMs = 60000;

    Mutex lock;
    std::unordered_map<hash64_t, unsigned> askedSince GUARDED_BY(lock); // msTick
};

/// Nodes load new queries and data at different times, so a server may ask for a query that this node is about to load.
/// Other requests continue meanwhile. Returns null if the query does not come, or the request was ended.
Owned<IQueryFactory> CQuirnWorker::waitForQuery(const QuirnPacketHeader &header)
{
    constexpr unsigned stepMs = 10, mostWaiting = 200;
    static std::atomic<unsigned> waiting{0};
    static MissingQueries missing;
    if (header.staysInProcess()) // the agents have the same queries as this server
        return {};
    ++waiting;
    const AtEnd end([] { --waiting; });
    if (waiting > mostWaiting) {
        abortLaunch = true; // the server asks again
        return {};
    }
    logctx.beginWait(); // lends the worker's place to others
    const AtEnd endWait([this] { logctx.endWait(); });
    const unsigned patienceMs = missing.patienceFor(header.queryHash);
    const ElapsedTimer timer;
    while (!abortLaunch && !stopped && !shuttingDown && timer.elapsedMs() < patienceMs) {
        sleepMs(stepMs);
        if (Owned<IQueryFactory> query{getQueryFactory(header.queryHash, header.channel)})
            return query;
    }
    return {};
}

Owned<IQueryFactory> CQuirnWorker::findQuery(const QuirnPacketHeader &header)
{
    checkLayout(header);
    Owned<IQueryFactory> query(getQueryFactory(header.queryHash, header.channel));
    if (!query)
        query = loadFromWorkunit(header, logctx.queryWuid());
    if (!query)
        query = waitForQuery(header);
    if (!query && !abortLaunch)
        throwErrorf(MSGAUD_operator, errorUnknownQuery, "Quirn agent received request for unregistered query: %s",
                    header.toString().text());
    return query;
}

/// The values that all runs of a query share come with requests of the run that computes them.
static bool hasSharedValues(const IQuirnQueryPacket &request)
{
    const PacketSection sent = splitContext(request).values;
    MemoryBuffer values;
    values.wrap(sent.length, sent.data);
    return sent.data && Owned<IPropertyTree>(deserializePTree(values));
}

/// While this node computes the values that all runs of the query share, as after its start, another agent may answer
/// at once. So this one does not begin yet, because that would end the request there.
void CQuirnWorker::waitForValues(const IQueryFactory &query)
{
    constexpr unsigned stepMs = 5, patienceMs = 1000;
    const QuirnPacketHeader &header = packet->queryHeader();
    const bool isAlone = header.staysInProcess() || getNumAgents(header.channel) < 2;
    if (isAlone || query.findMissingValues().reason.empty() || hasSharedValues(*packet))
        return;
    logctx.beginWait();
    const AtEnd endWait([this] { logctx.endWait(); });
    for (const ElapsedTimer timer; !abortLaunch && timer.elapsedMs() < patienceMs; sleepMs(stepMs))
        if (query.findMissingValues().reason.empty())
            return;
}

/// The server asks again as long as it has heard nothing, but not after it was told that the request is being served.
bool CQuirnWorker::mayReplyGetLost(const ISerializedQuirnQueryPacket &request)
{
    {
        LockScope block(actCrit);
        if (retries)
            return false;
    }
    // a quarter of the time until the server is told
    const uint64_t limitNs = uint64_t(packetAcknowledgeTimeout) * 1000000 / 20;
    return nsTick() - request.queryEnqueuedTimeStamp() + request.queryIBYTIDelayTime() < limitNs;
}

/// Returns whether the request is left to an agent that comes first and has not failed.
static bool isAnyAheadOf(unsigned mySubChannel, const QuirnPacketHeader &header)
{
    for (unsigned agent = 0; agent < mySubChannel; ++agent)
        if (!header.hasFailed(agent))
            return true;
    return false;
}

void CQuirnWorker::doActivity(const ISerializedQuirnQueryPacket &request)
{
    const QuirnPacketHeader &header = packet->queryHeader();
    const unsigned mySubChannel = header.findMySubChannel();
    if (logctx.queryDebuggerActive() && isAnyAheadOf(mySubChannel, header)) // only one agent is debugged
        abortLaunch = true;
    if (abortLaunch)
        return dropBeforeStart();
    RunScope run(this);
    reader = run.outer;
    // These have to outlive the activity.
    Owned<IQueryFactory> query;
    Owned<IAgentActivityFactory> factory;
    try {
        const uint64_t began = cycleCount();
        query = findQuery(header);
        if (query)
            waitForValues(*query);
        if (abortLaunch)
            return dropBeforeStart();
        factory.take(query->getAgentActivityFactory(header.activityId & ~QUIRN_PRIORITY_MASK));
        REQUIRE(factory);
        runActivity(request, *factory, mySubChannel, began);
    } catch (...) {
        Owned<IException> e(takeCaught(errorNoReply, "Unknown exception"));
        const bool isUser = dynamic_cast<IUserException *>(e.get());
        // An activity that gave up by itself expects the server to ask again, which never happens within the process.
        const bool isAborted = e->errorCode() == errorServerAborted && (logctx.isAborted() || !header.staysInProcess());
        if (!hasReaderEnded && (isUser || !isAborted))
            throwRemoteException(e.detach(), isUser);
    }
    workerThreadBusy = false;
    releaseActivity();
}

void CQuirnWorker::runActivity(const ISerializedQuirnQueryPacket &request, const IAgentActivityFactory &factory,
                               unsigned mySubChannel, uint64_t began)
{
    const QuirnPacketHeader &header = packet->queryHeader();
    if (!publishActivity(factory.createActivity(logctx, packet.get())))
        return dropBeforeStart();
    if (!logctx.queryDebuggerActive())
        QOQ->sendIbyti(header, logctx, mySubChannel);
    Owned<IMessagePacker> reply(activity->process());
    logctx.noteStatistic(StTimeAgentProcess, cyclesToNs(cycleCount() - began));
    traceHeader(logctx, "done processing", header);
    if (!reply || disowned)
        return;
    if (doTrace(traceQuirnPackets))
        logctx.CTXLOG("Activity completed successfully");
    workerThreadBusy = false;
    releaseActivity(); // this adds its statistics to the logger's
    IUdpSocket *socket = queryAgentSocket();
    if (socket && request.queryReplyPort() && mayReplyGetLost(request))
        reply->answerAt(*socket, request.queryReplyPort());
    logctx.flush(*reply);
    hasReplied = true;
}

/// Returns false if the request was ended meanwhile.
bool CQuirnWorker::publishActivity(IQuirnAgentActivity *taken)
{
    LockScope block(actCrit);
    activity.take(taken);
    return !abortLaunch;
}

void CQuirnWorker::releaseActivity()
{
    Owned<IQuirnAgentActivity> ended;
    LockScope block(actCrit);
    std::swap(ended, activity);
}

void CQuirnWorker::dropBeforeStart()
{
    workerThreadBusy = false;
    traceHeader(logctx, "Stop before processing - activity aborted", packet->queryHeader());
}

/// Checks now and then whether the request is still wanted. The server's abort may have come while the request was
/// being passed from one thread to another, or may have got lost.
bool CQuirnWorker::isForNobody()
{
    constexpr unsigned lookEveryMs = 100;
    const unsigned now = msTick();
    if (reader || now - lastLook < lookEveryMs)
        return false;
    lastLook = now;
    return QOQ->isServerLost(packet->queryHeader());
}

void CQuirnWorker::checkAbort()
{
    if (logctx.isAborted() || isEndDue || isForNobody())
        throwError(errorServerAborted, "Quirn server requested abort for running activity");
    if (!reader)
        return;
    try {
        reader->checkAbort();
    } catch (...) {
        hasReaderEnded = true;
        throw;
    }
}

// ---- Seen from other threads ---------------------------------------------------------------------------------------

CQuirnWorker::Abort CQuirnWorker::abort(const QuirnPacketHeader &header, const AbortTest &mayAbort)
{
    LockScope block(actCrit);
    if (!packetHeader.matchPacket(header))
        return Abort::notServed;
    if (!mayAbort(packetHeader, bool(activity)))
        return Abort::refused;
    if (!activity) {
        abortLaunch = true;
        return workerThreadBusy ? Abort::beforeStart : Abort::ended;
    }
    activity->abort();
    return Abort::running;
}

bool CQuirnWorker::noteRepeated(const QuirnPacketHeader &header, bool byServer, bool &isStuck)
{
    LockScope block(actCrit);
    if (!packetHeader.matchPacket(header))
        return false;
    const unsigned now = msTick();
    if (byServer && !retries++)
        firstRetry = now;
    else
        isStuck = retries && now - firstRetry >= getSilenceLimit(header.activityId);
    packetHeader.noteFailures(header);
    return true;
}

// ---- Errors --------------------------------------------------------------------------------------------------------

void CQuirnWorker::throwRemoteException(IException *taken, bool isUser)
{
    Owned<IException> e(taken);
    if (disowned)
        return;
    try {
        const unsigned mySubChannel = packet->queryHeader().findMySubChannel();
        // An agent that only lacks the query may have it when the server asks again, which happens when the other
        // agents have failed, too. The query of a workunit does not arrive by itself.
        const bool mayCome = e->errorCode() == errorUnknownQuery && !*logctx.queryWuid();
        const bool isOffered = !isUser && offerToOthers(e.get(), mySubChannel);
        // When the node ends, failures say nothing about the request. If nobody is left, the server asks again.
        if ((isOffered && mayCome) || (isEndDue && !packet->queryHeader().staysInProcess()))
            return;
        sendException(e.get(), mySubChannel, isUser);
    } catch (...) {
        logCaught("Exception during throwRemoteException");
        endReader(packet->queryHeader());
    }
}

/// Returns false for an error that all requests for a query have, until this node gets what it lacks, or its copy of a
/// file is restored. It is logged only once.
static bool isNews(const IException &e, const QuirnPacketHeader &header)
{
    const bool lastsLong = e.errorCode() == errorSuspended || e.errorCode() == errorUnknownQuery ||
                           dynamic_cast<const IPassingFailure *>(&e);
    if (!lastsLong)
        return true;
    return isDueAgain((std::to_string(e.errorCode()) + " " + std::to_string(header.queryHash)).c_str());
}

/// Offers the request to the other agents after this one has failed. They dropped it when it was started here, so it is
/// sent to them again, while this agent ignores it. Returns false if there are no other agents.
bool CQuirnWorker::offerToOthers(IException *e, unsigned mySubChannel)
{
    QuirnPacketHeader &header = packet->queryHeader();
    if (isNews(*e, header))
        logctx.logOperatorException(e, nullptr, 0, "Exception in agent for packet %s", header.toString().text());
    if (header.staysInProcess()) // the packet is the server's own
        return false;
    {
        LockScope block(actCrit);
        header.noteFailures(packetHeader); // what the server reported meanwhile
    }
    header.setException(mySubChannel);
    if (header.allChannelsFailed())
        return false;
    if (header.subChannels[1].isNull()) // the server asks the others
        return true;
    if (doTrace(traceQuirnPackets))
        logctx.CTXLOG("resending packet from agent in case others want to try it");
    QOQ->sendPacket(packet.get(), logctx);
    return true;
}

void CQuirnWorker::sendException(IException *e, unsigned mySubChannel, bool isUser)
{
    if (activity && doTrace(traceQuirnPackets)) {
        StringBuffer text;
        logctx.CTXLOG("throwRemoteException, activity %s, isUser=%d", activity->toString(text).text(), isUser);
    }
    // The server only gets the code, so it has to show whether the failure may pass.
    const int code = isUser || !mayPass(*e) || isPassingCode(e->errorCode()) ? e->errorCode() : errorNoReply;
    StringBuffer message, text("<Exception>");
    encodeXML(e->errorMessage(message).text(), text.appendFormat("<Code>%d</Code><Message>", code));
    text.append("</Message></Exception>");

    QuirnPacketHeader header(packet->queryHeader(), QUIRN_EXCEPTION, mySubChannel);
    if (isUser)
        header.retries = QUERY_ABORTED; // no agent could do better
    Owned<IMessagePacker> reply(QOQ->createOutputStream(header, true, logctx));
    const unsigned length = text.length() + 1;
    void *row = reply->getBuffer(length, true);
    memcpy(row, text.text(), length);
    reply->putBuffer(row, length, true);
    reply->flush();
    hasReplied = true;
}
