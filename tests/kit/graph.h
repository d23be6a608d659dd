#pragma once

// Runs activities on rows written as text, so that the tests of an activity are a table of cases:
//
//     struct EvenOnly : CVundArgOf<IHVundFilterArg> { ... };
//
//     TEST(Filter, KeepsOrderAndGroups)
//     {
//         auto filtered = [](const char *rows) {
//             return runActivity(VAKfilter, [] { return new EvenOnly; }, {{"unsigned4 id", rows}});
//         };
//         EXPECT_EQ(filtered("1; 2; 3; 4"), "2; 4");
//         EXPECT_EQ(filtered("2 | 3 | 4; 5"), "2 | 4");
//     }
//
// A graph of several activities is written as in the description of a query (platform/loader/embed.h):
//
//     TestGraph graph(R"(
//         <Activity id="1" kind="inlinetable"/>
//         <Activity id="2" kind="sort" in="1"/>
//         <Activity id="3" kind="workunitwrite" in="2"/>)");
//     graph.rows(1, "unsigned4 id; string name", "2,b; 1,a");
//     graph.helper(2, [] { return new ById; });
//     EXPECT_EQ(graph.run(), "1,a; 2,b");
//
// Activities with `rows` are sources, those of kind "workunitwrite" without a helper collect what `run` returns.
// Those with `activity` are the test's own, all others the engine's. Text of rows: see rows.h.

#include "kzn/kznplan/queryoptions.h"
#include "platform/runtime/helperbase.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

class IConstWorkUnit;
class IProbeManager;
class IQuirnAgentContext;
class IQuirnPackage;
class IQuirnServerActivity;
class IQuirnServerActivityFactory;
struct IDebuggableContext;

using HelperMaker = std::function<IHVundArg *()>;
using ActivityMaker =
    std::function<IQuirnServerActivity *(IQuirnAgentContext *, const IQuirnServerActivityFactory *, IProbeManager *)>;

class TestGraph
{
public:
    /// `flags`: attributes of the graph, such as "sequential='1'".
    explicit TestGraph(const char *activities, const char *flags = "");
    ~TestGraph();

    TestGraph &rows(unsigned id, const char *layout, const char *text);
    /// Reading the source fails with this after its rows.
    TestGraph &failure(unsigned id, int code, const char *text);
    /// Called for each instance and for throw-away ones.
    TestGraph &helper(unsigned id, HelperMaker make);
    /// An activity of the test's own. The kind in the description does not matter then.
    TestGraph &activity(unsigned id, ActivityMaker make, bool isSink = false);
    /// Where the activities find their files, borrowed. Dynamic: by each run. On an agent: that of the channel.
    TestGraph &files(const IQuirnPackage &package, bool isDynamic = false, unsigned channel = 0);
    TestGraph &workunit(IConstWorkUnit *wu);          // that the runs belong to; none without
    TestGraph &ending(int code, const char *text);    // why the runs are to end, whatever else fails
    TestGraph &debugger(IDebuggableContext &context); // of the runs, borrowed
    QueryOptions &options(); // of the query and its runs; before the first run. failOnLeaks is on

    /// The rows of the collecting activities, in the order of their ids, with " / " between them; or
    /// "ERROR code: text". The graph is run twice and has to do the same again. It also fails when an activity was
    /// started and not stopped, and when rows are left at the end.
    ///
    /// With QUIRN_TEST_SCARCITY=N in the environment it is run some N times more, each time with another allocation and
    /// then with another start of a thread that fails. Then it has to fail or to give the same rows, and to leave none.
    std::string run();

    /// For benchmarks: that many graphs, each created, run once and released, within one run of the query.
    void repeat(unsigned times);

    /// What the run logged, line by line.
    const std::string &log() const;
    /// The statistics of the last run by scope and name, as "sg1:a2:NumRowsProcessed=3\n".
    const std::string &statistics() const;

private:
    struct Parts;
    std::unique_ptr<Parts> parts;
};

struct TestRows
{
    const char *layout;
    const char *text;
};

/// One activity between sources and a collector. `attributes`: more of the Activity element, as "_fileName='x'".
std::string runActivity(VundActivityKind kind, HelperMaker helper, const std::vector<TestRows> &inputs,
                        const char *attributes = "");
