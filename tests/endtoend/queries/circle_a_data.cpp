// Reads what circle_b_data writes, and that one reads this one's file.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

QUIRN_HELPER(2, DiskRead("circle::b", number, number))
QUIRN_HELPER(3, DiskWrite("circle::a", number))
QUIRN_PROCESS("graph1")
