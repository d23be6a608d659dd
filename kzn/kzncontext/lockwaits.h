#pragma once

#include "platform/store/store.h"

#include <map>
#include <string>
#include <vector>

// Runs keep locks of the cluster store until they end. Two runs that each need a lock of the other would wait for ever.
// So a run that waits tells the others about it, and looks whether they wait for each other.

struct WaitingRun
{
    std::string name;                     // the id of its workunit
    std::string wanted;                   // the path of the lock
    bool wantsToWrite = false;            // else it waits for a writer only
    bool canStartOver = false;            // after giving up its locks
    std::string stalePersist, staleBuild; // if it has to build a persist: which one, and what was there
    std::map<std::string, bool> held;     // locks by path; true: for writing
};

/// One run's entry in the list of those that wait. It is gone when the run has the lock, and when its process ends.
class WaitNotice
{
public:
    void tell(const WaitingRun &run);

private:
    Owned<IRemoteConnection> entry;
};

std::vector<WaitingRun> listWaitingRuns();

/// Of the runs that wait for each other, this one among them, the one that has to give way: preferably one that can
/// start over, and the last one by name. All of them find the same one. Null if this run can expect its lock.
const WaitingRun *findRunToGiveWay(const std::vector<WaitingRun> &waiting, const std::string &name);

/// Another run that holds the lock which this one waits for.
const WaitingRun *findHolder(const std::vector<WaitingRun> &waiting, const WaitingRun &run);
