// Queries that call the graphs of others, run as a whole.
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznstate/packageset.h"
#include "platform/runtime/activities.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/helpers.h"
#include "tests/kit/library.h"

namespace {

// One format shared by the helpers, made at the first call and lent without a new reference.
IOutputMetaData *ids()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id"));
    return meta.get();
}

// Gives first, first + 1 and first + 2, so ThreeIds<100> makes the rows 100, 101 and 102.
template <unsigned first> struct ThreeIds : CVundArgOf<IHVundInlineTableArg>
{
    ThreeIds() : CVundArgOf(ids()) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        unsigned id = unsigned(first + i);
        // Copies the four bytes that the format calls unsigned4. The size returned has to be that
        // of the row just written.
        memcpy(out.row(), &id, sizeof id);
        return sizeof id;
    }
};

// What a number means depends on the graph. In a library graph with two inputs 0 and 1 are these
// inputs, and in the body of the loop 1 is the rows that the iteration gets.
template <unsigned sequence> struct Read : CVundArgOf<IHVundLocalResultReadArg>
{
    Read() : CVundArgOf(ids()) {}
    unsigned querySequence() override { return sequence; }
};

// In a library graph the outputs are numbered after the inputs, so with two inputs the first
// output is 2. In the body of the loop 0 is what goes on to the next iteration.
template <unsigned sequence> struct Write : CVundArgOf<IHVundLocalResultWriteArg>
{
    Write() : CVundArgOf(ids()) {}
    unsigned querySequence() override { return sequence; }
};

struct Append : CVundArgOf<IHVundFunnelArg>
{
    Append() : CVundArgOf(ids()) {}
    bool isOrdered() override { return true; }
};

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(ids()) {}
    // A call can have several outputs, so the format is asked for by number; here they are all
    // ids.
    IOutputMetaData *queryOutputMeta(unsigned) override { return ids(); }
};

struct Make : CVundArgOf<IHVundProjectArg>
{
    Make() : CVundArgOf(ids()) {}
};

IOutputMetaData *names()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("string name"));
    return meta.get();
}
// Overrides the format that the constructor of the helper passed on, so a helper built for ids
// says that its rows are names and keeps the rest of its behaviour.
template <class Helper> struct OfNames : Helper
{
    IOutputMetaData *queryOutputMeta() override { return names(); }
};

/// Doubles its rows each time.
struct Loop : CVundArgOf<IHVundLoopArg>
{
    Loop() : CVundArgOf(ids()) {}
    unsigned getFlags() override { return LFparallel; }
    // The call gives 3 + 3 = 6 rows, and five doublings make 6 * 32 = 192, the number the tests
    // expect.
    int getIterationCount() override { return 5; }
    // Lets two iterations run at a time, which must not change the number of rows.
    unsigned getParallelIterations() override { return 2; }
};

struct TwoWays : CVundArgOf<IHVundSplitArg>
{
    TwoWays() : CVundArgOf(ids()) {}
};

struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
{
    Result() : CVundArgOf(ids()) {}
    // The number and the name under which runCall looks for the result; both have to stay the same
    // there.
    int getSequence() override { return 0; }
    const char *queryName() override { return "Ids"; }
};

/// Its output is both of its inputs.
constexpr const char *appendGraph = R"(<Subgraph id="30">
    <Activity id="31" kind="localstreamread" _graphId="30"/><Activity id="32" kind="localstreamread" _graphId="30"/>
    <Activity id="33" kind="funnel" in="31,32"/><Activity id="34" kind="localresultwrite" in="33" _graphId="30"/>
  </Subgraph></Graph>)";

/// Passes its inputs to the call whose attributes stand between these.
const std::string callsOf = R"(<Subgraph id="30">
    <Activity id="31" kind="localstreamread" _graphId="30"/><Activity id="32" kind="localstreamread" _graphId="30"/>
    <Activity id="4" kind="librarycall" in="31,32" _outputUsed="0" )";
// Closes the activity that callsOf leaves open, and then the subgraph and the graph. The opening
// Graph tag is in neither part, so who joins them has to put it in front.
const std::string endOfCalls =
    R"(/><Activity id="34" kind="localresultwrite" in="4" _graphId="30"/></Subgraph></Graph>)";

// The two inputs are the results 0 and 1, and the output is 2. Helpers go by id, so graphs of one
// library that use the ids 31 to 34 share them.
void addAppendHelpers(TestLibrary &library)
{
    library.helper(31, make<Read<0>>).helper(32, make<Read<1>>).helper(33, make<Append>).helper(34, make<Write<2>>);
}

/// Serves one library.
class OneLibrary : public CInterfaceOf<IQuirnQueryPackageManagerSet>
{
public:
    // Holds a reference of its own, so the test may replace its factory while this one is still
    // being served.
    explicit OneLibrary(IQueryFactory *library) : library(library) {}
    void requestReload(bool, bool, bool) override {}
    void load() override {}
    IQueryFactory *getQuery(const char *, StringBuffer *, IArrayOf<IQueryFactory> *,
                            const IQuirnContextLogger &) const override
    {
        return nullptr;
    }
    QueryUse *getQueryUse(const char *, StringBuffer &) const override { return nullptr; }
    IQueryFactory *lookupLibrary(const char *name, unsigned hash) const override
    {
        // Name and hash both have to match. A known name with another hash gets the same error as
        // an unknown name.
        if (strcmp(name, "append") != 0 || hash != 77)
            throwErrorf(1456, "No library available for %s", name);
        // The caller gets a reference of its own to release, and the one held here stays.
        return library.getLink();
    }
    unsigned getActivePackageCount() const override { return 1; }

private:
    const Linked<IQueryFactory> library;
};

/// The rows of the result as numbers; or the error.
std::string runCall(const std::string &callAttributes, const std::string &otherGraphs)
{
    // The attributes decide whether activity 4 calls a graph of this query or a library. Behind it
    // the loop body splits its rows in two and appends both halves of the split, 22:0 and 22:1, so
    // each iteration gives twice what it got.
    TestLibrary caller("libcaller.so",
                       R"(<Graph name="graph1"><Subgraph id="1">
        <Activity id="2" kind="inlinetable"/><Activity id="3" kind="inlinetable"/>
        <Activity id="4" kind="librarycall" in="2,3" _outputUsed="0" )" +
                           callAttributes + R"(/>
        <Activity id="5" kind="loopcount" in="4" _loopid="20"/>
        <ChildQuery id="20" of="5">
          <Activity id="21" kind="localstreamread" _graphId="20"/><Activity id="22" kind="split" in="21"/>
          <Activity id="23" kind="funnel" in="22:0,22:1"/>
          <Activity id="24" kind="localresultwrite" in="23" _graphId="20"/>
        </ChildQuery>
        <Activity id="6" kind="workunitwrite" in="5"/></Subgraph></Graph>)" +
                           otherGraphs);
    caller.helper(2, make<ThreeIds<1>>).helper(3, make<ThreeIds<100>>).helper(4, make<Call>).helper(5, make<Loop>);
    caller.helper(21, make<Read<1>>).helper(22, make<TwoWays>).helper(23, make<Append>).helper(24, make<Write<0>>);
    // The process starts graph1 only; other graphs run just when activity 4 calls them.
    caller.helper(6, make<Result>).process([]() -> IOxtProcess * { return new CVundProcess({"graph1"}); });
    // Needed when the called graph is in this query. With a library the helpers 31 to 34 come from
    // there, and these stay without an activity.
    addAppendHelpers(caller);

    std::string outcome;
    std::string error = errorOf([&] {
        Owned<IQueryDll> dll(caller.load());
        Owned<IWorkUnit> run(createLocalWorkUnit(dll->queryWorkUnit()->getTree()));
        Owned<IQueryFactory> query(createServerQueryFactoryFromWu(run.get(), dll.get()));
        query->checkSuspended();
        StringContextLogger logctx("caller");
        Owned<IQuirnServerContext> context(query->createContext(run.get(), logctx));
        context->process();
        context->done(false);
        // The context is let go before the result is read, so the rows have to be in the workunit
        // by then.
        context.clear();
        Owned<IWorkUnitResult> result(run->getResult("Ids", 0));
        // Set as the last step, so it stays empty if anything before it throws, and the error is
        // returned instead.
        outcome = std::to_string(result->getTotalRows()) + " rows";
    });
    return error.empty() ? outcome : error;
}

} // namespace

// The same two inputs go through the same append graph by three ways: as a graph of the query, as
// a library, and as a graph within a library. Each has to give 192 rows.
TEST(LibraryCalls, RunGraphsOfTheQueryAndOfOthers)
{
    EXPECT_EQ(runCall("embedded='1' graph='inside'", std::string("<Graph name='inside' library='1'>") + appendGraph),
              "192 rows");

    NumberedFiles package;
    TestLibrary library("libappend.so", std::string("<Graph name='graph1' library='1'>") + appendGraph);
    addAppendHelpers(library);
    Owned<IQueryFactory> loaded(
        createServerQueryFactory("append", library.load(), package.query(), nullptr, false, false));
    // The set is global, and the caller finds the library through it by the name append and the
    // hash 77.
    globalPackageSetManager.take(new OneLibrary(loaded.get()));
    EXPECT_EQ(runCall("libname='append' _interfaceHash='77'", ""), "192 rows");
    EXPECT_EQ(runCall("libname='nobody' _interfaceHash='77'", ""), "1456: No library available for nobody");

    // Here graph1 of the library only hands its two inputs to its own graph inside and writes what
    // comes back as its result 2.
    TestLibrary nested("libnested.so", "<Graph name='graph1' library='1'>" + callsOf + "embedded='1' graph='inside'" +
                                           endOfCalls + "<Graph name='inside' library='1'>" + appendGraph);
    addAppendHelpers(nested);
    // The library now has a call of its own, and the helpers for append cover only 31 to 34.
    nested.helper(4, make<Call>);
    loaded.take(createServerQueryFactory("append", nested.load(), package.query(), nullptr, false, false));
    globalPackageSetManager.take(new OneLibrary(loaded.get()));
    EXPECT_EQ(runCall("libname='append' _interfaceHash='77'", ""), "192 rows") << "by a graph of the library's own";
    // Later tests must not find this library, and the set would otherwise keep it loaded.
    globalPackageSetManager.clear();
}

// Only one thing is wrong in each case. The caller always passes two inputs of ids and reads
// output 0. A writer of 2 is therefore output 2 - 2 = 0, while a writer of 3 would be output 1,
// which leaves output 0 without a writer.
TEST(LibraryCalls, RefuseWhatDoesNotFitTheLibrary)
{
    const struct
    {
        HelperFactory reader, project, writer;
        const char *error;
    } cases[] = {
        {make<OfNames<Read<0>>>, make<Make>, make<Write<2>>,
         "gives \"unsigned4 id\" as input 0 of append, which reads \"string name\""},
        {make<Read<0>>, make<OfNames<Make>>, make<OfNames<Write<2>>>,
         "reads \"unsigned4 id\" as output 0 of append, which gives \"string name\""},
        {make<Read<3>>, make<Make>, make<Write<2>>, "has 2 inputs, but append also reads the input 3"},
        {make<Read<0>>, make<Make>, make<Write<3>>, "reads the output 0 of append, which has none with this number"},
    };
    for (const auto &one : cases) {
        NumberedFiles package;
        // The project between reader and writer makes rows of its own, so input and output may
        // differ in format without the library being refused for itself.
        TestLibrary library("libappend.so", R"(<Graph name="graph1" library="1"><Subgraph id="30">
            <Activity id="31" kind="localstreamread"/><Activity id="33" kind="project" in="31"/>
            <Activity id="34" kind="localresultwrite" in="33"/></Subgraph></Graph>)");
        library.helper(31, one.reader).helper(33, one.project).helper(34, one.writer);
        Owned<IQueryFactory> loaded(
            createServerQueryFactory("append", library.load(), package.query(), nullptr, false, false));
        // Each case serves its own library under the same name, so the set is replaced before the
        // call and emptied after it.
        globalPackageSetManager.take(new OneLibrary(loaded.get()));
        EXPECT_THAT(runCall("libname='append' _interfaceHash='77'", ""), testing::HasSubstr(one.error));
        globalPackageSetManager.clear();
    }
}

// Graph one calls two, and two calls one again, which would never end if it were run. The message
// may name either graph, depending on where the circle is noticed, so both are accepted.
TEST(LibraryCalls, RefuseGraphsThatCallThemselves)
{
    EXPECT_THAT(runCall("embedded='1' graph='one'",
                        "<Graph name='one' library='1'>" + callsOf + "embedded='1' graph='two'" + endOfCalls +
                            "<Graph name='two' library='1'>" + callsOf + "embedded='1' graph='one'" + endOfCalls),
                testing::ContainsRegex("Activity 4 calls graph (one|two), which calls itself"));
}
