// The embedded store is a single SQLite file, which all processes of the machine open.
//
// A session is a process that holds an exclusive flock on its own file "session.N". The kernel releases it in whatever
// way the process ends, so no heartbeats are needed. If a process is blocked by a session without this lock, it removes
// the session with its locks, waiters and ephemeral entries, in the same transaction.
//
// Only entries are durable. Locks and waiters are committed without a sync, because they are meaningless after a power
// failure.

#include "platform/core/clock.h"
#include "platform/core/descriptor.h"
#include "platform/io/file.h"
#include "platform/store/changesignal.h"
#include "platform/store/sqlitedb.h"
#include "platform/store/sqlstore.h"
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <vector>

namespace {

constexpr int sqliteSchemaVersion = 1;
constexpr const char *sqliteSchema = R"(
CREATE TABLE IF NOT EXISTS meta(schema INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS entry(path TEXT PRIMARY KEY, version INTEGER NOT NULL, ephemeral INTEGER NOT NULL,
                                 tree BLOB NOT NULL);
CREATE TABLE IF NOT EXISTS session(id INTEGER PRIMARY KEY, info TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS lock(path TEXT, connection INTEGER, session INTEGER NOT NULL, mode INTEGER NOT NULL,
                                PRIMARY KEY(path, connection)) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS lockSession ON lock(session);
CREATE TABLE IF NOT EXISTS waiter(seq INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL,
                                  connection INTEGER NOT NULL, session INTEGER NOT NULL, mode INTEGER NOT NULL);
CREATE INDEX IF NOT EXISTS waiterPath ON waiter(path, seq);
CREATE TABLE IF NOT EXISTS change(seq INTEGER PRIMARY KEY, path TEXT NOT NULL, kind INTEGER NOT NULL,
                                  time INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS counter(next INTEGER NOT NULL);
INSERT INTO counter SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM counter);
INSERT INTO meta SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM meta);
)";

// Write-ahead logs need memory that all readers share, so they do not work on network file systems.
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

// Held while the tables are created, because changing the journal mode does not wait for other processes.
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

class SqliteStore final : public SqlStore
{
public:
    explicit SqliteStore(const char *directory);

    bool isForManyMachines() const override { return false; }
    unsigned queryMark() override { return signal->query(); }
    void waitForChange(unsigned mark, unsigned timeoutMs) override { signal->wait(mark, timeoutMs); }
    void wakeWaiters() override { signal->raise(); }

private:
    std::unique_ptr<SqlDb> connect() override { return std::make_unique<SqliteDb>(file.c_str()); }
    void begin(SqlDb &db, bool durable) override;
    void commit(SqlDb &db) override;
    bool isReached() override;
    const char *queryNewIds() const override
    {
        return "UPDATE counter SET next=max(next, CAST((julianday('now') - 2440587.5) * 86400000000 AS INTEGER)) + $1 "
               "RETURNING next";
    }
    bool isAlive(SqlDb &db, SessionId session) override;
    const char *queryListing() const override { return "SELECT id, -1 FROM session"; }
    void markAlive(SqlDb &db, SessionId session) override;
    void markEnded(SqlDb &, SessionId) override { ownFile.reset(); }
    // A session without its file counts as dead, even if the transaction is rolled back.
    void forget(SessionId session) override { unlink(sessionFile(session).c_str()); }

    void removeLostFiles(SqlDb &db);
    std::string sessionFile(SessionId session) const { return directory + "/session." + std::to_string(session); }

    std::string directory;
    std::string file;
    ino_t fileNumber;
    std::unique_ptr<ChangeSignal> signal;
    bool durableNow = true;              // whether the writer waits for the disk at present
    std::unique_ptr<Descriptor> ownFile; // has the flock of the session
};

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
    SqlQuery(*writer, "PRAGMA journal_mode=WAL").run();
    writer->execute("PRAGMA synchronous=FULL");
    writer->execute("BEGIN IMMEDIATE");
    writer->execute(sqliteSchema);
    writer->execute("COMMIT");
    SqlQuery version(*writer, "SELECT schema FROM meta");
    if (!version.next() || version.number(0) != sqliteSchemaVersion)
        throwStoreError("the store file was made by another version of Quirn");
    if (stat(file.c_str(), &found) != 0)
        throwSystemError(errno, "Cannot find", file.c_str());
    fileNumber = found.st_ino;
}

void SqliteStore::begin(SqlDb &db, bool durable)
{
    if (durableNow != durable) {
        db.execute(durable ? "PRAGMA synchronous=FULL" : "PRAGMA synchronous=NORMAL");
        durableNow = durable;
    }
    SqlQuery(db, "BEGIN IMMEDIATE").run();
}

void SqliteStore::commit(SqlDb &db)
{
    SqlQuery(db, "COMMIT").run();
    signal->raise();
}

bool SqliteStore::isReached()
{
    struct stat found;
    return stat(file.c_str(), &found) == 0 && found.st_ino == fileNumber;
}

/// If the file cannot be checked (too many open files, or no permission), the session counts as alive, so that nothing
/// is taken away from it.
bool SqliteStore::isAlive(SqlDb &, SessionId session)
{
    if (session == ownSession.load(std::memory_order_relaxed))
        return true;
    Descriptor tested(open(sessionFile(session).c_str(), O_RDONLY | O_CLOEXEC));
    if (tested.query() < 0)
        return errno != ENOENT;
    return flock(tested.query(), LOCK_SH | LOCK_NB) != 0;
}

/// A power failure can bring back the files of sessions that the tables have forgotten.
void SqliteStore::removeLostFiles(SqlDb &db)
{
    std::vector<SessionId> found;
    for (const std::filesystem::directory_entry &file : std::filesystem::directory_iterator(directory))
        if (const std::string name = file.path().filename(); name.starts_with("session."))
            found.push_back(strtoll(name.c_str() + strlen("session."), nullptr, 10));
    for (SessionId one : found)
        if (!SqlQuery(db, "SELECT 1 FROM session WHERE id=$1").bind(one).next() && !isAlive(db, one))
            forget(one);
}

void SqliteStore::markAlive(SqlDb &db, SessionId session)
{
    removeLostFiles(db);
    std::string name = sessionFile(session);
    auto held = std::make_unique<Descriptor>(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (held->query() < 0 || flock(held->query(), LOCK_EX | LOCK_NB) != 0)
        throwSystemError(errno, "Cannot lock", name.c_str());
    fchmod(held->query(), 0644); // other users of the same store have to see whether this session is alive
    ownFile = std::move(held);
}

} // namespace

IStoreBackend *createSqliteStore(const char *directory) { return new SqliteStore(directory); }
