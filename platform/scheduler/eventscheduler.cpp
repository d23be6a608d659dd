#include "platform/scheduler/eventscheduler.h"
#include "platform/store/store.h"
#include "platform/store/storepath.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/workunit.h"
#include <string>
#include <vector>

namespace {

constexpr unsigned lockTimeoutMs = 60000;

const char *orEmpty(const char *text) { return text ? text : ""; }

struct Event
{
    const char *name, *text, *target; // `target` is null for any cluster

    bool reaches(const IPropertyTree &waiting) const
    {
        if (target && !equalNoCase(waiting.queryText("@cluster"), target))
            return false;
        for (const IPropertyTree &item : eachMatch(waiting, "Item")) {
            const char *pattern = item.queryText("@eventText");
            if (equalNoCase(item.queryText("@event"), name) &&
                (!pattern || !*pattern || WildMatch(text, pattern, true)))
                return true;
        }
        return false;
    }
};

// Puts a workunit back into its queue. When it had nothing left to do but wait, it gave up its engine.
void resumeWorkUnit(const char *wuid, const char *queue, int priority)
{
    Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
    Owned<IWorkUnit> wu(factory->openForUpdate(wuid));
    if (!wu || wu->getState() != WUStateWait)
        return;
    StringBuffer cluster;
    if (!*queue)
        queue = wu->getClusterName(cluster).text();
    // The workunit is put into the queue first. If this fails, it still waits for the next event. Until its state is
    // changed, its lock holds back the engine that takes it, and other events.
    Owned<IJobQueue> jobs(createJobQueue(queue));
    jobs->connect();
    jobs->enqueue(wuid, priority);
    wu->setState(WUStateQueued);
    wu->commit();
}

class EventPusher final : public CInterfaceOf<IEventPusher>
{
public:
    unsigned push(const char *name, const char *text, const char *target) override
    {
        if (!usesClusterStore())
            return 0;
        const Event event{orEmpty(name), orEmpty(text), target};
        unsigned reached = 0;
        for (const std::string &wuid : findWaiting(event))
            reached += deliver(event, wuid.c_str());
        return reached;
    }

private:
    static std::vector<std::string> findWaiting(const Event &event)
    {
        std::vector<std::string> found;
        Owned<IRemoteConnection> schedule(querySDS().connect("Schedule", 0, StoreModeNone, lockTimeoutMs));
        if (schedule)
            for (const IPropertyTree &waiting : eachMatch(schedule->queryTree(), "Wait"))
                if (event.reaches(waiting))
                    found.emplace_back(orEmpty(waiting.queryText("@wuid")));
        return found;
    }
    static bool deliver(const Event &event, const char *wuid)
    {
        const std::string path = collectionEntry("Schedule/Wait", wuid);
        Owned<IRemoteConnection> entry(querySDS().connect(path.c_str(), 0, StoreModeWrite, lockTimeoutMs));
        if (!entry || !event.reaches(*entry->queryTree()))
            return false; // the workunit has ended, or waits for something else now
        IPropertyTree &waiting = *entry->queryTree();
        IPropertyTree *came = waiting.addChild("Event", createPTree("Event"));
        came->setAttribute("@name", event.name);
        came->writeText(nullptr, event.text);
        entry->commit();

        std::string queue = orEmpty(waiting.queryText("@queue"));
        int priority = waiting.readInt("@priority");
        entry.clear(); // released first, because nobody may wait for the workunit's own lock while holding this one
        resumeWorkUnit(wuid, queue.c_str(), priority);
        return true;
    }
};

} // namespace

IEventPusher *getScheduleEventPusher() { return new EventPusher; }
