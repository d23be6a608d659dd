/*
 * Builds small graphs from XML and helper classes, repeats them and divides their CPU time by that
 * of a malloc and free. main first checks that the three measured graphs deliver their one row,
 * then takes the least of five rounds for each figure and reports it with its limit. Context
 * switches are counted separately at the end, by graphs with many rows. The helpers share one row
 * format, also between threads, so contention for it is part of what is measured.
 */
#include "tests/kit/graph.h"
#include "bench/report.h"
#include "bench/yardstick.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowwriter.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <sys/resource.h>
#include <thread>
#include <vector>

// What a small query costs beside its rows: the graph of ten activities is created, started, run for one row, reset and
// released. Then what each round of a loop adds, and each child query. Counted in pairs of malloc and free, which cost
// the same share on every machine. Then how often threads change for the rows that one hands to another.

static Owned<IOutputMetaData> format(createRecordMeta("unsigned4 id; string name"));

// Its row has the number 0 as id and "n" as name, which is the "0,n" that main expects from each
// graph.
struct OneRow : CVundArgOf<IHVundInlineTableArg>
{
    OneRow() : CVundArgOf(format.get()) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return RtlRowWriter(out, *format->queryTypeInfo()).put(i).put("n").finish();
    }
};

struct All : CVundArgOf<IHVundFilterArg>
{
    All() : CVundArgOf(format.get()) {}
    bool accepts(const void *) override { return true; }
};

struct Copy : CVundArgOf<IHVundProjectArg>
{
    Copy() : CVundArgOf(format.get()) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return rtlConvertRow(out, format.get(), format.get(), row);
    }
};

// The limit is above the single row, so nothing is cut off and the row reaches the end.
struct First : CVundArgOf<IHVundFirstNArg>
{
    First() : CVundArgOf(format.get()) {}
    uint64_t getLimit() override { return 10; }
};

// Mean CPU time of one run. The graph is built by the caller, so parsing its XML is not counted.
static double secondsForGraph(TestGraph &graph, unsigned graphs = 20000)
{
    double start = cpuSeconds();
    graph.repeat(graphs);
    return (cpuSeconds() - start) / graphs;
}

static std::unique_ptr<TestGraph> tenActivities()
{
    auto made = std::make_unique<TestGraph>(R"(
        <Activity id="1" kind="inlinetable"/>
        <Activity id="2" kind="filter" in="1"/>
        <Activity id="3" kind="project" in="2"/>
        <Activity id="4" kind="firstn" in="3"/>
        <Activity id="5" kind="filter" in="4"/>
        <Activity id="6" kind="project" in="5"/>
        <Activity id="7" kind="firstn" in="6"/>
        <Activity id="8" kind="filter" in="7"/>
        <Activity id="9" kind="project" in="8"/>
        <Activity id="10" kind="workunitwrite" in="9"/>)");
    TestGraph &graph = *made;
    // Helpers are matched by id, so these lists must follow the kinds in the XML: 2, 5 and 8 are
    // filters, 3, 6 and 9 projects, 4 and 7 firstn.
    graph.helper(1, [] { return new OneRow; });
    for (unsigned id : {2, 5, 8})
        graph.helper(id, [] { return new All; });
    for (unsigned id : {3, 6, 9})
        graph.helper(id, [] { return new Copy; });
    for (unsigned id : {4, 7})
        graph.helper(id, [] { return new First; });
    return made;
}

// ---- Rounds of a loop, and child queries ----------------------------------------------------------------------------

constexpr unsigned rounds = 10000;

// The loop's body reads result 1 and Store writes result 0. The two numbers must stay different,
// as one is the input of a round and the other its output.
struct Stored : CVundArgOf<IHVundLocalResultReadArg>
{
    Stored() : CVundArgOf(format.get()) {}
    unsigned querySequence() override { return 1; }
};

struct Store : CVundArgOf<IHVundLocalResultWriteArg>
{
    Store() : CVundArgOf(format.get()) {}
    unsigned querySequence() override { return 0; }
};

struct Repeat : CVundArgOf<IHVundLoopArg>
{
    Repeat() : CVundArgOf(format.get()) {}
    unsigned getFlags() override { return 0; }
    // The same constant by which main divides the time of the whole loop.
    int getIterationCount() override { return rounds; }
};

/// Runs the child query as often as the loop runs its body.
struct AskChild : Copy
{
    void onCreate(ICodeContext *context, IHVundArg *colocalParent, MemoryBuffer *extra) override
    {
        // The base class comes first. The id 20 is that of the ChildQuery element in repeated().
        Copy::onCreate(context, colocalParent, extra);
        child.take(context->resolveChildQuery(20, this));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // Each result is released at once, so that the runs do not pile up memory. The row itself
        // is passed on by Copy, so the output stays "0,n".
        for (unsigned i = 0; i < rounds; ++i)
            Owned<IOxtGraphResults>(child->evaluate(0, nullptr));
        return Copy::transform(out, row);
    }
    Owned<IVundChildGraph> child;
};

/// The same three activities, in which one row is filtered and stored, as the body of a loop or as a child query.
static std::unique_ptr<TestGraph> repeated(const char *kind, const char *source, const HelperMaker &owner)
{
    // Activity 2 is the loop or the project that owns the child query, and activity 21 is where
    // the inner row comes from: the stored result of the loop, or a table of its own, since
    // evaluate is given no input.
    auto made = std::make_unique<TestGraph>(
        (std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='") + kind +
         "' in='1' _loopid='20'/><ChildQuery id='20' of='2'><Activity id='21' _graphId='20' kind='" + source +
         "'/><Activity id='22' kind='filter' in='21'/><Activity id='23' kind='localresultwrite' in='22' "
         "_graphId='20'/></ChildQuery><Activity id='3' kind='workunitwrite' in='2'/>")
            .c_str());
    // Compares the text; two char pointers would be compared by address. The lambda below keeps a
    // copy of the flag, as helpers may be made after this function has returned.
    const bool isLoop = source == std::string("localresultread");
    made->helper(1, [] { return new OneRow; }).helper(2, owner).helper(22, [] { return new All; });
    made->helper(21, [=]() -> IHVundArg * { return isLoop ? static_cast<IHVundArg *>(new Stored) : new OneRow; });
    made->helper(23, [] { return new Store; });
    return made;
}

// ---- Rows that another thread reads ---------------------------------------------------------------------------------

constexpr unsigned rowsOfInput = 500;

// Enough rows that handing them over in groups shows in the number of switches for each.
struct ManyRows : OneRow
{
    uint64_t getRowCount() override { return rowsOfInput; }
};

// Drops the rows after they have crossed between the threads, so that writing results adds nothing
// to the count.
struct None : All
{
    bool accepts(const void *) override { return false; }
};

struct AnyOrder : CVundArgOf<IHVundFunnelArg>
{
    AnyOrder() : CVundArgOf(format.get()) {}
    // Rows may come from either input as they are ready, without waiting for the first to end.
    bool isOrdered() override { return false; }
};

struct Ahead : CVundArgOf<IHVundPrefetchProjectArg>
{
    Ahead() : CVundArgOf(format.get()) {}
    unsigned getFlags() override { return PPFnulltransform; }
    bool preTransform(rtlRowBuilder &, const void *, uint64_t) override { return true; }
};

// Voluntary context switches of the whole process for each row, so no other threads may be working
// meanwhile. With one input, activity 5 is in the graph but nothing reads it.
static double switchesForRow(const char *kind, unsigned numInputs, const HelperMaker &helper)
{
    TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/><Activity id='5' kind='inlinetable'/>"
                                 "<Activity id='2' kind='") +
                     kind + (numInputs == 2 ? "' in='1,5'/>" : "' in='1'/>") +
                     "<Activity id='3' kind='filter' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>")
                        .c_str());
    for (unsigned id : {1, 5})
        graph.helper(id, [] { return new ManyRows; });
    graph.helper(2, helper).helper(3, [] { return new None; });
    const auto count = [] {
        rusage used{};
        getrusage(RUSAGE_SELF, &used);
        return used.ru_nvcsw;
    };
    constexpr unsigned graphs = 200;
    // A first run, so that what happens only once is not counted.
    graph.repeat(1);
    const auto before = count();
    graph.repeat(graphs);
    // For the funnel that is 500 * 2 * 200 = 200000 rows, so its limit of 0.2 allows 40000
    // switches.
    return double(count() - before) / (rowsOfInput * numInputs * graphs);
}

// The CPU time of a graph while `numThreads` make graphs of their own. They share what helpers of one query share.
static double secondsForGraphs(unsigned numThreads)
{
    std::vector<double> seconds(numThreads);
    std::vector<std::thread> threads;
    // Each thread writes to its own element, and the vector does not grow, so the references stay
    // valid. Even a single graph runs in a started thread: one and four differ only in their
    // company.
    for (double &taken : seconds)
        threads.emplace_back([&taken] { taken = secondsForGraph(*tenActivities()); });
    for (std::thread &thread : threads)
        thread.join();
    // The thread that was disturbed least.
    return *std::min_element(seconds.begin(), seconds.end());
}

int main()
{
    std::unique_ptr<TestGraph> graph = tenActivities();
    std::unique_ptr<TestGraph> loop = repeated("loopcount", "localresultread", [] { return new Repeat; });
    std::unique_ptr<TestGraph> parent = repeated("project", "inlinetable", [] { return new AskChild; });
    // A graph that lost its row would look fast, so a wrong result ends the program before
    // anything is measured.
    for (TestGraph *each : {graph.get(), loop.get(), parent.get()})
        if (each->run() != "0,n")
            return 2;

    // Of several rounds, the ones that others on the machine disturbed least.
    double best = 1e9, ofLoop = 1e9, ofChild = 1e9, alone = 1e9, beside = 1e9;
    for (int round = 0; round < 5; round++) {
        // The yardstick is taken right after the graph, so that both see the machine in a similar
        // state.
        best = std::min(best, secondsForGraph(*graph) / secondsForMalloc());
        // Ten graphs are 100000 rounds. The graph around the loop is counted too, but spread over
        // its rounds: even 1700 pairs would add only 0.17 to each.
        ofLoop = std::min(ofLoop, secondsForGraph(*loop, 10) / rounds / secondsForMalloc());
        ofChild = std::min(ofChild, secondsForGraph(*parent, 10) / rounds / secondsForMalloc());
        alone = std::min(alone, secondsForGraphs(1));
        beside = std::min(beside, secondsForGraphs(4));
    }
    report("graph_of_ten_activities", best, atMost, 1700);
    report("round_of_loop", ofLoop, atMost, 250);
    report("child_query", ofChild, atMost, 200);
    // Both are CPU times of the same graph, so they need no yardstick. At most 30 % more is
    // accepted with three other threads.
    report("graph_beside_three_threads", beside / alone, atMost, 1.3);
    report("switches_for_row_of_funnel", switchesForRow("funnel", 2, [] { return new AnyOrder; }), atMost, 0.2);
    report("switches_for_row_of_prefetch", switchesForRow("prefetchproject", 1, [] { return new Ahead; }), atMost, 0.2);
    return exitStatus();
}
