// This process's session with the cluster store. It belongs to the process, and not to a helper, because a new helper
// may be created while the previous one is being destroyed.
#pragma once

#include "platform/core/clock.h"
#include "platform/store/backend.h"
#include "platform/threads/lock.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <memory>
#include <thread>

class PilkLink
{
public:
    bool isConnected() const { return connected.load(std::memory_order_acquire); }
    /// Waits for a store that others keep locked, but not for one that does not exist. Logs why there is no connection.
    bool connect(unsigned timeoutMs);
    void disconnect();
    /// A store that was moved, replaced or has dropped the session counts as lost. Returns false while there is no
    /// connection.
    bool reconnectIfLost();
    /// For a run that nothing repeats. If the store was there before, waits up to some minutes for its return. Returns
    /// whether there is a connection.
    bool awaitReturn();
    /// Notes that a question in that session got no answer. The session ends, unless another one has begun. With the
    /// next session, everything that watches the store reads it again.
    void noteUnanswered(SessionId asked);
    /// Returns whether the store has answered all that was loaded since this was the session. Without a session (0),
    /// nobody may have expected an answer.
    static bool hasAnsweredSince(SessionId session);
    /// Changes the entry with which other processes see this one. Does nothing while there is no connection.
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
    std::unique_ptr<CSDSServerStatus> status GUARDED_BY(crit); // set while connected
};
PilkLink &queryPilkLink();

/// For what a request reads from the store if it can do without. While it exists, the reads of this thread end when the
/// database is silent, with errorPilk, and when the request has to end. The session goes on.
class BriefStoreReads final : private IStoreReadCheck
{
public:
    explicit BriefStoreReads(bool areBrief);

private:
    void checkRead(unsigned unansweredMs) override;

    const StoreReadScope scope;
};

bool isPilkLocked(); ///< an operator prevents the node from connecting

/// How often the connection is checked, and the longest pause between attempts to connect, in ms. Only tests change it.
extern std::atomic<unsigned> pilkCheckInterval;

/// Monitors the connection until it is stopped.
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
    std::atomic<std::thread::id> runner; // a subscriber that this thread calls may release the last helper, which stops
                                         // this thread
    Semaphore abortSem;
    ElapsedTimer sinceRemoval;
    unsigned pause = 0; // ms before the next attempt to connect
};
