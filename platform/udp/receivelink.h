#pragma once
#include "platform/udp/datagram.h"
#include <bitset>
#include <unordered_map>

/// What a receiver knows of one sender.
///
/// Every part that arrives is marked by its seq. `base` is the first one that is missing, and nothing from
/// base + linkWindow on can have been sent. A permit tells the sender all this, and how far it may go on. It is due at
/// once when the sender waits for it or when something new is missing, else after udpFlowAckTimeout.
class ReceiveLink
{
public:
    explicit ReceiveLink(ServerIdentifier node) : node(node) {}

    /// Takes note of what the head tells. False: the datagram is from an earlier life of the sender.
    bool note(const DatagramHead &head, unsigned now);
    /// False: the part has arrived before, or cannot have been sent.
    bool isNew(uint32_t seq) const { return seq - base < linkWindow && !marked[seq % linkWindow]; }
    /// The part has been taken, or was there before.
    void mark(uint32_t seq);

    bool needsPermitNow(const DatagramHead &head);
    bool hasUnacknowledged() const { return unacknowledged != 0; }
    /// The sender may make `share` more transmissions than those seen.
    Permit makePermit(unsigned share);

    /// Transmissions above the least share that it may make unseen.
    unsigned unused() const
    {
        int32_t more = distance(highest + 1 + udpMinSlotsPerSender, limit);
        return more > 0 ? unsigned(more) : 0;
    }
    /// What it has waiting, or twice what it sent since the last permit: then a sender of many short replies is not
    /// stopped after each few of them.
    unsigned demand() const { return std::max(waiting, 2 * unacknowledged); }
    /// What its replies ask for as a rule: with room for that they need not begin with a question.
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
    unsigned ahead = 0;             // marked ones
    uint32_t highest = 0;           // sendNo
    unsigned risen = 0;             // msTick, when that last rose
    uint32_t settled = 0;
    uint32_t limit = 0;
    uint32_t permits = 0;
    uint32_t missingSince = 0; // the base for which the sender was told that it is missing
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

    /// Null: it is no node of the topology.
    ReceiveLink *find(ServerIdentifier node);
    /// Transmissions that a sender may make beyond those seen.
    unsigned shareOf(const ReceiveLink &link, unsigned now) const;

    unsigned slots; // datagrams that the socket holds

private:
    std::unordered_map<uint32_t, ReceiveLink> links; // by address; grows with the topology only
};
