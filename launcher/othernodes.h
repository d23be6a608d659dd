#pragma once

// Other nodes that use the same store, and so the same data. They may have been started in the same folder with another
// port. Nobody sends them commands, but they watch the store.

#include "platform/core/clock.h"
#include "platform/loader/publish.h"
#include "platform/store/noderecord.h"

#include <algorithm>
#include <string>

class OtherNodes
{
public:
    /// `port` is the one on which the configuration's own node serves clients.
    explicit OtherNodes(unsigned port) : own(":" + std::to_string(port)) {}

    /// Has them load what is published, and waits. Calls tell(address, whether the node serves it) for each.
    template <class Tell> void reload(Tell tell) const
    {
        constexpr unsigned patienceMs = 60000, pauseMs = 50;
        if (find().empty())
            return;
        const uint64_t change = requestReload();
        NodeRecords others = find();
        auto isBehind = [change](const auto &node) { return node.second.servedChange < change; };
        for (const ElapsedTimer timer;
             std::any_of(others.begin(), others.end(), isBehind) && timer.elapsedMs() < patienceMs; others = find())
            sleepMs(pauseMs);
        for (const auto &node : others)
            tell(node.first, !isBehind(node));
    }

private:
    NodeRecords find() const
    {
        NodeRecords others;
        for (const NodeRecords &cluster : readAllNodeRecords())
            for (const auto &node : cluster)
                if (node.second.isConnected && !node.first.ends_with(own))
                    others.insert(node);
        return others;
    }

    const std::string own;
};
