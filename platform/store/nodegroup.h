#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/socket.h"

/// An ordered list of nodes that never changes.
class IGroup : public IInterface
{
public:
    virtual unsigned ordinality() const = 0;
    virtual const SocketEndpoint &queryEndpoint(unsigned rank) const = 0;
    virtual unsigned rank(const SocketEndpoint &ep) const = 0; // by address, whatever the port; NotFound when absent
    virtual unsigned rank() const = 0;                         // of this machine, by any of its own addresses
    virtual bool contains(const SocketEndpoint &ep) const = 0;
    virtual StringBuffer &getText(StringBuffer &out) const = 0; // "host:port,host:port"; port 0 is left out
};

/// A comma list; "." is this host. Null for an empty or bad list.
IGroup *createIGroup(const char *endpoints, unsigned short defaultPort);
IGroup *createIGroup(unsigned count, const SocketEndpoint *endpoints);

/// This node, port 0.
SocketEndpoint queryMyNode();
/// Gives this process its identity where nothing else has done so yet; harmless when repeated.
void initMyNode(unsigned short port);
/// Nothing about nodes is cached; kept for its callers.
void setNodeCaching(bool on);

class INamedGroups
{
public:
    /// A new reference, or null. The first that matches: a name with "[N]" at its end is the Nth node of the group
    /// before it; the hosts of a storage plane; a group of the cluster store; ".", this process's own name or an
    /// address is that one node. `defaultDir` gets the directory that plane or group has.
    virtual IGroup *lookup(const char *name, StringBuffer *defaultDir = nullptr, unsigned remoteTimeoutMs = 0) = 0;
    virtual void resetCache() = 0;

protected:
    ~INamedGroups() = default;
};
INamedGroups &queryNamedGroupStore(); // works without a store, too
