#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "platform/threads/lock.h"
#include "platform/web/safesocket.h"

#include <deque>
#include <list>
#include <memory>

class ITlsSocket;

/// The connection to a client that is waited for: all that its next request needs.
struct ClientSession
{
    /// What the client is waited for with.
    enum Wait : unsigned
    {
        firstRequest, // as long as it likes
        anyRequest,   // the same, after others
        nextRequest,  // on a kept HTTP connection
        lockedCommand,
        lockedByNode, // the command comes through another node, whose own wait has to end first
        restOfRequest,
        handshake,
        roomForReply, // as long as `unsent` is there, whatever comes after it
        numWaits
    };

    Owned<ISocket> socket;
    bool isOpen = false;                   // for requests: a TLS handshake is done
    ITlsSocket *opening = nullptr;         // the socket during that
    uint64_t openUntil = 0;                // when it has to be done; ns tick
    UnfinishedRequest unfinished;          // empty: none has begun
    std::unique_ptr<UnsentReply> unsent;   // null: the client has taken all
    bool isLast = false;                   // that reply ends the connection
    unsigned requestsLeft = 0;             // of an HTTP client
    Owned<IZorvProtocolMsgContext> msgctx; // of the next request, when the one before has left a lock in it
    Wait wait = firstRequest;

private:
    friend class IdleClients;
    Wait queryWait() const { return unsent ? roomForReply : wait; }

    using List = std::list<std::unique_ptr<ClientSession>>;
    uint64_t since = 0; // ns tick
    List::iterator place;
};

/// Clients that are waited for, until they say something or take more of a reply, watched by one thread for all of
/// them. A session is either here or with whoever serves it. Those that wait for the same thing are in one list in the
/// order in which they came, so the first one is always the next whose time is over.
class IdleClients
{
public:
    using Sessions = std::deque<std::unique_ptr<ClientSession>>;

    /// `keepAliveMs`: how long the next request on a kept connection may take.
    IdleClients(const IListenSocket &listening, unsigned keepAliveMs);
    ~IdleClients();
    IdleClients(const IdleClients &) = delete;
    IdleClients &operator=(const IdleClients &) = delete;

    // From any thread
    void add(std::unique_ptr<ClientSession> session);
    void wake() noexcept;       // ends a wait, the present one or the next
    bool hasUnanswered() const; // clients that wait for their first answer, or are in the middle of a request
    bool hasUnsent() const;     // clients that have not taken all of a reply

    // For the thread that watches
    /// Waits for at most `ms`, and takes out the sessions whose clients have sent something, take more or have left.
    /// Ends those whose time is over. True: somebody wants to connect.
    bool wait(unsigned ms, Sessions &ready);
    /// Ends the session that has waited longest, to make room for another. False: there is none.
    bool endLongest();
    void clear();

    static constexpr unsigned handshakeMs = 10000;

private:
    using List = ClientSession::List;

    unsigned msToNextEnd(unsigned ms);
    std::unique_ptr<ClientSession> takeOut(ClientSession &session) NEEDS_LOCK(crit);
    void endExpired();
    void limitUnfinished();

    const int watch, wakeUp; // descriptors
    const uint64_t limitNs[ClientSession::numWaits];
    mutable BriefMutex crit;
    List lists[ClientSession::numWaits] GUARDED_BY(crit);
    uint64_t wakesAt GUARDED_BY(crit) = 0;       // when the latest wait ends by itself; ns tick
    size_t unfinishedBytes GUARDED_BY(crit) = 0; // of requests
};
