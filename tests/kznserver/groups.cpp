/*
 * Runs small graphs of activities over rows written as text and compares the text that comes out,
 * where ";" parts rows and "|" parts groups. A row is one unsigned id; the helpers at the top say
 * how ids compare, hash, match and turn into output, and the tests hand them to the activity under
 * test through runOnIds, runActivity or a TestGraph. Aggregates work on key and sum pairs instead,
 * written and read back byte by byte. The later tests join activities into chains, some of them
 * random with a fixed seed, and check that groups, totals, failures and early ends come through
 * whatever stands in between.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/runscope.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/totals.h"
#include "tests/kit/agents.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"
#include "tests/kznserver/groupchains.h"

#include <random>
#include <regex>

// Groups, and what is made of them: duplicates dropped, rows rolled up and aggregated. Rows have the same key when
// their tens are the same: 11, 12, 13.

namespace {

// Whole division, so 11, 12 and 13 give 1, and the ids 0 to 9 share the key 0.
unsigned keyOf(const void *row) { return idOf(row) / 10; }

// Comparing and hashing both go through keyOf, so rows that compare as equal also have equal
// hashes, which a hash table needs to find them.
struct ByKey : ICompare, IHash
{
    // Both keys become int before the subtraction: 11 against 21 gives 1 - 2 = -1, where unsigned
    // numbers would wrap to a large positive one.
    int docompare(const void *left, const void *right) const override { return int(keyOf(left)) - int(keyOf(right)); }
    unsigned hash(const void *row) const override { return keyOf(row); }
} byKey;

struct ById : ICompare
{
    // Tells apart rows of one key, so that there is a best among them: the lowest id.
    int docompare(const void *left, const void *right) const override { return int(idOf(left)) - int(idOf(right)); }
} byId;

/// What a request may choose is known when its activity starts.
template <class I> struct ChoosesBest : CVundArgOf<I>
{
    using CVundArgOf<I>::CVundArgOf;
    // Until this has run, best is byKey, which cannot tell 13 from 11. An activity that asked for
    // the comparison too early would not find the lowest id that the tests expect.
    void onStart(const byte *, MemoryBuffer *) override { best = &byId; }
    ICompare *queryBestCompare() override { return best; }
    ICompare *best = &byKey;
};

// ---- Group and degroup -------------------------------------------------------------------------------------------

struct Group : CVundArgOf<IHVundGroupArg>
{
    // The format handed in is ignored, because the output is grouped whatever the input was. This
    // is also why other tests may pass nullptr.
    Group(IOutputMetaData *) : CVundArgOf(idMeta("|")) {}
    bool sameGroup(const void *left, const void *right) override { return keyOf(left) == keyOf(right); }
};

// Needs no more than an output format without groups; the rows themselves pass through unchanged.
struct Degroup : CVundArgOf<IHVundArg>
{
    Degroup(IOutputMetaData *) : CVundArgOf(idMeta()) {}
};

TEST(Group, EndsWhereTheKeyChanges)
{
    auto group = [](const char *rows) { return runOnIds<Group>(VAKgroup, rows); };
    EXPECT_EQ(group("11; 12; 21; 31; 32"), "11; 12 | 21 | 31; 32");
    // The incoming boundary between 11 and 12 does not survive, since both have the key 1. Groups
    // follow from sameGroup alone.
    EXPECT_EQ(group("11 | 12; 21"), "11; 12 | 21");
    EXPECT_EQ(group(""), "");
    EXPECT_EQ(runOnIds<Degroup>(VAKdegroup, "11; 12 | 21 | 31"), "11; 12; 21; 31");
}

TEST(Group, CountsGroupsAndTheLargest)
{
    TestGraph graph(R"(<Activity id="1" kind="inlinetable"/>
                       <Activity id="2" kind="group" in="1"/>
                       <Activity id="3" kind="workunitwrite" in="2"/>)");
    graph.rows(1, idLayout, "11; 12; 13; 21; 31; 32").helper(2, [] { return new Group(nullptr); }).run();
    EXPECT_THAT(graph.statistics(), HasSubstr("a2:NumGroups=6\n")); // the graph runs twice
    // Each run makes the groups 11 to 13, 21, and 31 to 32. Their number adds up over the runs, 3
    // + 3, but the largest size is a maximum and stays 3.
    EXPECT_THAT(graph.statistics(), HasSubstr("a2:NumGroupMax=3\n"));
}

// ---- Dedup -------------------------------------------------------------------------------------------------------

struct Dedup : ChoosesBest<IHVundDedupArg>
{
    Dedup(IOutputMetaData *meta, unsigned flags, unsigned keep, bool hasPrimary)
        : ChoosesBest(meta), flags(flags), keep(keep), hasPrimary(hasPrimary)
    {
    }
    bool matches(const void *left, const void *right) override { return keyOf(left) == keyOf(right); }
    unsigned numToKeep() override { return keep; }
    unsigned getFlags() override { return flags; }
    // Without a primary comparison the activity has only matches to go by. With one it can order
    // rows by key first, which shows in the order of the output when all rows are compared.
    ICompare *queryPrimaryCompare() override { return hasPrimary ? &byKey : nullptr; }
    const unsigned flags, keep;
    const bool hasPrimary;
};

TEST(Dedup, KeepsRowsOfEachSeriesOfEquals)
{
    // The primary comparison stays off here, as equals are looked for among neighbours only.
    auto dedup = [](const char *rows, unsigned flags, unsigned keep = 1) {
        return runOnIds<Dedup>(VAKdedup, rows, flags, keep, false);
    };
    // The keys are 1, 1, 1, 2, 1 and, in the second group, 1, 1. So 14 is kept although 13 came
    // before it, because 21 stands between them, and 15 is kept because a new group starts a new
    // series.
    const char *rows = "13; 11; 12; 21; 14 | 15; 16";
    EXPECT_EQ(dedup(rows, HDFkeepleft), "13; 21; 14 | 15");
    // Two are kept of each series: 13 and 11 stay and 12 goes, while 15 and 16 both stay.
    EXPECT_EQ(dedup(rows, HDFkeepleft, 2), "13; 11; 21; 14 | 15; 16");
    // Without HDFkeepleft the last of each series stays: 12 of 13, 11, 12.
    EXPECT_EQ(dedup(rows, 0), "12; 21; 14 | 16");
    // The best by id stays, wherever it stands in its series: 11 is the second of three.
    EXPECT_EQ(dedup(rows, HDFkeepbest | HDFkeepleft), "11; 21; 14 | 15");
    EXPECT_EQ(dedup(rows, 0, 2), "ERROR 1417: DEDUP with RIGHT and NumToKeep>1 not supported");
    // Adding 0u makes each flag an unsigned number, since the braces of a range for need elements
    // of one type.
    for (unsigned flags : {0u + HDFkeepleft, 0u, 0u + HDFkeepbest, 0u + HDFcompareall})
        EXPECT_EQ(dedup("", flags), "");
}

TEST(Dedup, OfAllRowsMatchesThemWhereverTheyAre)
{
    for (bool hasPrimary : {false, true}) {
        auto dedup = [&](const char *rows, unsigned flags) {
            return runOnIds<Dedup>(VAKdedup, rows, HDFcompareall | flags, 1, hasPrimary);
        };
        // Here 12 and 13 go although 21 and 22 stand between them and 11. The second group is
        // compared by itself, so its 11 stays.
        EXPECT_EQ(dedup("11; 21; 12; 22; 13 | 11; 31; 12", HDFkeepleft), "11; 21 | 11; 31");
        // The last row of each key stays: 13 and 22. With a primary comparison they come in the
        // order of their keys, without one in that of their places in the input, where 22 is
        // before 13.
        EXPECT_EQ(dedup("11; 21; 12; 22; 13 | 11; 31; 12", 0), hasPrimary ? "13; 22 | 12; 31" : "22; 13 | 31; 12");
    }
}

// The key that is stored is the whole id, but it is hashed and compared by its tens. So a stored
// 12 matches a later 13.
struct HashDedup : ChoosesBest<IHVundHashDedupArg>
{
    HashDedup(IOutputMetaData *meta, unsigned flags) : ChoosesBest(meta), flags(flags) {}
    IHash *queryHash() override { return &byKey; }
    IOutputMetaData *queryKeyMeta() override { return idMeta(); }
    // The key has the same form as a row, which is why byKey can read either of them.
    size32_t createKey(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    ICompare *queryKeyCompare() override { return &byKey; }
    unsigned getFlags() override { return flags; }
    const unsigned flags;
};

TEST(HashDedup, KeepsTheFirstOrTheBestOfEachKey)
{
    auto dedup = [](const char *rows, unsigned flags) { return runOnIds<HashDedup>(VAKhashdedup, rows, flags); };
    // The keys seen are forgotten at the end of a group: 13 stays although 12 had the same key in
    // the group before.
    EXPECT_EQ(dedup("12; 21; 11; 31; 22 | 13; 11", 0), "12; 21; 31 | 13");
    // Now 11 replaces 13, which came first, and 21 replaces 22.
    EXPECT_EQ(dedup("13; 11; 12 | 25 | 22; 21", HDFkeepbest), "11 | 25 | 21");
    // Joined, the two texts are empty only if each of them is.
    EXPECT_EQ(dedup("", 0) + dedup("", HDFkeepbest), "");
    // Ten thousand ids have a thousand different tens, so a thousand rows stay, with 999
    // separators between them. The last one kept is the first of its ten, 9990.
    const std::string firsts = dedup(listIds(0, 9999).c_str(), 0);
    EXPECT_EQ(std::count(firsts.begin(), firsts.end(), ';'), 999);
    EXPECT_EQ(firsts.substr(firsts.size() - 4), "9990");
}

// The first hashdedup passes its rows on in whatever order it gives them, and the second has to
// take them in that order without its work getting out of hand. Rows are counted at the end, but
// the limit on steps is what the test is about.
TEST(HashDedup, TakesRowsInTheOrderOfAnother)
{
    constexpr unsigned numRows = 50000;
    struct Keys : CVundArgOf<IHVundInlineTableArg>
    {
        Keys() : CVundArgOf(idMeta()) {}
        uint64_t getRowCount() override { return numRows; }
        // Ten times the index gives each row a key of its own, so neither hashdedup may drop one.
        size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i) * 10); }
    };
    struct : IRunCheck // asked every 256 steps
    {
        // The bound is 40 * 50000 / 256 = 7812 checks, or about 40 steps for a row. Work that grew
        // with the square of the rows, 2.5 billion steps, would go far beyond it. Steps are
        // counted rather than time, so a slow machine does not matter.
        void checkAbort() override { REQUIRE(++times < 40 * numRows / 256); }
        unsigned times = 0;
    } limit;
    // Holds a pointer to limit, which is declared first and therefore outlives it.
    RunScope run(&limit);
    TestGraph graph(R"(<Activity id='1' kind='inlinetable'/><Activity id='2' kind='hashdedup' in='1'/>
        <Activity id='3' kind='hashdedup' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>)");
    const HelperMaker best = [] { return new HashDedup(idMeta(), HDFkeepbest); };
    const std::string rows = graph.helper(1, [] { return new Keys; }).helper(2, best).helper(3, best).run();
    // A failure shows the first 200 characters, not all 50000 ids.
    EXPECT_EQ(std::count(rows.begin(), rows.end(), ';'), numRows - 1) << rows.substr(0, 200);
}

// ---- Rollup ------------------------------------------------------------------------------------------------------

/// Adds the right row's last digit; rows that end in 9 are left out.
struct Rollup : CVundArgOf<IHVundRollupArg>
{
    Rollup(IOutputMetaData *meta, unsigned flags) : CVundArgOf(meta), flags(flags) {}
    unsigned getFlags() override { return flags; }
    // Rows match as long as the ids do not fall. Which row is handed in as the previous one
    // depends on the flags, as the tests below show.
    bool matches(const void *previous, const void *next) override { return idOf(previous) <= idOf(next); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right) override
    {
        if (idOf(right) == 666)
            throwError(77, "cannot");
        // A size of 0 says that no row was made. The right row is then dropped and what was
        // gathered so far stays as it was.
        return idOf(right) % 10 == 9 ? 0 : writeId(out, idOf(left) + idOf(right) % 10);
    }
    const unsigned flags;
};

TEST(Rollup, FoldsMatchingNeighbours)
{
    auto rollup = [](const char *rows, unsigned flags = 0) { return runOnIds<Rollup>(VAKrollup, rows, flags); };
    // 11 + 2 = 13, then 13 + 3 = 16. The 5 is less than the row before it, so it starts anew.
    EXPECT_EQ(rollup("11; 12; 13; 5"), "16; 5");
    // 19 is dropped, then 11 + 1 = 12. By default 20 is compared with 21, the input row before it,
    // and does not match; compared with the 12 gathered so far, it would have.
    EXPECT_EQ(rollup("11; 19; 21; 20"), "12; 20");
    // 18 + 8 = 26, and 20 matches the 18 before it and adds 0.
    EXPECT_EQ(rollup("18; 18; 20"), "26");
    // With this flag the gathered row is the one compared: 20 is less than 26, so it stands alone.
    EXPECT_EQ(rollup("18; 18; 20", RFrolledismatchleft), "26; 20");
    EXPECT_EQ(rollup("11; 12 | 13"), "13 | 13");
    EXPECT_EQ(rollup("1; 666"), "ERROR 77: cannot (in rollup 100)");
    EXPECT_EQ(rollup(""), "");
}

struct RollupGroup : CVundArgOf<IHVundRollupGroupArg>
{
    RollupGroup(IOutputMetaData *) : CVundArgOf(idMeta()) {}
    // Gets a whole group at once, so rows[0] and rows[count - 1] are its first and last row; count
    // must not be 0.
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        // A group of one gives no row, which shows that a group may vanish.
        return count == 1 ? 0 : writeId(out, idOf(rows[0]) * 100 + idOf(rows[count - 1]));
    }
};

TEST(RollupGroup, MakesOneRowOfAGroup)
{
    // 11 * 100 + 13 = 1113 and 31 * 100 + 32 = 3132, while 21 is alone and left out. The output
    // format has no groups, so no "|" is left between the two.
    EXPECT_EQ(runOnIds<RollupGroup>(VAKrollupgroup, "11; 12; 13 | 21 | 31; 32"), "1113; 3132");
}

// ---- Aggregates --------------------------------------------------------------------------------------------------

constexpr const char *sumLayout = "unsigned4 key; unsigned4 sum";

// Has the same bytes as a row of sumLayout, two unsigned numbers of four bytes. The rows are
// copied to and from it as they are, so the two must change together.
struct Sum
{
    unsigned key, sum;
};

/// Of the ids, with the key of the first one.
template <class I> struct SumOf : CVundArgOf<I>
{
    explicit SumOf(bool isGrouped = false) : CVundArgOf<I>(format(isGrouped)) {}
    static IOutputMetaData *format(bool isGrouped = false)
    {
        static const Owned<IOutputMetaData> plain(createRecordMeta(sumLayout)),
            grouped(createRecordMeta(sumLayout, true));
        return isGrouped ? grouped.get() : plain.get();
    }
    static size32_t write(ARowBuilder &out, Sum sum)
    {
        // The row must already have room for the eight bytes, as no more is asked for here.
        // Copying bytes, unlike a cast, does not depend on how the row is aligned.
        memcpy(out.row(), &sum, sizeof sum);
        return sizeof sum;
    }
    static Sum read(const void *row)
    {
        Sum sum;
        memcpy(&sum, row, sizeof sum);
        return sum;
    }
    // Key 0 and sum 0, the row that an aggregate without groups gives for no input.
    size32_t clearAggregate(ARowBuilder &out) override { return write(out, {}); }
    // Writes the whole row, so nothing that was in it before counts.
    size32_t processFirst(ARowBuilder &out, const void *row) override { return write(out, {keyOf(row), idOf(row)}); }
    size32_t processNext(ARowBuilder &out, const void *row) override
    {
        // Only later rows are checked: to fail, 666666 must not be the first row of its key or of
        // its aggregate.
        if (idOf(row) == 666666)
            throwError(77, "cannot");
        // The old sum is copied out first, because the new one is written over it.
        Sum sum = read(out.row());
        return write(out, {sum.key, sum.sum + idOf(row)});
    }
    // Adds up two partial sums. The key of the row merged into stays, and the other key is not
    // looked at.
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        Sum sum = read(out.row());
        return write(out, {sum.key, sum.sum + read(partial).sum});
    }
};

// Four ways to look at a key go together here: hashing a row, hashing a group, and comparing a
// group with a row or with another group. They must agree, or rows and partial sums of one key
// would not find each other.
template <class I> struct HashSumOf : SumOf<I>
{
    using SumOf<I>::SumOf;
    struct GroupKey : IHash, ICompare
    {
        // Must equal what byKey gives for the rows of the group: row 12 hashes to 1, and so does
        // the group 1,36.
        unsigned hash(const void *row) const override { return SumOf<I>::read(row).key; }
        int docompare(const void *left, const void *right) const override
        {
            return int(SumOf<I>::read(left).key) - int(SumOf<I>::read(right).key);
        }
    } groupKey;
    struct RowGroup : ICompare
    {
        // The two sides have different formats, an id on the left and a key with its sum on the
        // right, so they must not be swapped.
        int docompare(const void *row, const void *group) const override
        {
            return int(keyOf(row)) - int(SumOf<I>::read(group).key);
        }
    } rowGroup;
    IHash *queryHash() override { return &byKey; }
    IHash *queryGroupHash() override { return &groupKey; }
    ICompare *queryRowGroupCompare() override { return &rowGroup; }
    ICompare *queryGroupCompare() override { return &groupKey; }
};

TEST(HashAggregate, SumsByKeyOverAllOrWithinGroups)
{
    // Whether groups count is said twice, in the output format and in the graph, and the two have
    // to agree.
    auto sum = [](const char *rows, bool withinGroups = false) {
        return runActivity(
            VAKhashaggregate, [=] { return new HashSumOf<IHVundHashAggregateArg>(withinGroups); }, {{idLayout, rows}},
            withinGroups ? "grouped='1'" : "");
    };
    // Without groups the boundary before 13 is ignored: 11 + 12 + 13 = 36. Within groups, below,
    // 13 makes a sum of its own.
    EXPECT_EQ(sum("11; 21; 12 | 13"), "1,36; 2,21");
    EXPECT_EQ(sum("11; 21; 12 | 13", true), "1,23; 2,21 | 1,13");
    EXPECT_EQ(sum("") + sum("", true), "");
}

TEST(HashAggregate, GivesTopNTheGroupsThatComeFirst)
{
    // Is helper and comparison in one, and takes the right sum minus the left one, so that the
    // largest sum comes first.
    struct Largest : CVundArgOf<IHVundTopNArg>, ICompare
    {
        Largest(int64_t limit, bool isGrouped)
            : CVundArgOf(SumOf<IHVundHashAggregateArg>::format(isGrouped)), limit(limit)
        {
        }
        ICompare *queryRowCompare() override { return this; }
        int64_t getLimit() override { return limit; }
        int docompare(const void *left, const void *right) const override
        {
            return int(SumOf<IHVundHashAggregateArg>::read(right).sum) -
                   int(SumOf<IHVundHashAggregateArg>::read(left).sum);
        }
        const int64_t limit;
    };
    // An ordered funnel with a format without groups. Put between aggregate and topn, it turns the
    // groups into one run of rows.
    struct InOrder : CVundArgOf<IHVundFunnelArg>
    {
        InOrder() : CVundArgOf(SumOf<IHVundHashAggregateArg>::format()) {}
        bool isOrdered() override { return true; }
    };
    auto top = [](int64_t limit, const std::string &rows, bool isGrouped = false, bool isFlattened = false) {
        const std::string grouped = isGrouped ? " grouped='1'" : "";
        TestGraph graph(("<Activity id='1' kind='inlinetable'" + grouped +
                         "/><Activity id='2' kind='hashaggregate' in='1'" + grouped +
                         (isFlattened ? "/><Activity id='5' kind='funnel' in='2'/><Activity id='3' kind='topn' in='5'"
                                      : "/><Activity id='3' kind='topn' in='2'") +
                         "/><Activity id='4' kind='workunitwrite' in='3'/>")
                            .c_str());
        graph.rows(1, idLayout, rows.c_str());
        graph.helper(2, [=] { return new HashSumOf<IHVundHashAggregateArg>(isGrouped); });
        // The topn works group by group only if no funnel has flattened its input.
        graph.helper(3, [=] { return new Largest(limit, isGrouped && !isFlattened); });
        // Set even when the graph has no activity 5.
        graph.helper(5, [] { return new InOrder; });
        const std::string found = graph.run();
        const std::string &figures = graph.statistics();
        const std::string name = "a2:NumRowsProcessed="; // of two runs
        const size_t at = figures.find(name);
        // The statistic adds up both runs, so half of it is the number for one. The atoi stops at
        // the end of the line.
        return found +
               (at == figures.npos ? "" : " of " + std::to_string(atoi(figures.c_str() + at + name.size()) / 2));
    };
    const char *rows = "11; 21; 12; 31; 13; 41; 22";
    // With a limit of 0 the aggregate has no count of rows to show, so there is no "of" either.
    EXPECT_EQ(top(0, rows), "");
    EXPECT_EQ(top(1, rows), "2,43 of 4");
    // The sums are 36, 43, 31 and 41 for the keys 1 to 4. All four groups count as processed,
    // however few of them the topn gives.
    EXPECT_EQ(top(3, rows), "2,43; 4,41; 1,36 of 4");
    EXPECT_EQ(top(9, rows), "2,43; 4,41; 1,36; 3,31 of 4");
    // Three, one and three sums make 7, and the largest of each group is given. In the last, 52 +
    // 53 = 105 beats 83 and 61.
    EXPECT_EQ(top(1, "11; 21; 31 | 12 | 52; 41; 53; 61; 42", true), "3,31 | 1,12 | 5,105 of 7");
    // The sums are still made within groups, so key 1 has three of them, 11, 12 and 11, and there
    // are 6 in all. The topn then picks two from the whole.
    EXPECT_EQ(top(2, "11; 21; 22 | 12 | 31 | 11 | 91", true, true), "9,91; 2,43 of 6");
    // 9990 to 9999 add up to 99945, and there are a thousand keys.
    EXPECT_EQ(top(2, listIds(0, 9999)), "999,99945; 998,99845 of 1000");
    // 666660 comes first for its key, so that 666666 is a later row and reaches the check in
    // processNext.
    EXPECT_EQ(top(2, listIds(0, 99) + "; 666660; 666666"), "ERROR 77: cannot (in hashaggregate 2)");
}

TEST(Aggregate, GivesOneRowOrOneForEachGroup)
{
    auto sum = [](const char *rows, VundActivityKind kind = VAKaggregate) {
        return runActivity(kind, [] { return new SumOf<IHVundAggregateArg>; }, {{idLayout, rows}});
    };
    EXPECT_EQ(sum("11; 21; 12"), "1,44");
    // Without groups there is one row even for no input, the cleared one.
    EXPECT_EQ(sum(""), "0,0");
    EXPECT_EQ(sum("11; 12 | 21"), "1,23; 2,21");
    // The sum is 11 because the activity stops after its first row.
    EXPECT_EQ(sum("11; 21; 12", VAKexistsaggregate), "1,11") << "one row is enough";
}

TEST(Aggregate, CombinesStrands)
{
    struct Table : CVundArgOf<IHVundInlineTableArg>
    {
        explicit Table(uint64_t numRows) : CVundArgOf(idMeta()), numRows(numRows) {}
        uint64_t getRowCount() override { return numRows; }
        size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i)); }
        const uint64_t numRows;
    };
    struct FirstNone : CVundArgOf<IHVundFirstNArg>
    {
        FirstNone() : CVundArgOf(SumOf<IHVundAggregateArg>::format()) {}
        uint64_t getLimit() override { return 0; }
    };
    // With several strands it is not certain whose first row gives the key, so the key is always 0
    // and the result can be compared.
    struct OnlySum : SumOf<IHVundAggregateArg>
    {
        size32_t processFirst(ARowBuilder &out, const void *row) override { return write(out, {0, idOf(row)}); }
    };
    // Keeps the sum in id and the number of rows in n; the mean follows from these two.
    struct Mean : CVundArgOf<IHVundAggregateArg>
    {
        Mean()
            : CVundArgOf(format()), totals(*idMeta()->queryTypeInfo(), "", *format()->queryTypeInfo(), "mean = id / n")
        {
        }
        static IOutputMetaData *format()
        {
            // The mean has one digit and no fraction, so it holds at most 9. This is what makes
            // the mean of a single strand a problem.
            static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id; unsigned4 n; decimal1_0 mean"));
            return meta.get();
        }
        size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, format()); }
        size32_t processFirst(ARowBuilder &out, const void *row) override { return totals.addFirst(out, row); }
        size32_t processNext(ARowBuilder &out, const void *row) override { return totals.add(out, row); }
        size32_t mergeAggregate(ARowBuilder &out, const void *row) override { return totals.merge(out, row); }
        const RtlTotals totals;
    };
    // Runs the aggregate in four strands and the table in as many as ofTable says. When isRead is
    // false, a firstn of 0 rows takes the place of a reader.
    auto sum = [](uint64_t numRows, unsigned ofTable, bool isRead = true, bool isMean = false) {
        TestGraph graph(("<Activity id='1' kind='inlinetable' parallel='" + std::to_string(ofTable) +
                         "'/><Activity id='2' kind='aggregate' in='1' parallel='4'/>" +
                         (isRead ? "" : "<Activity id='4' kind='firstn' in='2'/>") +
                         "<Activity id='3' kind='workunitwrite' in='" + (isRead ? "2" : "4") + "'/>")
                            .c_str());
        // Blocks of 16 rows are small enough for 1001 rows to be spread over the strands.
        graph.options().strandBlockSize = 16;
        graph.helper(1, [=] { return new Table(numRows); });
        // The two helpers have different types, so one is cast to give both branches a common one.
        graph.helper(2, [=]() -> IHVundArg * { return isMean ? static_cast<IHVundArg *>(new Mean) : new OnlySum; });
        if (!isRead)
            graph.helper(4, [] { return new FirstNone; });
        return graph.run();
    };
    for (unsigned ofTable : {1, 4}) {
        // The ids 0 to 1000 add up to 500500.
        EXPECT_EQ(sum(1001, ofTable), "0,500500");
        EXPECT_EQ(sum(3, ofTable), "0,3") << "some strands have no rows";
        EXPECT_EQ(sum(0, ofTable), "0,0");
        // The ids go far enough to reach 666666, which fails in processNext within a strand, and
        // the error must still name the aggregate.
        EXPECT_EQ(sum(1000000, ofTable), "ERROR 77: cannot (in aggregate 2)");
        // The same table as above gives no error here, as nobody asks the aggregate for a row.
        EXPECT_EQ(sum(1000000, ofTable, false), "");
        // 0 to 16 add up to 136, and 136 / 17 = 8 fits. A strand that got just the row 16 would
        // have a mean of 16, which does not, so the mean may be worked out only after merging.
        EXPECT_EQ(sum(17, ofTable, true, true), "136,17,8") << "the mean of a strand may be too large for its field";
    }
}

// ---- Child datasets ----------------------------------------------------------------------------------------------

TEST(ChildAggregate, WalksTheRowsOfTheHelper)
{
    struct Count : CVundArgOf<IHVundChildAggregateArg>
    {
        Count() : CVundArgOf(idMeta()) {}
        void clear(ARowBuilder &out) override { writeId(out, 0); }
        // Goes over its rows itself and adds to what clear wrote: 0 + 3 = 3. The old number is
        // read before the new one is written in its place.
        void process(ARowBuilder &out) override { writeId(out, idOf(out.row()) + 3); }
    };
    struct Sums : HashSumOf<IHVundChildGroupAggregateArg>
    {
        void processRows(IHVundGroupAggregateCallback *callback) override
        {
            // A row is just its id, so the address of the loop variable will do. It holds for this
            // turn only, so the callback must be done with the row when it returns.
            for (unsigned id : {11, 21, 12})
                callback->processRow(&id);
        }
    };
    EXPECT_EQ(runActivity(VAKchildaggregate, [] { return new Count; }, {}), "3");
    EXPECT_EQ(runActivity(VAKchildgroupaggregate, [] { return new Sums; }, {}), "1,23; 2,21");
}

TEST(Distribution, SendsWhatItGathered)
{
    struct Distribution : CVundSinkArgOf<IHVundDistributionArg>
    {
        explicit Distribution(std::string &sent) : sent(sent) {}
        void clear(void *sum) override { *static_cast<unsigned *>(sum) = 0; }
        // Appends, while send replaces the text. The expected " 7" at the end therefore shows that
        // the sum is destroyed after it was sent.
        void destruct(void *sum) override { sent += " " + std::to_string(*static_cast<unsigned *>(sum)); }
        void process(void *sum, const void *row) override { *static_cast<unsigned *>(sum) += idOf(row); }
        IOutputMetaData *queryAccumulatorMeta() override { return idMeta(); }
        void gather(void *sum, StringBuffer &xml) override { xml.append(*static_cast<unsigned *>(sum)); }
        // Takes length characters and does not count on a zero after them. Assigning also clears
        // what an earlier run left.
        void send(unsigned length, const char *text) override { sent.assign(text, length); }
        std::string &sent;
    };
    std::string sent;
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='distribution' in='1'/>");
    graph.rows(1, idLayout, "1; 2 | 4");
    graph.helper(2, [&] { return new Distribution(sent); });
    // The distribution is the sink of this graph, so there are no result rows; what it found went
    // to send. The sum 1 + 2 + 4 = 7 runs across the groups.
    EXPECT_EQ(graph.run(), "");
    EXPECT_EQ(sent, "<XML>7</XML> 7");
}

// ---- What the kind says ------------------------------------------------------------------------------------------

struct FormatOnly : CVundArgOf<IHVundArg>
{
    FormatOnly() : CVundArgOf(idMeta()) {}
};
struct FirstOfAll : CVundArgOf<IHVundFirstNArg>
{
    FirstOfAll() : CVundArgOf(idMeta()) {}
    uint64_t getLimit() override { return 1; }
};
// Unlike Group above, its format by default says nothing of the groups that it makes.
struct PlainGroup : CVundArgOf<IHVundGroupArg>
{
    explicit PlainGroup(IOutputMetaData *meta = idMeta()) : CVundArgOf(meta) {}
    bool sameGroup(const void *left, const void *right) override { return keyOf(left) == keyOf(right); }
};
struct EveryRow : CVundArgOf<IHVundFilterArg> // and no format
{
    bool accepts(const void *) override { return true; }
};

struct EachOfOne : CVundArgOf<IHVundSampleArg>
{
    EachOfOne() : CVundArgOf(idMeta()) {}
    unsigned getProportion() override { return 1; }
};
// Any two rows match, so with a single right row each left row comes out once, as a copy.
struct LeftOfAll : CVundArgOf<IHVundAllJoinArg>
{
    LeftOfAll() : CVundArgOf(idMeta()) {}
    bool match(const void *, const void *) override { return true; }
    size32_t transform(ARowBuilder &out, const void *left, const void *, unsigned, unsigned) override
    {
        return rtlConvertRow(out, idMeta(), idMeta(), left);
    }
};

TEST(Groups, PassOnWhateverTheFormatsSay)
{
    // Both ends show whether groups came through: an aggregate gives one sum for each group, and a
    // firstn of 1 gives one row for each. After degroup there is but one row, 11. A join has the
    // groups of its left input, so with the inputs swapped just the 5 is left.
    const struct
    {
        const char *activities, *rows;
    } cases[] = {
        {"<Activity id='9' kind='aggregate' in='2'/>", "1,23; 2,43; 3,31"},
        {"<Activity id='3' kind='filter' in='2'/><Activity id='9' kind='aggregate' in='3'/>", "1,23; 2,43; 3,31"},
        {"<Activity id='3' kind='filter' in='2'/><Activity id='9' kind='firstn' in='3'/>", "11 | 21 | 31"},
        {"<Activity id='4' kind='degroup' in='2'/><Activity id='9' kind='firstn' in='4'/>", "11"},
        {"<Activity id='5' kind='sample' in='2'/><Activity id='9' kind='firstn' in='5'/>", "11 | 21 | 31"},
        {"<Activity id='6' kind='alljoin' in='2,7'/><Activity id='9' kind='firstn' in='6'/>", "11 | 21 | 31"},
        {"<Activity id='6' kind='alljoin' in='7,2'/><Activity id='9' kind='firstn' in='6'/>", "5"},
    };
    for (const auto &one : cases) {
        // Activity 7 is added only when the case names it. The search is for the bare digit, so no
        // case may use a 7 for anything else.
        TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='group' in='1'/>" +
                         std::string(strstr(one.activities, "7") ? "<Activity id='7' kind='inlinetable'/>" : "") +
                         std::string(one.activities) + "<Activity id='10' kind='workunitwrite' in='9'/>")
                            .c_str());
        graph.rows(1, idLayout, "11; 12; 21; 22; 31").helper(2, [] { return new PlainGroup; });
        graph.helper(3, [] { return new EveryRow; }).helper(4, [] { return new FormatOnly; });
        graph.helper(5, [] { return new EachOfOne; }).helper(6, [] { return new LeftOfAll; }).rows(7, idLayout, "5");
        const bool isSum = strstr(one.activities, "aggregate");
        graph.helper(9, [=]() -> IHVundArg * {
            return isSum ? static_cast<IHVundArg *>(new SumOf<IHVundAggregateArg>) : new FirstOfAll;
        });
        EXPECT_EQ(graph.run(), one.rows) << one.activities;
    }
}

struct SortById : CVundArgOf<IHVundSortArg>
{
    SortById() : CVundArgOf(idMeta()) {}
    ICompare *queryRowCompare() override { return &byId; }
};
struct CopyId : CVundArgOf<IHVundProjectArg>
{
    CopyId() : CVundArgOf(idMeta()) {}
    size32_t transform(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
};

/// Sorts return several rows at once, and projects of these write them without row memory.
TEST(Group, HasTheSameTotalsHoweverItsRowsCome)
{
    // A fixed seed, so a failure comes back with the same rows.
    std::mt19937 random(3);
    for (unsigned n = 0; n < 20; ++n) {
        std::string rows, expected;
        for (unsigned key = 1, size; key < 12; ++key) {
            unsigned sum = 0;
            // About a third of the keys get no rows by the first choice alone, the others up to
            // nine. A size of 3 for key 2 gives 26, 27 and 28, so the ids rise and sorting them
            // changes nothing in the expected sums.
            for (size = random() % 3 ? random() % 10 : 0; size; --size) {
                rows += (rows.empty() ? "" : "; ") + std::to_string(key * 10 + 9 - size % 10);
                sum += key * 10 + 9 - size % 10;
            }
            // Keys start at 1, so a sum of 0 can only mean that the key had no rows.
            if (sum)
                expected += (expected.empty() ? "" : "; ") + std::to_string(key) + "," + std::to_string(sum);
        }
        const std::string sort = "<Activity id='3' kind='sort' in='1'/>",
                          project = "<Activity id='4' kind='project' in='3'/>";
        // The group reads the table, the sort, or the project behind the sort. The rows are the
        // same each time, only the way they arrive differs.
        for (const auto &[input, before] : {std::pair{"1", std::string()}, {"3", sort}, {"4", sort + project}}) {
            TestGraph graph(("<Activity id='1' kind='inlinetable'/>" + before + "<Activity id='2' kind='group' in='" +
                             input +
                             "'/><Activity id='9' kind='aggregate' in='2'/>"
                             "<Activity id='10' kind='workunitwrite' in='9'/>")
                                .c_str());
            graph.rows(1, idLayout, rows.c_str()).helper(2, [] { return new PlainGroup; });
            graph.helper(3, [] { return new SortById; }).helper(4, [] { return new CopyId; });
            graph.helper(9, [] { return new SumOf<IHVundAggregateArg>; });
            EXPECT_EQ(graph.run(), expected) << input << ": " << rows;
        }
    }
}

// Gives the chains what some of their steps need: an index file, agents, and settings for loops
// and pipes. The members are made before the body of the constructor runs, so the settings are
// changed last.
struct GroupsInChains : NodeTest
{
    GroupsInChains()
    {
        maxGraphLoopIterations = 1000;
        allowedPipePrograms = StringBuffer("cat");
    }
    // Sets the values to zero and empty, not to what they were before, so that later tests do not
    // run with these.
    ~GroupsInChains() override
    {
        maxGraphLoopIterations = 0;
        allowedPipePrograms = StringBuffer();
    }
    static Owned<TestPackage> makePackage(const std::string &directory)
    {
        Owned<TestPackage> made(new TestPackage);
        made->files["index"].take(groupchains::writeIndex(directory).detach());
        return made;
    }
    // Must stand before agents, which is given a reference to the package: members are made in
    // this order and destroyed in reverse.
    const Owned<TestPackage> package = makePackage(directory);
    LocalAgents agents{VAKkeyedjoin, groupchains::make<groupchains::KeyedJoin>, *package, false, 1};
};

/// Whoever gets rows in groups knows of it, whatever stands between him and who made the groups.
TEST_F(GroupsInChains, AreKnownToAllWhoGetThem)
{
    using groupchains::steps;
    std::mt19937 random(7);
    // The limit must not be 0, as it is a divisor.
    auto below = [&](unsigned end) { return unsigned(random() % end); };
    // The base step below goes round by n, so each step has two turns, each with other rows and
    // neighbours.
    for (unsigned n = 0; n < 2 * steps.size(); ++n) {
        std::string rows;
        for (unsigned i = below(12); i; --i)
            rows += (rows.empty() ? "" : below(3) ? "; " : " | ") + std::to_string(below(40));
        groupchains::Chain chain;
        chain.files = package.get();
        chain.chosen.push_back(&steps[n % steps.size()]); // each has its turns
        // Up to three more steps go in at place 0 or 1. Both places exist, since the chain already
        // has one step.
        for (unsigned more = below(4); more; --more)
            chain.chosen.insert(chain.chosen.begin() + below(2), &steps[below(unsigned(steps.size()))]);
        const std::string given = chain.run(rows, false, 0), counts = groupchains::countRows(given);
        SCOPED_TRACE(chain.describe() + "from " + rows + " gives " + given);
        // An error ends the comparison for this chain, except one that has UNTOLD in it, which
        // goes on to the checks and is reported there.
        if (given.find("ERROR") != given.npos && given.find("UNTOLD") == given.npos)
            continue; // groups that do not match
        // With 3 instead of 0 strands the rows and groups must come out the same, in the same
        // order.
        EXPECT_EQ(chain.run(rows, false, 3), given);
        for (unsigned numStrands : {0, 3}) {
            const std::string counted = chain.run(rows, true, numStrands);
            // Counting nothing without groups still gives a row, 0, while the empty text shows no
            // group to count. The two are taken as the same.
            EXPECT_EQ(given.empty() && counted == "0" ? "" : counted, counts) << numStrands;
        }
    }
}

TEST_F(GroupsInChains, MayBeInABranchThatIsNotTaken)
{
    for (const groupchains::Step &step : groupchains::steps)
        for (unsigned numStrands : {0, 3}) {
            groupchains::Chain chain;
            chain.files = package.get();
            chain.chosen.push_back(&step);
            // The result does not depend on the step when the chain is not read, so one expected
            // text serves for them all.
            chain.isRead = false;
            EXPECT_EQ(chain.run("1; 2 | 3", false, numStrands), "4") << chain.describe();
        }
}

/// "1; 2; 3 | 4" has "1; 2 | 4".
static std::string firstTwoOfEach(const std::string &groups)
{
    // Keeps the first two numbers of a group and drops the further ones. The pattern wants "; "
    // between numbers, so it never reaches past a "|", and a group of one or two stays as it is.
    return std::regex_replace(groups, std::regex("(\\d+; \\d+)(; \\d+)+"), "$1");
}

// Who makes rows leaves out those that a topn would drop, or a page of a sort: the plain way sorts and reads them all.
TEST(Groups, HaveTheFirstRowsOfTheirSortInATopN)
{
    using namespace groupchains;
    std::mt19937 random(7);
    const auto below = [&](unsigned limit) { return unsigned(random() % limit); };
    // The chains below keep pointers to these steps, so the vector must not change while they are
    // in use.
    const std::vector<Step> makers = {one("project", make<groupchains::Project>),
                                      {"<Activity id='#0' in='@,#9' kind='lookupjoin'/>", {make<LookupJoin>}}};
    const Step topn = one("topn", make<TopN>), sort = one("sort", make<Sort>), firstn = one("firstn", make<FirstN>);
    unsigned numRows = 0;
    for (unsigned n = 0; n < 60; ++n) {
        std::string rows;
        // True for n % 6 of 4 and 5. One is even and the other odd, so both makers get their turns
        // with many rows.
        const bool areMany = n % 6 > 3; // more than a sort gathers for its first page
        // With many rows a new group starts about once in 500, otherwise once in 12, so that the
        // groups are long too. There are just 22 different ids, which makes for many equal ones.
        for (unsigned i = below(areMany ? 1500 : 50); i; --i)
            rows += (rows.empty() ? "" : below(areMany ? 500 : 12) ? "; " : " | ") + std::to_string(below(22));
        Chain quick, page, plain;
        quick.chosen = {&makers[n % 2], &topn};
        page.chosen = {&makers[n % 2], &sort, &firstn};
        plain.chosen = {&makers[n % 2], &sort};
        // The plain chain sorts everything and is cut to two rows a group as text, so the expected
        // rows do not depend on a limit in any activity.
        const std::string wanted = firstTwoOfEach(plain.run(rows, false, 0));
        EXPECT_EQ(quick.run(rows, false, 0), wanted) << quick.describe() << rows;
        EXPECT_EQ(page.run(rows, false, 0), wanted) << page.describe() << rows;
        // After the cut a group has at most one ";", so this counts the groups with two rows. The
        // check at the end makes sure that the rounds did not merely compare empty texts.
        numRows += unsigned(std::count(wanted.begin(), wanted.end(), ';'));
    }
    EXPECT_GT(numRows, 50u);
}

// ---- All of them -------------------------------------------------------------------------------------------------

struct FirstRow : CVundArgOf<IHVundFirstNArg>
{
    // Borrows the output format of another helper, so that the firstn fits whatever it reads. The
    // helper made for this is a temporary and lives until the base is constructed.
    explicit FirstRow(const HelperMaker &source)
        : CVundArgOf(Owned<IOutputMetaData>(linked(Owned<IHVundArg>(source())->queryOutputMeta())))
    {
    }
    uint64_t getLimit() override { return 1; }
};

TEST(Groups, PassFailuresOnAndMayBeLeftEarly)
{
    // Each of these returns a maker and not a helper, as a case needs several helpers: one for
    // each graph and one more for its format.
    auto dedup = [](unsigned flags) { return [=] { return new Dedup(idMeta("|"), flags, 1, true); }; };
    auto hashDedup = [](unsigned flags) { return [=] { return new HashDedup(idMeta("|"), flags); }; };
    const struct
    {
        const char *kind;
        HelperMaker helper;
    } cases[] = {
        {"group", [] { return new Group(nullptr); }},
        {"degroup", [] { return new Degroup(nullptr); }},
        {"dedup", dedup(HDFkeepleft)},
        {"dedup", dedup(0)},
        {"dedup", dedup(HDFcompareall)},
        {"hashdedup", hashDedup(0)},
        {"hashdedup", hashDedup(HDFkeepbest)},
        {"rollup", [] { return new Rollup(idMeta("|"), 0); }},
        {"rollupgroup", [] { return new RollupGroup(nullptr); }},
        {"hashaggregate", [] { return new HashSumOf<IHVundHashAggregateArg>; }},
        {"aggregate", [] { return new SumOf<IHVundAggregateArg>; }},
    };
    for (const auto &each : cases) {
        const std::string first =
            "<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='" + std::string(each.kind) + "'/>";
        TestGraph failing((first + "<Activity id='3' kind='workunitwrite' in='2'/>").c_str());
        failing.rows(1, idLayout, "11; 12 | 21; 22 | 31").failure(1, 9, "broken").helper(2, each.helper);
        // The table fails after it was given rows in three groups. Nothing but the error may come
        // out, with its number and text unchanged.
        EXPECT_EQ(failing.run(), "ERROR 9: broken") << each.kind;

        TestGraph left(
            (first + "<Activity id='3' kind='firstn' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>").c_str());
        left.rows(1, idLayout, "11; 12 | 21; 22 | 31").helper(2, each.helper).helper(3, [&] {
            return new FirstRow(each.helper);
        });
        // The kinds give different first rows, so only the absence of an error is checked. The
        // firstn stops reading early, and the activity before it must put up with that.
        EXPECT_EQ(left.run().find("ERROR"), std::string::npos) << each.kind;
    }
}

} // namespace
