/*
 * Refuses graphs of activities that could not run, by throwing an error that names the activity at
 * fault. checkGraph walks each array depth first along inputs and dependencies, then looks for
 * work that agents cannot do in the child queries of remote graphs. checkCalls goes from graph to
 * graph along the calls between them, and applies the rules for called graphs and for formats at
 * each call. checkLibrary applies the first of these to the graph that a library offers. Nothing
 * is stored in the graphs, and the first fault ends the check.
 */
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/core/stack.h"
#include "platform/runtime/steperror.h"

#include <set>
#include <vector>

namespace {

// Every path through this throws, so callers need no return after it, and the checks that follow
// may rely on the refused condition being false.
[[noreturn]] void refuse(const IQuirnServerActivityFactory &activity, const char *why)
{
    StringBuffer name;
    throwForStep(activity.queryId(), makeErrorf(errorEdge, "Activity %s %s", activity.describe(name).text(), why));
}

/// Follows each activity to those that it reads or waits for.
class GraphCheck
{
public:
    explicit GraphCheck(const ActivityArray &activities)
        : activities(activities), states(activities.ordinality(), State::unseen)
    {
    }
    void checkAll()
    {
        // Starting at each position also reaches activities that no other reads. Those already
        // visited from an earlier start return at once, so each is examined once.
        for (unsigned i = 0; i < activities.ordinality(); ++i)
            check(i);
    }

private:
    // An activity goes from unseen to entered when its visit starts, and to good when all that it
    // needs has been visited. One that is still entered is on the path from the start to the
    // current activity.
    enum class State : char
    {
        unseen,
        entered,
        good
    };

    void check(unsigned position)
    {
        auto *activity = dynamic_cast<const IQuirnServerActivityFactory *>(&activities.item(position));
        if (!activity || states[position] == State::good) // activities of agents have no inputs
            return;
        // Meeting an entered activity closes a loop. If 4 reads 7 and 7 waits for 4, the visit of
        // 4 enters 7, which comes back to 4 while 4 is still entered.
        if (states[position] == State::entered)
            refuse(*activity, "depends on itself");
        // The recursion is as deep as the chain of activities, so a very long chain has to end in
        // an error before the stack does.
        if (isStackShort())
            refuse(*activity, "is at the end of a chain of too many activities");
        states[position] = State::entered;

        unsigned output = 0;
        // Needed inputs are the first ones by number. If a kind needs two, both input 0 and input
        // 1 have to be connected; later inputs may stay open, and the next loop skips them.
        for (unsigned i = 0; i < countNeededInputs(activity->getKind()); ++i)
            if (i >= activity->numInputs() || activity->getInput(i, output) == NotFound)
                refuse(*activity, "lacks an input");
        for (unsigned i = 0; i < activity->numInputs(); ++i) {
            unsigned source = activity->getInput(i, output);
            if (source == NotFound)
                continue;
            // Inputs are gathered once for each activity, so a pair that is already in the set
            // means a second input on the same output. With (2, 0) present, another input from
            // output 0 of activity 2 is refused, while one from output 1 is accepted.
            if (!readOutputs.emplace(source, output).second)
                refuseSecondReader(source, output);
            checkMadeRows(source, output);
            check(source);
        }
        // Dependencies count for loops, but not as readers: several activities may wait for the
        // same source.
        for (const auto &dependency : activity->queryDependencies())
            check(dependency.source);
        states[position] = State::good;
    }

    /// An activity that makes rows has to know their format. Other activities pass on the rows that they get, or return
    /// none.
    void checkMadeRows(unsigned source, unsigned output) const
    {
        const IQuirnServerActivityFactory &activity = activities.serverItem(source);
        const VundActivityKind kind = activity.getKind();
        constexpr unsigned first = 0;
        // The helper is made just for this question, and Owned releases it when the check ends,
        // also when it ends with an exception.
        const Owned<IHVundArg> helper(&activity.getHelper());
        if (kind != VAKnull && !passesRowsOn(kind, *helper, first) && !getOutputFormat(activity, output))
            refuse(activity, "has no format: its helper has to pass the format of its rows to CVundArgOf");
    }
    [[noreturn]] void refuseSecondReader(unsigned source, unsigned output) const
    {
        StringBuffer why;
        why.appendFormat(
            "has two readers for its output %u: put a split after it, and give each reader an output of the split",
            output);
        refuse(activities.serverItem(source), why.text());
    }

    // Only referred to, so the array has to outlive the check. The states have one entry for each
    // position in it.
    const ActivityArray &activities;
    std::vector<State> states;
    std::set<std::pair<unsigned, unsigned>> readOutputs; // position of the activity, and number of the output
};

/// Agents know the values of a request, but not its results, and write no files.
bool needsServer(const IQuirnServerActivityFactory &activity)
{
    switch (activity.getKind()) {
    case VAKworkunitwrite:
    case VAKdictionaryworkunitwrite:
        return true;
    case VAKdiskwrite:
    case VAKcsvwrite:
    case VAKxmlwrite:
    case VAKjsonwrite:
    case VAKindexwrite:
        return !activity.countOutputs(); // otherwise its rows stay in memory
    default:
        return false;
    }
}

/// Refuses what would fail whenever the graph runs.
void checkRemoteGraph(const ActivityArray &activities)
{
    for (unsigned i = 0; i < activities.ordinality(); ++i) {
        const IActivityFactory &activity = activities.item(i);
        if (auto *server = dynamic_cast<const IQuirnServerActivityFactory *>(&activity); server && needsServer(*server))
            refuse(*server,
                   "cannot be in a remote graph, which runs on agents: write the rows that this graph returns");
    }
}

} // namespace

// Positions only have a meaning within one array, so each graph gets a GraphCheck with states and
// readers of its own.
void checkGraph(const ActivityArray &activities)
{
    forEachGraph(activities, [](const ActivityArray &graph) {
        GraphCheck(graph).checkAll();
        // Only there because queryChildQuery needs a place for the id; the value is not used.
        unsigned childId;
        // The child query of a remote graph is what agents run. The inner forEachGraph applies the
        // rule to the graphs nested in it, too.
        for (unsigned i = 0; i < graph.ordinality(); ++i)
            if (const ActivityArray *child = graph.item(i).queryChildQuery(0, childId);
                child && graph.item(i).getKind() == VAKremotegraph)
                forEachGraph(*child, checkRemoteGraph);
    });
}

// ---- Graphs that call each other ---------------------------------------------------------------------------------

static void checkLibraryGraph(const ActivityArray &activities)
{
    // Positions of activities that another one waits for. Such a sink does run, although nothing
    // reads its rows.
    std::set<unsigned> runByOthers;
    for (unsigned i = 0; i < activities.ordinality(); ++i)
        for (const auto &dependency : activities.serverItem(i).queryDependencies())
            runByOthers.insert(dependency.source);
    for (unsigned i = 0; i < activities.ordinality(); ++i) {
        const IQuirnServerActivityFactory &activity = activities.serverItem(i);
        const VundActivityKind kind = activity.getKind();
        const bool isOutput = kind == VAKlocalresultwrite || kind == VAKdictionaryresultwrite;
        if (activity.isSink() && !isOutput && !runByOthers.count(i))
            refuse(activity,
                   "would never run, because it is in a library: return its rows, and let the caller write them");
    }
}

namespace {

// Walks the calls of a query's graphs. `followed` holds graphs whose calls have been looked at or
// are being looked at, `open` only those on the current path of calls.
class CallCheck
{
public:
    CallCheck(const MapStringToMyClass<ActivityArray> &graphs, const LibraryGraphFinder &findLibrary)
        : graphs(graphs), findLibrary(findLibrary)
    {
    }

    /// A call creates the called graph, and all graphs that this one calls, before anything runs.
    void follow(const char *name)
    {
        // A graph that was followed before needs no second walk: had it led back to itself, the
        // first walk would have thrown.
        const ActivityArray *graph = graphs.getValue(name);
        if (!graph || !followed.insert(name).second)
            return;
        open.insert(name);
        forEachGraph(*graph, [this](const ActivityArray &part) { followCalls(part); });
        open.erase(name);
    }

private:
    void followCalls(const ActivityArray &activities)
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            const IActivityFactory &activity = activities.item(i);
            // An embedded call names a graph of this query, which has to exist. Other calls name a
            // library; if the finder returns null for it, the call is passed over. Graphs of
            // libraries are compared with the call, but their own calls are not followed.
            if (auto *call = dynamic_cast<const ILibraryCallFactory *>(&activity); call && call->queryCall().embedded)
                checkCall(activities, i, call->queryCall().embeddedGraphName.get());
            else if (const ActivityArray *graph = call ? findLibrary(call->queryCall().libraryName.get()) : nullptr)
                checkCallFormats(activities.serverItem(i), getInputFormats(activities, activities.serverItem(i)),
                                 *graph);
        }
    }
    void checkCall(const ActivityArray &activities, unsigned position, const char *called)
    {
        const IQuirnServerActivityFactory &call = activities.serverItem(position);
        const ActivityArray *graph = graphs.getValue(called);
        if (!graph)
            throwForStep(call.queryId(), makeErrorf(errorEdge, "Activity %u calls graph %s, which does not exist",
                                                    call.queryId(), called));
        // This has to come before follow, which would silently return for a graph that is already
        // in `followed`. If graph1 calls a and a calls graph1, then graph1 is still open when the
        // call in a is reached.
        if (open.count(called))
            throwForStep(call.queryId(), makeErrorf(errorEdge, "Activity %u calls graph %s, which calls itself",
                                                    call.queryId(), called));
        checkLibraryGraph(*graph);
        // Formats belong to the call, so they are compared for every call, even if the called
        // graph has been followed already.
        checkCallFormats(call, getInputFormats(activities, call), *graph);
        follow(called);
    }

    const MapStringToMyClass<ActivityArray> &graphs;
    const LibraryGraphFinder &findLibrary;
    std::set<std::string> followed, open;
};

} // namespace

void checkLibrary(const MapStringToMyClass<ActivityArray> &graphs)
{
    const ActivityArray *called = graphs.getValue(libraryGraphName);
    if (!called)
        throwErrorf(errorEdge, "A library needs a graph with the name %s", libraryGraphName);
    checkLibraryGraph(*called);
}

void checkCalls(const MapStringToMyClass<ActivityArray> &graphs, const LibraryGraphFinder &findLibrary)
{
    // One object serves all graphs, so that a graph with several callers is walked only once,
    // whichever graph comes first.
    CallCheck check(graphs, findLibrary);
    graphs.forEach([&](const char *name, ActivityArray *) { check.follow(name); });
}
