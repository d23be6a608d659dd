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

// The settings of the process. The table in kzn/kznmain/optiontable.cpp says which option fills each one, its default
// and its meaning; defaults are in place as soon as the library is loaded. Texts, lists and maps never change after
// start-up. Times are milliseconds unless the name says otherwise. Settings that a platform library reads itself
// (`traceLevel`, `numChannels`, `mtu_size`, ...) are declared by that library.

// The node
extern StringBuffer quirnName;                                   // name of the process and its cluster; may be empty
extern StringBuffer fileNameServicePilk;                         // comma list of cluster-store servers; empty: none
extern StringArray allQuerySetNames;                             // in configuration order, each once
extern std::vector<std::pair<unsigned, unsigned>> agentChannels; // channel, replication level
extern std::map<std::string, int> preferredClusters;             // priority by cluster name; empty: none preferred
extern StringBuffer allowedPipePrograms;                         // programs that pipe activities may run
extern Setting<bool> localAgent;                                 // agent work runs inside this process, on one channel
extern Setting<bool> encryptInTransit;
extern Setting<unsigned> restarts;
extern Setting<bool> selfTestMode; // set by tests alone
extern Setting<bool> adhocQuirn;   // a workunit-queue listener exists

// Directories. `queryDirectory` ends in a separator, the others do not
extern StringBuffer pluginDirectory; // a list separated by ":"
extern StringBuffer queryDirectory;
extern StringBuffer spillDirectory;
extern StringBuffer tempDirectory;
extern StringBuffer logDirectory;
extern HardwareInfo hdwInfo;

// Defaults of a query's options
extern Setting<uint64_t> defaultMemoryLimit;
extern Setting<uint64_t> defaultTimeLimit[NumPriorities];
extern Setting<uint64_t> defaultWarnTimeLimit[NumPriorities];
extern Setting<uint64_t> defaultMinTimeLimit[NumPriorities];
extern Setting<unsigned> defaultXmlReadFlags;
extern Setting<int> defaultParallelJoinPreload;
extern Setting<int> defaultConcatPreload;
extern Setting<int> defaultFetchPreload;
extern Setting<int> defaultFullKeyedJoinPreload;
extern Setting<int> defaultKeyedJoinPreload;
extern Setting<int> defaultPrefetchProjectPreload;
extern Setting<unsigned> defaultStrandBlockSize;
extern Setting<unsigned> defaultForceNumStrands;
extern Setting<unsigned> defaultHeapFlags; // no option fills it
extern Setting<bool> defaultCheckingHeap;
extern Setting<bool> defaultDisableLocalOptimizations;
extern Setting<int> coresPerQuery;
extern Setting<RecordTranslationMode> fieldTranslationEnabled;
extern Setting<bool> pretendAllOpt;
extern Setting<bool> traceActivityCharacteristics;
extern Setting<bool> defaultTimeActivities;
extern Setting<bool> defaultTraceEnabled;
extern Setting<unsigned> defaultTraceLimit;
extern Setting<bool> defaultCollectFactoryStatistics;
extern Setting<bool> defaultExecuteDependenciesSequentially;
extern Setting<bool> defaultStartInputsSequentially;
extern Setting<bool> defaultNoSeekBuildIndex;
extern Setting<bool> alwaysFailOnLeaks;
extern Setting<SinkMode> defaultSinkMode;
extern Setting<bool> preloadOnceData;
extern Setting<bool> reloadRetriesFailed;
extern Setting<bool> allFilesDynamic;
extern Setting<bool> lockSuperFiles;
extern Setting<unsigned> statsExpiryTime; // seconds

// Graphs and activities
extern Setting<unsigned> parallelLoopFlowLimit;
extern Setting<bool> traceStrands;
extern Setting<unsigned> maxEmptyLoopIterations;
extern Setting<unsigned> maxGraphLoopIterations;
extern Setting<unsigned> watchActivityId; // 0: none
extern Setting<bool> traceStartStop;
extern Setting<uint64_t> minimumInterestingActivityCycles;
extern Setting<unsigned> parallelAggregate; // at least 1
extern Setting<bool> steppingEnabled;       // control commands alone change it

// Query contexts
extern Setting<unsigned> readTimeout; // seconds
extern Setting<bool> enableHeartBeat;
extern Setting<bool> debugPermitted;
extern Setting<unsigned> socketCheckInterval;
extern Setting<unsigned> actResetLogPeriod; // seconds

// Packages, query sets and control
extern Setting<unsigned> agentQueryReleaseDelaySeconds;
extern Setting<unsigned> parallelQueryLoadThreads; // at least 1
extern Setting<unsigned> maxLockAttempts;
extern Setting<unsigned> maxBlockSize;
extern Setting<unsigned> kestroveLookupTimeout;
extern Setting<uint64_t> memoryStatsInterval; // seconds

// Listeners
extern Setting<bool> logFullQueries;
extern Setting<bool> alwaysSendSummaryStats;
extern Setting<bool> blindLogging;
extern Setting<bool> trapTooManyActiveQueries;
extern Setting<unsigned> numRequestArrayThreads;
extern Setting<unsigned> numServerThreads;

// Packets and agent queues
extern Setting<bool> blockedLocalAgent;
extern Setting<bool> acknowledgeAllRequests;
extern Setting<unsigned> packetAcknowledgeTimeout;
extern Setting<bool> traceThreadStartDelay;
extern Setting<int> adjustBGThreadNiceValue; // 0 to 19
extern Setting<bool> fastLaneQueue;
extern Setting<unsigned> numAgentThreads;
extern Setting<bool> checkCompleted;
extern Setting<bool> prestartAgentThreads;
extern Setting<bool> delaySubchannelPackets;
extern Setting<unsigned> IBYTIbufferSize;
extern Setting<unsigned> IBYTIbufferLifetime;
extern Setting<bool> mergeAgentStatistics;
extern Setting<bool> limitWaitingWorkers;
extern Setting<unsigned> testAgentFailure; // bits that make agents misbehave, for tests

// Files and the file cache
extern Setting<unsigned> callbackRetries;
extern Setting<unsigned> callbackTimeout;
extern Setting<bool> copyResources;
extern Setting<bool> useRemoteResources;
extern Setting<bool> checkFileDate;
extern Setting<bool> lazyOpen;
extern Setting<bool> alwaysTrustFormatCrcs;
extern Setting<bool> ignoreOrphans;
extern Setting<int> backgroundCopyClass; // Linux I/O priority class
extern Setting<int> backgroundCopyPrio;  // 0 to 7
extern Setting<bool> traceTranslations;
extern Setting<bool> useHardLink;
extern Setting<uint64_t> maxFileAgeNS[NumLocalities]; // all bits set: never
extern Setting<unsigned> maxFilesOpen[NumLocalities];
extern Setting<unsigned> minFilesOpen[NumLocalities];
extern Setting<bool> ignoreFileDateMismatches;
extern Setting<bool> ignoreFileSizeMismatches;
extern Setting<int> fileTimeFuzzySeconds;
extern Setting<unsigned> miscDebugTraceLevel;
extern Setting<bool> traceRemoteFiles;
extern Setting<unsigned> cacheReportPeriodSeconds;
extern Setting<uint64_t> minFreeDiskSpace; // bytes
extern Setting<bool> inMemoryKeysEnabled;
extern Setting<unsigned> nodeCacheMB;
extern Setting<unsigned> leafCacheMB;
extern Setting<unsigned> blobCacheMB;

// Agent activities and remote activities on the server
extern Setting<unsigned> indexReadChunkSize; // bytes
extern Setting<unsigned> preabortKeyedJoinsThreshold;
extern Setting<unsigned> preabortIndexReadsThreshold;
extern Setting<uint64_t> continuationCompressThreshold; // bytes; 0: never
extern Setting<bool> simpleLocalKeyedJoins;
extern Setting<unsigned> minPayloadSize;
extern Setting<uint64_t> dynPriorityAdjustCycles; // 0: off
extern Setting<unsigned> lowTimeout;
extern Setting<unsigned> highTimeout;
extern Setting<unsigned> slaTimeout;
extern Setting<unsigned> perChannelFlowLimit;
