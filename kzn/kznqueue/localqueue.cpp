/*
 * Hands the requests of this process to its own queues and workers. Callbacks go to the file
 * callback handler, a request for one channel is served directly, and one without a channel is
 * queued once for each channel. Aborts are split in the same way: they end the work on one
 * channel, or on each from 1 to numChannels.
 */
#include "kzn/kznqueue/localqueue.h"

#include "kzn/kznqueue/receiverbase.h"
#include "platform/observe/contextlogger.h"

namespace {

class QuirnLocalQueueManager final : public QuirnReceiverBase
{
public:
    explicit QuirnLocalQueueManager(unsigned numWorkers) : QuirnReceiverBase(numWorkers) {}

    void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) override;
    void sendIbyti(const QuirnPacketHeader &, const IQuirnContextLogger &, unsigned) override {}
    void sendAbort(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx) override;
    void sendAbortCallback(const QuirnPacketHeader &header, const char *lfn,
                           const IQuirnContextLogger &logctx) override;
    IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                       const IQuirnContextLogger &) override
    {
        return createLocalStream(header, outOfBand);
    }
    bool replyPending(const QuirnPacketHeader &) override { return true; }
    bool abortCompleted(const QuirnPacketHeader &) override { return false; }
    void abortPendingData(const SocketEndpoint &) override {}

private:
    void sendToAllChannels(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request);
};

void QuirnLocalQueueManager::sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx)
{
    const QuirnPacketHeader &header = packet->queryHeader();
    if (header.isCallback()) {
        if (doTrace(traceQuirnPackets))
            DBGLOG("QUIRN_CALLBACK %s", header.toString().text());
        return doFileCallback(*packet);
    }
    // A request without a channel is still served directly if thisChannelRetries(0) is not zero.
    // Only the rest is broadcast.
    if (header.channel || header.thisChannelRetries(0))
        return serveInProcess(*packet);
    sendToAllChannels(queryQueue(header), Owned<ISerializedQuirnQueryPacket>(packet->serialize()));
}

// Uses the original for channel 1 and clones for the others: with 3 channels there are two clones,
// for 2 and 3. The clones have to come first, because afterwards the original's header is changed
// and the packet itself is given away.
void QuirnLocalQueueManager::sendToAllChannels(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request)
{
    for (unsigned channel = 2; channel <= numChannels; ++channel)
        enqueue(queue, Owned<ISerializedQuirnQueryPacket>(request->cloneSerializedPacket(channel)));
    QuirnPacketHeader &header = request->queryHeader();
    header.retries |= QUIRN_BROADCAST;
    header.channel = 1;
    enqueue(queue, std::move(request));
}

void QuirnLocalQueueManager::sendAbort(const QuirnPacketHeader &request, const IQuirnContextLogger &logctx)
{
    if (doTrace(traceQuirnPackets, traceMax)) {
        // A copy for the log only, whose activity keeps just the priority bits. The request that
        // is ended below stays as it came.
        QuirnPacketHeader header(request, request.activityId & QUIRN_PRIORITY_MASK, 0);
        header.retries = QUERY_ABORTED;
        logctx.CTXLOG("Sending ABORT packet %s", header.toString().text());
    }
    if (request.channel)
        return endInProcess(request);
    // Channel 0 means all channels here. The caller's header is const, so a copy takes each
    // channel number in turn.
    QuirnPacketHeader ofChannel(request);
    for (unsigned channel = 1; channel <= numChannels; ++channel) {
        ofChannel.channel = uint16_t(channel);
        endInProcess(ofChannel);
    }
}

void QuirnLocalQueueManager::sendAbortCallback(const QuirnPacketHeader &request, const char *lfn,
                                               const IQuirnContextLogger &logctx)
{
    // The temporary packet lives until sendPacket has returned.
    sendPacket(makeAbortCallback(request, lfn, logctx).get(), logctx);
}

} // namespace

IQuirnOutputQueueManager *createLocalQueueManager(unsigned numWorkers)
{
    return new QuirnLocalQueueManager(numWorkers);
}
