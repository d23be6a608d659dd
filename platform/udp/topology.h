// Who is in the cluster: this node's identity, the agents of each channel and the servers.
#pragma once
#include "platform/core/refcount.h"
#include "platform/io/socket.h"
#include "platform/udp/settings.h"
#include <vector>

// A node as packet headers name it.
class ServerIdentifier
{
public:
    uint32_t netAddress = 0; // IPv4, first byte highest; 0 = none

    IpAddress getIpAddress() const;
    // 3040 for an address without an IPv4 form.
    void setIp(const IpAddress &address);
    bool isMe() const;
    bool isNull() const { return netAddress == 0; }
    StringBuffer &getText(StringBuffer &out) const;
    bool operator==(const ServerIdentifier &) const = default;
};
static_assert(sizeof(ServerIdentifier) == 4, "packet headers hold arrays of them");

// Written once at start-up.
extern ServerIdentifier myNode;
extern SocketEndpoint myAgentEP; // this node's address with kznMulticastPort
extern unsigned numChannels;     // channels are 1 to numChannels

struct QuirnEndpointInfo
{
    enum Role
    {
        QuirnServer = 0,
        QuirnAgent = 1
    } role;
    unsigned channel; // 0 for servers
    SocketEndpoint ep;
    unsigned replicationLevel;
};

struct ChannelInfo
{
    unsigned mySubChannel;       // position among the channel's agents; NotFound when this node is none of them
    unsigned myReplicationLevel; // 0 when this node is none of them
    unsigned numSubChannels;
};

// A packet header has room for so many agents of a channel; further ones are not asked.
constexpr unsigned maxAgentsPerChannel = 7;

// An immutable snapshot. Lists keep the order given at creation, which is the same on every node.
class ITopologyServer : public IInterface
{
public:
    // Empty for an unknown channel.
    virtual const SocketEndpointArray &queryAgents(unsigned channel) const = 0;
    // Positions are the tree indexes of a cascade.
    virtual const SocketEndpointArray &queryServers(unsigned port) const = 0;
    // Those that this node serves, rising.
    virtual const std::vector<unsigned> &queryChannels() const = 0;
    virtual ChannelInfo getChannelInfo(unsigned channel) const = 0;
    virtual bool isServer(ServerIdentifier node) const = 0;
    virtual bool isAgent(ServerIdentifier node) const = 0;
    virtual bool isShared() const = 0; // there are other nodes
    // One element for each server and agent.
    virtual StringBuffer &getReport(StringBuffer &out) const = 0;
};
// A new reference, never null.
const ITopologyServer *getTopology();
// Needs myNode to be set. Logs the layout from trace level 1 on.
void createStaticTopology(const std::vector<QuirnEndpointInfo> &endpoints, unsigned traceLevel);
// 0 to maxAgentsPerChannel; 0 for an unknown channel.
unsigned getNumAgents(unsigned channel);
// The topology never changes by itself: this only shows in the report.
void freezeTopology(bool freeze);
void stopTopoThread();

// How long to wait for word from an agent before doing its work, in ms; 0 while doIbytiDelay is off. An agent that was
// reported sick is hardly waited for, until it answers again.
unsigned getIbytiDelay(ServerIdentifier agent);
void noteNodeSick(ServerIdentifier agent);
void noteNodeHealthy(ServerIdentifier agent);

// An agent that did not answer this server, though others of its channel did. For a while it is asked last, so that
// later requests need not find out again.
void noteNodeSilent(ServerIdentifier agent);
bool isNodeSilent(ServerIdentifier agent);

// Of the calling thread: 0 (normal) to 4. Without the right to raise it nothing happens.
void setLinuxThreadPriority(int level);
