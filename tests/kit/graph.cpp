/*
 * Builds a graph from a description of its activities, runs it on rows given as text, and returns
 * the collected rows or the error as one string. The setters of TestGraph store everything in
 * Parts, and the first create() compiles and loads the graph with factories that refer to these
 * settings, so they must be complete by then. Sources parse their text when they start, and
 * collectors append to strings that runOnce() joins. run() executes one graph twice, and on
 * request repeats the test in new contexts while allocations or thread starts fail.
 */
#include "tests/kit/graph.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/caught.h"
#include "platform/loader/embed.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/rowbatch.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/agents.h"
#include "tests/kit/context.h"
#include "tests/kit/rows.h"
#include "tests/kit/scarcity.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <map>
#include <unistd.h>

namespace {

// ---- Helpers with state ------------------------------------------------------------------------------------------

/// The helpers of a query come from plain functions. A slot provides such a function for each maker.
class HelperSlot
{
public:
    explicit HelperSlot(HelperMaker maker)
    {
        // The lock covers both the search and the assignment. Otherwise two threads could choose
        // the same free slot.
        LockScope block(crit);
        while (slot < numSlots && makers[slot])
            ++slot;
        REQUIRE(slot < numSlots);
        makers[slot] = std::move(maker);
    }
    ~HelperSlot()
    {
        LockScope block(crit);
        // An empty maker marks the slot as free. The function from queryFunction() must not be
        // called after this, as it would find no maker or that of another test.
        makers[slot] = nullptr;
    }
    HelperSlot(const HelperSlot &) = delete;
    HelperSlot &operator=(const HelperSlot &) = delete;

    HelperFactory queryFunction() const
    {
        // A plain function cannot carry a maker with it, so there is one instance of make() for
        // each slot number. Slot 3 gives out make<3>, which calls whatever makers[3] holds at the
        // time of the call.
        static const auto functions = listFunctions(std::make_index_sequence<numSlots>());
        return functions[slot];
    }

private:
    static constexpr unsigned numSlots = 256;
    template <size_t n> static IHVundArg *make() { return makers[n](); }
    template <size_t... n> static constexpr std::array<HelperFactory, numSlots> listFunctions(std::index_sequence<n...>)
    {
        return {make<n>...};
    }

    static inline HelperMaker makers[numSlots];
    static inline CriticalSection crit;
    unsigned slot = 0;
};

// ---- The ends of a graph -----------------------------------------------------------------------------------------

struct SourceRows
{
    Owned<IOutputMetaData> meta;
    std::string text;
    int failureCode = 0; // 0: the source does not fail
    std::string failureText;
};

class TestSource : public CQuirnServerActivity
{
public:
    TestSource(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
               const SourceRows &source)
        : CQuirnServerActivity(ctx, factory, probeManager), source(source)
    {
    }
    const void *nextRow() override
    {
        // This shows activities that read an input outside the time between its start and its
        // stop.
        if (state != STATEstarted)
            throwError(errorInternal, "A source was read before its start or after its stop");
        // The failure comes after the rows: with two ungrouped rows, the third call throws. The
        // activity under test has then already taken rows that it must release.
        if (next == rows.length()) {
            if (source.failureCode)
                throwError(source.failureCode, source.failureText.c_str());
            return nullptr;
        }
        const void *row = rows.item(next++);
        // The array keeps its own link, so the same row can be returned again after a restart.
        quirnmem::linkRow(row);
        if (row)
            processed++;
        return row;
    }

protected:
    /// Every other source only returns single rows.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        // Source 1 adds up to the wanted number of rows, source 2 one row at each call. An
        // activity with both as inputs thus meets long and short batches in one test.
        batch.addFrom(activityId % 2 ? wanted.most : 1, [this] { return nextRow(); });
    }
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        // The rows are parsed at the first start and kept for later ones, where only the position
        // goes back to the beginning. A text without rows is parsed again each time.
        if (!rows.length())
            parseRows(rows, *rowAllocator, source.text);
        next = 0;
    }

private:
    const SourceRows &source;
    quirnmem::RowArray rows;
    size_t next = 0;
};

class TestSourceFactory : public CQuirnServerActivityFactory
{
public:
    TestSourceFactory(const ActivityNode &node, const SourceRows &source)
        : CQuirnServerActivityFactory(node), source(source)
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new TestSource(ctx, this, probeManager, source);
    }

private:
    const SourceRows &source;
};

class TestCollector : public CQuirnServerActivity
{
public:
    TestCollector(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                  std::string &collected)
        : CQuirnServerActivity(ctx, factory, probeManager), collected(collected)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        try {
            start(parentExtractSize, parentExtract, false);
            collect();
            stop();
        } catch (...) {
            // The activity is aborted before the error goes on to the caller, so stop() is not
            // reached after a failed start or read.
            abort();
            throw;
        }
    }
    void stopSink(unsigned) override { stop(); }
    // A sink has no consumer, so a call of this is an error in the graph.
    const void *nextRow() override { throwInternalError(); }

private:
    /// Collects rows in the way in which results are written, but reads the first row of each group separately.
    void collect()
    {
        const char *separator = "";
        RowBatch batch;
        unsigned numBatches = 0;
        bool isFirst = true;
        // One null ends a group, and two in a row end the data; atEnd remembers that the last item
        // was a null. The items 1, 2, null, 3, null, null give "1; 2 | 3".
        for (bool atEnd = false;;) {
            const quirnmem::OwnedRow single(isFirst ? inputStream->nextRow() : nullptr);
            // The batches ask for at most 2, 4, 6 rows and so on, and the count goes on over the
            // groups, so their borders fall at varying places. The rows become text at once and
            // need not be kept.
            if (!isFirst && batch.isEmpty())
                batch.fill(*inputStream, {.most = 2 * ++numBatches, .areKept = false});
            const void *row = isFirst ? single.get() : batch.look();
            isFirst = !row;
            if (!row) {
                if (atEnd)
                    return;
                atEnd = true;
                // Only grouped metadata allow a null between rows. If an ungrouped input goes on
                // after a null, the words are written before its next row and the test sees them.
                // At the real end no row follows, and the separator is dropped.
                const bool isTold = rtlNeedMeta(input->queryOutputMeta()).isGrouped();
                separator = isTold ? " | " : " | UNTOLD END OF A GROUP | ";
                continue;
            }
            atEnd = false;
            collected += separator;
            separator = "; ";
            appendRow(collected, rtlNeedMeta(input->queryOutputMeta()), row);
            processed++;
        }
    }

    std::string &collected;
};

class TestCollectorFactory : public CQuirnServerActivityFactory
{
public:
    TestCollectorFactory(const ActivityNode &node, std::string &collected)
        : CQuirnServerActivityFactory(node), collected(collected)
    {
    }
    bool isSink() const override { return true; }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new TestCollector(ctx, this, probeManager, collected);
    }

private:
    std::string &collected;
};

class OwnActivityFactory : public CQuirnServerMultiInputFactory
{
public:
    // The test decides whether the activity is a sink, while the node tells whether it is
    // invariant. The maker is held by reference and belongs to Parts::activityMakers.
    OwnActivityFactory(const ActivityNode &node, const ActivityMaker &make, bool isRoot)
        : CQuirnServerMultiInputFactory(node), make(make), isRoot(isRoot), isInvariant(node.isGraphInvariant())
    {
    }
    bool isSink() const override { return isRoot; }
    bool isGraphInvariant() const override { return isInvariant; }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return make(ctx, this, probeManager);
    }

private:
    const ActivityMaker &make;
    const bool isRoot;
    const bool isInvariant;
};

// ---- Reports -----------------------------------------------------------------------------------------------------

class StatisticsWriter : public CInterfaceOf<IStatisticGatherer>
{
public:
    explicit StatisticsWriter(std::string &out) : out(out) {}

    void beginScope(const StatisticScopeId &scope) override
    {
        // Each entry is the whole path: the text of the enclosing scope is copied and the new
        // scope added to it. The end of a scope then only has to drop the last entry.
        StringBuffer deeper;
        if (!scopes.empty())
            deeper.append(scopes.back().c_str());
        scopes.push_back(appendScope(deeper, scope).text());
    }
    void endScope() override { scopes.pop_back(); }
    void addStatistic(StatisticKind kind, uint64_t value) override
    {
        // Gives one line for each value, as "scope:name=5", or "name=5" outside of any scope.
        out +=
            (scopes.empty() ? "" : scopes.back() + ":") + queryStatisticName(kind) + "=" + std::to_string(value) + "\n";
    }
    // The way of merging is ignored: an update gets a line of its own, and nothing is added up.
    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction) override { addStatistic(kind, value); }
    IStatisticCollection *getResult() override { throwUnexpectedCall("getResult"); }

private:
    std::string &out;
    std::vector<std::string> scopes;
};

std::string describeFailure(IException *taken)
{
    // Takes over the caller's link to the exception and releases it on return.
    Owned<IException> e(taken);
    StringBuffer text;
    return std::string("ERROR ") + describeError(e.get(), text).text();
}

/// Returns the graph in the form in which the engine loads it.
IPropertyTree *compileGraph(const std::string &activities, const std::string &flags)
{
    // The compiler takes the path of a file, so the description goes through a temporary one.
    // mkstemp puts a unique name in place of the X characters.
    std::string file = std::filesystem::temp_directory_path() / "testgraph-XXXXXX";
    int handle = mkstemp(file.data());
    REQUIRE(handle >= 0);
    constexpr const char *subgraphId = "999999";
    FILE *out = fdopen(handle, "w");
    fprintf(out, "<Query><Graph name='test' %s><Subgraph id='%s'>%s</Subgraph></Graph></Query>", flags.c_str(),
            subgraphId, activities.c_str());
    // Without this, part of the text could still be in the buffer when the compiler reads the
    // file. It also closes the handle.
    fclose(out);
    // Deletes the file on return, and also if the compilation throws.
    struct Remove
    {
        const char *file;
        ~Remove() { unlink(file); }
    } remove{file.c_str()};
    return compileQueryDescription(file.c_str(), "test");
}

} // namespace

// ---- The graph ---------------------------------------------------------------------------------------------------

struct TestGraph::Parts
{
    struct OwnActivity
    {
        ActivityMaker make;
        bool isSink;
    };

    std::string activities, flags;
    TestQueryFactory query;
    // A std::map does not move its entries when others are added, so factories and helpers can
    // hold references to them. The same holds for the maps of makers and collected texts.
    std::map<unsigned, SourceRows> sources;
    std::map<unsigned, std::unique_ptr<HelperSlot>> helpers;
    std::map<unsigned, OwnActivity> activityMakers;
    std::map<unsigned, std::string> collected;
    // Being declared after those members, it is also destroyed before them.
    Owned<ActivityArray> loaded; // its factories use all members above
    Linked<IConstWorkUnit> workUnit;
    Linked<IException> reasonToEnd;
    IDebuggableContext *debugger = nullptr;
    std::string log, statistics;
    long scarcity = 0;

    void load()
    {
        Owned<IPropertyTree> workunit(compileGraph(activities, flags));
        const IPropertyTree &graph = *workunit->queryChild("Graphs/Graph/graph");
        // The graph is built in a local variable. If a step below throws, `loaded` stays empty and
        // the next create() starts afresh.
        Owned<ActivityArray> made(new ActivityArray({.sequential = graph.readBool("@sequential")}, 1));
        for (const IPropertyTree &subgraph : eachMatch(graph, "node"))
            loadNodes(*subgraph.queryChild("att/graph"), unsigned(subgraph.readInt("@id")), *made);
        // Dependencies come after the nodes of all subgraphs, because an edge can join activities
        // of different ones. A source that is found nowhere fails the test.
        for (const IPropertyTree &edge : eachMatch(graph, "edge"))
            REQUIRE(addDependency(edge, *made));
        if (activityMakers.empty()) // otherwise the test is responsible
            checkGraph(*made);
        settleFormats(*made);
        loaded = std::move(made); // a graph that is refused never runs
    }

    void loadNodes(const IPropertyTree &graph, unsigned subgraphId, ActivityArray &into)
    {
        // All nodes are created before the edges are followed, since an edge is resolved to the
        // indexes of its two activities.
        for (const IPropertyTree &node : eachMatch(graph, "node")) {
            unsigned id = unsigned(node.readInt("@id"));
            auto kind = VundActivityKind(node.readInt("att[@name='_kind']/@value"));
            if (kind != VAKsubgraph) {
                into.append(createFactory(node, id, subgraphId, kind));
                continue;
            }
            const IPropertyTree &childGraph = *node.queryChild("att/graph");
            Owned<ActivityArray> child(new ActivityArray({.multiInstance = true,
                                                          .delayed = childGraph.readBool("@delayed"),
                                                          .sequential = childGraph.readBool("@sequential")},
                                                         1));
            loadNodes(childGraph, id, *child);
            unsigned parent = unsigned(node.readInt("att[@name='_parentActivity']/@value"));
            // The parent is looked up among the activities added so far, so its node has to come
            // before that of its child graph. The child is complete at this point, and the parent
            // takes it over.
            into.item(into.findActivityIndex(parent)).addChildQuery(id, child.detach());
        }
        for (const IPropertyTree &edge : eachMatch(graph, "edge")) {
            const unsigned source = into.findActivityIndex(unsigned(edge.readInt("@source"))),
                           output = unsigned(edge.readInt("att[@name='_sourceIndex']/@value"));
            // A graph with activities of the test's own skips this check, as it skips
            // checkGraph().
            if (activityMakers.empty() && output >= into.serverItem(source).countOutputs())
                throwErrorf(errorEdge, "There is no output %u", output);
            into.serverItem(into.findActivityIndex(unsigned(edge.readInt("@target"))))
                .setInput(unsigned(edge.readInt("att[@name='_targetIndex']/@value")), source, output);
        }
    }

    IActivityFactory *createFactory(const IPropertyTree &tree, unsigned id, unsigned subgraphId, VundActivityKind kind)
    {
        auto source = sources.find(id);
        // An activity with rows gets a bare helper that only knows their metadata. It replaces a
        // helper that the test may have set for the same activity.
        if (source != sources.end())
            helpers[id] = std::make_unique<HelperSlot>(
                [&rows = source->second] { return new CVundArgOf<IHVundArg>(rows.meta.get()); });
        auto own = activityMakers.find(id);
        // A workunitwrite node becomes a collector only if the test gave it neither a helper nor a
        // maker. With a helper, the engine's own activity is made instead. Sources have their
        // helper by now, so they do not count as collectors.
        bool isCollector = kind == VAKworkunitwrite && !helpers.count(id) && own == activityMakers.end();
        if (!helpers.count(id) && (isCollector || own != activityMakers.end()))
            helpers[id] = std::make_unique<HelperSlot>([] { return new CVundArgOf<IHVundArg>; });
        if (!helpers.count(id))
            throwErrorf(errorInternal, "Activity %u has neither rows nor a helper", id);

        ActivityNode node{id, subgraphId, kind, query, helpers[id]->queryFunction(), tree, {TestAgentQuery::hash, id}};
        // Rows go before a maker, and a maker before the engine's activity, if several are set for
        // one id.
        if (source != sources.end())
            return new TestSourceFactory(node, source->second);
        if (own != activityMakers.end())
            return new OwnActivityFactory(node, own->second.make, own->second.isSink);
        if (isCollector)
            return new TestCollectorFactory(node, collected[id]);
        return findServerActivity(kind)(node);
    }

    static bool addDependency(const IPropertyTree &edge, ActivityArray &within)
    {
        // The array that holds the source activity records the dependency. The target can lie
        // deeper, in a child query, so it is searched for recursively.
        unsigned source = within.findActivityIndex(unsigned(edge.readInt("att[@name='_sourceActivity']/@value")));
        if (source != NotFound) {
            unsigned target =
                within.recursiveFindActivityIndex(unsigned(edge.readInt("att[@name='_targetActivity']/@value")));
            within.serverItem(target).addDependency(
                source, within.serverItem(source).getKind(), unsigned(edge.readInt("att[@name='_sourceIndex']/@value")),
                edge.readInt("att[@name='_when']/@value"), edge.queryAttribute("@id"));
            within.serverItem(source).noteDependent(target);
            return true;
        }
        for (unsigned i = 0; i < within.ordinality(); ++i) {
            unsigned childId;
            // If the source is not on this level, the child queries are searched in depth. The
            // inner loop ends at the null after the last child, and the first array that has the
            // source ends the whole search.
            for (unsigned j = 0; ActivityArray *child = within.item(i).queryChildQuery(j, childId); ++j)
                if (addDependency(edge, *child))
                    return true;
        }
        return false;
    }

    /// Returns the query's graph, ready to run.
    Owned<IActivityGraph> create(TestContext &context)
    {
        // Loading happens once, and later graphs share the factories. Activities and helpers that
        // are set after the first call are therefore not taken into the loaded graph.
        if (!loaded)
            load();
        context.setDebugger(debugger);
        Owned<IActivityGraph> graph(
            createActivityGraph(&context, "test", 0, *loaded, nullptr, context.queryProbeManager(), 1));
        context.setGraph(graph.get());
        graph->onCreate(nullptr);
        return graph;
    }

    std::string runOnce(IActivityGraph &graph, TestContext &context)
    {
        // The strings are emptied but stay in the map, because the collectors refer to them.
        for (auto &entry : collected)
            entry.second.clear();
        std::string outcome;
        // The failure is kept until the graph is reset, since the reset must happen in either case
        // and can fail too. If both fail, the outcome is "ERROR first ERROR second"; if only the
        // reset fails, its error follows the rows.
        std::exception_ptr failure;
        try {
            graph.execute();
            const char *separator = "";
            for (const auto &entry : collected) {
                outcome += separator + entry.second;
                separator = " / ";
            }
        } catch (...) {
            failure = std::current_exception();
            graph.abort();
        }
        try {
            graph.reset();
        } catch (IException *e) {
            outcome += " " + describeFailure(e);
        }
        if (failure)
            try {
                // Only an IException becomes part of the outcome. Another type leaves the function
                // here, after the reset.
                std::rethrow_exception(failure);
            } catch (IException *e) {
                outcome = describeFailure(e) + outcome;
            }
        // The next run in this context must not begin with the failure of this one.
        context.clearFailure();
        return outcome;
    }

    /// Returns what went wrong, each on its own line.
    std::string runWithFailures(const std::string &expected, long times)
    {
        std::string wrong;
        for (auto fail : {failAllocation, failThreadStart}) {
            // More steps than a run takes. The first run thus goes through without a failure, and
            // what is left of the number tells how many steps there were.
            constexpr long never = 1L << 40;
            const long left = runAndFail(fail, never, expected, wrong);
            if (!left)
                continue; // a sanitizer
            // Spreads the failures over the run: 1000 steps with `times` 100 give a stride of 10,
            // so the steps 1, 11, 21 up to 991 fail. With 30 steps the stride is 1 and each step
            // fails once. The loop ends at the first problem.
            const long steps = never - left, stride = std::max(steps / times, 1L);
            for (long n = 1; n <= steps && wrong.empty(); n += stride)
                runAndFail(fail, n, expected, wrong);
        }
        return wrong;
    }
    /// Returns the rest of `n`.
    long runAndFail(long (*fail)(long), long n, const std::string &expected, std::string &wrong)
    {
        TestContext context(query.options);
        context.setPackage(query.package);
        context.workUnit = workUnit;
        context.reasonToEnd = reasonToEnd;
        std::string outcome;
        Owned<IException> failure;
        Owned<IActivityGraph> graph;
        // The countdown starts after the context is set up, so that only the graph's own work is
        // counted and made to fail.
        fail(n);
        try {
            graph = create(context);
            outcome = runOnce(*graph, context);
        } catch (...) {
            failure.take(takeCaught());
        }
        context.forgetGraphs();
        graph.clear(); // this must not fail
        // Turns the failures off again before the comparison below, which needs memory itself.
        const long left = fail(0);
        // Sorts the characters, not whole rows, so "1; 2" equals "2; 1", but "12" also equals
        // "21".
        auto sorted = [](std::string rows) { // the rows of several threads may come in any order
            std::sort(rows.begin(), rows.end());
            return rows;
        };
        // Rows are checked after the graph is gone, because sources hold theirs until then. An
        // error is a proper answer to a failure, but a run that reports none must have the
        // expected rows.
        if (context.hasLiveRows())
            wrong += "\nand rows were never released after failure " + std::to_string(n);
        else if (!failure && outcome.find("ERROR") == std::string::npos && sorted(outcome) != sorted(expected))
            wrong += "\nbut with failure " + std::to_string(n) + ": " + outcome;
        return left;
    }
};

TestGraph::TestGraph(const char *activities, const char *flags) : parts(new Parts)
{
    parts->activities = activities;
    parts->flags = flags;
    options().failOnLeaks = true;
}

TestGraph::~TestGraph() = default;

TestGraph &TestGraph::workunit(IConstWorkUnit *wu)
{
    parts->workUnit.link(wu);
    return *this;
}

TestGraph &TestGraph::ending(int code, const char *text)
{
    parts->reasonToEnd.take(makeError(code, text));
    return *this;
}

TestGraph &TestGraph::debugger(IDebuggableContext &context)
{
    // Only the address is kept, so the debugger must outlive the runs of this graph.
    parts->debugger = &context;
    return *this;
}

QueryOptions &TestGraph::options() { return parts->query.options; }

const std::string &TestGraph::log() const { return parts->log; }

const std::string &TestGraph::statistics() const { return parts->statistics; }

TestGraph &TestGraph::rows(unsigned id, const char *layout, const char *text)
{
    // rows() and failure() fill the same entry, so they can be called in either order for one
    // source.
    SourceRows &source = parts->sources[id];
    source.meta.take(createTestMeta(layout, text));
    source.text = text;
    return *this;
}

TestGraph &TestGraph::failure(unsigned id, int code, const char *text)
{
    SourceRows &source = parts->sources[id];
    source.failureCode = code;
    source.failureText = text;
    return *this;
}

TestGraph &TestGraph::helper(unsigned id, HelperMaker make)
{
    // A second helper for the same activity replaces the first, whose slot is freed after the new
    // one is taken.
    parts->helpers[id] = std::make_unique<HelperSlot>(std::move(make));
    return *this;
}

TestGraph &TestGraph::activity(unsigned id, ActivityMaker make, bool isSink)
{
    parts->activityMakers[id] = {std::move(make), isSink};
    return *this;
}

TestGraph &TestGraph::files(const IQuirnPackage &package, bool isDynamic, unsigned channel)
{
    // The package is not linked here, so the test has to keep it.
    parts->query.package = &package;
    parts->query.filesAreDynamic = isDynamic;
    parts->query.channel = channel;
    return *this;
}

std::string TestGraph::run()
{
    TestContext context(options());
    context.setPackage(parts->query.package);
    context.workUnit = parts->workUnit;
    context.reasonToEnd = parts->reasonToEnd;
    std::string outcome;
    try {
        Owned<IActivityGraph> graph = parts->create(context);
        outcome = parts->runOnce(*graph, context);
        // The second run shows whether the reset left the activities fit to start again. A
        // different outcome is added to the first one.
        std::string again = parts->runOnce(*graph, context);
        if (again != outcome)
            outcome += "\nbut when run again: " + again;
        parts->statistics.clear();
        StatisticsWriter writer(parts->statistics);
        graph->gatherStatistics(&writer);
        context.forgetGraphs();
    } catch (IException *e) {
        // Errors from compiling, loading and creating the graph arrive here. runOnce() has already
        // turned those of the execution into text.
        outcome = describeFailure(e);
        context.forgetGraphs();
    }
    if (context.hasLiveRows())
        outcome += "\nand rows were never released";
    parts->log = context.log;
    const char *wanted = getenv("QUIRN_TEST_SCARCITY");
    // The larger of the two numbers counts: 50 in the environment and scarcity(10) give 50. With 0
    // the failing runs are left out, which also keeps the stride from being divided by 0.
    if (const long times = std::max(wanted ? atol(wanted) : 0, parts->scarcity))
        outcome += parts->runWithFailures(outcome, times);
    return outcome;
}

TestGraph &TestGraph::scarcity(long times)
{
    parts->scarcity = times;
    return *this;
}

void TestGraph::repeat(unsigned times)
{
    TestContext context(options(), false);
    while (times--) {
        // The rounds share these strings, which would otherwise grow with each of them.
        for (auto &entry : parts->collected)
            entry.second.clear();
        // Each round makes a new graph from the same loaded factories, in one context. The outcome
        // is not looked at, but an error goes on to the caller.
        Owned<IActivityGraph> graph = parts->create(context);
        graph->execute();
        graph->reset();
        context.forgetGraphs();
    }
}

std::string runActivity(VundActivityKind kind, HelperMaker helper, const std::vector<TestRows> &inputs,
                        const char *attributes)
{
    // The inputs have the ids from 1 on, so up to 99 of them fit below these two.
    constexpr unsigned activityId = 100, collectorId = 101;
    std::string sources, list;
    for (unsigned id = 1; id <= inputs.size(); ++id) {
        // The kind does not matter here: rows() below makes an entry for each id, and
        // createFactory() then makes a TestSource. Two inputs give the list "1,2".
        sources += "<Activity id='" + std::to_string(id) + "' kind='inlinetable'/>";
        list += (id > 1 ? "," : "") + std::to_string(id);
    }
    std::string activity = "<Activity id='" + std::to_string(activityId) + "' kind='" + std::to_string(kind) +
                           "' in='" + list + "' " + attributes + "/>";
    std::string collector = "<Activity id='" + std::to_string(collectorId) + "' kind='workunitwrite' in='" +
                            std::to_string(activityId) + "'/>";
    TestGraph graph((sources + activity + collector).c_str());
    for (unsigned id = 1; id <= inputs.size(); ++id)
        graph.rows(id, inputs[id - 1].layout, inputs[id - 1].text);
    graph.helper(activityId, std::move(helper));
    return graph.run();
}
