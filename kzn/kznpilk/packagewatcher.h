// Subscriptions to what the engine reads from the cluster store. They outlast the connection: a lost one is made again,
// and then the subscriber is told to read everything anew, because changes may have been missed.
#pragma once

#include "platform/store/store.h"

/// A subscriber that may be on its way out when a change is reported.
class ISafeSDSSubscription : public ISDSSubscription
{
public:
    virtual ISafeSDSSubscription *linkIfAlive() = 0; ///< new reference, or null while it is being destroyed
};

class IPilkPackageWatcher : public IInterface
{
public:
    virtual const char *queryName() const = 0; ///< of what is watched
};

/// The subscriber is borrowed until the watcher is dropped, which it does before it is gone. `below`: changes of what
/// is below the path count, too.
IPilkPackageWatcher *createPilkPackageWatcher(const char *name, const char *xpath, bool below,
                                              ISafeSDSSubscription *subscriber);
/// A call to the subscriber that has begun may end later. Null: nothing.
void dropPilkPackageWatcher(IPilkPackageWatcher *watcher);

/// Subscribes whoever is not subscribed in the present session.
void renewPilkPackageWatchers();
