/*
 * Splits requests that are too long for one datagram and puts them together again on the other
 * side. forEachPiece sends numbered pieces with a checksum of the content; LongRequests::complete
 * copies each to its place and returns the whole packet once none is missing. The number also
 * tells the size of the pieces, so the receiver can compute each place without having seen the
 * others. FragmentLoss counts long requests that arrived only after a repeat, and from that
 * decides whether fragments get lost.
 */
#include "kzn/kznqueue/longrequests.h"

#include "platform/core/clock.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"
#include "platform/udp/settings.h"

#include <algorithm>

namespace {

constexpr unsigned headerSize = sizeof(QuirnPacketHeader);
constexpr uint64_t mostKept = 4 * uint64_t(longestRequest); // bytes that a node keeps, of all incomplete requests
constexpr unsigned isShort = 1u << 31;                      // in the number of a piece: it needs no fragments

// Rounds up: 40000 bytes after the header make 3 pieces of 16384. The packet must be at least as
// long as its header, or the subtraction wraps around.
unsigned countPieces(unsigned packetLength, unsigned pieceSize)
{
    return (packetLength - headerSize + pieceSize - 1) / pieceSize;
}

} // namespace

void forEachPiece(const QuirnPacketHeader &packet, PieceSize size,
                  const std::function<void(const MemoryBuffer &piece)> &send)
{
    const unsigned pieceSize = unsigned(size), sizeMark = size == PieceSize::withoutFragments ? isShort : 0;
    const unsigned sentAtOnce = sizeMark ? 64 : 8; // the receiver's socket has room for these
    const byte *start = reinterpret_cast<const byte *>(&packet);
    const unsigned count = countPieces(packet.packetlength, pieceSize);
    // Leaves out the header, which may differ when the request is sent again. Pieces of both
    // attempts still fit together then.
    const hash64_t checksum = hashBytes64(packet.packetlength - headerSize, start + headerSize, 0);
    for (unsigned i = 0; i < count; ++i) {
        // With 20 pieces of 16 KiB, it pauses before number 8 and number 16.
        if (i && i % sentAtOnce == 0)
            sleepMs(1);
        const unsigned place = headerSize + i * pieceSize;
        MemoryBuffer piece(headerSize, start);
        piece.append(i | sizeMark)
            .append(checksum)
            .append(std::min(pieceSize, packet.packetlength - place), start + place);
        send(piece);
    }
}

/// Returns null if there is no room for another request.
LongRequests::Incomplete *LongRequests::find(const QuirnPacketHeader &header, hash64_t checksum, unsigned pieceSize)
{
    for (Incomplete &request : requests)
        if (request.checksum == checksum && request.pieceSize == pieceSize && request.header.matchPacket(header) &&
            request.header.activityId == header.activityId && request.header.packetlength == header.packetlength)
            return &request;
    // Requests that have begun to arrive come first. If they had to make room for new ones, many long requests could
    // push each other out again and again. The server sends the new one again.
    constexpr unsigned longSilence = 1000; // ms
    if (size + header.packetlength > mostKept)
        forgetSilent(longSilence);
    if (size + header.packetlength > mostKept)
        return nullptr;
    const unsigned count = countPieces(header.packetlength, pieceSize);
    // If an allocation below throws, the half-made entry disappears with this list, and `requests`
    // and `size` are unchanged. The splice moves the node itself, so `request` stays valid.
    std::list<Incomplete> added(1); // until there is memory for all of it
    Incomplete &request = added.front();
    request.header = header;
    request.checksum = checksum;
    request.pieceSize = pieceSize;
    request.bytes = static_cast<byte *>(request.packet.reserve(header.packetlength));
    request.has.resize(count);
    request.missing = count;
    requests.splice(requests.end(), added);
    size += header.packetlength;
    return &request;
}

bool LongRequests::complete(MemoryBuffer &piece)
{
    QuirnPacketHeader header;
    unsigned number;
    hash64_t checksum;
    piece.read(headerSize, &header).read(number).read(checksum);
    const unsigned length = piece.remaining();
    const unsigned pieceSize = unsigned(number & isShort ? PieceSize::withoutFragments : PieceSize::whenTooLong);
    number &= ~isShort;
    // In 64 bits, since the number comes from the datagram and the product could exceed 32 bits.
    const uint64_t place = headerSize + uint64_t(number) * pieceSize;
    // Keeps the copy below inside the packet and the number inside `has`. It also ensures that the
    // packet is longer than its header, as countPieces needs.
    REQUIRE(place < header.packetlength && length == std::min<uint64_t>(pieceSize, header.packetlength - place));

    Incomplete *const found = find(header, checksum, pieceSize);
    if (!found)
        return false;
    Incomplete &request = *found;
    // A piece that came before counts too: the server is still sending, so the request is not
    // silent.
    request.lastPiece = msTick();
    if (!request.has[number]) {
        request.has[number] = true;
        --request.missing;
        memcpy(request.bytes + place, piece.take(length), length);
    }
    if (request.missing)
        return false;
    memcpy(request.bytes, &header, headerSize); // the latest header shows which agents have failed
    // The packet has to be taken out before forget, which destroys the entry and with it
    // `request`.
    piece.swap(request.packet);
    forget(std::find_if(requests.begin(), requests.end(), [&](Incomplete &each) { return &each == &request; }));
    return true;
}

void LongRequests::forget(std::list<Incomplete>::iterator request)
{
    size -= request->header.packetlength;
    requests.erase(request);
}

void LongRequests::forgetSilent(unsigned ms)
{
    for (auto request = requests.begin(); request != requests.end();) {
        // Taken first, because forget makes the iterator invalid.
        const auto next = std::next(request);
        // The unsigned difference stays right when msTick wraps around.
        if (msTick() - request->lastPiece > ms)
            forget(request);
        request = next;
    }
}

// ---- Fragments ------------------------------------------------------------------------------------------------------

bool FragmentLoss::areNeeded(unsigned length) { return length > mtu_size; }

// Takes eight repeated arrivals in a row on the watched channel as proof. If the eighth arrives at
// the first attempt, the count returns to 0, and the next repeated request chooses the channel to
// watch. Arrivals on other channels change nothing during a run.
void FragmentLoss::noteArrived(const QuirnPacketHeader &request, bool wasRepeated)
{
    constexpr unsigned enough = 8;
    if (!areNeeded(request.packetlength))
        return;
    if (wasRepeated && !inARow)
        watched = request.channel;
    if (watched != request.channel)
        return;
    if (!wasRepeated) {
        // Reads first, so that the usual case does not write to a value that threads share.
        if (inARow.load(std::memory_order_relaxed))
            inARow = 0;
    } else if (++inARow == enough && !areLost()) {
        // At least 1, because 0 means that no loss was noticed.
        since = std::max(msTick(), 1u);
        logOperatorWarning("Requests of more than %u bytes only reach other nodes in pieces: the network drops "
                           "fragments of datagrams (see mtuPayload)",
                           mtu_size);
    }
}

bool FragmentLoss::areLost()
{
    constexpr unsigned rememberedMs = 600000;
    const unsigned noticed = since.load(std::memory_order_relaxed);
    if (!noticed)
        return false;
    if (msTick() - noticed < rememberedMs)
        return true;
    // Clears the count as well, so another eight repeated arrivals are needed before the loss is
    // noticed again.
    forget(); // the next long requests show whether it is still so
    return false;
}
