// What differs between the stores: sessions, locks and versioned entries. Paths, copies, waiting, subscriptions and the
// catalogue are written once above it.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/store/store.h"
#include <set>
#include <string>
#include <vector>

struct StoreWrite
{
    const char *entry;
    int64_t expectedVersion;     // -1 = any, 0 = the entry must not exist
    const MemoryBuffer *tree;    // null = delete
    uint64_t *written = nullptr; // takes its new version; 0: it was the same already
    bool unlessLocked = false;   // refused while somebody holds the entry, or what is in it, for writing
    uint64_t unlocks = 0;        // not 0: the connection that gives up its lock on `entry`, and nothing else
};

struct StoreChangeRow
{
    uint64_t seq;
    StringAttr path;
    StoreChange kind;
};
using StoreChanges = std::vector<StoreChangeRow>;

/// The newest change that somebody has seen. A store that was put back gives its number again, but at another time.
struct StoreMoment
{
    uint64_t seq = 0; // 0: none yet
    int64_t time = 0;
};

struct StoreEntry
{
    std::string path;
    uint64_t version = 0; // 0: there is none
    MemoryBuffer tree = {};
};

enum class StoreTry
{
    Once,
    First, // of those who wait
    Again
};

/// Somebody else has kept the store to himself for longer than a call waits. Nothing was done.
class IStoreBusy : public IPilkClient_Exception
{
};

/// What a transaction rests on is not so. Nothing was done.
class IStoreConflict : public IPilkClient_Exception
{
};

/// For several threads. Failures are IPilkClient_Exceptions. Entry names are canonical paths (see StorePath).
class IStoreBackend : public IInterface
{
public:
    /// Machines that have no disk in common use it: files that all need go into it.
    virtual bool isForManyMachines() const = 0;

    /// False: the store that was opened has been removed or replaced, or its server has gone and the session with it.
    /// Cheap; true proves nothing.
    virtual bool isThere() = 0;

    /// Tells the newest change, too.
    virtual SessionId openSession(const char *info, StoreMoment &now) = 0;
    /// With all that belongs to it: locks, waiters, ephemeral entries, its place among the servers.
    virtual void closeSession(SessionId session) = 0;
    virtual bool getSession(SessionId session, StringBuffer &info) = 0; // false: dropped, or its process is gone

    virtual bool read(const char *entry, MemoryBuffer &tree, uint64_t &version) = 0; // false: no such entry
    /// Those of these paths, one after another; what is not there has version 0.
    virtual void readEach(std::vector<StoreEntry> &entries) = 0;
    /// The entry of that name and those below it as of one moment, in order of name; then those of the next name; and
    /// which sessions live.
    virtual void readAll(std::initializer_list<const char *> prefixes, std::vector<StoreEntry> &entries,
                         std::set<SessionId> *living = nullptr) = 0;
    virtual void list(const char *prefix, StringArray &entries) = 0;
    /// All or nothing; false when a version differs. Versions only grow, also over a deletion. Writing what is there
    /// already changes nothing. Not durable: a loss of power may undo it, and a busy store is not waited for as long.
    virtual bool write(const StoreWrite *writes, unsigned count, bool durable = true) = 0;

    /// One try to take a lock, or to turn the one held into this mode. Blocked: false, and unless it tries but once the
    /// connection keeps its place among the waiters until it gets the lock or leaves. StoreModeCreate makes the entry
    /// of that path when it is missing; with StoreModeEphemeral that goes with the last connection that holds the path.
    virtual bool lock(const char *path, uint64_t connection, SessionId session, unsigned mode, StoreTry kind) = 0;
    virtual void leaveQueue(const char *path, uint64_t connection) = 0;
    virtual void unlock(const char *path, uint64_t connection) = 0;

    virtual StoreMoment lastChange() = 0;
    /// Appends what changed after `seen` and moves that to the newest change; false: some of it is not known, as it was
    /// long ago or the store was put back to an earlier state.
    virtual bool changesSince(StoreMoment &seen, StoreChanges &out) = 0;
    /// Take the mark, look, then wait: returns at once when something was committed since the mark. May return early.
    virtual unsigned queryMark() = 0;
    virtual void waitForChange(unsigned mark, unsigned timeoutMs) = 0;
    virtual void wakeWaiters() = 0;

    virtual uint64_t nextIds(unsigned num) = 0; // the first of so many numbers that are never given again
};

/// The store of this process's session; IPilkClient_Exception without one. For libraries that keep many entries and
/// want versions, or several written as one.
Owned<IStoreBackend> getStoreBackend();

/// The newest change that this process knows of: subscribers have been told of all up to it. Costs no look at the
/// store.
StoreMoment getToldChange();

/// SQLite: one file for all processes of this machine. The directory is made when missing.
IStoreBackend *createSqliteStore(const char *directory);

/// A database for all machines of a cluster: settings as libpq takes them ("dbname=quirn user=quirn"), and where its
/// servers are unless those say it. The password is the secret "system/store/password", if there is one.
IStoreBackend *createPostgresStore(const char *settings, const char *hosts, bool mustExist);

/// Writes, and gives up what the connection holds, as one. If it does not write, the connection stays as it was.
bool writeAndClose(IRemoteConnection &connection, std::vector<StoreWrite> writes, bool durable);

[[noreturn]] void throwStoreError(const char *text);
[[noreturn]] void throwStoreBusy();
[[noreturn]] void throwStoreConflict();
[[noreturn]] void throwLockTimeout(const char *path);
