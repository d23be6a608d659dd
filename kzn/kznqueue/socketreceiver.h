#pragma once

#include "kzn/kznplan/logger.h"
#include "kzn/kznqueue/agentsocket.h"
#include "kzn/kznqueue/delayedpackets.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznqueue/receiverbase.h"
#include "kzn/kznqueue/worker.h"
#include "platform/observe/timing.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

/// Whether this node and the others understand each other. With another packet key than they have it would keep its
/// clients waiting for what it asks the others in vain.
///
/// Who cannot read what another node sends tells it so: a node that only asks would never know. Such a notice is no
/// longer than what it answers, rare, and never answered itself.
class OtherNodes
{
public:
    void noteUnderstood(ServerIdentifier node);
    /// Of two that do not understand each other nobody knows who is wrong: it takes several, and none that is
    /// understood.
    void noteStrange(ServerIdentifier node);
    /// Replies of others count, too.
    void noteReplies();
    /// True: that node shall be told now that it is not understood.
    bool mayTell(ServerIdentifier node);
    static bool areAllStrange() { return allStrange.load(std::memory_order_relaxed); }

private:
    void set(bool areStrange);

    std::set<uint32_t> strange;             // by address, since another one was understood
    std::map<uint32_t, unsigned> told;      // by address: when, as msTick
    std::optional<unsigned> lastUnderstood; // msTick
    static inline std::atomic<bool> allStrange{false};
};

/// Receives the requests for this node's agents.
///
/// A server sends each request to all agents of a channel, in an order that the request names. The first of them takes
/// it at once. Each other one holds it back for as long as those ahead of it may need to say that they have started it:
/// "I beat you to it", IBYTI. Who hears that drops the request; who does not takes it over. Requests and notices may be
/// lost, repeated and overtaken, so
///
///   - an agent recognises what it holds already, in any state, and acknowledges it again;
///   - most are answered at once, and the reply is all that the server needs to hear: only what takes longer is
///     acknowledged, and not while it is held back;
///   - a notice may come before its request and is kept for a while;
///   - an agent that has failed is marked in the request: nobody waits for it, and notices that it sent before are
///   void.
///
/// Several threads wait for packets. Who gets a request that can be served at once does so, in the place of a worker,
/// while the others go on: that saves the way to a worker. One of them always stays, and leaves requests to the
/// workers. What is due at a certain time is done by a thread of its own. It also reads what lies in the socket while
/// the others do not get to it: it runs even when queries keep the processors busy.
class QuirnSocketQueueManager : public QuirnReceiverBase, private IThreaded
{
public:
    void start() override;
    void stop() override;
    void join() override;
    bool isStranger() const override { return OtherNodes::areAllStrange(); }

protected:
    QuirnSocketQueueManager(unsigned numWorkers, const MemoryBuffer *key);
    ~QuirnSocketQueueManager() override;

    const MemoryBuffer *const key; // of the packets; null: not encrypted

private:
    class Reader;

    void threadmain() override; // the clock's
    void tick(byte *buffer);
    template <class F> void go(F step);
    unsigned read(byte *buffer, unsigned ms, SocketEndpoint &from);
    void process(const byte *received, unsigned length, const SocketEndpoint &from, Reader *by);
    void serve(Owned<ISerializedQuirnQueryPacket> request, QuirnQueue &queue) NEEDS_LOCK(crit);
    bool takeOver(ISerializedQuirnQueryPacket &request, QuirnQueue &queue) NEEDS_LOCK(crit);
    void forEachWorker(QuirnQueue &queue, const std::function<bool(CQuirnWorker &)> &visit);
    CQuirnWorker::Abort abortRunning(const QuirnPacketHeader &header, QuirnQueue &queue,
                                     const CQuirnWorker::AbortTest &mayAbort);
    bool openPacket(const byte *received, unsigned length, const SocketEndpoint &from, MemoryBuffer &packet)
        NEEDS_LOCK(crit);
    void tellUnreadable(ServerIdentifier node) const;
    void refuse(const char *why, const QuirnPacketHeader &header) NEEDS_LOCK(crit);
    void tryProcess(MemoryBuffer &message, const SocketEndpoint &from) NEEDS_LOCK(crit);
    void processMessage(MemoryBuffer &message, const SocketEndpoint &from) NEEDS_LOCK(crit);
    void processCallback(MemoryBuffer &message);
    void processForAllChannels(MemoryBuffer &message, QuirnQueue &queue);
    void processRequest(MemoryBuffer &message, const SocketEndpoint &from, QuirnQueue &queue) NEEDS_LOCK(crit);

    bool wasTaken(const QuirnPacketHeader &header, const QuirnQueue &queue) const;
    bool isHeldHere(const QuirnPacketHeader &header, unsigned mySubChannel, QuirnQueue &queue) NEEDS_LOCK(crit);
    bool isServed(const QuirnPacketHeader &header, bool isRetry, unsigned mySubChannel, QuirnQueue &queue);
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

    std::vector<Owned<Reader>> readers;
    std::atomic<unsigned> reading{0}; // those that do not serve
    std::atomic<bool> anyRead{false}; // by them since the clock's last tick

    Mutex crit; // one packet at a time
    Condition clock;
    Reader *reader GUARDED_BY(crit) = nullptr; // who has brought it; null: the clock
    unsigned nextTick GUARDED_BY(crit) = 0;    // msTick
    unsigned quietTicks GUARDED_BY(crit) = 0;
    DelayedPacketQueueManager delayed GUARDED_BY(crit);
    struct Unacknowledged
    {
        Linked<ISerializedQuirnQueryPacket> request;
        QuirnPacketHeader header; // as it came
        unsigned mySubChannel;
        unsigned due; // msTick
    };
    std::deque<Unacknowledged> unacknowledged GUARDED_BY(crit); // all wait for the same time: in order
    std::vector<uint64_t> recent GUARDED_BY(crit); // hashes of the last requests, each in a place of its own
    uint64_t refused GUARDED_BY(crit) = 0;
    OtherNodes otherNodes GUARDED_BY(crit);
    LongRequests longRequests GUARDED_BY(crit);
    TimeDivisionTracker timeTracker GUARDED_BY(crit);

    const std::unique_ptr<byte[]> clockBuffer{new byte[maxAgentPacketSize]};
    CThreadedPersistent clockThread;
};
