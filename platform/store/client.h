// This process's session with the store, for use within this library.
#pragma once
#include "platform/store/backend.h"
#include "platform/store/nodegroup.h"
#include "platform/store/subscriptions.h"
#include "platform/threads/thread.h"
#include <atomic>
#include <deque>
#include <string>

using StoreRelease = void (IStoreBackend::*)(const char *path, uint64_t connection);

/// Releases what the store could not release at once, because its file was locked or the disk was full. It tries until
/// it succeeds, because no other connection can get the lock before. The thread runs only while there is something to
/// release.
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
    void stop(); // what is left is released when the session ends

private:
    int run() override;

    Owned<IStoreBackend> backend;
    Mutex lock;
    Condition stopped;
    std::deque<Entry> entries GUARDED_BY(lock);
    bool running GUARDED_BY(lock) = false;
    bool stopping GUARDED_BY(lock) = false;
};

/// Exists from initClientProcess to closedownClientProcess. A connection that is still held afterwards keeps the object
/// alive, but the session has ended, and all calls fail.
class StoreClient : public CInterface
{
public:
    StoreClient(IStoreBackend *backend, IGroup *servers, const char *info);

    IStoreBackend &queryBackend() const { return *backend; }
    SessionId querySession() const { return session; }
    uint64_t queryFirstChange() const { return firstChange; } // the newest one when the session began
    Subscriptions &querySubscriptions() { return *subscriptions; }
    bool hasEnded() const { return ended.load(std::memory_order_acquire); }
    void checkLive() const;
    void end();
    /// Gives up a lock or a place in the queue, at once or as soon as the store allows it.
    void release(StoreRelease how, const char *path, uint64_t connection) noexcept;
    void releaseLate(StoreRelease how, const char *path, uint64_t connection) noexcept;

    // No other session has the same number.
    uint64_t nextConnection() { return (uint64_t(session) << 32) | ++connections; }
    uint64_t takeIds(unsigned num);

private:
    Owned<IStoreBackend> backend;
    Linked<IGroup> servers;
    SessionId session;
    uint64_t firstChange;
    Owned<Subscriptions> subscriptions;
    Owned<LateReleases> lateReleases;
    std::atomic<bool> ended{false};
    std::atomic<uint32_t> connections{0};

    Mutex idsLock; // ids are fetched from the store in blocks
    uint64_t nextId GUARDED_BY(idsLock) = 0;
    uint64_t endOfIds GUARDED_BY(idsLock) = 0;
};

Owned<StoreClient> getStoreClient();     // null: not connected
Owned<StoreClient> getConnectedClient(); // throws IPilkClient_Exception if not connected

/// Returns the contents of an entry, or null if it does not exist.
IPropertyTree *readStoreEntry(IStoreBackend &backend, const std::string &entry);
