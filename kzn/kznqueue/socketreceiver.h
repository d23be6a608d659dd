#pragma once

#include "kzn/kznplan/logger.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/delayedpackets.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznqueue/packetgate.h"
#include "kzn/kznqueue/receiverbase.h"
#include "kzn/kznqueue/worker.h"
#include "platform/observe/timing.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <deque>
#include <memory>
#include <vector>

/// Receives the requests for this node's agents.
///
/// A server sends each request to one agent of a channel. If this one does not answer, all of them get it, in an order
/// that the request names. The first agent that has not failed takes it at once. Each other agent holds it back for as
/// long as the agents ahead of it may need to say that they have started it: "I beat you to it", IBYTI. An agent that
/// gets this notice drops the request, and one that does not takes it over. Requests and notices may be lost, repeated
/// and overtaken, so
///
///   - an agent recognises a request that it holds already, in any state, and acknowledges it again;
///   - most requests are answered at once, and the reply is all that the server needs: only a request that takes
///     longer is acknowledged, and not while it is held back;
///   - a notice may come before its request and is kept for a while;
///   - an agent that has failed is marked in the request: nobody waits for it, and notices that it sent before are
///     void.
///
/// Several threads wait for packets. A thread that gets a request that can be served at once serves it, in the place of
/// a worker, while the others continue to receive: that saves the way to a worker. More threads join them when all but
/// one are serving, or when packets have to wait. If there cannot be more, the last one leaves requests to the workers.
/// A separate thread, the clock, does what is due at a certain time.
class QuirnSocketQueueManager : public QuirnReceiverBase, private IThreaded
{
public:
    void start() override;
    void stop() override;
    void join() override;
    bool isStranger() const override { return PacketGate::areAllStrange(); }

protected:
    QuirnSocketQueueManager(unsigned numWorkers, const MemoryBuffer *key);
    ~QuirnSocketQueueManager() override;

    const MemoryBuffer *const key; // of the packets; null if they are not encrypted

private:
    class Reader;

    void threadmain() override; // the clock's thread
    void tick();
    template <class F> void go(F step);
    void startReader() NEEDS_LOCK(crit);
    bool addReader() NEEDS_LOCK(crit);
    void adjustReaders() NEEDS_LOCK(crit);
    bool dismiss(const Reader &ending);
    unsigned read(byte *buffer, SocketEndpoint &from);
    void process(const byte *received, unsigned length, const SocketEndpoint &from, Reader &by);
    void serve(Owned<ISerializedQuirnQueryPacket> request, QuirnQueue &queue) NEEDS_LOCK(crit);
    bool takeOver(ISerializedQuirnQueryPacket &request, QuirnQueue &queue) NEEDS_LOCK(crit);
    void forEachWorker(QuirnQueue &queue, const std::function<bool(CQuirnWorker &)> &visit) NEEDS_LOCK(crit);
    CQuirnWorker::Abort abortRunning(const QuirnPacketHeader &header, QuirnQueue &queue,
                                     const CQuirnWorker::AbortTest &mayAbort) NEEDS_LOCK(crit);
    void tryProcess(MemoryBuffer &message, const SocketEndpoint &from) NEEDS_LOCK(crit);
    void processMessage(MemoryBuffer &message, const SocketEndpoint &from) NEEDS_LOCK(crit);
    void processCallback(MemoryBuffer &message);
    void processForAllChannels(MemoryBuffer &message, QuirnQueue &queue);
    void processRequest(MemoryBuffer &message, const SocketEndpoint &from, QuirnQueue &queue) NEEDS_LOCK(crit);

    bool wasTaken(const QuirnPacketHeader &header, const QuirnQueue &queue) const;
    bool isHeldHere(const QuirnPacketHeader &header, unsigned mySubChannel, QuirnQueue &queue) NEEDS_LOCK(crit);
    bool isServed(const QuirnPacketHeader &header, bool isRetry, unsigned mySubChannel, QuirnQueue &queue)
        NEEDS_LOCK(crit);
    void tell(unsigned what, const QuirnPacketHeader &request, unsigned mySubChannel);
    bool isHeldBack(const QuirnPacketHeader &header, unsigned mySubChannel) NEEDS_LOCK(crit);
    void acknowledgeDue() NEEDS_LOCK(crit);
    unsigned msToNext() const NEEDS_LOCK(crit);
    void releaseDelayed() NEEDS_LOCK(crit);

    void doIbyti(const QuirnPacketHeader &header, QuirnQueue &queue) NEEDS_LOCK(crit);
    void doAbort(const QuirnPacketHeader &header, QuirnQueue &queue) NEEDS_LOCK(crit);
    bool removeDelayed(const QuirnPacketHeader &header, unsigned mySubChannel, const QuirnQueue::HeaderTest &mayGo)
        NEEDS_LOCK(crit);

    StringContextLogger logctx{"QuirnSocketQueueManager"};
    std::atomic<bool> running{false};

    static constexpr size_t fewestReaders = 2;
    const size_t mostReaders;
    std::atomic<unsigned> reading{0};      // readers that do not serve a request
    std::atomic<bool> isOneTooMany{false}; // the next reader that is free may end

    Mutex crit; // held while a packet is processed, one at a time
    Condition clock;
    std::vector<Owned<Reader>> readers GUARDED_BY(crit);
    Owned<Reader> dismissed GUARDED_BY(crit);   // the last one; its thread may still be ending
    unsigned lastAdjusted GUARDED_BY(crit) = 0; // msTick: when their number was last reviewed
    Reader *reader GUARDED_BY(crit) = nullptr;  // the one that received the packet
    unsigned nextTick GUARDED_BY(crit) = 0;     // msTick
    unsigned quietTicks GUARDED_BY(crit) = 0;
    DelayedPacketQueueManager delayed GUARDED_BY(crit);
    struct Unacknowledged
    {
        Linked<ISerializedQuirnQueryPacket> request;
        QuirnPacketHeader header; // as it was received
        unsigned mySubChannel;
        unsigned due; // msTick
    };
    std::deque<Unacknowledged> unacknowledged GUARDED_BY(crit); // in order, as all wait for the same time
    std::vector<uint64_t> recent GUARDED_BY(crit);              // hashes of the last requests, each in its own place
    PacketGate gate GUARDED_BY(crit);
    LongRequests longRequests GUARDED_BY(crit);
    TimeDivisionTracker timeTracker GUARDED_BY(crit);

    CThreadedPersistent clockThread;
};
