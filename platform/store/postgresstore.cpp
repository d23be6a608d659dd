// Keeps the store in a database that all machines of a cluster can reach.
//
// A session is the connection on which the process writes. It has an advisory lock with the session's number, which the
// server releases in whatever way the connection ends. So no heartbeats are needed. A process that has lost its session
// also cannot write any more, so it cannot break locks that others have taken since.

#include "platform/core/caught.h"
#include "platform/io/secret.h"
#include "platform/store/postgresdb.h"
#include "platform/store/sqlstore.h"
#include "platform/threads/thread.h"
#include <algorithm>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/crypto.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace {

constexpr int postgresSchemaVersion = 1;

// A writer holds the lock (1363762542, 0), and session N holds (1363762543, N).
constexpr const char *waitForTurn = "SELECT pg_advisory_xact_lock(1363762542, 0)";

constexpr const char *makeTables = R"(
BEGIN;
SELECT pg_advisory_xact_lock(1363762542, 0);
CREATE SCHEMA IF NOT EXISTS quirn;
CREATE TABLE IF NOT EXISTS quirn.meta(schema BIGINT NOT NULL);
CREATE TABLE IF NOT EXISTS quirn.entry(path BYTEA PRIMARY KEY, version BIGINT NOT NULL, ephemeral BIGINT NOT NULL,
                                       tree BYTEA NOT NULL);
CREATE TABLE IF NOT EXISTS quirn.session(id BIGINT PRIMARY KEY, info BYTEA NOT NULL);
CREATE TABLE IF NOT EXISTS quirn.lock(path BYTEA, connection BIGINT, session BIGINT NOT NULL, mode BIGINT NOT NULL,
                                      PRIMARY KEY(path, connection));
CREATE INDEX IF NOT EXISTS lockSession ON quirn.lock(session);
CREATE TABLE IF NOT EXISTS quirn.waiter(seq BIGINT GENERATED ALWAYS AS IDENTITY PRIMARY KEY, path BYTEA NOT NULL,
                                        connection BIGINT NOT NULL, session BIGINT NOT NULL, mode BIGINT NOT NULL);
CREATE INDEX IF NOT EXISTS waiterPath ON quirn.waiter(path, seq);
CREATE TABLE IF NOT EXISTS quirn.change(seq BIGINT PRIMARY KEY, path BYTEA NOT NULL, kind BIGINT NOT NULL,
                                        time BIGINT NOT NULL);
CREATE TABLE IF NOT EXISTS quirn.counter(next BIGINT NOT NULL);
INSERT INTO quirn.counter SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM quirn.counter);
INSERT INTO quirn.meta SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM quirn.meta);
COMMIT)";

// A process that is stopped while it writes would block the whole cluster, so the server ends its transaction after
// some time. A process that waits for a long write gets an error before it would take the server for dead. If a machine
// vanishes, its connections end after 20 seconds, also those on which an answer was on its way.
constexpr const char *prepareConnection =
    "SELECT set_config(name, value, false) FROM (VALUES ('search_path', 'quirn'), "
    "('idle_in_transaction_session_timeout', '5000'), ('lock_timeout', '10000'), ('tcp_keepalives_idle', '5'), "
    "('tcp_keepalives_interval', '5'), ('tcp_keepalives_count', '3'), ('tcp_user_timeout', '20000'), "
    "('client_min_messages', 'warning')) "
    "AS wanted(name, value)";

// Read for each connection, because it may have changed, and erased after use.
struct Password
{
    Password()
    {
        MemoryBuffer secret;
        refreshSecret("system", "store");
        getSecret(secret, "system", "store", "password");
        while (secret.length() && strchr("\r\n", secret.toByteArray()[secret.length() - 1])) // editors add line ends
            secret.setLength(secret.length() - 1);
        secret.append('\0');
        unsigned length;
        text = {static_cast<char *>(secret.detach(&length)), free};
        size = length;
    }
    ~Password() { OPENSSL_cleanse(text.get(), size); }

    std::unique_ptr<char, void (*)(void *)> text{nullptr, free};
    size_t size;
};

struct Access
{
    std::string settings, host;
    const PostgresDb *session = nullptr; // all connections after it go to its server

    std::unique_ptr<PostgresDb> open() const
    {
        auto db = std::make_unique<PostgresDb>(settings.c_str(), host.c_str(), Password().text.get(), session);
        db->prepareFor(prepareConnection);
        return db;
    }
};

/// Counts the commits of all processes, as far as the server reports them.
class ChangeListener final : public Thread
{
public:
    explicit ChangeListener(const Access &access)
        : Thread("store notices"), access(access), wake(eventfd(0, EFD_CLOEXEC))
    {
        if (wake < 0)
            throwStoreError("no file descriptor is left"); // without it, the thread could not be stopped
    }
    ~ChangeListener() override { close(wake); }

    unsigned query()
    {
        LockScope block(lock);
        return counter;
    }
    void raise()
    {
        LockScope block(lock);
        ++counter;
        changed.notify_all();
    }
    void wait(unsigned seen, unsigned timeoutMs)
    {
        LockScope block(lock);
        changed.wait(lock, timeoutMs, [&]() NEEDS_LOCK(lock) { return counter != seen; });
    }
    void stop()
    {
        stopping = true;
        uint64_t one = 1;
        [[maybe_unused]] ssize_t written = write(wake, &one, sizeof one);
        join();
    }

private:
    int run() override
    {
        // Milliseconds between tries to connect. Without a connection, waiting threads look at the store themselves.
        constexpr int pause = 1000;
        while (!stopping) {
            try {
                std::unique_ptr<PostgresDb> db = access.open();
                db->execute("LISTEN quirn");
                for (raise(); !stopping; raise()) {
                    sleepUntil(db->querySocket(), -1);
                    db->takeNotices();
                }
            } catch (...) { // threads that use the store report the failure
                dropCaught();
                sleepUntil(-1, pause);
            }
        }
        return 0;
    }
    void sleepUntil(int socket, int timeoutMs)
    {
        pollfd events[] = {{wake, POLLIN, 0}, {socket, POLLIN, 0}};
        poll(events, 2, timeoutMs);
    }

    Access access;
    int wake;
    std::atomic<bool> stopping{false};
    Mutex lock;
    Condition changed;
    unsigned counter GUARDED_BY(lock) = 0;
};

/// Connects at the same time as the writer, because connecting takes several round trips.
class FirstReader final : public Thread
{
public:
    explicit FirstReader(const Access &access) : Thread("store reader"), access(access) {}

    std::unique_ptr<SqlDb> db; // null: the first reader has to connect

private:
    int run() override
    {
        try {
            db = access.open();
        } catch (...) { // the writer's connection reports the failure
            dropCaught();
        }
        return 0;
    }

    Access access;
};

/// Has the system ask the server's machine for a sign of life every second, while nothing else is sent.
void sendProbes(int socket)
{
    const int on = 1, seconds = 1;
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on));
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof(seconds));
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof(seconds));
}

class PostgresStore final : public SqlStore
{
public:
    PostgresStore(const Access &access, bool mustExist);
    ~PostgresStore() override { listener->stop(); }

    SessionId openSession(const char *info, StoreMoment &now) override;
    bool isForManyMachines() const override { return true; }
    unsigned queryMark() override { return listener->query(); }
    void waitForChange(unsigned mark, unsigned timeoutMs) override { listener->wait(mark, timeoutMs); }
    void wakeWaiters() override { listener->raise(); }

private:
    std::unique_ptr<SqlDb> connect() override { return access.open(); }
    void begin(SqlDb &db, bool durable) override
    {
        SqlQuery(db, "BEGIN").run();
        if (!durable)
            SqlQuery(db, "SET LOCAL synchronous_commit=off").run();
        SqlQuery(db, waitForTurn).run();
    }
    void commit(SqlDb &db) override
    {
        SqlQuery(db, "NOTIFY quirn").run();
        SqlQuery(db, "COMMIT").next();
    }
    bool isReached() override
    {
        pollfd server{writerSocket, POLLRDHUP, 0};
        return !writer->isLost() && poll(&server, 1, 0) <= 0;
    }
    bool isSilent() override
    {
        constexpr unsigned mostMs = 1500;
        if (isUnanswered())
            return true;
        tcp_info heard;
        socklen_t size = sizeof(heard);
        return !writer->isLost() && getsockopt(writerSocket, IPPROTO_TCP, TCP_INFO, &heard, &size) == 0 &&
               std::min(heard.tcpi_last_ack_recv, heard.tcpi_last_data_recv) > mostMs; // data delays the next probe
    }
    /// Whoever has given up a question leaves it here. So the next ones need not ask to know that the database stands
    /// still, and its answer tells when it goes on.
    void takeLost(std::unique_ptr<SqlDb> db) override
    {
        LockScope block(unansweredLock);
        if (!unanswered && static_cast<PostgresDb &>(*db).mayAnswer())
            unanswered = std::move(db);
    }
    bool isUnanswered()
    {
        LockScope block(unansweredLock);
        pollfd answer{unanswered ? static_cast<PostgresDb &>(*unanswered).querySocket() : -1, POLLIN, 0};
        if (poll(&answer, 1, 0) != 0)
            unanswered.reset();
        return unanswered != nullptr;
    }
    const char *queryNewIds() const override
    {
        return "UPDATE counter SET next=greatest(next, (extract(epoch FROM clock_timestamp()) * 1000000)::BIGINT) + $1 "
               "RETURNING next";
    }
    bool isAlive(SqlDb &db, SessionId session) override;
    const char *queryListing() const override // the result is wrong for the session of this connection itself
    {
        return "SELECT id, 1-pg_try_advisory_xact_lock_shared(1363762543, id::INTEGER)::INTEGER FROM session";
    }
    void markAlive(SqlDb &db, SessionId session) override
    {
        SqlQuery(db, "SELECT pg_advisory_lock(1363762543, $1::BIGINT::INTEGER)").bind(session).run();
    }
    void markEnded(SqlDb &db, SessionId session) override
    {
        SqlQuery(db, "SELECT pg_advisory_unlock(1363762543, $1::BIGINT::INTEGER)").bind(session).run();
    }

    Access access;
    const bool mustExist;
    int writerSocket;
    Mutex unansweredLock;
    std::unique_ptr<SqlDb> unanswered GUARDED_BY(unansweredLock);
    Owned<ChangeListener> listener;
};

PostgresStore::PostgresStore(const Access &_access, bool mustExist) : access(_access), mustExist(mustExist)
{
    Owned<FirstReader> reader(new FirstReader(access));
    reader->start();
    std::unique_ptr<PostgresDb> db = access.open();
    writerSocket = db->querySocket();
    sendProbes(writerSocket);
    access.session = db.get();
    writer = std::move(db);
    reader->join();
    if (reader->db)
        addReader(std::move(reader->db));
    listener.take(new ChangeListener(access));
    listener->start();
}

/// Also checks the tables, so that errors of the store are found here.
SessionId PostgresStore::openSession(const char *info, StoreMoment &now)
{
    SqlQuery tables(*writer, "SELECT 1 FROM pg_tables WHERE schemaname='quirn' AND tablename='meta'");
    SqlQuery version(*writer, "SELECT 1/(schema=$1)::INTEGER FROM quirn.meta");
    tables.ask();
    version.bind(int64_t(postgresSchemaVersion)).run();
    try {
        return SqlStore::openSession(info, now);
    } catch (IStoreConflict *e) {
        e->Release();
        throwStoreError("the store in the database was made by another version of Quirn");
    } catch (IPilkClient_Exception *e) {
        if (writer->isLost() || tables.next())
            throw;
        e->Release();
    }
    if (mustExist)
        throwStoreError("the database contains no store");
    writer->execute(makeTables);
    return SqlStore::openSession(info, now);
}

bool PostgresStore::isAlive(SqlDb &db, SessionId session)
{
    if (&db == writer.get() && session == ownSession)
        return true; // the connection would get its own lock a second time
    SqlQuery tried(db, "SELECT pg_try_advisory_xact_lock_shared(1363762543, $1::BIGINT::INTEGER)::INTEGER");
    return tried.bind(session).next() && !tried.number(0);
}

} // namespace

IStoreBackend *createPostgresStore(const char *settings, const char *host, bool mustExist)
{
    return new PostgresStore({settings, host}, mustExist);
}
