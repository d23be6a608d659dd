// This process's session with the store, as the rest of this library uses it.
#pragma once
#include "platform/store/backend.h"
#include "platform/store/nodegroup.h"
#include "platform/store/subscriptions.h"
#include <atomic>
#include <mutex>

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

    uint64_t nextConnection() { return (uint64_t(session) << 32) | ++connections; } // unlike those of any other session
    uint64_t takeIds(unsigned num);

private:
    Owned<IStoreBackend> backend;
    Linked<IGroup> servers;
    SessionId session;
    Owned<Subscriptions> subscriptions;
    std::atomic<bool> ended{false};
    std::atomic<uint32_t> connections{0};

    std::mutex idsLock; // ids are taken from the store in blocks
    uint64_t nextId = 0;
    uint64_t endOfIds = 0;
};

Owned<StoreClient> getStoreClient();     // null: not connected
Owned<StoreClient> getConnectedClient(); // IPilkClient_Exception instead

/// What an entry holds; null when there is none.
IPropertyTree *readStoreEntry(IStoreBackend &backend, const std::string &entry);
