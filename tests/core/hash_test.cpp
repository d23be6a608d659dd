#include "platform/core/hash.h"
#include "platform/core/text.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Published test values: what is stored or sent depends on them.
TEST(Hash, KnownValues)
{
    EXPECT_EQ(hashBytes64(0, "", 0), 0xEF46DB3751D8E999u);
    EXPECT_EQ(hashBytes64(3, "abc", 0), 0x44BC2CF5AD770999u);

    MD5Digest md5;
    StringBuffer digest;
    md5.add(1, "a");
    md5.add(2, "bc");
    EXPECT_STREQ(md5.finishHex(digest).text(), "900150983cd24fb0d6963f7d28e17f72");
    digest.clear();
    EXPECT_STREQ(md5.finishHex(digest).text(), "d41d8cd98f00b204e9800998ecf8427e"); // of nothing: it started afresh

    Crc32 crc;
    EXPECT_EQ(crc.value(), 0u);
    crc.add(9, "123456789");
    EXPECT_EQ(crc.value(), 0xCBF43926u);
    const char text[] = "a longer text whose pieces end in the middle of a step";
    Crc32 whole, parts;
    whole.add(sizeof(text), text);
    parts.add(13, text);
    parts.add(sizeof(text) - 13, text + 13);
    EXPECT_EQ(whole.value(), parts.value());

    // Long runs are summed up in another way than single bytes
    std::string bytes;
    for (int i = 0; i < 1000; ++i)
        bytes += char(i * i >> 3);
    for (const size_t length : {63, 64, 79, 80, 127, 128, 201, 999}) {
        Crc32 run, single;
        run.add(length, bytes.data() + 1);
        for (size_t i = 1; i <= length; ++i)
            single.add(1, &bytes[i]);
        EXPECT_EQ(run.value(), single.value()) << length;
    }
}

TEST(Hash, TextAndBytesAgreeAndSpread)
{
    std::set<unsigned> low;
    for (int i = 0; i < 1000; ++i) {
        std::string text = "key" + std::to_string(i);
        const uint8_t *bytes = reinterpret_cast<const uint8_t *>(text.c_str());
        unsigned hash = hashcz(bytes, 5);
        ASSERT_EQ(hash, hashc(bytes, unsigned(text.length()), 5));
        low.insert(hash & 63);
    }
    EXPECT_EQ(low.size(), 64u);
}

TEST(Random, StaysBelowItsLimit)
{
    std::set<unsigned> seen;
    for (int i = 0; i < 1000; ++i)
        seen.insert(randomBelow(10));
    EXPECT_EQ(seen.size(), 10u);
    EXPECT_EQ(*seen.rbegin(), 9u);
    EXPECT_EQ(randomBelow(0), 0u);
    uint8_t first[16], second[16];
    secureRandom(sizeof(first), first);
    secureRandom(sizeof(second), second);
    EXPECT_NE(memcmp(first, second, sizeof(first)), 0);
}

} // namespace
