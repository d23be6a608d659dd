// How many requests of one listener run at a time.

#include "kzn/kznlistener/listener.h"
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
    ~ActiveQueryLimiter() override
    {
        LockScope block(sink->getActiveCrit());
        sink->decActiveThreadCount();
    }
    bool isAccepted() const override { return accepted; }

private:
    bool admit(unsigned port) const;

    const Linked<IZorvProtocolMsgSink> sink;
    const bool accepted;
};

bool ActiveQueryLimiter::admit(unsigned port) const
{
    unsigned active, poolSize = sink->getPoolSize();
    bool isSuspended = sink->getIsSuspended(), isRecord = false;
    {
        LockScope block(sink->getActiveCrit());
        active = sink->getActiveThreadCount();
        if (!isSuspended && active < poolSize && sink->getMaxActiveThreads() < active) {
            sink->setMaxActiveThreads(active);
            isRecord = true;
        }
        sink->incActiveThreadCount();
    }
    if (isSuspended) {
        if (doTrace(traceQuirnActiveQueries))
            DBGLOG("Rejecting query since Quirn server pool %u is suspended ", port);
        return false;
    }
    if (isRecord && doTrace(traceQuirnActiveQueries))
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
