// All lines, and how each begins.
#include "chain.h"

static const RowFormat number("unsigned4 id");

QUIRN_HELPER(2, IndexRead("chain::by_id", byId, line))
QUIRN_RESULT(3, 0, "Lines", line)
QUIRN_HELPER(4, IndexRead("chain::by_id", byId, number))
QUIRN_HELPER(5, FindLine(number, line))
QUIRN_RESULT(6, 1, "Beginnings", line)
QUIRN_PROCESS("graph1")
