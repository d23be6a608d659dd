/*
 * Runs the sort, order check, quantile and top-N activities on short texts of rows and compares
 * the text that comes out. For rows of key and mark, runOnPairs picks a grouped or ungrouped
 * layout from the text and builds the helper with the test's own arguments. Those tests share one
 * comparison that looks at the key alone, so the marks in a result show whether equal keys kept
 * their order. A '|' ends a group, and sorting, limits and quantiles begin anew after it. Bigger
 * inputs make a sort spill and measure top-N against std::stable_sort.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/rows.h"
#include "tests/kznserver/ids.h"

#include <algorithm>
#include <random>

// Sorts, and the activities that rest on an order.

namespace {

/// Rows of a key and a mark that tells equal keys apart: "3a".
constexpr const char *pairLayout = "unsigned4 key; string mark";

// Both metas are static, so callers may keep the pointer. A '|' anywhere in the text picks the
// grouped one: "3,a | 1,b" is grouped, "3,a; 1,b" is not.
IOutputMetaData *pairMeta(std::string_view text = "")
{
    static const Owned<IOutputMetaData> plain(createTestMeta(pairLayout, "")), grouped(createTestMeta(pairLayout, "|"));
    return text.find('|') == text.npos ? plain.get() : grouped.get();
}

ICompare *byKey()
{
    // Compares the key alone, so "3,a" and "3,c" count as equal. The ungrouped meta serves grouped
    // rows too, because both have the same fields.
    static RtlFieldOrder order(*pairMeta()->queryTypeInfo(), "key");
    return &order;
}

template <class Helper, class... Arguments>
std::string runOnPairs(VundActivityKind kind, const char *rows, Arguments... arguments)
{
    // The maker copies the arguments and can therefore build a new helper at any call. The rows
    // stay a plain pointer, whose text must outlive the run.
    return runActivity(kind, [=] { return new Helper(pairMeta(rows), arguments...); }, {{pairLayout, rows}});
}

// ---- Sort --------------------------------------------------------------------------------------------------------

struct Sort : CVundArgOf<IHVundSortArg>
{
    Sort(IOutputMetaData *meta, const char *name, unsigned flags) : CVundArgOf(meta), name(name), flags(flags) {}
    ICompare *queryRowCompare() override { return byKey(); }
    unsigned getAlgorithmFlags() override { return flags; }
    // Hands out a heap copy at each call, not the literal that the field points to.
    char *getAlgorithmName() override { return name ? strdup(name) : nullptr; }
    const char *const name;
    const unsigned flags;
};

TEST(Sort, SortsEachGroupWithEveryAlgorithm)
{
    // Seven names with three sets of flags give 21 runs of each check. Adding 0u makes the flag
    // unsigned, as the elements of a braced list in a for loop must have one type.
    for (const char *name : {"", "quicksort", "parquicksort", "taskquicksort", "HeapSort", "mergesort", "parmergesort"})
        for (unsigned flags : {0u, 0u + TAFconstant, TAFconstant | TAFspill}) {
            auto sort = [&](const char *rows) { return runOnPairs<Sort>(VAKsort, rows, name, flags); };
            // Equal keys must keep their input order, 1,b before 1,d and 3,a before 3,c, whichever
            // algorithm is named.
            EXPECT_EQ(sort("3,a; 1,b; 3,c; 1,d; 2,e"), "1,b; 1,d; 2,e; 3,a; 3,c") << name << flags;
            EXPECT_EQ(sort("3,a; 1,b; 2,c | 1,d | 9,e; 2,f"), "1,b; 2,c; 3,a | 1,d | 2,f; 9,e") << name << flags;
            EXPECT_EQ(sort(""), "") << name << flags;
        }
}

TEST(Sort, SpillsWhenMemoryRunsShort)
{
    struct Table : CVundArgOf<IHVundInlineTableArg>
    {
        Table() : CVundArgOf(idMeta()) {}
        uint64_t getRowCount() override { return 600000; }
        // 7 and 600000 have no common factor, so i * 7 % 600000 takes each value from 0 to 599999
        // once, well out of order.
        size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i * 7 % 600000)); }
    };
    struct ById : CVundArgOf<IHVundSortArg>
    {
        ById() : CVundArgOf(idMeta()) {}
        ICompare *queryRowCompare() override
        {
            static RtlFieldOrder order(*idMeta()->queryTypeInfo(), "id");
            return &order;
        }
    };
    struct Sample : CVundArgOf<IHVundSampleArg>
    {
        Sample() : CVundArgOf(idMeta()) {}
        // Takes the first of every 100000 rows. After a correct sort the row at position p has the
        // id p, so a lost or doubled row would shift the sampled ids away from round numbers.
        unsigned getProportion() override { return 100000; }
        unsigned getSampleNumber() override { return 1; }
    };
    auto run = [](bool maySpill) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sort' in='1'/>"
                        "<Activity id='3' kind='sample' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>");
        graph.options().allSortsMaySpill = maySpill;
        graph.options().memoryLimit = 8 << 20;
        graph.helper(1, [] { return new Table; });
        graph.helper(2, [] { return new ById; });
        graph.helper(3, [] { return new Sample; });
        return graph.run();
    };
    // The spill directory is shared by the whole program, so it is emptied before the path is
    // appended, or an earlier test's path would stay in front.
    spillDirectory.clear();
    spillDirectory.append(testing::TempDir().c_str());
    EXPECT_EQ(run(true), "0; 100000; 200000; 300000; 400000; 500000");
    // With the same 8 MB but no leave to spill, the sort must fail. Comparing five characters
    // leaves the wording of the error open.
    EXPECT_EQ(run(false).substr(0, 5), "ERROR");
}

// ---- Order checked -----------------------------------------------------------------------------------------------

struct Sorted : CVundArgOf<IHVundSortedArg>
{
    using CVundArgOf::CVundArgOf;
    ICompare *queryRowCompare() override { return byKey(); }
};

TEST(Sorted, FailsAtTheFirstRowOutOfOrder)
{
    auto check = [](const char *rows) { return runOnPairs<Sorted>(VAKsorted, rows); };
    EXPECT_EQ(check("1,a; 2,b; 2,c; 3,d"), "1,a; 2,b; 2,c; 3,d");
    // The 1 after the 3 is no error, since the comparison does not reach across the end of a
    // group.
    EXPECT_EQ(check("3,a | 1,b; 2,c"), "3,a | 1,b; 2,c");
    EXPECT_EQ(check("1,a; 3,b; 2,c"), "ERROR 1423: SORTED(100) detected incorrectly sorted rows  (row 2,  3))");
}

// ---- Quantiles ---------------------------------------------------------------------------------------------------

struct Quantile : CVundArgOf<IHVundQuantileArg>
{
    Quantile(IOutputMetaData *meta, uint64_t n, unsigned flags, std::vector<uint64_t> range = {})
        : CVundArgOf(meta), n(n), flags(flags), range(std::move(range))
    {
    }
    unsigned getFlags() override { return flags; }
    uint64_t getNumDivisions() override { return n; }
    ICompare *queryRowCompare() override
    {
        static RtlFieldOrder order(*idMeta()->queryTypeInfo(), "id");
        return &order;
    }
    size32_t transform(ARowBuilder &out, const void *row, uint64_t quantile) override
    {
        // Size 0 drops quantile 1. The others show the row and the quantile together: row 5 as
        // quantile 2 gives 52.
        return quantile == 1 ? 0 : writeId(out, idOf(row) * 10 + unsigned(quantile));
    }
    size32_t createDefault(ARowBuilder &out) override { return writeId(out, 77); }
    void getRange(VundNumberList &list) override
    {
        list.isAll = false;
        // The length is in bytes, so a range of one number gives 8. The numbers go into newly
        // allocated memory, apart from the helper's own vector.
        list.length = unsigned(range.size() * sizeof(uint64_t));
        list.numbers = malloc(list.length);
        memcpy(list.numbers, range.data(), list.length);
    }
    const uint64_t n;
    const unsigned flags;
    const std::vector<uint64_t> range;
};

TEST(Quantile, DividesEachGroup)
{
    auto divide = [](const char *rows, uint64_t n, unsigned flags, std::vector<uint64_t> range = {}) {
        return runOnIds<Quantile>(VAKquantile, rows, n, flags, range);
    };
    const unsigned ends = TQFfirst | TQFlast;
    const char *ten = "9; 0; 3; 2; 1; 4; 8; 7; 5; 6";
    // Ten rows cut in four have their marks at 2.5, 5 and 7.5, and the rows 2, 5 and 7 are due:
    // the nearest position, halves rounded down. The flags add the first and the last row.
    EXPECT_EQ(divide(ten, 4, ends), "0; 2; 5; 7; 9");
    EXPECT_EQ(divide(ten, 4, 0), "2; 5; 7");
    EXPECT_EQ(divide(ten, 4, TQFhasrange, {2}), "5");
    // The range picks among the inner quantiles, while the flag for the last row still adds the 9.
    EXPECT_EQ(divide(ten, 4, TQFhasrange | TQFlast, {2}), "5; 9");
    EXPECT_EQ(divide(ten, 4, ends | TQFneedtransform), "0; 52; 73; 94");
    EXPECT_EQ(divide(ten, 0, ends), "0; 9");
    // With fewer rows than divisions rows repeat: the marks 0.75, 1.5 and 2.25 give the positions
    // 1, 1 and 2, besides the ends 0 and 2.
    EXPECT_EQ(divide("2; 0; 1", 4, ends), "0; 1; 1; 2; 2");
    EXPECT_EQ(divide("2; 0; 1", 4, ends | TQFdedup), "0; 1; 2");
    // The flag makes the activity take the input as sorted, so the ends are the 2 and the 1 as
    // they came.
    EXPECT_EQ(divide("2; 0; 1", 1, ends | TQFlocalsorted), "2; 1");
    // Without rows the default 77 stands in for the quantiles 0, 1 and 2.
    EXPECT_EQ(divide("", 2, ends), "77; 77; 77");
    EXPECT_EQ(divide("3; 1 | 5 | 8; 9; 7", 2, TQFlast), "3; 3 | 5; 5 | 8; 9");
    EXPECT_EQ(divide("3; 1 | 5", 1, 0), "");
}

TEST(Quantile, TransformsARowOfTheInputWhenThatIsEmpty)
{
    static const Owned<IOutputMetaData> name(createRecordMeta("string3 name"));
    struct Names : CVundArgOf<IHVundQuantileArg>
    {
        Names() : CVundArgOf(name.get()) {}
        unsigned getFlags() override { return TQFneedtransform; }
        // This order was built for pairs but fits here, as the id is also an unsigned4 at the
        // start of the row.
        ICompare *queryRowCompare() override { return byKey(); }
        size32_t transform(ARowBuilder &out, const void *row, uint64_t) override
        {
            return RtlRowWriter(out, *queryOutputMeta()->queryTypeInfo()).put(std::to_string(idOf(row))).finish();
        }
    };
    const auto divide = [](const char *rows) {
        return runActivity(VAKquantile, [] { return new Names; }, {{"unsigned4 id; string1 name", rows}});
    };
    EXPECT_EQ(divide("7,a; 5,b; 6,c"), "6");
    // The output layout has no id, so the default row given to transform must have the layout of
    // the input. Its id 0 becomes the text "0".
    EXPECT_EQ(divide(""), "0");
}

// ---- The first rows ----------------------------------------------------------------------------------------------

struct TopN : CVundArgOf<IHVundTopNArg>
{
    TopN(IOutputMetaData *meta, int64_t limit, int best) : CVundArgOf(meta), limit(limit), best(best) {}
    ICompare *queryRowCompare() override { return byKey(); }
    int64_t getLimit() override { return limit; }
    bool hasBest() override { return best >= 0; }
    // Negative for a key that would come before the best, zero for one equal to it. A best below 0
    // stands for none, see hasBest().
    int compareBest(const void *row) override { return int(idOf(row)) - best; }
    const int64_t limit;
    const int best;
};

TEST(TopN, GivesTheFirstOfEachGroup)
{
    auto top = [](const char *rows, int64_t limit, int best = -1) {
        return runOnPairs<TopN>(VAKtopn, rows, limit, best);
    };
    EXPECT_EQ(top("5,a; 1,b; 4,c; 1,d; 2,e; 2,f", 3), "1,b; 1,d; 2,e");
    EXPECT_EQ(top("5,a; 1,b | 3,c", 2), "1,b; 5,a | 3,c");
    EXPECT_EQ(top("5,a; 1,b", 0xFFFFFFFF), "1,b; 5,a");
    EXPECT_EQ(top("5,a; 1,b", 0), "");
    EXPECT_EQ(top("1,a; 1,b; 0,c", 2, 1), "1,a; 1,b") << "the last row is not read";
    // Once two rows equal the best, the rest of the group is skipped uncompared. Reading 0,c or
    // 0,g would raise the error of the next case.
    EXPECT_EQ(top("1,a; 1,b; 0,c | 2,d; 1,e; 1,f; 0,g", 2, 1), "1,a; 1,b | 1,e; 1,f");
    EXPECT_EQ(top("2,a; 0,b; 0,c", 2, 1), "ERROR 1435: TOPN: row found that exceeds the best value");
}

TEST(TopN, GivesThousandsOfRowsInTheOrderOfAStableSort)
{
    // The fixed seed gives the same rows in every run. With 20 keys there are hundreds of equal
    // ones, with 3000 about three of each, and the rising mark records the input order.
    std::mt19937 random(35);
    for (const unsigned numKeys : {20u, 3000u}) {
        std::vector<std::pair<unsigned, unsigned>> rows; // key and mark
        std::string text;
        for (unsigned i = 0; i < 9000; ++i) {
            rows.emplace_back(unsigned(random() % numKeys), i);
            text += (i ? "; " : "") + std::to_string(rows.back().first) + "," + std::to_string(i);
        }
        for (const size_t limit : {1001, 1500, 9000, 9001})
            for (const int best : {-1, 0}) {
                std::vector<std::pair<unsigned, unsigned>> first = rows;
                std::stable_sort(first.begin(), first.end(),
                                 [](const auto &left, const auto &right) { return left.first < right.first; });
                first.resize(std::min(limit, first.size()));
                std::string expected;
                for (const auto &[key, mark] : first)
                    expected += (expected.empty() ? "" : "; ") + std::to_string(key) + "," + std::to_string(mark);
                EXPECT_EQ(runOnPairs<TopN>(VAKtopn, text.c_str(), int64_t(limit), best), expected) << limit;
            }
    }
    // Makes 1001 rows with key 1, exactly the limit. The 2,a in front must be pushed out again,
    // and the 0,c behind would be an error if it were read.
    std::string best = "1,a";
    for (unsigned i = 0; i < 1000; ++i)
        best += "; 1,b";
    EXPECT_EQ(runOnPairs<TopN>(VAKtopn, ("2,a; " + best + "; 0,c").c_str(), 1001, 1), best)
        << "the last row is not read";
}

} // namespace
