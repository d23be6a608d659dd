#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

#include <cstdint>

class IActivityDebugContext;
class IDebugGraphManager;
class ProxyTarget;

/// The id under which a server addresses a graph or an edge of this agent. A member of either.
class ProxyId
{
public:
    ProxyId();
    ~ProxyId();
    ProxyId(const ProxyId &) = delete;
    ProxyId &operator=(const ProxyId &) = delete;

    // Registers the object at the first call. 0 once it was withdrawn
    uint64_t get(IDebugGraphManager *borrowed) { return get(borrowed, nullptr); }
    uint64_t get(IActivityDebugContext *borrowed) { return get(nullptr, borrowed); }
    /// From now on no request finds the object, and none uses it any more. Its owner calls this while all that the
    /// object refers to is still there, with no lock that a request might want.
    void withdraw();

private:
    uint64_t get(IDebugGraphManager *graph, IActivityDebugContext *edge);

    Mutex crit;
    Owned<ProxyTarget> target GUARDED_BY(crit);
    bool isWithdrawn GUARDED_BY(crit) = false;
};

/// Around each use of what an id stands for. Both are null when it is gone, or of the other kind.
class ProxyUse
{
public:
    explicit ProxyUse(uint64_t id);
    ~ProxyUse();
    ProxyUse(const ProxyUse &) = delete;
    ProxyUse &operator=(const ProxyUse &) = delete;
    // The constructor has taken the lock
    IDebugGraphManager *queryGraph() const UNCHECKED_LOCKS;
    IActivityDebugContext *queryEdge() const UNCHECKED_LOCKS;

private:
    const Owned<ProxyTarget> target;
};
