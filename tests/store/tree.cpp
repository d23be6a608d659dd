/*
 * Exercises the store's tree from within one process: reading and writing at paths, locks,
 * subscriptions and the end of a session. The fixture connects before each test. writeValue and
 * readValue open a connection of their own for every call, so a value that is read back has gone
 * through the store and does not come from a tree still in memory. The listeners gather what they
 * are notified of and wake the test through a semaphore, since changes arrive some time after they
 * were written.
 */
#include "platform/store/backend.h"
#include "platform/store/sqlitedb.h"
#include "support.h"
#include <thread>
#include <vector>

namespace {

constexpr unsigned createAndWrite = StoreModeWrite | StoreModeCreate;

// Waits up to five seconds for the write lock and creates the entry if need be. A null name writes
// the text of the entry itself instead of something below it.
void writeValue(const char *path, const char *name, const char *value)
{
    Owned<IRemoteConnection> connection = connectTo(path, createAndWrite, 5000);
    connection->queryTree()->writeText(name, value);
    connection->commit();
}
std::string readValue(const char *path, const char *name)
{
    Owned<IRemoteConnection> connection = connectTo(path, StoreModeNone);
    const char *text = connection ? connection->queryTree()->queryText(name) : nullptr;
    // An entry that is missing and a value that is missing inside an existing entry both read as
    // "(none)".
    return text ? text : "(none)";
}

class StoreTree : public StoreTest
{
protected:
    void SetUp() override { ASSERT_TRUE(connectStore()); }
};

} // namespace

TEST_F(StoreTree, CollectionsArePutTogetherFromTheirEntries)
{
    EXPECT_FALSE(connectTo("QuerySets", StoreModeNone));
    writeValue("QuerySets/QuerySet[@id='it''s']", "Query/@dll", "one");
    // A leading slash and double quotes are accepted too; the path names the same entry as the one
    // in the next check.
    writeValue("/QuerySets/QuerySet[@id=\"b\"]", "Query/@dll", "two");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='b']", "Query/@dll"), "two");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='b']/Query", "@dll"), "two");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='c']", "@id"), "(none)");

    // This tree is read while the collection has two entries. The write lock on the collection
    // does not keep others from writing to an entry below it, or the write of "other" that follows
    // would fail.
    Owned<IRemoteConnection> all = connectTo("QuerySets", StoreModeWrite);
    EXPECT_EQ(all->queryTree()->countMatches("QuerySet"), 2u);
    // Written through the collection: one changes, one goes, one comes; a change elsewhere meanwhile stays.
    writeValue("QuerySets/QuerySet[@id='other']", "@x", "kept");
    all->queryTree()->writeText("QuerySet[@id='b']/Query/@dll", "three");
    all->queryTree()->remove("QuerySet[@id='its']");
    all->queryTree()->addChild("QuerySet", createPTree("QuerySet"))->setAttribute("@id", "new");
    // Commits what was changed in this tree since it was read. "other" is missing from the tree
    // because it came later, and that must not be taken for a deletion.
    all->commit();
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='b']", "Query/@dll"), "three");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='its']", "@id"), "(none)");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='new']", "@id"), "new");
    EXPECT_EQ(readValue("QuerySets/QuerySet[@id='other']", "@x"), "kept");
    // Deletes the collection with everything now in it, including "other", which this connection
    // has not read.
    all->close(true);
    EXPECT_FALSE(connectTo("QuerySets", StoreModeNone));
}

TEST_F(StoreTree, PlacesInsideAnEntryAreMergedIntoIt)
{
    writeValue("PackageSets/PackageSet[@id='a']", "@process", "p");
    writeValue("PackageSets/PackageSet[@id='b']", "@process", "q");
    Owned<IRemoteConnection> a = connectTo("PackageSets/PackageSet[@id='a']", StoreModeWrite);
    writeValue("PackageSets/PackageSet[@id='b']", "@process", "r");
    a->queryTree()->writeText("PackageMap/@id", "m");
    // Writes entry a alone. The "r" that b received in the meantime must not fall back to the "q"
    // it had when a was opened.
    a->commit();
    EXPECT_EQ(readValue("PackageSets", "PackageSet[@id='b']/@process"), "r");
    EXPECT_EQ(readValue("PackageSets", "PackageSet[@id='a']/PackageMap/@id"), "m");
    a->close(true);
    EXPECT_EQ(readValue("PackageSets", "PackageSet/@id"), "b");

    // Plain paths are entries of their own, and are found where they were written.
    writeValue("Site", "Part/@x", "1");
    EXPECT_EQ(readValue("Site/Part", "@x"), "1");
    // Site exists as an entry and has Part inside it, so this changes Part in place. A second
    // entry at Site/Part would leave the old 1 to be read through Site.
    writeValue("Site/Part", "@x", "2");
    EXPECT_EQ(readValue("Site", "Part/@x"), "2");

    // A workunit is read without its results, and written without losing them.
    writeValue("WorkUnits/WorkUnit[@id='w']", "@state", "running");
    writeValue("WorkUnits/WorkUnit[@id='w']/Results/Result[@key='0']", nullptr, "42");
    writeValue("WorkUnits/WorkUnit[@id='w']", "@state", "done");
    EXPECT_EQ(readValue("WorkUnits/WorkUnit[@id='w']", "Results/Result"), "(none)");
    EXPECT_EQ(readValue("WorkUnits/WorkUnit[@id='w']/Results", "Result[@key='0']"), "42");

    // None of these names a single entry: among them are a member without its key, one chosen by
    // position, an empty step, a wildcard and an attribute. They are refused even when nothing is
    // to be locked or created.
    for (const char *bad : {".", "Files/File", "Files/File[2]", "A//B", "A/*", "A/@b", "Files/File[@id='x']"})
        EXPECT_EQ(errorOf([&] { connectTo(bad, StoreModeNone); }).substr(0, 5), "3012:") << bad;
}

TEST_F(StoreTree, LocksBelongToConnections)
{
    Owned<IRemoteConnection> first = connectTo("Locks/a", StoreModeRead | StoreModeCreate | StoreModeEphemeral);
    Owned<IRemoteConnection> second = connectTo("Locks/a", StoreModeRead);
    ElapsedTimer timer;
    EXPECT_EQ(errorOf([&] { connectTo("Locks/a", StoreModeWrite, 50); }), "1: Timeout waiting for lock on Locks/a");
    EXPECT_GE(timer.elapsedMs(), 50u);
    // Both connections are of the same session, yet the read lock of the second stops the first
    // from writing. The failed attempt leaves the first with the read lock it had.
    EXPECT_EQ(errorOf([&] { first->changeLock(StoreModeWrite, 0); }), "1: Timeout waiting for lock on Locks/a");
    second->changeLock(StoreModeRead, 0); // both still read
    // The writers that gave up must have left the queue as well. One still waiting there would
    // hold back new readers.
    EXPECT_TRUE(connectTo("Locks/a", StoreModeRead));
    second.clear();
    // Now the sole reader, so the change to writing succeeds without waiting.
    first->changeLock(StoreModeWrite, 0);
    EXPECT_NE(errorOf([&] { connectTo("Locks/a", StoreModeRead); }), "");
    first->changeLock(StoreModeRead, 0);
    EXPECT_TRUE(connectTo("Locks/a", StoreModeRead));
    // The entry was created as ephemeral through this connection, and no other one is open on it
    // by now.
    first.clear();
    EXPECT_FALSE(connectTo("Locks/a", StoreModeRead)) << "gone with its last connection";
}

TEST_F(StoreTree, WaitingWriterGoesBeforeLaterReaders)
{
    Owned<IRemoteConnection> reader = connectTo("Locks/b", StoreModeRead | StoreModeCreate);
    std::atomic<int> order{0};
    int writerCame = 0, readerCame = 0;
    std::thread writer([&] {
        Owned<IRemoteConnection> lock = connectTo("Locks/b", StoreModeWrite, WAIT_FOREVER);
        writerCame = ++order;
    });
    // A new reader gets in as long as nobody waits for writing. The first refusal therefore shows
    // that the writer is in the queue, and the late reader is started after that.
    while (errorOf([] { connectTo("Locks/b", StoreModeRead); }).empty())
        sleepMs(1);
    std::thread late([&] {
        Owned<IRemoteConnection> lock = connectTo("Locks/b", StoreModeRead, WAIT_FOREVER);
        readerCame = ++order;
    });
    sleepMs(20);
    // Neither may have come yet: the writer waits for the first reader, and the late reader waits
    // behind the writer although it could share the lock.
    EXPECT_EQ(order, 0);
    reader.clear();
    writer.join();
    late.join();
    // Each thread takes the next number while it holds its lock, so the writer gets 1 and the
    // reader 2. The plain ints are read after both threads have been joined.
    EXPECT_EQ(writerCame, 1);
    EXPECT_EQ(readerCame, 2);
}

TEST_F(StoreTree, EndOfTheSessionEndsEverything)
{
    Owned<IRemoteConnection> held = connectTo("Locks/c", createAndWrite);
    std::string waited;
    // This wait has no limit of its own, so the end of the session must break it off with an
    // error, or the join below would hang.
    std::thread waiter([&] { waited = errorOf([] { connectTo("Locks/c", StoreModeWrite, WAIT_FOREVER); }); });
    sleepMs(20);
    closedownClientProcess();
    waiter.join();
    // On a busy machine the waiter may come after the end.
    EXPECT_TRUE(waited.starts_with("4121: Cluster store: ")) << waited;
    // A connection may outlive its session. Using it then reports an error and does not reach the
    // store.
    EXPECT_EQ(errorOf([&] { held->commit(); }), "4121: Cluster store: the session has ended");
    EXPECT_EQ(errorOf([] { connectTo("a", StoreModeNone); }), "4121: Cluster store: not connected");
    // Closing again when there is no session must do nothing.
    closedownClientProcess();

    ASSERT_TRUE(connectStore());
    // Free at the first try, since the old session's lock went with it although held still exists.
    Owned<IRemoteConnection> again = connectTo("Locks/c", StoreModeWrite);
    EXPECT_TRUE(again);
    // held and again have the same path but belong to different sessions. Closing the old one must
    // not release the new one's lock, which the last check finds still taken.
    held->close(false);
    held.clear(); // nothing of the new session
    EXPECT_NE(errorOf([] { connectTo("Locks/c", StoreModeWrite); }), "");
}

TEST_F(StoreTree, LockNamesAreUniqueElementNames)
{
    StringBuffer path;
    // A character other than a letter, a digit, '_' or '-' becomes a dot and its decimal code: '/'
    // gives .47, '.' gives .46, the quote .39 and '[' .91. The dot is coded itself, so a dot in
    // the result begins a code.
    appendLockName(path, "a/b.c'[_-9");
    EXPECT_STREQ(path.text(), "a.47b.46c.39.91_-9");
    EXPECT_TRUE(isPTreeName(path.text()));
}

// ---- Subscriptions -------------------------------------------------------------------------------------------------

namespace {

class Listener : public CInterfaceOf<ISDSSubscription>
{
public:
    void notify(SubscriptionId id, const char *xpath, int flags, unsigned, const void *) override
    {
        {
            // Held for the text alone. Unsubscribing and signalling come after it is released, so
            // a test that is woken can call take() at once.
            std::lock_guard<std::mutex> block(lock);
            heard += std::string(xpath) + (flags & StoreDeleted ? " gone;" : ";");
        }
        if (leaves)
            querySDS().unsubscribe(id);
        came.signal();
    }
    std::string take()
    {
        std::lock_guard<std::mutex> block(lock);
        return std::exchange(heard, {});
    }
    /// Creating and writing an entry may come as one change or as two.
    bool hears(const char *change)
    {
        std::string all;
        do {
            // Looks before it waits, so a change that has already come is found at once. The text
            // is gathered over several notifications and just its end is compared, so earlier
            // changes may stand before the wanted one. A signal left from before costs one more
            // turn, and five seconds without any give false.
            all += take();
            if (endsWith(all.c_str(), change))
                return true;
        } while (came.wait(5000));
        return false;
    }
    Semaphore came;
    bool leaves = false;

private:
    std::mutex lock;
    std::string heard;
};

class NodeListener : public CInterfaceOf<ISDSNodeSubscription>
{
public:
    void notify(SubscriptionId, int, unsigned, const void *) override { came.signal(); }
    Semaphore came;
};

} // namespace

TEST_F(StoreTree, SubscribersHearOfChangesAtAndBelowTheirPath)
{
    Owned<Listener> all(new Listener), one(new Listener), once(new Listener);
    Owned<NodeListener> exact(new NodeListener);
    once->leaves = true;
    SubscriptionId id = querySDS().subscribe("PackageMaps", all.get(), true, false);
    querySDS().subscribe("PackageMaps/PackageMap[@id='a']", one.get(), true, false);
    querySDS().subscribe("PackageMaps", once.get(), true, false);
    querySDS().subscribeExact("Files/SuperFile[@name='s']", exact.get(), true);

    writeValue("PackageMaps/PackageMap[@id='b']", "@x", "1");
    EXPECT_TRUE(all->hears("PackageMaps/PackageMap[@id='b'];"));
    writeValue("PackageMaps/PackageMap[@id='a']", "@x", "1");
    EXPECT_TRUE(one->hears("PackageMaps/PackageMap[@id='a'];"));
    // Deleting the collection is told entry by entry, so the subscriber to entry a hears that its
    // own entry is gone.
    connectTo("PackageMaps", StoreModeWrite)->close(true);
    EXPECT_TRUE(one->hears("PackageMaps/PackageMap[@id='a'] gone;"));
    // Left after its first notification, so it has heard nothing of entry a or of the deletion.
    EXPECT_EQ(once->take(), "PackageMaps/PackageMap[@id='b'];");

    EXPECT_FALSE(exact->came.wait(0));
    writeValue("Files/SuperFile[@name='s']", "SubFile/@name", "f");
    EXPECT_TRUE(exact->came.wait(5000));

    querySDS().unsubscribe(id);
    // Takes up what was still on its way when the subscription ended, so that the last check sees
    // later changes alone.
    all->hears("gone;");
    writeValue("PackageMaps/PackageMap[@id='a']", "@x", "2");
    // Waits until the change has gone round to a subscriber that is still there; without this the
    // empty result below would prove nothing.
    EXPECT_TRUE(one->hears("PackageMaps/PackageMap[@id='a'];"));
    EXPECT_EQ(all->take(), "");
}

TEST_F(StoreTree, TellsWhoHasSeenMoreThanThereIsToLookAtAll)
{
    writeValue("a", "@x", "1");
    Owned<IStoreBackend> store = getStoreBackend();
    StoreChanges changes;
    const StoreMoment latest = store->lastChange();
    StoreMoment seen = latest;
    EXPECT_TRUE(store->changesSince(seen, changes));

    // Of the changes before a copy was put back, of which some or all numbers were given again
    for (StoreMoment other : {StoreMoment{latest.seq + 5, latest.time}, StoreMoment{latest.seq, latest.time - 60}}) {
        EXPECT_FALSE(store->changesSince(other, changes));
        EXPECT_EQ(other.seq, latest.seq);
        EXPECT_EQ(other.time, latest.time);
    }
    EXPECT_TRUE(changes.empty());
}

TEST_F(StoreTree, TheFirstChangeIsSeenWhenItComesDuringALook)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    const Owned<IStoreBackend> store = getStoreBackend();
    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        // Empties the record of changes, so that the writer's change is the first there is and
        // seen starts at 0 with nothing before it.
        SqliteDb((directory + "/store/store.db").c_str()).execute("DELETE FROM change");
        std::thread writer([=] { writeValue(("a" + std::to_string(round)).c_str(), "@x", "1"); });
        StoreMoment seen;
        StoreChanges changes;
        // Looks without pause while the writer works, until a look moves seen away from 0. That
        // look must also have delivered the change: if it moved on without it, the change would be
        // lost and the list empty. Whether the two coincide is a matter of timing, hence the 20
        // rounds.
        while (!seen.seq)
            EXPECT_TRUE(store->changesSince(seen, changes));
        writer.join();
        EXPECT_FALSE(changes.empty());
    }
}

TEST_F(StoreTree, SubscribersHearOfChangesAfterTheStoreWasPutBack)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    for (const char *value : {"1", "2", "3"})
        writeValue("a", "@x", value);
    Owned<Listener> listener(new Listener);
    querySDS().subscribe("a", listener.get(), true, false);
    // Leaves just the first change, as if an older copy had been put back. The listener has
    // already seen a higher number, so the store must notice that and tell it of its path again.
    SqliteDb((directory + "/store/store.db").c_str()).execute("DELETE FROM change WHERE seq>1");
    EXPECT_TRUE(listener->hears("a;"));
    writeValue("a", "@x", "4"); // whose number is that of an earlier change
    EXPECT_TRUE(listener->hears("a;"));
}

TEST_F(StoreTree, SubscriberMayEndTheSession)
{
    class Ender : public Listener
    {
    public:
        void notify(SubscriptionId, const char *, int, unsigned, const void *) override
        {
            // Runs on the thread that notifies, so closing must not wait for that same thread to
            // finish, or it would hang here.
            closedownClientProcess();
            came.signal();
        }
    };
    Owned<Ender> ender(new Ender);
    querySDS().subscribe("a", ender.get(), true, false);
    errorOf([] { writeValue("a", "@x", "1"); }); // may fail: the session ends with its first step
    EXPECT_TRUE(ender->came.wait(5000));
    // A session number of 0 means that there is no session.
    EXPECT_EQ(querySessionManager().queryOwnSession(), 0);
}
