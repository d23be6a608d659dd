/*
 * Packs short replies into one datagram, sends it straight to the port the request came from, and
 * unpacks it at the waiting reader. ShortReplies gathers replies behind small heads and seals them
 * in send; ReplySocket::receive reads a datagram, checks its origin and run, and hands it to
 * splitReplies. Received bytes stay in a memory block that the resulting messages link to, or are
 * copied if they exceed a block. ReplySockets lends each socket to one run at a time and takes it
 * back for reuse.
 */
#include "platform/udp/replysocket.h"
#include "platform/observe/keepgoing.h"
#include "platform/udp/letothersrun.h"
#include <netinet/in.h>
#include <sys/time.h>

namespace {

IUdpSocket *openSocket()
{
    const IpAddress own = myNode.getIpAddress();
    return createUdpSocket(0, &own);
}

bool isInCluster(ServerIdentifier node)
{
    Owned<const ITopologyServer> nodes(getTopology());
    return nodes->isAgent(node) || nodes->isServer(node);
}

/// Comes before each reply.
struct ReplyHead
{
    // These lengths come from the network, so splitReplies checks them before use. headerLength
    // and metaLength are counted within length.
    uint32_t length, headerLength, metaLength;
    uint32_t unused = 0;
};

} // namespace

std::vector<Message> splitReplies(const Datagram &datagram, quirnmem::DataBlock *block)
{
    std::vector<Message> replies;
    for (const byte *place = datagram.content, *end = place + datagram.length; place != end;) {
        ReplyHead head;
        if (size_t(end - place) < sizeof(head))
            return {};
        memcpy(&head, place, sizeof(head));
        const size_t space = ShortReplies::spaceFor(head.length);
        // The sum is formed in 64 bits, because two large 32-bit lengths could wrap around and
        // pass. One bad length discards the whole datagram, including replies already split off.
        if (space > size_t(end - place) || uint64_t(head.headerLength) + head.metaLength > head.length)
            return {};
        Message &reply = replies.emplace_back();
        reply.headerLength = head.headerLength;
        reply.metaLength = head.metaLength;
        // Each part holds its own link to the block, so the block lives until the last of these
        // replies is released.
        if (block)
            reply.parts.push_back({Linked(block), place + sizeof(head), 0, head.length});
        else
            reply.parts = storeInPieces(place + sizeof(head), head.length, 0);
        // The header must lie entirely in the first part, also when the content was stored in
        // several pieces.
        if (reply.parts.empty() || head.headerLength > reply.parts.front().length)
            return {};
        place += space;
    }
    return replies;
}

// ---- Replies that go together --------------------------------------------------------------------------------------

ShortReplies::ShortReplies(ServerIdentifier node, ServerIdentifier receiver, ruid_t ruid)
{
    head.kind = DatagramKind::replies;
    head.node = node;
    head.receiver = receiver;
    head.ruid = ruid;
}

void ShortReplies::add(const byte *bytes, size_t length, size_t headerLength, size_t metaLength)
{
    const ReplyHead own{uint32_t(length), uint32_t(headerLength), uint32_t(metaLength)};
    static_assert(sizeof(own) == headLength);
    static constexpr byte padding[8]{};
    content.ensureCapacity(spaceFor(length));
    content.append(sizeof(own), &own).append(length, bytes);
    // Fills up to the next multiple of 8. A reply of 20 bytes takes 16 + 24 = 40, so 4 zero bytes
    // follow it.
    content.append(spaceFor(length) - sizeof(own) - length, padding);
}

bool ShortReplies::send(IUdpSocket &from, const SocketEndpoint &to, const MemoryBuffer *key) const
{
    MemoryBuffer sealed;
    sealDatagram(head, content.toByteArray(), content.length(), key, sealed);
    const IpAddress own = head.node.getIpAddress(); // the address from which the reader expects it
    try {
        if (!from.write(to, sealed.length(), sealed.toByteArray(), &own))
            return false;
    } catch (IException *e) { // the socket was closed, and will be opened again
        e->Release();
        return false;
    }
    dataPacketsSent.fetch_add(1, std::memory_order_relaxed);
    return true;
}

// ---- The reader's end ----------------------------------------------------------------------------------------------

ReplySocket::ReplySocket(const MemoryBuffer *key) : key(key), socket(openSocket()) {}

/// True if another node has sent datagrams that are longer than a block of this node. The first of them is lost, and
/// its request is sent again. Before that, readers need not be prepared for long ones.
static std::atomic<bool> comeLong{false};

/// Returns false if nothing came in time.
bool ReplySocket::read(unsigned ms, byte *place, size_t room, size_t &length, ServerIdentifier &from)
{
    // Zero means polling and leaves the socket's timeout alone, since MSG_DONTWAIT is used below.
    if (ms && ms != timeout) {
        // A zero timeval makes the system wait without limit. 1500 ms becomes 1 s and 500000 µs.
        const timeval limit{ms == WAIT_FOREVER ? 0 : ms / 1000, ms == WAIT_FOREVER ? 0 : ms % 1000 * 1000};
        if (setsockopt(socket->queryHandle(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit)) != 0)
            return false; // it could wait for ever
        timeout = ms;
    }
    sockaddr_in address{};
    socklen_t addressLength = sizeof(address);
    if (ms)
        letOthersRun();
    // With MSG_TRUNC the result is the datagram's real length, even if only part of it fitted. The
    // caller compares it with the room to notice a loss.
    const ssize_t got = recvfrom(socket->queryHandle(), place, room, MSG_TRUNC | (ms ? 0 : MSG_DONTWAIT),
                                 reinterpret_cast<sockaddr *>(&address), &addressLength);
    if (got < 0)
        return false;
    length = size_t(got);
    from.netAddress = ntohl(address.sin_addr.s_addr);
    return true;
}

std::vector<Message> ReplySocket::receive(ruid_t ruid, unsigned ms)
{
    // A block that was not handed to replies is still here from the last call and is used again.
    if (!block)
        block.take(bufferManager->allocate());
    const size_t blockSize = quirnmem::DataBlock::dataSize();
    const bool mayBeLong = comeLong.load(std::memory_order_relaxed);
    if (mayBeLong && !longRoom)
        longRoom = std::make_unique<byte[]>(longestDatagram);
    byte *const place = mayBeLong ? longRoom.get() : block->data();
    const size_t room = mayBeLong ? longestDatagram : blockSize;
    size_t length;
    ServerIdentifier from;
    Datagram datagram;
    if (!read(ms, place, room, length, from))
        return {};
    if (length > room) {
        if (length <= longestDatagram)
            comeLong = true;
        return {};
    }
    // The node named in the head must match the address the datagram came from.
    if (!readDatagram(place, length, key, opened, datagram) || datagram.head.kind != DatagramKind::replies ||
        datagram.head.node != from || datagram.head.receiver != myNode || !isInCluster(from))
        return {};
    dataPacketsReceived.fetch_add(1, std::memory_order_relaxed);
    if (datagram.head.ruid != ruid) {
        unwantedDiscarded.fetch_add(1, std::memory_order_relaxed);
        return {};
    }
    if (datagram.length > blockSize)
        return splitReplies(datagram, nullptr);
    // Decrypted or long-room content lies outside the block. It is moved there, which the check
    // above has shown to fit, so that replies can link to it.
    if (key || mayBeLong) {
        memcpy(block->data(), datagram.content, datagram.length);
        datagram.content = block->data();
    }
    // Gives up the member, so the next call allocates a new block instead of overwriting these
    // replies.
    const Owned<quirnmem::DataBlock> taken = std::move(block);
    return splitReplies(datagram, taken.get());
}

// An empty datagram to the socket's own port ends a blocking recvfrom. It holds no head, so
// receive returns nothing.
void ReplySocket::wakeReader() { socket->write({myNode.getIpAddress(), socket->queryPort()}, 0, nullptr); }

std::unique_ptr<ReplySocket> ReplySockets::take()
{
    {
        LockScope block(lock);
        if (!unused.empty()) {
            std::unique_ptr<ReplySocket> socket = std::move(unused.back());
            unused.pop_back();
            return socket;
        }
        if (made == most)
            return {};
        unused.reserve(made + 1); // makes sure that each socket can be given back
        // Claims a place under the lock before the socket is opened outside it, so that concurrent
        // callers cannot exceed the limit.
        made++;
    }
    try {
        return std::make_unique<ReplySocket>(key);
    } catch (...) { // without a socket, replies still come over the link
        logCaught("Could not open a socket for replies");
        LockScope block(lock);
        // Returns the claimed place, so a later call can try again.
        made--;
        return {};
    }
}

void ReplySockets::giveBack(std::unique_ptr<ReplySocket> socket)
{
    LockScope block(lock);
    // Needs no allocation, because take has reserved room for as many sockets as were made.
    unused.push_back(std::move(socket));
}
