#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "tests/kznserver/loopgraphs.h"

namespace {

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
    if (fails)
        graph.failure(1, 9, "broken");
    graph.helper(2, [=] { return new Split(numOutputs); });
    for (unsigned i = 0; i < numOutputs; ++i)
        graph.helper(10 + i, [=] { return new FirstOnes(idMeta(rows), limits.begin()[i]); });
    return graph.run();
}

constexpr SinkMode modes[] = {SinkMode::Sequential, SinkMode::Parallel, SinkMode::ParallelPersistent};

TEST(Splitter, GivesAllRowsToEachOutput)
{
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
        EXPECT_EQ(runSplit(many.c_str(), {1500, 1, 5000}, mode), some + " / 1 / " + many);
        EXPECT_EQ(runSplit(many.c_str(), {0, 5000, 1500}, mode), " / " + many + " / " + some); // 0: stopped unread
        EXPECT_EQ(runSplit("1; 2", {0, 0}, mode), " / ");
    }
}

TEST(Splitter, TellsAFailureToEveryOutput)
{
    for (SinkMode mode : modes)
        EXPECT_EQ(runSplit("1; 2; 3", {9, 9, 9}, mode, true), "ERROR 9: broken");
    EXPECT_EQ(runSplit("1; 2; 3", {3, 2}, SinkMode::Parallel, true), "1; 2; 3 / 1; 2"); // nobody gets there
}

TEST(Splitter, KeepsNoRowsForOutputsWithoutAReader)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                    "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='pull' in='3:1'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.rows(1, idLayout, "1").helper(3, [] { return new Split(2); });
    constexpr unsigned numRows = 500000;
    graph.activity(2, through([](Through &self, IEngineRowStream &) {
                       return self.returned < numRows ? self.makeId(++self.returned) : nullptr;
                   }));
    std::atomic<uint64_t> mostMemory{0};
    graph.activity(4, through([&](Through &self, IEngineRowStream &input) -> const void * {
                       while (const void *row = input.nextRow())
                           quirnmem::releaseRow(row);
                       mostMemory =
                           std::max<uint64_t>(mostMemory, self.queryContext()->queryRowManager().getMemoryUsage());
                       return nullptr;
                   }));
    EXPECT_EQ(graph.run(), "");
    EXPECT_LT(mostMemory, numRows * sizeof(unsigned));
}

template <unsigned numRows> struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(idMeta()) {}
    uint64_t getRowCount() override { return numRows; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i)); }
};

/// The sorts of a data program write to disk, so its splitters should not need memory for all rows either.
TEST(Splitter, WaitsForSlowOutputsWhenMemoryRunsShort)
{
    constexpr unsigned numRows = 300000;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                    "<Activity id='3' kind='pull' in='2:0'/><Activity id='4' kind='pull' in='2:1'/>"
                    "<Activity id='5' kind='workunitwrite' in='3'/><Activity id='6' kind='workunitwrite' in='4'/>");
    graph.options().allSortsMaySpill = true;
    graph.options().memoryLimit = 4 << 20;
    graph.options().sinkMode = SinkMode::Parallel;
    graph.helper(1, [] { return new Table<numRows>; }).helper(2, [] { return new Split(2); });
    for (const bool isSlow : {false, true})
        graph.activity(isSlow ? 4 : 3, through([isSlow](Through &self, IEngineRowStream &input) -> const void * {
                           for (unsigned count = 0; const void *row = input.nextRow(); quirnmem::releaseRow(row)) {
                               if (isSlow && count % 10000 == 0)
                                   std::this_thread::sleep_for(std::chrono::milliseconds(10));
                               if (++count == numRows)
                                   return row;
                           }
                           return nullptr;
                       }));
    const std::string last = std::to_string(numRows - 1);
    EXPECT_EQ(graph.run(), last + " / " + last);
}

/// Reads a part of one input, then the same part of the other, as a merge join of rows with totals does.
class TakesTurns : public CQuirnServerTwoInputActivity
{
public:
    using CQuirnServerTwoInputActivity::CQuirnServerTwoInputActivity;
    const void *nextRow() override
    {
        const quirnmem::OwnedRow others(ctx->queryRowManager().allocate(3 << 20, activityId));
        for (bool anyMore = true; anyMore;)
            for (IEngineRowStream *stream : {inputStream, inputStream1})
                for (unsigned i = 0; i < 5000 && anyMore; ++i) {
                    const quirnmem::OwnedRow row(stream->nextRow());
                    anyMore = row.get();
                }
        return nullptr;
    }
};

TEST(Splitter, SoonStopsWaitingForOutputsThatWaitForOthers)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                    "<Activity id='3' kind='pull' in='2:0,2:1'/><Activity id='4' kind='workunitwrite' in='3'/>");
    graph.options().allSortsMaySpill = true;
    graph.options().memoryLimit = 4 << 20;
    graph.helper(1, [] { return new Table<100000>; }).helper(2, [] { return new Split(2); });
    graph.activity(3, [](auto... with) { return new TakesTurns(with...); });
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(graph.run(), "");
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(15)); // of 40 if each part waited a second
}

TEST(Splitter, CanBeMadeWhileAQueryRuns)
{
    Owned<IQuirnServerActivityFactory> splitters;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2:0'/><Activity id='4' kind='workunitwrite' in='2:1'/>");
    graph.rows(1, idLayout, "1; 2");
    graph.activity(2, [&](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probes) {
        splitters.take(createQuirnServerSplitterFactory(factory->queryQueryFactory(), 2));
        return splitters->createActivity(ctx, probes);
    });
    EXPECT_EQ(graph.run(), "1; 2 / 1; 2");
}

} // namespace
