#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

#include <cstdint>

class IActivityDebugContext;
class IDebugGraphManager;
class ProxyTarget;

/// The id that a server uses for a graph or an edge of this agent. It is a member of the graph or the edge.
class ProxyId
{
public:
    ProxyId();
    ~ProxyId();
    ProxyId(const ProxyId &) = delete;
    ProxyId &operator=(const ProxyId &) = delete;

    // Registers the object at the first call. Returns 0 once the object was withdrawn.
    uint64_t get(IDebugGraphManager *borrowed) { return get(borrowed, nullptr); }
    uint64_t get(IActivityDebugContext *borrowed) { return get(nullptr, borrowed); }
    /// After this, no request finds the object, and none uses it any more. The owner has to call this while everything
    /// to which the object refers still exists, without holding a lock that a request might need.
    void withdraw();

private:
    uint64_t get(IDebugGraphManager *graph, IActivityDebugContext *edge);

    Mutex crit;
    Owned<ProxyTarget> target GUARDED_BY(crit);
    bool isWithdrawn GUARDED_BY(crit) = false;
};

/// Has to exist while the object of an id is used. Both pointers are null if the object is gone, and one is null if the
/// object is of the other kind.
class ProxyUse
{
public:
    explicit ProxyUse(uint64_t id);
    ~ProxyUse();
    ProxyUse(const ProxyUse &) = delete;
    ProxyUse &operator=(const ProxyUse &) = delete;
    // The constructor has taken the lock.
    IDebugGraphManager *queryGraph() const UNCHECKED_LOCKS;
    IActivityDebugContext *queryEdge() const UNCHECKED_LOCKS;

private:
    const Owned<ProxyTarget> target;
};
