/*
 * Feeds queries to statistics aggregators through noteQuery and checks what the per-aggregator,
 * per-name and global reports give back. Raw records yield exact percentiles until they expire,
 * while hourly slots keep the counts afterwards. The raw reports find an aggregator by the name
 * given at its creation, so the tests use distinct names and keep the aggregator owned while they
 * read. The last test lets reports run while other threads create and release aggregators.
 */
#include "kzn/kznmain/querystats.h"
#include <atomic>
#include <gtest/gtest.h>
#include <numeric>
#include <thread>
#include <vector>

// A moment on 3 June 2024, as tm_year counts from 1900 and tm_mon from 0. The negative tm_isdst
// leaves daylight saving to mktime, so the hour is that of the local clock.
static time_t localTime(int hour, int minute, int second)
{
    tm local{};
    local.tm_year = 124;
    local.tm_mon = 5;
    local.tm_mday = 3;
    local.tm_hour = hour;
    local.tm_min = minute;
    local.tm_sec = second;
    local.tm_isdst = -1;
    return mktime(&local);
}

/// The counts of the hours that hold queries or lie between such, newest first.
static std::vector<int> hourlyCounts(const char *query)
{
    Owned<IPropertyTree> stats(getQueryRawStats(query, 0, time_t(1) << 40));
    std::vector<int> counts;
    for (IPropertyTree &hour : eachMatch(stats.get(), "Query/QueryStatsAggregateRecord"))
        counts.push_back(hour.readInt("countTotal"));
    return counts;
}

TEST(QueryStats, ExactWhileRawRecordsLastThenEstimated)
{
    time_t now = time(nullptr);
    for (unsigned expirySeconds : {3600u, 0u}) {
        Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("percentile", expirySeconds));
        // The unsigned counter must land exactly on 0 to end the loop, so the start has to be a
        // multiple of the step. Only the 1000 ms query is noted as failed.
        for (unsigned ms = 1000; ms; ms -= 10)
            aggregator->noteQuery(now, ms > 990, ms, 3, 5, 7);
        Owned<IPropertyTree> stats(aggregator->getStats(now - 60, now + 60));
        EXPECT_STREQ(stats->queryText("@id"), "percentile");
        EXPECT_EQ(stats->readInt("countTotal"), 100);
        EXPECT_EQ(stats->readInt("countFailed"), 1);
        EXPECT_EQ(stats->readInt("averageTimeMs"), 505);
        EXPECT_EQ(stats->readInt("averageMemUsed"), 3);
        EXPECT_EQ(stats->readInt("averageAgentsReplyLen"), 5);
        EXPECT_EQ(stats->readInt("averageBytesOut"), 7);
        EXPECT_EQ(stats->readInt("minTimeMs"), 10);
        EXPECT_EQ(stats->readInt("maxTimeMs"), 1000);
        // The 98th smallest of 10, 20 ... 1000 is 980. With an expiry of 0 no raw records are left
        // to sort, and the estimate comes out at 1000.
        EXPECT_EQ(stats->readInt("percentile97"), expirySeconds ? 980 : 1000);
        EXPECT_EQ(stats->readBool("percentile97/@estimate"), !expirySeconds);

        // The capitals check that the lookup by name ignores case.
        Owned<IPropertyTree> raw(getQueryRawStats("PERCENTILE", now - 60, now + 60));
        EXPECT_EQ(raw->countMatches("Query/QueryStatsRecord"), expirySeconds ? 100u : 0u);
    }
}

TEST(QueryStats, AlikeQueriesCountOneByOne)
{
    Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("alike", 3600));
    time_t now = time(nullptr);
    // Gives 90 times of 1, four of 50 (i = 0 to 30) and six of 30 (i = 40 to 90). The average is
    // 470 / 100 = 4 in whole numbers, and the four largest are 50, hence the percentile.
    for (int i = 0; i < 100; i++)
        aggregator->noteQuery(now, false, i % 10 ? 1 : i < 40 ? 50 : 30, 0, 0, 8);
    Owned<IPropertyTree> stats(aggregator->getStats(now - 60, now + 60));
    EXPECT_EQ(stats->readInt("countTotal"), 100);
    EXPECT_EQ(stats->readInt("averageTimeMs"), (90 + 4 * 50 + 6 * 30) / 100);
    EXPECT_EQ(stats->readInt("averageBytesOut"), 8);
    EXPECT_EQ(stats->readInt("percentile97"), 50);
    int counted = 0;
    Owned<IPropertyTree> raw(getQueryRawStats("alike", 0, now + 60));
    for (IPropertyTree &record : eachMatch(*raw, "Query/QueryStatsRecord"))
        counted += record.readInt("@count", 1);
    EXPECT_EQ(counted, 100);
    // In order of arrival the times form 20 runs, so fewer than 20 records means that equal
    // queries merge even when others came between them.
    EXPECT_LT(raw->countMatches("Query/QueryStatsRecord"), 20u);

    for (unsigned ms = 0; ms < 20000; ms++)
        aggregator->noteQuery(now, false, ms, 0, 0, 8);
    raw.take(getQueryRawStats("alike", 0, now + 60));
    // A report lists at most 10000 records and counts the rest as omitted; the earlier records may
    // add to the 10000 left over here.
    EXPECT_EQ(raw->countMatches("Query/QueryStatsRecord"), 10000u);
    EXPECT_GE(raw->readInt("Query/@omittedRecords"), 10000);
}

TEST(QueryStats, RecordsExpireAndTheirHoursStay)
{
    Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("expiring", 10));
    time_t now = time(nullptr);
    for (auto [start, bytes] : {std::pair{now - 60, 1u}, {now, 2u}, {now, 1u}, {now, 1u}}) {
        aggregator->noteQuery(start, false, 0, 0, 0, bytes);
        Owned<IPropertyTree>(aggregator->getStats(0, now)); // they are taken in one after another
    }
    Owned<IPropertyTree> raw(getQueryRawStats("expiring", 0, now + 60));
    EXPECT_EQ(raw->countMatches("Query/QueryStatsRecord"), 2u);
    // The record of a minute ago is past its 10 seconds. Of the other three, the two with 1 byte
    // share the second record.
    EXPECT_EQ(raw->readInt("Query/QueryStatsRecord[2]/@count"), 2);
    std::vector<int> hours = hourlyCounts("expiring");
    // Summed because a minute ago may belong to the previous hour.
    EXPECT_EQ(std::accumulate(hours.begin(), hours.end(), 0), 4);
}

TEST(QueryStats, OneSlotForEachHourWithoutGaps)
{
    Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("hours", 0));
    auto note = [&](time_t start) { aggregator->noteQuery(start, false, 1, 0, 0, 0); };
    note(localTime(10, 59, 59));
    note(localTime(11, 0, 0));
    note(localTime(13, 15, 0));
    EXPECT_EQ(hourlyCounts("hours"), (std::vector{1, 0, 1, 1}));
    note(localTime(8, 30, 0));
    note(localTime(12, 0, 0));
    // Hours 13 down to 8: noon fills its empty slot, and 8:30 extends the list backwards with a
    // zero for hour 9.
    EXPECT_EQ(hourlyCounts("hours"), (std::vector{1, 1, 1, 1, 0, 1}));

    Owned<IPropertyTree> stats(aggregator->getStats(localTime(11, 0, 0), localTime(13, 0, 0)));
    EXPECT_EQ(stats->readInt("countTotal"), 2);
}

TEST(QueryStats, SteppedClockStartsAfresh)
{
    Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("clock", 0));
    time_t day = 24 * 3600, start = localTime(12, 0, 0);
    // Thirty days make 720 hours plus the first slot. The leap to 2^40 seconds would need over 300
    // million slots, so the history is dropped instead, as it is on the way back to 0.
    for (auto [moment, slots] : {std::pair{start, 1u}, {start + 30 * day, 721u}, {time_t(1) << 40, 1u}, {0, 1u}}) {
        aggregator->noteQuery(moment, false, 1, 0, 0, 0);
        EXPECT_EQ(hourlyCounts("clock").size(), slots) << moment;
    }
}

TEST(QueryStats, ReportsWhileQueriesComeAndGo)
{
    time_t now = time(nullptr);
    auto countAll = [now] {
        return Owned<IPropertyTree>(getAllQueryStats(false, false, now - 60, now + 60))->readInt("Global/countTotal");
    };
    // Queries noted by earlier tests are in the global count too, so only the difference is
    // checked.
    const int before = countAll();
    std::atomic<bool> done{false};
    std::thread reader([&] {
        while (!done)
            Owned<IPropertyTree>(getAllQueryStats(true, false, now - 60, now + 60));
    });
    std::vector<std::thread> writers;
    for (int i = 0; i < 3; i++)
        writers.emplace_back([now] {
            for (int j = 0; j < 300; j++) {
                Owned<IQueryStatsAggregator> aggregator(createQueryStatsAggregator("passing", 3600));
                aggregator->noteQuery(now, false, 1, 0, 0, 0);
            }
        });
    for (auto &writer : writers)
        writer.join();
    done = true;
    reader.join();

    Owned<IPropertyTree> stats(getAllQueryStats(true, false, now - 60, now + 60));
    EXPECT_EQ(stats->countMatches("Query"), 0u) << "released queries are still listed";
    EXPECT_EQ(countAll(), before + 900);
}
