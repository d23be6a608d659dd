#include "platform/web/disktext.h"
#include "platform/web/replypart.h"
#include "tests/kit/directory.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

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

/// So short requests never wait for the disk. If too many runs are there, the others keep their replies in memory.
TEST_F(DiskTexts, RunsLeaveTheirPlacesBeforeTheyWriteReplies)
{
    constexpr uint64_t memory = 1000000;
    DiskText::setSpace(directory.path.c_str(), memory);
    replyMemory.set(memory);
    MemoryRoom others(replyMemory);
    EXPECT_TRUE(others.reserve(memory / 10 * 6, memory));
    unsigned numLent = 0;
    {
        RunPlace places[2];
        std::vector<ReplyPart> replies[2];
        for (unsigned run = 0; run < 2; ++run) {
            places[run].setLender([&](bool isLent) { return isLent ? numLent < 1 && ++numLent : numLent--; });
            while (replies[run].size() < 2) {
                const std::string text(100000, 'x');
                replies[run].emplace_back(StringBuffer(text.size(), text.data()), run + 1);
                EXPECT_TRUE(ReplyPart::findRoom(replies[run], places[run]));
            }
        }
        EXPECT_EQ(numLent, 1u);
        EXPECT_TRUE(replies[0].back().isOnDisk());
        EXPECT_FALSE(replies[1].back().isOnDisk());
    }
    EXPECT_EQ(numLent, 0u);
    replyMemory.set(1 << 30);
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
