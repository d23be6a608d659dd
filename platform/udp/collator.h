#pragma once
#include "platform/threads/semaphore.h"
#include "platform/udp/datagram.h"
#include "platform/udp/messages.h"
#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <vector>

class ReplySocket;
class ReplySockets;

/// A reply, as far as it has arrived.
struct Message
{
    struct Part
    {
        Owned<quirnmem::DataBlock> block;
        const byte *data; // in the block
        uint32_t number;
        uint32_t length;
        uint32_t offset = 0; // of this piece in the part
    };
    std::vector<Part> parts; // one that no block of this node can hold lies here in several pieces
    uint32_t arrived = 0, expected = 0;
    uint32_t headerLength = 0, metaLength = 0;

    /// Puts the parts in order. False: they do not make up a reply.
    bool complete();
};

/// For a part that is longer than a block of this node. Empty if there is no memory for it.
std::vector<Message::Part> storeInPieces(const byte *content, uint32_t length, uint32_t number);

class MessageCollator final : public CInterfaceOf<IMessageCollator>
{
public:
    MessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid, IReplyListener *listener = nullptr,
                    std::shared_ptr<ReplySockets> sockets = {});
    ~MessageCollator() override;

    // By the receiving thread, which holds a lock that detaching takes, too
    /// Takes the pieces of one part over.
    void add(const DatagramHead &head, std::span<Message::Part> pieces);
    void wakeReader(); // after one or more
    void noteRepeated() { duplicates.fetch_add(1, std::memory_order_relaxed); }

    IMessageResult *getNextResult(unsigned timeoutMs, bool &anyActivity) override;
    unsigned add(std::vector<Message> &&replies); // by the reader; how many there were
    IUdpSocket *openReplySocket() override;
    unsigned receiveReplies(unsigned timeoutMs) override;
    void wakeReceiver() override;
    void interrupt(IException *exception) override { arrived.interrupt(exception); }
    ruid_t queryRUID() const override { return ruid; }
    unsigned queryBytesReceived() const override { return bytesReceived.load(std::memory_order_relaxed); }
    unsigned queryDuplicates() const override { return duplicates.load(std::memory_order_relaxed); }
    unsigned queryResends() const override { return resends.load(std::memory_order_relaxed); }

    Owned<MessageCollator> next; // in its list, under the lock of that

private:
    struct Key
    {
        uint64_t session;
        uint32_t node, message;
        auto operator<=>(const Key &) const = default;
    };
    bool deliver(Message &&message, bool outOfBand);
    void refuseMore();

    const Linked<quirnmem::IRowManager> rowManager; // null: the blocks count for nobody
    const ruid_t ruid;
    IReplyListener *const listener; // null: the reader waits here
    const std::shared_ptr<ReplySockets> sockets;
    std::unique_ptr<ReplySocket> replySocket; // who opens it, or wakes its reader, does so under one lock of his own
    // The receiving thread's
    std::map<Key, Message> incomplete;
    unsigned unsignalled = 0;

    InterruptableSemaphore arrived{0, OnInterrupt::consume}; // counts `messages`
    Mutex lock;
    std::list<Message> messages GUARDED_BY(lock);
    std::atomic<bool> memLimitExceeded{false};
    std::atomic<bool> activity{false}; // parts came since the reader last looked
    std::atomic<unsigned> bytesReceived{0}, duplicates{0}, resends{0};
};
