/*
 * Knows which nodes serve which channels and ports, and how long to wait for a sign of each agent.
 * createStaticTopology builds a complete topology and publishes it through an atomic pointer; the
 * free functions look into whichever is present when they are called. The lists do not change
 * after that, but each agent's delay and silence do. These belong to one topology, so a new one
 * starts with fresh values. myNode has to be set before a topology is built, because that is when
 * a node finds its own channels.
 */
#include "platform/udp/topology.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/threads/cpu.h"
#include "platform/threads/lock.h"
#include <algorithm>
#include <map>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>
#include <unordered_map>
#include <unordered_set>

ServerIdentifier myNode;
SocketEndpoint myAgentEP;
unsigned numChannels = 0;

IpAddress ServerIdentifier::getIpAddress() const { return isNull() ? IpAddress() : IpAddress(netAddress); }

void ServerIdentifier::setIp(const IpAddress &address)
{
    // The address is stored before the check, so after the throw this identifier is null.
    netAddress = address.queryIPv4();
    if (isNull() && !address.isNull()) {
        StringBuffer text;
        throwErrorf(MSGAUD_operator, 3040, "Invalid UDP setting: %s is not an IPv4 address",
                    address.getText(text).text());
    }
}

bool ServerIdentifier::isMe() const { return *this == myNode; }

StringBuffer &ServerIdentifier::getText(StringBuffer &out) const { return getIpAddress().getText(out); }

namespace {

std::atomic<bool> frozen{false};

// The entries of agents and levels with the same index belong together, so both must be extended
// at the same time.
struct Channel
{
    SocketEndpointArray agents;
    std::vector<unsigned> levels;       // the replication level of each agent
    std::unordered_set<uint32_t> nodes; // also has nodes for which there was no room among the agents
    ChannelInfo mine{NotFound, 0, 0};
};

// Tells how long to wait for a sign of one agent, in ms.
class AgentDelay
{
public:
    // The marker stands for the present value of initIbytiDelay, so a change of that setting also
    // applies to agents whose delay was never halved.
    unsigned get() const
    {
        unsigned present = delay.load(std::memory_order_relaxed);
        return present == initial ? initIbytiDelay : present;
    }
    // With the defaults, the delay goes from 50 to 25, 12, 6, 3 and 2, and stays there. The outer
    // min keeps it from growing if it is already below minIbytiDelay. If another thread changes
    // the delay in between, the exchange fails, loads the new value, and the loop halves that one.
    void halve()
    {
        unsigned before = delay.load(std::memory_order_relaxed), present;
        do
            present = before == initial ? initIbytiDelay : before;
        while (!delay.compare_exchange_weak(before, std::min(present, std::max(present / 2, minIbytiDelay)),
                                            std::memory_order_relaxed));
    }
    void restore()
    {
        // Most agents are healthy, so this avoids writing to the cache line.
        if (delay.load(std::memory_order_relaxed) != initial)
            delay.store(initial, std::memory_order_relaxed);
    }

    std::atomic<unsigned> silentSince{0}; // msTick; 0: the agent is not silent

private:
    static constexpr unsigned initial = NotFound;
    std::atomic<unsigned> delay{initial};
};

std::atomic<unsigned> lastSilent{0}; // msTick when an agent was last noted as silent; 0: none is

class StaticTopology final : public CInterfaceOf<ITopologyServer>
{
public:
    explicit StaticTopology(const std::vector<QuirnEndpointInfo> &endpoints)
    {
        for (const QuirnEndpointInfo &info : endpoints) {
            if (info.role == QuirnEndpointInfo::QuirnServer) {
                servers[info.ep.port].push_back(info.ep);
                serverNodes.insert(info.ep.address.queryIPv4());
            } else {
                addAgent(info);
            }
        }
        // Endpoints without an address were entered as 0. Without this, a null node would count as
        // a server.
        serverNodes.erase(0);
        std::sort(myChannels.begin(), myChannels.end());
    }

    // An unknown channel gives an empty list, not an error. The same goes for an unknown port in
    // queryServers.
    const SocketEndpointArray &queryAgents(unsigned channel) const override { return find(channel).agents; }
    const SocketEndpointArray &queryServers(unsigned port) const override
    {
        auto found = servers.find(port);
        return found == servers.end() ? none.agents : found->second;
    }
    const std::vector<unsigned> &queryChannels() const override { return myChannels; }
    ChannelInfo getChannelInfo(unsigned channel) const override
    {
        const Channel &found = find(channel);
        ChannelInfo info = found.mine;
        info.numSubChannels = unsigned(found.agents.size());
        return info;
    }
    bool isServer(ServerIdentifier node) const override { return serverNodes.count(node.netAddress) != 0; }
    bool isAgent(ServerIdentifier node) const override { return delays.count(node.netAddress) != 0; }
    bool isShared() const override { return serverNodes.size() > 1 || delays.size() > 1; }
    StringBuffer &getReport(StringBuffer &out) const override
    {
        if (frozen)
            out.append("<Frozen/>");
        for (auto &[port, endpoints] : servers)
            for (const SocketEndpoint &ep : endpoints)
                ep.getEndpointText(out.append("<Server ep=\"")).append("\"/>");
        for (auto &[number, channel] : channels)
            for (unsigned i = 0; i < channel.agents.size(); i++) {
                out.appendFormat("<Agent channel=\"%u\" level=\"%u\" ep=\"", number, channel.levels[i]);
                channel.agents[i].getEndpointText(out);
                ServerIdentifier agent{channel.agents[i].address.queryIPv4()};
                // This asks the present topology, which may be a newer one than the one that is
                // being reported.
                out.appendFormat("\" delay=\"%u\"/>", getIbytiDelay(agent));
            }
        return out;
    }
    // The pointer stays valid: the map gets no new keys after construction, and topologies are
    // never deleted while the process uses them.
    AgentDelay *queryDelay(ServerIdentifier agent) const
    {
        auto found = delays.find(agent.netAddress);
        return found == delays.end() ? nullptr : &found->second;
    }
    void log() const
    {
        for (auto &[port, endpoints] : servers)
            for (const SocketEndpoint &ep : endpoints) {
                StringBuffer text;
                DBGLOG("Topology: server %s", ep.getEndpointText(text).text());
            }
        for (auto &[number, channel] : channels)
            for (unsigned i = 0; i < channel.agents.size(); i++) {
                StringBuffer text;
                DBGLOG("Topology: channel %u, level %u: agent %s", number, channel.levels[i],
                       channel.agents[i].getEndpointText(text).text());
            }
    }

private:
    void addAgent(const QuirnEndpointInfo &info)
    {
        Channel &channel = channels[info.channel];
        ServerIdentifier agent{info.ep.address.queryIPv4()};
        // If a node were listed twice, it would be asked twice, and if it failed, another one would seem to be left.
        if (!channel.nodes.insert(agent.netAddress).second)
            return;
        // A node that serves several channels has one delay for all of them.
        if (!agent.isNull())
            delays.try_emplace(agent.netAddress);
        const bool mine = !agent.isNull() && agent.isMe();
        // This comes before the check for room, so the node serves its channel even if the list of
        // agents is full. It then has a level, but mySubChannel is not set.
        if (mine) {
            myChannels.push_back(info.channel);
            channel.mine.myReplicationLevel = info.replicationLevel;
        }
        if (channel.agents.size() == maxAgentsPerChannel) {
            StringBuffer text;
            logOperatorWarning("Channel %u has more than %u agents: %s gets no requests from other nodes", info.channel,
                               maxAgentsPerChannel, info.ep.getEndpointText(text).text());
            return;
        }
        // Has to be read before the push_back, while the size is still the index that this agent
        // will get.
        if (mine)
            channel.mine.mySubChannel = unsigned(channel.agents.size());
        channel.agents.push_back(info.ep);
        channel.levels.push_back(info.replicationLevel);
    }
    const Channel &find(unsigned channel) const
    {
        auto found = channels.find(channel);
        return found == channels.end() ? none : found->second;
    }

    const Channel none;
    std::map<unsigned, Channel> channels;
    std::map<unsigned, SocketEndpointArray> servers; // by port
    std::vector<unsigned> myChannels;
    std::unordered_set<uint32_t> serverNodes;
    // Mutable because queryDelay hands out writable entries of a topology that is otherwise const.
    mutable std::unordered_map<uint32_t, AgentDelay> delays; // by address; the keys never change
};

// Old topologies are kept forever, so readers need no lock.
class Topologies
{
public:
    const StaticTopology &query() const { return *present.load(std::memory_order_acquire); }
    // The topology is complete before the release store, so a reader that loads the pointer with
    // acquire sees all of its contents.
    void replace(StaticTopology *taken)
    {
        LockScope block(crit);
        all.emplace_back(taken);
        present.store(taken, std::memory_order_release);
    }
    // Starts with an empty topology, so query never finds a null pointer.
    Topologies() { replace(new StaticTopology({})); }

private:
    Mutex crit;
    std::vector<Owned<StaticTopology>> all GUARDED_BY(crit);
    std::atomic<const StaticTopology *> present{nullptr};
};

// Created on first use, so it also works when it is called during the initialization of other
// globals.
Topologies &topologies()
{
    static Topologies instance;
    return instance;
}

} // namespace

// The caller keeps seeing this topology, even after another one has replaced it.
const ITopologyServer *getTopology() { return linked(&topologies().query()); }

void createStaticTopology(const std::vector<QuirnEndpointInfo> &endpoints, unsigned traceLevel)
{
    topologies().replace(new StaticTopology(endpoints));
    if (traceLevel)
        topologies().query().log();
}

unsigned getNumAgents(unsigned channel) { return unsigned(topologies().query().queryAgents(channel).size()); }

void freezeTopology(bool freeze) { frozen = freeze; }

// Gives 0 if the delay is switched off, and the initial delay for nodes that are not agents.
unsigned getIbytiDelay(ServerIdentifier agent)
{
    if (!doIbytiDelay.load(std::memory_order_relaxed))
        return 0;
    AgentDelay *delay = topologies().query().queryDelay(agent);
    return delay ? delay->get() : initIbytiDelay;
}

void noteNodeSick(ServerIdentifier agent)
{
    if (AgentDelay *delay = topologies().query().queryDelay(agent))
        delay->halve();
}

void noteNodeHealthy(ServerIdentifier agent)
{
    if (AgentDelay *delay = topologies().query().queryDelay(agent))
        delay->restore();
}

void noteNodeSilent(ServerIdentifier agent)
{
    AgentDelay *known = topologies().query().queryDelay(agent);
    if (!known)
        return;
    // A tick of 0 would mean that the agent is not silent, so it becomes 1.
    const unsigned now = std::max(msTick(), 1u);
    known->silentSince = now;
    lastSilent = now;
}

bool isNodeSilent(ServerIdentifier agent)
{
    constexpr unsigned rememberedMs = 30000;
    // In the usual case that no agent is silent, this single load is enough, and no map is
    // searched.
    unsigned last = lastSilent.load(std::memory_order_relaxed);
    if (!last)
        return false;
    const unsigned now = msTick();
    if (now - last >= rememberedMs) {
        // Forgetting the time also keeps it from looking recent again when msTick wraps around.
        // The exchange fails if another agent was noted as silent in the meantime, so that note is
        // not lost.
        lastSilent.compare_exchange_strong(last, 0);
        return false;
    }
    const AgentDelay *known = topologies().query().queryDelay(agent);
    const unsigned since = known ? known->silentSince.load(std::memory_order_relaxed) : 0;
    // An agent that was noted at 5000 counts as silent up to 34999, and no longer at 35000.
    return since && now - since < rememberedMs;
}

/// The level is relative to the priority of the process, which may have been set when it was started. These threads run
/// often and for a short time. They should be the next to run, but not interrupt others. Under load, they find more to
/// do each time.
void setLinuxThreadPriority(int level)
{
    // Each level is worth 4 steps of niceness, and a lower value runs sooner. If the process has
    // 0, level 3 gives -12.
    setCurrentThreadNice(getpriority(PRIO_PROCESS, id_t(getpid())) - 4 * std::clamp(level, 0, 4));
    const sched_param unused{};
    // Here, 0 means the calling thread. Both policies require a static priority of 0, which the
    // empty parameter supplies. With the reset flag, threads that this one creates do not inherit
    // its raised priority.
    sched_setscheduler(0, level > 0 ? SCHED_BATCH | SCHED_RESET_ON_FORK : SCHED_OTHER, &unused);
}
