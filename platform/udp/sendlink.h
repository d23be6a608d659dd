#pragma once
#include "platform/core/descriptor.h"
#include "platform/rowmem/blocks.h"
#include "platform/udp/datagram.h"
#include "platform/udp/datagramsocket.h"
#include "platform/udp/transport.h"
#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <sys/eventfd.h>
#include <unordered_map>
#include <vector>

/// A reply that is being sent.
struct OutgoingReply
{
    uint64_t request = 0; // the request that it answers; 0: isQueued does not look for it
    ruid_t ruid = 0;
    uint32_t message = 0;
    uint32_t parts = 0;
    uint32_t headerLength = 0, metaLength = 0;
    unsigned queue = 0;
    unsigned left = 0; // parts that have not arrived yet
    bool dropped = false;
};

/// One part of a reply. Its block begins with room for the head.
struct OutgoingPart
{
    std::shared_ptr<OutgoingReply> reply;
    Owned<quirnmem::DataBlock> block;
    uint32_t number = 0;
    uint32_t length = 0; // without the head
};

/// Data that all links of a manager share.
struct SendContext
{
    SendContext(ServerIdentifier node, uint64_t session, int dataPort, int questionPort, unsigned queueSize,
                const MemoryBuffer *key, int permitPort, const IpAddress &own)
        : node(node), session(session), dataPort(dataPort), questionPort(questionPort), queueSize(queueSize), key(key),
          socket(permitPort, own, udpFlowSocketsSize, udpLocalWriteSocketSize)
    {
    }

    /// Call this after there was nothing to send: whoever calls `tick` may be sleeping for long.
    void wakeTicker()
    {
        if (sleepsLong && sleepsLong.exchange(false))
            eventfd_write(wake.query(), 1);
    }

    const ServerIdentifier node;
    const uint64_t session;
    const int dataPort, questionPort;
    const unsigned queueSize;
    const MemoryBuffer *const key; // null: datagrams are not encrypted
    DatagramSocket socket;
    const Descriptor wake{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    std::atomic<bool> sleepsLong{false};
};

/// Sends replies to one node.
///
/// Parts wait in queues. When a part is sent for the first time, it gets a seq and a slot in the window, which it keeps
/// until it has arrived. It is sent again only if it is proven to be lost: something that was sent well after it has
/// arrived, or the receiver has answered a question that was asked after it. A timeout proves nothing. The part may be
/// waiting in the socket of a slow receiver, and repeating it would only add to the load.
///
/// Some networks only carry datagrams up to a certain length. Then a part gets lost every time, although shorter ones
/// arrive. It would keep its place in the window forever, and soon stop the link. So its reply is dropped, and from
/// then on replies are sent in short parts. When the server asks again, the request is served again.
///
/// The thread that brings new parts or a permit also sends what may be sent, so that replies do not wait for another
/// thread. Only one thread sends at a time, and does so without the lock. What other threads add in the meantime is
/// sent with the next system call.
class SendLink
{
public:
    SendLink(std::shared_ptr<SendContext> context, ServerIdentifier to) : context(std::move(context)), to(to) {}

    /// Waits until the queue has room for the reply, and then adds all of it. Throws 3041 if this takes too long.
    /// Several replies for the same queue may be passed together.
    void send(std::vector<OutgoingPart> &&parts);
    bool isQueued(uint64_t request);
    bool dropQueued(uint64_t request);
    void dropAll();
    bool isLost() const { return receiverLost; }
    bool needsShortParts() const { return losesLong; }
    ServerIdentifier queryNode() const { return context->node; }
    ServerIdentifier queryReceiver() const { return to; }
    const MemoryBuffer *queryKey() const { return context->key; }
    void close(); // threads that wait for room get an error

    void receive(const Datagram &datagram, unsigned now); // handles a permit
    /// Returns false if there is nothing to send. Otherwise, call it again after udpRequestTimeout / 2 at the latest.
    bool tick();

private:
    struct Slot
    {
        OutgoingPart part; // no block: it has arrived
        uint32_t sendNo = 0;
        bool lost = false, repeated = false;
        unsigned losses = 0;
        uint32_t firstLoss = 0; // the sendNo of the first loss
        unsigned lostSince = 0; // msTick of the first loss
    };
    class Batch;

    Slot &slotOf(uint32_t seq) NEEDS_LOCK(lock) { return window[seq % linkWindow]; }
    void waitForRoom(unsigned queue) NEEDS_LOCK(lock);
    bool isIdle() const NEEDS_LOCK(lock) { return base == next && !waiting; }
    bool maySend() const NEEDS_LOCK(lock) { return distance(sendNo, limit) > 0; }
    bool hasPlace() const NEEDS_LOCK(lock) { return next - base < linkWindow; }

    void sendAllowed() NEEDS_LOCK(lock); // releases the lock in between
    bool takeLost(uint32_t &seq) NEEDS_LOCK(lock);
    bool takeWaiting(uint32_t &seq) NEEDS_LOCK(lock);
    unsigned chooseQueue() NEEDS_LOCK(lock);
    DatagramHead makeHead() const NEEDS_LOCK(lock);
    void transmit(uint32_t seq, Batch &batch) NEEDS_LOCK(lock);
    void ask(unsigned flags) NEEDS_LOCK(lock);

    void arrived(Slot &slot) NEEDS_LOCK(lock);
    void advanceBase() NEEDS_LOCK(lock);
    bool cannotArrive(Slot &slot, unsigned now) const NEEDS_LOCK(lock);
    void giveUp(const OutgoingPart &part, unsigned now) NEEDS_LOCK(lock);
    void forget(const OutgoingReply &reply) NEEDS_LOCK(lock);
    void append(std::deque<OutgoingPart> &queue, std::vector<OutgoingPart> &parts) NEEDS_LOCK(lock);
    void removeDropped() NEEDS_LOCK(lock);
    void clear() NEEDS_LOCK(lock);

    const std::shared_ptr<SendContext> context;
    const ServerIdentifier to;
    Mutex lock;
    Condition room;
    bool closed GUARDED_BY(lock) = false;
    bool sending GUARDED_BY(lock) = false; // another thread is sending, and looks for more before it ends

    std::array<std::deque<OutgoingPart>, 3> queues GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0; // parts in the queues
    unsigned waiters GUARDED_BY(lock) = 0; // threads that wait for room
    unsigned inRow GUARDED_BY(lock) = 0;   // parts taken from a queue in a row while a lower one had some, too
    /// Replies that have not arrived yet, by request.
    std::unordered_multimap<uint64_t, std::shared_ptr<OutgoingReply>> answers GUARDED_BY(lock);

    std::array<Slot, linkWindow> window GUARDED_BY(lock);
    uint32_t base GUARDED_BY(lock) = 0, next GUARDED_BY(lock) = 0; // the range of seqs in use
    unsigned lost GUARDED_BY(lock) = 0;                            // slots that are marked as lost
    uint32_t sendNo GUARDED_BY(lock) = 0;                          // the number of the next transmission
    uint32_t lastArrived GUARDED_BY(lock) = 0;                     // the highest sendNo of a part that has arrived
    uint32_t limit GUARDED_BY(lock) = udpMinSlotsPerSender;
    bool asked GUARDED_BY(lock) = false;     // the receiver knows that there are more parts
    uint32_t askedWith GUARDED_BY(lock) = 0; // the sendNo of the last part that said so

    PeerSession peer GUARDED_BY(lock);
    uint32_t lastPermit GUARDED_BY(lock) = 0;
    unsigned heard GUARDED_BY(lock) = 0; // msTick of the last permit, or of when there was nothing to send
    unsigned quiet GUARDED_BY(lock) = 0; // the same, or msTick of the last late question if that was later
    unsigned patience GUARDED_BY(lock) = udpRequestTimeout;
    std::atomic<bool> receiverLost{false}; // it was silent for udpRequestDeadTimeout, and still is

    std::atomic<bool> losesLong{false};
    unsigned losesLongSince GUARDED_BY(lock) = 0; // msTick since when long datagrams get lost
};
