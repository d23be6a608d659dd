// Who wants to hear of changes, and the thread that tells them.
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
    /// `mark`: taken before `now`.
    Subscriptions(IStoreBackend *backend, unsigned mark, const StoreMoment &now)
        : Thread("store changes"), backend(linked(backend)), mark(mark), told(now)
    {
    }

    /// The newest change of which all have been told whom it concerned, or are being told. Costs no look at the store.
    StoreMoment queryTold()
    {
        LockScope block(lock);
        return told;
    }
    /// One of the two subscribers is null; the other is linked. The thread starts with the first subscription. They
    /// may hear of what has changed just before, too, which spares a look at the store.
    SubscriptionId add(const char *xpath, bool below, ISDSSubscription *tree, ISDSNodeSubscription *node);
    void remove(SubscriptionId id);
    /// No call to a subscriber begins after this, and usually none is left running.
    void stop();

private:
    struct Subscription
    {
        std::string path;
        bool below = false;
        uint64_t since = 0; // the last change before it was made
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
    unsigned mark; // the watching thread's, once that runs: what was committed since may be news
    StoreMoment told GUARDED_BY(lock);
};
