#pragma once

#include "kzn/kznqueue/localcollator.h"
#include "kzn/kznqueue/workqueue.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"
#include "platform/udp/transport.h"

class CallbackEntry;

/// Remembers for a second which activities had replies of several parts.
class LongReplies
{
public:
    void note(const QuirnPacketHeader &continuation)
    {
        recent[placeOf(continuation)].store({idOf(continuation), msTick()}, std::memory_order_relaxed);
    }
    bool had(const QuirnPacketHeader &request) const
    {
        constexpr unsigned rememberedMs = 1000;
        const Entry found = recent[placeOf(request)].load(std::memory_order_relaxed);
        return found.id == idOf(request) && msTick() - found.tick < rememberedMs;
    }

private:
    static constexpr size_t places = 64;
    struct Entry
    {
        unsigned id;
        unsigned tick; // msTick
    };
    static unsigned idOf(const QuirnPacketHeader &header)
    {
        return unsigned(header.queryHash) + (header.activityId & ~QUIRN_PRIORITY_MASK);
    }
    static size_t placeOf(const QuirnPacketHeader &header) { return idOf(header) % places; }

    std::atomic<Entry> recent[places];
};

/// What the transports within the process and over UDP share: the work of this node's agents, in a queue for each
/// priority; the answers of servers that their workers wait for; and requests that never leave the process.
class QuirnReceiverBase : public CInterfaceOf<IQuirnOutputQueueManager>
{
public:
    void start() override;
    void stop() override;
    void join() override;
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &header, const char *lfn) override;
    void removePendingCallback(IPendingCallback *callback) override;
    IReceiveManager *queryReceiveManager() override { return receivers.get(); }
    bool isServerLost(const QuirnPacketHeader &header) override; // here: nobody waits for the reply any more
    void handOverHeld() override;

protected:
    explicit QuirnReceiverBase(unsigned numWorkers);
    ~QuirnReceiverBase() override;

    QuirnQueue &queryQueue(const QuirnPacketHeader &header); // by the priority bits
    /// Gives a server's answer, or its refusal, to the workers that wait for it.
    void doFileCallback(const IQuirnQueryPacket &packet);

    static Owned<IQuirnQueryPacket> makeAbortCallback(const QuirnPacketHeader &request, const char *lfn,
                                                      const IQuirnContextLogger &logctx);

    /// Serves a request of this process for one of its own channels.
    void serveInProcess(IQuirnQueryPacket &packet);
    void enqueue(QuirnQueue &queue, Owned<ISerializedQuirnQueryPacket> request);
    /// Ends a request that was served in the process: nobody waits for its reply any more.
    void endInProcess(const QuirnPacketHeader &header);
    /// Returns a stream for the reply to a request that is served in the process.
    IMessagePacker *createLocalStream(const QuirnPacketHeader &header, bool outOfBand);

    const Owned<QuirnLocalReceiveManager> receivers{new QuirnLocalReceiveManager};

private:
    bool hold(HeldRequest &request);

    LongReplies longReplies;

    std::atomic<bool> started{false};

    QuirnQueue slaQueue, hiQueue, loQueue, bgQueue;
    // in the order in which they are started and stopped
    QuirnQueue *const queues[4] = {&loQueue, &hiQueue, &slaQueue, &bgQueue};

    BriefMutex callbacksCrit;
    bool isStopped GUARDED_BY(callbacksCrit) = false;
    IArrayOf<CallbackEntry> callbacks GUARDED_BY(callbacksCrit); // also guards the filling of its entries
};
