// Replies of agents: how they are sent, and how a server's request gathers its own. The in-process transport implements
// these interfaces too.
#pragma once
#include "platform/rowmem/blocks.h"
#include "platform/udp/messagecursor.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

class IException;
class IUdpSocket;
class IpAddress;
class TokenBucket;

/// One reply that has arrived whole. Any thread.
class IMessageResult : public IInterface
{
public:
    /// A new reference, once. It keeps the result alive; the rows outlive both.
    [[nodiscard]] virtual IMessageUnpackCursor *getCursor(quirnmem::IRowManager *rowManager) const = 0;
    virtual const void *getMessageHeader(unsigned &length) const = 0;   // 64 bytes; length 0: missing
    virtual const void *getMessageMetadata(unsigned &length) const = 0; // length 0: none
    virtual void discard() const = 0;                                   // nobody wants it: counts in unwantedDiscarded
};

/// Gathers the replies to one request. One thread reads; any may interrupt it.
class IMessageCollator : public IInterface
{
public:
    /// The caller's reference. Null: timed out, or parts of a reply arrived, and then anyActivity is true.
    virtual IMessageResult *getNextResult(unsigned timeoutMs, bool &anyActivity) = 0;
    /// The next wait throws it, once. Takes it over; null: an interrupted-semaphore exception.
    virtual void interrupt(IException *exception) = 0;
    virtual ruid_t queryRUID() const = 0;

    // Short replies may come to a socket of the reader's own. Of a receive manager's collators with a listener
    /// Requests that are sent from it are answered there if that is quick, else as ever. Null: there is none. Lives as
    /// long as the collator.
    virtual IUdpSocket *openReplySocket() { return nullptr; }
    /// Waits there. How many replies came, which are now in the queue; 0 also when it was woken.
    virtual unsigned receiveReplies(unsigned) { return 0; }
    virtual void wakeReceiver() {} // any thread
    virtual unsigned queryBytesReceived() const = 0;
    virtual unsigned queryDuplicates() const = 0;
    virtual unsigned queryResends() const = 0;
};

/// Hears of replies on the thread that receives them.
class IReplyListener
{
public:
    virtual void repliesArrived(unsigned count) = 0; // or an exception, which counts as one

protected:
    ~IReplyListener() = default;
};

class IReceiveManager : public IInterface
{
public:
    /// A new reference. Replaces a collator of the same uid. A listener is for readers who wait elsewhere; it is used
    /// until the collator is detached.
    [[nodiscard]] virtual IMessageCollator *createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                                                  IReplyListener *listener = nullptr) = 0;
    /// Afterwards no thread of the transport uses the collator or its row manager.
    virtual void detachCollator(const IMessageCollator *collator) = 0;
};

/// Sends replies to servers. Any thread. `request` is the sender's own name for what a reply answers.
class ISendManager : public IInterface
{
public:
    /// A new reference; copies the header. Queue 0 is for what is out of band: it goes first, never waits for room, and
    /// is no answer to ask for.
    virtual IMessagePacker *openPacker(ruid_t ruid, uint64_t request, const void *header, unsigned headerLength,
                                       ServerIdentifier destination, unsigned queue) = 0;
    virtual bool isQueued(uint64_t request, ServerIdentifier destination) = 0;   // not yet arrived in full
    virtual bool dropQueued(uint64_t request, ServerIdentifier destination) = 0; // true: there was some
    virtual void dropAll(ServerIdentifier destination) = 0;
    virtual bool isLost(ServerIdentifier destination) = 0; // it did not answer what was last sent
};

// New references. Both ends of a link must agree on `encrypted`.
IReceiveManager *createReceiveManager(int serverFlowPort, int dataPort, int clientFlowPort, unsigned queueSize,
                                      bool encrypted);
/// The bucket is linked, and may be null.
ISendManager *createSendManager(int flowPort, int dataPort, int clientFlowPort, unsigned queueSize, unsigned numQueues,
                                const IpAddress &ownIp, TokenBucket *bucket, bool encrypted);

extern quirnmem::IDataBlockSource *const bufferManager; // the memory of packets
StringBuffer &queryMemoryPoolStats(StringBuffer &out);  // its use, and that of rows, as text
