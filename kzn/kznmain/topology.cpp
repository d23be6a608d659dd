#include "kzn/kznmain/topology.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznmain/options.h"
#include "kzn/kznmain/optiontable.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"
#include <vector>

namespace {

using Endpoints = std::vector<QuirnEndpointInfo>;
using Nodes = std::vector<IpAddress>; // in the order of the configuration

[[noreturn]] void throwBadTopology(const std::string &what)
{
    throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - %s", what.c_str());
}

void addServerElement(const char *address)
{
    topology->addChild("QuirnServerProcess", createPTree("QuirnServerProcess"))->writeText("@netAddress", address);
}

// A one-shot run needs no list of servers, because it is its own cluster. If this is wanted, the cluster has a second
// node that never answers.
void inventServers()
{
    addServerElement(".");
    if (!topologyOptions.addDummyNode)
        return;
    addServerElement("192.0.2.0"); // reserved for documentation, so never a real host
    localAgent = false;
    numChannels = 2;
    topology->writeInt("@numChannels", 2);
    topology->writeInt("@numDataCopies", 2);
    topology->writeInt("@channelsPerNode", 2);
    topology->writeText("@agentConfig", "cyclic");
    readOptionStep(OptionStep::Topology, *topology);
}

/// A single query does the work of its agents itself. It reads all parts of the files on this machine, whatever cluster
/// they belong to.
void leaveCluster()
{
    localAgent = true;
    encryptInTransit = false;
    IArrayOf<IPropertyTree> others;
    bool found = false;
    for (IPropertyTree &server : eachMatch(*topology, "QuirnServerProcess")) {
        IpAddress address;
        const char *text = server.queryText("@netAddress");
        if (!found && text && address.set(text) && address.isLocal())
            found = true;
        else
            others.append(linked(&server));
    }
    for (const IPropertyTree *server : others)
        topology->removeChild(server);
    topologyOptions.numDataCopies = 1;
    topologyOptions.agentConfig.set("simple");
    numChannels = 1;
}

void becomeNode(const IpAddress &address)
{
    myNode.setIp(address);
    myAgentEP = SocketEndpoint(address, uint16_t(kznMulticastPort));
}

std::vector<uint16_t> readFarmPorts()
{
    std::vector<uint16_t> ports;
    for (const FarmOptions &farm : readFarms(*topology))
        ports.push_back(uint16_t(farm.port));
    return ports;
}

// Lists every node as a server on the port of each farm, and finds this node among them.
Nodes readServers(Endpoints &endpoints)
{
    std::vector<uint16_t> ports = readFarmPorts();
    Nodes nodes;
    bool found = false;
    for (IPropertyTree &server : eachMatch(*topology, "QuirnServerProcess")) {
        const char *text = server.queryText("@netAddress");
        IpAddress address;
        if (!text)
            throwBadTopology("a QuirnServerProcess has no netAddress");
        if (!address.set(text))
            throwErrorf(errorAddress, "Could not resolve address %s", text);
        if (!found && address.isLocal()) {
            becomeNode(address);
            found = true;
        }
        if (std::find(nodes.begin(), nodes.end(), address) != nodes.end())
            throwErrorf(errorAddress, "Duplicated node %s in QuirnServerProcess list", text);
        nodes.push_back(address);
        for (uint16_t port : ports)
            endpoints.push_back({QuirnEndpointInfo::QuirnServer, 0, SocketEndpoint(address, port), 0});
    }
    if (!found) {
        StringBuffer own;
        throwBadTopology("current node is not in server list: add " +
                         std::string(queryHostAddress().getText(own).text()) +
                         " to QuirnServerProcess, or set QUIRN_HOST to the address of this machine in that list");
    }
    return nodes;
}

void addAgent(Endpoints &endpoints, const IpAddress &node, unsigned channel, unsigned replicationLevel)
{
    endpoints.push_back(
        {QuirnEndpointInfo::QuirnAgent, channel, SocketEndpoint(node, uint16_t(kznMulticastPort)), replicationLevel});
}

// Each of the following layouts adds the agents and returns the number of channels.

// The nodes take the channels in turn: 1, 2, 3, 1, 2, 3.
unsigned layOutSimple(const Nodes &nodes, Endpoints &endpoints)
{
    unsigned copies = topologyOptions.numDataCopies;
    unsigned channels = unsigned(nodes.size()) / copies;
    if (nodes.size() % copies != 0)
        throwBadTopology("numChannels not an integer: " + std::to_string(nodes.size()) +
                         " machines cannot be divided by numDataCopies (" + std::to_string(copies) + ")");
    for (unsigned i = 0; i < nodes.size(); i++)
        addAgent(endpoints, nodes[i], i % channels + 1, 0);
    return channels;
}

// There are as many channels as nodes. Each further copy of the data is `cyclicOffset` nodes further on.
unsigned layOutCyclic(const Nodes &nodes, Endpoints &endpoints)
{
    int64_t count = int64_t(nodes.size());
    if (topologyOptions.numDataCopies > count)
        throwBadTopology("numDataCopies should not be above the number of nodes");
    for (int64_t copy = 0; copy < topologyOptions.numDataCopies; copy++) {
        for (int64_t i = 0; i < count; i++) {
            int64_t position = (i - copy * topologyOptions.cyclicOffset) % count;
            addAgent(endpoints, nodes[i], unsigned(position < 0 ? position + count : position) + 1, unsigned(copy));
        }
    }
    return unsigned(count);
}

// Each node serves several channels, and no other node serves them. With 3 nodes, the first one has 1, 4, 7, ...
unsigned layOutOverloaded(const Nodes &nodes, Endpoints &endpoints)
{
    if (topologyOptions.channelsPerNode <= 0)
        throwBadTopology("channelsPerNode should be > 0");
    // the largest channel that requests can name
    if (uint64_t(topologyOptions.channelsPerNode) * nodes.size() > UINT16_MAX)
        throwBadTopology("channelsPerNode makes too many channels");
    unsigned channel = 0;
    for (int round = 0; round < topologyOptions.channelsPerNode; round++) {
        for (const IpAddress &node : nodes)
            addAgent(endpoints, node, ++channel, 0);
    }
    return channel;
}

unsigned layOutAgents(const Nodes &nodes, Endpoints &endpoints)
{
    if (topologyOptions.numDataCopies <= 0)
        throwBadTopology("numDataCopies should be > 0");
    const char *mode = topologyOptions.agentConfig.get();
    if (beginsWithNoCase(mode, "cyclic"))
        return layOutCyclic(nodes, endpoints);
    if (beginsWithNoCase(mode, "overloaded"))
        return layOutOverloaded(nodes, endpoints);
    if (!beginsWithNoCase(mode, "simple"))
        logOperatorWarning("Unknown agentConfig %s - assuming simple", mode);
    return layOutSimple(nodes, endpoints);
}

void checkChannels(unsigned channels)
{
    if (numChannels && numChannels != channels)
        throwErrorf(MSGAUD_operator, errorSettings,
                    "Invalid topology file - numChannels calculated at %u but specified as %u", channels, numChannels);
    if (!channels)
        throwBadTopology("numChannels calculated at 0");
    if (channels != 1 && localAgent)
        throwBadTopology("localAgent requires single channel (" + std::to_string(channels) +
                         " channels specified): set numDataCopies to the number of machines");
}

} // namespace

void readStaticTopology()
{
    readOptionStep(OptionStep::Topology, *topology);
    if (oneShotQuirn && !topology->queryChild("QuirnServerProcess"))
        inventServers();
    else if (runOnce)
        leaveCluster();
    Endpoints endpoints;
    Nodes nodes = readServers(endpoints);
    unsigned channels = layOutAgents(nodes, endpoints);
    checkChannels(channels);
    numChannels = channels;
    createStaticTopology(endpoints, traceLevel);
}

void getAccessList(const char *name, const IPropertyTree *topology, IPropertyTree *out)
{
    // An "ACL" element marks each list that is being expanded, to find lists that include themselves.
    if (out->findChild("ACL", "@name", name))
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - recursive ACL definition of %s", name);
    IPropertyTree *marker = out->addChild("ACL", createPTree("ACL"));
    marker->setAttribute("@name", name);
    const IPropertyTree *list = nullptr;
    for (const IPropertyTree &each : eachMatch(*topology, "ACL")) {
        if (const char *known = each.queryText("@name"); !known || strcmp(known, name) != 0)
            continue;
        if (list)
            throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - acl %s is defined twice", name);
        list = &each;
    }
    if (!list)
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - acl %s not found", name);
    if (const char *single = list->queryAttribute("@Access"); single && !*single)
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - acl %s has no Access statements", name);
    if (list->queryAttribute("@Access") || list->countMatches("*") != list->countMatches("Access"))
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - acl %s can only have Access statements",
                    name);
    for (IPropertyTree &access : eachMatch(*list, "Access")) {
        if (const char *base = access.queryText("@base"))
            getAccessList(base, topology, out);
        else
            out->addChild("Access", linked(&access));
    }
    out->removeChild(marker);
}

bool ipMatch(const IpAddress &address) { return address.isLocal(); }
