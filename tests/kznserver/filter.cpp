/*
 * Tests the activities that pass on some of their input's rows: by a condition on a row or a
 * group, by position, by proportion or by number. Most tests give a small helper to runOnIds and
 * compare the text of the result, in which "|" separates groups. The seeks need more: a sorted
 * source and a sink of their own stand around the filter, so that the sink can ask for a row at or
 * beyond an id and show what comes back.
 */
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"
#include "tests/kznserver/ids.h"

// Filters and selections.

namespace {

struct Odd : CVundArgOf<IHVundFilterArg>
{
    Odd(IOutputMetaData *meta, bool any) : CVundArgOf(meta), any(any) {}
    bool canMatchAny() override { return any; }
    // An id of 0 stands for a failure in the query's code. It is a standard exception, so the
    // filter test can see it reported as error 1413 with the activity's name.
    bool accepts(const void *row) override
    {
        if (!idOf(row))
            throw std::invalid_argument("zero");
        return idOf(row) % 2;
    }
    const bool any;
};

TEST(Filter, LeavesOutEmptyGroups)
{
    auto odd = [](const char *rows, bool any = true) { return runOnIds<Odd>(VAKfilter, rows, any); };
    EXPECT_EQ(odd("1; 2; 3; 4; 5"), "1; 3; 5");
    // The second and fourth groups lose all their rows, and their separators must go with them: no
    // empty group may appear between 1 and 7.
    EXPECT_EQ(odd("1; 2 | 4; 6 | 8; 7 | 2"), "1 | 7");
    EXPECT_EQ(odd("2 | 4"), "");
    EXPECT_EQ(odd(""), "");
    // Both ids are odd, so only the answer of canMatchAny can keep them out.
    EXPECT_EQ(odd("1; 3", false), "");
    EXPECT_EQ(odd("1; 0"), "ERROR 1413: zero (in filter 100)");
}

TEST(Filter, DoesNotStartItsInputWhenNothingCanMatch)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='filter' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    // The failure comes after the row, so reading the input to its end would turn the empty result
    // into an error. The statistics below show more: the input was not even started.
    graph.rows(1, idLayout, "1").failure(1, 9, "must not be read");
    graph.helper(2, [] { return new Odd(idMeta(), false); });
    EXPECT_EQ(graph.run(), "");
    EXPECT_NE(graph.statistics().find("e2_0:NumStarts"), std::string::npos);
    EXPECT_EQ(graph.statistics().find("e1_0:NumStarts"), std::string::npos);
}

struct SmallSum : CVundArgOf<IHVundFilterGroupArg>
{
    using CVundArgOf::CVundArgOf;
    // Judges the group as a whole from all its rows. Sums of 10 and more are refused, so "9; 1" is
    // dropped while a single 9 would stay.
    bool accepts(unsigned count, const void **rows) override
    {
        unsigned sum = 0;
        for (unsigned i = 0; i < count; ++i)
            sum += idOf(rows[i]);
        return sum < 10;
    }
};

TEST(FilterGroup, KeepsOrDropsWholeGroups)
{
    auto small = [](const char *rows) { return runOnIds<SmallSum>(VAKfiltergroup, rows); };
    EXPECT_EQ(small("1; 2 | 9; 1 | 4 | 5; 5; 5"), "1; 2 | 4");
    EXPECT_EQ(small("10 | 11"), "");
    EXPECT_EQ(small("1; 2; 3"), "1; 2; 3");
}

// ---- Seeks -------------------------------------------------------------------------------------------------------

/// Sorted rows that can be sought.
class SortedSource : public CQuirnServerActivity
{
public:
    // The text is kept as a pointer and parsed at each start, so it must outlive the graph.
    SortedSource(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                 const char *text)
        : CQuirnServerActivity(ctx, factory, probeManager), text(text)
    {
        // The stepping description refers to fields, which is declared before it and thus built
        // earlier and destroyed later.
        stepping.init(&fields, false);
    }
    IOutputMetaData *queryOutputMeta() const override { return idMeta(text); }
    IInputSteppingMeta *querySteppingMeta() override { return &stepping; }
    const void *nextRow() override { return next < rows.length() ? link(rows.item(next++)) : nullptr; }
    // Skips forward from the current place and never back, so ids must ascend. Group ends are null
    // entries and are skipped before idOf could touch them. Only the id is compared, whatever
    // numFields says, and the flag for a complete match stays as the caller set it.
    const void *nextRowGE(const void *seek, unsigned numFields, bool &, const SmartStepExtra &) override
    {
        while (next < rows.length() && (!rows.item(next) || idOf(rows.item(next)) < idOf(seek)))
            ++next;
        return nextRow();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        // A graph runs more than once with the same activity, so each start drops the old rows and
        // returns to the first.
        rows.clear();
        next = 0;
        Owned<IEngineRowAllocator> allocator(createRowAllocator(queryOutputMeta()));
        parseRows(rows, *allocator, text);
    }

private:
    // The array keeps its own reference to the row, while the reader releases what it gets.
    // Without the extra link the row would be freed twice.
    static const void *link(const void *row)
    {
        quirnmem::linkRow(row);
        return row;
    }

    const char *const text;
    RtlSteppingMeta fields{*idMeta()->queryTypeInfo(), "id"};
    CSteppingMeta stepping;
    quirnmem::RowArray rows;
    size_t next = 0;
};

/// Seeks 3, then reads on. Mismatches come with a "~".
class Seeker : public CQuirnServerActivity
{
public:
    Seeker(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
           unsigned flags, std::string &out)
        : CQuirnServerActivity(ctx, factory, probeManager), flags(flags), out(out)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        // Each run writes the same text again; without this the result would hold the reads of
        // both runs.
        out.clear();
        start(parentExtractSize, parentExtract, false);
        // The number itself serves as the row to seek, as a row of ids begins with these 4 bytes.
        unsigned three = 3;
        // Makes four reads whatever comes back. A "-" may be a group end or the end of the rows,
        // so a row can still follow it.
        for (unsigned i = 0; i < 4; ++i) {
            bool complete = true;
            quirnmem::OwnedRow row(i ? inputStream->nextRow()
                                     : inputStream->nextRowGE(&three, 1, complete, SmartStepExtra(flags)));
            out += (complete ? " " : " ~") + (row ? std::to_string(idOf(row.get())) : "-");
        }
        stop();
    }
    const void *nextRow() override { return nullptr; }

private:
    const unsigned flags;
    std::string &out;
};

// Builds source, tested activity and Seeker, and returns what the Seeker read or, if the graph
// failed, the error text. The Seeker writes to a local string by reference, which is sound as the
// graph ends within this function.
std::string seek(const char *kind, const char *rows, HelperMaker helper, unsigned flags)
{
    std::string out;
    TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='" + std::string(kind) +
                     "'/><Activity id='3' kind='sideeffect' in='2'/>")
                        .c_str());
    graph.activity(1, [=](auto... with) { return new SortedSource(with..., rows); });
    graph.helper(2, std::move(helper));
    graph.activity(
        3, [&](auto... with) { return new Seeker(with..., flags, out); }, true);
    std::string failure = graph.run();
    return failure.empty() ? out : failure;
}

TEST(Filter, SeeksThroughItsInput)
{
    auto seekOdd = [](const char *rows, unsigned flags) {
        return seek(
            "filter", rows, [=] { return new Odd(idMeta(rows), true); }, flags);
    };
    EXPECT_EQ(seekOdd("1; 2; 3; 4; 5", 0), " 3 5 - -");
    // The source answers the seek for 3 with 4, which is even. The filter must go on to 5 by
    // itself.
    EXPECT_EQ(seekOdd("1; 2; 4; 5; 7", 0), " 5 7 - -");
    EXPECT_EQ(seekOdd("1; 2; 4; 5; 7", SSEFreturnMismatches), " ~4 5 7 -"); // rejected, and beyond 3
    EXPECT_EQ(seekOdd("1; 2", 0), " - - - -");

    auto seekSmall = [](const char *rows) {
        return seek(
            "filtergroup", rows, [=] { return new SmallSum(idMeta(rows)); }, 0);
    };
    // The seek lands in the second group, whose sum is 7. The "-" between 4 and 5 is the end of
    // that group.
    EXPECT_EQ(seekSmall("1; 2 | 3; 4 | 5"), " 3 4 - 5");
    // The group "4; 9" has a sum of 13 and is dropped whole, so the seek is answered from the last
    // group.
    EXPECT_EQ(seekSmall("1; 2 | 4; 9 | 9"), " 9 - - -");
}

// ---- Selections --------------------------------------------------------------------------------------------------

struct FirstN : CVundArgOf<IHVundFirstNArg>
{
    FirstN(IOutputMetaData *meta, uint64_t limit, uint64_t skip) : CVundArgOf(meta), limit(limit), skip(skip) {}
    uint64_t getLimit() override { return limit; }
    uint64_t getSkip() override { return skip; }
    const uint64_t limit, skip;
};

TEST(FirstN, SkipsAndLimitsInEachGroup)
{
    auto choose = [](const char *rows, uint64_t limit, uint64_t skip = 0) {
        return runOnIds<FirstN>(VAKfirstn, rows, limit, skip);
    };
    EXPECT_EQ(choose("1; 2; 3; 4; 5; 6; 7", 3, 2), "3; 4; 5");
    EXPECT_EQ(choose("1; 2; 3", 0), "");
    EXPECT_EQ(choose("1; 2; 3", 3), "1; 2; 3");
    // The largest limit plus a skip of 1 would wrap to 0 in 64 bits, and then nothing would be
    // returned.
    EXPECT_EQ(choose("1; 2; 3", ~uint64_t(0), 1), "2; 3");
    // Skip and limit begin anew in each group. The second group has just the two rows that are
    // skipped, so it vanishes with its separator.
    EXPECT_EQ(choose("1; 2; 3; 4 | 5; 6 | 7; 8; 9", 1, 2), "3 | 9");
    EXPECT_EQ(choose("1; 2 | 3; 4; 5 | 6", 2), "1; 2 | 3; 4 | 6");
}

TEST(FirstN, ReadsNoFurtherThanItReturns)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='firstn' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    // The failure waits behind row 2. With a limit of 2, asking for one row more would replace the
    // result by an error.
    graph.rows(1, idLayout, "1; 2").failure(1, 9, "read too far");
    graph.helper(2, [] { return new FirstN(idMeta(), 2, 0); });
    EXPECT_EQ(graph.run(), "1; 2");
}

struct Sample : CVundArgOf<IHVundSampleArg>
{
    Sample(IOutputMetaData *meta, unsigned n, unsigned which) : CVundArgOf(meta), n(n), which(which) {}
    unsigned getProportion() override { return n; }
    unsigned getSampleNumber() override { return which; }
    const unsigned n, which;
};

TEST(Sample, KeepsOneInEveryN)
{
    auto sample = [](const char *rows, unsigned n, unsigned which) {
        return runOnIds<Sample>(VAKsample, rows, n, which);
    };
    EXPECT_EQ(sample("1; 2; 3; 4; 5; 6; 7", 3, 2), "2; 5");
    EXPECT_EQ(sample("1; 2; 3; 4", 3, 0), "1; 4");
    // The count starts again in each group. Counting on across the groups would have kept 4 as
    // well, the fourth row of all.
    EXPECT_EQ(sample("1; 2; 3 | 4 | 5; 6", 2, 2), "2 | 6");
}

struct Enth : CVundArgOf<IHVundEnthArg>
{
    Enth(IOutputMetaData *meta, uint64_t numerator, uint64_t denominator, unsigned which)
        : CVundArgOf(meta), numerator(numerator), denominator(denominator), which(which)
    {
    }
    uint64_t getNumerator() override { return numerator; }
    uint64_t getDenominator() override { return denominator; }
    unsigned getSampleNumber() override { return which; }
    const uint64_t numerator, denominator;
    const unsigned which;
};

TEST(Enth, KeepsAFraction)
{
    const std::string nine = listIds(1, 9);
    auto enth = [&](uint64_t numerator, uint64_t denominator, unsigned which) {
        return runOnIds<Enth>(VAKenth, nine.c_str(), numerator, denominator, which);
    };
    EXPECT_EQ(enth(1, 3, 1), "3; 6; 9");
    EXPECT_EQ(enth(1, 3, 2), "2; 5; 8");
    // The result is that of a running total which gives a row when it reaches 3 and then drops by
    // 3: 2 is too small, 4 gives row 2 and leaves 1, and 3 gives row 3.
    EXPECT_EQ(enth(2, 3, 1), "2; 3; 5; 6; 8; 9");
    // A denominator of 0 must not lead to a division; all rows are kept.
    EXPECT_EQ(enth(1, 0, 1), nine);
}

struct SelectN : CVundArgOf<IHVundSelectNArg>
{
    SelectN(IOutputMetaData *meta, uint64_t n) : CVundArgOf(meta), n(n) {}
    uint64_t getRowToSelect() override { return n; }
    size32_t createDefault(ARowBuilder &out) override { return writeId(out, 99); }
    const uint64_t n;
};

TEST(SelectN, GivesTheRowOrTheDefault)
{
    // Indexed by the number asked for. Rows count from 1, so 0 and 4 both miss the three rows and
    // give the default.
    const std::string expected[] = {"99", "5", "6", "7", "99"};
    // The second input has the same rows in two groups: the count runs on over the group end.
    for (uint64_t n = 0; n < 5; ++n)
        for (const char *rows : {"5; 6; 7", "5 | 6; 7"})
            EXPECT_EQ(runOnIds<SelectN>(VAKselectn, rows, n), expected[n]) << n << " of " << rows;
    EXPECT_EQ(runOnIds<SelectN>(VAKselectn, "", uint64_t(1)), "99");
}

} // namespace
