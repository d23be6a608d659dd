// Finds out whether this node fits the others, and tells load balancers and the log.
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznstate/servedversions.h"
#include "platform/observe/health.h"
#include "platform/observe/log.h"
#include "platform/udp/topology.h"

#include <algorithm>

std::string addressOf(const SocketEndpoint &agent)
{
    StringBuffer text;
    return agent.address.getText(text).text();
}

bool isShared() { return !localAgent && Owned<const ITopologyServer>(getTopology())->isShared(); }

std::string ownAddress()
{
    StringBuffer text;
    myNode.getText(text);
    if (!isShared())
        text.append(':').append(topology->readInt("QuirnFarmProcess/@port"));
    return text.text();
}

static void tellOnce(HealthReason &reason, const char *text, const std::string &detail)
{
    if (reason.tell(detail) && !detail.empty())
        logOperatorWarning("%s%s", text, detail.c_str());
}

/// Returns a text about a channel for which this node only asks machines that serve others, although there is one that
/// serves it. It is empty if there is no such channel: while machines are added or replaced, the nodes have different
/// lists of machines, which does no harm.
static std::string findWrongAgents(const NodeRecords &records)
{
    const Owned<const ITopologyServer> nodes(getTopology());
    const auto fits = [](const NodeRecord &node) { return node.isConnected && node.layout == getClusterLayout(); };
    for (unsigned channel = 1; channel <= numChannels; ++channel) {
        std::string wrong;
        bool isServed = false;
        for (const SocketEndpoint &agent : nodes->queryAgents(channel))
            if (auto found = records.find(addressOf(agent)); found != records.end() && fits(found->second)) {
                if (found->second.channels.count(channel))
                    isServed = true;
                else
                    wrong = found->first;
            }
        auto right = std::find_if(records.begin(), records.end(), [&](const auto &node) {
            return fits(node.second) && node.second.channels.count(channel);
        });
        if (!isServed && !wrong.empty() && right != records.end())
            return "it asks " + wrong + " about channel " + std::to_string(channel) + ", which " + right->first +
                   " serves. Give all nodes the same QuirnServerProcess, and restart the nodes that you have changed";
    }
    return {};
}

/// If nodes disagree about the layout, the smaller group is wrong. If the groups are equal, the group without the
/// longest-running node is wrong. So some nodes always stay in service. Lists of machines that differ on all nodes can
/// make all of them say so, but then hardly any request can be answered.
void ServedVersions::compareLayouts(const NodeRecords &records) const
{
    static constexpr char text[] = "This node does not fit the others: ";
    static HealthReason otherLayout(text);
    std::map<uint32_t, std::pair<unsigned, int64_t>> layouts; // how many nodes have it, and the first `since`, negated
    if (isShared())
        for (const auto &[address, node] : records)
            if (node.isConnected && node.isShared) {
                const int64_t since = -int64_t(node.since);
                auto &[count, first] = layouts.try_emplace(node.layout, 0, since).first->second;
                ++count;
                first = std::max(first, since);
            }
    auto usual = std::max_element(layouts.begin(), layouts.end(),
                                  [](const auto &one, const auto &other) { return one.second < other.second; });
    const bool differs = usual != layouts.end() && usual->first != getClusterLayout();
    tellOnce(otherLayout, text,
             differs      ? describeOtherLayout(usual->first)
             : isShared() ? findWrongAgents(records)
                          : "");
}

/// Returns a text if most other nodes serve other channels than this node's list of machines says. This node itself
/// then serves other channels than its data is for, so that files seem to be missing.
static std::string findOtherOrder(const NodeRecords &records)
{
    std::map<std::string, std::set<unsigned>> listed;
    const Owned<const ITopologyServer> nodes(getTopology());
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        for (const SocketEndpoint &agent : nodes->queryAgents(channel))
            listed[addressOf(agent)].insert(channel);
    size_t numSame = 0, numOther = 0;
    std::string other;
    for (const auto &[address, node] : records) {
        auto found = listed.find(address);
        if (address == ownAddress() || !node.isConnected || found == listed.end())
            continue;
        const bool isSame = node.channels == found->second;
        isSame ? ++numSame : ++numOther;
        if (!isSame)
            other = address;
    }
    return numOther <= numSame ? ""
                               : "The list of machines has another order here than on " + other +
                                     ". Give all nodes the same QuirnServerProcess, and restart the nodes that you "
                                     "have changed";
}

static size_t countFailures(const std::vector<NodeRecord::Behind> &behind)
{
    return size_t(std::count_if(behind.begin(), behind.end(), [](const auto &query) { return query.isFailure; }));
}

/// Returns why published data cannot be read here, or an empty text if the node has the data of any query.
std::string ServedVersions::findMissingData() const
{
    std::string missing;
    bool hasAny = false;
    for (const Configuration::Binding &binding : published->queryBindings())
        binding.queries->server->forEachQuery([&](const char *id, const IQueryFactory *query) {
            const std::optional<std::string> failure = hasAny ? std::nullopt : query->tryFiles();
            hasAny |= failure && failure->empty();
            if (failure && missing.empty())
                missing = std::string(id) + ": " + *failure;
        });
    return hasAny || missing.empty() ? ""
                                     : missing + ". Copy the data to this machine, or mount its disk. The node then "
                                                 "loads it by itself";
}

/// A node that cannot load what is published continues with what it had. That does no harm while most other nodes do
/// the same. Otherwise clients should use those other nodes. If all nodes lack something, but not the same, those that
/// lack least stay in service.
///
/// A node without others has nothing to compare with. It stays in service as long as it has any data: it may be all
/// that clients have. If all such nodes have none, only queries without data could be answered.
void ServedVersions::compareVersions(const NodeRecords &records) const
{
    static constexpr char noDataText[] = "The published data is not on this machine: ";
    static HealthReason noData(noDataText);
    static constexpr char text[] = "This node cannot load what others serve: ";
    static HealthReason isLeftBehind(text);
    auto canReplace = [](const NodeRecord &node) { // a node with another layout may be out of service itself
        return node.isConnected && (!isShared() || node.layout == getClusterLayout());
    };
    auto isServedByMost = [&](const NodeRecord::Behind &here) {
        const uint64_t published = findLastPublished(here.querySet.c_str());
        size_t numThere = 0, numServing = 0;
        for (const auto &[address, node] : records) {
            if (!canReplace(node) || !node.querySets.count(here.querySet))
                continue;
            ++numThere;
            numServing += address != ownAddress() && node.servedChange >= published &&
                          std::none_of(node.behind.begin(), node.behind.end(), [&](const NodeRecord::Behind &there) {
                              return here.querySet == there.querySet && here.query == there.query;
                          });
        }
        return numServing && 2 * numServing >= numThere;
    };
    const bool isAnyBetter = std::any_of(records.begin(), records.end(), [&](const auto &node) {
        return canReplace(node.second) && node.first != ownAddress() &&
               countFailures(node.second.behind) < countFailures(behind);
    });
    const bool isAlone = std::none_of(records.begin(), records.end(), [&](const auto &node) {
        return canReplace(node.second) && node.first != ownAddress();
    });
    const bool hasOutage =
        std::any_of(behind.begin(), behind.end(), [](const auto &query) { return query.isSuspended; });
    tellOnce(noData, noDataText, isAlone && hasOutage ? findMissingData() : "");
    auto missing = std::find_if(behind.begin(), behind.end(), [&](const auto &here) {
        return isAnyBetter && here.isFailure && isServedByMost(here);
    });
    if (missing == behind.end())
        return tellOnce(isLeftBehind, text, "");
    const std::string otherOrder = findOtherOrder(records);
    tellOnce(isLeftBehind, text,
             missing->query + ": " + missing->reason + ". " +
                 (otherOrder.empty() ? "If files are missing or damaged, copy them to this machine. The node then "
                                       "loads them by itself"
                                     : otherOrder));
}
