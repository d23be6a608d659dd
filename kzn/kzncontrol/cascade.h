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
/// The servers form a binary tree by their position in the topology: the children of i are 2i+1 and 2i+2. When a client
/// asks a server to lock the cluster, that server connects to server 0, which connects to its children, and so on. Each
/// server that joins holds its `globalLock` until the connection above it closes, so it is in only one cascade at a
/// time. A server that cannot be reached, or does not answer, is left out, and the server that notices this takes over
/// its children. The server that the client asked is left out in the same way. It locks itself, because all of its
/// workers may be busy with such requests.
class CascadeManager
{
public:
    /// Both are borrowed. `ep` is the listener's endpoint, which names this server in replies.
    CascadeManager(const SocketEndpoint &ep, const IQuirnContextLogger &logctx);
    ~CascadeManager();
    CascadeManager(const CascadeManager &) = delete;
    CascadeManager &operator=(const CascadeManager &) = delete;

    /// Locks the cluster for a client. Appends how many servers are locked, and how many there are. Returns false if
    /// none is locked. Only once for each connection.
    bool doLockGlobal(StringBuffer &reply);
    /// Joins the cascade of the server above this one in the tree, or leaves it.
    void doLockChild(const IPropertyTree &request, StringBuffer &reply);
    /// Runs a command here and on all servers below, or only here if nothing was locked. Appends an "Endpoint" element
    /// for each server, or only one if the command's replies can be merged. Ends the cascade below.
    void doControlQuery(const IPropertyTree &request, StringBuffer &reply);
    /// Call this after the command for which a client has asked for the lock.
    void letGo();

    bool isEntered() const { return entered; }
    /// Returns false if the cluster is locked, and this server is not a part of it.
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
    const SocketEndpointArray &servers; // of the topology
    std::vector<Child> activeChildren;
    bool entered = false;   // it holds the process's lock
    bool connected = false; // it has tried to connect to the children
    bool isOriginal = false;
    int myEndpoint = -1; // in `servers`; -1 if a client asked for the lock
    int origin = -1;     // in `servers`: the one that the client asked. No server connects to it
};
