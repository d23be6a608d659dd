/*
 * Replies to a request of this process are gathered here, from local workers through
 * enqueueMessage and from other nodes through a network collator that reports to repliesArrived.
 * The reader loops in getNextResult: it first serves held packets on its own thread, then waits,
 * and finally hands out an error, a local reply or a network reply, in that order. `crit` guards
 * the state that the reader shares with other threads, and is released while an activity runs or
 * the reader waits. The receive manager finds collators by ruid and collects held packets that
 * have waited long enough.
 */
#include "kzn/kznqueue/localcollator.h"

#include "kzn/kznqueue/worker.h"
#include "kzn/kznqueue/workqueue.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/core/threadend.h"
#include "platform/observe/log.h"
#include "platform/threads/semaphore.h"

#include <algorithm>

// ---- One request's replies -----------------------------------------------------------------------------------------

CLocalMessageCollator::CLocalMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid, IReceiveManager *network)
    : rowManager(rowManager), id(ruid)
{
    if (network)
        fromNetwork.take(network->createMessageCollator(rowManager, ruid, this));
}

CLocalMessageCollator::~CLocalMessageCollator()
{
    while (first)
        takeFirst()->Release();
}

LocalMessageResult *CLocalMessageCollator::takeFirst()
{
    LocalMessageResult *taken = first;
    // `last` may now dangle. That does no harm, because enqueueMessage sets it anew whenever
    // `first` is null.
    first = taken->next;
    return taken;
}

void CLocalMessageCollator::enqueueMessage(bool outOfBand, LocalMessageResult *taken)
{
    // Declared before the lock, so a reply that is dropped is released after the lock is.
    Owned<LocalMessageResult> result(taken);
    LockScope block(crit);
    if (detached || memLimitExceeded)
        return;
    if (result->attachTo(rowManager.get())) {
        unsigned metaLength;
        result->getMessageMetadata(metaLength);
        totalBytesReceived += unsigned(sizeof(QuirnPacketHeader)) + metaLength + result->rowBytes();
        if (!first) {
            first = last = result.detach();
        } else if (outOfBand) {
            // Goes to the front, so the reader gets it before all waiting replies. Several such
            // replies come out in reverse order.
            result->next = first;
            first = result.detach();
        } else {
            last->next = result.get();
            last = result.detach();
        }
    } else {
        // This reply is dropped, and so are all later ones. The reader learns of it through the
        // exception in getNextResult.
        memLimitExceeded = true;
    }
    wakeReader();
}

unsigned CLocalMessageCollator::queryBytesReceived() const
{
    const unsigned others = fromNetwork ? fromNetwork->queryBytesReceived() : 0;
    LockScope block(crit);
    return totalBytesReceived + others;
}

void CLocalMessageCollator::detach()
{
    // These take over the contents under the lock but are declared before it, so packets and row
    // manager are released without it.
    HeldRequest dropped[mostHeld];
    Linked<quirnmem::IRowManager> ended;
    LockScope block(crit);
    detached = true;
    std::swap(ended, rowManager);
    std::swap(dropped, held);
    numHeld = 0;
}

void CLocalMessageCollator::wakeReader()
{
    // A reader at the socket does not listen to `arrived`. The exchange sends one wake-up for each
    // wait there, however many replies come.
    if (std::exchange(isAtSocket, false))
        fromNetwork->wakeReceiver();
    else
        arrived.notify_one();
}

IUdpSocket *CLocalMessageCollator::expectDirectReply(unsigned channel)
{
    LockScope block(crit);
    IUdpSocket *socket = fromNetwork ? fromNetwork->openReplySocket() : nullptr;
    if (socket) {
        // Noted before the caller has the socket to send from, so the reply cannot come before its
        // channel is listed.
        dueAtSocket.push_back(channel);
        arrived.notify_one(); // the waiting thread then looks there
    }
    return socket;
}

/// Notes a reply, whichever way it came.
void CLocalMessageCollator::noteAnswered(const IMessageResult &reply)
{
    unsigned length;
    auto header = static_cast<const QuirnPacketHeader *>(reply.getMessageHeader(length));
    // Only a plain reply to a channel's first packet settles the channel, because only first
    // requests are entered in `dueAtSocket`.
    if (length != sizeof(*header) || header->isSpecial() || header->overflowSequence)
        return;
    LockScope block(crit);
    std::erase(dueAtSocket, header->channel);
}

void CLocalMessageCollator::waitAtSocket(unsigned timeoutMs)
{
    // Set before the lock is released, so whoever brings a reply from then on wakes the socket. It
    // must be cleared on an exception too, or later wake-ups would go where nobody waits.
    isAtSocket = true;
    unsigned count = 0;
    try {
        UnlockScope free(crit);
        count = fromNetwork->receiveReplies(timeoutMs);
    } catch (...) {
        isAtSocket = false;
        throw;
    }
    isAtSocket = false;
    networkReplies += count;
}

/// Returns false after the timeout.
bool CLocalMessageCollator::wait(unsigned timeoutMs)
{
    // A reply that comes within this time saves the hand-over. With a timeout of 50, the thread
    // waits 1 ms, hands over held requests, and then waits up to 49 ms more.
    constexpr unsigned soonMs = 1;
    if (waitFor(std::min(timeoutMs, soonMs)))
        return true;
    if (timeoutMs <= soonMs)
        return false;
    {
        // This thread may have left requests with other collators, and will not come for their replies soon.
        UnlockScope free(crit);
        QOQ->handOverHeld();
    }
    if (isReady() || numHeld) // nobody wakes this thread for what came in the meantime
        return true;
    return waitFor(timeoutMs == WAIT_FOREVER ? timeoutMs : timeoutMs - soonMs);
}

bool CLocalMessageCollator::waitFor(unsigned timeoutMs)
{
    // Includes `dueAtSocket`, so a thread that waits here moves to the socket once
    // expectDirectReply lists a channel.
    auto changed = [this]() NEEDS_LOCK(crit) { return isReady() || numHeld || !dueAtSocket.empty(); };
    const unsigned began = msTick();
    for (unsigned left = timeoutMs;;) {
        if (!dueAtSocket.empty())
            waitAtSocket(left);
        else if (left)
            arrived.wait(crit, left, changed);
        // A timeout of 0 only polls the socket and returns false even if something came.
        // getNextResult checks the state after its loop anyway.
        if (!timeoutMs)
            return false;
        if (isReady() || numHeld)
            return true;
        if (timeoutMs == WAIT_FOREVER)
            continue;
        const unsigned waited = msTick() - began;
        if (waited >= timeoutMs)
            return false;
        left = timeoutMs - waited;
    }
}

IMessageResult *CLocalMessageCollator::getNextResult(unsigned timeoutMs, bool &anyActivity)
{
    anyActivity = false;
    LockScope block(crit);
    do {
        // With a timeout of 0 the caller only polls, so no activity is run for it.
        while (timeoutMs && numHeld && !isReady())
            serveHeld();
    } while (!isReady() && wait(timeoutMs));
    if (memLimitExceeded) {
        DBGLOG("LocalCollator: CLocalMessageCollator::getNextResult() throwing memory limit exceeded exception");
        throwError(0, "memory limit exceeded");
    }
    // Detached, so an interruption is thrown once, while an exceeded memory limit fails each later
    // call as well.
    if (interruption)
        throw interruption.detach();
    if (first) {
        anyActivity = true;
        return takeFirst();
    }
    if (!fromNetwork)
        return nullptr;
    // After a timeout the count may be 0, and must not wrap: 3 becomes 2, but 0 stays 0.
    networkReplies -= networkReplies != 0;
    block.leave();
    Owned<IMessageResult> reply(fromNetwork->getNextResult(0, anyActivity));
    if (reply)
        noteAnswered(*reply);
    return reply.detach();
}

/// Called by the receiving thread.
void CLocalMessageCollator::repliesArrived(unsigned count)
{
    LockScope block(crit);
    networkReplies += count;
    if (isAtSocket)
        return wakeReader();
    block.leave();
    arrived.notify_one(); // without the lock, so that the reader can take it when it wakes
}

void CLocalMessageCollator::interrupt(IException *taken)
{
    Owned<IException> reason(taken ? taken : createInterruptedSemaphoreException());
    HeldRequest dropped[mostHeld];
    Linked<CQuirnWorker> toAbort;
    QuirnPacketHeader request;
    {
        LockScope block(crit);
        std::swap(dropped, held); // otherwise, workers would serve them although nobody wants the replies
        numHeld = 0;
        if (!interruption)
            interruption = std::move(reason);
        wakeReader();
        // Copied under the lock so that abort can run without it. The link keeps the worker alive
        // even if serveHeld clears `server` meanwhile.
        toAbort = server;
        request = served;
    }
    if (toAbort)
        toAbort->abort(request, [](const QuirnPacketHeader &, bool) { return true; });
}

// ---- Requests that are served on the reader's thread ---------------------------------------------------------------

/// A worker for the calling thread, which keeps it for the next time. Serving may lead back to this class.
class ThreadsOwnWorker
{
public:
    // Takes the worker out of the thread's slot. If serving leads back here on the same thread,
    // the slot is empty and a second worker is made.
    ThreadsOwnWorker()
        : spare(ThreadsOwn<Owned<CQuirnWorker>>::get()), worker(spare ? spare.detach() : new CQuirnWorker)
    {
    }
    ~ThreadsOwnWorker() { spare = std::move(worker); }
    CQuirnWorker *operator->() const { return worker.get(); }
    CQuirnWorker *get() const { return worker.get(); }

private:
    Owned<CQuirnWorker> &spare;
    Owned<CQuirnWorker> worker;
};

bool CLocalMessageCollator::hold(HeldRequest &request, bool isLong)
{
    LockScope block(crit);
    // Further packets for a channel come from long inputs, and can be served in parallel.
    const bool isForWorker = numHeld && (isLong || request.packet->queryHeader().overflowSequence);
    // A long request is thus held only as the first one. Once `server` is set the reader is busy,
    // and nothing more is held.
    if (numHeld == mostHeld || isForWorker || server || detached)
        return false;
    request.packet->noteQueued(0);
    std::swap(held[numHeld++], request);
    wakeReader(); // another thread may have sent the request while the reader waits
    return true;
}

HeldRequest CLocalMessageCollator::takeOldest()
{
    HeldRequest taken;
    std::swap(taken, held[0]);
    // The first place is empty after the swap and moves behind the others: with three held, (-, B,
    // C) becomes (B, C, -) and `numHeld` 2.
    std::rotate(held, held + 1, held + numHeld--);
    return taken;
}

HeldRequest CLocalMessageCollator::takeHeld(uint64_t before)
{
    LockScope block(crit);
    return numHeld && held[0].packet->queryEnqueuedTimeStamp() < before ? takeOldest() : HeldRequest();
}

void CLocalMessageCollator::serveHeld()
{
    ThreadsOwnWorker worker;
    HeldRequest request = takeOldest();
    served = request.packet->queryHeader();
    server.set(worker.get());
    // The lock is still held, so neither interrupt nor disown can reach the worker before it has
    // begun.
    worker->begin(served);
    {
        UnlockScope free(crit);
        worker->serve(*request.packet);
    }
    server.clear(); // has to come before a worker asks whose request it is
    UnlockScope free(crit);
    // With `server` cleared, disown can no longer reach this worker, so the answer is final.
    if (worker->isDisowned())
        request.queue->enqueue(request.packet.detach(), 0);
    request = {};
    checkRun(); // the run may have ended the request
}

bool CLocalMessageCollator::disown(const QuirnPacketHeader &header)
{
    LockScope block(crit);
    // The header has to match too, since a worker may be serving another packet of the same
    // request.
    if (!server || !served.matchPacket(header))
        return false;
    server->disown();
    return true;
}

// ---- All requests --------------------------------------------------------------------------------------------------

IMessageCollator *QuirnLocalReceiveManager::createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                                                  IReplyListener *)
{
    Owned<CLocalMessageCollator> made(new CLocalMessageCollator(rowManager, ruid, network.get()));
    collators.add(*made);
    return made.detach();
}

void QuirnLocalReceiveManager::detachCollator(const IMessageCollator *collator)
{
    if (auto *other = static_cast<const CLocalMessageCollator *>(collator)->fromNetwork.get())
        network->detachCollator(other);
    if (const Owned<CLocalMessageCollator> detached = collators.remove(*collator))
        detached->detach();
}

CLocalMessageCollator *QuirnLocalReceiveManager::findCollator(ruid_t ruid)
{
    auto &list = collators.listOf(ruid);
    LockScope block(list.lock);
    // Linked under the list's lock, so that detachCollator cannot release the collator between the
    // find and the link.
    return linked(list.find(ruid));
}

CLocalMessageCollator *QuirnLocalReceiveManager::lookupCollator(ruid_t ruid)
{
    CLocalMessageCollator *collator = findCollator(ruid);
    return collator ? collator : findCollator(discardRuid);
}

void QuirnLocalReceiveManager::takeHeld(uint64_t before, std::vector<HeldRequest> &taken)
{
    for (auto &list : collators) {
        LockScope block(list.lock);
        for (CLocalMessageCollator *collator = list.first.get(); collator;) {
            // Grows from 0 to 8, then to 24. If this throws, the request is still held by its
            // collator.
            if (taken.size() == taken.capacity())
                taken.reserve(2 * taken.size() + 8); // allocate before the request leaves its place
            // Takes the collator's lock inside the list's lock, so code that holds `crit` must not
            // ask for a list's lock. The loop stays with one collator until it yields nothing
            // more.
            if (HeldRequest request = collator->takeHeld(before); request.packet)
                taken.push_back(std::move(request));
            else
                collator = collator->next.get();
        }
    }
}

/// Made in advance, because there may be no memory later.
static const Owned<IException> noReply(
    makeError(errorOutOfMemory, "An agent could not reply. If the log gives no other reason, it was out of memory"));

void QuirnLocalReceiveManager::endReader(ruid_t ruid)
{
    // Not lookupCollator, which would interrupt the collator of unwanted replies if the reader has
    // already gone.
    const Owned<CLocalMessageCollator> collator(findCollator(ruid));
    if (collator)
        collator->interrupt(noReply.getLink());
}
