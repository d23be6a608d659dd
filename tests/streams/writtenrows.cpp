/*
 * Writes 59 rows of growing size into WrittenRows, with refused and failing ones in between, and
 * reads them back in order.
 */
#include "platform/streams/writtenrows.h"
#include "platform/runtime/basics.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>
#include <string>

TEST(WrittenRows, HoldsRowsOfAllSizes)
{
    WrittenRows rows;
    std::vector<std::string> wanted;
    auto add = [&](unsigned size, size32_t answer) {
        return rows.add(8, [&](ARowBuilder &row) {
            const std::string text(size, char('a' + size % 26));
            memcpy(row.row(), text.data(), 8);
            memcpy(row.ensureCapacity(size, "") + 8, text.data() + 8, size - 8); // what is begun has to move along
            return answer;
        });
    };
    for (unsigned size = 8; size < 3000; size += 51) {
        // Written in full but answered with 0, so the row is dropped and must not turn up among
        // those read below.
        EXPECT_FALSE(add(size + 100, 0));
        EXPECT_TRUE(add(size, size));
        wanted.emplace_back(size, char('a' + size % 26));
    }
    // One that says more than it has written: the rows before it stay.
    EXPECT_EQ(codeOf([&] { add(8, 1 << 30); }), RtlErrFieldOverflow);
    for (const std::string &text : wanted) {
        const byte *row = rows.next();
        ASSERT_TRUE(row);
        // Sizes such as 59 are no multiple of 8, so rows can't simply be packed end to end.
        EXPECT_EQ(reinterpret_cast<uintptr_t>(row) % 8, 0u);
        EXPECT_EQ(std::string(reinterpret_cast<const char *>(row), text.size()), text);
    }
    EXPECT_FALSE(rows.next());
    rows.clear();
    EXPECT_FALSE(rows.next());
}
