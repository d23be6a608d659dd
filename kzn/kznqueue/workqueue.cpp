#include "kzn/kznqueue/workqueue.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/worker.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/traceflags.h"

// ---- Waiting requests ----------------------------------------------------------------------------------------------

void WaitingRequests::append(Linked<ISerializedQuirnQueryPacket> request)
{
    Requests added; // without memory nothing has changed
    added.push_back(std::move(request));
    places.emplace(&added.front()->queryHeader(), added.begin());
    requests.splice(requests.end(), added);
}

Owned<ISerializedQuirnQueryPacket> WaitingRequests::remove(Places::iterator place)
{
    Owned<ISerializedQuirnQueryPacket> request(std::move(*place->second));
    requests.erase(place->second);
    places.erase(place);
    return request;
}

Owned<ISerializedQuirnQueryPacket> WaitingRequests::takeFirst()
{
    if (requests.empty())
        return {};
    auto [place, end] = places.equal_range(&requests.front()->queryHeader());
    while (place->second != requests.begin())
        ++place;
    return remove(place);
}

Owned<ISerializedQuirnQueryPacket> WaitingRequests::take(const QuirnPacketHeader &header)
{
    auto place = places.find(&header);
    return place == places.end() ? Owned<ISerializedQuirnQueryPacket>() : remove(place);
}

ISerializedQuirnQueryPacket *WaitingRequests::find(const QuirnPacketHeader &header) const
{
    auto place = places.find(&header);
    return place == places.end() ? nullptr : place->second->get();
}

// ---- Early notices -------------------------------------------------------------------------------------------------

void IBYTIbuffer::add(const QuirnPacketHeader &notice, unsigned lifetimeMs)
{
    orphans[tail] = {notice, msTick() + lifetimeMs, true};
    tail = (tail + 1) % orphans.size();
}

const QuirnPacketHeader *IBYTIbuffer::find(const QuirnPacketHeader &request) const
{
    const unsigned now = msTick();
    for (const Orphan &orphan : orphans)
        if (orphan.used && int(orphan.expires - now) >= 0 && orphan.notice.matchPacket(request))
            return &orphan.notice;
    return nullptr;
}

// ---- The queue -----------------------------------------------------------------------------------------------------

static StringAttr poolName(const char *queue)
{
    StringBuffer name("QuirnWorkers");
    if (*queue)
        name.appendFormat(" (%s)", queue);
    return StringAttr(name.text());
}

QuirnQueue::QuirnQueue(unsigned numWorkers, const char *name)
    : numWorkers(numWorkers), earlyNotices(IBYTIbufferSize ? new IBYTIbuffer(IBYTIbufferSize) : nullptr),
      // The queue itself counts its threads
      workers(poolName(name).get(), this, {.maxThreads = UINT_MAX, .freeThreadWait = 1000})
{
    if (traceThreadStartDelay)
        workers.traceSlowStarts(60);
    if (!strcmp(name, "BG"))
        workers.setNice(adjustBGThreadNiceValue);
}

IPooledThread *QuirnQueue::createNew() { return new CQuirnWorker; }

bool QuirnQueue::reserveWorker()
{
    if (idle || stopping || !hasPlace())
        return false;
    started++;
    return true;
}

void QuirnQueue::startWorker()
{
    try {
        workers.start(this);
    } catch (...) {
        std::lock_guard<std::mutex> block(qcrit);
        started--;
        if (!started && !stopping) // else another worker comes to its requests
            throw;
    }
}

void QuirnQueue::append(std::unique_lock<std::mutex> &block, const Linked<ISerializedQuirnQueryPacket> &request,
                        uint64_t ibytiDelay)
{
    request->noteQueued(ibytiDelay);
    waiting.append(request);
    try {
        offerPlace(block);
    } catch (...) { // nobody would come to it
        if (!block.owns_lock())
            block.lock();
        if (waiting.take(request->queryHeader()))
            throw;
    }
}

/// An idle worker that was woken while no place was free sleeps again, so each place that becomes free is offered anew.
void QuirnQueue::offerPlace(std::unique_lock<std::mutex> &block)
{
    if (!waiting.size() || !hasPlace())
        return;
    const bool startOne = reserveWorker();
    block.unlock();
    if (startOne)
        startWorker();
    else
        available.notify_one();
}

void QuirnQueue::enqueue(ISerializedQuirnQueryPacket *taken, uint64_t ibytiDelay)
{
    Linked<ISerializedQuirnQueryPacket> request;
    request.take(taken);
    std::unique_lock<std::mutex> block(qcrit);
    append(block, request, ibytiDelay);
}

void QuirnQueue::enqueueUnique(ISerializedQuirnQueryPacket *taken, unsigned subChannel, uint64_t ibytiDelay)
{
    Linked<ISerializedQuirnQueryPacket> packet;
    packet.take(taken);
    std::unique_lock<std::mutex> block(qcrit);
    ISerializedQuirnQueryPacket *same = waiting.find(packet->queryHeader());
    const bool isNew = !same;
    if (isNew) {
        append(block, packet, ibytiDelay);
    } else {
        same->noteRepeated(packet->queryHeader());
        block.unlock();
    }
    const bool traced = isNew ? doTrace(traceIBYTI, traceMax) : traceLevel != 0;
    if (!traced)
        return;
    const StringBuffer text = packet->queryHeader().toString();
    if (isNew)
        DBGLOG("enqueued %s", text.text());
    else
        AgentContextLogger(packet.get())
            .CTXLOG("Ignored retry on subchannel %u for queued activity %s", subChannel, text.text());
}

Owned<ISerializedQuirnQueryPacket> QuirnQueue::remove(const QuirnPacketHeader &header, const HeaderTest &mayGo)
{
    std::lock_guard<std::mutex> block(qcrit);
    if (mayGo)
        if (auto *found = waiting.find(header); !found || !mayGo(found->queryHeader()))
            return {};
    return waiting.take(header);
}

bool QuirnQueue::noteRepeated(const QuirnPacketHeader &header)
{
    std::lock_guard<std::mutex> block(qcrit);
    ISerializedQuirnQueryPacket *same = waiting.find(header);
    if (same)
        same->noteRepeated(header);
    return same;
}

void QuirnQueue::forEachWorker(const std::function<bool(CQuirnWorker &)> &visit)
{
    workers.forEachRunning([&](IPooledThread &worker) { return visit(static_cast<CQuirnWorker &>(worker)); });
}

void QuirnQueue::start()
{
    for (;;) {
        {
            std::lock_guard<std::mutex> block(qcrit);
            if (started >= numWorkers)
                return;
            started++;
        }
        startWorker();
    }
}

void QuirnQueue::stop()
{
    {
        std::lock_guard<std::mutex> block(qcrit);
        stopping = true;
    }
    workers.stopAll();
    std::lock_guard<std::mutex> block(qcrit);
    available.notify_all();
}

void QuirnQueue::join() { workers.joinAll(); }

Owned<ISerializedQuirnQueryPacket> QuirnQueue::next(CQuirnWorker &taker, const std::atomic<bool> &stopped)
{
    std::unique_lock<std::mutex> block(qcrit);
    const bool surplus = started > numWorkers + lent; // a place that it had borrowed was returned
    if (!surplus && !stopped && !waiting.size()) {
        idle++;
        block.unlock();
        std::unique_lock<std::mutex> single(availCrit, std::defer_lock);
        if (limitWaitingWorkers)
            single.lock();
        block.lock();
        available.wait(block, [&] { return stopped || (waiting.size() && hasPlace()); });
        idle--;
    }
    if (surplus || stopped) {
        started--;
        offerPlace(block);
        return {};
    }
    Owned<ISerializedQuirnQueryPacket> request = waiting.takeFirst();
    taker.begin(request->queryHeader());
    offerPlace(block);
    return request;
}

bool QuirnQueue::takePlace()
{
    std::lock_guard<std::mutex> block(qcrit);
    if (waiting.size() || stopping || !hasPlace())
        return false;
    guests++;
    return true;
}

void QuirnQueue::leavePlace()
{
    constexpr unsigned pauseMs = 100;
    std::unique_lock<std::mutex> block(qcrit);
    guests--;
    for (;;) {
        try {
            return offerPlace(block);
        } catch (...) { // there is no worker, and nobody else may look after the requests that wait
            logCaught("Cannot start a worker");
        }
        sleepMs(pauseMs);
        if (!block.owns_lock())
            block.lock();
    }
}

void QuirnQueue::lendPlace()
{
    std::unique_lock<std::mutex> block(qcrit);
    lent++;
    try {
        offerPlace(block);
    } catch (...) { // the lender's own place is offered when it has ended
        logCaught("Cannot start a worker");
    }
}

void QuirnQueue::returnPlace()
{
    std::lock_guard<std::mutex> block(qcrit);
    lent--;
}
