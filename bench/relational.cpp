/*
 * Times a sort, a hash aggregate, a hash dedup and a lookup join, each run by the engine as a
 * small graph, against a counterpart written with std::stable_sort or std::unordered_set. The last
 * activity of each graph is a Sink, whose execute pulls the rows through the activities before it.
 * The hand-written side calls the same helper classes and the same KeyOrder, so the figures
 * compare what surrounds those calls. Results travel through the globals `sum` and `sorted`: the
 * timed work clears them first, and the callers compare them with what the other side left before
 * they report. main sets the memory limit and the spill directory before the first graph.
 */
#include "platform/runtime/activities/relational.h"
#include "bench/report.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/graph.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <functional>
#include <unordered_set>
#include <vector>

// Sorts, aggregates and dedups of ten million rows, against the standard library with the same operations of the query.

static constexpr uint64_t numRows = 10000000;
// Ten million rows over 100000 keys make about 100 rows for each group. Keys makes exactly the
// keys 0 to 99999, so each row of Table<numGroups> finds one partner in the join.
static constexpr uint64_t numGroups = 100000;

// The layout has to match the record in rowMeta: 8 + 8 + 16 = 32 bytes without padding. Both sides
// cast raw row memory to it.
struct Row
{
    uint64_t key;
    uint64_t count;
    char text[16];
};

static IOutputMetaData *rowMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned8 key; unsigned8 count; string16 text"));
    return meta.get();
}

// Each step can be undone in 64 bits: a shifted xor, or a multiplication by an odd number.
// Different `i` therefore give different keys, and the rows to sort hold no duplicates. Only the
// remainder taken in Table makes keys repeat.
static uint64_t mix(uint64_t i)
{
    i = (i ^ (i >> 31)) * 0x9E3779B97F4A7C15u;
    i = (i ^ (i >> 29)) * 0xBF58476D1CE4E5B9u;
    return i ^ (i >> 32);
}
static size32_t build(void *row, uint64_t key)
{
    // The count starts at 1, as a row stands for itself, and the text is all zeros, so rows with
    // the same key are the same in every byte.
    Row made{key, 1, {}};
    memcpy(row, &made, sizeof(made));
    return sizeof(made);
}
static uint64_t keyOf(const void *row) { return static_cast<const Row *>(row)->key; }

struct KeyOrder : ICompare, IHash
{
    int docompare(const void *left, const void *right) const override
    {
        // Gives -1, 0 or 1. A difference of the keys would not fit an int: 4294967296 and 0 would
        // come out as equal once cut to 32 bits.
        return keyOf(left) < keyOf(right) ? -1 : keyOf(left) > keyOf(right);
    }
    // Only the low 32 bits of the product remain. The factor is odd, so the keys below numGroups
    // still all get different hashes.
    unsigned hash(const void *row) const override { return unsigned(keyOf(row) * 0x9E3779B1u); }
};
/// Neither side may see what stands behind the calls.
__attribute__((noinline)) static KeyOrder *queryOrder()
{
    static KeyOrder order;
    // The empty asm claims to touch memory, so the compiler cannot take the function for one
    // without effects and merge or drop calls to it. The noinline attribute alone only keeps the
    // body out of the callers.
    asm volatile("" ::: "memory");
    return &order;
}

/// The least of several attempts, which others on the machine disturbed least.
struct Seconds
{
    // std::clock adds up the processor time of all threads, while `passed` is the time on the
    // clock. Figures that involve several threads or waiting for a disk need the latter.
    double ofProcessor = 1e9, passed = 1e9;
};
// The two minima are kept apart and may come from different attempts. Whatever `work` leaves in
// the globals is that of the last attempt, and that is what the callers check.
static Seconds bestOf(int attempts, const std::function<void()> &work)
{
    Seconds best;
    while (attempts--) {
        uint64_t start = nsTick();
        std::clock_t startOfProcessor = std::clock();
        work();
        best.ofProcessor = std::min(best.ofProcessor, double(std::clock() - startOfProcessor) / CLOCKS_PER_SEC);
        best.passed = std::min(best.passed, double(nsTick() - start) / 1e9);
    }
    return best;
}

/// A sink that gives each row to a function.
class Sink : public CQuirnServerActivity
{
public:
    Sink(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
         void (*take)(const void *row))
        : CQuirnServerActivity(ctx, factory, probeManager), take(take)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        // Each row now belongs to `take`, which must release it, as addAndRelease does, or leave
        // it to another owner, as the sorts do.
        while (const void *row = inputStream->nextRow())
            take(row);
        stop();
    }
    const void *nextRow() override { return nullptr; }

private:
    // A plain function pointer, so the lambdas given to it cannot capture anything. That is why
    // the results go to globals.
    void (*const take)(const void *row);
};

// ---- Sorts -------------------------------------------------------------------------------------------------------

struct Sort : CVundArgOf<IHVundSortArg>
{
    Sort(const char *name, unsigned flags) : CVundArgOf(rowMeta()), name(name), flags(flags) {}
    ICompare *queryRowCompare() override { return queryOrder(); }
    unsigned getAlgorithmFlags() override { return flags | TAFconstant; }
    // The copy comes from malloc and nothing here keeps its address, so it belongs to the caller.
    char *getAlgorithmName() override { return name ? strdup(name) : nullptr; }
    const char *const name;
    const unsigned flags;
};

// Both hold the same pointers. The rows belong to `unsorted` and live through all the sorts, so
// neither MadeRows nor the function given to the Sink may release one.
static std::vector<const void *> unsorted, sorted; // the same rows

class MadeRows : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    // Hands out rows that exist already, so that the time is that of the sort and not of making
    // its input. Each graph creates its own MadeRows and so starts again at the first row.
    const void *nextRow() override { return next < unsorted.size() ? unsorted[next++] : nullptr; }

private:
    size_t next = 0;
};

static Seconds secondsToSort(const char *name, unsigned flags)
{
    return bestOf(3, [&] {
        TestGraph graph("<Activity id='1' kind='null'/><Activity id='2' kind='sort' in='1'/>"
                        "<Activity id='3' kind='sideeffect' in='2'/>");
        graph.options().timeActivities = false;
        graph.activity(1, [](auto... with) { return new MadeRows(with...); });
        graph.helper(2, [=] { return new Sort(name, flags); });
        graph.activity(
            3, [](auto... with) { return new Sink(with..., [](const void *row) { sorted.push_back(row); }); }, true);
        // Drops the rows of the attempt before but keeps the capacity that benchSorts reserved, so
        // no attempt pays for growing the vector.
        sorted.clear();
        graph.repeat(1);
    });
}

static void benchSorts()
{
    Owned<quirnmem::IRowManager> manager(quirnmem::createRowManager());
    Owned<quirnmem::IRowPool> pool(manager->createPool(sizeof(Row), 1, 0));
    for (uint64_t i = 0; i < numRows; ++i) {
        void *row = pool->allocate();
        build(row, mix(i));
        unsorted.push_back(row);
    }
    sorted.reserve(numRows);
    std::vector<const void *> expected;
    Seconds standard = bestOf(3, [&] {
        // Copied within the timed work, because each attempt has to start from the unsorted order.
        // Sorting the result of the attempt before would be a different and easier task.
        expected = unsorted;
        const ICompare &compare = *queryOrder();
        std::stable_sort(expected.begin(), expected.end(),
                         [&](const void *left, const void *right) { return compare.docompare(left, right) < 0; });
    });
    auto compare = [&](const char *figure, const char *name, unsigned flags) {
        Seconds seconds = secondsToSort(name, flags);
        // Compares pointers, not contents. As no two keys are equal there is only one right order,
        // so this also holds for the unstable sort.
        if (sorted != expected) {
            std::printf("%s: the order is wrong\n", figure);
            exit(1);
        }
        return seconds;
    };
    report("sort_stable_by_stable_sort", compare("stable", nullptr, 0).ofProcessor / standard.ofProcessor, atMost, 1.1);
    report("sort_unstable_by_stable_sort", compare("unstable", nullptr, TAFunstable).ofProcessor / standard.ofProcessor,
           atMost, 1.1);
    // This figure is turned round and uses the passed time, as the processor time of several
    // threads would add up. With 2 s for the standard sort and 0.5 s for the parallel one it is 4,
    // which just holds.
    report("stable_sort_by_sort_parallel", standard.passed / compare("parallel", "parquicksort", 0).passed, atLeast, 4);
    // Released through one of the two vectors only, and while the manager and the pool still
    // exist. Both are then emptied, so that no pointer to a released row stays behind.
    quirnmem::releaseRows(unsorted.size(), unsorted.data());
    unsorted = sorted = {};
}

// ---- Rows that are made as they are read -------------------------------------------------------------------------

template <uint64_t numKeys> struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(rowMeta()) {}
    uint64_t getRowCount() override { return numRows; }
    // With numGroups the keys are 0 to 99999. With ~0, as the spilling sort has it, the remainder
    // changes nothing but the largest value, which becomes 0.
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return build(out.row(), mix(i) % numKeys); }
};

static uint64_t sum; // a check that both sides did the same

static void addAndRelease(const void *row)
{
    // The sum does not depend on the order of the rows, which hash tables leave open, and may wrap
    // around. One is added to the key so that the counts of key 0 matter, too: key 4 with count 3
    // adds 3 * 5 = 15.
    sum += static_cast<const Row *>(row)->count * (keyOf(row) + 1);
    quirnmem::releaseRow(row);
}

// Builds a chain of three: the table, the activity of the given kind, and a Sink that adds up and
// releases the rows. Building the graph is part of the time.
static Seconds secondsForGraph(int attempts, const char *kind, const HelperMaker &table, const HelperMaker &helper,
                               memsize_t memoryLimit = 0)
{
    return bestOf(attempts, [&] {
        TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='" + std::string(kind) +
                         "'/><Activity id='3' kind='sideeffect' in='2'/>")
                            .c_str());
        graph.options().timeActivities = false;
        graph.options().memoryLimit = memoryLimit;
        graph.helper(1, table).helper(2, helper);
        graph.activity(
            3, [](auto... with) { return new Sink(with..., addAndRelease); }, true);
        sum = 0;
        graph.repeat(1);
    });
}

static void benchSpill()
{
    auto seconds = [](memsize_t limit) {
        return secondsForGraph(
            2, "sort", [] { return new Table<~uint64_t(0)>; }, [] { return new Sort(nullptr, TAFspill); }, limit);
    };
    // With pointers of 8 bytes this is 32 + 16 = 48 bytes for each row, 480 MB in all. A quarter,
    // 120 MB, cannot hold the 320 MB of the rows alone.
    constexpr memsize_t ofAllRows = numRows * (sizeof(Row) + 2 * sizeof(void *));
    Seconds inMemory = seconds(0);
    report("sort_spilling_by_in_memory", seconds(ofAllRows / 4).passed / inMemory.passed, atMost, 3);
}

// ---- Aggregate and dedup -----------------------------------------------------------------------------------------

struct Count : CVundArgOf<IHVundHashAggregateArg>
{
    Count() : CVundArgOf(rowMeta()) {}
    IHash *queryHash() override { return queryOrder(); }
    IHash *queryGroupHash() override { return queryOrder(); }
    ICompare *queryRowGroupCompare() override { return queryOrder(); }
    ICompare *queryGroupCompare() override { return queryOrder(); }
    size32_t clearAggregate(ARowBuilder &out) override { return build(out.row(), 0); }
    // The first row of a group already counts, as build sets the count to 1. Each further one adds
    // 1 in processNext, so three rows with key 7 end as key 7, count 3.
    size32_t processFirst(ARowBuilder &out, const void *row) override { return build(out.row(), keyOf(row)); }
    size32_t processNext(ARowBuilder &out, const void *) override
    {
        ++reinterpret_cast<Row *>(out.row())->count;
        return sizeof(Row);
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return processNext(out, partial); }
};

struct Distinct : CVundArgOf<IHVundHashDedupArg>
{
    Distinct() : CVundArgOf(rowMeta()) {}
    IHash *queryHash() override { return queryOrder(); }
    IOutputMetaData *queryKeyMeta() override { return rowMeta(); }
    // The key has the format of a whole row, but only the field `key` is taken from the row and
    // compared.
    size32_t createKey(ARowBuilder &out, const void *row) override { return build(out.row(), keyOf(row)); }
    ICompare *queryKeyCompare() override { return queryOrder(); }
};

struct HashByQuery
{
    size_t operator()(const void *row) const { return order.hash(row); }
    // Fetched once when the set is made, so that each hash costs one virtual call and not a call
    // of queryOrder as well.
    const IHash &order = *queryOrder();
};
struct EqualByQuery
{
    // The set holds pointers but compares the keys behind them. The count of a row in the set may
    // change in place, its key may not.
    bool operator()(const void *left, const void *right) const { return order.docompare(left, right) == 0; }
    const ICompare &order = *queryOrder();
};
using RowSet = std::unordered_set<void *, HashByQuery, EqualByQuery>;

static void *makeRow(ARowBuilder &out, IHVundInlineTableArg &table, uint64_t i)
{
    table.buildRow(out, i);
    return out.row();
}

/// Writes into one allocated row after the other.
struct MallocBuilder : ARowBuilder
{
    byte *createSelf() override { return static_cast<byte *>(malloc(sizeof(Row))); }
    byte *ensureCapacity(size32_t, const char *) override { return row(); }
    IEngineRowAllocator *queryAllocator() const override { return nullptr; }
    void over(void *row) { self = static_cast<byte *>(row); }
    // Hands the row to the caller, who has to free it. The builder is left empty, so the next row
    // cannot overwrite this one.
    void *take() { return std::exchange(self, nullptr); }
};

static void addByHand(const void *row) { sum += static_cast<const Row *>(row)->count * (keyOf(row) + 1); }

static void aggregateByHand(IHVundInlineTableArg &table, IHVundHashAggregateArg &helper)
{
    RowSet groups;
    MallocBuilder builder;
    for (uint64_t i = 0; i < numRows; ++i) {
        makeRow(builder, table, i);
        void *row = builder.take();
        auto group = groups.find(row);
        if (group == groups.end()) {
            // The builder is empty after the take above, so the group gets memory of its own and
            // `row` can be freed below like any other.
            helper.processFirst(builder, row);
            groups.insert(builder.take());
        } else {
            // Points the builder at the group in the set, so that processNext counts in place. The
            // take afterwards only detaches it: without that, the next makeRow would write over
            // the group.
            builder.over(*group);
            helper.processNext(builder, row);
            builder.take();
        }
        free(row);
    }
    for (void *group : groups) {
        addByHand(group);
        free(group);
    }
}

static void dedupByHand(IHVundInlineTableArg &table, IHVundHashDedupArg &helper)
{
    RowSet keys;
    MallocBuilder builder;
    for (uint64_t i = 0; i < numRows; ++i) {
        makeRow(builder, table, i);
        void *row = builder.take();
        helper.createKey(builder, row);
        void *key = builder.take();
        // The set keeps the key only if it is new, and a second one has to be freed here. Which
        // row of a key passes does not matter to the sum, as they are all the same.
        if (keys.insert(key).second)
            addByHand(row);
        else
            free(key);
        free(row);
    }
    for (void *key : keys)
        free(key);
}

template <class Helper>
static void compareWithHand(const char *figure, const char *kind, void (*byHand)(IHVundInlineTableArg &, Helper &),
                            IHVundArg *(*make)())
{
    auto table = [] { return new Table<numGroups>; };
    Owned<IHVundInlineTableArg> rows(table());
    Owned<IHVundArg> helper(make());
    Seconds hand = bestOf(3, [&] {
        sum = 0;
        // `make` returns the common base, as the graph wants it. The cast to a reference throws if
        // the helper is not of the kind that `byHand` takes.
        byHand(*rows, dynamic_cast<Helper &>(*helper));
    });
    uint64_t expected = sum;
    Seconds engine = secondsForGraph(3, kind, table, make);
    if (sum != expected) {
        std::printf("%s: the rows differ\n", figure);
        exit(1);
    }
    report(figure, engine.ofProcessor / hand.ofProcessor, atMost, 1.5);
}

// ---- Lookup join -------------------------------------------------------------------------------------------------

struct Lookup : CVundArgOf<IHVundHashJoinArg>
{
    Lookup() : CVundArgOf(rowMeta()) {}
    unsigned getJoinFlags() override { return 0; }
    IHash *queryLeftHash() override { return queryOrder(); }
    IHash *queryRightHash() override { return queryOrder(); }
    ICompare *queryLeftCompare() override { return queryOrder(); }
    ICompare *queryRightCompare() override { return queryOrder(); }
    ICompare *queryLeftRightCompare() override { return queryOrder(); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right, unsigned, unsigned) override
    {
        // Uses both sides, so that a wrong partner could show: left key 7 and right count 1 give
        // key 8 with count 1, which adds 9 to the sum.
        return build(out.row(), keyOf(left) + static_cast<const Row *>(right)->count);
    }
};

/// Each key once.
struct Keys : CVundArgOf<IHVundInlineTableArg>
{
    Keys() : CVundArgOf(rowMeta()) {}
    uint64_t getRowCount() override { return numGroups; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return build(out.row(), i); }
};

static void joinByHand(IHVundInlineTableArg &table, IHVundInlineTableArg &keys, IHVundHashJoinArg &helper)
{
    RowSet rights;
    MallocBuilder builder;
    for (uint64_t i = 0; i < numGroups; ++i) {
        makeRow(builder, keys, i);
        // The result of insert can be ignored because Keys makes each key once. A duplicate would
        // stay out of the set and never be freed.
        rights.insert(builder.take());
    }
    for (uint64_t i = 0; i < numRows; ++i) {
        makeRow(builder, table, i);
        void *left = builder.take();
        // A left row without a partner gives nothing, as in an inner join.
        if (auto right = rights.find(left); right != rights.end()) {
            helper.transform(builder, left, *right, 0, 3);
            void *joined = builder.take();
            addByHand(joined);
            free(joined);
        }
        free(left);
    }
    for (void *right : rights)
        free(right);
}

static void benchLookupJoin()
{
    Owned<IHVundInlineTableArg> rows(new Table<numGroups>), keys(new Keys);
    Owned<IHVundHashJoinArg> helper(new Lookup);
    Seconds hand = bestOf(3, [&] {
        sum = 0;
        joinByHand(*rows, *keys, *helper);
    });
    uint64_t expected = sum;
    // Has a graph of its own, as secondsForGraph knows only activities with one input. The ten
    // million rows come in on the left, the 100000 keys on the right.
    Seconds engine = bestOf(3, [] {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' in='1,2' kind='lookupjoin'/><Activity id='4' kind='sideeffect' in='3'/>");
        graph.options().timeActivities = false;
        graph.helper(1, [] { return new Table<numGroups>; }).helper(2, [] { return new Keys; });
        graph.helper(3, [] { return new Lookup; });
        graph.activity(
            4, [](auto... with) { return new Sink(with..., addAndRelease); }, true);
        sum = 0;
        graph.repeat(1);
    });
    if (sum != expected) {
        std::printf("lookup_join_by_unordered_set: the rows differ\n");
        exit(1);
    }
    report("lookup_join_by_unordered_set", engine.ofProcessor / hand.ofProcessor, atMost, 1.5);
}

int main()
{
    // 4 GB. The cast comes before the shift, as 4 << 30 does not fit an int.
    quirnmem::setTotalMemoryLimit(false, true, true, false, memsize_t(4) << 30, 0, nullptr);
    spillDirectory.append("/tmp");
    // The return type is spelled out because the lambda would otherwise return a Count * and not
    // convert to the function pointer that is asked for.
    compareWithHand<IHVundHashAggregateArg>("hash_aggregate_by_unordered_set", "hashaggregate", aggregateByHand,
                                            []() -> IHVundArg * { return new Count; });
    compareWithHand<IHVundHashDedupArg>("hash_dedup_by_unordered_set", "hashdedup", dedupByHand,
                                        []() -> IHVundArg * { return new Distinct; });
    benchLookupJoin();
    benchSorts();
    benchSpill();
    return exitStatus();
}
