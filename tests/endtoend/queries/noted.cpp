// Passes rows on, and adds them to the result "Noted" of the query that calls it.
#include <querylib.h>

static const RowFormat letter("string t");

struct BothWays : CVundArgOf<IHVundSplitArg>
{
    BothWays() : CVundArgOf(letter) {}
    unsigned numBranches() override { return 2; }
};

QUIRN_HELPER(2, GraphInput(letter, 0))
QUIRN_HELPER(3, BothWays)
QUIRN_RESULT(4, 1000000000, "Noted", letter)
QUIRN_HELPER(5, CVundArgOf<IHVundArg>(letter))
QUIRN_HELPER(6, GraphOutput(letter, 1))
QUIRN_PROCESS("graph1")
