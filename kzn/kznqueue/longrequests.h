#pragma once

// Requests that are too long for one datagram. They travel in pieces of a fixed size, of which the last may be shorter.
// In each piece the header of the request is followed by the u32 number of the piece and its bytes. The header still
// tells the length of the whole request, so that nodes of earlier builds drop the pieces.

#include "kzn/kzn/packetheader.h"
#include "kzn/kznqueue/agentsocket.h"
#include "platform/core/buffer.h"
#include "platform/io/crypt.h"

#include <functional>
#include <list>
#include <vector>

constexpr unsigned longestRequest = 16 << 20;
constexpr unsigned longestUncut = maxAgentPacketSize - 2 * aesOverhead; // its content may be encrypted, then all of it

/// `packet` is the whole request. Each piece is valid during its call.
void forEachPiece(const QuirnPacketHeader &packet, const std::function<void(const MemoryBuffer &piece)> &send);

/// Puts pieces together. Pieces that arrived are kept when a server sends its request again, so a few lost datagrams do
/// not matter. Requests that do not become whole within a few seconds are forgotten.
class LongRequests
{
public:
    /// Whether a datagram of that length is a part of its request.
    static bool isPiece(const QuirnPacketHeader &header, unsigned length)
    {
        return header.packetlength > longestUncut && header.packetlength <= longestRequest &&
               length < header.packetlength;
    }

    /// True: this was the last piece that was missing, and the whole request replaces it.
    bool complete(MemoryBuffer &piece);
    void forgetOld();

private:
    struct Incomplete
    {
        QuirnPacketHeader header;
        MemoryBuffer packet;
        byte *bytes;           // of it
        std::vector<bool> has; // by piece
        size_t missing;
        unsigned lastPiece; // msTick
    };
    Incomplete &find(const QuirnPacketHeader &header);
    void forget(std::list<Incomplete>::iterator request);

    std::list<Incomplete> requests; // the oldest first
    uint64_t size = 0;              // of all
};
