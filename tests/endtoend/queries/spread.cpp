// The numbers from 1 to 9 that are odd, which an agent finds out, and greater than 2. None where that fails.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 9; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return number.write(out).put(i + 1).finish(); }
};

struct Odd : CVundArgOf<IHVundFilterArg>
{
    Odd() : CVundArgOf(number) {}
    bool accepts(const void *row) override { return number.read(row).getInt(0) % 2; }
};

struct Large : CVundArgOf<IHVundFilterArg>
{
    Large() : CVundArgOf(number) {}
    bool accepts(const void *row) override { return number.read(row).getInt(0) > 2; }
};

struct OnAgent : CVundArgOf<IHVundRemoteArg>
{
    OnAgent() : CVundArgOf(number) {}
};

struct NoneInstead : CVundArgOf<IHVundCatchArg>
{
    NoneInstead() : CVundArgOf(number) {}
};

struct Found : CVundSinkArgOf<IHVundLocalResultWriteArg>
{
    unsigned querySequence() override { return 0; }
};

QUIRN_HELPER(2, OnAgent)
QUIRN_HELPER(3, Large)
QUIRN_RESULT(4, 0, "Numbers", number)
QUIRN_HELPER(6, Numbers)
QUIRN_HELPER(7, Odd)
QUIRN_HELPER(8, Found)
QUIRN_HELPER(9, NoneInstead)
QUIRN_HELPER(10, NoneInstead)
QUIRN_PROCESS("graph1")
