#include "kzn/kzn/settings.h"

// Numbers start at 0 here: applyOptionDefaults gives them the defaults of the option table when the library is loaded.
// A value stands here only where the table has an action in place of a variable, or no option at all.

StringBuffer quirnName, fileNameServicePilk;
StringArray allQuerySetNames;
std::vector<std::pair<unsigned, unsigned>> agentChannels;
std::map<std::string, int> preferredClusters;
StringBuffer allowedPipePrograms;
Setting<bool> localAgent, encryptInTransit;
Setting<unsigned> restarts;
Setting<bool> selfTestMode, adhocQuirn;

StringBuffer pluginDirectory, queryDirectory, spillDirectory, tempDirectory, logDirectory;
HardwareInfo hdwInfo;

Setting<uint64_t> defaultMemoryLimit;
Setting<uint64_t> defaultTimeLimit[NumPriorities];
Setting<uint64_t> defaultWarnTimeLimit[NumPriorities];
Setting<uint64_t> defaultMinTimeLimit[NumPriorities];
Setting<unsigned> defaultXmlReadFlags;
Setting<int> defaultParallelJoinPreload, defaultConcatPreload, defaultFetchPreload, defaultFullKeyedJoinPreload,
    defaultKeyedJoinPreload, defaultPrefetchProjectPreload;
Setting<unsigned> defaultStrandBlockSize, defaultForceNumStrands, defaultHeapFlags;
Setting<bool> defaultCheckingHeap, defaultDisableLocalOptimizations;
Setting<int> coresPerQuery;
Setting<RecordTranslationMode> fieldTranslationEnabled = RecordTranslationMode::PayloadRemoveOnly;
Setting<bool> pretendAllOpt, traceActivityCharacteristics, defaultTimeActivities, defaultTraceEnabled;
Setting<unsigned> defaultTraceLimit;
Setting<bool> defaultCollectFactoryStatistics, defaultExecuteDependenciesSequentially, defaultStartInputsSequentially,
    defaultNoSeekBuildIndex, alwaysFailOnLeaks;
Setting<SinkMode> defaultSinkMode = SinkMode::Automatic;
Setting<bool> preloadOnceData, reloadRetriesFailed, allFilesDynamic, lockSuperFiles;
Setting<unsigned> statsExpiryTime;

Setting<unsigned> parallelLoopFlowLimit;
Setting<bool> traceStrands;
Setting<unsigned> maxEmptyLoopIterations, maxGraphLoopIterations, watchActivityId;
Setting<bool> traceStartStop;
Setting<uint64_t> minimumInterestingActivityCycles;
Setting<unsigned> parallelAggregate;
Setting<bool> steppingEnabled = true;

Setting<unsigned> readTimeout;
Setting<bool> enableHeartBeat, debugPermitted;
Setting<unsigned> socketCheckInterval, actResetLogPeriod;

Setting<unsigned> agentQueryReleaseDelaySeconds, parallelQueryLoadThreads, maxLockAttempts, maxBlockSize,
    kestroveLookupTimeout;
Setting<uint64_t> memoryStatsInterval;

Setting<bool> logFullQueries, alwaysSendSummaryStats, blindLogging, trapTooManyActiveQueries;
Setting<unsigned> numRequestArrayThreads, numServerThreads;

Setting<bool> blockedLocalAgent, acknowledgeAllRequests;
Setting<unsigned> packetAcknowledgeTimeout;
Setting<bool> traceThreadStartDelay;
Setting<int> adjustBGThreadNiceValue;
Setting<bool> fastLaneQueue;
Setting<unsigned> numAgentThreads;
Setting<bool> checkCompleted, prestartAgentThreads, delaySubchannelPackets;
Setting<unsigned> IBYTIbufferSize, IBYTIbufferLifetime;
Setting<bool> mergeAgentStatistics, limitWaitingWorkers;
Setting<unsigned> testAgentFailure;

Setting<unsigned> callbackRetries, callbackTimeout;
Setting<bool> copyResources, useRemoteResources, checkFileDate, lazyOpen, alwaysTrustFormatCrcs, ignoreOrphans;
Setting<int> backgroundCopyClass, backgroundCopyPrio;
Setting<bool> traceTranslations, useHardLink;
Setting<uint64_t> maxFileAgeNS[NumLocalities];
Setting<unsigned> maxFilesOpen[NumLocalities], minFilesOpen[NumLocalities];
Setting<bool> ignoreFileDateMismatches, ignoreFileSizeMismatches;
Setting<int> fileTimeFuzzySeconds;
Setting<unsigned> miscDebugTraceLevel;
Setting<bool> traceRemoteFiles;
Setting<unsigned> cacheReportPeriodSeconds;
Setting<uint64_t> minFreeDiskSpace;
Setting<bool> inMemoryKeysEnabled;
Setting<unsigned> nodeCacheMB, leafCacheMB, blobCacheMB;

Setting<unsigned> indexReadChunkSize, preabortKeyedJoinsThreshold, preabortIndexReadsThreshold;
Setting<uint64_t> continuationCompressThreshold;
Setting<bool> simpleLocalKeyedJoins;
Setting<unsigned> minPayloadSize;
Setting<uint64_t> dynPriorityAdjustCycles;
Setting<unsigned> lowTimeout, highTimeout, slaTimeout, perChannelFlowLimit;
