#pragma once

#include "kzn/kzn/packetheader.h"
#include "platform/core/buffer.h"

#include <memory>

class SocketEndpoint;

/// Decides which packets this node's agents take: they have to be whole, to come from a node of the cluster that may
/// send them, and to be for this node. With a key, they also have to be sealed with it. All others are dropped.
class PacketGate
{
public:
    /// @param key  null if packets are not encrypted; borrowed
    explicit PacketGate(const MemoryBuffer *key);
    ~PacketGate();

    /// Appends the packet as it was before it was sealed. Returns false if the agents must not take it. What was
    /// received has at least the length of a header.
    bool open(const byte *received, unsigned length, const SocketEndpoint &from, MemoryBuffer &packet);
    /// Logs that a packet is dropped. `why` follows the words "a packet".
    void refuse(const char *why, const QuirnPacketHeader &header);
    /// Takes notice of replies: whoever has sent one has the same key. Call this now and then.
    void noteReplies();
    /// Returns whether the other nodes seem to have another key.
    static bool areAllStrange();

private:
    class OtherNodes;

    void tellUnreadable(ServerIdentifier node) const;

    const MemoryBuffer *const key;
    const std::unique_ptr<OtherNodes> others;
    uint64_t refused = 0;
};

/// Returns the agent that sent the notice: the lowest field of the retry word that is set. Returns NotFound if the
/// header lists no such agent.
unsigned senderOf(const QuirnPacketHeader &notice);
