// A store that is restored from a backup while processes use it.
#include "platform/store/catalogue.h"
#include "platform/store/sqlitedb.h"
#include "support.h"
#include "tests/kit/soon.h"
#include <set>

namespace {

// Imitates a backup inside the store's own database. save copies each table to a saved_ twin and
// may run once per store, since CREATE TABLE fails if the twin exists. restore may run repeatedly
// and does all tables in one transaction, so other connections see the state before or after it,
// not a mixture.
class RestoredStore : public StoreTest
{
protected:
    void save() const
    {
        for (const std::string table : tables)
            execute("CREATE TABLE saved_" + table + " AS SELECT * FROM " + table);
    }
    void restore() const
    {
        // PostgreSQL refuses explicit values for a column that is GENERATED ALWAYS AS IDENTITY
        // unless the INSERT says this; SQLite does not know the clause.
        const std::string how = queryPostgres() ? " OVERRIDING SYSTEM VALUE " : " ";
        std::string all = "BEGIN;";
        for (const std::string table : tables)
            all += "DELETE FROM " + table + "; INSERT INTO " + table + how + "SELECT * FROM saved_" + table + ";";
        execute(all + "COMMIT");
    }
    static bool hasEnded(SessionId session) { return !Owned<IPropertyTree>(querySessionManager().getSession(session)); }

private:
    void execute(const std::string &sql) const
    {
        // The setting lasts as long as the connection, and each call opens a new one, so it has to
        // be sent along with the statements.
        if (PrivatePostgres *server = queryPostgres())
            PostgresDb(server->settings().c_str()).execute(("SET search_path TO quirn;" + sql).c_str());
        else
            SqliteDb((directory + "/store/store.db").c_str()).execute(sql.c_str());
    }

    static constexpr const char *tables[] = {"entry", "session", "lock", "waiter", "change", "counter"};
};

struct ChangeWatcher final : CInterfaceOf<ISDSSubscription>
{
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override { isTold = true; }
    // Atomic because the test polls it while a notification may arrive on another thread.
    std::atomic<bool> isTold{false};
};

void touchStore(const char *path)
{
    connectTo(path, StoreModeWrite | StoreModeCreate, 5000)->close(true); // its creation and its deletion
}

} // namespace

TEST_F(RestoredStore, EndsAllSessionsAndGivesNoNumberAgain)
{
    ASSERT_TRUE(connectStore());
    touchStore("Before");
    save();
    std::set<SessionId> sessions;
    uint64_t lastId = 0;
    // In the first round the session is older than the copy, so restoring brings its row back; in
    // the second it is younger and its row vanishes. Both must count as ended.
    for (bool isInBackup : {true, false}) {
        sessions.insert(querySessionManager().queryOwnSession());
        lastId = getGlobalUniqueIds(1, nullptr);
        const Owned<ChangeWatcher> listener(new ChangeWatcher);
        querySDS().subscribe("After", listener.get(), true, false);
        touchStore("After");
        ASSERT_TRUE(soon([&] { return listener->isTold.load(); })); // what it has not seen, it cannot miss
        EXPECT_FALSE(hasEnded(querySessionManager().queryOwnSession()));
        restore();
        EXPECT_TRUE(soon([] { return hasEnded(querySessionManager().queryOwnSession()); })) << isInBackup;
        closedownClientProcess();
        ASSERT_TRUE(connectStore());
        // The restored counter is back at its old value, yet neither a session number nor an id
        // may be given a second time.
        EXPECT_EQ(sessions.count(querySessionManager().queryOwnSession()), 0u);
        EXPECT_GT(getGlobalUniqueIds(1, nullptr), lastId);
    }
}
