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
#include "platform/runtime/kinds.h"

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
    /// `flags` has attributes of the graph, such as "sequential='1'".
    explicit TestGraph(const char *activities, const char *flags = "");
    ~TestGraph();

    TestGraph &rows(unsigned id, const char *layout, const char *text);
    /// Makes the source fail with this error after its rows.
    TestGraph &failure(unsigned id, int code, const char *text);
    /// The function is called for each instance, and for temporary helpers.
    TestGraph &helper(unsigned id, HelperMaker make);
    /// Uses an activity of the test. The kind in the description does not matter in this case.
    TestGraph &activity(unsigned id, ActivityMaker make, bool isSink = false);
    /// Sets the package, borrowed, in which the activities find their files. With `isDynamic`, each run looks for them.
    /// On an agent, `channel` is its channel.
    TestGraph &files(const IQuirnPackage &package, bool isDynamic = false, unsigned channel = 0);
    TestGraph &workunit(IConstWorkUnit *wu);          // the workunit to which the runs belong; by default there is none
    TestGraph &ending(int code, const char *text);    // the reason why the runs have to end, whatever else fails
    TestGraph &debugger(IDebuggableContext &context); // for the runs, borrowed
    QueryOptions &options(); // for the query and its runs; change them before the first run. failOnLeaks is on

    /// Returns the rows of the collecting activities, in the order of their ids, separated by " / ", or "ERROR code:
    /// text". The graph runs twice, and both runs must have the same result. It also fails if an activity was started
    /// and not stopped, or if rows are left at the end.
    ///
    /// With QUIRN_TEST_SCARCITY=N in the environment, the graph runs about N more times. In each of these runs another
    /// allocation fails, and after that another start of a thread. The run then has to fail or return the same rows,
    /// and must not leave any rows.
    std::string run();
    TestGraph &scarcity(long times); // sets N for this graph, unless the environment has more

    /// For benchmarks: creates, runs and releases that many graphs within one run of the query.
    void repeat(unsigned times);

    /// Returns what the run has logged, line by line.
    const std::string &log() const;
    /// Returns the statistics of the last run by scope and name, such as "sg1:a2:NumRowsProcessed=3\n".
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

/// Runs one activity between sources and a collector. `attributes` has further ones of the Activity element, such as
/// "_fileName='x'".
std::string runActivity(VundActivityKind kind, HelperMaker helper, const std::vector<TestRows> &inputs,
                        const char *attributes = "");
