#pragma once
#include "platform/rowmem/blocks.h"
#include "platform/udp/datagram.h"
#include "platform/udp/datagramsocket.h"
#include "platform/udp/transport.h"
#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <unordered_map>
#include <vector>

/// A reply that is being sent.
struct OutgoingReply
{
    uint64_t request = 0; // what it answers; 0: nobody asks for it
    ruid_t ruid = 0;
    uint32_t message = 0;
    uint32_t parts = 0;
    uint32_t headerLength = 0, metaLength = 0;
    unsigned queue = 0;
    unsigned left = 0; // parts that have not arrived
    bool dropped = false;
};

/// One part. Its block begins with room for the head.
struct OutgoingPart
{
    std::shared_ptr<OutgoingReply> reply;
    Owned<quirnmem::DataBlock> block;
    uint32_t number = 0;
    uint32_t length = 0; // without the head
};

/// What all links of a manager share.
struct SendContext
{
    SendContext(ServerIdentifier node, uint64_t session, int dataPort, int questionPort, unsigned queueSize,
                const MemoryBuffer *key, int permitPort, const IpAddress &own)
        : node(node), session(session), dataPort(dataPort), questionPort(questionPort), queueSize(queueSize), key(key),
          socket(permitPort, own, udpFlowSocketsSize, udpLocalWriteSocketSize)
    {
    }

    const ServerIdentifier node;
    const uint64_t session;
    const int dataPort, questionPort;
    const unsigned queueSize;
    const MemoryBuffer *const key; // null: nothing is encrypted
    DatagramSocket socket;
};

/// Replies on their way to one node.
///
/// Parts wait in queues. Once sent for the first time a part has a seq and a slot in the window until it has arrived.
/// It is sent again when it is proven lost: when something sent well after it has arrived, or when the receiver has
/// answered a question that was asked after it. Time alone proves nothing: it may merely wait in a slow receiver's
/// socket, and would drown it when it came again.
///
/// A part may get lost every time, although shorter ones arrive: some networks only carry datagrams up to a length. It
/// would keep its place in the window for ever, and soon stop the link. So its reply is dropped, and from then on
/// replies go in short parts. When the server asks again, the request is served again.
///
/// Whoever brings work or a permit sends what may be sent, so that no reply waits for a thread. One does it at a time,
/// without the lock; what others bring meanwhile goes with the next call to the system.
class SendLink
{
public:
    SendLink(std::shared_ptr<SendContext> context, ServerIdentifier to) : context(std::move(context)), to(to) {}

    /// Waits until the reply's queue has room; then all of it goes in. Error 3041 when that takes too long. Several
    /// replies may stand behind each other, of one queue.
    void send(std::vector<OutgoingPart> &&parts);
    bool isQueued(uint64_t request);
    bool dropQueued(uint64_t request);
    void dropAll();
    bool isLost() const { return receiverLost; }
    bool needsShortParts() const { return losesLong; }
    ServerIdentifier queryNode() const { return context->node; }
    ServerIdentifier queryReceiver() const { return to; }
    const MemoryBuffer *queryKey() const { return context->key; }
    void close(); // those who wait for room fail

    void receive(const Datagram &datagram, unsigned now); // a permit
    void tick();                                          // at least every udpRequestTimeout / 2

private:
    struct Slot
    {
        OutgoingPart part; // without a block: it has arrived
        uint32_t sendNo = 0;
        bool lost = false, repeated = false;
        unsigned losses = 0;
        uint32_t firstLoss = 0; // its sendNo
        unsigned lostSince = 0; // msTick
    };
    class Batch;

    Slot &slotOf(uint32_t seq) NEEDS_LOCK(lock) { return window[seq % linkWindow]; }
    void waitForRoom(unsigned queue) NEEDS_LOCK(lock);
    bool isIdle() const NEEDS_LOCK(lock) { return base == next && !waiting; }
    bool maySend() const NEEDS_LOCK(lock) { return distance(sendNo, limit) > 0; }
    bool hasPlace() const NEEDS_LOCK(lock) { return next - base < linkWindow; }

    void sendAllowed() NEEDS_LOCK(lock); // leaves it meanwhile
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
    bool sending GUARDED_BY(lock) = false; // somebody does, and looks again before ending

    std::array<std::deque<OutgoingPart>, 3> queues GUARDED_BY(lock);
    unsigned waiting GUARDED_BY(lock) = 0; // parts in them
    unsigned inRow GUARDED_BY(lock) = 0;   // parts taken from a queue while a lower one had some, too
    /// By request, until they have arrived.
    std::unordered_multimap<uint64_t, std::shared_ptr<OutgoingReply>> answers GUARDED_BY(lock);

    std::array<Slot, linkWindow> window GUARDED_BY(lock);
    uint32_t base GUARDED_BY(lock) = 0, next GUARDED_BY(lock) = 0; // the seqs in use
    unsigned lost GUARDED_BY(lock) = 0;                            // slots marked so
    uint32_t sendNo GUARDED_BY(lock) = 0;                          // of the next transmission
    uint32_t lastArrived GUARDED_BY(lock) = 0;                     // the highest sendNo of a part that has
    uint32_t limit GUARDED_BY(lock) = udpMinSlotsPerSender;
    bool asked GUARDED_BY(lock) = false;     // the receiver knows that there is more
    uint32_t askedWith GUARDED_BY(lock) = 0; // sendNo of the last part that told it

    PeerSession peer GUARDED_BY(lock);
    uint32_t lastPermit GUARDED_BY(lock) = 0;
    unsigned heard GUARDED_BY(lock) = 0; // msTick of the last permit, or of when there was nothing to send
    unsigned quiet GUARDED_BY(lock) = 0; // the same, or the last late question
    unsigned patience GUARDED_BY(lock) = udpRequestTimeout;
    std::atomic<bool> receiverLost{false}; // it was silent for udpRequestDeadTimeout, and still is

    std::atomic<bool> losesLong{false};
    unsigned losesLongSince GUARDED_BY(lock) = 0; // msTick
};
