// The row with the number `n`, as an index and the file behind it have it.
#include "editions.h"

static const RowFormat number("unsigned4 wanted");

struct Wanted : CTakesValues<IHVundInlineTableArg>
{
    Wanted() : CTakesValues(number) { fromRequest("n", n); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return number.write(out).put(n).finish(); }
    int64_t n = 0;
};

struct Found : KeyedJoin
{
    Found() : KeyedJoin(number, "editions::by_number", byNumber, "editions::all", issue, issue) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("n", number.read(row).getInt(0));
    }
};

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_RESULT(4, 0, "Found", issue)
QUIRN_PROCESS("graph1")
