#include "platform/web/disktext.h"
#include "tests/kit/directory.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

TEST(DiskText, LeavesSpaceForOtherClients)
{
    constexpr uint64_t limit = 100000, piece = 1000;
    const TestDirectory directory;
    DiskText::setSpace(directory.path.c_str(), limit);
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
    texts.clear();
    DiskText::setSpace("", 0);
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
