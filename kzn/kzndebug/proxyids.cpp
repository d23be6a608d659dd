#include "kzn/kzndebug/proxyids.h"

#include <unordered_map>

/// The object of an id. Its lock is held while a request uses the object, so a thread that withdraws the object has to
/// wait.
class ProxyTarget final : public CInterface
{
public:
    ProxyTarget(IDebugGraphManager *graph, IActivityDebugContext *edge) : graph(graph), edge(edge) {}

    Mutex crit;
    // Borrowed. Only one of the two is set, and none after the object was withdrawn.
    IDebugGraphManager *graph GUARDED_BY(crit);
    IActivityDebugContext *edge GUARDED_BY(crit);
    uint64_t id = 0;
};

static Mutex proxyLock;
static uint64_t nextProxyId GUARDED_BY(proxyLock) = 1;
static std::unordered_map<uint64_t, Linked<ProxyTarget>> proxies GUARDED_BY(proxyLock);

static uint64_t registerProxyId(ProxyTarget &target)
{
    LockScope block(proxyLock);
    target.id = nextProxyId++;
    proxies.emplace(target.id, &target);
    return target.id;
}

static void unregisterProxyId(uint64_t id)
{
    LockScope block(proxyLock);
    proxies.erase(id);
}

static Owned<ProxyTarget> getProxy(uint64_t id)
{
    LockScope block(proxyLock);
    const auto found = proxies.find(id);
    return Owned<ProxyTarget>(found == proxies.end() ? nullptr : found->second.getLink());
}

// ---- The object's side -----------------------------------------------------------------------------------------

ProxyId::ProxyId() = default;
ProxyId::~ProxyId() { withdraw(); }

uint64_t ProxyId::get(IDebugGraphManager *graph, IActivityDebugContext *edge)
{
    LockScope block(crit);
    if (isWithdrawn)
        return 0;
    if (!target) {
        target.take(new ProxyTarget(graph, edge));
        registerProxyId(*target);
    }
    return target->id;
}

void ProxyId::withdraw()
{
    Owned<ProxyTarget> ended;
    {
        LockScope block(crit);
        isWithdrawn = true;
        ended = std::move(target);
    }
    if (!ended)
        return;
    unregisterProxyId(ended->id);
    LockScope block(ended->crit);
    ended->graph = nullptr;
    ended->edge = nullptr;
}

// ---- The requests' side ----------------------------------------------------------------------------------------

ProxyUse::ProxyUse(uint64_t id) : target(getProxy(id))
{
    if (target)
        target->crit.enter();
}

ProxyUse::~ProxyUse()
{
    if (target)
        target->crit.leave();
}

IDebugGraphManager *ProxyUse::queryGraph() const { return target ? target->graph : nullptr; }
IActivityDebugContext *ProxyUse::queryEdge() const { return target ? target->edge : nullptr; }
