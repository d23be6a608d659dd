// The handlers that the table names, by the file that defines them.
#pragma once

struct ControlCall;

// settings.cpp
void setAffinity(const ControlCall &call);
void setFieldTranslation(const ControlCall &call);
void setStepping(const ControlCall &call);

// queries.cpp
void getQuery(const ControlCall &call);
void getQueryWarningTime(const ControlCall &call);
void listActiveQueries(const ControlCall &call);
void listActivityMetrics(const ControlCall &call);
void listQueries(const ControlCall &call);
void listQueriesWithFiles(const ControlCall &call);
void listPackages(const ControlCall &call);

// querystats.cpp
void getQueryAggregates(const ControlCall &call);
void getQueryStats(const ControlCall &call);
void resetQueryStats(const ControlCall &call);

// store.cpp
void getState(const ControlCall &call);
void lockPilk(const ControlCall &call);
void reload(const ControlCall &call);
void resetGroups(const ControlCall &call);
void unlockPilk(const ControlCall &call);
void waitForReload(const ControlCall &call);

// files.cpp
void clearIndexCache(const ControlCall &call);
void closeExpired(const ControlCall &call);
void closeLocalExpired(const ControlCall &call);
void closeRemoteExpired(const ControlCall &call);
void getCacheInfo(const ControlCall &call);
void getIndexMetrics(const ControlCall &call);
void getNumFilesToProcess(const ControlCall &call);
void listFileOpenErrors(const ControlCall &call);
void resetAgentFiles(const ControlCall &call);
void resetIndexMetrics(const ControlCall &call);
void setCacheInfo(const ControlCall &call);

// process.cpp
void addUserMetric(const ControlCall &call);
void closedownNode(const ControlCall &call);
void getAlive(const ControlCall &call);
void getBuildVersion(const ControlCall &call);
void getClusterName(const ControlCall &call);
void getMemLocked(const ControlCall &call);
void getMemoryStats(const ControlCall &call);
void getMetrics(const ControlCall &call);
void getTimings(const ControlCall &call);
void getTopologyText(const ControlCall &call);
void getTopoServer(const ControlCall &call);
void lockMemory(const ControlCall &call);
void pauseEventRecording(const ControlCall &call);
void profile(const ControlCall &call);
void resetMetrics(const ControlCall &call);
void restartNode(const ControlCall &call);
void resumeEventRecording(const ControlCall &call);
void setSystemMonitor(const ControlCall &call);
void startEventRecording(const ControlCall &call);
void stopEventRecording(const ControlCall &call);
void unlockMemory(const ControlCall &call);
