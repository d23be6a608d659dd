// Subscriptions to what the engine reads from the cluster store. They outlast the connection: if it is lost, each
// subscription is made again, and the subscriber is told to read everything again, because changes may have been
// missed.
#pragma once

#include "platform/store/store.h"

/// A subscriber that may be about to be destroyed when a change is reported.
class ISafeSDSSubscription : public ISDSSubscription
{
public:
    virtual ISafeSDSSubscription *linkIfAlive() = 0; ///< new reference, or null while it is being destroyed
};

/// Its last Release ends the subscription. A call to the subscriber that has already begun may end later.
class IPilkPackageWatcher : public IInterface
{
public:
    virtual const char *queryName() const = 0; ///< the name of what is watched
};

/// Returns a new watcher. It borrows the subscriber, so it belongs into a member of the subscriber, or of an object
/// that holds it. Create it when the subscriber is complete. With `below`, changes below the path count, too.
IPilkPackageWatcher *createPilkPackageWatcher(const char *name, const char *xpath, bool below,
                                              ISafeSDSSubscription *subscriber);

/// Subscribes all watchers again that are not subscribed in the present session.
void renewPilkPackageWatchers();
