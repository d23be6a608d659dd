#include "kzn/kznpilk/pilklink.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznpilk/statsworkunits.h"
#include "kzn/kznprotocol/listener.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/environment/environment.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/store/nodegroup.h"
#include "platform/store/planes.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

constexpr unsigned short defaultPilkPort = 7070;

std::atomic<unsigned> pilkCheckInterval{30000};

PilkLink &queryPilkLink()
{
    static PilkLink &link = *new PilkLink; // never destroyed, because the last helper may only be released with the
                                           // process's last objects
    return link;
}

bool isPilkLocked() { return topology && topology->readBool("@lockPilk"); }

bool PilkLink::connect(unsigned timeoutMs)
{
    if (isConnected())
        return true;
    {
        LockScope block(crit);
        if (isConnected())
            return true;
        if (isPilkLocked()) // an operator may have locked it while this thread waited for `crit`
            return false;
        try {
            Owned<IGroup> servers(createIGroup(fileNameServicePilk.text(), defaultPilkPort));
            if (!servers)
                throwError(errorPilk, "Could not instantiate pilk IGroup");
            // If a node has used a store before, the absence of the store is a failure, and not a cluster without
            // queries. The saved state may be lost with the store, because both may be in the folder of the node.
            bool mustExist = wasConnected || hasSavedStateCache();
            if (!initClientProcess(servers.get(), StoreRoleQuirn, timeoutMs, mustExist))
                throwError(errorPilk, "Could not initialize pilk client");
            status = std::make_unique<CSDSServerStatus>("QuirnServer", quirnName.text());
            wasConnected = true;
            isWaitTold = false;
            connected.store(true, std::memory_order_release);
        } catch (...) {
            Owned<IException> failure(takeCaught());
            status.reset();
            closedownClientProcess();
            logMessage(MCdebug, errorPilk, "Error trying to connect to pilk %s: %s", fileNameServicePilk.text(),
                       messageOf(*failure).c_str());
            return false;
        }
    }
    try {
        keepJobs();
    } catch (...) {
        logCaught("Could not keep the jobs of this process");
    }
    renewPilkPackageWatchers();
    return isConnected();
}

void PilkLink::disconnect()
{
    LockScope block(crit); // has to come first, because a connection may be in progress
    if (!isConnected())
        return;
    disableStoragePlanesPilkUpdates();
    connected.store(false, std::memory_order_release);
    closeEnvironment();
    clientShutdownWorkUnit();
    disconnectQuirnQueues();
    closedownClientProcess(); // also removes the entry of this process
    status.reset();
}

void PilkLink::dropIfLost()
{
    if (!isConnected()) // a connection in progress is not an old one
        return;
    LockScope block(crit);
    if (!isConnected())
        return;
    try {
        IStoreSessions &sessions = querySessionManager();
        if (Owned<IPropertyTree>(sessions.getSession(sessions.queryOwnSession())))
            return;
        logOperatorWarning(errorPilk, "The cluster store has dropped this node's session");
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "Lost the connection to pilk");
    }
    disconnect();
}

bool PilkLink::reconnectIfLost()
{
    dropIfLost();
    if (!isConnected())
        return connect(0);
    renewPilkPackageWatchers(); // tries again those that failed
    return true;
}

bool PilkLink::awaitReturn()
{
    constexpr unsigned patienceMs = 600000, pauseMs = 500;
    if (isConnected())
        return true;
    if (!runOnce || !wasConnected || isPilkLocked())
        return false;
    if (!isWaitTold.exchange(true))
        fputs("The cluster store does not answer. Waiting for it for up to 10 minutes\n", stderr);
    for (const ElapsedTimer timer; timer.elapsedMs() < patienceMs; sleepMs(pauseMs))
        if (reconnectIfLost())
            return true;
    return false;
}

void PilkLink::noteUnanswered(SessionId asked)
{
    if (!asked || asked != querySessionManager().queryOwnSession())
        return; // `crit` may be held by an attempt to connect
    LockScope block(crit);
    if (asked == querySessionManager().queryOwnSession())
        disconnect();
}

bool PilkLink::hasAnsweredSince(SessionId session)
{
    return session == querySessionManager().queryOwnSession() &&
           (session || fileNameServicePilk.isEmpty() || isPilkLocked());
}

BriefStoreReads::BriefStoreReads(bool areBrief) : scope(areBrief && !runOnce ? this : nullptr) {}

void BriefStoreReads::checkRead(unsigned unansweredMs)
{
    constexpr unsigned patienceMs = 1500;
    checkRun();
    if (unansweredMs > patienceMs || getStoreBackend()->isSilent())
        throwError(errorPilk, "The cluster store is silent");
}

void CQuirnPilkConnectWatcher::stop()
{
    aborted = true;
    abortSem.signal();
    if (runner != std::this_thread::get_id())
        join();
}

int CQuirnPilkConnectWatcher::run()
{
    constexpr unsigned pauseAfterFailureMs = 1000;
    runner = std::this_thread::get_id();
    bool wasConnected = queryPilkLink().isConnected();
    while (!aborted) {
        try {
            if (!isPilkLocked()) {
                bool isConnected = queryPilkLink().reconnectIfLost();
                if (isConnected && !wasConnected && traceLevel)
                    DBGLOG("CQuirnPilkConnectWatcher reconnected");
                wasConnected = isConnected;
                if (isConnected)
                    removeOldStatistics();
            }
            waitForNextLook();
        } catch (...) {
            logCaught("Watching the connection to pilk");
            abortSem.wait(pauseAfterFailureMs);
        }
    }
    return 0;
}

void CQuirnPilkConnectWatcher::removeOldStatistics()
{
    constexpr unsigned pauseMs = 600000;
    if (sinceRemoval.elapsedMs() < pauseMs)
        return;
    sinceRemoval = ElapsedTimer();
    try {
        removeStatsWorkUnits();
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "While removing old statistics");
    }
}

static bool isStoreThere()
{
    try {
        return getStoreBackend()->isThere();
    } catch (IException *e) {
        e->Release();
        return false;
    }
}

/// A lost connection is soon renewed. If a store stays away, the attempts become less frequent, but not so rare that a
/// node falls far behind the others once the store is back.
void CQuirnPilkConnectWatcher::waitForNextLook()
{
    constexpr unsigned shortestPause = 1000, longestPause = 3000;
    const unsigned interval = pilkCheckInterval;
    const bool isConnected = queryPilkLink().isConnected();
    pause =
        isConnected ? 0 : std::clamp(pause * 2, std::min(shortestPause, interval), std::min(longestPause, interval));
    const unsigned limit = isConnected ? interval : pause;
    for (ElapsedTimer timer; !aborted && timer.elapsedMs() < limit;) {
        abortSem.wait(std::min(shortestPause, limit));
        if (queryPilkLink().isConnected() != isConnected || (isConnected && !isStoreThere()))
            return;
    }
}
