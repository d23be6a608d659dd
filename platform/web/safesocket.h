#pragma once

// The connection to a client. The first bytes of each request tell whether it uses native blocks or HTTP.
//
// A native block begins with a number of 4 bytes, the highest byte first:
//
// - 0 ends a reply. From a client, it asks whether the server is alive, or answers that there is no more data.
// - If the highest bit is 0, the number is the length of the text that follows.
// - If the highest bit is 1, the other bits are the length of what follows. Its first byte is the kind of the block:
//
//   kind  sender  contents                              meaning
//   'C'   client  a request                             another request follows, and one reply answers both
//   'D'   server  u64 offset, id, zero byte             asks for the bytes of a stored value from this offset
//   'D'   client  u64 offset, id, zero byte, the bytes  answers this question
//   'E'   server  an <Exception> element                the request has failed, or the rest of it
//   'H'   server  nothing                               the request is still running (heartbeat)
//   'R'   server  u32 sequence, name, zero byte, data   a part of one result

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
    errorBadRequest = 3210, // thrown as an ISocketException
    errorClientData = 3211  // the client refused a request for data, or answered it wrongly
};

struct NativeReplyBlock
{
    char kind = 0; // 'R': a result; 'E': an exception; 'T': text, whose blocks contain no kind
    unsigned sequence = 0;
    StringAttr name;
    MemoryBuffer data;
};

class SafeSocket : public IInterface
{
public:
    virtual ISocket *querySocket() = 0;
    virtual CriticalSection &queryCrit() = 0; // the lock for everything that is sent

    // ---- Requests

    /// Reads the next request. `text` gets its body, or the unchanged target of a GET. Returns false if the client
    /// closed the connection before the first byte. If a reply was not flushed, it is sent first. If `http` is null,
    /// HTTP is refused. `waitMs` is the limit for the first byte; the rest has its own limit.
    virtual bool readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded,
                              bool &isStatus, unsigned maxBlockSize) = 0;
    /// For a server that does not wait for the rest of a request: after `ms`, readBlocktms throws SocketTimeout. If
    /// takeUnfinished then returns true, another object for the same connection can continue the request.
    virtual void setRestWait(unsigned ms) = 0;
    virtual bool takeUnfinished(UnfinishedRequest &out) = 0;
    virtual void goOnWith(UnfinishedRequest &&begun) = 0; // call it before the first read
    /// The memory of the current request. Only the reading thread may use it.
    virtual MemoryRoom &requestRoom() = 0;
    /// Asks a native client for the bytes of a stored value. Returns false if there are no more. Otherwise the
    /// empty `block` gets 'D', the offset, the id with its zero byte, and the data. `room` counts it.
    virtual bool askClient(const char *id, uint64_t offset, unsigned waitMs, MemoryRoom &room, MemoryBuffer &block) = 0;

    // ---- Replies

    // The reading thread calls these, while no run of the request writes.
    virtual void setHttpMode(const char *queryName, bool isArray, const HttpHelper &http) = 0;
    virtual void setHttpKeepAlive(bool on) = 0;

    virtual void setHttpMode(bool on) = 0; // false: everything that follows is sent unchanged, and flush adds nothing
    virtual void setAdaptiveRoot(bool on) = 0;
    virtual HttpReply &queryReply() = 0;      // call it only while you hold queryCrit()
    virtual uint64_t queryClient() const = 0; // as keyOfClient
    virtual void write(const void *data, unsigned length) = 0;
    virtual void write(ReplyPart &&taken) = 0;
    /// Sends text results of native replies. The first source that sends text keeps the stream until it sends with
    /// `last`. Returns false if another source has the stream; then keep collecting. With `last`, the text is kept here
    /// and sent later.
    virtual bool sendText(const void *source, unsigned length, const void *text, bool last) = 0;
    virtual void sendResult(unsigned sequence, const char *name, unsigned length, const void *data) = 0;
    virtual void flush() = 0; // sends the HTTP reply, once
    /// For a server: from now on, writing does not wait for a client that reads slowly. Data that the client has not
    /// taken is kept for sendRest. Only a native run waits if its client is far behind. If others need its
    /// thread or row memory, the client has to read on soon.
    virtual void keepUnsent(std::function<bool()> isRunNeeded) = 0;
    /// Returns false if the client takes nothing for `ms` and there is data left.
    virtual bool sendRest(unsigned ms) = 0;
    /// Returns null if everything was sent. Otherwise `next` gets the data that has already arrived after the current
    /// request, for goOnWith.
    virtual std::unique_ptr<UnsentReply> takeUnsent(UnfinishedRequest &next) = 0;
    // These do not throw if the connection is broken. `status` is a literal such as "404 Not Found". `member` is the
    // number of the failed request in its array. The other requests are still answered.
    virtual void sendHttpException(const HttpHelper &http, IException *e, const char *queryName, const char *status,
                                   int member = -1) = 0;
    virtual void sendException(const char *source, int code, const char *message, bool isBlocked,
                               const IContextLogger &logger) = 0;
    /// Answers a request that was not read to its end, or for whose reply there is no memory. Call endOutput after it.
    virtual void sendRefusal(const HttpHelper &http, const char *status, int code, const char *message) = 0;
    virtual void sendHeartBeat(const IContextLogger &logger) = 0;
    /// Returns false if the client has left. A client that has only closed its sending side still gets its reply.
    virtual bool checkConnection() = 0;
    /// Set by the thread that watches the connection, when nobody waits for the current reply any more.
    virtual void setAbandoned(bool on) = 0;
    virtual bool isAbandoned() const = 0;
    // Any thread may call these.
    /// Returns how long the current run has waited for an answer to askClient, minus 10 ms for each KB that has
    /// arrived. 0: it does not wait.
    virtual uint64_t waitedForPeerNs() const = 0;
    /// Returns whether more data or the end has arrived. Only the reading thread may call it.
    virtual bool hasInput() = 0;
    /// Servers call this before they release the socket. If a connection is closed while there is unread input, the
    /// client loses the data that it has not read yet. So if this returns true, drop further input for a short time.
    virtual bool endOutput() = 0;
    virtual uint64_t bytesOut() const = 0;
    virtual uint64_t getStatistic(StatisticKind kind) const = 0;

    // ---- The client's side of a native connection

    /// Appends the next text block. Returns false at the end of the reply. An error reply is thrown. It reads no bytes
    /// beyond the block.
    virtual bool readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize) = 0;
    virtual bool readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize) = 0;
};

class CSafeSocket : public CInterfaceOf<SafeSocket>
{
public:
    /// The last release closes the socket. A server may keep `known` for the connection's next object.
    explicit CSafeSocket(ISocket *taken, KnownFields *known = nullptr);
    ~CSafeSocket() override;

    ISocket *querySocket() override { return socket.get(); }
    CriticalSection &queryCrit() override { return crit; }

    bool readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded, bool &isStatus,
                      unsigned maxBlockSize) override;
    void setRestWait(unsigned ms) override;
    bool takeUnfinished(UnfinishedRequest &out) override;
    void goOnWith(UnfinishedRequest &&begun) override;
    MemoryRoom &requestRoom() override { return body.room; }
    bool askClient(const char *id, uint64_t offset, unsigned waitMs, MemoryRoom &room, MemoryBuffer &block) override;

    void setHttpMode(const char *queryName, bool isArray, const HttpHelper &http) override;
    void setHttpMode(bool on) override;
    void setHttpKeepAlive(bool on) override;
    void setAdaptiveRoot(bool on) override;
    HttpReply &queryReply() override { return *reply; }
    uint64_t queryClient() const override { return body.client; }
    void write(const void *data, unsigned length) override;
    void write(ReplyPart &&taken) override;
    bool sendText(const void *source, unsigned length, const void *text, bool last) override;
    void sendResult(unsigned sequence, const char *name, unsigned length, const void *data) override;
    void flush() override;
    void keepUnsent(std::function<bool()> isNeeded) override { isRunNeeded = std::move(isNeeded); }
    /// Takes the lock only if it is free, and releases it at the end.
    bool sendRest(unsigned ms) override UNCHECKED_LOCKS;
    std::unique_ptr<UnsentReply> takeUnsent(UnfinishedRequest &next) override;
    void sendHttpException(const HttpHelper &http, IException *e, const char *queryName, const char *status,
                           int member) override;
    void sendException(const char *source, int code, const char *message, bool isBlocked,
                       const IContextLogger &logger) override;
    void sendRefusal(const HttpHelper &http, const char *status, int code, const char *message) override;
    /// Takes the lock only if it is free, and releases it at the end.
    void sendHeartBeat(const IContextLogger &logger) override UNCHECKED_LOCKS;
    /// Takes the lock only if it is free, and releases it at the end.
    bool checkConnection() override UNCHECKED_LOCKS;
    void setAbandoned(bool on) override { abandoned.store(on, std::memory_order_relaxed); }
    bool isAbandoned() const override { return abandoned.load(std::memory_order_relaxed); }
    uint64_t waitedForPeerNs() const override;
    bool hasInput() override;
    bool endOutput() override;
    uint64_t bytesOut() const override { return sentBytes; }
    uint64_t getStatistic(StatisticKind kind) const override;

    bool readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize) override;
    bool readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize) override;

private:
    void readNative(uint32_t head, StringBuffer &text, bool &continuationNeeded, unsigned maxBlockSize);
    void readHttp(StringBuffer &text, HttpHelper *http, bool &isStatus, unsigned maxBlockSize);
    [[noreturn]] void refuse(const char *reason);
    void send(size_t length, const void *data);
    void sendLong(StringBuffer &first) NEEDS_LOCK(crit);
    void keep(size_t length, const void *data) NEEDS_LOCK(crit);
    void beginUnsent() NEEDS_LOCK(crit);
    void endUnsent() NEEDS_LOCK(crit);
    void waitForReader(bool hasToArrive = false) NEEDS_LOCK(crit);
    void sendLast(size_t length, const void *data);
    void sendLastError(int code, const char *message);
    void sendBlock(const MemoryBuffer &head, unsigned length, const void *data);
    void sendTextBlocks(unsigned length, const void *text);
    void sendKeptText() NEEDS_LOCK(crit);

    const Owned<ISocket> socket;
    const std::unique_ptr<SocketInput> input; // used by the reading thread, or by a thread that asks the client
    Mutex askCrit;                            // held while the client is asked; taken before `crit`

    CriticalSection crit; // held while something is sent
    const std::unique_ptr<HttpReply> reply;
    const void *textSource GUARDED_BY(crit) = nullptr; // the source that has the stream of text
    MemoryBuffer keptText GUARDED_BY(crit); // the text of sources that ended while another one had the stream
    std::unique_ptr<UnsentReply> unsent GUARDED_BY(crit);
    ReplyDisk disk GUARDED_BY(crit);   // for what a native client has not taken
    std::function<bool()> isRunNeeded; // empty: writing waits for the peer
    SharedState<bool> isBehind{false}; // there is data that was not sent
    std::atomic<bool> broken{false}, abandoned{false};
    /// What the client skips while it waits for the current reply. Null: nothing, or it was already sent.
    std::atomic<const std::string_view *> skipped{nullptr};
    // Only the reading thread uses these.
    bool hasUnreadRequest = false; // a request was refused without reading all of it
    UnfinishedRequest body;        // of the current request
    unsigned longestBlock = 0;
    KnownFields ownFields, &knownFields;
    OwnCount sentBytes, writes, writeNs; // used by the sending thread
};

/// Holds the socket while one member of an HTTP reply is written. If an exception ends the block, the member is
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
    const int exceptions; // how many exceptions were in flight at the start

public:
    StringBuffer &text; // you may write here, or with the socket's `write`
};
