#include "platform/core/buffer.h"
#include "platform/core/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

TEST(Clock, CyclesMeasureTime)
{
    ElapsedTimer timer;
    uint64_t start = cycleCount();
    sleepMs(50);
    uint64_t ns = cyclesToNs(cycleCount() - start);
    uint64_t elapsed = timer.elapsedNs();
    EXPECT_GE(ns, 49'900'000u);
    EXPECT_LE(ns, elapsed + elapsed / 1000);
    EXPECT_NEAR(double(cyclesToNs(msToCycles(3'600'000))), 3.6e12, 3.6e5);
}

TEST(Clock, CyclesTellTheTimeOfDay)
{
    constexpr uint64_t mostUs = 5000;
    struct Moment
    {
        const uint64_t before = getTimeStampNowValue(), cycles = cycleCount(), after = getTimeStampNowValue();
        void check() const
        {
            EXPECT_GE(timeStampAt(cycles) + mostUs, before);
            EXPECT_LE(timeStampAt(cycles), after + mostUs);
        }
    } first;
    first.check();
    sleepMs(30); // longer than a reading is kept
    Moment().check();
    first.check();
}

TEST(DateTime, TextsComeBack)
{
    for (const char *text : {"2024-05-06T07:08:09", "2024-02-29T23:59:59.000001", "1969-12-31T23:59:59.500000"}) {
        CDateTime moment;
        StringBuffer out;
        ASSERT_TRUE(moment.setText(text)) << text;
        EXPECT_STREQ(moment.getText(out).text(), text);
    }
    CDateTime moment, same;
    EXPECT_TRUE(moment.setText("2024-05-06 07:08:09.5Z"));
    EXPECT_EQ(moment.seconds(), 1714979289);
    moment.dropFraction();
    same.set(1714979289);
    EXPECT_TRUE(moment == same);
}

TEST(DateTime, BadTextsAreNull)
{
    for (const char *text : {"", "2024", "2024-02-30T00:00:00", "2023-02-29T00:00:00", "2024-05-06T24:00:00",
                             "2024-05-06T07:08", "2024-05-06T07:08:09x", "2024-05-06T07:08:09.", "24-05-06T07:08:09"}) {
        CDateTime moment;
        moment.setNow();
        EXPECT_FALSE(moment.setText(text)) << text;
        EXPECT_TRUE(moment.isNull()) << text;
    }
    CDateTime moment;
    StringBuffer out;
    EXPECT_FALSE(moment.setText(nullptr));
    EXPECT_STREQ(moment.getText(out).text(), "");
}

TEST(DateTime, LocalTextsFollowTheZone)
{
    setenv("TZ", "XYZ-2", 1); // two hours ahead of UTC
    tzset();
    CDateTime local, utc;
    StringBuffer out;
    EXPECT_TRUE(local.setText("2024-05-06T09:00:00", true));
    EXPECT_TRUE(utc.setText("2024-05-06T07:00:00"));
    EXPECT_TRUE(local == utc);
    EXPECT_STREQ(utc.getText(out, true).text(), "2024-05-06T09:00:00");
    unsetenv("TZ");
    tzset();
}

TEST(DateTime, TravelsAsBytes)
{
    CDateTime null, now, first, second;
    now.setNow();
    MemoryBuffer buffer;
    now.serialize(buffer);
    null.serialize(buffer);
    EXPECT_EQ(buffer.length(), 16u);
    second.setNow();
    first.deserialize(buffer);
    second.deserialize(buffer);
    EXPECT_TRUE(first == now);
    EXPECT_TRUE(second.isNull());
}

} // namespace
