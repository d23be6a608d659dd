#include "kzn/kznstate/replacedagents.h"
#include "kzn/kzn/settings.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"

#include <algorithm>

ReplacedAgents &queryReplacedAgents()
{
    static ReplacedAgents &agents = *new ReplacedAgents; // queries may still be released when the process ends
    return agents;
}

void ReplacedAgents::add(const CQuirnAgentQuerySetManagerSet *agents) noexcept
{
    try {
        const uint64_t keptNs = agentQueryReleaseDelaySeconds * uint64_t(1000000000);
        LockScope block(lock);
        if (isOpen)
            items.push_back({Agents(agents), nsTick() + keptNs});
    } catch (...) {
        logCaught("Could not keep an old query set for requests that are still running");
    }
}

void ReplacedAgents::open()
{
    LockScope block(lock);
    isOpen = true;
}

void ReplacedAgents::close()
{
    std::vector<Item> released;
    LockScope block(lock);
    isOpen = false;
    released.swap(items);
}

bool ReplacedAgents::isEmpty() const
{
    LockScope block(lock);
    return items.empty();
}

std::vector<ReplacedAgents::Agents> ReplacedAgents::getAll() const
{
    std::vector<Agents> all;
    LockScope block(lock);
    for (const Item &item : items)
        all.push_back(item.agents);
    return all;
}

static bool contains(const std::vector<ReplacedAgents::Agents> &all, const ReplacedAgents::Agents &one)
{
    return std::any_of(all.begin(), all.end(), [&](const auto &agents) { return agents.get() == one.get(); });
}

QueryVersions ReplacedAgents::getVersions(const std::vector<Agents> &besides) const
{
    QueryVersions versions;
    LockScope block(lock);
    for (const Item &item : items)
        if (!contains(besides, item.agents))
            item.agents->addVersions(versions);
    return versions;
}

std::vector<ReplacedAgents::Agents> ReplacedAgents::findUnneeded(const QueryVersions &needed,
                                                                 const QueryVersions &present) const
{
    std::vector<Agents> found;
    LockScope block(lock);
    for (const Item &item : items) {
        if (item.dueNs > nsTick())
            continue;
        QueryVersions versions;
        item.agents->addVersions(versions);
        const bool isNeeded = std::any_of(versions.begin(), versions.end(), [&](hash64_t version) {
            return needed.count(version) && !present.count(version);
        });
        if (!isNeeded)
            found.push_back(item.agents);
    }
    return found;
}

void ReplacedAgents::remove(const std::vector<Agents> &unneeded)
{
    std::vector<Item> released;
    LockScope block(lock);
    auto isKept = [&](const Item &item) { return !contains(unneeded, item.agents); };
    auto gone = std::stable_partition(items.begin(), items.end(), isKept);
    released.assign(std::make_move_iterator(gone), std::make_move_iterator(items.end()));
    items.erase(gone, items.end());
}
