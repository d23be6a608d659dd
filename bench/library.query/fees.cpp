// Fees of each reader for the loans of the days `from` to `to`: the 20 highest.
#include "catalogue.h"

static const RowFormat sum("unsigned4 reader; decimal13_2 fee; unsigned4 loans");

struct Fees : IndexTotals
{
    Fees() : IndexTotals("library::loans_by_day", loansByDay, "reader", sum, "loans = rows")
    {
        fromRequest("from", from);
        fromRequest("to", to);
    }
    void choose(Conditions &conditions) override { conditions.between("day", from, to); }
    std::string from, to;
};

QUIRN_HELPER(2, Fees)
QUIRN_HELPER(3, TopRows(sum, "-fee, reader", 20))
QUIRN_RESULT(4, 0, "Fees", sum)
QUIRN_PROCESS("graph1")
