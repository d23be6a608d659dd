// Statistics: the kinds, the collections that hot code counts in, and the gatherers that create reports.
#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <bit>
#include <cstdint>
#include <initializer_list>
#include <memory>

class ISpan;
class MemoryBuffer;

/// The prefix of a kind tells its unit and how values are merged.
///
/// - StNum is a count, StSize bytes, StTime nanoseconds and StCycle processor cycles. These are added up.
/// - StWhen is in microseconds since 1970, and 0 means "not set". The earliest value is kept, but for StWhenFinished
///   the latest.
/// - StEnum is a set of bits, which are combined by "or".
///
/// A few kinds keep the largest value instead. See queryMergeMode.
///
/// StTimeX and StCycleXCycles are the same measure. Hot code counts cycles. Reports and other nodes get only the time.
///
/// Nodes send these values to each other. So only append new kinds, and never change the numbers.
#define STATISTIC_KINDS(KIND)                                                                                          \
    /* runs, graphs and activities; memory is that of the process */                                                   \
    KIND(StWhenStarted)                                                                                                \
    KIND(StWhenFinished)                                                                                               \
    KIND(StWhenFirstRow)                                                                                               \
    KIND(StTimeElapsed)      /* a whole run, graph or workflow item */                                                 \
    KIND(StTimeDelayed)      /* sleeping until the minimum time of a run is over */                                    \
    KIND(StTimeQueryConsume) /* reading and parsing the request */                                                     \
    KIND(StTimeUser)                                                                                                   \
    KIND(StTimeSystem)                                                                                                 \
    KIND(StNumContextSwitches)                                                                                         \
    KIND(StSizeMemory)                                                                                                 \
    KIND(StSizePeakMemory)                                                                                             \
    KIND(StTimeStart)                                                                                                  \
    KIND(StCycleStartCycles)                                                                                           \
    KIND(StTimeDependencies)                                                                                           \
    KIND(StCycleDependenciesCycles)                                                                                    \
    KIND(StTimeFirstExecute) /* until the first row */                                                                 \
    KIND(StTimeLocalExecute) /* the activity without its inputs */                                                     \
    KIND(StCycleLocalExecuteCycles)                                                                                    \
    KIND(StTimeTotalExecute) /* the activity with its inputs */                                                        \
    KIND(StCycleTotalExecuteCycles)                                                                                    \
    KIND(StNumRowsProcessed)                                                                                           \
    KIND(StNumStarts)                                                                                                  \
    KIND(StNumStops)  /* always equal to StNumStarts */                                                                \
    KIND(StNumSlaves) /* 1 after the first start */                                                                    \
    KIND(StNumStrands)                                                                                                 \
    KIND(StEnumActivityCharacteristics)                                                                                \
    /* row memory */                                                                                                   \
    KIND(StSizeMaxRowSize)                                                                                             \
    KIND(StNumAllocations)                                                                                             \
    KIND(StNumAllocationScans) /* how often a heap took another page */                                                \
    KIND(StNumScansPerRow)     /* the scans divided by the rows, rounded down */                                       \
    /* relational activities */                                                                                        \
    KIND(StTimeSortElapsed)                                                                                            \
    KIND(StNumGroups)                                                                                                  \
    KIND(StNumGroupMax)                                                                                                \
    KIND(StNumAtmostTriggered) /* groups that ATMOST dropped */                                                        \
    /* index reading */                                                                                                \
    KIND(StNumServerCacheHits) /* reads answered in the server */                                                      \
    KIND(StNumIndexSeeks)                                                                                              \
    KIND(StNumIndexScans)                                                                                              \
    KIND(StNumIndexWildSeeks)                                                                                          \
    KIND(StNumIndexSkips)                                                                                              \
    KIND(StNumIndexNullSkips)                                                                                          \
    KIND(StNumIndexMerges)                                                                                             \
    KIND(StNumIndexMergeCompares)                                                                                      \
    KIND(StNumPreFiltered)                                                                                             \
    KIND(StNumPostFiltered)                                                                                            \
    KIND(StNumIndexAccepted) /* rows that the helper kept */                                                           \
    KIND(StNumIndexRejected) /* rows that it dropped */                                                                \
    KIND(StNumIndexRowsRead) /* accepted and rejected rows */                                                          \
    KIND(StNumBloomAccepts)                                                                                            \
    KIND(StNumBloomRejects)                                                                                            \
    KIND(StNumBloomSkips)                                                                                              \
    /* index node caches: Load is everything, Read is from disk, Fetch is the system call */                           \
    KIND(StNumNodeCacheHits)                                                                                           \
    KIND(StNumLeafCacheHits)                                                                                           \
    KIND(StNumBlobCacheHits)                                                                                           \
    KIND(StNumNodeCacheAdds)                                                                                           \
    KIND(StNumLeafCacheAdds)                                                                                           \
    KIND(StNumBlobCacheAdds)                                                                                           \
    KIND(StNumNodeDiskFetches)                                                                                         \
    KIND(StNumLeafDiskFetches)                                                                                         \
    KIND(StNumBlobDiskFetches)                                                                                         \
    KIND(StTimeNodeLoad)                                                                                               \
    KIND(StCycleNodeLoadCycles)                                                                                        \
    KIND(StTimeLeafLoad)                                                                                               \
    KIND(StCycleLeafLoadCycles)                                                                                        \
    KIND(StTimeBlobLoad)                                                                                               \
    KIND(StCycleBlobLoadCycles)                                                                                        \
    KIND(StTimeNodeRead)                                                                                               \
    KIND(StCycleNodeReadCycles)                                                                                        \
    KIND(StTimeLeafRead)                                                                                               \
    KIND(StCycleLeafReadCycles)                                                                                        \
    KIND(StTimeBlobRead)                                                                                               \
    KIND(StCycleBlobReadCycles)                                                                                        \
    KIND(StTimeNodeFetch)                                                                                              \
    KIND(StCycleNodeFetchCycles)                                                                                       \
    KIND(StTimeLeafFetch)                                                                                              \
    KIND(StCycleLeafFetchCycles)                                                                                       \
    KIND(StTimeBlobFetch)                                                                                              \
    KIND(StCycleBlobFetchCycles)                                                                                       \
    KIND(StTimeIndexCacheBlocked)                                                                                      \
    KIND(StCycleIndexCacheBlockedCycles)                                                                               \
    /* files */                                                                                                        \
    KIND(StNumDiskRowsRead)                                                                                            \
    KIND(StNumDiskSeeks) /* fetches by position */                                                                     \
    KIND(StNumDiskAccepted)                                                                                            \
    KIND(StNumDiskRejected)                                                                                            \
    KIND(StNumDuplicateKeys)                                                                                           \
    KIND(StSizeOffsetBranches)                                                                                         \
    KIND(StSizeBranchMemory)                                                                                           \
    KIND(StSizeLeafMemory)                                                                                             \
    KIND(StNumFileReads)                                                                                               \
    KIND(StSizeFileRead)                                                                                               \
    KIND(StTimeFileReadIO)                                                                                             \
    KIND(StNumFileWrites)                                                                                              \
    KIND(StSizeFileWrite)                                                                                              \
    KIND(StTimeFileWriteIO)                                                                                            \
    /* agent traffic */                                                                                                \
    KIND(StSizeAgentReply)                                                                                             \
    KIND(StTimeAgentWait)    /* waiting of the server */                                                               \
    KIND(StTimeAgentQueue)   /* in the agent's work queue */                                                           \
    KIND(StTimeAgentProcess) /* from finding the query to the end of the work */                                       \
    KIND(StTimeIBYTIDelay)   /* held back */                                                                           \
    KIND(StNumAckRetries)    /* requests sent again because no acknowledgement came */                                 \
    KIND(StNumAgentRequests)                                                                                           \
    KIND(StSizeAgentRequests)                                                                                          \
    KIND(StSizeContinuationData)    /* the continuation blocks of replies */                                           \
    KIND(StNumContinuationRequests) /* replies that were continued */                                                  \
    /* clients and services */                                                                                         \
    KIND(StTimeSoapcall)                                                                                               \
    KIND(StTimeSoapcallDNS)                                                                                            \
    KIND(StTimeSoapcallConnect)                                                                                        \
    KIND(StNumSoapcallConnectFailures)                                                                                 \
    KIND(StNumSocketReads)                                                                                             \
    KIND(StSizeSocketRead)                                                                                             \
    KIND(StTimeSocketReadIO)                                                                                           \
    KIND(StNumSocketWrites)                                                                                            \
    KIND(StSizeSocketWrite)                                                                                            \
    KIND(StTimeSocketWriteIO)                                                                                          \
    KIND(StNumSectionRuns) /* calls of a named section */

#define STATISTIC_ENTRY(kind) kind,
enum StatisticKind : uint16_t
{
    STATISTIC_KINDS(STATISTIC_ENTRY) StKindCount
};

enum StatisticMeasure
{
    SMeasureCount,
    SMeasureSize,
    SMeasureTimeNs,
    SMeasureCycle,
    SMeasureTimestampUs,
    SMeasureEnum
};

enum StatsMergeAction
{
    StatsMergeReplace,
    StatsMergeSum,
    StatsMergeEarliest,
    StatsMergeLargest,
    StatsMergeJoinBits,
    StatsMergeAppend // adds another entry and keeps the old ones; works like replace where only one entry is possible
};

StatsMergeAction queryMergeMode(StatisticKind kind);
/// Returns the value that results if another one is added. 0 stands for no value.
uint64_t mergeStatistic(uint64_t old, uint64_t value, StatsMergeAction action);
StatisticMeasure queryMeasure(StatisticKind kind);
const char *queryStatisticName(StatisticKind kind); // returns the name without "St", such as "NumRowsProcessed"
/// Appends times as "12ns", "1.234us", "1.234ms" or "1.234s", and all other values as decimal numbers.
StringBuffer &formatStatistic(StringBuffer &out, uint64_t value, StatisticMeasure measure);

/// An immutable, ordered set of the kinds that a collection holds. Mappings are constexpr, so that nothing depends on
/// the order of static construction. If a kind is given twice, it counts once.
class StatisticsMapping
{
public:
    /// Creates a set from kinds and from other sets.
    template <class... Parts> constexpr StatisticsMapping(const Parts &...parts) { (add(parts), ...); }
    constexpr unsigned count() const { return num; }
    constexpr StatisticKind kindAt(unsigned place) const { return kinds[place]; }
    constexpr bool hasKind(StatisticKind kind) const { return position[kind] != 0; }

private:
    friend class CRuntimeStatisticCollection;
    constexpr void add(StatisticKind kind)
    {
        if (position[kind])
            return;
        kinds[num++] = kind;
        position[kind] = uint8_t(num);
    }
    constexpr void add(const StatisticsMapping &part)
    {
        for (unsigned i = 0; i < part.num; i++)
            add(part.kinds[i]);
    }

    StatisticKind kinds[StKindCount]{};
    uint8_t position[StKindCount + 1]{}; // counted from 1; 0: not in the set; StKindCount is never in the set
    unsigned num = 0;
    static_assert(StKindCount <= UINT8_MAX);
};

extern const StatisticsMapping allStatistics; // every kind
inline constexpr StatisticsMapping edgeStatistics{StNumRowsProcessed, StNumStarts, StNumStops, StNumSlaves};
inline constexpr StatisticsMapping diskLocalStatistics{StNumFileReads,  StSizeFileRead,  StTimeFileReadIO,
                                                       StNumFileWrites, StSizeFileWrite, StTimeFileWriteIO};

class IStatisticGatherer;

/// Has a counter for each kind of a mapping, and nested collections for named sections. Any thread may add values while
/// others merge and read. No value is ever lost, but a report is not a snapshot.
class CRuntimeStatisticCollection
{
public:
    enum class Users
    {
        anyThread,
        oneThread // one thread at a time, so it counts without atomic operations; others may read at the same time
    };
    /// The mapping is borrowed.
    explicit CRuntimeStatisticCollection(const StatisticsMapping &mapping, Users users = Users::anyThread)
        : mapping(mapping), users(users)
    {
    }
    ~CRuntimeStatisticCollection();
    CRuntimeStatisticCollection(const CRuntimeStatisticCollection &) = delete;
    CRuntimeStatisticCollection &operator=(const CRuntimeStatisticCollection &) = delete;

    /// Counts without atomic operations from now on. Call it when no other thread counts any more.
    void leaveToOneThread() { users.store(Users::oneThread, std::memory_order_relaxed); }

    const StatisticsMapping &queryMapping() const { return mapping; }
    /// Adds to a counter. It is an assertion failure if the mapping does not have the kind.
    void add(StatisticKind kind, uint64_t value) { increase(use(kind), value); }
    void set(StatisticKind kind, uint64_t value) { use(kind).store(value, std::memory_order_relaxed); }
    /// Merges a value by the rule of its kind. The value is dropped if the mapping has neither the kind nor its partner
    /// in time or cycles.
    void mergeValue(StatisticKind kind, uint64_t value);
    /// Returns 0 if the mapping does not have the kind. A time includes its partner in cycles.
    uint64_t get(StatisticKind kind) const;
    void merge(const CRuntimeStatisticCollection &from);
    void reset();
    bool isEmpty() const;

    /// Returns the collection of a named section, and creates it at the first call. It has StTimeElapsed and
    /// StNumSectionRuns, whatever this mapping has. It exists as long as this collection. Sections cannot have sections
    /// of their own.
    CRuntimeStatisticCollection &queryNested(const char *name);
    bool hasNested() const { return nested.load(std::memory_order_acquire) != nullptr; }

    /// Records all values that are not 0, and then a scope for each section.
    void recordStatistics(IStatisticGatherer &gatherer) const;
    /// Exports the values as number attributes, whose names are the prefix and then, for example, "num_index_seeks".
    /// The prefix is unchanged at the end.
    void exportToSpan(ISpan *span, StringBuffer &prefix) const;
    /// Appends " NumIndexSeeks=3 TimeLocalExecute=1.250ms", and sections as " NAME={ ... }". The text can be used in
    /// XML without escaping.
    StringBuffer &getText(StringBuffer &out) const;
    /// Writes the values for another node. If there are none, it returns false and appends nothing.
    bool serialize(MemoryBuffer &out) const;
    /// Drops kinds that are unknown here. If the record is damaged, it throws and merges nothing.
    void deserializeMerge(MemoryBuffer &in);

private:
    using Counter = std::atomic<uint64_t>;
    struct Sections;

    Counter &use(StatisticKind kind)
    {
        REQUIRE(mapping.hasKind(kind));
        return useKnown(kind);
    }
    Counter &useKnown(StatisticKind kind)
    {
        Counter *all = makeCounters();
        noteUsed(used[kind / 64], uint64_t(1) << kind % 64);
        return all[mapping.position[kind] - 1u];
    }
    Counter *makeCounters()
    {
        Counter *made = counters.load(std::memory_order_acquire);
        return made ? made : makeFirst();
    }
    Counter *makeFirst() noexcept; // destructors count, too
    bool isUsed(StatisticKind kind) const { return used[kind / 64].load(std::memory_order_relaxed) >> kind % 64 & 1; }
    void noteUsed(std::atomic<uint64_t> &word, uint64_t kind)
    {
        const uint64_t before = word.load(std::memory_order_relaxed);
        if (before & kind)
            return;
        if (users == Users::oneThread)
            word.store(before | kind, std::memory_order_relaxed);
        else
            word.fetch_or(kind, std::memory_order_relaxed);
    }
    void increase(Counter &counter, uint64_t value)
    {
        if (users == Users::oneThread)
            counter.store(counter.load(std::memory_order_relaxed) + value, std::memory_order_relaxed);
        else
            counter.fetch_add(value, std::memory_order_relaxed);
    }
    void mergeInto(Counter &counter, StatisticKind kind, uint64_t value);
    void mergeIntoPartner(StatisticKind kind, uint64_t value);
    template <class F> void forEachUsed(F visit) const
    {
        if (!counters.load(std::memory_order_acquire))
            return;
        for (unsigned word = 0; word < std::size(used); word++)
            for (uint64_t kinds = used[word].load(std::memory_order_relaxed); kinds; kinds &= kinds - 1) {
                const auto kind = StatisticKind(word * 64 + unsigned(std::countr_zero(kinds)));
                visit(kind, counterOf(kind));
            }
    }
    /// Only for kinds that the mapping has, and after the first use.
    Counter &counterOf(StatisticKind kind) const
    {
        return counters.load(std::memory_order_relaxed)[mapping.position[kind] - 1u];
    }
    /// Returns null if the mapping does not have the kind, or nothing was counted yet.
    Counter *findCounter(StatisticKind kind) const
    {
        return mapping.hasKind(kind) && counters.load(std::memory_order_acquire) ? &counterOf(kind) : nullptr;
    }
    template <class F> void forEachReported(F visit) const;
    template <class F> void forEachNested(F visit) const;
    bool serializeValues(MemoryBuffer &out) const;

    const StatisticsMapping &mapping;
    std::atomic<Users> users;
    std::atomic<Counter *> counters{nullptr}; // made when the first one is used, because most activities use none
    /// Tells which counters were used, because most collections use only a few. When the counters are cleared, the bits
    /// stay set if other threads may be adding values.
    std::atomic<uint64_t> used[(StKindCount + 63) / 64]{};
    std::atomic<Sections *> nested{nullptr};
};

/// What every activity measures in each run. These are plain numbers, because requests add them up and they are rarely
/// read. A collection would cost more than the measuring.
struct ActivityFigures
{
    uint64_t elapsed = 0, total = 0, untilFirstRow = 0, local = 0, starting = 0; // in cycles
    uint64_t started = 0, firstRow = 0;                                          // times in cycles; 0: never
    uint64_t rows = 0, starts = 0;
    uint64_t characteristics = 0; // a set of bits
};

/// Adds up the figures of any number of runs.
class ActivityTotals
{
public:
    void add(const ActivityFigures &run);
    /// Merges the sums by the rules of the kinds. Kinds that `stats` does not have are skipped.
    void addTo(CRuntimeStatisticCollection &stats) const;
    void addOutputTo(CRuntimeStatisticCollection &stats) const;

private:
    ActivityFigures sum; // has the earliest times
    /// The same times as time of day, because cycles that are long ago cannot be converted precisely.
    uint64_t whenStarted = 0, whenFirstRow = 0;
};

/// Totals that the threads of many requests merge into, and few threads read. If there are many merges, each processor
/// core gets a part of its own, because the cores would otherwise wait for each other.
class SharedStatistics
{
public:
    explicit SharedStatistics(const StatisticsMapping &mapping) : first(mapping) {}
    ~SharedStatistics();

    const StatisticsMapping &queryMapping() const { return first.stats.queryMapping(); }
    void merge(const CRuntimeStatisticCollection &from)
    {
        change([&](CRuntimeStatisticCollection &stats) { stats.merge(from); });
    }
    /// Adds the figures of an activity's run. Its other statistics are added by `change`, as below.
    template <class F> void addRun(const ActivityFigures &run, F change)
    {
        Part &mine = part();
        LockScope block(mine.lock);
        mine.runs.add(run);
        change(mine.stats);
    }
    /// Calls change(stats), which may add and merge values. It should be brief, because it holds a lock.
    template <class F> void change(F change)
    {
        Part &mine = part();
        LockScope block(mine.lock);
        change(mine.stats);
    }
    uint64_t get(StatisticKind kind) const;
    void reset();
    void sum(CRuntimeStatisticCollection &into) const;
    void recordStatistics(IStatisticGatherer &gatherer) const;
    StringBuffer &getText(StringBuffer &out) const;
    /// Sums what the activity has returned to its reader.
    void sumOutput(CRuntimeStatisticCollection &into) const;

private:
    /// One lock for everything that a run has counted costs less than an atomic operation for each value.
    struct alignas(coreSpacing) Part
    {
        explicit Part(const StatisticsMapping &mapping) : stats(mapping, CRuntimeStatisticCollection::Users::oneThread)
        {
        }
        void reset()
        {
            stats.reset();
            runs = {};
        }
        BriefMutex lock;
        CRuntimeStatisticCollection stats;
        ActivityTotals runs;
    };
    Part &part(); // returns the part that the calling thread should use
    template <class F> void forEachPart(F visit) const;

    mutable Part first;
    std::atomic<Part *> ofCores[8]{}; // null: the core uses `first`
};

enum StatisticCreatorType
{
    SCTnone = 0,
    SCTother = 1,
    SCTquirn = 4
};

enum StatisticScopeType
{
    ScopeGlobal,
    ScopeWorkflow,
    ScopeGraph,
    ScopeSubGraph,
    ScopeActivity,
    ScopeEdge,
    ScopeChildGraph,
    ScopeChannel,
    ScopeSection
};

struct StatisticScopeId
{
    StatisticScopeType type = ScopeGlobal;
    unsigned id = 0;
    unsigned output = 0;
    const char *name = nullptr; // the name of graphs and sections; borrowed
};
/// Appends "w1", "graph1", "sg3", "a12", "e12_0", "cg7" or "ch2", after a ":" unless `out` is empty. The global scope
/// is "".
StringBuffer &appendScope(StringBuffer &out, const StatisticScopeId &scope);

/// Receives statistics, one scope after another. Only one thread may use it at a time.
class IStatisticCollection;
class IStatisticGatherer : public IInterface
{
public:
    virtual void beginScope(const StatisticScopeId &scope) = 0;
    void beginSubGraphScope(unsigned id) { beginScope({ScopeSubGraph, id}); }
    void beginActivityScope(unsigned id) { beginScope({ScopeActivity, id}); }
    void beginEdgeScope(unsigned activityId, unsigned output) { beginScope({ScopeEdge, activityId, output}); }
    void beginChildGraphScope(unsigned id) { beginScope({ScopeChildGraph, id}); }
    void beginChannelScope(unsigned id) { beginScope({ScopeChannel, id}); }
    virtual void endScope() = 0;
    virtual void addStatistic(StatisticKind kind, uint64_t value) = 0; // replaces the value
    virtual void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) = 0;
    [[nodiscard]] virtual IStatisticCollection *getResult() = 0; // new reference
};

/// The result of a gatherer, which is a tree of scopes.
class IStatisticCollection : public IInterface
{
public:
    /// Adds the whole tree below the open scope of `into`. `mergeValues` merges each value by the rule of its kind.
    /// Otherwise values are replaced.
    virtual void replay(IStatisticGatherer &into, bool mergeValues) const = 0;
};

/// Returns a new reference. If a scope is opened a second time, it continues.
[[nodiscard]] IStatisticGatherer *createStatisticsGatherer(const StatisticScopeId &root = {});

/// Receives single statistics together with their scope. Not counted.
class IStatisticTarget
{
public:
    virtual void addStatistic(const StatisticScopeId &scope, StatisticKind kind, uint64_t value,
                              StatsMergeAction action) = 0;
};

void setStatisticsComponentName(StatisticCreatorType type, const char *name); // call it once, at start-up
StatisticCreatorType queryStatisticsComponentType();
const char *queryStatisticsComponentName();
/// Appends "Graph graph1", followed by " - 3" and " (12)" if these numbers are not 0.
StringBuffer &formatGraphTimerLabel(StringBuffer &out, const char *graph, unsigned subgraph = 0, uint64_t id = 0);
