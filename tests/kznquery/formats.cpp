// Rows that would be read as something else than they are: the query is refused when it is loaded.
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "tests/kit/helpers.h"
#include "tests/kit/library.h"

namespace {

// Both formats are made at the first call and kept until the program ends, so helpers can share
// them. The caller gets a borrowed pointer and must not release it.
IOutputMetaData *formatOf(bool ofNames)
{
    static const Owned<IOutputMetaData> ids(createRecordMeta("unsigned4 id")), names(createRecordMeta("string name"));
    return ofNames ? names.get() : ids.get();
}

// The format is a template argument because a factory is called with no arguments. Each
// combination is thus a function of its own that can stand in a table of cases.
template <class I, bool ofNames = false> IHVundArg *makeRowsOf() { return new CVundArgOf<I>(formatOf(ofNames)); }

// For kinds that are compared only under certain flags. The flags are part of the type, so that
// make can build the helper without arguments.
template <class I, unsigned flags> struct WithFlags : CVundArgOf<I>
{
    WithFlags() : CVundArgOf<I>(formatOf(true)) {}
    unsigned getFlags() override { return flags; }
};
// The flag says that the transform gives back the left row where there is a match. Left rows then
// pass on as they are, so their format has to be that of the join.
template <class I> struct WithJoinFlags : CVundArgOf<I>
{
    WithJoinFlags() : CVundArgOf<I>(formatOf(true)) {}
    unsigned getJoinFlags() override { return JFtransformmatchesleft; }
};

// Reads the result with this number inside the body of a loop. As the cases below show, 1 is the
// input of the loop and 2 the number of the iteration, while 7 belongs to the body alone.
template <unsigned number, bool ofNames = false> struct BodyRead : CVundArgOf<IHVundLocalResultReadArg>
{
    BodyRead() : CVundArgOf(formatOf(ofNames)) {}
    unsigned querySequence() override { return number; }
};
// The counterpart of BodyRead: what is written as 0 goes back to the loop, and what is written as
// 7 is seen only by a reader of 7.
template <unsigned number, bool ofNames = false> struct BodyWrite : CVundArgOf<IHVundLocalResultWriteArg>
{
    BodyWrite() : CVundArgOf(formatOf(ofNames)) {}
    unsigned querySequence() override { return number; }
};
// The loop itself always has rows of ids, so a case goes wrong only by what the body reads or
// writes.
struct CountingLoop : CVundArgOf<IHVundLoopArg>
{
    CountingLoop() : CVundArgOf(formatOf(false)) {}
    unsigned getFlags() override { return LFcounter; }
};

/// Why the query is not loaded; empty when it is.
std::string refusalOf(const TestLibrary &library)
{
    NumberedFiles package;
    // A refusal does not throw here. The factory is still made and keeps the message, which is why
    // the text can be asked for afterwards.
    Owned<IQueryFactory> query(
        createServerQueryFactory("formats", library.load(), package.query(), nullptr, true, false));
    // The returned string is built before the query and the package are destroyed, so it does not
    // depend on them.
    return query->queryErrorMessage();
}

} // namespace

// Activity 2 gives ids, and activity 3 claims rows of names in each case. These kinds hand on rows
// of their input, so a wrong format would make a number be read as a string.
TEST(Formats, AreComparedWhereRowsPassOn)
{
    const struct
    {
        VundActivityKind kind;
        HelperFactory makeOfNames;
        unsigned firstWrongInput = 0;
    } cases[] = {
        {VAKif, makeRowsOf<IHVundIfArg, true>},
        {VAKcase, makeRowsOf<IHVundCaseArg, true>},
        {VAKcatch, makeRowsOf<IHVundCatchArg, true>},
        {VAKskipcatch, makeRowsOf<IHVundCatchArg, true>},
        {VAKcreaterowlimit, makeRowsOf<IHVundLimitArg, true>},
        {VAKwhen_dataset, makeRowsOf<IHVundArg, true>},
        {VAKtrace, makeRowsOf<IHVundTraceArg, true>},
        {VAKspill, makeRowsOf<IHVundSpillArg, true>},
        {VAKpull, makeRowsOf<IHVundArg, true>},
        {VAKrollup, makeRowsOf<IHVundRollupArg, true>},
        {VAKnwayinput, makeRowsOf<IHVundNWayInputArg, true>},
        {VAKquantile, makeRowsOf<IHVundQuantileArg, true>}, // the rest by their flags
        {VAKprefetchproject, make<WithFlags<IHVundPrefetchProjectArg, PPFnulltransform>>},
        {VAKselfjoin, make<WithJoinFlags<IHVundJoinArg>>},
        {VAKkeyedjoin, make<WithJoinFlags<IHVundKeyedJoinArg>>},
        {VAKnwaymergejoin, makeRowsOf<IHVundNWayMergeJoinArg, true>},
        {VAKspillread, makeRowsOf<IHVundDiskReadArg, true>},
        {VAKdiskwrite, makeRowsOf<IHVundDiskWriteArg, true>},
    };
    for (const auto &one : cases) {
        // The same text goes into the graph and into the expected message, so a case needs nothing
        // but its kind and its helper.
        const std::string kind = getActivityText(one.kind);
        TestLibrary library("libformats.so", "<Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='null'/>"
                                             "<Activity id='3' kind='" +
                                                 kind + "' in='2'/></Subgraph></Graph>");
        // Helpers are bound by activity id, so these numbers have to match the ids in the graph
        // above.
        library.helper(2, makeRowsOf<IHVundArg>).helper(3, one.makeOfNames);
        EXPECT_EQ(refusalOf(library),
                  "Activity 3(" + kind + ") has rows of \"string name\", but gets \"unsigned4 id\" from 2(null)");
    }
}

// A helper without a format does not end the check. The ids of activity 2 are still known behind
// activity 3, and the message names 3 as the giver because it is the direct input of the filter.
TEST(Formats, AreComparedThroughActivitiesThatTellNone)
{
    TestLibrary library("libformats.so", R"(<Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='null'/>
        <Activity id='3' kind='trace' in='2'/><Activity id='4' kind='filter' in='3'/></Subgraph></Graph>)");
    // Built without an argument, this helper tells no format, unlike those from makeRowsOf.
    library.helper(2, makeRowsOf<IHVundArg>).helper(3, []() -> IHVundArg * { return new CVundArgOf<IHVundTraceArg>; });
    library.helper(4, makeRowsOf<IHVundFilterArg, true>);
    EXPECT_EQ(refusalOf(library),
              "Activity 4(filter) has rows of \"string name\", but gets \"unsigned4 id\" from 3(trace)");
}

// These kinds build new rows, so their format cannot be taken from the input as it is for a trace.
// The refusal has to name activity 3, which lacks the format, and not the filter that reads from
// it.
TEST(Formats, AreNeededWhereRowsAreMade)
{
    const struct
    {
        VundActivityKind kind;
        HelperFactory makeWithout;
    } cases[] = {
        {VAKproject, []() -> IHVundArg * { return new CVundArgOf<IHVundProjectArg>; }},
        {VAKaggregate, []() -> IHVundArg * { return new CVundArgOf<IHVundAggregateArg>; }},
        {VAKnormalize, []() -> IHVundArg * { return new CVundArgOf<IHVundNormalizeArg>; }},
        {VAKselfjoin, []() -> IHVundArg * { return new CVundArgOf<IHVundJoinArg>; }},
    };
    for (const auto &one : cases) {
        const std::string kind = getActivityText(one.kind);
        TestLibrary library("libformats.so",
                            "<Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='null'/>"
                            "<Activity id='3' kind='" +
                                kind + "' in='2'/><Activity id='4' kind='filter' in='3'/></Subgraph></Graph>");
        // Activities 2 and 4 both tell ids, so the missing format of activity 3 is all that can be
        // refused.
        library.helper(2, makeRowsOf<IHVundArg>).helper(3, one.makeWithout).helper(4, makeRowsOf<IHVundFilterArg>);
        EXPECT_EQ(refusalOf(library),
                  "Activity 3(" + kind +
                      ") has no format: its helper has to pass the format of its rows to CVundArgOf");
    }
}

// The rows of a loop cross into its body and back by numbered results, not by the in attributes.
// In the third case the body reads 1 as names, so it is compared with the loop; in the fourth it
// writes names as 0, so the loop is compared with the writer. In the fifth both use 7, so the two
// are compared with each other.
TEST(Formats, OfALoopAreThoseOfItsBody)
{
    const struct
    {
        HelperFactory reader, writer;
        // An empty text stands for a query that loads.
        const char *refusal;
    } cases[] = {
        {make<BodyRead<1>>, make<BodyWrite<0>>, ""},
        {make<BodyRead<2>>, make<BodyWrite<0>>, ""}, // the number of the iteration
        {make<BodyRead<1, true>>, make<BodyWrite<7>>,
         "Activity 21(localresultread) has rows of \"string name\", but gets \"unsigned4 id\" from 3(loopcount)"},
        {make<BodyRead<7>>, make<BodyWrite<0, true>>,
         "Activity 3(loopcount) has rows of \"unsigned4 id\", but gets \"string name\" from 22(localresultwrite)"},
        {make<BodyRead<7>>, make<BodyWrite<7, true>>,
         "Activity 21(localresultread) has rows of \"unsigned4 id\", but gets \"string name\" from "
         "22(localresultwrite)"},
        {make<BodyRead<2, true>>, make<BodyWrite<0>>,
         "Activity 21(localresultread) has rows of \"string name\", but gets \"a single number\" from "
         "3(loopcount)"},
    };
    for (const auto &one : cases) {
        TestLibrary library("libformats.so", R"(<Graph name='graph1'><Subgraph id='1'>
            <Activity id='2' kind='null'/><Activity id='3' kind='loopcount' in='2'/>
            <ChildQuery id='20' of='3'><Activity id='21' kind='localresultread'/><Activity id='23' kind='null'/>
            <Activity id='22' kind='localresultwrite' in='23'/></ChildQuery></Subgraph></Graph>)");
        library.helper(2, makeRowsOf<IHVundArg>)
            .helper(3, make<CountingLoop>)
            .helper(21, one.reader)
            .helper(22, one.writer);
        // Activity 23 tells no format on purpose. If it told ids, a writer of names would also
        // differ from its own input, and the cases could be refused for that instead.
        library.helper(23, []() -> IHVundArg * { return new CVundArgOf<IHVundArg>; });
        EXPECT_EQ(refusalOf(library), one.refusal);
    }
}
