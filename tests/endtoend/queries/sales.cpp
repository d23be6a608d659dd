// What was sold from one day to another.
#include "sales.h"

static const RowFormat total("decimal9_2 price; unsigned4 pieces; unsigned4 sales");

struct Days : IndexRead
{
    Days() : IndexRead("shop::by_day", byDay, sale)
    {
        fromRequest("from", from);
        fromRequest("to", to);
    }
    void choose(Conditions &conditions) override { conditions.between("day", from, to); }
    std::string from, to;
};

QUIRN_HELPER(2, Days)
QUIRN_HELPER(3, Totals(sale, total, "sales = rows"))
QUIRN_RESULT(4, 0, "Total", total)
QUIRN_PROCESS("graph1")
