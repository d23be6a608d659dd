#include "kzn/kznqueue/localqueue.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/localcollator.h"
#include "kzn/kznqueue/receiverbase.h"
#include "platform/core/clock.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/thread.h"

namespace {

/// Gives held requests to the workers when nobody came for their replies. It sleeps while none are sent.
class HeldRequestWatch final : public Thread
{
public:
    explicit HeldRequestWatch(QuirnLocalReceiveManager &receivers) : Thread("HeldRequests"), receivers(receivers) {}

    /// After a request was held.
    void note()
    {
        if (!recent.load(std::memory_order_relaxed))
            recent = true;
        if (!watching && !watching.exchange(true))
            wake.signal();
    }
    void stop()
    {
        stopped = true;
        wake.signal();
        join();
    }
    int run() override
    {
        for (;;) {
            wake.wait();
            if (stopped)
                return 0;
            watch();
        }
    }

private:
    static constexpr unsigned quietTicks = 200; // a wake-up costs its caller more than many looks do here

    void watch()
    {
        for (unsigned quiet = 0; !stopped;) {
            sleepMs(1);
            handOver();
            quiet = recent.exchange(false) ? 0 : quiet + 1;
            if (quiet < quietTicks)
                continue;
            watching = false;
            // One that was held before it could see that has not signalled
            if (!recent || watching.exchange(true))
                return;
            quiet = 0;
        }
    }

    void handOver()
    {
        for (HeldRequest &request : receivers.takeHeld(nsTick() - graceNs)) {
            try {
                request.queue->enqueue(request.packet.detach(), 0);
            } catch (IException *e) {
                Owned<IException> caught(e);
                logException(e, "Cannot start a worker");
            }
        }
    }

    static constexpr uint64_t graceNs = 300000;

    QuirnLocalReceiveManager &receivers;
    Semaphore wake;
    std::atomic<bool> watching{false}; // awake; else whoever holds a request signals `wake`
    std::atomic<bool> recent{false};   // one was held since the last look
    std::atomic<bool> stopped{false};
};

class QuirnLocalQueueManager final : public QuirnReceiverBase
{
public:
    explicit QuirnLocalQueueManager(unsigned numWorkers) : QuirnReceiverBase(numWorkers) {}

    void start() override
    {
        QuirnReceiverBase::start();
        watch->start();
        started = true;
    }
    void stop() override
    {
        if (started)
            watch->stop();
        started = false;
        QuirnReceiverBase::stop();
    }

    void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) override;
    void sendIbyti(const QuirnPacketHeader &, const IQuirnContextLogger &, unsigned) override {}
    void sendAbort(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx) override;
    void sendAbortCallback(const QuirnPacketHeader &header, const char *lfn,
                           const IQuirnContextLogger &logctx) override;
    IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                       const IQuirnContextLogger &) override
    {
        return createLocalMessagePacker(*receiveManager, header, outOfBand, blockedLocalAgent);
    }
    bool replyPending(const QuirnPacketHeader &) override { return true; }
    bool abortCompleted(const QuirnPacketHeader &) override { return false; }
    void abortPendingData(const SocketEndpoint &) override {}
    IReceiveManager *queryReceiveManager() override { return receiveManager.get(); }
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &header, const char *lfn) override;

private:
    void sendToAllChannels(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request);
    void enqueue(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request);
    bool hold(HeldRequest &request);

    const Owned<QuirnLocalReceiveManager> receiveManager{new QuirnLocalReceiveManager};
    const Owned<HeldRequestWatch> watch{new HeldRequestWatch(*receiveManager)};
    std::atomic<bool> started{false};
};

void QuirnLocalQueueManager::sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx)
{
    const QuirnPacketHeader &header = packet->queryHeader();
    if (header.isCallback()) {
        if (doTrace(traceQuirnPackets)) {
            StringBuffer text;
            DBGLOG("QUIRN_CALLBACK %s", header.toString(text).text());
        }
        return doFileCallback(*packet);
    }
    const unsigned retries = header.thisChannelRetries(0);
    if (retries == 3) // it failed here, or is to be aborted: in the process requests run to their end
        return;
    if (retries) { // was not lost
        Owned<IMessagePacker> alive(createOutputStream(QuirnPacketHeader(header, QUIRN_ALIVE, 0), true, logctx));
        return alive->flush();
    }
    QuirnQueue &queue = queryQueue(header);
    Owned<ISerializedQuirnQueryPacket> request(packet->serialize());
    if (header.channel)
        enqueue(queue, std::move(request));
    else
        sendToAllChannels(queue, std::move(request));
}

void QuirnLocalQueueManager::sendToAllChannels(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request)
{
    for (unsigned channel = 2; channel <= numChannels; ++channel)
        enqueue(queue, Owned<ISerializedQuirnQueryPacket>(request->cloneSerializedPacket(channel)));
    QuirnPacketHeader &header = request->queryHeader();
    header.retries |= QUIRN_BROADCAST;
    header.channel = 1;
    enqueue(queue, std::move(request));
}

void QuirnLocalQueueManager::enqueue(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request)
{
    HeldRequest toHold{std::move(request), &queue};
    if (!hold(toHold))
        queue.enqueue(toHold.packet.detach(), 0);
}

/// The first request of a reader waits for it. Further ones are work that can be done at the same time, and so are
/// continuations, while their reader takes the rows before them.
bool QuirnLocalQueueManager::hold(HeldRequest &request)
{
    const QuirnPacketHeader &header = request.packet->queryHeader();
    const byte *trace = request.packet->queryTraceInfo();
    const bool isDebugged = (*trace & (LOGGING_FLAGSPRESENT | LOGGING_DEBUGGERACTIVE)) ==
                            (LOGGING_FLAGSPRESENT | LOGGING_DEBUGGERACTIVE); // the debugger asks the server
    if (!started || isDebugged || header.isSpecial() || (header.continueSequence & ~CONTINUE_SEQUENCE_SKIPTO))
        return false;
    Owned<CLocalMessageCollator> collator(receiveManager->findCollator(header.uid));
    if (!collator || !collator->hold(request))
        return false;
    watch->note();
    return true;
}

/// An activity that is served on the reader's thread cannot wait for an answer of that thread.
IPendingCallback *QuirnLocalQueueManager::notePendingCallback(const QuirnPacketHeader &header, const char *lfn)
{
    Owned<CLocalMessageCollator> collator(receiveManager->findCollator(header.uid));
    if (collator && collator->disown(header))
        throwError(0, "The request starts again on a worker");
    return QuirnReceiverBase::notePendingCallback(header, lfn);
}

void QuirnLocalQueueManager::sendAbort(const QuirnPacketHeader &request, const IQuirnContextLogger &logctx)
{
    if (!doTrace(traceQuirnPackets, traceMax))
        return;
    QuirnPacketHeader header(request, request.activityId & QUIRN_PRIORITY_MASK, 0);
    header.retries = QUERY_ABORTED;
    StringBuffer text;
    logctx.CTXLOG("Sending ABORT packet %s", header.toString(text).text());
}

void QuirnLocalQueueManager::sendAbortCallback(const QuirnPacketHeader &request, const char *lfn,
                                               const IQuirnContextLogger &logctx)
{
    QuirnPacketHeader header(request, QUIRN_FILECALLBACK, 0);
    header.retries = QUERY_ABORTED;
    if (doTrace(traceQuirnFiles)) {
        StringBuffer text;
        logctx.CTXLOG("Sending ABORT FILECALLBACK packet %s for file %s", header.toString(text).text(), lfn);
    }
    MemoryBuffer message(sizeof(header), &header);
    message.append(lfn);
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(message));
    sendPacket(packet.get(), logctx);
}

} // namespace

IQuirnOutputQueueManager *createLocalQueueManager(unsigned numWorkers)
{
    return new QuirnLocalQueueManager(numWorkers);
}
