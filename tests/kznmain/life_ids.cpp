#include "kzn/kznmain/requestids.h"
#include "kzn/kznmain/signals.h"
#include "platform/core/text.h"
#include <gtest/gtest.h>

TEST(RequestIds, CountOnFromTheRestart)
{
    setStartRuid(0);
    EXPECT_EQ(getNextRuid(), 3u);
    EXPECT_EQ(getNextRuid(), 4u);
    EXPECT_EQ(getNextInstanceId(), 1u);
    setStartRuid(3);
    EXPECT_EQ(getNextRuid(), 196609u);
    EXPECT_EQ(getNextInstanceId(), 30001u);
}

TEST(RequestIds, NeverTheReservedOnes)
{
    setStartRuid(0xffff);
    for (unsigned i = 1; i < 0x10000; i++)
        getNextRuid();
    EXPECT_EQ(getNextRuid(), 3u);
    setStartRuid(0);
}

TEST(FatalErrorDeathTest, IsLoggedAndEndsTheProcess)
{
    EXPECT_EXIT(FatalError("no %s left", "disk"), testing::ExitedWithCode(1), "Fatal error: 1413: no disk left");
}

TEST(Unimplemented, NamesItsPlace)
{
    try {
        doUNIMPLEMENTED(42, "/build/kzn/sort.cpp");
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        EXPECT_EQ(e->errorCode(), 1417);
        EXPECT_STREQ(e->errorMessage(text).text(), "UNIMPLEMENTED at sort.cpp:42");
    }
}
