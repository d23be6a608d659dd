// Keeps the subscribers, and notifies them of changes on a thread of its own.
#pragma once
#include "platform/store/backend.h"
#include "platform/threads/thread.h"
#include <atomic>
#include <map>
#include <string>
#include <thread>

class Subscriptions : public Thread
{
public:
    /// `mark` has to be taken before `now`.
    Subscriptions(IStoreBackend *backend, unsigned mark, const StoreMoment &now)
        : Thread("store changes"), backend(linked(backend)), mark(mark), told(now)
    {
    }

    /// Returns the newest change for which all subscribers have been notified, or are being notified. Does not access
    /// the store.
    StoreMoment queryTold()
    {
        LockScope block(lock);
        return told;
    }
    /// One of the two subscribers has to be null, and the other gets a reference. The thread starts with the first
    /// subscription. Subscribers may also be notified of changes from just before, which saves an access to the store.
    SubscriptionId add(const char *xpath, bool below, ISDSSubscription *tree, ISDSNodeSubscription *node);
    void remove(SubscriptionId id);
    /// After this, no more calls to subscribers begin. Usually none is still running, either.
    void stop();

private:
    struct Subscription
    {
        std::string path;
        bool below = false;
        uint64_t since = 0; // the last change before the subscription
        Linked<ISDSSubscription> tree;
        Linked<ISDSNodeSubscription> node;
    };
    struct Notice
    {
        SubscriptionId id;
        std::string path;
        StoreChange kind;
    };

    int run() override;
    void collect(const StoreMoment &now, const StoreChanges &changes, std::vector<Notice> &notices);
    void collectAll(const StoreMoment &now, std::vector<Notice> &notices);
    void deliver(const Notice &notice);

    Owned<IStoreBackend> backend;
    Mutex lock;
    std::map<SubscriptionId, Subscription> subscriptions GUARDED_BY(lock);
    bool started GUARDED_BY(lock) = false;
    std::thread::id runner GUARDED_BY(lock);
    std::atomic<bool> stopping{false};
    unsigned mark; // used by the thread while it runs; changes after this mark may be new
    StoreMoment told GUARDED_BY(lock);
};
