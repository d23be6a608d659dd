#include "kzn/kznstate/servedversions.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/savedversions.h"
#include "platform/loader/headerstamp.h"
#include "platform/observe/log.h"
#include "platform/udp/topology.h"

#include <algorithm>

namespace {

constexpr uint64_t nsPerMs = 1000000;

std::string addressOf(const SocketEndpoint &agent)
{
    StringBuffer text;
    return agent.address.getText(text).text();
}

/// Servers of other nodes ask the agents here.
bool isShared() { return !localAgent && Owned<const ITopologyServer>(getTopology())->isShared(); }

/// Several nodes that answer by themselves may have one address.
std::string ownAddress()
{
    StringBuffer text;
    myNode.getText(text);
    if (!isShared())
        text.append(':').append(topology->readInt("QuirnFarmProcess/@port"));
    return text.text();
}

bool isStoreExpected() { return !fileNameServicePilk.isEmpty() && !isPilkLocked() && !oneShotQuirn; }

} // namespace

/// Those with agents, as of one look at their records.
struct ServedVersions::Others
{
    Others() = default;
    explicit Others(const NodeRecords &records)
    {
        if (!isShared())
            return;
        const std::string own = ownAddress();
        Owned<const ITopologyServer> nodes(getTopology());
        for (unsigned channel = 1; channel <= numChannels; ++channel) {
            channels.emplace_back();
            for (const SocketEndpoint &agent : nodes->queryAgents(channel)) {
                const std::string address = addressOf(agent);
                channels.back().push_back(address);
                auto found = records.find(address);
                if (address != own && found != records.end())
                    known.emplace(address, found->second);
            }
        }
    }
    /// Nodes that have left the cluster need nothing any more.
    static void removeStrangers(NodeRecords &records)
    {
        if (!isShared())
            return;
        Owned<const ITopologyServer> nodes(getTopology());
        std::erase_if(records, [&](const auto &node) {
            ServerIdentifier id;
            SocketEndpoint address;
            address.set(node.first.c_str());
            id.setIp(address.address);
            return node.second.isShared && !nodes->isAgent(id);
        });
    }
    bool isAnswered(const std::vector<std::string> &agents, hash64_t version) const // by one of them
    {
        return std::any_of(agents.begin(), agents.end(), [&](const std::string &address) {
            auto found = known.find(address);
            return address == ownAddress() ||
                   (found != known.end() && found->second.has.count(version) && found->second.isConnected);
        });
    }

    std::map<std::string, NodeRecord> known; // without this node, and those that never were there
    std::vector<std::vector<std::string>> channels;
};

void ServedVersions::setLatest(const CQuirnPackageSetWatcher *loaded, uint64_t change)
{
    latest.set(loaded);
    loadedChange = change;
}

// ---- Choosing -------------------------------------------------------------------------------------------------------

Owned<const CQuirnPackageSetWatcher> ServedVersions::choose()
{
    const SessionId asked = querySessionManager().queryOwnSession();
    const bool isNewSession = session != asked;
    if (isNewSession) {
        session = asked;
        sessionSinceNs = nsTick();
    }
    QueryVersions present;
    latest->addAgentsVersions(present);
    std::vector<const SharedQuery *> picked;
    std::vector<ReplacedAgents::Agents> unneeded;
    auto decide = [&](NodeRecords &records, const Others &others) {
        picked = pickAll(others);
        NodeRecord &own = records[ownAddress()];
        fillRecord(own);
        needed.clear();
        for (const auto &[address, record] : records)
            needed.insert(record.needs.begin(), record.needs.end());
        unneeded = queryReplacedAgents().findUnneeded(needed, present);
        own.has = queryReplacedAgents().getVersions(unneeded);
        own.has.insert(present.begin(), present.end());
        if (served)
            served->addAgentsVersions(own.has);
        lacks = !std::includes(own.has.begin(), own.has.end(), needed.begin(), needed.end());
    };
    try {
        if (asked && isStoreExpected()) {
            changeNodeRecords(quirnName.text(), [&](NodeRecords &records) {
                if (isNewSession)
                    Others::removeStrangers(records);
                decide(records, Others(records));
            });
        } else if (isStoreExpected() && isShared()) {
            return goOnWithoutStore();
        } else {
            NodeRecords none;
            decide(none, Others());
        }
    } catch (IPilkClient_Exception *e) {
        Owned<IException> failure(e);
        queryPilkLink().noteUnanswered(asked); // the next session brings a reload
        return goOnWithoutStore();
    }
    queryReplacedAgents().remove(unneeded);
    return serve(picked);
}

/// Null when that is served already, or when some queries cannot even begin. A node that had others before goes on with
/// them meanwhile.
Owned<const CQuirnPackageSetWatcher> ServedVersions::serve(const std::vector<const SharedQuery *> &picked)
{
    const bool lacksAny = std::count(picked.begin(), picked.end(), nullptr);
    const bool isSame = hasBegun && latest.get() == servedFrom.get() && picked == servedQueries;
    if (hasBegun ? isSame && behind == served->queryBehind() && fallbacks == served->queryFallbacks()
                 : lacksAny && !(served && served->canServe()))
        return {};
    Owned<const CQuirnPackageSetWatcher> next(latest.getLink());
    if (!behind.empty() || !fallbacks.empty())
        next.take(latest->createMixed(picked, behind, fallbacks));
    served.set(next.get());
    servedFrom.set(latest.get());
    servedQueries = picked;
    hasBegun = true;
    return next;
}

Owned<const CQuirnPackageSetWatcher> ServedVersions::goOnWithoutStore()
{
    waits = false;
    if (hasBegun)
        return {};
    if (!served)
        served.set(latest.get());
    hasBegun = true;
    return Owned<const CQuirnPackageSetWatcher>(served.getLink());
}

/// In the order of the latest configuration.
std::vector<const SharedQuery *> ServedVersions::pickAll(const Others &others)
{
    std::vector<const SharedQuery *> picked;
    std::map<hash64_t, uint64_t> waitedBefore;
    waitedBefore.swap(waitingSinceNs);
    behind.clear();
    fallbacks.clear();
    for (const CQuirnPackageSetWatcher::Binding &binding : latest->queryBindings())
        binding.queries->server->forEachShared([&](const char *id, const SharedQuery *newest) {
            picked.push_back(binding.isActive() ? pick(*binding.queries, id, *newest, others, waitedBefore) : newest);
        });
    waits = !waitingSinceNs.empty();
    return picked;
}

const SharedQuery *ServedVersions::pick(const CLoadedQueries &queries, const char *id, const SharedQuery &newest,
                                        const Others &others, const std::map<hash64_t, uint64_t> &waitedBefore)
{
    const char *querySet = queries.server->queryId();
    const IQueryFactory &query = *newest.query;
    const hash64_t version = query.queryHash();
    const SharedQuery *before = (served ? served->findWorking(querySet, id) : nullptr);
    std::string reason = query.loadFailed() ? query.queryErrorMessage() : queries.agents->findFailure(id, version);
    const bool isFailure = query.loadFailed() || !reason.empty();
    if (!isFailure) {
        if (before && before->query->queryHash() == version) {
            pickFallback(querySet, newest, before, others);
            return &newest;
        }
        auto waited = waitedBefore.find(version);
        const uint64_t sinceNs = waited == waitedBefore.end() ? nsTick() : waited->second;
        reason = findHindrance(version, others, (nsTick() - sinceNs) / nsPerMs, !before);
        if (reason.empty()) {
            pickFallback(querySet, newest, before, others);
            return &newest;
        }
        waitingSinceNs[version] = sinceNs;
    }
    behind.push_back({querySet, id, reason, isFailure});
    return before ? before : isFailure ? &newest : nullptr;
}

void ServedVersions::pickFallback(const char *querySet, const SharedQuery &newest, const SharedQuery *before,
                                  const Others &others)
{
    auto isEverywhere = [&](const SharedQuery &version) {
        return std::all_of(others.known.begin(), others.known.end(),
                           [&](const auto &node) { return node.second.has.count(version.query->queryHash()); });
    };
    if (!before || isEverywhere(newest))
        return;
    if (before->query->queryHash() == newest.query->queryHash() || !isEverywhere(*before))
        before = served->findFallback(querySet, newest.query->queryQueryName());
    if (before)
        fallbacks.push_back({querySet, Linked(before)});
}

/// Why agents cannot be asked for a version yet; empty: they can. `isFirst`: there is none before it, so that any part
/// of it is better than nothing.
std::string ServedVersions::findHindrance(hash64_t version, const Others &others, uint64_t waitedMs, bool isFirst)
{
    bool areAllThere = true;
    for (const auto &[address, node] : others.known) {
        if (node.has.count(version))
            continue;
        areAllThere = false;
        if (!canGoOnWithout(node, address, waitedMs))
            return address + " has not loaded it yet";
    }
    if (areAllThere || isFirst)
        return {};
    for (size_t channel = 0; channel < others.channels.size(); ++channel)
        if (!others.isAnswered(others.channels[channel], version))
            return "no node that is there has loaded it for channel " + std::to_string(channel + 1);
    return {};
}

bool ServedVersions::canGoOnWithout(const NodeRecord &node, const std::string &address, uint64_t waitedMs)
{
    constexpr unsigned patienceMs = 10000, longestMs = 60000;
    const uint64_t now = nsTick();
    uint64_t &seen = lastSeenNs.try_emplace(address, now).first->second;
    if (node.isConnected) {
        seen = now;
        return waitedMs >=
               (node.loadedChange >= loadedChange ? patienceMs : longestMs); // it has tried, or says nothing
    }
    // After an outage of the store they come back to it one after another.
    return (now - std::max(seen, sessionSinceNs)) / nsPerMs >= pilkCheckInterval + patienceMs;
}

// ---- Telling --------------------------------------------------------------------------------------------------------

void ServedVersions::fillRecord(NodeRecord &own) const
{
    own.session = session;
    own.isShared = isShared();
    own.headerStamp = headerStamp;
    own.querySets.clear();
    for (unsigned i = 0; i < allQuerySetNames.length(); ++i)
        own.querySets.insert(allQuerySetNames.item(i));
    own.loadedChange = loadedChange;
    own.needs.clear();
    forEachVersionInUse([&](hash64_t version) { own.needs.insert(version); });
}

IPropertyTree *ServedVersions::describe() const
{
    return describeVersions(*latest, served.get(), hasBegun ? &needed : nullptr);
}

void ServedVersions::tellServed()
{
    if (!session || !isStoreExpected() || !hasBegun)
        return;
    try {
        changeNodeRecord(quirnName.text(), ownAddress(), [&](NodeRecord &own) {
            own.servedChange = loadedChange;
            own.behind = behind;
        });
    } catch (IPilkClient_Exception *e) {
        Owned<IException> failure(e);
        queryPilkLink().noteUnanswered(session);
    }
}
