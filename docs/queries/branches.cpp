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

QUIRN_QUERY
{
    const auto numbers = STEPS(Numbers, Split);
    const auto even = numbers >> STEPS(HasRest(0));
    const auto odd = numbers >> STEPS(HasRest(1));
    inputs(even, odd) >> STEPS(Concatenate, QueryResult("Numbers"));
};
