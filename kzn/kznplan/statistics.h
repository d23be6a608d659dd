#pragma once

// The sets of statistics that the kinds of activities count, and those of requests. Reports follow the order of a set,
// in which each statistic has the first place that it was given.

#include "platform/observe/statistics.h"

inline constexpr StatisticsMapping actStatistics{StWhenFirstRow,
                                                 StTimeElapsed,
                                                 StTimeDependencies,
                                                 StTimeLocalExecute,
                                                 StTimeTotalExecute,
                                                 StSizeMaxRowSize,
                                                 StNumRowsProcessed,
                                                 StNumSlaves,
                                                 StNumStarts,
                                                 StNumStops,
                                                 StNumStrands,
                                                 StNumScansPerRow,
                                                 StNumAllocations,
                                                 StNumAllocationScans,
                                                 StWhenStarted,
                                                 StTimeStart,
                                                 StCycleStartCycles,
                                                 StTimeFirstExecute,
                                                 StCycleDependenciesCycles,
                                                 StCycleLocalExecuteCycles,
                                                 StCycleTotalExecuteCycles,
                                                 StEnumActivityCharacteristics};

// ---- Parts of the sets below ----

inline constexpr StatisticsMapping indexSearch{StNumIndexSeeks,         StNumIndexScans,     StNumIndexWildSeeks,
                                               StNumIndexSkips,         StNumIndexNullSkips, StNumIndexMerges,
                                               StNumIndexMergeCompares, StNumPreFiltered,    StNumPostFiltered,
                                               StNumIndexAccepted,      StNumIndexRejected};
inline constexpr StatisticsMapping indexNodes{StNumBlobCacheHits,     StNumLeafCacheHits,     StNumNodeCacheHits,
                                              StNumBlobCacheAdds,     StNumLeafCacheAdds,     StNumNodeCacheAdds,
                                              StCycleBlobLoadCycles,  StCycleLeafLoadCycles,  StCycleNodeLoadCycles,
                                              StCycleBlobReadCycles,  StCycleLeafReadCycles,  StCycleNodeReadCycles,
                                              StCycleBlobFetchCycles, StCycleLeafFetchCycles, StCycleNodeFetchCycles};
/// Agents send these instead of the cycles.
inline constexpr StatisticsMapping indexNodeTimes{StTimeBlobLoad,  StTimeLeafLoad,  StTimeNodeLoad,
                                                  StTimeBlobRead,  StTimeLeafRead,  StTimeNodeRead,
                                                  StTimeBlobFetch, StTimeLeafFetch, StTimeNodeFetch};
inline constexpr StatisticsMapping indexBlooms{StNumBloomAccepts, StNumBloomRejects, StNumBloomSkips};
inline constexpr StatisticsMapping indexFetches{StNumNodeDiskFetches, StNumLeafDiskFetches, StNumBlobDiskFetches};
inline constexpr StatisticsMapping indexWaits{StCycleIndexCacheBlockedCycles, StTimeIndexCacheBlocked};
inline constexpr StatisticsMapping indexReading{indexNodes, indexNodeTimes, indexBlooms, indexWaits, indexFetches};
inline constexpr StatisticsMapping diskReading{StNumDiskRowsRead, StNumDiskSeeks, StNumDiskAccepted};
inline constexpr StatisticsMapping agentTraffic{
    StSizeAgentReply, StTimeAgentWait,    StTimeAgentQueue,    StTimeAgentProcess,     StTimeIBYTIDelay,
    StNumAckRetries,  StNumAgentRequests, StSizeAgentRequests, StSizeContinuationData, StNumContinuationRequests};
inline constexpr StatisticsMapping webCalls{StTimeSoapcall, StTimeSoapcallDNS, StTimeSoapcallConnect,
                                            StNumSoapcallConnectFailures};
inline constexpr StatisticsMapping socketTraffic{StNumSocketWrites, StSizeSocketWrite, StTimeSocketWriteIO,
                                                 StNumSocketReads,  StSizeSocketRead,  StTimeSocketReadIO};
inline constexpr StatisticsMapping runCosts{StWhenFirstRow,   StTimeLocalExecute,   StSizeMaxRowSize,
                                            StNumAllocations, StNumAllocationScans, StCycleLocalExecuteCycles};

// ---- Of activities ----

inline constexpr StatisticsMapping joinStatistics{actStatistics, StNumAtmostTriggered};
inline constexpr StatisticsMapping keyedJoinStatistics{joinStatistics,     StNumServerCacheHits, indexSearch,
                                                       StNumIndexRowsRead, diskReading,          indexReading,
                                                       StNumDiskRejected,  agentTraffic};
inline constexpr StatisticsMapping indexStatistics{actStatistics, StNumServerCacheHits, indexSearch,
                                                   indexReading,  StNumIndexRowsRead,   agentTraffic};
inline constexpr StatisticsMapping diskStatistics{actStatistics, StNumServerCacheHits, diskReading, StNumDiskRejected,
                                                  agentTraffic};
/// For the activities of agents.
inline constexpr StatisticsMapping diskAgentStatistics{diskReading, StNumDiskRejected};
inline constexpr StatisticsMapping indexAgentStats{indexSearch, indexNodes, indexFetches, indexBlooms,
                                                   StNumIndexRowsRead};
inline constexpr StatisticsMapping soapStatistics{actStatistics, webCalls};
inline constexpr StatisticsMapping groupStatistics{actStatistics, StNumGroups, StNumGroupMax};
inline constexpr StatisticsMapping sortStatistics{actStatistics, StTimeSortElapsed};
inline constexpr StatisticsMapping indexWriteStatistics{actStatistics, StNumDuplicateKeys, StNumLeafCacheAdds,
                                                        StNumNodeCacheAdds, StNumBlobCacheAdds};

/// For a whole request, and for a query over all of its runs.
inline constexpr StatisticsMapping accumulatedStatistics{
    runCosts,          StNumAtmostTriggered, StNumServerCacheHits, indexSearch,        StNumIndexRowsRead,
    diskReading,       indexNodes,           indexNodeTimes,       indexBlooms,        indexFetches,
    StNumDiskRejected, StSizeAgentReply,     StTimeAgentWait,      webCalls,           StNumGroups,
    StTimeSortElapsed, StNumDuplicateKeys,   StTimeAgentQueue,     StTimeAgentProcess, StTimeIBYTIDelay,
    socketTraffic,     indexWaits,           agentTraffic,         StTimeDelayed,      StTimeQueryConsume};
/// The part of them that no activity of the server counts.
inline constexpr StatisticsMapping requestOnlyStatistics{StTimeDelayed, StTimeQueryConsume};
