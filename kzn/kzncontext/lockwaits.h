#pragma once

#include "platform/store/store.h"

#include <map>
#include <string>
#include <vector>

// Runs keep locks of the cluster store until they end. Two runs that each need a lock of the other would wait for ever.
// So a run that waits publishes this, and checks whether runs wait for each other.

struct WaitingRun
{
    std::string name = {};                 // the id of its workunit
    std::string wanted = {};               // the path of the lock
    bool wantsToWrite = false;             // false: it only waits for a writer
    bool canStartOver = false;             // it can give up its locks and start over
    std::string stalePersist = {};         // the name of the persist that it has to build, if any
    std::string staleBuild = {};           // the build of this persist that it found
    std::map<std::string, bool> held = {}; // locks by path; true: for writing
    bool operator==(const WaitingRun &) const = default;
};

/// One run's entry in the list of runs that wait. The entry is removed when the run has the lock, or when its process
/// ends.
class WaitNotice
{
public:
    void tell(const WaitingRun &run);

private:
    Owned<IRemoteConnection> entry;
    WaitingRun told;
};

std::vector<WaitingRun> listWaitingRuns();

/// If this run and others wait for each other, returns the one that has to give way: preferably one that can start
/// over, and of those the last by name. All of them find the same one. Returns null if this run can expect to get its
/// lock.
const WaitingRun *findRunToGiveWay(const std::vector<WaitingRun> &waiting, const std::string &name);

/// Returns another run that holds the lock for which this one waits.
const WaitingRun *findHolder(const std::vector<WaitingRun> &waiting, const WaitingRun &run);
