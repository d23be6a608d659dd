#pragma once
#include "platform/udp/datagram.h"
#include <bitset>
#include <unordered_map>

/// What a receiver knows of one sender.
///
/// Every part that arrives is marked by its seq. `base` is the first seq that is missing, and no seq from base +
/// linkWindow on can have been sent. A permit tells the sender all this, and how much more it may send. It has to be
/// sent at once if the sender waits for it or if a new gap was found, and otherwise after udpFlowAckTimeout.
class ReceiveLink
{
public:
    explicit ReceiveLink(ServerIdentifier node) : node(node) {}

    /// Records what the head says. Returns false if the datagram is from an earlier life of the sender.
    bool note(const DatagramHead &head, unsigned now);
    /// Returns false if the part has arrived before, or cannot have been sent.
    bool isNew(uint32_t seq) const { return seq - base < linkWindow && !marked[seq % linkWindow]; }
    /// Call this when the part was taken, or was there already.
    void mark(uint32_t seq);

    bool needsPermitNow(const DatagramHead &head);
    bool hasUnacknowledged() const { return unacknowledged != 0; }
    /// Allows the sender `share` more transmissions than those that have arrived.
    Permit makePermit(unsigned share);

    /// Returns how many transmissions above the guaranteed share the sender may still make.
    unsigned unused() const
    {
        int32_t more = distance(highest + 1 + udpMinSlotsPerSender, limit);
        return more > 0 ? unsigned(more) : 0;
    }
    /// Returns how many parts the sender has waiting, or twice what it has sent since the last permit. So a sender of
    /// many short replies is not stopped again and again.
    unsigned demand() const { return std::max(waiting, 2 * unacknowledged); }
    /// Returns how much its replies usually need. If this is allowed in advance, they need not begin with a question.
    unsigned usualDemand() const { return usual; }
    bool isWaiting() const { return waiting != 0; }
    unsigned silence(unsigned now) const { return now - session.lastHeard(); }

    const ServerIdentifier node;
    bool permitScheduled = false;

private:
    bool contradicts(const DatagramHead &question, unsigned now) const;
    void restart(const DatagramHead &head);
    void advance(uint32_t to);

    PeerSession session;
    uint32_t base = 0;
    std::bitset<linkWindow> marked; // by seq % linkWindow
    unsigned ahead = 0;             // how many are marked
    uint32_t highest = 0;           // the highest sendNo that has arrived
    unsigned risen = 0;             // msTick of the last change of `highest`
    uint32_t settled = 0;
    uint32_t limit = 0;
    uint32_t permits = 0;
    uint32_t missingSince = 0; // the value of `base` that the sender was told is missing
    bool toldMissing = false;
    unsigned waiting = 0;
    unsigned unacknowledged = 0; // parts since the last permit
    unsigned usual = 0;          // the highest `waiting` of late
};

/// Divides the room in the receive socket among the senders.
class ReceiveLinks
{
public:
    explicit ReceiveLinks(unsigned slots) : slots(slots) {}

    /// Returns null if the node is not in the topology.
    ReceiveLink *find(ServerIdentifier node);
    /// Returns how many transmissions a sender may make beyond those that have arrived.
    unsigned shareOf(const ReceiveLink &link, unsigned now) const;

    unsigned slots; // how many datagrams fit into the socket's buffer

private:
    std::unordered_map<uint32_t, ReceiveLink> links; // by address; has at most the nodes of the topology
};
