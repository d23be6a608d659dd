// Keeps sessions, entries, locks and changes in tables, which are the same in all databases. Virtual functions do what
// differs between databases.
//
// Only one transaction writes at a time, over all processes. So changes are numbered without gaps, in the order in
// which they become readable. If a blocking session is found to be dead, the same transaction removes it.
//
// The database may be far away. So a transaction waits for at most one answer before the commit, and its writes do not
// need one.
#pragma once
#include "platform/store/backend.h"
#include "platform/store/sqldb.h"
#include <atomic>
#include <deque>

class SqlStore : public CInterfaceOf<IStoreBackend>
{
public:
    bool isThere() final { return !wasRestored && isReached(); }
    bool isSilent() override { return false; }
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
    SessionId findFirst(const char *path) override;
    void unlock(const char *path, uint64_t connection) override;
    StoreMoment lastChange() override;
    bool changesSince(StoreMoment &seen, StoreChanges &out) override;
    uint64_t nextIds(unsigned num) override;

protected:
    virtual std::unique_ptr<SqlDb> connect() = 0; // opens another connection for reading
    virtual bool isReached() = 0;
    virtual void begin(SqlDb &db, bool durable) = 0;
    virtual void commit(SqlDb &db) = 0; // also wakes all who wait for changes
    /// Takes $1 ids, and returns the number after them. The clock moves them on, so that a store that was restored from
    /// a backup does not use them again.
    virtual const char *queryNewIds() const = 0;
    virtual bool isAlive(SqlDb &db, SessionId session) = 0;
    /// Returns all sessions, and for each one 1 if it is alive, 0 if not, or -1 if isAlive has to find out.
    virtual const char *queryListing() const = 0;
    /// Marks a new session as alive, until markEnded is called or this process ends in any way.
    virtual void markAlive(SqlDb &db, SessionId session) = 0;
    virtual void markEnded(SqlDb &db, SessionId session) = 0;
    virtual void takeLost(std::unique_ptr<SqlDb>) {} // a connection for reading that did not answer
    virtual void forget(SessionId) {}                // removes what is kept outside the tables for a dead session

    void addReader(std::unique_ptr<SqlDb> idle)
    {
        LockScope block(readersLock);
        idle->next = std::move(readers);
        readers = std::move(idle);
    }

    std::unique_ptr<SqlDb> writer; // the constructor of the derived class opens it
    std::atomic<SessionId> ownSession{0};

private:
    // Uses the single writing connection during a transaction. The transaction is rolled back unless it is committed.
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
        const StoreReadScope unchecked{nullptr}; // if a write is given up, the session ends
        bool open = true;
    };

    // Uses a reading connection of its own. Readers do not wait for each other or for a writer.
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
    template <class Work> auto read(Work work); // calls work(db) on a connection that answers, if there is one

    struct Standing // describes a connection that wants a lock
    {
        bool blocked = false;
        bool queued = false;
        SessionId dead = 0; // a blocking session that does not live any more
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
    bool tryWrite(const StoreWrite *writes, unsigned count, bool durable);

    std::atomic<bool> wasRestored{false}; // from a backup, since this session began

    Mutex writeLock;
    unsigned changesSinceTrim GUARDED_BY(writeLock) = 0;

    Mutex readersLock;
    std::unique_ptr<SqlDb> readers GUARDED_BY(readersLock); // the first idle connection
};
