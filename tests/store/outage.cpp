// The store in a database whose server goes away.
#include "platform/io/socket.h"
#include "platform/store/backend.h"
#include "platform/store/catalogue.h"
#include "support.h"
#include <thread>

namespace {

// Skipping in SetUp keeps the test bodies from running, so they may use queryPostgres without
// checking it for null.
class StoreOutage : public StoreTest
{
protected:
    void SetUp() override
    {
        if (!queryPostgres())
            GTEST_SKIP() << "of the store in a database";
        ASSERT_TRUE(connectStore());
    }
};

bool endsSlowly = false;
// Handlers run in reverse order of registration. This one is registered during static
// initialisation, so it runs after those added later and keeps the process alive while its threads
// go on. The flag is read at exit, so a test can still set it.
[[maybe_unused]] const int asLast = atexit([] { sleepMs(endsSlowly ? 300 : 0); });

// Searching backwards from position 0 can only match at the start, so this tests for a prefix.
bool isStoreError(const std::string &text) { return text.rfind("4121: Cluster store: ", 0) == 0; }

} // namespace

TEST_F(StoreOutage, SessionAndLocksEndWithTheServerAndTheTreeStays)
{
    // Kept open through the outage, because its write lock is what the test follows.
    Owned<IRemoteConnection> held = connectTo("Held", StoreModeWrite | StoreModeCreate);
    held->queryTree()->writeInt("@n", 1);
    held->commit();
    SessionId old = querySessionManager().queryOwnSession();

    queryPostgres()->stop();
    EXPECT_TRUE(isStoreError(errorOf([] { connectTo("Held", StoreModeNone); })));
    // The process knows that its own session ended with the connection, so it gets null and no
    // error even while the server is down.
    EXPECT_FALSE(Owned<IPropertyTree>(querySessionManager().getSession(old)));
    queryPostgres()->start();

    // Others may have the lock by now.
    held->queryTree()->writeInt("@n", 2);
    // The lock was lost with the server, so the changed tree must not be saved over what others
    // may have written. The 1 read at the end shows that the 2 was not stored.
    EXPECT_TRUE(isStoreError(errorOf([&] { held->commit(); })));
    EXPECT_FALSE(Owned<IPropertyTree>(querySessionManager().getSession(old))) << "so the engine connects anew";
    const SessionId other = old + 1;
    // About a session other than its own the process cannot tell, so the question fails instead of
    // reporting that session as ended.
    EXPECT_TRUE(isStoreError(errorOf([&] { Owned<IPropertyTree>(querySessionManager().getSession(other)); })))
        << "its process may still have it";

    closedownClientProcess();
    ASSERT_TRUE(connectStore());
    EXPECT_NE(querySessionManager().queryOwnSession(), old);
    // Succeeds although held still exists, as the lock belonged to the old session.
    Owned<IRemoteConnection> again = connectTo("Held", StoreModeWrite);
    ASSERT_TRUE(again) << "free";
    EXPECT_EQ(again->queryTree()->readInt("@n"), 1);
}

TEST_F(StoreOutage, ReadersNoticeNothingOfARestart)
{
    // Creates the entry and releases its lock at once, so that the readers do not wait for it.
    Owned<IRemoteConnection>(connectTo("Held", StoreModeWrite | StoreModeCreate)).clear();
    Owned<IFileDescriptor> parts(createFileDescriptor());
    parts->setPartCount(1);
    Owned<IDistributedFile>(queryDistributedFileDirectory().createFile(parts.get()))->publishAs("some::file");
    std::vector<std::thread> readers; // each leaves a connection for later
    for (int i = 0; i < 8; ++i)
        readers.emplace_back([] {
            for (int turn = 0; turn < 50; ++turn)
                connectTo("Held", StoreModeNone);
        });
    for (std::thread &reader : readers)
        reader.join();
    // The connections that the readers left are now dead, but the process has not been told.
    queryPostgres()->stop();
    queryPostgres()->start();
    CDfsLogicalFileName name;
    name.set("some::file");
    // Repeated because several dead connections may be waiting to be used again, and none of them
    // may show as an error.
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(connectTo("Held", StoreModeNone));
        EXPECT_TRUE(
            Owned<IDistributedFile>(queryDistributedFileDirectory().lookup(name, AccessMode::readRandom, false)));
    }
}

TEST_F(StoreOutage, SubscribersHearOfChangesAfterIt)
{
    class Listener : public CInterfaceOf<ISDSSubscription>
    {
    public:
        void notify(SubscriptionId, const char *, int, unsigned, const void *) override { came = true; }
        // Atomic because the notification may come from another thread than the one that polls it.
        std::atomic<bool> came{false};
    };
    Owned<Listener> listener(new Listener);
    querySDS().subscribe("Watched", listener.get(), true, false);
    queryPostgres()->stop();
    // Longer than the interval of one second, so at least one look falls into the outage.
    sleepMs(1500); // subscribers' changes are looked for each second
    queryPostgres()->start();
    for (unsigned i = 0; i < 3000 && !listener->came; ++i)
        sleepMs(10);
    // Nothing was written to Watched, so this call stems from the outage alone.
    EXPECT_TRUE(listener->came) << "something may have changed meanwhile";
}

TEST_F(StoreOutage, AWriteThatTheServerBreaksOffIsUndone)
{
    PostgresDb other(queryPostgres()->settings().c_str());
    // The lock lasts until the transaction ends, so nextIds below has to wait for it.
    other.execute("BEGIN; SELECT pg_advisory_xact_lock(1363762542, 0)"); // writes, for long
    std::thread breaker([] {
        PostgresDb watcher(queryPostgres()->settings().c_str());
        const char *breakOff =
            "SELECT pg_cancel_backend(pid)::INTEGER FROM pg_stat_activity WHERE wait_event='advisory'";
        // The statement may not be waiting yet when first looked for. A row is returned once a
        // waiting one was found and cancelled.
        while (!SqlQuery(watcher, breakOff).next())
            sleepMs(10);
    });
    EXPECT_TRUE(isStoreError(errorOf([] { getStoreBackend()->nextIds(1); })));
    breaker.join();
    other.execute("COMMIT");
    // A new write gets through after the commit, so the cancelled one has left neither a lock nor
    // an open transaction behind.
    EXPECT_TRUE(connectTo("Held", StoreModeWrite | StoreModeCreate));
}

TEST_F(StoreOutage, WhatIsInTheWayOfABackupThatIsRestoredIsRepeated)
{
    const Owned<IStoreBackend> store = getStoreBackend();
    const auto write = [&] {
        MemoryBuffer tree;
        const StoreWrite one{"Held", -1, &tree};
        store->write(&one, 1);
    };
    const auto read = [&] {
        std::vector<StoreEntry> entries;
        std::set<SessionId> living;
        // Asking for the living sessions too makes the read need more than the entries, as the
        // deadlock below requires.
        store->readAll({"Held"}, entries, &living);
        EXPECT_EQ(entries.size(), 1u);
    };
    for (const std::function<void()> &use : {std::function<void()>(write), std::function<void()>(read)}) {
        PostgresDb restoring(queryPostgres()->settings().c_str()), watcher(queryPostgres()->settings().c_str());
        restoring.execute("SET deadlock_timeout='60s'"); // the server breaks off who notices the deadlock first
        // Takes these tables in the opposite order to the user: it holds change and session and
        // asks for entry last.
        restoring.execute("BEGIN; LOCK TABLE quirn.change, quirn.session");
        std::string failure;
        std::thread user([&] { failure = errorOf(use); }); // holds the entries, and waits for the rest
        // Waits until the user is blocked. Only then does the next lock close the circle.
        while (!SqlQuery(watcher, "SELECT 1 FROM pg_locks WHERE NOT granted").next())
            sleepMs(1);
        // The user holds entry and waits for a table locked here, while this waits for entry. The
        // server breaks off the user, which frees entry and lets this commit.
        restoring.execute("LOCK TABLE quirn.entry; COMMIT");
        user.join();
        // The user was broken off once, yet no error comes out, because the store repeated the
        // work. It is read after the join, when the thread no longer writes it.
        EXPECT_EQ(failure, "");
    }
}

/// A database that answers while the process ends finds attempts that nobody waits for.
TEST(StoreConnection, MayBeOpenedUntilTheProcessHasEnded)
{
    // The child process starts the test program afresh instead of going on from a fork, which
    // matters as threads are used.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto askAndEnd = [] {
        endsSlowly = true;
        // Without patience the askers give up at once, though their attempts to connect are still
        // under way.
        storePatienceMs = 0;
        const Owned<IListenSocket> listening(createListenSocket(0, 50));
        const std::string settings = "host=127.0.0.1 user=quirn port=" + std::to_string(listening->queryPort());
        std::vector<std::thread> askers;
        std::vector<Owned<ISocket>> asked;
        for (int i = 0; i < 50; ++i) {
            askers.emplace_back([&] { EXPECT_TRUE(isStoreError(errorOf([&] { PostgresDb{settings.c_str()}; }))); });
            // Accepts each connection but does not answer yet, so that all fifty attempts are
            // pending when the askers have ended.
            asked.emplace_back(listening->accept());
        }
        for (std::thread &asker : askers)
            asker.join();
        for (const Owned<ISocket> &client : asked)
            client->write(1, "S"); // the clients go on with TLS
        // Runs the exit handlers, including the one that sleeps 300 ms, so the answered attempts
        // go on while the process is being torn down. A crash there would change the exit code
        // expected below.
        exit(0);
    };
    EXPECT_EXIT(askAndEnd(), testing::ExitedWithCode(0), "");
}
