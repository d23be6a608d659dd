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

class SafeSocket final : public CInterface
{
public:
    /// The last release closes the socket. A server may keep `known` for the connection's next object.
    explicit SafeSocket(ISocket *taken, KnownFields *known = nullptr);
    ~SafeSocket() override;

    ISocket *querySocket() { return socket.get(); }
    CriticalSection &queryCrit() { return crit; } // the lock for everything that is sent

    // ---- Requests

    /// Reads the next request. `text` gets its body, or the unchanged target of a GET. Returns false if the client
    /// closed the connection before the first byte. If a reply was not flushed, it is sent first. If `http` is null,
    /// HTTP is refused. `waitMs` is the limit for the first byte; the rest has its own limit.
    bool readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded, bool &isStatus,
                      unsigned maxBlockSize);
    /// For a server that does not wait for the rest of a request: after `ms`, readBlocktms throws SocketTimeout. If
    /// takeUnfinished then returns true, another object for the same connection can continue the request.
    void setRestWait(unsigned ms);
    bool takeUnfinished(UnfinishedRequest &out);
    void goOnWith(UnfinishedRequest &&begun); // call it before the first read
    /// The memory of the current request. Only the reading thread may use it.
    MemoryRoom &requestRoom() { return body.room; }
    /// Asks a native client for the bytes of a stored value. Returns false if there are no more. Otherwise the
    /// empty `block` gets 'D', the offset, the id with its zero byte, and the data. `room` counts it.
    bool askClient(const char *id, uint64_t offset, unsigned waitMs, MemoryRoom &room, MemoryBuffer &block);

    // ---- Replies

    /// Hold queryCrit() for it, unless you are the reading thread and no run of the request writes.
    HttpReply &queryReply() { return *reply; }
    uint64_t queryClient() const { return body.client; } // as keyOfClient
    RunPlace &queryPlace() { return place; }             ///< of the run that makes the reply
    void write(const void *data, unsigned length);
    /// Sends text results of native replies. The first source that sends text keeps the stream until it sends with
    /// `last`. Returns false if another source has the stream; then keep collecting. With `last`, the text is kept here
    /// and sent later.
    bool sendText(const void *source, unsigned length, const void *text, bool last);
    void sendResult(unsigned sequence, const char *name, unsigned length, const void *data);
    void flush(); // sends the HTTP reply, once
    /// For a server: from now on, writing does not wait for a client that reads slowly. Data that the client has not
    /// taken is kept for sendRest. A native run only waits for its client if there is no room for its reply, or if it
    /// asks the client. `note` is told when it begins to wait, and when this is over. It throws if too many wait.
    void keepUnsent(std::function<void(bool isWaiting)> note)
    {
        isServer = true;
        noteWaiting = std::move(note);
    }
    /// Returns false if the client takes nothing for `ms` and there is data left.
    bool sendRest(unsigned ms) UNCHECKED_LOCKS;
    /// Returns null if everything was sent. Otherwise `next` gets the data that has already arrived after the current
    /// request, for goOnWith.
    std::unique_ptr<UnsentReply> takeUnsent(UnfinishedRequest &next);
    // These do not throw if the connection is broken. `status` is a literal such as "404 Not Found". `member` is the
    // number of the failed request in its array. The other requests are still answered.
    void sendHttpException(const HttpHelper &http, IException *e, const char *queryName, const char *status,
                           int member = -1);
    void sendException(int code, const char *message, const IContextLogger &logger);
    /// Answers a request that was not read to its end, or for whose reply there is no memory. Call endOutput after it.
    void sendRefusal(const HttpHelper &http, const char *status, int code, const char *message);
    void sendHeartBeat(const IContextLogger &logger) UNCHECKED_LOCKS;
    /// Returns false if the client has left. A client that has only closed its sending side still gets its reply.
    bool checkConnection() UNCHECKED_LOCKS;
    /// Set by the thread that watches the connection, when nobody waits for the current reply any more.
    void setAbandoned(bool on) { abandoned.store(on, std::memory_order_relaxed); }
    bool isAbandoned() const { return abandoned.load(std::memory_order_relaxed); }
    // Any thread may call these.
    /// Returns how long the current run has waited for an answer to askClient, minus 10 ms for each KB that has
    /// arrived. 0: it does not wait.
    uint64_t waitedForPeerNs() const;
    /// Returns whether more data or the end has arrived. Only the reading thread may call it.
    bool hasInput();
    /// Servers call this before they release the socket. If a connection is closed while there is unread input, the
    /// client loses the data that it has not read yet. So if this returns true, drop further input for a short time.
    bool endOutput();
    uint64_t bytesOut() const { return sentBytes; }
    uint64_t getStatistic(StatisticKind kind) const;

    // ---- The client's side of a native connection

    /// Appends the next text block. Returns false at the end of the reply. An error reply is thrown. It reads no bytes
    /// beyond the block.
    bool readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize);
    bool readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize);

private:
    void readNative(uint32_t head, StringBuffer &text, bool &continuationNeeded, unsigned maxBlockSize);
    void readHttp(StringBuffer &text, HttpHelper *http, bool &isStatus, unsigned maxBlockSize);
    [[noreturn]] void refuse(const char *reason);
    void send(size_t length, const void *data);
    template <class F> void countSending(uint64_t length, F action) NEEDS_LOCK(crit);
    void keep(std::vector<ReplyPart> &&parts) NEEDS_LOCK(crit);
    bool sendUnsent(unsigned ms) NEEDS_LOCK(crit);
    void endUnsent() NEEDS_LOCK(crit);
    void sendKept() NEEDS_LOCK(crit);
    void sendAll() NEEDS_LOCK(crit);
    void waitForRoom() NEEDS_LOCK(crit);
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
    SharedState<bool> isBehind{false}; // there is data that was not sent
    bool isServer = false;             // otherwise, writing waits for the peer
    std::function<void(bool)> noteWaiting = [](bool) {};
    RunPlace place;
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
