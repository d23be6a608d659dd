// The row with the number `n`, as an index and the file behind it have it.
#include "editions.h"

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_RESULT(4, 0, "Found", issue)
QUIRN_PROCESS("graph1")
