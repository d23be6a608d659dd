/*
 * Loads small made-up queries for a server or an agent and checks the graphs, suspension errors,
 * hashes and statistics that come out. A test puts its workunit XML into a TestLibrary, registers
 * helper makers by activity id, and gets a factory through the fixture's server() or agent(),
 * which resolve file names against the fixture's package; graphOf then turns a loaded graph into
 * text. Helpers have to be registered before the load, since a load that lacks a needed one gives
 * a suspended query. Settings such as reloadRetriesFailed live outside the fixture, so a test that
 * changes one sets it back.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/activitynode.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/optionchanges.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/observe/termination.h"
#include "platform/runtime/activities.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/library.h"
#include "tests/kznquery/standins.h"

#include <thread>

namespace {

// Makes a helper of interface I. It is handed to TestLibrary::helper as a function without
// arguments, so what varies is in the template arguments. Each instantiation has one record
// layout, "unsigned4 id" or, with ofNames, "string name"; the suspension test uses the difference
// to make a filter disagree with its input.
template <class I, bool ofNames = false> IHVundArg *makeHelper()
{
    // Static, so that the raw pointer given to each helper stays valid for the rest of the run.
    static const Owned<IOutputMetaData> meta(createRecordMeta(ofNames ? "string name" : "unsigned4 id"));
    return new CVundArgOf<I>(meta.get());
}

// Makes the helper for workunitwrite activities. It reports sequence 0 and, unlike those from
// makeHelper, passes no record layout to its base.
IHVundArg *makeOutput()
{
    struct Output : CVundArgOf<IHVundWorkUnitWriteArg>
    {
        int getSequence() override { return 0; }
    };
    return new Output;
}

class Queries : public testing::Test
{
protected:
    // Set before each test, so that one that ends early while it has the setting off does not
    // change what the next one sees.
    void SetUp() override { reloadRetriesFailed = true; }

    // Loads the library anew at each call, but may give back a factory that exists already, as
    // TheSameQueryIsLoadedOnce expects. The entry is XML with settings for this query, or null for
    // none.
    Owned<IQueryFactory> server(const TestLibrary &library, const char *entry = nullptr, bool isDynamic = false)
    {
        // The tree parsed from entry is a temporary that lives until the end of this full
        // expression, so its pointer holds for the whole call.
        return Owned<IQueryFactory>(createServerQueryFactory(
            "sales", library.load(), package.query(), entry ? parseTree(entry).get() : nullptr, isDynamic, false));
    }
    // The agent's counterpart, without an entry. The channel is part of what identifies the
    // result: getQueryFactory takes it beside the hash.
    Owned<IQueryFactory> agent(const TestLibrary &library, unsigned channel)
    {
        return Owned<IQueryFactory>(
            createAgentQueryFactory("sales", library.load(), package.query(), channel, nullptr, false, false));
    }

    // File names that queries can resolve, each with a number. Another number stands for another
    // state of the file and gives another query hash; a name that is needed but not listed makes
    // the load throw error 1410.
    NumberedFiles package;
};

// The graph has to exist: the lookup gives null for an unknown name, and describeGraph uses the
// pointer without a check.
std::string graphOf(const IQueryFactory &query, const char *name = "graph1")
{
    return describeGraph(query.lookupGraphActivities(name));
}

} // namespace

TEST_F(Queries, GraphsBecomeActivitiesWithTheirEdges)
{
    TestLibrary library("libgraphs.so", R"(
        <Option name="priority" value="1"/>
        <Graph name="graph1">
          <Subgraph id="12">
            <Activity id="1" kind="nonempty"/><Activity id="2" kind="split" in="1"/>
            <Activity id="3" kind="regroup" in="2,2:1"/><Activity id="13" kind="when_action"/>
          </Subgraph>
          <Subgraph id="4">
            <Activity id="5" kind="nonempty" after="13"/>
            <ChildQuery id="6" of="5">
              <Activity id="7" kind="nonempty"/><Activity id="8" kind="regroup" in="7"/>
              <Activity id="14" kind="when_action"/><Activity id="9" kind="nonempty" after="14"/>
            </ChildQuery>
          </Subgraph>
        </Graph>
        <Graph name="graph2" library="1" wfid="3"><Subgraph id="10"><Activity id="11" kind="nonempty"/></Subgraph></Graph>)");
    // The ids left out, 4, 6, 10 and 12, are those of subgraphs and the child query, which have no
    // helpers. Activity 2 is a split and gets a helper of that interface below.
    for (unsigned id : {1, 3, 5, 7, 8, 9, 11, 13, 14})
        library.helper(id, makePlainHelper);
    library.helper(2, makeHelper<IHVundSplitArg>);
    Owned<IQueryFactory> query = server(library);
    query->checkSuspended();
    // Both subgraphs end up in one array, while child query 6 has its own, shown in braces behind
    // its parent 5. Activity 3 reads activity 2 twice, from output 0, which is not shown, and from
    // output 1, hence "3<2,2:1". The "after" attributes become dependencies: "5!13" at the top and
    // "9!14" in the child.
    EXPECT_EQ(graphOf(*query), "1 2<1 3<2,2:1 13 5!13{7 8<7 14 9!14}");

    const ActivityArray &libraryGraph = *query->lookupGraphActivities("graph2");
    EXPECT_TRUE(libraryGraph.isLibrary() && libraryGraph.isMultiInstance());
    // The library graph's id is that of its subgraph, 10, and not that of an activity or of the
    // workflow item, which is 3.
    EXPECT_EQ(libraryGraph.getLibraryGraphId(), 10u);
    EXPECT_EQ(libraryGraph.queryWorkflowId(), 3u);
    EXPECT_FALSE(query->lookupGraphActivities("graph3"));

    // The lookup by id reaches into child queries. Activity 8 reports child query 6 as its
    // subgraph, not subgraph 4 around it.
    Owned<IQuirnServerActivityFactory> child(query->getQuirnServerActivityFactory(8));
    ASSERT_TRUE(child);
    EXPECT_EQ(child->querySubgraphId(), 6u);
    // An unknown id gives null and no error, and a server's query has no agent activities even for
    // ids that it knows.
    EXPECT_FALSE(query->getQuirnServerActivityFactory(99));
    EXPECT_FALSE(query->getAgentActivityFactory(8));
    EXPECT_EQ(query->queryOptions().priority, 1);
}

TEST_F(Queries, WhatCannotBeLoadedSuspendsTheQueryAndSaysWhy)
{
    // The detailed form of a graph, with a node around the inner graph, is needed where the short
    // form cannot express a fault, such as an edge from an activity that does not exist. The two
    // placeholders take the ends of the edge; its id stays 9_0 whatever they are.
    constexpr const char *edge = R"(<Graph name="g"><graph><node id="1"><att><graph>
        <node id="2"><att name="_kind" value="122"/></node><node id="3"><att name="_kind" value="122"/></node>
        <edge id="9_0" source="%s" target="%s"/></graph></att></node></graph></Graph>)";
    auto withEdge = [&](const char *source, const char *target) {
        StringBuffer text;
        return std::string(text.appendFormat(edge, source, target).text());
    };
    // Like the edge template, but with any nodes and edges. Kinds are given as numbers here.
    auto withNodes = [](std::initializer_list<std::pair<unsigned, const char *>> kinds, const char *edges) {
        StringBuffer text("<Graph name='g'><graph><node id='1'><att><graph>");
        for (auto &[id, kind] : kinds)
            text.appendFormat("<node id='%u'><att name='_kind' value='%s'/></node>", id, kind);
        return std::string(text.append(edges).append("</graph></att></node></graph></Graph>").text());
    };
    // A graph with the single activity 2. Under the name "h" it is also the sound graph that the
    // loop below adds to each case.
    auto withActivity = [](const char *attributes, const char *graph = "g") {
        return std::string("<Graph name='") + graph + "'><Subgraph id='1'><Activity id='2' " + attributes +
               "/></Subgraph></Graph>";
    };
    // Each case is a workunit and the beginning of the reason for which it is suspended; an empty
    // reason means that it has to load. In the case with two readers, edges 2_0 and 2_1 both count
    // as reading output 0, so the number in an edge's id does not choose the output there.
    struct
    {
        std::string query, error;
    } cases[] = {
        {withActivity("kind='nonempty'"), ""},
        {"<Graph name='g'><Subgraph id='1'><Activity id='7' kind='nonempty'/></Subgraph></Graph>",
         "Activity 7 (nonempty) has no helper: add QUIRN_HELPER(7, ...). Internal error: helper function fAc7 not "
         "exported"},
        {withActivity("kind='sort'"), "Activity 2 (sort) has a helper for another kind of activity"},
        {withActivity("kind='hashdistribute'"), "Internal Error at dispatch.cpp"},
        {withActivity("kind='143'"), "Unimplemented activity subsort required"},
        {withEdge("2", "3"), ""},
        {withEdge("9", "3"), "Edge 9_0 from 9 to 3 names an activity that is not in its graph"},
        {withEdge("2", "8"), "Edge 9_0 from 2 to 8 names an activity that is not in its graph"},
        {withEdge("2", "2"), "Activity 2(nonempty) depends on itself"},
        {R"(<Graph name="g"><Subgraph id="1"><Activity id="2" kind="nonempty"/><Activity id="3" kind="nonempty" in="2:7"/>
            </Subgraph></Graph>)",
         "Edge 2_7 from 2 to 3 starts at output 7, which does not exist"},
        {"<Graph name='g'><Subgraph id='1'><Activity id='4' kind='filter'/></Subgraph></Graph>",
         "Activity 4(filter) lacks an input"},
        {withNodes({{2, "122"}, {3, "122"}, {4, "5"}}, "<edge id='2_0' source='2' target='3'/>"
                                                       "<edge id='2_1' source='2' target='4'/>"),
         "Activity 2(nonempty) has two readers for its output 0"},
        {R"(<Graph name="g"><Subgraph id="1"><Activity id="5" kind="null"/><Activity id="4" kind="filter" in="5"/>
            <Activity id="6" kind="filter" in="4"/></Subgraph></Graph>)",
         "Activity 6(filter) has rows of \"string name\", but gets \"unsigned4 id\" from 4(filter)"},
        {R"(<Graph name="g"><Subgraph id="1"><Activity id="9" kind="remotegraph"/><ChildQuery id="10" of="9">
            <Activity id="5" kind="null"/><Activity id="11" kind="workunitwrite" in="5"/></ChildQuery></Subgraph></Graph>)",
         "Activity 11(workunitwrite) cannot be in a remote graph"},
        {R"(<Application name="LibraryModule" interfaceHash="1"/><Graph name="graph1"><Subgraph id="1">
            <Activity id="5" kind="null"/><Activity id="11" kind="workunitwrite" in="5"/></Subgraph></Graph>)",
         "Activity 11(workunitwrite) would never run, because it is in a library"},
        {"<Application name='LibraryModule' interfaceHash='1'/>", "A library needs a graph with the name graph1"},
        {"<Workflow><Item wfid='1' mode='persist'/></Workflow>", "A served query cannot have mode=\"persist\""},
        {"<Workflow><Item wfid='1' mode='critical'/></Workflow>", "A served query cannot have mode=\"critical\""},
        {"<Workflow><Item wfid='1' event='noon'/></Workflow>", "A served query cannot wait for an event"},
        {withNodes({{8, "101"}}, ""), "Loop 8 has no body: set its _loopid to the id of its child query"},
        {R"(<Graph name="g"><graph><node id="1"/><edge id="9_0"><att name="_sourceActivity" value="8"/>
            <att name="_targetActivity" value="2"/></edge></graph></Graph>)",
         "Failed to create dependency from 8 on 2"},
    };
    for (auto &test : cases) {
        // Graph "h" would load by itself. It is there to show what becomes of the rest of a query
        // when one graph fails.
        TestLibrary library("libfailing.so", test.query + withActivity("kind='nonempty'", "h"));
        // What kind of helper an activity gets depends on its id alone, so the cases choose their
        // ids to match. Id 7 has none on purpose, for the case of the missing helper. Id 2 has a
        // plain one, which is why kind "sort" on it is refused.
        library.helper(2, makePlainHelper).helper(3, makePlainHelper).helper(8, makeHelper<IHVundLoopArg>);
        // Activity 4 has rows of "unsigned4 id", like its input 5, and activity 6 has rows of
        // "string name". In the chain 5, 4, 6 the first filter therefore passes and the second is
        // reported.
        library.helper(4, makeHelper<IHVundFilterArg, false>).helper(6, makeHelper<IHVundFilterArg, true>);
        library.helper(5, makeHelper<IHVundArg, false>).helper(9, makeHelper<IHVundRemoteArg>);
        library.helper(11, makeOutput);
        // A query with such a fault is still created; the error comes when checkSuspended is
        // called.
        Owned<IQueryFactory> query = server(library);
        std::string error = errorOf([&] { query->checkSuspended(); });
        if (test.error.empty()) {
            EXPECT_EQ(error, "");
            continue;
        }
        // Only the beginning is compared, so a case may leave out the end of a message, as the one
        // that names dispatch.cpp does.
        EXPECT_THAT(error, testing::StartsWith("1402: Query sales is suspended because " + test.error));
        // Tells a failed load from a query that is merely set to suspended, for which this is
        // false in the next test.
        EXPECT_TRUE(query->loadFailed());
        EXPECT_EQ(graphOf(*query, "h"), "2"); // the other graph, of placeholders
        // A suspended query throws its reason here, whereas a sound one gives null for an id that
        // it does not know.
        EXPECT_EQ(errorOf([&] { query->getQuirnServerActivityFactory(2); }), error);
    }
}

TEST_F(Queries, SuspendedOnesKeepTheirFilesInSight)
{
    package.files = {{"people", 1}, {"index", 2}, {"written", 3}};
    // No helpers are registered, and activity 6 is of a kind that the test above finds
    // unimplemented. Neither matters, because a query suspended by its entry gets placeholders for
    // its activities.
    TestLibrary library("libsuspended.so", R"(<Graph name="graph1"><Subgraph id="1">
        <Activity id="2" kind="diskread" _fileName="people"/>
        <Activity id="3" kind="keyedjoin" in="2" _indexFileName="index" _fileName="missing" _isOpt="1"/>
        <Activity id="4" kind="diskwrite" in="3" _fileName="written"/>
        <ChildQuery id="5" of="3"><Activity id="6" kind="subsort"/><Activity id="7" kind="join" in="6:0,6:1"/></ChildQuery>
        </Subgraph></Graph>)");
    Owned<IQueryFactory> query = server(library, "<Query suspended='1'/>");
    EXPECT_FALSE(query->loadFailed());
    EXPECT_EQ(errorOf([&] { query->checkSuspended(); }), "1402: Query sales is suspended");
    // The placeholders keep the order of the activities and the child queries but show no edges: 3
    // reads 2 in the XML, yet there is no "3<2".
    EXPECT_EQ(graphOf(*query), "2 3{6 7} 4");

    StringBuffer info;
    StringContextLogger logctx;
    query->getQueryInfo(info, true, nullptr, logctx);
    Owned<IPropertyTree> tree = parseTree(info.text());
    EXPECT_TRUE(tree->readBool("@suspended"));
    // Of the four names, "written" is left out though it can be resolved, because the query only
    // writes it, and "missing" because there is no such file; _isOpt keeps that from being an
    // error.
    EXPECT_EQ(tree->countMatches("File"), 2u);
    EXPECT_TRUE(tree->findChild("File", "@name", "people") && tree->findChild("File", "@name", "index"));

    // Item 0 is the placeholder of activity 2. Trying to run it gives error 1413, not the 1402 of
    // checkSuspended.
    const IQuirnServerActivityFactory &placeholder = query->lookupGraphActivities("graph1")->serverItem(0);
    EXPECT_THAT(errorOf([&] { placeholder.createActivity(nullptr, nullptr); }),
                testing::StartsWith("1413:   query sales is suspended and cannot be executed"));
}

TEST_F(Queries, AgentsHoldWhatReadsFiles)
{
    TestLibrary library("libagents.so", R"(<Graph name="graph1"><Subgraph id="1">
        <Activity id="2" kind="indexread" _fileName="index"/>
        <Activity id="3" kind="keyedjoin" in="2" _indexFileName="index" _diskAccessRequired="1"/>
        <ChildQuery id="10" of="3"><Activity id="11" kind="null"/></ChildQuery>
        <Activity id="12" kind="when_action"/><Activity id="4" kind="regroup" in="3" after="12"/>
        <Activity id="5" kind="remotegraph" in="4"/>
        <ChildQuery id="6" of="5"><Activity id="7" kind="indexread"/><Activity id="8" kind="regroup" in="7"/></ChildQuery>
        <Activity id="9" kind="diskread" _fileName="spill" _isSpillGlobal="1"/>
        </Subgraph></Graph>)");
    package.files = {{"index", 1}, {"people", 1}};
    library.helper(2, makeHelper<IHVundIndexReadArg>).helper(7, makeHelper<IHVundIndexReadArg>);
    library.helper(3, makeHelper<IHVundKeyedJoinArg>).helper(5, makeHelper<IHVundRemoteArg>);
    library.helper(4, makePlainHelper).helper(8, makePlainHelper).helper(11, makePlainHelper);
    library.helper(12, makePlainHelper);
    library.helper(9, makeHelper<IHVundDiskReadArg>);

    Owned<IQueryFactory> query = agent(library, 2);
    query->checkSuspended();
    // The keyed join 3 appears twice, as an index half and a fetch half, each with child query 11.
    // Remote graph 5 holds 7 and 8, and index read 7 is listed once more by itself, since it reads
    // a file. Activities 4 and 12 read none and are left out, as is disk read 9, marked
    // _isSpillGlobal. Edges show only inside the remote graph, where the activities are server
    // factories.
    EXPECT_EQ(graphOf(*query), "2 3{11} 3{11} 5{7 8<7} 7");
    Owned<IAgentActivityFactory> index(query->getAgentActivityFactory(3));
    // Both halves share activity id 3; the fetch half is asked for with a flag added to the id.
    Owned<IAgentActivityFactory> fetch(query->getAgentActivityFactory(3 | RemoteActivityId::fetchHalf));
    ASSERT_TRUE(index && fetch);
    EXPECT_NE(index.get(), fetch.get());
    EXPECT_THAT(errorOf([&] { query->noteQuery(0, false, 0, 0, 0, 0); }), testing::StartsWith("1413: "));

    // A loaded query is found by hash and channel together, so channel 3 has none although channel
    // 2 does.
    Owned<IQueryFactory> found(getQueryFactory(query->queryHash(), 2));
    EXPECT_EQ(found.get(), query.get());
    EXPECT_FALSE(getQueryFactory(query->queryHash(), 3));
}

TEST_F(Queries, TheSameQueryIsLoadedOnce)
{
    TestLibrary library("libonce.so",
                        "<Graph name='g'><Subgraph id='1'><Activity id='2' kind='nonempty'/></Subgraph></Graph>");
    // Static, so that the maker below can count without a capture, and therefore set to 0 at the
    // start of each run. Atomic, because several threads load at once.
    static std::atomic<unsigned> made;
    made = 0;
    library.helper(2, [] {
        ++made;
        return makePlainHelper();
    });
    constexpr unsigned numThreads = 8;
    Owned<IQueryFactory> queries[numThreads];
    std::vector<std::thread> threads;
    // Even numbers load for the server and odd ones for agent channel 1, four of each. Each thread
    // writes to its own element, so the array needs no lock; i is captured by value because the
    // loop goes on changing it.
    for (unsigned i = 0; i < numThreads; ++i)
        threads.emplace_back([&, i] { queries[i] = i % 2 ? agent(library, 1) : server(library); });
    for (auto &thread : threads)
        thread.join();
    // Elements 2, 4 and 6 have to equal element 0, and 3, 5 and 7 element 1, however the threads
    // interleave.
    for (unsigned i = 2; i < numThreads; ++i)
        EXPECT_EQ(queries[i].get(), queries[i % 2].get());
    // How many helpers a load makes is left open. What counts is that the further load below makes
    // none, so the existing query has to be found before any helper is made.
    unsigned helpersMade = made;
    EXPECT_GT(helpersMade, 0u);
    EXPECT_EQ(server(library).get(), queries[0].get());
    EXPECT_EQ(made, helpersMade);

    // Taken while the query still exists. Once the last owner has let go, the lookup finds
    // nothing: being listed does not keep a query alive.
    hash64_t hash = queries[0]->queryHash();
    for (auto &query : queries)
        query.clear();
    EXPECT_FALSE(getQueryFactory(hash, 0));
}

TEST_F(Queries, FailedOnesAreLoadedAgainWhenAsked)
{
    std::string graph = "<Graph name='g'><Subgraph id='1'><Activity id='2' kind='indexread'/></Subgraph></Graph>";
    TestLibrary library("libretry.so", graph);
    // Activity 2 has no helper yet, so both loads fail. Both results are held, since a query
    // without an owner is no longer found and could not be given back below.
    Owned<IQueryFactory> failedServer = server(library), failedAgent = agent(library, 1);
    EXPECT_TRUE(failedServer->loadFailed() && failedAgent->loadFailed());
    library.helper(2, makeHelper<IHVundIndexReadArg>);

    // With the setting off, the failed queries are given back although the helper is there now.
    // With it on, the same calls load anew.
    reloadRetriesFailed = false;
    EXPECT_EQ(server(library).get(), failedServer.get());
    EXPECT_EQ(agent(library, 1).get(), failedAgent.get());
    reloadRetriesFailed = true;
    Owned<IQueryFactory> mendedServer = server(library), mendedAgent = agent(library, 1);
    EXPECT_FALSE(mendedServer->suspended() || mendedAgent->suspended());

    failedAgent.clear(); // must not take the place of the new one with it
    // The failed query was listed under the same hash and channel, so its end may remove the entry
    // only if it is still its own.
    Owned<IQueryFactory> found(getQueryFactory(mendedAgent->queryHash(), 1));
    EXPECT_EQ(found.get(), mendedAgent.get());
}

TEST_F(Queries, ThoseInServiceStayWhenNewerOnesAreGivenUp)
{
    TestLibrary library("libgivenup.so",
                        "<Graph name='g'><Subgraph id='1'><Activity id='2' kind='nonempty'/></Subgraph></Graph>");
    library.helper(2, makePlainHelper);
    const Owned<IQueryFactory> served = agent(library, 1);
    noteOptionChanged();
    // Called directly because the last argument has to be true, where agent() passes false.
    // Together with the changed option this gives a second query of the same hash beside the one
    // in service.
    Owned<IQueryFactory> newer(
        createAgentQueryFactory("sales", library.load(), package.query(), 1, nullptr, false, true));
    EXPECT_NE(newer.get(), served.get());
    EXPECT_EQ(newer->queryHash(), served->queryHash());
    newer.clear();
    // Letting go of the newer one must leave the older one findable. The temporary owner releases
    // the link that the lookup gives.
    EXPECT_EQ(Owned<IQueryFactory>(getQueryFactory(served->queryHash(), 1)).get(), served.get());
}

TEST_F(Queries, TheHashFollowsWhatTheQueryReads)
{
    TestLibrary library("libhash.so", R"(<Graph name="g"><Subgraph id="1">
        <Activity id="2" kind="indexread" _fileName="index"/>
        <Activity id="3" kind="diskwrite" in="2" _fileName="written"/></Subgraph></Graph>)");
    library.helper(2, makeHelper<IHVundIndexReadArg>).helper(3, makeHelper<IHVundDiskWriteArg>);
    // Loads the query with the given number for "index" and returns its hash. The factory is a
    // temporary that goes with the return, so a call does not get back the query of the call
    // before. "written" is never listed, as a file that is only written need not resolve.
    auto hash = [&](unsigned index, const char *entry = nullptr, bool isDynamic = false) {
        package.files = {{"index", index}};
        return server(library, entry, isDynamic)->queryHash();
    };
    EXPECT_EQ(hash(1), hash(1));
    EXPECT_NE(hash(1), hash(2));
    EXPECT_NE(hash(1), hash(1, "<Query timeLimit='1'/>"));
    // A dynamic query does not take its files into the hash, so the numbers 1 and 2 make no
    // difference.
    EXPECT_EQ(hash(1, nullptr, true), hash(2, nullptr, true));
    lockSuperFiles = true;
    EXPECT_NE(hash(1), hash(2)) << "only the list of a superfile is locked";
    lockSuperFiles = false;
    // Does for all queries what isDynamic does for one. It is set back below, like lockSuperFiles,
    // because later tests rely on the defaults.
    allFilesDynamic = true;
    EXPECT_EQ(hash(1), hash(2));
    allFilesDynamic = false;

    package.files.clear();
    // Here the load itself throws and there is no query at all, unlike the faults in a graph,
    // which leave a suspended one.
    EXPECT_EQ(errorOf([&] { server(library); }), "1410: Could not resolve filename index");
}

TEST_F(Queries, ALibraryThatCannotBeLoadedLeavesASuspendedQuery)
{
    Owned<IPropertyTree> entry = parseTree("<Query loadFailedReason='no such library'/>");
    // There is no library to read anything from, so the reason given in the entry becomes the text
    // of the error.
    Owned<IQueryFactory> query(createServerQueryFactory("sales", nullptr, package.query(), entry.get(), false, false));
    EXPECT_EQ(errorOf([&] { query->checkSuspended(); }), "1402: Query sales is suspended because no such library");

    TestLibrary old("libold.so", "");
    // Has to be set before the load, which refuses this version with an error of its own rather
    // than with a suspended query.
    old.set("@codeVersion", "600");
    EXPECT_THAT(errorOf([&] { server(old); }), testing::StartsWith("1411: Workunit was compiled for oxthelper"));
}

TEST_F(Queries, TerminationIsToldWhenTheLastUserGoes)
{
    // Static, so that the callbacks can add to it without a capture.
    static std::string told;
    told.clear();
    TestLibrary library("libend.so", "");
    Owned<IQueryFactory> query = server(library);
    query->onTermination(new TerminationCallbackInfo([](const char *id) { told += id; }, "a"));
    query->onTermination(new TerminationCallbackInfo([](const char *id) { told += id; }, "b"));
    EXPECT_EQ(told, "");
    // Lets go of the last owner. The callbacks run within this call, in the order in which they
    // were added.
    query.clear();
    EXPECT_EQ(told, "ab");
}

TEST_F(Queries, TotalsOfAQueryAreThoseOfItsActivitiesAndWhatOnlyRequestsCount)
{
    TestLibrary library("libtotals.so", R"(<Graph name="graph1"><Subgraph id="1">
        <Activity id="2" kind="nonempty"/><Activity id="3" kind="nonempty" in="2"/></Subgraph></Graph>)");
    library.helper(2, makePlainHelper).helper(3, makePlainHelper);
    Owned<IQueryFactory> query = server(library);
    CRuntimeStatisticCollection ofActivity(allStatistics), ofRequest(allStatistics);
    // Each of the two activities counts 4 allocations, so the query's total is 8. Had the 8 of the
    // request been added to them, the total would be 16. The time is counted by the request alone
    // and has to come through as 5.
    ofActivity.add(StNumAllocations, 4);
    for (unsigned id : {2, 3})
        Owned<IQuirnServerActivityFactory>(query->getQuirnServerActivityFactory(id))->mergeStats(ofActivity);
    ofRequest.add(StNumAllocations, 8); // a request that shows its statistics has added up the activities, too
    ofRequest.add(StTimeQueryConsume, 5);
    query->mergeStats(ofRequest);

    Owned<IConstWorkUnit> report(createLocalWorkUnit(query->queryWorkUnit()->getTree()));
    constexpr int noChannel = -1;
    query->gatherStats(report.get(), nullptr, noChannel, false);
    Owned<IPropertyTree> tree(report->getTree());
    EXPECT_EQ(tree->readInt("Statistics/Stat[@scope=''][@kind='NumAllocations']/@value"), 8);
    EXPECT_EQ(tree->readInt("Statistics/Stat[@scope=''][@kind='TimeQueryConsume']/@value"), 5);
}
