// Sessions, entries, locks and changes as tables, the same in every database. What the databases do differently are the
// virtual functions.
//
// One transaction writes at a time, in all processes together. So the numbers of changes grow without gaps in the order
// in which they can be read, and a blocker that was found dead is removed in the transaction that found it.
//
// A database may be far away: a transaction asks once at most, and what it writes needs no answer before the commit.
#pragma once
#include "platform/store/backend.h"
#include "platform/store/sqldb.h"
#include <atomic>
#include <deque>

class SqlStore : public CInterfaceOf<IStoreBackend>
{
public:
    SessionId openSession(const char *info, StoreMoment &now) override;
    void closeSession(SessionId session) override;
    bool getSession(SessionId session, StringBuffer &info) override;
    bool read(const char *entry, MemoryBuffer &tree, uint64_t &version) override;
    void readEach(std::vector<StoreEntry> &entries) override;
    void readAll(std::initializer_list<const char *> prefixes, std::vector<StoreEntry> &entries,
                 std::set<SessionId> *living) override;
    void list(const char *prefix, StringArray &entries) override;
    bool write(const StoreWrite *writes, unsigned count, bool durable) override;
    bool lock(const char *path, uint64_t connection, SessionId session, unsigned mode, StoreTry kind) override;
    void leaveQueue(const char *path, uint64_t connection) override;
    void unlock(const char *path, uint64_t connection) override;
    StoreMoment lastChange() override;
    bool changesSince(StoreMoment &seen, StoreChanges &out) override;
    uint64_t nextIds(unsigned num) override;

protected:
    virtual std::unique_ptr<SqlDb> connect() = 0; // one more connection, for reading
    virtual void begin(SqlDb &db, bool durable) = 0;
    virtual void commit(SqlDb &db) = 0; // also wakes those who wait for changes
    virtual bool isAlive(SqlDb &db, SessionId session) = 0;
    /// Gives all sessions, and whether each lives: 1 or 0, or -1 for what isAlive has to tell.
    virtual const char *queryListing() const = 0;
    /// The session that was just made, until markEnded, or until this process ends in any way.
    virtual void markAlive(SqlDb &db, SqlQuery &made) = 0;
    virtual void markEnded(SqlDb &db, SessionId session) = 0;
    virtual void forget(SessionId) {} // what is kept of a dead session outside the tables

    void addReader(std::unique_ptr<SqlDb> idle)
    {
        LockScope block(readersLock);
        readers.push_back(std::move(idle));
    }

    std::unique_ptr<SqlDb> writer; // made by the constructor of the database's class
    std::atomic<SessionId> ownSession{0};

private:
    // The one writing connection, for the length of a transaction. Undone unless committed.
    class LOCK_ATTRIBUTE(scoped_lockable) Transaction
    {
    public:
        Transaction(SqlStore &store, bool durable) TAKES_LOCK(store.writeLock);
        ~Transaction() LEAVES_LOCK();
        void commit();
        SqlDb &db() { return *store.writer; }

    private:
        void rollBack() noexcept;

        SqlStore &store;
        LockScope<Mutex> lock;
        bool open = true;
    };

    // A reading connection of one's own: readers never wait for each other, nor for a writer.
    class Reader
    {
    public:
        explicit Reader(SqlStore &store);
        ~Reader();
        SqlDb &operator*() { return *db; }

    private:
        SqlStore &store;
        std::unique_ptr<SqlDb> db;
    };
    template <class Work> auto read(Work work); // work(db), on a connection that answers if there is one

    struct Standing // of a connection that wants a lock
    {
        bool blocked = false;
        bool queued = false;
        SessionId dead = 0; // a session that blocks and is no more
    };
    Standing lookAtQueue(SqlDb &db, const char *path, uint64_t connection, unsigned mode);

    void dropSession(SqlDb &db, SessionId session) NEEDS_LOCK(writeLock);
    bool lives(SqlDb &db, const SqlQuery &listing)
    {
        return listing.number(1) < 0 ? isAlive(db, listing.number(0)) : listing.number(1) != 0;
    }
    void dropLock(SqlDb &db, const char *path, uint64_t connection) NEEDS_LOCK(writeLock);
    void dropEphemeral(SqlDb &db, const std::string &path) NEEDS_LOCK(writeLock);
    template <class Key>
    void noteChange(SqlDb &db, const char *statement, const Key &key, StoreChange kind) NEEDS_LOCK(writeLock);
    void deleteEntry(SqlDb &db, std::string_view path) NEEDS_LOCK(writeLock);
    bool applyWrite(SqlDb &db, const StoreWrite &write, std::deque<SqlQuery> &written) NEEDS_LOCK(writeLock);
    void dropDeadHolder(const char *entry);
    bool tryWrite(const StoreWrite *writes, unsigned count, bool durable);

    Mutex writeLock;
    unsigned changesSinceTrim GUARDED_BY(writeLock) = 0;

    Mutex readersLock;
    std::vector<std::unique_ptr<SqlDb>> readers GUARDED_BY(readersLock); // idle
};
