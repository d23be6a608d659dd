/*
 * Runs small graphs around the funnel, which joins several inputs into one, and compares their
 * text outcome with what is expected. In ordered mode the inputs follow one another, so the text
 * is compared as it is; in unordered mode rows mix, so the text is cut into parts and sorted
 * first. Funnel, TwoBehind and the source classes are handed to a graph by activity id, and the
 * graph makes them from lambdas when it needs them. The two source classes are slow or endless on
 * purpose, to show what happens to an input whose reader has had enough.
 */
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "tests/kznserver/loopgraphs.h"

#include <algorithm>
#include <thread>

namespace {

struct Funnel : CVundArgOf<IHVundFunnelArg>
{
    Funnel(IOutputMetaData *meta, bool ordered) : CVundArgOf(meta), ordered(ordered) {}
    bool isOrdered() override { return ordered; }
    const bool ordered;
};

// The funnel's output format has to fit its inputs, so a '|' in one of the texts is enough to make
// the output grouped.
std::string concat(bool ordered, const std::vector<TestRows> &inputs)
{
    bool grouped = false;
    for (const TestRows &rows : inputs)
        grouped |= strchr(rows.text, '|') != nullptr;
    return runActivity(
        VAKfunnel, [=] { return new Funnel(idMeta(grouped ? "|" : ""), ordered); }, inputs);
}

TEST(Concat, GivesItsInputsInOrder)
{
    // The empty input in the middle leaves no trace, not even a second separator.
    EXPECT_EQ(concat(true, {{idLayout, "1; 2"}, {idLayout, ""}, {idLayout, "3"}}), "1; 2; 3");
    // The end of an input ends its group too: 3 and 4 come from different inputs and must not
    // merge into one group.
    EXPECT_EQ(concat(true, {{idLayout, "1; 2 | 3"}, {idLayout, "4 | 5"}}), "1; 2 | 3 | 4 | 5");
    EXPECT_EQ(concat(true, {}), "");
}

struct TwoBehind : CVundArgOf<IHVundFirstNArg>
{
    explicit TwoBehind(unsigned skip) : CVundArgOf(idMeta()), skip(skip) {}
    uint64_t getLimit() override { return 2; }
    uint64_t getSkip() override { return skip; }
    const unsigned skip;
};

// The inputs hold 2, 0, 3 and 1 rows. With skip 1 the page is 2 and 3, so it begins in the first
// input, passes the empty one and ends in the third. With skip 5 only row 6 is left, and from skip
// 6 on the range is reversed, as in listIds(7, 6), for a page without rows.
TEST(Concat, PassesOverRowsOfSeveralInputs)
{
    for (unsigned skip = 0; skip < 8; ++skip) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='inlinetable'/>"
                        "<Activity id='5' kind='funnel' in='1,2,3,4'/><Activity id='6' kind='firstn' in='5'/>"
                        "<Activity id='7' kind='workunitwrite' in='6'/>");
        graph.rows(1, idLayout, "1; 2").rows(2, idLayout, "").rows(3, idLayout, "3; 4; 5").rows(4, idLayout, "6");
        graph.helper(5, [] { return new Funnel(idMeta(), true); });
        graph.helper(6, [=] { return new TwoBehind(skip); });
        EXPECT_EQ(graph.run(), listIds(skip + 1, std::min(skip + 2, 6u))) << skip;
    }
}

/// The parts between the separators, sorted. The outcome of two runs may differ in their order alone.
std::vector<std::string> parts(const std::string &text, const std::string &separator)
{
    // Duplicates are kept, so a row that is lost or given twice still shows up in a comparison.
    std::vector<std::string> found;
    // For "7 | 8" the first part ends at 1 and the next begins at 4; no separator follows, so
    // `end` becomes 5 and `at` 8, which ends the loop. An empty text gives one empty part. The
    // separator must not be empty, or `at` would stand still.
    for (size_t at = 0, end; at <= text.size(); at = end + separator.size()) {
        end = std::min(text.find(separator, at), text.size());
        found.push_back(text.substr(at, end - at));
    }
    std::sort(found.begin(), found.end());
    return found;
}

/// Never finds a row. It must not be stopped while it looks for one.
class BusySource : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    const void *nextRow() override
    {
        // Clears the flag when nextRow() is left by an exception, which is its only way out.
        struct Looking
        {
            explicit Looking(std::atomic<bool> &is) : is(is) { is = true; }
            ~Looking() { is = false; }
            std::atomic<bool> &is;
        } looking(isLooking);
        for (;;)
            checkAbort();
    }
    void stop() override
    {
        // The stop may come from another thread than the one in nextRow(), hence the atomic flag.
        EXPECT_FALSE(isLooking);
        CQuirnServerActivity::stop();
    }

private:
    std::atomic<bool> isLooking{false};
};

// Input 2 never returns from nextRow() by itself. The run can only end with "7" if the funnel gets
// that reader out of its loop first, and stops the input after that.
TEST(Concat, StopsInputsThatAreBusy)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='4' kind='funnel' in='1,2'/><Activity id='5' kind='sort' in='4'/>"
                    "<Activity id='6' kind='workunitwrite' in='5'/>");
    graph.rows(1, idLayout, "7").activity(2, [](auto... with) { return new BusySource(with...); });
    graph.helper(4, [] { return new Funnel(idMeta(), false); }).activity(5, firstRows(1));
    EXPECT_EQ(graph.run(), "7");
}

/// Takes its time for the first row, and would end early for a reader who gives up.
class SlowSource : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    const void *nextRow() override
    {
        // Only the first row is delayed, by up to 50 sleeps of a millisecond. Meanwhile
        // checkAbort() can end the source, which would cost the other reader of the splitter its
        // rows.
        for (unsigned waited = 0; !numGiven && waited < 50; ++waited) {
            sleepMs(1);
            checkAbort();
        }
        if (numGiven == 3)
            return nullptr;
        RtlDynamicRowBuilder builder(allocator.get());
        return builder.finish(writeId(builder, ++numGiven));
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        allocator.take(createRowAllocator(idMeta()));
        // A graph is run more than once, and each start must give 1, 2, 3 again.
        numGiven = 0;
    }

private:
    unsigned numGiven = 0;
    Owned<IEngineRowAllocator> allocator;
};

// In the first graph the funnel's reader gives up after 7, but activity 7 still needs rows 1 to 3
// from the same splitter, so the source must go on. In the second graph nobody outside the funnels
// reads the splitter, so the endless source has to be aborted or the run would hang.
TEST(Concat, ReadersThatGiveUpLeaveASplitToOthers)
{
    TestGraph shared("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                     "<Activity id='3' kind='split' in='2'/><Activity id='4' kind='funnel' in='1,3:0'/>"
                     "<Activity id='5' kind='sort' in='4'/><Activity id='6' kind='workunitwrite' in='5'/>"
                     "<Activity id='7' kind='workunitwrite' in='3:1'/>");
    shared.rows(1, idLayout, "7").activity(2, [](auto... with) { return new SlowSource(with...); });
    shared.helper(3, [] { return new TwoWays; }).helper(4, [] { return new Funnel(idMeta(), false); });
    shared.activity(5, firstRows(1));
    EXPECT_EQ(shared.run(), "7 / 1; 2; 3");

    // Both of its readers are behind the funnel
    TestGraph own("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                  "<Activity id='3' kind='split' in='2'/><Activity id='8' kind='funnel' in='3:0,3:1'/>"
                  "<Activity id='4' kind='funnel' in='1,8'/><Activity id='5' kind='sort' in='4'/>"
                  "<Activity id='6' kind='workunitwrite' in='5'/>");
    own.rows(1, idLayout, "7").activity(2, [](auto... with) { return new BusySource(with...); });
    for (unsigned funnel : {4, 8})
        own.helper(funnel, [] { return new Funnel(idMeta(), false); });
    own.helper(3, [] { return new TwoWays; }).activity(5, firstRows(1));
    EXPECT_EQ(own.run(), "7");
}

TEST(Concat, GivesRowsAsTheyArrive)
{
    // More than a reader may be ahead, so that readers wait too
    const std::string low = listIds(10001, 13000), high = listIds(50001, 53000);
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                    "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='funnel' in='1,2,3'/>"
                    "<Activity id='5' kind='workunitwrite' in='4'/>");
    graph.rows(1, idLayout, low.c_str()).rows(2, idLayout, "").rows(3, idLayout, high.c_str());
    graph.helper(4, [] { return new Funnel(idMeta(), false); });
    std::string rows = withoutSecondRun(graph.run());
    EXPECT_EQ(parts(rows, "; "), parts(low + "; " + high, "; "));
    std::string ofFirst;
    // Each id has five digits and "; " after it, so ids begin at every seventh character. Those of
    // the first input begin with 1, those of the third with 5.
    for (size_t at = 0; at < rows.size(); at += 7)
        if (rows[at] == '1')
            ofFirst += (ofFirst.empty() ? "" : "; ") + rows.substr(at, 5);
    EXPECT_EQ(ofFirst, low); // each input keeps its order
}

TEST(Concat, KeepsGroupsWhole)
{
    std::string first, second;
    // Groups have 1 to 7 rows in the first input and 1 to 5 in the second text. Group 8 is 80 and
    // 81 in one, 50080 to 50083 in the other. Cutting at " | " makes a whole group one part, so
    // rows of another input inside it would change the part.
    for (unsigned group = 0; group < 300; ++group) {
        first += (group ? " | " : "") + listIds(group * 10, group * 10 + group % 7);
        second += (group ? " | " : "") + listIds(50000 + group * 10, 50000 + group * 10 + group % 5);
    }
    std::string rows =
        withoutSecondRun(concat(false, {{idLayout, first.c_str()}, {idLayout, "7 | 8"}, {idLayout, second.c_str()}}));
    EXPECT_EQ(parts(rows, " | "), parts(first + " | 7 | 8 | " + second, " | "));
}

// In both modes the error replaces the outcome, and row 1 of the healthy input is not shown.
TEST(Concat, TellsTheFailureOfAnInput)
{
    for (bool ordered : {true, false}) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='funnel' in='1,2'/><Activity id='4' kind='workunitwrite' in='3'/>");
        graph.rows(1, idLayout, "1").rows(2, idLayout, "2").failure(2, 9, "broken");
        graph.helper(3, [=] { return new Funnel(idMeta(), ordered); });
        EXPECT_EQ(graph.run(), "ERROR 9: broken");
    }
}

} // namespace
