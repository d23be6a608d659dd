/*
 * Runs activities whose helper makes rows, drops them or chooses among them, and compares the
 * results as text. The helpers write the counter, the state and the input row into separate digits
 * of one number, so that an expected value shows what the engine passed in. A transform that
 * returns 0 drops its row, and a group left without rows vanishes from the output. Single
 * activities go through runOnIds or runActivity. Child queries, statistics and early ends need a
 * graph of their own.
 */
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/record.h"
#include "tests/kznserver/ids.h"

#include <thread>

// Transforms with a memory, those that make several rows of one, and choices by sets.

namespace {

// Marks in the input: the helpers drop or skip a 7, and fail at a 6666.
constexpr unsigned dropped = 7, failing = 6666;

// ---- From row to row ---------------------------------------------------------------------------------------------

/// Sums up; the counter goes into the thousands.
struct RunningSum : CVundArgOf<IHVundIterateArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *previous, const void *row, unsigned counter) override
    {
        if (idOf(row) == failing)
            throwError(77, "cannot");
        // The sum is what the previous row holds below the thousands, so it must stay under 1000.
        // For "1; 2; 3" the third row is 3 * 1000 + 3 + 3 = 3006.
        writeId(out, counter * 1000 + idOf(previous) % 1000 + idOf(row));
        // The row is already written, but size 0 withdraws it.
        return idOf(row) == dropped ? 0 : sizeof(unsigned);
    }
};

TEST(Iterate, BeginsAnewInEachGroup)
{
    auto iterate = [](const char *rows) { return runOnIds<RunningSum>(VAKiterate, rows); };
    EXPECT_EQ(iterate("1; 2; 3"), "1001; 2003; 3006");
    // The 7 takes counter 2 but leaves no row, so the 2 gets counter 3 and still sees the sum 1:
    // 3003. Counter and sum begin anew with the next group.
    EXPECT_EQ(iterate("1; 7; 2 | 7; 7 | 5"), "1001; 3003 | 1005");
    EXPECT_EQ(iterate("7 | 7"), "");
    EXPECT_EQ(iterate(""), "");
    EXPECT_EQ(iterate("1; 6666"), "ERROR 77: cannot (in iterate 100)");
}

/// The state is the sum so far, and begins with 100.
struct SumBehind : CVundArgOf<IHVundProcessArg>
{
    using CVundArgOf::CVundArgOf;
    IOutputMetaData *queryRightMeta() override { return idMeta(); }
    size32_t createInitialRight(ARowBuilder &out) override { return writeId(out, 100); }
    size32_t transform(ARowBuilder &out, ARowBuilder &nextRight, const void *row, const void *right,
                       unsigned counter) override
    {
        // Shows the state before the row is added: 1100 for the first row, then 2000 + 101 for the
        // second.
        writeId(out, counter * 1000 + idOf(right));
        writeId(nextRight, idOf(right) + idOf(row));
        return idOf(row) == dropped ? 0 : sizeof(unsigned);
    }
};

TEST(Process, CarriesItsStateWithinAGroup)
{
    auto process = [](const char *rows) { return runOnIds<SumBehind>(VAKprocess, rows); };
    EXPECT_EQ(process("1; 2; 3"), "1100; 2101; 3103");
    // The state written for a dropped row is dropped with it: after the 7 it is still 101, not
    // 108, though the counter has gone on to 3.
    EXPECT_EQ(process("1; 7; 2 | 7 | 5; 6"), "1100; 3101 | 1100; 2105");
    EXPECT_EQ(process(""), "");
}

// ---- Several rows of one -----------------------------------------------------------------------------------------

/// As many rows as the number says, without the second one.
struct Repeat : CVundArgOf<IHVundNormalizeArg>
{
    using CVundArgOf::CVundArgOf;
    unsigned getRowCount(const void *row) override { return idOf(row); }
    size32_t transform(ARowBuilder &out, const void *row, unsigned counter) override
    {
        // The counter begins with 1. A 3 gives 31 and 33, without 32.
        return counter == 2 ? 0 : writeId(out, idOf(row) * 10 + counter);
    }
};

TEST(Normalize, MakesAsManyRowsAsTheHelperSays)
{
    auto repeat = [](const char *rows) { return runOnIds<Repeat>(VAKnormalize, rows); };
    EXPECT_EQ(repeat("2; 0; 3"), "21; 31; 33");
    // Rows that ask for nothing may stand first, in the middle or alone in a group. The activity
    // has to go on to the next row and must not take them for an end.
    EXPECT_EQ(repeat("0 | 1; 2 | 0; 0 | 1"), "11; 21 | 11"); // also in the second run
    EXPECT_EQ(repeat("0 | 0"), "");
}

constexpr const char *familyLayout = "unsigned4 id; dataset{unsigned4 id} children";

/// Walks the children of a row of that layout.
struct Children : INormalizeChildIterator
{
    const byte *first(const void *parent) override
    {
        static const Owned<IOutputMetaData> meta(createTestMeta(familyLayout, ""));
        // Fields are numbered from 0, so the children come after the id.
        constexpr unsigned childrenField = 1;
        // Fills in the number of children and returns the array of their rows. Nothing is linked
        // here, so the parent row must stay alive during the walk.
        rows = RtlDynRow(*meta->queryTypeInfo(), parent).queryRows(childrenField, left);
        return current();
    }
    // Call it only while current() gives a child. The count is unsigned and would wrap around
    // below 0.
    const byte *next() override
    {
        ++rows;
        --left;
        return current();
    }
    const byte *current() const { return left ? *rows : nullptr; }

    const byte **rows = nullptr;
    size32_t left = 0;
};

struct OfEachChild : CVundArgOf<IHVundNormalizeChildArg>
{
    using CVundArgOf::CVundArgOf;
    // The iterator is part of the helper and lives as long as it does. A call of first() sets it
    // to the next parent.
    INormalizeChildIterator *queryIterator() override { return &children; }
    size32_t transform(ARowBuilder &out, const void *row, const void *child, unsigned counter) override
    {
        // Parent, counter and child get a digit each: 1,{4; 7; 5} gives 114 and 135. The dropped 7
        // has used up counter 2.
        return idOf(child) == dropped ? 0 : writeId(out, idOf(row) * 100 + counter * 10 + idOf(child));
    }
    Children children;
};

struct TheChildren : CVundArgOf<IHVundNormalizeLinkedChildArg>
{
    using CVundArgOf::CVundArgOf;
    // There is no transform here: the child rows themselves are the output, and so the 7 stays in.
    const byte *first(const void *row) override { return children.first(row); }
    const byte *next() override { return children.next(); }
    Children children;
};

struct ThroughChildren : CVundArgOf<IHVundChildThroughNormalizeArg>
{
    using CVundArgOf::CVundArgOf;
    bool first(const void *row) override { return children.first(row); }
    bool next() override { return children.next(); }
    size32_t transform(ARowBuilder &out) override
    {
        // No row is passed in, so the transform relies on the position left by first() or next().
        unsigned id = idOf(children.current());
        return id == dropped ? 0 : writeId(out, id * 2);
    }
    Children children;
};

TEST(Normalize, WalksTheChildrenOfEachRow)
{
    struct Case
    {
        const char *rows, *ofEach, *themselves, *through;
    };
    // In the second case the parents 1 and 4 are alone in their groups and have no children. Their
    // groups vanish, and no empty one remains between 214 and 515.
    for (const Case &c :
         {Case{"1,{4; 7; 5}; 2,{}; 3,{6}", "114; 135; 316", "4; 7; 5; 6", "8; 10; 12"},
          Case{"1,{} | 2,{4}; 3,{} | 4,{} | 5,{5}", "214 | 515", "4 | 5", "8 | 10"},
          Case{"1,{7}; 2,{7}", "", "7; 7", ""}, Case{"1,{} | 2,{}", "", "", ""}, Case{"", "", "", ""}}) {
        auto run = [&](VundActivityKind kind, auto make) { return runActivity(kind, make, {{familyLayout, c.rows}}); };
        IOutputMetaData *meta = idMeta(c.rows);
        EXPECT_EQ(run(VAKnormalizechild, [=] { return new OfEachChild(meta); }), c.ofEach);
        EXPECT_EQ(run(VAKnormalizelinkedchild, [=] { return new TheChildren(meta); }), c.themselves);
        EXPECT_EQ(run(VAKchildthroughnormalize, [=] { return new ThroughChildren(meta); }), c.through);
    }
}

/// The numbers below 5; drops the odd ones.
template <class I> struct Walk : CVundArgOf<I>
{
    Walk() : CVundArgOf<I>(idMeta()) {}
    bool first() override
    {
        at = 0;
        return true;
    }
    bool next() override { return ++at < 5; }
    // At the odd positions 1 and 3 nothing comes out. At 0 a row with the id 0 does, as the size
    // decides and not the value.
    size32_t transform(ARowBuilder &out) override { return at % 2 ? 0 : writeId(out, at); }
    // Far beyond the end, so a walk that begins without first() would find nothing.
    unsigned at = 99;
};

TEST(ChildSources, WalkAnewAtEachStart)
{
    std::string statistics;
    auto run = [&](const char *kind, HelperMaker make) {
        TestGraph graph(
            ("<Activity id='1' kind='" + std::string(kind) + "'/><Activity id='2' kind='workunitwrite' in='1'/>")
                .c_str());
        graph.helper(1, std::move(make));
        std::string rows = graph.run();
        statistics = graph.statistics();
        return rows;
    };
    EXPECT_EQ(run("childnormalize", [] { return new Walk<IHVundChildNormalizeArg>; }), "0; 2; 4");
    // Two runs of three rows each make 6; the dropped positions do not count.
    EXPECT_NE(statistics.find("e1_0:NumRowsProcessed=6\n"), std::string::npos) << statistics;
    EXPECT_EQ(run("childiterator", [] { return new Walk<IHVundChildIteratorArg>; }), "0; 2; 4");
    EXPECT_NE(statistics.find("e1_0:NumRowsProcessed=10\n"), std::string::npos) << statistics; // every position
}

// ---- In two steps ------------------------------------------------------------------------------------------------

bool isFirstStepSlow; // then a thread does it

/// The first step drops what ends with 1, the second what ends with 2. The counter goes into the thousands.
struct Prefetch : CVundArgOf<IHVundPrefetchProjectArg>
{
    Prefetch(IOutputMetaData *meta, unsigned flags, unsigned lookahead)
        : CVundArgOf(meta), flags(flags), lookahead(lookahead)
    {
    }
    unsigned getFlags() override { return flags; }
    unsigned getLookahead() override { return lookahead; }
    // The return value decides whether the row goes on to the second step. The extract is for a
    // child query, which reads the id from its start.
    bool preTransform(rtlRowBuilder &extract, const void *row, uint64_t) override
    {
        // The flag is a plain bool, set before a run begins and only read while it lasts.
        if (isFirstStepSlow)
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        if (idOf(row) == failing)
            throwError(77, "cannot");
        extract.appendValue(idOf(row));
        return idOf(row) % 10 != 1;
    }
    size32_t transform(ARowBuilder &out, const void *row, IOxtGraphResults *, uint64_t counter) override
    {
        // Counts the rows of the group before the first step drops any: in "3; 1; 2; 4" the 4 is
        // the fourth row and gives 4004.
        return idOf(row) % 10 == 2 ? 0 : writeId(out, unsigned(counter) * 1000 + idOf(row));
    }
    const unsigned flags, lookahead;
};

TEST(PrefetchProject, GivesTheSameHoweverFarItLooksAhead)
{
    // The three ways are a fast first step, a slow one and the sequential flag. With four
    // distances to look ahead that makes twelve setups, which must agree on order, counters and
    // groups.
    for (unsigned way = 0; way < 3; ++way)
        for (unsigned lookahead : {0, 1, 2, 50}) {
            const unsigned flags = way == 2 ? PPFsequential : 0u;
            isFirstStepSlow = way == 1;
            auto project = [&](const char *rows, unsigned more = 0) {
                return runOnIds<Prefetch>(VAKprefetchproject, rows, flags | more, lookahead);
            };
            EXPECT_EQ(project("3; 1; 2; 4"), "1003; 4004") << flags << " " << lookahead;
            EXPECT_EQ(project("1; 3 | 1; 2 | 2 | 4; 5 | 6"), "2003 | 1004; 2005 | 1006") << flags << " " << lookahead;
            EXPECT_EQ(project(""), "");
            EXPECT_EQ(project("1 | 1"), "");
            // With this flag the second step is left out: the 2 stays and no counter is added,
            // while the first step still drops the 1.
            EXPECT_EQ(project("3; 1; 2 | 4", PPFnulltransform), "3; 2 | 4");
            EXPECT_EQ(project("6666; 3"), "ERROR 77: cannot") << flags << " " << lookahead;
            // The failure may happen while the rows before it are still on their way. The whole
            // result is the error all the same.
            EXPECT_EQ(project("3; 4; 6666"), "ERROR 77: cannot") << flags << " " << lookahead;
        }
}

TEST(PrefetchProject, EndsWhenItsConsumerHasEnough)
{
    struct Four : CVundArgOf<IHVundFirstNArg>
    {
        Four() : CVundArgOf(idMeta()) {}
        uint64_t getLimit() override { return 4; }
    };
    // With a slow first step there is work ahead when the consumer stops after four rows, and the
    // activity must end without finishing the input.
    isFirstStepSlow = true;
    for (unsigned flags : {0u, unsigned(PPFsequential)}) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='prefetchproject' in='1'/>"
                        "<Activity id='3' kind='firstn' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>");
        std::string many = listIds(3, 400);
        graph.rows(1, idLayout, many.c_str());
        graph.helper(2, [=] { return new Prefetch(idMeta(), flags, 2); });
        graph.helper(3, [] { return new Four; });
        EXPECT_EQ(graph.run(), "1003; 2004; 3005; 4006");
    }
}

/// Adds what the child query makes of the extract.
struct AskChild : Prefetch
{
    using Prefetch::Prefetch;
    IVundChildGraph *queryChildQuery() override
    {
        // Looks up the child query by the id 20 that the graph gives it. The helper owns it and
        // hands out a plain pointer.
        child.take(ctx->resolveChildQuery(20, this));
        return child.get();
    }
    size32_t transform(ARowBuilder &out, const void *row, IOxtGraphResults *results, uint64_t) override
    {
        // The row comes with a link of its own, which OwnedRow releases at the end.
        quirnmem::OwnedRow answer(results->getLinkedRowResult(0));
        return writeId(out, idOf(row) + idOf(answer.get()));
    }
    Owned<IVundChildGraph> child;
};

struct Tenfold : CVundArgOf<IHVundInlineTableArg>
{
    Tenfold() : CVundArgOf(idMeta()) {}
    uint64_t getRowCount() override { return 1; }
    // Reads the id that preTransform() appended to the extract and makes ten times as much of it.
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return writeId(out, extractValue<unsigned>(0) * 10); }
};

struct FirstResult : CVundSinkArgOf<IHVundLocalResultWriteArg>
{
    // The number under which AskChild fetches the answer.
    unsigned querySequence() override { return 0; }
};

TEST(PrefetchProject, EvaluatesItsChildQueryForEachRow)
{
    TestGraph graph(R"(
        <Activity id="1" kind="inlinetable"/>
        <Activity id="2" kind="prefetchproject" in="1"/>
        <ChildQuery id="20" of="2">
            <Activity id="21" kind="inlinetable"/>
            <Activity id="22" kind="localresultwrite" in="21" _graphId="20"/>
        </ChildQuery>
        <Activity id="3" kind="workunitwrite" in="2"/>)");
    graph.rows(1, idLayout, "2; 3; 1; 4");
    isFirstStepSlow = true;
    graph.helper(2, [] { return new AskChild(idMeta(), 0, 3); });
    graph.helper(21, [] { return new Tenfold; });
    graph.helper(22, [] { return new FirstResult; });
    // Both digits agree only if a row gets its own answer: 2 + 20 = 22, while 2 with the answer
    // for 3 would be 32. The 1 falls out in the first step.
    EXPECT_EQ(graph.run(), "22; 33; 44");
}

// ---- Sets --------------------------------------------------------------------------------------------------------

/// Two rows of each set; a number's set is its tens.
struct TwoOfEach : CVundArgOf<IHVundChooseSetsArg>
{
    using CVundArgOf::CVundArgOf;
    unsigned getNumSets() override { return 2; }
    // The engine owns the counts and must hand them over before the first row is judged.
    void takeCounts(unsigned *taken) override { counts = taken; }
    unsigned getRowAction(const void *row) override
    {
        // 5 belongs to set 0, which is none, and 11 to set 1 with the index 0. With two counts the
        // ids must stay below 30.
        unsigned set = idOf(row) / 10;
        if (!set || counts[set - 1] == 2)
            return 0;
        ++counts[set - 1];
        // 0 leaves the row out, 1 takes it, and 2 takes it as the last one. With 11, 12 and 21
        // taken, the 22 fills both sets and returns 2.
        return counts[0] == 2 && counts[1] == 2 ? 2 : 1;
    }
    unsigned *counts = nullptr;
};

TEST(ChooseSets, EndsWhenEverySetIsFull)
{
    auto choose = [](const char *rows) { return runOnIds<TwoOfEach>(VAKchoosesets, rows); };
    EXPECT_EQ(choose("11; 5; 12; 13; 21; 14; 22; 23"), "11; 12; 21; 22");
    // The counts go on across groups, and the result has no groups.
    EXPECT_EQ(choose("11 | 12; 13 | 21"), "11; 12; 21");

    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='choosesets' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    // The input fails if it is read beyond its four rows. The 22 has filled the sets by then, so
    // nobody asks for more.
    graph.rows(1, idLayout, "11; 12; 21; 22").failure(1, 9, "read too far");
    graph.helper(2, [] { return new TwoOfEach(idMeta()); });
    EXPECT_EQ(graph.run(), "11; 12; 21; 22");
}

struct Limited : CVundArgOf<IHVundChooseSetsExArg>
{
    Limited(IOutputMetaData *meta, int64_t first, int64_t second) : CVundArgOf(meta), limits{first, second} {}
    unsigned getNumSets() override { return 2; }
    // Writes two limits, so the target needs room for as many as getNumSets() says.
    void fillLimits(int64_t *to) override { std::copy_n(limits, 2, to); }
    // 101 is in set 1 and 202 in set 2. A 5 gives 0 and is left out, and a 300 gives 3, which is
    // beyond the sets and makes the activity fail.
    unsigned getCategory(const void *row) override { return idOf(row) / 100; }
    const int64_t limits[2];
};

TEST(ChooseSets, TakesTheLastOrEvenlySpreadRowsOfEachGroup)
{
    struct Case
    {
        const char *rows;
        int64_t first, second;
        const char *last, *enth;
    };
    constexpr int64_t all = INT64_MAX;
    // Three of ten evenly spread are the positions 10/3, 20/3 and 30/3, rounded up to 4, 7 and 10.
    // Sets are counted apart and anew in each group, but the rows come out in their input order.
    // The limit INT64_MAX must not overflow in such a calculation.
    for (const Case &c :
         {Case{"101; 102; 103; 104; 105; 106; 107; 108; 109; 110", 3, 1, "108; 109; 110", "104; 107; 110"},
          Case{"101; 201; 5; 102; 202; 103", 2, 1, "102; 202; 103", "102; 202; 103"},
          Case{"101; 102; 103", all, 0, "101; 102; 103", "101; 102; 103"}, Case{"101; 102", 0, 1, "", ""},
          Case{"101; 102; 103 | 5; 6 | 102; 103 | 201; 202; 104", 1, 1, "103 | 103 | 202; 104", "103 | 103 | 202; 104"},
          Case{"101; 300", 1, 1, "ERROR", "ERROR"}}) {
        auto choose = [&](VundActivityKind kind) {
            std::string rows = runOnIds<Limited>(kind, c.rows, c.first, c.second);
            // Cuts an error down to one word, since the case asks whether it fails and not with
            // what text.
            return rows.substr(0, 5) == "ERROR" ? "ERROR" : rows;
        };
        EXPECT_EQ(choose(VAKchoosesetslast), c.last) << c.rows;
        EXPECT_EQ(choose(VAKchoosesetsenth), c.enth) << c.rows;
    }
}

} // namespace
