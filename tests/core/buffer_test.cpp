#include "platform/core/buffer.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <random>
#include <string>

namespace {

TEST(MemoryBuffer, ReadsBackWhatWasWritten)
{
    MemoryBuffer buffer;
    buffer.append(uint8_t(1));
    unsigned placeholder = buffer.length();
    buffer.append(0u).append(true).append(2.5).append("text").append(static_cast<const char *>(nullptr));
    buffer.appendBigEndian(0x01020304).append(3, "xyz");
    buffer.writeAt(placeholder, 77u);

    uint8_t first;
    unsigned second;
    bool third;
    double fourth;
    const char *text;
    StringBuffer empty("before");
    buffer.read(first).read(second).read(third).read(fourth).read(text).read(empty);
    EXPECT_EQ(first, 1);
    EXPECT_EQ(second, 77u);
    EXPECT_TRUE(third);
    EXPECT_EQ(fourth, 2.5);
    EXPECT_STREQ(text, "text");
    EXPECT_STREQ(empty.text(), "before");
    EXPECT_EQ(*static_cast<const uint8_t *>(buffer.current()), 1);
    EXPECT_EQ(buffer.readBigEndian(), 0x01020304u);
    EXPECT_EQ(memcmp(buffer.take(3), "xyz", 3), 0);
    EXPECT_EQ(buffer.remaining(), 0u);
}

TEST(MemoryBuffer, NothingIsReadBeyondTheEnd)
{
    char bytes[] = {'a', 'b', 'c'}; // no zero byte
    MemoryBuffer buffer;
    buffer.wrap(sizeof(bytes), bytes);
    buffer.skip(1);
    uint32_t number;
    const char *text;
    char out[8];
    const std::function<void()> reads[] = {[&] { buffer.read(number); },   [&] { buffer.peek<uint32_t>(); },
                                           [&] { buffer.read(text); },     [&] { buffer.read(3, out); },
                                           [&] { buffer.take(SIZE_MAX); }, [&] { buffer.skip(0xFFFFFFFF); },
                                           [&] { buffer.setPosition(4); }, [&] { buffer.readBigEndian(); }};
    for (auto &read : reads) {
        EXPECT_EQ(codeOf(read), errorBadData);
        EXPECT_EQ(buffer.position(), 1u);
    }
}

/// Blocks of several MB come from another place than shorter ones.
TEST(MemoryBuffer, KeepsItsBytesWhileItGrowsLong)
{
    std::mt19937 random(1);
    std::string expected;
    MemoryBuffer bytes;
    StringBuffer text;
    while (expected.size() < 20000000) {
        const std::string piece(random() % 300000, char('a' + random() % 26));
        expected += piece;
        bytes.append(piece.size(), piece.data());
        text.append(piece.size(), piece.data());
    }
    EXPECT_TRUE(expected == std::string_view(reinterpret_cast<const char *>(bytes.toByteArray()), bytes.length()));
    EXPECT_TRUE(expected == text.text());
    unsigned length;
    const std::unique_ptr<void, void (*)(void *)> block(bytes.detach(&length), free);
    EXPECT_TRUE(expected == std::string_view(static_cast<const char *>(block.get()), length));
}

TEST(MemoryBuffer, ViewStaysUnchanged)
{
    char bytes[] = "abcd";
    MemoryBuffer buffer;
    buffer.append("old content");
    buffer.wrap(4, bytes);
    buffer.setLength(2); // leaves no room to append into
    EXPECT_EQ(codeOf([&] { buffer.append('x'); }), errorInternal);
    EXPECT_EQ(codeOf([&] { buffer.writeAt(0, 'x'); }), errorInternal);
    unsigned length;
    void *copy = buffer.detach(&length);
    ASSERT_EQ(length, 2u);
    EXPECT_NE(copy, bytes);
    free(copy);
    EXPECT_STREQ(bytes, "abcd");
    buffer.append('x');
    EXPECT_EQ(buffer.length(), 1u);
}

TEST(MemoryBuffer, HandsBlocksOver)
{
    MemoryBuffer buffer;
    buffer.append(1000, std::string(1000, 'x').data());
    buffer.append(buffer.length(), buffer.toByteArray()); // its own bytes, while it grows
    unsigned length;
    void *block = buffer.detach(&length);
    EXPECT_EQ(buffer.detach(), nullptr);
    MemoryBuffer other;
    other.takeOver(length, block);
    other.setLength(length + 2);
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(other.toByteArray()), other.length()),
              std::string(2000, 'x') + std::string(2, 0));
    EXPECT_EQ(codeOf([&] { other.reserve(0xFFFFFFFF); }), errorOutOfMemory);
}

TEST(Variable2IDataVal, OwnsNothing)
{
    unsigned length = 99;
    void *data = &length;
    {
        Variable2IDataVal value(&length, &data);
        EXPECT_EQ(data, nullptr);
        value.set(3, "abc");
        value.set(2, "xy");
    }
    ASSERT_EQ(length, 2u);
    EXPECT_EQ(memcmp(data, "xy", 2), 0);
    free(data);
}

} // namespace
