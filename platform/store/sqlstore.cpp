/*
 * Keeps entries, locks, queues of waiters, sessions and a numbered log of changes in SQL tables;
 * the concrete store supplies connections, begin, commit and the test for living sessions. Writers
 * go through a Transaction, which holds the write lock of this process and rolls back unless it
 * was committed. Readers borrow an idle connection in read(), which may run its work twice.
 * Created, changed and deleted entries are noted in the change table within the same transaction,
 * and changesSince() follows these notes. Who is blocked by a dead session drops it before taking
 * the lock.
 */
#include "platform/store/sqlstore.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/hash.h"
#include "platform/store/storepath.h"
#include <algorithm>
#include <ctime>
#include <span>

namespace {

// A reader that stays away for longer may find that the last change it saw is gone. Then
// changesSince() returns false.
constexpr int64_t changesKeptFor = 600; // seconds
constexpr unsigned trimEvery = 64;      // changes

constexpr unsigned lockBits = StoreModeRead | StoreModeWrite;
// Readers share, a writer excludes both. Read with read gives false, read with write gives true. A
// mode with neither bit, such as a purely ephemeral one, excludes nobody.
bool excludes(unsigned left, unsigned right)
{
    return (left & lockBits) && (right & lockBits) && ((left | right) & StoreModeWrite);
}

} // namespace

// The write lock is held for the life of the object, because only one thread at a time may use the
// connection. If begin throws, the destructor does not run, so the rollback has to happen here.
SqlStore::Transaction::Transaction(SqlStore &_store, bool durable) : store(_store), lock(_store.writeLock)
{
    try {
        store.begin(db(), durable);
    } catch (...) { // the transaction may have begun, even if it did not get its turn
        rollBack();
        throw;
    }
}

SqlStore::Transaction::~Transaction()
{
    if (open)
        rollBack();
}

// Also called by the destructor, perhaps while another exception is on its way, so nothing may
// leave it.
void SqlStore::Transaction::rollBack() noexcept
{
    try {
        db().execute("ROLLBACK");
    } catch (...) { // some failures have rolled back already
        dropCaught();
    }
}

void SqlStore::Transaction::commit()
{
    store.commit(db());
    // Reached only if the commit did not throw. After a failed commit the destructor still rolls
    // back.
    open = false;
}

SqlStore::Reader::Reader(SqlStore &_store) : store(_store)
{
    StoreReadScope::check();
    {
        // The lock covers only the removal from the list. Connecting can take long and happens
        // after the block, so it does not hold up other readers.
        LockScope block(store.readersLock);
        if (store.readers) {
            db = std::move(store.readers);
            store.readers = std::move(db->next);
        }
    }
    if (!db)
        db = store.connect();
}

SqlStore::Reader::~Reader()
{
    if (!db->isLost()) {
        store.addReader(std::move(db));
        return;
    }
    store.takeLost(std::move(db));
    // Declared before the lock and therefore destroyed after it: the connections are closed when
    // other threads can use the list again.
    std::unique_ptr<SqlDb> dead; // idle connections to the same server are lost, too
    LockScope block(store.readersLock);
    dead.swap(store.readers);
}

/// Reads can be repeated once, if the connection was lost or the store is busy.
template <class Work> auto SqlStore::read(Work work)
{
    // The reader belongs to one pass of the loop. A lost connection is thus discarded, together
    // with the idle ones, before the second pass gets a new one. A failure to connect is outside
    // the try and is not repeated.
    for (bool isRepeated = false;; isRepeated = true) {
        Reader reader(*this);
        try {
            return work(*reader);
        } catch (IPilkClient_Exception *e) {
            if (isRepeated || !((*reader).isLost() || dynamic_cast<IStoreBusy *>(e)))
                throw;
            e->Release();
        }
    }
}

// ---- Numbers of changes ---------------------------------------------------------------------------------------------

// The numbers of changes are also the versions of entries. No number is used twice.
#define NEXT_CHANGE "coalesce((SELECT max(seq) FROM change), 0) + 1"
#define NOTE_CHANGE "INSERT INTO change(seq, path, kind, time) SELECT " NEXT_CHANGE ", $1, $2, $3"
#define NEWEST_CHANGE "(SELECT max(seq) FROM change)"
#define NEWEST "SELECT seq, time FROM change ORDER BY seq DESC LIMIT 1"

static StoreMoment momentOf(SqlQuery &newest)
{
    return newest.next() ? StoreMoment{uint64_t(newest.number(0)), newest.number(1)} : StoreMoment();
}

/// `key` is the parameter $1 of the statement.
template <class Key> void SqlStore::noteChange(SqlDb &db, const char *statement, const Key &key, StoreChange kind)
{
    // The statements take the kind as $2 and the time as $3, in whole seconds. Many of them insert
    // under a condition, so a call may note nothing.
    int64_t now = time(nullptr);
    SqlQuery(db, statement).bind(key).bind(int64_t(kind)).bind(now).run();
    // The newest change is kept, because readers use it to find out whether they have missed some.
    if (++changesSinceTrim >= trimEvery) {
        changesSinceTrim = 0;
        // Looks at the 256 oldest changes and deletes those older than changesKeptFor. That is
        // more than the calls between two trims usually add, so a backlog shrinks. NEXT_CHANGE
        // also counts on from the newest row: if that went, the numbers would start at 1 again and
        // versions would repeat.
        SqlQuery(db, "DELETE FROM change WHERE seq IN (SELECT seq FROM change ORDER BY seq LIMIT 256) AND time<$1 AND "
                     "seq<" NEWEST_CHANGE)
            .bind(now - changesKeptFor)
            .run();
    }
}

// ---- Sessions ------------------------------------------------------------------------------------------------------

/// A store that is restored from a backup would count on from there, and give the numbers of sessions again that it has
/// forgotten. Their processes may still run, or take a new session for the same one. So the numbers are random. They
/// have 31 bits, because they also name locks of the database.
static SessionId createSessionId()
{
    uint32_t random;
    secureRandom(sizeof(random), &random);
    // Gives 1 to 2147483647. For example, 2147483647 becomes 1 and 4294967295 becomes 2. The
    // result is never 0, which stands for no session in ownSession and in Standing::dead.
    return 1 + random % INT32_MAX;
}

SessionId SqlStore::openSession(const char *info, StoreMoment &now)
{
    const SessionId session = createSessionId();
    std::vector<SessionId> dead;
    {
        Transaction transaction(*this, false);
        SqlDb &db = transaction.db();
        SqlQuery(db, "INSERT INTO session(id, info) VALUES($1, $2)").bind(session).bind(info).run();
        markAlive(db, session); // done before the commit, so that no other process sees a session that looks dead
        SqlQuery sessions(db, queryListing()), newest(db, NEWEST);
        sessions.ask();
        newest.ask();
        transaction.commit();
        // Set only after the commit has succeeded. The loop below needs it to pass over the new
        // session, which is already in the listing.
        ownSession = session;
        now = momentOf(newest);
        while (sessions.next())
            if (sessions.number(0) != ownSession && !lives(db, sessions))
                dead.push_back(sessions.number(0));
    }
    // The dead sessions were only collected while the listing was being read. Each is dropped in
    // its own transaction, so what was removed for one stays removed if the next one fails.
    for (SessionId session : dead) {
        Transaction transaction(*this, false);
        dropSession(transaction.db(), session);
        transaction.commit();
    }
    return session;
}

void SqlStore::closeSession(SessionId session)
{
    Transaction transaction(*this, false);
    dropSession(transaction.db(), session);
    // The session may also be another one. The sign of life is given up only if it is that of this
    // process.
    if (ownSession == session) {
        ownSession = 0;
        markEnded(transaction.db(), session);
    }
    transaction.commit();
}

bool SqlStore::getSession(SessionId session, StringBuffer &info)
{
    // Without the store, the state of another session is unknown, and to answer false would
    // declare it ended. For the own session, false is the answer then.
    if (!isThere() && session != ownSession)
        throwStoreError("the connection was lost, so nobody can tell which sessions have ended");
    return isThere() && read([&](SqlDb &db) {
               SqlQuery query(db, "SELECT info FROM session WHERE id=$1");
               // The row alone proves nothing: a process that was killed leaves it behind until
               // somebody drops the session.
               if (!query.bind(session).next() || !isAlive(db, session))
                   return false;
               info.append(query.text(0).c_str());
               return true;
           });
}

// Selects the ephemeral entries on which the session $1 has a lock and no other session has one.
// An entry that is shared with another session stays until that one lets go, too.
#define KEPT_BY_ONE_SESSION                                                                                            \
    "ephemeral=1 AND path IN (SELECT path FROM lock WHERE session=$1) AND "                                            \
    "NOT EXISTS (SELECT 1 FROM lock WHERE lock.path=entry.path AND session<>$1)"

// Needs an open transaction. The order matters: the first two statements find the entries through
// the lock table, so the locks are deleted after them, and the changes are noted while the entries
// still exist.
void SqlStore::dropSession(SqlDb &db, SessionId session)
{
    // One statement notes several changes, so each row needs its own number. If the newest change
    // is 40 and two entries go, NEXT_CHANGE is 41 and the rows get 41 - 1 + 1 = 41 and 41 - 1 + 2
    // = 42.
    noteChange(db,
               "WITH gone AS (SELECT path FROM entry WHERE " KEPT_BY_ONE_SESSION ") "
               "INSERT INTO change(seq, path, kind, time) "
               "SELECT " NEXT_CHANGE " - 1 + row_number() OVER (ORDER BY path), path, $2, $3 FROM gone",
               session, StoreDeleted);
    SqlQuery(db, "DELETE FROM entry WHERE " KEPT_BY_ONE_SESSION).bind(session).run();
    SqlQuery(db, "DELETE FROM lock WHERE session=$1").bind(session).run();
    SqlQuery(db, "DELETE FROM waiter WHERE session=$1").bind(session).run();
    // deleteEntry() looks neither at locks nor at the ephemeral flag, so this entry goes with the
    // session in any case.
    deleteEntry(db, collectionEntry("Servers/Server", std::to_string(session).c_str()));
    SqlQuery(db, "DELETE FROM session WHERE id=$1").bind(session).run();
    forget(session);
}

// ---- Entries -------------------------------------------------------------------------------------------------------

void SqlStore::deleteEntry(SqlDb &db, std::string_view path)
{
    // Noted before the deletion, because the condition looks for the entry. A path without an
    // entry leaves no change, and the deletion does nothing.
    noteChange(db,
               NOTE_CHANGE " WHERE EXISTS "
                           "(SELECT 1 FROM entry WHERE path=$1)",
               path, StoreDeleted);
    SqlQuery(db, "DELETE FROM entry WHERE path=$1").bind(path).run();
}

bool SqlStore::read(const char *entry, MemoryBuffer &tree, uint64_t &version)
{
    // If there is no such entry, tree and version are left as they were. Otherwise the bytes are
    // added to what tree already has.
    return read([&](SqlDb &db) {
        SqlQuery query(db, "SELECT version, tree FROM entry WHERE path=$1");
        if (!query.bind(entry).next())
            return false;
        version = uint64_t(query.number(0));
        std::string_view bytes = query.bytes(1);
        tree.append(bytes.size(), bytes.data());
        return true;
    });
}

void SqlStore::readEach(std::vector<StoreEntry> &entries)
{
    read([&](SqlDb &db) {
        // 150 entries are fetched in groups of 64, 64 and 22. A query in use keeps its statement
        // to itself, so the group size also limits how many copies of this statement a connection
        // has to prepare.
        constexpr size_t atOnce = 64;
        for (size_t first = 0; first < entries.size(); first += atOnce) {
            const std::span some = std::span(entries).subspan(first, std::min(atOnce, entries.size() - first));
            // A deque, because a SqlQuery can be neither copied nor moved, and a deque leaves its
            // elements in place as it grows.
            std::deque<SqlQuery> asked;
            for (const StoreEntry &entry : some)
                asked.emplace_back(db, "SELECT version, tree FROM entry WHERE path=$1").bind(entry.path).ask();
            for (StoreEntry &entry : some) {
                // Entries that are not found keep version 0 and an empty tree. Clearing first also
                // removes what an interrupted first pass has left.
                entry.tree.clear();
                entry.version = 0;
                if (SqlQuery &found = asked.front(); found.next()) {
                    entry.version = uint64_t(found.number(0));
                    entry.tree.append(found.bytes(1).size(), found.bytes(1).data());
                }
                asked.pop_front();
            }
        }
    });
}

// For "a", this reads "a" itself and all entries from "a/" up to "a0", which is the next character after "/".
void SqlStore::readAll(std::initializer_list<const char *> prefixes, std::vector<StoreEntry> &entries,
                       std::set<SessionId> *living)
{
    read([&](SqlDb &db) {
        std::deque<SqlQuery> asked;
        std::deque<std::string> texts; // have to live as long as they are bound
        for (const char *prefix : prefixes) {
            const std::string &first = texts.emplace_back(std::string(prefix) + "/"),
                              &end = texts.emplace_back(std::string(prefix) + "0");
            asked
                .emplace_back(db, "SELECT path, version, tree FROM entry WHERE path=$1 UNION ALL "
                                  "SELECT path, version, tree FROM entry WHERE path>=$2 AND path<$3 ORDER BY path")
                .bind(prefix)
                .bind(first)
                .bind(end)
                .ask();
        }
        // The entries have been asked for but not fetched, so a distant database can answer the
        // listing in the same round trip. With null, no session is examined.
        if (living) {
            SqlQuery sessions(db, queryListing());
            while (sessions.next())
                if (lives(db, sessions))
                    living->insert(sessions.number(0));
        }
        for (SqlQuery &query : asked)
            while (query.next()) {
                StoreEntry &entry = entries.emplace_back();
                entry.path = query.text(0);
                entry.version = uint64_t(query.number(1));
                std::string_view bytes = query.bytes(2);
                entry.tree.append(bytes.size(), bytes.data());
            }
    });
}

void SqlStore::list(const char *prefix, StringArray &entries)
{
    // The paths are compared as text. "Jobs" finds "Jobs" and "Jobs/1", but not "Jobs-old",
    // because "-" sorts before "/", and not "Jobs2", because "2" sorts after "0".
    std::string first = std::string(prefix) + "/", end = std::string(prefix) + "0";
    read([&](SqlDb &db) {
        SqlQuery query(db, "SELECT path FROM entry WHERE path=$1 UNION ALL "
                           "SELECT path FROM entry WHERE path>=$2 AND path<$3 ORDER BY path");
        query.bind(prefix).bind(first).bind(end);
        while (query.next())
            entries.append(query.text(0).c_str());
    });
}

/// Returns false if the entry has another version.
bool SqlStore::applyWrite(SqlDb &db, const StoreWrite &write, std::deque<SqlQuery> &written)
{
    // An unlock is passed as a write so that it takes effect in the same commit as the entries
    // written with it. Its version and tree are not looked at.
    if (write.unlocks) {
        dropLock(db, write.entry, write.unlocks);
        return true;
    }
    // The path is unique, so the count is 1 or 0. A match gives 1/1 = 1. Otherwise 1/0 is null in
    // SQLite, which reads as 0 and fails at once; a database that reports the division later ends
    // in the IStoreConflict that tryWrite() catches.
    if (write.expectedVersion > 0 && !SqlQuery(db, "SELECT 1/count(*) FROM entry WHERE path=$1 AND version=$2")
                                          .bind(write.entry)
                                          .bind(write.expectedVersion)
                                          .holds())
        return false;
    // Version 0 demands that the entry does not exist yet: 1/(1-0) = 1 passes, 1/(1-1) does not. A
    // version below 0 skips both checks.
    if (write.expectedVersion == 0 &&
        !SqlQuery(db, "SELECT 1/(1-count(*)) FROM entry WHERE path=$1").bind(write.entry).holds())
        return false;
    if (!write.tree) {
        deleteEntry(db, write.entry);
        return true;
    }
    auto put = [&](SqlQuery &query) { query.bind(write.entry).bind(*write.tree).run(); };
    // If the newest change is 40, a new or different tree gets version 41, and the change noted
    // below gets the same number. An equal tree updates nothing and keeps its version; then no row
    // is returned, and the answer is 0 with SQLite. An existing entry keeps its ephemeral flag.
    const char *statement = "INSERT INTO entry(path, version, ephemeral, tree) VALUES($1," NEXT_CHANGE ",0,$2) "
                            "ON CONFLICT(path) DO UPDATE SET version=excluded.version, tree=excluded.tree "
                            "WHERE entry.tree<>excluded.tree RETURNING version";
    // A query whose version is wanted has to outlive this function, because its answer is read
    // after the commit. Others end here and free their statement for the next write.
    if (write.written) {
        put(written.emplace_back(db, statement));
    } else {
        SqlQuery query(db, statement);
        put(query);
    }
    // Only an entry that was just written has a version above the newest change.
    noteChange(db,
               "INSERT INTO change(seq, path, kind, time) SELECT version, $1, $2, $3 FROM entry "
               "WHERE path=$1 AND version>=" NEXT_CHANGE,
               write.entry, StoreChanged);
    return true;
}

/// Another process may write a gigabyte, or restore a backup. Then this waits for a long time.
template <class Work> static auto patiently(Work work)
{
    // There is no pause between attempts, because beginning a transaction waits by itself, with
    // SQLite for about five seconds. The time is checked only after a failure, so the last attempt
    // may end later than this.
    constexpr unsigned patienceMs = 60000;
    for (ElapsedTimer timer;;) {
        try {
            return work();
        } catch (IStoreBusy *e) {
            if (timer.elapsedMs() > patienceMs)
                throw;
            e->Release();
        }
    }
}

bool SqlStore::write(const StoreWrite *writes, unsigned count, bool durable)
{
    const auto attempt = [&] { return tryWrite(writes, count, durable); };
    // A write that need not be durable is tried once, and IStoreBusy goes to the caller.
    return durable ? patiently(attempt) : attempt();
}

bool SqlStore::tryWrite(const StoreWrite *writes, unsigned count, bool durable)
{
    try {
        Transaction transaction(*this, durable);
        std::deque<SqlQuery> written; // writes whose new version is needed
        // All or nothing: returning early leaves the transaction uncommitted, so its destructor
        // also takes back the writes that were already applied. The queries in written are
        // destroyed before that, which resets their statements ahead of the rollback.
        for (unsigned i = 0; i < count; ++i)
            if (!applyWrite(transaction.db(), writes[i], written))
                return false;
        transaction.commit();
        // The answers were queued in the order of the writes, so the front one belongs to the next
        // write that wants its version. Nothing is stored before the commit has succeeded.
        for (unsigned i = 0; i < count; ++i)
            if (writes[i].tree && writes[i].written) {
                *writes[i].written = uint64_t(written.front().answer());
                written.pop_front();
            }
        return true;
    } catch (IStoreConflict *e) {
        // The conflict may come from a check or only from the commit. By now the transaction has
        // been destroyed and rolled back.
        e->Release();
        return false;
    }
}

uint64_t SqlStore::nextIds(unsigned num)
{
    // Durable, because numbers that were handed out must not come again after a power failure. If
    // the statement returns 1010 for num = 10, the caller gets 1000 and owns 1000 to 1009; the
    // next range starts at 1010 or later.
    const int64_t end = patiently([&] {
        Transaction transaction(*this, true);
        SqlQuery moved(transaction.db(), queryNewIds());
        moved.bind(int64_t(num)).run();
        transaction.commit();
        return moved.answer();
    });
    REQUIRE(end);
    return uint64_t(end) - num;
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

// Who has a lock on a path, and then who waits for one
#define QUEUE                                                                                                          \
    "SELECT 0 AS seq, connection, session, mode FROM lock WHERE path=$1 UNION ALL "                                    \
    "SELECT seq, connection, session, mode FROM waiter WHERE path=$1 ORDER BY seq"

// Walks through the queue up to the connection's own waiting place, as only those ahead can block
// it. Without a place it passes everybody, so newcomers line up at the end: if A reads and B waits
// to write, C may not read before B had its turn.
SqlStore::Standing SqlStore::lookAtQueue(SqlDb &db, const char *path, uint64_t connection, unsigned mode)
{
    Standing standing;
    bool holds = false;
    auto meet = [&](SessionId owner) {
        standing.blocked = true;
        // One dead session is enough, since lock() drops it and looks again. After that the others
        // need no test, which may cost a system call or a query.
        if (!standing.dead && !isAlive(db, owner))
            standing.dead = owner;
    };
    SqlQuery others(db, QUEUE);
    others.bind(path);
    while (!standing.queued && others.next()) {
        bool waits = others.number(0), isOwn = uint64_t(others.number(1)) == connection;
        if (isOwn && waits)
            standing.queued = true;
        else if (isOwn)
            holds = others.number(3) & lockBits;
        else if (excludes(mode, unsigned(others.number(3))) &&
                 !(waits && holds)) // waiting connections may need what the holder has, so the holder goes first
            meet(others.number(2));
    }
    return standing;
}

bool SqlStore::lock(const char *path, uint64_t connection, SessionId session, unsigned mode, StoreTry kind)
{
    Standing standing;
    const bool queue = kind != StoreTry::Once;
    // The look needs no transaction, but it decides only if there is nothing to write: a living
    // session blocks, and the connection is queued already or does not want to be. A first try
    // usually has to write, so it skips this.
    if (kind != StoreTry::First) { // most tries of waiting connections end here, without blocking a writer
        standing = read([&](SqlDb &db) { return lookAtQueue(db, path, connection, mode); });
        if (standing.blocked && !standing.dead && (standing.queued || !queue))
            return false;
    }
    Transaction transaction(*this, false);
    SqlDb &db = transaction.db();
    // The queue may have changed since the first look, so only the look within the transaction
    // counts.
    standing = lookAtQueue(db, path, connection, mode);
    // Each pass removes a dead session with its locks and waiters, so the next look finds the one
    // behind it, or none.
    while (standing.dead) {
        dropSession(db, standing.dead);
        standing = lookAtQueue(db, path, connection, mode);
    }
    if (standing.blocked) {
        if (queue && !standing.queued)
            SqlQuery(db, "INSERT INTO waiter(path, connection, session, mode) VALUES($1,$2,$3,$4)")
                .bind(path)
                .bind(int64_t(connection))
                .bind(session)
                .bind(int64_t(mode))
                .run();
        // Commits even if no waiter was added, so that dead sessions dropped above stay dropped.
        transaction.commit();
        return false;
    }
    if (standing.queued)
        SqlQuery(db, "DELETE FROM waiter WHERE path=$1 AND connection=$2").bind(path).bind(int64_t(connection)).run();
    // A connection that already has the lock changes its mode here, to a stronger or a weaker one.
    // StoreModeCreate is an order for this call only and is not stored: write, create and
    // ephemeral become write and ephemeral.
    SqlQuery(db, "INSERT INTO lock(path, connection, session, mode) VALUES($1,$2,$3,$4) "
                 "ON CONFLICT(path, connection) DO UPDATE SET mode=excluded.mode")
        .bind(path)
        .bind(int64_t(connection))
        .bind(session)
        .bind(int64_t(mode & (lockBits | StoreModeEphemeral)))
        .run();
    if (mode & StoreModeCreate) {
        // The change comes first: it takes the next number, say 41, and the new entry then takes
        // the newest number, also 41, as its version. In the other order the condition would find
        // the entry and note nothing. An existing entry stays as it is, even if the mode is
        // ephemeral.
        noteChange(db,
                   NOTE_CHANGE " WHERE NOT EXISTS "
                               "(SELECT 1 FROM entry WHERE path=$1)",
                   path, StoreChanged);
        SqlQuery(db, "INSERT INTO entry(path, version, ephemeral, tree) VALUES($1," NEWEST_CHANGE ",$2,$3) "
                     "ON CONFLICT(path) DO NOTHING")
            .bind(path)
            .bind(int64_t(mode & StoreModeEphemeral ? 1 : 0))
            .bind(MemoryBuffer())
            .run();
    }
    transaction.commit();
    return true;
}

SessionId SqlStore::findFirst(const char *path)
{
    return read([&](SqlDb &db) {
        SqlQuery queue(db, QUEUE);
        // Holders come before waiters, so this is a holder if there is one, otherwise the longest
        // waiter, and 0 if nobody is there.
        return queue.bind(path).next() ? queue.number(2) : 0;
    });
}

void SqlStore::leaveQueue(const char *path, uint64_t connection)
{
    Transaction transaction(*this, false);
    // Gives up the waiting place only. A lock that the same connection has on the path stays.
    SqlQuery(transaction.db(), "DELETE FROM waiter WHERE path=$1 AND connection=$2")
        .bind(path)
        .bind(int64_t(connection))
        .run();
    transaction.commit();
}

void SqlStore::unlock(const char *path, uint64_t connection)
{
    Transaction transaction(*this, false);
    dropLock(transaction.db(), path, connection);
    transaction.commit();
}

void SqlStore::dropLock(SqlDb &db, const char *path, uint64_t connection)
{
    // Has to come before dropEphemeral(), which removes the entry only if no lock on the path is
    // left.
    SqlQuery(db, "DELETE FROM lock WHERE path=$1 AND connection=$2").bind(path).bind(int64_t(connection)).run();
    dropEphemeral(db, path);
}

#define LEFT_OVER                                                                                                      \
    "EXISTS (SELECT 1 FROM entry WHERE path=$1 AND ephemeral=1) AND NOT EXISTS (SELECT 1 FROM lock WHERE path=$1)"

void SqlStore::dropEphemeral(SqlDb &db, const std::string &path)
{
    // Both statements test the same condition. The change is noted first, because the condition no
    // longer holds once the entry is deleted.
    noteChange(db, NOTE_CHANGE " WHERE " LEFT_OVER, path, StoreDeleted);
    SqlQuery(db, "DELETE FROM entry WHERE path=$1 AND " LEFT_OVER).bind(path).run();
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static StoreMoment lastChangeIn(SqlDb &db)
{
    SqlQuery newest(db, NEWEST);
    return momentOf(newest);
}

StoreMoment SqlStore::lastChange() { return read(lastChangeIn); }

bool SqlStore::changesSince(StoreMoment &seen, StoreChanges &out)
{
    return read([&](SqlDb &db) {
        // Starts with the change that was seen last, to test whether it is still there. If 40 was
        // seen, the rows 40, 41, 42 are complete. If they start at 57, the ones between were
        // trimmed, and the result is false.
        SqlQuery query(db, "SELECT seq, time, path, kind FROM change WHERE seq>=$1 ORDER BY seq");
        query.bind(int64_t(seen.seq));
        bool complete = !seen.seq, any = false; // the change that was seen last has to be there still
        while (query.next()) {
            const StoreMoment found{uint64_t(query.number(0)), query.number(1)};
            any = true;
            if (found.seq == seen.seq) {
                // The same number with another time is a different change: the store was restored
                // and has counted on from an older state.
                complete = found.time == seen.time;
                wasRestored = wasRestored || !complete;
            } else {
                // Numbers are given without gaps, so a jump means that changes are missing. What
                // is found still goes to out, and seen moves on, so the next call starts from the
                // newest change.
                complete = complete && found.seq == seen.seq + 1;
                out.push_back({found.seq, StringAttr(query.text(2).c_str()), StoreChange(query.number(3))});
            }
            seen = found;
        }
        // No row at all means that the store now ends before the number seen, as after restoring
        // an older state. The caller continues from its newest change.
        if (!any && !complete) { // the newest change is always kept
            wasRestored = true;
            seen = lastChangeIn(db);
        }
        return complete;
    });
}
