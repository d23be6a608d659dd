// The interface of the databases in which the store can be kept: sessions, locks and versioned entries. Paths, copies,
// waiting, subscriptions and the catalogue are the same for all databases, and are built on this interface.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/store/store.h"
#include <atomic>
#include <set>
#include <string>
#include <vector>

struct StoreWrite
{
    const char *entry;
    int64_t expectedVersion;     // -1: any version; 0: the entry must not exist
    const MemoryBuffer *tree;    // null: delete the entry
    uint64_t *written = nullptr; // set to the new version, or to 0 if nothing changed
    uint64_t unlocks = 0;        // not 0: the entry is not written, but this connection gives up its lock on `entry`
};

struct StoreChangeRow
{
    uint64_t seq;
    StringAttr path;
    StoreChange kind;
};
using StoreChanges = std::vector<StoreChangeRow>;

/// Identifies the newest change that a process has seen. If a store is restored from a backup, it uses numbers again,
/// but at other times.
struct StoreMoment
{
    uint64_t seq = 0; // 0: no change yet
    int64_t time = 0;
};

struct StoreEntry
{
    std::string path;
    uint64_t version = 0; // 0: the entry does not exist
    MemoryBuffer tree = {};
};

enum class StoreTry
{
    Once,
    First, // the first one in the queue
    Again
};

/// Another process has locked the store for longer than a call waits. Nothing was done.
class IStoreBusy : public IPilkClient_Exception
{
};

/// A condition of the transaction is not met. Nothing was done.
class IStoreConflict : public IPilkClient_Exception
{
};

/// After this time without an answer, the database has stopped or cannot be reached. A process that is about to end
/// shortens it, also for questions that wait already. It asks nothing more after a question without an answer.
extern std::atomic<unsigned> storePatienceMs;

/// Is asked again and again while a thread waits for an answer of the store. Throws if it has to go on without.
class IStoreReadCheck
{
public:
    virtual void checkRead(unsigned unansweredMs) = 0;

protected:
    ~IStoreReadCheck() = default;
};

/// Can end what the calling thread reads from the store.
class StoreReadScope
{
public:
    explicit StoreReadScope(IStoreReadCheck *check) : outer(std::exchange(present, check)) {}
    ~StoreReadScope() { present = outer; }
    StoreReadScope(const StoreReadScope &) = delete;
    StoreReadScope &operator=(const StoreReadScope &) = delete;

    static void check(unsigned unansweredMs = 0)
    {
        if (present)
            present->checkRead(unansweredMs);
    }

private:
    static inline thread_local IStoreReadCheck *present = nullptr;
    IStoreReadCheck *const outer;
};

/// Several threads can use a store. Failures throw IPilkClient_Exception. Entry names are canonical paths (see
/// StorePath).
class IStoreBackend : public IInterface
{
public:
    /// Returns true if the machines that use this store do not share a disk. Files that all of them need are then kept
    /// in the store.
    virtual bool isForManyMachines() const = 0;

    /// Returns false if the store was removed or replaced after it was opened, or if its server is lost, and the
    /// session with it. The call is cheap, so true does not prove anything.
    virtual bool isThere() = 0;
    /// Returns true if the database has left a question unanswered that a thread has given up, or if its machine has
    /// given no sign of life for more than a second. When it comes back, the session may still be there. The call is
    /// cheap.
    virtual bool isSilent() = 0;

    /// Also sets `now` to the newest change.
    virtual SessionId openSession(const char *info, StoreMoment &now) = 0;
    /// Also removes all that belongs to the session: locks, waiters, ephemeral entries, and its entry among the
    /// servers.
    virtual void closeSession(SessionId session) = 0;
    /// Returns false if the session was dropped, or if its process has ended. After isThere has returned false, only
    /// the own session is known to have ended, and this throws for others.
    virtual bool getSession(SessionId session, StringBuffer &info) = 0;

    virtual bool read(const char *entry, MemoryBuffer &tree, uint64_t &version) = 0; // false: there is no such entry
    /// Reads the entries of the given paths in this order. Entries that do not exist get version 0.
    virtual void readEach(std::vector<StoreEntry> &entries) = 0;
    /// Reads the entry of the first prefix and all entries below it, ordered by name, then those of the next prefix.
    /// All belong to one moment. Also tells which sessions are alive.
    virtual void readAll(std::initializer_list<const char *> prefixes, std::vector<StoreEntry> &entries,
                         std::set<SessionId> *living = nullptr) = 0;
    virtual void list(const char *prefix, StringArray &entries) = 0;
    /// Does all of the writes, or none. Returns false if a version differs. Versions only grow, even if an entry is
    /// deleted and created again. A write that changes nothing is left out. If `durable` is false, a power failure may
    /// undo the write, and the call waits less long for a busy store.
    virtual bool write(const StoreWrite *writes, unsigned count, bool durable = true) = 0;

    /// Tries once to take a lock, or to change the mode of the one that the connection has. Returns false if the lock
    /// is blocked. Unless only a single try was wanted, the connection then keeps its place in the queue until it gets
    /// the lock or leaves the queue. StoreModeCreate creates the entry if it does not exist. With StoreModeEphemeral,
    /// the entry is removed when the last connection to the path ends.
    virtual bool lock(const char *path, uint64_t connection, SessionId session, unsigned mode, StoreTry kind) = 0;
    virtual void leaveQueue(const char *path, uint64_t connection) = 0;
    /// Returns the session that has a lock on the path or, if none has, the first one that waits. 0: there is none.
    virtual SessionId findFirst(const char *path) = 0;
    virtual void unlock(const char *path, uint64_t connection) = 0;

    virtual StoreMoment lastChange() = 0;
    /// Appends what changed after `seen`, and sets `seen` to the newest change. Returns false if some changes are not
    /// known, because they are too old or the store was restored to an earlier state.
    virtual bool changesSince(StoreMoment &seen, StoreChanges &out) = 0;
    /// To wait for a change, take the mark, look at the store, and then wait. The call returns at once if something was
    /// committed after the mark was taken. It may also return early.
    virtual unsigned queryMark() = 0;
    virtual void waitForChange(unsigned mark, unsigned timeoutMs) = 0;
    virtual void wakeWaiters() = 0;

    virtual uint64_t nextIds(unsigned num) = 0; // returns the first of `num` numbers that are never used again
};

/// Returns the store of this process's session. Throws IPilkClient_Exception if there is none. This is for libraries
/// that have many entries, and need versions or several writes in one change.
Owned<IStoreBackend> getStoreBackend();

/// Returns the newest change that this process knows of. Subscribers have been notified of all changes up to it. Does
/// not access the store.
StoreMoment getToldChange();

/// SQLite has one file for all processes of this machine. The directory is created if necessary.
IStoreBackend *createSqliteStore(const char *directory);

/// One database for all machines of a cluster. The settings have the format of libpq ("dbname=quirn user=quirn").
/// `hosts` is used if they do not name a host. The password is the secret "system/store/password", if there is one.
IStoreBackend *createPostgresStore(const char *settings, const char *hosts, bool mustExist);

/// Writes the entries and gives up the connection's lock in one change. If the write fails, the connection stays as it
/// was.
bool writeAndClose(IRemoteConnection &connection, std::vector<StoreWrite> writes, bool durable);

[[noreturn]] void throwStoreError(const char *text);
[[noreturn]] void throwStoreBusy();
[[noreturn]] void throwStoreConflict();
[[noreturn]] void throwLockTimeout(const char *path);
