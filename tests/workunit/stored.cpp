// Workunits, queues and the registry in a real store, some of them used by processes that are killed.
#include "platform/workunit/stored.h"
#include "platform/runtime/codecontext.h"
#include "platform/threads/semaphore.h"
#include "platform/tree/xml.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workflow.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/published.h"
#include "tests/store/support.h"

#include <thread>

using testing::ElementsAre;
using testing::StartsWith;

namespace {
using Stored = StoreTest;

// The Owned takes over the reference that getWorkUnitFactory returns. In a chain such as
// factory()->open(...) it is a temporary, so the factory is released at the end of the statement,
// while the opened workunit stays with its own owner.
Owned<IWorkUnitFactory> factory() { return Owned<IWorkUnitFactory>(getWorkUnitFactory()); }
// Gives an empty Owned for an id that is unknown or removed, so a test that is not sure of the
// workunit has to check the result before it uses it.
Owned<IConstWorkUnit> openWorkUnit(const std::string &id) { return Owned<IConstWorkUnit>(factory()->open(id.c_str())); }

// Returns the id as a string of its own, because the text behind queryId belongs to the workunit,
// which is released on return. From then on callers open it again by id.
std::string createWorkUnit()
{
    Owned<IWorkUnit> wu(factory()->create("test", "ann"));
    return wu->queryId();
}
// Maps a missing result to -1, so tests can't tell it from a stored -1. The counting test relies
// on this: its first increment of a result that is not there yet writes 0.
int64_t resultOf(const IConstWorkUnit &wu, const char *name, int seq)
{
    Owned<IWorkUnitResult> result(wu.getResult(name, seq));
    return result ? result->getInt() : -1;
}

// Collects characters up to a newline, which is dropped. A zero character from hear also ends the
// word, which then holds what has come so far.
std::string readWord(OtherProcess &other)
{
    std::string word;
    while (char c = other.hear()) {
        if (c == '\n')
            return word;
        word += c;
    }
    return word;
}
// The newline is what lets readWord return. A word must hold none itself, as the other side would
// cut it there.
void tellWord(OtherProcess &other, const std::string &word)
{
    for (char c : word + "\n")
        other.tell(c);
}
} // namespace

TEST_F(Stored, WithoutASessionEveryCallSaysSo)
{
    // No connectStore comes before this, and open must throw rather than return null, which would
    // look like a workunit that does not exist. The shutdown after it has to work without a
    // session, too.
    EXPECT_THAT(errorOf([] { openWorkUnit("wu-1"); }), StartsWith("4121:"));
    clientShutdownWorkUnit();
}

TEST_F(Stored, ChangesReachOtherHandlesAndTheStore)
{
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    {
        // The reader is opened before the lock is taken, so the expectations at the end of the
        // block show that changes made through wu are seen by a handle that was there already.
        Owned<IConstWorkUnit> reader = openWorkUnit(id);
        Owned<IWorkUnit> wu(reader->lock());
        wu->setState(WUStateRunning);
        wu->setOption("x", "5");
        wu->setResultInt("r", 0, 7);
        wu->setResultInt("s", ResultSequenceStored, 8);
        wu->setResultDataset("d", 1, 2, "ab", 1, false);
        wu->commit();
        // This append and the attribute come after the commit, so they reach the store only
        // through the release of wu at the end of the block. The dataset held 1 row of 2 bytes,
        // "ab"; the last argument true adds 1 row of 1 byte behind it, which gives "abc" and 2
        // rows below.
        wu->setResultDataset("d", 1, 1, "c", 1, true);
        wu->queryTree()->setAttribute("@clonedFromWorkunit", "q");
        EXPECT_EQ(reader->getState(), WUStateRunning);
        EXPECT_EQ(resultOf(*reader, "r", 0), 7);
    }
    Owned<IConstWorkUnit> again = openWorkUnit(id); // all handles are gone: from the store
    EXPECT_STREQ(again->queryUser(), "ann");
    EXPECT_EQ(again->getOptionInt("x", 0), 5);
    EXPECT_EQ(resultOf(*again, "s", ResultSequenceStored), 8);
    EXPECT_EQ(resultOf(*again, "t", ResultSequenceStored), -1);
    Owned<IPropertyTree> tree(again->getTree());
    EXPECT_STREQ(tree->queryAttribute("@clonedFromWorkunit"), "q");
    // These are r, s and d; looking for t has not created a fourth. The result with the stored
    // sequence counts like the numbered ones.
    EXPECT_EQ(tree->countMatches("Results/Result"), 3u);
    EXPECT_STREQ(tree->queryText("Results/Result[@seq='1']"), "abc");
    EXPECT_EQ(tree->readInt("Results/Result[@seq='1']/@rows"), 2);

    // The answer tells whether there was a workunit to remove, so a second call for the same id
    // returns false and does not throw.
    EXPECT_TRUE(factory()->remove(id.c_str()));
    EXPECT_FALSE(openWorkUnit(id));
    EXPECT_FALSE(factory()->remove(id.c_str()));
    EXPECT_FALSE(openWorkUnit("wu-never"));
    EXPECT_THAT(errorOf([] { openWorkUnit("a/b"); }), StartsWith("4141:"));
}

TEST_F(Stored, AResultTooLargeForTheStoreIsLostAlone)
{
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    // The limit is a global that outlives the test, so the old value is kept and put back below.
    // Otherwise later tests would run with a limit of 1000.
    size_t before = std::exchange(largestStoredResult, 1000);
    {
        Owned<IWorkUnit> wu(factory()->openForUpdate(id.c_str()));
        // 2000 bytes exceed the limit of 1000. The failing commit must give up this result alone:
        // small was set together with it and is still stored, and the second commit no longer
        // stumbles over large.
        wu->setResultRaw("large", 0, 2000, std::string(2000, 'x').c_str());
        wu->setResultInt("small", 1, 7);
        EXPECT_THAT(errorOf([&] { wu->commit(); }), StartsWith("4146: Result large is too large"));
        wu->setState(WUStateFailed);
        wu->commit();
    }
    largestStoredResult = before;
    Owned<IConstWorkUnit> again = openWorkUnit(id);
    EXPECT_EQ(again->getState(), WUStateFailed);
    EXPECT_EQ(resultOf(*again, "small", 1), 7);
    EXPECT_EQ(resultOf(*again, "large", 0), -1);
}

TEST_F(Stored, AnAbortedWorkunitCanRunAgain)
{
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    Owned<IConstWorkUnit> wu = openWorkUnit(id);
    // The handle from lock is a temporary that is released with the statement, so the subscription
    // has to go on working for wu after that.
    Owned<IWorkUnit>(wu->lock())->subscribe(SubscribeOptionAbort);
    requestAbort(id.c_str());
    // The request may take a while to arrive, so this polls for at most 3000 times 10 ms, about 30
    // seconds, and leaves it to the expectation below to report that nothing came.
    for (int i = 0; i < 3000 && !wu->isAborting(); i++)
        sleepMs(10);
    EXPECT_TRUE(wu->isAborting());
    // Setting the final state also takes back the request to abort. That is checked on the open
    // handle and, after wu.clear(), on a new one, because a request left in the store would hit
    // the next run.
    Owned<IWorkUnit>(wu->lock())->setState(WUStateAborted);
    EXPECT_FALSE(wu->isAborting());
    wu.clear();
    EXPECT_FALSE(openWorkUnit(id)->isAborting());
}

TEST_F(Stored, PersistsAreSharedByAllWorkunits)
{
    ASSERT_TRUE(connectStore());
    Owned<IConstWorkUnit> first = openWorkUnit(createWorkUnit()), second = openWorkUnit(createWorkUnit());
    // The lock ends with the statement, so the value is written before the next line reads it. The
    // second workunit was opened earlier and still finds it, since this sequence is not tied to
    // one workunit.
    Owned<IWorkUnit>(first->lock())->setResultInt("sales$crc", ResultSequencePersist, 5);
    EXPECT_EQ(resultOf(*second, "sales$crc", ResultSequencePersist), 5);
}

TEST_F(Stored, ProcessesUpdateOneAfterTheOther)
{
    constexpr int rounds = 30;
    // Reading and writing happen under one handle for update, which is released at the end of each
    // round. With a lock for less than that, two counters could read the same old value and one
    // increment would be lost.
    auto count = [](const std::string &id) {
        for (int i = 0; i < rounds; i++) {
            Owned<IWorkUnit> wu(factory()->openForUpdate(id.c_str()));
            int old = wu->getOptionInt("n", 0);
            wu->setOption("n", std::to_string(old + 1).c_str());
            wu->setResultInt("n", 0, resultOf(*wu, "n", 0) + 1);
        }
    };
    // Both processes start before the workunit exists, so each one waits in readWord until it is
    // told the id.
    auto other = [&](OtherProcess &parent) { count(readWord(parent)); };
    OtherProcess a(other), b(other);
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    tellWord(a, id);
    tellWord(b, id);
    std::thread thread([&] { count(id); });
    count(id);
    thread.join();
    EXPECT_EQ(a.join(), 0);
    EXPECT_EQ(b.join(), 0);
    Owned<IWorkUnit> wu(factory()->openForUpdate(id.c_str()));
    // Two processes, the thread and this one count 30 rounds each, so the option goes from 0 to
    // 120. The result starts as missing, read as -1, so it ends one lower, at 119.
    EXPECT_EQ(wu->getOptionInt("n", 0), 4 * rounds);
    EXPECT_EQ(resultOf(*wu, "n", 0), 4 * rounds - 1);
}

TEST_F(Stored, AKilledRunWaitsAgainOrTellsWhyItFailed)
{
    // Leaves the workunit running with 2 rows of output. The handle is released on return, so both
    // are written before the process is killed.
    auto begin = [](const std::string &id) {
        Owned<IWorkUnit> run(factory()->openForUpdate(id.c_str()));
        run->setState(WUStateRunning);
        run->setResultDataset("rows", 0, 2, "ab", 2, true);
    };
    // The worker begins one workunit that it is told directly and one that it takes from the
    // queue. It still holds the job when it is killed, so the entry is marked as taken at that
    // moment. It tells the parent only after both have begun, and the parent waits for that before
    // it looks at the states.
    OtherProcess worker([&](OtherProcess &parent) {
        begin(readWord(parent));
        Owned<IJobQueue> queue(createJobQueue("main"));
        Owned<IJobQueueItem> job(queue->dequeue(20000));
        begin(job->queryWorkunitId());
        parent.tell();
        parent.hear(); // never: killed here
    });
    ASSERT_TRUE(connectStore());
    auto stateOf = [](const std::string &id) { return openWorkUnit(id)->getState(); };
    const std::string unqueued = createWorkUnit(), id = createWorkUnit();
    Owned<IWorkUnit>(factory()->openForUpdate(id.c_str()))->setResultInt("given", ResultSequenceStored, 7);
    Owned<IJobQueue> queue(createJobQueue("main"));
    queue->connect();
    queue->enqueue(id.c_str(), 0);
    tellWord(worker, unqueued);
    ASSERT_EQ(worker.hear(), '.');
    EXPECT_EQ(stateOf(id), WUStateRunning);
    // The entry is still in the queue, but the worker has it, so there is nothing to hand out.
    EXPECT_FALSE(Owned<IJobQueueItem>(queue->dequeue(0)));
    worker.kill();
    // No queue entry leads back to this workunit, so nobody would run it again: it has failed and
    // must say why. The queued one goes back to waiting, and changing one of its options does not
    // alter that.
    EXPECT_EQ(stateOf(unqueued), WUStateFailed);
    EXPECT_STREQ(Owned<IPropertyTree>(openWorkUnit(unqueued)->getTree())->queryText("Exceptions/Exception"),
                 "The process that ran this workunit has died");
    Owned<IWorkUnit>(factory()->openForUpdate(id.c_str()))->setOption("changed", "1");
    EXPECT_EQ(stateOf(id), WUStateQueued);

    // The killed worker took the job the first time, so the count goes on with 2 and 3. Each pass
    // releases the item without having set the workunit running, which gives the job back instead
    // of finishing it.
    for (unsigned timesTaken : {2, 3}) { // it waits until a run ends
        Owned<IJobQueueItem> job(queue->dequeue(0));
        ASSERT_TRUE(job);
        EXPECT_EQ(job->queryWorkunitId(), id);
        EXPECT_EQ(job->getTimesTaken(), timesTaken);
        EXPECT_EQ(stateOf(id), WUStateQueued);
    }
    {
        // The reset has to come before the append: it drops the 2 rows of the killed run, so 1 new
        // row makes a total of 1 and not 3. The value given, which has the stored sequence, is
        // kept for the new run.
        Owned<IWorkUnit> again(factory()->openForUpdate(id.c_str()));
        again->resetWorkflow();
        again->setResultDataset("rows", 0, 1, "a", 1, true); // behind nothing of the first run
    }
    EXPECT_EQ(Owned<IWorkUnitResult>(openWorkUnit(id)->getResult("rows", 0))->getTotalRows(), 1u);
    EXPECT_EQ(resultOf(*openWorkUnit(id), "given", ResultSequenceStored), 7);

    // Removes the whole queue directly in the store. The workunit itself is not touched, yet its
    // state turns from queued to failed.
    StoreWrites emptied;
    emptied.remove("JobQueues/Queue[@name='main']");
    emptied.run();
    EXPECT_EQ(stateOf(id), WUStateFailed); // nobody will run it
}

TEST_F(Stored, AbortsAreSeenAtOnce)
{
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    Owned<IConstWorkUnit> wu = openWorkUnit(id);
    // Subscribes through the handle for reading, without a lock. The timer below only bounds the
    // wait, and the shutdown at the end has to cope with a subscription whose workunit is still
    // open.
    wu->subscribe(SubscribeOptionAbort);
    EXPECT_FALSE(wu->isAborting());
    requestAbort(id.c_str());
    ElapsedTimer timer;
    while (!wu->isAborting() && timer.elapsedMs() < 10000)
        sleepMs(1);
    EXPECT_TRUE(wu->isAborting());
    clientShutdownWorkUnit();
}

TEST_F(Stored, QueuesServeByNamePriorityAndAge)
{
    ASSERT_TRUE(connectStore());
    // The queue object both serves its queues in the order of their names, and within one queue by
    // priority and then by age. So s1 comes last in spite of its priority 9, f2 precedes f1 with 1
    // against 0, and f3 follows f2 because it is younger.
    Owned<IJobQueue> slow(createJobQueue("slow")), both(createJobQueue("fast,slow")), fast(createJobQueue("fast"));
    slow->enqueue("s1", 9);
    fast->enqueue("f1", 0);
    fast->enqueue("f2", 1);
    fast->enqueue("f3", 1);
    EXPECT_THAT(errorOf([&] { fast->enqueue("-program", 0); }), StartsWith("4141:"));

    Owned<IJobQueueItem> third;
    {
        Owned<IJobQueueItem> second(both->dequeue(0));
        EXPECT_STREQ(second->queryWorkunitId(), "f2");
        third.take(both->dequeue(0));
        EXPECT_STREQ(third->queryWorkunitId(), "f3");
        // The job f3 goes back while both jobs are held. Releasing second finishes f2, but
        // releasing third must not finish f3, which is found again ahead of f1.
        both->requeue(third.get());
    }
    third.clear();
    std::vector<std::string> rest;
    for (;;) {
        Owned<IJobQueueItem> item(both->dequeue(0));
        if (!item)
            break;
        rest.push_back(item->queryWorkunitId());
    }
    EXPECT_THAT(rest, ElementsAre("f3", "f1", "s1"));

    // A cancel with nobody waiting is kept for the next wait. This also frees the thread below
    // from exact timing: whether its cancel comes before or during the wait, dequeue returns null.
    both->cancelWait();
    EXPECT_FALSE(Owned<IJobQueueItem>(both->dequeue(WAIT_FOREVER))); // the next wait, at once
    std::thread canceller([&] {
        sleepMs(20);
        both->cancelWait();
    });
    EXPECT_FALSE(Owned<IJobQueueItem>(both->dequeue(WAIT_FOREVER)));
    canceller.join();
}

/// The store may refuse writes when a run ends.
TEST_F(Stored, AJobThatCouldNotLeaveItsQueueIsTakenAgain)
{
    ASSERT_TRUE(connectStore());
    const char *entry = "JobQueues/Queue[@name='main']";
    Owned<IJobQueue> queue(createJobQueue("main"));
    queue->enqueue(createWorkUnit().c_str(), 0);
    Owned<IJobQueueItem> job(queue->dequeue(0));
    MemoryBuffer taken;
    uint64_t version;
    // Keeps the entry as it is while the job is taken. Writing it back after job.clear() gives
    // what the store would hold if the removal had been refused: a job marked as taken by this
    // process, which no longer has it. The queue must hand it out again and not regard it as busy.
    ASSERT_TRUE(getStoreBackend()->read(entry, taken, version));
    EXPECT_FALSE(Owned<IJobQueueItem>(queue->dequeue(0)));
    job.clear();
    StoreWrites asBefore;
    asBefore.add(entry, *Owned<IPropertyTree>(deserializePTree(taken)));
    asBefore.run();
    EXPECT_TRUE(Owned<IJobQueueItem>(queue->dequeue(0)));
}

TEST_F(Stored, JobsStayWithTheirProcessesWhenTheStoreComesBack)
{
    ASSERT_TRUE(connectStore());
    keepJobs();
    const char *entry = "JobQueues/Queue[@name='main']";
    Owned<IJobQueue> queue(createJobQueue("main"));
    queue->enqueue("own", 0);
    queue->enqueue("others", 0);
    const Owned<IJobQueueItem> job(queue->dequeue(0));
    // Edits both jobs directly in the store, without the queue object. A failing ASSERT in here
    // leaves only the lambda, and the test goes on.
    const auto change = [&](const std::function<void(IPropertyTree & own, IPropertyTree & others)> &edit) {
        MemoryBuffer bytes;
        uint64_t version;
        ASSERT_TRUE(getStoreBackend()->read(entry, bytes, version));
        const Owned<IPropertyTree> all(deserializePTree(bytes));
        edit(*all->findChild("Item", "@wuid", "own"), *all->findChild("Item", "@wuid", "others"));
        StoreWrites changed;
        changed.add(entry, *all);
        changed.run();
    };
    change([](IPropertyTree &, IPropertyTree &others) { others.writeInt64("@session", 7); }); // has not come back yet
    // The process comes back with a new connection, and keepJobs must write the current session
    // into the job that it still holds. Otherwise the entry would name a session that is gone.
    closedownClientProcess();
    ASSERT_TRUE(connectStore());
    keepJobs();
    change([](IPropertyTree &own, IPropertyTree &) {
        EXPECT_EQ(own.readInt64("@session"), querySessionManager().queryOwnSession());
    });
    // Neither job is free: own is held here, and others still counts as taken by session 7.
    EXPECT_FALSE(Owned<IJobQueueItem>(queue->dequeue(0)));
}

/// The process was away from the store for so long that another one has begun to run the workunit.
TEST_F(Stored, AProcessThatHasLostAJobLeavesItToTheNextOne)
{
    ASSERT_TRUE(connectStore());
    const char *entry = "JobQueues/Queue[@name='main']";
    const std::string id = createWorkUnit();
    Owned<IJobQueue> queue(createJobQueue("main"));
    queue->enqueue(id.c_str(), 0);
    Owned<IJobQueueItem> job(queue->dequeue(0));
    closedownClientProcess();
    ASSERT_TRUE(connectStore());
    Owned<IConstWorkUnit> wu = openWorkUnit(id);
    Owned<IWorkUnit>(wu->lock())->setState(WUStateRunning); // nobody has taken it yet
    const auto read = [&] {
        MemoryBuffer bytes;
        uint64_t version;
        getStoreBackend()->read(entry, bytes, version);
        return Owned<IPropertyTree>(deserializePTree(bytes));
    };
    // Plays the other process: the job, taken once here, is taken a second time by session 7. The
    // call of keepJobs after it must leave the entry with that session, as the last read shows.
    const Owned<IPropertyTree> taken = read();
    IPropertyTree &item = *taken->queryChildNamed("Item");
    item.writeInt("@taken", 2);
    item.writeInt64("@session", 7);
    StoreWrites next;
    next.add(entry, *taken);
    next.run();
    keepJobs();
    // While job is held, this process is still tied to the run it has lost, so the lock that was
    // granted before is refused now.
    EXPECT_THAT(errorOf([&] { Owned<IWorkUnit> refused(wu->lock()); }), StartsWith("4147:"));
    queue->enqueue(id.c_str(), 0);
    EXPECT_FALSE(Owned<IJobQueueItem>(queue->dequeue(0))) << "the new run would be refused, too";
    // Lets go of the lost run. This must not touch the entry of session 7, and after it both the
    // lock and the newly queued job are available again.
    job.clear();
    EXPECT_EQ(read()->readInt64("Item/@session"), 7);
    EXPECT_NO_THROW(Owned<IWorkUnit>(wu->lock()));
    EXPECT_TRUE(Owned<IJobQueueItem>(queue->dequeue(0)));
}

TEST_F(Stored, EventsWaitForTheirWorkunit)
{
    ASSERT_TRUE(connectStore());
    std::string id = createWorkUnit();
    Owned<IPropertyTree> workflow(
        createPTreeFromXMLString("<Workflow><Item wfid='1' event='file' eventText='new*' eventCount='1'/></Workflow>"));
    Owned<CWorkflowItems> items(new CWorkflowItems(workflow.get()));
    Owned<IWorkUnit>(factory()->openForUpdate(id.c_str()))->setWorkflow(*items);

    // The name of the queue is committed before the schedule starts, and the schedule's entry is
    // expected to carry it.
    CSDSServerStatus server("QuirnServer");
    server.queryProperties()->setAttribute("@queue", "jobs");
    server.commitProperties();

    Owned<IWorkflowSchedule> schedule(createWorkflowSchedule(id.c_str()));
    auto isScheduled = [&] { return bool(connectTo(("Schedule/Wait[@wuid='" + id + "']").c_str(), StoreModeNone)); };
    schedule->lock();
    schedule->start();
    // No event has come yet. The item still wants one, so stop leaves the entry in the store,
    // where events can be added until the next start.
    EXPECT_FALSE(schedule->pull(*items));
    schedule->stop();
    schedule->unlock();
    EXPECT_TRUE(isScheduled()); // it still waits
    {
        Owned<IRemoteConnection> entry = connectTo(("Schedule/Wait[@wuid='" + id + "']").c_str(), StoreModeWrite);
        EXPECT_STREQ(entry->queryTree()->queryText("Item/@event"), "file");
        EXPECT_STREQ(entry->queryTree()->queryText("@queue"), "jobs");
        // The text "old" does not fit the pattern new*, so "new one" is the first that does. FILE
        // against file shows that the case of the name does not matter.
        for (const char *text : {"old", "new one", "new two"}) {
            IPropertyTree *event = entry->queryTree()->addChild(nullptr, createPTree("Event"));
            event->setAttribute("@name", "FILE");
            event->writeText(nullptr, text);
        }
        entry->commit();
    }
    schedule->lock();
    EXPECT_TRUE(schedule->pull(*items));
    EXPECT_TRUE(items->item(1).hasEvent);
    EXPECT_STREQ(items->item(1).arrivedText.get(), "new one");
    // Now the item wants no more events, so "new two" is left alone and stop removes the entry.
    items->item(1).eventCount = 0;
    EXPECT_FALSE(schedule->pull(*items));
    schedule->stop();
    schedule->unlock();
    EXPECT_FALSE(isScheduled());
}

TEST_F(Stored, PublishedQueriesAndTheirLibraries)
{
    ASSERT_TRUE(connectStore());
    Owned<IWorkUnit> library(createLocalWorkUnit(
        "<WorkUnit id='lib' library='liblib.so'><Libraries><Library name='inner'/><Library name='gone'/></Libraries>"
        "<Graphs><Graph name='g'/></Graphs><Results><Result seq='0' name='r' type='int8'/></Results></WorkUnit>"));
    // Stores a copy of the query as a workunit and publishes the id of that copy, which is
    // returned as a string because the handle is released on return.
    auto publish = [](const IConstWorkUnit &query, const char *id) {
        Owned<IWorkUnit> stored(createQueryWorkUnit(query, "ann"));
        publishQuery("main", id, stored->queryLibraryName(), stored->queryId());
        return std::string(stored->queryId());
    };
    Owned<IConstWorkUnit> stored = openWorkUnit(publish(*library, "Outer"));
    EXPECT_STREQ(stored->queryLibraryName(), "liblib.so");
    // Without a name the result is found by its sequence alone. That it is there shows that
    // results are part of the stored copy.
    Owned<IWorkUnitResult> result(stored->getResult(nullptr, 0));
    ASSERT_TRUE(result);
    EXPECT_STREQ(result->queryTypeText(), "int8");
    // The library inner needs outer, which needs inner, so gathering must stop at names it already
    // has. The name outer finds the query published as Outer.
    Owned<IWorkUnit> inner(createLocalWorkUnit("<WorkUnit><Libraries><Library name='outer'/></Libraries></WorkUnit>"));
    publish(*inner, "inner");
    {
        Owned<IRemoteConnection> set = connectTo("QuerySets/QuerySet[@id='main']", StoreModeWrite);
        IPropertyTree *alias = set->queryTree()->addChild(nullptr, createPTree("Alias"));
        alias->setAttribute("@name", "nice");
        alias->setAttribute("@id", "Outer");
        set->commit();
    }
    Owned<IPropertyTree> query(resolveQueryAlias("main", "NICE"));
    ASSERT_TRUE(query);
    EXPECT_STREQ(query->queryAttribute("@id"), "Outer");
    // An unknown alias and an unknown set both give null and no exception.
    EXPECT_FALSE(Owned<IPropertyTree>(resolveQueryAlias("main", "other")));
    EXPECT_FALSE(Owned<IPropertyTree>(getQueryRegistry("none")));

    Owned<IPropertyTree> registry(getQueryRegistry("main"));
    StringArray names, unresolved;
    gatherLibraryNames(names, unresolved, *factory(), *stored, registry.get());
    EXPECT_EQ(names.length(), 2u); // inner, and outer through it
    EXPECT_EQ(unresolved.length(), 1u);
    EXPECT_STREQ(unresolved.item(0), "gone");
}
