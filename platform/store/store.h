// The cluster store: a tree of named elements that all processes of a cluster share, with sessions, locks and
// subscriptions.
//
// Without a connection, all calls throw IPilkClient_Exception, except those that end something.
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

/// Opens a session, and returns true if there is one, or if there was one already. If another process keeps the store
/// locked, the call waits. Returns false if there is no session after `timeoutMs`. If the store does not exist, it is
/// created, or the call fails with `mustExist`.
bool initClientProcess(IGroup *servers, StoreClientRole role, unsigned timeoutMs, bool mustExist);
/// Returns whether this process has asked for a session, even if there is none at present. What only a store can know
/// does not exist without a store. But while the store is away, nobody can tell.
bool usesClusterStore();
/// Ends subscriptions, gives up all locks and joins the threads. After that, initClientProcess can be called again.
void closedownClientProcess();

using SessionId = int64_t; // 0: no session

class IStoreSessions
{
public:
    virtual SessionId queryOwnSession() const = 0; // 0: not connected
    [[nodiscard]] virtual IPropertyTree *
    getSession(SessionId id) = 0; // a new reference; null: the store has dropped the session

protected:
    ~IStoreSessions() = default;
};
IStoreSessions &querySessionManager();
IGroup &queryCoven(); // the servers of the store; valid until the next connection

class CPilkVersion
{
public:
    explicit CPilkVersion(const char *version) : text(version) {}
    int compare(const char *version) const; // compares by numbers: "3.12" is above "3.9"

private:
    StringAttr text;
};
const CPilkVersion &queryPilkServerVersion();

/// The user on whose behalf the store is accessed. The password stays encrypted in memory.
class IUserDescriptor : public IInterface
{
public:
    virtual void set(const char *user, const char *encryptedPassword) = 0; // encrypted by encryptText
    virtual const char *queryUserName() const = 0;                         // never null
    virtual StringBuffer &getPassword(StringBuffer &plain) const = 0;
};
IUserDescriptor *createUserDescriptor(); // without a name

constexpr int errorStore = 4121;
/// All failures of the connection to the store: errorStore, "Cluster store: %s".
class IPilkClient_Exception : public IException
{
};
/// Has the code 1 and the text "Timeout waiting for lock on %s".
class IStoreLockTimeout : public IException
{
};

/// Lists this process among the servers of the store, under "@name", until it is stopped or the session ends.
class CSDSServerStatus
{
public:
    explicit CSDSServerStatus(const char *name, const char *cluster = nullptr);
    ~CSDSServerStatus();
    CSDSServerStatus(const CSDSServerStatus &) = delete;
    CSDSServerStatus &operator=(const CSDSServerStatus &) = delete;

    IPropertyTree *queryProperties() { return properties.get(); } // borrowed; commitProperties writes them
    void commitProperties();
    void stop();

private:
    Owned<IPropertyTree> properties;
    SessionId session; // 0: stopped
};

// ---- The tree ------------------------------------------------------------------------------------------------------

enum StoreMode : unsigned
{
    StoreModeNone = 0, // read without a lock
    StoreModeRead = 1,
    StoreModeWrite = 2,
    StoreModeCreate = 0x40,
    StoreModeShared = 0x200,   // create the path if it does not exist; StoreModeCreate does the same
    StoreModeEphemeral = 0x400 // the path is removed when its last connection ends
};

/// Keeps its lock until it is released or closed. Only one thread at a time may use it.
class IRemoteConnection : public IInterface
{
public:
    virtual IPropertyTree *queryTree() = 0; // a copy of this connection, as of `connect` or `reload`
    virtual void changeLock(unsigned mode, unsigned timeoutMs) = 0; // keeps the old lock until it gets the new one
    virtual void reload() = 0;
    virtual void commit() = 0;               // writes the copy back; needs the write lock
    virtual void close(bool deletePath) = 0; // gives up the lock and the tree; after it, only Release may be called
};

using SubscriptionId = uint64_t; // never 0

enum StoreChange : unsigned
{
    StoreChanged = 1,
    StoreDeleted = 2
};

// A thread of the store calls these without holding a lock, so they may call any function here. A call may still be
// running after unsubscribe has returned. Values are not sent.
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

/// Any thread can use it. Paths have the form of property tree paths. An entry of a collection is named by one
/// predicate on its key: "Files/File[@name='a::b']". Use only appendPathValue or appendLockName to put text from
/// outside into a path.
class IClusterStore
{
public:
    /// Returns null if the path does not exist and the mode does not create it. Throws IStoreLockTimeout if the lock is
    /// blocked for longer than `timeoutMs` (0: only one try). The lock belongs to the connection, and ends with it or
    /// with its process. Readers share a lock, and waiting connections are served in order. `session` has to be the
    /// session of this process, or 0.
    virtual IRemoteConnection *connect(const char *xpath, SessionId session, unsigned mode, unsigned timeoutMs) = 0;
    /// Waits without a time limit, and keeps its place in the queue. `lookAround` is called every `sliceMs`, and can
    /// end the wait by throwing.
    virtual IRemoteConnection *connectPatiently(const char *xpath, unsigned mode, unsigned sliceMs,
                                                const std::function<void()> &lookAround) = 0;

    /// Reports changes at the path or below it, and its deletion, also if an element above it is deleted. Several
    /// changes may be reported as one, but none is lost: if it is not known what changed, all subscribers are called. A
    /// new subscriber may get changes from just before. So always look at the current state. The store has a reference
    /// to the subscriber until it is unsubscribed.
    virtual SubscriptionId subscribe(const char *xpath, ISDSSubscription *subscriber, bool below, bool sendValue) = 0;
    /// Reports only changes of the element itself.
    virtual SubscriptionId subscribeExact(const char *xpath, ISDSNodeSubscription *subscriber, bool sendValue) = 0;
    virtual void unsubscribe(SubscriptionId id) = 0; // an unknown id is ignored
    virtual void unsubscribeExact(SubscriptionId id) = 0;

protected:
    ~IClusterStore() = default;
};
IClusterStore &querySDS();

/// Turns any text into a plain element name, and appends it. Letters, digits, "_" and "-" are not changed. All other
/// bytes become "." and their decimal value.
StringBuffer &appendLockName(StringBuffer &path, const char *name);
