// Reads files of two data programs that have nothing else in common.
#include "chain.h"

static const RowFormat issue("unsigned4 n; unsigned4 edition");

QUIRN_HELPER(2, IndexRead("chain::by_id", byId, line))
QUIRN_RESULT(3, 0, "Lines", line)
QUIRN_HELPER(4, DiskRead("editions::all", issue, issue))
QUIRN_RESULT(5, 1, "Issues", issue)
QUIRN_PROCESS("graph1")
