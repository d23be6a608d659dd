// The agents' side of query sets that were replaced. Servers may still ask for it: other nodes, which follow later, and
// runs that began earlier.
#pragma once

#include "kzn/kznstate/queryset.h"
#include "platform/store/noderecord.h"
#include "platform/threads/lock.h"

#include <vector>

class ReplacedAgents
{
public:
    using Agents = Linked<const CQuirnAgentQuerySetManagerSet>;

    void add(const CQuirnAgentQuerySetManagerSet *agents) noexcept; // links; does nothing before open() or after
                                                                    // close()
    void open();
    void close(); // releases all, as no server can ask for them any more. May be called again
    bool isEmpty() const;
    std::vector<Agents> getAll() const;
    QueryVersions getVersions(const std::vector<Agents> &besides) const;
    /// Returns the agents that have been here for long enough and have no needed version, apart from versions that
    /// `present` has, too.
    std::vector<Agents> findUnneeded(const QueryVersions &needed, const QueryVersions &present) const;
    void remove(const std::vector<Agents> &unneeded);

private:
    struct Item
    {
        Agents agents;
        uint64_t dueNs;
    };
    mutable Mutex lock; // not held while objects are released
    std::vector<Item> items GUARDED_BY(lock);
    bool isOpen GUARDED_BY(lock) = false;
};
ReplacedAgents &queryReplacedAgents();
