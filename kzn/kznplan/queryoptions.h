#pragma once

#include "kzn/kzn/settings.h"

#include <atomic>

class IConstWorkUnit;
class IPropertyTree;

/// A priority that other threads of a run lower while packets are sent with it.
class RunPriority
{
public:
    RunPriority(int initial) : value(initial) {}
    RunPriority(const RunPriority &other) : value(other) {}
    RunPriority &operator=(const RunPriority &other) { return *this = int(other); }
    RunPriority &operator=(int changed)
    {
        value.store(changed, std::memory_order_relaxed);
        return *this;
    }
    operator int() const { return value.load(std::memory_order_relaxed); }

private:
    std::atomic<int> value;
};

/// Threads for which the request of a run asks, until the run has ended. It gets at most as many as there are cores,
/// and all runs of the node together twice as many.
class AskedThreads
{
public:
    AskedThreads() = default;
    AskedThreads(const AskedThreads &) = delete;
    AskedThreads &operator=(const AskedThreads &) = delete;
    ~AskedThreads();
    /// What it gets: when there is no room for more, what the query has on its `own`.
    unsigned limit(unsigned asked, unsigned own);

private:
    unsigned taken = 0;
};

/// What governs a run. A query has one set, made from the process's settings and changed by its workunit and query-set
/// entry when it is loaded; each run has a copy, changed by its request or packet before it starts.
struct QueryOptions
{
    int priority = LowPriority;                      // -1 background to 2
    mutable RunPriority dynPriority = {LowPriority}; // of this run; only ever lowered
    // ms, 0 = none
    unsigned timeLimit = unsigned(defaultTimeLimit[LowPriority]);
    unsigned warnTimeLimit = unsigned(defaultWarnTimeLimit[LowPriority]);
    unsigned minTimeLimit = unsigned(defaultMinTimeLimit[LowPriority]);
    unsigned traceLimit = defaultTraceLimit; // rows that a trace keeps
    memsize_t memoryLimit = defaultMemoryLimit;

    // Rows that an activity reads ahead of its consumer when it starts; -1: all
    int parallelJoinPreload = defaultParallelJoinPreload;
    int fullKeyedJoinPreload = defaultFullKeyedJoinPreload;
    int keyedJoinPreload = defaultKeyedJoinPreload;
    int concatPreload = defaultConcatPreload;
    int fetchPreload = defaultFetchPreload;
    int prefetchProjectPreload = defaultPrefetchProjectPreload;

    int bindCores = coresPerQuery;                     // 0 = any
    unsigned strandBlockSize = defaultStrandBlockSize; // rows; 0 in a request = the default
    unsigned forceNumStrands = defaultForceNumStrands; // 0 = as the activity says
    unsigned heapFlags = defaultHeapFlags;             // quirnmem::QuirnHeapFlags
    bool checkingHeap = defaultCheckingHeap;
    bool disableLocalOptimizations = defaultDisableLocalOptimizations;
    RecordTranslationMode enableFieldTranslation = fieldTranslationEnabled;
    bool stripWhitespaceFromStoredDataset = (defaultXmlReadFlags & 1) != 0;
    bool timeActivities = defaultTimeActivities;
    bool allSortsMaySpill = false;
    bool traceEnabled = defaultTraceEnabled;
    bool failOnLeaks = alwaysFailOnLeaks;
    bool collectFactoryStatistics = defaultCollectFactoryStatistics;
    bool noSeekBuildIndex = defaultNoSeekBuildIndex;
    bool parallelWorkflow = false;
    bool statsToWorkunit = false;
    bool executeDependenciesSequentially = defaultExecuteDependenciesSequentially;
    bool startInputsSequentially = defaultStartInputsSequentially;
    bool traceActivityCharacteristics = ::traceActivityCharacteristics;
    bool generateGlobalId = false; // for requests that bring none
    SinkMode sinkMode = defaultSinkMode;
    unsigned numWorkflowThreads = 1;

    void setFromWorkUnit(const IConstWorkUnit &workunit, const IPropertyTree *stateInfo); // the entry may be null
    /// False: the request is null or holds neither attributes nor elements that begin with "_", as all options do.
    bool setFromContext(const IPropertyTree *request, AskedThreads &askedThreads);
    void setFromAgentLoggingFlags(unsigned loggingFlags); // the first byte of a packet's trace section
    /// Also gives the three time limits the defaults of that priority.
    void updateDynPriority(int newPriority);
};
