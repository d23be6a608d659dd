// This process's session with the cluster store. It belongs to the process and not to a helper: one may be made while
// the one before it goes.
#pragma once

#include "platform/core/clock.h"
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
    /// For a run that nobody repeats: when the store was there before, waits until it is there again, for minutes. True
    /// while there is a connection.
    bool awaitReturn();
    /// Somebody who asked in that session (0: there was none) got no answer. The session ends, unless another one has
    /// begun: with the next one, all who watch the store look again.
    void noteUnanswered(SessionId asked);
    /// Grows by them. What was loaded meanwhile may lack something.
    unsigned countUnanswered() const { return unanswered; }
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
    std::atomic<bool> connected{false}, wasConnected{false}, isWaitTold{false};
    std::atomic<unsigned> unanswered{0};
    std::unique_ptr<CSDSServerStatus> status GUARDED_BY(crit); // there while connected
};
PilkLink &queryPilkLink();

bool isPilkLocked(); ///< an operator keeps the node from connecting

/// How often the connection is looked at, and the longest pause between tries to connect, in ms. Only tests change it.
extern std::atomic<unsigned> pilkCheckInterval;

/// Looks after the connection until it is stopped.
class CQuirnPilkConnectWatcher final : public Thread
{
public:
    CQuirnPilkConnectWatcher() : Thread("PilkWatcher") {}
    void stop();
    int run() override;

private:
    void waitForNextLook();
    void removeOldStatistics();

    std::atomic<bool> aborted{false};
    std::atomic<std::thread::id> runner; // a subscriber that it tells may let go of the last helper, which stops it
    Semaphore abortSem;
    ElapsedTimer sinceRemoval;
    unsigned pause = 0; // ms before the next try to connect
};
