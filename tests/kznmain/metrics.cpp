/*
 * Notes queries in slaQueryStats and logs a message, then reads the results back by name or as XML
 * through a metrics manager. slaQueryStats is global, and the first test expects it to be empty at
 * the start.
 */
#include "kzn/kznmain/metrics.h"
#include "platform/observe/log.h"
#include <gtest/gtest.h>
#include <string>

static std::string report(IQuirnMetricsManager &manager)
{
    StringBuffer xml;
    return manager.getMetrics(xml).text();
}

TEST(Metrics, QueriesOfOneClass)
{
    Owned<IQuirnMetricsManager> manager(createQuirnMetricsManager());
    EXPECT_EQ(manager->getValue("slaQueryMinTime"), 0);
    EXPECT_EQ(manager->getValue("slaQueryAverageTime"), 0);
    // The average is a whole number: (20 + 10 + 31) / 3 = 20. Only the query of 31 ms counts as
    // failed.
    for (unsigned ms : {20, 10, 31}) {
        slaQueryStats.noteActive();
        slaQueryStats.noteQuery(ms == 31, ms);
    }
    // This query is left unfinished, so one stays active throughout.
    slaQueryStats.noteActive();

    auto expectValues = [&](int64_t count, int64_t average, int64_t failed, int64_t least, int64_t most) {
        EXPECT_EQ(manager->getValue("slaQueryCount"), count);
        EXPECT_EQ(manager->getValue("slaQueryAverageTime"), average);
        EXPECT_EQ(manager->getValue("slaQueryFailed"), failed);
        EXPECT_EQ(manager->getValue("slaQueryActive"), 1);
        EXPECT_EQ(manager->getValue("slaQueryMinTime"), least);
        EXPECT_EQ(manager->getValue("slaQueryMaxTime"), most);
    };
    expectValues(3, 20, 1, 10, 31);
    manager->resetMetrics();
    // The reset clears what has been counted but not the running query, so slaQueryActive is still
    // 1.
    expectValues(0, 0, 0, 0, 0);
    // Finishes the open query and begins another, so the active count returns to 1. The least time
    // must be 7, not the 0 shown after the reset.
    slaQueryStats.noteQuery(true, 7);
    slaQueryStats.noteActive();
    expectValues(1, 7, 1, 7, 7);
}

TEST(Metrics, ReportHoldsEveryMetricOnce)
{
    Owned<IQuirnMetricsManager> manager(createQuirnMetricsManager());
    std::string before = report(*manager);
    EXPECT_EQ(before.find("<Metrics>\n"), 0u);
    EXPECT_EQ(std::count(before.begin(), before.end(), '\n'), 52);

    manager->addUserMetric("restarts", "disk (full|failed)");
    manager->addUserMetric("a<b", "x");
    // The message matches "disk (full|failed)" once and holds no "x", hence the values 1 and 0
    // below.
    logMessage(MCdebug, 0, "the disk failed");
    std::string after = report(*manager);
    EXPECT_NE(after.find(" <Metric name=\"restarts\" value=\"1\"/>\n"), std::string::npos) << after;
    EXPECT_NE(after.find(" <Metric name=\"a&lt;b\" value=\"0\"/>\n"), std::string::npos) << after;
    EXPECT_EQ(std::count(after.begin(), after.end(), '\n'), 53);

    manager->resetMetrics();
    EXPECT_EQ(manager->getValue("restarts"), 0);
    // An unknown name gives 0, not an error.
    EXPECT_EQ(manager->getValue("unheard-of"), 0);
}
