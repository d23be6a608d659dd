/*
 * Tests how runtime statistics are collected, merged, sent, printed and replayed. A collection
 * holds values for the kinds in its mapping and may have named sections nested in it; each kind
 * has its own rule for merging. Values flow from collections into other collections, into a byte
 * buffer and back, or into a gatherer that files them under scopes, and the tests compare the
 * printed text, the replayed lines or single values at the end of such a path. Several tests let
 * many threads write to one collection and check that the sums are exact.
 */
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/observe/span.h"
#include "platform/observe/statistics.h"
#include "tests/kit/errors.h"

#include <gmock/gmock.h>
#include <random>

#include <string>
#include <thread>
#include <vector>

namespace {
// Leaves out StNumRowsProcessed and holds local execution as cycles rather than time, so that
// tests can show what happens to kinds that are missing or convertible.
constexpr StatisticsMapping fewKinds{StNumIndexSeeks, StCycleLocalExecuteCycles, StWhenFirstRow,
                                     StWhenFinished,  StSizePeakMemory,          StEnumActivityCharacteristics};

std::string textOf(const CRuntimeStatisticCollection &stats)
{
    StringBuffer text;
    return stats.getText(text).text();
}

TEST(StatisticKinds, NamesUnitsAndRules)
{
    EXPECT_STREQ(queryStatisticName(StNumRowsProcessed), "NumRowsProcessed");
    EXPECT_EQ(queryMeasure(StCycleStartCycles), SMeasureCycle);
    EXPECT_EQ(queryMergeMode(StNumSlaves), StatsMergeLargest);
    EXPECT_EQ(queryMergeMode(StWhenStarted), StatsMergeEarliest);
    EXPECT_EQ(queryMergeMode(StNumRowsProcessed), StatsMergeSum);
}

TEST(StatisticKinds, Formatting)
{
    // Values are cut to three decimals, not rounded: 999999999 ns stays "999.999ms" and does not
    // turn into 1000 ms.
    const struct
    {
        uint64_t value;
        const char *expected;
    } cases[] = {{0, "0ns"},           {999, "999ns"},           {1234, "1.234us"},
                 {1250000, "1.250ms"}, {999999999, "999.999ms"}, {61000000000, "61.000s"}};
    for (const auto &c : cases) {
        StringBuffer text;
        EXPECT_STREQ(formatStatistic(text, c.value, SMeasureTimeNs).text(), c.expected);
    }
}

TEST(Statistics, MergeFollowsTheKindsRule)
{
    CRuntimeStatisticCollection total(fewKinds), a(fewKinds), b(allStatistics);
    // Both collections get the same kinds with different values, 5 and 3, so each result below
    // tells which rule was used: 8 for a sum, 3 for the earliest, 5 for the latest or largest.
    for (auto [stats, n] : {std::pair{&a, 5}, std::pair{&b, 3}}) {
        stats->set(StNumIndexSeeks, n);
        stats->set(StWhenFirstRow, n);
        stats->set(StWhenFinished, n);
        stats->set(StSizePeakMemory, n);
        stats->set(StEnumActivityCharacteristics, n);
    }
    b.add(StNumRowsProcessed, 9); // not in the total's mapping
    total.merge(a);
    total.merge(b);
    // A collection without values must change nothing; taken as a real moment, its zero would win
    // as the earliest.
    total.merge(CRuntimeStatisticCollection(fewKinds));
    EXPECT_EQ(total.get(StNumIndexSeeks), 8u);
    EXPECT_EQ(total.get(StWhenFirstRow), 3u);
    EXPECT_EQ(total.get(StWhenFinished), 5u);
    EXPECT_EQ(total.get(StSizePeakMemory), 5u);
    // Characteristics are combined bit by bit: 5 is 101 and 3 is 011, which gives 111 or 7.
    EXPECT_EQ(total.get(StEnumActivityCharacteristics), 7u);
    EXPECT_EQ(total.get(StNumRowsProcessed), 0u);
    // Merging skips a kind outside the mapping and get returns zero for it, but adding to it
    // directly throws, as does a number past the last kind.
    EXPECT_EQ(codeOf([&] { total.add(StNumRowsProcessed, 1); }), 1413);
    EXPECT_EQ(codeOf([&] { total.add(StKindCount, 1); }), 1413);
}

TEST(Statistics, CyclesAndTimeAreOneMeasure)
{
    constexpr StatisticsMapping timeOnly{StTimeLocalExecute};
    CRuntimeStatisticCollection cycles(fewKinds), both(allStatistics), time(timeOnly);
    const uint64_t second = msToCycles(1000);
    // In nanoseconds, room for what is lost when cycles are converted to time.
    const double tolerance = 1000;
    cycles.add(StCycleLocalExecuteCycles, second);
    EXPECT_NEAR(double(cycles.get(StTimeLocalExecute)), 1e9, tolerance);
    // The receiver knows only time and the giver only cycles, so the value has to be converted on
    // the way.
    time.merge(cycles);
    EXPECT_NEAR(double(time.get(StTimeLocalExecute)), 1e9, tolerance);
    both.merge(time);
    both.merge(cycles);
    // One second came as time and one as cycles; they add up to two in a single value, not to one
    // second under each kind.
    EXPECT_NEAR(double(both.get(StTimeLocalExecute)), 2e9, tolerance);

    MemoryBuffer wire;
    EXPECT_TRUE(both.serialize(wire));
    // The value takes ten bytes, with two bytes before it and two after. A second entry for the
    // other form of the same measure would add ten more.
    EXPECT_EQ(wire.length(), 2u + 10 + 2); // one value
    cycles.reset();
    // The reverse way: this collection's mapping has only the cycles, yet it takes in what was
    // sent and gives it back as time.
    cycles.deserializeMerge(wire);
    EXPECT_NEAR(double(cycles.get(StTimeLocalExecute)), 2e9, tolerance);
}

TEST(Statistics, TextAndSections)
{
    CRuntimeStatisticCollection stats(fewKinds);
    EXPECT_EQ(textOf(stats), "");
    stats.add(StNumIndexSeeks, 3);
    // A section takes kinds that its parent's mapping lacks, as StTimeElapsed here. The space and
    // both angle brackets in its name each become an underscore in the text.
    stats.queryNested("my <timer>").add(StTimeElapsed, 1500);
    // Asking for a section creates it, but one without values does not show up in the text.
    stats.queryNested("unused");
    EXPECT_EQ(textOf(stats), " NumIndexSeeks=3 my__timer_={ TimeElapsed=1.500us }");
    stats.merge(stats); // itself: must not wait for its own lock
    // Merging a collection with itself doubles its values, sections included: 1500 becomes 3000.
    EXPECT_EQ(stats.queryNested("my <timer>").get(StTimeElapsed), 3000u);
}

TEST(Statistics, TravelWithTheirSections)
{
    CRuntimeStatisticCollection from(allStatistics), to(fewKinds);
    MemoryBuffer wire;
    // With nothing to send, the result is false and the buffer stays untouched.
    EXPECT_FALSE(from.serialize(wire));
    EXPECT_EQ(wire.length(), 0u);
    from.add(StNumIndexSeeks, 4);
    from.add(StNumRowsProcessed, 1);
    from.queryNested("s").add(StNumSectionRuns, 2);
    EXPECT_TRUE(from.serialize(wire));

    // Tries the message cut off at each possible length. Each has to throw, and the receiver has
    // to stay empty, so no value may be taken over before the whole message has proved complete.
    for (unsigned length = 0; length < wire.length(); length++) {
        MemoryBuffer cut(length, wire.toByteArray());
        EXPECT_EQ(codeOf([&] { to.deserializeMerge(cut); }), 3001) << length;
    }
    EXPECT_TRUE(to.isEmpty());

    wire.writeAt(2, uint16_t(60000)); // the first kind is one that this node does not know
    to.deserializeMerge(wire);
    // The unknown kind's value is skipped but still read, so the reading position ends behind the
    // message and whatever follows in a buffer would be found.
    EXPECT_EQ(wire.remaining(), 0u);
    // The overwritten entry was StNumRowsProcessed, which is why the index seeks and the section
    // arrive unharmed.
    EXPECT_EQ(textOf(to), " NumIndexSeeks=4 s={ NumSectionRuns=2 }");
}

TEST(Statistics, NothingIsLostBetweenThreads)
{
    CRuntimeStatisticCollection shared(fewKinds), total(allStatistics);
    constexpr int numThreads = 4, rounds = 20000;
    std::vector<std::thread> threads;
    for (int t = 0; t < numThreads; t++)
        threads.emplace_back([&, t] {
            // Each thread counts the same seeks twice, directly in the shared collection and in
            // its own, which it merges at the end.
            CRuntimeStatisticCollection own(fewKinds);
            for (int i = 0; i < rounds; i++) {
                shared.add(StNumIndexSeeks, 1);
                own.add(StNumIndexSeeks, 1);
            }
            own.queryNested("s").add(StNumSectionRuns, 1);
            shared.merge(own);
            // Merges out of the shared collection while other threads still change it. The total
            // depends on timing, so it is not checked.
            if (t % 2)
                total.merge(shared);
        });
    for (std::thread &thread : threads)
        thread.join();
    // Each of the 4 threads brings 20000 by adding and 20000 by merging, 160000 together.
    EXPECT_EQ(shared.get(StNumIndexSeeks), uint64_t(2 * numThreads * rounds));
    EXPECT_EQ(shared.queryNested("s").get(StNumSectionRuns), uint64_t(numThreads));
}

// Writes down what a gatherer is told.
class Listing final : public CInterfaceOf<IStatisticGatherer>
{
public:
    void beginScope(const StatisticScopeId &scope) override
    {
        // Keeps the length of the path before the scope is added, so that ending the scope can cut
        // the path back to it. Begin and end therefore have to come in pairs.
        open.push_back(path.length());
        appendScope(path, scope);
    }
    void endScope() override
    {
        path.setLength(open.back());
        open.pop_back();
    }
    void addStatistic(StatisticKind kind, uint64_t value) override { note("=", kind, value); }
    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) override
    {
        // The sign tells the calls apart: "=" for a value that is set, "&" for one appended and
        // "+" for any other update.
        note(action == StatsMergeAppend ? "&" : "+", kind, value);
    }
    IStatisticCollection *getResult() override { return nullptr; }

    std::vector<std::string> lines;

private:
    void note(const char *how, StatisticKind kind, uint64_t value)
    {
        lines.push_back(std::string(path.text()) + " " + queryStatisticName(kind) + how + std::to_string(value));
    }
    StringBuffer path;
    std::vector<unsigned> open;
};

TEST(StatisticsGatherer, KeepsScopesAndReplaysThem)
{
    Owned<IStatisticGatherer> gatherer(createStatisticsGatherer({ScopeGraph, 0, 0, "graph1"}));
    CRuntimeStatisticCollection stats(fewKinds);
    stats.add(StNumIndexSeeks, 2);
    stats.queryNested("f").add(StNumSectionRuns, 1);
    // Both rounds open the same scopes, and the results must land in one set of them.
    for (int i = 0; i < 2; i++) { // the second time continues the first
        gatherer->beginSubGraphScope(3);
        gatherer->beginActivityScope(12);
        // Recorded values replace those of the first round, so the seeks stay at 2, while the
        // updates below accumulate: 5 and 5 make 10 rows, and both start times, 7 and 8, are kept.
        stats.recordStatistics(*gatherer);
        gatherer->endScope();
        gatherer->beginEdgeScope(12, 0);
        gatherer->updateStatistic(StNumRowsProcessed, 5, StatsMergeSum);
        gatherer->updateStatistic(StWhenStarted, 7 + i, StatsMergeAppend);
        gatherer->endScope();
        gatherer->endScope();
    }
    // The scopes opened in the loop are closed by now; the one given on creation cannot be ended
    // and the attempt throws.
    EXPECT_EQ(codeOf([&] { gatherer->endScope(); }), 1413);

    Owned<IStatisticCollection> result(gatherer->getResult());
    Listing replaced, merged;
    result->replay(replaced, false);
    EXPECT_THAT(replaced.lines,
                testing::ElementsAre("graph1:sg3:a12 NumIndexSeeks=2", "graph1:sg3:a12:f NumSectionRuns=1",
                                     "graph1:sg3:e12_0 NumRowsProcessed=10", "graph1:sg3:e12_0 WhenStarted=7",
                                     "graph1:sg3:e12_0 WhenStarted&8"));
    // With true, values are replayed as updates to be merged, so the listing shows "+" instead of
    // "=".
    result->replay(merged, true);
    EXPECT_EQ(merged.lines[0], "graph1:sg3:a12 NumIndexSeeks+2");
}

TEST(Statistics, ExportedToASpan)
{
    setSpanLogging(true);
    testing::internal::CaptureStderr();
    CRuntimeStatisticCollection stats(allStatistics);
    stats.add(StTimeSoapcallDNS, 5);
    stats.add(StTimeIBYTIDelay, 6);
    stats.add(StNumIndexSeeks, 7);
    StringBuffer prefix("x.");
    {
        // The block ends the span, which writes its line, before span logging is turned off again.
        Owned<ISpan> span(createServerSpan("q", nullptr));
        stats.exportToSpan(span.get(), prefix);
    }
    setSpanLogging(false);
    // The prefix may be extended while the names are built, but the caller has to get it back as
    // it was.
    EXPECT_STREQ(prefix.text(), "x.");
    // Names are split into words at capitals, and a run of capitals stays together up to the one
    // that starts the next word: TimeIBYTIDelay becomes time_ibyti_delay.
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr(" x.num_index_seeks=7 x.time_ibyti_delay=6 x.time_soapcall_dns=5\n"));
}
TEST(Statistics, TotalsOfManyThreadsLoseNothing)
{
    static constexpr StatisticsMapping kinds{StNumRowsProcessed, StSizeMaxRowSize, StCycleLocalExecuteCycles};
    constexpr unsigned numThreads = 8, merges = 2000;
    SharedStatistics totals(kinds);
    auto merge = [&](unsigned thread) {
        CRuntimeStatisticCollection run(kinds);
        run.set(StNumRowsProcessed, 3);
        run.set(StSizeMaxRowSize, thread);
        for (unsigned i = 0; i < merges; ++i)
            totals.merge(run);
    };
    {
        // A jthread joins when it is destroyed, so leaving the block waits for all merges before
        // the totals are read.
        std::vector<std::jthread> threads;
        for (unsigned i = 1; i <= numThreads; ++i)
            threads.emplace_back(merge, i);
    }
    EXPECT_EQ(totals.get(StNumRowsProcessed), 3u * numThreads * merges);
    EXPECT_EQ(totals.get(StSizeMaxRowSize), numThreads);
    StringBuffer text;
    // 8 threads with 2000 merges of 3 rows give 48000, and the largest row size is the highest
    // thread number, 8. The cycles were not set and so do not appear.
    EXPECT_STREQ(totals.getText(text).text(), " NumRowsProcessed=48000 SizeMaxRowSize=8");

    Owned<IStatisticGatherer> gatherer(createStatisticsGatherer());
    totals.recordStatistics(*gatherer);
    Listing taken;
    // The gatherer was created without a scope, so the path is empty and the lines begin with the
    // space that follows it.
    Owned<IStatisticCollection>(gatherer->getResult())->replay(taken, false);
    EXPECT_THAT(taken.lines, testing::ElementsAre(" NumRowsProcessed=48000", " SizeMaxRowSize=8"));
}

// Feeds the same random runs into two collections, once through the quick way for a whole run and
// once value by value, and expects equal results for each kind.
TEST(Statistics, FiguresOfActivitiesAddUpAsStatisticsDo)
{
    static constexpr StatisticsMapping kinds{
        StWhenStarted,      StWhenFirstRow,     StTimeElapsed,      StTimeTotalExecute, StTimeFirstExecute,
        StTimeLocalExecute, StCycleStartCycles, StNumRowsProcessed, StNumAllocations,   StEnumActivityCharacteristics,
        StSizeMaxRowSize};
    // The fixed seed gives the same figures each time, so a failure can be repeated.
    std::mt19937 random(7);
    auto below = [&](uint64_t end) { return random() % end; };
    SharedStatistics quick(kinds);
    CRuntimeStatisticCollection plain(kinds), output(edgeStatistics);
    const uint64_t now = cycleCount();
    constexpr unsigned numRuns = 500;
    uint64_t rows = 0, starts = 0;
    for (unsigned i = 0; i < numRuns; ++i) {
        // About one value in four is zero, so that runs in which something did not happen are
        // covered, too.
        auto some = [&] { return below(4) ? below(1000000) : 0; };
        auto moment = [&] { return below(4) ? now - msToCycles(unsigned(below(10000))) : 0; };
        const ActivityFigures run{some(),   some(),   some(), some(),   some(),
                                  moment(), moment(), some(), below(3), below(8)};
        CRuntimeStatisticCollection others(kinds);
        others.add(StNumAllocations, below(5));
        others.add(StSizeMaxRowSize, below(5000));
        // The function passed along merges the kinds that the figures do not carry into the same
        // totals.
        quick.addRun(run, [&](CRuntimeStatisticCollection &total) { total.merge(others); });
        rows += run.rows;
        starts += run.starts;

        plain.merge(others);
        // A moment of zero means that it did not occur and must stay zero; converted, it would
        // count as a very early time.
        plain.mergeValue(StWhenStarted, run.started ? timeStampAt(run.started) : 0);
        plain.mergeValue(StWhenFirstRow, run.firstRow ? timeStampAt(run.firstRow) : 0);
        plain.mergeValue(StTimeElapsed, cyclesToNs(run.elapsed));
        plain.mergeValue(StTimeTotalExecute, cyclesToNs(run.total));
        plain.mergeValue(StTimeFirstExecute, cyclesToNs(run.untilFirstRow));
        // Handed over as cycles although the mapping holds this measure as time, so the merge
        // converts it.
        plain.mergeValue(StCycleLocalExecuteCycles, run.local);
        plain.mergeValue(StCycleStartCycles, run.starting);
        plain.mergeValue(StNumRowsProcessed, run.rows);
        plain.mergeValue(StEnumActivityCharacteristics, run.characteristics);
    }
    for (unsigned i = 0; i < kinds.count(); ++i) {
        const StatisticKind kind = kinds.kindAt(i);
        const StatisticMeasure measure = queryMeasure(kind);
        // One way may round the sum and the other each run, which can differ by about one unit per
        // run, hence a tolerance of 500. Counts, sizes and cycles must match exactly.
        const bool isRounded = measure == SMeasureTimeNs || measure == SMeasureTimestampUs; // once or for each run
        // A kind that stayed zero in both would compare equal without having been tested.
        EXPECT_NE(plain.get(kind), 0u);
        EXPECT_NEAR(double(quick.get(kind)), double(plain.get(kind)), isRounded ? numRuns : 0)
            << queryStatisticName(kind);
    }
    // Derives the figures of an output from the totals: the rows carry over, the starts show up as
    // stops, and the slaves count as one.
    quick.sumOutput(output);
    EXPECT_EQ(output.get(StNumRowsProcessed), rows);
    EXPECT_EQ(output.get(StNumStops), starts);
    EXPECT_EQ(output.get(StNumSlaves), 1u);
    quick.reset();
    EXPECT_EQ(quick.get(StWhenStarted), 0u);
}
} // namespace
