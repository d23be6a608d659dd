#pragma once

#include "kzn/kzncontrol/merge.h"
#include "platform/io/socket.h"
#include "platform/web/safesocket.h"

#include <atomic>
#include <vector>

class IQuirnContextLogger;
class ITopologyServer;

/// Carries control commands to every server of the cluster. It belongs to the message context of one connection.
///
/// The servers form a binary tree by their position in the topology: the children of i are 2i+1 and 2i+2. The server
/// that a client asks to lock connects to server 0, which connects to its children, and so on; each one that joins
/// holds its `globalLock` until the connection above it closes, so it is in one cascade at a time. A server that cannot
/// be reached, or does not answer, is left out: whoever finds that out takes its children. So they do with the asking
/// server, which locks itself: all its workers may be busy with such requests.
class CascadeManager
{
public:
    /// Both borrowed. `ep`: the listener's, which names this server in replies.
    CascadeManager(const SocketEndpoint &ep, const IQuirnContextLogger &logctx);
    ~CascadeManager();
    CascadeManager(const CascadeManager &) = delete;
    CascadeManager &operator=(const CascadeManager &) = delete;

    /// For a client. Appends how many servers are locked, and of how many; false when there is none. Once for each
    /// connection.
    bool doLockGlobal(StringBuffer &reply);
    /// For the server above this one in the tree: joins its cascade, or leaves it.
    void doLockChild(const IPropertyTree &request, StringBuffer &reply);
    /// Runs a command here and on all servers below, or here alone when nothing was locked. Appends an "Endpoint"
    /// element for each server; or one for all, for commands whose replies can be merged. Ends the cascade below.
    void doControlQuery(const IPropertyTree &request, StringBuffer &reply);
    /// After the command that a client has asked for the lock for.
    void letGo();

    bool isEntered() const { return entered; }
    /// False when the cluster is locked, and this server is none of it.
    bool runsHere() const { return !isOriginal || entered; }

private:
    struct Child
    {
        unsigned index; // in `servers`
        Owned<SafeSocket> socket;
    };
    class Replies;

    void connectChild(unsigned index);
    Owned<ISocket> connectTo(const SocketEndpoint &server) const;
    unsigned lockAll();
    unsigned lockChildren();
    void unlockChildren() noexcept;
    unsigned lockChild(const Child &child) const;
    void enter();
    void leave();
    void checkLife(const SocketEndpoint &server) const;
    void runOnChild(const Child &child, const StringBuffer &command, Replies &replies) const;
    void runHere(const IPropertyTree &request, Replies &replies) const;

    const SocketEndpoint &ep;
    const IQuirnContextLogger &logctx;
    const Owned<const ITopologyServer> topology;
    const SocketEndpointArray &servers; // the topology's
    std::vector<Child> activeChildren;
    bool entered = false;   // holds the process's lock
    bool connected = false; // the children have been looked for
    bool isOriginal = false;
    int myEndpoint = -1; // in `servers`; -1 when a client asked for the lock
    int origin = -1;     // in `servers`: the one that the client asked, to which nobody connects
};
