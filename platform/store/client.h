// This process's session with the store, as the rest of this library uses it.
#pragma once
#include "platform/store/backend.h"
#include "platform/store/nodegroup.h"
#include "platform/store/subscriptions.h"
#include "platform/threads/thread.h"
#include <atomic>
#include <deque>
#include <string>

using StoreRelease = void (IStoreBackend::*)(const char *path, uint64_t connection);

/// What the store could not take back at once, for its file was locked or the disk full. It is tried until it succeeds:
/// nobody else can have the lock before. The thread runs while there is something to do.
class LateReleases : public Thread
{
public:
    struct Entry
    {
        StoreRelease how;
        std::string path;
        uint64_t connection;
    };
    explicit LateReleases(IStoreBackend *backend) : Thread("store unlocks"), backend(linked(backend)) {}
    void add(Entry &&entry);
    void stop(); // what is left ends with the session

private:
    int run() override;

    Owned<IStoreBackend> backend;
    Mutex lock;
    Condition stopped;
    std::deque<Entry> entries GUARDED_BY(lock);
    bool running GUARDED_BY(lock) = false;
    bool stopping GUARDED_BY(lock) = false;
};

/// From initClientProcess to closedownClientProcess. What outlives it (a connection that is still held) keeps the
/// object, but the session has ended by then and every call fails.
class StoreClient : public CInterface
{
public:
    StoreClient(IStoreBackend *backend, IGroup *servers, const char *info);

    IStoreBackend &queryBackend() const { return *backend; }
    SessionId querySession() const { return session; }
    IGroup &queryServers() const { return *servers; }
    Subscriptions &querySubscriptions() { return *subscriptions; }
    bool hasEnded() const { return ended.load(std::memory_order_acquire); }
    void checkLive() const;
    void end();
    /// Gives up a lock or a place among the waiters, at once or as soon as the store lets us.
    void release(StoreRelease how, const char *path, uint64_t connection) noexcept;
    void releaseLate(StoreRelease how, const char *path, uint64_t connection) noexcept;

    uint64_t nextConnection() { return (uint64_t(session) << 32) | ++connections; } // unlike those of any other session
    uint64_t takeIds(unsigned num);

private:
    Owned<IStoreBackend> backend;
    Linked<IGroup> servers;
    SessionId session;
    Owned<Subscriptions> subscriptions;
    Owned<LateReleases> lateReleases;
    std::atomic<bool> ended{false};
    std::atomic<uint32_t> connections{0};

    Mutex idsLock; // ids are taken from the store in blocks
    uint64_t nextId GUARDED_BY(idsLock) = 0;
    uint64_t endOfIds GUARDED_BY(idsLock) = 0;
};

Owned<StoreClient> getStoreClient();     // null: not connected
Owned<StoreClient> getConnectedClient(); // IPilkClient_Exception instead

/// What an entry holds; null when there is none.
IPropertyTree *readStoreEntry(IStoreBackend &backend, const std::string &entry);
