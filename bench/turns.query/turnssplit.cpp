#include "table.h"

// Takes and returns single rows, as some activities do.
struct Singly : CVundArgOf<IHVundDedupArg>
{
    Singly() : CVundArgOf(row) {}
    bool matches(const void *, const void *) override { return false; }
    unsigned getFlags() override { return 0; }
};

QUIRN_QUERY
{
    const auto all = STEPS(Table, Singly, Split);
    all >> STEPS(Singly, COUNTED);
    all >> STEPS(Sort("-id"), Totals(total, "n = rows"), QueryResult("Sorted"));
};
