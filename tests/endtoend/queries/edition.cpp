// What editions.cpp finds, as a library.
#include "editions.h"

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_HELPER(4, GraphOutput(issue, 0))
QUIRN_PROCESS("graph1")
