#include "platform/core/error.h"
#include "platform/core/text.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

std::string messageOf(const std::function<void()> &action, int *audience = nullptr)
{
    try {
        action();
    } catch (IException *e) {
        Owned<IException> caught(e);
        if (audience)
            *audience = e->errorAudience();
        StringBuffer out;
        return describeError(e, out).text();
    }
    return "nothing thrown";
}

TEST(Errors, TextsFromOutsideAreNoFormats)
{
    EXPECT_EQ(messageOf([] { throwError(5, "100%s %n"); }), "5: 100%s %n");
    EXPECT_EQ(messageOf([] { throw makeUserError(6, "%d"); }), "6: %d");
    int audience = 0;
    EXPECT_EQ(messageOf([] { throwErrorf(MSGAUD_user, 7, "%s %d", "row", 3); }, &audience), "7: row 3");
    EXPECT_EQ(audience, MSGAUD_user);
}

TEST(Errors, KindsAreFoundByTheCatcher)
{
    Owned<IException> user(makeUserError(1, "x"));
    EXPECT_TRUE(dynamic_cast<IUserException *>(user.get()));
    try {
        throwOutOfMemory(1ull << 40);
    } catch (IException *e) {
        Owned<IException> caught(e);
        EXPECT_TRUE(dynamic_cast<IOutOfMemoryException *>(e));
        EXPECT_EQ(messageOf([&] { throw caught.getLink(); }), "1412: Out of memory: 1099511627776 bytes requested");
    }
}

TEST(Errors, FailedConditionNamesItselfAndItsPlace)
{
    int audience = 0;
    unsigned idx = 1;
    std::string message = messageOf([&] { REQUIRE(idx == 0); }, &audience);
    EXPECT_TRUE(message.starts_with("1413: Assertion failed: idx == 0 at error_test.cpp(")) << message;
    EXPECT_EQ(audience, MSGAUD_programmer);
    EXPECT_TRUE(messageOf([&] { REQUIRE_AS(idx == 0, "idx==0"); }).starts_with("1413: Assertion failed: idx==0 at "));
    EXPECT_EQ(messageOf([] { throwUnexpected("Unknown node type", "warmOsCache"); }),
              "1413: Unexpected condition: Unknown node type in warmOsCache");
    EXPECT_STREQ(sanitizeSourceFile("a/b\\c.cpp"), "c.cpp");
}

} // namespace
