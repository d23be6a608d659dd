#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "platform/threads/lock.h"
#include "platform/web/safesocket.h"

#include <deque>
#include <list>
#include <memory>

class ITlsSocket;

/// A connection on which a client is waited for, with everything that its next request needs.
struct ClientSession
{
    /// What the client is waited for, and for how long. From restOfRequest on, it would miss a request or a reply if
    /// its connection ended.
    enum Wait : unsigned
    {
        nextRequest,  // the next request on a kept HTTP connection
        anyRequest,   // the client may take any time, after earlier requests
        firstRequest, // the same, for a new client
        handshake,
        ending, // the client has its last reply, and may still send something, which is dropped
        restOfRequest,
        turn,         // nothing: its long request waits for memory
        roomForReply, // as long as `unsent` exists, whatever comes after it
        lockedCommand,
        lockedByNode, // the command comes through another node, whose own wait has to end first
        numWaits
    };

    Owned<ISocket> socket;
    ITlsSocket *opening = nullptr;         // the socket during the TLS handshake
    uint64_t openUntil = 0;                // when the handshake has to be done; ns tick
    UnfinishedRequest unfinished;          // empty: no request has begun
    std::unique_ptr<UnsentReply> unsent;   // null: the client has received the whole reply
    bool isLast = false;                   // the connection ends after the unsent reply
    unsigned requestsLeft = 0;             // that an HTTP client may still send on this connection
    uint64_t readingNs = 0;                // how long a slow client may read its last reply before the next request
    KnownFields fields;                    // which it may send again; short, because idle clients are many
    Owned<IZorvProtocolMsgContext> msgctx; // for the next request, if the previous one has left a lock in it
    Wait wait = firstRequest;

private:
    friend class IdleClients;
    Wait queryWait() const { return unsent ? roomForReply : wait; }

    using List = std::list<std::unique_ptr<ClientSession>>;
    uint64_t since = 0; // ns tick
    List::iterator place;
};

/// Clients that are waited for until they send something or take more of a reply. One thread watches all of them. A
/// session is either here or with the thread that serves it. Clients that wait for the same thing are in one list, in
/// the order in which they came, so the first one is always the next whose time is over.
class IdleClients
{
public:
    using Sessions = std::deque<std::unique_ptr<ClientSession>>;

    /// `listening` may be null. `keepAliveMs`: how long the next request on a kept connection may take.
    IdleClients(const IListenSocket *listening, unsigned keepAliveMs);
    ~IdleClients();
    IdleClients(const IdleClients &) = delete;
    IdleClients &operator=(const IdleClients &) = delete;

    // These may be called from any thread.
    void add(std::unique_ptr<ClientSession> session);
    void wake() noexcept;                                                // ends the present wait, or the next one
    bool has(ClientSession::Wait first, ClientSession::Wait last) const; // clients who wait for one of these

    // These are for the thread that watches.
    /// Waits for at most `ms`, and takes out the sessions whose clients have sent something, can take more, or have
    /// left, or who have their turn. Ends sessions whose time is over. Returns true if a new client wants to connect.
    bool wait(unsigned ms, Sessions &ready);
    /// Ends some sessions to make room for others: those whose clients have been silent longest, and have most
    /// sessions. So a client with many connections cannot take those of others. Silence within a request counts little,
    /// and a client that has sent something stays, unless it has many sessions and others would have to leave for it.
    /// Returns false if there is no session to end.
    bool endSome();
    void clear();

    static constexpr unsigned handshakeMs = 10000;

private:
    using List = ClientSession::List;

    unsigned msToNextEnd(unsigned ms);
    std::unique_ptr<ClientSession> takeOut(ClientSession &session) NEEDS_LOCK(crit);
    void endExpired(Sessions &ready);
    bool hasTooMany() const;

    const int watch, wakeUp; // file descriptors
    const uint64_t limitNs[ClientSession::numWaits];
    mutable BriefMutex crit;
    List lists[ClientSession::numWaits] GUARDED_BY(crit);
    uint64_t wakesAt GUARDED_BY(crit) = 0; // when the latest wait ends by itself; ns tick
};
