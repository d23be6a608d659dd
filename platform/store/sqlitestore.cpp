// The embedded store: one SQLite file, opened by every process of the machine.
//
// A session is a process that holds an exclusive flock on its own file "session.N": the kernel drops it at any kind of
// exit, so nobody sends heartbeats. Whoever is blocked by a session without that lock removes it, with its locks,
// waiters and ephemeral entries, in the transaction in which it found out.
//
// Only entries are durable. Locks and waiters are committed without a sync: they mean nothing after a loss of power.

#include "platform/core/clock.h"
#include "platform/io/descriptor.h"
#include "platform/io/file.h"
#include "platform/store/backend.h"
#include "platform/store/changesignal.h"
#include "platform/store/sqlitedb.h"
#include "platform/store/storepath.h"
#include <ctime>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>

namespace {

constexpr int schemaVersion = 1;
constexpr const char *schema = R"(
CREATE TABLE IF NOT EXISTS meta(schema INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS entry(path TEXT PRIMARY KEY, version INTEGER NOT NULL, ephemeral INTEGER NOT NULL,
                                 tree BLOB NOT NULL);
CREATE TABLE IF NOT EXISTS session(id INTEGER PRIMARY KEY AUTOINCREMENT, info TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS lock(path TEXT, connection INTEGER, session INTEGER NOT NULL, mode INTEGER NOT NULL,
                                PRIMARY KEY(path, connection)) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS lockSession ON lock(session);
CREATE TABLE IF NOT EXISTS waiter(seq INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL,
                                  connection INTEGER NOT NULL, session INTEGER NOT NULL, mode INTEGER NOT NULL);
CREATE INDEX IF NOT EXISTS waiterPath ON waiter(path, seq);
CREATE TABLE IF NOT EXISTS change(seq INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL, kind INTEGER NOT NULL,
                                  time INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS counter(next INTEGER NOT NULL);
INSERT INTO counter SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM counter);
INSERT INTO meta SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM meta);
)";

constexpr int64_t changesKeptFor = 600; // seconds
constexpr unsigned trimEvery = 64;      // changes

constexpr unsigned lockBits = StoreModeRead | StoreModeWrite;
bool excludes(unsigned left, unsigned right)
{
    return (left & lockBits) && (right & lockBits) && ((left | right) & StoreModeWrite);
}

// Write-ahead logs need memory that all readers share.
bool isNetworkFileSystem(const char *directory)
{
    struct statfs found;
    if (statfs(directory, &found) != 0)
        return false;
    switch (uint32_t(found.f_type)) {
    case 0x6969:     // NFS
    case 0x517B:     // SMB
    case 0xFF534D42: // CIFS
    case 0xFE534D42: // SMB 2
    case 0x5346414F: // AFS
    case 0x00C36400: // Ceph
        return true;
    }
    return false;
}

// Held exclusively while the tables are made: changing the journal mode does not wait for others.
class OpeningLock
{
public:
    explicit OpeningLock(const char *path) : file(open(path, O_RDWR | O_CREAT | O_CLOEXEC, 0600))
    {
        if (file.query() < 0 || flock(file.query(), LOCK_EX) != 0)
            throwSystemError(errno, "Cannot lock", path);
    }

private:
    Descriptor file;
};

class SqliteStore final : public CInterfaceOf<IStoreBackend>
{
public:
    explicit SqliteStore(const char *directory);

    SessionId openSession(const char *info) override;
    void closeSession(SessionId session) override;
    bool getSession(SessionId session, StringBuffer &info) override;
    bool read(const char *entry, MemoryBuffer &tree, uint64_t &version) override;
    void readAll(const char *prefix, std::vector<StoreEntry> &entries) override;
    void list(const char *prefix, StringArray &entries) override;
    bool write(const StoreWrite *writes, unsigned count, bool durable) override;
    bool lock(const char *path, uint64_t connection, SessionId session, unsigned mode, bool queue) override;
    void leaveQueue(const char *path, uint64_t connection) override;
    void unlock(const char *path, uint64_t connection) override;
    uint64_t lastChange() override;
    bool changesSince(uint64_t &seq, StoreChanges &out) override;
    unsigned queryMark() override { return signal->query(); }
    void waitForChange(unsigned mark, unsigned timeoutMs) override { signal->wait(mark, timeoutMs); }
    void wakeWaiters() override { signal->raise(); }
    uint64_t nextIds(unsigned num) override;

private:
    // The one writing connection, for the length of a transaction. Undone unless committed.
    class Transaction
    {
    public:
        Transaction(SqliteStore &store, bool durable);
        ~Transaction();
        void commit();
        SqliteDb &db() { return *store.writer; }

    private:
        SqliteStore &store;
        std::unique_lock<std::mutex> lock;
        bool open = true;
    };

    // A reading connection of one's own: readers never wait for each other, nor for a writer.
    class Reader
    {
    public:
        explicit Reader(SqliteStore &store);
        ~Reader();
        SqliteDb &operator*() { return *db; }

    private:
        SqliteStore &store;
        std::unique_ptr<SqliteDb> db;
    };

    struct Standing // of a connection that wants a lock
    {
        bool blocked = false;
        bool queued = false;
        SessionId dead = 0; // a session that blocks and is no more
    };
    Standing lookAtQueue(SqliteDb &db, const char *path, uint64_t connection, unsigned mode);

    std::string sessionFile(SessionId session) const { return directory + "/session." + std::to_string(session); }
    bool isAlive(SessionId session) const;
    void dropSession(SqliteDb &db, SessionId session);
    void dropEphemeral(SqliteDb &db, const std::string &path);
    uint64_t noteChange(SqliteDb &db, std::string_view path, StoreChange kind);
    bool deleteEntry(SqliteDb &db, std::string_view path);
    bool applyWrite(SqliteDb &db, const StoreWrite &write, bool &changed);

    std::string directory;
    std::string file;
    ino_t fileNumber;
    std::unique_ptr<ChangeSignal> signal;

    std::mutex writeLock;
    std::unique_ptr<SqliteDb> writer;
    bool durableNow = true; // how the writer commits at present
    unsigned changesSinceTrim = 0;

    std::mutex readersLock;
    std::vector<std::unique_ptr<SqliteDb>> readers; // idle

    std::atomic<SessionId> ownSession{0};
    std::unique_ptr<Descriptor> ownFile; // holds the session's flock
};

// ---- Connections ---------------------------------------------------------------------------------------------------

SqliteStore::SqliteStore(const char *_directory) : directory(_directory)
{
    struct stat found;
    if (stat(_directory, &found) != 0) {
        StringBuffer parent;
        splitFilename(_directory, nullptr, &parent, nullptr, nullptr);
        if (!parent.isEmpty())
            makeDirectoryPath(parent.text());
        if (mkdir(_directory, 0700) != 0 && errno != EEXIST)
            throwSystemError(errno, "Cannot make directory", _directory);
    }
    if (isNetworkFileSystem(_directory))
        throwStoreError("the embedded store needs a local file system");

    file = directory + "/store.db";
    OpeningLock opening((directory + "/opening.lock").c_str());
    signal = std::make_unique<ChangeSignal>((directory + "/signal").c_str());
    writer = std::make_unique<SqliteDb>(file.c_str());
    chmod(file.c_str(), 0600);
    SqliteQuery(*writer, "PRAGMA journal_mode=WAL").run();
    writer->execute("PRAGMA synchronous=FULL");
    writer->execute("BEGIN IMMEDIATE");
    writer->execute(schema);
    writer->execute("COMMIT");
    SqliteQuery version(*writer, "SELECT schema FROM meta");
    if (!version.next() || version.number(0) != schemaVersion)
        throwStoreError("the store file has another version than this program");
    if (stat(file.c_str(), &found) != 0)
        throwSystemError(errno, "Cannot find", file.c_str());
    fileNumber = found.st_ino;
}

SqliteStore::Transaction::Transaction(SqliteStore &_store, bool durable) : store(_store), lock(_store.writeLock)
{
    if (store.durableNow != durable) {
        db().execute(durable ? "PRAGMA synchronous=FULL" : "PRAGMA synchronous=NORMAL");
        store.durableNow = durable;
    }
    SqliteQuery(db(), "BEGIN IMMEDIATE").run();
}

SqliteStore::Transaction::~Transaction()
{
    if (!open)
        return;
    try {
        SqliteQuery(db(), "ROLLBACK").run();
    } catch (IException *e) { // some failures have undone it already
        e->Release();
    }
}

void SqliteStore::Transaction::commit()
{
    SqliteQuery(db(), "COMMIT").run();
    open = false;
    lock.unlock();
    store.signal->raise();
}

SqliteStore::Reader::Reader(SqliteStore &_store) : store(_store)
{
    {
        std::lock_guard<std::mutex> block(store.readersLock);
        if (!store.readers.empty()) {
            db = std::move(store.readers.back());
            store.readers.pop_back();
        }
    }
    if (!db)
        db = std::make_unique<SqliteDb>(store.file.c_str());
}

SqliteStore::Reader::~Reader()
{
    std::lock_guard<std::mutex> block(store.readersLock);
    store.readers.push_back(std::move(db));
}

// ---- Sessions ------------------------------------------------------------------------------------------------------

bool SqliteStore::isAlive(SessionId session) const
{
    if (session == ownSession.load(std::memory_order_relaxed))
        return true;
    Descriptor tested(open(sessionFile(session).c_str(), O_RDONLY | O_CLOEXEC));
    return tested.query() >= 0 && flock(tested.query(), LOCK_SH | LOCK_NB) != 0;
}

SessionId SqliteStore::openSession(const char *info)
{
    Transaction transaction(*this, false);
    std::vector<SessionId> dead;
    {
        SqliteQuery known(transaction.db(), "SELECT id FROM session");
        while (known.next())
            if (!isAlive(known.number(0)))
                dead.push_back(known.number(0));
    }
    for (SessionId session : dead)
        dropSession(transaction.db(), session);

    SqliteQuery(transaction.db(), "INSERT INTO session(info) VALUES(?)").bind(info).run();
    SessionId session = transaction.db().lastRowId();
    // Before the commit, so that nobody sees a session without its lock.
    std::string name = sessionFile(session);
    auto held = std::make_unique<Descriptor>(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (held->query() < 0 || flock(held->query(), LOCK_EX | LOCK_NB) != 0)
        throwSystemError(errno, "Cannot lock", name.c_str());
    transaction.commit();
    ownFile = std::move(held);
    ownSession = session;
    return session;
}

void SqliteStore::closeSession(SessionId session)
{
    Transaction transaction(*this, false);
    dropSession(transaction.db(), session);
    transaction.commit();
    if (ownSession == session) {
        ownSession = 0;
        ownFile.reset();
    }
}

bool SqliteStore::getSession(SessionId session, StringBuffer &info)
{
    struct stat found;
    if (stat(file.c_str(), &found) != 0 || found.st_ino != fileNumber)
        return false; // the store was removed or replaced: this process still has the old one
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT info FROM session WHERE id=?");
    if (!query.bind(session).next() || !isAlive(session))
        return false;
    info.append(query.text(0));
    return true;
}

void SqliteStore::dropSession(SqliteDb &db, SessionId session)
{
    std::vector<std::string> paths;
    {
        SqliteQuery locked(db, "SELECT DISTINCT path FROM lock WHERE session=?");
        locked.bind(session);
        while (locked.next())
            paths.emplace_back(locked.text(0));
    }
    SqliteQuery(db, "DELETE FROM lock WHERE session=?").bind(session).run();
    SqliteQuery(db, "DELETE FROM waiter WHERE session=?").bind(session).run();
    for (const std::string &path : paths)
        dropEphemeral(db, path);
    deleteEntry(db, collectionEntry("Servers/Server", std::to_string(session).c_str()));
    SqliteQuery(db, "DELETE FROM session WHERE id=?").bind(session).run();
    unlink(sessionFile(session).c_str()); // a session without its file counts as dead, also when this is undone
}

// ---- Entries -------------------------------------------------------------------------------------------------------

uint64_t SqliteStore::noteChange(SqliteDb &db, std::string_view path, StoreChange kind)
{
    int64_t now = time(nullptr);
    SqliteQuery(db, "INSERT INTO change(path, kind, time) VALUES(?,?,?)")
        .bind(path)
        .bind(int64_t(kind))
        .bind(now)
        .run();
    int64_t seq = db.lastRowId();
    if (++changesSinceTrim >= trimEvery) { // the newest stays: readers tell by it whether they missed some
        changesSinceTrim = 0;
        SqliteQuery(db,
                    "DELETE FROM change WHERE seq IN (SELECT seq FROM change ORDER BY seq LIMIT 256) AND time<? AND "
                    "seq<?")
            .bind(now - changesKeptFor)
            .bind(seq)
            .run();
    }
    return uint64_t(seq);
}

bool SqliteStore::deleteEntry(SqliteDb &db, std::string_view path)
{
    {
        SqliteQuery deleted(db, "DELETE FROM entry WHERE path=? RETURNING 1");
        if (!deleted.bind(path).next())
            return false;
        deleted.run();
    }
    noteChange(db, path, StoreDeleted);
    return true;
}

bool SqliteStore::read(const char *entry, MemoryBuffer &tree, uint64_t &version)
{
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT version, tree FROM entry WHERE path=?");
    if (!query.bind(entry).next())
        return false;
    version = uint64_t(query.number(0));
    std::string_view bytes = query.bytes(1);
    tree.append(bytes.size(), bytes.data());
    return true;
}

// "a" holds "a" itself and all from "a/" to before "a0", the next character.
void SqliteStore::readAll(const char *prefix, std::vector<StoreEntry> &entries)
{
    std::string first = std::string(prefix) + "/", end = std::string(prefix) + "0";
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT path, version, tree FROM entry WHERE path=? UNION ALL "
                               "SELECT path, version, tree FROM entry WHERE path>=? AND path<? ORDER BY path");
    query.bind(prefix).bind(first).bind(end);
    while (query.next()) {
        StoreEntry &entry = entries.emplace_back();
        entry.path = query.text(0);
        entry.version = uint64_t(query.number(1));
        std::string_view bytes = query.bytes(2);
        entry.tree.append(bytes.size(), bytes.data());
    }
}

void SqliteStore::list(const char *prefix, StringArray &entries)
{
    std::string first = std::string(prefix) + "/", end = std::string(prefix) + "0";
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT path FROM entry WHERE path=? UNION ALL "
                               "SELECT path FROM entry WHERE path>=? AND path<? ORDER BY path");
    query.bind(prefix).bind(first).bind(end);
    while (query.next())
        entries.append(query.text(0));
}

bool SqliteStore::applyWrite(SqliteDb &db, const StoreWrite &write, bool &changed)
{
    {
        SqliteQuery present(db, "SELECT version, tree FROM entry WHERE path=?");
        bool found = present.bind(write.entry).next();
        if (write.expectedVersion >= 0 && write.expectedVersion != (found ? present.number(0) : 0))
            return false;
        if (!write.tree && !found)
            return true;
        if (write.tree && found) {
            std::string_view bytes = present.bytes(1);
            if (bytes.size() == write.tree->length() &&
                memcmp(bytes.data(), write.tree->toByteArray(), bytes.size()) == 0)
                return true;
        }
    }
    changed = true;
    if (!write.tree) {
        deleteEntry(db, write.entry);
        return true;
    }
    // Numbers of changes serve as versions: they are never given twice.
    uint64_t version = noteChange(db, write.entry, StoreChanged);
    SqliteQuery(db, "INSERT INTO entry(path, version, ephemeral, tree) VALUES(?,?,0,?) "
                    "ON CONFLICT(path) DO UPDATE SET version=excluded.version, tree=excluded.tree")
        .bind(write.entry)
        .bind(int64_t(version))
        .bind(*write.tree)
        .run();
    return true;
}

bool SqliteStore::write(const StoreWrite *writes, unsigned count, bool durable)
{
    Transaction transaction(*this, durable);
    bool changed = false;
    for (unsigned i = 0; i < count; ++i)
        if (!applyWrite(transaction.db(), writes[i], changed))
            return false;
    if (changed)
        transaction.commit();
    return true;
}

uint64_t SqliteStore::nextIds(unsigned num)
{
    Transaction transaction(*this, true);
    int64_t first;
    {
        SqliteQuery next(transaction.db(), "SELECT next FROM counter");
        REQUIRE(next.next());
        first = next.number(0);
    }
    SqliteQuery(transaction.db(), "UPDATE counter SET next=?").bind(first + int64_t(num)).run();
    transaction.commit();
    return uint64_t(first);
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

SqliteStore::Standing SqliteStore::lookAtQueue(SqliteDb &db, const char *path, uint64_t connection, unsigned mode)
{
    Standing standing;
    bool holds = false;
    auto meet = [&](SessionId owner) {
        standing.blocked = true;
        if (!standing.dead && !isAlive(owner))
            standing.dead = owner;
    };
    SqliteQuery locks(db, "SELECT connection, session, mode FROM lock WHERE path=?");
    locks.bind(path);
    while (locks.next()) {
        if (uint64_t(locks.number(0)) == connection)
            holds = locks.number(2) & lockBits;
        else if (excludes(mode, unsigned(locks.number(2))))
            meet(locks.number(1));
    }
    SqliteQuery waiters(db, "SELECT connection, session, mode FROM waiter WHERE path=? ORDER BY seq");
    waiters.bind(path);
    while (!standing.queued && waiters.next()) {
        if (uint64_t(waiters.number(0)) == connection)
            standing.queued = true;
        else if (!holds &&
                 excludes(mode, unsigned(waiters.number(2)))) // they may wait for what a holder has: it goes first
            meet(waiters.number(1));
    }
    return standing;
}

bool SqliteStore::lock(const char *path, uint64_t connection, SessionId session, unsigned mode, bool queue)
{
    {
        Reader reader(*this); // most tries of waiters end here
        Standing standing = lookAtQueue(*reader, path, connection, mode);
        if (standing.blocked && !standing.dead && (standing.queued || !queue))
            return false;
    }
    Transaction transaction(*this, false);
    SqliteDb &db = transaction.db();
    Standing standing = lookAtQueue(db, path, connection, mode);
    while (standing.dead) {
        dropSession(db, standing.dead);
        standing = lookAtQueue(db, path, connection, mode);
    }
    if (standing.blocked) {
        if (queue && !standing.queued)
            SqliteQuery(db, "INSERT INTO waiter(path, connection, session, mode) VALUES(?,?,?,?)")
                .bind(path)
                .bind(int64_t(connection))
                .bind(session)
                .bind(int64_t(mode))
                .run();
        transaction.commit();
        return false;
    }
    if (standing.queued)
        SqliteQuery(db, "DELETE FROM waiter WHERE path=? AND connection=?").bind(path).bind(int64_t(connection)).run();
    SqliteQuery(db, "INSERT OR REPLACE INTO lock(path, connection, session, mode) VALUES(?,?,?,?)")
        .bind(path)
        .bind(int64_t(connection))
        .bind(session)
        .bind(int64_t(mode & (lockBits | StoreModeEphemeral)))
        .run();
    if (mode & StoreModeCreate) {
        bool missing = !SqliteQuery(db, "SELECT 1 FROM entry WHERE path=?").bind(path).next();
        if (missing)
            SqliteQuery(db, "INSERT INTO entry(path, version, ephemeral, tree) VALUES(?,?,?,x'')")
                .bind(path)
                .bind(int64_t(noteChange(db, path, StoreChanged)))
                .bind(int64_t(mode & StoreModeEphemeral ? 1 : 0))
                .run();
    }
    transaction.commit();
    return true;
}

void SqliteStore::leaveQueue(const char *path, uint64_t connection)
{
    Transaction transaction(*this, false);
    SqliteQuery(transaction.db(), "DELETE FROM waiter WHERE path=? AND connection=?")
        .bind(path)
        .bind(int64_t(connection))
        .run();
    transaction.commit();
}

void SqliteStore::unlock(const char *path, uint64_t connection)
{
    Transaction transaction(*this, false);
    SqliteQuery(transaction.db(), "DELETE FROM lock WHERE path=? AND connection=?")
        .bind(path)
        .bind(int64_t(connection))
        .run();
    dropEphemeral(transaction.db(), path);
    transaction.commit();
}

void SqliteStore::dropEphemeral(SqliteDb &db, const std::string &path)
{
    bool left = SqliteQuery(db, "SELECT 1 FROM entry WHERE path=?1 AND ephemeral=1 AND "
                                "NOT EXISTS (SELECT 1 FROM lock WHERE path=?1)")
                    .bind(path)
                    .next();
    if (left)
        deleteEntry(db, path);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

uint64_t SqliteStore::lastChange()
{
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT max(seq) FROM change");
    return query.next() ? uint64_t(query.number(0)) : 0;
}

bool SqliteStore::changesSince(uint64_t &seq, StoreChanges &out)
{
    Reader reader(*this);
    SqliteQuery query(*reader, "SELECT seq, path, kind FROM change WHERE seq>? ORDER BY seq");
    query.bind(int64_t(seq));
    bool complete = true;
    while (query.next()) {
        uint64_t found = uint64_t(query.number(0));
        complete = complete && found == seq + 1;
        out.push_back({found, query.text(1), StoreChange(query.number(2))});
        seq = found;
    }
    return complete;
}

} // namespace

IStoreBackend *createSqliteStore(const char *directory) { return new SqliteStore(directory); }
