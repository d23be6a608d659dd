#include <querylib.h>

static const RowFormat number("unsigned4 start; unsigned8 n; unsigned4 steps");

struct Start : CVundArgOf<IHVundInlineTableArg>
{
    Start() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 7; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return number.write(out).put(i + 1).put(i + 1).put(0).finish();
    }
};

struct UntilOne : CVundArgOf<IHVundLoopArg>
{
    UntilOne() : CVundArgOf(number) {}
    unsigned getFlags() override { return LFfiltered; }
    bool entersLoop(unsigned, const void *row) override { return number.read(row).getUInt(1) != 1; }
};

struct Step : CVundArgOf<IHVundProjectArg>
{
    Step() : CVundArgOf(number) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        RtlDynRow old = number.read(row);
        uint64_t n = old.getUInt(1);
        return number.write(out).put(old.getUInt(0)).put(n % 2 ? 3 * n + 1 : n / 2).put(old.getUInt(2) + 1).finish();
    }
};

QUIRN_QUERY
{
    const auto loop = STEPS(Start, UntilOne).as(VAKlooprow);
    loop.runs([&] { STEPS(GraphInput(number, LoopInput), Step, GraphOutput(LoopOutput)); });
    loop >> STEPS(QueryResult("Numbers"));
};
