#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/socket.h"

/// An immutable, ordered list of nodes.
class IGroup : public IInterface
{
public:
    virtual unsigned ordinality() const = 0;
    virtual const SocketEndpoint &queryEndpoint(unsigned rank) const = 0;
    // Compares only the IP address, not the port; NotFound: it is not in the group.
    virtual unsigned rank(const SocketEndpoint &ep) const = 0;
    virtual unsigned rank() const = 0; // the rank of this machine, found by any of its addresses
    virtual bool contains(const SocketEndpoint &ep) const = 0;
    virtual StringBuffer &getText(StringBuffer &out) const = 0; // "host:port,host:port"; a port of 0 is left out
};

/// Takes a list separated by commas, where "." is this host. Returns null if the list is empty or not valid.
IGroup *createIGroup(const char *endpoints, unsigned short defaultPort);
IGroup *createIGroup(unsigned count, const SocketEndpoint *endpoints);

/// Returns this node, with port 0.
SocketEndpoint queryMyNode();
/// Gives this process its identity, unless it has one already. May be called again.
void initMyNode();

class INamedGroups
{
public:
    /// Returns a new reference, or null. The name is tried in this order:
    /// - "NAME[N]" is the Nth node of a group.
    /// - The name of a storage plane means its hosts.
    /// - The name of a group in the cluster store means this group.
    /// - ".", the name of this process, or an address is a single node.
    /// `defaultDir` gets the directory of the plane or group, if it has one.
    virtual IGroup *lookup(const char *name, StringBuffer *defaultDir = nullptr, unsigned remoteTimeoutMs = 0) = 0;
    virtual void resetCache() = 0;

protected:
    ~INamedGroups() = default;
};
INamedGroups &queryNamedGroupStore(); // also works without a store
