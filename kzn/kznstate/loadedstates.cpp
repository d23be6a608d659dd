/*
 * Queues each newly loaded query set and picks the one to serve next. takeNext() asks findNext()
 * for a place in the queue; that first writes this node's state names to the cluster store, then
 * reads what the other nodes wrote. take() then removes the chosen state and the older ones, which
 * stay listed for a while as retired. Where nothing is shared, or the store fails before anything
 * is served, the latest state is taken at once.
 */
#include "kzn/kznstate/loadedstates.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "platform/observe/log.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

namespace {

using States = std::set<std::string>;

// Nodes compare states by this text, so the digits are padded to a fixed width: 0xab gives
// 00000000000000ab.
std::string nameOf(hash64_t state)
{
    StringBuffer text;
    return text.appendFormat("%016llx", (unsigned long long)state).text();
}

/// The addresses of all agents but this node's.
std::set<std::string> findOtherAgents()
{
    std::set<std::string> found;
    Owned<const ITopologyServer> nodes(getTopology());
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        for (const SocketEndpoint &agent : nodes->queryAgents(channel)) {
            StringBuffer address;
            found.insert(agent.address.getText(address).text());
        }
    StringBuffer own;
    found.erase(myNode.getText(own).text());
    return found;
}

/// What the nodes in the store have loaded. One that has just come is not among them.
std::map<std::string, States> readLoadedStates()
{
    constexpr unsigned timeoutMs = 5000;
    std::map<std::string, States> found;
    Owned<IRemoteConnection> servers(querySDS().connect("Servers", 0, StoreModeNone, timeoutMs));
    if (!servers)
        return found;
    for (const IPropertyTree &node : eachMatch(*servers->queryTree(), "Server")) {
        const char *agent = node.queryAttribute("@agent"), *cluster = node.queryAttribute("@cluster");
        if (!agent || !cluster || strcmp(cluster, quirnName.text()) != 0)
            continue;
        // An entry counts only while its session can be found, so a node that has gone holds
        // nobody up.
        if (!Owned<IPropertyTree>(querySessionManager().getSession(node.readInt64("@session"))))
            continue;
        // This makes an entry even for a node without a Loaded element; know() is then false for
        // every state.
        States &states = found[agent];
        for (const IPropertyTree &state : eachMatch(node, "Loaded"))
            states.insert(state.queryAttribute("@state"));
    }
    return found;
}

/// The other nodes with agents, as they are in the store now.
class Others
{
public:
    // With B and C as other agents in the topology, and B and D in the store, known keeps B and
    // away gets C.
    Others() : known(readLoadedStates())
    {
        const std::set<std::string> all = findOtherAgents();
        std::copy_if(all.begin(), all.end(), std::back_inserter(away),
                     [&](const std::string &agent) { return !known.count(agent); });
        std::erase_if(known, [&](const auto &node) { return !all.count(node.first); });
    }
    bool areAllThere() const { return away.empty(); }
    // Nodes in away are not asked. If known is empty, the answer is true for every state.
    bool know(const CQuirnPackageSetWatcher &queries) const
    {
        const std::string state = nameOf(queries.agentsHash());
        return std::all_of(known.begin(), known.end(), [&](const auto &node) { return node.second.count(state); });
    }

private:
    std::map<std::string, States> known;
    std::vector<std::string> away;
};

} // namespace

void LoadedStates::add(const CQuirnPackageSetWatcher *loaded, uint64_t change)
{
    if (waiting.empty())
        sinceFirst.restart();
    sinceLatest.restart();
    waiting.push_back({Linked(loaded), change});
    isTold = false;
}

// Needs a waiting state, since size() - 1 would wrap on an empty queue.
LoadedStates::State LoadedStates::takeNext()
{
    // Read before the store is used, so that a failure is noted for the session in which the
    // attempt began.
    const SessionId asked = querySessionManager().queryOwnSession();
    const size_t latest = waiting.size() - 1;
    const bool isSame = served && served->agentsHash() == waiting[latest].queries->agentsHash();
    size_t place = latest;
    try {
        if (isShared())
            place = findNext(asked, isSame);
    } catch (IPilkClient_Exception *e) {
        Owned<IException> failure(e);
        queryPilkLink().noteUnanswered(asked); // the next session brings a reload
        // Without a served state, or with an unchanged one, place is still the latest and is taken
        // below despite the failure.
        if (served && !isSame) {
            waiting.clear();
            throwStoreAway();
        }
    }
    return place == NotFound ? State() : take(place);
}

bool LoadedStates::isShared() const
{
    return !fileNameServicePilk.isEmpty() && !isPilkLocked() && !findOtherAgents().empty();
}

/// The place of the latest that all know; NotFound: it may still come.
size_t LoadedStates::findNext(SessionId asked, bool isSame)
{
    constexpr unsigned patienceMs = 10000, longestMs = 60000;
    if (!isTold)
        tellOthers();
    isTold = true;
    // The first session is no outage: session is still 0 then.
    if (session && session != asked)
        sinceOutage.emplace();
    session = asked;
    // Returns only after the others have been told and the session noted, as both matter for later
    // calls.
    if (isSame)
        return waiting.size() - 1;
    const Others others;
    // After an outage of the store they come back to it one after another.
    const bool areOthersDue =
        sinceOutage && !others.areAllThere() && sinceOutage->elapsedMs() < pilkCheckInterval + patienceMs;
    if (areOthersDue)
        return NotFound;
    // Goes from the newest to the oldest: with three waiting, places 2, 1 and 0 are tried.
    for (size_t place = waiting.size(); place--;)
        if (others.know(*waiting[place].queries))
            return place;
    // Either limit ends the wait. With a load every 5 s the latest never gets 10 s old, but after
    // 60 s it is served all the same.
    if (sinceLatest.elapsedMs() < patienceMs && sinceFirst.elapsedMs() < longestMs)
        return NotFound;
    logOperatorWarning(errorPilk, "Other nodes have not loaded the same queries: they are served nevertheless");
    return waiting.size() - 1;
}

LoadedStates::State LoadedStates::take(size_t place)
{
    // Copied because the erase below destroys the entry. With three waiting and place 1, entry 0
    // is retired, 0 and 1 are erased, and 2 waits on.
    const State next = waiting[place];
    if (served)
        retire(*served);
    for (size_t i = 0; i < place; ++i)
        retire(*waiting[i].queries);
    waiting.erase(waiting.begin(), waiting.begin() + ptrdiff_t(place) + 1);
    sinceFirst.restart();
    served = next.queries;
    return next;
}

void LoadedStates::retire(const CQuirnPackageSetWatcher &queries)
{
    // Half the release delay: with 60 s, the name expires after 30 s, while the agents still have
    // the queries.
    const uint64_t keptNs = agentQueryReleaseDelaySeconds * uint64_t(1000000000);
    retired.push_back({queries.agentsHash(), nsTick() + keptNs / 2});
}

void LoadedStates::tellOthers()
{
    std::erase_if(retired, [now = nsTick()](const Retired &state) { return state.untilNs < now; });
    States states;
    for (const State &state : waiting)
        states.insert(nameOf(state.queries->agentsHash()));
    if (served)
        states.insert(nameOf(served->agentsHash()));
    for (const Retired &state : retired)
        states.insert(nameOf(state.hash));
    queryPilkLink().changeStatus([&](IPropertyTree &status) {
        StringBuffer address;
        status.setAttribute("@agent", myNode.getText(address).text());
        // The old list goes first, so the store ends up with just the names collected above.
        while (status.remove("Loaded"))
            ;
        for (const std::string &state : states)
            status.addChild("Loaded", createPTree("Loaded"))->setAttribute("@state", state.c_str());
    });
}
