#include "platform/core/pattern.h"

#include <gtest/gtest.h>

namespace {

TEST(TextPattern, GivesGroupsAndContinues)
{
    Owned<TextPattern> pattern(new TextPattern("(?P<name>[a-z]+)=(\\d+)?", true));
    const char *text = "x; ABC=12, d=";
    unsigned length = unsigned(strlen(text));
    TextSpan groups[4];
    ASSERT_TRUE(pattern->find(length, text, 0, groups, 4));
    EXPECT_EQ(groups[0].start, 3u);
    EXPECT_EQ(groups[0].length, 6u);
    int name = pattern->groupNumber("name");
    ASSERT_EQ(name, 1);
    EXPECT_EQ(groups[name].length, 3u);
    EXPECT_EQ(groups[3].start, NotFound);
    ASSERT_TRUE(pattern->find(length, text, groups[0].start + groups[0].length, groups, 3));
    EXPECT_EQ(groups[0].start, 11u);
    EXPECT_EQ(groups[2].start, NotFound);
    EXPECT_FALSE(pattern->find(length, text, length, groups, 3));
    EXPECT_FALSE(pattern->find(length, text, length + 1, groups, 3));
    EXPECT_EQ(pattern->groupNumber("none"), -1);
}

TEST(TextPattern, EmptyTextAndBadExpression)
{
    EXPECT_TRUE(Owned<TextPattern>(new TextPattern("^$", false))->found(0, nullptr));
    EXPECT_FALSE(Owned<TextPattern>(new TextPattern("A", false))->found(1, "a"));
    try {
        TextPattern bad("(", false);
        FAIL();
    } catch (IException *e) {
        EXPECT_EQ(e->errorCode(), errorBadPattern);
        e->Release();
    }
}

} // namespace
