// Sends replies of agents, and collects the replies to a server's requests. The in-process transport implements these
// interfaces, too.
#pragma once
#include "platform/rowmem/blocks.h"
#include "platform/udp/messagecursor.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

class IException;
class IUdpSocket;
class IpAddress;
class TokenBucket;

/// A reply that has arrived completely. Any thread can use it.
class IMessageResult : public IInterface
{
public:
    /// Returns a new reference; may be called once. The cursor keeps the result alive, and the rows can outlive both.
    [[nodiscard]] virtual IMessageUnpackCursor *getCursor(quirnmem::IRowManager *rowManager) const = 0;
    virtual const void *getMessageHeader(unsigned &length) const = 0;   // has 64 bytes; length 0: missing
    virtual const void *getMessageMetadata(unsigned &length) const = 0; // length 0: there is none
    virtual void discard() const = 0; // call this if nobody needs the result; it is counted in unwantedDiscarded
};

/// Collects the replies to one request. One thread reads them, and any thread may interrupt it.
class IMessageCollator : public IInterface
{
public:
    /// Returns a reference that the caller owns. Returns null after the timeout, or if only parts of a reply have
    /// arrived. In the latter case anyActivity is true.
    virtual IMessageResult *getNextResult(unsigned timeoutMs, bool &anyActivity) = 0;
    /// The next wait throws this exception once. Takes ownership of it. Null means an interrupted-semaphore exception.
    virtual void interrupt(IException *exception) = 0;
    virtual ruid_t queryRUID() const = 0;

    // Short replies may be sent to a socket that belongs to the reader. Only collators of a receive manager that have a
    // listener support this.
    // Returns the socket from which to send requests. If an agent answers quickly, its reply comes to this socket, and
    // otherwise in the usual way. Returns null if there is no socket. It lives as long as the collator.
    virtual IUdpSocket *openReplySocket() { return nullptr; }
    /// Waits for replies at this socket. Returns how many have come, and adds them to the queue. Also returns 0 if it
    /// was woken.
    virtual unsigned receiveReplies(unsigned) { return 0; }
    virtual void wakeReceiver() {} // any thread may call this
    virtual unsigned queryBytesReceived() const = 0;
    virtual unsigned queryDuplicates() const = 0;
    virtual unsigned queryResends() const = 0;
};

/// Is notified of replies by the thread that receives them.
class IReplyListener
{
public:
    virtual void repliesArrived(unsigned count) = 0; // an exception is reported like a reply

protected:
    ~IReplyListener() = default;
};

class IReceiveManager : public IInterface
{
public:
    /// Returns a new reference. Replaces an existing collator with the same uid. A listener is for readers that wait
    /// elsewhere. It is called until the collator is detached.
    [[nodiscard]] virtual IMessageCollator *createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                                                  IReplyListener *listener = nullptr) = 0;
    /// After this call, no thread of the transport uses the collator or its row manager.
    virtual void detachCollator(const IMessageCollator *collator) = 0;
};

/// Sends replies to servers. Any thread can use it. `request` is a number by which the sender identifies the request
/// that is answered.
class ISendManager : public IInterface
{
public:
    /// Returns a new reference, and copies the header. Queue 0 is for replies out of band. They are sent first, never
    /// wait for room, and are not found by isQueued.
    virtual IMessagePacker *openPacker(ruid_t ruid, uint64_t request, const void *header, unsigned headerLength,
                                       ServerIdentifier destination, unsigned queue) = 0;
    // Returns true if a reply has not arrived completely.
    virtual bool isQueued(uint64_t request, ServerIdentifier destination) = 0;
    virtual bool dropQueued(uint64_t request, ServerIdentifier destination) = 0; // true: there was a reply
    virtual void dropAll(ServerIdentifier destination) = 0;
    // Returns true if the node did not answer when something was last sent to it.
    virtual bool isLost(ServerIdentifier destination) = 0;
};

// These return new references. Both ends of a link need the same value of `encrypted`.
IReceiveManager *createReceiveManager(int serverFlowPort, int dataPort, int clientFlowPort, unsigned queueSize,
                                      bool encrypted);
/// Takes a reference to the bucket, which may be null.
ISendManager *createSendManager(int flowPort, int dataPort, int clientFlowPort, unsigned queueSize, unsigned numQueues,
                                const IpAddress &ownIp, TokenBucket *bucket, bool encrypted);

extern quirnmem::IDataBlockSource *const bufferManager; // the memory for packets
StringBuffer &queryMemoryPoolStats(StringBuffer &out);  // appends how much memory packets and rows use
