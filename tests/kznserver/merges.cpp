/*
 * Runs the activities that read several inputs together (merge, n-way merge, select and join,
 * combine, regroup, nonempty) and compares the rows they give, as text, with what is expected. The
 * helpers supply the comparison, the flags and the transform; their transforms put the ids of the
 * rows used, or their number, into the digits of the new id, so the result shows which rows met.
 * Simple cases go through runOver, which builds one source for each text, while cases that need a
 * certain graph or their own source build a TestGraph.
 */
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "tests/kznserver/ids.h"

// Activities that read several inputs in step.

namespace {

RtlFieldOrder &byId()
{
    // Built at the first call and kept until the program ends, so helpers can give out its address
    // without owning it.
    static RtlFieldOrder order(*idMeta()->queryTypeInfo(), "id");
    return order;
}

/// One activity of that kind over so many sources.
template <class Helper, class... Arguments>
std::string runOver(VundActivityKind kind, const std::vector<const char *> &inputs, Arguments... arguments)
{
    // The texts are also joined and given to idMeta, so a `|` in any one input reaches the
    // metadata of the output. Helpers that want other metadata take that first argument and ignore
    // it.
    std::vector<TestRows> sources;
    std::string all;
    for (const char *rows : inputs) {
        sources.push_back({idLayout, rows});
        all += rows;
    }
    return runActivity(
        kind, [=] { return new Helper(idMeta(all), arguments...); }, sources);
}

// ---- Merge -------------------------------------------------------------------------------------------------------

/// By the tens: 11 and 12 are equal.
struct ByTens : ICompare
{
    int docompare(const void *left, const void *right) const override
    {
        // The quotients become int before the subtraction, so a smaller left row gives a negative
        // number: 10 against 21 is 1 - 2 = -1, and 11 against 12 is 1 - 1 = 0.
        return int(idOf(left) / 10) - int(idOf(right) / 10);
    }
} byTens;

struct Merge : CVundArgOf<IHVundMergeArg>
{
    // Takes the metadata that runOver passes first but declares its output with plain idMeta(),
    // since a merge gives one stream without groups even when an input has them.
    Merge(IOutputMetaData *, bool isDedup) : CVundArgOf(idMeta()), isDedup(isDedup) {}
    ICompare *queryRowCompare() override { return &byTens; }
    bool dedup() override { return isDedup; }
    const bool isDedup;
};

TEST(Merge, KeepsTheOrderOfEqualRows)
{
    auto merge = [](std::vector<const char *> inputs, bool dedup = false) {
        return runOver<Merge>(VAKmerge, inputs, dedup);
    };
    // 10 and 11 compare as equal, as do 21 and 22, so among equals the row of the earlier input
    // comes first.
    EXPECT_EQ(merge({"10; 30", "11; 21", "22"}), "10; 11; 21; 22; 30");
    // With dedup, 10 from the first input removes 11 from the second, and 21 from the second
    // removes 22 from the third.
    EXPECT_EQ(merge({"10; 30", "11; 21", "22"}, true), "10; 21; 30");
    EXPECT_EQ(merge({"10; 11", "12"}, true), "10; 11") << "equal rows of one input stay";
    // The first input wins with its single 12, and both equal rows of the second input go, not
    // just one of them.
    EXPECT_EQ(merge({"12", "10; 11"}, true), "12");
    // Six inputs let a winner face equals in several others: 10 removes 11 to 16, 20 removes 21,
    // and 31 removes 32.
    EXPECT_EQ(merge({"10; 20", "11", "12", "13; 21", "14; 31", "15; 16; 32"}, true), "10; 20; 31");
    EXPECT_EQ(merge({"10 | 20", "30"}), "10; 20; 30");
    EXPECT_EQ(merge({"", ""}), "");
    EXPECT_EQ(merge({"10; 20; 21"}), "10; 20; 21");
}

// ---- N-way -------------------------------------------------------------------------------------------------------

struct NWayMerge : CVundArgOf<IHVundNWayMergeArg>
{
    NWayMerge() : CVundArgOf(idMeta()) {}
    ICompare *queryRowCompare() override { return &byId(); }
    ISteppingMeta *queryStepping() override
    {
        static RtlSteppingMeta stepping(*idMeta()->queryTypeInfo(), "id");
        return &stepping;
    }
};

struct Select : CVundArgOf<IHVundNWaySelectArg>
{
    // The metadata is made from a `|` because the selected input may have groups, as \"3 | 6\"
    // has, and these must come through.
    explicit Select(unsigned number) : CVundArgOf(idMeta("|")), number(number) {}
    unsigned getInputNumber() override { return number; }
    const unsigned number;
};

/// Inputs 2 and 3 of activity 4 come first, then activity 5.
std::string runNWay(const char *kind, HelperMaker helper)
{
    struct Range : CVundArgOf<IHVundNWayInputArg>
    {
        Range() : CVundArgOf(idMeta()) {}
        void getSelection(VundNumberList &list) override
        {
            const unsigned numbers[] = {2, 3};
            list.isAll = false;
            // The length is in bytes, not in numbers. The array ends with this call, so a copy on
            // the heap is handed out instead of its address.
            list.length = sizeof numbers;
            list.numbers = memcpy(malloc(sizeof numbers), numbers, sizeof numbers);
        }
    };
    TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                     "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='nwayinput' in='1,2,3'/>"
                     "<Activity id='5' kind='inlinetable'/><Activity id='6' in='4,5' kind='" +
                     std::string(kind) + "'/><Activity id='7' kind='workunitwrite' in='6'/>")
                        .c_str());
    // Activity 1 is connected but not selected, so its row 1 must be missing from each result.
    // Activity 6 thus sees three inputs: 2, 3 and 5.
    graph.rows(1, idLayout, "1").rows(2, idLayout, "2; 5").rows(3, idLayout, "3 | 6").rows(5, idLayout, "4; 7");
    graph.helper(4, [] { return new Range; });
    graph.helper(6, std::move(helper));
    return graph.run();
}

TEST(NWay, MergesOrSelectsWhatItsInputsStandFor)
{
    EXPECT_EQ(runNWay("nwaymerge", [] { return new NWayMerge; }), "2; 3; 4; 5; 6; 7");
    // Input numbers count from one. Number 3 is activity 5, which follows the two inputs that
    // activity 4 stands for; 0 and 4 name no input and give no rows.
    const char *selected[] = {"", "2; 5", "3 | 6", "4; 7", ""};
    for (unsigned number = 0; number < 5; ++number)
        EXPECT_EQ(runNWay("nwayselect", [=] { return new Select(number); }), selected[number]) << number;
}

struct Join : CVundArgOf<IHVundNWayMergeJoinArg>
{
    Join(IOutputMetaData *, unsigned flags) : CVundArgOf(idMeta()), flags(flags) {}
    unsigned getJoinFlags() override { return flags; }
    ICompare *queryRowCompare() override { return &byId(); }
    ISteppingMeta *queryStepping() override { return &stepping; }
    unsigned getMinMatches() override { return 2; }
    int64_t getPosition(const void *row) override { return idOf(row); }
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        // The last digit tells how many inputs matched and the digits before it the id, so id 2
        // found in three inputs becomes 2 * 10 + 3 = 23. This holds for counts below ten.
        return writeId(out, idOf(rows[0]) * 10 + count);
    }
    const unsigned flags;
    RtlSteppingMeta stepping{*idMeta()->queryTypeInfo(), "id"};
};

TEST(NWayMergeJoin, ChoosesItsKindByTheFlags)
{
    auto join = [](unsigned flags) {
        // Id 1 is in the first input only, 2 in all three, 4 in the first two and 5 in the first
        // and third. Ids 3 and 6 are each in one later input, so they never appear.
        return runOver<Join>(VAKnwayjoin, {"1; 2 | 4; 5", "2; 3; 4", "2; 5; 6"}, flags | MJFtransform);
    };
    EXPECT_EQ(join(MJFinner), "23");
    EXPECT_EQ(join(MJFleftonly), "11");
    // Each row of the first input gives a result, with or without partners, hence the 11 for id 1.
    EXPECT_EQ(join(MJFleftouter), "11; 23; 42; 52");
    // At least getMinMatches() inputs, here two, must hold the id, so 4 and 5 join with a count of
    // 2 while 1, 3 and 6 drop out.
    EXPECT_EQ(join(MJFmofn), "23; 42; 52");
    EXPECT_EQ(join(MJFhasrange | MJFmofn), "23");
    // Flags that name no known kind must fail. Just the first 34 characters are compared, the
    // length of the expected text.
    EXPECT_EQ(join(5).substr(0, 34), "ERROR 1413: Internal Error at nway");
}

/// A million rows, each number a multiple of `step`, that can be sought.
class Multiples : public CQuirnServerActivity
{
public:
    Multiples(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
              unsigned step, unsigned &reads)
        : CQuirnServerActivity(ctx, factory, probeManager), step(step), reads(reads)
    {
        stepping.init(&fields, false);
    }
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    IInputSteppingMeta *querySteppingMeta() override { return &stepping; }
    const void *nextRow() override
    {
        ++reads;
        // `next` stays here once reached, so further calls keep giving null. The last row is
        // 999999 * step.
        if (next == 1000000)
            return nullptr;
        RtlDynamicRowBuilder builder(allocator.get());
        return builder.finish(writeId(builder, next++ * step));
    }
    const void *nextRowGE(const void *seek, unsigned, bool &, const SmartStepExtra &) override
    {
        // Rounds up to the first multiple not below the sought id: with step 100000, 100001 gives
        // (100001 + 99999) / 100000 = 2, thus row 200000. The max keeps the source from going back
        // over rows already given, and the min stops it at the end mark that nextRow tests for.
        next = std::min(std::max(next, (idOf(seek) + step - 1) / step), 1000000u);
        return nextRow();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        allocator.take(createRowAllocator(idMeta()));
        next = 1;
    }

private:
    const unsigned step;
    unsigned &reads;
    unsigned next = 1;
    RtlSteppingMeta fields{*idMeta()->queryTypeInfo(), "id"};
    CSteppingMeta stepping;
    Owned<IEngineRowAllocator> allocator;
};

TEST(NWayMergeJoin, SeeksInsteadOfReading)
{
    // Both sources add to this one counter, so it holds the reads and seeks of the whole query.
    unsigned reads = 0;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='3' kind='nwaymerge' in='2'/><Activity id='4' kind='nwaymergejoin' in='1,3'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.activity(1, [&](auto... with) { return new Multiples(with..., 1, reads); });
    graph.activity(2, [&](auto... with) { return new Multiples(with..., 100000, reads); });
    graph.helper(3, [] { return new NWayMerge; });
    graph.helper(4, [] { return new Join(idMeta(), MJFinner); });
    EXPECT_EQ(graph.run(), "100000; 200000; 300000; 400000; 500000; 600000; 700000; 800000; 900000");
    // Meeting 900000 by plain reading would take at least that many reads of the first source.
    // Fewer than 200 in total means that the join seeks, and that the seeks also get through the
    // merge to the second source.
    EXPECT_LT(reads, 200u);
}

/// One row of each hundred thousand.
struct FirstOfMany : CVundArgOf<IHVundDedupArg>
{
    FirstOfMany() : CVundArgOf(idMeta()) {}
    bool matches(const void *left, const void *right) override { return idOf(left) / 100000 == idOf(right) / 100000; }
    unsigned getFlags() override { return HDFkeepleft; }
};

TEST(NWayMergeJoin, FindsNoRowsThatADedupHasDropped)
{
    unsigned reads = 0;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='3' kind='dedup' in='2'/><Activity id='4' kind='nwaymergejoin' in='1,3'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    // The second source gives the multiples of 7, and 100002 = 14286 * 7 is the first from 100000
    // on, so the dedup drops 100009. If a seek for 100009 were passed straight below the dedup,
    // that row would look like the first of its hundred thousand and wrongly match.
    graph.rows(1, idLayout, "7; 100002; 100009; 300006"); // the third is not the first of its hundred thousand
    graph.activity(2, [&](auto... with) { return new Multiples(with..., 7, reads); });
    graph.helper(3, [] { return new FirstOfMany; }).helper(4, [] { return new Join(idMeta(), MJFinner); });
    EXPECT_EQ(graph.run(), "7; 100002; 300006");
}

// ---- Combine and regroup -----------------------------------------------------------------------------------------

/// The digits of all rows side by side; a result that ends in 9 is dropped.
struct Combine : CVundArgOf<IHVundCombineArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        unsigned all = 0;
        for (unsigned i = 0; i < count; ++i)
            all = all * 10 + idOf(rows[i]);
        // A size of 0 means that no row was made, and the activity goes on with the next rows.
        return all % 10 == 9 ? 0 : writeId(out, all);
    }
};

TEST(Combine, TakesOneRowOfEachInput)
{
    auto combine = [](std::vector<const char *> inputs) { return runOver<Combine>(VAKcombine, inputs); };
    EXPECT_EQ(combine({"1; 2 | 3", "4; 5 | 6"}), "14; 25 | 36");
    // The ids made are 19, 29, 39 and 46. The first two groups lose all their rows and leave no
    // empty group before 46.
    EXPECT_EQ(combine({"1; 2 | 3 | 4", "9; 9 | 9 | 6"}), "46");
    // The second input ends its group after one row while the first still has one, which is an
    // error and not a shorter result.
    EXPECT_EQ(combine({"1; 2", "4"}), "ERROR 1431: Mismatched group input for Combine Activity(100)");
    EXPECT_EQ(combine({"", ""}), "");
}

struct CombineGroup : CVundArgOf<IHVundCombineGroupArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *left, unsigned count, const void **rows) override
    {
        unsigned all = idOf(left);
        for (unsigned i = 0; i < count; ++i)
            all = all * 10 + idOf(rows[i]);
        return writeId(out, all);
    }
};

TEST(CombineGroup, TakesARowAndAGroup)
{
    auto combine = [](const char *left, const char *right) {
        return runOver<CombineGroup>(VAKcombinegroup, {left, right});
    };
    // The left row gives the first digit and its group the rest: 1 with 3 and 4 makes 134, and 2
    // with 5 makes 25. Each left row uses up one group of the right input.
    EXPECT_EQ(combine("1; 2", "3; 4 | 5"), "134; 25");
    EXPECT_EQ(combine("1 | 2", "3; 4 | 5"), "134 | 25");
    EXPECT_EQ(combine("1", "3 | 5"), "ERROR 1432: Missing LEFT record for Combine Group (100)");
    EXPECT_EQ(combine("1; 2", "3"), "ERROR 1432: Missing RIGHT group for Combine Group (100)");
}

struct Any : CVundArgOf<IHVundArg>
{
    using CVundArgOf::CVundArgOf;
};

TEST(Regroup, JoinsTheGroupsOfSeveralInputs)
{
    auto regroup = [](std::vector<const char *> inputs) { return runOver<Any>(VAKregroup, inputs); };
    // The first groups of all inputs are joined in input order, then the second groups: 1, then 2
    // and 2, then 3 make one group.
    EXPECT_EQ(regroup({"1 | 4", "2; 2 | 5", "3 | 6"}), "1; 2; 2; 3 | 4; 5; 6");
    EXPECT_EQ(regroup({"1", "", "3"}), "ERROR 1431: Mismatched groups supplied to Regroup (100)");
    EXPECT_EQ(regroup({"", "2", "3"}), "2; 3");
}

TEST(Combine, BeginsAnewAfterARunThatWasStoppedEarly)
{
    struct FirstTwo : CVundArgOf<IHVundFirstNArg>
    {
        FirstTwo() : CVundArgOf(idMeta()) {}
        uint64_t getLimit() override { return 2; }
    };
    for (const char *kind : {"combine", "regroup"}) {
        // The firstn stops its input with row 3 unread. A run executes the query twice, so the
        // second pass would show anything kept from the first.
        TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='3' in='1' kind='" + std::string(kind) +
                         "'/><Activity id='4' kind='firstn' in='3'/><Activity id='5' kind='workunitwrite' in='4'/>")
                            .c_str());
        graph.rows(1, idLayout, "1; 2; 3");
        graph.helper(3, [=]() -> IHVundArg * {
            // The cast gives both branches one type, since Combine and Any are unrelated classes
            // below the base. With one input Combine leaves an id as it is: 0 * 10 + 1 = 1.
            return *kind == 'c' ? static_cast<IHVundArg *>(new Combine(idMeta())) : new Any(idMeta());
        });
        graph.helper(4, [] { return new FirstTwo; });
        EXPECT_EQ(graph.run(), "1; 2") << kind;
    }
}

// ---- The first that has rows -------------------------------------------------------------------------------------

TEST(NonEmpty, ReadsNoFurtherThanTheFirstInputWithRows)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='nonempty' in='1,2,3'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    // Activity 3 has a failure set, so reading it would turn the result into an error.
    graph.rows(1, idLayout, "").rows(2, idLayout, "1; 2").rows(3, idLayout, "3").failure(3, 9, "must not be read");
    graph.helper(4, [] { return new Any(idMeta()); });
    EXPECT_EQ(graph.run(), "1; 2");
    // Not reading is not enough: the third input must not even be started, so its edge has no
    // count of starts.
    EXPECT_EQ(graph.statistics().find("e3_0:NumStarts"), std::string::npos);
    EXPECT_EQ(runOver<Any>(VAKnonempty, {"", ""}), "");
}

} // namespace
