/*
 * Pushes events at workunits that wait in the store and checks which of them are reached, by event
 * name, text pattern and cluster. The fixture writes the waiting entries into the store itself;
 * push returns how many it reached, and the job queue then shows that each workunit came back
 * once.
 */
#include "platform/scheduler/eventscheduler.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/workunit.h"
#include "tests/store/support.h"

namespace {

class Events : public StoreTest
{
protected:
    // The id of a workunit in state wait.
    std::string addWaiting(const char *cluster, const char *event, const char *pattern)
    {
        Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
        Owned<IWorkUnit> wu(factory->create("test", "user"));
        wu->setState(WUStateWait);
        std::string wuid = wu->queryId();
        // The predicate in the path names the entry, and StoreModeCreate makes it if it isn't
        // there.
        Owned<IRemoteConnection> entry(
            querySDS().connect(pathOf(wuid).c_str(), 0, StoreModeWrite | StoreModeCreate, 0));
        entry->queryTree()->setAttribute("@cluster", cluster);
        entry->queryTree()->setAttribute("@queue", "jobs");
        IPropertyTree *item = entry->queryTree()->addChild("Item", createPTree("Item"));
        item->setAttribute("@event", event);
        item->setAttribute("@eventText", pattern);
        entry->commit();
        return wuid;
    }
    static std::string pathOf(const std::string &wuid) { return "Schedule/Wait[@wuid='" + wuid + "']"; }
};

TEST_F(Events, ReachThoseWhoWaitForThem)
{
    Owned<IEventPusher> pusher(getScheduleEventPusher());
    EXPECT_EQ(pusher->push("arrived", "x", nullptr), 0u); // no store
    ASSERT_TRUE(connectStore());
    EXPECT_EQ(pusher->push("arrived", "x", nullptr), 0u); // nobody waits

    // The first takes any text, as it has no pattern, and its event name differs in case from the
    // one pushed.
    std::string any = addWaiting("fast", "Arrived", nullptr), some = addWaiting("slow", "arrived", "*file1*");
    Owned<IJobQueue> queue(createJobQueue("jobs"));
    queue->connect();
    queue->enqueue(any.c_str(), 0);
    Owned<IJobQueueItem> ending(queue->dequeue(0)); // its run has told its end, and not yet left the queue
    EXPECT_EQ(pusher->push("other", "<Event>file1</Event>", nullptr), 0u);
    EXPECT_EQ(pusher->push("arrived", "<Event>file2</Event>", nullptr), 1u);
    // The text suits both, but only the first waits on this cluster.
    EXPECT_EQ(pusher->push("arrived", "<Event>file1</Event>", "fast"), 1u);
    EXPECT_EQ(pusher->push("arrived", "<Event>file1</Event>", nullptr), 2u);

    Owned<IRemoteConnection> entry(querySDS().connect(pathOf(any).c_str(), 0, StoreModeNone, 0));
    // Three pushes reached this workunit; the one for another event left nothing. Event[2] is thus
    // the text of the second.
    ASSERT_EQ(entry->queryTree()->countMatches("Event"), 3u);
    EXPECT_STREQ(entry->queryTree()->queryText("Event[2]"), "<Event>file1</Event>");

    // Each went back to its queue once, whatever came after.
    ending.clear();
    // The first workunit got three events but is queued once, so the third dequeue finds nothing.
    Owned<IJobQueueItem> first(queue->dequeue(0)), second(queue->dequeue(0)), third(queue->dequeue(0));
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->queryWorkunitId(), any);
    EXPECT_EQ(second->queryWorkunitId(), some);
    EXPECT_FALSE(third);
}

} // namespace
