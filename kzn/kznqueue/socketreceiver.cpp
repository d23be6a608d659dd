#include "kzn/kznqueue/socketreceiver.h"

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/worker.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/messagepacker.h"

enum ReceiverState // of timeTracker
{
    stateOther,
    stateWaiting,
    stateAllocating,
    stateProcessing,
    statePushing,
    stateCheckingRunning
};

static constexpr size_t numRecent = 1 << 14;

/// Returns after how many ms to acknowledge a request. Most requests are answered by then.
static unsigned acknowledgeAfter() { return std::max(packetAcknowledgeTimeout / 5, 1u); }

/// Returns how long to leave a request to the agents ahead, in ms.
static unsigned delayFor(const QuirnPacketHeader &header, unsigned mySubChannel)
{
    unsigned delay = 0;
    for (unsigned ahead = 0; ahead < mySubChannel; ++ahead)
        if (!header.hasFailed(ahead))
            delay += getIbytiDelay(header.subChannels[ahead]);
    return delay;
}

/// A node that is late with a new version, or cannot load it, leaves its requests to the others: it neither answers for
/// them nor ends them there.
static bool hasQuery(const QuirnPacketHeader &header)
{
    return bool(Owned<IQueryFactory>(getQueryFactory(header.queryHash, header.channel)));
}

/// No other agent can take over from one that is alone on its channel. Each agent that is asked loads a workunit's
/// query, which may take longer than a server waits for a sign.
static bool mayAcknowledge(const QuirnPacketHeader &header, const ISerializedQuirnQueryPacket &request)
{
    constexpr byte ofWorkunit = LOGGING_FLAGSPRESENT | LOGGING_WUID;
    const byte *trace = request.queryTraceInfo();
    return getNumAgents(header.channel) < 2 || (trace && (*trace & ofWorkunit) == ofWorkunit) || hasQuery(header);
}

/// As after its start. Other agents may answer at once.
static bool lacksValues(const QuirnPacketHeader &header)
{
    const Owned<IQueryFactory> query(getQueryFactory(header.queryHash, header.channel));
    return getNumAgents(header.channel) > 1 && query && !query->findMissingValues().reason.empty();
}

/// A thread that waits for packets.
class QuirnSocketQueueManager::Reader final : public Thread
{
public:
    explicit Reader(QuirnSocketQueueManager &manager) : Thread("QuirnRequests"), manager(manager) {}

    int run() override
    {
        manager.go([&] {
            SocketEndpoint from;
            if (const unsigned length = manager.read(buffer.get(), from))
                manager.process(buffer.get(), length, from, *this);
            if (request) {
                worker->serve(*request);
                request.clear();
                manager.reading++;
                queue->leavePlace();
            }
            return !manager.dismiss(*this);
        });
        return 0;
    }

    const Owned<CQuirnWorker> worker{new CQuirnWorker};
    // The request that it is to serve, and the queue in which it takes a worker's place.
    Owned<ISerializedQuirnQueryPacket> request;
    QuirnQueue *queue = nullptr;

private:
    QuirnSocketQueueManager &manager;
    const std::unique_ptr<byte[]> buffer{new byte[maxAgentPacketSize]};
};

QuirnSocketQueueManager::QuirnSocketQueueManager(unsigned numWorkers, const MemoryBuffer *key)
    : QuirnReceiverBase(numWorkers), key(key), mostReaders(numWorkers + 1), recent(numRecent), gate(key),
      timeTracker("WorkerUdpReader", {"other", "waiting", "allocating", "processing", "pushing", "checking running"}),
      clockThread("QuirnSocketQueueManager", this)
{
}

QuirnSocketQueueManager::~QuirnSocketQueueManager() = default;

void QuirnSocketQueueManager::start()
{
    QuirnReceiverBase::start();
    running = true;
    if (traceLevel)
        DBGLOG("QuirnSocketQueueManager::run() starting: doIbytiDelay=%s minIbytiDelay=%u initIbytiDelay=%u",
               doIbytiDelay ? "YES" : "NO", minIbytiDelay, initIbytiDelay);
    clockThread.start();
    LockScope block(crit);
    while (readers.size() < fewestReaders)
        startReader();
}

void QuirnSocketQueueManager::stop()
{
    if (running.exchange(false)) {
        if (IUdpSocket *socket = queryAgentSocket())
            socket->shutdown();
        LockScope block(crit);
        clock.notify_one();
    }
    QuirnReceiverBase::stop();
}

void QuirnSocketQueueManager::join()
{
    clockThread.join();
    std::vector<Owned<Reader>> all;
    {
        LockScope block(crit);
        std::swap(all, readers);
        all.push_back(std::move(dismissed));
    }
    for (const Owned<Reader> &each : all)
        if (each)
            each->join();
    QuirnReceiverBase::join();
}

// ---- The threads ---------------------------------------------------------------------------------------------------

template <class F> void QuirnSocketQueueManager::go(F step)
{
    while (running) {
        try {
            if (!step())
                return;
        } catch (IException *e) {
            const bool isHeapFull = dynamic_cast<quirnmem::IHeapFullException *>(e);
            logCaught("Exception reading or processing quirn packet");
            if (isHeapFull)
                sleepMs(1000);
        } catch (...) {
            logCaught("Exception reading or processing quirn packet");
        }
    }
}

void QuirnSocketQueueManager::threadmain()
{
    setLinuxThreadPriority(3);
    go([&] {
        tick();
        return true;
    });
}

/// Runs often while packets come. Waking this thread for each packet would cost more.
void QuirnSocketQueueManager::tick()
{
    constexpr unsigned tickMs = 20, mostQuietTicks = 50;
    LockScope block(crit);
    adjustReaders();
    gate.noteReplies();
    releaseDelayed();
    acknowledgeDue();
    longRequests.forgetOld();
    const bool isQuiet = quietTicks++ >= mostQuietTicks;
    const unsigned wait = isQuiet ? msToNext() : std::min(msToNext(), tickMs);
    nextTick = msTick() + wait;
    if (running && wait)
        clock.wait(crit, wait);
}

void QuirnSocketQueueManager::startReader()
{
    Owned<Reader> added(new Reader(*this));
    readers.reserve(readers.size() + 1);
    added->start();
    readers.push_back(std::move(added));
    reading++;
}

/// Returns false if there cannot be more readers.
bool QuirnSocketQueueManager::addReader()
{
    if (!running || readers.size() >= mostReaders)
        return false;
    try {
        startReader();
    } catch (...) {
        dropCaught();
        return false;
    }
    return true;
}

/// Adds a reader if packets have to wait, and later lets one go again.
///
/// The system gives each thread the same share of the processors. So packets wait if few threads read them while many
/// others are busy, and all readers may then wait for one that has used up its share.
void QuirnSocketQueueManager::adjustReaders()
{
    constexpr size32_t mostWaiting = 3000; // bytes; some three requests
    constexpr unsigned calmMs = 1000;
    const IUdpSocket *socket = queryAgentSocket();
    const bool isCalm = !socket || socket->queryWaiting() <= mostWaiting;
    const unsigned now = msTick();
    if (isCalm && now - lastAdjusted < calmMs)
        return;
    lastAdjusted = now;
    isOneTooMany = isCalm && readers.size() > fewestReaders;
    if (!isCalm)
        addReader();
}

/// Returns true if the thread of this reader has to end.
bool QuirnSocketQueueManager::dismiss(const Reader &ending)
{
    if (!isOneTooMany)
        return false;
    LockScope block(crit);
    if (reading < 2 || !isOneTooMany.exchange(false))
        return false;
    const auto place = std::find_if(readers.begin(), readers.end(), [&](auto &each) { return each.get() == &ending; });
    if (place == readers.end()) // all readers end
        return true;
    dismissed = std::move(*place);
    readers.erase(place);
    reading--;
    return true;
}

/// Returns the length, or 0 if no packet can be read at present.
unsigned QuirnSocketQueueManager::read(byte *buffer, SocketEndpoint &from)
{
    IUdpSocket *socket = queryAgentSocket();
    try {
        if (!socket)
            throw makeSocketError(SocketNotOpened, "The agents' socket is not open");
        return socket->read(sizeof(QuirnPacketHeader), maxAgentPacketSize, buffer, WAIT_FOREVER, &from);
    } catch (ISocketException *e) {
        Owned<IException> failure(e);
        if (!running)
            return 0;
        logException(e, "Exception reading or processing quirn packet");
        sleepMs(100);
        LockScope block(crit);
        if (running && queryAgentSocket() == socket) // otherwise another thread was first
            reopenAgentSocket();
        return 0;
    }
}

void QuirnSocketQueueManager::process(const byte *received, unsigned length, const SocketEndpoint &from, Reader &by)
{
    MemoryBuffer packet;
    LockScope block(crit);
    reader = &by;
    timeTracker.enter(stateProcessing);
    if (gate.open(received, length, from, packet)) {
        traceHeader(logctx, "Read quirn packet:", *reinterpret_cast<const QuirnPacketHeader *>(packet.toByteArray()));
        tryProcess(packet, from);
    }
    timeTracker.enter(stateWaiting);
    quietTicks = 0;
    const unsigned due = msTick() + msToNext();
    if (int(nextTick - due) > 0) {
        nextTick = due;
        clock.notify_one();
    }
}

void QuirnSocketQueueManager::serve(Owned<ISerializedQuirnQueryPacket> request, QuirnQueue &queue)
{
    if (!takeOver(*request, queue))
        return queue.enqueue(request.detach(), 0);
    request->noteQueued(0);
    reader->worker->workFor(queue);
    reader->worker->begin(request->queryHeader());
    reader->queue = &queue;
    reader->request = std::move(request);
}

/// Returns true if the reader that received the request has to serve it.
bool QuirnSocketQueueManager::takeOver(ISerializedQuirnQueryPacket &request, QuirnQueue &queue)
{
    const bool isInBackground = (request.queryHeader().activityId & QUIRN_PRIORITY_MASK) == QUIRN_BG_PRIORITY;
    if (isInBackground || (reading < 2 && !addReader()) || !queue.takePlace())
        return false;
    reading--;
    return true;
}

void QuirnSocketQueueManager::forEachWorker(QuirnQueue &queue, const std::function<bool(CQuirnWorker &)> &visit)
{
    for (const Owned<Reader> &each : readers)
        if (!visit(*each->worker))
            return;
    queue.forEachWorker(visit);
}

unsigned QuirnSocketQueueManager::msToNext() const
{
    constexpr unsigned longestWait = 5000;
    const unsigned now = msTick(), wait = delayed.msToNext(now, longestWait);
    return unacknowledged.empty() ? wait : std::min(wait, unsigned(std::max(int(unacknowledged.front().due - now), 0)));
}

void QuirnSocketQueueManager::releaseDelayed()
{
    delayed.forEachDue(msTick(), [this](Owned<ISerializedQuirnQueryPacket> packet) {
        const QuirnPacketHeader &header = packet->queryHeader();
        traceHeader(logctx, "No IBYTI received in time for delayed packet - enqueuing", header);
        for (unsigned ahead = 0; ahead < header.findMySubChannel(); ++ahead)
            if (!header.hasFailed(ahead))
                noteNodeSick(header.subChannels[ahead]);
        const uint64_t waited = nsTick() - packet->queryEnqueuedTimeStamp();
        queryQueue(header).enqueue(packet.detach(), waited);
    });
}

// ---- Requests ------------------------------------------------------------------------------------------------------

void QuirnSocketQueueManager::tryProcess(MemoryBuffer &message, const SocketEndpoint &from)
{
    const QuirnPacketHeader header = *reinterpret_cast<const QuirnPacketHeader *>(message.toByteArray());
    try {
        processMessage(message, from);
    } catch (IException *e) {
        if (dynamic_cast<quirnmem::IHeapFullException *>(e))
            throw;
        Owned<IException> failure(e);
        StringBuffer why("that could not be processed: ");
        gate.refuse(e->errorMessage(why).text(), header);
    }
}

void QuirnSocketQueueManager::processMessage(MemoryBuffer &message, const SocketEndpoint &from)
{
    const auto *received = reinterpret_cast<const QuirnPacketHeader *>(message.toByteArray());
    if (LongRequests::isPiece(*received, message.length()) && !longRequests.complete(message))
        return;
    auto &header = *reinterpret_cast<const QuirnPacketHeader *>(message.toByteArray());
    QuirnQueue &queue = queryQueue(header);
    if ((header.activityId & ~QUIRN_PRIORITY_MASK) == QUIRN_IBYTI)
        header.retries == QUERY_ABORTED ? doAbort(header, queue) : doIbyti(header, queue);
    else if (!header.channel)
        processForAllChannels(message, queue);
    else if (header.isCallback())
        processCallback(message);
    else
        processRequest(message, from, queue);
}

void QuirnSocketQueueManager::processForAllChannels(MemoryBuffer &message, QuirnQueue &queue)
{
    Owned<const ITopologyServer> nodes(getTopology());
    const std::vector<unsigned> &mine = nodes->queryChannels();
    Owned<ISerializedQuirnQueryPacket> packet(createSerializedQuirnPacket(message));
    if (mine.empty())
        return DBGLOG("Dropped a packet for all channels, because this node serves none: %s",
                      packet->queryHeader().toString().text());
    for (size_t i = 1; i < mine.size(); ++i)
        queue.enqueue(packet->cloneSerializedPacket(mine[i]), 0);
    packet->queryHeader().retries |= QUIRN_BROADCAST;
    packet->queryHeader().channel = uint16_t(mine.front());
    queue.enqueue(packet.detach(), 0);
}

void QuirnSocketQueueManager::processCallback(MemoryBuffer &message)
{
    Owned<IQuirnQueryPacket> answer(deserializeCallbackPacket(message));
    traceHeader(logctx, "QUIRN_CALLBACK", answer->queryHeader());
    doFileCallback(*answer);
}

void QuirnSocketQueueManager::processRequest(MemoryBuffer &message, const SocketEndpoint &from, QuirnQueue &queue)
{
    if (isEndDue) // others serve it, as if this node had ended already: its last query may still take long
        return;
    Owned<ISerializedQuirnQueryPacket> packet(createSerializedQuirnPacket(message));
    const QuirnPacketHeader &header = packet->queryHeader();
    if (wasTaken(header, queue))
        return traceHeader(logctx, "doIBYTI packet was too early :", header);
    const unsigned mySubChannel = header.findMySubChannel();
    if (header.hasFailed(mySubChannel))
        return;
    const unsigned retries = header.thisChannelRetries(mySubChannel);

    constexpr unsigned dontAcknowledgeRetries = 0x800; // a bit of testAgentFailure
    const bool isFromServer = from.address == header.serverId.getIpAddress();
    if (acknowledgeAllRequests ? !header.isSpecial() : retries && !(testAgentFailure & dontAcknowledgeRetries)) {
        if (retries) // the server has waited long enough
            tell(mayAcknowledge(header, *packet) ? QUIRN_ALIVE : QUIRN_LACKING, header, mySubChannel);
        else if (isFromServer) // the server asks on its own about a request that another agent has passed on
            unacknowledged.push_back({Linked(packet.get()), header, mySubChannel, msTick() + acknowledgeAfter()});
    }
    if (header.isSpecial())
        return queue.enqueue(packet.detach(), 0);
    if (from.port != kznMulticastPort && isFromServer)
        packet->noteReplyPort(from.port);
    if (isHeldHere(header, mySubChannel, queue))
        return;

    if (retries && doTrace(traceQuirnPackets, traceMax))
        logctx.CTXLOG("Retry %d received on subchannel %u for %s", retries + 1, mySubChannel, header.toString().text());
    timeTracker.enter(statePushing);
    if (const unsigned delay = delayFor(header, mySubChannel))
        delayed.queryQueue(header.channel, mySubChannel).append(packet.detach(), msTick() + delay);
    else
        serve(std::move(packet), queue);
}

/// Returns whether another agent has started the request before it came here.
bool QuirnSocketQueueManager::wasTaken(const QuirnPacketHeader &header, const QuirnQueue &queue) const
{
    const IBYTIbuffer *notices = queue.queryIBYTIbuffer();
    const QuirnPacketHeader *notice = notices ? notices->find(header) : nullptr;
    return notice && !header.hasFailed(senderOf(*notice));
}

void QuirnSocketQueueManager::tell(unsigned what, const QuirnPacketHeader &request, unsigned mySubChannel)
{
    const QuirnPacketHeader header(request, what, mySubChannel);
    traceHeader(logctx, "Telling the server:", header);
    Owned<IMessagePacker> reply(createOutputStream(header, true, logctx));
    reply->flush();
}

bool QuirnSocketQueueManager::isHeldBack(const QuirnPacketHeader &header, unsigned mySubChannel)
{
    return mySubChannel && delayed.queryQueue(header.channel, mySubChannel).find(header);
}

void QuirnSocketQueueManager::acknowledgeDue()
{
    for (;;) {
        while (!unacknowledged.empty() && !unacknowledged.front().request->IsShared()) // it is over
            unacknowledged.pop_front();
        if (unacknowledged.empty() || int(unacknowledged.front().due - msTick()) > 0)
            return;
        const Unacknowledged next = std::move(unacknowledged.front());
        unacknowledged.pop_front();
        // It does not acknowledge a request that it may still leave to another agent, whose reply may get lost.
        if (isHeldBack(next.header, next.mySubChannel) || !mayAcknowledge(next.header, *next.request) ||
            lacksValues(next.header))
            unacknowledged.push_back({next.request, next.header, next.mySubChannel, msTick() + acknowledgeAfter()});
        else
            tell(QUIRN_ALIVE, next.header, next.mySubChannel);
    }
}

/// A request that came again is not run again. It may show that agents have failed meanwhile.
bool QuirnSocketQueueManager::isHeldHere(const QuirnPacketHeader &header, unsigned mySubChannel, QuirnQueue &queue)
{
    if (mySubChannel) {
        DelayedPacketQueue &waiting = delayed.queryQueue(header.channel, mySubChannel);
        if (ISerializedQuirnQueryPacket *same = waiting.find(header)) {
            same->noteRepeated(header);
            waiting.hasten(header, msTick() + delayFor(same->queryHeader(), mySubChannel));
            return true;
        }
    }
    // Most requests are new. The hash shows that at once, without a search through all requests that are held. If a
    // request was sent again on purpose, other requests may have taken its place meanwhile.
    const uint64_t hash = header.identityHash();
    const bool wasSeen = std::exchange(recent[hash % numRecent], hash) == hash;
    if (!wasSeen && !header.triedAgents())
        return false;

    timeTracker.enter(stateCheckingRunning);
    const bool isRetry = header.thisChannelRetries(mySubChannel) != 0;
    if (isServed(header, isRetry, mySubChannel, queue))
        return true;
    if (!queue.noteRepeated(header))
        return false;
    if (traceLevel)
        logctx.CTXLOG("Ignored retry on subchannel %u for queued activity %s", mySubChannel, header.toString().text());
    return true;
}

/// Returns whether the request runs here, or its reply is on the way.
bool QuirnSocketQueueManager::isServed(const QuirnPacketHeader &header, bool isRetry, unsigned mySubChannel,
                                       QuirnQueue &queue)
{
    bool isRunning = false;
    bool isStuck = false;
    forEachWorker(queue, [&](CQuirnWorker &worker) {
        isRunning = worker.noteRepeated(header, isRetry, isStuck);
        return !isRunning;
    });
    if (!isRunning && !(checkCompleted && replyPending(header)))
        return false;
    // In that case, the other agents get the notice again, too.
    if (isRetry && !isStuck && hasQuery(header))
        sendIbyti(header, logctx, mySubChannel);
    if (doTrace(traceQuirnPackets, traceMax))
        logctx.CTXLOG("Ignored retry on subchannel %u for %s activity %s", mySubChannel,
                      isRunning ? "running" : "completed", header.toString().text());
    return true;
}

// ---- Notices and aborts --------------------------------------------------------------------------------------------

static bool isAborted(CQuirnWorker::Abort result)
{
    return result == CQuirnWorker::Abort::beforeStart || result == CQuirnWorker::Abort::running;
}

CQuirnWorker::Abort QuirnSocketQueueManager::abortRunning(const QuirnPacketHeader &header, QuirnQueue &queue,
                                                          const CQuirnWorker::AbortTest &mayAbort)
{
    auto result = CQuirnWorker::Abort::notServed;
    forEachWorker(queue, [&](CQuirnWorker &worker) {
        result = worker.abort(header, mayAbort);
        return result == CQuirnWorker::Abort::notServed;
    });
    return result;
}

bool QuirnSocketQueueManager::removeDelayed(const QuirnPacketHeader &header, unsigned mySubChannel,
                                            const QuirnQueue::HeaderTest &mayGo)
{
    if (!mySubChannel)
        return false;
    DelayedPacketQueue &waiting = delayed.queryQueue(header.channel, mySubChannel);
    const ISerializedQuirnQueryPacket *found = waiting.find(header);
    if (!found || !mayGo(found->queryHeader()))
        return false;
    traceHeader(logctx, "IBYTI removing delayed packet", header);
    (void)waiting.take(header);
    return true;
}

void QuirnSocketQueueManager::doIbyti(const QuirnPacketHeader &header, QuirnQueue &queue)
{
    const unsigned mySubChannel = header.findMySubChannel(), sender = senderOf(header);
    if (sender == mySubChannel)
        return traceHeader(logctx, "doIBYTI packet was from self", header);
    noteNodeHealthy(header.subChannels[sender]);

    // If the sender has failed since, its notice is older than that and does not count.
    auto counts = [=](const QuirnPacketHeader &held) { return !held.hasFailed(sender); };
    if (removeDelayed(header, mySubChannel, counts) || queue.remove(header, counts))
        return traceHeader(logctx, "Removed activity from Q :", header);
    // If two agents run the request, the one ahead continues.
    auto mayAbort = [=](const QuirnPacketHeader &served, bool runs) {
        return counts(served) && (!runs || mySubChannel > sender);
    };
    if (isAborted(abortRunning(header, queue, mayAbort)))
        return traceHeader(logctx, "Aborted running activity :", header);
    traceHeader(logctx, "doIBYTI packet was too late (or too early, or too low priority) :", header);
    if (IBYTIbuffer *notices = queue.queryIBYTIbuffer())
        notices->add(header, IBYTIbufferLifetime);
}

/// Aborts a request that the server does not want any more.
void QuirnSocketQueueManager::doAbort(const QuirnPacketHeader &header, QuirnQueue &queue)
{
    auto always = [](const QuirnPacketHeader &) { return true; };
    if (!removeDelayed(header, header.findMySubChannel(), always) && !queue.remove(header) &&
        abortRunning(header, queue, [](const QuirnPacketHeader &, bool) { return true; }) !=
            CQuirnWorker::Abort::ended) {
        traceHeader(logctx, "discarding data for aborted query", header);
        abortCompleted(header);
    }
    traceHeader(logctx, "Abort activity", header);
}
