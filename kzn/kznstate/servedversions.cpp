#include "kzn/kznstate/servedversions.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/savedversions.h"
#include "platform/loader/dllentry.h"
#include "platform/store/backend.h"
#include "platform/udp/topology.h"
#include "platform/workunit/queryregistry.h"

#include <algorithm>
#include <iterator>
#include <utility>

static constexpr uint64_t nsPerMs = 1000000;

static bool isStoreExpected() { return !fileNameServicePilk.isEmpty() && !isPilkLocked() && !oneShotQuirn; }

uint64_t findLastPublished(const char *querySet)
{
    uint64_t last = 0;
    const std::string queries = querySet ? registryEntry(querySet) : "QuerySets";
    for (const char *place : {queries.c_str(), "PackageSets", "PackageMaps"}) {
        std::vector<StoreEntry> entries;
        getStoreBackend()->readAll({place}, entries);
        for (const StoreEntry &entry : entries)
            last = std::max(last, entry.version);
    }
    return last;
}

/// Returns whether the node is gone for good, because its machine is no longer in the list. If this node's agents are
/// now shared, or are no longer shared, the record under its former name is removed, too.
static bool hasLeft(const std::string &name, const NodeRecord &record)
{
    if (record.isConnected || name == ownAddress())
        return false;
    SocketEndpoint address;
    address.set(name.c_str());
    ServerIdentifier node;
    node.setIp(address.address);
    return !Owned<const ITopologyServer>(getTopology())->isAgent(node) || node.isMe();
}

/// Returns the versions for which runs of the query ask agents: its own, and those of the libraries that it calls.
static QueryVersions askedOf(const IQueryFactory &query)
{
    QueryVersions asked;
    query.addHashes(asked);
    return asked;
}

static bool hasAll(const NodeRecord &node, const QueryVersions &asked)
{
    return std::includes(node.has.begin(), node.has.end(), asked.begin(), asked.end());
}

/// The other nodes with agents, from one look at their records.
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
    bool isAnswered(const std::vector<std::string> &agents, const QueryVersions &asked) const // by one of them
    {
        return std::any_of(agents.begin(), agents.end(), [&](const std::string &address) {
            auto found = known.find(address);
            return address == ownAddress() ||
                   (found != known.end() && hasAll(found->second, asked) && found->second.isConnected);
        });
    }

    std::map<std::string, NodeRecord> known; // without this node, and without nodes that have never been there
    std::vector<std::vector<std::string>> channels;
};

void ServedVersions::setPublished(const CQuirnPackageSetWatcher *loaded, SeenChange change)
{
    if (published)
        keepOvertaken(*loaded);
    published.set(loaded);
    loadedChange = change;
}

/// Returns whether its values are being computed, or have only been there since the last choice.
bool ServedVersions::isAboutToBeServed(const SharedQuery &version) const
{
    const MissingValues lack = version.query->findMissingValues();
    return lack.reason.empty() ? lacking.contains(version.query->queryVersion()) : !lack.isGivenUp;
}

/// Of several versions that a query has had since, the earliest goes on.
void ServedVersions::keepOvertaken(const Configuration &next)
{
    const auto before = std::exchange(overtaken, {});
    for (const Configuration::Binding &binding : published->queryBindings()) {
        const CLoadedQueries &queries = *binding.queries;
        const char *querySet = queries.server->queryId();
        queries.server->forEachShared([&](const char *id, const SharedQuery *version) {
            const auto earlier = before.find({querySet, id});
            if (earlier != before.end() && isAboutToBeServed(*earlier->second))
                version = earlier->second.get();
            else if (!queries.agents->findFailure(id, version->query->queryHash()).empty())
                return;
            const SharedQuery *latest = next.find(querySet, id);
            if (latest && latest->query->queryVersion() != version->query->queryVersion() &&
                isAboutToBeServed(*version))
                overtaken.try_emplace({querySet, id}, version);
        });
    }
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
    QueryVersions loaded;
    published->addAgentsVersions(loaded);
    std::vector<const SharedQuery *> picked;
    std::vector<ReplacedAgents::Agents> unneeded;
    NodeRecords all;
    auto decide = [&](NodeRecords &records, const Others &others) {
        picked = pickAll(others);
        NodeRecord &own = records[ownAddress()];
        fillRecord(own);
        needed.clear();
        for (const auto &[address, record] : records)
            if (record.isShared || address == ownAddress()) // otherwise the node has its own agents
                needed.insert(record.needs.begin(), record.needs.end());
        unneeded = queryReplacedAgents().findUnneeded(needed, loaded);
        own.has = queryReplacedAgents().getVersions(unneeded);
        own.has.insert(loaded.begin(), loaded.end());
        if (online)
            online->addAgentsVersions(own.has);
        missedVersions.clear();
        std::set_difference(needed.begin(), needed.end(), own.has.begin(), own.has.end(),
                            std::inserter(missedVersions, missedVersions.end()));
        for (hash64_t version : incomplete)
            own.has.erase(version);
    };
    try {
        if (asked && isStoreExpected()) {
            changeNodeRecords(quirnName.text(), [&](NodeRecords &records) {
                std::erase_if(records, [](const auto &node) { return hasLeft(node.first, node.second); });
                decide(records, Others(records));
                all = records;
            });
            compare(all);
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

/// Returns null if that is served already, or if some queries cannot even begin. A node that had other queries before
/// continues with those meanwhile.
Owned<const CQuirnPackageSetWatcher> ServedVersions::serve(const std::vector<const SharedQuery *> &picked)
{
    const bool lacksAny = std::count(picked.begin(), picked.end(), nullptr);
    const bool isSame = hasBegun && published.get() == onlineFrom.get() && picked == onlineQueries;
    if (hasBegun ? isSame && behind == online->queryBehind() && fallbacks == online->queryFallbacks()
                 : lacksAny && !(online && online->canServe()))
        return {};
    Owned<const CQuirnPackageSetWatcher> next(published.getLink());
    if (!behind.empty() || !fallbacks.empty())
        next.take(published->createMixed(picked, behind, fallbacks));
    online.set(next.get());
    onlineFrom.set(published.get());
    onlineQueries = picked;
    hasBegun = true;
    return next;
}

Owned<const CQuirnPackageSetWatcher> ServedVersions::goOnWithoutStore()
{
    waitingSinceNs.clear();
    if (hasBegun)
        return {};
    if (!online)
        online.set(published.get());
    hasBegun = true;
    return Owned<const CQuirnPackageSetWatcher>(online.getLink());
}

/// Returns the queries in the order of the published configuration.
std::vector<const SharedQuery *> ServedVersions::pickAll(const Others &others)
{
    std::vector<const SharedQuery *> picked;
    waitedBefore = std::exchange(waitingSinceNs, {});
    behind.clear();
    fallbacks.clear();
    incomplete.clear();
    lacking.clear();
    for (const CQuirnPackageSetWatcher::Binding &binding : published->queryBindings())
        binding.queries->server->forEachShared([&](const char *id, const SharedQuery *loaded) {
            picked.push_back(binding.isActive() ? pick(*binding.queries, id, *loaded, others) : loaded);
        });
    return picked;
}

/// How far this node has come with the published version of a query.
struct ServedVersions::Progress
{
    PublishedState state;
    std::string reason = {};
    uint64_t waitingSinceNs = 0; // 0: there is nothing to wait for
};

ServedVersions::Progress ServedVersions::examine(const IQueryFactory &query, const std::string &agentsFailure,
                                                 const MissingValues &lack, Online before, const Others &others)
{
    if (query.loadFailed() || !agentsFailure.empty())
        return {PublishedState::failed, query.loadFailed() ? query.queryErrorMessage() : agentsFailure};
    const uint64_t now = nsTick();
    if (lack.hasFailed)
        return {PublishedState::valuesFailed, lack.reason, lack.isGivenUp ? 0 : now};
    // While values are missing here, the other nodes may need as long as this one.
    const auto waited = waitedBefore.find(query.queryVersion());
    const uint64_t sinceNs = waited == waitedBefore.end() || !lack.reason.empty() ? now : waited->second;
    if (before != Online::same)
        if (const std::string reason =
                findHindrance(query, others, (now - sinceNs) / nsPerMs, before == Online::nothing);
            !reason.empty())
            return {PublishedState::hindered, reason, sinceNs};
    if (!lack.reason.empty())
        return {PublishedState::lacksValues, lack.reason, sinceNs};
    return {PublishedState::ready};
}

/// Returns what to serve as long as the published version cannot be, or null.
const SharedQuery *ServedVersions::findEarlier(const char *querySet, const char *id, const SharedQuery &loaded,
                                               const Others &others)
{
    const SharedQuery *known = online ? online->find(querySet, id) : nullptr;
    const auto found = overtaken.find({querySet, id});
    if (found == overtaken.end())
        return known;
    const IQueryFactory &newer = *found->second->query;
    if (known && known->query->queryVersion() == newer.queryVersion())
        return known;
    if (newer.findMissingValues().reason.empty())
        return findHindrance(newer, others, 0, false).empty() ? found->second.get() : known;
    lacking.insert(newer.queryVersion());
    // If only a library differs, the others have the same agents.
    if (loaded.query->queryHash() != newer.queryHash() && !(known && known->query->queryHash() == newer.queryHash()))
        incomplete.insert(newer.queryHash());
    return known;
}

/// Returns what to serve of a query. Null: nothing yet.
const SharedQuery *ServedVersions::pick(const CLoadedQueries &queries, const char *id, const SharedQuery &loaded,
                                        const Others &others)
{
    const char *querySet = queries.server->queryId();
    const IQueryFactory &query = *loaded.query;
    const SharedQuery *known = findEarlier(querySet, id, loaded, others);
    const SharedQuery *working = known && !known->query->loadFailed() ? known : nullptr;
    const Online before = !working                                                 ? Online::nothing
                          : working->query->queryVersion() == query.queryVersion() ? Online::same
                                                                                   : Online::older;
    const MissingValues lack = query.findMissingValues();
    if (!lack.reason.empty())
        lacking.insert(query.queryVersion());
    const Progress progress = examine(query, queries.agents->findFailure(id, query.queryHash()), lack, before, others);
    const auto [served, told] = chooseVersion(progress.state, before);

    if (told != VersionChoice::nothing) {
        behind.push_back({querySet, id, progress.reason, told != VersionChoice::delay, told == VersionChoice::outage});
        if (progress.waitingSinceNs)
            waitingSinceNs[query.queryVersion()] = progress.waitingSinceNs;
    } else if (const std::string fault = query.findFault(); !fault.empty()) {
        behind.push_back({querySet, id, fault, true});
    }
    // Other nodes do not take a version whose values are missing here, unless requests wait for these values.
    const bool areAgentsOnline = working && working->query->queryHash() == query.queryHash();
    if (!lack.reason.empty() && !areAgentsOnline && (working || progress.state == PublishedState::failed))
        incomplete.insert(query.queryHash());

    if (served == VersionChoice::online)
        return working || hasBegun ? known : nullptr; // a suspended query stays suspended, rather than unknown
    overtaken.erase({querySet, id});
    if (progress.state != PublishedState::failed)
        pickFallback(querySet, loaded, working, others);
    return &loaded;
}

void ServedVersions::pickFallback(const char *querySet, const SharedQuery &taken, const SharedQuery *before,
                                  const Others &others)
{
    auto isEverywhere = [&](const SharedQuery &version) {
        const QueryVersions asked = askedOf(*version.query);
        return std::all_of(others.known.begin(), others.known.end(),
                           [&](const auto &node) { return hasAll(node.second, asked); });
    };
    if (!before || isEverywhere(taken))
        return;
    if (before->query->queryVersion() == taken.query->queryVersion() || !isEverywhere(*before))
        before = online->findFallback(querySet, taken.query->queryQueryName());
    if (before)
        fallbacks.push_back({querySet, Linked(before)});
}

/// Returns why agents cannot be asked for a version yet, or an empty text if they can. `isFirst` means that there is no
/// version before it, so that any part of it is better than nothing.
std::string ServedVersions::findHindrance(const IQueryFactory &query, const Others &others, uint64_t waitedMs,
                                          bool isFirst)
{
    const QueryVersions asked = askedOf(query);
    bool areAllThere = true;
    for (const auto &[address, node] : others.known) {
        if (hasAll(node, asked))
            continue;
        areAllThere = false;
        if (!canGoOnWithout(node, address, waitedMs))
            return address + " has not loaded it yet";
    }
    if (areAllThere || isFirst)
        return {};
    for (size_t channel = 0; channel < others.channels.size(); ++channel)
        if (!others.isAnswered(others.channels[channel], asked))
            return "no running node has loaded it for channel " + std::to_string(channel + 1);
    return {};
}

bool ServedVersions::canGoOnWithout(const NodeRecord &node, const std::string &address, uint64_t waitedMs)
{
    constexpr unsigned patienceMs = 10000, longestMs = 60000;
    const uint64_t now = nsTick();
    uint64_t &seen = lastSeenNs.try_emplace(address, now).first->second;
    if (node.isConnected) {
        seen = now;
        return waitedMs >= (node.loadedChange >= loadedChange.in(session)
                                ? patienceMs
                                : longestMs); // it has tried, or does not report
    }
    // After an outage of the store, the nodes come back to it one after another.
    return (now - std::max(seen, sessionSinceNs)) / nsPerMs >= pilkCheckInterval + patienceMs;
}

// ---- Comparing ------------------------------------------------------------------------------------------------------

bool ServedVersions::lookAtOthers()
{
    if (!session || session != querySessionManager().queryOwnSession() || !isStoreExpected())
        return false;
    try {
        const NodeRecords records = readNodeRecords(quirnName.text());
        compare(records);
        return !records.count(ownAddress()) || std::any_of(records.begin(), records.end(), [](const auto &node) {
            return hasLeft(node.first, node.second);
        });
    } catch (IPilkClient_Exception *e) { // the next look will show it
        e->Release();
        return false;
    }
}

bool ServedVersions::doOthersAnswer()
{
    try {
        const NodeRecords records = readNodeRecords(quirnName.text());
        return std::any_of(records.begin(), records.end(), [](const auto &node) {
            return node.first != ownAddress() && node.second.isConnected && !node.second.isStarting;
        });
    } catch (IException *e) {
        e->Release();
        return false;
    }
}

template <class Change> static void tryChangeOwnRecord(Change change)
{
    try {
        if (querySessionManager().queryOwnSession() && isStoreExpected())
            changeNodeRecord(quirnName.text(), ownAddress(), change);
    } catch (IException *e) { // the next session writes the whole record
        e->Release();
    }
}

void ServedVersions::noteStarted()
{
    isStarting = false;
    tryChangeOwnRecord([](NodeRecord &own) { own.isStarting = false; });
}

void ServedVersions::noteEnded()
{
    if (session && !isShared())
        tryChangeOwnRecord([](NodeRecord &own) { own.session = 0; });
}

void ServedVersions::compare(const NodeRecords &records) const
{
    compareLayouts(records);
    compareVersions(records);
}

// ---- Telling --------------------------------------------------------------------------------------------------------

void ServedVersions::fillRecord(NodeRecord &own) const
{
    if (own.session != session)
        own.since = getToldChange().seq;
    own.session = session;
    own.isConnected = true; // the record that was read may be of an earlier session
    own.isShared = isShared();
    own.isStarting = isStarting;
    own.interface = ownInterface();
    own.layout = getClusterLayout();
    const Owned<const ITopologyServer> nodes(getTopology());
    own.channels = {nodes->queryChannels().begin(), nodes->queryChannels().end()};
    own.querySets.clear();
    for (unsigned i = 0; i < allQuerySetNames.length(); ++i)
        own.querySets.insert(allQuerySetNames.item(i));
    own.loadedChange = loadedChange.in(session);
    own.needs = getHashesInUse();
}

IPropertyTree *ServedVersions::describe() const
{
    return describeVersions(*published, online.get(), hasBegun ? &needed : nullptr);
}

void ServedVersions::tellServed()
{
    if (!session || !isStoreExpected() || !hasBegun)
        return;
    try {
        changeNodeRecord(quirnName.text(), ownAddress(), [&](NodeRecord &own) {
            own.servedChange = loadedChange.in(session);
            own.behind = behind;
        });
    } catch (IPilkClient_Exception *e) {
        Owned<IException> failure(e);
        queryPilkLink().noteUnanswered(session);
    }
}
