#pragma once

// Requests that are too long for one datagram. They travel in pieces of a fixed size; only the last piece may be
// shorter. Each piece has the header of the request, the u32 number of the piece, a u64 checksum of everything that
// follows the header in the request, and the bytes of the piece. The header still contains the length of the whole
// request.
//
// The network cuts datagrams into fragments if they are longer than its packets, and some firewalls and tunnels drop
// all fragments. So a request that has to be repeated is sent in pieces that need no fragments.

#include "kzn/kzn/packetheader.h"
#include "kzn/kznqueue/agentsocket.h"
#include "platform/core/buffer.h"
#include "platform/io/crypt.h"

#include <atomic>
#include <functional>
#include <list>
#include <vector>

constexpr unsigned longestRequest = 16 << 20;
// the content may be encrypted, and then all of it again
constexpr unsigned longestUncut = maxAgentPacketSize - 2 * aesOverhead;

enum class PieceSize : unsigned
{
    whenTooLong = 16 << 10,
    withoutFragments = 1 << 10
};
/// `packet` is the whole request. Each piece is valid during its call.
void forEachPiece(const QuirnPacketHeader &packet, PieceSize size,
                  const std::function<void(const MemoryBuffer &piece)> &send);

/// Finds out whether fragments reach the other nodes. Any thread.
class FragmentLoss
{
public:
    /// Call this when a request to other nodes was answered or acknowledged.
    static void noteArrived(const QuirnPacketHeader &request, bool wasRepeated);
    /// Whether a request of that length needs fragments.
    static bool areNeeded(unsigned length);
    /// Whether requests that needed fragments have only arrived when they were repeated. This is forgotten after some
    /// minutes.
    static bool areLost();
    static void forget() { inARow = since = 0; }

private:
    // Maybe only some nodes get no fragments, so one channel is watched at a time.
    static inline std::atomic<unsigned> watched{0};
    static inline std::atomic<unsigned> inARow{0}; // requests for it that arrived only when repeated
    static inline std::atomic<unsigned> since{0};  // msTick; 0: no fragments get lost
};

/// Puts pieces together. The pieces that arrived are kept when a server sends its request again, so a few lost
/// datagrams do not matter. Requests that stay incomplete for a few seconds are dropped.
///
/// The checksum keeps an agent from combining pieces that were encrypted at different times, by the server and by an
/// agent that passes the request on.
class LongRequests
{
public:
    /// Returns whether a datagram of that length is only a piece of its request.
    static bool isPiece(const QuirnPacketHeader &header, unsigned length)
    {
        return header.packetlength <= longestRequest && length < header.packetlength;
    }

    /// Returns true if this was the last missing piece. The whole request then replaces it.
    bool complete(MemoryBuffer &piece);
    void forgetOld() { forgetSilent(5000); }

private:
    struct Incomplete
    {
        QuirnPacketHeader header;
        hash64_t checksum;
        unsigned pieceSize;
        MemoryBuffer packet;
        byte *bytes;           // of the whole request
        std::vector<bool> has; // which pieces have arrived
        size_t missing;
        unsigned lastPiece; // when the last piece came, as msTick
    };
    Incomplete *find(const QuirnPacketHeader &header, hash64_t checksum, unsigned pieceSize);
    void forgetSilent(unsigned ms);
    void forget(std::list<Incomplete>::iterator request);

    std::list<Incomplete> requests; // the oldest first
    uint64_t size = 0;              // of all requests, in bytes
};
