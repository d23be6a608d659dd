// The store between processes, some of which are killed.
#include "platform/store/publishingturn.h"
#include "platform/store/sqlitedb.h"
#include "platform/store/update.h"
#include "platform/threads/semaphore.h"
#include "support.h"
#include "tests/kit/soon.h"

#include <deque>
#include <fstream>
#include <sys/resource.h>

namespace {

constexpr unsigned createAndWrite = StoreModeWrite | StoreModeCreate;
using StoreProcesses = StoreTest;

// Takes no lock, so it can read while another connection holds Count for writing. An entry that
// does not exist counts as 0.
int readCount()
{
    Owned<IRemoteConnection> count = connectTo("Count", StoreModeNone);
    return count ? count->queryTree()->readInt("@n") : 0;
}

} // namespace

TEST_F(StoreProcesses, LocksOfAKilledProcessAreFree)
{
    // The child keeps both connections and the server status on its stack and then blocks in
    // hear(). SIGKILL runs no destructors, so nothing but the store itself can free what the child
    // held.
    OtherProcess holder([](OtherProcess &parent) {
        Owned<IRemoteConnection> persistent = connectTo("Held", createAndWrite);
        Owned<IRemoteConnection> critical = connectTo("Critical/a", createAndWrite | StoreModeEphemeral);
        CSDSServerStatus status("QuirnServer");
        parent.tell();
        parent.hear(); // never: killed here
    });
    ASSERT_EQ(holder.hear(), '.');
    ASSERT_TRUE(connectStore());
    // The timeout is 0, so a lock that is taken gives the error at once. Looking with
    // StoreModeNone, as in the next check, needs no lock and succeeds beside the writer.
    EXPECT_EQ(errorOf([] { connectTo("Held", StoreModeWrite); }), "1: Timeout waiting for lock on Held");
    EXPECT_TRUE(connectTo("Critical/a", StoreModeNone));
    Owned<IRemoteConnection> servers = connectTo("Servers", StoreModeNone);
    ASSERT_TRUE(servers);
    SessionId other = servers->queryTree()->readInt64("Server/@session");
    EXPECT_TRUE(Owned<IPropertyTree>(querySessionManager().getSession(other)));

    holder.kill();
    // A database server needs a moment to notice.
    EXPECT_TRUE(soon([&] { return !Owned<IPropertyTree>(querySessionManager().getSession(other)); }));
    // Once the session counts as ended, its lock has to be free without any waiting: the timeout
    // is 0 here too.
    EXPECT_TRUE(connectTo("Held", StoreModeWrite)) << "at the first try";
    // The ephemeral entry goes with the connection that made it, and the server's entry with its
    // status. Held was created without StoreModeEphemeral, so it outlives its holder.
    EXPECT_FALSE(connectTo("Critical/a", StoreModeNone));
    EXPECT_FALSE(connectTo("Servers", StoreModeNone));
}

TEST_F(StoreProcesses, WhoCannotLookTakesNoLockAway)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    OtherProcess holder([](OtherProcess &parent) {
        Owned<IRemoteConnection> held = connectTo("Held", createAndWrite);
        parent.tell();
        parent.hear();
    });
    ASSERT_EQ(holder.hear(), '.');
    ASSERT_TRUE(connectStore());
    // Counts as held only if the error is a timeout. Any other failure, such as one to open a
    // file, gives false and so fails the checks below.
    auto isHeld = [] {
        return errorOf([] { connectTo("Held", StoreModeWrite); }).find("Timeout") != std::string::npos;
    };
    EXPECT_TRUE(isHeld());

    rlimit before, full;
    getrlimit(RLIMIT_NOFILE, &before);
    full = before;
    // The limit is one above the highest descriptor that may be opened, and 0 to 2 are the
    // standard streams. Descriptors that are open already go on working, so it is just new files
    // that fail.
    full.rlim_cur = 3; // no further file can be opened
    setrlimit(RLIMIT_NOFILE, &full);
    // The result is kept and checked after the old limit is back, so that reporting a failure does
    // not itself run short of descriptors.
    bool heldWithoutFiles = isHeld();
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_TRUE(heldWithoutFiles);
    // Asked again with files available: the look that failed must not have removed the holder's
    // lock.
    EXPECT_TRUE(isHeld());
}

TEST_F(StoreProcesses, ABusyStoreLosesNoUnlockAndNoWrite)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    ASSERT_TRUE(connectStore()); // the file is there
    // Closed again before the fork below, because the child has to begin without a session of this
    // process.
    closedownClientProcess();
    OtherProcess busy([this](OtherProcess &parent) {
        parent.hear();
        SqliteDb db((directory + "/store/store.db").c_str());
        // BEGIN IMMEDIATE takes SQLite's write lock at once, not at the first write, so no other
        // connection can write from here until the COMMIT seven seconds later.
        db.execute("BEGIN IMMEDIATE");
        parent.tell();
        sleepMs(7000); // the store's own waits are shorter
        db.execute("COMMIT");
    });
    ASSERT_TRUE(connectStore());
    Owned<IRemoteConnection> held = connectTo("Held", createAndWrite);
    Owned<IRemoteConnection> count = connectTo("Count", createAndWrite);
    count->queryTree()->writeInt("@n", 3);
    busy.tell();
    ASSERT_EQ(busy.hear(), '.');
    // Both the unlock and the commit now meet a store that cannot be written, for longer than one
    // wait of the store lasts. Neither may give up: the commit has to arrive with its 3, and the
    // lock has to be free within the five seconds allowed below.
    held.clear();
    count->commit();
    EXPECT_EQ(readCount(), 3);
    EXPECT_TRUE(connectTo("Held", createAndWrite, 5000));
}

/// A power failure can undo that they were deleted.
TEST_F(StoreProcesses, FilesOfForgottenSessionsAreRemoved)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    ASSERT_TRUE(connectStore());
    // The first connection was there to create the store's directory. It is closed so that the
    // next one starts afresh and comes upon a session file to which no session belongs.
    closedownClientProcess();
    const std::string file = directory + "/store/session.7";
    std::ofstream(file).close();
    ASSERT_TRUE(connectStore());
    EXPECT_FALSE(std::filesystem::exists(file));
    // The clearing must not take the session that has just connected for a forgotten one.
    EXPECT_TRUE(Owned<IPropertyTree>(querySessionManager().getSession(querySessionManager().queryOwnSession())));
}

TEST_F(StoreProcesses, WaiterIsServedWhenTheHolderIsKilled)
{
    OtherProcess holder([](OtherProcess &parent) {
        Owned<IRemoteConnection> held = connectTo("Held", createAndWrite);
        parent.tell();
        parent.hear();
    });
    OtherProcess waiter([](OtherProcess &parent) {
        // Waits for the parent's word, which comes after the holder has reported its lock.
        // Otherwise the waiter might get the lock first.
        parent.hear();
        parent.tell();
        Owned<IRemoteConnection> held = connectTo("Held", createAndWrite, 20000);
        parent.tell('!');
    });
    ASSERT_EQ(holder.hear(), '.');
    waiter.tell();
    ASSERT_EQ(waiter.hear(), '.');
    // The waiter reports just before it connects, so this gives it time to be really waiting. If
    // it is slower than that, it finds the lock free and the test still passes.
    sleepMs(30);
    holder.kill();
    ElapsedTimer timer;
    EXPECT_EQ(waiter.hear(), '!');
    // Far below the 20 seconds the waiter would accept, so it must have been served because the
    // holder's end was noticed. Had its wait run out, the child would have ended with an error and
    // hear() would have given 0.
    EXPECT_LT(timer.elapsedMs(), 5000u);
    EXPECT_EQ(waiter.join(), 0);
}

TEST_F(StoreProcesses, WhoLooksAroundKeepsHisPlace)
{
    ASSERT_TRUE(connectStore());
    Owned<IRemoteConnection> held = connectTo("Held", createAndWrite);
    std::atomic<unsigned> looks{0};
    // Needs no mutex: each thread appends while it holds the write lock on Held, so the two do not
    // append at the same time, and it is read after both have been joined.
    std::string order;
    std::thread first([&] {
        Owned<IRemoteConnection> got(querySDS().connectPatiently("Held", StoreModeWrite, 20, [&] { ++looks; }));
        order += "first ";
    });
    // When the callback has run once, the first thread has already looked in vain and has its
    // place, so the second is sure to come after it.
    while (!looks)
        sleepMs(1);
    std::thread second([&] {
        Owned<IRemoteConnection> got = connectTo("Held", StoreModeWrite, WAIT_FOREVER);
        order += "second ";
    });
    // Five more looks give the second thread time to queue up, and the first one five chances to
    // lose its place to it.
    for (unsigned seen = looks; looks < seen + 5;)
        sleepMs(1);
    // An exception from the callback ends the wait and reaches the caller, which is how a patient
    // wait is given up.
    EXPECT_EQ(errorOf([] { querySDS().connectPatiently("Held", StoreModeWrite, 20, [] { throwError(7, "enough"); }); }),
              "7: enough");
    held.clear();
    first.join();
    second.join();
    EXPECT_EQ(order, "first second ");
}

TEST_F(StoreProcesses, PublishOneAfterAnother)
{
    // A deque constructs its elements in place and does not move them when it grows. A vector
    // would copy them, and the destructor of each old copy would kill its child and close its
    // pipes.
    std::deque<OtherProcess> others;
    const auto output = [this](int i) { return directory + "/output" + std::to_string(i); };
    for (int i = 0; i < 3; ++i)
        others.emplace_back([&, i](OtherProcess &parent) {
            parent.hear();
            freopen(output(i).c_str(), "w", stderr);
            // Unbuffered, so that the message is in the file while the process still waits for its
            // turn; waitsFor reads it there.
            setbuf(stderr, nullptr);
            // The constructor returns when the turn has come, and the turn is held until the body
            // ends, which is after the parent's second word.
            const PublishingTurn turn;
            parent.tell();
            parent.hear();
        });
    OtherProcess helper([](OtherProcess &parent) {
        for (; parent.hear(); parent.tell()) {
            // The first time, this gives the session that has the turn, and the variable set from
            // it lets the helper publish on that session's behalf. The second time there is none
            // and it gives 0, so the variable still names the session that was killed, and
            // PublishingTurn has to refuse with "has ended".
            const SessionId present = getStoreBackend()->findFirst("Publishing");
            if (present) // otherwise the first one has ended
                setenv("QUIRN_PUBLISHES_FOR", std::to_string(present).c_str(), true);
            const std::string error = errorOf([] { PublishingTurn(); });
            EXPECT_EQ(error.find("has ended") != error.npos, !present) << error;
            // True when the outcome is the wrong one: an error although somebody is present, or
            // none although nobody is. The child then ends without a word, and the parent's hear()
            // gives 0 instead of '.'.
            if (error.empty() == !present)
                return;
        }
    });
    const auto waitsFor = [&](int waiting, int holder) {
        const std::string sign = "(process " + std::to_string(others[size_t(holder)].queryId()) + " on ";
        return soon([&] {
            std::ifstream said(output(waiting));
            return std::string(std::istreambuf_iterator<char>(said), {}).find(sign) != std::string::npos;
        });
    };
    others[0].tell();
    ASSERT_EQ(others[0].hear(), '.');
    others[1].tell();
    EXPECT_TRUE(waitsFor(1, 0));
    others[2].tell();
    // The third process names the one that has the turn, not the one just ahead of it in the
    // queue.
    EXPECT_TRUE(waitsFor(2, 0));
    helper.tell();
    EXPECT_EQ(helper.hear(), '.') << "publishes for the first one";
    // Stopped before the first one is killed, so the second is next in line but cannot act on it.
    // The third must then report that it waits for the second, which shows that it does not jump
    // the queue.
    kill(others[1].queryId(), SIGSTOP);
    others[0].kill();
    EXPECT_TRUE(waitsFor(2, 1)) << "it is next, and has to be ended or to continue";
    kill(others[1].queryId(), SIGCONT);
    EXPECT_EQ(others[1].hear(), '.');
    others[1].tell();
    EXPECT_EQ(others[2].hear(), '.');
    others[2].tell();
    EXPECT_EQ(others[2].join(), 0);
    helper.tell();
    EXPECT_EQ(helper.hear(), '.') << "knows that the first one has ended";
}

/// Three processes do `work` to its end, while a fourth, which does it again and again, is killed.
template <class Work> static void letCompete(const Work &work)
{
    // An exception in a child makes its exit code 1, so a join() of 0 means that all rounds of
    // that process went through.
    OtherProcess a(work), b(work), c(work);
    OtherProcess victim([&](OtherProcess &parent) {
        for (;;)
            work(parent);
    });
    // Meant to let the victim die in the middle of a round. The callers check the total only for a
    // lower bound, so they do not depend on how far it came.
    sleepMs(100);
    victim.kill();
    EXPECT_EQ(a.join(), 0);
    EXPECT_EQ(b.join(), 0);
    EXPECT_EQ(c.join(), 0);
}

TEST_F(StoreProcesses, NothingIsLostWhileProcessesCompeteAndDie)
{
    constexpr int rounds = 60;
    auto count = [](OtherProcess &) {
        for (int i = 0; i < rounds; ++i) {
            // The lock entry is ephemeral, so it is created and deleted over and over while the
            // others wait for it. A process killed in between must leave it neither locked nor
            // half removed.
            Owned<IRemoteConnection> lock = connectTo("CountLock", createAndWrite | StoreModeEphemeral, WAIT_FOREVER);
            Owned<IRemoteConnection> value = connectTo("Count", createAndWrite, WAIT_FOREVER);
            value->queryTree()->writeInt("@n", value->queryTree()->readInt("@n") + 1);
            value->commit();
        }
    };
    letCompete(count);
    ASSERT_TRUE(connectStore());
    // Three processes with 60 rounds each make 180. The victim adds the rounds it committed before
    // it was killed, so the total may be higher but not lower.
    EXPECT_GE(readCount(), 3 * rounds);
    EXPECT_TRUE(connectTo("CountLock", createAndWrite));
}

TEST_F(StoreProcesses, UpdatesLoseNothingOfEachOther)
{
    constexpr int rounds = 60;
    // Both counts move together, and each round leaves an entry of its own.
    auto count = [](OtherProcess &) {
        for (int i = 0; i < rounds; ++i)
            updateStore({"Count", "Other"}, [](StoreTrees &trees, StoreWrites &more) {
                const int next = trees[0]->readInt("@n") + 1;
                trees[0]->writeInt("@n", next);
                trees[1]->writeInt("@n", -next);
                more.add("Round/r" + std::to_string(next), *trees[0], 0);
            });
    };
    letCompete(count);
    ASSERT_TRUE(connectStore());
    EXPECT_GE(readCount(), 3 * rounds);
    // A round of which just a part was stored would show here or in the number of entries. With a
    // count of 200, Other must be -200 and Round must hold r1 to r200.
    EXPECT_EQ(connectTo("Other", StoreModeNone)->queryTree()->readInt("@n"), -readCount());
    StringArray left;
    getStoreBackend()->list("Round", left);
    EXPECT_EQ(int(left.length()), readCount());

    // Leaves Count as it was and clears the tree of an entry that does not exist. Neither is a
    // change, so both results are 0 and the store's last change stays the same.
    const auto unchanged = [](StoreTrees &trees, StoreWrites &) { trees[1].clear(); };
    const StoreMoment before = getStoreBackend()->lastChange();
    EXPECT_EQ(updateStore({"Count", "none"}, unchanged), (std::vector<uint64_t>{0, 0}));
    EXPECT_EQ(getStoreBackend()->lastChange().seq, before.seq);
}

TEST_F(StoreProcesses, ChangesReachOtherProcessesAtOnce)
{
    constexpr int rounds = 5;
    class Listener : public CInterfaceOf<ISDSSubscription>
    {
    public:
        void notify(SubscriptionId, const char *, int, unsigned, const void *) override { came.signal(); }
        Semaphore came;
    };
    OtherProcess listener([](OtherProcess &parent) {
        Owned<Listener> listener(new Listener);
        querySDS().subscribe("QuerySets", listener.get(), true, false);
        parent.tell();
        for (int known = 0; known < rounds;) {
            if (!listener->came.wait(10000))
                return;
            // One round may signal more than once, because an entry can be created and written in
            // separate changes. Comparing with the last known count answers each value with a
            // single '!'.
            if (int count = readCount(); count > known)
                known = count, parent.tell('!');
        }
    });
    ASSERT_EQ(listener.hear(), '.');
    ASSERT_TRUE(connectStore());
    Owned<IRemoteConnection> count = connectTo("Count", createAndWrite);
    unsigned shortest = NotFound;
    for (int round = 1; round <= rounds; ++round) {
        // Count is committed before the QuerySets entry is made, so the listener finds the new
        // number when it is woken. Count itself lies outside the subscribed path.
        count->queryTree()->writeInt("@n", round);
        count->commit();
        ElapsedTimer timer;
        connectTo(("QuerySets/QuerySet[@id='" + std::to_string(round) + "']").c_str(), createAndWrite);
        ASSERT_EQ(listener.hear(), '!');
        if (round > 1) // its own look has just been, and the next is a second away
            shortest = std::min(shortest, unsigned(timer.elapsedMs()));
    }
    // The best of rounds 2 to 5 counts, so one slow round on a busy machine does no harm. A
    // listener that relied on its look once a second would need nearly the whole second each time.
    EXPECT_LT(shortest, 900u) << "found by its own look only";
    EXPECT_EQ(listener.join(), 0);
}

TEST_F(StoreProcesses, IdsAreGivenOnce)
{
    // There is no client before the first connection, and asking for it gives null.
    EXPECT_EQ(getStoreClient().get(), nullptr);
    ASSERT_TRUE(connectStore());
    // takeIds gives the first number of a block that belongs to the caller. If first is 1, the
    // block of 5 ends at 5, the block of 5000 starts at 6 or later, and the next number is at
    // least 5006. That must also hold for a new session, as the last check shows.
    uint64_t first = getStoreClient()->takeIds(5);
    uint64_t many = getStoreClient()->takeIds(5000);
    EXPECT_GE(many, first + 5);
    EXPECT_GE(getStoreClient()->takeIds(1), many + 5000);
    closedownClientProcess();
    ASSERT_TRUE(connectStore());
    EXPECT_GE(getStoreClient()->takeIds(1), first + 5005);
}

// ---- Connecting ----------------------------------------------------------------------------------------------------

TEST_F(StoreProcesses, EmbeddedStoreServesThisMachineAlone)
{
    if (queryPostgres())
        GTEST_SKIP() << "of the embedded store";
    Owned<IGroup> far(createIGroup("127.0.0.1,192.0.2.1", 7070));
    // One server that is not this machine is enough to refuse the whole group, and a missing group
    // is refused as well. Both give false, and no client is left behind, as the next error shows.
    EXPECT_FALSE(initClientProcess(far.get(), StoreRoleTool, 100, false));
    EXPECT_FALSE(initClientProcess(nullptr, StoreRoleTool, 100, false));
    EXPECT_EQ(errorOf([] { queryCoven(); }), "4121: Cluster store: not connected");
    ASSERT_TRUE(connectStore());
    StringBuffer text;
    EXPECT_STREQ(queryCoven().getText(text).text(), "127.0.0.1:7070");
    EXPECT_GT(queryPilkServerVersion().compare("3.12"), 0);
    // Versions are compared part by part as numbers, so 12 is above 9 although "3.12" sorts before
    // "3.9" as text. A part that is missing counts as 0.
    EXPECT_GT(CPilkVersion("3.12").compare("3.9"), 0);
    EXPECT_EQ(CPilkVersion("3.12").compare("3.12.0"), 0);

    // A store that was removed has forgotten everybody.
    SessionId own = querySessionManager().queryOwnSession();
    EXPECT_TRUE(Owned<IPropertyTree>(querySessionManager().getSession(own)));
    std::filesystem::remove_all(directory + "/store");
    EXPECT_FALSE(Owned<IPropertyTree>(querySessionManager().getSession(own)));
}

TEST_F(StoreProcesses, UnknownBackEndsAreRefusedPlainly)
{
    // Changed in the configuration that is already loaded, as the choice of the back end is made
    // when connecting. The refusal is a message on stderr and a false result, not an exception.
    config->writeText("expert/@storeBackend", "paper");
    testing::internal::CaptureStderr();
    EXPECT_FALSE(connectStore());
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr("unknown storeBackend \"paper\": use \"embedded\" or \"postgres\""));
}
