#pragma once

#include "kzn/kzn/settings.h"

#include <atomic>
#include <string>

class IConstWorkUnit;
class IPropertyTree;
class StringBuffer;

/// A priority that other threads of a run may lower while packets are sent with it.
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

/// The options of a run. A query has one set, which is made from the process's settings. When the query is loaded, its
/// workunit and its query-set entry change the set. Each run has a copy, which its request or packet changes before the
/// run starts.
struct QueryOptions
{
    int priority = LowPriority;                      // from -1 (background) to 2
    mutable RunPriority dynPriority = {LowPriority}; // of this run; it can only be lowered
    // In ms; 0 means no limit.
    unsigned timeLimit = unsigned(defaultTimeLimit[LowPriority]);
    unsigned warnTimeLimit = unsigned(defaultWarnTimeLimit[LowPriority]);
    unsigned minTimeLimit = unsigned(defaultMinTimeLimit[LowPriority]);
    unsigned traceLimit = defaultTraceLimit; // rows that a trace keeps
    memsize_t memoryLimit = defaultMemoryLimit;

    // How many rows an activity reads ahead of its consumer when it starts; -1: all.
    int parallelJoinPreload = defaultParallelJoinPreload;
    int fullKeyedJoinPreload = defaultFullKeyedJoinPreload;
    int keyedJoinPreload = defaultKeyedJoinPreload;
    int concatPreload = defaultConcatPreload;
    int fetchPreload = defaultFetchPreload;
    int prefetchProjectPreload = defaultPrefetchProjectPreload;

    int bindCores = coresPerQuery;                     // 0: any number
    unsigned strandBlockSize = defaultStrandBlockSize; // in rows; 0 in a request: the default
    unsigned forceNumStrands = defaultForceNumStrands; // 0: the activity decides
    unsigned heapFlags = defaultHeapFlags;             // quirnmem::QuirnHeapFlags
    bool checkingHeap = defaultCheckingHeap;
    bool disableLocalOptimizations = defaultDisableLocalOptimizations;
    RecordTranslationMode enableFieldTranslation = fieldTranslationEnabled;
    bool stripWhitespaceFromStoredDataset = (defaultXmlReadFlags & 1) != 0;
    bool timeActivities = defaultTimeActivities;
    bool allSortsMaySpill = false;
    bool refusesBrokenFiles =
        false; // for data programs: files that were not delivered whole must not replace good data
    bool traceEnabled = defaultTraceEnabled;
    bool failOnLeaks = alwaysFailOnLeaks;
    bool collectFactoryStatistics = defaultCollectFactoryStatistics;
    bool collectRunStatistics = true; // add up what the activities of this run count; few requests show it
    bool noSeekBuildIndex = defaultNoSeekBuildIndex;
    bool parallelWorkflow = false;
    bool statsToWorkunit = false;
    bool executeDependenciesSequentially = defaultExecuteDependenciesSequentially;
    bool startInputsSequentially = defaultStartInputsSequentially;
    bool traceActivityCharacteristics = ::traceActivityCharacteristics;
    bool generateGlobalId = false; // for requests that have no id
    SinkMode sinkMode = defaultSinkMode;
    unsigned numWorkflowThreads = 1;

    // the query-set entry may be null
    void setFromWorkUnit(const IConstWorkUnit &workunit, const IPropertyTree *stateInfo);
    /// Options are attributes, or elements that begin with "_". Requests in XML may have attributes that are no
    /// options, unless they are similar to one.
    void setFromContext(const IPropertyTree &request, bool isXml = false);
    void setFromAgentLoggingFlags(unsigned loggingFlags); // the first byte of a packet's trace section
    void liftTimeLimits() { timeLimit = warnTimeLimit = minTimeLimit = 0; }
};

/// Returns whether an attribute of a request is neither an option nor part of a namespace.
bool isNoOption(const char *attribute);
/// Returns what is wrong with an option that the query sets, and its name, or an empty text.
std::string findWrongOption(const IConstWorkUnit &workunit, std::string &wrong);
/// Appends the section of docs/options.md about these options.
StringBuffer &describeQueryOptions(StringBuffer &out);
