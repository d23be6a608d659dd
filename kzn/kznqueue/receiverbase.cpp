/*
 * Sorts agent requests into queues by priority and connects waiting workers with the servers that
 * answer them. A worker with a question registers a CallbackEntry through notePendingCallback and
 * waits on it; doFileCallback fills or interrupts the matching entries. One lock guards the list,
 * the filling and the stopped flag. Requests within the process enter through serveInProcess; hold
 * may leave them with their reader's collator, from which handOverHeld passes them to the queues.
 * On shutdown, stop wakes the waiting workers before it stops the queues, and join comes last.
 */
#include "kzn/kznqueue/receiverbase.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/worker.h"
#include "platform/core/clock.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/keepgoing.h"
#include "platform/threads/semaphore.h"

/// A worker's question to the server that sent its request.
class CallbackEntry final : public CInterfaceOf<IPendingCallback>
{
public:
    CallbackEntry(const QuirnPacketHeader &header, const char *lfn) : header(header), lfn(lfn) {}

    bool wait(unsigned msecs) override { return ready.wait(msecs); }
    MemoryBuffer &queryData() override { return data; }

    /// If `name` is null, any name matches.
    bool matches(const QuirnPacketHeader &answer, const char *name) const
    {
        return answer.matchPacket(header) && (!name || equalNoCase(name, lfn.get()));
    }
    /// Servers ask other agents after this error.
    void interrupt() { ready.interrupt(makeError(errorServerAborted, "Interrupted")); }
    void answer(const void *bytes, unsigned length)
    {
        // A second append would put the repeated bytes behind the first and change a buffer that
        // the woken worker may be reading.
        if (gotData) // the server repeated itself
            return;
        data.append(length, bytes);
        gotData = true;
        ready.signal();
    }

private:
    const QuirnPacketHeader header;
    const StringAttr lfn;
    InterruptableSemaphore ready{0, OnInterrupt::consume};
    MemoryBuffer data;
    bool gotData = false;
};

QuirnReceiverBase::QuirnReceiverBase(unsigned numWorkers)
    : slaQueue(numWorkers, "SLA"), hiQueue(numWorkers, "HIGH"), loQueue(numWorkers, "LOW"), bgQueue(numWorkers, "BG")
{
}

QuirnReceiverBase::~QuirnReceiverBase() = default;

QuirnQueue &QuirnReceiverBase::queryQueue(const QuirnPacketHeader &header)
{
    // The top two bits of activityId are the index, so the order here must follow their values:
    // 0x80000005 >> 30 is 2, which picks hiQueue.
    QuirnQueue *const byPriority[] = {&loQueue, &slaQueue, &hiQueue, &bgQueue};
    return *byPriority[header.activityId >> 30];
}

void QuirnReceiverBase::start()
{
    {
        LockScope block(callbacksCrit);
        isStopped = false;
    }
    if (prestartAgentThreads)
        for (QuirnQueue *queue : queues)
            queue->start();
    started = true;
}

void QuirnReceiverBase::stop()
{
    started = false;
    {
        LockScope block(callbacksCrit);
        isStopped = true; // no answer will come
        for (CallbackEntry *entry : callbacks)
            entry->interrupt();
    }
    for (QuirnQueue *queue : queues)
        queue->stop();
}

void QuirnReceiverBase::join()
{
    for (QuirnQueue *queue : queues)
        queue->join();
}

/// An activity that is served on the reader's thread cannot wait for an answer from that same thread.
IPendingCallback *QuirnReceiverBase::notePendingCallback(const QuirnPacketHeader &header, const char *lfn)
{
    Owned<CLocalMessageCollator> collator(receivers->findCollator(header.uid));
    if (collator && collator->disown(header))
        throwError(0, "The request starts again on a worker");
    auto entry = new CallbackEntry(header, lfn);
    LockScope block(callbacksCrit);
    callbacks.append(entry);
    // stop() interrupts the entries that it finds in the list. One that is added later is
    // interrupted here, under the same lock, so that its worker does not wait in vain.
    if (isStopped)
        entry->interrupt();
    return entry;
}

void QuirnReceiverBase::removePendingCallback(IPendingCallback *callback)
{
    LockScope block(callbacksCrit);
    callbacks.removeItem(static_cast<CallbackEntry *>(callback));
}

Owned<IQuirnQueryPacket> QuirnReceiverBase::makeAbortCallback(const QuirnPacketHeader &request, const char *lfn,
                                                              const IQuirnContextLogger &logctx)
{
    QuirnPacketHeader header(request, QUIRN_FILECALLBACK, 0);
    // This value makes doFileCallback interrupt the waiting workers instead of giving them data.
    // It must be set before the header is copied into the message.
    header.retries = QUERY_ABORTED;
    if (doTrace(traceQuirnFiles))
        logctx.CTXLOG("Sending ABORT FILECALLBACK packet %s for file %s", header.toString().text(), lfn);
    MemoryBuffer message(sizeof(header), &header);
    message.append(lfn);
    return Owned<IQuirnQueryPacket>(createQuirnPacket(message));
}

void QuirnReceiverBase::doFileCallback(const IQuirnQueryPacket &packet)
{
    const QuirnPacketHeader &header = packet.queryHeader();
    const char *name = nullptr, *answer = nullptr;
    unsigned answerLength = 0;
    if (header.isCallback()) {
        name = static_cast<const char *>(packet.queryContextData());
        const unsigned length = packet.getContextLength();
        // The context holds the file name, a zero byte and then the answer. With a name of 2
        // characters and a length of 8, the answer starts at offset 3 and has 8 - 3 = 5 bytes.
        // Without a zero byte the packet is dropped.
        auto end = static_cast<const char *>(length ? memchr(name, 0, length) : nullptr);
        if (!end)
            return;
        answer = end + 1;
        answerLength = unsigned(name + length - answer);
    }
    LockScope block(callbacksCrit);
    for (CallbackEntry *entry : callbacks) {
        if (!entry->matches(header, name))
            continue;
        if (doTrace(traceQuirnFiles, traceMax))
            DBGLOG("File callback return matched a waiting query");
        if (header.retries == QUERY_ABORTED) // the request has ended, and no other agent has to try it
            entry->interrupt();
        else
            entry->answer(answer, answerLength);
    }
}

// ---- Requests that stay in the process -----------------------------------------------------------------------------

void QuirnReceiverBase::serveInProcess(IQuirnQueryPacket &packet)
{
    const QuirnPacketHeader &header = packet.queryHeader();
    if (header.hasFailed(0))
        return;
    // A retry gets a sign of life and is not queued again, as that could run the request twice.
    if (header.thisChannelRetries(0)) { // it was not lost
        Owned<IMessagePacker> alive(createLocalStream(QuirnPacketHeader(header, QUIRN_ALIVE, 0), true));
        return alive->flush();
    }
    enqueue(queryQueue(header), Owned<ISerializedQuirnQueryPacket>(packet.serialize()));
}

IMessagePacker *QuirnReceiverBase::createLocalStream(const QuirnPacketHeader &header, bool outOfBand)
{
    return createLocalMessagePacker(*receivers, header, outOfBand, blockedLocalAgent);
}

void QuirnReceiverBase::enqueue(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request)
{
    HeldRequest toHold{std::move(request), &queue};
    // If hold() refuses, toHold still owns the packet and passes it to the queue. Otherwise the
    // packet stays out of the queue for now.
    if (!hold(toHold))
        queue.enqueue(toHold.packet.detach(), 0);
}

void QuirnReceiverBase::endInProcess(const QuirnPacketHeader &header)
{
    QuirnQueue &queue = queryQueue(header);
    // The queue comes first because requests move from there to a worker. In the reverse order,
    // one that moves between the two searches could be missed.
    if (queue.remove(header))
        return;
    auto always = [](const QuirnPacketHeader &, bool) { return true; };
    queue.forEachWorker(
        [&](CQuirnWorker &worker) { return worker.abort(header, always) == CQuirnWorker::Abort::notServed; });
}

bool QuirnReceiverBase::isServerLost(const QuirnPacketHeader &header)
{
    return header.staysInProcess() && !Owned<CLocalMessageCollator>(receivers->findCollator(header.uid));
}

/// A reader waits for its first requests, so these may be held. Continuations can be served while their reader takes
/// the rows before them.
bool QuirnReceiverBase::hold(HeldRequest &request)
{
    const QuirnPacketHeader &header = request.packet->queryHeader();
    const byte *trace = request.packet->queryTraceInfo();
    const bool isDebugged = (*trace & (LOGGING_FLAGSPRESENT | LOGGING_DEBUGGERACTIVE)) ==
                            (LOGGING_FLAGSPRESENT | LOGGING_DEBUGGERACTIVE); // the debugger asks the server
    if (header.isContinuation()) {
        // Noted although continuations are not held: a later request with the same id is held with
        // the knowledge that its replies had several parts.
        longReplies.note(header);
        return false;
    }
    if (!started || isDebugged || header.isSpecial())
        return false;
    Owned<CLocalMessageCollator> collator(receivers->findCollator(header.uid));
    return collator && collator->hold(request, longReplies.had(header));
}

void QuirnReceiverBase::handOverHeld()
{
    constexpr uint64_t graceNs = 300000;
    std::vector<HeldRequest> taken;
    receivers->takeHeld(nsTick() - graceNs, taken);
    for (HeldRequest &request : taken)
        try {
            // getLink() leaves a reference in the request, so the handler below can still hold the
            // packet, or read its uid, if enqueue throws.
            request.queue->enqueue(request.packet.getLink(), 0);
        } catch (...) {
            logCaught("Cannot give a request to the workers");
            // If the request cannot be held again either, its reader is ended rather than left to
            // wait for a reply.
            if (!hold(request))
                receivers->endReader(request.packet->queryHeader().uid);
        }
}
