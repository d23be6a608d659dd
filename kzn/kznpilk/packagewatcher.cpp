#include "kzn/kznpilk/packagewatcher.h"
#include "platform/core/caught.h"
#include "platform/core/containers.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

namespace {

/// The subscription itself. The store and the thread that renews subscriptions may hold it longer than its watcher.
class Watch final : public CInterfaceOf<ISDSSubscription>
{
public:
    Watch(const char *xpath, bool below, ISafeSDSSubscription *subscriber)
        : xpath(xpath), below(below), subscriber(subscriber)
    {
    }

    /// Returns true if it was subscribed by this call, and had not been in this session.
    bool subscribe()
    {
        LockScope block(crit);
        SessionId present = querySessionManager().queryOwnSession();
        if (!subscriber || !present || session == present)
            return false;
        trace("Subscribing to");
        try {
            change = querySDS().subscribe(xpath.get(), this, below, false);
            session = present;
        } catch (...) { // it is tried again when the connection is checked next
            const Owned<IException> failure(takeCaught());
            logException(failure.get(), "While subscribing to %s", xpath.get());
            return false;
        }
        return true;
    }
    void end()
    {
        LockScope block(crit);
        subscriber = nullptr;
        trace("unsubscribing from");
        querySDS().unsubscribe(change); // a subscription of an earlier session is no longer known
    }

    void notify(SubscriptionId id, const char *path, int flags, unsigned valueLen, const void *valueData) override
    {
        Owned<ISafeSDSSubscription> told;
        {
            LockScope block(crit);
            if (doTrace(traceSubscriptions))
                DBGLOG("Notification on %s (%s), %p", xpath.get(), path ? path : "", static_cast<void *>(this));
            if (subscriber)
                told.take(subscriber->linkIfAlive());
        }
        if (told)
            told->notify(id, path, flags, valueLen, valueData);
    }

private:
    void trace(const char *what)
    {
        if (doTrace(traceSubscriptions))
            DBGLOG("%s %s, %p", what, xpath.get(), static_cast<void *>(this));
    }

    const StringAttr xpath;
    const bool below;

    Mutex crit; // never held while the subscriber is called
    ISafeSDSSubscription *subscriber GUARDED_BY(crit);
    SubscriptionId change GUARDED_BY(crit) = 0;
    SessionId session GUARDED_BY(crit) = 0; // the session in which `change` was made
};

struct Watches
{
    Mutex crit; // never held while a watch is called
    IArrayOf<Watch> all GUARDED_BY(crit);
};
Watches &watches = *new Watches; // never destroyed, because files are released until the process ends

class CPilkPackageWatcher final : public CInterfaceOf<IPilkPackageWatcher>
{
public:
    CPilkPackageWatcher(const char *name, Watch *taken) : name(name), watch(taken) {}
    ~CPilkPackageWatcher() override
    {
        watch->end();
        LockScope block(watches.crit);
        watches.all.removeItem(watch.get());
    }
    void begin()
    {
        {
            LockScope block(watches.crit);
            watches.all.append(watch.getLink());
        }
        watch->subscribe();
    }
    const char *queryName() const override { return name.get(); }

private:
    const StringAttr name;
    const Owned<Watch> watch;
};

} // namespace

IPilkPackageWatcher *createPilkPackageWatcher(const char *name, const char *xpath, bool below,
                                              ISafeSDSSubscription *subscriber)
{
    Owned<Watch> watch(new Watch(xpath, below, subscriber));
    Owned<CPilkPackageWatcher> watcher(new CPilkPackageWatcher(name, watch.getLink()));
    watcher->begin();
    return watcher.detach();
}

void renewPilkPackageWatchers()
{
    IArrayOf<Watch> present;
    {
        LockScope block(watches.crit);
        for (Watch *watch : watches.all)
            present.append(linked(watch));
    }
    for (Watch *watch : present)
        if (watch->subscribe())
            watch->notify(0, nullptr, 0, 0, nullptr);
}
