#pragma once
#include "platform/udp/collator.h"

// Short replies
//
// If an agent can answer at once, and the reply fits into one datagram, it sends the reply directly to the port from
// which the request came. Then no other thread has to be woken. The reply is not acknowledged. It may get lost like the
// request itself, and the server then asks again. The steps are:
//
//   1. The server sends the first request of a channel from its reader's socket (IMessageCollator::openReplySocket).
//   2. The agent's receiver stores the port with the request, until the request comes again.
//   3. The worker that has served the request passes the port to the reply (IMessagePacker::answerAt).
//   4. The reply is sent there, after what the agent has logged (IMessagePacker::flushBehind).
//   5. The reader waits at its socket (IMessageCollator::receiveReplies), and gets both as if they had come over the
//      link.
//
// All other replies use the link, which loses none (sendlink.h):
// - replies that are too long;
// - replies to further requests, because nobody reads the socket while the reader processes rows;
// - replies that took so long that the server may have asked again;
// - all replies, if there is no socket or the system refuses the datagram.

/// The socket from which a run sends requests, and at which its reader waits for short replies. Only one run uses it at
/// a time.
class ReplySocket
{
public:
    explicit ReplySocket(const MemoryBuffer *key); // null: datagrams are not encrypted

    IUdpSocket &querySocket() { return *socket; }
    /// Waits for replies to this run. Returns nothing after the timeout, or if another thread wakes the reader. Replies
    /// to other runs are dropped.
    std::vector<Message> receive(ruid_t ruid, unsigned ms);
    void wakeReader(); // any thread may call this

private:
    bool read(unsigned ms, byte *place, size_t room, size_t &length, ServerIdentifier &from);

    const MemoryBuffer *const key;
    const Owned<IUdpSocket> socket;
    unsigned timeout = 0; // the timeout that is set for the socket
    Owned<quirnmem::DataBlock> block;
    std::unique_ptr<byte[]> longRoom; // for datagrams that are longer than a block
    MemoryBuffer opened;
};

/// Returns nothing if a length is wrong. If `datagram` is in the given block, the replies refer to it. Without a block,
/// they are copied.
std::vector<Message> splitReplies(const Datagram &datagram, quirnmem::DataBlock *block);

/// Keeps the sockets that no run uses. Any thread can use it.
class ReplySockets
{
public:
    explicit ReplySockets(const MemoryBuffer *key) : key(key) {}

    std::unique_ptr<ReplySocket> take(); // null: there are enough sockets
    void giveBack(std::unique_ptr<ReplySocket> socket);

private:
    static constexpr unsigned most = 256;

    const MemoryBuffer *const key;
    Mutex lock;
    std::vector<std::unique_ptr<ReplySocket>> unused GUARDED_BY(lock);
    unsigned made GUARDED_BY(lock) = 0;
};

/// Replies to one run that are sent together in one datagram.
class ShortReplies
{
public:
    ShortReplies(ServerIdentifier node, ServerIdentifier receiver, ruid_t ruid);

    void add(const byte *content, size_t length, size_t headerLength, size_t metaLength);
    bool send(IUdpSocket &from, const SocketEndpoint &to, const MemoryBuffer *key) const; // false: it could not be sent

    /// Returns the size with the head before the reply, and with padding after it, so that the next one is aligned.
    static constexpr size_t spaceFor(size_t length) { return headLength + (length + 7) / 8 * 8; }

private:
    static constexpr size_t headLength = 16;

    DatagramHead head;
    MemoryBuffer content;
};
