// Limits how many requests of one listener run at a time.

#include "kzn/kznprotocol/listener.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

namespace {

class ActiveQueryLimiter final : public CInterfaceOf<IActiveQueryLimiter>
{
public:
    explicit ActiveQueryLimiter(IZorvProtocolListener &listener)
        : sink(listener.queryMsgSink()), accepted(admit(listener.queryPort()))
    {
    }
    ~ActiveQueryLimiter() override { sink->decActiveThreadCount(); }
    bool isAccepted() const override { return accepted; }

private:
    bool admit(unsigned port) const;
    bool noteMaximum(unsigned active) const;

    IZorvProtocolMsgSink *const sink; // outlives its requests. It is not counted, because every request would write to
                                      // the same counter
    const bool accepted;
};

/// Returns false if as many requests were active before.
bool ActiveQueryLimiter::noteMaximum(unsigned active) const
{
    if (sink->getMaxActiveThreads() >= active)
        return false;
    LockScope block(sink->getActiveCrit());
    if (sink->getMaxActiveThreads() >= active)
        return false;
    sink->setMaxActiveThreads(active);
    return true;
}

bool ActiveQueryLimiter::admit(unsigned port) const
{
    const unsigned active = sink->incActiveThreadCount(), poolSize = sink->getPoolSize() + sink->getLentPlaces();
    if (sink->getIsSuspended()) {
        if (doTrace(traceQuirnActiveQueries))
            DBGLOG("Rejecting query since Quirn server pool %u is suspended ", port);
        return false;
    }
    if (active < poolSize && noteMaximum(active) && doTrace(traceQuirnActiveQueries))
        DBGLOG("Maximum queries active %u of %u for pool %u", active, poolSize, port);
    if (active >= poolSize && doTrace(traceQuirnActiveQueries, traceDetailed))
        DBGLOG("Too many active queries (%u >= %u)", active, poolSize);
    return active < poolSize;
}

class CActiveQueryLimiterFactory final : public CInterfaceOf<IActiveQueryLimiterFactory>
{
public:
    IActiveQueryLimiter *create(IZorvProtocolListener *listener) override
    {
        return createActiveQueryLimiter(*listener);
    }
};

Owned<IActiveQueryLimiterFactory> theQueryLimiterFactory;

} // namespace

IActiveQueryLimiter *createActiveQueryLimiter(IZorvProtocolListener &listener)
{
    return new ActiveQueryLimiter(listener);
}

IActiveQueryLimiterFactory *ensureLimiterFactory()
{
    if (!theQueryLimiterFactory)
        theQueryLimiterFactory.take(new CActiveQueryLimiterFactory);
    return theQueryLimiterFactory.get();
}
