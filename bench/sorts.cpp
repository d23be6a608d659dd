/*
 * Measures how the sort activity compares with std::stable_sort on the same row pointers. The
 * standard sort runs first and yields both the reference time and the expected order. Then a graph
 * of three activities passes the rows from MadeRows through the sort to Sink, once for each
 * algorithm under test, and the collected order must match before a ratio is reported. The global
 * vectors carry the rows between benchSorts and the activities; benchSorts allocates the rows and
 * releases them once, at the end.
 */
#include "bench/report.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/graph.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <functional>
#include <vector>

// Sorts of ten million rows, against the standard library with the same compare of the query.

static constexpr uint64_t numRows = 10000000;

// The fields have to match the layout in rowMeta(): 8, 8 and 16 bytes, 32 in all.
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

// Each step can be undone, as the multipliers are odd, so different indexes give different keys.
// Without duplicates there is just one right order, and even an unstable sort can be checked
// against the stable one.
static uint64_t mix(uint64_t i)
{
    i = (i ^ (i >> 31)) * 0x9E3779B97F4A7C15u;
    i = (i ^ (i >> 29)) * 0xBF58476D1CE4E5B9u;
    return i ^ (i >> 32);
}
static size32_t build(void *row, uint64_t key)
{
    Row made{key, 1, {}};
    memcpy(row, &made, sizeof(made));
    return sizeof(made);
}
static uint64_t keyOf(const void *row) { return static_cast<const Row *>(row)->key; }

struct KeyOrder : ICompare
{
    int docompare(const void *left, const void *right) const override
    {
        // Compares instead of subtracting, because a difference of 64-bit keys does not fit an
        // int. For 5 and 3 the first test fails and 5 > 3 gives 1; equal keys give 0.
        return keyOf(left) < keyOf(right) ? -1 : keyOf(left) > keyOf(right);
    }
};
/// Neither side may see what stands behind the calls.
__attribute__((noinline)) static KeyOrder *queryOrder()
{
    static KeyOrder order;
    // An empty instruction that claims to touch memory, so that the compiler cannot treat the call
    // as free of effects.
    asm volatile("" ::: "memory");
    return &order;
}

/// The least of several attempts, which others on the machine disturbed least.
struct Seconds
{
    double ofProcessor = 1e9, passed = 1e9;
};
static Seconds bestOf(int attempts, const std::function<void()> &work)
{
    // The two minima are kept apart and may come from different attempts. std::clock adds up all
    // threads of the process: four threads busy for one second count as 4 of processor time, but 1
    // passed.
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

// Keeps the pointer to the name, not a copy, so the text has to outlive the helper. With a null
// name it asks for no particular algorithm.
struct Sort : CVundArgOf<IHVundSortArg>
{
    explicit Sort(const char *name) : CVundArgOf(rowMeta()), name(name) {}
    ICompare *queryRowCompare() override { return queryOrder(); }
    unsigned getAlgorithmFlags() override { return TAFconstant; }
    char *getAlgorithmName() override { return name ? strdup(name) : nullptr; }
    const char *const name;
};

static std::vector<const void *> unsorted, sorted; // the same rows

class MadeRows : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    // Hands out the pointers without taking references. The position is not reset, so an object
    // serves for one pass.
    const void *nextRow() override { return next < unsorted.size() ? unsorted[next++] : nullptr; }

private:
    size_t next = 0;
};

class Sink : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        // The rows are kept, not released, because later attempts and the final check still need
        // them.
        while (const void *row = inputStream->nextRow())
            sorted.push_back(row);
        stop();
    }
    const void *nextRow() override { return nullptr; }
};

static Seconds secondsToSort(const char *name)
{
    return bestOf(3, [&] {
        // Built anew in each attempt, so that MadeRows begins with the first row again. The
        // building counts towards the time.
        TestGraph graph("<Activity id='1' kind='null'/><Activity id='2' kind='sort' in='1'/>"
                        "<Activity id='3' kind='sideeffect' in='2'/>");
        graph.options().timeActivities = false;
        graph.activity(1, [](auto... with) { return new MadeRows(with...); });
        graph.helper(2, [=] { return new Sort(name); });
        graph.activity(
            3, [](auto... with) { return new Sink(with...); }, true);
        // Keeps the capacity reserved in benchSorts, so the vector need not grow while the time is
        // taken.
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
        // Copied in each attempt, since the one before left the vector sorted.
        expected = unsorted;
        const ICompare &compare = *queryOrder();
        std::stable_sort(expected.begin(), expected.end(),
                         [&](const void *left, const void *right) { return compare.docompare(left, right) < 0; });
    });
    auto compare = [&](const char *name) {
        Seconds seconds = secondsToSort(name);
        // Compares pointers, not contents: the very same rows must come out, each in its place.
        if (sorted != expected) {
            std::puts("The order is wrong");
            exit(1);
        }
        return seconds;
    };
    // The first ratio is of processor time, where 2.2 seconds against 2.0 would just reach the
    // limit. The second is of time passed, since threads shorten that and not the processor time;
    // here the standard sort is on top, so higher is better.
    report("sort_stable_by_stable_sort", compare(nullptr).ofProcessor / standard.ofProcessor, atMost, 1.1);
    report("stable_sort_by_sort_parallel", standard.passed / compare("parquicksort").passed, atLeast, 4);
    // One release for each row, while pool and manager still exist. Both vectors would point to
    // released rows afterwards and are emptied.
    quirnmem::releaseRows(unsorted.size(), unsorted.data());
    unsorted = sorted = {};
}

int main()
{
    // Comes before the first row manager is made. The cast is needed because 4 << 30 overflows an
    // int; the limit is 4 GiB, while the rows themselves take 320 MB.
    quirnmem::setTotalMemoryLimit(false, true, true, false, memsize_t(4) << 30, 0, nullptr);
    benchSorts();
    return exitStatus();
}
