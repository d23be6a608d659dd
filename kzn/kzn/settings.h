#pragma once
#include "kzn/kzn/setting.h"
#include "kzn/kzn/settingindex.h"
#include "kzn/kzn/sinkmode.h"
#include "platform/core/containers.h"
#include "platform/core/process.h"
#include "platform/core/text.h"
#include "platform/runtime/translationmode.h"
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

// The settings of the process. The table in kzn/kznmain/optiontable.cpp says which option sets each of them, its
// default and its meaning. The defaults are set as soon as the library is loaded. They are only given here if no option
// sets them. Texts, lists and maps never change after start-up. Times are in milliseconds unless the name says
// otherwise. Settings that a platform library reads itself (`traceLevel`, `numChannels`, `mtu_size`, ...) are declared
// by that library.

// The node.
extern StringBuffer quirnName;                                   // name of the process and its cluster; may be empty
extern StringBuffer fileNameServicePilk;                         // comma-separated list of cluster-store servers;
                                                                 // empty: none
extern StringArray allQuerySetNames;                             // in the order of the configuration, without
                                                                 // duplicates
extern std::vector<std::pair<unsigned, unsigned>> agentChannels; // channel, replication level
extern std::map<std::string, int> preferredClusters;             // priority by cluster name; empty: no cluster is
                                                                 // preferred
extern StringBuffer allowedPipePrograms;                         // programs that pipe activities may run
inline Setting<bool> localAgent;                                 // agent work runs inside this process, on one channel
inline Setting<bool> encryptInTransit;
inline Setting<unsigned> restarts;
inline Setting<bool> selfTestMode; // only set by tests
inline Setting<bool> adhocQuirn;   // a workunit-queue listener exists

// Directories. `queryDirectory` ends with a separator, the others do not.
extern StringBuffer pluginDirectory; // a list separated by ":"
extern StringBuffer queryDirectory;
extern StringBuffer spillDirectory;
extern StringBuffer logDirectory;
extern HardwareInfo hdwInfo;

// Defaults of a query's options.
inline Setting<uint64_t> defaultMemoryLimit;
inline Setting<uint64_t> defaultTimeLimit[NumPriorities];
inline Setting<uint64_t> defaultWarnTimeLimit[NumPriorities];
inline Setting<uint64_t> defaultMinTimeLimit[NumPriorities];
inline Setting<unsigned> defaultXmlReadFlags;
inline Setting<int> defaultParallelJoinPreload;
inline Setting<int> defaultConcatPreload;
inline Setting<int> defaultFetchPreload;
inline Setting<int> defaultFullKeyedJoinPreload;
inline Setting<int> defaultKeyedJoinPreload;
inline Setting<int> defaultPrefetchProjectPreload;
inline Setting<unsigned> defaultStrandBlockSize;
inline Setting<unsigned> defaultForceNumStrands;
inline Setting<unsigned> defaultHeapFlags; // no option sets it
inline Setting<bool> defaultCheckingHeap;
inline Setting<bool> defaultDisableLocalOptimizations;
inline Setting<int> coresPerQuery;
inline Setting<RecordTranslationMode> fieldTranslationEnabled = RecordTranslationMode::PayloadRemoveOnly;
inline Setting<bool> pretendAllOpt;
inline Setting<bool> traceActivityCharacteristics;
inline Setting<bool> defaultTimeActivities;
inline Setting<bool> defaultTraceEnabled;
inline Setting<unsigned> defaultTraceLimit;
inline Setting<bool> defaultCollectFactoryStatistics;
inline Setting<bool> defaultExecuteDependenciesSequentially;
inline Setting<bool> defaultStartInputsSequentially;
inline Setting<bool> defaultNoSeekBuildIndex;
inline Setting<bool> alwaysFailOnLeaks;
inline Setting<SinkMode> defaultSinkMode = SinkMode::Automatic;
inline Setting<bool> preloadOnceData;
inline Setting<bool> reloadRetriesFailed;
inline Setting<bool> allFilesDynamic;
inline Setting<bool> lockSuperFiles;
inline Setting<unsigned> statsExpiryTime; // seconds

// Graphs and activities.
inline Setting<unsigned> parallelLoopFlowLimit;
inline Setting<bool> traceStrands;
inline Setting<unsigned> maxEmptyLoopIterations;
inline Setting<unsigned> maxGraphLoopIterations;
inline Setting<unsigned> watchActivityId; // 0: none
inline Setting<bool> traceStartStop;
inline Setting<uint64_t> minimumInterestingActivityCycles;
inline Setting<unsigned> parallelAggregate;  // at least 1
inline Setting<bool> steppingEnabled = true; // only control commands change it

// Query contexts.
inline Setting<unsigned> readTimeout; // seconds
inline Setting<bool> enableHeartBeat;
inline Setting<bool> debugPermitted;
inline Setting<unsigned> socketCheckInterval;
inline Setting<unsigned> actResetLogPeriod; // seconds

// Packages, query sets and control.
inline Setting<unsigned> agentQueryReleaseDelaySeconds;
inline Setting<unsigned> parallelQueryLoadThreads; // at least 1
inline Setting<unsigned> maxLockAttempts;
inline Setting<unsigned> maxBlockSize;

// Listeners.
inline Setting<bool> logFullQueries;
inline Setting<bool> alwaysSendSummaryStats;
inline Setting<bool> blindLogging;
inline Setting<bool> trapTooManyActiveQueries;
inline Setting<unsigned> numRequestArrayThreads;
inline Setting<unsigned> numServerThreads;
inline Setting<int> leaveTime; // negative: as long as load balancers need, if there are any

// Packets and agent queues.
inline Setting<bool> blockedLocalAgent;
inline Setting<bool> acknowledgeAllRequests;
inline Setting<unsigned> packetAcknowledgeTimeout;
inline Setting<bool> traceThreadStartDelay;
inline Setting<int> adjustBGThreadNiceValue; // 0 to 19
inline Setting<bool> fastLaneQueue;
inline Setting<unsigned> numAgentThreads;
inline Setting<bool> checkCompleted;
inline Setting<bool> prestartAgentThreads;
inline Setting<bool> delaySubchannelPackets;
inline Setting<unsigned> IBYTIbufferSize;
inline Setting<unsigned> IBYTIbufferLifetime;
inline Setting<bool> mergeAgentStatistics;
inline Setting<bool> limitWaitingWorkers;
inline Setting<unsigned> testAgentFailure; // bits that make agents fail in certain ways, for tests

// Files and the file cache.
inline Setting<unsigned> callbackRetries;
inline Setting<unsigned> callbackTimeout;
inline Setting<bool> copyResources;
inline Setting<bool> useRemoteResources;
inline Setting<bool> checkFileDate;
inline Setting<bool> lazyOpen;
inline Setting<bool> alwaysTrustFormatCrcs;
inline Setting<bool> ignoreOrphans;
inline Setting<int> backgroundCopyClass; // Linux I/O priority class
inline Setting<int> backgroundCopyPrio;  // 0 to 7
inline Setting<bool> traceTranslations;
inline Setting<bool> useHardLink;
inline Setting<uint64_t> maxFileAgeNS[NumLocalities]; // all bits set: never
inline Setting<unsigned> maxFilesOpen[NumLocalities];
inline Setting<unsigned> minFilesOpen[NumLocalities];
inline Setting<bool> ignoreFileDateMismatches;
inline Setting<bool> ignoreFileSizeMismatches;
inline Setting<int> fileTimeFuzzySeconds;
inline Setting<unsigned> miscDebugTraceLevel;
inline Setting<bool> traceRemoteFiles;
inline Setting<unsigned> cacheReportPeriodSeconds;
inline Setting<uint64_t> minFreeDiskSpace; // bytes
inline Setting<bool> inMemoryKeysEnabled;

// Agent activities, and remote activities on the server.
inline Setting<unsigned> indexReadChunkSize; // bytes
inline Setting<unsigned> preabortKeyedJoinsThreshold;
inline Setting<unsigned> preabortIndexReadsThreshold;
inline Setting<uint64_t> continuationCompressThreshold; // bytes; 0: never
inline Setting<bool> simpleLocalKeyedJoins;
inline Setting<unsigned> minPayloadSize;
inline Setting<uint64_t> dynPriorityAdjustCycles; // 0: off
inline Setting<unsigned> lowTimeout;
inline Setting<unsigned> highTimeout;
inline Setting<unsigned> slaTimeout;
inline Setting<unsigned> perChannelFlowLimit;
