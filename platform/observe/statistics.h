// Statistics: the kinds, the collections that hot code counts into, and the gatherers that reports are made with.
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

/// The prefix gives unit and merge rule: StNum a count, StSize bytes, StTime nanoseconds, StCycle processor cycles (all
/// added up), StWhen microseconds since 1970 (0 = unset; the earliest is kept, of StWhenFinished the latest), StEnum
/// bits (joined by or). A few kinds keep the largest value instead: see queryMergeMode.
///
/// StTimeX and StCycleXCycles are one measure. Hot code counts cycles; reports and other nodes see the time alone.
///
/// Values travel between nodes: append only, never renumber.
#define STATISTIC_KINDS(KIND)                                                                                          \
    /* runs, graphs, activities; memory is the process's */                                                            \
    KIND(StWhenStarted)                                                                                                \
    KIND(StWhenFinished)                                                                                               \
    KIND(StWhenFirstRow)                                                                                               \
    KIND(StTimeElapsed)      /* a whole run, graph or workflow item */                                                 \
    KIND(StTimeDelayed)      /* asleep up to the minimum time of a run */                                              \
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
    KIND(StTimeLocalExecute) /* without the inputs */                                                                  \
    KIND(StCycleLocalExecuteCycles)                                                                                    \
    KIND(StTimeTotalExecute) /* with the inputs */                                                                     \
    KIND(StCycleTotalExecuteCycles)                                                                                    \
    KIND(StNumRowsProcessed)                                                                                           \
    KIND(StNumStarts)                                                                                                  \
    KIND(StNumStops)  /* equals the starts */                                                                          \
    KIND(StNumSlaves) /* 1 once started */                                                                             \
    KIND(StNumStrands)                                                                                                 \
    KIND(StEnumActivityCharacteristics)                                                                                \
    /* row memory */                                                                                                   \
    KIND(StSizeMaxRowSize)                                                                                             \
    KIND(StNumAllocations)                                                                                             \
    KIND(StNumAllocationScans) /* times that a heap took another page */                                               \
    KIND(StNumScansPerRow)     /* those by rows, rounded down */                                                       \
    /* relational activities */                                                                                        \
    KIND(StTimeSortElapsed)                                                                                            \
    KIND(StNumGroups)                                                                                                  \
    KIND(StNumGroupMax)                                                                                                \
    KIND(StNumAtmostTriggered) /* groups dropped by ATMOST */                                                          \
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
    KIND(StNumIndexRowsRead) /* both */                                                                                \
    KIND(StNumBloomAccepts)                                                                                            \
    KIND(StNumBloomRejects)                                                                                            \
    KIND(StNumBloomSkips)                                                                                              \
    /* index node caches: Load is the whole, Read from disk, Fetch the system call */                                  \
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
    KIND(StTimeAgentWait)    /* the server waiting */                                                                  \
    KIND(StTimeAgentQueue)   /* in the agent's work queue */                                                           \
    KIND(StTimeAgentProcess) /* from the look-up to the end of the work */                                             \
    KIND(StTimeIBYTIDelay)   /* held back */                                                                           \
    KIND(StNumAckRetries)    /* resends for want of an acknowledgement */                                              \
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
    StatsMergeAppend // one more entry beside the old ones; where there can be only one, as replace
};

StatsMergeAction queryMergeMode(StatisticKind kind);
StatisticMeasure queryMeasure(StatisticKind kind);
const char *queryStatisticName(StatisticKind kind); // without the "St": "NumRowsProcessed"
StatisticKind findStatistic(const char *name);      // with or without the "St"; StKindCount = unknown
/// Times as "12ns", "1.234us", "1.234ms", "1.234s"; all others as decimal numbers.
StringBuffer &formatStatistic(StringBuffer &out, uint64_t value, StatisticMeasure measure);

/// An immutable, ordered set of kinds: what a collection holds. Mappings are constexpr, so that nothing depends on the
/// order of static construction. A kind given twice counts once.
class StatisticsMapping
{
public:
    /// Of kinds and of other sets.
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
        members[kind / 64] |= uint64_t(1) << kind % 64;
    }
    constexpr void add(const StatisticsMapping &part)
    {
        for (unsigned i = 0; i < part.num; i++)
            add(part.kinds[i]);
    }
    static constexpr unsigned setWords = (StKindCount + 63) / 64;

    StatisticKind kinds[StKindCount]{};
    uint8_t position[StKindCount + 1]{}; // 1-based, 0 = not in the set; StKindCount never is
    uint64_t members[setWords]{};        // a bit for each kind
    unsigned num = 0;
    static_assert(StKindCount <= UINT8_MAX);
};

extern const StatisticsMapping allStatistics; // every kind
inline constexpr StatisticsMapping edgeStatistics{StNumRowsProcessed, StNumStarts, StNumStops, StNumSlaves};
inline constexpr StatisticsMapping diskLocalStatistics{StNumFileReads,  StSizeFileRead,  StTimeFileReadIO,
                                                       StNumFileWrites, StSizeFileWrite, StTimeFileWriteIO};

class IStatisticGatherer;

/// One counter for each kind of a mapping, and such collections of named sections below it. Any thread may add while
/// others merge and read: no sum is ever lost, but a report is no snapshot.
class CRuntimeStatisticCollection
{
public:
    enum class Users
    {
        anyThread,
        oneThread // at a time: counts without atomic operations. Others may read meanwhile
    };
    /// The mapping is borrowed.
    explicit CRuntimeStatisticCollection(const StatisticsMapping &mapping, Users users = Users::anyThread);
    ~CRuntimeStatisticCollection();
    CRuntimeStatisticCollection(const CRuntimeStatisticCollection &) = delete;
    CRuntimeStatisticCollection &operator=(const CRuntimeStatisticCollection &) = delete;

    /// From now on, when no other one counts any more.
    void leaveToOneThread() { users.store(Users::oneThread, std::memory_order_relaxed); }

    const StatisticsMapping &queryMapping() const { return mapping; }
    /// A kind outside the mapping is a mistake in the program: an assertion.
    void add(StatisticKind kind, uint64_t value) { increase(use(kind), value); }
    void set(StatisticKind kind, uint64_t value) { use(kind).store(value, std::memory_order_relaxed); }
    /// By the kind's rule; dropped when the mapping holds neither the kind nor its partner in time or cycles.
    void mergeValue(StatisticKind kind, uint64_t value);
    /// 0 for a kind outside the mapping. A time includes its cycles.
    uint64_t get(StatisticKind kind) const;
    void merge(const CRuntimeStatisticCollection &from);
    void reset();
    bool isEmpty() const;

    /// The collection of a named section, made on first use: StTimeElapsed and StNumSectionRuns, whatever this mapping
    /// holds. Lives as long as this collection. Sections have none of their own.
    CRuntimeStatisticCollection &queryNested(const char *name);
    bool hasNested() const { return nested.load(std::memory_order_acquire) != nullptr; }

    /// All that is not zero, then a scope for each section. `clear` takes each value as it is read.
    void recordStatistics(IStatisticGatherer &gatherer, bool clear) const;
    /// As number attributes: the prefix, then "num_index_seeks". The prefix is as before at the end.
    void exportToSpan(ISpan *span, StringBuffer &prefix) const;
    /// " NumIndexSeeks=3 TimeLocalExecute=1.250ms", sections as " NAME={ ... }". Needs no escaping in XML.
    StringBuffer &getText(StringBuffer &out) const;
    /// For another node. False and nothing appended when empty.
    bool serialize(MemoryBuffer &out) const;
    /// Kinds that are unknown here are dropped; a damaged record throws and merges nothing.
    void deserializeMerge(MemoryBuffer &in);

private:
    using Counter = std::atomic<uint64_t>;
    struct Sections;

    /// All 0 at first. Its end tells the heap its size, which finds it sooner.
    class CounterArray
    {
    public:
        explicit CounterArray(size_t number)
            : number(number), first(number ? std::allocator<Counter>().allocate(number) : nullptr)
        {
            std::uninitialized_value_construct_n(first, number);
        }
        ~CounterArray()
        {
            if (first)
                std::allocator<Counter>().deallocate(first, number);
        }
        CounterArray(const CounterArray &) = delete;
        CounterArray &operator=(const CounterArray &) = delete;
        Counter &operator[](size_t place) const { return first[place]; }
        Counter *get() const { return first; }

    private:
        const size_t number;
        Counter *const first;
    };

    Counter &use(StatisticKind kind)
    {
        REQUIRE(mapping.hasKind(kind));
        return useKnown(kind);
    }
    Counter &useKnown(StatisticKind kind)
    {
        noteUsed(kind / 64, uint64_t(1) << kind % 64);
        return counterOf(kind);
    }
    bool isUsed(StatisticKind kind) const { return used[kind / 64].load(std::memory_order_relaxed) >> kind % 64 & 1; }
    void noteUsed(unsigned word, uint64_t kinds)
    {
        const uint64_t before = used[word].load(std::memory_order_relaxed);
        if (!(kinds & ~before))
            return;
        if (users == Users::oneThread)
            used[word].store(before | kinds, std::memory_order_relaxed);
        else
            used[word].fetch_or(kinds, std::memory_order_relaxed);
    }
    void increase(Counter &counter, uint64_t value) { increase(counter, value, users); }
    static void increase(Counter &counter, uint64_t value, Users users)
    {
        if (users == Users::oneThread)
            counter.store(counter.load(std::memory_order_relaxed) + value, std::memory_order_relaxed);
        else
            counter.fetch_add(value, std::memory_order_relaxed);
    }
    void mergeInto(Counter &counter, StatisticKind kind, uint64_t value);
    void mergeIntoPartner(StatisticKind kind, uint64_t value);
    void combineInto(Counter &counter, uint64_t value, StatsMergeAction rule);
    template <class F> static void forEachKind(unsigned word, uint64_t kinds, F visit)
    {
        for (; kinds; kinds &= kinds - 1)
            visit(StatisticKind(word * 64 + unsigned(std::countr_zero(kinds))));
    }
    template <class F> void forEachUsed(F visit) const
    {
        for (unsigned word = 0; word < StatisticsMapping::setWords; word++)
            forEachKind(word, used[word].load(std::memory_order_relaxed),
                        [&](StatisticKind kind) { visit(kind, counterOf(kind)); });
    }
    Counter &counterOf(StatisticKind kind) const { return counters[mapping.position[kind] - 1u]; } // a known one
    Counter *findCounter(StatisticKind kind) const { return mapping.hasKind(kind) ? &counterOf(kind) : nullptr; }
    template <class F> void forEachReported(bool clear, F visit) const;
    template <class F> void forEachNested(F visit) const;
    bool serializeValues(MemoryBuffer &out) const;

    const StatisticsMapping &mapping;
    std::atomic<Users> users;
    const CounterArray counters;
    /// Most collections only ever count a few of their kinds. When the counters are cleared, the bits of these stay as
    /// long as another thread may be adding to them.
    std::atomic<uint64_t> used[StatisticsMapping::setWords]{};
    std::atomic<Sections *> nested{nullptr};
};

/// What every activity measures of each run. These are plain numbers, as requests add them up and hardly anybody reads
/// them: a collection would cost more than the measuring.
struct ActivityFigures
{
    uint64_t elapsed = 0, total = 0, untilFirstRow = 0, local = 0, starting = 0; // cycles
    uint64_t started = 0, firstRow = 0;                                          // when, in cycles; 0 = never
    uint64_t rows = 0, starts = 0;
    uint64_t characteristics = 0; // bits
};

/// The figures of any number of runs.
class ActivityTotals
{
public:
    void add(const ActivityFigures &run);
    /// By the kinds' rules. Kinds that it lacks are skipped.
    void addTo(CRuntimeStatisticCollection &stats) const;

private:
    ActivityFigures sum;                        // its moments are the earliest
    uint64_t whenStarted = 0, whenFirstRow = 0; // those in the time of day: cycles of long ago tell it badly
};

/// Totals that the threads of many requests merge into, and few read. Where much is merged each processor core gets a
/// part of its own, as the cores would wait for each other.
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
    /// Of an activity: its figures, and what it has counted besides.
    void addRun(const ActivityFigures &run, const CRuntimeStatisticCollection &others)
    {
        Part &mine = part();
        LockScope block(mine.lock);
        mine.runs.add(run);
        mine.outputRows += run.rows;
        mine.outputStarts += run.starts;
        mine.stats.merge(others);
    }
    /// change(stats) may add to them and merge into them, and should be brief.
    template <class F> void change(F change)
    {
        Part &mine = part();
        LockScope block(mine.lock);
        change(mine.stats);
    }
    uint64_t get(StatisticKind kind) const;
    void reset();
    void recordStatistics(IStatisticGatherer &gatherer, bool clear) const;
    StringBuffer &getText(StringBuffer &out) const;
    /// What has left the activity, for the edge to its reader: apart from the rest, which leaves it alone.
    void sumOutput(CRuntimeStatisticCollection &into, bool clear) const;

private:
    /// One lock for all that a run has counted costs less than an atomic operation for each value.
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
        void resetOutput() { outputRows = outputStarts = 0; }
        BriefMutex lock;
        CRuntimeStatisticCollection stats;
        ActivityTotals runs;
        uint64_t outputRows = 0, outputStarts = 0;
    };
    Part &part(); // of the calling thread
    template <class F> void forEachPart(F visit) const;
    void sum(CRuntimeStatisticCollection &into, bool clear = false) const;

    mutable Part first;
    std::atomic<Part *> ofCores[8]{}; // null: the first one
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
    const char *name = nullptr; // of graphs and sections; borrowed
};
/// "w1", "graph1", "sg3", "a12", "e12_0", "cg7", "ch2"; after a ":" unless out is empty. The global scope is "".
StringBuffer &appendScope(StringBuffer &out, const StatisticScopeId &scope);

/// Receives statistics scope by scope. One thread at a time.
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
    virtual void addStatistic(StatisticKind kind, uint64_t value) = 0; // replaces
    virtual void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) = 0;
    [[nodiscard]] virtual IStatisticCollection *getResult() = 0; // new reference
};

/// What a gatherer holds: a tree of scopes.
class IStatisticCollection : public IInterface
{
public:
    /// The whole tree below the open scope of `into`. `mergeValues`: each value by its kind's rule, else replacing.
    virtual void replay(IStatisticGatherer &into, bool mergeValues) const = 0;
};

/// New reference. A scope that is opened again is continued.
[[nodiscard]] IStatisticGatherer *createStatisticsGatherer(StatisticCreatorType creatorType, const char *creator,
                                                           const StatisticScopeId &root);

/// Where single statistics are put with their scope. Not counted.
class IStatisticTarget
{
public:
    virtual void addStatistic(const StatisticScopeId &scope, StatisticKind kind, uint64_t value,
                              StatsMergeAction action) = 0;
};

void setStatisticsComponentName(StatisticCreatorType type, const char *name); // once, at start-up
StatisticCreatorType queryStatisticsComponentType();
const char *queryStatisticsComponentName();
/// "Graph graph1", then " - 3" and " (12)" when not 0.
StringBuffer &formatGraphTimerLabel(StringBuffer &out, const char *graph, unsigned subgraph = 0, uint64_t id = 0);
