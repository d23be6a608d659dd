#include "platform/web/disktext.h"
#include "tests/kit/directory.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace {

class DiskTexts : public testing::Test
{
protected:
    static constexpr uint64_t limit = 100000;
    DiskTexts() { DiskText::setSpace(directory.path.c_str(), limit); }
    ~DiskTexts() override { DiskText::setSpace("", 0); }

    const TestDirectory directory;
};

TEST_F(DiskTexts, LeaveSpaceForOtherClients)
{
    constexpr uint64_t piece = 1000;
    std::vector<std::unique_ptr<DiskText>> texts;
    const auto takeAll = [&](uint64_t client) {
        uint64_t taken = 0;
        for (; taken <= limit; taken += piece) {
            texts.push_back(std::make_unique<DiskText>(client));
            if (!texts.back()->reserve(piece))
                break;
        }
        return taken;
    };
    EXPECT_EQ(takeAll(1), limit / 2);
    EXPECT_EQ(takeAll(2), limit / 4);
    texts.clear();
    EXPECT_EQ(takeAll(2), limit / 2);
}

/// They share a file, from which each gives its own part back.
TEST_F(DiskTexts, StayAsTheyWereWhenOthersEnd)
{
    std::mt19937 random(1);
    std::pair<std::unique_ptr<DiskText>, std::string> texts[10];
    for (int i = 0; i < 1000; ++i) {
        auto &[text, expected] = texts[random() % std::size(texts)];
        StringBuffer found;
        if (!text || random() % 5 == 0) {
            text = std::make_unique<DiskText>(1);
            expected.clear();
        }
        const std::string piece(1 + random() % 10000, char('a' + random() % 26));
        ASSERT_TRUE(text->append(piece.size(), piece.data()));
        if (random() % 3 == 0) {
            EXPECT_TRUE(text->takeLast(piece.size(), found));
            EXPECT_TRUE(piece == found.text());
        } else {
            expected += piece;
        }
        const size_t from = random() % (expected.size() + 1), length = random() % (expected.size() - from + 1);
        found.clear();
        EXPECT_TRUE(text->read(from, length, found));
        EXPECT_TRUE(expected.substr(from, length) == found.text());
    }
}

TEST(DiskText, ItsFolderIsMadeAgain)
{
    const TestDirectory directory;
    DiskText::setSpace(directory.path.c_str(), 100);
    DiskText text(1);
    EXPECT_TRUE(text.reserve(1));
    std::filesystem::remove(directory.path); // as an administrator may do
    EXPECT_TRUE(text.reserve(2));
    DiskText::setSpace("", 0);
}

} // namespace
