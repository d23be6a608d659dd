/*
 * Checks that a splitter gives the rows of one input to several readers, whatever their pace.
 * runSplit covers the plain cases: outputs with limits of their own, in three ways of running the
 * sinks, with or without a failing input. Other tests put their own code before and behind the
 * splitter, so that they can delay the input, count what has arrived or measure memory. The
 * hardest ones let four readers with two outputs each pull in random bursts, with and without a
 * tight memory limit. Results of several sinks come back as one text, joined by " / ".
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/streams/rowbatch.h"
#include "tests/kznserver/loopgraphs.h"

#include <random>

namespace {

// Tells the engine how many outputs there are; whether something reads them is up to the graph.
struct Split : CVundArgOf<IHVundSplitArg>
{
    explicit Split(unsigned num) : num(num) {}
    unsigned numBranches() override { return num; }
    const unsigned num;
};

struct FirstOnes : CVundArgOf<IHVundFirstNArg>
{
    FirstOnes(IOutputMetaData *meta, uint64_t limit) : CVundArgOf(meta), limit(limit) {}
    uint64_t getLimit() override { return limit; }
    const uint64_t limit;
};

/// Three readers of one input, each of which takes so many rows.
std::string runSplit(const char *rows, std::initializer_list<uint64_t> limits, SinkMode mode, bool fails = false)
{
    // For output i the limit gets the id 10 + i and the sink 20 + i, put together as text from one
    // digit. So there can be at most ten outputs.
    std::string description = "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>";
    const unsigned numOutputs = unsigned(limits.size());
    for (unsigned i = 0; i < numOutputs; ++i) {
        std::string number = std::to_string(i);
        description += "<Activity id='1" + number + "' kind='firstn' in='2:" + number + "'/><Activity id='2" + number +
                       "' kind='workunitwrite' in='1" + number + "'/>";
    }
    TestGraph graph(description.c_str());
    graph.options().sinkMode = mode;
    graph.rows(1, idLayout, rows);
    // The input still gives its rows, and fails with code 9 when it is read beyond them.
    if (fails)
        graph.failure(1, 9, "broken");
    graph.helper(2, [=] { return new Split(numOutputs); });
    // Copying an initializer_list copies no elements. The makers may still use it, because the
    // caller's braces live until runSplit has returned.
    for (unsigned i = 0; i < numOutputs; ++i)
        graph.helper(10 + i, [=] { return new FirstOnes(idMeta(rows), limits.begin()[i]); });
    return graph.run();
}

constexpr SinkMode modes[] = {SinkMode::Sequential, SinkMode::Parallel, SinkMode::ParallelPersistent};

TEST(Splitter, GivesAllRowsToEachOutput)
{
    // More than the longest input has, so no reader stops early.
    constexpr uint64_t all = 1000000;
    const std::string many = listIds(1, 3000);
    for (SinkMode mode : modes) {
        EXPECT_EQ(runSplit("1; 2 | 3 | 4; 5", {all, all, all}, mode),
                  "1; 2 | 3 | 4; 5 / 1; 2 | 3 | 4; 5 / 1; 2 | 3 | 4; 5");
        EXPECT_EQ(runSplit("1; 2", {all}, mode), "1; 2");
        EXPECT_EQ(runSplit(many.c_str(), {all, all, all}, mode), many + " / " + many + " / " + many);
    }
}

TEST(Splitter, GoesOnWhenOutputsStop)
{
    const std::string many = listIds(1, 3000), some = listIds(1, 1500);
    for (SinkMode mode : modes) {
        // One reader stops halfway, one after a row, and the third must still get the 3000 rows.
        // Neither may hold up the others or take rows along.
        EXPECT_EQ(runSplit(many.c_str(), {1500, 1, 5000}, mode), some + " / 1 / " + many);
        EXPECT_EQ(runSplit(many.c_str(), {0, 5000, 1500}, mode), " / " + many + " / " + some); // 0: stopped unread
        EXPECT_EQ(runSplit("1; 2", {0, 0}, mode), " / ");
    }
}

TEST(Splitter, TellsAFailureToEveryOutput)
{
    // A limit of 9 is beyond the three rows, so each reader runs into the failure.
    for (SinkMode mode : modes)
        EXPECT_EQ(runSplit("1; 2; 3", {9, 9, 9}, mode, true), "ERROR 9: broken");
    EXPECT_EQ(runSplit("1; 2; 3", {3, 2}, SinkMode::Parallel, true), "1; 2; 3 / 1; 2"); // nobody gets there
}

TEST(Splitter, GivesTheRowsBeforeAFailureIfItsInputReturnsSingleRows)
{
    constexpr unsigned numRows = 100;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                    "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='pull' in='3'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.rows(1, idLayout, "1").helper(3, [] { return new Split(1); });
    // Gives the ids 1 to 100 and throws when asked for one more. The splitter may have collected
    // many of them by then, and must pass those on before the error.
    graph.activity(2, through([](Through &self, IEngineRowStream &) {
                       if (self.returned == numRows)
                           throwError(9, "broken");
                       return self.makeId(++self.returned);
                   }));
    unsigned read = 0;
    graph.activity(4, through([&](Through &, IEngineRowStream &input) -> const void * {
                       // Set back at the start because the graph may be run more than once, and
                       // the count must be that of one run.
                       read = 0;
                       BatchReader rows(input);
                       // The ids begin with 1 and have no gaps, so a lost, doubled or swapped row
                       // shows at once.
                       while (const quirnmem::OwnedRow row{rows.nextRow(allRows)})
                           EXPECT_EQ(idOf(row.get()), ++read);
                       return nullptr;
                   }));
    EXPECT_EQ(graph.run(), "ERROR 9: broken");
    // The error alone is not enough: the rows collected before it must have reached the reader.
    EXPECT_EQ(read, numRows);
}

TEST(Splitter, LetsReadersInThatWaitForTheInput)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                    "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='pull' in='3:0'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/><Activity id='6' kind='pull' in='3:1'/>"
                    "<Activity id='7' kind='workunitwrite' in='6'/>");
    graph.options().sinkMode = SinkMode::Parallel;
    graph.rows(1, idLayout, "1").helper(3, [] { return new Split(2); });
    // The input may be 200 rows ahead of the slower reader. Its waits may add up to 5000 ms over
    // the whole test, as that count is not set back.
    constexpr unsigned numRows = 1000, mostAhead = 200, mostMs = 5000;
    std::atomic<unsigned> read[2] = {0, 0}, waitedMs{0};
    graph.activity(2, through([&](Through &self, IEngineRowStream &) -> const void * {
                       if (!self.returned)
                           read[0] = read[1] = 0;
                       std::this_thread::sleep_for(std::chrono::microseconds(100));
                       // Holds the input back inside its own call: with 201 rows given and none
                       // read it stops here. It goes on only if the splitter hands out finished
                       // rows while another thread is still in the input. Otherwise the time runs
                       // out, and the test fails instead of hanging.
                       while (self.returned > std::min<unsigned>(read[0], read[1]) + mostAhead && waitedMs < mostMs) {
                           sleepMs(1);
                           ++waitedMs;
                       }
                       return self.returned < numRows ? self.makeId(++self.returned) : nullptr;
                   }));
    // The readers are activities 4 and 6. Each needs its own copy of i, while the counters are
    // shared by reference.
    for (unsigned i : {0, 1})
        graph.activity(4 + 2 * i, through([&, i](Through &, IEngineRowStream &input) -> const void * {
                           while (const quirnmem::OwnedRow row{input.nextRow()})
                               ++read[i];
                           return nullptr;
                       }));
    // Both readers return no rows, so two empty results are joined.
    EXPECT_EQ(graph.run(), " / ");
    EXPECT_LT(waitedMs, mostMs) << "a reader waits although there are rows for it";
}

TEST(Splitter, KeepsNoRowsForOutputsWithoutAReader)
{
    // The graph connects output 1 alone, and output 0 stays without a reader.
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                    "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='pull' in='3:1'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.rows(1, idLayout, "1").helper(3, [] { return new Split(2); });
    constexpr unsigned numRows = 500000;
    graph.activity(2, through([](Through &self, IEngineRowStream &) {
                       return self.returned < numRows ? self.makeId(++self.returned) : nullptr;
                   }));
    std::atomic<uint64_t> mostMemory{0};
    // Measures after the last row, when anything kept for output 0 would still be in memory.
    graph.activity(4, through([&](Through &self, IEngineRowStream &input) -> const void * {
                       while (const void *row = input.nextRow())
                           quirnmem::releaseRow(row);
                       mostMemory =
                           std::max<uint64_t>(mostMemory, self.queryContext()->queryRowManager().getMemoryUsage());
                       return nullptr;
                   }));
    EXPECT_EQ(graph.run(), "");
    // The ids alone would take 500000 * 4 bytes, about 2 MB, so keeping the rows for the unread
    // output would go over this.
    EXPECT_LT(mostMemory, numRows * sizeof(unsigned));
}

template <unsigned numRows> struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(idMeta()) {}
    uint64_t getRowCount() override { return numRows; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i)); }
};

/// Reads the outputs of a splitter, which are its inputs, in any order, each for a while and up to a row of its own.
/// Checks that each gives all rows in their order, in whatever form it asks for them.
class ReadsAtRandom : public CQuirnServerTwoInputActivity
{
public:
    using CQuirnServerTwoInputActivity::CQuirnServerTwoInputActivity;
    // Counted up for each random sequence, so readers and runs differ from each other. It is
    // atomic because the readers run on several threads.
    static inline std::atomic<unsigned> seed{0};

    void doStart(unsigned extractSize, const byte *extract, bool paused) override
    {
        // Without this a second start would find the flag set and read nothing.
        hasRead = false;
        CQuirnServerTwoInputActivity::doStart(extractSize, extract, paused);
    }
    const void *nextRow() override
    {
        if (std::exchange(hasRead, true)) // a second null says that there are no more groups
            return nullptr;
        std::minstd_rand random(++seed);
        // With four readers at work these blocks take 2.8 MB of the 4 MB limit and leave about 1.3
        // MB for the splitter and the rows.
        const quirnmem::OwnedRow others(
            ctx->queryRowManager().allocate(700 << 10, activityId)); // so that memory is short
        IEngineRowStream *const streams[] = {inputStream, inputStream1};
        // The first output is read to its end. The second stops early in about one case of four,
        // at a random position that may be 0.
        unsigned next[] = {0, 0}, ends[] = {numRows, random() % 4 ? numRows : unsigned(random() % numRows)};
        while (next[0] < ends[0] || next[1] < ends[1]) {
            const unsigned i = random() % 2;
            // The remainder is taken before the shift, so a burst has between 1 and 32768 rows.
            for (unsigned more = 1u << random() % 16; more && next[i] < ends[i]; --more) {
                const quirnmem::OwnedRow row(streams[i]->nextRow());
                // The last position in a thousand is the group's end: 0 to 998 are rows, 999 is a
                // null, 1000 is a row again. A row's id equals its position.
                const bool isEnd = next[i] % groupSize == groupSize - 1;
                EXPECT_EQ(row ? int(idOf(row.get())) : -1, isEnd ? -1 : int(next[i]));
                // One mismatch would shift all that follows, so the reader gives up at the first.
                if (testing::Test::HasFailure())
                    return nullptr;
                ++next[i];
            }
            // An output read to its end needs no stop. One cut short may be picked again while the
            // other goes on, so stop() can come more than once.
            if (next[i] == ends[i] && ends[i] < numRows)
                streams[i]->stop();
        }
        return nullptr;
    }

    static constexpr unsigned numRows = 100000, groupSize = 1000; // a group's end counts as a row here

private:
    bool hasRead = false;
};

/// Readers that pull at their own pace, stop early, or wait for each other. None of them may wait for ever or lose a
/// row. If there is memory for only a fraction of the rows, none may need memory for those that others have not read.
static void readAtRandom(bool isMemoryShort)
{
    std::string description = "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                              "<Activity id='3' kind='split' in='2'/>";
    // Set before the graph is built, so that the rows find a place if they must leave memory.
    spillDirectory.clear();
    spillDirectory.append(testing::TempDir().c_str());
    constexpr unsigned numReaders = 4; // each of two outputs
    for (unsigned i = 0; i < numReaders; ++i) {
        const std::string id = std::to_string(10 + i), sink = std::to_string(20 + i);
        // Reader i takes the outputs 2 * i and 2 * i + 1, so the last one has 6 and 7.
        description += "<Activity id='" + id + "' kind='pull' in='3:" + std::to_string(2 * i) +
                       ",3:" + std::to_string(2 * i + 1) + "'/><Activity id='" + sink + "' kind='workunitwrite' in='" +
                       id + "'/>";
    }
    for (int round = 0; round < 2 && !testing::Test::HasFailure(); ++round) {
        TestGraph graph(description.c_str());
        graph.options().allSortsMaySpill = isMemoryShort;
        graph.options().memoryLimit = isMemoryShort ? 4 << 20 : 0;
        graph.options().sinkMode = SinkMode::Parallel;
        graph.rows(1, idLayout, "1").helper(3, [] { return new Split(2 * numReaders); });
        graph.activity(2, through([](Through &self, IEngineRowStream &) -> const void * {
                           constexpr unsigned groupSize = ReadsAtRandom::groupSize;
                           const unsigned i = self.returned++;
                           // Call 99999 returns the null that ends the last group, and call 100000
                           // a second one, which ends the input.
                           return i < ReadsAtRandom::numRows && i % groupSize != groupSize - 1 ? self.makeId(i)
                                                                                               : nullptr;
                       }));
        for (unsigned i = 0; i < numReaders; ++i)
            graph.activity(10 + i, [](auto... with) { return new ReadsAtRandom(with...); });
        // Four readers without output of their own leave three separators.
        EXPECT_EQ(graph.run(), " /  /  / ");
    }
}
TEST(Splitter, GivesAllRowsHoweverItsOutputsAreRead) { readAtRandom(false); }
TEST(Splitter, NeedsLittleMemoryHoweverItsOutputsAreRead) { readAtRandom(true); }

struct LongRows : CVundArgOf<IHVundInlineTableArg>
{
    LongRows() : CVundArgOf(layout()) {}
    static IOutputMetaData *layout()
    {
        static const Owned<IOutputMetaData> meta(createRecordMeta("string text"));
        return meta.get();
    }
    // 500 rows of 100000 characters make about 50 MB, three times the limit of 16 MB set below.
    // There are few rows, so a splitter that went by their number would keep too much.
    uint64_t getRowCount() override { return 500; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        RtlRowWriter writer(out, *layout()->queryTypeInfo());
        writer.put(std::string(100000, 'x'));
        return writer.finish();
    }
};

class ReadsOneAfterTheOther : public CQuirnServerTwoInputActivity
{
public:
    using CQuirnServerTwoInputActivity::CQuirnServerTwoInputActivity;
    // Empties the first output before it touches the second, which is then behind by the whole
    // input. The rows in between cannot stay in memory.
    const void *nextRow() override
    {
        for (IEngineRowStream *stream : {inputStream, inputStream1})
            while (const void *row = stream->nextRow())
                quirnmem::releaseRow(row);
        return nullptr;
    }
};

TEST(Splitter, NeedsLittleMemoryForAFewLongRows)
{
    spillDirectory.clear();
    spillDirectory.append(testing::TempDir().c_str());
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                    "<Activity id='3' kind='pull' in='2:0,2:1'/><Activity id='4' kind='workunitwrite' in='3'/>");
    graph.options().allSortsMaySpill = true;
    graph.options().memoryLimit = 16 << 20;
    graph.helper(1, [] { return new LongRows; }).helper(2, [] { return new Split(2); });
    graph.activity(3, [](auto... with) { return new ReadsOneAfterTheOther(with...); });
    EXPECT_EQ(graph.run(), "");
}

TEST(Splitter, CanBeMadeWhileAQueryRuns)
{
    // Declared before the graph and so destroyed after it: the factory outlives the activities it
    // made.
    Owned<IQuirnServerActivityFactory> splitters;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2:0'/><Activity id='4' kind='workunitwrite' in='2:1'/>");
    graph.rows(1, idLayout, "1; 2");
    graph.activity(2, [&](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probes) {
        // Makes the factory while the graph's activities are being created, not when the query is
        // loaded. A further call replaces the one before.
        splitters.take(createQuirnServerSplitterFactory(factory->queryQueryFactory(), 2));
        return splitters->createActivity(ctx, probes);
    });
    EXPECT_EQ(graph.run(), "1; 2 / 1; 2");
}

} // namespace
