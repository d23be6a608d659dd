/*
 * Computes the expected text of a random join case with joinNested, runs the same case as a query
 * graph in runJoin, and compares the two. The helpers take flags, limits and matching from the
 * JoinCase, so one description drives both sides. checkAgainstNestedLoop makes the inputs and
 * adapts them to what a case promises, such as sorted rows; the tests choose kinds, types and
 * flags. Further tests check error messages, and joins that have too little memory for their rows.
 */
#include "tests/kit/joins.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "tests/kznserver/ids.h"

#include <algorithm>
#include <sstream>

// The local joins of all kinds and types against one nested loop, on random small inputs. Rows have the same key when
// their tens are the same.

namespace {

// ---- The helper --------------------------------------------------------------------------------------------------

/// left + shift against right, in units of `width` ids.
struct ByKey : ICompare, IHash
{
    explicit ByKey(int shift = 0, unsigned width = 10) : shift(shift), width(width) {}
    int docompare(const void *left, const void *right) const override
    {
        // The ids are made signed before subtracting, so that a smaller left key gives a negative
        // result. Ids 23 and 27 have key 2 and are equal. With shift 1, a left 23 equals a right
        // 31, as 2 + 1 - 3 is 0.
        return int(rowOf(left).id / width) + shift - int(rowOf(right).id / width);
    }
    // Takes no account of shift and width, so it fits the comparison with their default values,
    // which is the one HashJoin pairs it with. Rows that compare as equal must have the same hash.
    unsigned hash(const void *row) const override { return keyOf(rowOf(row).id); }
    const int shift;
    const unsigned width;
};

template <class I> struct JoinCommon : CVundArgOf<I>
{
    JoinCommon(IOutputMetaData *meta, const JoinCase &join) : CVundArgOf<I>(meta), join(join) {}
    unsigned getJoinFlags() override { return join.flags; }
    unsigned getKeepLimit() override { return join.keep; }
    bool match(const void *left, const void *right) override { return isMatch(rowOf(left), rowOf(right)); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right, unsigned counter, unsigned flags) override
    {
        // A row can be skipped in calls with flags 3 and in no others; the size 0 says that there
        // is no row.
        if (flags == 3 && join.isSkipped(rowOf(right)))
            return 0;
        return write(out, joined(rowOf(left), rowOf(right), counter, flags));
    }
    // Folds the right rows into the left one: the result of one step is the left side of the next,
    // so the order of the rows can show in the result. With a count of 0 the row is joined once
    // with firstRight instead.
    size32_t transformGroup(ARowBuilder &out, const void *left, const void *firstRight, unsigned count,
                            const void **rows, unsigned flags) override
    {
        Row row = rowOf(left);
        if (!count)
            row = joined(row, rowOf(firstRight), 0, flags);
        for (unsigned i = 0; i < count; ++i)
            row = joined(row, rowOf(rows[i]), 0, flags);
        return write(out, row);
    }
    size32_t createDefaultLeft(ARowBuilder &out) override { return write(out, missingLeft); }
    size32_t createDefaultRight(ARowBuilder &out) override { return write(out, missingRight); }

    static size32_t write(ARowBuilder &out, Row row)
    {
        // Copies the struct byte for byte, so Row must have just the bytes of the fields in the
        // layout, in the same order and without padding.
        memcpy(out.row(), &row, sizeof row);
        return sizeof row;
    }
    // A copy, so the helper does not depend on the caller's JoinCase.
    const JoinCase join;
};

template <class I> struct Join : JoinCommon<I>
{
    using JoinCommon<I>::JoinCommon;
    unsigned getMatchLimit() override { return this->join.limit; }
    unsigned getAtMostLimit() override { return this->join.atmost; }
    ICompare *queryLeftCompare() override { return &byKey; }
    ICompare *queryRightCompare() override { return &byKey; }
    ICompare *queryLeftRightCompare() override { return &byKey; }
    ICompare *queryLowerCompare() override { return &lower; }
    ICompare *queryUpperCompare() override { return &upper; }
    ICompare *queryPrefixCompare() override { return &prefix; }
    // A promise that the join may rely on: checkAgainstNestedLoop sorts the inputs whenever
    // isSorted is set.
    bool isLeftAlreadySorted() override { return this->join.isSorted; }
    bool isRightAlreadySorted() override { return this->join.isSorted; }
    // Leaves the exception and the flags aside, so the output does not depend on the error's text.
    size32_t transformOnFail(ARowBuilder &out, const void *left, const void *right, IException *, unsigned) override
    {
        return this->write(out, joined(rowOf(left), rowOf(right), 0, 7));
    }
    // lower finds equal a right key one above the left one, upper a right key one below. prefix
    // splits a key in two halves: 12 and 17 have the same key, but 12 / 5 is 2 and 17 / 5 is 3.
    // The join gets pointers to these members, so they live as long as the helper.
    ByKey byKey, lower{1}, upper{-1}, prefix{0, 5};
};

struct HashJoin : Join<IHVundHashJoinArg>
{
    using Join::Join;
    IHash *queryLeftHash() override { return &byKey; }
    IHash *queryRightHash() override { return &byKey; }
};

// ---- Who gives and reads the rows --------------------------------------------------------------------------------

/// Its rows need no row memory when the join looks at each of them once.
struct CopyLeft : CVundArgOf<IHVundProjectArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *row) override { return HashJoin::write(out, rowOf(row)); }
};

struct ByTrace : ICompare
{
    int docompare(const void *left, const void *right) const override
    {
        const Row l = rowOf(left), r = rowOf(right);
        // Traces have 64 bits and are compared, since their difference might not fit an int. The
        // id decides between equal traces, so rows that tie are identical and the first few in
        // this order are always the same.
        return l.trace != r.trace ? (l.trace < r.trace ? -1 : 1) : int(l.id) - int(r.id);
    }
} byTrace;

template <class I> struct Few : CVundArgOf<I>
{
    Few(IOutputMetaData *meta, unsigned limit) : CVundArgOf<I>(meta), limit(limit) {}
    const unsigned limit;
};
struct FirstN : Few<IHVundFirstNArg>
{
    using Few::Few;
    uint64_t getLimit() override { return limit; }
};
struct TopN : Few<IHVundTopNArg>
{
    using Few::Few;
    int64_t getLimit() override { return limit; }
    ICompare *queryRowCompare() override { return &byTrace; }
};

struct Neighbours // of the join
{
    bool areCopied = false;      // the left rows
    const char *reader = "none"; // of some of the output: firstn, topn
    unsigned limit = 0;

    bool readAll() const { return !strcmp(reader, "none"); }
    // Does to the expected text what the reader does to the join's rows. Ends of groups get lost
    // on the way, as the rows come back as one group, so a case with a reader must not have
    // several groups.
    std::string readFrom(const std::string &rows) const
    {
        if (readAll())
            return rows;
        Rows read;
        std::istringstream in(rows);
        char separator;
        uint64_t trace;
        // Reads "10,0; 12,5" as id, comma, trace, and the step of the loop eats the semicolon. At
        // the end of the text the next id cannot be read, which ends the loop.
        for (unsigned id; in >> id >> separator >> trace; in >> separator)
            read.push_back({id, trace});
        if (!strcmp(reader, "topn"))
            std::sort(read.begin(), read.end(), [](Row l, Row r) { return byTrace.docompare(&l, &r) < 0; });
        // The minimum keeps resize from adding empty rows when there are fewer than the limit.
        read.resize(std::min<size_t>(read.size(), limit));
        return textOf({read});
    }
};

// ---- Random cases ------------------------------------------------------------------------------------------------

std::string runJoin(const JoinCase &join, const std::string &left, const std::string &right,
                    const Neighbours &around = {})
{
    static const Owned<IOutputMetaData> plain(createTestMeta(joinLayout, "")), grouped(createTestMeta(joinLayout, "|"));
    const Family family = familyOf(join.kind);
    // Lookup joins without JFsmart and joins of all rows hand on the groups of their left input.
    // For the others the output's format has to be the plain one even if the left rows are
    // grouped.
    const bool keepsGroups = (family == lookup && !(join.flags & JFsmart)) || family == all;
    IOutputMetaData *meta = keepsGroups && left.find('|') != left.npos ? grouped.get() : plain.get();
    auto helper = [&]() -> IHVundArg * {
        if (family == all)
            return new JoinCommon<IHVundAllJoinArg>(meta, join);
        if (family == lookup)
            return new HashJoin(meta, join);
        return new Join<IHVundJoinArg>(meta, join);
    };
    // Activity 1 has the left rows, 2 the right ones, 3 is the join, 4 copies the left rows, 5
    // reads some of the output and 6 writes the result. 2, 4 and 5 are left out when a case has no
    // use for them.
    std::string activities = "<Activity id='1' kind='inlinetable'/>", inputs = around.areCopied ? "4" : "1";
    if (around.areCopied)
        activities += "<Activity id='4' kind='project' in='1'/>";
    // A self-join has a single input and takes both sides from it.
    if (family != self) {
        activities += "<Activity id='2' kind='inlinetable'/>";
        inputs += ",2";
    }
    activities += "<Activity id='3' kind='" + std::to_string(join.kind) + "' in='" + inputs +
                  "'><hint name='usefewtable' value='" + (join.useFewTable ? "1" : "0") + "'/></Activity>";
    if (!around.readAll())
        activities += "<Activity id='5' kind='" + std::string(around.reader) + "' in='3'/>";
    activities += "<Activity id='6' kind='workunitwrite' in='" + std::string(around.readAll() ? "3" : "5") + "'/>";
    TestGraph graph(activities.c_str());
    // The helpers capture by reference, which works because the graph is run before this function
    // returns.
    graph.helper(4, [&] { return new CopyLeft(left.find('|') != left.npos ? grouped.get() : plain.get()); });
    graph.helper(5, [&]() -> IHVundArg * {
        if (!strcmp(around.reader, "topn"))
            return new TopN(meta, around.limit);
        return new FirstN(meta, around.limit);
    });
    graph.rows(1, joinLayout, left.c_str());
    if (family != self)
        graph.rows(2, joinLayout, right.c_str());
    graph.helper(3, helper);
    return graph.run();
}

void checkAgainstNestedLoop(Random &random, const JoinCase &join)
{
    Groups left{random.rows()};
    if (random.below(3) == 0)
        left = {random.rows(), random.rows(), random.rows()};
    std::erase_if(left, [](const Rows &group) { return group.empty(); });
    Rows right = random.rows();
    // The right side of a self-join is its left side, so the random right rows give way to those
    // of the left groups.
    if (familyOf(join.kind) == self) {
        right.clear();
        for (const Rows &group : left)
            right.insert(right.end(), group.begin(), group.end());
    }
    if (join.isSorted) {
        sortByKey(right);
        for (Rows &group : left)
            sortByKey(group);
        // Groups that are sorted one by one are not sorted as a whole: 31 | 12 would break the
        // promise. Except for lookups just the first group stays.
        if (left.size() > 1 && familyOf(join.kind) != lookup)
            left.resize(1);
        // The left side may have lost groups by now, so the right side of a self-join is taken
        // from it again. There may be no group at all if the random rows were empty.
        if (familyOf(join.kind) == self)
            right = left.empty() ? Rows() : left[0];
    }
    std::string expected = joinNested(join, left, right);
    std::string found = runJoin(join, textOf(left), textOf({right}));
    // The rest of the message names a row, which the expected text does not, so it is cut to the
    // 10 characters of "ERROR 1408". The limit is compared before that: a message with a wrong
    // number stays whole and fails.
    if (found.starts_with("ERROR 1408: More than " + std::to_string(join.limit) + " match candidates in "))
        found.resize(10);
    // A failed ASSERT leaves this function but not the test, which is why the loops of the callers
    // ask HasFatalFailure.
    ASSERT_EQ(found, expected) << "kind " << join.kind << " flags " << std::hex << join.flags << std::dec << " keep "
                               << join.keep << " atmost " << join.atmost << " limit " << join.limit << "\nleft "
                               << textOf(left) << "\nright " << textOf({right});
}

// Draws what the tests of joins have in common. Values that are listed twice come up more often:
// keep is 0 in half of the cases. Adding 0u turns the flags into plain unsigned numbers, as the
// values of one list must have one type.
void addLimits(Random &random, JoinCase &join)
{
    join.isSorted = random.below(4) == 0;
    join.flags |= random.below(10) ? 0u : 0u + JFparallel;
    join.keep = random.oneOf({0u, 0u, 1u, 2u});
    join.limit = random.oneOf({0u, 0u, 1u, 3u});
    join.flags |= random.oneOf({0u, 0u + JFonfail, 0u + JFmatchAbortLimitSkips});
    join.flags |= random.oneOf({0u, 0u, 0u + JFtransformMaySkip, 0u + JFtransformmatchesleft});
}

constexpr int casesOfEachType = 40;

TEST(Join, DoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKjoin, VAKdenormalize, VAKdenormalizegroup})
        for (unsigned type : joinTypes)
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                JoinCase join{kind, type};
                addLimits(random, join);
                // A sliding match, in a third of the cases, goes without atmost. Otherwise atmost
                // is drawn unless unmatched right rows are wanted, and JFlimitedprefixjoin comes
                // only with an atmost above 0.
                if (random.below(3) == 0)
                    join.flags |= JFslidingmatch;
                else if (!(type & JFrightouter)) {
                    join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                    join.flags |= join.atmost ? random.oneOf({0u, 0u + JFlimitedprefixjoin}) : 0;
                }
                checkAgainstNestedLoop(random, join);
            }
}

TEST(Join, WithATableDoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKlookupjoin, VAKsmartjoin, VAKlookupdenormalize, VAKsmartdenormalize,
                                  VAKlookupdenormalizegroup, VAKsmartdenormalizegroup})
        for (unsigned type : {0u, 0u + JFleftouter, 0u + JFleftonly})
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                JoinCase join{kind, type};
                addLimits(random, join);
                join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                join.flags |= random.oneOf({0u, 0u + JFmanylookup, 0u + JFmatchrequired});
                // The flag has to go with the kind, since runJoin looks at the flag to decide
                // whether groups are kept.
                if (kind == VAKsmartjoin || kind == VAKsmartdenormalize || kind == VAKsmartdenormalizegroup)
                    join.flags |= JFsmart;
                join.useFewTable = random.below(2);
                checkAgainstNestedLoop(random, join);
            }
}

// So many that the right rows of a key are more than one block, and the left rows more than one batch
TEST(Join, WithManyRowsOfAKeyDoesWhatANestedLoopDoes)
{
    Random random;
    unsigned numKeys = 0;
    // Captures numKeys by reference, so each round has to set it before asking for rows. Ids start
    // at 10: with 2 keys they go from 10 to 29, and 1200 rows would be about 600 for a key.
    const auto rows = [&](unsigned most) {
        Rows made(random.below(most));
        for (Row &row : made)
            row = Row{10 + random.below(10 * numKeys)};
        return made;
    };
    size_t found = 0;
    for (int i = 0; i < 50 && !HasFatalFailure(); ++i) {
        JoinCase join{random.oneOf({VAKlookupjoin, VAKlookupjoin, VAKsmartjoin, VAKlookupdenormalizegroup})};
        join.flags = JFmanylookup | (join.kind == VAKsmartjoin ? 0u + JFsmart : 0u) |
                     random.oneOf({0u, 0u, 0u + JFleftouter, 0u + JFleftonly}) |
                     random.oneOf({0u, 0u, 0u + JFtransformMaySkip, 0u + JFtransformmatchesleft});
        join.keep = random.oneOf({0u, 0u, 3u, 300u});
        join.atmost = random.oneOf({0u, 0u, 0u, 280u});
        join.useFewTable = random.below(4) == 0;
        const Neighbours around{random.below(2) != 0, random.oneOf({"none", "none", "firstn", "topn"}),
                                1 + random.below(40)};
        numKeys = random.oneOf({2u, 5u, 300u});
        // A second group is made only if the whole output is read, because readFrom cannot keep
        // groups apart.
        const Groups left{rows(70), around.readAll() ? rows(10) : Rows()};
        const Rows right = rows(random.oneOf({20u, 1200u, 1200u}));
        const std::string expected = around.readFrom(joinNested(join, left, right));
        ASSERT_EQ(runJoin(join, textOf(left), textOf({right}), around), expected)
            << "kind " << join.kind << " flags " << std::hex << join.flags << std::dec << " keep " << join.keep
            << " atmost " << join.atmost << " reader " << around.reader << " " << around.limit;
        found += expected.size();
    }
    // Adds up the length of the expected texts, so the test cannot pass on joins that are nearly
    // all empty.
    EXPECT_GT(found, 100000u);
}

TEST(Join, OfAllRowsDoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKalljoin, VAKalldenormalize, VAKalldenormalizegroup})
        for (unsigned type : joinTypes)
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                JoinCase join{kind, type};
                addLimits(random, join);
                // JoinCommon, the helper for these joins, does not pass a match limit on. Without
                // this line the nested loop could expect an error that the join knows nothing of.
                join.limit = 0;
                checkAgainstNestedLoop(random, join);
            }
}

TEST(Join, WithItselfDoesWhatANestedLoopDoes)
{
    Random random;
    for (unsigned type : joinTypes)
        for (int i = 0; i < 3 * casesOfEachType && !HasFatalFailure(); ++i) {
            JoinCase join{VAKselfjoin, type};
            addLimits(random, join);
            if (!(type & JFrightouter)) {
                join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                join.flags |= join.atmost ? random.oneOf({0u, 0u + JFlimitedprefixjoin}) : 0;
            }
            checkAgainstNestedLoop(random, join);
        }
}

TEST(Join, OfALookupKeepsNoRowsOfItsTable)
{
    for (VundActivityKind kind : {VAKlookupjoin, VAKsmartjoin, VAKlookupdenormalizegroup})
        EXPECT_EQ(runJoin({kind, JFleftouter | JFrightouter}, "1", "2"),
                  "ERROR 1405: A lookup join cannot keep rows of its second input that have no match: use a join");
}

TEST(Join, NamesTheRowWithTooManyCandidates)
{
    // The last number is the limit. 11, 12 and 13 all have key 1, so the left row 11 has two
    // candidates where one is allowed.
    EXPECT_EQ(runJoin({VAKjoin, 0, 0, 0, 1}, "11", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row <id>11</id>\n<trace>0</trace>\n");
    // Without left rows there is none to name, so the message ends behind "for row ".
    EXPECT_EQ(runJoin({VAKjoin, JFrightouter, 0, 0, 1}, "", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row ");
    EXPECT_EQ(runJoin({VAKlookupjoin, JFmanylookup, 0, 0, 1}, "11", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row <id>11</id>\n<trace>0</trace>\n");
    // Both rows have key 1 and so two candidates each; the message names 12, not 11.
    EXPECT_EQ(runJoin({VAKselfjoin, 0, 0, 0, 1}, "11; 12", ""),
              "ERROR 1408: More than 1 match candidates in self-join 3 for row <id>12</id>\n<trace>0</trace>\n");
}

TEST(Join, SpillsBothSidesWhenMemoryRunsShort)
{
    constexpr unsigned numRows = 10000; // of 1 kB, more than the limit on either side
    struct Table : CVundArgOf<IHVundInlineTableArg>
    {
        Table() : CVundArgOf(format()) {}
        static IOutputMetaData *format()
        {
            static const Owned<IOutputMetaData> wide(
                createTestMeta("unsigned4 id; unsigned8 trace; string1000 text", ""));
            return wide.get();
        }
        uint64_t getRowCount() override { return numRows; }
        size32_t buildRow(ARowBuilder &out, uint64_t i) override
        {
            constexpr size32_t size = sizeof(Row) + 1000;
            // Fills the whole row first, because memory from a row builder need not be cleared;
            // the id and trace are then written over its start.
            memset(out.row(), ' ', size);
            // 7919 shares no factor with 10000, so each id from 0 to 9999 comes exactly once, but
            // out of order: 0, 7919, 5838 and so on. The join really has to sort.
            const Row row{unsigned(i * 7919 % numRows)};
            memcpy(out.row(), &row, sizeof row);
            return size;
        }
    };
    struct FewMatches : Join<IHVundJoinArg>
    {
        using Join::Join;
        bool match(const void *left, const void *right) override
        {
            // A key has ten rows on either side, which makes 100000 pairs of candidates. Only 0,
            // 2500, 5000 and 7500 match, each with itself, so the output stays small while the
            // inputs do not.
            return rowOf(left).id == rowOf(right).id && rowOf(left).id % 2500 == 0;
        }
    };
    auto run = [](VundActivityKind kind, bool maySpill) {
        static const Owned<IOutputMetaData> joined(createTestMeta(joinLayout, ""));
        const bool isSelf = kind == VAKselfjoin;
        TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/>") +
                         (isSelf ? "" : "<Activity id='2' kind='inlinetable'/>") + "<Activity id='3' in='" +
                         (isSelf ? "1" : "1,2") + "' kind='" + std::to_string(kind) +
                         "'/><Activity id='4' kind='workunitwrite' in='3'/>")
                            .c_str());
        graph.options().allSortsMaySpill = maySpill;
        // 8 MB in all, against about 10 MB of rows on one side.
        graph.options().memoryLimit = 8 << 20;
        for (unsigned id = 1; id <= (isSelf ? 1 : 2); ++id)
            graph.helper(id, [] { return new Table; });
        graph.helper(3, [=] { return new FewMatches(joined.get(), {kind}); });
        return graph.run();
    };
    // A global that has to be set before the first run that spills. It is cleared first, as append
    // would add to an earlier path.
    spillDirectory.clear();
    spillDirectory.append(testing::TempDir().c_str());
    for (VundActivityKind kind : {VAKjoin, VAKselfjoin}) {
        // Both kinds must give the same four rows when they may spill. When they may not, the same
        // input has to end in an error, which shows that memory really was short.
        EXPECT_EQ(run(kind, true), "0,13; 2500,250013; 5000,500013; 7500,750013") << kind;
        EXPECT_EQ(run(kind, false).substr(0, 10), "ERROR 3030") << kind;
    }
}

} // namespace
