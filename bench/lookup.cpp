/*
 * Builds an index of 100000 rows in a temporary directory and runs a graph of an index read and an
 * output on it, many times over. The results of two runs are checked first, so that a lookup that
 * finds the wrong row is not measured. Then the CPU time for one graph is divided by that for a
 * pair of malloc and free, and the best of five rounds is reported against a limit.
 */
#include "bench/report.h"
#include "bench/solenode.h"
#include "bench/yardstick.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/graph.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

// A query that finds one row by its key, without clients around it: the graph is created, started, run and released.
// Counted in pairs of malloc and free, which cost the same share on every machine.

static Owned<IOutputMetaData>
    keyFormat(createRecordMeta("bigunsigned4 id; payload: string name; bigunsigned8 place @fileposition"));
static Owned<IOutputMetaData> format(createRecordMeta("unsigned4 id; string name"));
constexpr unsigned numRows = 100000;
// Lives outside the helper, because the next id has to outlast a single Lookup.
static unsigned wantedId;

struct Lookup : CVundArgOf<IHVundIndexReadArg>
{
    Lookup() : CVundArgOf(format.get()) {}
    char *getFileName() override { return rtlCopyText("rows"); }
    IOutputMetaData *queryDiskRecordSize() override { return keyFormat.get(); }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        // The key field is big-endian and the filter takes its value as raw bytes, so the number
        // is swapped: 1 becomes 00 00 00 01 in memory.
        const uint32_t id = __builtin_bswap32(wantedId);
        // The step shares no factor with numRows, so every id has its turn before one repeats: 0,
        // 48611, 97222, 45833 and so on. Neighbouring lookups thus lie far apart in the index.
        wantedId = (wantedId + 48611) % numRows;
        filters->append(FFnone, createValueFilter(*keyFormat->queryTypeInfo(), 0, sizeof(id), &id));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        RtlDynRow key(*keyFormat->queryTypeInfo(), row);
        return RtlRowWriter(out, *format->queryTypeInfo()).put(key.getUInt(0)).put(key.getText(1)).finish();
    }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }
};

static TestIndex makeRows()
{
    std::vector<std::string> rows;
    for (unsigned i = 0; i < numRows; ++i) {
        MemoryBuffer row;
        RtlBufferRowBuilder builder(row);
        builder.finish(RtlRowWriter(builder, *keyFormat->queryTypeInfo()).put(i).put("name").put(i).finish());
        rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
    }
    return {rtlLayoutText(keyFormat.get()), std::move(rows)};
}

static double secondsForLookup(TestGraph &graph)
{
    constexpr unsigned graphs = 50000;
    double start = cpuSeconds();
    graph.repeat(graphs);
    return (cpuSeconds() - start) / graphs;
}

int main()
{
    std::string directory = std::filesystem::temp_directory_path() / "lookup-XXXXXX";
    // mkdtemp replaces the six X in the string's own buffer, hence the writable data().
    directory = mkdtemp(directory.data());
    becomeSoleNode();
    numChannels = 1;

    TestPackage package;
    package.files["rows"].take(makeRows().write(directory).detach());
    TestGraph graph("<Activity id='1' kind='indexread'/><Activity id='2' kind='workunitwrite' in='1'/>");
    graph.helper(1, [] { return new Lookup; }).files(package);
    // The second row is 48611 because each run moves wantedId on by one step.
    if (graph.run() != "0,name\nbut when run again: 48611,name")
        return 2;

    double best = 1e9; // of several rounds, the one that others on the machine disturbed least
    for (int round = 0; round < 5; round++)
        best = std::min(best, secondsForLookup(graph) / secondsForMalloc());
    std::filesystem::remove_all(directory);
    report("lookup_of_one_row", best, atMost, 700);
    return exitStatus();
}
