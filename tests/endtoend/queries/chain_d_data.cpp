// Where each line is in the flat file.
#include "chain.h"

QUIRN_HELPER(2, DiskRead("chain::lines", line, placed))
QUIRN_HELPER(3, Sort(placed, "id"))
QUIRN_HELPER(4, IndexWrite("chain::places", places, placed))
QUIRN_PROCESS("graph1")
