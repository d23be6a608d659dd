/*
 * Keeps the requests that wait for a thread and decides how many threads may work on them at once.
 * An arriving request is stored under `qcrit`, where `offerPlace` also chooses who comes for it:
 * nobody, a sleeping worker or a new one. The caller carries out that choice with `call` after
 * releasing the lock. Workers loop through `next`, which hands out the oldest request and then
 * offers any place still free to the one behind it. Guests and lent places shift the limit that
 * `hasPlace` tests.
 */
#include "kzn/kznqueue/workqueue.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/worker.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/traceflags.h"

#include <climits>
#include <optional>

// ---- Waiting requests ----------------------------------------------------------------------------------------------

void WaitingRequests::append(Linked<ISerializedQuirnQueryPacket> request)
{
    Requests added; // if there is no memory, nothing has changed yet
    added.push_back(std::move(request));
    // The iterator into `added` stays valid after the splice, which moves the node itself and
    // cannot fail.
    places.emplace(&added.front()->queryHeader(), added.begin());
    requests.splice(requests.end(), added);
}

Owned<ISerializedQuirnQueryPacket> WaitingRequests::remove(Places::iterator place)
{
    // Keeps the request alive until its entry in `places` is gone, because the key there points
    // into the request.
    Owned<ISerializedQuirnQueryPacket> request(std::move(*place->second));
    requests.erase(place->second);
    places.erase(place);
    return request;
}

Owned<ISerializedQuirnQueryPacket> WaitingRequests::takeFirst()
{
    if (requests.empty())
        return {};
    // `enqueue` admits equal requests, so several entries may match. The one that refers to the
    // front of the list is the oldest.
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
    // Overwrites the slot at `tail`, even if its notice has not expired. With 4 slots, `tail` goes
    // from 3 back to 0.
    orphans[tail] = {notice, msTick() + lifetimeMs, true};
    tail = (tail + 1) % orphans.size();
}

const QuirnPacketHeader *IBYTIbuffer::find(const QuirnPacketHeader &request) const
{
    const unsigned now = msTick();
    // The signed difference survives the wrap of the tick counter: at 4294967290 a lifetime of 10
    // gives `expires` 4, and 4 - 4294967290 is still 10. Lifetimes must therefore stay below 2^31
    // ms.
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
      // The queue counts its threads itself.
      workers(poolName(name).get(), this, {.maxThreads = UINT_MAX, .freeThreadWait = 1000})
{
    if (traceThreadStartDelay)
        workers.traceSlowStarts(60);
    if (!strcmp(name, "BG"))
        workers.setNice(adjustBGThreadNiceValue);
}

IPooledThread *QuirnQueue::createNew() { return new CQuirnWorker; }

// The caller has already counted the new thread in `started`. A failed start takes that back.
void QuirnQueue::startWorker()
{
    try {
        workers.start(this);
    } catch (...) {
        LockScope block(qcrit);
        started--;
        if (!started && !stopping) // otherwise another worker serves its requests
            throw;
        dropCaught();
    }
}

/// An idle worker that was woken while no place was free sleeps again. So each place that becomes free is offered
/// again.
QuirnQueue::Comer QuirnQueue::offerPlace()
{
    if (!waiting.size() || !hasPlace())
        return Comer::none;
    // Once the queue is stopping, no new thread is reserved.
    if (idle || stopping)
        return Comer::idleWorker;
    // Reserved under the lock, so that two callers cannot both start a thread for the last free
    // place.
    started++;
    return Comer::newWorker;
}

// Call this without `qcrit`, because `startWorker` locks it after a failure.
void QuirnQueue::call(Comer worker)
{
    if (worker == Comer::newWorker)
        startWorker();
    else if (worker == Comer::idleWorker)
        available.notify_one();
}

QuirnQueue::Comer QuirnQueue::append(const Linked<ISerializedQuirnQueryPacket> &request, uint64_t ibytiDelay)
{
    request->noteQueued(ibytiDelay);
    waiting.append(request);
    return offerPlace();
}

void QuirnQueue::callTo(const Linked<ISerializedQuirnQueryPacket> &request, Comer worker)
{
    try {
        call(worker);
    } catch (...) { // no thread would come to the request
        LockScope block(qcrit);
        // If the request is gone, somebody else has taken it, and the failure no longer concerns
        // the caller.
        if (waiting.take(request->queryHeader()))
            throw;
        dropCaught();
    }
}

void QuirnQueue::enqueue(ISerializedQuirnQueryPacket *taken, uint64_t ibytiDelay)
{
    Linked<ISerializedQuirnQueryPacket> request;
    request.take(taken);
    LockScope block(qcrit);
    // `append` gets its own reference. The one kept here keeps the header valid for `callTo`, even
    // if a worker has finished with the request by then.
    const Comer worker = append(request, ibytiDelay);
    block.leave();
    callTo(request, worker);
}

void QuirnQueue::enqueueUnique(ISerializedQuirnQueryPacket *taken, unsigned subChannel, uint64_t ibytiDelay)
{
    Linked<ISerializedQuirnQueryPacket> packet;
    packet.take(taken);
    LockScope block(qcrit);
    // Search and insertion share one lock, so two threads cannot both add the same request here.
    // `same` is borrowed and must not be used after the lock is released.
    ISerializedQuirnQueryPacket *same = waiting.find(packet->queryHeader());
    const bool isNew = !same;
    const Comer worker = isNew ? append(packet, ibytiDelay) : Comer::none;
    if (!isNew)
        same->noteRepeated(packet->queryHeader());
    block.leave();
    callTo(packet, worker);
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
    LockScope block(qcrit);
    // The test runs under the lock, so its answer still holds when the request is taken.
    if (mayGo)
        if (auto *found = waiting.find(header); !found || !mayGo(found->queryHeader()))
            return {};
    return waiting.take(header);
}

bool QuirnQueue::noteRepeated(const QuirnPacketHeader &header)
{
    LockScope block(qcrit);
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
    // Counting tries, not successes, ends the loop even if threads keep failing to start.
    for (unsigned tries = 0; tries < numWorkers; ++tries) { // those that cannot start now do so when they are needed
        {
            LockScope block(qcrit);
            if (stopping || started >= numWorkers)
                return;
            started++;
        }
        startWorker();
    }
}

void QuirnQueue::stop()
{
    {
        LockScope block(qcrit);
        stopping = true;
    }
    workers.stopAll();
    LockScope block(qcrit);
    available.notify_all();
}

void QuirnQueue::join() { workers.joinAll(); }

Owned<ISerializedQuirnQueryPacket> QuirnQueue::next(CQuirnWorker &taker)
{
    LockScope block(qcrit);
    const bool surplus = started > numWorkers + lent; // a place that it had borrowed was returned
    if (!surplus && !stopping && !waiting.size()) {
        idle++;
        // `qcrit` must be free while this thread waits for `availCrit`, or the whole queue would
        // stand still. It already counts as idle, and misses no wake-up because it tests the
        // condition before it sleeps.
        block.leave();
        std::optional<LockScope<Mutex>> single;
        if (limitWaitingWorkers)
            single.emplace(availCrit);
        block.enter();
        while (!stopping && !(waiting.size() && hasPlace()))
            available.wait(qcrit);
        idle--;
    }
    Owned<ISerializedQuirnQueryPacket> request;
    if (surplus || stopping) {
        started--;
    } else {
        // Not null: either a request was waiting on entry, or the loop above ended because of one.
        request = waiting.takeFirst();
        taker.begin(request->queryHeader());
    }
    // One idle worker may have been woken for two requests. With `numWorkers` 2 and `started` 1,
    // it takes the first, `idle` drops to 0, and 1 < 2 reserves a new worker for the second.
    const Comer worker = offerPlace();
    block.leave();
    call(worker);
    return request;
}

bool QuirnQueue::takePlace()
{
    LockScope block(qcrit);
    // A guest does not overtake requests that already wait. Each success needs a later
    // `leavePlace`.
    if (waiting.size() || stopping || !hasPlace())
        return false;
    guests++;
    return true;
}

void QuirnQueue::leavePlace()
{
    constexpr unsigned pauseMs = 100;
    LockScope block(qcrit);
    guests--;
    // Every round decides afresh, since a failed start gave up its reservation and the request may
    // be gone meanwhile.
    for (;; block.enter()) {
        const Comer worker = offerPlace();
        block.leave();
        try {
            return call(worker);
        } catch (...) { // there is no worker, and no other thread may look after the waiting requests
            logCaught("Cannot start a worker");
        }
        sleepMs(pauseMs);
    }
}

void QuirnQueue::lendPlace()
{
    LockScope block(qcrit);
    // Raises the limit while the lender stays counted: with 4 of 4 workers busy, 4 < 5 now admits
    // a fifth.
    lent++;
    const Comer worker = offerPlace();
    block.leave();
    try {
        call(worker);
    } catch (...) { // the lender's own place is offered when it has ended
        logCaught("Cannot start a worker");
    }
}

void QuirnQueue::returnPlace()
{
    LockScope block(qcrit);
    // Running threads may now exceed the limit. With 5 started and 4 allowed, the first worker to
    // come back to `next` ends, not necessarily the one that was added.
    lent--;
}
