#pragma once
#include "platform/udp/collator.h"

/// Where one run at a time sends requests from, and where its reader waits for short replies.
///
/// An agent that answers at once sends what fits one datagram straight back to the port that the request came from: no
/// other thread has to wake for it, and nothing acknowledges it. It may get lost like the request itself, and the
/// server then asks again.
class ReplySocket
{
public:
    explicit ReplySocket(const MemoryBuffer *key); // null: nothing is encrypted

    IUdpSocket &querySocket() { return *socket; }
    /// Waits for replies to that run; empty when time is up or somebody wakes the reader. Others are dropped.
    std::vector<Message> receive(ruid_t ruid, unsigned ms);
    void wakeReader(); // any thread

private:
    bool read(unsigned ms, size_t &length, ServerIdentifier &from);

    const MemoryBuffer *const key;
    const Owned<IUdpSocket> socket;
    unsigned timeout = 0; // set for the socket
    Owned<quirnmem::DataBlock> block;
    MemoryBuffer opened;
};

/// Copies none: `datagram` lies in the block. Empty when a length is wrong.
std::vector<Message> splitReplies(const Datagram &datagram, quirnmem::DataBlock &block);

/// Those that no run uses are kept. Any thread.
class ReplySockets
{
public:
    explicit ReplySockets(const MemoryBuffer *key) : key(key) {}

    std::unique_ptr<ReplySocket> take(); // null: there are enough
    void giveBack(std::unique_ptr<ReplySocket> socket);

private:
    static constexpr unsigned most = 256;

    const MemoryBuffer *const key;
    std::mutex lock;
    std::vector<std::unique_ptr<ReplySocket>> unused;
    unsigned made = 0;
};

/// Replies to one run that go together in one datagram.
class ShortReplies
{
public:
    explicit ShortReplies(ServerIdentifier node, ruid_t ruid);

    void add(const byte *content, size_t length, size_t headerLength, size_t metaLength);
    bool send(IUdpSocket &from, const SocketEndpoint &to, const MemoryBuffer *key) const; // false: it could not

    /// With what stands in front of it, and behind it so that the next one is aligned.
    static constexpr size_t spaceFor(size_t length) { return headLength + (length + 7) / 8 * 8; }

private:
    static constexpr size_t headLength = 16;

    DatagramHead head;
    MemoryBuffer content;
};
