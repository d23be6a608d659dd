#pragma once
#include "platform/udp/collator.h"

// Short replies
//
// An agent that answers at once sends what fits one datagram straight back to the port that the request came from: no
// other thread has to wake for it, and nothing acknowledges it. It may get lost like the request itself, and the server
// then asks again. Its way:
//
//   1. The server sends the first request of a channel from its reader's socket (IMessageCollator::openReplySocket).
//   2. The agent's receiver keeps the port with the request, until that comes again.
//   3. The worker that has served it hands the port to the reply (IMessagePacker::answerAt).
//   4. The reply goes there, with what the agent has logged in front of it (IMessagePacker::flushBehind).
//   5. The reader waits at his socket (IMessageCollator::receiveReplies), and finds both as if they had come otherwise.
//
// All others go by the link, which loses none (sendlink.h): longer ones; those to further requests, as nobody reads the
// socket while their reader works on rows; those that took so long that the server may have asked again; and any when
// there is no socket, or the system refuses the datagram.

/// Where one run at a time sends requests from, and where its reader waits for short replies.
class ReplySocket
{
public:
    explicit ReplySocket(const MemoryBuffer *key); // null: nothing is encrypted

    IUdpSocket &querySocket() { return *socket; }
    /// Waits for replies to that run; empty when time is up or somebody wakes the reader. Others are dropped.
    std::vector<Message> receive(ruid_t ruid, unsigned ms);
    void wakeReader(); // any thread

private:
    bool read(unsigned ms, byte *place, size_t room, size_t &length, ServerIdentifier &from);

    const MemoryBuffer *const key;
    const Owned<IUdpSocket> socket;
    unsigned timeout = 0; // set for the socket
    Owned<quirnmem::DataBlock> block;
    std::unique_ptr<byte[]> longRoom; // for datagrams that no block holds
    MemoryBuffer opened;
};

/// Empty when a length is wrong. Copies none if `datagram` lies in that block. Without a block, all are copied.
std::vector<Message> splitReplies(const Datagram &datagram, quirnmem::DataBlock *block);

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
    Mutex lock;
    std::vector<std::unique_ptr<ReplySocket>> unused GUARDED_BY(lock);
    unsigned made GUARDED_BY(lock) = 0;
};

/// Replies to one run that go together in one datagram.
class ShortReplies
{
public:
    ShortReplies(ServerIdentifier node, ServerIdentifier receiver, ruid_t ruid);

    void add(const byte *content, size_t length, size_t headerLength, size_t metaLength);
    bool send(IUdpSocket &from, const SocketEndpoint &to, const MemoryBuffer *key) const; // false: it could not

    /// With what stands in front of it, and behind it so that the next one is aligned.
    static constexpr size_t spaceFor(size_t length) { return headLength + (length + 7) / 8 * 8; }

private:
    static constexpr size_t headLength = 16;

    DatagramHead head;
    MemoryBuffer content;
};
