// This process's session with the cluster store. It belongs to the process and not to a helper: one may be made while
// the one before it goes.
#pragma once

#include "platform/store/store.h"
#include "platform/threads/lock.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <memory>
#include <thread>

class PilkLink
{
public:
    bool isConnected() const { return connected.load(std::memory_order_acquire); }
    /// Waits for a store that others keep locked; one that is not there is not waited for. Logs why there is no
    /// connection.
    bool connect(unsigned timeoutMs);
    void disconnect();
    /// A store that was moved away, replaced or has dropped the session counts as lost. False while there is none.
    bool reconnectIfLost();
    /// Of the entry that tells others about this process. Nothing while there is no connection.
    template <class F> void changeStatus(F change)
    {
        LockScope block(crit);
        if (status) {
            change(*status->queryProperties());
            status->commitProperties();
        }
    }

private:
    void dropIfLost();

    CriticalSection crit;
    std::atomic<bool> connected{false};
    std::unique_ptr<CSDSServerStatus> status; // there while connected
};
PilkLink &queryPilkLink();

bool isPilkLocked(); ///< an operator keeps the node from connecting

/// How often the connection is looked at, in ms. Only tests change it.
extern std::atomic<unsigned> pilkCheckInterval;

/// Looks after the connection until it is stopped.
class CQuirnPilkConnectWatcher final : public Thread
{
public:
    CQuirnPilkConnectWatcher() : Thread("PilkWatcher") {}
    void stop();
    int run() override;

private:
    std::atomic<bool> aborted{false};
    std::atomic<std::thread::id> runner; // a subscriber that it tells may let go of the last helper, which stops it
    Semaphore abortSem;
};
