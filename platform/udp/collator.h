#pragma once
#include "platform/threads/semaphore.h"
#include "platform/udp/datagram.h"
#include "platform/udp/messages.h"
#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <vector>

class ReplySocket;
class ReplySockets;

/// A reply, as far as it has arrived.
struct Message
{
    struct Part
    {
        Owned<quirnmem::DataBlock> block;
        const byte *data; // points into the block
        uint32_t number;
        uint32_t length;
        uint32_t offset = 0; // offset of this piece within the part
    };
    std::vector<Part> parts; // if a part is too long for the blocks of this node, it has several pieces here
    uint32_t arrived = 0, expected = 0;
    uint32_t headerLength = 0, metaLength = 0;

    /// Puts the parts in order. Returns false if they are not a valid reply.
    bool complete();
};

/// Stores a part in one block, or in several if it is longer than a block of this node. Returns nothing if there is no
/// memory for it.
std::vector<Message::Part> storeInPieces(const byte *content, uint32_t length, uint32_t number);

class MessageCollator final : public CInterfaceOf<IMessageCollator>
{
public:
    MessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid, IReplyListener *listener = nullptr,
                    std::shared_ptr<ReplySockets> sockets = {});
    ~MessageCollator() override;

    // The receiving thread calls these with a lock, which is also needed to detach the collator.
    /// Takes ownership of the pieces of one part.
    void add(const DatagramHead &head, std::vector<Message::Part> &&pieces);
    void wakeReader(); // to be called after one or more calls of `add`
    void noteRepeated() { duplicates.fetch_add(1, std::memory_order_relaxed); }

    IMessageResult *getNextResult(unsigned timeoutMs, bool &anyActivity) override;
    unsigned add(std::vector<Message> &&replies); // called by the reader; returns how many replies there were
    IUdpSocket *openReplySocket() override;
    unsigned receiveReplies(unsigned timeoutMs) override;
    void wakeReceiver() override;
    void interrupt(IException *exception) override { arrived.interrupt(exception); }
    ruid_t queryRUID() const override { return ruid; }
    unsigned queryBytesReceived() const override { return bytesReceived.load(std::memory_order_relaxed); }
    unsigned queryDuplicates() const override { return duplicates.load(std::memory_order_relaxed); }
    unsigned queryResends() const override { return resends.load(std::memory_order_relaxed); }

    Owned<MessageCollator> next; // next in the list; guarded by the lock of the list

private:
    struct Key
    {
        uint64_t session;
        uint32_t node, message;
        auto operator<=>(const Key &) const = default;
    };
    bool deliver(Message &&message, bool outOfBand);
    void refuseMore();

    const Linked<quirnmem::IRowManager> rowManager; // null: the memory of the blocks is not counted
    const ruid_t ruid;
    IReplyListener *const listener; // null: the reader waits in this object
    const std::shared_ptr<ReplySockets> sockets;
    std::unique_ptr<ReplySocket> replySocket; // threads that open it, or wake its reader, hold a lock of the caller
    // The receiving thread uses these.
    std::map<Key, Message> incomplete;
    unsigned unsignalled = 0;

    InterruptableSemaphore arrived{0, OnInterrupt::consume}; // counts `messages`
    Mutex lock;
    std::list<Message> messages GUARDED_BY(lock);
    std::atomic<bool> memLimitExceeded{false};
    std::atomic<bool> activity{false}; // whether parts have arrived since the reader last looked
    std::atomic<unsigned> bytesReceived{0}, duplicates{0}, resends{0};
};
