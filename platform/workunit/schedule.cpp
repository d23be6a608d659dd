#include "platform/store/store.h"
#include "platform/store/storepath.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/workflow.h"
#include "platform/workunit/workunit.h"

#include <string>

namespace {

/// The entry "Schedule/Wait" of one workunit. It has "Item" elements for what the workunit waits for, and "Event"
/// elements for what has come. The event scheduler adds the latter.
class Schedule final : public CInterfaceOf<IWorkflowSchedule>
{
public:
    explicit Schedule(const char *wuid) : wuid(wuid)
    {
        checkWorkUnitId(wuid);
        path = collectionEntry("Schedule/Wait", wuid);
    }

    void lock() override
    {
        entry.take(querySDS().connect(path.c_str(), 0, StoreModeWrite | StoreModeCreate, lockTimeoutMs));
    }
    void unlock() override { entry.clear(); }

    void start() override
    {
        Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
        Owned<IConstWorkUnit> workunit(factory->open(wuid.get()));
        if (!workunit)
            return;
        StringBuffer cluster;
        tree().setAttribute("@cluster", workunit->getClusterName(cluster).text());
        noteQueue();
        Owned<CWorkflowItems> items(getWorkflowItems(*workunit));
        noteWaiting(*items);
        entry->commit();
    }

    /// Takes one event at a time, because an item has room for only one. The event stays first in the store until the
    /// next one is requested. So if the process dies while the items run, the next run gets the event. Events for which
    /// no item waits are removed.
    bool pull(CWorkflowItems &items) override
    {
        if (std::exchange(isServed, false))
            if (IPropertyTree *served = tree().queryChildNamed("Event"))
                tree().removeChild(served);
        bool isWanted = false;
        while (IPropertyTree *event = isWanted ? nullptr : tree().queryChildNamed("Event")) {
            for (unsigned i = 0; i < items.ordinality(); i++)
                if (items.at(i).wantsEvent(event->queryAttribute("@name"), event->queryText(nullptr))) {
                    items.at(i).noteEvent(event->queryAttribute("@name"), event->queryText(nullptr));
                    isWanted = true;
                }
            if (!isWanted)
                tree().removeChild(event);
        }
        isServed = isWanted;
        noteWaiting(items);
        entry->commit();
        return isWanted;
    }

    /// As long as items wait, the entry has to stay, so that events find the workunit.
    void stop() override
    {
        if (!tree().exists("Item"))
            entry->close(true);
    }

private:
    IPropertyTree &tree()
    {
        REQUIRE(entry);
        return *entry->queryTree();
    }
    /// Notes the queue through which an event brings the workunit back to a process like this one.
    void noteQueue()
    {
        const std::string session = std::to_string(querySessionManager().queryOwnSession());
        const std::string server = collectionEntry("Servers/Server", session.c_str());
        Owned<IRemoteConnection> own(querySDS().connect(server.c_str(), 0, StoreModeNone, lockTimeoutMs));
        if (const char *queues = own ? own->queryTree()->queryAttribute("@queue") : nullptr)
            tree().setAttribute("@queue", queues);
    }
    void noteWaiting(const CWorkflowItems &items)
    {
        while (tree().remove("Item")) {
        }
        for (unsigned i = 0; i < items.ordinality(); i++) {
            const CWorkflowItem &item = items.at(i);
            if (!item.waitsForEvent() || !item.eventCount)
                continue;
            IPropertyTree &waiting = *tree().addChild(nullptr, createPTree("Item"));
            waiting.setAttribute("@event", item.eventName.get());
            waiting.setAttribute("@eventText", item.eventText.get());
        }
    }

    StringAttr wuid;
    std::string path;
    Owned<IRemoteConnection> entry; // set while the entry is locked
    bool isServed = false;          // whether the items of the first event have run, or are running
};
} // namespace

IWorkflowSchedule *createWorkflowSchedule(const char *wuid) { return new Schedule(wuid); }

void removeWorkflowSchedule(const char *wuid)
{
    const std::string path = collectionEntry("Schedule/Wait", wuid);
    Owned<IRemoteConnection> entry(querySDS().connect(path.c_str(), 0, StoreModeWrite, lockTimeoutMs));
    if (entry)
        entry->close(true);
}
