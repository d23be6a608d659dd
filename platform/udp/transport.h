// Requests to agents and their replies. The engine implements the queue manager.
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

using ruid_t = uint32_t;          // identifies a request of this server; 0, 1 and 2 are never used for one
constexpr ruid_t discardRuid = 1; // its collator gets the replies that nobody waits for

// A file operation for which an agent has asked the server, and whose answer is still missing.
class IPendingCallback : public IInterface
{
public:
    // Returns false after the timeout. If an exception came instead of an answer, it is thrown.
    virtual bool wait(unsigned msecs) = 0;
    virtual MemoryBuffer &queryData() = 0;
};

class IQuirnOutputQueueManager : public IInterface
{
public:
    virtual void sendPacket(IQuirnQueryPacket *packet, const IQuirnContextLogger &logctx) = 0;
    // Fills in which agents should get a request. Senders call this if others see the packet before it is sent.
    virtual void address(QuirnPacketHeader &) {}
    // "I beat you to it": tells the other agents of the channel that this one has started on the request.
    virtual void sendIbyti(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx, unsigned subChannel) = 0;
    virtual void sendAbort(const QuirnPacketHeader &header, const IQuirnContextLogger &logctx) = 0;
    virtual void sendAbortCallback(const QuirnPacketHeader &header, const char *lfn,
                                   const IQuirnContextLogger &logctx) = 0;
    // Returns a new reference.
    [[nodiscard]] virtual IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                                             const IQuirnContextLogger &logctx) = 0;
    virtual bool replyPending(const QuirnPacketHeader &header) = 0;
    virtual bool abortCompleted(const QuirnPacketHeader &header) = 0;
    virtual void start() = 0;
    virtual void stop() = 0;
    virtual void join() = 0;
    virtual IReceiveManager *queryReceiveManager() = 0;
    // Returns a borrowed object, which is valid until it is removed.
    virtual IPendingCallback *notePendingCallback(const QuirnPacketHeader &header, const char *lfn) = 0;
    virtual void removePendingCallback(IPendingCallback *callback) = 0;
    virtual void abortPendingData(const SocketEndpoint &endpoint) = 0;
    // Returns true if what was last sent to the server of this request did not reach it.
    virtual bool isServerLost(const QuirnPacketHeader &) { return false; }
    /// Gives requests to the workers that wait for a thread of this process, if it has not come for a while. Threads
    /// that work for long call this about every millisecond.
    virtual void handOverHeld() {}
    /// Returns true if all other nodes that were heard of lately have another packet key, so that they cannot read
    /// requests of this node.
    virtual bool isStranger() const { return false; }
};
// Created at start-up, which also owns it. Null after shutdown.
extern IQuirnOutputQueueManager *QOQ;
