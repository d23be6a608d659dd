// The logger of a request: what it keeps for the reply, and what it knows of the slowest activities.

#include "kzn/kzn/settings.h"
#include "platform/runtime/textwriters.h"
#include "tests/kzncontext/support.h"

using testing::HasSubstr;
using testing::Not;

namespace {
// Lines logged while interception is on are kept and written as XML, and keptLines fetches them
// without indentation so that tests can compare plain text. Further tests send a line through its
// serialized form, rank activities by their local execution time, and compare two ways of adding
// up the same runs. The ranking depends on the global minimumInterestingActivityCycles, which its
// test sets first.
std::string keptLines(const ContextLogger &logger)
{
    CommonXmlWriter writer(XWFnoindent);
    logger.writeXML(writer);
    return writer.str();
}

TEST(RequestLogger, KeepsLinesOnlyWhileInterceptionIsOn)
{
    StringContextLogger logger("p");
    logger.CTXLOG("lost");
    EXPECT_EQ(keptLines(logger), "");
    logger.setIntercept(true);
    logger.CTXLOG("<%d>", 1);
    // A category outside the known ones must still give a line, named UNKNOWN.
    logger.CTXLOGa(TracingCategory(7), MCdebug, 0, "q", "odd");
    Owned<IException> failure(makeError(1301, "bad key"));
    logger.CTXLOGae(failure.get(), "f", 7, "p", nullptr);
    // Without an exception the line consists of ERROR alone.
    logger.CTXLOGae(nullptr, nullptr, 0, "p", nullptr);
    std::string kept = keptLines(logger);
    EXPECT_THAT(kept, HasSubstr("<Category>TRACE</Category><Channel>0</Channel><Time>0.0"));
    EXPECT_THAT(kept, HasSubstr("<Prefix>p</Prefix><Text>&lt;1&gt;</Text>"));
    EXPECT_THAT(kept, HasSubstr("<Category>UNKNOWN</Category>"));
    EXPECT_THAT(kept, HasSubstr("<Text>ERROR: 1301: f(7) : bad key</Text>"));
    EXPECT_THAT(kept, HasSubstr("<Text>ERROR</Text>"));
}

TEST(RequestLogger, LinesTravelBetweenNodes)
{
    MemoryBuffer sent;
    // The time is in milliseconds and written as seconds, so 65001 becomes 65.001.
    LogItem(LOG_ERROR, "agent", 65001, 3, "text").serialize(sent);
    CommonXmlWriter writer(XWFnoindent);
    LogItem(sent).writeXML(writer);
    EXPECT_STREQ(writer.str(), "<Log><Category>ERROR</Category><Channel>3</Channel><Time>65.001</Time>"
                               "<Prefix>agent</Prefix><Text>text</Text></Log>");
    MemoryBuffer cut(sent.length() - 5, sent.toByteArray());
    // The item needs a name, as LogItem(cut) by itself would declare a variable called cut.
    EXPECT_EQ(codeOf([&] { LogItem item(cut); }), errorBadData);
}

TEST(RequestLogger, KnowsTheFiveSlowestActivities)
{
    minimumInterestingActivityCycles = msToCycles(10);
    StringContextLogger logger;
    auto merge = [&](unsigned id, unsigned ms) {
        CRuntimeStatisticCollection stats(allStatistics);
        stats.add(StCycleLocalExecuteCycles, msToCycles(ms));
        logger.mergeStats(id, stats);
    };
    auto text = [&] {
        StringBuffer out;
        return std::string(logger.getStats(out).text());
    };
    merge(0, 500); // no activity
    merge(9, 1);   // too fast to be of interest
    EXPECT_THAT(text(), Not(HasSubstr("slowestActivities")));
    // Activities 1 to 6 get 20 to 70 ms. Five places go to 6 down to 2, so activity 1 with 20 ms
    // drops out.
    for (unsigned id = 1; id <= 6; ++id)
        merge(id, id * 10 + 10);
    // It ties with activity 2 at 30 ms, and a tie does not displace the one already listed.
    merge(7, 30); // no slower than the fifth
    EXPECT_THAT(text(), HasSubstr("slowestActivities={ ids=[6,5,4,3,2] times=["));
    // reset leaves the list of slowest activities in place.
    logger.reset();
    EXPECT_THAT(text(), HasSubstr("ids=[6,"));
}

TEST(RequestLogger, AddsRunsOfActivitiesAsStatisticsOfThem)
{
    const uint64_t now = cycleCount();
    ActivityFigures early{900, 800, 70, 600, 5, now - msToCycles(3000), now - msToCycles(2000), 4, 1, 2};
    ActivityFigures late = early;
    late.firstRow = now;
    CRuntimeStatisticCollection others(allStatistics);
    others.add(StNumIndexSeeks, 3);

    StringContextLogger quick, plain;
    // The earliest first row comes in the middle, so neither the first nor the last run may simply
    // win.
    for (const ActivityFigures &run : {late, early, late}) {
        quick.addRun(1, run, others);
        // The qualified call bypasses the override and runs the base's own addRun, which serves as
        // the yardstick.
        plain.IContextLogger::addRun(1, run, others);
    }
    for (unsigned i = 0; i < allStatistics.count(); ++i) {
        const StatisticKind kind = allStatistics.kindAt(i);
        EXPECT_NEAR(double(quick.queryStats().get(kind)), double(plain.queryStats().get(kind)), 10)
            << queryStatisticName(kind);
    }
    // Three runs add 3 seeks each.
    EXPECT_EQ(quick.queryStats().get(StNumIndexSeeks), 9u);
}
} // namespace
