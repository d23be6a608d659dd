#include "platform/workunit/jobqueue.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/observe/keepgoing.h"
#include "platform/store/storepath.h"
#include "platform/store/update.h"
#include "platform/threads/deadline.h"
#include "platform/threads/lock.h"
#include "platform/workunit/stored.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <memory>
#include <set>
#include <string>

// JobQueues/Queue[@name='...'] has "Item" elements (@id @wuid @priority @session @taken), with the oldest first. A
// process that takes an item sets its session there, and removes the item when the state of the workunit says that it
// has ended. If the workunit has not ended, or if the process dies, the job is free again. An outage of the store ends
// all sessions, but not the processes. If one of them comes back late, another may have taken its job. "@taken" counts
// how often the job was taken, so it shows this.
//
// Queues are changed without locks: read the queue, change it, and write it if no other process was faster.

namespace {
constexpr unsigned deadSessionInterval = 1000; // in ms; a process that dies does not wake others

class QueueEntry
{
public:
    explicit QueueEntry(const char *name) : name(name), path(collectionEntry("JobQueues/Queue", name)) {}

    /// `change(queue)` returns false if nothing has to be written. Returns the result of its last call. Without
    /// `durable`, a power failure may put a job back into the queue as if it had not been taken.
    template <class F> bool change(F change, bool durable = false) const
    {
        Owned<IStoreBackend> backend = getStoreBackend();
        for (;;) {
            MemoryBuffer bytes;
            uint64_t version = 0;
            Owned<IPropertyTree> queue;
            if (backend->read(path.c_str(), bytes, version) && bytes.length())
                queue.take(deserializePTree(bytes));
            if (!queue) {
                queue.take(createPTree("Queue"));
                queue->setAttribute("@name", name.get());
            }
            if (!change(*queue))
                return false;
            StoreWrites changed;
            changed.add(path, *queue, int64_t(version));
            if (changed.run(durable))
                return true;
        }
    }

private:
    StringAttr name;
    const std::string path;
};

/// A job that this process has, or is about to take. Another process may have taken it since `session` has ended.
class HeldJob
{
public:
    HeldJob(const QueueEntry &queue, const IPropertyTree &item);
    ~HeldJob();
    HeldJob(const HeldJob &) = delete;
    HeldJob &operator=(const HeldJob &) = delete;

    bool isSame(const IPropertyTree &item) const
    {
        return id == item.queryAttribute("@id") && timesTaken == item.readInt("@taken");
    }
    /// Does nothing if another process has taken the job.
    bool changeItem(const std::function<void(IPropertyTree &, IPropertyTree &)> &changeIt) const
    {
        return queue.change([&](IPropertyTree &all) {
            IPropertyTree *item = all.findChild("Item", "@id", id.c_str());
            if (!item || !isSame(*item))
                return false;
            changeIt(all, *item);
            return true;
        });
    }

    /// Returns whether another process has taken the job.
    bool isLost() const
    {
        bool isLost = false;
        if (session != querySessionManager().queryOwnSession())
            queue.change([&](const IPropertyTree &all) {
                const IPropertyTree *item = all.findChild("Item", "@id", id.c_str());
                isLost = !item || !isSame(*item);
                return false; // nothing to write
            });
        return isLost;
    }

    const QueueEntry queue;
    const std::string id, wuid;
    const int priority, timesTaken; // including this time
    const SessionId session;
};

struct
{
    Mutex lock;
    std::set<const HeldJob *> jobs GUARDED_BY(lock);
} held;

HeldJob::HeldJob(const QueueEntry &queue, const IPropertyTree &item)
    : queue(queue), id(item.queryAttribute("@id")), wuid(item.queryAttribute("@wuid")),
      priority(item.readInt("@priority")), timesTaken(item.readInt("@taken")), session(item.readInt64("@session"))
{
    LockScope block(held.lock);
    held.jobs.insert(this);
}
HeldJob::~HeldJob()
{
    LockScope block(held.lock);
    held.jobs.erase(this);
}

template <class Test> bool isAnyHeld(const Test &test)
{
    LockScope block(held.lock);
    return std::any_of(held.jobs.begin(), held.jobs.end(), [&](const HeldJob *job) { return test(*job); });
}

/// Returns false for some seconds after this process has come back to the store. Others may need as long, and then seem
/// to have ended.
bool areOthersBack()
{
    constexpr unsigned patienceMs = 10000;
    static std::atomic<SessionId> last{0};
    static std::atomic<unsigned> returnedAt{0}; // msTick; 0: this is the first session
    const SessionId present = querySessionManager().queryOwnSession();
    if (const SessionId before = present ? last.exchange(present) : 0; before && before != present)
        returnedAt = std::max(msTick(), 1u);
    return !returnedAt || msTick() - returnedAt >= patienceMs;
}

bool hasEnded(SessionId session)
{
    return session != querySessionManager().queryOwnSession() &&
           !Owned<IPropertyTree>(querySessionManager().getSession(session));
}

class JobItem final : public CInterfaceOf<IJobQueueItem>
{
public:
    explicit JobItem(std::unique_ptr<const HeldJob> job) : job(std::move(job)) {}
    ~JobItem() override { leaveQueue(); }
    void leaveQueue()
    {
        if (isGivenBack)
            return;
        try {
            // If an event comes while a run ends by waiting, the workunit is put into a queue again before its state
            // says that it waits.
            const bool isDone =
                StoredWorkUnit::hasEnded(queryWorkunitId()) || isInJobQueue(queryWorkunitId(), std::stoll(job->id));
            job->changeItem([isDone](IPropertyTree &all, IPropertyTree &item) {
                if (isDone)
                    all.removeChild(&item);
                else // its run could not begin, or the end of the run could not be written
                    item.setAttribute("@session", nullptr);
            });
        } catch (...) {
            logCaught("Could not update a job in its queue");
        }
    }
    const char *queryWorkunitId() const override { return job->wuid.c_str(); }
    int getPriority() const override { return job->priority; }
    unsigned getTimesTaken() const override { return unsigned(job->timesTaken); }

    void giveBack()
    {
        job->changeItem([this](IPropertyTree &all, IPropertyTree &item) {
            item.setAttribute("@session", nullptr);
            item.writeInt("@taken", job->timesTaken - 1);
            IArrayOf<IPropertyTree> order;
            order.append(linked(&item));
            for (IPropertyTree &other : eachMatch(all, "Item"))
                if (&other != &item)
                    order.append(linked(&other));
            for (IPropertyTree *next : order) {
                all.removeChild(next);
                all.addChild(nullptr, linked(next));
            }
        });
        isGivenBack = true;
    }

private:
    const std::unique_ptr<const HeldJob> job;
    bool isGivenBack = false;
};

class JobQueue final : public CInterfaceOf<IJobQueue>
{
public:
    explicit JobQueue(const char *names)
    {
        StringArray list;
        splitList(names, ',', list, true);
        for (unsigned i = 0; i < list.length(); i++)
            queues.emplace_back(list.item(i));
    }

    void connect() override { (void)getStoreBackend(); }
    void disconnect() override { cancelWait(); }

    IJobQueueItem *dequeue(unsigned timeoutMs) override
    {
        const Deadline deadline(timeoutMs);
        for (;;) {
            Owned<IStoreBackend> backend = getStoreBackend();
            unsigned mark = backend->queryMark();
            if (isCancelled.exchange(false))
                return nullptr;
            for (const QueueEntry &queue : queues)
                if (IJobQueueItem *item = take(queue))
                    return item;
            const unsigned left = deadline.left();
            if (!left)
                return nullptr;
            backend->waitForChange(mark, std::min(left, deadSessionInterval));
        }
    }
    void cancelWait() override
    {
        isCancelled = true;
        try {
            getStoreBackend()->wakeWaiters();
        } catch (IException *e) { // without a store, no thread waits
            e->Release();
        }
    }

    void enqueue(const char *wuid, int priority) override
    {
        checkWorkUnitId(wuid);
        REQUIRE(!queues.empty());
        Owned<IPropertyTree> item(createPTree("Item"));
        item->setAttribute("@id", std::to_string(getStoreBackend()->nextIds(1)).c_str());
        item->setAttribute("@wuid", wuid);
        item->writeInt("@priority", priority);
        queues.front().change([&](IPropertyTree &queue) { return queue.addChild(nullptr, item.getLink()) != nullptr; },
                              true);
    }
    void requeue(IJobQueueItem *item) override { dynamic_cast<JobItem &>(*item).giveBack(); }

private:
    /// Also returns true for a job that this process has finished, if the store could not be told. If an earlier run of
    /// the workunit is still here, it has to end first: it may not know yet that its job was lost.
    static bool isFree(const IPropertyTree &item)
    {
        if (isAnyHeld([&](const HeldJob &job) { return job.wuid == item.queryAttribute("@wuid"); }))
            return false;
        const SessionId session = item.readInt64("@session");
        return !session || session == querySessionManager().queryOwnSession() || (areOthersBack() && hasEnded(session));
    }
    static IJobQueueItem *take(const QueueEntry &queue)
    {
        std::unique_ptr<const HeldJob> job;
        bool isTaken = queue.change([&](IPropertyTree &all) {
            IPropertyTree *best = nullptr;
            job.reset();
            for (IPropertyTree &item : eachMatch(all, "Item"))
                if ((!best || item.readInt("@priority") > best->readInt("@priority")) && isFree(item))
                    best = &item;
            if (best) {
                best->writeInt64("@session", querySessionManager().queryOwnSession());
                best->writeInt("@taken", best->readInt("@taken") + 1);
                job = std::make_unique<const HeldJob>(queue, *best);
            }
            return best != nullptr;
        });
        return isTaken ? new JobItem(std::move(job)) : nullptr;
    }

    std::vector<QueueEntry> queues; // in the order in which they are served
    std::atomic<bool> isCancelled{false};
};
} // namespace

bool isInJobQueue(const char *wuid, int64_t after)
{
    std::vector<StoreEntry> queues;
    getStoreBackend()->readAll({"JobQueues"}, queues);
    for (StoreEntry &queue : queues) {
        if (!queue.tree.length())
            continue;
        const Owned<IPropertyTree> all(deserializePTree(queue.tree));
        for (const IPropertyTree &item : eachMatch(*all, "Item"))
            if (const char *its = item.queryAttribute("@wuid");
                its && !strcmp(its, wuid) && item.readInt64("@id") > after)
                return true;
    }
    return false;
}

void keepJobs()
{
    areOthersBack(); // notes the session
    if (!isAnyHeld([](const HeldJob &) { return true; }))
        return;
    std::vector<StoreEntry> queues;
    getStoreBackend()->readAll({"JobQueues"}, queues);
    for (StoreEntry &queue : queues) {
        if (!queue.tree.length())
            continue;
        const Owned<IPropertyTree> known(deserializePTree(queue.tree));
        QueueEntry(known->queryAttribute("@name")).change([](IPropertyTree &all) {
            bool any = false;
            for (IPropertyTree &item : eachMatch(all, "Item"))
                if (const SessionId session = item.readInt64("@session");
                    session && isAnyHeld([&](const HeldJob &job) { return job.isSame(item); }) && hasEnded(session)) {
                    item.writeInt64("@session", querySessionManager().queryOwnSession());
                    any = true;
                }
            return any;
        });
    }
}

bool isJobLost(const char *wuid)
{
    return isAnyHeld([wuid](const HeldJob &job) { return job.wuid == wuid && job.isLost(); });
}

IJobQueue *createJobQueue(const char *names) { return new JobQueue(names); }
