#pragma once
#include "platform/rowmem/blocks.h"
#include "platform/udp/datagram.h"
#include "platform/udp/datagramsocket.h"
#include "platform/udp/transport.h"
#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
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
    };
    class Batch;

    Slot &slotOf(uint32_t seq) { return window[seq % linkWindow]; }
    void waitForRoom(std::unique_lock<std::mutex> &block, unsigned queue);
    bool isIdle() const { return base == next && !waiting; }
    bool maySend() const { return distance(sendNo, limit) > 0; }
    bool hasPlace() const { return next - base < linkWindow; }

    void sendAllowed(std::unique_lock<std::mutex> &block);
    bool takeLost(uint32_t &seq);
    bool takeWaiting(uint32_t &seq);
    unsigned chooseQueue();
    DatagramHead makeHead() const;
    void transmit(uint32_t seq, Batch &batch);
    void ask(unsigned flags);

    void arrived(Slot &slot);
    void forget(const OutgoingReply &reply);
    void append(std::deque<OutgoingPart> &queue, std::vector<OutgoingPart> &parts);
    void removeDropped();
    void clear();

    const std::shared_ptr<SendContext> context;
    const ServerIdentifier to;
    std::mutex lock; // of all that follows
    std::condition_variable room;
    bool closed = false;
    bool sending = false; // somebody does, and looks again before ending

    std::array<std::deque<OutgoingPart>, 3> queues;
    unsigned waiting = 0; // parts in them
    unsigned inRow = 0;   // parts taken from a queue while a lower one had some, too
    std::unordered_multimap<uint64_t, std::shared_ptr<OutgoingReply>> answers; // by request, until they have arrived

    std::array<Slot, linkWindow> window;
    uint32_t base = 0, next = 0; // the seqs in use
    unsigned lost = 0;           // slots marked so
    uint32_t sendNo = 0;         // of the next transmission
    uint32_t limit = udpMinSlotsPerSender;
    bool asked = false;     // the receiver knows that there is more
    uint32_t askedWith = 0; // sendNo of the last part that told it

    PeerSession peer;
    uint32_t lastPermit = 0;
    unsigned heard = 0; // msTick of the last permit, or of when there was nothing to send
    unsigned quiet = 0; // the same, or the last late question
    unsigned patience = udpRequestTimeout;
    std::atomic<bool> receiverLost{false}; // it was silent for udpRequestDeadTimeout, and still is
};
