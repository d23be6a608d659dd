#include "platform/web/memoryroom.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"

#include <gtest/gtest.h>
#include <random>

namespace {

constexpr uint64_t MB = 1000000, limit = 400 * MB;
constexpr auto arriving = MemoryUse::arriving, letIn = MemoryUse::letIn, running = MemoryUse::running,
               leaving = MemoryUse::leaving;
constexpr bool still = true, slow = true;

TEST(FindNextToEnd, LetsThoseFinishWhoGetOn)
{
    const struct
    {
        const char *who;
        std::vector<MemoryUse> all;
        size_t next;
        uint64_t missing = 0;
    } cases[] = {
        {"began last", {{1, arriving, 9 * MB}, {2, arriving, 5 * MB}, {3, arriving, MB}}, 2},
        {"stands still", {{1, arriving, 9 * MB}, {2, arriving, 5 * MB, still}, {3, arriving, MB}}, 1},
        {"stands still, and has received a part", {{1, leaving, MB, still}, {2, leaving, MB}, {3, running, MB}}, 0},
        {"holds a quarter", {{1, running, 101 * MB}, {2, running, 9 * MB}, {3, arriving, 9 * MB}}, 0},
        {"still arrives", {{1, letIn, MB}, {2, running, 9 * MB}, {3, leaving, 9 * MB}}, 0},
        {"may need more memory", {{1, arriving, MB}, {2, letIn, 9 * MB}, {2, letIn, 9 * MB}}, 0},
        {"has another one", {{1, arriving, 5 * MB}, {1, arriving, 5 * MB}, {2, arriving, MB}}, 1},
        {"has most others", {{1, running, MB}, {2, running, 5 * MB}, {2, running, MB}, {1, running, MB}}, 2},
        {"is slow and has many others", {{1, leaving, 30 * MB}, {1, leaving, MB, !still, slow}, {2, running, MB}}, 1},
        {"is slow and has few others", {{1, leaving, 20 * MB}, {1, leaving, MB, !still, slow}, {2, running, MB}}, 2},
        {"holds all that is missing", {{1, arriving, 9 * MB}, {2, arriving, 9 * MB}, {3, arriving, MB}}, 1, 8 * MB},
        {"holds much", {{1, arriving, MB}, {2, arriving, MB / 10}}, 0},
        {"holds little, and nobody holds more", {{1, arriving, MB / 10}, {2, running, MB / 10}}, 0},
        {"nobody: all have received a part, or hold little", {{1, leaving, 300 * MB}, {2, running, MB / 10}}, 2},
    };
    for (auto &c : cases)
        EXPECT_EQ(findNextToEnd(c.all, limit, c.missing), c.next) << c.who;
}

/// Says the same as the rule, for one pair at a time.
TEST(FindNextToEnd, EndsNobodyBeforeAnotherOne)
{
    std::mt19937 random(1);
    const auto pick = [&](unsigned count) { return unsigned(random() % count); };
    const auto heldBefore = [](const std::vector<MemoryUse> &all, size_t place) {
        uint64_t held = 0;
        for (size_t i = 0; i < place; ++i)
            held += all[i].client == all[place].client ? all[i].bytes : 0;
        return held;
    };
    for (int round = 0; round < 20000; ++round) {
        std::vector<MemoryUse> all(1 + pick(12));
        for (MemoryUse &one : all)
            one = {pick(4), MemoryUse::Stage(pick(4)), pick(3) ? pick(30) * MB : pick(2) * 150 * MB + pick(500000),
                   pick(6) == 0, pick(4) == 0};
        const uint64_t missing = pick(20) * MB;
        const auto isStill = [&](size_t i) {
            return all[i].standsStill || (all[i].isSlow && heldBefore(all, i) > limit / 16);
        };
        const auto isLittle = [&](size_t i) { return all[i].bytes < 0x40000; };
        const auto mayEnd = [&](size_t i) {
            return all[i].bytes && (isStill(i) || all[i].stage < running || (all[i].stage == running && !isLittle(i)));
        };
        const auto endsBefore = [&](size_t a, size_t b) {
            if (isStill(a) != isStill(b))
                return isStill(a);
            const uint64_t quarter = limit / 4 + 1, quartersA = all[a].bytes / quarter,
                           quartersB = all[b].bytes / quarter;
            if (quartersA != quartersB)
                return quartersA > quartersB;
            if (isLittle(a) != isLittle(b))
                return isLittle(b);
            if (all[a].stage != all[b].stage)
                return all[a].stage < all[b].stage;
            if (heldBefore(all, a) != heldBefore(all, b))
                return heldBefore(all, a) > heldBefore(all, b);
            if ((all[a].bytes >= missing) != (all[b].bytes >= missing))
                return all[a].bytes >= missing;
            return a > b;
        };
        const size_t next = findNextToEnd(all, limit, missing);
        for (size_t i = 0; i < all.size(); ++i)
            if (mayEnd(i)) {
                ASSERT_LT(next, all.size()) << round;
                ASSERT_TRUE(mayEnd(next)) << round;
                ASSERT_TRUE(i == next || endsBefore(next, i)) << round << ' ' << next << ' ' << i;
            }
        ASSERT_TRUE(next == all.size() || mayEnd(next)) << round;
    }
}

} // namespace
