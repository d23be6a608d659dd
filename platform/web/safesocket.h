#pragma once

// The connection to a client: native blocks or HTTP, told by the first bytes of each request.
//
// Native blocks begin with 4 bytes, the highest first. 0 ends a reply; from a client it is a status probe, or as an
// answer "no more data". With the top bit clear that many bytes of text follow. With the top bit set the other bits
// count the bytes that follow, and the first of these is the kind:
//
//   'C' client  a request after which another one follows on this connection; one reply answers both
//   'D' server  u64 offset, id, zero byte: asks for the bytes of a stored value from there on
//   'D' client  u64 offset, id, zero byte, data: the answer
//   'E' server  <Exception> element: the request, or what is left of it, failed
//   'H' server  heartbeat
//   'R' server  u32 sequence, name, zero byte, data: a piece of one result

#include "platform/core/buffer.h"
#include "platform/io/socket.h"
#include "platform/threads/lock.h"
#include "platform/threads/sharedcount.h"
#include "platform/web/httphelper.h"
#include "platform/web/unfinishedrequest.h"
#include "platform/web/unsentreply.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>

class HttpReply;
class IContextLogger;
class SocketInput;
enum StatisticKind : uint16_t;

enum SafeSocketError : int
{
    errorBadRequest = 3210, // raised as an ISocketException
    errorClientData = 3211  // the client refused or broke a request for data
};

struct NativeReplyBlock
{
    char kind = 0; // 'R' a result, 'E' an exception; 'T': text, whose blocks name no kind
    unsigned sequence = 0;
    StringAttr name;
    MemoryBuffer data;
};

class SafeSocket : public IInterface
{
public:
    virtual ISocket *querySocket() = 0;
    virtual CriticalSection &queryCrit() = 0; // orders everything that is sent

    // ---- Requests

    /// Reads the next request: `text` gets its body, of a GET the target as sent. False: the client closed before its
    /// first byte. A reply that was not flushed goes out first. Null `http` refuses HTTP. waitMs is for the first
    /// byte; the rest has a time of its own.
    virtual bool readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded,
                              bool &isStatus, unsigned maxBlockSize) = 0;
    /// For a server that does not wait for the rest of a request, either: after so many ms readBlocktms throws
    /// SocketTimeout, and if this returns true another socket on the same connection can go on.
    virtual void setRestWait(unsigned ms) = 0;
    virtual bool takeUnfinished(UnfinishedRequest &out) = 0;
    virtual void goOnWith(UnfinishedRequest &&begun) = 0; // before the first read
    /// Asks a native client for the bytes of a stored value. False: there are no more. Else `block` is malloc memory of
    /// the caller: 'D', the offset, the id with its zero byte, the data.
    virtual bool askClient(const char *id, uint64_t offset, unsigned waitMs, unsigned &length, void *&block) = 0;

    // ---- Replies

    // The reader's, while no run of the request writes.
    virtual void setHttpMode(const char *queryName, bool isArray, const HttpHelper &http) = 0;
    virtual void setHttpKeepAlive(bool on) = 0;

    virtual void setHttpMode(bool on) = 0; // false: what follows goes out as it is, and flush adds nothing
    virtual void setAdaptiveRoot(bool on) = 0;
    virtual HttpReply &queryReply() = 0; // for whoever holds queryCrit()
    virtual void write(const void *data, unsigned length) = 0;
    virtual void write(MemoryBuffer &&taken) = 0;
    /// Text results of native replies. The first source that sends keeps the stream of text until it sends with `last`.
    /// False: another one has it, go on gathering; with `last` the text is kept here and follows.
    virtual bool sendText(const void *source, unsigned length, const void *text, bool last) = 0;
    virtual void sendResult(unsigned sequence, const char *name, unsigned length, const void *data) = 0;
    virtual void flush() = 0; // sends the HTTP reply, once
    /// For a server: writing no longer waits for a client that is slow to read. What it has not taken stays here, for
    /// sendRest. Only a native run whose client is far behind waits, as long as nobody else needs what the run holds.
    virtual void keepUnsent(std::function<bool()> isRunNeeded) = 0;
    /// Returns false if the client takes nothing for `ms` and some is left.
    virtual bool sendRest(unsigned ms) = 0;
    /// Null: all has gone. Else `next` gets what has come already after the present request, for goOnWith.
    virtual std::unique_ptr<UnsentReply> takeUnsent(UnfinishedRequest &next) = 0;
    // Neither throws for a broken connection. isClientsFault: whatever the code, the request itself was at fault.
    // member: the number of the request in its array that failed; the others are answered all the same.
    virtual void sendHttpException(const HttpHelper &http, IException *e, const char *queryName,
                                   bool isClientsFault = false, int member = -1) = 0;
    virtual void sendException(const char *source, int code, const char *message, bool isBlocked,
                               const IContextLogger &logger) = 0;
    virtual void sendHeartBeat(const IContextLogger &logger) = 0;
    virtual bool checkConnection() = 0; // false when the client has gone
    /// Nobody waits for the present reply, as seen by whoever watches the connection for the run.
    virtual void setAbandoned(bool on) = 0;
    virtual bool isAbandoned() const = 0;
    // Now, on some thread; to be asked from any
    virtual bool isReceiving() const = 0; ///< the rest of something that has begun to come
    /// How long the present request has waited for the peer, less 10 ms for each KB that has come.
    virtual uint64_t waitedForPeerNs() const = 0;
    /// For the reader: more has come, or the end.
    virtual bool hasInput() = 0;
    /// Before the last release, for a server: a connection that is closed with unread input loses what the client has
    /// not read yet. So this ends the output, and for a short time drops what still comes.
    virtual void dropRest() = 0;
    virtual uint64_t bytesOut() const = 0;
    virtual uint64_t getStatistic(StatisticKind kind) const = 0;

    // ---- The client's side of a native connection

    /// Appends the next text block; false at the end of the reply. An error reply is thrown. Reads no byte more than
    /// the block.
    virtual bool readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize) = 0;
    virtual bool readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize) = 0;
};

class CSafeSocket : public CInterfaceOf<SafeSocket>
{
public:
    explicit CSafeSocket(ISocket *taken); // the last release closes it
    ~CSafeSocket() override;

    ISocket *querySocket() override { return socket.get(); }
    CriticalSection &queryCrit() override { return crit; }

    bool readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded, bool &isStatus,
                      unsigned maxBlockSize) override;
    void setRestWait(unsigned ms) override;
    bool takeUnfinished(UnfinishedRequest &out) override;
    void goOnWith(UnfinishedRequest &&begun) override;
    bool askClient(const char *id, uint64_t offset, unsigned waitMs, unsigned &length, void *&block) override;

    void setHttpMode(const char *queryName, bool isArray, const HttpHelper &http) override;
    void setHttpMode(bool on) override;
    void setHttpKeepAlive(bool on) override;
    void setAdaptiveRoot(bool on) override;
    HttpReply &queryReply() override { return *reply; }
    void write(const void *data, unsigned length) override;
    void write(MemoryBuffer &&taken) override;
    bool sendText(const void *source, unsigned length, const void *text, bool last) override;
    void sendResult(unsigned sequence, const char *name, unsigned length, const void *data) override;
    void flush() override;
    void keepUnsent(std::function<bool()> isNeeded) override { isRunNeeded = std::move(isNeeded); }
    bool sendRest(unsigned ms) override UNCHECKED_LOCKS; // which tries, and leaves it at its end
    std::unique_ptr<UnsentReply> takeUnsent(UnfinishedRequest &next) override;
    void sendHttpException(const HttpHelper &http, IException *e, const char *queryName, bool isClientsFault,
                           int member) override;
    void sendException(const char *source, int code, const char *message, bool isBlocked,
                       const IContextLogger &logger) override;
    void sendHeartBeat(const IContextLogger &logger) override UNCHECKED_LOCKS; // which tries, and leaves it at its end
    bool checkConnection() override { return !broken && socket->isConnected(); }
    void setAbandoned(bool on) override { abandoned.store(on, std::memory_order_relaxed); }
    bool isAbandoned() const override { return abandoned.load(std::memory_order_relaxed); }
    bool isReceiving() const override;
    uint64_t waitedForPeerNs() const override;
    bool hasInput() override;
    void dropRest() override;
    uint64_t bytesOut() const override { return sentBytes; }
    uint64_t getStatistic(StatisticKind kind) const override;

    bool readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize) override;
    bool readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize) override;

private:
    void readNative(uint32_t head, StringBuffer &text, HttpHelper *http, bool &continuationNeeded,
                    unsigned maxBlockSize);
    void readHttp(StringBuffer &text, HttpHelper *http, bool &isStatus, unsigned maxBlockSize);
    [[noreturn]] void refuse(const char *reason);
    void send(size_t length, const void *data);
    void sendLong(StringBuffer &first) NEEDS_LOCK(crit);
    void keep(size_t length, const void *data) NEEDS_LOCK(crit);
    void beginUnsent() NEEDS_LOCK(crit);
    void endUnsent() NEEDS_LOCK(crit);
    void waitForReader(bool hasToArrive = false) NEEDS_LOCK(crit);
    void sendLast(size_t length, const void *data);
    void sendBlock(const MemoryBuffer &head, unsigned length, const void *data);
    void sendTextBlocks(unsigned length, const void *text);
    void sendKeptText() NEEDS_LOCK(crit);

    const Owned<ISocket> socket;
    const std::unique_ptr<SocketInput> input; // the reader's: the worker, or whoever asks the client
    Mutex askCrit;                            // one question at a time; taken before `crit`

    CriticalSection crit; // one sender at a time
    const std::unique_ptr<HttpReply> reply;
    const void *textSource GUARDED_BY(crit) = nullptr; // who has the stream of text
    MemoryBuffer keptText GUARDED_BY(crit);            // of sources that ended while another had it
    std::unique_ptr<UnsentReply> unsent GUARDED_BY(crit);
    std::function<bool()> isRunNeeded; // empty: writing waits for the peer
    SharedState<bool> isBehind{false}; // there is something unsent
    std::atomic<bool> broken{false}, abandoned{false};
    // The reader's
    bool hasUnreadRequest = false;       // one that was refused
    bool isContinued = false;            // the present one was, and is not complete
    UnfinishedRequest::Body body;        // of the present one
    OwnCount sentBytes, writes, writeNs; // the sender's
};

/// Holds the socket for one member of an HTTP reply: what one response contributes. Left by an exception, the member is
/// dropped.
class ReplyMemberScope
{
public:
    explicit ReplyMemberScope(SafeSocket &socket, TextMarkupFormat markup = MarkupFmt_Unknown);
    ~ReplyMemberScope();
    ReplyMemberScope(const ReplyMemberScope &) = delete;
    ReplyMemberScope &operator=(const ReplyMemberScope &) = delete;

private:
    LockScope<CriticalSection> block;
    HttpReply &reply;
    const int exceptions; // in flight at the start

public:
    StringBuffer &text; // where it may be written, as with the socket's write
};
