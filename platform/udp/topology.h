// The nodes of the cluster: the identity of this node, the agents of each channel, and the servers.
#pragma once
#include "platform/core/refcount.h"
#include "platform/io/socket.h"
#include "platform/udp/settings.h"
#include <vector>

// Identifies a node in packet headers.
class ServerIdentifier
{
public:
    uint32_t netAddress = 0; // the IPv4 address, with its first byte highest; 0: none

    IpAddress getIpAddress() const;
    // Throws 3040 if the address cannot be written as IPv4.
    void setIp(const IpAddress &address);
    bool isMe() const;
    bool isNull() const { return netAddress == 0; }
    StringBuffer &getText(StringBuffer &out) const;
    bool operator==(const ServerIdentifier &) const = default;
};
static_assert(sizeof(ServerIdentifier) == 4, "packet headers hold arrays of them");

// These are set once, when the program starts.
extern ServerIdentifier myNode;
extern SocketEndpoint myAgentEP; // the address of this node with kznMulticastPort
extern unsigned numChannels;     // channels are numbered from 1 to numChannels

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
    unsigned mySubChannel;       // position among the agents of the channel; NotFound: this node is not one of them
    unsigned myReplicationLevel; // 0: this node is not an agent of the channel
    unsigned numSubChannels;
};

// A packet header has room for this many agents of a channel. Further agents do not get requests.
constexpr unsigned maxAgentsPerChannel = 7;

// Never changes. Lists keep the order in which they were given, which is the same on every node.
class ITopologyServer : public IInterface
{
public:
    // Returns an empty list for an unknown channel.
    virtual const SocketEndpointArray &queryAgents(unsigned channel) const = 0;
    // The positions in this list are the tree indexes of a cascade.
    virtual const SocketEndpointArray &queryServers(unsigned port) const = 0;
    // Returns the channels that this node serves, in ascending order.
    virtual const std::vector<unsigned> &queryChannels() const = 0;
    virtual ChannelInfo getChannelInfo(unsigned channel) const = 0;
    virtual bool isServer(ServerIdentifier node) const = 0;
    virtual bool isAgent(ServerIdentifier node) const = 0;
    virtual bool isShared() const = 0; // whether there are other nodes
    // Appends one element for each server and agent.
    virtual StringBuffer &getReport(StringBuffer &out) const = 0;
};
// Returns a new reference, never null.
const ITopologyServer *getTopology();
// `myNode` has to be set before. From trace level 1 on, the layout is logged.
void createStaticTopology(const std::vector<QuirnEndpointInfo> &endpoints, unsigned traceLevel);
// Returns 0 to maxAgentsPerChannel, and 0 for an unknown channel.
unsigned getNumAgents(unsigned channel);
// Only changes the report, because the topology never changes by itself.
void freezeTopology(bool freeze);

// Returns how many ms to wait for a sign of an agent before doing its work, or 0 if doIbytiDelay is off. For an agent
// that was reported sick, the time is short until it answers again.
unsigned getIbytiDelay(ServerIdentifier agent);
void noteNodeSick(ServerIdentifier agent);
void noteNodeHealthy(ServerIdentifier agent);

// Notes an agent that did not answer this server, although other agents of its channel did. For some time, it is asked
// last, so that later requests do not have to wait for it again.
void noteNodeSilent(ServerIdentifier agent);
bool isNodeSilent(ServerIdentifier agent);

// Sets the priority of the calling thread, from 0 (normal) to 4. Does nothing if the process may not raise priorities.
void setLinuxThreadPriority(int level);
