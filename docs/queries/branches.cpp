#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 6; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return number.write(out).put(i).finish(); }
};

struct HasRest : CVundArgOf<IHVundFilterArg>
{
    explicit HasRest(int rest) : CVundArgOf(number), rest(rest) {}
    bool accepts(const void *row) override { return number.read(row).getInt(0) % 2 == rest; }
    const int rest;
};

QUIRN_HELPER(2, Numbers)
QUIRN_HELPER(3, Split(number, 2))
QUIRN_HELPER(4, HasRest(0))
QUIRN_HELPER(5, HasRest(1))
QUIRN_HELPER(6, Concatenate(number))
QUIRN_RESULT(7, 0, "Numbers", number)
QUIRN_PROCESS("graph1")
