// Requests to agents and their replies: the queue manager that the engine implements.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/udp/settings.h"
#include "platform/udp/topology.h"

class IMessagePacker;
class IQuirnContextLogger;
class IQuirnQueryPacket;
class IReceiveManager;
class QuirnPacketHeader;

using ruid_t = uint32_t;          // names a request of this server; 0, 1 and 2 are never given to one
constexpr ruid_t discardRuid = 1; // its collator gets the replies that nobody waits for

// A file operation that an agent asked the server for, and waits to be answered.
class IPendingCallback : public IInterface
{
public:
    // False: timed out. Throws an exception that came instead of the answer.
    virtual bool wait(unsigned msecs) = 0;
    virtual MemoryBuffer &queryData() = 0;
};

class IQuirnOutputQueueManager : public IInterface
{
public:
    virtual void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) = 0;
    // Lists the agents that are to get a request. For senders whose packet others see before it is sent.
    virtual void address(QuirnPacketHeader &) {}
    // "I beat you to it": tells the channel's other agents that this one has started the request.
    virtual void sendIbyti(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx, unsigned subChannel) = 0;
    virtual void sendAbort(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx) = 0;
    virtual void sendAbortCallback(const QuirnPacketHeader &header, const char *lfn,
                                   const IQuirnContextLogger &logctx) = 0;
    // A new reference.
    [[nodiscard]] virtual IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                                             const IQuirnContextLogger &logctx) = 0;
    virtual bool replyPending(const QuirnPacketHeader &header) = 0;
    virtual bool abortCompleted(const QuirnPacketHeader &header) = 0;
    virtual void start() = 0;
    virtual void stop() = 0;
    virtual void join() = 0;
    virtual IReceiveManager *queryReceiveManager() = 0;
    // Borrowed until it is removed.
    virtual IPendingCallback *notePendingCallback(const QuirnPacketHeader &header, const char *lfn) = 0;
    virtual void removePendingCallback(IPendingCallback *callback) = 0;
    virtual void abortPendingData(const SocketEndpoint &endpoint) = 0;
    // What was last sent to the server that asked has found nobody.
    virtual bool isServerLost(const QuirnPacketHeader &) { return false; }
    /// All other nodes that were heard lately have another packet key: nobody can read what it asks them.
    virtual bool isStranger() const { return false; }
};
// Set at start-up and owned there; null after shutdown.
extern IQuirnOutputQueueManager *QOQ;
