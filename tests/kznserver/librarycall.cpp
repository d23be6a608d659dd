/*
 * Runs a graph whose activity 4 calls a library, the child query 20, and checks the rows that come
 * back. Call is the helper of the calling activity; call() builds the graph, binds the helpers,
 * runs it and returns the outcome as text. Rows go from the inline tables through the call into
 * the library's reads, its split and funnel, and by its result writes back to two consumers that
 * may stop at different rows.
 */
#include "tests/kznserver/loopgraphs.h"

#include <gmock/gmock.h>

namespace {

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    explicit Call(bool fails) : fails(fails) {}
    void buildParentExtract(rtlRowBuilder &) override
    {
        if (fails)
            throwError(9, "no extract");
    }
    IOutputMetaData *queryOutputMeta(unsigned) override { return idMeta(); }
    const bool fails;
};

// The library (20) reads the first two of the call's three inputs. Its output 0 is the first one, 2 is both, and 1
// shares a split with 0. The call has outputs 2 and 0.
constexpr const char *description = R"(
    <Activity id="1" kind="inlinetable"/>
    <Activity id="2" kind="inlinetable"/>
    <Activity id="3" kind="split" in="2"/>
    <Activity id="4" kind="librarycall" in="1,3:0,3:1" libname="other">
        <att name="_outputUsed" value="2"/>
        <att name="_outputUsed" value="0"/>
    </Activity>
    <ChildQuery id="20" of="4">
        <Activity id="21" kind="localstreamread" _graphId="20"/>
        <Activity id="22" kind="localstreamread" _graphId="20"/>
        <Activity id="23" kind="split" in="21"/>
        <Activity id="24" kind="funnel" in="23:2,22"/>
        <Activity id="30" kind="localresultwrite" in="23:0" _graphId="20"/>
        <Activity id="31" kind="localresultwrite" in="23:1" _graphId="20"/>
        <Activity id="32" kind="localresultwrite" in="24" _graphId="20"/>
    </ChildQuery>
    <Activity id="5" kind="sort" in="4:0"/>
    <Activity id="6" kind="sort" in="4:1"/>
    <Activity id="8" kind="workunitwrite" in="5"/>
    <Activity id="9" kind="workunitwrite" in="6"/>)";

struct ThreeWays : TwoWays
{
    // The library's split 23 has three readers: the result writes 30 and 31 and the funnel 24.
    unsigned numBranches() override { return 3; }
};

// Returns the rows of both sinks with " / " between them, or the error. The activities 5 and 6 are
// replaced by ones that take only so many rows.
std::string call(SinkMode mode, unsigned takenOfFirst, unsigned takenOfSecond, bool fails = false,
                 std::string *statistics = nullptr)
{
    TestGraph graph(description);
    graph.options().sinkMode = mode;
    const std::string rows = listIds(1, 1000);
    graph.rows(1, idLayout, rows.c_str()).rows(2, idLayout, "2001; 2002");
    graph.helper(3, [] { return new TwoWays; }).helper(4, [=] { return new Call(fails); });
    graph.helper(21, [] { return new ReadResult(0); }).helper(22, [] { return new ReadResult(1); });
    graph.helper(23, [] { return new ThreeWays; }).helper(24, [] { return new Append; });
    // The results 0 to 2 belong to the call's three inputs, so the outputs begin at 3: output 2 is
    // written by activity 32 as result 5.
    for (unsigned output : {0, 1, 2})
        graph.helper(30 + output, [=] { return new WriteResult(3 + output); });
    graph.activity(5, firstRows(takenOfFirst)).activity(6, firstRows(takenOfSecond));
    std::string outcome = graph.run();
    if (statistics)
        *statistics = graph.statistics();
    return outcome;
}

TEST(LibraryCall, StreamsThroughTheLibrary)
{
    const std::string first = listIds(1, 1000);
    for (SinkMode mode : {SinkMode::Sequential, SinkMode::Parallel, SinkMode::ParallelPersistent}) {
        EXPECT_EQ(call(mode, 5000, 5000), first + "; 2001; 2002 / " + first);
        // One consumer stops after 2 rows while the other still needs 700 from the same split in
        // the library.
        EXPECT_EQ(call(mode, 2, 700), "1; 2 / " + listIds(1, 700));
        EXPECT_EQ(call(mode, 0, 1), " / 1");
        EXPECT_EQ(call(mode, 5000, 5000, true), "ERROR 9: no extract");
    }
    std::string statistics;
    call(SinkMode::Sequential, 5000, 5000, false, &statistics);
    // The call's output 0 is the library's output 2: 1000 + 2 rows, twice, make 2004.
    for (const char *expected : {"e4_0:NumRowsProcessed=2004\n", "e4_1:NumRowsProcessed=2000\n"}) // of two runs
        EXPECT_THAT(statistics, testing::HasSubstr(expected));
}

} // namespace
