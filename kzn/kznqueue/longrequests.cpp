#include "kzn/kznqueue/longrequests.h"

#include "platform/core/clock.h"

#include <algorithm>

namespace {

constexpr unsigned headerSize = sizeof(QuirnPacketHeader), pieceSize = 16 << 10;
constexpr uint64_t mostKept = 4 * uint64_t(longestRequest); // bytes that a node keeps, of all incomplete requests

unsigned countPieces(unsigned packetLength) { return (packetLength - headerSize + pieceSize - 1) / pieceSize; }

} // namespace

void forEachPiece(const QuirnPacketHeader &packet, const std::function<void(const MemoryBuffer &piece)> &send)
{
    constexpr unsigned sentAtOnce = 8; // the receiver's socket has room for these
    const byte *start = reinterpret_cast<const byte *>(&packet);
    const unsigned count = countPieces(packet.packetlength);
    for (unsigned i = 0; i < count; ++i) {
        if (i && i % sentAtOnce == 0)
            sleepMs(1);
        const unsigned place = headerSize + i * pieceSize;
        MemoryBuffer piece(headerSize, start);
        piece.append(i).append(std::min(pieceSize, packet.packetlength - place), start + place);
        send(piece);
    }
}

LongRequests::Incomplete &LongRequests::find(const QuirnPacketHeader &header)
{
    for (Incomplete &request : requests)
        if (request.header.matchPacket(header) && request.header.activityId == header.activityId &&
            request.header.packetlength == header.packetlength)
            return request;
    while (!requests.empty() && size + header.packetlength > mostKept)
        forget(requests.begin());
    const unsigned count = countPieces(header.packetlength);
    Incomplete &added = requests.emplace_back();
    added.header = header;
    added.bytes = static_cast<byte *>(added.packet.reserve(header.packetlength));
    added.has.resize(count);
    added.missing = count;
    size += header.packetlength;
    return added;
}

bool LongRequests::complete(MemoryBuffer &piece)
{
    QuirnPacketHeader header;
    unsigned number;
    piece.read(headerSize, &header).read(number);
    const unsigned length = piece.remaining();
    const uint64_t place = headerSize + uint64_t(number) * pieceSize;
    REQUIRE(place < header.packetlength && length == std::min<uint64_t>(pieceSize, header.packetlength - place));

    Incomplete &request = find(header);
    request.lastPiece = msTick();
    if (!request.has[number]) {
        request.has[number] = true;
        --request.missing;
        memcpy(request.bytes + place, piece.take(length), length);
    }
    if (request.missing)
        return false;
    memcpy(request.bytes, &header, headerSize); // the latest header shows which agents have failed
    piece.swap(request.packet);
    forget(std::find_if(requests.begin(), requests.end(), [&](Incomplete &each) { return &each == &request; }));
    return true;
}

void LongRequests::forget(std::list<Incomplete>::iterator request)
{
    size -= request->header.packetlength;
    requests.erase(request);
}

void LongRequests::forgetOld()
{
    constexpr int longestSilence = 5000; // ms
    for (auto request = requests.begin(); request != requests.end();) {
        const auto next = std::next(request);
        if (int(msTick() - request->lastPiece) > longestSilence)
            forget(request);
        request = next;
    }
}
