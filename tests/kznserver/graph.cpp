/*
 * Tests how a graph is built and run: its rows, sinks, dependencies, child queries, loop
 * iterations and statistics. Most activities here are sinks or filters whose work is a lambda of
 * the test, which notes what happens in Events or in atomic counters, since it may be called on
 * several threads. A call of run executes the graph twice unless it fails, so expected texts and
 * counts mostly appear doubled. Where activities must overlap, they wait for each other, and a
 * graph that ran them in sequence would hang instead of failing.
 */
#include "kzn/kznplan/graph.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/iterationinfo.h"
#include "platform/core/caught.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/datasetbuilder.h"
#include "tests/kit/context.h"
#include "tests/kit/graph.h"
#include "tests/kit/rows.h"
#include "tests/kit/scarcity.h"
#include "tests/kznserver/loopgraphs.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

/// What happened, from any thread.
class Events
{
public:
    void note(const std::string &what)
    {
        LockScope block(crit);
        text += (text.empty() ? "" : " ") + what;
    }
    // Hands out the text and empties it in one step under the lock, so no note is lost or told
    // twice.
    std::string take()
    {
        LockScope block(crit);
        return std::exchange(text, "");
    }

private:
    CriticalSection crit;
    std::string text;
};

/// A sink whose work is a function.
class Sink : public CQuirnServerActivity
{
public:
    using Work = std::function<void(Sink &sink, const byte *parentExtract)>;

    Sink(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager, Work work)
        : CQuirnServerActivity(ctx, factory, probeManager), work(std::move(work))
    {
    }
    // Calls the work between start and stop. Whatever is thrown, the sink is aborted first, and
    // the exception goes on unchanged, so that the graph can report it.
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        try {
            start(parentExtractSize, parentExtract, false);
            work(*this, parentExtract);
            stop();
        } catch (...) {
            abort();
            throw;
        }
    }
    void stopSink(unsigned) override { stop(); }
    const void *nextRow() override { return nullptr; }

private:
    const Work work;
};

// Returns a maker, as an activity may be created more than once, for instance in each instance of
// a child query. Each Sink gets a copy of the work, but what the work captured by reference is
// shared and must outlive the runs.
ActivityMaker sink(Sink::Work work)
{
    return [work](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager) {
        return new Sink(ctx, factory, probeManager, work);
    };
}

/// Passes its input's rows on.
class Pass : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    const void *nextRow() override
    {
        const void *row = inputStream->nextRow();
        // A null is a group end or the end of the rows. It is passed on but not counted, so
        // processed tells the number of rows.
        if (row)
            processed++;
        return row;
    }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
};

IQuirnServerActivity *pass(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probes)
{
    return new Pass(ctx, factory, probes);
}

constexpr const char *sourceAndCollector = R"(
    <Activity id="1" kind="inlinetable"/>
    <Activity id="2" kind="pull" in="1"/>
    <Activity id="3" kind="workunitwrite" in="2"/>)";

TEST(Graph, PassesRowsAndGroups)
{
    // The text must come back unchanged. The cases cover no row at all, a single row, an empty
    // string as the last field, and a group end.
    for (const char *rows : {"", "1,a", "1,a; 2,b; 3,", "1,a; 2,b | 3,c"}) {
        TestGraph graph(sourceAndCollector);
        graph.rows(1, "unsigned4 id; string name", rows).activity(2, pass);
        EXPECT_EQ(graph.run(), rows);
    }
}

TEST(Graph, ReportsAFailureAndReleasesWhatWasRead)
{
    TestGraph graph(sourceAndCollector);
    // The rows hold child rows, so giving up after them means that nested memory has to be
    // released as well.
    graph.rows(1, "dataset{string name} list", "{a; b}; {c}").failure(1, 4711, "broken").activity(2, pass);
    EXPECT_EQ(graph.run(), "ERROR 4711: broken");
}

// ---- Sinks -------------------------------------------------------------------------------------------------------

TEST(Graph, ReturnsItsRowsOnceIfMemoryRanOutInItsFirstRun)
{
    constexpr long mostAllocations = 500;
    // Lets the first, second, third allocation and so on fail, until a run ends before its failure
    // came due, which a nonzero left tells. The upper bound only keeps the loop from going on
    // without end.
    for (long n = 1, left = 0; !left && n < mostAllocations; ++n) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='workunitwrite' in='1'/><Activity id='4' kind='workunitwrite' in='2'/>");
        graph.rows(1, idLayout, "1").rows(2, idLayout, "2");
        // Armed after the graph is described, so that the failure strikes in the run and not in
        // the test's own preparation.
        failAllocation(n);
        try {
            graph.run();
        } catch (...) {
            dropCaught();
        }
        left = failAllocation(0);
        // The second call runs with enough memory. A row that was stored before the failure must
        // not appear again, as in "1; 1 / 2".
        const std::string rows = graph.run();
        EXPECT_TRUE(rows == "1 / 2" || rows.starts_with("ERROR")) << rows; // an error if it could not even be loaded
    }
}

// The hint on sink 2 marks it as slow to give rows. Modes that choose by cost treat it differently
// from sinks 1 and 3.
constexpr const char *threeSinks = R"(
    <Activity id="1" kind="sideeffect"/>
    <Activity id="2" kind="sideeffect"><hint name="hasrowlatency" value="1"/></Activity>
    <Activity id="3" kind="sideeffect"/>)";

TEST(Graph, RunsItsSinksAsTheModeSays)
{
    // The first `atOnce` sinks wait for each other
    struct Case
    {
        SinkMode mode;
        const char *flags;
        const char *onCaller;
        unsigned atOnce;
    };
    // Sequential work stays on the calling thread, also if the graph's own flag overrides a
    // parallel mode. With ParallelPersistent the caller takes the last sink itself, and with
    // AutomaticPersistent the costly one.
    const Case cases[] = {
        {SinkMode::Sequential, "", "1 2 3", 1},
        {SinkMode::Parallel, "sequential='1'", "1 2 3", 1},
        {SinkMode::ParallelPersistent, "", "3", 3},
        {SinkMode::AutomaticPersistent, "", "2", 2}, // 1 and 3 are cheap, and share a thread
    };
    for (const Case &c : cases) {
        Events onCaller;
        std::atomic<unsigned> arrived{0};
        std::thread::id caller = std::this_thread::get_id();
        auto meet = [&](Sink &self, const byte *) {
            if (std::this_thread::get_id() == caller)
                onCaller.note(std::to_string(self.queryId()));
            if (self.queryId() <= c.atOnce) {
                arrived++;
                // The sinks wait until their number is a multiple of atOnce. The counter is not
                // reset: with three sinks the first run ends at 3 and the second at 6. With atOnce
                // 1 nobody waits.
                while (arrived % c.atOnce)
                    std::this_thread::yield();
            }
        };
        TestGraph graph(threeSinks, c.flags);
        graph.options().sinkMode = c.mode;
        for (unsigned id : {1, 2, 3})
            graph.activity(id, sink(meet), true);
        EXPECT_EQ(graph.run(), "") << int(c.mode);
        // Notes are in order of execution, so this also checks that sequential sinks run by
        // ascending id, in both runs.
        EXPECT_EQ(onCaller.take(), std::string(c.onCaller) + " " + c.onCaller) << int(c.mode); // two runs
    }
}

class AskingSink : public Sink
{
public:
    using Sink::Sink;
    // Makes the scheduler believe that the sink waits for agents, though its work is a plain
    // function.
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return QuirnSourceCharacteristics::asksAgents;
    }
};

TEST(Graph, RunsSinksThatAskAgentsInParallelOnlyAfterOneHasTakenLong)
{
    TestGraph graph("<Activity id='1' kind='sideeffect'/><Activity id='2' kind='sideeffect'/>"
                    "<Activity id='3' kind='sideeffect'/>");
    graph.options().sinkMode = SinkMode::Automatic;
    std::atomic<unsigned> others{0};
    const auto work = [&](Sink &self, const byte *) {
        if (self.queryId() == 1) {
            // Starts the count afresh for the second run. It stays 0 during the sleep only if no
            // other sink is started while this one is still working.
            others = 0;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            EXPECT_EQ(others, 0u);
        } else {
            // Neither of the two can leave before the other has arrived. The test thus ends only
            // if they run at the same time, once sink 1 has shown that the work takes long.
            for (others++; others < 2;) // these two wait for each other
                std::this_thread::yield();
        }
    };
    for (unsigned id : {1, 2, 3})
        graph.activity(id, [&](auto... with) { return new AskingSink(with..., work); });
    EXPECT_EQ(graph.run(), "");
}

TEST(Graph, TellsTheFailureOfASinkInEveryMode)
{
    for (SinkMode mode : {SinkMode::Parallel, SinkMode::ParallelPersistent, SinkMode::Sequential, SinkMode::Automatic,
                          SinkMode::AutomaticPersistent, SinkMode::AutomaticParallel})
        for (unsigned failing : {1, 2, 3}) {
            TestGraph graph(threeSinks);
            graph.options().sinkMode = mode;
            // The values are captured by copy, so each sink knows its own id. Each position is
            // tried as the failing one, since a sink may run on the caller or on another thread.
            for (unsigned id : {1, 2, 3})
                graph.activity(id, sink([=](Sink &, const byte *) {
                                   if (id == failing)
                                       throwError(5, "no");
                               }),
                               true);
            EXPECT_EQ(graph.run(), "ERROR 5: no") << int(mode) << " " << failing;
        }
}

// The last sink runs on the calling thread and throws an exception that is not an IException. The
// caller must still wait for the other two threads, which use the local counter, before the
// exception leaves run.
TEST(Graph, WaitsForAllSinkThreadsWhateverTheLastOneThrows)
{
    TestGraph graph(threeSinks);
    graph.options().sinkMode = SinkMode::ParallelPersistent;
    std::atomic<unsigned> finished{0};
    auto slow = sink([&](Sink &, const byte *) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        finished++;
    });
    graph.activity(1, slow, true).activity(2, slow, true);
    graph.activity(3, sink([](Sink &, const byte *) { throw std::runtime_error("foreign"); }), true);
    EXPECT_THROW(graph.run(), std::runtime_error);
    // Both slow sinks ended before run threw. The count is 2 and not 4, as the failure ends the
    // first run and there is no second.
    EXPECT_EQ(finished, 2u);
}

// ---- Dependencies ------------------------------------------------------------------------------------------------

TEST(Graph, RunsDependenciesByTheirCharacteristics)
{
    constexpr const char *description = R"(
        <Activity id="1" kind="sideeffect"/>
        <Activity id="2" kind="sideeffect"><hint name="hasrowlatency" value="1"/></Activity>
        <Activity id="3" kind="sideeffect"/>
        <Activity id="4" kind="sideeffect"/>
        <Activity id="9" kind="sideeffect" after="1,2,3,4:7"/>)";
    struct Case
    {
        bool sequentially;
        const char *order;
    };
    // By default the dependency with row latency is started first, so 2 comes before 1 and 3. In
    // sequence they follow the order of the attribute. Activity 4, which is named with a number
    // after a colon, is in neither order: running activity 9 alone does not run it.
    for (const Case &c : {Case{false, "2 1 3 9"}, Case{true, "1 2 3 9"}}) {
        TestGraph graph(description);
        graph.options().executeDependenciesSequentially = c.sequentially;
        Events events;
        auto noted = sink([&](Sink &self, const byte *) { events.note(std::to_string(self.queryId())); });
        for (unsigned id : {1, 2, 3, 4})
            graph.activity(id, noted);
        graph.activity(9, noted, true);
        EXPECT_EQ(graph.run(), "");
        EXPECT_EQ(events.take(), std::string(c.order) + " " + c.order);
    }
}

// ---- Child queries -----------------------------------------------------------------------------------------------

constexpr const char *withChildQuery = R"(
    <Activity id="1" kind="sideeffect"/>
    <ChildQuery id="20" of="1"><Activity id="21" kind="localresultwrite"/></ChildQuery>)";

/// Stores the number that the parent sends as result 0 of the child query.
void storeExtract(Sink &self, const byte *parentExtract)
{
    Owned<IOutputMetaData> meta(createTestMeta("unsigned4 id", ""));
    Owned<IEngineRowAllocator> allocator(self.createRowAllocator(meta.get()));
    quirnmem::RowArray rows;
    parseRows(rows, *allocator, std::to_string(*parentExtract));
    RtlLinkedDatasetBuilder set(allocator.get());
    set.append(rows.detachItem(0));
    auto *graph = dynamic_cast<ILocalGraphEx *>(self.queryContext()->queryCodeContext()->resolveLocalQuery(20));
    graph->useResults().setResult(0, std::make_unique<CGraphResult>(set));
    // Fails only after the result is stored, so a failed evaluation leaves something behind that
    // the next one must not see.
    if (*parentExtract == 13)
        throwError(13, "unlucky");
}

// Sends the number as an extract of one byte and gives the row of result 0 as text. The results
// and the row are owned here and released on return, also when something throws.
std::string evaluate(IVundChildGraph &child, byte number)
{
    Owned<IOxtGraphResults> results(child.evaluate(1, &number));
    quirnmem::OwnedRow row(results->getLinkedRowResult(0));
    Owned<IOutputMetaData> meta(createTestMeta("unsigned4 id", ""));
    std::string text;
    appendRow(text, *meta, row.get());
    return text;
}

TEST(ChildQuery, GivesEachEvaluationItsOwnResultsAndWorksOnAfterAFailure)
{
    Events events;
    TestGraph graph(withChildQuery);
    graph.activity(21, sink(storeExtract), true);
    graph.activity(1, sink([&](Sink &self, const byte *) {
                       Owned<IVundChildGraph> child(
                           self.queryContext()->queryCodeContext()->resolveChildQuery(20, nullptr));
                       // The 13 in the middle fails. The 7 after it shows that the same child can
                       // be used again and does not return the earlier 5 or the stored 13.
                       for (byte number : {5, 13, 7}) {
                           try {
                               events.note(evaluate(*child, number));
                           } catch (IException *e) {
                               events.note("failed:" + std::to_string(e->errorCode()));
                               // The handler owns the exception it caught and must release it, as
                               // it does not throw it on.
                               e->Release();
                           }
                       }
                   }),
                   true);
    EXPECT_EQ(graph.run(), "");
    EXPECT_EQ(events.take(), "5 failed:13 7 5 failed:13 7");
}

// Joins the row counts of results 0 and 1, so "33" means three rows in each. After a failure the
// text is the error code alone, without any count already gathered.
std::string countRows(IVundChildGraph &child)
{
    std::string text;
    try {
        Owned<IOxtGraphResults> results(child.evaluate(0, nullptr));
        for (unsigned result : {0, 1}) {
            unsigned count;
            const byte **rows;
            results->getLinkedResult(count, rows, result);
            text += std::to_string(count);
            // The rows were handed over with links of their own, so the caller releases them
            // together with the array.
            rtlReleaseRowset(count, rows);
        }
    } catch (IException *e) {
        text = std::to_string(e->errorCode());
        e->Release();
    }
    return text;
}

TEST(ChildQuery, IsSoundAfterAFailureThatItsParentCaught)
{
    for (SinkMode mode : {SinkMode::Parallel, SinkMode::ParallelPersistent, SinkMode::Sequential, SinkMode::Automatic,
                          SinkMode::AutomaticPersistent, SinkMode::AutomaticParallel}) {
        // A split feeds two results, one of them through activity 23. If that one fails, the other
        // reader is left in the middle of its work, and the split must be usable again in the next
        // evaluation.
        TestGraph graph(R"(<Activity id="1" kind="sideeffect"/><ChildQuery id="20" of="1">
            <Activity id="21" kind="inlinetable"/><Activity id="22" kind="split" in="21"/>
            <Activity id="23" kind="pull" in="22:0"/>
            <Activity id="24" kind="localresultwrite" in="23" _graphId="20"/>
            <Activity id="25" kind="localresultwrite" in="22:1" _graphId="20"/></ChildQuery>)");
        graph.options().sinkMode = mode;
        std::atomic<bool> fails{false};
        graph.rows(21, idLayout, "1; 2; 3").helper(22, [] { return new TwoWays; });
        graph.activity(23, through([&](Through &, IEngineRowStream &input) {
                           if (fails)
                               throwError(77, "no");
                           return input.nextRow();
                       }));
        graph.helper(24, [] { return new WriteResult(0); }).helper(25, [] { return new WriteResult(1); });
        Events events;
        graph.activity(1, sink([&](Sink &self, const byte *) {
                           Owned<IVundChildGraph> child(
                               self.queryContext()->queryCodeContext()->resolveChildQuery(20, nullptr));
                           for (unsigned evaluation = 0; evaluation < 4; ++evaluation) {
                               // Only the second of four evaluations fails, so there is a sound
                               // one before it and two after it.
                               fails = evaluation == 1;
                               events.note(countRows(*child));
                           }
                       }),
                       true);
        EXPECT_EQ(graph.run(), "");
        EXPECT_EQ(events.take(), "33 77 33 33 33 77 33 33") << int(mode);
    }
}

/// As its strands would: several threads use its child query.
class Stranded : public Sink
{
public:
    using Sink::Sink;
    // Prepares the activity for 4 strands, which must match the number of threads that the next
    // test starts.
    void onCreate(IHVundArg *colocalParent) override { _onCreate(colocalParent, 4); }
};

TEST(ChildQuery, IsEvaluatedBySeveralThreadsAtOnce)
{
    TestGraph graph(withChildQuery);
    std::atomic<unsigned> inside{0}, wrong{0};
    constexpr unsigned numThreads = 4;
    graph.activity(21, sink([&](Sink &self, const byte *parentExtract) {
                       // The numbers 0 to 3 are each thread's first. Waiting for a multiple of 4
                       // proves that four evaluations are under way at once; the second run brings
                       // the counter from 4 to 8.
                       if (*parentExtract < numThreads) { // the first evaluation of each thread
                           inside++;
                           while (inside % numThreads)
                               std::this_thread::yield();
                       }
                       storeExtract(self, parentExtract);
                   }),
                   true);
    auto useFromThreads = [&](Sink &self, const byte *) {
        // The four threads share this one child. They are joined before the function returns, so
        // none of them uses it after its release.
        Owned<IVundChildGraph> child(self.queryContext()->queryCodeContext()->resolveChildQuery(20, nullptr));
        std::vector<std::thread> threads;
        for (unsigned t = 0; t < numThreads; ++t)
            threads.emplace_back([&, t] {
                for (unsigned i = 0; i < 25; ++i) {
                    // Each number is used once in a run, so a result that reached the wrong thread
                    // would be noticed. The largest is 24 * 8 + 3 = 195, which fits a byte, and
                    // 13, on which storeExtract fails, would need t = 5.
                    byte number = byte(i * 8 + t);
                    wrong += evaluate(*child, number) != std::to_string(number);
                }
            });
        for (std::thread &thread : threads)
            thread.join();
    };
    graph.activity(
        1,
        [&](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager) {
            return new Stranded(ctx, factory, probeManager, useFromThreads);
        },
        true);
    EXPECT_EQ(graph.run(), "");
    EXPECT_EQ(wrong, 0u);
}

// ---- Iterations --------------------------------------------------------------------------------------------------

struct SecondFromTheSecondOn : CVundArgOf<IHVundIfArg>
{
    SecondFromTheSecondOn() : CVundArgOf(Owned<IOutputMetaData>(createTestMeta("unsigned4 id", ""))) {}
    // Takes the first input in iteration 1 and the second from iteration 2 on.
    bool isTrue() override { return ctx->getGraphLoopCounter() < 2; }
};

// Drains one reader from start to stop and joins its rows with ";". The first null ends the loop,
// so rows after a group end would not be read.
std::string readAll(IFinalQuirnInput &input, IEngineRowStream &stream)
{
    std::string text;
    input.start(0, nullptr, false);
    while (const void *row = stream.nextRow()) {
        quirnmem::OwnedRow owned(row);
        appendRow(text += text.empty() ? "" : ";", rtlNeedMeta(input.queryOutputMeta()), row);
    }
    stream.stop();
    return text;
}

TEST(Iteration, BuildsOnlyTheBranchThatItTakesAndServesSeveralReaders)
{
    TestGraph graph(R"(
        <Activity id="1" kind="sideeffect"/>
        <ChildQuery id="20" of="1" delayed="1">
            <Activity id="21" kind="inlinetable"/>
            <Activity id="22" kind="inlinetable"/>
            <Activity id="23" kind="if" in="21,22" _graphIndependent="1"/>
            <Activity id="24" kind="graphloopresultwrite" in="23"/>
        </ChildQuery>)");
    // The branches differ in their rows, so the text tells which one was taken: "1;2" for counter
    // 1 and "3" for counter 2.
    graph.rows(21, "unsigned4 id", "1; 2").rows(22, "unsigned4 id", "3");
    graph.helper(23, [] { return new SecondFromTheSecondOn; }).activity(23, nullptr).activity(24, pass);
    Events events;
    graph.activity(1, sink([&](Sink &self, const byte *) {
                       IQuirnAgentContext *ctx = self.queryContext();
                       for (unsigned counter : {1, 2})
                           for (unsigned numReaders : {1, 2}) {
                               // Each combination of counter and readers gets a fresh instance, as
                               // both are fixed once the iteration is connected.
                               Owned<IQuirnServerChildGraph> iteration(
                                   ctx->queryChildGraph(20)->createGraphLoopInstance(ctx, counter, 0, nullptr));
                               Owned<CGraphIterationInfo> output(iteration->selectGraphLoopOutput());
                               IArrayOf<IQuirnProbe> probes;
                               // Every reader must be announced before the splitter is made, as
                               // its number of outputs depends on that count.
                               for (unsigned i = 0; i < numReaders; ++i)
                                   output->noteUsed();
                               output->createSplitter(ctx, nullptr, probes);
                               std::vector<IFinalQuirnInput *> inputs;
                               std::vector<IEngineRowStream *> streams;
                               for (unsigned i = 0; i < numReaders; ++i) {
                                   inputs.push_back(output->connectOutput(nullptr, probes, &self, 0));
                                   streams.push_back(connectSingleStream(ctx, inputs.back(), 0, true));
                               }
                               // The readers take turns, not rows: the second starts when the
                               // first has stopped, and must still get everything.
                               for (unsigned i = 0; i < numReaders; ++i)
                                   events.note(readAll(*inputs[i], *streams[i]));
                               // Reset comes after the last read, since the inputs share one
                               // source behind the splitter.
                               for (IFinalQuirnInput *input : inputs)
                                   input->reset();
                           }
                   }),
                   true);
    EXPECT_EQ(graph.run(), "");
    // For each counter there is one text from the single reader and two from the pair, which makes
    // six for a run and twelve for both.
    EXPECT_EQ(events.take(), "1;2 1;2 1;2 3 3 3 1;2 1;2 1;2 3 3 3");
}

// ---- Statistics --------------------------------------------------------------------------------------------------

TEST(Graph, ReportsRowsAndStartsOfEachActivity)
{
    TestGraph graph(sourceAndCollector);
    graph.rows(1, "unsigned4 id", "1; 2; 3").activity(2, pass);
    graph.options().timeActivities = false;
    graph.run();
    // Three rows in each of two runs give 6, and each run has one start and one stop. The rows are
    // reported for the edge as well as for the activity.
    for (const char *expected : {"sg999999:e2_0:NumRowsProcessed=6\n", "sg999999:e2_0:NumStarts=2\n",
                                 "sg999999:e2_0:NumStops=2\n", "sg999999:a2:NumRowsProcessed=6\n"})
        EXPECT_NE(graph.statistics().find(expected), std::string::npos) << expected << graph.statistics();
    // Without timing no statistic with a time may appear. The characteristics are left out too for
    // this graph, whose activities have no hint.
    EXPECT_EQ(graph.statistics().find("Time"), std::string::npos);
    EXPECT_EQ(graph.statistics().find("ActivityCharacteristics"), std::string::npos);

    TestGraph slow(R"(<Activity id="1" kind="sideeffect"><hint name="hasrowlatency" value="1"/></Activity>)");
    slow.activity(1, sink([](Sink &, const byte *) {}), true);
    slow.run();
    EXPECT_NE(slow.statistics().find("a1:EnumActivityCharacteristics=2\n"), std::string::npos) << slow.statistics();
}

TEST(Graph, TellsWhichActivityTookTheTimeOfAStart)
{
    class SlowStart : public Through
    {
    public:
        using Through::Through;

    protected:
        void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
        {
            Through::doStart(parentExtractSize, parentExtract, paused);
            // The delay is part of the start of activity 2, which the activities behind it set
            // off. It must be charged to activity 2, though their own starts last as long.
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    };
    // The funnel reads the split twice, so the slow start lies below two paths but may happen only
    // once in a run.
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sort' in='1'/>"
                    "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='funnel' in='3:0,3:1'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    const auto next = [](Through &, IEngineRowStream &input) { return input.nextRow(); };
    graph.rows(1, idLayout, "1; 2").activity(2, [=](auto... with) { return new SlowStart(with..., next); });
    graph.helper(3, [] { return new TwoWays; }).helper(4, [] { return new Append; });
    graph.options().timeActivities = true;
    EXPECT_EQ(graph.run(), "1; 2; 1; 2");
    // Finds the local time of an activity in the text of the statistics. A missing entry counts as
    // 0, which fails the check for activity 2 and passes for the others.
    auto timeOf = [&](unsigned id) {
        const std::string name = ":a" + std::to_string(id) + ":TimeLocalExecute=";
        const size_t at = graph.statistics().find(name);
        return at == std::string::npos ? 0 : std::stoull(graph.statistics().substr(at + name.size()));
    };
    // The time is in nanoseconds: 50 ms are 50000000. Two runs sleep for 100 ms in total, so the
    // bound leaves a wide margin.
    EXPECT_GE(timeOf(2), 50000000u) << graph.statistics();
    for (unsigned other : {1, 3, 4, 5})
        EXPECT_LT(timeOf(other), timeOf(2)) << other << graph.statistics();
}

} // namespace
