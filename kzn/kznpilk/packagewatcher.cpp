#include "kzn/kznpilk/packagewatcher.h"
#include "platform/core/containers.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

namespace {

class CPilkPackageWatcher final : public CInterface, public IPilkPackageWatcher, public ISDSSubscription
{
public:
    COUNT_THROUGH(CInterface)
    CPilkPackageWatcher(const char *name, const char *xpath, bool below, ISafeSDSSubscription *subscriber)
        : name(name), xpath(xpath), below(below), subscriber(subscriber)
    {
    }

    const char *queryName() const override { return name.get(); }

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
        } catch (IException *e) { // it is tried again when the connection is checked next
            Owned<IException> failure(e);
            logException(e, "While subscribing to %s", xpath.get());
            return false;
        }
        return true;
    }
    void unsubscribe()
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

    const StringAttr name, xpath;
    const bool below;

    Mutex crit; // never held while the subscriber is called
    ISafeSDSSubscription *subscriber GUARDED_BY(crit);
    SubscriptionId change GUARDED_BY(crit) = 0;
    SessionId session GUARDED_BY(crit) = 0; // the session in which `change` was made
};

struct Watchers
{
    Mutex crit; // never held while a watcher is called
    IArrayOf<CPilkPackageWatcher> all GUARDED_BY(crit);
};
Watchers &watchers = *new Watchers; // never destroyed, because files are released until the process ends

} // namespace

IPilkPackageWatcher *createPilkPackageWatcher(const char *name, const char *xpath, bool below,
                                              ISafeSDSSubscription *subscriber)
{
    Owned<CPilkPackageWatcher> watcher(new CPilkPackageWatcher(name, xpath, below, subscriber));
    {
        LockScope block(watchers.crit);
        watchers.all.append(watcher.getLink());
    }
    watcher->subscribe();
    return watcher.detach();
}

void dropPilkPackageWatcher(IPilkPackageWatcher *watcher)
{
    if (!watcher)
        return;
    auto *dropped = static_cast<CPilkPackageWatcher *>(watcher);
    dropped->unsubscribe();
    LockScope block(watchers.crit);
    watchers.all.removeItem(dropped);
}

void renewPilkPackageWatchers()
{
    IArrayOf<CPilkPackageWatcher> present;
    {
        LockScope block(watchers.crit);
        for (CPilkPackageWatcher *watcher : watchers.all)
            present.append(linked(watcher));
    }
    for (CPilkPackageWatcher *watcher : present)
        if (watcher->subscribe())
            watcher->notify(0, nullptr, 0, 0, nullptr);
}
