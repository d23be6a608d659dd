/*
 * Tells subscribers about changes in the store, on a thread that the first add starts and stop
 * ends. The thread waits at the backend, reads the changes since `told`, turns them into notices
 * while it holds the lock, and delivers these without it. `told` is shared: the thread moves it
 * on, and add copies its number, so that a new subscription starts where the last batch ended. If
 * the changes are incomplete or could not be read, each subscriber gets a notice for its own path
 * instead.
 */
#include "platform/store/subscriptions.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/store/storepath.h"
#include <algorithm>
#include <utility>

// Shared by all objects of the class, so that their ids differ from each other.
static std::atomic<SubscriptionId> lastSubscription{0};

SubscriptionId Subscriptions::add(const char *xpath, bool below, ISDSSubscription *tree, ISDSNodeSubscription *node)
{
    StorePath path(xpath);
    SubscriptionId id = ++lastSubscription;
    LockScope block(lock);
    // stop sets this flag under the same lock. So a subscription is either in the map when stop
    // empties it, or is refused here.
    if (stopping)
        throwStoreError("the session has ended");
    if (!started) {
        start();
        started = true;
    }
    subscriptions[id] = {path.full, below, told.seq, Linked(tree), Linked(node)};
    return id;
}

// Unknown ids are ignored. A notification that has already begun may go on after this returns,
// since deliver holds its own references.
void Subscriptions::remove(SubscriptionId id)
{
    Subscription old; // released after the lock
    LockScope block(lock);
    auto found = subscriptions.find(id);
    if (found == subscriptions.end())
        return;
    std::swap(old, found->second);
    subscriptions.erase(found);
}

void Subscriptions::stop()
{
    // Released at the end, without the lock, because a release may run a subscriber's code.
    std::map<SubscriptionId, Subscription> old;
    bool wait;
    {
        LockScope block(lock);
        stopping = true;
        subscriptions.swap(old);
        wait = started && runner != std::this_thread::get_id(); // a subscriber may itself end the session
    }
    backend->wakeWaiters();
    // A subscriber may be waiting for a lock that the caller holds. In this case the thread ends later by itself.
    constexpr unsigned patience = 5000;
    if (wait)
        join(patience);
}

// Returns true if `path` is `above`, or is below it.
static bool isAtOrBelow(const std::string &path, const std::string &above)
{
    // The slash keeps "FilesOld" from counting as below "Files".
    return path.compare(0, above.size(), above) == 0 && (path.size() == above.size() || path[above.size()] == '/');
}

void Subscriptions::collect(const StoreMoment &now, const StoreChanges &changes, std::vector<Notice> &notices)
{
    LockScope block(lock);
    // Set under the same lock as the matching. So a subscription that is already in the map gets
    // this batch, and one that is added next starts after it.
    told = now;
    for (auto &[id, subscription] : subscriptions) {
        size_t first = notices.size();
        for (const StoreChangeRow &change : changes) {
            if (change.seq <= subscription.since)
                continue;
            std::string path = change.path.get();
            // A subscription to "Files" gets a change of "Files/File[@name='a']" only if `below`
            // is set. One to a part inside that file gets it in either case.
            bool concerns = isAtOrBelow(subscription.path, path) || // the path may be inside the changed entry
                            (subscription.below && isAtOrBelow(path, subscription.path));
            if (!concerns)
                continue;
            // Searches only the notices of this subscription. Several changes of a path become one
            // notice, with the kind of the last.
            auto known = std::find_if(notices.begin() + first, notices.end(),
                                      [&](const Notice &notice) { return notice.path == path; });
            if (known == notices.end())
                notices.push_back({id, path, change.kind});
            else
                known->kind = change.kind;
        }
    }
}

void Subscriptions::collectAll(const StoreMoment &now, std::vector<Notice> &notices)
{
    LockScope block(lock);
    told = now;
    for (auto &[id, subscription] : subscriptions) {
        subscription.since = 0; // a restored store uses numbers again
        notices.push_back({id, subscription.path, StoreChanged});
    }
}

// Takes references under the lock, but calls without it. So a subscriber may call add or remove,
// and it stays alive if it is removed in the meantime.
void Subscriptions::deliver(const Notice &notice)
{
    Linked<ISDSSubscription> tree;
    Linked<ISDSNodeSubscription> node;
    {
        LockScope block(lock);
        auto found = subscriptions.find(notice.id);
        if (found == subscriptions.end())
            return;
        tree = found->second.tree;
        node = found->second.node;
    }
    // A subscriber that fails must not end the thread, because the others depend on it.
    try {
        if (tree)
            tree->notify(notice.id, notice.path.c_str(), notice.kind, 0, nullptr);
        else
            node->notify(notice.id, notice.kind, 0, nullptr);
    } catch (...) {
        const Owned<IException> failure(takeCaught());
        if (!stopping)
            logException(failure.get(), "Could not report a change of %s", notice.path.c_str());
    }
}

int Subscriptions::run()
{
    {
        LockScope block(lock);
        runner = std::this_thread::get_id();
    }
    constexpr unsigned longestSleep = 1000; // in ms; commits wake this thread
    bool complete = true;
    bool reported = false;
    for (;;) {
        backend->waitForChange(mark, longestSleep);
        mark = backend->queryMark(); // taken first, because a stop sets its flag and then wakes this thread
        if (stopping)
            return 0;
        std::vector<Notice> notices;
        try {
            StoreChanges changes;
            StoreMoment now = queryTold();
            // The call has to come first: after a failure `complete` is false, and the other order
            // would skip the read. It then stays false for this round, so that collectAll runs.
            complete = backend->changesSince(now, changes) && complete;
            if (complete)
                collect(now, changes, notices);
            else
                collectAll(now, notices);
            complete = true;
            reported = false;
        } catch (...) {
            complete = false; // when the store answers again, all subscribers have to look at it
            // Only the first of several failures in a row is logged, since the loop keeps trying.
            if (std::exchange(reported, true))
                dropCaught();
            else
                logCaught("Could not read the changes of the cluster store");
        }
        for (const Notice &notice : notices)
            if (!stopping)
                deliver(notice);
    }
}
