// The cluster store: a tree of named elements that all processes of a cluster share, with sessions, locks and
// subscriptions.
//
// Without a connection every call here is an IPilkClient_Exception, but for those that end something.
#pragma once
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/semaphore.h" // WAIT_FOREVER
#include "platform/tree/tree.h"

#include <functional>

class IGroup;

// ---- The session -------------------------------------------------------------------------------------------------

enum StoreClientRole
{
    StoreRoleQuirn = 1,
    StoreRoleTool = 2
};

/// True once there is a session; false, with nothing left behind, when there is none within the time, for which a store
/// is waited for that others keep locked. Connected
/// already: true. `mustExist`: a store that is not there is a failure, else it is made. The unnamed arguments are kept
/// for their callers.
bool initClientProcess(IGroup *servers, StoreClientRole role, unsigned short port, const char *, const char *,
                       unsigned timeoutMs, bool mustExist);
/// Ends subscriptions, gives up all locks and joins the threads. A later initClientProcess starts afresh.
void closedownClientProcess();

using SessionId = int64_t; // 0 = none

class IStoreSessions
{
public:
    virtual SessionId queryOwnSession() const = 0; // 0 without a connection
    [[nodiscard]] virtual IPropertyTree *
    getSession(SessionId id) = 0; // new reference; null once the store has dropped the session

protected:
    ~IStoreSessions() = default;
};
IStoreSessions &querySessionManager();
IGroup &queryCoven(); // the store's servers, until the next connection

class CPilkVersion
{
public:
    explicit CPilkVersion(const char *version) : text(version) {}
    int compare(const char *version) const; // number by number: "3.12" is above "3.9"
    const char *queryText() const { return text.get(); }

private:
    StringAttr text;
};
const CPilkVersion &queryPilkServerVersion();

/// In whose name the store is asked. The password stays encrypted in memory.
class IUserDescriptor : public IInterface
{
public:
    virtual void set(const char *user, const char *encryptedPassword) = 0; // as encryptText makes it
    virtual const char *queryUserName() const = 0;                         // never null
    virtual StringBuffer &getPassword(StringBuffer &plain) const = 0;
};
IUserDescriptor *createUserDescriptor(); // empty

/// Every failure of the link to the store: 4121 "Cluster store: %s".
class IPilkClient_Exception : public IException
{
};
/// Code 1 "Timeout waiting for lock on %s".
class IStoreLockTimeout : public IException
{
};

/// This process among the store's servers, with "@name", until stopped or until the session ends.
class CSDSServerStatus
{
public:
    explicit CSDSServerStatus(const char *name, const char *cluster = nullptr);
    ~CSDSServerStatus();
    CSDSServerStatus(const CSDSServerStatus &) = delete;
    CSDSServerStatus &operator=(const CSDSServerStatus &) = delete;

    IPropertyTree *queryProperties() { return properties.get(); } // borrowed; written by commitProperties
    void commitProperties();
    void stop();

private:
    Owned<IPropertyTree> properties;
    SessionId session; // 0: stopped
};

// ---- The tree ------------------------------------------------------------------------------------------------------

enum StoreMode : unsigned
{
    StoreModeNone = 0, // reads without a lock
    StoreModeRead = 1,
    StoreModeWrite = 2,
    StoreModeCreate = 0x40,
    StoreModeShared = 0x200,   // create when missing, else join: what StoreModeCreate does anyway
    StoreModeEphemeral = 0x400 // gone with its last connection
};

/// Holds its lock until it is released or closed. For one thread at a time.
class IRemoteConnection : public IInterface
{
public:
    virtual IPropertyTree *queryTree() = 0; // this connection's own copy, as of connect or reload
    virtual void changeLock(unsigned mode, unsigned timeoutMs) = 0; // the old lock stays until the new one is granted
    virtual void reload() = 0;
    virtual void commit() = 0;               // writes the copy back; needs the write lock
    virtual void close(bool deletePath) = 0; // gives up lock and tree; after it only Release is allowed
};

using SubscriptionId = uint64_t; // never 0

enum StoreChange : unsigned
{
    StoreChanged = 1,
    StoreDeleted = 2
};

// Both are called on a thread of the store that holds no lock: they may call anything here. A call may still be running
// when unsubscribe returns. No value is sent.
class ISDSSubscription : public IInterface
{
public:
    virtual void notify(SubscriptionId id, const char *xpath, int flags, unsigned valueLen, const void *valueData) = 0;
};
class ISDSNodeSubscription : public IInterface
{
public:
    virtual void notify(SubscriptionId id, int flags, unsigned valueLen, const void *valueData) = 0;
};

/// For any thread. Paths are those of property trees; what is an entry of a collection is named by one predicate on its
/// key: "Files/File[@name='a::b']". Text from outside enters a path through appendPathValue or appendLockName alone.
class IClusterStore
{
public:
    /// Null: there is no such path, and the mode does not create it. Blocked for longer than the time (0: one try):
    /// IStoreLockTimeout. Locks belong to the connection, and end with it or with its process. Readers share; waiters
    /// are served in order. A session other than this process's own (or 0) is refused.
    virtual IRemoteConnection *connect(const char *xpath, SessionId session, unsigned mode, unsigned timeoutMs) = 0;
    /// Waits for ever. Every `sliceMs` it calls `lookAround`, which ends the wait by an exception; else the place among
    /// the waiters stays.
    virtual IRemoteConnection *connectPatiently(const char *xpath, unsigned mode, unsigned sliceMs,
                                                const std::function<void()> &lookAround) = 0;

    /// Changes at or below the path, and its deletion with what is above. Changes may be merged but are never lost:
    /// when it is not known what changed, everybody is told, and a new subscriber may hear of what changed just before.
    /// So look what is there. The subscriber is linked until unsubscribed.
    virtual SubscriptionId subscribe(const char *xpath, ISDSSubscription *subscriber, bool below, bool sendValue) = 0;
    /// The element of that path alone.
    virtual SubscriptionId subscribeExact(const char *xpath, ISDSNodeSubscription *subscriber, bool sendValue) = 0;
    virtual void unsubscribe(SubscriptionId id) = 0; // an unknown id does nothing
    virtual void unsubscribeExact(SubscriptionId id) = 0;

protected:
    ~IClusterStore() = default;
};
IClusterStore &querySDS();

/// Appends any text as a plain element name: the letters, digits, "_" and "-" as they are, every other byte as "." and
/// its decimal value.
StringBuffer &appendLockName(StringBuffer &path, const char *name);
